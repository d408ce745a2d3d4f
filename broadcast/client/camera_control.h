// CameraControl holds the serial connections to the camera behind a client's stream. Changed settings apply from the
// next Open. All functions are safe from any thread.
#pragma once

#include "broadcast/client/callbacks.h"
#include "companions/serial/serial.h"
#include "core/api/status.h"
#include "include/orva/broadcast_client.h"

#include <string>

namespace orva::client {

struct ViscaSettings {
  uint8_t address = 0;
  std::string port = {}; // empty: no connection
  uint32_t baudRate = 0;
};

struct PelcoSettings {
  uint8_t address = 0;
  int32_t port = ORVA_CLIENT_NO_PORT;
  serial::LineSettings line = {};
  uint32_t reserved = 1;
};

class CameraControl {
 public:
  explicit CameraControl(std::shared_ptr<ClientCallbacks> host) : host(std::move(host)) {}

  void Set(const ViscaSettings& settings);
  void Set(const PelcoSettings& settings);
  ViscaSettings Visca() const;
  PelcoSettings Pelco() const;

  void Open(); // A port that can't be opened is logged and stays closed.
  void Close();
  Status SendVisca(serial::Bytes command) { return Send(viscaPort, serial::TyViscaSend_ViscaCommand, command); }
  Status SendPelco(serial::Bytes command) { return Send(pelcoPort, serial::TyViscaSend_PelcoD_Command, command); }

 private:
  using Port = std::shared_ptr<serial::Connection>; // A send in progress shares the port.
  Status Send(const Port& port, serial::Result (*send)(serial::Connection&, serial::Bytes), serial::Bytes command);
  serial::Receiver OnClientData(const HostCallback<ORVA_CLIENT_REPLY_CALLBACK>& callback) const;

  const std::shared_ptr<ClientCallbacks> host;
  ThreadGate sends;
  mutable std::mutex lock; // It guards the members below, and is not held while a port is used or closed.
  ViscaSettings visca;
  PelcoSettings pelco;
  Port viscaPort, pelcoPort;
};

} // namespace orva::client

// A driver is one open serial port of the host: plain, or with a Pelco-D camera at the far end.
#pragma once

#include "companions/serial/serial.h"
#include "core/api/export.h"
#include "core/api/host_callback.h"
#include "include/orva/serial.h"

namespace orva {

class CAVSerialPortDriver : public HandleObject, public std::enable_shared_from_this<CAVSerialPortDriver> {
 public:
  struct Callbacks : HostCaller<void*, int32_t> {
    using HostCaller::HostCaller;
    HostCallback<ORVA_SERIAL_PORT_DATA_CALLBACK> receivedData;
  };

  CAVSerialPortDriver(int32_t portNumber, std::optional<uint8_t> pelcoAddress)
      : callbacks(Handle(), portNumber), portNumber(portNumber), pelcoAddress(pelcoAddress) {}

  Status Create(serial::LineSettings settings);
  void Destroy();
  Status SendSignal(serial::LineSignal signal);
  Status SendData(serial::Bytes data);

  Callbacks callbacks;

 private:
  const int32_t portNumber;
  const std::optional<uint8_t> pelcoAddress;
  ThreadGate sends;
  serial::ConnectionPtr connection; // from Create until Destroy, which waits for the sends first
};

} // namespace orva

#include "broadcast/client/camera_control.h"

#include "core/api/failure.h"
#include "core/runtime/log.h"
#include "include/orva/broadcast_client.h"

#include <utility>

namespace orva::client {

void CameraControl::Set(const ViscaSettings& settings) {
  const std::lock_guard guard(lock);
  visca = settings;
}

void CameraControl::Set(const PelcoSettings& settings) {
  const std::lock_guard guard(lock);
  pelco = settings;
}

ViscaSettings CameraControl::Visca() const {
  const std::lock_guard guard(lock);
  return visca;
}

PelcoSettings CameraControl::Pelco() const {
  const std::lock_guard guard(lock);
  return pelco;
}

serial::Receiver CameraControl::OnClientData(const HostCallback<ORVA_CLIENT_REPLY_CALLBACK>& callback) const {
  return
      [host = host, &callback](serial::Bytes reply) { host->Call(callback, 0u, reply.data(), uint32_t(reply.size())); };
}

void CameraControl::Open() {
  const std::lock_guard guard(lock);
  if (!visca.port.empty()) viscaPort = serial::TyViscaCreateConnection(visca.address, visca.port, visca.baudRate);
  if (viscaPort) serial::TyViscaRegisterReceivedDataCallback(*viscaPort, OnClientData(host->visca));
  if (pelco.port != ORVA_CLIENT_NO_PORT)
    pelcoPort = serial::TyViscaCreatePelcoConnection(pelco.port, pelco.address, pelco.line);
  if (pelcoPort) serial::TyViscaRegisterReceivedPelcoDataCallback(*pelcoPort, OnClientData(host->pelco));
}

void CameraControl::Close() {
  Port closing[2];
  std::unique_lock guard(lock);
  closing[0].swap(viscaPort);
  closing[1].swap(pelcoPort);
  guard.unlock();
  // Releasing a port waits for its reply callback, which may send a command, or need a lock of a thread that does. So
  // neither `lock` is held here, nor may a send be the last to have the port.
  sends.WaitForEarlier(WithoutLimit);
}

Status CameraControl::Send(const Port& member, serial::Result (*send)(serial::Connection&, serial::Bytes),
                           serial::Bytes command) {
  const ThreadGate::Scope sending(sends);
  std::unique_lock guard(lock);
  const Port port = member;
  guard.unlock();
  if (!port) return Fail(status::NotUsable, "the camera's port is not open");
  return SuccessIf(send(*port, command) == serial::Result::Success,
                   "the command of %u bytes is not valid, or the camera's port has not taken it", command.size());
}

} // namespace orva::client

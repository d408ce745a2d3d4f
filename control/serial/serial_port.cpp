#include "control/serial/serial_port.h"

namespace orva {
namespace {

uint32_t StandardBaudRate(uint32_t asked) {
  constexpr uint32_t Rates[] = {110,   300,   600,   1200,  2400,  4800,   9600,
                                14400, 19200, 38400, 56000, 57600, 115200, 128000};
  for (const uint32_t rate : Rates)
    if (asked <= rate) return rate;
  return 256000;
}

Status StatusOf(serial::Result result) {
  return result == serial::Result::BadCommand ? status::InvalidArgument : SuccessIf(result == serial::Result::Success);
}

} // namespace

Status CAVSerialPortDriver::Create(serial::LineSettings settings) {
  if (!pelcoAddress) settings.baudRate = StandardBaudRate(settings.baudRate);
  if (!IsSupported(settings))
    return Logged(status::NotSupported, "serial port %d: the baud rate, data bits or flow control are not supported",
                  portNumber);
  serial::ConnectionPtr opened = pelcoAddress
                                     ? serial::TyViscaCreatePelcoConnection(portNumber, *pelcoAddress, settings)
                                     : serial::TYRSPORT_CREATE_SERIAL_PORT(portNumber, settings);
  if (!opened) return status::NoMemory;
  const auto setReceiver =
      pelcoAddress ? serial::TyViscaRegisterReceivedPelcoDataCallback : serial::TYRSPORT_REGISTER_RECEIVE_DATA_CALLBACK;
  setReceiver(*opened, [driver = weak_from_this()](serial::Bytes data) {
    if (const auto self = driver.lock())
      self->callbacks.Call(self->callbacks.receivedData, data.data(), uint32_t(data.size()));
  });
  connection.Replace(std::move(opened), nullptr);
  return Logged(status::Success, "CAVSerialPortDriver::Create()");
}

void CAVSerialPortDriver::Destroy() {
  callbacks.Destroy([self = shared_from_this()] {
    self->connection.Replace(nullptr, self);
    self->connection.WaitForRelease(self->callbacks);
  });
}

Status CAVSerialPortDriver::SendSignal(serial::LineSignal signal) {
  const auto open = connection.Get();
  if (!open) return status::NotUsable;
  return pelcoAddress ? status::Success : StatusOf(TYRSPORT_SEND_TYPICAL_SIGNAL(*open, signal));
}

Status CAVSerialPortDriver::SendData(serial::Bytes data) {
  const auto open = connection.Get();
  if (!open) return status::NotUsable;
  return StatusOf(pelcoAddress ? TyViscaSend_PelcoD_Command(*open, data) : TYRSPORT_SEND_COMMAND_DATA(*open, data));
}

} // namespace orva

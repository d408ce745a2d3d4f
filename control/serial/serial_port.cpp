/*
 * Opens a port, sends through it and passes received bytes to the host. Whether `pelcoAddress` is
 * set decides in each method which set of library functions is used. Sends pass through the gate
 * `sends`, which lets Destroy free the connection only when no send is using it.
 */
#include "control/serial/serial_port.h"

namespace orva {
namespace {

uint32_t StandardBaudRate(uint32_t asked) {
  constexpr uint32_t Rates[] = {110,   300,   600,   1200,  2400,  4800,   9600,
                                14400, 19200, 38400, 56000, 57600, 115200, 128000};
  // The first rate that is not below the requested one wins, so the table must stay in ascending
  // order. 9600 stays 9600, 10000 becomes 14400, and anything above 128000 becomes 256000.
  for (const uint32_t rate : Rates)
    if (asked <= rate) return rate;
  return 256000;
}

Status StatusOf(serial::Result result) {
  if (result == serial::Result::BadCommand) return Fail(status::InvalidArgument, "the bytes are no valid command");
  return SuccessIf(result == serial::Result::Success, "the serial port has not taken the data or signal");
}

} // namespace

Status CAVSerialPortDriver::Create(serial::LineSettings settings) {
  // This comes before the check, which must see the rate that will really be used. A Pelco port
  // keeps the requested rate.
  if (!pelcoAddress) settings.baudRate = StandardBaudRate(settings.baudRate);
  if (!IsSupported(settings))
    return Fail(status::NotSupported, "serial port %d: %u baud, %u data bits or the flow control are not supported",
                portNumber, settings.baudRate, settings.dataBits);
  connection = pelcoAddress ? serial::TyViscaCreatePelcoConnection(portNumber, *pelcoAddress, settings)
                            : serial::TYRSPORT_CREATE_SERIAL_PORT(portNumber, settings);
  if (!connection) return Fail(status::NoMemory, "serial port %d can't be opened", portNumber);
  const auto setReceiver =
      pelcoAddress ? serial::TyViscaRegisterReceivedPelcoDataCallback : serial::TYRSPORT_REGISTER_RECEIVE_DATA_CALLBACK;
  // The receiver holds a weak reference, so that a driver isn't kept alive by its own connection.
  // Locking it keeps the driver alive during the callback.
  setReceiver(*connection, [driver = weak_from_this()](serial::Bytes data) {
    if (const auto self = driver.lock())
      self->callbacks.Call(self->callbacks.receivedData, data.data(), uint32_t(data.size()));
  });
  return Logged(status::Success, "CAVSerialPortDriver::Create()");
}

void CAVSerialPortDriver::Destroy() {
  callbacks.Destroy([self = shared_from_this()] {
    // Closing comes first so that no new send can begin during the wait. Only then may the
    // connection go, as the sends dereference it without a check.
    self->sends.Close();
    self->sends.WaitForOthers(WithoutLimit); // each ends by itself, also where the line is held
    self->connection.reset();
  });
}

Status CAVSerialPortDriver::SendSignal(serial::LineSignal signal) {
  const ThreadGate::Scope sending(sends);
  if (!sending) return Fail(status::NotUsable, "serial port %d is closed", portNumber);
  // A Pelco port reports success without sending a signal.
  return pelcoAddress ? status::Success : StatusOf(TYRSPORT_SEND_TYPICAL_SIGNAL(*connection, signal));
}

Status CAVSerialPortDriver::SendData(serial::Bytes data) {
  const ThreadGate::Scope sending(sends);
  if (!sending) return Fail(status::NotUsable, "serial port %d is closed", portNumber);
  return StatusOf(pelcoAddress ? TyViscaSend_PelcoD_Command(*connection, data)
                               : TYRSPORT_SEND_COMMAND_DATA(*connection, data));
}

} // namespace orva

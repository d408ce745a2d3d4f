/*
 * Offers serial ports to the host as exported functions that check the arguments, find the driver
 * behind the handle and call one method on it. A driver gets its handle only after its port has
 * been opened, so a handle from here begins with a working connection. Plain and Pelco ports share
 * one creation path and all later calls; the driver itself knows which kind it is. Sending writes
 * no log line of its own on success, unlike creating, destroying or registering a callback.
 */
#include "control/serial/serial_port.h"
#include "include/orva/serial.h"

#include <algorithm>

using namespace orva;

namespace {

using Port = CAVSerialPortDriver;

Status CreatePort(int32_t portNumber, std::optional<uint8_t> pelcoAddress, void** port, uint32_t baudRate,
                  uint32_t dataBits, uint32_t parity, uint32_t stopBits, uint32_t flowControl) {
  // Parity, stop bits and flow control are checked here because the casts to enums below accept
  // any number. The baud rate and data bits are left to the driver's Create.
  if (!AreSet(port) || !IsInRange("parity", parity, 0, ORVA_PARITY_SPACE) ||
      !IsInRange("stopBits", stopBits, 0, ORVA_STOP_BITS_TWO) ||
      !IsInRange("flowControl", flowControl, 0, ORVA_FLOW_DTR_DSR_AND_XON_XOFF))
    return status::InvalidArgument;
  return Export([&] {
    // The driver must belong to a shared_ptr before Create runs, since Create calls
    // weak_from_this, which would otherwise yield an empty reference.
    const auto driver = std::make_shared<Port>(portNumber, pelcoAddress);
    // On a failure the driver has not been added to the handles, so it is freed on return and
    // `*port` keeps its old value.
    if (const Status failure = driver->Create(
            {baudRate, dataBits, serial::Parity(parity), serial::StopBits(stopBits), serial::FlowControl(flowControl)}))
      return Logged(failure, "CAVSerialPortDriver::Destroy()");
    *port = Handles<Port>().Add(driver);
    return status::Success;
  });
}

} // namespace

uint32_t ORVA_SERIAL_PORT_ENUMERATION(int32_t* portNumbers, uint32_t* count) {
  if (!AreSet(portNumbers, count)) return status::InvalidArgument;
  return Export([&] {
    const std::vector<int32_t> present = serial::TYRSPORT_ENUM_AVAILABLE_COM_PORT();
    // `count` carries the capacity in and the number of ports out. With room for 2 and 3 ports
    // present, it becomes 3, nothing is copied and the result is status::End. With room for 4, it
    // becomes 3 and three numbers are copied.
    const uint32_t capacity = std::exchange(*count, uint32_t(present.size()));
    if (capacity < *count) return Fail(status::End, "the list holds %d of %d serial ports", capacity, *count);
    std::ranges::copy(present, portNumbers);
    return status::Success;
  });
}

uint32_t ORVA_CREATE_SERIAL_PORT(int32_t portNumber, void** port, uint32_t baudRate, uint32_t dataBits, uint32_t parity,
                                 uint32_t stopBits, uint32_t flowControl, uint32_t reserved) {
  if (const Status failure =
          CreatePort(portNumber, std::nullopt, port, baudRate, dataBits, parity, stopBits, flowControl))
    return failure;
  // The line is written after the creation because it shows the new handle. `reserved` has no
  // effect beyond this line.
  return Logged(status::Success, "ORVA_CREATE_SERIAL_PORT( %d, %08X, BR:%d, DB:%d, PC:%d, SB:%d, FC:%d, IO:%d )",
                portNumber, *port, baudRate, dataBits, parity, stopBits, flowControl, reserved);
}

uint32_t ORVA_CREATE_SERIAL_PELCO_PORT(int32_t portNumber, uint8_t address, void** port, uint32_t baudRate,
                                       uint32_t dataBits, uint32_t parity, uint32_t stopBits, uint32_t flowControl,
                                       uint32_t reserved) {
  // Address 0 makes a Pelco port as well: what counts is that the optional holds a value, not
  // which one.
  if (const Status failure = CreatePort(portNumber, address, port, baudRate, dataBits, parity, stopBits, flowControl))
    return failure;
  return Logged(status::Success,
                "ORVA_CREATE_SERIAL_PELCO_PORT( %d, %02X, %08X, BR:%d, DB:%d, PC:%d, SB:%d, FC:%d, IO:%d )", portNumber,
                address, *port, baudRate, dataBits, parity, stopBits, flowControl, reserved);
}

uint32_t ORVA_DESTROY_SERIAL_PORT(void* port) { return LoggedExport(__func__, Withdraw<Port>(port), &Port::Destroy); }

uint32_t ORVA_START_SERIAL_PORT(void* port) {
  // The port has been open and receiving since its creation, so only the handle is checked and the
  // call logged. ORVA_STOP_SERIAL_PORT likewise leaves the connection open.
  return LoggedExport(__func__, Locate<Port>(port), [](Port&) {});
}

uint32_t ORVA_STOP_SERIAL_PORT(void* port) {
  return LoggedExport(__func__, Locate<Port>(port), [](Port&) {});
}

uint32_t ORVA_SEND_SERIAL_PORT_SIGNAL(void* port, uint32_t signal) {
  if (!IsInRange("signal", signal, 0, ORVA_SERIAL_XOFF)) return status::InvalidArgument;
  return Export(Locate<Port>(port), [&](Port& driver) { return driver.SendSignal(serial::LineSignal(signal)); });
}

uint32_t ORVA_SEND_SERIAL_PORT_DATA(void* port, const uint8_t* data, uint32_t size) {
  if (!AreSet(data) || !IsInRange("size", size, 1, ORVA_SERIAL_MAX_DATA)) return status::InvalidArgument;
  return Export(Locate<Port>(port), [&](Port& driver) { return driver.SendData({data, size}); });
}

uint32_t ORVA_REGISTER_SERIAL_PORT_RECEIVED_DATA_CALLBACK(void* port, ORVA_SERIAL_PORT_DATA_CALLBACK callback,
                                                          void* user) {
  // The receiver reads this slot whenever data arrives, so a callback can be set on an open port
  // without reopening it.
  return LoggedExport(__func__, Locate<Port>(port),
                      [&](Port& driver) { driver.callbacks.receivedData.Set(callback, user); });
}

// Opens serial ports: plain ones, and those that speak VISCA or Pelco-D to cameras. Each open port has one thread that
// reads it, and that opens it again when its USB adapter has dropped out. Every failure is logged here.
#pragma once

#include "platform/serial_line.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

namespace orva::serial {

using platform::FlowControl;
using platform::LineSettings;
using platform::LineSignal;
using platform::Parity;
using platform::StopBits;

using Bytes = std::span<const uint8_t>;
// A receiver runs on the port's thread; the bytes are valid during the call. What arrives without a receiver is
// dropped.
using Receiver = std::function<void(Bytes)>;

enum class [[nodiscard]] Result{Success, Failed, BadCommand};

// Releasing a connection waits for a running receiver, unless the receiver itself releases it, and the last one closes
// the port. Sends may come from any thread. They go out one after the other, and each returns when it is on the line.
class Connection;
struct ConnectionCloser {
  void operator()(Connection* connection) const;
};
using ConnectionPtr = std::unique_ptr<Connection, ConnectionCloser>;

// A plain port passes bytes unchanged in both directions. platform/serial_line.h says what a port number means.
std::vector<int32_t> TYRSPORT_ENUM_AVAILABLE_COM_PORT();
ConnectionPtr TYRSPORT_CREATE_SERIAL_PORT(int32_t port, const LineSettings& settings); // null: it did not open
void TYRSPORT_REGISTER_RECEIVE_DATA_CALLBACK(Connection& connection, Receiver receiver);
Result TYRSPORT_SEND_COMMAND_DATA(Connection& connection, Bytes data);
Result TYRSPORT_SEND_TYPICAL_SIGNAL(Connection& connection, LineSignal signal);

// Several cameras may be on one line. There is a connection for each, to the same port with the same settings; only a
// plain port has its line to itself.

// A VISCA connection has 8 data bits, no parity and one stop bit. `port` is "COM3", "3" or a device path.
ConnectionPtr TyViscaCreateConnection(uint8_t address, std::string_view port, uint32_t baudRate);
// The receiver gets one whole reply per call, header and terminator included: those of its own camera, and of cameras
// that have no connection.
void TyViscaRegisterReceivedDataCallback(Connection& connection, Receiver receiver);
// Adds the header (for addresses 1 to 7, or 8 for all cameras) and the terminator where the command lacks them.
Result TyViscaSend_ViscaCommand(Connection& connection, Bytes command);

// Pelco-D replies have no terminator and differ in length by camera, so all receivers of the line get the bytes as they
// come.
ConnectionPtr TyViscaCreatePelcoConnection(int32_t port, uint8_t address, const LineSettings& settings);
void TyViscaRegisterReceivedPelcoDataCallback(Connection& connection, Receiver receiver);
// Frames four bytes (two of command, two of data); a valid frame of seven bytes passes unchanged.
Result TyViscaSend_PelcoD_Command(Connection& connection, Bytes command);

} // namespace orva::serial

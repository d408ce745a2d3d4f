// Opens a serial line of the operating system in raw mode, and knows the numbers by which hosts name the ports.
#pragma once

#include "platform/interruption.h"

#include <chrono>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace orva::platform {

enum class Parity : uint32_t { None, Odd, Even, Mark, Space };
enum class StopBits : uint32_t { One, OneAndAHalf, Two };
enum class FlowControl : uint32_t { None, RtsCts, XonXoff, DtrDsr, RtsCtsAndXonXoff, DtrDsrAndXonXoff };
enum class LineSignal : uint32_t { DtrOn, DtrOff, RtsOn, RtsOff, BreakOn, BreakOff, Xon, Xoff };

struct LineSettings {
  uint32_t baudRate = 9600;
  uint32_t dataBits = 8;
  Parity parity = Parity::None;
  StopBits stopBits = StopBits::One;
  FlowControl flowControl = FlowControl::None;
  bool operator==(const LineSettings&) const = default;
};

// Returns false for values out of range and for DTR/DSR flow control, which Linux does not have.
bool IsSupported(const LineSettings& settings);

// Ports 1 to 100 are /dev/ttyS0 and up, 101 to 200 /dev/ttyUSB0 and up, 201 to 300 /dev/ttyACM0 and up. The variable
// ORVA_SERIAL_PORTS ("1=/dev/ttyUSB0,2=/dev/serial/by-id/...") comes first. The path is empty when there is no such
// port.
std::string SerialPortPath(int32_t number);
std::string SerialPortPath(std::string_view name); // "COM3", "3" or the path of a device
std::vector<int32_t> PresentSerialPorts();         // ascending; opens none of them

// One thread may read while another writes.
class SerialLine {
 public:
  // Returns null, with the reason in `error`, if the path is no terminal, is in use or refuses the settings.
  static std::unique_ptr<SerialLine> Open(const std::string& path, const LineSettings& settings, std::string& error);
  ~SerialLine();
  SerialLine(const SerialLine&) = delete;
  SerialLine& operator=(const SerialLine&) = delete;

  // Waits for data and returns their size. It is 0 once `stop` is raised, or when the device has gone.
  size_t Read(std::span<uint8_t> buffer, const Interruption& stop) const;
  // Returns when the line has carried the data, so that nothing waits in front of the next ones. False: the device has
  // gone, or flow control holds the line for seconds; what was left is then dropped.
  bool Write(std::span<const uint8_t> data) const;
  bool Signal(LineSignal signal) const;

 private:
  SerialLine(int device, const LineSettings& settings) : device(device), settings(settings) {}
  std::chrono::microseconds TimeToSend(size_t bytes) const;

  const int device;
  const LineSettings settings;
};

} // namespace orva::platform

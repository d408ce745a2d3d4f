// Opens a serial line of the operating system in raw mode, and knows the numbers by which hosts name the ports.
#pragma once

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

  // Waits for data and returns their size. It is 0 after Interrupt, or when the device has gone.
  size_t Read(std::span<uint8_t> buffer);
  bool Write(std::span<const uint8_t> data); // false also if flow control holds the line for seconds
  bool Signal(LineSignal signal);
  void Interrupt(); // ends this and every later Read

 private:
  SerialLine(int device, int wakeUp, uint32_t baudRate) : device(device), wakeUp(wakeUp), baudRate(baudRate) {}
  std::chrono::milliseconds TimeToSend(size_t bytes) const;
  void Drain();

  const int device, wakeUp;
  const uint32_t baudRate;
};

} // namespace orva::platform

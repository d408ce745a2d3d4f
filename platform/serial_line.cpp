/*
 * Maps port numbers and names to device paths, and drives one terminal device through non-blocking
 * calls. SerialLine::Open alone makes a SerialLine: it checks the settings, takes the lock and
 * configures the device first, so the other methods can rely on a valid rate and a raw line. Read
 * then sleeps in the Interruption until there is something to fetch, while Write polls the
 * driver's queue against the clock. The two share only the descriptor and the settings, both
 * const.
 */
#include "platform/serial_line.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <map>
#include <optional>
#include <sstream>
#include <system_error>
#include <thread>

// This file uses the kernel's own termios2, because the C library's termios has no rates such as 14400 and 56000.
#include <asm/termbits.h>
#include <fcntl.h>
#include <strings.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace orva::platform {
namespace {

using Clock = std::chrono::steady_clock;

constexpr const char* DeviceFamilies[] = {"ttyS", "ttyUSB", "ttyACM"};
constexpr int32_t PortsPerFamily = 100;
constexpr int32_t LastPort = PortsPerFamily * std::size(DeviceFamilies);

// The whole text has to be the number: "12a", "+3" and an empty text give nothing. "-1" passes, so
// SerialPortPath checks the range.
std::optional<int32_t> NumberOf(std::string_view text) {
  int32_t number = 0;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
  return error == std::errc() && end == text.end() ? std::optional(number) : std::nullopt;
}

// The variable is read anew at each call. Entries without an equals sign or with a bad number are
// skipped, and a later entry replaces an earlier one of the same number. An empty path, as in
// "3=", switches port 3 off, because it still hides the default device.
std::map<int32_t, std::string> ConfiguredPorts() {
  const char* const setting = std::getenv("ORVA_SERIAL_PORTS");
  std::istringstream entries(setting ? setting : "");
  std::map<int32_t, std::string> ports;
  for (std::string entry; std::getline(entries, entry, ',');) {
    const size_t equals = entry.find('=');
    if (equals == entry.npos) continue;
    if (const auto number = NumberOf(entry.substr(0, equals))) ports[*number] = entry.substr(equals + 1);
  }
  return ports;
}

// Needs a number from 1 to LastPort, or the index leaves the array. Port 101 gives 100 / 100 = 1
// and 100 % 100 = 0, so ttyUSB0.
std::string DefaultDevice(int32_t number) {
  return DeviceFamilies[(number - 1) / PortsPerFamily] + std::to_string((number - 1) % PortsPerFamily);
}

// The kernel makes ttyS nodes whether or not there is a UART behind them; those without one have type 0.
bool IsPresent(const std::string& device) {
  int type = 0;
  const bool hasNoUart = std::ifstream("/sys/class/tty/" + device + "/type") >> type && type == 0;
  return !hasNoUart && access(("/dev/" + device).c_str(), F_OK) == 0;
}

// Standard rates go by their codes, which stty and older drivers understand.
tcflag_t RateCode(uint32_t baudRate) {
  constexpr std::pair<uint32_t, tcflag_t> Codes[] = {
      {110, B110},   {300, B300},     {600, B600},     {1200, B1200},   {2400, B2400},    {4800, B4800},
      {9600, B9600}, {19200, B19200}, {38400, B38400}, {57600, B57600}, {115200, B115200}};
  for (const auto& [rate, code] : Codes)
    if (rate == baudRate) return code;
  return BOTHER;
}

// Starts from zeros, so echo, line editing and output translation are off whatever the port was
// set to before. IsSupported must have passed, since data bits and parity index the tables: 7 and
// Even pick Sizes[2], CS7, and Parities[2], PARENB.
bool Configure(int device, const LineSettings& settings) {
  constexpr tcflag_t Sizes[] = {CS5, CS6, CS7, CS8};
  constexpr tcflag_t Parities[] = {0, PARENB | PARODD, PARENB, PARENB | CMSPAR | PARODD, PARENB | CMSPAR};
  const FlowControl flow = settings.flowControl;
  termios2 mode{};
  mode.c_cflag = CREAD | CLOCAL | HUPCL | RateCode(settings.baudRate) | Sizes[settings.dataBits - 5] |
                 Parities[size_t(settings.parity)];
  // A UART makes one and a half stop bits of this flag with five data bits, and two otherwise.
  if (settings.stopBits != StopBits::One) mode.c_cflag |= CSTOPB;
  if (flow == FlowControl::RtsCts || flow == FlowControl::RtsCtsAndXonXoff) mode.c_cflag |= CRTSCTS;
  mode.c_iflag = IGNBRK;
  if (flow == FlowControl::XonXoff || flow == FlowControl::RtsCtsAndXonXoff) mode.c_iflag |= IXON | IXOFF;
  mode.c_ispeed = mode.c_ospeed = settings.baudRate;
  // With 0 here a read of an idle line would return 0 instead of failing with EAGAIN, and Read
  // would end as if the device had gone.
  mode.c_cc[VMIN] = 1;
  // Signal needs these two even without XON/XOFF flow control, because the kernel sends them for
  // TCION and TCIOFF.
  mode.c_cc[VSTART] = 0x11;
  mode.c_cc[VSTOP] = 0x13;
  return ioctl(device, TCSETS2, &mode) == 0 && ioctl(device, TCFLSH, TCIFLUSH) == 0;
}

} // namespace

bool IsSupported(const LineSettings& settings) {
  return settings.baudRate > 0 && settings.dataBits >= 5 && settings.dataBits <= 8 &&
         settings.parity <= Parity::Space && settings.stopBits <= StopBits::Two &&
         settings.flowControl <= FlowControl::RtsCtsAndXonXoff && settings.flowControl != FlowControl::DtrDsr;
}

std::string SerialPortPath(int32_t number) {
  const auto configured = ConfiguredPorts();
  if (configured.contains(number)) return configured.at(number);
  return number >= 1 && number <= LastPort ? "/dev/" + DefaultDevice(number) : "";
}

std::string SerialPortPath(std::string_view name) {
  if (name.starts_with('/')) return std::string(name);
  if (name.size() > 3 && strncasecmp(name.data(), "COM", 3) == 0) name.remove_prefix(3);
  const auto number = NumberOf(name);
  return number ? SerialPortPath(*number) : "";
}

std::vector<int32_t> PresentSerialPorts() {
  const auto configured = ConfiguredPorts();
  std::vector<int32_t> numbers;
  for (const auto& [number, path] : configured)
    if (access(path.c_str(), F_OK) == 0) numbers.push_back(number);
  for (int32_t number = 1; number <= LastPort; ++number)
    if (!configured.contains(number) && IsPresent(DefaultDevice(number))) numbers.push_back(number);
  std::ranges::sort(numbers);
  return numbers;
}

std::unique_ptr<SerialLine> SerialLine::Open(const std::string& path, const LineSettings& settings,
                                             std::string& error) {
  if (!IsSupported(settings)) {
    error = "the line settings are not supported";
    return nullptr;
  }
  // O_NONBLOCK keeps open from waiting for a carrier, as CLOCAL may not be set yet. The lock comes
  // before Configure, so that a failed attempt leaves the settings of a line in use alone.
  const int device = open(path.c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
  // Two readers of one line would each get a part of the replies.
  const bool isReady = device >= 0 && flock(device, LOCK_EX | LOCK_NB) == 0 && Configure(device, settings);
  if (isReady) return std::unique_ptr<SerialLine>(new SerialLine(device, settings));
  // errno is read before close, which may change it.
  error = errno == EWOULDBLOCK ? "the port is in use" : std::generic_category().message(errno);
  if (device >= 0) close(device);
  return nullptr;
}

SerialLine::~SerialLine() {
  flock(device, LOCK_UN); // a process that the host has forked has the open device, too
  close(device);
}

// Counts one and a half stop bits as two, so the estimate errs on the long side. With 8 data bits,
// no parity and one stop bit, 960 bytes at 9600 baud are 9600 bits, or one second.
std::chrono::microseconds SerialLine::TimeToSend(size_t bytes) const {
  const uint32_t bitsPerByte =
      1 + settings.dataBits + (settings.parity != Parity::None) + (settings.stopBits == StopBits::One ? 1 : 2);
  return std::chrono::microseconds(uint64_t(bytes) * bitsPerByte * 1'000'000 / settings.baudRate);
}

size_t SerialLine::Read(std::span<uint8_t> buffer, const Interruption& stop) const {
  constexpr std::chrono::milliseconds UntilRaised{-1};
  while (stop.Wait(UntilRaised, {{device, POLLIN, 0}})) {
    const ssize_t size = read(device, buffer.data(), buffer.size());
    if (size >= 0) return size_t(size);
    // A wakeup without data goes back to waiting. Other errors end like a raised `stop`, so the
    // caller has to look at `stop` to tell them apart.
    if (errno != EAGAIN && errno != EINTR) return 0;
  }
  return 0;
}

// Adapters have buffers that the kernel doesn't know of, so the time on the line counts as well.
bool SerialLine::Write(std::span<const uint8_t> data) const {
  constexpr std::chrono::milliseconds LongestStall{2000}, Pause{1};
  const Clock::time_point sent = Clock::now() + TimeToSend(data.size());
  Clock::time_point end;
  // `least` is the smallest remainder so far. Whenever it shrinks the deadline moves on, so a slow
  // line may take as long as it needs, while a held one times out. With 480 bytes left at 9600
  // baud and ten bits each, the limit is 2 + 0.5 seconds from now.
  for (size_t least = SIZE_MAX;; std::this_thread::sleep_for(Pause)) {
    const ssize_t taken = data.empty() ? 0 : write(device, data.data(), data.size());
    int held = 0;
    if ((taken < 0 && errno != EAGAIN && errno != EINTR) || ioctl(device, TIOCOUTQ, &held) < 0) return false;
    if (taken > 0) data = data.subspan(size_t(taken));
    const size_t left = data.size() + size_t(held);
    const Clock::time_point now = Clock::now();
    if (!left && now >= sent) return true;
    if (left < least) least = left, end = now + LongestStall + TimeToSend(left);
    // With nothing left only `sent` is still to come, so no deadline applies.
    if (!left || now < end) continue;
    ioctl(device, TCFLSH, TCOFLUSH); // a late "move" would be worse than none, and close would wait for it
    return false;
  }
}

bool SerialLine::Signal(LineSignal signal) const {
  const auto setModemLine = [&](int line, bool isOn) { return ioctl(device, isOn ? TIOCMBIS : TIOCMBIC, &line) == 0; };
  switch (signal) {
    case LineSignal::DtrOn:
    case LineSignal::DtrOff:
      return setModemLine(TIOCM_DTR, signal == LineSignal::DtrOn);
    case LineSignal::RtsOn:
    case LineSignal::RtsOff:
      return setModemLine(TIOCM_RTS, signal == LineSignal::RtsOn);
    case LineSignal::BreakOn:
      return ioctl(device, TIOCSBRK) == 0;
    case LineSignal::BreakOff:
      return ioctl(device, TIOCCBRK) == 0;
    case LineSignal::Xon:
    case LineSignal::Xoff:
      return ioctl(device, TCXONC, signal == LineSignal::Xon ? TCION : TCIOFF) == 0;
  }
  return false;
}

} // namespace orva::platform

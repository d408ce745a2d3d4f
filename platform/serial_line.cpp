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
#include <poll.h>
#include <strings.h>
#include <sys/eventfd.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace orva::platform {
namespace {

using Clock = std::chrono::steady_clock;

constexpr const char* DeviceFamilies[] = {"ttyS", "ttyUSB", "ttyACM"};
constexpr int32_t PortsPerFamily = 100;
constexpr int32_t LastPort = PortsPerFamily * std::size(DeviceFamilies);
constexpr int StallMilliseconds = 2000; // beyond the time that the bytes need on the line

std::optional<int32_t> NumberOf(std::string_view text) {
  int32_t number = 0;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
  return error == std::errc() && end == text.end() ? std::optional(number) : std::nullopt;
}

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
  mode.c_cc[VMIN] = 1;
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
  const int device = open(path.c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
  // Two readers of one line would each get a part of the replies.
  const bool isReady = device >= 0 && flock(device, LOCK_EX | LOCK_NB) == 0 && Configure(device, settings);
  const int wakeUp = isReady ? eventfd(0, EFD_CLOEXEC) : -1;
  if (wakeUp >= 0) return std::unique_ptr<SerialLine>(new SerialLine(device, wakeUp, settings.baudRate));
  error = errno == EWOULDBLOCK ? "the port is in use" : std::generic_category().message(errno);
  if (device >= 0) close(device);
  return nullptr;
}

SerialLine::~SerialLine() {
  Drain();
  close(wakeUp);
  flock(device, LOCK_UN); // a process that the host has forked has the open device, too
  close(device);
}

// The last command, often "stop", must still go out; but close would wait 30 s for a line that flow control holds.
void SerialLine::Drain() {
  const auto end = Clock::now() + std::chrono::milliseconds(StallMilliseconds);
  for (int waiting = 0; ioctl(device, TIOCOUTQ, &waiting) == 0 && waiting > 0;) {
    if (Clock::now() > end) {
      ioctl(device, TCFLSH, TCOFLUSH);
      return;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
}

std::chrono::milliseconds SerialLine::TimeToSend(size_t bytes) const {
  constexpr size_t MostBitsPerByte = 12;
  return std::chrono::milliseconds(bytes * MostBitsPerByte * 1000 / baudRate);
}

size_t SerialLine::Read(std::span<uint8_t> buffer) {
  for (;;) {
    pollfd watched[] = {{wakeUp, POLLIN, 0}, {device, POLLIN, 0}};
    if ((poll(watched, 2, -1) < 0 && errno != EINTR) || watched[0].revents) return 0;
    const ssize_t size = read(device, buffer.data(), buffer.size());
    if (size >= 0) return size_t(size);
    if (errno != EAGAIN && errno != EINTR) return 0;
  }
}

bool SerialLine::Write(std::span<const uint8_t> data) {
  const auto end = Clock::now() + std::chrono::milliseconds(StallMilliseconds) + TimeToSend(data.size());
  while (!data.empty()) {
    const ssize_t size = write(device, data.data(), data.size());
    if (size > 0) {
      data = data.subspan(size_t(size));
      continue;
    }
    if ((size < 0 && errno != EAGAIN && errno != EINTR) || Clock::now() > end) return false;
    pollfd watched = {device, POLLOUT, 0};
    poll(&watched, 1, 100);
  }
  return true;
}

bool SerialLine::Signal(LineSignal signal) {
  const auto setModemLine = [&](int line, bool isOn) { return ioctl(device, isOn ? TIOCMBIS : TIOCMBIC, &line) == 0; };
  switch (signal) {
    case LineSignal::DtrOn:
    case LineSignal::DtrOff:
      return setModemLine(TIOCM_DTR, signal == LineSignal::DtrOn);
    case LineSignal::RtsOn:
    case LineSignal::RtsOff:
      return setModemLine(TIOCM_RTS, signal == LineSignal::RtsOn);
    case LineSignal::BreakOn:
      Drain(); // the kernel would wait for the output without a limit
      return ioctl(device, TIOCSBRK) == 0;
    case LineSignal::BreakOff:
      return ioctl(device, TIOCCBRK) == 0;
    case LineSignal::Xon:
    case LineSignal::Xoff:
      return ioctl(device, TCXONC, signal == LineSignal::Xon ? TCION : TCIOFF) == 0;
  }
  return false;
}

void SerialLine::Interrupt() { eventfd_write(wakeUp, 1); }

} // namespace orva::platform

#include "companions/serial/serial.h"

#include "companions/log.h"
#include "platform/leavable_thread.h"

#include <algorithm>
#include <array>
#include <condition_variable>
#include <map>
#include <mutex>
#include <numeric>
#include <optional>
#include <string>

namespace orva::serial {
namespace {

constexpr uint8_t ViscaHeader = 0x80, ViscaTerminator = 0xFF, ViscaBroadcast = 8;
constexpr size_t LongestViscaPacket = 256; // 16 by the book, but some cameras send and take more
constexpr uint8_t PelcoSync = 0xFF;
constexpr size_t PelcoCommandSize = 4, PelcoFrameSize = 7;

enum class Use { Plain, Visca, PelcoD };

// Whoever asks first has the line first. A "stop" would otherwise wait while another thread sends move after move.
class Turns {
 public:
  void lock() {
    std::unique_lock guard(mutex);
    const uint64_t own = next++;
    changed.wait(guard, [&] { return current == own; });
  }
  void unlock() {
    const std::lock_guard guard(mutex);
    ++current;
    changed.notify_all();
  }

 private:
  std::mutex mutex; // guards the rest
  std::condition_variable changed;
  uint64_t next = 0, current = 0;
};

struct Listener {
  const uint8_t address; // of the camera
  std::shared_ptr<const Receiver> receiver = nullptr;
};

// An open line, with the thread that reads it. The cameras on one line are wired in a row, so the connections to them
// share it.
class Line : public std::enable_shared_from_this<Line> {
 public:
  using ListenerPointer = std::shared_ptr<Listener>;

  static std::shared_ptr<Line> Join(const std::string& path, const LineSettings& settings, Use use,
                                    const ListenerPointer& listener) {
    static std::mutex& lock = *new std::mutex; // guards `lines`
    static auto& lines = *new std::vector<std::weak_ptr<Line>>;
    const std::lock_guard guard(lock);
    std::erase_if(lines, [](const std::weak_ptr<Line>& line) { return line.expired(); });
    for (const std::weak_ptr<Line>& known : lines)
      if (const auto line = known.lock(); line && line->IsFor(path, settings, use) && line->Add(listener)) return line;
    const auto line = std::make_shared<Line>(path, settings, use, listener);
    if (!line->Start()) return nullptr;
    lines.push_back(line);
    return line;
  }

  Line(std::string path, const LineSettings& settings, Use use, const ListenerPointer& listener)
      : path(std::move(path)), settings(settings), use(use), listeners{listener} {}

  // Waits for a running call of the listener, but not on the line's own thread, which is in that call. The last one
  // closes the port, and waits for that as well, unless the thread is still in a call of another that leaves: that may
  // need the host's thread, which waits here.
  void Leave(const ListenerPointer& listener) {
    std::unique_lock guard(lock);
    std::erase(listeners, listener);
    changed.wait(guard, [&] { return called != listener || thread.IsCurrent(); });
    if (!listeners.empty()) return;
    stop.Raise();
    const bool isCalling = called != nullptr;
    guard.unlock();
    if (!isCalling) thread.Join(platform::WithoutLimit);
  }

  void SetReceiver(Listener& listener, Receiver receiver) {
    auto replacement = std::make_shared<const Receiver>(std::move(receiver));
    const std::lock_guard guard(lock);
    listener.receiver.swap(replacement);
  }

  Result Send(Bytes data) {
    const std::lock_guard turn(turns);
    const auto open = Device();
    return open && open->Write(data) ? Result::Success : Fail(Result::Failed, "the line is held or has gone");
  }

  Result Signal(LineSignal signal) {
    const std::lock_guard turn(turns);
    const auto open = Device();
    if (!open || !open->Signal(signal)) return Fail(Result::Failed, "the device refused the signal");
    if (signal <= LineSignal::RtsOff) modemLines[uint32_t(signal) / 2] = signal;
    return Result::Success;
  }

  Result Fail(Result result, const char* reason) const {
    CompanionLog("serial port %s: %s", path.c_str(), reason);
    return result;
  }

 private:
  using DevicePointer = std::shared_ptr<platform::SerialLine>;

  bool IsFor(const std::string& itsPath, const LineSettings& itsSettings, Use itsUse) const {
    return use != Use::Plain && path == itsPath && settings == itsSettings && use == itsUse;
  }
  bool Add(const ListenerPointer& listener) {
    const std::lock_guard guard(lock);
    if (listeners.empty()) return false; // it is being closed
    listeners.push_back(listener);
    return true;
  }

  bool Start() {
    std::string error = "there is no port of that name or number";
    if (!path.empty()) device = platform::SerialLine::Open(path, settings, error);
    if (device)
      thread = platform::LeavableThread("orva-serial", [self = shared_from_this()] { self->Run(); });
    else
      CompanionLog("serial port %s did not open: %s", path.c_str(), error.c_str());
    return device != nullptr;
  }

  // A USB adapter may drop out for a moment. It gets its old name only if nobody holds the dead device any more.
  void Run() {
    for (DevicePointer open = Device(); open; open = AwaitReturn()) {
      Receive(*open);
      open.reset();
      SetDevice(nullptr);
      if (stop.Wait(std::chrono::milliseconds(0))) CompanionLog("serial port %s has gone", path.c_str());
    }
  }

  DevicePointer AwaitReturn() {
    constexpr std::chrono::seconds RetryPause(1);
    std::string error;
    DevicePointer open;
    while (!open && stop.Wait(RetryPause)) open = platform::SerialLine::Open(path, settings, error);
    if (!open) return nullptr;
    CompanionLog("serial port %s is back", path.c_str());
    const std::lock_guard turn(turns);
    for (const auto& line : modemLines) open->Signal(line.second); // opening has raised both
    SetDevice(open);
    return open;
  }

  DevicePointer Device() {
    const std::lock_guard guard(lock);
    return device;
  }
  void SetDevice(const DevicePointer& next) {
    const std::lock_guard guard(lock);
    device = next;
  }

  void Receive(const platform::SerialLine& open) {
    std::array<uint8_t, 1024> buffer;
    viscaReply.clear();
    while (const size_t size = open.Read(buffer, stop)) {
      const Bytes data(buffer.data(), size);
      if (use == Use::Visca)
        CollectViscaReplies(data);
      else
        Deliver(data, std::nullopt);
    }
  }

  void CollectViscaReplies(Bytes data) {
    for (const uint8_t byte : data) {
      if (viscaReply.size() == LongestViscaPacket) viscaReply.clear(); // noise, or a wrong baud rate
      viscaReply.push_back(byte);
      if (byte != ViscaTerminator) continue;
      Deliver(viscaReply, viscaReply.front() >> 4 & 7);
      viscaReply.clear();
    }
  }

  // A camera's reply is for its own connections; if it has none, all get it.
  void Deliver(Bytes data, std::optional<uint8_t> camera) {
    std::unique_lock guard(lock);
    std::vector<ListenerPointer> receiving = listeners;
    const auto isOther = [&](const ListenerPointer& listener) { return listener->address != camera; };
    if (!std::ranges::all_of(receiving, isOther)) std::erase_if(receiving, isOther);
    for (const ListenerPointer& listener : receiving) {
      const auto receiver = listener->receiver;
      if (!receiver || !*receiver || !std::ranges::count(listeners, listener)) continue;
      called = listener;
      guard.unlock();
      (*receiver)(data);
      guard.lock();
      called.reset();
      changed.notify_all();
    }
  }

  const std::string path;
  const LineSettings settings;
  const Use use;
  platform::Interruption stop;
  platform::LeavableThread thread;
  std::vector<uint8_t> viscaReply; // as far as it has come; only the thread uses it

  Turns turns;                               // for a whole message; guards `modemLines`, and comes before the lock
  std::map<uint32_t, LineSignal> modemLines; // as the host has set DTR and RTS

  std::mutex lock; // guards the rest and what is in the listeners; never held during a call
  std::condition_variable changed;
  DevicePointer device; // null while it is unplugged
  std::vector<ListenerPointer> listeners;
  ListenerPointer called;
};

uint8_t PelcoChecksum(Bytes frame) { return uint8_t(std::accumulate(&frame[1], &frame[PelcoFrameSize - 1], 0)); }

} // namespace

class Connection {
 public:
  static ConnectionPtr Open(const std::string& path, const LineSettings& settings, Use use, uint8_t address = 0) {
    const auto listener = std::make_shared<Listener>(address);
    const auto line = Line::Join(path, settings, use, listener);
    return ConnectionPtr(line ? new Connection(line, listener) : nullptr);
  }
  Connection(std::shared_ptr<Line> line, std::shared_ptr<Listener> listener)
      : line(std::move(line)), listener(std::move(listener)) {}
  ~Connection() { line->Leave(listener); }

  const std::shared_ptr<Line> line;
  const std::shared_ptr<Listener> listener;
};

void ConnectionCloser::operator()(Connection* connection) const { delete connection; }

std::vector<int32_t> TYRSPORT_ENUM_AVAILABLE_COM_PORT() { return platform::PresentSerialPorts(); }

ConnectionPtr TYRSPORT_CREATE_SERIAL_PORT(int32_t port, const LineSettings& settings) {
  return Connection::Open(platform::SerialPortPath(port), settings, Use::Plain);
}

void TYRSPORT_REGISTER_RECEIVE_DATA_CALLBACK(Connection& connection, Receiver receiver) {
  connection.line->SetReceiver(*connection.listener, std::move(receiver));
}

Result TYRSPORT_SEND_COMMAND_DATA(Connection& connection, Bytes data) { return connection.line->Send(data); }

Result TYRSPORT_SEND_TYPICAL_SIGNAL(Connection& connection, LineSignal signal) {
  return connection.line->Signal(signal);
}

ConnectionPtr TyViscaCreateConnection(uint8_t address, std::string_view port, uint32_t baudRate) {
  return Connection::Open(platform::SerialPortPath(port), {.baudRate = baudRate}, Use::Visca, address);
}

void TyViscaRegisterReceivedDataCallback(Connection& connection, Receiver receiver) {
  connection.line->SetReceiver(*connection.listener, std::move(receiver));
}

Result TyViscaSend_ViscaCommand(Connection& connection, Bytes command) {
  if (command.empty() || command.front() == ViscaTerminator)
    return connection.line->Fail(Result::BadCommand, "the VISCA command is empty");
  if (command.size() > LongestViscaPacket) // it would hold the line, and the caller, for minutes
    return connection.line->Fail(Result::BadCommand, "the VISCA command is too long");
  std::vector<uint8_t> packet;
  // Only a header has the top bit set at the start of a packet.
  if (!(command.front() & ViscaHeader)) {
    if (connection.listener->address < 1 || connection.listener->address > ViscaBroadcast)
      return connection.line->Fail(Result::BadCommand, "a VISCA address is 1 to 7, or 8 for all cameras");
    packet.push_back(ViscaHeader | connection.listener->address);
  }
  std::ranges::copy(command, std::back_inserter(packet));
  if (packet.back() != ViscaTerminator) packet.push_back(ViscaTerminator);
  return connection.line->Send(packet);
}

ConnectionPtr TyViscaCreatePelcoConnection(int32_t port, uint8_t address, const LineSettings& settings) {
  return Connection::Open(platform::SerialPortPath(port), settings, Use::PelcoD, address);
}

void TyViscaRegisterReceivedPelcoDataCallback(Connection& connection, Receiver receiver) {
  connection.line->SetReceiver(*connection.listener, std::move(receiver));
}

Result TyViscaSend_PelcoD_Command(Connection& connection, Bytes command) {
  if (command.size() == PelcoFrameSize && command.front() == PelcoSync && command.back() == PelcoChecksum(command))
    return connection.line->Send(command);
  if (command.size() != PelcoCommandSize)
    return connection.line->Fail(Result::BadCommand, "a Pelco-D command is four bytes, or a valid frame of seven");
  std::array<uint8_t, PelcoFrameSize> frame = {PelcoSync, connection.listener->address};
  std::ranges::copy(command, &frame[2]);
  frame.back() = PelcoChecksum(frame);
  return connection.line->Send(frame);
}

} // namespace orva::serial

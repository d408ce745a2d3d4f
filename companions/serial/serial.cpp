#include "companions/serial/serial.h"

#include "companions/log.h"
#include "platform/leavable_thread.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>
#include <numeric>
#include <string>

namespace orva::serial {
namespace {

constexpr uint8_t ViscaHeader = 0x80, ViscaTerminator = 0xFF, ViscaBroadcast = 8;
constexpr size_t LongestViscaPacket = 256; // 16 by the book, but some cameras send and take more
constexpr uint8_t PelcoSync = 0xFF;
constexpr size_t PelcoCommandSize = 4, PelcoFrameSize = 7;

enum class Replies { AsTheyCome, Visca };

// A connection shares its reader with the thread, which outlives a connection that is released from its own receiver.
struct Reader {
  std::string path;
  std::unique_ptr<platform::SerialLine> line;
  Replies replies = Replies::AsTheyCome;
  std::atomic<bool> isClosed = false;

  std::mutex lock; // guards the receiver, never held during a call
  std::shared_ptr<const Receiver> receiver;

  std::vector<uint8_t> viscaReply; // as far as it has come; only the thread uses it

  void Deliver(Bytes data) {
    std::unique_lock guard(lock);
    const auto current = receiver;
    guard.unlock();
    if (current && *current && !isClosed) (*current)(data);
  }

  void CollectViscaReplies(Bytes data) {
    for (const uint8_t byte : data) {
      if (viscaReply.size() == LongestViscaPacket) viscaReply.clear(); // noise, or a wrong baud rate
      viscaReply.push_back(byte);
      if (byte != ViscaTerminator) continue;
      Deliver(viscaReply);
      viscaReply.clear();
    }
  }

  void Run() {
    std::array<uint8_t, 1024> buffer;
    while (const size_t size = line->Read(buffer)) {
      const Bytes data(buffer.data(), size);
      if (replies == Replies::Visca)
        CollectViscaReplies(data);
      else
        Deliver(data);
    }
    if (!isClosed) CompanionLog("serial port %s has gone", path.c_str());
  }
};

uint8_t PelcoChecksum(Bytes frame) { return uint8_t(std::accumulate(&frame[1], &frame[PelcoFrameSize - 1], 0)); }

} // namespace

class Connection {
 public:
  static ConnectionPtr Open(const std::string& path, const LineSettings& settings, Replies replies, uint8_t address) {
    auto reader = std::make_shared<Reader>();
    std::string error = "there is no port of that name or number";
    if (!path.empty()) reader->line = platform::SerialLine::Open(path, settings, error);
    if (!reader->line) {
      CompanionLog("serial port %s did not open: %s", path.c_str(), error.c_str());
      return nullptr;
    }
    reader->path = path;
    reader->replies = replies;
    return ConnectionPtr(new Connection(std::move(reader), address));
  }

  ~Connection() {
    reader->isClosed = true;
    reader->line->Interrupt();
    thread.Join(platform::WithoutLimit); // the receiver may use what its owner frees next
  }

  void SetReceiver(Receiver receiver) {
    auto replacement = std::make_shared<const Receiver>(std::move(receiver));
    const std::lock_guard guard(reader->lock);
    reader->receiver.swap(replacement);
  }

  Result Send(Bytes data) {
    const std::lock_guard guard(sending);
    return reader->line->Write(data) ? Result::Success : Fail(Result::Failed, "the line is held or has gone");
  }

  Result Signal(LineSignal signal) {
    const std::lock_guard guard(sending);
    return reader->line->Signal(signal) ? Result::Success : Fail(Result::Failed, "the device refused the signal");
  }

  Result Fail(Result result, const char* reason) const {
    CompanionLog("serial port %s: %s", reader->path.c_str(), reason);
    return result;
  }

  const uint8_t address;

 private:
  Connection(std::shared_ptr<Reader> opened, uint8_t address)
      : address(address), reader(std::move(opened)), thread("orva-serial", [shared = reader] { shared->Run(); }) {}

  const std::shared_ptr<Reader> reader;
  std::mutex sending; // held for a whole message
  const platform::LeavableThread thread;
};

void ConnectionCloser::operator()(Connection* connection) const { delete connection; }

std::vector<int32_t> TYRSPORT_ENUM_AVAILABLE_COM_PORT() { return platform::PresentSerialPorts(); }

ConnectionPtr TYRSPORT_CREATE_SERIAL_PORT(int32_t port, const LineSettings& settings) {
  return Connection::Open(platform::SerialPortPath(port), settings, Replies::AsTheyCome, 0);
}

void TYRSPORT_REGISTER_RECEIVE_DATA_CALLBACK(Connection& connection, Receiver receiver) {
  connection.SetReceiver(std::move(receiver));
}

Result TYRSPORT_SEND_COMMAND_DATA(Connection& connection, Bytes data) { return connection.Send(data); }

Result TYRSPORT_SEND_TYPICAL_SIGNAL(Connection& connection, LineSignal signal) { return connection.Signal(signal); }

ConnectionPtr TyViscaCreateConnection(uint8_t address, std::string_view port, uint32_t baudRate) {
  return Connection::Open(platform::SerialPortPath(port), {.baudRate = baudRate}, Replies::Visca, address);
}

void TyViscaRegisterReceivedDataCallback(Connection& connection, Receiver receiver) {
  connection.SetReceiver(std::move(receiver));
}

Result TyViscaSend_ViscaCommand(Connection& connection, Bytes command) {
  if (command.empty() || command.front() == ViscaTerminator)
    return connection.Fail(Result::BadCommand, "the VISCA command is empty");
  if (command.size() > LongestViscaPacket) // it would hold the line, and the caller, for minutes
    return connection.Fail(Result::BadCommand, "the VISCA command is too long");
  std::vector<uint8_t> packet;
  // Only a header has the top bit set at the start of a packet.
  if (!(command.front() & ViscaHeader)) {
    if (connection.address < 1 || connection.address > ViscaBroadcast)
      return connection.Fail(Result::BadCommand, "a VISCA address is 1 to 7, or 8 for all cameras");
    packet.push_back(ViscaHeader | connection.address);
  }
  std::ranges::copy(command, std::back_inserter(packet));
  if (packet.back() != ViscaTerminator) packet.push_back(ViscaTerminator);
  return connection.Send(packet);
}

ConnectionPtr TyViscaCreatePelcoConnection(int32_t port, uint8_t address, const LineSettings& settings) {
  return Connection::Open(platform::SerialPortPath(port), settings, Replies::AsTheyCome, address);
}

void TyViscaRegisterReceivedPelcoDataCallback(Connection& connection, Receiver receiver) {
  connection.SetReceiver(std::move(receiver));
}

Result TyViscaSend_PelcoD_Command(Connection& connection, Bytes command) {
  if (command.size() == PelcoFrameSize && command.front() == PelcoSync && command.back() == PelcoChecksum(command))
    return connection.Send(command);
  if (command.size() != PelcoCommandSize)
    return connection.Fail(Result::BadCommand, "a Pelco-D command is four bytes, or a valid frame of seven");
  std::array<uint8_t, PelcoFrameSize> frame = {PelcoSync, connection.address};
  std::ranges::copy(command, &frame[2]);
  frame.back() = PelcoChecksum(frame);
  return connection.Send(frame);
}

} // namespace orva::serial

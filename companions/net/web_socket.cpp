#include "companions/net/web_socket.h"

#include "companions/bytes.h"
#include "companions/log.h"
#include "companions/net/encoding.h"

#include <utility>

namespace orva::net {
namespace {

enum Opcode : uint8_t { Continuation = 0, Text = 1, Close = 8, Ping = 9, Pong = 10 };
enum CloseCode : uint16_t { Normal = 1000, ProtocolError = 1002, PolicyViolation = 1008, TooBig = 1009 };
constexpr uint8_t FinalBit = 0x80, ReservedBits = 0x70, OpcodeBits = 0x0F, MaskBit = 0x80;
constexpr uint8_t LongestShort = 125, TwoByteLength = 126, EightByteLength = 127;
constexpr size_t MaskBytes = 4, MaxHeadBytes = 16 << 10;

constexpr Milliseconds PingPeriod{5000};
// TCP may try in vain while the network is back between two outages, and after the second it takes some seconds again.
constexpr int MostSilentPeriods = 10;

std::string AcceptValue(std::string_view key) {
  return ToBase64(Sha1(std::string(key) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11"));
}

void AppendMasked(std::string& to, std::string_view bytes, std::string_view mask) {
  const size_t start = to.size();
  to += bytes;
  if (mask.empty()) return;
  for (size_t at = 0; at < bytes.size(); ++at) to[start + at] ^= mask[at % MaskBytes];
}

std::string MakeFrame(Opcode opcode, std::string_view payload, bool isMasked) {
  const size_t size = payload.size(), lengthBytes = size <= LongestShort ? 0 : size <= 0xFFFF ? 2 : 8;
  const size_t length = !lengthBytes ? size : lengthBytes == 2 ? TwoByteLength : EightByteLength;
  const std::string mask = isMasked ? RandomBytes(MaskBytes) : "";
  std::string frame = {char(FinalBit | opcode), char((isMasked ? MaskBit : 0) | length)};
  frame += BigEndian(size, lengthBytes) + mask;
  AppendMasked(frame, payload, mask);
  return frame;
}

struct FrameHead {
  bool isFinal;
  uint8_t reserved, opcode;
  uint64_t payloadBytes;
  std::string_view mask;
  size_t size;
};

// Returns nothing while the head is incomplete.
std::optional<FrameHead> ReadFrameHead(std::string_view bytes) {
  if (bytes.size() < 2) return std::nullopt;
  const uint8_t first = bytes[0], second = bytes[1], length = second & ~MaskBit;
  const size_t lengthBytes = length == EightByteLength ? 8 : length == TwoByteLength ? 2 : 0;
  const size_t maskBytes = second & MaskBit ? MaskBytes : 0, size = 2 + lengthBytes + maskBytes;
  if (bytes.size() < size) return std::nullopt;
  const uint64_t payloadBytes = lengthBytes ? ReadBigEndian<uint64_t>(bytes.substr(2, lengthBytes)) : length;
  return FrameHead{.isFinal = bool(first & FinalBit),
                   .reserved = uint8_t(first & ReservedBits),
                   .opcode = uint8_t(first & OpcodeBits),
                   .payloadBytes = payloadBytes,
                   .mask = bytes.substr(2 + lengthBytes, maskBytes),
                   .size = size};
}

} // namespace

struct WebSocket::State : std::enable_shared_from_this<State> {
  State(EventLoop& loop, std::unique_ptr<TcpConnection> connection, Handlers handlers, bool isClient)
      : connection(std::move(connection)), handlers(std::move(handlers)), isClient(isClient), pings(loop) {}

  void Start() {
    connection->SetHandlers(
        {.onData = [this](std::string_view bytes) { Receive(bytes); }, .onClosed = [this] { ReportClosed(); }});
    connection->KeepRetrying();
    pings.Repeat(PingPeriod, [this] { CheckPeer(); });
  }

  void ReportClosed() {
    const auto self = shared_from_this();
    Release();
    handlers.onClosed();
  }

  void Release() {
    isEnding = true;
    pings.Cancel();
    connection.reset();
  }

  void CheckPeer() {
    if (++silentPeriods > MostSilentPeriods) {
      CompanionLog("[NET] the WebSocket peer %s no longer answers", connection->Remote().Text().c_str());
      return ReportClosed();
    }
    if (awaitedAccept.empty()) Send(Ping, "");
  }

  void Send(Opcode opcode, std::string_view payload) {
    if (isEnding) return;
    if (connection->UnsentBytes() > MaxUnsentBytes) return Fail(PolicyViolation, "it does not read");
    connection->Send(MakeFrame(opcode, payload, isClient));
  }

  void Fail(CloseCode code, const char* reason) {
    if (isEnding) return;
    CompanionLog("[NET] the WebSocket peer %s is dropped: %s", connection->Remote().Text().c_str(), reason);
    End(code, reason);
  }

  void End(CloseCode code, const char* reason) {
    isEnding = true;
    connection->Send(MakeFrame(Close, BigEndian(code, 2) + reason, isClient));
    connection->Finish();
  }

  void Receive(std::string_view bytes) {
    const auto self = shared_from_this(); // a handler may destroy the socket
    silentPeriods = 0;
    input += bytes;
    if (!awaitedAccept.empty() && !ReadResponse()) return;
    std::string_view rest = input;
    while (!isEnding && ReadFrame(rest)) continue;
    input.erase(0, input.size() - rest.size());
  }

  // Returns true once the server has accepted the handshake.
  bool ReadResponse() {
    const size_t end = input.find("\r\n\r\n");
    if (end == input.npos && input.size() < MaxHeadBytes) return false;
    const size_t fields = input.find("\r\n") + 2;
    const auto headers = end == input.npos ? std::nullopt : ParseHeaders(input.substr(fields, end + 2 - fields));
    if (!headers || !input.starts_with("HTTP/1.1 101") ||
        FindHeader(*headers, "Sec-WebSocket-Accept") != awaitedAccept) {
      CompanionLog("[NET] %s is no WebSocket server", connection->Remote().Text().c_str());
      ReportClosed();
      return false;
    }
    input.erase(0, end + 4);
    awaitedAccept.clear();
    handlers.onOpen();
    return true;
  }

  bool IsAllowed(const FrameHead& head) const {
    if (head.reserved || head.mask.empty() != isClient) return false;
    if (head.opcode == Text || head.opcode == Continuation) return (head.opcode == Continuation) == isInMessage;
    return head.opcode >= Close && head.opcode <= Pong && head.isFinal && head.payloadBytes <= LongestShort;
  }

  // Removes one frame from `bytes`. Returns false when there is no whole one.
  bool ReadFrame(std::string_view& bytes) {
    const std::optional<FrameHead> head = ReadFrameHead(bytes);
    if (!head) return false;
    if (!IsAllowed(*head)) {
      Fail(ProtocolError, "a frame that is malformed or not text");
      return false;
    }
    const bool isControl = head->opcode >= Close;
    if (!isControl && head->payloadBytes > MaxMessageBytes - message.size()) {
      Fail(TooBig, "a message that is too long");
      return false;
    }
    if (bytes.size() - head->size < head->payloadBytes) return false;

    std::string control;
    AppendMasked(isControl ? control : message, bytes.substr(head->size, head->payloadBytes), head->mask);
    bytes.remove_prefix(head->size + head->payloadBytes);
    if (head->opcode == Ping) Send(Pong, control);
    if (head->opcode == Close) End(Normal, "");
    if (isControl) return true;
    isInMessage = !head->isFinal;
    if (head->isFinal) handlers.onText(std::exchange(message, {}));
    return true;
  }

  std::unique_ptr<TcpConnection> connection; // null once it is closed
  const Handlers handlers;
  const bool isClient;
  Timer pings;
  std::string awaitedAccept; // empty once a client has the response to its handshake
  std::string input, message;
  int silentPeriods = 0;
  bool isInMessage = false, isEnding = false;
};

std::unique_ptr<WebSocket> WebSocket::Accept(EventLoop& loop, const HttpExchange& exchange, Handlers handlers) {
  const HttpRequest& request = exchange.Request();
  const std::string key(request.Header("Sec-WebSocket-Key"));
  if (request.method != "GET" || !EqualsIgnoringCase(request.Header("Upgrade"), "websocket") || key.empty() ||
      request.Header("Sec-WebSocket-Version") != "13") {
    exchange.Respond({.status = 400, .headers = {{"Sec-WebSocket-Version", "13"}}});
    return nullptr;
  }
  auto [connection, early] = exchange.TakeOver();
  if (!connection) return nullptr;
  connection->Send(
      "HTTP/1.1 101 Switching Protocols\r\n" +
      FormatFields({{"Upgrade", "websocket"}, {"Connection", "Upgrade"}, {"Sec-WebSocket-Accept", AcceptValue(key)}}));
  const auto state = std::make_shared<State>(loop, std::move(connection), std::move(handlers), /*isClient=*/false);
  state->input = std::move(early); // a client has to wait for the response, so there is no hurry
  state->Start();
  return std::make_unique<WebSocket>(state);
}

std::unique_ptr<WebSocket> WebSocket::Open(EventLoop& loop, std::unique_ptr<TcpConnection> connection,
                                           const std::string& host, Handlers handlers) {
  const std::string key = ToBase64(RandomBytes(16));
  connection->Send("GET / HTTP/1.1\r\n" + FormatFields({{"Host", host},
                                                        {"Upgrade", "websocket"},
                                                        {"Connection", "Upgrade"},
                                                        {"Sec-WebSocket-Key", key},
                                                        {"Sec-WebSocket-Version", "13"}}));
  const auto state = std::make_shared<State>(loop, std::move(connection), std::move(handlers), /*isClient=*/true);
  state->awaitedAccept = AcceptValue(key);
  state->Start();
  return std::make_unique<WebSocket>(state);
}

WebSocket::~WebSocket() {
  if (state->awaitedAccept.empty()) state->Send(Close, BigEndian(Normal, 2));
  state->Release();
}

void WebSocket::Send(std::string_view text) { state->Send(Text, text); }
bool WebSocket::IsSilent() const { return state->silentPeriods > 2; }
size_t WebSocket::UnsentBytes() const { return state->connection ? state->connection->UnsentBytes() : 0; }
void WebSocket::Refuse(const char* reason) { state->Fail(PolicyViolation, reason); }

} // namespace orva::net

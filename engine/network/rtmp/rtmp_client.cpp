/*
 * Leads one player's connection from the handshake to the stream. OnData feeds the handshake first
 * and the reader after it, and passes the reader's commands to OnCommand, which insists on connect
 * before it takes play or others. These steps share the phase, which only moves forward; Closing
 * ends the loop in OnData. Replies go out through Send, media through the viewer that Play
 * creates.
 */
#include "engine/network/rtmp/rtmp_client.h"

#include "companions/net/encoding.h"

namespace orva::network {
namespace {

constexpr char Version = 3;
constexpr size_t HandshakeBytes = 1536;
constexpr uint32_t WindowBytes = 5'000'000;
constexpr std::chrono::seconds IdleLimit{10}; // without playing, however much it sends
enum Event : uint16_t { StreamBegin = 0, PingRequest = 6, PingResponse = 7 };

std::string Information(const char* level, const char* code, std::string_view description) {
  return amf::Object({{"level", amf::Text(level)},
                      {"code", amf::Text(code)},
                      {"description", amf::Text(description)},
                      {"objectEncoding", amf::Number(0)}});
}

std::string WithoutQuery(const std::string& text) { return text.substr(0, text.find('?')); }

} // namespace

RtmpClient::RtmpClient(RtmpService& service, std::unique_ptr<net::TcpConnection> accepted)
    : service(service), connection(std::move(accepted)) {
  const auto onDrained = [this] {
    replies.OnDrained();
    if (viewer) viewer->Flush();
  };
  connection->SetHandlers({[this](std::string_view bytes) { OnData(bytes); }, [this] { Forget(); }, onDrained});
}

bool RtmpClient::IsOverdue(Clock::time_point now) const { return !viewer && now - idleSince > IdleLimit; }

void RtmpClient::OnData(std::string_view bytes) {
  // Keeps the client alive to the end of the loop, even if a step in it drops the last other
  // reference.
  const auto self = shared_from_this();
  if (phase < Phase::Connecting)
    ShakeHands(bytes);
  else
    reader.Add(bytes);
  // During the handshake the reader is empty, so this returns at once. When the handshake ends,
  // messages that came in the same bytes are handled here without waiting for more.
  while (phase != Phase::Closing) {
    const RtmpReader::Result result = reader.Next();
    if (result == RtmpReader::Result::NeedsMore) return;
    if (result == RtmpReader::Result::Malformed) return Close();
    const std::string_view body = reader.body;
    if (reader.type == RtmpType::Command) OnCommand(amf::Read(body));
    // This type has one byte in front of the values, which is skipped.
    if (reader.type == RtmpType::Amf3Command && !body.empty()) OnCommand(amf::Read(body.substr(1)));
    if (reader.type == RtmpType::UserControl && ReadBigEndian(body.substr(0, 2)) == PingRequest && body.size() == 6)
      Send(RtmpType::UserControl, ControlStream, BigEndian(PingResponse, 2).append(body.substr(2)));
  }
}

// This is the plain handshake: a version of 0 in our part tells clients not to look for a digest in it.
void RtmpClient::ShakeHands(std::string_view bytes) {
  handshake += bytes;
  if (handshake[0] != Version) return Close();
  // The client's first part is complete at 1 + 1536 bytes. The answer is the version, 1536 bytes
  // of our own (8 zeros and 1528 random ones) and an echo of the client's 1536.
  if (phase == Phase::Greeting && handshake.size() > HandshakeBytes) {
    connection->Send(Version + std::string(8, '\0') + net::RandomBytes(HandshakeBytes - 8) +
                     handshake.substr(1, HandshakeBytes));
    phase = Phase::Confirming;
  }
  // The client's echo of our part must be in as well, 1 + 2 * 1536 = 3073 bytes in all. Its
  // content isn't compared, and what lies behind it already belongs to the reader.
  if (handshake.size() <= 2 * HandshakeBytes) return;
  reader.Add(std::string_view(handshake).substr(1 + 2 * HandshakeBytes));
  std::string().swap(handshake);
  phase = Phase::Connecting;
  // Has to precede longer messages, because AppendRtmpMessage cuts at this size and the player
  // must know it to join the pieces.
  Send(RtmpType::SetPieceSize, ControlStream, BigEndian(RtmpPieceBytes, 4));
}

void RtmpClient::OnCommand(std::vector<amf::Value> values) {
  // Missing values become empty ones, so the indexes below hold for a short command too.
  values.resize(4); // the name, the transaction, an object and the first argument
  const std::string& name = values[0].text;
  const double transaction = values[1].number;
  const auto answer = [&](const std::string& value) {
    Send(RtmpType::Command, ControlStream, amf::Text("_result") + amf::Number(transaction) + amf::Null() + value);
  };
  if (phase == Phase::Connecting) return name == "connect" ? Connect(transaction, values[2]) : Close();
  if (name == "createStream") return answer(amf::Number(MediaStream));
  if (name == "getStreamLength") return answer(amf::Number(0));
  if (name == "play") return Play(values[3].text);
  if (name == "closeStream" || name == "deleteStream") return StopPlaying();
  if (name != "publish") return;
  SendStatus("error", "NetStream.Publish.Denied");
  Close();
}

void RtmpClient::Connect(double transaction, const amf::Value& properties) {
  const std::string app = properties.Property("app");
  application = WithoutQuery(app);
  // The application ends at the first question mark, but the login's query begins at the last:
  // "live?a=1?b=2" gives "live" and "b=2".
  const size_t mark = app.rfind('?');
  if (const auto refusal =
          service.login ? service.login->Check(mark == app.npos ? "" : app.substr(mark + 1)) : std::nullopt) {
    Send(RtmpType::Command, ControlStream,
         amf::Text("_error") + amf::Number(transaction) + amf::Null() +
             Information("error", "NetConnection.Connect.Rejected", *refusal));
    return Close();
  }
  // Set before the replies, since a Send that fails closes the client, and this would overwrite
  // Closing.
  phase = Phase::Connected;
  constexpr char DynamicLimit = 2;
  Send(RtmpType::WindowSize, ControlStream, BigEndian(WindowBytes, 4));
  Send(RtmpType::PeerBandwidth, ControlStream, BigEndian(WindowBytes, 4) + DynamicLimit);
  Send(RtmpType::Command, ControlStream,
       amf::Text("_result") + amf::Number(transaction) +
           amf::Object({{"fmsVer", amf::Text("FMS/3,0,1,123")}, {"capabilities", amf::Number(31)}}) +
           Information("status", "NetConnection.Connect.Success", "Connection succeeded."));
}

// Clients cut an address into application and name at different slashes, so only the whole path counts.
void RtmpClient::Play(const std::string& name) {
  // Application "a" with name "b/c" and application "a/b" with name "c" both look for "a/b/c".
  FanOut* stream = service.findStream(application + "/" + WithoutQuery(name));
  if (!stream) {
    SendStatus("error", "NetStream.Play.StreamNotFound");
    return Close();
  }
  Send(RtmpType::UserControl, ControlStream, BigEndian(StreamBegin, 2) + BigEndian(MediaStream, 4));
  SendStatus("status", "NetStream.Play.Start");
  // Joins last, so that the replies above are sent before any media. A second play replaces the
  // viewer.
  viewer.emplace(*stream, *connection).Join(/*fromCache=*/true);
}

void RtmpClient::StopPlaying() {
  // The clock restarts only if something was playing; otherwise repeated closeStream commands
  // would put off IsOverdue.
  if (viewer) idleSince = Clock::now();
  viewer.reset();
}

void RtmpClient::Send(RtmpType type, uint32_t stream, std::string_view body) {
  std::string message;
  AppendRtmpMessage(message, type, stream, /*milliseconds=*/0, body);
  // Close sends no message itself, so a failure here can't come back to Send.
  if (!replies.Send(*connection, message)) Close();
}

void RtmpClient::SendStatus(const char* level, const char* code) {
  Send(RtmpType::Command, MediaStream,
       amf::Text("onStatus") + amf::Number(0) + amf::Null() + Information(level, code, code));
}

void RtmpClient::Close() {
  // StopPlaying ends the viewer before the connection is told to finish.
  phase = Phase::Closing;
  StopPlaying();
  connection->Finish();
}

} // namespace orva::network

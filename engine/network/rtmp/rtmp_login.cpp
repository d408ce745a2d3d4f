/*
 * Does both sides of the login by challenge and response. For our server, RtmpLogin::Check hands
 * out a salt and a challenge, and on a later connection compares the response with its own hash.
 * For connections to other servers, RtmpOptions leaves simple logins to libavformat; for the rest
 * AnswerChallenge lets AskToConnect fetch the refusal, computes the response from it and returns
 * it as a query behind the application's name. RtmpUrl and RtmpOptions decide by the same test, so
 * they must be given the same URL.
 */
#include "engine/network/rtmp/rtmp_login.h"

#include "companions/bytes.h"
#include "companions/log.h"
#include "companions/net/encoding.h"
#include "companions/net/tls_tcp.h"
#include "engine/network/rtmp/amf.h"
#include "engine/network/rtmp/rtmp.h"
#include "engine/network/rtmp/rtmp_messages.h"

namespace orva::network {
namespace {

// Clients that ask and don't answer would otherwise let the list grow without end.
constexpr size_t MaxOpenChallenges = 4096;

std::string Hash(const std::string& text) { return net::ToBase64(net::Md5(text)); }

// Returns the server's description of why it refuses to let somebody into the application.
std::string AskToConnect(const net::Url& server, const std::string& application, const net::AbortCheck& isAborted) {
  constexpr size_t HandshakeBytes = 1536;
  constexpr net::Milliseconds Limit{5000};
  // The limit of a connection is for each silence, and a server may send something all the time.
  const auto end = std::chrono::steady_clock::now() + 2 * Limit;
  // This allows 10 seconds for the whole exchange, next to the 5 for a silence.
  const auto isOver = [&] { return isAborted() || std::chrono::steady_clock::now() > end; };
  const auto tcp = server.scheme == "rtmps" ? std::make_unique<net::TlsTcp>(Limit, isOver)
                                            : std::make_unique<net::BlockingTcp>(Limit, isOver);
  // Room for the server's version byte, its own part and its echo of ours: 3073 bytes.
  std::string answer(1 + 2 * HandshakeBytes, '\0');
  if (!tcp->Connect(server.host, RtmpPort(server), "") ||
      !tcp->Send('\3' + std::string(8, '\0') + net::RandomBytes(HandshakeBytes - 8)) ||
      !tcp->ReceiveAll(answer.data(), answer.size()))
    return "";
  // The server's own part goes back as the echo that ends the handshake, and the first messages
  // follow in the same send.
  std::string request = answer.substr(1, HandshakeBytes);
  AppendRtmpMessage(request, RtmpType::SetPieceSize, ControlStream, 0, BigEndian(RtmpPieceBytes, 4));
  AppendRtmpMessage(request, RtmpType::Command, ControlStream, 0,
                    amf::Text("connect") + amf::Number(1) + amf::Object({{"app", amf::Text(application)}}));
  RtmpReader reader;
  std::string bytes;
  for (bool isOpen = tcp->Send(request); isOpen && tcp->Receive(bytes);) {
    reader.Add(std::exchange(bytes, ""));
    for (RtmpReader::Result next; (next = reader.Next()) != RtmpReader::Result::NeedsMore;) {
      isOpen = next == RtmpReader::Result::Message;
      if (!isOpen) break;
      const std::vector<amf::Value> values =
          reader.type == RtmpType::Command ? amf::Read(reader.body) : std::vector<amf::Value>();
      // The description is in the fourth value, behind the name, the transaction and an object or
      // null. Shorter commands are passed over.
      if (values.size() > 3) return values[3].Property("description");
    }
  }
  return "";
}

// Returns what the name of the application must have behind it in the connection that follows, or an empty text where
// the server wants no login.
std::string AnswerChallenge(const net::Url& server, const std::string& application, const net::AbortCheck& isAborted) {
  const std::string user = "?authmod=adobe&user=" + server.user;
  const std::string refusal = AskToConnect(server, application + user, isAborted);
  // The query begins behind the question mark. Without one, npos + 1 wraps to 0 and the whole text
  // is searched.
  const auto value = [query = std::string_view(refusal).substr(std::min(refusal.find('?') + 1, refusal.size()))](
                         const char* name) { return std::string(net::QueryValue(query, name).value_or("")); };
  // A server that accepts the connection, gives no answer or names another reason ends here.
  if (value("reason") != "needauth") return "";
  const std::string own = net::ToHex(net::RandomBytes(4)), opaque = value("opaque");
  // The same as the inner hash in Check, so the password itself isn't sent.
  const std::string proof = Hash(server.user + value("salt") + server.password);
  // Here "challenge" is the client's own random text. The server's is hashed in before it, as its
  // opaque value if it gave one.
  return user + "&challenge=" + own +
         "&response=" + Hash(proof + (opaque.empty() ? value("challenge") : opaque) + own) +
         (opaque.empty() ? "" : "&opaque=" + opaque);
}

// A colon is refused only in the user, as the first one ends the name: the password "a:b" passes,
// the user "a:b" doesn't.
bool IsLoginForLibav(const net::Url& url) {
  return !url.user.empty() && url.user.find_first_of(":/?# ") == url.user.npos &&
         url.password.find_first_of("/?# ") == url.password.npos;
}

} // namespace

RtmpLogin::RtmpLogin(net::Account account) : account(std::move(account)), salt(net::ToHex(net::RandomBytes(8))) {}

std::optional<std::string> RtmpLogin::Check(std::string_view query) {
  const auto value = [&](const char* name) { return std::string(net::QueryValue(query, name).value_or("")); };
  const std::string refusal = "[ AccessManager.Reject ] : [ authmod=adobe ] : ?reason=";
  if (value("authmod") != "adobe" || value("user").empty())
    return "[ AccessManager.Reject ] : [ code=403 need auth; authmod=adobe ] : ";
  if (value("response").empty()) {
    // The oldest challenge makes room; whoever still holds it has to ask again.
    if (challenges.size() == MaxOpenChallenges) challenges.pop_front();
    const std::string& challenge = challenges.emplace_back(net::ToHex(net::RandomBytes(12)));
    // ffmpeg takes the name from here into its answer, so it returns as it came.
    return refusal + "needauth&user=" + value("user") + "&salt=" + salt + "&challenge=" + challenge +
           "&opaque=" + challenge;
  }
  // Removed before the response is compared, so a wrong answer uses the challenge up too. An
  // unknown or repeated one fails even with the right hash.
  const bool wasOpen = std::erase(challenges, value("opaque")) > 0;
  const std::string expected =
      Hash(Hash(account.user + salt + account.password) + value("opaque") + value("challenge"));
  // Base64 has "+", "/" and "=", which clients may escape in a query.
  if (wasOpen && net::SecretsEqual(net::PercentDecode(value("response")), expected)) return std::nullopt;
  CompanionLog("[NETWORK] RTMP: a login is refused");
  return refusal + "authfailed";
}

// The path and query are cleared because RtmpOptions passes the names as options.
std::string RtmpUrl(net::Url stream) {
  stream.path.clear();
  stream.query.clear();
  return stream.WithLogin(IsLoginForLibav(stream) ? stream.user + ":" + stream.password : "");
}

LibavOptions RtmpOptions(const net::Url& stream, const net::AbortCheck& isAborted) {
  const auto [application, name] = RtmpNamesIn(stream);
  const bool mustLogIn = !stream.user.empty() && !IsLoginForLibav(stream);
  LibavOptions options = SecureOptions();
  options["tcp_nodelay"] = "1"; // its requests are small, and each would wait until the one before is confirmed
  // The challenge takes a connection of its own, so this call may block for seconds.
  options["rtmp_app"] = application + (mustLogIn ? AnswerChallenge(stream, application, isAborted) : "");
  options["rtmp_playpath"] = name;
  return options;
}

} // namespace orva::network

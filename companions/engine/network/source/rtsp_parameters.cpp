/*
 * Gets or sets one parameter of an RTSP server over a connection that lasts for a single question,
 * which is repeated at most once with a login. Both entry points go through the free Ask, which
 * checks the URL and the text before it connects, then lets a temporary Control send the request
 * and take the reply. A Control speaks through one Socket, or through two in an HTTP tunnel, and
 * all its waiting shares one deadline. A connection that fails shows as a Reply with status 0, and
 * ends as a log line and nullopt or false.
 */
#include "companions/engine/network/source/rtsp_parameters.h"

#include "companions/engine/network/libav_network.h"
#include "companions/log.h"
#include "companions/net/authentication.h"
#include "companions/net/encoding.h"
#include "companions/net/url.h"

extern "C" {
#include <libavformat/avio.h>
}

namespace orva::source {
namespace {

using namespace std::chrono_literals;

constexpr uint16_t RtspPort = 554, SecureRtspPort = 322;
constexpr int Ok = 200;
// This bounds the text of a request as well as the bytes that a Socket holds unread, so a server
// can't make it grow without end.
constexpr size_t MostReplyBytes = 2 * MostPropertyBytes;
constexpr std::string_view LineEnd = "\r\n", HeadEnd = "\r\n\r\n";

struct Reply {
  int status = 0; // 0: none came
  net::Headers headers = {};
  std::string body = {};
};

// A failed open leaves io null. Send then does nothing and Receive gets no bytes, so the failure
// reaches the caller as an empty Reply. The socket keeps the address of isInterrupted, which
// therefore has to outlive it.
class Socket {
 public:
  Socket(const net::Url& url, const std::function<bool()>& isInterrupted) {
    const std::string host = url.host.find(':') == url.host.npos ? url.host : "[" + url.host + "]";
    const bool isSecure = url.scheme == "rtsps";
    const uint16_t port = url.port ? url.port : isSecure ? SecureRtspPort : RtspPort;
    const std::string address = (isSecure ? "tls://" : "tcp://") + host + ":" + std::to_string(port);
    const AVIOInterruptCB interrupt = {[](void* poll) -> int { return (*static_cast<std::function<bool()>*>(poll))(); },
                                       const_cast<std::function<bool()>*>(&isInterrupted)};
    AVDictionary* options = nullptr;
    for (const auto& [name, value] : SecureOptions()) av_dict_set(&options, name.c_str(), value.c_str(), 0);
    avio_open2(&io, address.c_str(), AVIO_FLAG_READ_WRITE, &interrupt, &options);
    // avio_open2 leaves the options that it didn't use in the dictionary, so it is freed here
    // whether or not the open succeeded.
    av_dict_free(&options);
  }
  Socket(const Socket&) = delete;
  Socket& operator=(const Socket&) = delete;
  ~Socket() { avio_closep(&io); }

  void Send(std::string_view bytes) {
    if (!io) return;
    avio_write(io, reinterpret_cast<const uint8_t*>(bytes.data()), int(bytes.size()));
    avio_flush(io);
  }

  Reply ReadReply() {
    while (received.find(HeadEnd) == received.npos)
      if (!Receive()) return {};
    // The head keeps the line end of its last field but not the blank line. For "RTSP/1.0 200
    // OK\r\n\r\n", fields is 17 and body is 19, so the head has 17 bytes and its fields are an
    // empty text.
    const size_t fields = received.find(LineEnd) + LineEnd.size(), body = received.find(HeadEnd) + HeadEnd.size();
    const std::string_view head = std::string_view(received).substr(0, body - LineEnd.size());
    Reply reply = {net::ParseNumber<int>(head.substr(head.find(' ') + 1, 3)).value_or(0),
                   net::ParseHeaders(head.substr(fields)).value_or(net::Headers())};
    // A reply without a length has no body. That also lets the answer to the tunnel's GET end at
    // its head, although the RTSP replies follow on the same connection.
    const size_t length = net::ParseNumber<size_t>(net::FindHeader(reply.headers, "Content-Length")).value_or(0);
    while (received.size() - body < length)
      if (!Receive()) return {};
    reply.body = received.substr(body, length);
    // Bytes after the body belong to the next reply and stay for the next call.
    received.erase(0, body + length);
    return reply;
  }

 private:
  bool Receive() {
    uint8_t bytes[4096];
    // A partial read returns what has come so far. A full one would wait for 4096 bytes that a
    // short reply never fills.
    const int count = io && received.size() < MostReplyBytes ? avio_read_partial(io, bytes, sizeof bytes) : 0;
    if (count > 0) received.append(bytes, bytes + count);
    return count > 0;
  }

  AVIOContext* io = nullptr;
  std::string received;
};

// A Control is an RTSP connection. In an HTTP tunnel, replies come as the body of a GET, and requests go as that of a
// POST.
class Control {
 public:
  Control(const InputRequest& source, const net::Url& url)
      : isInterrupted([&source, deadline = Clock::now() + 5s] { return Clock::now() > deadline || source.isClosed(); }),
        target(url.WithoutLogin()),
        authorizer({url.user, url.password}),
        socket(url, isInterrupted) {
    if (source.connection.transport != RtspTransport::HttpTunnel || url.scheme == "rtsps") return;
    // Both requests are built from this one head, so they carry the same cookie, by which the
    // server joins the two connections.
    const std::string head =
        " " + url.Target() + " HTTP/1.0\r\nx-sessioncookie: " + net::ToHex(net::RandomBytes(8)) + "\r\n";
    socket.Send("GET" + head + "Accept: application/x-rtsp-tunnelled\r\n\r\n");
    if (socket.ReadReply().status != Ok) return;
    tunnel.emplace(url, isInterrupted);
    tunnel->Send("POST" + head + "Content-Type: application/x-rtsp-tunnelled\r\nContent-Length: 32767\r\n\r\n");
  }

  // A refusal for want of a login is answered once, if the authorizer can use the server's
  // challenge. A second refusal is returned as it is.
  Reply Ask(const std::string& method, const std::string& body) {
    const Reply reply = Exchange(method, body);
    return reply.status == network_status::Unauthorized && authorizer.Accept(reply.headers) ? Exchange(method, body)
                                                                                            : reply;
  }

 private:
  Reply Exchange(const std::string& method, const std::string& body) {
    std::string request = method + " " + target + " RTSP/1.0\r\nCSeq: " + std::to_string(++sequence) + "\r\n";
    if (const std::string login = authorizer.Authorization(method, target); !login.empty())
      request += "Authorization: " + login + "\r\n";
    request += "Content-Type: text/parameters\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
    // Only what goes through the POST is in Base64. Replies are read as plain bytes from the GET's
    // connection in either case.
    if (tunnel)
      tunnel->Send(net::ToBase64(request));
    else
      socket.Send(request);
    return socket.ReadReply();
  }

  // The sockets point to this function, so it is declared before them: it is made first and
  // destroyed last.
  const std::function<bool()> isInterrupted;
  const std::string target;
  net::Authorizer authorizer;
  Socket socket;
  std::optional<Socket> tunnel;
  int sequence = 0;
};

std::nullopt_t Refuse(const char* method, const std::string& reason) {
  CompanionLog("NetworkSource( %s ) FAIL!! %s", method, reason.c_str());
  return std::nullopt;
}

// Returns the body of the reply.
std::optional<std::string> Ask(const InputRequest& source, const char* method, std::string_view name,
                               std::string_view afterName) {
  const std::optional<net::Url> url = net::ParseUrl(source.url);
  if (!url || (url->scheme != "rtsp" && url->scheme != "rtsps")) return Refuse(method, "ONLY RTSP HAS PROPERTIES");
  // A colon would end the name early, and a line break would begin another line of the body.
  if (name.empty() || name.find_first_of(":\r\n") != name.npos) return Refuse(method, "NOT A PROPERTY NAME");
  if (afterName.find_first_of(LineEnd) != name.npos) return Refuse(method, "A LINE BREAK WOULD BEGIN ANOTHER PROPERTY");
  if (name.size() + afterName.size() >= MostReplyBytes) return Refuse(method, "TOO LONG");
  Reply reply = Control(source, *url).Ask(method, std::string(name).append(afterName).append(LineEnd));
  if (reply.status != Ok) return Refuse(method, reply.status ? "STATUS " + std::to_string(reply.status) : "NO REPLY");
  return std::move(reply.body);
}

} // namespace

// Takes a body with or without the name in front. For "gain", the body "gain: 12\r\n" loses
// "gain:", one blank and the line end, which leaves "12".
std::optional<std::string> GetRtspParameter(const InputRequest& source, std::string_view name) {
  const std::optional<std::string> body = Ask(source, "GET_PARAMETER", name, "");
  if (!body) return std::nullopt;
  std::string_view value = *body;
  if (value.starts_with(std::string(name) + ":")) value.remove_prefix(name.size() + 1);
  if (value.starts_with(' ')) value.remove_prefix(1);
  if (value.ends_with(LineEnd)) value.remove_suffix(LineEnd.size());
  if (value.size() >= MostPropertyBytes) return Refuse("GET_PARAMETER", "THE VALUE IS TOO LONG");
  return std::string(value);
}

bool SetRtspParameter(const InputRequest& source, std::string_view name, std::string_view value) {
  return Ask(source, "SET_PARAMETER", name, ": " + std::string(value)).has_value();
}

} // namespace orva::source

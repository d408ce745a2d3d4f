/*
 * Connects to an RTSP server and hides from its callers whether bytes go out directly or through
 * an HTTP tunnel. In a tunnel the first socket carries the GET and its replies, while a second one
 * carries base64 text in a POST that is replaced when it is full. The requester sends through Send
 * in that case, and comes back to Connect when it needs a new connection.
 */
#include "engine/network/source/rtsp_connection.h"

#include "companions/net/encoding.h"
#include "companions/net/tls_tcp.h"

namespace orva::source {
namespace {

using namespace std::chrono_literals;

constexpr auto WaitLimit = 10s; // for the reply to one request; a caller's check may end the wait sooner

std::unique_ptr<net::BlockingTcp> MakeSocket(bool isSecure, const net::AbortCheck& isAborted) {
  if (isSecure) return std::make_unique<net::TlsTcp>(WaitLimit, isAborted);
  return std::make_unique<net::BlockingTcp>(WaitLimit, isAborted);
}

} // namespace

// The members are initialized in the order of their declaration: IsSecure needs the url, and the
// requester needs the socket. The callbacks keep a pointer to this object, so it must stay where
// it was built.
RtspConnection::RtspConnection(const net::Url& url, RtspTransport transport, net::AbortCheck isAborted)
    : target(url.WithoutLogin()),
      url(url),
      transport(transport),
      isAborted(std::move(isAborted)),
      socket(MakeSocket(IsSecure(), this->isAborted)),
      requester(*socket, "RTSP/1.0", {url.user, url.password}, WaitLimit) {
  requester.mayLogIn = !url.user.empty();
  requester.reconnect = [this](const network::RtspReply&) { return Connect(); };
  if (IsTunnelled()) requester.send = [this](std::string_view bytes) { return Send(bytes); };
}

std::string RtspConnection::AddressOfPeer(const net::BlockingTcp& socket) {
  sockaddr_storage peer{};
  socklen_t size = sizeof peer;
  auto* const address = reinterpret_cast<sockaddr*>(&peer);
  if (getpeername(socket.Descriptor(), address, &size)) return {};
  return net::NumericAddress(address, size).value_or("");
}

// The address is checked after connecting, on the peer really reached, because a public name may
// lead to an internal host. No request has been sent by then.
bool RtspConnection::ConnectSocket(net::BlockingTcp& to) {
  fault.clear();
  const uint16_t usualPort = IsSecure() ? network::SecureRtspPort : network::RtspPort;
  if (!to.Connect(url.host, url.port ? url.port : usualPort, /*adapter=*/"")) return false;
  if (mayBeInternal || !net::IsInternal(AddressOfPeer(to))) return true;
  fault = "a public server leads to an internal address";
  return false;
}

bool RtspConnection::Connect() { return ConnectSocket(*socket) && (!IsTunnelled() || OpenTunnel()); }

// Both HTTP requests carry the same cookie, by which the server joins them. Each new tunnel gets a
// fresh one of 16 hexadecimal digits.
bool RtspConnection::OpenTunnel() {
  cookie.value = net::ToHex(net::RandomBytes(8));
  network::Requester http(*socket, "HTTP/1.0", {url.user, url.password}, WaitLimit);
  http.mayLogIn = requester.mayLogIn;
  http.mayShowPassword = requester.mayShowPassword;
  // What follows a success is the tunnel itself, which does end the connection.
  http.reconnect = [this](const network::RtspReply& reply) { return reply.IsSuccess() || ConnectSocket(*socket); };
  const network::RtspReply reply = http.Ask("GET", url.Target(), {cookie, {"Accept", "application/x-rtsp-tunnelled"}});
  if (!reply.IsSuccess()) {
    fault = reply.status ? "the tunnel is refused with status " + std::to_string(reply.status) : http.ErrorText();
    return false;
  }
  fault.clear();
  return OpenTunnelInput();
}

// A body has an end, so from time to time another POST takes over.
bool RtspConnection::OpenTunnelInput() {
  constexpr size_t MostBytes = 32767; // as players have it since the tunnel was invented
  // A tunnel is used only without TLS, so this socket is a plain one, too.
  tunnelInput = MakeSocket(/*isSecure=*/false, isAborted);
  tunnelBytes = MostBytes;
  if (!ConnectSocket(*tunnelInput)) return false;
  const net::HeaderField type = {"Content-Type", "application/x-rtsp-tunnelled"},
                         length = {"Content-Length", std::to_string(MostBytes)};
  return network::Requester(*tunnelInput, "HTTP/1.0", {}, WaitLimit).Send("POST", url.Target(), {cookie, type, length});
}

bool RtspConnection::Send(std::string_view bytes) {
  if (!IsTunnelled()) return socket->Send(bytes);
  const std::string text = net::ToBase64(bytes);
  // Text is never split between two POSTs. 300 bytes become 400 characters, so 81 such messages
  // fit into one POST, and the next opens another.
  if (text.size() > tunnelBytes && !OpenTunnelInput()) return false;
  tunnelBytes -= std::min(text.size(), tunnelBytes);
  return tunnelInput->Send(text);
}

} // namespace orva::source

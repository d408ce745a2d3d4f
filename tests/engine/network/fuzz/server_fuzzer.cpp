// libFuzzer calls this: each input is one connection to a running RTSP, tunnel, RTMP or HTTP-FLV port. See run.sh.
#include "companions/net/encoding.h"
#include "engine/api/color_space.h"
#include "engine/network/running_sender.h"
#include "tests/support/tcp_peer.h"

namespace {

using namespace orva;
using namespace orva::network;

class Server {
 public:
  Server(NetworkSenderKind kind, const char* user)
      : sender(*FindSenderKind(kind), Settings(user), {&session, 1}, callbacks) {
    if (!sender.Start().get()) abort();
    const std::string frame("\0\0\1\x67\x42\xC0\x0B\xDA\0\0\1\x68\xCE\0\0\1\x65\x88", 18);
    sender.Feed(0, /*isVideo=*/true, {.data = AsBytes(frame)});
  }

  const uint16_t port = test::FreePort(), httpPort = test::FreePort();

 private:
  SenderSettings Settings(const char* user) const {
    SenderSettings settings;
    settings.adapter = "127.0.0.1";
    settings.port = port;
    settings.httpPort = httpPort;
    settings.account = {user, "secret"};
    return settings;
  }

  const SessionSettings session{"", {{true, FindStreamVideoCodec(color::H264), 64, 64, 0, 30}}, {}};
  const NetworkServerCallbacks callbacks{[](uint32_t, const char*, const char*, void*) { return 1; },
                                         [](uint32_t, const char*, void*) { return "value"; },
                                         [](uint32_t, uint32_t, double, double, double, void*) { return 1; }};
  RunningSender sender;
};

// The server has read it all when it closes its end in turn.
void Deliver(test::TcpPeer& peer, std::string_view bytes) {
  peer.Send(bytes);
  peer.EndSending();
  if (!peer.WaitForClose()) abort();
}

// Names the session of a successful SETUP wherever the input has '@', which no mutation would guess.
void DeliverInSession(uint16_t port, std::string_view bytes) {
  test::TcpPeer peer(port);
  peer.Send("SETUP /0/trackID=1 RTSP/1.0\r\nTransport: RTP/AVP/TCP;interleaved=2\r\n\r\n");
  const std::string response = peer.ReadMessage(), field = response.substr(response.find("Session: "), 25);
  std::string requests;
  for (const char c : bytes) requests += c == '@' ? field : std::string(1, c);
  Deliver(peer, requests);
}

void DeliverThroughTunnel(uint16_t port, std::string_view bytes) {
  static int count = 0;
  const std::string rest = " / HTTP/1.0\r\nx-sessioncookie: " + std::to_string(++count) + "\r\n\r\n";
  test::TcpPeer output(port), input(port);
  output.Send("GET" + rest);
  output.ReadMessage();
  Deliver(input,
          "POST" + rest + net::ToBase64(bytes.substr(0, bytes.size() / 2)).append(bytes.substr(bytes.size() / 2)));
}

} // namespace

// The table of kinds names these two, whose own files would bring in the codecs and GStreamer.
namespace orva::network {
std::unique_ptr<Sender> CreateWebRtcSender(const SenderContext&) { return nullptr; }
std::unique_ptr<Sender> CreateSipSender(const SenderContext&) { return nullptr; }
} // namespace orva::network

// The first byte chooses the way in.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using enum NetworkSenderKind;
  static const Server &rtsp = *new Server(Rtsp, ""), &lockedRtsp = *new Server(Rtsp, "ann");
  static const Server &rtmp = *new Server(Rtmp, ""), &lockedRtmp = *new Server(Rtmp, "ann");
  if (size == 0) return 0;
  const std::string bytes(data + 1, data + size), handshake = '\3' + std::string(2 * 1536, '\0');
  const std::pair<uint16_t, std::string> ways[] = {
      {rtsp.port, ""},          {lockedRtsp.port, ""},        {rtsp.httpPort, ""},
      {rtmp.port, handshake},   {lockedRtmp.port, handshake}, {rtmp.httpPort, ""},
      {lockedRtmp.httpPort, ""}};
  const size_t way = data[0] % (std::size(ways) + 2);
  if (way == std::size(ways)) {
    DeliverInSession(rtsp.port, bytes);
    return 0;
  }
  if (way > std::size(ways)) {
    DeliverThroughTunnel(rtsp.httpPort, bytes);
    return 0;
  }
  test::TcpPeer peer(ways[way].first);
  Deliver(peer, ways[way].second + bytes);
  return 0;
}

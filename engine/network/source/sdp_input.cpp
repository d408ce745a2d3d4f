#include "engine/network/source/sdp_input.h"

#include "companions/ascii.h"
#include "companions/net/own_sockets.h"
#include "companions/net/url.h"
#include "engine/network/rtsp/rtsp_reader.h"
#include "engine/network/source/rtp_input.h"
#include "engine/transport_packet.h"

#include <poll.h>

namespace orva::source {
namespace {

using namespace std::chrono_literals;

class SdpInput : public RtpInput {
 public:
  SdpInput(const InputRequest& request, std::string text) : RtpInput(request), text(std::move(text)) {}

  ConnectResult Open() override {
    const SdpSession session = ReadSdp(text);
    for (const SdpMedium& medium : session.media) {
      MediumRoute route = {.medium = OpenMedium(medium, /*isOrdered=*/false)};
      for (const uint16_t which : {0, 1}) {
        const uint16_t port = uint16_t(medium.port + which);
        route.sockets[which] = net::BlockingUdp::Listen(medium.address.empty() ? session.address : medium.address, port,
                                                        "", medium.sender.empty() ? session.sender : medium.sender);
        net::KeepPortFromForks(SOCK_DGRAM, port);
      }
      if (route.medium && medium.port && route.sockets[0]) routes.push_back(std::move(route));
    }
    BeginSession();
    deadline = Clock::now() + FormatLimit;
    return {.isConnected = !routes.empty() || Fail("NO MEDIUM THAT CAN BE RECEIVED")};
  }

  bool Read(InputPacket& packet) override {
    while (!TakeReady(packet)) {
      if (request.isClosed()) return false;
      if (hasHadTooMuch) return Fail("THE SENDER SENDS WITHOUT END");
      if (Clock::now() > deadline) return Fail("TIMED OUT");
      Wait(std::nullopt);
    }
    return true;
  }

 private:
  const std::string text;
};

// There is no description, but the first packet shows what is sent: a transport stream, or one of the few media with a
// static payload type. The next sender may have something else, so it gets a new input.
class RtpUrlInput : public SdpInput {
 public:
  explicit RtpUrlInput(const InputRequest& request) : SdpInput(request, "") {}

  ConnectResult Open() override {
    const std::optional<net::Url> url = net::ParseUrl(request.url);
    if (!url || !url->port) return {.status = network_status::NotSupported};
    MediumRoute& route = routes.emplace_back();
    // The next port is for reports, which only tell how several media belong together. It often has another stream.
    route.sockets[0] = net::BlockingUdp::Listen(*url, request.adapter);
    net::KeepPortFromForks(SOCK_DGRAM, url->port);
    if (!route.sockets[0]) return {.isConnected = Fail("THE PORT IS TAKEN")};
    while (!route.medium) { // the sender may come at any time
      if (request.isClosed()) return {};
      pollfd wanted = {route.sockets[0]->Descriptor(), POLLIN, 0};
      constexpr int AbortCheckMs = 50;
      poll(&wanted, 1, AbortCheckMs);
      const std::optional<net::BlockingUdp::Datagram> first = route.sockets[0]->Receive();
      if (first) route.medium = OpenMediumOf(first->bytes);
      if (route.medium) route.medium->Take(first->bytes, first->sender, NowInTicks());
    }
    BeginSession();
    deadline = Clock::now() + FormatLimit;
    return {.isConnected = true};
  }

  void SetEstablished() override { isEstablished = true; }
  bool Read(InputPacket& packet) override {
    constexpr auto SilenceLimit = 2s;
    if (isEstablished) deadline = Clock::now() + SilenceLimit;
    return !routes[0].medium->Receiver().TakeOvers() && SdpInput::Read(packet);
  }
  bool NeedsReopening() const override { return true; }

 private:
  std::unique_ptr<RtpMedium> OpenMediumOf(std::string_view packet) {
    constexpr int FirstVideo = 25, FirstWithoutMeaning = 35, FirstDynamic = 96;
    // Many who send a transport stream leave out RTP, whatever they call it. No packet of RTP begins so.
    if (packet.starts_with(char(TransportSyncByte)))
      return OpenMedium(ReadSdp("m=video 0 UDP 33").media[0], /*isOrdered=*/false);
    if (!network::RtpPayloadOf(packet)) return nullptr;
    const int type = packet[1] & 127;
    if (type >= FirstWithoutMeaning && type < FirstDynamic) return nullptr; // those are reports
    const std::string number = std::to_string(type), kind = type < FirstVideo ? "audio" : "video";
    const std::string name = type < FirstDynamic ? "" : "a=rtpmap:" + number + " MP2T/90000\r\n";
    const SdpSession session = ReadSdp("v=0\r\nm=" + kind + " 0 RTP/AVP " + number + "\r\n" + name);
    return OpenMedium(session.media[0], /*isOrdered=*/false);
  }

  bool isEstablished = false;
};

} // namespace

bool IsSdp(std::string_view url, std::string_view start) {
  constexpr std::string_view Version = "v=0";
  return start.starts_with(Version) || LowerCase(url.substr(0, url.find_first_of("?#"))).ends_with(".sdp");
}

std::unique_ptr<NetworkInput> MakeSdpInput(const InputRequest& request, std::string text) {
  return std::make_unique<SdpInput>(request, std::move(text));
}

std::unique_ptr<NetworkInput> MakeRtpUrlInput(const InputRequest& request) {
  return std::make_unique<RtpUrlInput>(request);
}

} // namespace orva::source

/*
 * Receives RTP as a text in SDP describes it. Open makes a route of a medium and two sockets for
 * each usable entry and starts the deadline, and Read then waits on the routes until a packet is
 * ready, the request is closed or a limit is passed.
 */
#include "companions/engine/network/source/sdp_input.h"

#include "companions/ascii.h"
#include "companions/engine/network/source/rtp_input.h"

namespace orva::source {
namespace {

class SdpInput : public RtpInput {
 public:
  SdpInput(const InputRequest& request, std::string text) : RtpInput(request), text(std::move(text)) {}

  ConnectResult Open() override {
    const SdpSession session = ReadSdp(text);
    for (const SdpMedium& medium : session.media) {
      RtpRoute route = {.medium = OpenMedium(session, medium, /*isOrdered=*/false)};
      const std::string& address = medium.address.empty() ? session.address : medium.address;
      const std::string local = net::IsMulticast(address)           ? address
                                : address.find(':') == address.npos ? "0.0.0.0"
                                                                    : "::";
      // RTP comes to the medium's port and RTCP to the next one. Only the first socket is required
      // below.
      for (const uint16_t which : {0, 1})
        route.sockets[which] = net::BlockingUdp::Open({local, uint16_t(medium.port + which)});
      if (route.medium && medium.port && route.sockets[0]) routes.push_back(std::move(route));
    }
    UpdateStreams();
    deadline = Clock::now() + FormatLimit;
    return {.isConnected = !routes.empty() || Fail("NO MEDIUM THAT CAN BE RECEIVED")};
  }

  bool Read(SourcePacket& packet) override {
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

} // namespace

// Either sign is enough. The query is cut off first, so "movie.SDP?x=1" counts as well.
bool IsSdp(std::string_view url, std::string_view start) {
  constexpr std::string_view Version = "v=0";
  return start.starts_with(Version) || LowerCase(url.substr(0, url.find_first_of("?#"))).ends_with(".sdp");
}

std::unique_ptr<NetworkInput> MakeSdpInput(const InputRequest& request, std::string text) {
  return std::make_unique<SdpInput>(request, std::move(text));
}

} // namespace orva::source

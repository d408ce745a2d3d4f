#include "companions/engine/network/source/sdp_input.h"

#include "companions/ascii.h"
#include "companions/engine/libav_log.h"
#include "companions/engine/network/libav_network.h"
#include "companions/engine/network/source/rtp_input.h"

extern "C" {
#include <libavformat/avio.h>
}

namespace orva::source {
namespace {

using namespace std::chrono_literals;

constexpr auto OpenLimit = 10s, FormatLimit = 20s;
constexpr size_t MostBytes = 64 << 10;

class SdpInput : public RtpInput {
 public:
  explicit SdpInput(const InputRequest& request) : RtpInput(request) {}

  ConnectResult Open() override {
    deadline = Clock::now() + OpenLimit;
    const SdpSession session = ReadSdp(ReadText());
    for (const SdpMedium& medium : session.media) {
      RtpRoute route = {.medium = OpenMedium(session, medium, /*isOrdered=*/false)};
      const std::string& address = medium.address.empty() ? session.address : medium.address;
      const std::string local = net::IsMulticast(address)           ? address
                                : address.find(':') == address.npos ? "0.0.0.0"
                                                                    : "::";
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
  std::string ReadText() {
    const OwnLibavWork work;
    const AVIOInterruptCB interrupt = {[](void* self) { return int(static_cast<SdpInput*>(self)->MustEnd()); }, this};
    AVDictionary* options = nullptr;
    for (const auto& [name, value] : SecureOptions()) av_dict_set(&options, name.c_str(), value.c_str(), 0);
    // Only the host may name a local file, and no redirection.
    const bool isLocal = request.kind == NetworkKind::AnyUrl && request.url.find("://") == std::string::npos;
    av_dict_set(&options, "protocol_whitelist", isLocal ? "file" : "tcp,tls,http,https,httpproxy", 0);
    AVIOContext* io = nullptr;
    const int error = avio_open2(&io, request.url.c_str(), AVIO_FLAG_READ, &interrupt, &options);
    av_dict_free(&options);
    std::string text(MostBytes, '\0');
    if (error < 0) Fail(LibavErrorText(error));
    const int size = io ? avio_read(io, reinterpret_cast<uint8_t*>(text.data()), int(text.size())) : 0;
    avio_closep(&io);
    text.resize(size_t(std::max(size, 0)));
    return text;
  }

  bool MustEnd() const { return request.isClosed() || Clock::now() > deadline; }
};

} // namespace

bool IsSdpUrl(std::string_view url) { return LowerCase(url.substr(0, url.find_first_of("?#"))).ends_with(".sdp"); }

std::unique_ptr<NetworkInput> MakeSdpInput(const InputRequest& request) { return std::make_unique<SdpInput>(request); }

} // namespace orva::source

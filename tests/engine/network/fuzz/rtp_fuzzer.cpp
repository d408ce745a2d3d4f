// libFuzzer calls this: each input is the description of an RTP session, a zero, and datagrams with their lengths
// before them. See run.sh.
#include "companions/bytes.h"
#include "engine/network/source/rtp_medium.h"

#include <libavutil/log.h>

using namespace orva;
using namespace orva::source;

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  av_log_set_level(AV_LOG_QUIET);
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view input = AsText({data, size}), text = input.substr(0, input.find('\0'));
  const SdpSession session = ReadSdp(text);
  std::string_view datagrams = input.substr(std::min(text.size() + 1, size));
  for (const SdpMedium& description : session.media) {
    network::PeerTimes times;
    const std::unique_ptr<RtpMedium> medium = RtpMedium::Open(description, std::chrono::milliseconds(100), times);
    int64_t now = TicksPerSecond;
    for (std::string_view rest = datagrams; medium && rest.size() > 2;) {
      const std::string datagram(rest.substr(2, size_t(uint8_t(rest[0]))));
      now += int64_t(uint8_t(rest[1])) * TicksPerSecond / 1000;
      medium->Take(datagram, "", now);
      rest.remove_prefix(std::min(2 + datagram.size(), rest.size()));
      SourcePacket packet;
      while (medium->Next(packet, now))
        if (size_t(packet.Stream()) >= medium->Streams().size() || packet.Data().empty()) abort();
    }
    if (medium) (void)medium->WriteReport(now);
  }
  return 0;
}

#include "core/audio/packet_duration.h"

#include "engine/api/aac_core.h"

namespace orva {
namespace {

constexpr int64_t TelephoneBytesPerSecond = 8000;

} // namespace

int64_t DurationOfPacket(Bytes packet, uint32_t codec, const PcmFormat& format) {
  switch (codec) {
    case audio::Pcm:
      return DurationOf(packet.size(), format);
    case audio::G711ALaw:
    case audio::G711ULaw:
    case audio::G722:
      return int64_t(packet.size()) * TicksPerSecond / TelephoneBytesPerSecond;
    case audio::G726:
      return 2 * int64_t(packet.size()) * TicksPerSecond / TelephoneBytesPerSecond;
    default:
      const std::optional<AacCore> core = AacCore::ReadAdts(packet);
      const uint32_t rate = format.sampleRate;
      return int64_t(core ? core->FrameSamples(rate) : audio::FrameSamples(codec, rate)) * TicksPerSecond / rate;
  }
}

} // namespace orva

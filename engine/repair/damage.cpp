#include "engine/repair/damage.h"

#include "engine/api/aac_core.h"
#include "engine/source/decoders.h"
#include "engine/stream_times.h"

#include <algorithm>

namespace orva::repair {
namespace {

using namespace containers;
using namespace source;

// Inside a unit of H.264 or H.265, no more than two zeros follow each other. Between two units there may be any number.
bool HasHole(uint32_t codec, Bytes packet) {
  constexpr int LeastZeros = 64;
  if (codec != color::H264 && codec != color::H265) return false;
  for (auto at = packet.begin(); (at = std::search_n(at, packet.end(), LeastZeros, 0)) != packet.end();) {
    at = std::find_if(at, packet.end(), [](uint8_t byte) { return byte != 0; });
    if (at != packet.end() && *at != 1) return true;
  }
  return false;
}

class TrackCheck {
 public:
  explicit TrackCheck(const Track& track)
      : codec(track.codec),
        aacCore(track.codec == audio::Aac ? AacCore::Make(AacCore::LowComplexity, track.sampleRate, track.channels)
                                          : std::nullopt) {
    if (track.kind == Track::Kind::Audio && !track.IsPcm() && audio.Open(DescribeAudioStream(track.codec, track.Pcm())))
      decoder = &audio;
    if (!track.IsCompressedVideo()) return;
    StreamInfo stream = DescribeVideoStream(codec, track.frameRate);
    const std::shared_ptr<AVCodecParameters> parameters = CopyParameters(*stream.parameters);
    parameters->video_delay = MostReordered; // else the decoder guesses it, and drops frames at first
    stream.parameters = parameters;
    if (!video.OpenStrictly(stream)) return;
    decoder = &video;
    decoder->ShowDamagedFrames();
  }

  void Look(uint64_t number, const StoredPackets::Packet& packet) {
    if (packet.isKeyFrame && !start) start = packet.pts;
    if (!start || packet.pts < *start) lead.push_back(number);
    if (packet.isBehindStrays) damaged.insert(damaged.end(), numbers.begin() + steppedAt, numbers.end());
    if (packet.isBehindStrays || packet.stepsAhead) steppedAt = ptrdiff_t(numbers.size());
    const bool isDamaged = packet.isDamaged || HasHole(codec, packet.data);
    (isDamaged ? damaged : numbers).push_back(number);
    if (!decoder) return;
    SourcePacket sent;
    sent.SetData(packet.data);
    if (aacCore) AddHeader(packet.data, sent);
    sent.libav->pts = int64_t(number); // which its picture will have, too
    sent.libav->dts = packet.dts;
    if (packet.isKeyFrame) sent.libav->flags |= AV_PKT_FLAG_KEY;
    decoder->Send(sent);
    TakeFrames(number);
  }

  // A decoder may only lack a feature that the stream has.
  void End(Damage& damage) {
    if (decoder) decoder->Drain();
    if (decoder) TakeFrames(std::nullopt);
    if (!lacksFeature) damaged.insert(damaged.end(), refused.begin(), refused.end());
    std::ranges::copy(damaged, std::back_inserter(damage.packets));
    damage.isThere |=
        std::ranges::any_of(damaged, [this](uint64_t number) { return !std::ranges::binary_search(lead, number); });
  }

 private:
  void TakeFrames(std::optional<uint64_t> sent) {
    while (decoder->Receive()) {
      const AVFrame& frame = decoder->Frame();
      if (frame.decode_error_flags || frame.flags & AV_FRAME_FLAG_CORRUPT) refused.push_back(uint64_t(frame.pts));
    }
    const int error = decoder->TakeError();
    if (!error) return;
    lacksFeature = error == AVERROR_PATCHWELCOME && (lacksFeature || !hasBeenRefused);
    hasBeenRefused = true;
    if (sent) refused.push_back(*sent);
  }

  // Where frames of AAC change their format, they say so in a header, and the decoder stays with it until the next one.
  void AddHeader(Bytes frame, SourcePacket& sent) {
    const bool hasHeader = AacCore::ReadAdts(frame).has_value();
    hasMetHeader |= hasHeader;
    if (!hasMetHeader || hasHeader) return;
    std::vector<uint8_t> framed;
    aacCore->AddAdtsHeader(frame, framed);
    sent.SetData(framed);
  }

  const uint32_t codec;
  const std::optional<AacCore> aacCore;
  bool hasMetHeader = false;
  VideoDecoder video;
  AudioDecoder audio;
  Decoder* decoder = nullptr;             // one of them; null: every packet passes
  std::vector<uint64_t> damaged, refused; // whatever a decoder makes of it; by the decoder
  bool hasBeenRefused = false, lacksFeature = false;
  // A recorder may have tuned in between two key frames. Nobody can decode what is shown before the next one.
  std::optional<int64_t> start;  // of the first key frame
  std::vector<uint64_t> lead;    // the packets that are shown before it
  std::vector<uint64_t> numbers; // of the other packets
  ptrdiff_t steppedAt = 0;       // the last step ahead, among them
};

bool HasKeyFrame(const Damage& damage) {
  return std::ranges::any_of(damage.videos, [](const Damage::Video& video) { return video.keyFrames > 0; });
}

} // namespace

Damage FindDamage(StoredPackets& file) {
  Damage damage;
  std::array<std::unique_ptr<TrackCheck>, MetadataTrack> checks;
  for (uint32_t slot = 0; slot < MetadataTrack; ++slot)
    if (file.tracks[slot]) checks[slot] = std::make_unique<TrackCheck>(*file.tracks[slot]);
  for (uint64_t number = 0; const std::optional<StoredPackets::Packet> packet = file.Next(); ++number) {
    damage.isThere |= packet->isBehindLoss || packet->hasJumped;
    if (packet->track == MetadataTrack) continue;
    checks[packet->track]->Look(number, *packet);
    if (packet->track >= FirstAudioTrack) continue;
    Damage::Video& video = damage.videos[packet->track];
    video.keyFrames += packet->isKeyFrame;
    video.pace.Add(packet->dts);
  }
  for (const std::unique_ptr<TrackCheck>& check : checks)
    if (check) check->End(damage);
  std::ranges::sort(damage.packets);
  damage.gaps = file.gaps;
  damage.isThere |= file.isIncomplete || !file.gaps.empty() || file.changesTracks ||
                    (file.hasVideo && !file.lacksTrack && !HasKeyFrame(damage));
  return damage;
}

} // namespace orva::repair

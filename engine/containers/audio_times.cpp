#include "engine/containers/audio_times.h"

#include "engine/api/aac_core.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace orva::containers {

Bytes AudioTimes::TakeContent(Track& track, Bytes data, bool hasHeaders) {
  if (track.IsPcm()) return data.first(data.size() - data.size() % track.PcmFrameBytes());
  return track.LibavCodec() == AV_CODEC_ID_AAC ? TakeAacFrame(track, data, hasHeaders) : data;
}

// Files hold raw frames. What the header before the first one says goes into the header of the file, unless it
// contradicts the format that was announced. Decoders see by themselves whether a frame is mono or stereo.
Bytes AudioTimes::TakeAacFrame(Track& track, Bytes frame, bool hasHeaders) {
  const std::optional<AacCore> core = AacCore::ReadAdts(frame);
  if (core && !core->DecodesTo(track.Pcm())) {
    if (hasHeaders) return frame;
    const bool isSimple = std::max(core->channelLayout, track.channels) <= 2 && core->sampleRate == track.sampleRate;
    if (!isSimple) otherSeconds += double(core->FrameSamples(core->sampleRate)) / core->sampleRate;
  } else if (core && track.parameterSets.empty() && !core->IsPlain(track.Pcm())) {
    track.parameterSets = core->Configuration(track.Pcm());
  }
  return StripAdtsHeader(frame);
}

// PCM is played by sample count alone. Where there is no video to stay in sync with, only a step in the times is a gap.
// What the drift of a clock adds up to is none.
void AudioTimes::Retime(const Track& track, TrackPacket& packet, const Surroundings& file) {
  constexpr int64_t MostStampError = 10 * TicksPerMillisecond, PcmGap = 60 * TicksPerMillisecond;
  const int64_t stamp = packet.dts - track.AudioDuration(track.PrimingSamples());
  const int64_t lateness = stamp - (origin + track.AudioDuration(samples));
  const int64_t compressedGap = !file.hasBegun && !file.isOffline ? PcmGap : MostStampError; // see CorrectStart
  const int64_t step = lateness - (file.hasVideo ? 0 : std::exchange(latestLateness, lateness));
  const bool breaks = track.IsPcm() ? step > PcmGap : std::abs(lateness) > compressedGap;
  if (!hasBegun || breaks) {
    origin = stamp;
    samples = leastLateness = latestLateness = 0;
    hasBegun = true;
  } else if (track.IsPcm() && file.hasVideo && file.hasBegun && !file.isOffline && lateness < -PcmGap) {
    // It was given a place before that was too late. All that follows would be late, too.
    const int64_t overlap = -lateness * track.sampleRate / TicksPerSecond * track.PcmFrameBytes();
    packet.data = packet.data.subspan(std::min(size_t(overlap), packet.data.size()));
  } else {
    leastLateness = std::min(leastLateness, lateness);
  }
  packet.dts = packet.pts = origin + track.AudioDuration(samples);
  samples += track.IsPcm() ? packet.data.size() / track.PcmFrameBytes() : track.CodecFrameSamples();
  packet.duration = origin + track.AudioDuration(samples) - packet.dts;
}

// The stamps of a live host are late at times, but never early. The later ones show whether the first was late.
int64_t AudioTimes::CorrectStart() {
  constexpr int64_t Unnoticed = 5 * TicksPerMillisecond;
  if (leastLateness > -Unnoticed) return 0;
  origin += leastLateness;
  return leastLateness;
}

} // namespace orva::containers

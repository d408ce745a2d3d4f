#include "engine/network/session_input.h"

#include "engine/containers/audio_framing.h"
#include "engine/side_data.h"

#include <algorithm>
#include <utility>

namespace orva::network {
namespace {

constexpr int64_t AudioStartPointPeriod = 200 * TicksPerMillisecond;

// Takes the first frame off a packet that holds several with ADTS headers; else all of it.
Bytes NextAudioFrame(const Track& track, Bytes& rest) {
  size_t size = rest.size();
  if (track.Is(AV_CODEC_ID_AAC) && size > AdtsHeaderBytes) {
    const size_t stated = ReadBigEndian(rest.subspan(3, 3)) >> 5 & 0x1FFF;
    if (stated < size && StripAdtsHeader(rest.first(stated)).size() < stated) size = stated;
  }
  return std::exchange(rest, rest.subspan(size)).first(size);
}

} // namespace

SessionInput::SessionInput(Session& session, Output output)
    : session(session), output(std::move(output)), audioClocks(session.tracks.size()) {}

void SessionInput::Add(const FedPacket& packet) {
  if (packet.frame) return AddRawVideo(packet);
  if (session.tracks[packet.track].isVideo)
    AddVideo(packet);
  else
    AddAudio(packet);
}

// Some hosts send the parameter sets once, or in a packet of their own, and repeat only a part of them.
Bytes SessionInput::WithParameterSets(Bytes frame, bool isKeyFrame) {
  Track& track = session.tracks[0];
  FindParameterSets(track.codec->code, frame, found);
  if (AreComplete(track.codec->code, found)) {
    track.parameterSets = found;
    return frame;
  }
  if (!isKeyFrame) return frame;
  completed = track.parameterSets;
  Append(completed, frame);
  return completed;
}

void SessionInput::AddVideo(const FedPacket& packet) {
  const Track& track = session.tracks[0];
  const bool isKeyFrame = packet.isKeyFrame || IsKeyFrame(track.codec->code, packet.data);
  Bytes frame = WithParameterSets(packet.data, isKeyFrame);
  if (track.parameterSets.empty() || (!isKeyFrame && !lastStartPoint)) return;
  if (!packet.sideData.empty() && InsertSideData(track.codec->code, frame, packet.sideData, withSideData))
    frame = withSideData;

  hasDts |= packet.dts != packet.pts;
  const int64_t dts =
      hasDts ? packet.dts : decodeTimes.Next(track.codec->code, frame, isKeyFrame, packet.pts, track.frameRate);
  const int64_t time = OnTimeline(dts);
  if (isKeyFrame) lastStartPoint = time;
  output({0, frame, OnTimeline(std::max(packet.pts, dts)), time, isKeyFrame});
}

void SessionInput::AddRawVideo(const FedPacket& packet) {
  const int64_t time = lastStartPoint.emplace(OnTimeline(packet.dts));
  output({0, *packet.frame, time, time, /*isStartPoint=*/true, packet.frame, packet.sideData});
}

// Audio may begin before the first frame, and no protocol has negative times.
int64_t SessionInput::OnTimeline(int64_t time) {
  constexpr int64_t Start = TicksPerSecond;
  if (!origin) origin = time - Start;
  return time - *origin;
}

void SessionInput::AddAudio(const FedPacket& packet) {
  if (session.HasVideo() && !lastStartPoint) return;
  const Track& track = session.tracks[packet.track];
  const auto ticks = [&](uint32_t samples) { return samples * TicksPerSecond / track.sampleRate; };
  int64_t next = OnTimeline(packet.dts) - ticks(audio::PrimingSamples(track.codec->code));
  for (Bytes rest = packet.data; !rest.empty();) {
    const Bytes frame = NextAudioFrame(track, rest);
    const uint32_t samples = track.SamplesIn(frame.size());
    const int64_t time = audioClocks[packet.track].Smooth(next, samples, track.sampleRate);
    next += ticks(samples);
    if (time < 0) continue;
    const bool isStartPoint =
        !session.HasVideo() && (!lastStartPoint || time - *lastStartPoint >= AudioStartPointPeriod);
    if (isStartPoint) lastStartPoint = time;
    output({packet.track, frame, time, time, isStartPoint});
  }
}

} // namespace orva::network

#include "broadcast/server/network_sink.h"

#include "core/api/failure.h"
#include "core/runtime/log.h"
#include "core/video_format.h"

namespace orva::broadcast {
namespace {

// This bounds the queues of a source whose times stand still. At 6 Mbit/s it is a delay of more than twenty minutes.
constexpr size_t MostQueuedBytes = size_t(1) << 30;
constexpr size_t EntryOverheadBytes = 96;

// A gate that awaits a key frame opens at it.
bool Admit(DelayControl& control, bool isKeyFrame) {
  auto gate = DelayControl::Gate::AwaitsKeyFrame;
  if (isKeyFrame) control.gate.compare_exchange_strong(gate, DelayControl::Gate::Open);
  return control.gate == DelayControl::Gate::Open;
}

} // namespace

void NetworkSink::DescribeStreams(const FeedSettings& settings, NetworkDelivery delivery) {
  const FrameFormat& frames = settings.video.format;
  const EncoderSettings& encoder = settings.video.encoder;
  if (settings.HasVideo())
    LUMSDK_NETWORK_SET_VIDEO_STREAM_FORMAT(sender, session, StreamFourCc(encoder.format, frames.colorSpace),
                                           frames.width, frames.height, frames.frameRate, encoder.bitRate, delivery);
  const PcmFormat& pcm = settings.audio.format;
  for (uint32_t track = 0; track < settings.Tracks(); ++track)
    LUMSDK_NETWORK_SET_AUDIO_STREAM_FORMAT(sender, session, settings.audio.encoderFormat, pcm.channels,
                                           pcm.bitsPerSample, pcm.sampleRate, delivery);
}

void NetworkSink::Put(MediumState& state, uint32_t track, const Packet& packet, const PacketInfo& info) {
  if (sender == NoComponent) return;
  const int64_t delay = state.control.milliseconds * TicksPerMillisecond;
  const std::lock_guard guard(state.lock);
  if (!delay) {
    ReleaseDue(state, track, packet.dts, 0); // These packets were queued before the delay was taken away.
    if (!info.bypassesDelay) (void)Admit(state.control, packet.keyFrame); // A release ends here, too.
    Send(state, track, packet, info.sideData);
  } else if (!info.bypassesDelay) {
    Enqueue(state, track, packet, info.sideData);
    ReleaseDue(state, track, packet.dts, delay);
    // The packet replaces the one that leaves the queue now, so it takes that one's time.
  } else if (SecondsToTicks(info.hostTime) >= delay) {
    Packet filler = packet;
    filler.pts -= uint64_t(delay);
    filler.dts -= uint64_t(delay);
    Send(state, track, filler, info.sideData);
  }
}

void NetworkSink::Enqueue(MediumState& state, uint32_t track, const Packet& packet, Bytes sideData) {
  Delayed entry = {packet, {}};
  entry.packet.data = nullptr;
  entry.bytes.reserve(packet.length + sideData.size());
  for (const Bytes part : {BytesOf(packet), sideData}) entry.bytes.insert(entry.bytes.end(), part.begin(), part.end());
  state.queuedBytes += state.queues[track].emplace_back(std::move(entry)).bytes.size() + EntryOverheadBytes;
}

void NetworkSink::ReleaseDue(MediumState& state, uint32_t track, uint64_t now, int64_t delay) {
  for (std::deque<Delayed>& queue = state.queues[track]; !queue.empty(); queue.pop_front()) {
    auto& [packet, bytes] = queue.front();
    if (delay && int64_t(now - packet.dts) < delay && state.queuedBytes <= MostQueuedBytes) return;
    state.queuedBytes -= bytes.size() + EntryOverheadBytes;
    packet.data = bytes.data();
    if (Admit(state.control, packet.keyFrame)) Send(state, track, packet, Bytes(bytes).subspan(packet.length));
  }
}

void NetworkSink::Send(MediumState& state, uint32_t track, const Packet& packet, Bytes sideData) {
  const int64_t time = int64_t(packet.pts);
  const bool isSent =
      &state == &video
          ? LUMSDK_NETWORK_SET_VIDEO_STREAM_BUFFER_EX(sender, session, packet.data, packet.length, sideData.data(),
                                                      uint32_t(sideData.size()), packet.keyFrame, time,
                                                      int64_t(packet.dts))
          : LUMSDK_NETWORK_SET_AUDIO_STREAM_BUFFER_EX(sender, session, track, packet.data, packet.length, time);
  // This is logged once. The feeding calls return the status for as long as it lasts, though they have taken their
  // input.
  if (!isSent && state.lastOutcome != Outcome::Refused)
    (void)Fail(status::Refused, "session %u: the sender takes no %s", session, &state == &video ? "video" : "audio");
  state.lastOutcome = isSent ? Outcome::Sent : Outcome::Refused;
}

// This usually means raw input to a session without encoders, and so repeats with every frame. It is logged once.
void NetworkSink::OnEncoderFailure(Medium medium) {
  if (sender == NoComponent) return;
  const bool isVideo = medium == Medium::Video;
  if (!(isVideo ? video : audio).hasLoggedFailure.exchange(true))
    WriteLog("CAVShareBroadcaster::Encode%sFrame( %d ) FAIL!!", isVideo ? "Video" : "Audio", session);
}

Status NetworkSink::LastStatus(Medium medium) const {
  return SuccessIf(StateOf(medium).lastOutcome != Outcome::Refused, status::Refused);
}

NetworkSink::Quality NetworkSink::ReadQuality(Medium medium) const {
  Quality quality = {.isDelivering = StateOf(medium).lastOutcome == Outcome::Sent};
  const auto read =
      medium == Medium::Video ? LUMSDK_NETWORK_GET_VIDEO_STREAM_STATISTICS : LUMSDK_NETWORK_GET_AUDIO_STREAM_STATISTICS;
  read(sender, session, &quality.bitRate, &quality.droppedPackets);
  return quality;
}

} // namespace orva::broadcast

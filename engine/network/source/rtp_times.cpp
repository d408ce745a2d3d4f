/*
 * Maps the times of each stream to a shared timeline by adding a shift kept per stream. Correct
 * finds or restarts the track, lets NoteReport judge the sender's clock and Steer move a video's
 * shift towards the audio's, and then evens out the time. Track.arrival must stay that of the
 * previous packet until the end, since both Steer and the smoothing measure from it.
 */
#include "engine/network/source/rtp_times.h"

#include "engine/ticks.h"

#include <algorithm>
#include <cstdlib>

namespace orva::source {
namespace {

constexpr int64_t Tolerance = 100 * TicksPerMillisecond;
constexpr int64_t LongestReportPeriod = 10 * TicksPerSecond;
// At the start, a server may send a whole GOP of old video after live audio.
constexpr int64_t MostSkew = 12 * TicksPerSecond;

} // namespace

int64_t RtpTimes::Correct(const Packet& packet) {
  if (packet.kind == StreamKind::Data) return packet.time + FirstShift(packet);
  const auto [entry, isNew] = tracks.try_emplace(packet.stream);
  Track& track = entry->second;
  // A new sender replaces the whole track, so earlier reports no longer count. FirstShift passes
  // over this stream's own entry.
  if (isNew || track.sender != packet.origin.sender)
    track = {.isVideo = packet.kind == StreamKind::Video,
             .sender = packet.origin.sender,
             .shift = FirstShift(packet),
             .arrival = packet.arrival,
             .sent = network::SlipGuard(packet.kind == StreamKind::Video, packet.time)};
  NoteReport(track, packet);
  Steer(track, packet);
  const int64_t time = track.sent.Correct(packet.time, packet.arrival - track.arrival);
  track.arrival = packet.arrival;
  return time + track.shift;
}

int64_t RtpTimes::FirstShift(const Packet& packet) const {
  constexpr int64_t LikelySkew = 300 * TicksPerMillisecond;
  const auto other = std::ranges::find_if(tracks, [&](const auto& entry) { return entry.first != packet.stream; });
  if (other == tracks.end()) return 0;
  const Track& known = other->second;
  // If the other stream's newest time is 5 s, its shift 1 s and its last arrival 200 ms ago, 6.2 s
  // is expected. A first time of 0 is then 5.2 s off, so without better knowledge the shift
  // becomes 6.2 s.
  const int64_t expected = known.sent.Newest() + known.shift + packet.arrival - known.arrival;
  const int64_t skew = std::abs(packet.time + known.shift - expected);
  if (packet.origin.countsFromCommonZero && skew < MostSkew) return known.shift;
  if (packet.origin.senderZero != NoTime && known.senderZero != NoTime)
    return known.shift + packet.origin.senderZero - known.senderZero;
  // The first packets of all streams have the time 0, whenever they come.
  return skew < LikelySkew ? known.shift : expected - packet.time;
}

void RtpTimes::NoteReport(Track& track, const Packet& packet) {
  constexpr int64_t MostDrift = 20 * TicksPerMillisecond; // from one report to the next
  const bool isFirst = track.senderZero == NoTime;
  const bool hasJumped = !isFirst && std::abs(packet.origin.senderZero - track.senderZero) > MostDrift;
  track.hasJumped |= hasJumped;
  if (isFirst || hasJumped) track.agreedSince = packet.arrival;
  // A sender that is 12 s old at its first report has agreed for 12 s already, so Steer needn't
  // wait. After a jump its age no longer counts.
  if (!track.hasJumped) track.agreedSince = std::min(track.agreedSince, packet.arrival - packet.origin.senderAge);
  track.senderZero = packet.origin.senderZero;
}

void RtpTimes::Steer(Track& track, const Packet& packet) const {
  constexpr int64_t TimeConstant = 4 * TicksPerSecond, SmallestPart = 4; // of the time that passes
  const auto audio = std::ranges::find_if(tracks, [](const auto& entry) { return !entry.second.isVideo; });
  if (!track.isVideo || track.senderZero == NoTime || audio == tracks.end() || audio->second.senderZero == NoTime)
    return;
  const Track& audioTrack = audio->second;
  const int64_t gap = audioTrack.shift - audioTrack.senderZero + track.senderZero - track.shift;
  if (std::abs(gap) > MostSkew) return; // the two have no clock in common
  const int64_t agreedSince = std::max(track.agreedSince, audioTrack.agreedSince);
  const bool isLikely = !packet.origin.countsFromCommonZero && std::abs(gap) <= Tolerance;
  if (!isLikely && packet.arrival - agreedSince < LongestReportPeriod) return;
  // With 40 ms since the last packet, a gap of 60 ms moves the shift by 0.6 ms, and one of 2 s by
  // 10 ms instead of 20.
  const int64_t time = std::min(packet.arrival - track.arrival, Tolerance), most = time / SmallestPart;
  track.shift += std::clamp(gap * time / TimeConstant, -most, most);
}

} // namespace orva::source

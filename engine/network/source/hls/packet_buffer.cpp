/*
 * Collects the packets of several rendition threads and gives them to one reader in the order of
 * their DTS. A rendition's thread gets its starting place from AwaitDemand, reports runs and
 * segments, and brings packets with Push, which moves them to the common timeline and blocks while
 * enough is waiting. The reader calls Pop, where Choose finds the earliest packet, or the
 * rendition that may still bring an earlier one, and Take removes it. One mutex guards all state,
 * and one condition variable wakes both sides.
 */
#include "engine/network/source/hls/packet_buffer.h"

#include "engine/network/source/input.h"
#include "engine/stream_times.h"

#include <algorithm>
#include <utility>

namespace orva::source::hls {
namespace {

using namespace std::chrono_literals;

constexpr int64_t MostAhead = 30 * TicksPerSecond, MostAheadOfFormats = TicksPerSecond;
// EntryBytes is added for each packet, so that many tiny ones count too. Whatever removes a packet
// has to subtract the same sum.
constexpr size_t MostBytes = 32 << 20, EntryBytes = 512;
constexpr auto PollPeriod = 50ms; // of what the buffer isn't told about
constexpr auto TracksLimit = 10s;
constexpr int64_t MostSkew = 60 * TicksPerSecond;  // between two renditions, where one joins
constexpr int64_t MostRun = 3 * TicksPerSecond;    // of one track in front of another's packets of the same time
constexpr int64_t MostPeriod = TicksPerSecond / 2; // between frames; what is longer may be a gap
constexpr int64_t LeastSkip = TicksPerSecond / 4;
constexpr size_t MostClocks = 64;

} // namespace

// ---- For the thread of a rendition

std::optional<Place> PacketBuffer::AwaitDemand(size_t index) {
  std::unique_lock guard(lock);
  Rendition& rendition = renditions[index];
  // `demands` starts at 1 and `served` at 0, so the first call returns at once. Later ones wait
  // until the rendition has been dropped and wanted again.
  changed.wait(guard, [&] { return isClosed || (rendition.isWanted && rendition.demands != rendition.served); });
  if (isClosed) return std::nullopt;
  rendition.served = rendition.demands;
  return reachedPlace;
}

bool PacketBuffer::IsCanceled(size_t index) const {
  const std::lock_guard guard(lock);
  // The counters differ when the rendition was dropped and wanted again while its thread was still
  // busy with the earlier demand. That work is outdated, although the rendition is wanted.
  return isClosed || !renditions[index].isWanted || renditions[index].demands != renditions[index].served;
}

void PacketBuffer::SleepUntil(size_t index, Time time) {
  // IsCanceled takes the lock itself, so it has to be called before the guard is made. A
  // notification that comes in between is made up for after one PollPeriod.
  while (Clock::now() < time && !IsCanceled(index)) {
    std::unique_lock guard(lock);
    changed.wait_until(guard, std::min(time, Clock::now() + PollPeriod));
  }
}

void PacketBuffer::BeginRun(size_t index, const Run& run) {
  const std::lock_guard guard(lock);
  Rendition& rendition = renditions[index];
  rendition.run = run;
  // Offsets belong to the clock of the run before. Without them, the next packet has to choose
  // one.
  rendition.offset = rendition.otherOffset = {};
  for (Track& track : rendition.tracks) {
    // An earlier mark stays until a packet has carried it off.
    track.isSkipped |= run.lostBefore != 0;
    track.isFirstOfRun = true;
  }
}

void PacketBuffer::EnterSegment(size_t index, const Place& place) {
  const std::lock_guard guard(lock);
  Rendition& rendition = renditions[index];
  rendition.place = place;
  // The end moves on by one step per segment, so `covered` is one segment behind. If the end is 6
  // s on entering the second segment and 12 s on entering the third, everything up to 6 s counts
  // as complete then.
  rendition.covered = std::exchange(rendition.segmentEnd, rendition.end); // a demuxer holds the last frames back
}

void PacketBuffer::Announce(size_t index, std::vector<TrackInfo> tracks, bool isInterleaved) {
  const std::lock_guard guard(lock);
  Rendition& rendition = renditions[index];
  // Tracks that are known already keep their state; Push renews their info.
  for (size_t track = rendition.tracks.size(); track < tracks.size(); ++track)
    rendition.tracks.push_back({.info = std::move(tracks[track])});
  rendition.isInterleaved = isInterleaved;
  rendition.isKnown = true;
  changed.notify_all();
}

// Chooses a new offset from the times of a rendition to ours, if `time` doesn't fit any more.
void PacketBuffer::ChooseOffset(Rendition& rendition, const Track& track, int64_t time) {
  const int64_t lost = rendition.run.lostBefore;
  const bool hasBegun = track.last != NoTime;
  // The best guess comes first: where this track goes on, then the end of its rendition, then what
  // the reader has reached, and at last the end of another rendition.
  int64_t expected = hasBegun ? track.last + track.period : rendition.end != NoTime ? rendition.end : reached;
  for (const Rendition& other : renditions)
    if (expected == NoTime) expected = other.end;
  const auto fits = [&](const std::optional<int64_t>& offset) {
    if (!offset || expected == NoTime) return offset.has_value();
    const int64_t step = time + *offset - expected;
    return hasBegun ? GoesOn(step, 2 * lost) : std::abs(step) < MostSkew;
  };
  const auto tryKnown = [&](int64_t offset) {
    if (!fits(rendition.offset)) rendition.offset = expected == NoTime ? offset : AcrossWraps(offset, expected - time);
  };
  // The usual case: the offset in use still fits.
  if (fits(rendition.offset)) return;
  const bool isFirst = !rendition.offset;
  // Around a jump, tracks may bring old and new times by turns. The offset from before is kept and
  // tried again, so that they can alternate without new offsets being made up.
  std::swap(rendition.offset, rendition.otherOffset);
  const auto known = offsets.find(rendition.run.clock);
  // Another rendition may have placed this clock already, and sharing its offset keeps the two in
  // step.
  if (known != offsets.end()) tryKnown(known->second);
  // Where a rendition joins, a break may have left the playlists of the others already, and isn't counted there.
  const bool joins = rendition.end == NoTime && rendition.run.clock < Run::FirstOwnClock;
  for (const Rendition& other : renditions)
    if (joins && other.offset) tryKnown(*other.offset);
  if (fits(rendition.offset)) return;
  // The packet lands where it was expected, after the gap of a loss if the run has just begun.
  // Expected at 100 s with 2 s lost, a packet stamped 5 s gets the offset 97 s and lands at 102 s.
  // The very first packet lands at 0.
  rendition.offset = (expected == NoTime ? 0 : expected + (isFirst ? lost : 0)) - time;
  offsets[rendition.run.clock] = *rendition.offset;
  if (offsets.size() > MostClocks) offsets.erase(offsets.begin());
}

// Puts the times of all renditions on one timeline. It is continuous where a clock starts over, whether the playlist
// says so or not; a loss leaves a gap.
void PacketBuffer::Retime(Rendition& rendition, Track& track, SourcePacket& packet) {
  // The order matters: JoinPictures corrects the offset chosen here, and Shift applies the result.
  ChooseOffset(rendition, track, packet.Dts());
  if (std::exchange(track.isFirstOfRun, false)) JoinPictures(rendition, track, packet);
  packet.Shift(*rendition.offset);
  const int64_t placed = packet.Dts();
  // Without a duration, the distance to the packet before serves as the period, unless it is so
  // long that it may be a gap. Then the former period stays.
  if (packet.Duration() > 0)
    track.period = packet.Duration();
  else if (track.last != NoTime && placed > track.last && placed - track.last < MostPeriod)
    track.period = placed - track.last;
  track.last = placed;
  // Pictures may be shown in another order than they are decoded, so this goes by PTS and keeps
  // the maximum. It counts on NoTime being less than real times.
  track.shownUntil = std::max(track.shownUntil, packet.Pts() + track.period);
  rendition.end = std::max(rendition.end, placed + track.period);
}

// Audio and video seldom end together. Where a new clock has been joined to the end of the audio, no picture may have
// the time of one before it.
void PacketBuffer::JoinPictures(Rendition& rendition, const Track& track, const SourcePacket& packet) {
  if (track.info->kind != StreamKind::Video || track.shownUntil == NoTime) return;
  // If the last picture is shown until 10.04 s and the new one would come at 10.00 s, the offset
  // grows by 0.04 s. A larger overlap than MostStepBack is left alone.
  const int64_t overlap = track.shownUntil - packet.Pts() - *rendition.offset;
  if (overlap <= 0 || overlap > MostStepBack) return;
  *rendition.offset += overlap;
  // Renditions that meet this clock later have to find the corrected offset.
  offsets[rendition.run.clock] = *rendition.offset;
}

bool PacketBuffer::IsFull(const Rendition& rendition) const {
  // This holds even for the awaited rendition. The reader doesn't get stuck, since Choose stops
  // waiting at the same limit.
  if (bytes > MostBytes) return true;
  // The reader can't go on without this one, so pausing it because of its lead would block both
  // sides.
  if (&rendition == awaited) return false;
  int64_t from = reached;
  // Before anything has left, the lead is measured from the latest of the first waiting packets.
  // Later it is measured from `reached`: at 100 s, an established stream is full once its end is
  // past 130 s.
  for (const Track& track : rendition.tracks)
    if (reached == NoTime && !track.waiting.empty()) from = std::max(from, track.waiting.front().packet.Dts());
  return from != NoTime && rendition.end > from + (isEstablished ? MostAhead : MostAheadOfFormats);
}

void PacketBuffer::Push(size_t index, size_t number, SourcePacket packet, const TrackInfo& info) {
  std::unique_lock guard(lock);
  Rendition& rendition = renditions[index];
  const auto isCanceled = [&] { return isClosed || !rendition.isWanted || rendition.demands != rendition.served; };
  // The reference stays valid during the wait, as `renditions` keeps its size from the constructor
  // on.
  changed.wait(guard, [&] { return isCanceled() || !IsFull(rendition); });
  if (isCanceled()) return;
  while (number >= rendition.tracks.size()) rendition.tracks.push_back({.info = info});
  Track& track = rendition.tracks[number];
  track.info = info;
  // This has to come before Retime, which moves the rendition's end. Packets that the reader has
  // passed are then dropped in Choose.
  if (std::exchange(rendition.isLagging, false) && reached > rendition.end + MostPeriod) // the others have gone on
    for (Track& each : rendition.tracks) each.catchesUp = true;
  // Packets of an unwanted track are timed too, so that the offset and the end of the rendition go
  // on. Only then are they dropped.
  Retime(rendition, track, packet);
  if (!track.isWanted) return;
  bytes += packet.Data().size() + EntryBytes;
  track.waiting.push_back({std::move(packet), info, rendition.place, std::exchange(track.isSkipped, false)});
  changed.notify_all();
}

void PacketBuffer::SetLagging(size_t index) {
  const std::lock_guard guard(lock);
  renditions[index].isLagging = true;
  changed.notify_all();
}

void PacketBuffer::End(size_t index, int32_t status) {
  const std::lock_guard guard(lock);
  Rendition& rendition = renditions[index];
  // The end of an outdated demand must not mark the new one as ended.
  if (rendition.demands != rendition.served) return;
  rendition.hasEnded = true;
  rendition.status = status;
  changed.notify_all();
}

// ---- For the reader

void PacketBuffer::AwaitTracks(const ClosedCheck& isClosedOutside) {
  const Time begun = Clock::now();
  std::unique_lock guard(lock);
  // A rendition that has ended brings no tracks any more, so it doesn't hold up the others.
  const auto isReady = [](const Rendition& rendition) { return rendition.isKnown || rendition.hasEnded; };
  while (!isClosedOutside() && !std::ranges::all_of(renditions, isReady)) {
    const bool hasAny = std::ranges::any_of(renditions, &Rendition::isKnown);
    // Once one rendition is known, the others get 10 s in all; while none is, the limit is 20 s.
    if (Clock::now() - begun > (hasAny ? TracksLimit : 2 * TracksLimit)) return;
    changed.wait_for(guard, PollPeriod);
  }
}

std::vector<TrackInfo> PacketBuffer::Tracks(size_t index) const {
  const std::lock_guard guard(lock);
  std::vector<TrackInfo> infos;
  for (const Track& track : renditions[index].tracks) infos.push_back(track.info);
  return infos;
}

void PacketBuffer::Clear(Rendition& rendition) {
  for (Track& track : rendition.tracks) {
    for (const Waiting& each : track.waiting) bytes -= each.packet.Data().size() + EntryBytes;
    track.waiting.clear();
    // When the rendition comes back, its place on the timeline is sought anew, and packets before
    // `reached` are dropped.
    track.last = track.shownUntil = NoTime;
    track.catchesUp = true;
  }
  rendition.end = rendition.segmentEnd = rendition.covered = NoTime;
}

void PacketBuffer::SetWanted(size_t index, size_t number, bool isWanted) {
  const std::lock_guard guard(lock);
  Rendition& rendition = renditions[index];
  rendition.tracks[number].isWanted = isWanted;
  // Only the first track that is wanted and the last that is dropped change the rendition itself.
  if (rendition.isWanted == std::ranges::any_of(rendition.tracks, &Track::isWanted)) return;
  rendition.isWanted = !rendition.isWanted;
  Clear(rendition);
  if (rendition.isWanted) {
    // This releases AwaitDemand, and cancels a thread that is still at work for an earlier demand.
    ++rendition.demands;
    rendition.hasEnded = false;
  }
  changed.notify_all();
}

// Packets of one rendition that are before `time` may still be on their way.
bool PacketBuffer::MustAwait(const Rendition& rendition, int64_t time) const {
  // Interleaved tracks are at most MostRun apart. With the end at 20 s, a track that brings
  // nothing holds up no packet before 17 s.
  const int64_t covered = rendition.isInterleaved && rendition.end != NoTime ? rendition.end - MostRun : NoTime;
  if (!rendition.isWanted || rendition.hasEnded || rendition.isLagging) return false;
  if (std::max(covered, rendition.covered) > time) return false;
  // If every wanted audio and video track has a packet waiting, nothing earlier is expected. Data
  // tracks may be silent for long, so they aren't awaited.
  return !rendition.isKnown || std::ranges::any_of(rendition.tracks, [](const Track& track) {
    return track.isWanted && track.IsMedia() && track.waiting.empty();
  });
}

PacketBuffer::Choice PacketBuffer::Choose(Rendition*& chosen, Track*& chosenTrack) {
  int64_t earliest = INT64_MAX;
  for (Rendition& rendition : renditions)
    for (Track& track : rendition.tracks) {
      while (track.catchesUp && !track.waiting.empty()) {
        const SourcePacket& packet = track.waiting.front().packet;
        // Video goes on only at a key frame, since the pictures after the dropped ones can't be
        // decoded without it.
        track.catchesUp = packet.Dts() < reached || (track.info->kind == StreamKind::Video && !packet.IsKeyFrame());
        if (!track.catchesUp) break;
        bytes -= packet.Data().size() + EntryBytes;
        track.waiting.pop_front();
      }
      // At equal times the first rendition and track win.
      if (track.waiting.empty() || track.waiting.front().packet.Dts() >= earliest) continue;
      earliest = track.waiting.front().packet.Dts();
      chosen = &rendition;
      chosenTrack = &track;
    }
  for (Rendition& rendition : renditions) {
    // With nothing waiting, `earliest` is INT64_MAX, so a running rendition with an empty track is
    // awaited.
    if (bytes > MostBytes || !MustAwait(rendition, earliest)) continue;
    // IsFull lets this rendition push on, however far ahead it is.
    awaited = &rendition;
    return Choice::Wait;
  }
  awaited = nullptr;
  if (chosen) return Choice::Found;
  // If all renditions lag, the server is being restarted.
  const auto mayGoOn = [](const Rendition& rendition) { return rendition.isWanted && !rendition.hasEnded; };
  return std::ranges::any_of(renditions, mayGoOn) ? Choice::Wait : Choice::End;
}

std::optional<PacketBuffer::Out> PacketBuffer::Pop(const ClosedCheck& isClosedOutside) {
  const Time begun = Clock::now();
  std::unique_lock guard(lock);
  for (;;) {
    Rendition* rendition = nullptr;
    Track* track = nullptr;
    const Choice choice = Choose(rendition, track);
    if (choice == Choice::End || isClosedOutside()) return std::nullopt;
    if (choice == Choice::Found) {
      Out out = Take(*rendition, *track);
      // A packet counts as late when the reader had to wait for it longer than LateAfter.
      if (out.packet.arrival == Arrival::InTime && Clock::now() - begun > LateAfter) out.packet.arrival = Arrival::Late;
      return out;
    }
    changed.notify_all(); // the rendition that is awaited may have paused, because it was ahead
    // Nobody notifies when isClosedOutside changes, so it is polled.
    changed.wait_for(guard, PollPeriod);
  }
}

PacketBuffer::Out PacketBuffer::Take(Rendition& rendition, Track& track) {
  Waiting& first = track.waiting.front();
  // The time is read before the packet is moved away.
  const int64_t time = first.packet.Dts();
  Out out = {.rendition = size_t(&rendition - renditions.data()),
             .track = size_t(std::ranges::find(rendition.tracks, &track, [](const Track& each) { return &each; }) -
                             rendition.tracks.begin()),
             .packet = {std::move(first.packet)},
             .info = std::move(first.info)};
  // This compares with `reached` before it is updated below. A loss that leaves a step of a
  // quarter of a second or less isn't reported.
  if (first.isSkipped && reached != NoTime && time - reached > LeastSkip) out.packet.arrival = Arrival::AfterLoss;
  // A rendition that is wanted anew starts from here through AwaitDemand.
  reachedPlace = first.place;
  if (!reachedPlace.isInComplete) out.packet.ahead = Ahead(time);
  // A packet may leave with an earlier time than one before it, but `reached` doesn't go back.
  reached = std::max(reached, time);
  bytes -= out.packet.Data().size() + EntryBytes;
  track.waiting.pop_front();
  changed.notify_all();
  return out;
}

std::optional<int64_t> PacketBuffer::Ahead(int64_t time) const {
  // The rendition with the shortest lead decides: ends at 130 s and 112 s give 12 s at a time of
  // 100 s.
  std::optional<int64_t> least;
  for (const Rendition& rendition : renditions)
    if (rendition.isWanted && !rendition.hasEnded && !rendition.isLagging && rendition.end != NoTime)
      least = std::min(least.value_or(INT64_MAX), rendition.end - time);
  return least;
}

void PacketBuffer::SetEstablished() {
  const std::lock_guard guard(lock);
  isEstablished = true;
  // Threads that paused at the lower limit may go on now.
  changed.notify_all();
}

int32_t PacketBuffer::Status() const {
  const std::lock_guard guard(lock);
  for (const Rendition& rendition : renditions)
    if (rendition.status) return rendition.status;
  return 0;
}

void PacketBuffer::Close() {
  const std::lock_guard guard(lock);
  // AwaitDemand, Push and SleepUntil see this and let their threads finish.
  isClosed = true;
  changed.notify_all();
}

} // namespace orva::source::hls

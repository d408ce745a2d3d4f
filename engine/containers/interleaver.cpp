/*
 * Merges the tracks' packets into one sequence by DTS. Add copies a packet into the lane of its
 * track and updates the clocks; Next picks the oldest packet of all lanes, but returns null while
 * another one might still come before it; Pop removes it. How long a lane is waited for depends on
 * how far the tracks have run, measured in packet times and not by a real clock.
 */
#include "engine/containers/interleaver.h"

#include <algorithm>
#include <utility>

extern "C" {
#include <libavcodec/defs.h>
}

namespace orva::containers {
namespace {

constexpr int64_t LongestWait = TicksPerSecond; // for a track that has fallen silent; what is held dies with the host
constexpr int64_t MostLateness = 10 * TicksPerSecond;
constexpr size_t MostHeldBytes = 64 << 20;

} // namespace

Interleaver::Interleaver(const Tracks& tracks, int64_t firstWait, int64_t leastWait, bool adaptsWait, bool waitsLong)
    : firstWait(firstWait), leastWait(leastWait), adaptsWait(adaptsWait) {
  // Metadata is never waited for, and doesn't advance newestTime either.
  for (uint32_t track = 0; track < MetadataTrack; ++track) lanes[track].isWaitedFor = tracks[track].has_value();
  for (Lane& lane : lanes) lane.lateness = waitsLong ? MostLateness : 0;
}

void Interleaver::Add(const TrackPacket& packet) {
  Lane& lane = lanes[packet.track];
  // A duration is only known once the next packet of the track comes. HoldsBack therefore normally
  // keeps a track's newest packet here until then.
  if (!lane.held.empty()) {
    TrackPacket& previous = lane.held.back().packet;
    previous.duration = packet.dts - previous.dts;
  }
  lane.held.push_back(Hold(packet));

  lane.lastTime = packet.dts;
  if (!lane.firstTime) lane.firstTime = packet.dts;
  if (!firstTime) firstTime = newestTime = packet.dts;
  if (lane.isWaitedFor && packet.dts > newestTime) {
    if (packet.dts - newestTime > LongestWait / 2) gapStart = newestTime, gapEnd = packet.dts;
    newestTime = packet.dts;
  }
  // If the others are at 8 s when a packet of 5 s comes, the lateness becomes 3 s, and HoldsBack
  // waits up to 4 s from then on. It never shrinks.
  if (adaptsWait) lane.lateness = std::clamp(RunSince(packet.dts), lane.lateness, MostLateness);
}

void Interleaver::AddInFront(const TrackPacket& packet) { lanes[packet.track].held.push_front(Hold(packet)); }

Interleaver::Held Interleaver::Hold(const TrackPacket& packet) {
  std::vector<uint8_t> bytes;
  // Libav may read a little beyond the end of a packet, so zeroed padding follows the data. It
  // counts in heldBytes, and Pop must subtract the same size.
  bytes.reserve(packet.data.size() + AV_INPUT_BUFFER_PADDING_SIZE);
  bytes.assign(packet.data.begin(), packet.data.end());
  bytes.resize(bytes.capacity());
  heldBytes += sizeof(Held) + bytes.size();
  Held held{packet, std::move(bytes)};
  held.packet.data = {held.bytes.data(), packet.data.size()}; // which stay where they are
  return held;
}

void Interleaver::EndLastFrame(uint32_t track, int64_t time) {
  if (lanes[track].held.empty()) return;
  TrackPacket& last = lanes[track].held.back().packet;
  last.duration = std::max(last.duration, time - last.pts);
}

// Returns for how long the tracks have run since `time`, without the latest gap in all of them. After an outage one
// track goes on, while the encoder of another still gives out packets from before.
int64_t Interleaver::RunSince(int64_t time) const {
  // With a gap from 10 to 40 s and the newest packet at 41 s, 9 s gives 32 - 30 = 2 s, and 20 s
  // gives 21 - 20 = 1 s.
  return newestTime - time - std::max<int64_t>(gapEnd - std::max(time, gapStart), 0);
}

bool Interleaver::HoldsBack(const Lane& lane, const TrackPacket& packet) const {
  if (!lane.isWaitedFor) return false;
  if (!lane.lastTime) return newestTime - *firstTime < firstWait;
  // A lane whose last packet is later than this one can't bring an older one, as its DTS rise.
  // Otherwise it is waited for until it counts as silent.
  return *lane.lastTime <= packet.dts && RunSince(*lane.lastTime) < LongestWait + lane.lateness;
}

// Returns whether a track may still come: its frames may be seconds behind those of the others.
bool Interleaver::AwaitsStart() const {
  if (hasStarted || newestTime - *firstTime >= std::max(firstWait, leastWait)) return false;
  // A video track that has brought nothing isn't short; HoldsBack decides about it.
  const auto isShort = [&](const Lane& lane) { return lane.lastTime && *lane.lastTime - *lane.firstTime < leastWait; };
  return newestTime - *firstTime < leastWait || std::any_of(lanes.begin(), lanes.begin() + FirstAudioTrack, isShort);
}

const TrackPacket* Interleaver::Next(bool all) const {
  const TrackPacket* next = nullptr;
  for (uint32_t track = 0; track < TrackSlots; ++track) {
    // At equal DTS the lower slot wins, so video goes before audio.
    const TrackPacket* packet = Oldest(track);
    if (packet && (!next || packet->dts < next->dts)) next = packet;
  }
  // Too many held bytes end all waiting, even at the cost of the order.
  if (!next || all || heldBytes > MostHeldBytes) return next;
  if (AwaitsStart()) return nullptr;
  return std::ranges::any_of(lanes, [&](const Lane& lane) { return HoldsBack(lane, *next); }) ? nullptr : next;
}

void Interleaver::Pop(uint32_t track) {
  hasStarted = true;
  std::deque<Held>& held = lanes[track].held;
  heldBytes -= sizeof(Held) + held.front().bytes.size();
  held.pop_front();
}

const TrackPacket* Interleaver::Oldest(uint32_t track) const {
  return lanes[track].held.empty() ? nullptr : &lanes[track].held.front().packet;
}

void Interleaver::Shift(uint32_t track, int64_t time) {
  Lane& lane = lanes[track];
  for (Held& one : lane.held) one.packet.Shift(time);
  for (std::optional<int64_t>* end : {&lane.firstTime, &lane.lastTime})
    if (*end) **end += time;
}

void Interleaver::SpreadFirstFrames(uint32_t track) {
  std::deque<Held>& held = lanes[track].held;
  if (held.empty()) return;
  // The crowd ends where the DTS reach the time at which the second frame is shown.
  const int64_t firstPts = held[0].packet.pts;
  int64_t secondPts = INT64_MAX;
  for (size_t i = 1; i < held.size(); ++i) secondPts = std::min(secondPts, held[i].packet.pts);
  const auto end = std::ranges::find_if(held, [&](const Held& one) { return one.packet.dts >= secondPts; });
  // Nothing changes if the end of the crowd isn't held yet, or if the first DTS differs from its
  // PTS.
  if (end == held.end() || held[0].packet.dts != firstPts || secondPts <= firstPts) return;
  const int64_t distance = secondPts - firstPts;
  // For PTS 0, 120, 40, 80 with DTS 0, 20, 40, 80, the crowd is the first two frames and the
  // distance is 40. Their DTS become -40 and 0, each with a duration of 40.
  for (auto crowded = held.begin(); crowded != end; ++crowded) {
    crowded->packet.dts = secondPts - (end - crowded) * distance;
    crowded->packet.duration = crowded + 1 == end ? end->packet.dts - firstPts : distance;
  }
}

} // namespace orva::containers

/*
 * Merges one queue per track into a single order of decode times. Add copies a sample into its
 * lane, Next looks for the earliest head and asks HoldsBack whether a lane could still bring
 * something before it, and Pop releases what Next returned. The clock of all waiting is the time
 * of the samples, not real time, so nothing becomes due without further calls of Add.
 */
#include "companions/engine/containers/interleaver.h"

#include <algorithm>

extern "C" {
#include <libavcodec/defs.h>
}

namespace orva::containers {
namespace {

constexpr int64_t LongestWait = Second; // for a track that has fallen silent; what is held dies with the host
constexpr size_t MostHeldBytes = 64 << 20;

} // namespace

Interleaver::Interleaver(const Tracks& tracks, int64_t firstWait, int64_t leastWait)
    : firstWait(firstWait), leastWait(leastWait) {
  // Metadata may be silent for long, so its lane never holds up the others.
  for (uint32_t track = 0; track < MetadataTrack; ++track) lanes[track].isWaitedFor = tracks[track].has_value();
}

void Interleaver::Add(const Sample& sample) {
  Lane& lane = lanes[sample.track];
  if (!lane.held.empty()) {
    Sample& previous = lane.held.back().sample;
    previous.duration = sample.decodeTime - previous.decodeTime;
  }
  Held& held = lane.held.emplace_back(Held{sample, {}});
  held.bytes.reserve(sample.data.size() + AV_INPUT_BUFFER_PADDING_SIZE);
  held.bytes.assign(sample.data.begin(), sample.data.end());
  // Growing to the capacity adds the zeroed padding that libav may read past the end, without
  // moving the buffer.
  held.bytes.resize(held.bytes.capacity());
  held.sample.data = {held.bytes.data(), sample.data.size()};
  heldBytes += sizeof held + held.bytes.size();

  lane.lastTime = sample.decodeTime;
  if (!firstTime) firstTime = newestTime = sample.decodeTime;
  if (lane.isWaitedFor) newestTime = std::max(newestTime, sample.decodeTime);
}

// The sample's own lane counts too: a lone sample waits for its successor, which sets its
// duration. A lane last heard at 3.0 s holds back a sample of 3.2 s until it passes 3.2 s itself
// or the newest time reaches 4.0 s.
bool Interleaver::HoldsBack(const Lane& lane, const Sample& sample) const {
  if (!lane.isWaitedFor) return false;
  if (!lane.lastTime) return newestTime - *firstTime < firstWait;
  return *lane.lastTime <= sample.decodeTime && newestTime - *lane.lastTime < LongestWait;
}

const Sample* Interleaver::Next(bool all) const {
  const Sample* next = nullptr;
  for (uint32_t track = 0; track < TrackPlaces; ++track) {
    const Sample* sample = Oldest(track);
    // On equal times the lower track number wins, so video goes before sound.
    if (sample && (!next || sample->decodeTime < next->decodeTime)) next = sample;
  }
  if (!next || all || heldBytes > MostHeldBytes) return next;
  if (newestTime - *firstTime < leastWait) return nullptr;
  return std::ranges::any_of(lanes, [&](const Lane& lane) { return HoldsBack(lane, *next); }) ? nullptr : next;
}

void Interleaver::Pop(uint32_t track) {
  std::deque<Held>& held = lanes[track].held;
  heldBytes -= sizeof(Held) + held.front().bytes.size();
  held.pop_front();
}

const Sample* Interleaver::Oldest(uint32_t track) const {
  return lanes[track].held.empty() ? nullptr : &lanes[track].held.front().sample;
}

void Interleaver::SpreadFirstPictures(uint32_t track) {
  std::deque<Held>& held = lanes[track].held;
  if (held.empty()) return;
  // The crowd ends where the decode times reach the time at which the second picture is shown.
  const int64_t firstShown = held[0].sample.presentationTime;
  // With a single picture held this stays the maximum, no end is found and nothing moves.
  int64_t secondShown = INT64_MAX;
  for (size_t i = 1; i < held.size(); ++i) secondShown = std::min(secondShown, held[i].sample.presentationTime);
  const auto end = std::ranges::find_if(held, [&](const Held& one) { return one.sample.decodeTime >= secondShown; });
  if (end == held.end() || held[0].sample.decodeTime != firstShown || secondShown <= firstShown) return;
  const int64_t distance = secondShown - firstShown;
  for (auto crowded = held.begin(); crowded != end; ++crowded) {
    // Pictures decoded at 0, 1, 2, 40 and shown at 0, 120, 40, 80 have their end at index 3 and a
    // distance of 40: the first three move to -80, -40 and 0. Evenly spaced times come out
    // unchanged.
    crowded->sample.decodeTime = secondShown - (end - crowded) * distance;
    crowded->sample.duration = crowded + 1 == end ? end->sample.decodeTime - firstShown : distance;
  }
}

} // namespace orva::containers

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

Interleaver::Interleaver(const Tracks& tracks, int64_t firstWait) : firstWait(firstWait) {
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
  held.bytes.resize(held.bytes.capacity());
  held.sample.data = {held.bytes.data(), sample.data.size()};
  heldBytes += sizeof held + held.bytes.size();

  lane.lastTime = sample.decodeTime;
  if (!firstTime) firstTime = newestTime = sample.decodeTime;
  if (lane.isWaitedFor) newestTime = std::max(newestTime, sample.decodeTime);
}

bool Interleaver::HoldsBack(const Lane& lane, const Sample& sample) const {
  if (!lane.isWaitedFor) return false;
  if (!lane.lastTime) return newestTime - *firstTime < firstWait;
  return *lane.lastTime <= sample.decodeTime && newestTime - *lane.lastTime < LongestWait;
}

const Sample* Interleaver::Next(bool all) const {
  const Sample* next = nullptr;
  for (uint32_t track = 0; track < TrackPlaces; ++track) {
    const Sample* sample = Oldest(track);
    if (sample && (!next || sample->decodeTime < next->decodeTime)) next = sample;
  }
  if (!next || all || heldBytes > MostHeldBytes) return next;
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

} // namespace orva::containers

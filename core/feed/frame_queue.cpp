/*
 * Passes frames between threads by moving pointers to slots. The feeder fills what FreeSlot
 * returns and hands it to Put; the encoder calls Take for the oldest frame, or Look for the one
 * that suits a time. `lent` shields the encoder's slot until its next call.
 */
#include "core/feed/frame_queue.h"

#include <algorithm>

namespace orva {

// There are two extra slots: one for the feeder, one for the encoder.
FrameQueue::FrameQueue(size_t depth) : depth(depth), slots(depth + 2) { kept.reserve(depth + 1); }

void FrameQueue::Reserve(uint32_t colorSpace, uint32_t width, uint32_t height, size_t eyes) {
  for (Slot& slot : slots)
    for (size_t eye = 0; eye < eyes; ++eye) slot.buffers[eye].Hold(colorSpace, width, height);
}

FrameQueue::Slot& FrameQueue::FreeSlot() {
  const std::lock_guard guard(lock);
  // This always finds one: of the 5 slots at depth 3, at most 3 are kept and 1 is lent.
  return *std::ranges::find_if(slots, [&](Slot& slot) { return &slot != lent && !std::ranges::count(kept, &slot); });
}

bool FrameQueue::Put(Slot& slot) {
  const std::lock_guard guard(lock);
  kept.push_back(&slot);
  if (kept.size() <= depth) return false;
  kept[1]->frame.makeKeyFrame |= kept[0]->frame.makeKeyFrame; // a key-frame request outlives a dropped frame
  kept.erase(kept.begin());
  return true;
}

std::optional<StampedFrame> FrameQueue::Take() {
  const std::lock_guard guard(lock);
  // Even when nothing is kept, this gives the encoder's previous slot back to the feeder.
  lent = kept.empty() ? nullptr : kept.front();
  if (!lent) return std::nullopt;
  kept.erase(kept.begin());
  return lent->frame;
}

uint64_t FrameQueue::OldestTime() {
  const std::lock_guard guard(lock);
  return kept.empty() ? 0 : kept.front()->frame.stamp.time;
}

std::optional<StampedFrame> FrameQueue::Look(uint64_t time) {
  const std::lock_guard guard(lock);
  if (kept.empty()) return std::nullopt;
  lent = kept.front();
  // With frames at 100, 200 and 300, a time of 250 gives 200, and 50 gives 100.
  for (Slot* slot : kept)
    if (slot->frame.stamp.time <= time) lent = slot;
  const StampedFrame frame = lent->frame;
  lent->frame.makeKeyFrame = false; // not again when the frame is repeated
  return frame;
}

} // namespace orva

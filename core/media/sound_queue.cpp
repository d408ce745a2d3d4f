/*
 * Feeders append PCM to one batch under the lock, and a consumer swaps that batch for an emptied
 * one, so that it reads the sound without holding the lock. Put itself neither waits nor refuses:
 * a feeder that should be held back calls WaitWhileBacklog, which the next swap releases.
 */
#include "core/media/sound_queue.h"

namespace orva {
namespace {

constexpr size_t BacklogBlocks = 1024;

} // namespace

// Twice the backlog: the block that makes its feeder wait still finds room.
SoundQueue::SoundQueue(size_t backlogBytes) : backlogBytes(backlogBytes) {
  if (!backlogBytes) return;
  for (Batch* batch : {&taken, &waiting}) {
    batch->blocks.reserve(2 * BacklogBlocks);
    batch->bytes.reserve(2 * backlogBytes);
  }
}

void SoundQueue::Put(uint32_t track, PcmBytes pcm, const Stamp& stamp) {
  const std::lock_guard guard(lock);
  const size_t offset = waiting.bytes.size();
  waiting.bytes.insert(waiting.bytes.end(), pcm.begin(), pcm.end());
  waiting.blocks.push_back({track, offset, pcm.size(), stamp});
}

bool SoundQueue::IsTooFull() const {
  return waiting.bytes.size() > backlogBytes || waiting.blocks.size() > BacklogBlocks;
}

bool SoundQueue::HasBacklog() const {
  const std::lock_guard guard(lock);
  return IsTooFull();
}

void SoundQueue::WaitWhileBacklog() {
  std::unique_lock guard(lock);
  emptied.wait(guard, [&] { return !IsTooFull(); });
}

void SoundQueue::TakeWaiting() {
  // The previous batch ends here, so its blocks and bytes must no longer be in use.
  taken.blocks.clear();
  taken.bytes.clear();
  {
    const std::lock_guard guard(lock);
    std::swap(taken, waiting);
  }
  emptied.notify_all();
}

} // namespace orva

#include "core/audio/audio_queue.h"

#include "platform/leavable_thread.h"

namespace orva {
namespace {

constexpr size_t BacklogBlocks = 1024;

} // namespace

// Twice the backlog is reserved, so that the block that makes its feeder wait still fits.
AudioQueue::AudioQueue(size_t backlogBytes) : backlogBytes(backlogBytes) {
  if (!backlogBytes) return;
  for (Batch* batch : {&taken, &waiting}) {
    batch->blocks.reserve(2 * BacklogBlocks);
    batch->bytes.reserve(2 * backlogBytes);
  }
}

void AudioQueue::Put(uint32_t track, PcmBytes pcm, const Stamp& stamp) {
  const std::lock_guard guard(lock);
  const size_t offset = waiting.bytes.size();
  waiting.bytes.insert(waiting.bytes.end(), pcm.begin(), pcm.end());
  waiting.blocks.push_back({track, offset, pcm.size(), stamp});
}

bool AudioQueue::IsTooFull() const {
  return waiting.bytes.size() > backlogBytes || waiting.blocks.size() > BacklogBlocks;
}

bool AudioQueue::HasBacklog() const {
  const std::lock_guard guard(lock);
  return IsTooFull();
}

void AudioQueue::WaitWhileBacklog() {
  std::unique_lock guard(lock);
  emptied.wait_for(guard, platform::Patience, [&] { return !IsTooFull(); });
}

void AudioQueue::TakeWaiting() {
  taken.blocks.clear();
  taken.bytes.clear();
  {
    const std::lock_guard guard(lock);
    std::swap(taken, waiting);
  }
  emptied.notify_all();
}

} // namespace orva

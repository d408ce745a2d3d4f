// An AudioQueue holds blocks of PCM on their way from the feeders to an encoder. No block is ever dropped, so a feeder
// that is seconds ahead of the encoder waits. Any number of threads may feed, but only one at a time may empty the
// queue.
#pragma once

#include "core/audio/pcm.h"
#include "platform/leavable_thread.h"

#include <condition_variable>
#include <mutex>
#include <utility>

namespace orva {

class AudioQueue {
 public:
  // Feeders wait while the queue holds more than `backlogBytes`. Twice as much is reserved, so that feeding needs no
  // memory, not even for the block that makes its feeder wait.
  explicit AudioQueue(size_t backlogBytes) : backlogBytes(backlogBytes) {
    for (Batch* batch : {&taken, &waiting}) batch->blocks.reserve(2048), batch->bytes.reserve(2 * backlogBytes);
  }

  void Put(uint32_t track, PcmBytes pcm, const Stamp& stamp) {
    const std::lock_guard guard(lock);
    waiting.blocks.push_back({track, waiting.bytes.size(), pcm.size(), stamp});
    waiting.bytes.insert(waiting.bytes.end(), pcm.begin(), pcm.end());
  }
  bool HasBacklog() const {
    const std::lock_guard guard(lock);
    return waiting.bytes.size() > backlogBytes;
  }
  // Gives up after `Patience`: the encoder's thread may be in a callback that waits for the feeder.
  void WaitWhileBacklog() {
    std::unique_lock guard(lock);
    emptied.wait_for(guard, platform::Patience, [this] { return waiting.bytes.size() <= backlogBytes; });
  }

  // This calls use(track, pcm, stamp) for every block, with the oldest first and without the lock. `use` may change the
  // audio in place.
  template <class Use>
  void Empty(Use&& use) {
    taken.blocks.clear();
    taken.bytes.clear();
    {
      const std::lock_guard guard(lock);
      std::swap(taken, waiting);
    }
    emptied.notify_all();
    for (const Block& block : taken.blocks)
      use(block.track, std::span(taken.bytes).subspan(block.offset, block.length), block.stamp);
  }

 private:
  struct Block {
    uint32_t track;
    size_t offset, length;
    Stamp stamp;
  };
  struct Batch {
    std::vector<Block> blocks;
    std::vector<uint8_t> bytes;
  };

  const size_t backlogBytes;
  Batch taken;
  mutable std::mutex lock; // guards what follows
  std::condition_variable emptied;
  Batch waiting;
};

} // namespace orva

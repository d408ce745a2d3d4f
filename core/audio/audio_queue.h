// An AudioQueue holds blocks of PCM on their way from the feeders to an encoder. No block is ever dropped, so a feeder
// that is seconds ahead of the encoder waits. Any number of threads may feed, but only one at a time may empty the
// queue.
#pragma once

#include "core/audio/pcm.h"

#include <condition_variable>
#include <mutex>

namespace orva {

class AudioQueue {
 public:
  // Feeders wait while the queue holds more than `backlogBytes`.
  explicit AudioQueue(size_t backlogBytes);

  void Put(uint32_t track, PcmBytes pcm, const Stamp& stamp);
  bool HasBacklog() const;
  // Gives up after `Patience`: the encoder's thread may be in a callback that waits for the feeder.
  void WaitWhileBacklog();

  // This calls use(track, pcm, stamp) for every block, with the oldest first and without the lock. `use` may change the
  // audio in place.
  template <class Use>
  void Empty(Use&& use) {
    TakeWaiting();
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

  bool IsTooFull() const;
  void TakeWaiting();

  const size_t backlogBytes;
  Batch taken;
  mutable std::mutex lock; // It guards `waiting`.
  std::condition_variable emptied;
  Batch waiting;
};

} // namespace orva

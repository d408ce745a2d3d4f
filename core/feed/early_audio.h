// EarlyAudio keeps audio that is fed before the first frame. Where video takes longer than audio, part of it belongs to
// that frame and to those after it, as its times tell later. Of a live source that is the latest few seconds. But a
// host may also feed a whole piece of music ahead of its pictures, faster than it plays. It is thread-safe.
#pragma once

#include "core/audio/pcm.h"
#include "core/runtime/clock.h"
#include "core/stamp.h"

#include <algorithm>
#include <iterator>
#include <mutex>
#include <utility>
#include <vector>

namespace orva {

// Returns by how much audio of `time` begins before the first frame. Further off, the two have different clocks.
constexpr int64_t LeadOverVideo(int64_t time, int64_t firstFrame) {
  const int64_t lead = firstFrame - time;
  return lead < SameClock ? std::max<int64_t>(lead, 0) : 0;
}

class EarlyAudio {
 public:
  struct Block {
    uint64_t time; // on the clock of the host
    std::vector<uint8_t> bytes;
    int64_t arrival = int64_t(ORVA_QUERY_SYSTEM_TIME());
  };

  void Put(Bytes audio, uint64_t time) {
    constexpr size_t MostBytes = 256 << 20;
    const std::lock_guard guard(lock);
    if (!time && !blocks.empty()) return; // a host that counts from 0 gives that time to one block only
    blocks.push_back({time, {audio.begin(), audio.end()}});
    size += audio.size();
    while (blocks.size() > 1 && (size > MostBytes || IsTooOld(blocks.front()))) {
      size -= blocks.front().bytes.size();
      blocks.erase(blocks.begin());
    }
  }

  std::vector<Block> Take() { // with the oldest first
    return Take([](uint64_t) { return true; });
  }
  // Leaves what comes from the first block on whose time isn't due yet.
  template <class IsDue>
  std::vector<Block> Take(IsDue isDue) {
    const std::lock_guard guard(lock);
    std::vector<Block> rest(std::make_move_iterator(std::ranges::find_if_not(blocks, isDue, &Block::time)),
                            std::make_move_iterator(blocks.end()));
    blocks.resize(blocks.size() - rest.size());
    size = 0;
    for (const Block& block : rest) size += block.bytes.size();
    return std::exchange(blocks, std::move(rest));
  }

 private:
  bool IsTooOld(const Block& block) const {
    constexpr int64_t Longest = 5 * TicksPerSecond;
    const int64_t lead = int64_t(blocks.back().time - block.time);
    return lead > Longest && lead < 2 * (blocks.back().arrival - block.arrival);
  }

  std::mutex lock;           // guards the rest
  std::vector<Block> blocks; // a deque would allocate even when it is empty
  size_t size = 0;
};

} // namespace orva

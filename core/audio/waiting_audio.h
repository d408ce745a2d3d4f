// A WaitingAudio holds audio until the video of its time has come, which takes longer: with B-frames, by seconds. A
// recording begins, and goes on after a pause, with a frame or a key frame, and only that tells where the audio
// belongs. Of a live source the latest five seconds wait. But a host may also feed a whole piece of music ahead of its
// pictures, faster than it plays.
#pragma once

#include "core/runtime/clock.h"
#include "core/stamp.h"

#include <algorithm>
#include <deque>
#include <optional>
#include <vector>

namespace orva {

// Returns by how much audio of `time` begins before the first frame. Further off, the two have different clocks.
constexpr int64_t LeadOverVideo(int64_t time, int64_t firstFrame) {
  const int64_t lead = firstFrame - time;
  return lead < SameClock ? std::max<int64_t>(lead, 0) : 0;
}

class WaitingAudio {
 public:
  static constexpr uint64_t Always = UINT64_MAX;
  struct Block {
    uint64_t time;   // on the clock of its source
    int64_t arrival; // on the media clock
    std::vector<uint8_t> bytes;
  };

  explicit WaitingAudio(size_t mostBytes = 256 << 20) : mostBytes(mostBytes) {}

  void Put(Bytes audio, uint64_t time) {
    blocks.push_back({time, int64_t(ORVA_QUERY_SYSTEM_TIME()), {audio.begin(), audio.end()}});
    size += sizeof(Block) + audio.size();
    newest = time;
    if (!aloneSince) aloneSince = time;
  }
  bool IsEmpty() const { return blocks.empty(); }
  void Clear() { *this = WaitingAudio(mostBytes); }

  // Returns the oldest audio if it is of a time that is due, or has waited too long.
  template <class IsDue>
  std::optional<Block> TakeIf(IsDue isDue) {
    if (blocks.empty() || !(isDue(blocks.front().time) || IsTooMuch())) return std::nullopt;
    Block oldest = std::move(blocks.front());
    blocks.pop_front();
    size -= sizeof(Block) + oldest.bytes.size();
    return oldest;
  }
  std::optional<Block> TakeBefore(uint64_t end) {
    return TakeIf([end](uint64_t time) { return time < end; });
  }

  // Returns up to when the audio can go on with this frame.
  static uint64_t EndBefore(const Packet& frame) { return frame.keyFrame ? frame.pts : frame.dts; }
  void NoteVideo() { aloneSince.reset(); }
  // The video has stopped for a second, as when the camera is switched off in a call.
  bool IsAlone() const { return aloneSince && int64_t(newest - *aloneSince) >= TicksPerSecond; }

 private:
  bool IsTooMuch() const {
    constexpr int64_t Longest = 5 * TicksPerSecond;
    const int64_t lead = int64_t(newest - blocks.front().time);
    return size > mostBytes || (lead > Longest && lead < 2 * (blocks.back().arrival - blocks.front().arrival));
  }

  size_t mostBytes, size = 0;
  std::deque<Block> blocks;
  uint64_t newest = 0;
  std::optional<uint64_t> aloneSince; // no frame has come since this audio
};

} // namespace orva

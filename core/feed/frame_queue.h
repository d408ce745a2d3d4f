// A FrameQueue keeps a feeder's latest frames for an encoder on another thread. Neither side waits for the other and
// nothing is copied: the feeder writes into a slot that the encoder cannot see, and the encoder owns its slot until it
// asks for the next. It serves one feeder and one encoder at a time.
#pragma once

#include "core/feed/fed_frame.h"
#include "core/stamp.h"

#include <array>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

namespace orva {

// A StampedFrame is a frame, or the two of a stereo pair, ready for the encoder.
struct StampedFrame {
  PackedFrame left, right; // right.data is null without stereo
  Stamp stamp;
  bool makeKeyFrame = false;
  StereoLayout displayLayout = StereoLayout::SideBySide;
  bool swapsEyes = false;
  std::span<const uint8_t> sideData = {};
};

class FrameQueue {
 public:
  struct Slot {
    std::array<FrameBuffer, 2> buffers; // by eye
    std::vector<uint8_t> sideData;
    StampedFrame frame;
  };

  // Keeps `depth` frames; one more drops the oldest.
  explicit FrameQueue(size_t depth);
  // Allocates all slots before the first frame.
  void Reserve(uint32_t colorSpace, uint32_t width, uint32_t height, size_t eyes);

  Slot& FreeSlot();
  bool Put(Slot& slot); // true: an older frame was dropped for it

  // Removes the oldest frame.
  std::optional<StampedFrame> Take();
  // Returns the newest frame that is not later than `time`, else the oldest. It stays in the queue.
  std::optional<StampedFrame> Look(uint64_t time);
  uint64_t OldestTime(); // 0: there is none

 private:
  const size_t depth;
  std::vector<Slot> slots;

  std::mutex lock;         // guards what follows, and the frames of the slots it points to
  std::vector<Slot*> kept; // oldest first
  Slot* lent = nullptr;
};

} // namespace orva

// Frames that refer to a lost one are lost, too. How to find them, and how the others can go on without them, depends
// on the codec.
#pragma once

#include "engine/repair/checked_frame.h"

#include <deque>
#include <functional>
#include <memory>

namespace orva::repair {

// A FrameChain follows the frames of a track.
class FrameChain {
 public:
  // Returns the frame that comes so many places behind the current one in decode order, or null behind the last.
  using Ahead = std::function<const CheckedFrame*(size_t place)>;
  // `hasTimes`: the container says when a frame is shown.
  static std::unique_ptr<FrameChain> For(const containers::Track& track, bool hasTimes, Ahead ahead);

  virtual ~FrameChain() = default;
  // This is called for each frame in decode order. The result is false for one that has to be left out, which then is
  // broken if it refers to a lost one. In others the bytes may change, but not the picture.
  bool Take(CheckedFrame& frame) {
    frame.isBroken |= frame.hasNoPicture && !MayHaveNoPicture(frame.bytes, isBehindBroken);
    const bool isKept = Follow(frame);
    isBehindBroken = frame.isBroken;
    return isKept;
  }

 private:
  virtual bool Follow(CheckedFrame& frame) = 0;
  // Returns whether a decoder may have nothing to show for a whole packet. The second field of a frame is lost with the
  // first. After a gap, a decoder may also think that the next frames are late, and hide them.
  virtual bool MayHaveNoPicture(Bytes, bool isBehindBroken) const { return !isBehindBroken; }

  bool isBehindBroken = false;
};

// These are the times at which the last frames are shown.
class RecentTimes {
 public:
  void Add(int64_t time);
  // Returns whether a frame is shown before one that came earlier, as B-frames are. Near damage a time may be far off.
  bool IsEarly(int64_t time) const;
  // Returns when a frame would be shown that has vanished just before one with this DTS, if it is a single one. Earlier
  // gaps don't count, because only the last times are kept.
  std::optional<int64_t> FindMissing(int64_t dts, const FrameChain::Ahead& ahead) const;

 private:
  std::deque<int64_t> times;
};

// Frames may be shown before a key frame and decoded behind it. Such leading frames refer to what came before it,
// unless they need nothing older.
struct Group {
  std::optional<int64_t> time; // of its key frame
  bool hasLostLead = false;

  bool IsLeading(const CheckedFrame& frame) const {
    return time && frame.packet.pts < *time && !frame.packet.isKeyFrame;
  }
  bool HasLost(const CheckedFrame& frame) const { return hasLostLead && IsLeading(frame); }
};

std::unique_ptr<FrameChain> FollowH264(FrameChain::Ahead ahead, bool hasTimes);

} // namespace orva::repair

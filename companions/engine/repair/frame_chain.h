// A lost frame takes those with it that refer to it. Each codec tells in its own way which these are, and how the
// others go on without them.
#pragma once

#include "companions/engine/repair/salvage.h"

namespace orva::repair {

// This is a frame, or one of its fields, with what its own syntax and a decoder say of it.
struct CheckedFrame {
  containers::TrackPacket packet;
  std::vector<uint8_t> bytes; // the packet's
  bool isBroken = false;
  bool isDoubtful = false;     // A frame may be missing just before it.
  bool lacksReference = false; // as a decoder says, near damage
  std::vector<UsedReferences> references = {};
};

// A FrameChain follows the frames of a track.
class FrameChain {
 public:
  // Returns the frame that comes so many places behind the current one in decode order, or null behind the last.
  using Ahead = std::function<const CheckedFrame*(size_t place)>;
  static std::unique_ptr<FrameChain> For(const containers::Track& track, bool hasTimes, Ahead ahead);

  virtual ~FrameChain() = default;
  // This is called for each frame in decode order. The result is false for one that has to be left out, which then is
  // broken if it refers to a lost one. In others the bytes may change, but not the picture.
  virtual bool Take(CheckedFrame& frame) = 0;
  // Returns whether a decoder may have nothing to show for a whole packet.
  virtual bool MayHaveNoFrame(Bytes) const { return true; }
  // Returns whether the packet may be the second field of a frame, which then is lost with the first.
  virtual bool MayBeField(Bytes) const { return true; }
};

} // namespace orva::repair

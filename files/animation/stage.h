// A Stage is the frame of an animation clip, and draws the clip's sprites in that frame's own color space. An opaque
// sprite is scaled straight into its place, and all others go through the overlay engine's blender. Only one thread may
// use it at a time.
#pragma once

#include "companions/animation/sprite.h"
#include "core/frame_planes.h"
#include "engine/api/images.h"

#include <span>

namespace orva::animation {

class Stage {
 public:
  // `background` is 0xRRGGBB. The frame is black until the first Draw.
  Stage(const FrameFormat& format, uint32_t background);
  ~Stage();

  bool Draw(std::span<const Placement> placements); // The lowest sprite is the first.
  // Unlike a PackedFrame, RGB has its top row first, as the recorders take it from a host.
  std::span<uint8_t> Pixels() const { return {frame.data, frame.Length()}; }

 private:
  class Painter;

  FrameBuffer memory, backgroundMemory;
  const PackedFrame frame;
  const FrameView planes;
  FrameView backgroundRows;
  std::vector<Painter> painters; // The index is that of the placement. Placements beyond the last painter share it.
};

} // namespace orva::animation

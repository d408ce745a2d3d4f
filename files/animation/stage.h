// Stage: the frame of an animation clip, and the drawing of its sprites in that frame's own color space. An opaque
// sprite is scaled straight into its place; all others go through the overlay engine's blender. One thread at a time.
#pragma once

#include "companions/animation/sprite.h"
#include "companions/engine/api/images.h"
#include "core/frame_planes.h"

#include <span>

namespace orva::animation {

class Stage {
 public:
  Stage(const FrameFormat& format, uint32_t background); // 0xRRGGBB; the frame is black until the first Draw
  ~Stage();

  bool Draw(std::span<const Placement> placements); // the lowest first
  // Unlike a PackedFrame, RGB lies top row first, as the recorders take it from a host.
  std::span<uint8_t> Pixels() const { return {frame.data, frame.Length()}; }

 private:
  class Painter;

  FrameBuffer memory, backgroundMemory;
  const PackedFrame frame;
  const FrameView planes;
  FrameView backgroundRows;
  std::vector<Painter> painters; // by placement; those beyond share the last
};

} // namespace orva::animation

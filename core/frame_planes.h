// This header has memory for frames, and the few changes to frames that need no conversion.
#pragma once

#include "engine/api/frame_view.h"

#include <memory>

namespace orva {

enum class Eye : uint32_t { Left, Right };

// A FrameBuffer holds one frame at a time. Its memory only ever grows, and is not touched before a frame is written
// into it.
class FrameBuffer {
 public:
  PackedFrame Hold(uint32_t colorSpace, uint32_t width, uint32_t height);

 private:
  std::unique_ptr<uint8_t[]> memory;
  size_t capacity = 0;
};

// Both views must have the same size and the same planes.
void CopyPlanes(const FrameView& from, const FrameView& to);
void FillBlack(const FrameView& view, const Rect& area);
void MirrorInPlace(const FrameView& view);

} // namespace orva

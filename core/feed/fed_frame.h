// A FedFrame is a raw frame as the host passes it in. These functions check its geometry against its buffer.
#pragma once

#include "core/frame_planes.h"

namespace orva {

enum class ScaleMode : uint32_t { Stretch, Fit, Fill };
enum class StereoLayout : uint32_t { SideBySide, TopAndBottom, AlternateRows, LeftOnly, RightOnly };

struct FedFrame {
  uint32_t colorSpace = 0;
  int32_t width = 0;  // negative: to be mirrored
  int32_t height = 0; // negative: the bottom row is first
  const uint8_t* data = nullptr;
  uint32_t length = 0; // determines the stride
  Rect crop = {};      // in the order of memory; a size of 0: none
  ScaleMode scaleMode = ScaleMode::Stretch;
};

// A CheckedFrame is the part of a fed frame that is used. All of it is inside the host's buffer.
struct CheckedFrame {
  FrameView planes;    // cropped, rows in the order of memory
  bool isWhole = true; // nothing is cut away: planes and stride describe a frame that the engine can read
  bool isUpsideDown = false, isToBeMirrored = false;
  ScaleMode scaleMode = ScaleMode::Stretch;

  bool IsPlain() const { return isWhole && !isUpsideDown && !isToBeMirrored; }
};

// Returns false for an unknown color space or scale mode, a length too short for the size, and a crop that leaves the
// frame.
bool CheckFedFrame(const FedFrame& fed, CheckedFrame* source);
// Checks one eye of a frame that holds both. Its crop is within the eye; a width or height of 0 is the eye's own.
bool CheckFedEye(const FedFrame& fed, StereoLayout layout, Eye eye, CheckedFrame* source);

// Returns the part of a frame that holds one of its two eyes, in the first three layouts.
FrameView EyeOf(const FrameView& pair, StereoLayout layout, Eye eye);

} // namespace orva

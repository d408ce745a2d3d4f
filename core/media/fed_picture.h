// A raw picture as a host hands it in, and the check that stands between its numbers and its memory.
#pragma once

#include "core/media/picture_planes.h"

namespace orva {

enum class ScaleMode : uint32_t { Stretch, Fit, Fill };
enum class StereoLayout : uint32_t { SideBySide, TopAndBottom, AlternateRows, LeftOnly, RightOnly };
enum class Eye : uint32_t { Left, Right };

struct FedPicture {
  uint32_t colourSpace = 0;
  int32_t width = 0;  // negative: to be mirrored
  int32_t height = 0; // negative: the bottom row lies first
  const uint8_t* data = nullptr;
  uint32_t length = 0;   // tells the row step
  PictureCrop crop = {}; // in the order of memory; a size of 0: none
  ScaleMode scaleMode = ScaleMode::Stretch;
};

// What is wanted of a fed picture. All of it lies inside the host's buffer.
struct SourcePicture {
  PicturePlanes planes; // cropped, rows in the order of memory
  bool isWhole = true;  // nothing is cut away: planes and row step describe a frame that the engine can read
  bool isUpsideDown = false, isToBeMirrored = false;
  ScaleMode scaleMode = ScaleMode::Stretch;

  bool IsPlain() const { return isWhole && !isUpsideDown && !isToBeMirrored; }
};

// False for an unknown colour space or scale mode, a length too short for the size, a crop that leaves the picture.
bool CheckFedPicture(const FedPicture& fed, SourcePicture* source);
// One eye of a picture that holds both. Its crop lies within the eye; a width or height of 0 is the eye's own.
bool CheckFedEye(const FedPicture& fed, StereoLayout layout, Eye eye, SourcePicture* source);

// Where one eye lies in a picture that holds both, in the first three layouts.
PicturePlanes EyeOf(const PicturePlanes& pair, StereoLayout layout, Eye eye);
// The area with its corner and size rounded down to whole chroma samples.
PictureCrop OnChromaGrid(uint32_t colourSpace, const PictureCrop& area);

} // namespace orva

// These tables say where the samples of a raw frame lie, for every color space that can be blended.
#pragma once

#include "core/overlay/alpha_blender.h"
#include "core/overlay/image.h"

#include <optional>
#include <span>

namespace orva::overlay {

// This says what a row of a plane holds. Cb and Cr have half the width where the frame's have it. X is an alpha that is
// left alone.
enum class Samples { Y, Cb, Cr, CbCr, YCbYCr, CbYCrY, CbYCrX, Bgr, Bgra };

struct PlaneLayout {
  Samples samples;
  int samplesPerPair; // samples for each pair of pixels in a row
  int rowShift = 0;   // 1: one row for two rows of pixels
};

struct SampleLayout {
  uint32_t colorSpace;
  ColorModel model; // RGB frames are stored bottom-up.
  bool hasHalfWidthChroma;
  int bitsPerSample; // above 8: the sample is in the high bits of 16
  std::span<const PlaneLayout> planes;

  int BytesPerSample() const { return bitsPerSample > 8 ? 2 : 1; }
  bool HasHalfHeightChroma() const { return planes.back().rowShift != 0; }
};

const SampleLayout* FindSampleLayout(uint32_t colorSpace); // null for a color space that can't be blended

// These are the planes of one frame, with the top row first whichever way they lie in memory. Widths count bytes.
struct FramePlanes {
  const SampleLayout* layout;
  std::array<Plane, 3> planes;
};

// The result is empty for an unknown color space, or a frame that is too short for its size.
std::optional<FramePlanes> LocatePlanes(const SourceFrame& frame);

} // namespace orva::overlay

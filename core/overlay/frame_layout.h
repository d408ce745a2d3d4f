// Where the samples of a raw frame lie, for every color space that is blended.
#pragma once

#include "core/overlay/alpha_blender.h"
#include "core/overlay/image.h"

#include <optional>
#include <span>

namespace orva::overlay {

// What a row of a plane holds. Cb and Cr are of half width where the frame's are; X is an alpha that is left alone.
enum class Samples { Y, Cb, Cr, CbCr, YCbYCr, CbYCrY, CbYCrX, Bgr, Bgra };

struct PlaneLayout {
  Samples samples;
  int samplesPerPair; // of pixels in a row
  int rowShift = 0;   // 1: one row for two rows of pixels
};

struct SampleLayout {
  uint32_t colorSpace;
  ColorModel model; // RGB frames are stored bottom-up
  bool hasHalfWidthChroma;
  int bitsPerSample; // beyond 8: the high bits of 16
  std::span<const PlaneLayout> planes;

  int BytesPerSample() const { return bitsPerSample > 8 ? 2 : 1; }
  bool HasHalfHeightChroma() const { return planes.back().rowShift != 0; }
};

const SampleLayout* FindSampleLayout(uint32_t colorSpace); // null for one that is not blended

// The planes of one frame, top row first whichever way they lie in memory; widths count bytes.
struct FramePlanes {
  const SampleLayout* layout;
  std::array<Plane, 3> planes;
};

// Nothing for an unknown color space, or a frame that is too short for its size.
std::optional<FramePlanes> LocatePlanes(const SourceFrame& frame);

} // namespace orva::overlay

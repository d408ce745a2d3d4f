// This finds where the samples of a resized row or column come from. Rows, columns, luma and chroma all follow the same
// rules.
#pragma once

#include <algorithm>
#include <cstdint>

#include "primitives/prim.h"

namespace orva::resize {

// Positions closer than this to a sample count as on it.
inline constexpr double tolerance = 1e-7;

// An axis is one direction of a resize, in samples. What lies in the image but outside the region may still be read.
struct Axis {
  int origin;    // first sample of the region
  int length;    // samples of the region
  int image;     // samples of the whole image
  double factor; // destination / source
  int count;     // samples to write

  // Returns the image's last sample, counted from the region's first.
  int LastOfImage() const { return image - origin - 1; }
};

// Returns how many samples a region gives. `least` is the smallest size that the destination may have: half a sample
// less is rounded up to it, anything below gives nothing.
inline int WrittenCount(int length, double factor, int limit, int least = 1) {
  const double scaled = length * factor + tolerance;
  if (scaled >= limit) return limit;
  if (scaled >= least) return static_cast<int>(scaled);
  return scaled < least - 0.5 ? PrimEmptyResult : least;
}

// Nearest neighbor takes the sample under the middle of every destination sample: put(i, index).
template <class Put>
void ForEachNearest(const Axis& axis, Put put) {
  const double step = 1 / axis.factor;
  double position = 0.5 * step;
  for (int i = 0; i < axis.count; ++i, position += step)
    put(i, static_cast<int>(std::min(position + tolerance, axis.length - 1.0)));
}

// The other interpolations lay the first and last samples of both sides over each other: put(i, position, index), where
// position - index is the fraction. The step follows the factor alone, so a small destination cuts the image off.
template <class Put>
void ForEachPosition(const Axis& axis, Put put) {
  const double scaled = axis.length * axis.factor;
  const double step = scaled > 1 ? (axis.length - 1) / (scaled - 1) : 0;
  const int last = axis.LastOfImage();
  double position = 0;
  for (int i = 0; i < axis.count; ++i, position += step) {
    const double index = std::min(position + tolerance, static_cast<double>(last));
    put(i, std::min(position, static_cast<double>(last)), static_cast<int>(index));
  }
}

// ---- Linear: two samples and the share of the second, in units of 1/16384 -------------------------------------------

inline constexpr int linearBits = 14, linearOne = 1 << linearBits;

// Calls put(i, index of the first sample, weight of the second). On the image's last sample the pair ends there.
template <class Put>
void ForEachLinear(const Axis& axis, Put put) {
  const int last = axis.LastOfImage();
  ForEachPosition(axis, [&](int i, double position, int index) {
    if (index == last)
      put(i, index - 1, linearOne);
    else
      put(i, index, static_cast<int>((position - index) * linearOne + tolerance));
  });
}

// ---- Cubic: four samples around a base, and the position relative to it ---------------------------------------------

// Calls put(i, index of the tap at 0, fraction). Next to the image's edges the taps move inward and the polynomial is
// read outside its middle, so that no tap leaves the image.
template <class Put>
void ForEachCubic(const Axis& axis, Put put) {
  const int last = axis.LastOfImage();
  ForEachPosition(axis, [&](int i, double position, int index) {
    if (index == last) return put(i, index - 2, 2.0f);
    const int base = axis.origin + index == 0 ? index + 1 : index == last - 1 ? index - 1 : index;
    put(i, base, static_cast<float>(position - base));
  });
}

} // namespace orva::resize

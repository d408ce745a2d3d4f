// This makes the shifted resize straight from its definition, pixel by pixel in double precision, and compares with it.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "primitives/resize16s/jobs.h"
#include "primitives/resize16s/tables.h"
#include "tests/primitives/harness.h"

namespace orva::test {

inline constexpr int shiftInterpolations[] = {PrimNearest,         PrimLinear,      PrimCubic,         PrimCubicBSpline,
                                              PrimCubicCatmullRom, PrimCubicB05C03, PrimSuperSampling, PrimLanczos};

struct Layout {
  int stride, channels;
};
inline constexpr Layout oneChannel{1, 1}, threeChannels{3, 3}, threeOfFour{4, 3}, fourChannels{4, 4};

struct ShiftGeometry {
  resize::ShiftAxis columns, rows;
};

// The axis takes the whole of a source, where pixels that are covered by half count.
resize::ShiftAxis WholeAxis(int size, double factor, double shift = 0);

// Returns sizes from one pixel on, with factors and shifts that suit the interpolation.
std::vector<ShiftGeometry> ShiftGeometries(int interpolation);

struct Tap {
  int line; // may lie outside the image
  double weight;
};

// Returns what destination line i is made of.
std::vector<Tap> TapsOf(int interpolation, const resize::ShiftAxis& axis, int i);

enum class Pixels { All, Border, Interior };

// A trial has random images, and checks what a kernel has made of them.
template <class Sample>
class ShiftTrial {
 public:
  ShiftTrial(int interpolation, Layout layout, const ShiftGeometry& geometry);

  // The images begin with the first pixel to write.
  resize::ShiftImages<Sample> Images();
  // The buffer has as many bytes as the query asks for, the last of them the last of their memory, at an odd address.
  uint8_t* Buffer() { return buffer.data() + 1; }

  // Returns whether the chosen pixels are what the definition says, and nothing else has changed.
  testing::AssertionResult Wrote(Pixels pixels) const;

  const int interpolation;
  const Layout layout;
  const resize::ShiftAxis columns, rows;
  Raster<Sample> src, dst;

 private:
  double Source(int x, int y, int channel) const;
  double Exact(const std::vector<Tap>& across, const std::vector<Tap>& down, int channel) const;
  double InFixedPoint(const std::vector<Tap>& across, const std::vector<Tap>& down, int channel, bool border) const;

  Raster<Sample> untouched;
  std::vector<uint8_t> buffer;
};

} // namespace orva::test

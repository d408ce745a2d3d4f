// All imaging primitives share one harness: every name runs at every level against a plain reference, on images that
// end on their last pixel, so that a sanitizer sees whatever reads or writes beyond.
//
//   const PrimChecks mirrors{"Mirrors", {Mirrors(PrimMirror8uC1, 1), Mirrors(PrimMirror16uC1, 2)}};
//
// makes the test Primitives.Mirrors. A name that is bound and has no check fails PrimNames.EachHasACheck.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <limits>
#include <source_location>
#include <vector>

#include <gtest/gtest.h>

#include "primitives/dispatch/bind.h"
#include "primitives/prim.h"

namespace orva::test {

// ---- Random input. Every check starts from the same seed at every level ---------------------------------------------

// Returns a whole number from low to high.
int Random(int low, int high);

// Returns integers of the type's whole range, with its ends often: that is where rounding and saturation differ. Floats
// lie between -1000 and 1000 and use all their bits.
template <class Sample>
Sample RandomSample() {
  using Limits = std::numeric_limits<Sample>;
  if constexpr (std::is_floating_point_v<Sample>)
    return static_cast<Sample>(Random(-1'000'000'000, 1'000'000'000) / 1e6);
  else if constexpr (sizeof(Sample) >= sizeof(int))
    return static_cast<Sample>(Random(0, 1 << 30));
  else if (Random(0, 3) == 0)
    return Random(0, 1) ? Limits::max() : Limits::min();
  else
    return static_cast<Sample>(Random(Limits::min(), Limits::max()));
}

template <class Sample>
std::vector<Sample> RandomSamples(int count) {
  std::vector<Sample> samples(static_cast<std::size_t>(count));
  std::generate(samples.begin(), samples.end(), RandomSample<Sample>);
  return samples;
}

// ---- Images ---------------------------------------------------------------------------------------------------------

enum class Rows { EitherWay, TopDown, Gapless };

// A raster has rows of random samples with random samples between them. EitherWay stores some images bottom-up, with a
// negative step.
template <class Sample>
class Raster {
 public:
  Raster(int rowSamples, int height, Rows rows = Rows::EitherWay)
      : stride(rowSamples + (rows == Rows::Gapless ? 0 : Random(0, 20))) {
    memory = RandomSamples<Sample>(stride * (height - 1) + rowSamples);
    if (rows != Rows::EitherWay || Random(0, 1)) return;
    firstRow = stride * (height - 1);
    stride = -stride;
  }

  Sample* Data() { return Row(0); }
  const Sample* Data() const { return Row(0); }
  Sample* Row(int y, int sample = 0) { return memory.data() + (firstRow + stride * y + sample); }
  const Sample* Row(int y, int sample = 0) const { return memory.data() + (firstRow + stride * y + sample); }
  int Step() const { return stride * int{sizeof(Sample)}; } // in bytes
  int Stride() const { return stride; }                     // in samples

  // Compares also the samples between the rows, so that a stray write shows, and reports the first difference.
  friend testing::AssertionResult Same(const Raster& actual, const Raster& expected) {
    const auto [got, want] = std::mismatch(actual.memory.begin(), actual.memory.end(), expected.memory.begin());
    if (got == actual.memory.end()) return testing::AssertionSuccess();
    const int at = static_cast<int>(got - actual.memory.begin()), length = std::abs(actual.stride);
    return testing::AssertionFailure() << "row " << std::abs(at / length - actual.firstRow / length) << ", sample "
                                       << at % length << " is " << +*got << " instead of " << +*want;
  }

 private:
  std::vector<Sample> memory;
  int stride, firstRow = 0;
};

using Image = Raster<uint8_t>;

// The planes have one size and one step, unless OfYCbCr made them.
class Planes {
 public:
  Planes(int count, int rowBytes, int height);
  // The chroma has half the width, with one row for `rowsPerChroma` rows; each plane has a step of its own.
  static Planes OfYCbCr(int width, int height, int rowsPerChroma);

  Image& operator[](int plane) { return planes[static_cast<std::size_t>(plane)]; }
  const Image& operator[](int plane) const { return planes[static_cast<std::size_t>(plane)]; }
  int Step() const { return planes[0].Step(); }
  // Calls take these pointers to the planes, and their steps one by one.
  uint8_t* const* Data();
  const uint8_t* const* Data() const { return const_cast<Planes*>(this)->Data(); }
  const int* Steps();

  friend testing::AssertionResult Same(const Planes& actual, const Planes& expected);

 private:
  std::vector<Image> planes;
  std::vector<uint8_t*> pointers;
  std::vector<int> steps;
};

// ---- Running checks -------------------------------------------------------------------------------------------------

// Gives widths around every vector size, some long ones, and one to five rows. Stops at the first failure.
void ForEachSize(const std::function<void(int width, int height)>& check);

// Gives kernels of one row 0, and counts around every group size. Stops at the first failure.
void ForEachCount(const std::function<void(int count)>& check);

// Goes through the levels that this machine can run; the level is in use while the body runs.
void AtEveryLevel(const std::function<void(PrimLevel level)>& body);

struct PrimCheck {
  const PrimName* name;
  std::function<void()> run; // calls the name like any caller; the level in use is primLevel
};

// Makes one test of some checks; define it at namespace scope.
struct PrimChecks {
  PrimChecks(const char* testName, std::vector<PrimCheck> checks,
             std::source_location where = std::source_location::current());
};

} // namespace orva::test

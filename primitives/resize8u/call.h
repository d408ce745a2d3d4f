// The 8-bit resize and that of packed 4:2:2 share these checks, sizes and tables.
#pragma once

#include "primitives/dispatch/image.h"
#include "primitives/dispatch/scratch.h"
#include "primitives/resize8u/axis.h"
#include "primitives/resize8u/cells.h"
#include "primitives/resize8u/names.h"

namespace orva::resize {

// ---- Checks and sizes -----------------------------------------------------------------------------------------------

inline int CheckImages(const ResizeCall& call) {
  if (AnyNull(call.src, call.dst)) return PrimNullPointer;
  if (IsEmpty(call.srcWidth, call.srcHeight) || call.x < 0 || call.y < 0 || IsEmpty(call.width, call.height))
    return PrimBadSize;
  if (call.x >= call.srcWidth || call.y >= call.srcHeight) return PrimOutsideSource;
  return IsEmpty(call.dstWidth, call.dstHeight) ? PrimBadSize : PrimOk;
}

// This is written so that a factor that is no number fails as well.
inline bool HasFactors(const ResizeCall& call) { return call.xFactor > 0 && call.yFactor > 0; }

inline bool Enlarges(const ResizeCall& call) { return call.xFactor > 1 || call.yFactor > 1; }

// Cuts the region to the image, and the destination to what the region gives.
inline int FitSizes(ResizeCall& call, int leastWidth) {
  call.width = std::min(call.width, call.srcWidth - call.x);
  call.height = std::min(call.height, call.srcHeight - call.y);
  call.dstWidth = WrittenCount(call.width, call.xFactor, call.dstWidth, leastWidth);
  call.dstHeight = WrittenCount(call.height, call.yFactor, call.dstHeight);
  return IsEmpty(call.dstWidth, call.dstHeight) ? PrimEmptyResult : PrimOk;
}

// Offsets within a row are 32 bits, and need space for the taps.
inline bool RowsAreTooLong(const ResizeCall& call, int pixelBytes) {
  return int64_t{pixelBytes} * std::max(call.srcWidth, call.dstWidth) > INT32_MAX / 2;
}

inline Axis Columns(const ResizeCall& call) { return {call.x, call.width, call.srcWidth, call.xFactor, call.dstWidth}; }
inline Axis Rows(const ResizeCall& call) { return {call.y, call.height, call.srcHeight, call.yFactor, call.dstHeight}; }

inline const uint8_t* Region(const ResizeCall& call, int pixelBytes) {
  return RowAt(call.src, call.srcStep, call.y) + std::ptrdiff_t{pixelBytes} * call.x;
}

// ---- Tables ---------------------------------------------------------------------------------------------------------

// The tables have for every destination row or column its tap 0, times a stride, and its weights. They are filled if
// there was memory for them.
template <class Weight>
class AxisTables {
 public:
  explicit operator bool() const { return offsets && weights; }

  const Scratch<int> offsets;
  const Scratch<Weight> weights;

 protected:
  AxisTables(const Axis& axis, int weightsEach) : offsets(axis.count), weights(int64_t{weightsEach} * axis.count) {}
};

struct NearestTables : AxisTables<float> {
  NearestTables(const Axis& axis, int stride) : AxisTables(axis, 0) {
    if (*this) ForEachNearest(axis, [&](int i, int index) { offsets[i] = index * stride; });
  }
};

struct LinearRowTables : AxisTables<uint16_t> {
  explicit LinearRowTables(const Axis& axis) : AxisTables(axis, 1) {
    if (!*this) return;
    ForEachLinear(axis, [&](int i, int index, int weight) {
      offsets[i] = index;
      weights[i] = static_cast<uint16_t>(weight);
    });
  }
};

struct LinearColumnTables : AxisTables<uint16_t> {
  LinearColumnTables(const Axis& axis, int stride) : AxisTables(axis, 2) {
    if (!*this) return;
    ForEachLinear(axis, [&](int i, int index, int weight) {
      offsets[i] = index * stride;
      weights[2 * i] = static_cast<uint16_t>(linearOne - weight);
      weights[2 * i + 1] = static_cast<uint16_t>(weight);
    });
  }
};

struct CubicTables : AxisTables<float> {
  CubicTables(const Axis& axis, int stride) : AxisTables(axis, 1) {
    if (!*this) return;
    ForEachCubic(axis, [&](int i, int index, float fraction) {
      offsets[i] = index * stride;
      weights[i] = fraction;
    });
  }
};

// ---- Super-sampling -------------------------------------------------------------------------------------------------

// Where the region is too short for its cells, because a size was rounded up, it is shared out evenly.
struct CellSize {
  double ratio, factor;

  explicit CellSize(const Axis& axis) : ratio(1 / axis.factor), factor(axis.factor) {
    constexpr double overhang = tolerance / 10; // so small that no cell takes a share of what lies beyond
    if (ratio * axis.count <= axis.length + overhang) return;
    ratio = static_cast<double>(axis.length) / axis.count;
    factor = 1 / ratio;
  }
};

// `columns` counts pixels of `stride` bytes.
inline SuperJob<uint8_t> SuperJobOf(const ResizeCall& call, const uint8_t* region, const Axis& columns, int stride) {
  const CellSize across(columns), down(Rows(call));
  const double reach = (columns.count + 1) * across.ratio + 1;
  return {.src = region,
          .dst = call.dst,
          .srcStep = call.srcStep,
          .dstStep = call.dstStep,
          .srcWidth = static_cast<int>(std::min<double>(reach, columns.length)),
          .dstWidth = columns.count,
          .dstHeight = call.dstHeight,
          .xRatio = across.ratio,
          .yRatio = down.ratio,
          .scale = across.factor * down.factor,
          .stride = stride,
          .mode = IsFractional(across.ratio) * SuperFractionalColumns | IsFractional(down.ratio) * SuperFractionalRows};
}

} // namespace orva::resize

#include "primitives/resize16s/plan.h"

#include <algorithm>
#include <limits>

#include "primitives/dispatch/image.h"
#include "primitives/prim.h"

namespace orva::resize {

namespace {

constexpr int edgeFlags = PrimBlendEdges | PrimFadeEdges;
constexpr int largestInt = std::numeric_limits<int>::max();

// Below this a destination pixel is wider than source positions can be counted.
constexpr double leastFactor = 1e-9;
// Super-sampling adds up the rows under a destination pixel in 32 bits.
constexpr double leastSuperYFactor = 1.0 / 32768;

bool IsValid(const PrimRect& rect) {
  return rect.x >= 0 && rect.y >= 0 && !IsEmpty(rect.width, rect.height) && rect.x <= largestInt - rect.width &&
         rect.y <= largestInt - rect.height;
}

bool IsCubic(int interpolation) { return interpolation >= PrimCubic && interpolation <= PrimCubicB05C03; }

bool IsValidInterpolation(int interpolation) {
  const int kind = interpolation & ~edgeFlags;
  const bool known =
      kind == PrimNearest || kind == PrimLinear || IsCubic(kind) || kind == PrimSuperSampling || kind == PrimLanczos;
  return known && (interpolation & edgeFlags) != edgeFlags;
}

// Small images don't have the taps of the longer filters. With a flag an interpolation is never replaced.
int FitInterpolation(int interpolation, int shorterSide) {
  if (shorterSide < 6 && interpolation == PrimLanczos) interpolation = PrimCubic;
  if (shorterSide < 4 && IsCubic(interpolation)) interpolation = PrimLinear;
  return interpolation;
}

// A span is one direction of the plan, in destination pixels.
struct Span {
  double begin, end;
  int first = 0, count = 0; // the pixels to write
};

struct Range {
  int first, length;
};

// A resize with a rim writes the pixels that are covered completely, any other those that are covered by half.
Span MapToDestination(Range src, int srcSize, Range dst, double factor, double shift, bool hasRim) {
  constexpr double justUnderHalf = 0.4999999999, justOverHalf = 0.5000000001;
  const int srcEnd = std::min(src.first + src.length, srcSize);
  Span span{std::max<double>(src.first * factor + shift, dst.first),
            std::min<double>(srcEnd * factor + shift, dst.first + dst.length)};
  // What is infinite or not a number ends here too, before it is converted.
  if (!(span.begin <= span.end)) return span;
  span.first = hasRim ? FirstWholePixel(span.begin) : static_cast<int>(span.begin + justUnderHalf);
  span.count = (hasRim ? EndOfWholePixels(span.end) : static_cast<int>(span.end + justOverHalf)) - span.first;
  return span;
}

int64_t RoundUp(int64_t value, int64_t unit) { return (value + unit - 1) / unit * unit; }

// Counts words of 4 bytes. Callers size their memory by these figures, which leave space for wider alignments than are
// used.
int64_t WorkWords(int64_t srcWidth, int64_t width, int64_t height, int64_t channels, int kind) {
  const auto perPosition = [&](int64_t unit) { return RoundUp(width, unit) + RoundUp(height, unit); };
  // There are `lines` runs of `length` words, each of which may start on a boundary of `unit` words.
  const auto runs = [](int64_t lines, int64_t length, int64_t unit) {
    return RoundUp(lines * length + (lines - 1) * unit, unit);
  };
  const int64_t centers = perPosition(16);
  if (kind == PrimSuperSampling) return 2 * channels * RoundUp(srcWidth, 16);
  if (kind == PrimNearest) return centers;
  if (kind == PrimLinear) return centers + perPosition(64) + channels * runs(2, width, 64);
  const int taps = kind == PrimLanczos ? 6 : 4;
  const int64_t fractions = perPosition(32), weights = runs(taps, width, 32) + runs(taps, height, 32);
  return centers + fractions + weights + channels * runs(taps, width, kind == PrimLanczos ? 32 : 64);
}

} // namespace

int PlanShift(const void* src, int srcWidth, int srcHeight, PrimRect srcRoi, const void* dst, PrimRect dstRoi,
              double xFactor, double yFactor, double xShift, double yShift, int interpolation, const void* buffer,
              ResizeShiftPlan* plan) {
  if (AnyNull(src, dst, buffer)) return PrimNullPointer;
  if (IsEmpty(srcWidth, srcHeight) || !IsValid(srcRoi) || !IsValid(dstRoi)) return PrimBadSize;
  if (!(xFactor > leastFactor && yFactor > leastFactor)) return PrimBadFactor;
  if (!IsValidInterpolation(interpolation)) return PrimBadInterpolation;
  const int kind = FitInterpolation(interpolation, std::min(srcWidth, srcHeight)) & ~edgeFlags;
  if (kind == PrimSuperSampling && (xFactor >= 1 || yFactor >= 1 || yFactor < leastSuperYFactor)) return PrimBadFactor;
  if (srcRoi.x >= srcWidth || srcRoi.y >= srcHeight) return PrimOutsideSource;

  const bool hasRim = interpolation & edgeFlags;
  const Span x =
      MapToDestination({srcRoi.x, srcRoi.width}, srcWidth, {dstRoi.x, dstRoi.width}, xFactor, xShift, hasRim);
  const Span y =
      MapToDestination({srcRoi.y, srcRoi.height}, srcHeight, {dstRoi.y, dstRoi.height}, yFactor, yShift, hasRim);
  if (IsEmpty(x.count, y.count)) return PrimNothingToResize;

  *plan = {.dstX = x.first,
           .dstY = y.first,
           .width = x.count,
           .height = y.count,
           .xRatio = 1 / xFactor,
           .yRatio = 1 / yFactor,
           .xOffset = 0 - xShift / xFactor,
           .yOffset = 0 - yShift / yFactor,
           .areaFactor = kind == PrimSuperSampling ? xFactor * yFactor : 0,
           .edgeLeft = x.begin,
           .edgeRight = x.end,
           .edgeTop = y.begin,
           .edgeBottom = y.end,
           .interpolation = kind,
           .blendEdges = (interpolation & PrimBlendEdges) != 0,
           .fadeEdges = (interpolation & PrimFadeEdges) != 0};
  return PrimOk;
}

int ShiftBufferSize(int srcX, int srcY, int srcRoiWidth, int srcRoiHeight, int dstX, int dstY, int dstRoiWidth,
                    int dstRoiHeight, int channels, int interpolation, int* size) {
  if (!size) return PrimNullPointer;
  if (!IsValid({srcX, srcY, srcRoiWidth, srcRoiHeight}) || !IsValid({dstX, dstY, dstRoiWidth, dstRoiHeight}))
    return PrimBadSize;
  if (channels != 1 && channels != 3 && channels != 4) return PrimBadChannels;
  if (!IsValidInterpolation(interpolation)) return PrimBadInterpolation;
  const int64_t words = WorkWords(srcRoiWidth, dstRoiWidth, dstRoiHeight, channels, interpolation & ~edgeFlags);
  const int64_t bytes = 4 * words + WorkBlocks::alignment;
  if (bytes > largestInt) return PrimBadSize;
  *size = static_cast<int>(bytes);
  return PrimOk;
}

} // namespace orva::resize

// A plan says what a shifted resize is going to do, once its arguments have been checked: which pixels it writes, and
// how much work memory it needs.
#pragma once

#include <cmath>
#include <cstdint>

namespace orva {

struct PrimRect {
  int x, y, width, height;
};

// The destination is source * factor + shift in each direction, where pixel k spans k to k + 1.
struct ResizeShiftPlan {
  int dstX, dstY, width, height; // the whole pixels to write
  double xRatio, yRatio;         // the way back: source = destination * ratio + offset
  double xOffset, yOffset;
  double areaFactor;                               // super-sampling only: 1 / source pixels under a destination pixel
  double edgeLeft, edgeRight, edgeTop, edgeBottom; // where the source region lands, cut to the destination region
  int interpolation;                               // without flags; small images get a shorter filter than they ask for
  bool blendEdges, fadeEdges;
};

namespace resize {

// A position closer than this to the boundary between two pixels counts as on it.
inline constexpr double boundaryTolerance = 1e-10;

// These two give the range of pixels that a span covers completely.
inline int FirstWholePixel(double begin) { return static_cast<int>(std::ceil(begin - boundaryTolerance)); }
inline int EndOfWholePixels(double end) { return static_cast<int>(std::floor(end + boundaryTolerance)); }

// Fills the plan only when it returns PrimOk.
int PlanShift(const void* src, int srcWidth, int srcHeight, PrimRect srcRoi, const void* dst, PrimRect dstRoi,
              double xFactor, double yFactor, double xShift, double yShift, int interpolation, const void* buffer,
              ResizeShiftPlan* plan);

int ShiftBufferSize(int srcX, int srcY, int srcRoiWidth, int srcRoiHeight, int dstX, int dstY, int dstRoiWidth,
                    int dstRoiHeight, int channels, int interpolation, int* size);

// Hands out the caller's work buffer in blocks on 16-byte boundaries. The tables and rows of a resize fit the size that
// ShiftBufferSize gives for it, in any order.
class WorkBlocks {
 public:
  explicit WorkBlocks(void* buffer) : next(static_cast<uint8_t*>(buffer)) {}

  template <class T>
  T* Take(int64_t count) {
    T* block = reinterpret_cast<T*>(next + -reinterpret_cast<std::uintptr_t>(next) % alignment);
    next = reinterpret_cast<uint8_t*>(block + count);
    return block;
  }

  static constexpr int alignment = 16;

 private:
  uint8_t* next;
};

} // namespace resize
} // namespace orva

// The result of a shifted resize covers some pixels only in part: a rim, one pixel wide, around the whole ones.
#include <algorithm>

#include "primitives/dispatch/bind.h"
#include "primitives/dispatch/numbers.h"
#include "primitives/resize16s/names.h"

namespace orva {

using namespace resize;

namespace {

// The uncovered part of a rim pixel counts as what the destination holds there (Blend), or as 0 (Fade).
enum class Rim { Blend, Fade };

// Returns the part of pixel i that a span covers, where its `count` whole pixels are 0 to count - 1.
inline double CoveredPart(int i, int count, double begin, double end) {
  const double part = i < 0 ? FirstWholePixel(begin) - begin : i < count ? 1 : end - EndOfWholePixels(end);
  return part > boundaryTolerance ? part : 0;
}

// `dst` is the first whole pixel. Each pixel of the rim takes after the whole pixel next to it.
template <Rim rim, class Real>
void FillRim(int16_t* dst, int dstStep, int width, int height, double edgeLeft, double edgeRight, double edgeTop,
             double edgeBottom) {
  const auto fill = [&](int x, int y) {
    const double covered = CoveredPart(y, height, edgeTop, edgeBottom) * CoveredPart(x, width, edgeLeft, edgeRight);
    if (covered == 0) return;
    int16_t& pixel = RowAt(dst, dstStep, y)[x];
    const int inner = RowAt(dst, dstStep, std::clamp(y, 0, height - 1))[std::clamp(x, 0, width - 1)];
    const int outer = rim == Rim::Blend ? pixel : 0;
    pixel = Round<int16_t>(double{Real(inner - outer) * Real(covered) + Real(outer)});
  };
  for (int x = -1; x <= width; ++x) {
    fill(x, -1);
    fill(x, height);
  }
  for (int y = 0; y < height; ++y) {
    fill(-1, y);
    fill(width, y);
  }
}

} // namespace

PRIM_BIND_BASELINE(PrimResizeShiftEdgeBlend, FillRim<Rim::Blend, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftEdgeScale, FillRim<Rim::Fade, RealOf<level>>)

} // namespace orva

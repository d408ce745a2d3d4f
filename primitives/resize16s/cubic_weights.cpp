// These are the four cubic kernels of the shifted resize, as weights of the taps -1 to 2.
#include <cmath>

#include "primitives/dispatch/bind.h"
#include "primitives/prim.h"
#include "primitives/resize16s/names.h"

namespace orva {

using namespace resize;

namespace {

// Returns the weight of a tap at distance x. The order of the operations is part of the result.
template <PrimInterpolation kind>
constexpr double CubicKernel(double x) {
  const double x2 = x * x, x3 = x * x2;
  if (x >= 2) return 0;
  if constexpr (kind == PrimCubic) // the Lagrange polynomial through the four samples
    return x < 1 ? (x3 - x) * 0.5 + (1 - x2) : (-1.0 / 6 * x2 - 11.0 / 6) * x + (x2 + 1);
  else if constexpr (kind == PrimCubicBSpline)
    return x < 1 ? (x3 * 0.5 + 2.0 / 3) - x2 : ((x3 * (-1.0 / 6) + 4.0 / 3) + x2) - x - x;
  else if constexpr (kind == PrimCubicCatmullRom)
    return x < 1 ? (1.5 * x - 2.5) * x2 + 1 : (-0.5 * x + 2.5) * x2 + (2 - 4 * x);
  else // the Mitchell-Netravali kernel with B = 0.5 and C = 0.3
    return x < 1 ? (0.95 * x - 1.7) * x2 + 5.0 / 6 : (-23.0 / 60 * x + 2) * x2 + (28.0 / 15 - 3.4 * x);
}

// Makes four weights for each position, given as the fraction past its center sample. They add up to one only within
// rounding.
template <PrimInterpolation kind, class Real>
void CubicKernelWeights(const float* fractions, int count, float* weights) {
  for (int i = 0; i < count; ++i)
    for (int tap = 0; tap < shiftCubicTaps; ++tap) {
      const Real distance = std::abs((-1 - Real{fractions[i]}) + tap);
      *weights++ = static_cast<float>(CubicKernel<kind>(distance));
    }
}

} // namespace

PRIM_BIND_BASELINE(PrimResizeShiftCubicWeightsLagrange, CubicKernelWeights<PrimCubic, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicWeightsBSpline, CubicKernelWeights<PrimCubicBSpline, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicWeightsCatmullRom, CubicKernelWeights<PrimCubicCatmullRom, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicWeightsB05C03, CubicKernelWeights<PrimCubicB05C03, RealOf<level>>)

} // namespace orva

// These are the two passes of the cubic kernels where all taps lie inside the image: along a source row into a row of
// floats, and between four such rows. The generic level sums in double precision, the others in single and in pairs.
#include <algorithm>
#include <cstring>
#include <limits>

#include "primitives/dispatch/bind.h"
#include "primitives/dispatch/numbers.h"
#include "primitives/resize16s/four_floats.h"
#include "primitives/resize16s/names.h"
#include "primitives/resize8u/window.h"

namespace orva {

using namespace resize;

namespace {

// ---- Along the row: offsets[i] is where the second tap of column i stands -------------------------------------------

template <class Sample, int channels>
void CubicAcrossGeneric(const Sample* row, int count, int stride, const int* offsets, const float* weights,
                        float* out) {
  // Each column takes the next four weights, and its results are packed: `out` gets `channels`
  // floats per pixel even where the source pixels stand further apart.
  for (int i = 0; i < count; ++i, weights += shiftCubicTaps)
    for (int c = 0; c < channels; ++c) {
      // The offset already counts samples, stride included, so only the step between taps is
      // multiplied. With an offset of 8, a stride of 4 and c = 1, the taps read samples 5, 9, 13
      // and 17. The sum runs from the last tap to the first and is rounded to float once, at the
      // end.
      const auto product = [&](int tap) { return double(row[offsets[i] + (tap - 1) * stride + c]) * weights[tap]; };
      *out++ = static_cast<float>(((product(3) + product(2)) + product(1)) + product(0));
    }
}

// The lanes are the taps. Columns go four at a time, and those that are left over add in another order.
template <class Sample>
void CubicAcrossPlane(const Sample* row, int count, const int* offsets, const float* weights, float* out) {
  // One load fetches all four taps, which works only because the samples of a single channel are
  // adjacent; hence there is no stride here. The load starts one sample before the center and
  // reads no further than the fourth tap.
  const auto products = [&](std::ptrdiff_t i) {
    return AsFourFloats(row + offsets[i] - 1) * AsFourFloats(weights + shiftCubicTaps * i);
  };
  int i = 0;
  // With a count of 6, columns 0 to 3 go through this loop and 4 and 5 through the next. A
  // column's last bits can therefore depend on where it stands in the row, so splitting a row
  // elsewhere may change results.
  for (; i + 4 <= count; i += 4) {
    // The inner calls leave two half sums per column, and the outer one joins them, so lane k
    // becomes (t0 + t1) + (t2 + t3) of column i + k.
    const FourFloats sums =
        AddNeighbors(AddNeighbors(products(i), products(i + 1)), AddNeighbors(products(i + 2), products(i + 3)));
    std::memcpy(out + i, &sums, sizeof sums);
  }
  // Here the lanes add as (t0 + t2) + (t1 + t3).
  for (; i < count; ++i) out[i] = AddLanesCrosswise(products(i));
}

// In single precision the outer taps are added first, then the inner ones, then both sums. This
// matches neither order of the one-channel pass, so the two can't replace each other bit for bit.
template <class Sample, int channels>
void CubicAcrossPixels(const Sample* row, int count, int stride, const int* offsets, const float* weights,
                       float* __restrict out) {
  for (int i = 0; i < count; ++i, weights += shiftCubicTaps)
    for (int c = 0; c < channels; ++c) {
      const auto product = [&](int tap) { return float(row[offsets[i] + (tap - 1) * stride + c]) * weights[tap]; };
      *out++ = (product(0) + product(3)) + (product(1) + product(2));
    }
}

// `Real` decides between the generic order and the others. The one-channel path in single
// precision drops `stride` and so relies on it being 1.
template <class Sample, int channels, class Real>
void CubicAcross(const Sample* row, int count, int stride, const int* offsets, const float* weights, float* out) {
  if constexpr (std::is_same_v<Real, double>)
    CubicAcrossGeneric<Sample, channels>(row, count, stride, offsets, weights, out);
  else if constexpr (channels == 1)
    CubicAcrossPlane(row, count, offsets, weights, out);
  else
    CubicAcrossPixels<Sample, channels>(row, count, stride, offsets, weights, out);
}

// ---- Between rows ---------------------------------------------------------------------------------------------------

// Unlike everywhere else in the resize, halves go to the even neighbor.
template <class Sample>
Sample RoundToEven(float value) {
  // Float results pass through as they are, neither rounded nor clamped.
  if constexpr (std::is_floating_point_v<Sample>) {
    return value;
  } else {
    using Limits = std::numeric_limits<Sample>;
    // For values below 2^22 in size the sum lies between 2^23 and 2^24, where floats are whole
    // numbers, so the addition itself rounds: 2.5 becomes 2 and 3.5 becomes 4. This needs the
    // default rounding mode and a compiler that may not cancel the two shifters.
    constexpr float shifter = 0x1.8p23f; // leaves no bits for a fraction
    // Kernels with negative weights overshoot at sharp edges, so the clamp is needed: for 8 bits,
    // 260 becomes 255 and -3 becomes 0.
    return static_cast<Sample>(std::clamp<int>((value + shifter) - shifter, Limits::min(), Limits::max()));
  }
}

// The order of additions depends on the precision and, in double, on the sample type: signed
// 16-bit samples add the first tap last. Changing any of the orders can change the last bits.
template <class Sample, class Real>
Sample SumDown(Real p0, Real p1, Real p2, Real p3) {
  if constexpr (std::is_same_v<Real, float>)
    return RoundToEven<Sample>((p0 + p1) + (p2 + p3));
  else if constexpr (std::is_same_v<Sample, int16_t>)
    return Round<Sample>(((p1 + p2) + p3) + p0);
  else
    return Round<Sample>(((p0 + p1) + p2) + p3);
}

// The four weights belong to the destination row and serve all its samples.
template <class Sample, class Layout, class Real>
void CubicDown(Sample* __restrict dst, int count, const float* weights, const float* const* rows) {
  for (int i = 0; i < Layout::Values(count); ++i) {
    const auto product = [&](int tap) { return Real{rows[tap][i]} * weights[tap]; };
    // `i` counts the packed floats of the rows, while `Place` says where the result goes in `dst`;
    // the two differ where a layout leaves samples out.
    dst[Layout::Place(i)] = SumDown<Sample>(product(0), product(1), product(2), product(3));
  }
}

} // namespace

// The passes along the row need no AC4 variant: those for three channels take the stride at run
// time and skip the fourth sample when it is 4. Only the passes between rows must know which
// samples to leave alone.
PRIM_BIND_BASELINE(PrimResizeShiftCubicHorz8uC1, CubicAcross<uint8_t, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicHorz8uC3, CubicAcross<uint8_t, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicHorz8uC4, CubicAcross<uint8_t, 4, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicHorz16uC1, CubicAcross<uint16_t, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicHorz16uC3, CubicAcross<uint16_t, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicHorz16uC4, CubicAcross<uint16_t, 4, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicHorz16sC1, CubicAcross<int16_t, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicHorz16sC3, CubicAcross<int16_t, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicHorz16sC4, CubicAcross<int16_t, 4, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicHorz32fC1, CubicAcross<float, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicHorz32fC3, CubicAcross<float, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicHorz32fC4, CubicAcross<float, 4, RealOf<level>>)

PRIM_BIND_BASELINE(PrimResizeShiftCubicVert8u, CubicDown<uint8_t, AllSamples, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicVert8uAC4, CubicDown<uint8_t, ThreeOfFour, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicVert16u, CubicDown<uint16_t, AllSamples, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicVert16uAC4, CubicDown<uint16_t, ThreeOfFour, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicVert16s, CubicDown<int16_t, AllSamples, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicVert16sAC4, CubicDown<int16_t, ThreeOfFour, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicVert32f, CubicDown<float, AllSamples, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicVert32fAC4, CubicDown<float, ThreeOfFour, RealOf<level>>)

} // namespace orva

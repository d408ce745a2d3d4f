// Cubic interpolation is the polynomial through the four taps at -1, 0, 1 and 2, in Newton's form
//
//   value = taps[0] + a * d1 + b * d2 + c * d3,   a = t + 1,  b = t (t + 1) / 2,  c = (t - 1) t (t + 1) / 6
//
// with the forward differences d1, d2, d3. The first pass leaves floats that are neither rounded nor cut. Results
// depend on the order of operations in their last bits, and that order is part of each level: the generic level
// computes value by value in double precision; the others work on groups of four in single precision and do what is
// left over by itself.
#include <array>

#include "primitives/dispatch/bind.h"
#include "primitives/dispatch/numbers.h"
#include "primitives/resize8u/window.h"

namespace orva {

using namespace resize;

namespace {

// The pass decides only how the third difference is added up. Both orders give the same number in
// exact arithmetic but can differ in the last bits, so merging them would change results.
enum class Pass { Across, Down };

// These are the values at -1, 0, 1 and 2, in that order, so taps[1] is the center.
template <class Real>
using Taps = std::array<Real, 4>;

// Reads from one stride before `center` to two strides after it without checking the ends of the
// row, so the offsets must leave that room. `stride` counts samples, not bytes.
template <class Real, class Sample>
Taps<Real> TapsAround(const Sample* center, int stride) {
  return {Real(center[-stride]), Real(center[0]), Real(center[stride]), Real(center[2 * stride])};
}

// ---- The formulas ---------------------------------------------------------------------------------------------------

// This computes value by value.
template <class Real>
struct SingleCubic {
  Real a, b, c;

  // Members are set in the order of their declaration, which matters because b needs a, and c
  // needs b. For t = 0.5 they are 1.5, 0.375 and -0.0625.
  explicit SingleCubic(float t) : a(Real{t} + 1), b((t * a) * Real{0.5}), c((Real{t} - 1) * b / 3) {}

  // Taps 0, 0, 1, 1 at t = 0.5 give d1 = 0, d2 = 1 and d3 = -2, so the value is 0 + 0.125 + 0.375
  // + 0 = 0.5. At t = 0 both b and c vanish, and taps[0] + d1 leaves the center sample.
  Real Of(Pass pass, const Taps<Real>& taps) const {
    const Real d1 = taps[1] - taps[0], d2 = (taps[2] - taps[1]) - d1;
    const Real d3 = pass == Pass::Across ? (((taps[1] - taps[2]) - taps[2]) + taps[3]) - d2
                                         : (((taps[3] - taps[2]) - taps[2]) + taps[1]) - d2;
    return ((taps[0] + c * d3) + b * d2) + a * d1;
  }

  // Rows of floats whose fourth channel is left alone have an order of their own.
  Real OfFloatPixels(const Taps<Real>& taps) const {
    // Unlike in Of, taps[0] is added last, and d2 and d3 subtract their terms in another order.
    const Real d1 = taps[1] - taps[0], d2 = (taps[2] - d1) - taps[1];
    const Real d3 = (((taps[3] - d2) - taps[2]) - taps[2]) + taps[1];
    return ((c * d3 + b * d2) + a * d1) + taps[0];
  }

  // Works on a copy, in which c goes through single precision while a and b stay as they are. This
  // matters where Real is double.
  SingleCubic WithLastWeightRounded() const {
    SingleCubic rounded = *this;
    rounded.c = static_cast<Real>(InSingle(c));
    return rounded;
  }

  // The packed 4:2:2 passes use this for their single values; the sums themselves still run in
  // Real.
  SingleCubic WithAllWeightsRounded() const {
    SingleCubic rounded = WithLastWeightRounded();
    rounded.a = static_cast<Real>(InSingle(a));
    rounded.b = static_cast<Real>(InSingle(b));
    return rounded;
  }
};

// This computes in groups.
struct GroupCubic {
  static constexpr float third = 0.3333333f; // one step below the float nearest to 1/3
  float a, b, c;

  // The factors are grouped differently from those in SingleCubic, and c is multiplied by a
  // rounded third instead of divided by 3. The same t can therefore give weights that differ in
  // their last bits.
  explicit GroupCubic(float t) : a(t + 1), b((t * 0.5f) * a), c(((t - 1) * third) * b) {}

  float Of(Pass pass, const Taps<float>& taps) const {
    const float d1 = taps[1] - taps[0], d2 = (taps[2] - taps[1]) - d1;
    const float d3 = pass == Pass::Across ? ((taps[3] - taps[2]) - taps[2]) + (taps[1] - d2)
                                          : (taps[3] - d2) + ((taps[1] - taps[2]) - taps[2]);
    // Two pairs are summed first, where SingleCubic adds one term after another.
    return (taps[0] + a * d1) + (b * d2 + c * d3);
  }
};

// Returns how many of `count` items are done in groups.
template <class Real>
constexpr int InGroups(int count, int group) {
  // In single precision 10 items in groups of 4 give 8, and the caller does the last two singly;
  // fewer than 4 give 0. In double precision the result is 0 for any count, which sends the whole
  // row to the single formulas.
  return std::is_same_v<Real, float> ? count / group * group : 0;
}

// ---- Along the row --------------------------------------------------------------------------------------------------

template <class Sample, int channels>
void GroupsAcross(const Sample* row, int count, int stride, const int* offsets, const float* fractions,
                  float* __restrict out) {
  // The caller's stride counts for three channels alone; with one or four, pixels are taken to be
  // adjacent. `out` has no gaps in either case.
  if (channels != 3) stride = channels;
  for (int i = 0; i < count; ++i, out += channels) {
    GroupCubic cubic(fractions[i]);
    // One-channel float rows multiply b by the third before t - 1 comes in, which rounds the same
    // weight differently.
    if (channels == 1 && std::is_same_v<Sample, float>) cubic.c = (fractions[i] - 1) * (cubic.b * GroupCubic::third);
    for (int c = 0; c < channels; ++c) out[c] = cubic.Of(Pass::Across, TapsAround<float>(row + offsets[i] + c, stride));
  }
}

// Writes channels * count floats, which can leave the range of the samples: bytes 0, 255, 255, 0
// at t = 0.5 give 286.875, and the second pass gets that value as it is.
template <class Sample, int channels, class Real>
void CubicAcross(const Sample* row, int count, int stride, const int* offsets, const float* fractions, float* out) {
  const int grouped = InGroups<Real>(count, channels == 1 ? 4 : 1); // a pixel of several channels is a group by itself
  GroupsAcross<Sample, channels>(row, grouped, stride, offsets, fractions, out);
  // In single precision at most three one-channel pixels are left for this loop, and none of
  // several channels. `out` still points to the start of the row, because GroupsAcross advanced
  // its own copy.
  for (std::ptrdiff_t i = grouped; i < count; ++i) {
    const SingleCubic<Real> cubic(fractions[i]);
    for (int c = 0; c < channels; ++c)
      out[channels * i + c] =
          static_cast<float>(cubic.Of(Pass::Across, TapsAround<Real>(row + offsets[i] + c, stride)));
  }
}

// ---- Between rows ---------------------------------------------------------------------------------------------------

template <class Real>
Taps<Real> TapsBelow(const float* const* rows, int i) {
  return {rows[0][i], rows[1][i], rows[2][i], rows[3][i]};
}

// Filtered rows are read without gaps, while Layout::Place says where value i belongs in `dst`.
// One t serves the whole row, so the weights are made once.
template <class Sample, class Layout>
void GroupsDown(Sample* __restrict dst, int values, float t, const float* const* rows) {
  const GroupCubic cubic(t);
  for (int i = 0; i < values; ++i)
    dst[Layout::Place(i)] = Round<Sample>(cubic.Of(Pass::Down, TapsBelow<float>(rows, i)));
}

// Single values are rounded in double precision at every level.
template <class Sample, class Layout, class Real>
void SinglesDown(Sample* dst, int first, int end, const SingleCubic<Real>& cubic, const float* const* rows) {
  // Indices count from the start of the row, so the caller passes the same `dst` and `rows` as for
  // the groups.
  for (int i = first; i < end; ++i)
    dst[Layout::Place(i)] = Round<Sample, double>(cubic.Of(Pass::Down, TapsBelow<Real>(rows, i)));
}

template <class Sample, class Layout, class Real>
void CubicDown(Sample* dst, int count, float t, const float* const* rows) {
  const auto cubic = SingleCubic<Real>(t).WithLastWeightRounded();
  const int values = Layout::Values(count), grouped = InGroups<Real>(values, 4);
  // Such rows go value by value from start to end, with no groups and no call of Round. The choice
  // is made at compile time, since OfFloatPixels gets float taps here and would not accept them
  // with Real = double.
  if constexpr (std::is_same_v<Sample, float> && std::is_same_v<Real, float> && std::is_same_v<Layout, ThreeOfFour>) {
    for (int i = 0; i < values; ++i) dst[Layout::Place(i)] = cubic.OfFloatPixels(TapsBelow<float>(rows, i));
  } else {
    // Of 10 values in single precision, 0 to 7 are done here and 8 and 9 below. At the generic
    // level `grouped` is 0 and this call does nothing.
    GroupsDown<Sample, Layout>(dst, grouped, t, rows);
    SinglesDown<Sample, Layout>(dst, grouped, values, cubic, rows);
  }
}

template <class Sample, class Real>
void CubicRows(const RowJob<Sample>& job) {
  // The functions for both passes are picked once for the job, not again for each row.
  const auto across = ByChannels(job.channels, CubicAcross<Sample, 1, Real>, CubicAcross<Sample, 3, Real>,
                                 CubicAcross<Sample, 4, Real>);
  const auto down = KeepsFourth(job) ? CubicDown<Sample, ThreeOfFour, Real> : CubicDown<Sample, AllSamples, Real>;
  // The 4 must match the number of row pointers that TapsBelow reads.
  FilterRows<4>(
      job,
      [&](const Sample* row, float* out) { across(row, job.width, job.stride, job.columns, job.columnWeights, out); },
      [&](Sample* dst, float t, const float* const* rows) { down(dst, DownCount(job), t, rows); });
}

// ---- Packed 4:2:2: two pairs make a group ---------------------------------------------------------------------------

template <class Real>
void CubicPairsAcross(const uint8_t* row, int pairs, const PairColumns<float>& columns, float* out) {
  // A pair has four values, so 5 pairs give 16 grouped values and leave 4.
  const int grouped = 4 * InGroups<Real>(pairs, 2);
  for (int value = 0; value < 4 * pairs; ++value) {
    const auto [offset, stride, column] = PairSample(columns, value);
    // Odd values are chroma and even ones luma, each with weights of their own. That is why the
    // cubic is built anew for each value.
    const float t = (value % 2 ? columns.chromaWeights : columns.lumaWeights)[column];
    if (value < grouped)
      out[value] = GroupCubic(t).Of(Pass::Across, TapsAround<float>(row + offset, stride));
    else
      out[value] = static_cast<float>(
          SingleCubic<Real>(t).WithAllWeightsRounded().Of(Pass::Across, TapsAround<Real>(row + offset, stride)));
  }
}

// Luma and chroma share the weight between rows, so a row is simply 4 * pairs values. The rest
// after the groups has all weights rounded, unlike in CubicDown.
template <class Real>
void CubicPairsDown(uint8_t* dst, int pairs, float t, const float* const* rows) {
  const int grouped = 4 * InGroups<Real>(pairs, 2);
  GroupsDown<uint8_t, AllSamples>(dst, grouped, t, rows);
  SinglesDown<uint8_t, AllSamples>(dst, grouped, 4 * pairs, SingleCubic<Real>(t).WithAllWeightsRounded(), rows);
}

// Here job.width counts pairs, and the taps along the row come from `columns` instead of the job.
template <class Real>
void CubicPairRows(const RowJob<uint8_t>& job, const PairColumns<float>& columns) {
  FilterRows<4>(
      job, [&](const uint8_t* row, float* out) { CubicPairsAcross<Real>(row, job.width, columns, out); },
      [&](uint8_t* dst, float t, const float* const* rows) { CubicPairsDown<Real>(dst, job.width, t, rows); });
}

} // namespace

// RealOf<level> sets the precision and with it the order of operations. The names ending in Vec
// bind the group formulas alone, which then take the whole count, with no single values at the
// end. The C1 and Cn row loops share one function that looks at job.channels. Two of the 4:2:2
// names are fixed to single precision, while those ending in 8u follow the level.
PRIM_BIND_BASELINE(PrimResizeCubicHorz8uC1, CubicAcross<uint8_t, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeCubicHorz8uC3, CubicAcross<uint8_t, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeCubicHorz8uC4, CubicAcross<uint8_t, 4, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeCubicHorz16uC1, CubicAcross<uint16_t, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeCubicHorz16uC3, CubicAcross<uint16_t, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeCubicHorz16uC4, CubicAcross<uint16_t, 4, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeCubicHorz32fC1, CubicAcross<float, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeCubicHorz32fC3, CubicAcross<float, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeCubicHorz32fC4, CubicAcross<float, 4, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeCubicHorz8uC1Vec, GroupsAcross<uint8_t, 1>)
PRIM_BIND_BASELINE(PrimResizeCubicHorz16uC1Vec, GroupsAcross<uint16_t, 1>)
PRIM_BIND_BASELINE(PrimResizeCubicHorz32fC1Vec, GroupsAcross<float, 1>)

PRIM_BIND_BASELINE(PrimResizeCubicVert8u, CubicDown<uint8_t, AllSamples, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeCubicVert8uAC4, CubicDown<uint8_t, ThreeOfFour, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeCubicVert16u, CubicDown<uint16_t, AllSamples, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeCubicVert16uAC4, CubicDown<uint16_t, ThreeOfFour, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeCubicVert32f, CubicDown<float, AllSamples, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeCubicVert32fAC4, CubicDown<float, ThreeOfFour, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeCubicVert8uVec, GroupsDown<uint8_t, AllSamples>)
PRIM_BIND_BASELINE(PrimResizeCubicVert8uAC4Vec, GroupsDown<uint8_t, ThreeOfFour>)
PRIM_BIND_BASELINE(PrimResizeCubicVert16uVec, GroupsDown<uint16_t, AllSamples>)
PRIM_BIND_BASELINE(PrimResizeCubicVert16uAC4Vec, GroupsDown<uint16_t, ThreeOfFour>)
PRIM_BIND_BASELINE(PrimResizeCubicVert32fVec, GroupsDown<float, AllSamples>)

PRIM_BIND_BASELINE(PrimResizeRowsCubic8uC1, CubicRows<uint8_t, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeRowsCubic8uCn, CubicRows<uint8_t, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeRowsCubic16uC1, CubicRows<uint16_t, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeRowsCubic16uCn, CubicRows<uint16_t, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeRowsCubic32fC1, CubicRows<float, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeRowsCubic32fCn, CubicRows<float, RealOf<level>>)

PRIM_BIND_BASELINE(PrimResizeYCbCr422CubicHorz, CubicPairsAcross<float>)
PRIM_BIND_BASELINE(PrimResizeYCbCr422CubicVert, CubicPairsDown<float>)
PRIM_BIND_BASELINE(PrimResizeYCbCr422CubicHorz_8u, CubicPairsAcross<RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeYCbCr422CubicVert_8u, CubicPairsDown<RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeYCbCr422CubicRows_8u, CubicPairRows<RealOf<level>>)

} // namespace orva

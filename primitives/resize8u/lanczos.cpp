// Lanczos interpolation has six taps, -2 to 3. As in the cubic interpolation the order of additions belongs to the
// level: the generic one sums in double precision and in the order of the taps.
#include "primitives/dispatch/bind.h"
#include "primitives/dispatch/numbers.h"
#include "primitives/resize8u/lanczos_weights.h"
#include "primitives/resize8u/window.h"

namespace orva {

using namespace resize;

namespace {

// With six taps from -2 on, the last stands at 3.
constexpr int leftTap = firstTap<lanczosTaps>, rightTap = leftTap + lanczosTaps - 1;

// ---- Along the row --------------------------------------------------------------------------------------------------

template <int channels, bool lastTapFirst, class Real>
constexpr Real SumProducts(const Real (&p)[lanczosTaps], bool firstOfPair) {
  // All branches add the same six products and differ only in rounding. `firstOfPair` plays a part
  // only for one channel in single precision without `lastTapFirst`.
  if constexpr (lastTapFirst)
    return ((((p[5] + p[4]) + p[3]) + p[2]) + p[1]) + p[0];
  else if constexpr (std::is_same_v<Real, double>)
    return ((((p[0] + p[1]) + p[2]) + p[3]) + p[4]) + p[5];
  else if constexpr (channels > 1)
    return ((p[0] + p[1]) + (p[2] + p[3])) + (p[4] + p[5]);
  else if (firstOfPair)
    return ((p[0] + p[4]) + p[2]) + ((p[1] + p[5]) + p[3]);
  else
    return ((p[0] + p[2]) + p[4]) + ((p[1] + p[3]) + p[5]);
}

// On its own the generic level starts with the last tap; between two edges with the first.
template <class Sample, int channels, class Real, bool lastTapFirst = std::is_same_v<Real, double>>
void LanczosAcross(const Sample* row, int count, int stride, const int* offsets, const float* weights,
                   float* __restrict out) {
  // With one or four channels the pixels are taken to be adjacent, whatever the caller passes.
  if (channels != 3) stride = channels;
  // Six weights take 24 bytes, so from an aligned start columns 0, 2 and 4 lie on a 16-byte
  // boundary and 1, 3 and 5 do not. Moving the weights to another alignment can thus change the
  // last bits of one-channel results in single precision.
  for (int i = 0; i < count; ++i, weights += lanczosTaps, out += channels) {
    // One-channel columns go in pairs, whose first has its weights on a 16-byte boundary; a last single one counts as
    // such.
    const bool firstOfPair = reinterpret_cast<std::uintptr_t>(weights) % 16 == 0 || (i == count - 1 && count % 2);
    // offsets[i] is the center in samples. The six taps are read without a check, so columns near
    // an end of the image must go to EdgeColumn instead.
    const Sample* first = row + offsets[i] + leftTap * stride;
    for (int c = 0; c < channels; ++c) {
      // The products are all kept before any is added, because the order of the sum varies. In
      // double precision each product is exact, and rounding comes in with the additions.
      Real products[lanczosTaps];
      for (int tap = 0; tap < lanczosTaps; ++tap) products[tap] = Real(first[tap * stride + c]) * weights[tap];
      out[c] = static_cast<float>(SumProducts<channels, lastTapFirst>(products, firstOfPair));
    }
  }
}

// Filters a column whose taps reach beyond the image's pixel `edge`. They repeat that pixel, whose weights are added up
// first.
template <class Sample, int channels, class Real>
void EdgeColumn(const Sample* row, int stride, int center, int edge, bool onLeft, const float* weights, float* out) {
  constexpr bool generic = std::is_same_v<Real, double>;
  // In single precision tap 5 is taken before tap 4. The order affects both sums below.
  constexpr int order[lanczosTaps] = {0, 1, 2, 3, generic ? 4 : 5, generic ? 5 : 4};
  for (int c = 0; c < channels; ++c) {
    Real folded = 0, inside = 0;
    for (int tap : order) {
      // On the left with edge = 0 and center = 1 the taps fall on pixels -1 to 4, so the first two
      // weights are folded onto pixel 0. On the right with edge = 9 and center = 8 they fall on 6
      // to 11, and the last three are folded onto pixel 9.
      const int pixel = center + leftTap + tap;
      if (onLeft ? pixel <= edge : pixel >= edge)
        folded += weights[tap];
      else
        inside += Real(row[pixel * stride + c]) * weights[tap];
    }
    // The edge pixel is read once, with its combined weight, and added last. Only one side is
    // folded in a call, so the taps on the other side must exist in the row.
    out[c] = static_cast<float>(inside + folded * Real(row[edge * stride + c]));
  }
}

// Splits the row into columns at the left edge, columns whose taps all exist, and columns at the
// right edge. `left` is how many pixels may be read before pixel 0, and `available` is one past
// the last readable pixel. The offsets must ascend, since both searches stop at the first column
// that fits.
template <class Sample, int channels, class Real>
void LanczosAcrossEdges(const Sample* row, int count, int stride, const int* offsets, const float* weights, float* out,
                        int left, int available) {
  // Dividing an offset by the stride turns samples into pixels. Weights and output are found from
  // the column's index in the whole row.
  const auto edgeColumn = [&](std::ptrdiff_t i, int edge, bool onLeft) {
    EdgeColumn<Sample, channels, Real>(row, stride, offsets[i] / stride, edge, onLeft, weights + lanczosTaps * i,
                                       out + channels * i);
  };
  std::ptrdiff_t first = 0;
  // With left = 0 the columns centered on pixels 0 and 1 are done here; with left = 2 a center of
  // 0 already fits.
  for (; first < count && offsets[first] / stride + leftTap < -left; ++first) edgeColumn(first, -left, true);
  std::ptrdiff_t end = count;
  while (end > first && offsets[end - 1] / stride + rightTap >= available) --end;
  // The explicit false makes the generic level start with the first tap. The weights keep their
  // place in memory, so skipping an odd number of columns does not restart the pairs.
  LanczosAcross<Sample, channels, Real, false>(row, static_cast<int>(end - first), stride, offsets + first,
                                               weights + lanczosTaps * first, out + channels * first);
  // With available = 10 this does the centers 7 to 9. It ends at the first center that is not
  // below `available` and writes nothing from there on.
  for (; end < count && offsets[end] / stride < available; ++end) edgeColumn(end, available - 1, false);
}

// ---- Between rows ---------------------------------------------------------------------------------------------------

template <class Sample, class Layout, class Real>
void LanczosDown(Sample* __restrict dst, int count, const float* weights, const float* const* rows) {
  // The generic level adds the top row of signed samples last.
  constexpr int first = std::is_same_v<Real, double> && std::is_same_v<Sample, int16_t> ? 1 : 0;
  // `count` is turned into filtered values by the layout, and `rows` hold these without gaps.
  for (int i = 0; i < Layout::Values(count); ++i) {
    Real sum = 0;
    // The products are added straight to the sum, so the order of this loop decides the last bits.
    // It skips tap 0 when that one is to be added last.
    for (int tap = first; tap < lanczosTaps; ++tap) sum += Real{rows[tap][i]} * weights[tap];
    if (first) sum += Real{rows[0][i]} * weights[0];
    dst[Layout::Place(i)] = Round<Sample>(sum);
  }
}

// Each source row is filtered along its length first, and six filtered rows then make a
// destination row.
template <class Sample, class Real>
void LanczosRows(const RowJob<Sample>& job) {
  const auto across = ByChannels(job.channels, LanczosAcrossEdges<Sample, 1, Real>, LanczosAcrossEdges<Sample, 3, Real>,
                                 LanczosAcrossEdges<Sample, 4, Real>);
  const auto down = KeepsFourth(job) ? LanczosDown<Sample, ThreeOfFour, Real> : LanczosDown<Sample, AllSamples, Real>;
  // The width is widened before it is multiplied, so the number of values in a row is not computed
  // in int.
  ForEachWindow<lanczosTaps>(
      job.height, job.rows, job.edges.top, job.edges.bottom, job.window, std::ptrdiff_t{job.width} * job.channels,
      [&](int y, float* out) {
        // The edges are pixel positions: left = -2 and right = 639 become 2 pixels before the
        // first and 640 available.
        across(RowAt(job.src, job.srcStep, y), job.width, job.stride, job.columns, job.columnWeights, out,
               -job.edges.left, job.edges.right + 1);
      },
      [&](std::ptrdiff_t y, const float* const* rows) {
        // Each destination row has six weights of its own, found by its index y.
        down(RowAt(job.dst, job.dstStep, y), DownCount(job), job.rowWeights + lanczosTaps * y, rows);
      });
}

} // namespace

// The weights must come in sixes per position, as the filters below step through them. Names with
// Horz alone use the default order and need all taps to exist, while those with HorzEdge fold the
// missing ones. At the generic level the two can differ in the last bits even where no edge is
// near.
PRIM_BIND_BASELINE(PrimResizeLanczosWeights, LanczosWeights<RealOf<level>>)

PRIM_BIND_BASELINE(PrimResizeLanczosHorz8uC1, LanczosAcross<uint8_t, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorz8uC3, LanczosAcross<uint8_t, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorz8uC4, LanczosAcross<uint8_t, 4, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorz16uC1, LanczosAcross<uint16_t, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorz16uC3, LanczosAcross<uint16_t, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorz16uC4, LanczosAcross<uint16_t, 4, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorz16sC1, LanczosAcross<int16_t, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorz16sC3, LanczosAcross<int16_t, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorz16sC4, LanczosAcross<int16_t, 4, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorz32fC1, LanczosAcross<float, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorz32fC3, LanczosAcross<float, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorz32fC4, LanczosAcross<float, 4, RealOf<level>>)

PRIM_BIND_BASELINE(PrimResizeLanczosHorzEdge8uC1, LanczosAcrossEdges<uint8_t, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorzEdge8uC3, LanczosAcrossEdges<uint8_t, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorzEdge8uC4, LanczosAcrossEdges<uint8_t, 4, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorzEdge16uC1, LanczosAcrossEdges<uint16_t, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorzEdge16uC3, LanczosAcrossEdges<uint16_t, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorzEdge16uC4, LanczosAcrossEdges<uint16_t, 4, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorzEdge32fC1, LanczosAcrossEdges<float, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorzEdge32fC3, LanczosAcrossEdges<float, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosHorzEdge32fC4, LanczosAcrossEdges<float, 4, RealOf<level>>)

PRIM_BIND_BASELINE(PrimResizeLanczosVert8u, LanczosDown<uint8_t, AllSamples, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosVert8uAC4, LanczosDown<uint8_t, ThreeOfFour, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosVert16u, LanczosDown<uint16_t, AllSamples, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosVert16uAC4, LanczosDown<uint16_t, ThreeOfFour, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosVert16s, LanczosDown<int16_t, AllSamples, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosVert16sAC4, LanczosDown<int16_t, ThreeOfFour, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosVert32f, LanczosDown<float, AllSamples, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLanczosVert32fAC4, LanczosDown<float, ThreeOfFour, RealOf<level>>)

PRIM_BIND_BASELINE(PrimResizeRowsLanczos8uC1, LanczosRows<uint8_t, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeRowsLanczos8uCn, LanczosRows<uint8_t, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeRowsLanczos16uC1, LanczosRows<uint16_t, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeRowsLanczos16uCn, LanczosRows<uint16_t, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeRowsLanczos32fC1, LanczosRows<float, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeRowsLanczos32fCn, LanczosRows<float, RealOf<level>>)

} // namespace orva

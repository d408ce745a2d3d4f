// Super-sampling makes images smaller: every destination sample is the mean of the cell of source samples that it
// covers. The rows of a cell are added into one row of sums, then the columns of each cell. Whole ratios of integer
// samples are exact; all else is summed in floats, the generic level keeping what is under way in double precision.
#include <algorithm>

#include "primitives/dispatch/bind.h"
#include "primitives/dispatch/image.h"
#include "primitives/dispatch/numbers.h"
#include "primitives/dispatch/scratch.h"
#include "primitives/resize8u/cells.h"
#include "primitives/resize8u/names.h"

namespace orva {

using namespace resize;

namespace {

// ---- Down the columns -----------------------------------------------------------------------------------------------

// Sets sums[i] to add(sums[i], row[i]) for the first `channels` samples of every pixel.
template <int channels, class Sample, class Sum, class Add>
void AddRow(const Sample* __restrict row, int width, int stride, Sum* __restrict sums, Add add) {
  const std::ptrdiff_t samples = std::ptrdiff_t{width} * stride;
  // Without gaps a row is one flat run of samples, whatever the channels. Three channels at a
  // stride of 4 take the nested loop, which leaves every fourth sum alone.
  if (channels != 3 || stride == 3)
    for (std::ptrdiff_t i = 0; i < samples; ++i) sums[i] = add(sums[i], row[i]);
  else
    for (std::ptrdiff_t i = 0; i < samples; i += stride)
      for (int c = 0; c < channels; ++c) sums[i + c] = add(sums[i + c], row[i + c]);
}

template <class Sample, int channels, class Real>
void AddRows(const Sample* src, int srcStep, int width, int rows, SuperSum<Sample>* sums, int stride) {
  using Sum = SuperSum<Sample>;
  // Real stands for the level: with float the first row overwrites the sums, with double all rows
  // are added to them, so the caller must have set them.
  constexpr bool replaces = std::is_same_v<Real, float>, ofFloats = std::is_same_v<Sample, float>;
  if (IsEmpty(width, rows)) return;
  // What one-channel floats leave over from groups of 16 is summed in double precision.
  const int grouped = replaces && ofFloats && channels == 1 ? width / 16 * 16 : width;
  for (int y = 0; y < rows; ++y)
    AddRow<channels>(RowAt(src, srcStep, y), grouped, stride, sums,
                     [fresh = replaces && y == 0](Sum sum, Sample sample) {
                       using Wrapping = std::conditional_t<ofFloats, float, uint32_t>;
                       // Integers are added as unsigned 32-bit values, where wrapping is defined.
                       // A signed sample still comes out right: -1 becomes 4294967295, and adding
                       // it to 5 gives 4.
                       return static_cast<Sum>(Wrapping(fresh ? 0 : sum) + Wrapping(sample));
                     });
  // This runs only for one-channel floats at the levels that replace. Of 35 columns the first 32
  // are done above, and 32 to 34 are summed here, each down all its rows.
  for (int x = grouped; x < width; ++x) {
    double sum = 0;
    for (int y = 0; y < rows; ++y) sum += RowAt(src, srcStep, y)[x];
    sums[x] = static_cast<Sum>(sum);
  }
}

template <class Sample, int channels, class Real, class Sum>
void SumRows(const SuperJob<Sample>& job, const Cell& rows, Sum* sums) {
  // The same buffer serves every destination row, and both AddRow and the double form of AddRows
  // add to what they find, so the last cell's sums must go first.
  std::fill_n(sums, std::ptrdiff_t{job.srcWidth} * job.stride, Sum{0});
  const auto row = [&](int y) { return RowAt(job.src, job.srcStep, y); };
  // For float samples both kinds of sums have the same type, so the type alone doesn't tell the
  // mode, and it is tested as well.
  if constexpr (std::is_same_v<Sum, SuperSum<Sample>>)
    if (job.mode == SuperWhole)
      return AddRows<Sample, channels, Real>(row(rows.first), job.srcStep, job.srcWidth, rows.end - rows.first, sums,
                                             job.stride);
  if constexpr (std::is_same_v<Sum, float>) {
    const auto addShare = [&](int y, double share) {
      // The share is applied in double precision. With Real as float the product is rounded before
      // the addition, otherwise only the new sum is.
      AddRow<channels>(row(y), job.srcWidth, job.stride, sums, [share](float sum, Sample sample) {
        return static_cast<float>(sum + static_cast<Real>(sample * share));
      });
    };
    // Rows from first up to end count in full, the one before them by head and the one at end by
    // tail. With head 0.5, first 3 and end 5 that is half of row 2 and all of rows 3 and 4. A
    // share of zero must skip its row, which may lie outside the image.
    if (rows.head) addShare(rows.first - 1, rows.head);
    for (int y = rows.first; y < rows.end; ++y)
      AddRow<channels>(row(y), job.srcWidth, job.stride, sums, [](float sum, Sample sample) { return sum + sample; });
    if (rows.tail) addShare(rows.end, rows.tail);
  }
}

// ---- Along the row of sums ------------------------------------------------------------------------------------------

// A long run of one-channel floats is added in four lanes, which start at a multiple of four. Returns where it stopped.
int AddInLanes(float& sum, const float* sums, int first, int end) {
  const int aligned = (first + 3) & ~3;
  // Without one full group after the aligned start nothing is added, and the caller sums the whole
  // run. From 5 to 11 the start would be 8 and the group would end at 12, so 5 is returned. From 5
  // to 13 the lanes take 8 to 11, and 12 is left to the caller.
  if (end < aligned + 4) return first;
  for (; first < aligned; ++first) sum += sums[first];
  // The sum so far, with the head's share and the values before the aligned start, goes on in lane
  // 0.
  float lanes[4] = {sum, 0, 0, 0};
  for (; first + 4 <= end; first += 4)
    for (int lane = 0; lane < 4; ++lane) lanes[lane] += sums[first + lane];
  // Float addition depends on its order, so another number of lanes or another pairing here would
  // change the low bits of results.
  sum = (lanes[0] + lanes[2]) + (lanes[1] + lanes[3]);
  return first;
}

// The columns of the row of sums stand `stride` apart.
template <class Real>
double SumCell(const float* sums, std::ptrdiff_t stride, const Cell& cell, bool inLanes = false) {
  // The test for zero also keeps a cell that starts at column 0 from reading before the row.
  Real sum = cell.head ? static_cast<Real>(sums[(cell.first - 1) * stride] * cell.head) : 0;
  int x = cell.first;
  // The lanes read neighboring sums and ignore the stride, so inLanes may be set only where the
  // stride is 1.
  if constexpr (std::is_same_v<Real, float>)
    if (inLanes) x = AddInLanes(sum, sums, x, cell.end);
  for (; x < cell.end; ++x) sum += sums[x * stride];
  if (cell.tail) sum += static_cast<Real>(sums[cell.end * stride] * cell.tail);
  return std::is_same_v<Real, float> ? sum : InSingle(sum);
}

// A cell of whole samples can hold more than 32 bits.
template <class Real>
double SumCell(const uint32_t* sums, std::ptrdiff_t stride, const Cell& cell, bool = false) {
  // Integer sums are made only for whole ratios, so head and tail are not looked at. There is no
  // form for signed sums.
  int64_t sum = 0;
  for (int x = cell.first; x < cell.end; ++x) sum += sums[x * stride];
  return static_cast<double>(sum);
}

template <class Sample>
Sample Mean(double sum, double scale) {
  // Adding a half before truncation rounds to the nearest integer, halves upward: a sum of 10 over
  // four samples gives 2.5, then 3. Floats stay unrounded.
  return Truncate<Sample>(std::is_same_v<Sample, float> ? sum * scale : sum * scale + 0.5);
}

// ---- Whole images -------------------------------------------------------------------------------------------------

// Calls writeRow(row of sums, destination row) for every row, with sums of the type that the mode asks for.
template <class Sample, int channels, class Real, class WriteRow>
int ForEachRowOfSums(const SuperJob<Sample>& job, WriteRow writeRow) {
  // The argument only carries the type of the sums. writeRow must therefore accept both types, and
  // through it the matching SumCell is chosen.
  const auto run = [&]<class Sum>(Sum) {
    const Scratch<Sum> scratch(int64_t{job.srcWidth} * job.stride);
    Sum* const sums = scratch;
    if (!sums) return PrimNoMemory;
    Cells rows(job.yRatio, job.mode & SuperFractionalRows);
    for (int y = 0; y < job.dstHeight; ++y) {
      // Next moves on by one cell at each call, so the rows must be made from top to bottom, with
      // one call for each.
      SumRows<Sample, channels, Real>(job, rows.Next(), sums);
      writeRow(sums, RowAt(job.dst, job.dstStep, y));
    }
    return PrimOk;
  };
  return job.mode == SuperWhole ? run(SuperSum<Sample>{}) : run(float{});
}

template <class Sample>
void FindColumns(const SuperJob<Sample>& job, int count, int available, Cell* columns) {
  Cells cells(job.xRatio, job.mode & SuperFractionalColumns);
  // Cells are cut at the available columns, so that a last cell reaching past the source doesn't
  // read beyond the row of sums.
  for (int x = 0; x < count; ++x) columns[x] = cells.Next().CutAt(available);
}

template <class Sample, int channels, class Real>
int Average(const SuperJob<Sample>& job) {
  if (job.mode < SuperWhole || job.mode > SuperFractional) return PrimOk;
  const Scratch<Cell> columns(std::max(job.dstWidth, 0));
  if (!columns || job.srcWidth < 1) return PrimNoMemory;
  // The cells along a row are the same for all rows, so they are worked out once and kept.
  FindColumns(job, job.dstWidth, job.srcWidth, columns);
  // The lanes change how floats round, so this choice is part of the result. It has no effect on
  // integer sums or in double precision.
  const bool inLanes = channels == 1 && job.mode != SuperFractionalRows;
  return ForEachRowOfSums<Sample, channels, Real>(job, [&](const auto* sums, Sample* __restrict dst) {
    for (int x = 0; x < job.dstWidth; ++x, dst += job.stride)
      for (int c = 0; c < channels; ++c)
        dst[c] = Mean<Sample>(SumCell<Real>(sums + c, job.stride, columns[x], inLanes), job.scale);
  });
}

// ---- Packed 4:2:2, the same at every level --------------------------------------------------------------------------

// With a fractional ratio, luma finds the edges of its cells by multiplication.
void FindLumaColumns(const SuperJob<uint8_t>& job, Cell* columns) {
  // A pair holds two luma samples, in the source as in the destination, so both counts double and
  // the ratio stays the same.
  const int count = 2 * job.dstWidth, available = 2 * job.srcWidth;
  if (!(job.mode & SuperFractionalColumns)) return FindColumns(job, count, available, columns);
  double left = 0;
  for (int x = 0; x < count; ++x, left += job.xRatio) {
    const double right = (x + 1) * job.xRatio;
    // The tolerance lifts an edge that rounding left just below a whole number: a right edge
    // slightly under 3 gives the end 3. Its tail is then negative and is set to 0 below.
    const int first = static_cast<int>(left + tolerance), end = static_cast<int>(right + tolerance);
    const double head = 1 - (x * job.xRatio - first), tail = right - end;
    // At a ratio of 1.5, cell 0 has head 1, first 1, end 1 and tail 0.5: all of column 0 and half
    // of column 1. Cell 1 has head 0.5, first 2, end 3 and no tail: the other half of column 1 and
    // all of column 2.
    columns[x] = Cell{head, first + 1, end, tail > tolerance ? tail : 0}.CutAt(available);
  }
}

int AveragePairs(const SuperJob<uint8_t>& job) {
  const Scratch<Cell> luma(int64_t{2} * job.dstWidth), chroma(job.dstWidth);
  if (!luma || !chroma) return PrimNoMemory;
  FindLumaColumns(job, luma);
  FindColumns(job, job.dstWidth, job.srcWidth, chroma);
  // A pair is summed down the rows like a pixel of four channels. Only along the row do luma and
  // chroma part.
  return ForEachRowOfSums<uint8_t, 4, float>(job, [&](const auto* sums, uint8_t* __restrict dst) {
    for (int pair = 0; pair < job.dstWidth; ++pair, dst += 4) {
      // Luma stands at every second sum and has a cell for each of its two samples. Cb and Cr
      // stand four apart, from 1 and 3 on, and share the cell of the pair.
      dst[0] = Mean<uint8_t>(SumCell<float>(sums, 2, luma[2 * pair]), job.scale);
      dst[1] = Mean<uint8_t>(SumCell<float>(sums + 1, 4, chroma[pair]), job.scale);
      dst[2] = Mean<uint8_t>(SumCell<float>(sums, 2, luma[2 * pair + 1]), job.scale);
      dst[3] = Mean<uint8_t>(SumCell<float>(sums + 3, 4, chroma[pair]), job.scale);
    }
  });
}

} // namespace

PRIM_BIND_BASELINE(PrimResizeSuperAddRows8uC1, AddRows<uint8_t, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuperAddRows8uC3, AddRows<uint8_t, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuperAddRows8uC4, AddRows<uint8_t, 4, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuperAddRows16uC1, AddRows<uint16_t, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuperAddRows16uC3, AddRows<uint16_t, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuperAddRows16uC4, AddRows<uint16_t, 4, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuperAddRows16sC1, AddRows<int16_t, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuperAddRows16sC3, AddRows<int16_t, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuperAddRows16sC4, AddRows<int16_t, 4, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuperAddRows32fC1, AddRows<float, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuperAddRows32fC3, AddRows<float, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuperAddRows32fC4, AddRows<float, 4, RealOf<level>>)

PRIM_BIND_BASELINE(PrimResizeSuper8uC1, Average<uint8_t, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuper8uC3, Average<uint8_t, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuper8uC4, Average<uint8_t, 4, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuper16uC1, Average<uint16_t, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuper16uC3, Average<uint16_t, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuper16uC4, Average<uint16_t, 4, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuper32fC1, Average<float, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuper32fC3, Average<float, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeSuper32fC4, Average<float, 4, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeYCbCr422Super_8u, AveragePairs)

} // namespace orva

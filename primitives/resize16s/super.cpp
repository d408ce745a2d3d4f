// In super-sampling with a shift every destination pixel is the mean of the cell of source pixels that it covers. The
// rows of a cell are added into sums of columns, then its columns. Cells of whole pixels sum integer samples exactly;
// all other sums are formed in double precision and kept as floats.
#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

#include "primitives/dispatch/bind.h"
#include "primitives/dispatch/numbers.h"
#include "primitives/resize16s/names.h"
#include "primitives/resize8u/cells.h"

namespace orva {

using namespace resize;

namespace {

// These are source columns, both ends included.
struct Columns {
  int first, last;
};

// Returns what to read for some neighboring cells. The rounding of float sums depends on groups of 16 columns, counted
// from the first that the job covers, so no group is cut in two.
Columns ColumnsUnder(const AreaAxis& axis, const Cell& firstCell, const Cell& lastCell) {
  constexpr int group = 16;
  const int64_t origin = std::clamp(axis.start, 0, axis.size - 1);
  const int64_t covered = axis.IsWhole() ? axis.count * static_cast<int64_t>(axis.ratio) : axis.size;
  const int64_t last = std::min<int64_t>(origin + covered, axis.size) - 1;
  const auto groupOf = [&](int64_t item) {
    return origin + (std::clamp(axis.start + item, origin, last) - origin) / group * group;
  };
  return {static_cast<int>(groupOf(firstCell.first - 1)),
          static_cast<int>(std::min(groupOf(lastCell.end) + group - 1, last))};
}

// This has the sums of source columns under one row of cells. They are made piece by piece as the cells move on, so
// cells of any width need no more memory than this. fill(first column, columns, sums) adds to sums that start at 0.
template <class Sum, class Fill>
class ColumnSums {
 public:
  ColumnSums(Columns columns, int stride, Fill fill)
      : fill(fill), stride(stride), columns(columns), begin(columns.first), end(columns.first) {}

  // Columns come in order; those outside the image repeat its edge.
  const Sum* Of(int column) {
    column = std::clamp(column, columns.first, columns.last);
    while (column >= end) NextPiece();
    return sums + (column - begin) * stride;
  }

 private:
  static constexpr int pieceColumns = 512;

  void NextPiece() {
    begin = end;
    end += std::min(pieceColumns, columns.last - begin + 1);
    std::fill_n(sums, (end - begin) * stride, Sum{0});
    fill(begin, end - begin, sums);
  }

  Fill fill;
  int stride;
  Columns columns;
  int begin, end; // the piece at hand
  Sum sums[4 * pieceColumns];
};

template <class Sample, class Sum>
void AddRowsWithShares(const AreaJob<Sample>& job, const Cell& rows, int column, int columns, Sum* __restrict sums) {
  rows.ForEach([&](int item, double share) {
    const int y = std::clamp(job.rows.start + item, 0, job.rows.size - 1);
    const Sample* row = job.SourceRow(y) + std::ptrdiff_t{job.stride} * column;
    for (int i = 0; i < columns * job.stride; ++i) sums[i] = static_cast<Sum>(row[i] * share + sums[i]);
  });
}

// Halves go away from zero.
template <class Sample, class Sum>
Sample Mean(double total, double scale) {
  const double mean = (std::is_integral_v<Sum> ? total : InSingle(total)) * scale;
  return Truncate<Sample>(std::is_integral_v<Sample> ? mean + std::copysign(0.5, mean) : mean);
}

template <class Sample, int channels, class Sum, class Fill>
void AverageRow(const AreaJob<Sample>& job, std::span<const Cell> cells, Fill fill, Sample* dst) {
  ColumnSums<Sum, Fill> sums(ColumnsUnder(job.columns, cells.front(), cells.back()), job.stride, fill);
  for (const Cell& cell : cells) {
    double totals[channels] = {};
    cell.ForEach([&](int item, double share) {
      const Sum* sum = sums.Of(job.columns.start + item);
      for (int c = 0; c < channels; ++c) totals[c] += sum[c] * share;
    });
    for (int c = 0; c < channels; ++c) dst[c] = Mean<Sample, Sum>(totals[c], job.scale);
    dst += job.stride;
  }
}

// Goes down the image in strips, whose cells are worked out once, and calls addRows(cell of rows, first column,
// columns, sums).
template <class Sample, int channels, class Sum, class AddRows>
void AverageCells(const AreaJob<Sample>& job, bool fractional, AddRows addRows) {
  constexpr int stripCells = 256;
  // A lead of 1 gives also the first cell the tolerance that all others have.
  const auto cellsOf = [=](const AreaAxis& axis) { return Cells(axis.ratio, fractional, axis.lead ? axis.lead : 1); };
  Cells columns = cellsOf(job.columns);
  for (std::ptrdiff_t x = 0; x < job.columns.count; x += stripCells) {
    Cell cells[stripCells];
    const std::span strip(cells, std::min<std::size_t>(stripCells, job.columns.count - x));
    for (Cell& cell : strip) cell = columns.Next();
    Cells rows = cellsOf(job.rows);
    for (int y = 0; y < job.rows.count; ++y) {
      const auto fill = [&, cell = rows.Next()](int column, int count, Sum* sums) {
        addRows(cell, column, count, sums);
      };
      AverageRow<Sample, channels, Sum>(job, strip, fill, job.Result(x, y));
    }
  }
}

template <class Sample, int channels>
void AverageAnyCells(const AreaJob<Sample>& job) {
  AverageCells<Sample, channels, float>(job, true, [&job](const Cell& rows, int column, int columns, float* sums) {
    AddRowsWithShares(job, rows, column, columns, sums);
  });
}

template <class Sample, int channels, const PrimAddRows<Sample>& addRows>
void AverageWholeCells(PrimLevel level, const AreaJob<Sample>& job) {
  using Sum = SuperSum<Sample>;
  AverageCells<Sample, channels, Sum>(job, false, [&](const Cell& rows, int column, int columns, Sum* sums) {
    const int top = job.rows.start + rows.first, count = rows.end - rows.first;
    if (top < 0 || top > job.rows.size - count) return AddRowsWithShares(job, rows, column, columns, sums);
    addRows[level](job.SourceRow(top) + std::ptrdiff_t{job.stride} * column, job.srcStep, columns, count, sums,
                   job.stride);
  });
}

// ---- One-channel floats have kernels of their own for some sizes of cells -------------------------------------------

constexpr const PrimShiftBlocks* blockKernels[4][4] = {
    {&PrimResizeShiftSuper32fC1X2Y2, &PrimResizeShiftSuper32fC1X2Y4, &PrimResizeShiftSuper32fC1X2Y8,
     &PrimResizeShiftSuper32fC1X2Y16},
    {&PrimResizeShiftSuper32fC1X4Y2, &PrimResizeShiftSuper32fC1X4Y4, &PrimResizeShiftSuper32fC1X4Y8,
     &PrimResizeShiftSuper32fC1X4Y16},
    {&PrimResizeShiftSuper32fC1X8Y2, &PrimResizeShiftSuper32fC1X8Y4, &PrimResizeShiftSuper32fC1X8Y8,
     &PrimResizeShiftSuper32fC1X8Y16},
    {&PrimResizeShiftSuper32fC1X16Y2, &PrimResizeShiftSuper32fC1X16Y4, &PrimResizeShiftSuper32fC1X16Y8,
     &PrimResizeShiftSuper32fC1X16Y16},
};

// Returns the index into blockKernels for cells of 2, 4, 8 or 16 lines that all lie in the image, else -1.
int BlockIndex(const AreaAxis& axis) {
  const auto lines = static_cast<unsigned>(axis.ratio);
  const bool inside = axis.start >= 0 && axis.start + int64_t{axis.count} * lines <= axis.size;
  return inside && lines <= 16 && std::has_single_bit(lines) ? std::countr_zero(lines) - 1 : -1;
}

void AverageWholeCellsOfFloats(PrimLevel level, const AreaJob<float>& job) {
  const int across = BlockIndex(job.columns), down = BlockIndex(job.rows);
  if (across < 0 || down < 0) return AverageWholeCells<float, 1, PrimResizeSuperAddRows32fC1>(level, job);
  (*blockKernels[across][down])[level]({job.SourceRow(job.rows.start) + job.columns.start, job.dst, job.srcStep,
                                        job.dstStep, job.columns.count, job.rows.count, job.scale});
}

// ---- Repeating the ends of a row of sums ----------------------------------------------------------------------------

template <int channels>
void ReplicateEdges(uint32_t* row, int count, int left, int right, int stride) {
  // This goes from the last pixel down, so that none is overwritten before it has moved.
  for (std::ptrdiff_t x = std::ptrdiff_t{left} + count + right - 1; x > 0; --x) {
    const std::ptrdiff_t from = std::clamp<std::ptrdiff_t>(x - left, 0, count - 1);
    std::memmove(row + x * stride, row + from * stride, channels * sizeof *row);
  }
}

} // namespace

PRIM_BIND_BASELINE(PrimResizeShiftSuper8uC1,
                   WithLevel<level, AverageWholeCells<uint8_t, 1, PrimResizeSuperAddRows8uC1>>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper8uC3,
                   WithLevel<level, AverageWholeCells<uint8_t, 3, PrimResizeSuperAddRows8uC3>>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper8uC4,
                   WithLevel<level, AverageWholeCells<uint8_t, 4, PrimResizeSuperAddRows8uC4>>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper16uC1,
                   WithLevel<level, AverageWholeCells<uint16_t, 1, PrimResizeSuperAddRows16uC1>>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper16uC3,
                   WithLevel<level, AverageWholeCells<uint16_t, 3, PrimResizeSuperAddRows16uC3>>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper16uC4,
                   WithLevel<level, AverageWholeCells<uint16_t, 4, PrimResizeSuperAddRows16uC4>>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper16sC1,
                   WithLevel<level, AverageWholeCells<int16_t, 1, PrimResizeSuperAddRows16sC1>>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper16sC3,
                   WithLevel<level, AverageWholeCells<int16_t, 3, PrimResizeSuperAddRows16sC3>>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper16sC4,
                   WithLevel<level, AverageWholeCells<int16_t, 4, PrimResizeSuperAddRows16sC4>>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC1, WithLevel<level, AverageWholeCellsOfFloats>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC3,
                   WithLevel<level, AverageWholeCells<float, 3, PrimResizeSuperAddRows32fC3>>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC4,
                   WithLevel<level, AverageWholeCells<float, 4, PrimResizeSuperAddRows32fC4>>)

PRIM_BIND_BASELINE(PrimResizeShiftSuperEdge8uC1, AverageAnyCells<uint8_t, 1>)
PRIM_BIND_BASELINE(PrimResizeShiftSuperEdge8uC3, AverageAnyCells<uint8_t, 3>)
PRIM_BIND_BASELINE(PrimResizeShiftSuperEdge8uC4, AverageAnyCells<uint8_t, 4>)
PRIM_BIND_BASELINE(PrimResizeShiftSuperEdge16uC1, AverageAnyCells<uint16_t, 1>)
PRIM_BIND_BASELINE(PrimResizeShiftSuperEdge16uC3, AverageAnyCells<uint16_t, 3>)
PRIM_BIND_BASELINE(PrimResizeShiftSuperEdge16uC4, AverageAnyCells<uint16_t, 4>)
PRIM_BIND_BASELINE(PrimResizeShiftSuperEdge16sC1, AverageAnyCells<int16_t, 1>)
PRIM_BIND_BASELINE(PrimResizeShiftSuperEdge16sC3, AverageAnyCells<int16_t, 3>)
PRIM_BIND_BASELINE(PrimResizeShiftSuperEdge16sC4, AverageAnyCells<int16_t, 4>)
PRIM_BIND_BASELINE(PrimResizeShiftSuperEdge32fC1, AverageAnyCells<float, 1>)
PRIM_BIND_BASELINE(PrimResizeShiftSuperEdge32fC3, AverageAnyCells<float, 3>)
PRIM_BIND_BASELINE(PrimResizeShiftSuperEdge32fC4, AverageAnyCells<float, 4>)

PRIM_BIND_BASELINE(PrimResizeShiftReplicateEdgesC1, ReplicateEdges<1>)
PRIM_BIND_BASELINE(PrimResizeShiftReplicateEdgesC3, ReplicateEdges<3>)
PRIM_BIND_BASELINE(PrimResizeShiftReplicateEdgesC4, ReplicateEdges<4>)

} // namespace orva

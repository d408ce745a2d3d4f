// These average whole blocks of floats, 2, 4, 8 or 16 samples wide and tall: the super-sampling of one-channel float
// images where no block leaves the source. They round less often than the general way, and each in its own order.
#include "primitives/dispatch/bind.h"
#include "primitives/dispatch/numbers.h"
#include "primitives/resize16s/four_floats.h"
#include "primitives/resize16s/names.h"

namespace orva {

using namespace resize;

namespace {

// Calls meanOf(first sample of the block, its column in the result) for every block.
template <int width, int height, class MeanOf>
void ForEachBlock(const BlockJob& job, MeanOf meanOf) {
  for (int y = 0; y < job.height; ++y) {
    const float* block = RowAt(job.src, job.srcStep, std::ptrdiff_t{height} * y);
    float* dst = RowAt(job.dst, job.dstStep, y);
    for (int x = 0; x < job.width; ++x, block += width) dst[x] = meanOf(block, x);
  }
}

// Columns are summed in double precision and rounded, then the sums of the columns likewise.
template <int width, int height>
void AverageRectangles(const BlockJob& job) {
  ForEachBlock<width, height>(job, [&job](const float* block, int) {
    double sum = 0;
    for (int x = 0; x < width; ++x) {
      double column = 0;
      for (int y = 0; y < height; ++y) column += RowAt(block, job.srcStep, y)[x];
      sum += InSingle(column);
    }
    return static_cast<float>(sum * job.scale);
  });
}

// ---- Square blocks at the vector levels: single precision in four lanes ---------------------------------------------

template <int size>
float SumOfSquare(const float* block, int step) {
  const auto fourColumns = [&](int x) {
    FourFloats sums = AsFourFloats(block + x);
    for (int y = 1; y < size; ++y) sums += AsFourFloats(RowAt(block, step, y) + x);
    return sums;
  };
  if constexpr (size == 2)
    return (block[0] + RowAt(block, step, 1)[0]) + (block[1] + RowAt(block, step, 1)[1]);
  else if constexpr (size == 4)
    return AddLanesCrosswise(fourColumns(0));
  else if constexpr (size == 8)
    return AddLanesCrosswise(fourColumns(0) + fourColumns(4));
  else
    return AddLanesCrosswise((fourColumns(0) + fourColumns(4)) + (fourColumns(8) + fourColumns(12)));
}

// Blocks of 4 x 4 are taken two at a time, and then add their rows in pairs; from SSE3 on their lanes as well.
template <bool fromSse3>
float SumOfPairedSquare(const float* block, int step) {
  const auto row = [&](int y) { return AsFourFloats(RowAt(block, step, y)); };
  const FourFloats columns = (row(0) + row(1)) + (row(2) + row(3));
  return fromSse3 ? AddLanesInPairs(columns) : AddLanesCrosswise(columns);
}

// The mean takes the exact scale, not the job's.
template <int size, bool fromSse3>
void AverageSquares(const BlockJob& job) {
  const int paired = size == 4 ? job.width & ~1 : 0;
  ForEachBlock<size, size>(job, [&](const float* block, int x) {
    const float sum =
        x < paired ? SumOfPairedSquare<fromSse3>(block, job.srcStep) : SumOfSquare<size>(block, job.srcStep);
    return sum * (1.0f / (size * size));
  });
}

template <int size, PrimLevel level>
constexpr auto squaresAt = level == PrimLevel::Generic ? AverageRectangles<size, size>
                                                       : AverageSquares<size, size == 4 && level >= PrimLevel::Sse3>;

} // namespace

PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC1X2Y2, squaresAt<2, level>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC1X2Y4, AverageRectangles<2, 4>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC1X2Y8, AverageRectangles<2, 8>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC1X2Y16, AverageRectangles<2, 16>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC1X4Y2, AverageRectangles<4, 2>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC1X4Y4, squaresAt<4, level>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC1X4Y8, AverageRectangles<4, 8>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC1X4Y16, AverageRectangles<4, 16>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC1X8Y2, AverageRectangles<8, 2>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC1X8Y4, AverageRectangles<8, 4>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC1X8Y8, squaresAt<8, level>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC1X8Y16, AverageRectangles<8, 16>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC1X16Y2, AverageRectangles<16, 2>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC1X16Y4, AverageRectangles<16, 4>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC1X16Y8, AverageRectangles<16, 8>)
PRIM_BIND_BASELINE(PrimResizeShiftSuper32fC1X16Y16, squaresAt<16, level>)

} // namespace orva

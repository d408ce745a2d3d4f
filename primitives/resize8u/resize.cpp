// This resizes 8-bit images with one, three or four channels.
#include "primitives/dispatch/bind.h"
#include "primitives/resize8u/call.h"
#include "primitives/resize8u/lanczos_weights.h"
#include "primitives/resize8u/window.h"

namespace orva {

using namespace resize;

namespace {

// For position i this holds one offset and the six weights that start at lanczosTaps * i. The same
// type serves rows and columns, which differ only in the stride.
struct LanczosTables : AxisTables<float> {
  LanczosTables(PrimLevel level, const Axis& axis, int stride) : AxisTables(axis, lanczosTaps) {
    // A failed allocation is not reported here. The object stays false, and RunRows turns that
    // into PrimNoMemory before any table is read.
    if (!*this) return;
    ForEachPosition(axis, [&, weigh = PrimResizeLanczosWeights[level]](std::ptrdiff_t i, double position, int index) {
      // The difference is taken in double precision and only then narrowed, so a large position
      // doesn't cost the fraction its low bits. Position 5.25 with index 5 gives 0.25.
      const float fraction = static_cast<float>(position - index);
      // Rows pass a stride of 1 and get row numbers. Columns pass the channels and get sample
      // offsets: index 5 of three channels becomes 15.
      offsets[i] = index * stride;
      weigh(&fraction, 1, weights + lanczosTaps * i);
    });
  }
};

// Runs a row loop on the tables of a call whose sizes have been fitted.
template <class Weight, class Value>
int RunRows(void (*rowLoop)(const RowJob<uint8_t, Weight, Value>&), int taps, const ResizeCall& call, int channels,
            const AxisTables<Weight>& rows, const AxisTables<Weight>& columns) {
  // The window has one row of filtered values for each tap. The product is formed in 64 bits,
  // since in an int it could overflow for wide rows.
  const Scratch<Value> window(int64_t{taps} * call.dstWidth * channels);
  // The callers build both tables within the call itself, so this one test covers their
  // allocations as well as that of the window, before anything is written.
  if (!rows || !columns || !window) return PrimNoMemory;
  // The edges are counted from the region's first pixel: a region that starts at x = 10 has its
  // left edge at -10.
  const ImageEdges edges{-call.x, -call.y, Columns(call).LastOfImage(), Rows(call).LastOfImage()};
  // The channels are given twice, as stride and as count, because every sample of a pixel is
  // resized here.
  rowLoop({Region(call, channels), call.srcStep, call.dst, call.dstStep, call.dstWidth, call.dstHeight, channels,
           channels, rows.offsets, columns.offsets, rows.weights, columns.weights, window, edges});
  return PrimOk;
}

// The tables are temporaries of each RunRows call. They live until it returns, so the pointers in
// the job hold for the whole row loop.
int Interpolate(PrimLevel level, const ResizeCall& call, int channels, int interpolation) {
  const bool single = channels == 1;
  switch (interpolation) {
    case PrimNearest:
      return RunRows(ByChannels(channels, PrimResizeRowsNearest8uC1[level], PrimResizeRowsNearest8uC3[level],
                                PrimResizeRowsNearest8uC4[level]),
                     0, call, channels, NearestTables(Rows(call), 1), NearestTables(Columns(call), channels));
    case PrimLinear:
      return RunRows((single ? PrimResizeRowsLinear8uC1 : PrimResizeRowsLinear8uCn)[level], 2, call, channels,
                     LinearRowTables(Rows(call)), LinearColumnTables(Columns(call), channels));
    case PrimCubic:
      return RunRows((single ? PrimResizeRowsCubic8uC1 : PrimResizeRowsCubic8uCn)[level], 4, call, channels,
                     CubicTables(Rows(call), 1), CubicTables(Columns(call), channels));
    // Main lets only four interpolations through and Demote returns no others, so what is left
    // here is Lanczos.
    default:
      return RunRows((single ? PrimResizeRowsLanczos8uC1 : PrimResizeRowsLanczos8uCn)[level], lanczosTaps, call,
                     channels, LanczosTables(level, Rows(call), 1), LanczosTables(level, Columns(call), channels));
  }
}

// Small images don't have the taps of the longer filters.
int Demote(int interpolation, int smallerSide) {
  // The steps build on each other and must keep this order: with a smaller side of 3, Lanczos
  // first becomes cubic and then linear. With 7 it stops at cubic.
  if (smallerSide < 8 && interpolation == PrimLanczos) interpolation = PrimCubic;
  if (smallerSide < 4 && interpolation == PrimCubic) interpolation = PrimLinear;
  return smallerSide < 2 ? PrimNearest : interpolation;
}

// The order of the checks decides which status a call with several errors gets. The sizes must be
// fitted before the row length is judged and the tables are made.
int Main(PrimLevel level, ResizeCall call, int channels, int interpolation) {
  if (const int status = CheckImages(call)) return status;
  if (!HasFactors(call)) return PrimBadFactor;
  if (interpolation != PrimNearest && interpolation != PrimLinear && interpolation != PrimCubic &&
      interpolation != PrimLanczos)
    return PrimBadInterpolation;
  if (const int status = FitSizes(call, 1)) return status;
  if (RowsAreTooLong(call, channels)) return PrimNoMemory;
  // It is the whole image that must have the taps, not the region, as filters may read beyond the
  // region's edges.
  return Interpolate(level, call, channels, Demote(interpolation, std::min(call.srcWidth, call.srcHeight)));
}

// Resize has already ruled out enlarging, but this function is also bound as an entry of its own
// and so checks again.
int SuperMain(PrimLevel level, ResizeCall call, int channels) {
  if (const int status = CheckImages(call)) return status;
  if (!HasFactors(call) || Enlarges(call)) return PrimBadFactor;
  if (const int status = FitSizes(call, 1)) return status;
  if (RowsAreTooLong(call, channels)) return PrimNoMemory;
  const auto average =
      ByChannels(channels, PrimResizeSuper8uC1[level], PrimResizeSuper8uC3[level], PrimResizeSuper8uC4[level]);
  return average(SuperJobOf(call, Region(call, channels), Columns(call), channels));
}

template <int channels>
int Resize(PrimLevel level, const uint8_t* src, int srcWidth, int srcHeight, int srcStep, int roiX, int roiY,
           int roiWidth, int roiHeight, uint8_t* dst, int dstStep, int dstWidth, int dstHeight, double xFactor,
           double yFactor, int interpolation) {
  const ResizeCall call{src,       srcWidth, srcHeight, srcStep,  roiX,      roiY,    roiWidth,
                        roiHeight, dst,      dstStep,   dstWidth, dstHeight, xFactor, yFactor};
  // Super-sampling that would enlarge goes to Main, which knows no such interpolation and returns
  // PrimBadInterpolation once images and factors have passed.
  if (interpolation == PrimSuperSampling && !Enlarges(call)) return PrimResizeSuperMain[level](call, channels);
  return PrimResizeMain[level](call, channels, interpolation);
}

} // namespace

PRIM_BIND_BASELINE(PrimResizeMain, WithLevel<level, Main>)
PRIM_BIND_BASELINE(PrimResizeSuperMain, WithLevel<level, SuperMain>)
PRIM_BIND_BASELINE(PrimResize8uC1, WithLevel<level, Resize<1>>)
PRIM_BIND_BASELINE(PrimResize8uC3, WithLevel<level, Resize<3>>)
PRIM_BIND_BASELINE(PrimResize8uC4, WithLevel<level, Resize<4>>)

} // namespace orva

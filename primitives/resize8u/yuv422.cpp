// This resizes packed 4:2:2 images, bytes Y Cb Y Cr. Luma is resized by pixels and chroma by pairs of them, each along
// its own axis; otherwise a row is filtered like any other row of bytes.
#include "primitives/dispatch/bind.h"
#include "primitives/resize8u/call.h"
#include "primitives/resize8u/window.h"

namespace orva {

using namespace resize;

namespace {

constexpr int pixelBytes = 2, pairBytes = 4;

Axis Pairs(const ResizeCall& call) {
  return {call.x / 2, call.width / 2, call.srcWidth / 2, call.xFactor, call.dstWidth / 2};
}

void NearestRows(const RowJob<uint8_t>& job, const PairColumns<float>& columns) {
  for (int y = 0; y < job.height; ++y) {
    const uint8_t* src = RowAt(job.src, job.srcStep, job.rows[y]);
    uint8_t* __restrict dst = RowAt(job.dst, job.dstStep, y);
    for (int pair = 0; pair < job.width; ++pair)
      for (int byte = 0; byte < pairBytes; ++byte) *dst++ = src[PairSample(columns, pairBytes * pair + byte).offset];
  }
}

template <class ColumnTables, class Weight, class Value>
int RunRows(void (*rowLoop)(const RowJob<uint8_t, Weight, Value>&, const PairColumns<Weight>&), int taps,
            const ResizeCall& call, const AxisTables<Weight>& rows) {
  const ColumnTables luma(Columns(call), pixelBytes), chroma(Pairs(call), pairBytes);
  const Scratch<Value> window(int64_t{taps} * call.dstWidth * pixelBytes);
  if (!rows || !luma || !chroma || !window) return PrimNoMemory;
  rowLoop({Region(call, pixelBytes), call.srcStep, call.dst, call.dstStep, call.dstWidth / 2, call.dstHeight, pairBytes,
           pairBytes, rows.offsets, nullptr, rows.weights, nullptr, window},
          {luma.offsets, chroma.offsets, luma.weights, chroma.weights});
  return PrimOk;
}

int Interpolate(PrimLevel level, const ResizeCall& call, int interpolation) {
  const int smallerSide = std::min(call.srcWidth / 2, call.srcHeight); // size of the chroma
  if (interpolation == PrimNearest || smallerSide < 2)
    return RunRows<NearestTables>(NearestRows, 0, call, NearestTables(Rows(call), 1));
  if (interpolation == PrimLinear || smallerSide < 4)
    return RunRows<LinearColumnTables>(PrimResizeYCbCr422LinearRows_8u[level], 2, call, LinearRowTables(Rows(call)));
  return RunRows<CubicTables>(PrimResizeYCbCr422CubicRows_8u[level], 4, call, CubicTables(Rows(call), 1));
}

int Resize(PrimLevel level, const uint8_t* src, int srcWidth, int srcHeight, int srcStep, int roiX, int roiY,
           int roiWidth, int roiHeight, uint8_t* dst, int dstStep, int dstWidth, int dstHeight, double xFactor,
           double yFactor, int interpolation) {
  ResizeCall call{src,       srcWidth, srcHeight, srcStep,  roiX,      roiY,    roiWidth,
                  roiHeight, dst,      dstStep,   dstWidth, dstHeight, xFactor, yFactor};
  if (const int status = CheckImages(call)) return status;
  if (srcWidth % 2 || roiWidth % 2 || roiX % 2 || dstWidth < 2) return PrimBadSize;
  if (!HasFactors(call)) return PrimBadFactor;
  if (interpolation != PrimNearest && interpolation != PrimLinear && interpolation != PrimCubic &&
      interpolation != PrimSuperSampling)
    return PrimBadInterpolation;
  if (const int status = FitSizes(call, 2)) return status;
  if (interpolation == PrimSuperSampling && Enlarges(call)) return PrimBadFactor;
  if (RowsAreTooLong(call, pixelBytes)) return PrimNoMemory;
  call.dstWidth &= ~1;
  if (interpolation != PrimSuperSampling) return PrimResizeYCbCr422Interp_8u[level](call, interpolation);
  return PrimResizeYCbCr422Super_8u[level](SuperJobOf(call, Region(call, pixelBytes), Pairs(call), pairBytes));
}

} // namespace

PRIM_BIND_BASELINE(PrimResizeYCbCr422Interp_8u, WithLevel<level, Interpolate>)
PRIM_BIND_BASELINE(PrimResizeYCbCr422_8u, WithLevel<level, Resize>)

} // namespace orva

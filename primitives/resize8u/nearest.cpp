// For nearest neighbor every destination pixel is a copy.
#include <cstring>

#include "primitives/dispatch/bind.h"
#include "primitives/dispatch/image.h"
#include "primitives/resize8u/names.h"

namespace orva {

namespace {

// Offsets count samples, not pixels: pixel 5 of a C3 row has the offset 15, which is added to src
// as it stands.
template <class Sample, int channels>
void CopyPixels(const Sample* src, const int* columns, Sample* dst, int count, int stride) {
  // Only three channels can stand in pixels of another size. For one and four channels the step
  // becomes a constant of the template.
  if (channels != 3) stride = channels;
#pragma GCC unroll 4
  // Where three channels have a stride of 4, the fourth destination sample is stepped over and
  // keeps its old value.
  for (int x = 0; x < count; ++x, dst += stride) std::memcpy(dst, src + columns[x], channels * sizeof(Sample));
}

// No row is filtered here, so no window is needed: rows[y] leads straight to the source row, and
// one that serves several destination rows is copied afresh for each.
template <class Sample, int channels>
void NearestRows(const RowJob<Sample>& job) {
  for (int y = 0; y < job.height; ++y)
    CopyPixels<Sample, channels>(RowAt(job.src, job.srcStep, job.rows[y]), job.columns, RowAt(job.dst, job.dstStep, y),
                                 job.width, job.stride);
}

} // namespace

PRIM_BIND_BASELINE(PrimResizeRowsNearest8uC1, NearestRows<uint8_t, 1>)
PRIM_BIND_BASELINE(PrimResizeRowsNearest8uC3, NearestRows<uint8_t, 3>)
PRIM_BIND_BASELINE(PrimResizeRowsNearest8uC4, NearestRows<uint8_t, 4>)
PRIM_BIND_BASELINE(PrimResizeRowsNearest16uC1, NearestRows<uint16_t, 1>)
PRIM_BIND_BASELINE(PrimResizeRowsNearest16uC3, NearestRows<uint16_t, 3>)
PRIM_BIND_BASELINE(PrimResizeRowsNearest16uC4, NearestRows<uint16_t, 4>)
PRIM_BIND_BASELINE(PrimResizeRowsNearest32fC1, NearestRows<float, 1>)
PRIM_BIND_BASELINE(PrimResizeRowsNearest32fC3, NearestRows<float, 3>)
PRIM_BIND_BASELINE(PrimResizeRowsNearest32fC4, NearestRows<float, 4>)

} // namespace orva

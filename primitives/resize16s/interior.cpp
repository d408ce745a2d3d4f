// This is the row loop for the interior of a cubic or Lanczos resize, and the choice of the passes that it runs.
#include "primitives/dispatch/bind.h"
#include "primitives/resize16s/names.h"
#include "primitives/resize8u/lanczos_weights.h"
#include "primitives/resize8u/window.h"

namespace orva {

using namespace resize;

namespace {

// The members refer to the tables of a pass for all levels rather than to one function, so a set
// can be a compile-time constant while the level is still picked in the call.
template <class Sample>
struct Passes {
  const PrimAcross<Sample>& acrossC1;
  const PrimAcross<Sample>& acrossC3;
  const PrimAcross<Sample>& acrossC4;
  // One pass between rows serves all channel counts, as it sees a row merely as a run of floats.
  // Only pixels whose fourth sample must survive need the other.
  const PrimFilterDown<Sample>& down;
  const PrimFilterDown<Sample>& downAC4;
};

// All families name their passes alike.
#define PASSES(family, type)                                                                    \
  {                                                                                             \
    family##Horz##type##C1, family##Horz##type##C3, family##Horz##type##C4, family##Vert##type, \
        family##Vert##type##AC4                                                                 \
  }

// The macro fills the fields by position, so its order must be that of `Passes`. The three passes
// along the row share a type, and swapping two of them would still compile. Here the first field
// of `cubic8u` is `PrimResizeShiftCubicHorz8uC1`.
constexpr Passes<uint8_t> cubic8u PASSES(PrimResizeShiftCubic, 8u), lanczos8u PASSES(PrimResizeLanczos, 8u);
constexpr Passes<uint16_t> cubic16u PASSES(PrimResizeShiftCubic, 16u), lanczos16u PASSES(PrimResizeLanczos, 16u);
constexpr Passes<int16_t> cubic16s PASSES(PrimResizeShiftCubic, 16s), lanczos16s PASSES(PrimResizeLanczos, 16s);
constexpr Passes<float> cubic32f PASSES(PrimResizeShiftCubic, 32f), lanczos32f PASSES(PrimResizeLanczos, 32f);

// `taps` and `passes` must belong to the same filter; nothing checks this, and a mismatch would
// step through the row weights at the wrong pace.
template <class Sample, int taps, const Passes<Sample>& passes>
void FilterInterior(PrimLevel level, const RowJob<Sample>& job) {
  // The passes are looked up once, ahead of the row loop. An image that keeps its fourth sample
  // has 3 channels at a stride of 4, and so takes the three-channel pass here and the AC4 one
  // below.
  const auto across = ByChannels(job.channels, passes.acrossC1[level], passes.acrossC3[level], passes.acrossC4[level]);
  const auto down = KeepsFourth(job) ? passes.downAC4[level] : passes.down[level];
  // A row in the window holds only the resized channels: 100 pixels with 3 of 4 channels take 300
  // floats. Widening the width first keeps the product out of int.
  ForEachWindow<taps>(
      job.height, job.rows, 0, INT_MAX, job.window, std::ptrdiff_t{job.width} * job.channels,
      [&](int y, float* out) {
        // Here `y` is a source line, and the column offsets count from the start of that line, so
        // `src` stays at the first pixel of the whole image even though the border columns are
        // left out.
        across(RowAt(job.src, job.srcStep, y), job.width, job.stride, job.columns, job.columnWeights, out);
      },
      [&](std::ptrdiff_t y, const float* const* rows) {
        // Here `y` counts destination rows from the first one inside the border, where both `dst`
        // and the row weights begin. With six taps, row 2 uses weights 12 to 17.
        down(RowAt(job.dst, job.dstStep, y), DownCount(job), job.rowWeights + taps * y, rows);
      });
}

} // namespace

// The C1 name and the general one bind the same function, since the channels are told apart at run
// time. The level is handed on so that the row loop runs passes of its own level.
PRIM_BIND_BASELINE(PrimResizeShiftCubicInterior8uC1, WithLevel<level, FilterInterior<uint8_t, shiftCubicTaps, cubic8u>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicInterior8u, WithLevel<level, FilterInterior<uint8_t, shiftCubicTaps, cubic8u>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicInterior16uC1,
                   WithLevel<level, FilterInterior<uint16_t, shiftCubicTaps, cubic16u>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicInterior16u,
                   WithLevel<level, FilterInterior<uint16_t, shiftCubicTaps, cubic16u>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicInterior16sC1,
                   WithLevel<level, FilterInterior<int16_t, shiftCubicTaps, cubic16s>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicInterior16s, WithLevel<level, FilterInterior<int16_t, shiftCubicTaps, cubic16s>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicInterior32fC1, WithLevel<level, FilterInterior<float, shiftCubicTaps, cubic32f>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicInterior32f, WithLevel<level, FilterInterior<float, shiftCubicTaps, cubic32f>>)

PRIM_BIND_BASELINE(PrimResizeShiftLanczosInterior8uC1,
                   WithLevel<level, FilterInterior<uint8_t, lanczosTaps, lanczos8u>>)
PRIM_BIND_BASELINE(PrimResizeShiftLanczosInterior8u, WithLevel<level, FilterInterior<uint8_t, lanczosTaps, lanczos8u>>)
PRIM_BIND_BASELINE(PrimResizeShiftLanczosInterior16uC1,
                   WithLevel<level, FilterInterior<uint16_t, lanczosTaps, lanczos16u>>)
PRIM_BIND_BASELINE(PrimResizeShiftLanczosInterior16u,
                   WithLevel<level, FilterInterior<uint16_t, lanczosTaps, lanczos16u>>)
PRIM_BIND_BASELINE(PrimResizeShiftLanczosInterior16sC1,
                   WithLevel<level, FilterInterior<int16_t, lanczosTaps, lanczos16s>>)
PRIM_BIND_BASELINE(PrimResizeShiftLanczosInterior16s,
                   WithLevel<level, FilterInterior<int16_t, lanczosTaps, lanczos16s>>)
PRIM_BIND_BASELINE(PrimResizeShiftLanczosInterior32fC1,
                   WithLevel<level, FilterInterior<float, lanczosTaps, lanczos32f>>)
PRIM_BIND_BASELINE(PrimResizeShiftLanczosInterior32f, WithLevel<level, FilterInterior<float, lanczosTaps, lanczos32f>>)

} // namespace orva

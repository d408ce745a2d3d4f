// This has the entry of the shifted resize and its main pass.
#include "primitives/dispatch/bind.h"
#include "primitives/prim.h"
#include "primitives/resize16s/names.h"
#include "primitives/resize16s/tables.h"
#include "primitives/resize8u/lanczos_weights.h"
#include "primitives/resize8u/window.h"

namespace orva {

using namespace resize;

namespace {

// ---- The kernels of each sample type --------------------------------------------------------------------------------

// A kernel has a form for one, for three and for four channels.
template <class Entry>
struct Forms {
  // A family with two names leaves `four` out, so its second name serves three and four channels
  // alike. The members are references to the global entries, so the constant tables below can be
  // built without reading any kernel; `For` reads them at the call.
  const Entry &one, &three, &four = three;

  auto For(int channels, PrimLevel level) const { return ByChannels(channels, one[level], three[level], four[level]); }
};

// Nearest neighbor only copies, so signed samples go as unsigned ones.
template <class Sample>
using Copied = std::conditional_t<std::is_same_v<Sample, int16_t>, uint16_t, Sample>;

// The two halves of a filtered resize. `border` runs on the whole job, `interior` on what
// job.Interior makes of it.
template <class Sample>
struct FilterKernels {
  Forms<PrimFilterBorder<Sample>> border;
  Forms<PrimRows<Sample>> interior;
};

// KERNELS fills this by position, so the order of the members here and of the braces there must
// change together.
template <class Sample>
struct Kernels {
  // For int16_t these are the entries for 16u, which is why KERNELS takes a second type.
  Forms<PrimRows<Copied<Sample>>> nearest;
  Forms<PrimLinearBorder<Sample>> linearBorder;
  Forms<PrimLinearRows<Sample>> linearInterior;
  FilterKernels<Sample> cubic, lanczos;
  Forms<PrimShiftSuper<Sample>> wholeCells, anyCells;
};

// clang-format off
#define KERNELS(type, copiedType)                                                                                  \
  {{PrimResizeRowsNearest##copiedType##C1, PrimResizeRowsNearest##copiedType##C3,                                  \
    PrimResizeRowsNearest##copiedType##C4},                                                                        \
   {PrimResizeShiftLinearBorder##type##C1, PrimResizeShiftLinearBorder##type},                                     \
   {PrimResizeRowsLinear##type##C1, PrimResizeRowsLinear##type##Cn},                                               \
   {{PrimResizeShiftCubicBorder##type##C1, PrimResizeShiftCubicBorder##type},                                      \
    {PrimResizeShiftCubicInterior##type##C1, PrimResizeShiftCubicInterior##type}},                                 \
   {{PrimResizeShiftLanczosBorder##type##C1, PrimResizeShiftLanczosBorder##type},                                  \
    {PrimResizeShiftLanczosInterior##type##C1, PrimResizeShiftLanczosInterior##type}},                             \
   {PrimResizeShiftSuper##type##C1, PrimResizeShiftSuper##type##C3, PrimResizeShiftSuper##type##C4},               \
   {PrimResizeShiftSuperEdge##type##C1, PrimResizeShiftSuperEdge##type##C3, PrimResizeShiftSuperEdge##type##C4}}
// clang-format on

constexpr Kernels<uint8_t> kernels8u KERNELS(8u, 8u);
constexpr Kernels<uint16_t> kernels16u KERNELS(16u, 16u);
constexpr Kernels<int16_t> kernels16s KERNELS(16s, 16u);
constexpr Kernels<float> kernels32f KERNELS(32f, 32f);

// ---- One image or plane ---------------------------------------------------------------------------------------------

template <class Sample>
struct Resizer {
  PrimLevel level;
  const Kernels<Sample>& kernels;
  // `dst` already points at the first pixel to write, so kernels count destination pixels from 0,
  // while the axes keep `first` to find the source.
  ShiftImages<Sample> images;
  ShiftAxis columns, rows;
  // Blocks are taken one after another and never given back, so a resizer is good for one run.
  WorkBlocks work;

  // The four cubic kinds share their kernels and differ just in the function that makes the
  // weights. `areaFactor` matters to super-sampling alone.
  void Run(int interpolation, double areaFactor) {
    switch (interpolation) {
      case PrimNearest:
        return Nearest();
      case PrimLinear:
        return Linear();
      case PrimCubic:
        return Filter<shiftCubicTaps>(PrimResizeShiftCubicWeightsLagrange, kernels.cubic);
      case PrimCubicBSpline:
        return Filter<shiftCubicTaps>(PrimResizeShiftCubicWeightsBSpline, kernels.cubic);
      case PrimCubicCatmullRom:
        return Filter<shiftCubicTaps>(PrimResizeShiftCubicWeightsCatmullRom, kernels.cubic);
      case PrimCubicB05C03:
        return Filter<shiftCubicTaps>(PrimResizeShiftCubicWeightsB05C03, kernels.cubic);
      case PrimLanczos:
        return Filter<lanczosTaps>(PrimResizeLanczosWeights, kernels.lanczos);
      case PrimSuperSampling:
        return SuperSample(areaFactor);
    }
  }

  // Positions are clamped to the source, so there is no border to treat apart. The column table
  // holds offsets in samples, the row table plain row numbers.
  void Nearest() {
    int *columnAt = work.Take<int>(columns.count), *rowAt = work.Take<int>(rows.count);
    // The vector levels add the offset first in whole groups of four columns. It shows only right on a pixel boundary.
    const int grouped = level == PrimLevel::Generic ? 0 : columns.count / 4 * 4;
    // With 10 columns at a vector level, columns 0 to 7 add the offset first and 8 and 9 take off
    // the tolerance first. For a ratio of 2 without an offset, column 1 has its middle at 3, where
    // source pixels 2 and 3 meet; the tolerance makes it 2, and a stride of 3 stores 6.
    for (int x = 0; x < columns.count; ++x) columnAt[x] = columns.Nearest(x, x < grouped) * images.stride;
    for (int y = 0; y < rows.count; ++y) rowAt[y] = rows.Nearest(y, false);
    kernels.nearest.For(images.channels,
                        level)({reinterpret_cast<const Copied<Sample>*>(images.src), images.srcStep,
                                reinterpret_cast<Copied<Sample>*>(images.dst), images.dstStep, columns.count,
                                rows.count, images.stride, images.channels, rowAt, columnAt});
  }

  // Making the job takes its tables from `work`. The window for the interior's rows is taken only
  // if there is an interior.
  void Linear() {
    const auto job = MakeLinearJob(level, images, columns, rows, work);
    kernels.linearBorder.For(images.channels, level)(job);
    if (job.HasInterior())
      kernels.linearInterior.For(images.channels, level)(job.Interior(Window<LinearValue<Sample>>(2)));
  }

  // `weights` is called through the job's construction, once the level has picked its kernel;
  // `taps` must suit both the weights and the kernels in `filter`.
  template <int taps>
  void Filter(const PrimTapWeights& weights, const FilterKernels<Sample>& filter) {
    const auto job = MakeFilterJob<taps>(images, columns, rows, weights[level], work);
    filter.border.For(images.channels, level)(job);
    if (job.HasInterior()) filter.interior.For(images.channels, level)(job.Interior(Window<float>(taps)));
  }

  void SuperSample(double areaFactor) const {
    const AreaJob<Sample> job{images, columns.Areas(), rows.Areas(), areaFactor};
    // Both directions must be whole for the faster choice of cells. With a ratio of 2, no offset
    // and a first column of 3, the cells begin at 6 and are whole; an offset of 0.5 moves them to
    // 6.5, which leaves a lead of 0.5 and needs `anyCells`.
    const bool whole = job.columns.IsWhole() && job.rows.IsWhole();
    (whole ? kernels.wholeCells : kernels.anyCells).For(images.channels, level)(job);
  }

  template <class Value>
  Value* Window(int taps) {
    // This is room for `taps` rows of the result's width: 4 taps, 100 columns and 3 channels make
    // 1200 values. The product is formed in 64 bits so that it can't overflow an int.
    return work.Take<Value>(int64_t{taps} * columns.count * images.channels);
  }
};

// ---- The main pass and the entry ------------------------------------------------------------------------------------

int ShiftMain(PrimLevel level, const void* src, int srcWidth, int srcHeight, int srcStep, void* dst, int dstStep,
              int dstX, int dstY, int width, int height, double xRatio, double yRatio, double xOffset, double yOffset,
              double areaFactor, int interpolation, void* buffer, int stride, int channels, int sampleType,
              bool planar) {
  // The sizes are those of the whole source image. The source region has done its part in choosing
  // the destination pixels, so taps may lie outside it.
  const ShiftAxis columns{dstX, width, srcWidth, xRatio, xOffset}, rows{dstY, height, srcHeight, yRatio, yOffset};
  const auto resize = [&]<class Sample>(const Kernels<Sample>& kernels) {
    // Planes are resized one by one as images of one channel, with a stride of 1.
    for (int plane = 0; plane < (planar ? channels : 1); ++plane) {
      ShiftImages<Sample> images{static_cast<const Sample*>(planar ? static_cast<const void* const*>(src)[plane] : src),
                                 static_cast<Sample*>(planar ? static_cast<void* const*>(dst)[plane] : dst),
                                 srcStep,
                                 dstStep,
                                 planar ? 1 : stride,
                                 planar ? 1 : channels};
      // The axes already count from dstX and dstY, so this moves just the place of writing. With
      // dstX = 5 and a ratio of 2, the nearest column for index 0 is source pixel 10, and it lands
      // in column 5.
      images.dst = images.Result(dstX, dstY);
      // Each plane starts again at the beginning of the buffer and makes its tables anew, so
      // planes need no more memory than one image of one channel.
      Resizer<Sample>{level, kernels, images, columns, rows, WorkBlocks(buffer)}.Run(interpolation, areaFactor);
    }
  };
  // The table passed here sets `Sample` for the whole pass. An unknown type matches none of these,
  // and the result is still PrimOk.
  if (sampleType == PrimSamples8u) resize(kernels8u);
  if (sampleType == PrimSamples16u) resize(kernels16u);
  if (sampleType == PrimSamples16s) resize(kernels16s);
  if (sampleType == PrimSamples32f) resize(kernels32f);
  return PrimOk;
}

int ResizeShift(PrimLevel level, const int16_t* src, int srcWidth, int srcHeight, int srcStep, int srcX, int srcY,
                int srcRoiWidth, int srcRoiHeight, int16_t* dst, int dstStep, int dstX, int dstY, int dstRoiWidth,
                int dstRoiHeight, double xFactor, double yFactor, double xShift, double yShift, int interpolation,
                uint8_t* buffer) {
  ResizeShiftPlan plan;
  const int status = PlanShift(src, srcWidth, srcHeight, {srcX, srcY, srcRoiWidth, srcRoiHeight}, dst,
                               {dstX, dstY, dstRoiWidth, dstRoiHeight}, xFactor, yFactor, xShift, yShift, interpolation,
                               buffer, &plan);
  // The plan is not filled in this case, and the destination has not been touched.
  if (status != PrimOk) return status;
  ShiftMain(level, src, srcWidth, srcHeight, srcStep, dst, dstStep, plan.dstX, plan.dstY, plan.width, plan.height,
            plan.xRatio, plan.yRatio, plan.xOffset, plan.yOffset, plan.areaFactor, plan.interpolation, buffer, 1, 1,
            PrimSamples16s, false);
  // The rim comes last because its pixels are computed from the whole pixels beside them, which
  // must have their final values. The plan refuses both flags together, so one kernel is enough.
  if (plan.blendEdges || plan.fadeEdges) {
    const PrimShiftRim& fillRim = plan.blendEdges ? PrimResizeShiftEdgeBlend : PrimResizeShiftEdgeScale;
    // The edges stay in destination coordinates although the pointer has moved, as the rim uses
    // just their distance to the nearest whole pixel. An edgeLeft of 2.25 makes column 3 the first
    // whole one and covers 0.75 of column 2. Beside a 100, a 20 there becomes 80 when blended and
    // 75 when faded.
    fillRim[level](RowAt(dst, dstStep, plan.dstY) + plan.dstX, dstStep, plan.width, plan.height, plan.edgeLeft,
                   plan.edgeRight, plan.edgeTop, plan.edgeBottom);
  }
  return PrimOk;
}

} // namespace

// The first two functions do the same at every level and take none; the other two get it as their
// first argument and pass it down to the kernels.
PRIM_BIND_BASELINE(PrimResizeShiftGetBufferSize, ShiftBufferSize)
PRIM_BIND_BASELINE(PrimResizeShiftCheck, PlanShift)
PRIM_BIND_BASELINE(PrimResizeShiftMain, WithLevel<level, ShiftMain>)
PRIM_BIND_BASELINE(PrimResizeShift16sC1, WithLevel<level, ResizeShift>)

} // namespace orva

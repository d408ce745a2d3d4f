// These filters of whole images are chosen by codes, and run as two passes over work rows.
#include "primitives/filters/names.h"

#include <climits>

#include "primitives/dispatch/bind.h"
#include "primitives/dispatch/scratch.h"
#include "primitives/prim.h"

namespace orva::filters {
namespace {

// One call's image, as the passes see it. The pointers are untyped, because the chosen driver
// alone knows the sample types; steps are in bytes. RunByCodes fills in `channels`, and SrcRow and
// Count are meaningless before that.
struct Job {
  const void* src;
  int srcStep;
  void* dst;
  int dstStep, width, height;
  int channels;

  // Returns row y of the source, from `reach` pixels left of the image.
  template <class Src>
  const Src* SrcRow(Index y, int reach) const {
    // The row is found in bytes, the reach is then taken off in samples. Row -1 with reach 1 and
    // three channels starts three samples left of the row above the image, so the caller's source
    // needs readable border pixels.
    return RowAt(static_cast<const Src*>(src), srcStep, y) - reach * channels;
  }
  template <class Dst>
  Dst* DstRow(Index y) const {
    return RowAt(static_cast<Dst*>(dst), dstStep, y);
  }
  // The passes count samples, not pixels.
  int Count() const { return width * channels; }
};

// Drives the 3x3 filters, the vertical pass first. One work row is enough, since nothing is
// carried from one image row to the next. The source must not be the destination: the step for row
// y + 1 starts reading at source row y, which has been overwritten by then.
template <class Src, class Work>
int Run(const Job& job, const PrimEntry<void(const Src*, Work*, int, int)>& vertical,
        const PrimEntry<void(const Work*, Src*, int)>& horizontal) {
  // The work row has one pixel more at either end, for the neighbours that the horizontal pass
  // needs. A width of 640 with three channels gives 1920 + 6 = 1926 samples.
  const int workCount = job.Count() + 2 * job.channels;
  const Scratch<Work> work(PaddedCount(workCount));
  if (!work) return PrimNoMemory;
  for (int y = 0; y < job.height; ++y) {
    // The vertical pass gets the address of the row above and the step, and finds the rows below
    // by itself.
    vertical(job.SrcRow<Src>(y - 1, 1), work, workCount, job.srcStep);
    horizontal(work, job.DstRow<Src>(y), job.Count());
  }
  return PrimOk;
}

// Each source row is weighed once. Its sums wait in rings: the outer one is needed for five rows, the inner for four,
// the middle for three.
template <class Src, class Work, class Dst>
int Run(const Job& job, const PrimEntry<void(const Src*, Work*, Work*, Work*, int)>& horizontal,
        const PrimEntry<void(const Work*, const Work*, const Work*, const Work*, const Work*, Dst*, int)>& vertical) {
  const Index rowLength = PaddedCount(job.Count());
  const Scratch<Work> rings((5 + 4 + 3) * rowLength);
  if (!rings) return PrimNoMemory;
  // The slot of a row is reused only when its sums are no longer needed. At row 5 the outer ring
  // overwrites slot 0, which held row 0 and was last read at row 4.
  const auto outer = [&](Index row) -> Work* { return rings + (row % 5) * rowLength; };
  // At row 4 the vertical pass reads slots 1 and 3, while slot 0 has just taken the sums of row 4.
  // With three slots, row 4 would overwrite row 1 before it is read.
  const auto inner = [&](Index row) -> Work* { return rings + (5 + row % 4) * rowLength; };
  // Only row - 2 is read, but the sums of the two rows after it are already stored, hence three
  // slots.
  const auto middle = [&](Index row) -> Work* { return rings + (5 + 4 + row % 3) * rowLength; };
  // The four extra rows are the two above and the two below the image. Even a height of 1 takes
  // five rounds, over source rows -2 to 2.
  for (Index row = 0; row < Index{job.height} + 4; ++row) { // 0 is two rows above the image
    horizontal(job.SrcRow<Src>(row - 2, 2), outer(row), inner(row), middle(row), job.Count());
    // The first four rounds only fill the rings; round 4 is the first with all five rows at hand.
    if (row < 4) continue;
    // The rows go in from top to bottom. Round 4 joins source rows -2 to 2 into destination row 0.
    // The outer pair shares one kind of sum and the inner pair another, which is why the
    // horizontal pass makes three kinds and not five.
    vertical(outer(row - 4), inner(row - 3), middle(row - 2), inner(row - 1), outer(row), job.DstRow<Dst>(row - 4),
             job.Count());
  }
  return PrimOk;
}

using Driver = int (*)(const Job&);
// Turns a pair of entries into a plain function pointer that fits the tables. The signatures of
// the two entries select the overload of Run and its sample types, so a pair that doesn't fit
// together fails to compile. The variant of each pass is still picked by primLevel at the call.
template <auto& firstPass, auto& secondPass>
constexpr Driver passes = [](const Job& job) { return Run(job, firstPass, secondPass); };

// The tables are ordered by type, then by layout: C1, C4, C3, AC4.
constexpr Driver gauss3x3[][4] = {{passes<PrimFilterGauss3x3Column8u16u, PrimFilterGauss3x3Row16u8uC1>,
                                   passes<PrimFilterGauss3x3Column8u16u, PrimFilterGauss3x3Row16u8uC4>,
                                   passes<PrimFilterGauss3x3Column8u16u, PrimFilterGauss3x3Row16u8uC3>,
                                   passes<PrimFilterGauss3x3Column8u16u, PrimFilterGauss3x3Row16u8uAC4>},
                                  {passes<PrimFilterGauss3x3Column16s32s, PrimFilterGauss3x3Row32s16sC1>,
                                   passes<PrimFilterGauss3x3Column16s32s, PrimFilterGauss3x3Row32s16sC4>,
                                   passes<PrimFilterGauss3x3Column16s32s, PrimFilterGauss3x3Row32s16sC3>,
                                   passes<PrimFilterGauss3x3Column16s32s, PrimFilterGauss3x3Row32s16sAC4>},
                                  {passes<PrimFilterGauss3x3Column32f, PrimFilterGauss3x3Row32fC1>,
                                   passes<PrimFilterGauss3x3Column32f, PrimFilterGauss3x3Row32fC4>,
                                   passes<PrimFilterGauss3x3Column32f, PrimFilterGauss3x3Row32fC3>,
                                   passes<PrimFilterGauss3x3Column32f, PrimFilterGauss3x3Row32fAC4>}};

// Here the horizontal pass comes first and depends on the number of channels, so AC4 shares that
// of C4. Only the vertical pass writes the destination, and so only there does AC4 need a variant
// of its own.
constexpr Driver gauss5x5[][4] = {{passes<PrimFilterGauss5x5Row8u16uC1, PrimFilterGauss5x5Column16u8u>,
                                   passes<PrimFilterGauss5x5Row8u16uC4, PrimFilterGauss5x5Column16u8u>,
                                   passes<PrimFilterGauss5x5Row8u16uC3, PrimFilterGauss5x5Column16u8u>,
                                   passes<PrimFilterGauss5x5Row8u16uC4, PrimFilterGauss5x5Column16u8uAC4>},
                                  {passes<PrimFilterGauss5x5Row16s32sC1, PrimFilterGauss5x5Column32s16s>,
                                   passes<PrimFilterGauss5x5Row16s32sC4, PrimFilterGauss5x5Column32s16s>,
                                   passes<PrimFilterGauss5x5Row16s32sC3, PrimFilterGauss5x5Column32s16s>,
                                   passes<PrimFilterGauss5x5Row16s32sC4, PrimFilterGauss5x5Column32s16sAC4>},
                                  {passes<PrimFilterGauss5x5Row32fC1, PrimFilterGauss5x5Column32f>,
                                   passes<PrimFilterGauss5x5Row32fC4, PrimFilterGauss5x5Column32f>,
                                   passes<PrimFilterGauss5x5Row32fC3, PrimFilterGauss5x5Column32f>,
                                   passes<PrimFilterGauss5x5Row32fC4, PrimFilterGauss5x5Column32fAC4>}};

// The last two types exist for C1 alone. Their other places are null, which RunByCodes answers
// with PrimBadMask.
constexpr Driver laplace5x5[][4] = {{passes<PrimFilterLaplace5x5Row8u16sC1, PrimFilterLaplace5x5Column16s8u>,
                                     passes<PrimFilterLaplace5x5Row8u16sC4, PrimFilterLaplace5x5Column16s8u>,
                                     passes<PrimFilterLaplace5x5Row8u16sC3, PrimFilterLaplace5x5Column16s8u>,
                                     passes<PrimFilterLaplace5x5Row8u16sC4, PrimFilterLaplace5x5Column16s8uAC4>},
                                    {passes<PrimFilterLaplace5x5Row16s32sC1, PrimFilterLaplace5x5Column32s16s>,
                                     passes<PrimFilterLaplace5x5Row16s32sC4, PrimFilterLaplace5x5Column32s16s>,
                                     passes<PrimFilterLaplace5x5Row16s32sC3, PrimFilterLaplace5x5Column32s16s>,
                                     passes<PrimFilterLaplace5x5Row16s32sC4, PrimFilterLaplace5x5Column32s16sAC4>},
                                    {passes<PrimFilterLaplace5x5Row32fC1, PrimFilterLaplace5x5Column32f>,
                                     passes<PrimFilterLaplace5x5Row32fC4, PrimFilterLaplace5x5Column32f>,
                                     passes<PrimFilterLaplace5x5Row32fC3, PrimFilterLaplace5x5Column32f>,
                                     passes<PrimFilterLaplace5x5Row32fC4, PrimFilterLaplace5x5Column32fAC4>},
                                    {passes<PrimFilterLaplace5x5Row8u16sC1, PrimFilterLaplace5x5Column16s16s>},
                                    {passes<PrimFilterLaplace5x5Row8s16sC1, PrimFilterLaplace5x5Column16s16s>}};

// Checks the codes before the size, so a wrong code is reported even for an empty image, while an
// empty image with good codes succeeds and touches nothing. The job is taken by value because its
// channels are set here.
int RunByCodes(std::span<const Driver[4]> table, int type, int layout, Job job) {
  if (type < 0 || type >= std::ssize(table) || layout < PrimFilterC1 || layout > PrimFilterAC4) return PrimBadMask;
  const Driver driver = table[type][layout - PrimFilterC1];
  if (!driver) return PrimBadMask;
  if (IsEmpty(job.width, job.height)) return PrimOk;
  // Layout codes follow the table order C1, C4, C3, AC4 and count from 1, so C4 is the only one
  // whose code differs from its number of channels.
  job.channels = layout == PrimFilterC4 ? 4 : layout;
  // The 2 stands for the extra pixels of the 3x3 work row. With four channels, a width of
  // 536870909 still passes, and one more gives 2^31 and is refused.
  if ((int64_t{job.width} + 2) * job.channels > INT_MAX) return PrimNoMemory; // the passes count in an int
  return driver(job);
}

int Gauss3x3ByCodes(const void* src, int srcStep, void* dst, int dstStep, int width, int height, int type, int layout) {
  return RunByCodes(gauss3x3, type, layout, {src, srcStep, dst, dstStep, width, height, {}});
}

int Fixed5x5ByCodes(const void* src, int srcStep, void* dst, int dstStep, int width, int height, int kind, int type,
                    int layout) {
  const Job job = {src, srcStep, dst, dstStep, width, height, {}};
  // The kind picks the table, and the table sets the range of types: three for Gauss, five for
  // Laplace.
  if (kind == PrimFilterGauss) return RunByCodes(gauss5x5, type, layout, job);
  return kind == PrimFilterLaplace ? RunByCodes(laplace5x5, type, layout, job) : PrimBadMask;
}

} // namespace

PRIM_BIND_BASELINE(PrimFilterGauss3x3, Gauss3x3ByCodes)
PRIM_BIND_BASELINE(PrimFilterFixed5x5, Fixed5x5ByCodes)

} // namespace orva::filters

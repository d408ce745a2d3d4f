// These fixed-mask filters and region statistics are not on the frame path. Each operation is one plain function, which
// serves every CPU level. Those that return no status check nothing.
#pragma once

#include "primitives/dispatch/entry.h"
#include "primitives/filters/statistics.h"
#include "primitives/filters/whole_images.h"

namespace orva::filters {

// This follows the last pass of a filter. No kernel here uses streaming stores or MMX registers, so there is nothing to
// flush.
inline void EndOfRun() {}

#define PRIM_FILTER_ROW(name, kernel) extern const PrimEntry<std::remove_reference_t<decltype(kernel)>> name;
#include "primitives/filters/table.h"

// From level Sse3 on these two work with bias16s. It cancels in the vertical pass, since the mask adds up to 0.
extern const PrimEntry<void(const int16_t*src, int32_t*outer, int32_t*inner, int32_t*middle, int count)>
    PrimFilterLaplace5x5Row16s32sC1, PrimFilterLaplace5x5Row16s32sC3;

// ---- Whole images, with the passes chosen by codes ------------------------------------------------------------------

enum PrimFilterKind : int { PrimFilterLaplace = 0, PrimFilterGauss = 1 };
// The last two are for the Laplace filter of one channel only.
enum PrimFilterType : int { PrimFilter8u = 0, PrimFilter16s, PrimFilter32f, PrimFilter8uTo16s, PrimFilter8sTo16s };
enum PrimFilterLayout : int { PrimFilterC1 = 1, PrimFilterC4, PrimFilterC3, PrimFilterAC4 };

// These read one or two pixels around the image; source and destination must not overlap. They return PrimBadMask for
// codes without a kernel, and PrimNoMemory for a row that is too long. An empty image writes nothing.
extern const PrimEntry<int(const void* src, int srcStep, void* dst, int dstStep, int width, int height, int type,
                           int layout)>
    PrimFilterGauss3x3;
extern const PrimEntry<int(const void* src, int srcStep, void* dst, int dstStep, int width, int height, int kind,
                           int type, int layout)>
    PrimFilterFixed5x5;

} // namespace orva::filters

// These names stand behind the entries of prim.h, and no other module calls them. Those that return no status check
// nothing.
#pragma once

#include <cstdint>

#include "primitives/dispatch/entry.h"

namespace orva {

// ---- Alpha composition: one row of a color plane, and one of the alpha plane ---------------------------------------

using PrimColorRow = PrimEntry<void(const uint8_t* src1, const uint8_t* alpha1, const uint8_t* src2,
                                    const uint8_t* alpha2, uint8_t* dst, int width, bool premultiplied)>;
using PrimAlphaRow = PrimEntry<void(const uint8_t* alpha1, const uint8_t* alpha2, uint8_t* dst, int width)>;

extern const PrimColorRow PrimAlphaCompOverRow8u, PrimAlphaCompInRow8u, PrimAlphaCompOutRow8u, PrimAlphaCompATopRow8u,
    PrimAlphaCompXorRow8u, PrimAlphaCompPlusRow8u;
extern const PrimAlphaRow PrimAlphaCompOverAlphaRow8u, PrimAlphaCompInAlphaRow8u, PrimAlphaCompOutAlphaRow8u,
    PrimAlphaCompATopAlphaRow8u, PrimAlphaCompXorAlphaRow8u, PrimAlphaCompPlusAlphaRow8u;

// ---- Dilation -------------------------------------------------------------------------------------------------------

// `src` is the byte under the mask's first.
extern const PrimEntry<void(const uint8_t* src, int srcStep, uint8_t* dst, int width, const uint8_t* mask,
                            int maskWidth, int maskHeight)>
    PrimDilateRow8u;

// These find the largest byte of a rectangle.
extern const PrimEntry<int(const uint8_t* src, int step, int width, int height, uint8_t* largest)> PrimMax8uC1;
extern const PrimEntry<void(const uint8_t* src, int step, int width, int height, uint8_t* largest)> PrimStatMax8uC1;

// ---- Filters with a fixed mask. They read one or two pixels around the image ----------------------------------------

// A `side` of 3 takes the 3x3 mask, any other the 5x5 mask.
extern const PrimEntry<void(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height,
                            int side)>
    PrimFilterGaussImage8uC1;
extern const PrimEntry<int(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height,
                           int channels)>
    PrimFilterGauss3x3Image8u;

// These are the two passes of the 5x5 Gauss. The first weighs a source row, from two pixels left of the first, with the
// outer, inner and middle row of the mask; the second turns five such rows, top to bottom, into a destination row.
extern const PrimEntry<void(const uint8_t*src, uint32_t*outer, uint32_t*inner, uint32_t*middle, int count)>
    PrimFilterGauss5x5Row8u32uC1, PrimFilterGauss5x5Horz8u32u;
extern const PrimEntry<void(const uint32_t*row0, const uint32_t*row1, const uint32_t*row2, const uint32_t*row3,
                            const uint32_t*row4, uint8_t*dst, int count)>
    PrimFilterGauss5x5Column32u8u, PrimFilterGauss5x5Vert32u8u;

} // namespace orva

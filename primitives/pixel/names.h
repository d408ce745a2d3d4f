// These names stand behind the entries of prim.h, and no other module calls them. They check nothing.
#pragma once

#include <cstdint>

#include "primitives/dispatch/entry.h"

namespace orva {

// Each does one row of PrimMulConst8uC1I: for a scale factor of 0 and of 1; of 2 to 16 and of -1 to -7, given as 1 to
// 7; and for those below.
using PrimMultiplyRow = PrimEntry<void(uint8_t value, uint8_t* row, int width)>;
using PrimMultiplyShiftRow = PrimEntry<void(uint8_t value, uint8_t* row, int width, int shift)>;

extern const PrimMultiplyRow PrimMulConstRow8u, PrimMulConstHalfRow8u;
extern const PrimMultiplyShiftRow PrimMulConstScaleRow8u, PrimMulConstShiftLeftRow8u;
extern const PrimEntry<void(uint8_t* row, int width)> PrimMulConstSaturateRow8u;

// This is PrimSet16uC1 itself, checks included.
extern const PrimEntry<int(uint16_t value, uint8_t* dst, int dstStep, int width, int height)> PrimSetRect16u;

// Mirrors the image from top to bottom.
extern const PrimEntry<void(uint8_t* image, int step, int64_t rowBytes, int height)> PrimSwapRows8u;

// Mirrors the image from left to right, and with `both` from top to bottom too.
using PrimReverseInPlace = PrimEntry<void(uint8_t* image, int step, int width, int height, bool both)>;
using PrimReverse =
    PrimEntry<void(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height, bool both)>;

extern const PrimReverseInPlace PrimReverseRows8uC1I, PrimMirrorReverse16uC1I, PrimMirrorReverse8uC3I;
extern const PrimReverse PrimMirrorReverse8uC1, PrimMirrorReverse16uC1;

} // namespace orva

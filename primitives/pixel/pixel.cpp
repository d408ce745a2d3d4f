// Binds the names of the pixel entries.
#include "primitives/dispatch/cpu.h"
#include "primitives/pixel/names.h"

#define PRIM_KERNELS "primitives/pixel/kernels.h"
#include "primitives/dispatch/each_build.h"

namespace orva {

// The code may contain commas, as in Split<0, 1, 2>, so the macro has to accept them. It may also
// use `level`, which is a constant at compile time: for RgbToPlanes and the YCbCr to RGB kernels,
// Generic turns the lanes off and leaves each pixel to the 32-bit formula. Copy and Mirror count
// bytes per pixel, hence <2> for 16uC1. PlanesToPacked takes the rows per chroma row, then the
// planes of Cb and Cr: with <2, 2, 1>, row 3 reads chroma row 3 / 2 = 1, Cb from src[2] and Cr
// from src[1].
PRIM_BIND(PrimCopy8uC1, Copy<1>)
PRIM_BIND(PrimCopy8uC3, Copy<3>)
PRIM_BIND(PrimCopy8uC4, Copy<4>)
PRIM_BIND(PrimCopy16uC1, Copy<2>)
PRIM_BIND(PrimSet8uC1, Fill<uint8_t>)
PRIM_BIND(PrimSet16uC1, Fill<uint16_t>)
PRIM_BIND(PrimSetRect16u, Fill<uint16_t>)

PRIM_BIND(PrimCopy8uC3P3, Split<0, 1, 2>)
PRIM_BIND(PrimCopy8uC4P4, Split<0, 1, 2, 3>)
PRIM_BIND(PrimCopy8uP3C3, Merge<0, 1, 2>)
PRIM_BIND(PrimCopy8uP4C4, Merge<0, 1, 2, 3>)
PRIM_BIND(PrimSwapChannels8uC3I, ReorderInPlace<3>)
PRIM_BIND(PrimSwapChannels8uC4I, ReorderInPlace<4>)
PRIM_BIND(PrimSwapChannels8uC3, Reorder<3, 3>)
PRIM_BIND(PrimSwapChannels8uAC4, Reorder<4, 3>)

PRIM_BIND(PrimMirror8uC1, Mirror<1>)
PRIM_BIND(PrimMirror16uC1, Mirror<2>)
PRIM_BIND(PrimMirror8uC1I, MirrorInPlace<1>)
PRIM_BIND(PrimMirror16uC1I, MirrorInPlace<2>)
PRIM_BIND(PrimMirror8uC3I, MirrorInPlace<3>)
PRIM_BIND(PrimSwapRows8u, SwapRows)
PRIM_BIND(PrimMirrorReverse8uC1, Reverse<1>)
PRIM_BIND(PrimMirrorReverse16uC1, Reverse<2>)
PRIM_BIND(PrimReverseRows8uC1I, ReverseInPlace<1>)
PRIM_BIND(PrimMirrorReverse16uC1I, ReverseInPlace<2>)
PRIM_BIND(PrimMirrorReverse8uC3I, ReverseInPlace<3>)

PRIM_BIND(PrimMulConst8uC1I, MultiplyInPlace)
PRIM_BIND(PrimMulConstRow8u, MultiplyRow<0>)
PRIM_BIND(PrimMulConstHalfRow8u, MultiplyRow<1>)
PRIM_BIND(PrimMulConstScaleRow8u, MultiplyShiftingRight)
PRIM_BIND(PrimMulConstShiftLeftRow8u, MultiplyShiftingLeft)
PRIM_BIND(PrimMulConstSaturateRow8u, SaturateRow)

PRIM_BIND(PrimScale8u16sC1, ScaleUp)
PRIM_BIND(PrimScale16s8uC1, ScaleDown)

PRIM_BIND(PrimRgbToYCbCr8uAC4P3, RgbToPlanes<4, level != PrimLevel::Generic>)
PRIM_BIND(PrimRgbToYCbCr8uC3P3, RgbToPlanes<3, level != PrimLevel::Generic>)
PRIM_BIND_BASELINE(PrimRgbToYCbCr8uC3, rgbToPacked<level>)
PRIM_BIND(PrimYCrCb422ToRgb8uC2P3, PairsToRgb<level != PrimLevel::Generic>)
PRIM_BIND(PrimYCbCrToRgb8uP3, PlanesToRgb<level != PrimLevel::Generic>)
PRIM_BIND(PrimYCbCrToBgr8uP3C4, PlanesToBgra<level != PrimLevel::Generic>)
PRIM_BIND(PrimChangeMatrix8uP3, ChangeMatrix)

PRIM_BIND(PrimYCbCr422_8uC2P3, PackedToPlanes<1>)
PRIM_BIND(PrimYCbCr422ToYCbCr420_8uC2P3, PackedToPlanes<2>)
PRIM_BIND(PrimYCbCr422_8uP3C2, PlanesToPacked<1, 1, 2>)
PRIM_BIND(PrimYCrCb420ToYCbCr422_8uP3C2, PlanesToPacked<2, 2, 1>)
PRIM_BIND(PrimYCbCr420ToYCbCr422_8uP2C2, BiplanarToPacked)
PRIM_BIND(PrimYCbCr420_8uP2P3, BiplanarToPlanes)

} // namespace orva

// Binds the names of linear interpolation; linear_bytes.cpp binds those that the frame path runs on.
#include "primitives/resize8u/linear.h"

#include "primitives/dispatch/bind.h"

namespace orva {

using namespace resize;

// The integer formulas do not depend on Real, so only the float names pass RealOf<level>. Integer
// columns have two weights each, float columns one. The horizontal byte names leave values with
// six extra bits, 255 becoming 16320, and these need a vertical pass for bytes, which takes the
// bits off again; the 16-bit ones keep none. In a vertical pass the layout decides whether all
// samples are written or three of four. The C1 and Cn row loops of a sample type bind the same
// function, which picks its row filter by job.channels.
PRIM_BIND_BASELINE(PrimResizeLinearHorz8uC1, LinearAcross<uint8_t, 1>)
PRIM_BIND_BASELINE(PrimResizeLinearHorz8uC3, LinearAcross<uint8_t, 3>)
PRIM_BIND_BASELINE(PrimResizeLinearHorz8uC4, LinearAcross<uint8_t, 4>)
PRIM_BIND_BASELINE(PrimResizeLinearHorz16uC1, LinearAcross<uint16_t, 1>)
PRIM_BIND_BASELINE(PrimResizeLinearHorz16uC3, LinearAcross<uint16_t, 3>)
PRIM_BIND_BASELINE(PrimResizeLinearHorz16uC4, LinearAcross<uint16_t, 4>)
PRIM_BIND_BASELINE(PrimResizeLinearHorz16sC3, LinearAcross<int16_t, 3>)
PRIM_BIND_BASELINE(PrimResizeLinearHorz16sC4, LinearAcross<int16_t, 4>)
PRIM_BIND_BASELINE(PrimResizeLinearHorz32fC1, LinearAcross<float, 1, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLinearHorz32fC3, LinearAcross<float, 3, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLinearHorz32fC4, LinearAcross<float, 4, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeYCbCr422LinearHorz, LinearPairsAcross)

PRIM_BIND_BASELINE(PrimResizeLinearVert8uAC4, LinearDown<uint8_t, ThreeOfFour>)
PRIM_BIND_BASELINE(PrimResizeLinearVert16u, LinearDown<uint16_t, AllSamples>)
PRIM_BIND_BASELINE(PrimResizeLinearVert16uAC4, LinearDown<uint16_t, ThreeOfFour>)
PRIM_BIND_BASELINE(PrimResizeLinearVert16s, LinearDown<int16_t, AllSamples>)
PRIM_BIND_BASELINE(PrimResizeLinearVert16sAC4, LinearDown<int16_t, ThreeOfFour>)
PRIM_BIND_BASELINE(PrimResizeLinearVert32f, LinearDown<float, AllSamples, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeLinearVert32fAC4, LinearDown<float, ThreeOfFour, RealOf<level>>)

PRIM_BIND_BASELINE(PrimResizeRowsLinear16uC1, LinearRows<uint16_t>)
PRIM_BIND_BASELINE(PrimResizeRowsLinear16uCn, LinearRows<uint16_t>)
PRIM_BIND_BASELINE(PrimResizeRowsLinear16sCn, LinearRows<int16_t>)
PRIM_BIND_BASELINE(PrimResizeRowsLinear32fC1, LinearRows<float, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeRowsLinear32fCn, LinearRows<float, RealOf<level>>)

} // namespace orva

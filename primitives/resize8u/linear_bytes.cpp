// Binds the names of the linear resize of bytes, which the frame path runs on.
#include "primitives/resize8u/linear.h"

#define PRIM_KERNELS "primitives/resize8u/linear_bytes.h"
#include "primitives/dispatch/each_build.h"

namespace orva {

PRIM_BIND(PrimResizeLinearVert8u, BytesDown)
PRIM_BIND(PrimResizeYCbCr422LinearVert, PairsDown)
PRIM_BIND(PrimResizeRowsLinear8uC1, ByteRows)
PRIM_BIND(PrimResizeRowsLinear8uCn, ByteRows)
PRIM_BIND(PrimResizeYCbCr422LinearRows_8u, PairRows)

} // namespace orva

// Binds the names of composition, dilation and the Gauss filter.
#include "primitives/composition/names.h"

// This has to stand before the include below, which compiles the named kernel headers into the
// build namespaces that PRIM_BIND looks names up in.
#define PRIM_KERNELS "primitives/composition/kernels.h"
#include "primitives/dispatch/each_build.h"

namespace orva {

// Each expression is resolved per level: Generic to Sse3 find it in baseline, Ssse3 to Avx in
// ssse3, and Sse41OnAvx2 in avx2. The 5x5 passes, bound with PRIM_BIND_BASELINE, take the baseline
// code at every level. The macro reads the signature from decltype(name), so a name must be
// declared in names.h before it can be bound.
PRIM_BIND(PrimAlphaComposite8uP4, AlphaComposite)
PRIM_BIND(PrimAlphaCompOverRow8u, ColorRow<PrimAlphaOver>)
PRIM_BIND(PrimAlphaCompInRow8u, ColorRow<PrimAlphaIn>)
PRIM_BIND(PrimAlphaCompOutRow8u, ColorRow<PrimAlphaOut>)
PRIM_BIND(PrimAlphaCompATopRow8u, ColorRow<PrimAlphaATop>)
PRIM_BIND(PrimAlphaCompXorRow8u, ColorRow<PrimAlphaXor>)
PRIM_BIND(PrimAlphaCompPlusRow8u, ColorRow<PrimAlphaPlus>)
PRIM_BIND(PrimAlphaCompOverAlphaRow8u, AlphaRow<PrimAlphaOver>)
PRIM_BIND(PrimAlphaCompInAlphaRow8u, AlphaRow<PrimAlphaIn>)
PRIM_BIND(PrimAlphaCompOutAlphaRow8u, AlphaRow<PrimAlphaOut>)
PRIM_BIND(PrimAlphaCompATopAlphaRow8u, AlphaRow<PrimAlphaATop>)
PRIM_BIND(PrimAlphaCompXorAlphaRow8u, AlphaRow<PrimAlphaXor>)
PRIM_BIND(PrimAlphaCompPlusAlphaRow8u, AlphaRow<PrimAlphaPlus>)

PRIM_BIND(PrimDilate8uC1, Dilate)
PRIM_BIND(PrimDilateRow8u, DilateRow)
PRIM_BIND(PrimMax8uC1, CheckedMax)
PRIM_BIND(PrimStatMax8uC1, Max)

PRIM_BIND(PrimFilterGauss8uC1, Gauss)
PRIM_BIND(PrimFilterGaussImage8uC1, GaussImage)
PRIM_BIND(PrimFilterGauss3x3Image8u, GaussRows<3>)
PRIM_BIND_BASELINE(PrimFilterGauss5x5Row8u32uC1, Gauss5x5Across)
PRIM_BIND_BASELINE(PrimFilterGauss5x5Horz8u32u, Gauss5x5Across)
PRIM_BIND_BASELINE(PrimFilterGauss5x5Column32u8u, Gauss5x5Down)
PRIM_BIND_BASELINE(PrimFilterGauss5x5Vert32u8u, Gauss5x5Down)

} // namespace orva

// Binds the names of the linear resize of signed 16-bit samples, which audio runs on.
#include "primitives/resize16s/names.h"
#include "primitives/resize16s/tables.h"
#include "primitives/resize8u/linear.h"

#define PRIM_KERNELS "primitives/resize16s/linear_words.h"
#include "primitives/dispatch/each_build.h"

namespace orva {

PRIM_BIND(PrimResizeShiftLinearColumns, LinearColumns)
PRIM_BIND(PrimResizeLinearHorz16sC1, WordsAcross)
PRIM_BIND(PrimResizeRowsLinear16sC1, WordRows)

} // namespace orva

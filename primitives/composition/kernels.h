// The kernels of this directory stand in the order in which they build on each other.
// clang-format off
#include "primitives/dispatch/map_row.h"
#include "primitives/composition/alpha.h"
#include "primitives/composition/dilate.h"
#include "primitives/composition/gauss.h"

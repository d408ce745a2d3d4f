// The kernels of this directory stand in the order in which they build on each other.
// clang-format off
#include "primitives/dispatch/map_row.h"
#include "primitives/pixel/layouts.h"
#include "primitives/pixel/copy.h"
#include "primitives/pixel/channels.h"
#include "primitives/pixel/mirror.h"
#include "primitives/pixel/multiply.h"
#include "primitives/pixel/scale.h"
#include "primitives/pixel/rgb_to_ycbcr.h"
#include "primitives/pixel/ycbcr_to_rgb.h"
#include "primitives/pixel/matrix.h"
#include "primitives/pixel/repack.h"

// Binds the names of the passes and statistics.
#include "primitives/filters/names.h"

#include "primitives/dispatch/bind.h"

namespace orva::filters {

// table.h undefines this macro at its end, so each file that reads the table defines its own
// first.
#define PRIM_FILTER_ROW(name, kernel) PRIM_BIND_BASELINE(name, kernel)
#include "primitives/filters/table.h"

// The bias shifts outer sums by -12 * 32768 and middle sums by 24 * 32768, so work rows from
// different levels must not meet in one vertical pass.
template <Layout layout, PrimLevel level>
constexpr auto laplaceRow16s =
    WeighByMaskRows<layout, Laplace5, int16_t, int32_t, (level >= PrimLevel::Sse3 ? bias16s : noBias)>;

PRIM_BIND_BASELINE(PrimFilterLaplace5x5Row16s32sC1, laplaceRow16s<Layout::C1, level>)
PRIM_BIND_BASELINE(PrimFilterLaplace5x5Row16s32sC3, laplaceRow16s<Layout::C3, level>)

} // namespace orva::filters

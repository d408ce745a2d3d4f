// These are the values with which the contexts of CABAC begin in a slice: slope and offset, for I slices and for each
// cabac_init_idc.
#pragma once

#include <cstdint>

namespace orva::h264 {

inline constexpr uint32_t ContextCount = 460;
extern const int8_t initialContexts[4][ContextCount][2];

} // namespace orva::h264

// The media clock gives the timestamps of frames and audio blocks, in units of 100 ns. It is safe from any thread, and
// reads one counter for each call.
#pragma once

#include <cstdint>

namespace orva {

uint64_t ORVA_QUERY_SYSTEM_TIME(); // used only inside the library

// Tests replace the machine's clock with one of their own, in the same units. Null restores it.
void SetClockSource(int64_t (*source)());

} // namespace orva

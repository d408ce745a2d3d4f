// The media clock gives the timestamps of frames and audio blocks, in units of 100 ns. It is safe from any thread, and
// reads one counter for each call.
#pragma once

#include <cstdint>

namespace orva {

uint64_t ORVA_QUERY_SYSTEM_TIME(); // used only inside the library

// Tests replace the machine's counter with one of their own. Null restores it.
struct ClockSource {
  int64_t (*count)();
  int64_t frequency; // counts a second; 0: the raw count is the time
  uint64_t (*localFileTime)();
};
void SetClockSource(const ClockSource* source);

} // namespace orva

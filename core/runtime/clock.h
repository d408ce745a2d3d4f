// The media clock: timestamps of frames and audio blocks in 100 ns units. Thread-safe; one counter read per call.
#pragma once

#include <cstdint>

namespace orva {

uint64_t ORVA_QUERY_SYSTEM_TIME(); // used inside the library only

// Tests put a counter of their own in place of the machine's; null restores it.
struct ClockSource {
  int64_t (*count)();
  int64_t frequency; // counts a second; 0: the raw count is the time
  uint64_t (*localFileTime)();
};
void SetClockSource(const ClockSource* source);

} // namespace orva

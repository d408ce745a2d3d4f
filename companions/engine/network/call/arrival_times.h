// Says when packets have arrived, as a jitter buffer is to believe it.
//
// A packet that comes later than the buffer would have waited for it, makes it begin its estimate of the sender's clock
// anew, too late by as much. Sound and picture then drift apart, and take a second to meet again. So a packet that was
// held up counts as just in time. What stays late has a longer way now, and is believed after a second or two.
#pragma once

#include <algorithm>
#include <cstdint>

namespace orva::call {

// All times but the sender's are nanoseconds.
class ArrivalTimes {
 public:
  ArrivalTimes(uint32_t clockRate, int64_t mostDelay) : clockRate(std::max(clockRate, 1u)), mostDelay(mostDelay) {}
  int64_t TimeOf(uint32_t rtpTime, int64_t arrival);

 private:
  uint32_t clockRate;
  int64_t mostDelay; // that a packet may have beyond the least
  uint32_t lastRtpTime = 0;
  int64_t mediaTime = 0; // of the sender's clock
  int64_t periodEnd = 0;
  int64_t least = 0, leastBefore = 0; // from there to the arrival, in this period and the last
};

} // namespace orva::call

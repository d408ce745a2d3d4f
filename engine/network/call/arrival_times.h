// Says when the packets of a stream would have arrived if nothing had held them up.
//
// The sender's clock tells their distances, and those that came soonest tell where it stands on ours. After a stall,
// packets may come in one burst and be on time again: nothing has changed then. What stays late has a longer way now,
// or its sender has stood still, and is believed after a second or two.
#pragma once

#include <algorithm>
#include <cstdint>

namespace orva::call {

// All times but the sender's are nanoseconds.
class ArrivalTimes {
 public:
  explicit ArrivalTimes(uint32_t clockRate) : clockRate(std::max(clockRate, 1u)) {}
  void Take(uint32_t rtpTime, int64_t arrival);
  int64_t TimeOf(uint32_t rtpTime) const { return MediaTimeOf(rtpTime) + Way(); }
  int64_t MediaTimeOf(uint32_t rtpTime) const { return mediaTime + StepTo(rtpTime); } // on the sender's clock
  int64_t Way() const { return std::min(least, leastBefore); }                        // from there to the arrival
  int64_t LatestArrival() const { return arrival; }
  bool IsStalled() const; // the latest packet was held up, or is the first of many that will stay late

 private:
  int64_t StepTo(uint32_t rtpTime) const;

  uint32_t clockRate;
  uint32_t latestRtpTime = 0;
  int64_t mediaTime = 0; // of the sender's clock
  int64_t arrival = 0, periodEnd = 0;
  int64_t least = 0, leastBefore = 0; // of the ways, in this period and the last
};

} // namespace orva::call

// Says when the packets of a stream would have arrived without jitter.
//
// The distances between packets come from the sender's clock, and the packets with the least delay tell its offset from
// ours. After a stall, packets may come in a burst and then be on time again, which changes nothing. If they stay late,
// the network delay has grown, or the sender's clock has stood still. That is accepted after a second or two.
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

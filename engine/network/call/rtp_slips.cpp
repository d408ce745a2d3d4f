#include "engine/network/call/rtp_slips.h"

#include "engine/api/media_types.h"

namespace orva::call {

uint32_t RtpSlips::Correct(const RtpHeader& packet, int64_t arrival) {
  constexpr int64_t NanosecondsPerTick = 1'000'000'000 / TicksPerSecond;
  if (!latest) latest = {packet.sequenceNumber, packet.time, packet.time, arrival};
  if (packet.time == latest->sent) return latest->right; // they share a frame
  if (int16_t(packet.sequenceNumber - latest->number) < 0)
    return packet.time; // a retransmitted packet, which comes late
  time += int32_t(packet.time - latest->sent) * TicksPerSecond / clockRate;
  const int64_t right = guard.Correct(time, (arrival - latest->arrival) / NanosecondsPerTick);
  latest = {packet.sequenceNumber, packet.time, packet.time + uint32_t((right - time) * clockRate / TicksPerSecond),
            arrival};
  return latest->right;
}

} // namespace orva::call

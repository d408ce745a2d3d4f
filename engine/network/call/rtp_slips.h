// Replaces a single wrong RTP time of a peer by the one that was due, before other classes use it.
#pragma once

#include "engine/network/call/rtp_header.h"
#include "engine/network/slip_guard.h"

#include <optional>

namespace orva::call {

class RtpSlips {
 public:
  // All video counts at 90 kHz, and no audio does.
  explicit RtpSlips(uint32_t clockRate) : clockRate(clockRate), guard(/*isVideo=*/clockRate == 90000) {}
  // `arrival` is in nanoseconds. Returns the packet's RTP time, or the one that was due.
  uint32_t Correct(const RtpHeader& packet, int64_t arrival);

 private:
  struct Latest {
    uint16_t number;
    uint32_t sent, right; // RTP times
    int64_t arrival;
  };

  const int64_t clockRate;
  network::SlipGuard guard;
  int64_t time = 0; // ticks since the first packet
  std::optional<Latest> latest;
};

} // namespace orva::call

// Stamps the packets that leave the jitter buffers of a call by PeerTimes. The buffer's own estimate of a stream's
// clock takes seconds to recover from a burst of late packets.
#pragma once

#include "engine/network/call/gstreamer.h"
#include "engine/network/peer_times.h"

namespace orva::call {

// All streams of a call have one, in however many rtpbins they are.
class LipSync : public std::enable_shared_from_this<LipSync> {
 public:
  void Watch(GstElement* rtpbin); // call this before its first packet

 private:
  void Add(GstElement* jitterBuffer);

  static constexpr int64_t LongestBacklog = 3 * TicksPerSecond; // that a network keeps of a call
  network::PeerTimes times{LongestBacklog};
};

} // namespace orva::call

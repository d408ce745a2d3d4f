// Gives what leaves the jitter buffers of a call its times on the steady clock.
//
// A buffer's own estimate of a stream's clock takes seconds to recover from packets that come late all at once. Here
// ArrivalTimes says when each packet would have come unhindered, and the peer's sender reports which packets belong
// together: a stream that comes with less delay than the others is moved to them.
#pragma once

#include "companions/engine/network/call/arrival_times.h"
#include "companions/engine/network/call/gstreamer.h"

#include <deque>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace orva::call {

// All streams of a call have one, in however many rtpbins they are.
class LipSync : public std::enable_shared_from_this<LipSync> {
 public:
  void Watch(GstElement* rtpbin); // call this before its first packet

 private:
  struct Stream {
    std::optional<ArrivalTimes> arrivals; // once the clock rate is known
    std::string name;                     // the peer's CNAME: only streams with the same have one clock
    std::deque<int64_t> reports;          // the latest, since either clock has jumped
    int64_t toPeerClock = 0;              // from the stream's clock, as most of these reports have it
    int64_t delay = 0;                    // by which its packets wait for those of other streams
  };

  void Add(GstElement* jitterBuffer);
  void TakePacket(Stream& stream, GstElement* jitterBuffer, GstBuffer* packet);
  void TakeReport(Stream& stream, const GstStructure* report);
  void SetTime(Stream& stream, GstBuffer* packet);
  void Align(Stream& stream) const;

  std::mutex lock;                            // guards the streams, each of which has threads of its own
  std::vector<std::weak_ptr<Stream>> streams; // their jitter buffers keep them
};

} // namespace orva::call

// Moves the two streams of a call together by the clock that the peer's sender reports have in common. An rtpbin does
// so with its own streams, but each of ours has one to itself.
#pragma once

#include "companions/engine/network/call/tracks.h"

#include <array>
#include <mutex>
#include <optional>
#include <string>

namespace orva::sip {

class LipSync {
 public:
  void Watch(GstElement* rtpbin, bool isVideo); // also gives both streams one CNAME towards the peer
  void Forget(bool isVideo);                    // call it once the stream's pipeline has stopped

 private:
  struct Stream {
    call::Ref<GstElement> jitterBuffer;
    std::string name;    // the peer's CNAME: only streams with the same have one clock
    int64_t toPeerClock; // nanoseconds from our time of a packet to the time at which the peer has captured it
    int64_t delay = 0;   // nanoseconds that its packets' times have been moved by
  };

  void TakeReport(GstElement* jitterBuffer, bool isVideo, const GstStructure* report);
  void Align();

  const std::string ownName = std::to_string(call::RandomSsrc());
  std::mutex lock; // guards the streams, which are reported on by threads of their own
  std::array<std::optional<Stream>, 2> streams;
};

} // namespace orva::sip

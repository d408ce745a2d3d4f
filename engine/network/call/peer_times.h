// Gives the packets of a peer their times on the steady clock.
//
// ArrivalTimes says when each packet would have come without jitter. The sender reports of the peer tell which packets
// were captured together, and a stream that comes with less delay than the others is delayed like them.
#pragma once

#include "engine/network/call/arrival_times.h"

#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace orva::call {

// All times but the RTP times are nanoseconds. Each stream may have threads of its own.
class PeerTimes {
 public:
  struct Stream; // is removed once nobody else holds it

  std::shared_ptr<Stream> AddStream();
  void TakePacket(Stream& stream, uint32_t clockRate, uint32_t rtpTime, int64_t arrival);
  // The peer says that this was its wall clock at that RTP time. `name` is its CNAME: only streams with the same have
  // one wall clock.
  void TakeReport(Stream& stream, uint32_t rtpTime, int64_t peerTime, const std::string& name);
  std::optional<int64_t> TimeOf(Stream& stream, uint32_t rtpTime); // nothing before the first packet

 private:
  void Align(Stream& stream) const;

  std::mutex lock; // guards the streams
  std::vector<std::weak_ptr<Stream>> streams;
};

struct PeerTimes::Stream {
  std::optional<ArrivalTimes> arrivals; // from the first packet on
  std::string name;
  std::deque<int64_t> reports;    // the latest, since either clock has jumped
  std::optional<int64_t> strange; // the last one, if it is far from these
  int64_t lastReport = 0;         // 0: none so far
  int64_t toPeerClock = 0;        // from the stream's clock, as most of these reports have it
  int64_t delay = 0;              // by which its packets wait for those of other streams
};

} // namespace orva::call

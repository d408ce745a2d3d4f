// PeerTimes gives the packets of a camera, or of the other end of a call, their times on the steady clock.
//
// Each stream has an RTP clock of its own. Such clocks run at a wrong rate, stand still and leap, and the sender
// reports that tell what belongs together are missing or wrong. So the arrivals decide:
//
// - The packets that come with the least delay show how the clock of a stream runs against ours, and so when each
//   packet is due.
// - A delay that all streams share is the network's, and changes no time, unless it has come in a silence and stays:
//   then the peer has slept. Only what comes next tells that from a backlog, so about the first 0.3 s behind a sleep
//   get times as if there had been none, unless it was longer than any backlog.
// - What one stream does alone is an error of its clock, which is corrected bit by bit. Audio moves as little as
//   possible, and the video stays with it.
// - Sender reports tell how much longer the video takes from its capture on than the audio. They count while they agree
//   with each other and, to within a second, with the arrivals. A server that delays its video by more has also said
//   how the streams start.
// - Where the reports also show that both clocks keep their rate, the clocks alone decide, and a busy sender parts
//   nothing. In the first seconds, before there are reports to compare, a likely start is enough.
#pragma once

#include "engine/api/media_types.h"

#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

namespace orva::network {

// All times but the RTP times are ticks. Each stream may have threads of its own.
class PeerTimes {
 public:
  struct Stream; // is removed once nobody else holds it
  struct RtpStamp {
    uint16_t number = 0;
    uint32_t time = 0, clockRate = 0;
    bool isAudio = false;
    bool isFirst = false; // of a new numbering
  };

  // TCP may keep a backlog of any length.
  explicit PeerTimes(int64_t longestBacklog = INT64_MAX) : longestBacklog(longestBacklog) {}

  std::shared_ptr<Stream> AddStream();
  // Takes the packets as they arrive. Returns the packet's RTP time as it would be if the clock had never leapt, which
  // is the one for Stamp.
  uint32_t TakePacket(Stream& stream, const RtpStamp& packet, int64_t arrival);
  // The peer says that this was its wall clock at that RTP time.
  void TakeReport(Stream& stream, uint32_t rtpTime, int64_t peerTime);
  // The server says that this is the RTP time at the start of all media.
  void TakeStart(Stream& stream, uint32_t rtpTime);
  // Call this once for each frame or block, in order, after TakePacket has had it.
  int64_t Stamp(Stream& stream, uint32_t rtpTime, int64_t arrival);

 private:
  void Compare(int64_t now);
  void FindDelaysAnew(int64_t now);
  void Align();
  std::vector<std::shared_ptr<Stream>> Streams() const;

  const int64_t longestBacklog;

  std::mutex lock; // guards the rest, and the streams
  std::vector<std::weak_ptr<Stream>> streams;
  int64_t periodStart = 0, latestArrival = 0;
  int64_t network = 0;    // the delay that all streams share, less what it was at first
  int64_t audioError = 0; // by how much the audio is to be later, and the video with it
};

} // namespace orva::network

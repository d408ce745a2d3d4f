// RtpTimes synchronizes the streams of an RTP session, and keeps their times even.
//
// Each stream has an RTP clock of its own, which is even. The server's reply to PLAY and the sender reports tell how
// the clocks belong together. The reply is known from the first packet on. Reports also follow the drift of the clocks.
// But the first reports of a sender that has just started may be off by its latency, until the next ones come some
// seconds later. So reports count once they have agreed with each other for a while, or once the sender has been
// running for as long. Then the video is moved gradually, since audio can't be. The time of arrival is used only
// without these, because a busy machine delays it.
#pragma once

#include "engine/network/slip_guard.h"
#include "engine/network/source/input_packet.h"

#include <map>

namespace orva::source {

class RtpTimes {
 public:
  struct Packet {
    int stream = 0;
    StreamKind kind = StreamKind::Video;
    int64_t time = 0, arrival = 0;
    RtpOrigin origin;
  };
  // Returns the time on a timeline that all streams share.
  int64_t Correct(const Packet& packet);

 private:
  struct Track {
    bool isVideo = false;
    int sender = 0;
    int64_t shift = 0; // from the stream's times to ours
    int64_t arrival = 0;
    network::SlipGuard sent; // the stream's times
    int64_t senderZero = NoTime, agreedSince = 0;
    bool hasJumped = false; // of the former: the reports have contradicted each other
  };
  int64_t FirstShift(const Packet& packet) const;
  static void NoteReport(Track& track, const Packet& packet);
  void Steer(Track& track, const Packet& packet) const;

  std::map<int, Track> tracks; // by stream
};

} // namespace orva::source

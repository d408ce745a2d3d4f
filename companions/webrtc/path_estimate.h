// Estimates how much video the path from the peer carries, and tells the peer in RTCP ("goog-remb"). A sender has no
// other way to learn that the path is too narrow before packets get lost. Browsers would estimate better themselves,
// from GStreamer's reports of what has arrived (transport-wide feedback). But GStreamer aborts the process when the
// numbers that a peer has given its packets make such a report too long.
#pragma once

#include "engine/network/call/gstreamer.h"

#include <chrono>
#include <cmath>
#include <map>
#include <mutex>

namespace orva::webrtc {

// Any thread may use it.
class PathEstimate {
 public:
  using Time = std::chrono::steady_clock::time_point;

  // These are the fields of a video packet, in the order of arrival.
  struct Packet {
    uint32_t source, rtpTime;
    uint16_t sequenceNumber;
    size_t bytes;
  };
  void Take(const Packet& packet, Time now);
  void TakeRepeated(size_t bytes, Time now); // in place of a lost one
  uint32_t BitRate() const;

  // Adds the estimate to what the session reports, twice a second.
  static void Report(std::shared_ptr<PathEstimate> estimate, GObject* rtpSession);

 private:
  // What arrives soonest after its RTP time has met no queue.
  struct Source {
    uint32_t rtpTime = 0;
    uint16_t sequenceNumber = 0;
    double mediaTime = 0; // seconds
    double least = 0, leastBefore = 0;
    Time leastSince = {};
  };

  void Count(size_t more, Time now);
  void Conclude(double seconds);
  void Cut(double rate);
  void AddTo(GstBuffer* rtcp);
  void Write(uint8_t* message) const;

  mutable std::mutex lock; // guards the rest
  std::map<uint32_t, Source> sources;
  Time start = {}, reported = {};
  // Of the period that began at `start`:
  double bytes = 0, packets = 0, lost = 0, shortestQueue = 0; // seconds
  bool isQueueKnown = false;
  // Of the cuts for the present queue:
  int cuts = 0;
  double queueBefore = 0; // seconds, in the last period
  bool hasShownLimit = false;
  double estimate = INFINITY; // bit/s, until the first period has ended
};

} // namespace orva::webrtc

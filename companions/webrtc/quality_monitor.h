// Collects what the peer's RTCP says about the video that we send.
#pragma once

#include "companions/webrtc/sdp.h"
#include "companions/webrtc/webrtc.h"
#include "engine/network/call/gstreamer.h"

#include <chrono>

namespace orva::webrtc {

// Only one thread may use a monitor.
class QualityMonitor {
 public:
  explicit QualityMonitor(GObject* rtpSession); // null: there will be no reports

  // Returns the latest reports on our video sections, the worst of them where they differ. It returns nothing before
  // the first report, and unless video has been sent since the last call.
  std::optional<NetworkQuality> Read(const Description& local, uint64_t videoBytesSent);
  uint64_t Acknowledgements() const; // counts our own reports that have reached the peer

 private:
  struct Reports;
  const std::shared_ptr<Reports> reports;
  uint64_t lastBytes = 0;
  std::chrono::steady_clock::time_point lastTime = std::chrono::steady_clock::now();
};

} // namespace orva::webrtc

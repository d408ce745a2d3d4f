// Knows the RTP sources of the peer, each by its number (SSRC), and admits no others: webrtcbin would take them for the
// first section's, and crash if that has no media.
//
// webrtcbin gets numbers of ours in place of the peer's, in the description as in the packets. So it can tell apart
// sources that the peer doesn't announce, as browsers don't for simulcast. And nothing that overtakes the description
// can name one: webrtcbin would take it for the first section's from then on.
#pragma once

#include "companions/webrtc/path_estimate.h"
#include "companions/webrtc/sdp.h"
#include "engine/network/call/rtp_header.h"
#include "engine/network/call/tracks.h"

namespace orva::webrtc {

// Any thread may use it.
class PeerSources {
 public:
  void Renumber(Description& remote) const;
  void Set(const Description& remote); // with the peer's own numbers
  std::optional<MediaKind> KindOf(uint32_t number) const;

  // These three are for pad probes. They may replace the buffer, and return false for one that is to be dropped.
  bool Admit(GstBuffer*& rtp);
  bool RenumberFromPeer(GstBuffer*& rtcp) const;
  bool RenumberToPeer(GstBuffer*& rtcp) const;

  const std::shared_ptr<PathEstimate> path = std::make_shared<PathEstimate>();

 private:
  std::optional<uint32_t> NumberShown(GstBuffer* rtp, const call::RtpHeader& header);
  size_t SectionOf(uint32_t number) const { return (number - first) / 2; }

  const uint32_t first = call::RandomSsrc() / 2; // each section has two numbers, the second for packets sent again
  mutable std::mutex lock;                       // guards the rest
  std::vector<Section> sections;
  std::map<uint32_t, uint32_t> shown, latest; // from the peer's own numbers to ours, and back
};

} // namespace orva::webrtc

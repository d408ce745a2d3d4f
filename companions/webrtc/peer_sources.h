// Knows the RTP sources of the peer, each by its number (SSRC), and admits no others: webrtcbin would take them for the
// first section's, and crash if that has no media.
//
// Not every peer announces its numbers: browsers don't for simulcast. webrtcbin can only tell announced ones apart, so
// it is shown numbers of ours for such a section, and what passes between it and the peer is renumbered.
#pragma once

#include "companions/webrtc/path_estimate.h"
#include "companions/webrtc/sdp.h"
#include "engine/network/call/rtp_header.h"

namespace orva::webrtc {

// Any thread may use it.
class PeerSources {
 public:
  void Set(const Description& remote);
  std::optional<MediaKind> KindOf(uint32_t number) const;

  // These three are for pad probes. They may replace the buffer, and return false for one that is to be dropped.
  bool Admit(GstBuffer*& rtp);
  bool RenumberFromPeer(GstBuffer*& rtcp) const { return Renumber(rtcp, /*isToPeer=*/false); }
  bool RenumberToPeer(GstBuffer*& rtcp) const { return Renumber(rtcp, /*isToPeer=*/true); }

  const std::shared_ptr<PathEstimate> path = std::make_shared<PathEstimate>();

 private:
  struct Source {
    MediaKind kind;
    bool isRepeating; // of lost packets
  };
  std::optional<uint32_t> NumberShown(GstBuffer* rtp, const call::RtpHeader& header);
  bool Renumber(GstBuffer*& rtcp, bool isToPeer) const;

  mutable std::mutex lock; // guards the rest
  std::map<uint32_t, Source> sources;
  std::vector<Section> unannounced;
  std::map<uint32_t, uint32_t> shown, latest; // from the peer's own numbers to ours, and back
};

} // namespace orva::webrtc

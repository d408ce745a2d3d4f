// A track of a call lies between the link and RTP. Each is a bin in the call's pipeline, which may be playing already.
// A track takes its bin out when it is destroyed, which must not happen on a streaming thread. That waits for a packet
// that is under way, so stop the pipeline first if it may be blocked, as webrtcbin is until it has connected.
#pragma once

#include "engine/network/call/pipeline.h"
#include "engine/network/call/rtp_codecs.h"

namespace orva::call {

// Makes caps for `codec-preferences` and `request-pt-map`: application/x-rtp with media, encoding-name, clock-rate,
// payload and, for audio, the channels. Add the fields of `a=fmtp`, which AAC's depayloaders need.
CapsRef MakeRtpCaps(const RtpCodec& codec, uint32_t payloadType, const PcmFormat& pcm = {});
uint32_t RandomSsrc();

// An outgoing track passes MediaPackets through an appsrc to a payloader. A request for a key frame from downstream
// (the peer's PLI or FIR) goes to the link.
class OutgoingTrack {
 public:
  struct Settings {
    uint32_t session = 0;
    const RtpCodec* codec = nullptr;
    PcmFormat pcm = {}; // the audio's format, as the link describes it
    uint32_t payloadType = 0, ssrc = 0;
    bool repeatsPackets = false;         // on request, under the same source; webrtcbin does so under another
    const RtpCodec* ofPackets = nullptr; // null: the same; else the other law of G.711
  };

  // `rtpSink` is the pad of webrtcbin or rtpbin that takes the packets. Returns null, with a log line, when that fails.
  static std::unique_ptr<OutgoingTrack> Make(Pipeline& pipeline, std::shared_ptr<CallLink> link,
                                             const Settings& settings, GstPad* rtpSink);
  virtual ~OutgoingTrack() = default;

  // CallOutlet::OnPacket calls this, and it never blocks: when the pipeline does not take the packets they are dropped,
  // and video goes on at the next key frame, which is asked for.
  virtual void Push(const MediaPacket& packet) = 0;
  // Call this before the first packet: the peer's number may come late.
  virtual void SetPayloadType(uint32_t payloadType) = 0;
  virtual GstElement* Payloader() const = 0;
};

// An incoming track takes packets from behind a jitter buffer, and passes them through a depayloader and an appsink to
// CallLink::Deliver. Video is delivered from a key frame on, in whole frames, with the parameter sets in every key
// frame. After a loss the peer is asked for a key frame until one comes.
class IncomingTrack {
 public:
  // `rtpSource` is the pad that webrtcbin or rtpbin has added; this may be called inside "pad-added". Returns null,
  // with a log line, when that fails.
  static std::unique_ptr<IncomingTrack> Make(Pipeline& pipeline, std::shared_ptr<CallLink> link, uint32_t session,
                                             const RtpCodec& codec, GstPad* rtpSource);
  virtual ~IncomingTrack() = default;

  // This is meant for CallLink::SetKeyFrameNeeded, and may be called on any thread. The request is a force-key-unit
  // event out of `rtpSource`, which the RTP session sends as PLI if its caps have rtcp-fb-nack-pli, or as FIR with
  // rtcp-fb-ccm-fir.
  virtual void RequestKeyFrame() = 0;
};

// Discards the packets of a pad that nobody wants. Left unlinked, it would stop the other tracks.
void DiscardPackets(Pipeline& pipeline, GstPad* rtpSource);

} // namespace orva::call

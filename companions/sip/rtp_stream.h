// An RTP stream runs in both directions. It has a pair of UDP ports for the whole call, and an rtpbin for each agreed
// codec.
//
//   OutgoingTrack -> rtpbin -> the peer        the peer -> source filter -> rtpbin -> IncomingTrack
#pragma once

#include "companions/sip/negotiation.h"
#include "companions/sip/source_filter.h"
#include "engine/network/call/lip_sync.h"
#include "engine/network/call/tracks.h"

#include <mutex>
#include <utility>

#include <gio/gio.h>

namespace orva::sip {

// A stream belongs to the phone's thread. Push and RequestKeyFrame may come from others, but not during Run or Stop.
class RtpStream {
 public:
  // What the streams of a call have in common.
  struct Shared {
    std::shared_ptr<call::CallLink> link;
    std::string name = std::to_string(call::RandomSsrc()); // the CNAME that tells the peer that they belong together
    std::shared_ptr<call::LipSync> lipSync = std::make_shared<call::LipSync>();
  };

  static std::unique_ptr<RtpStream> Open(const std::string& address, const Shared& shared);
  ~RtpStream() { Stop(); }
  uint16_t Port() const { return port; }

  bool CanContinue(const Agreement& next) const; // needs no Stop: only addresses and directions differ
  bool Run(const Agreement& agreement, const Source& sent);
  void Stop();
  void Poll(); // several times a second

  void Push(const call::MediaPacket& packet) { outgoing->Push(packet); }
  void RequestKeyFrame();
  SourceFilter::Clock::time_point LastHeard();

 private:
  enum Channel { Rtp, Rtcp };
  struct Incoming {
    uint32_t ssrc;
    std::unique_ptr<call::IncomingTrack> track;
  };

  explicit RtpStream(const Shared& shared) : shared(shared) {}
  bool Build(const Agreement& agreement, const Source& sent);
  bool AddSource(Channel channel, GstCaps* caps, const char* sessionPad);
  bool AddSink(Channel channel, const char* sessionPad);
  GstPadProbeReturn Filter(Channel channel, GstPadProbeInfo* info);
  void OnPadAdded(GstPad* pad, const call::RtpCodec& codec);
  void ShowAddress();

  const Shared shared;
  call::Ref<GSocket> sockets[2];
  uint16_t port = 0;

  std::optional<RtpFormat> format; // what the pipeline was built for
  std::optional<call::Pipeline> pipeline;
  GstElement *session = nullptr, *sinks[2] = {};
  std::unique_ptr<call::OutgoingTrack> outgoing;
  call::Ref<GSocketAddress> peer; // null while it has none
  // See ShowAddress.
  std::optional<uint32_t> nextNumber;
  uint32_t headersLeft = 0;
  SourceFilter::Clock::time_point nextLook;

  std::mutex lock; // guards what follows
  SourceFilter filter;
  std::vector<Incoming> incoming; // the last is the present one
};

} // namespace orva::sip

// Gives a call what it needs of webrtcbin beyond its interface, by way of the elements inside it. It has been
// tried with GStreamer 1.22 and 1.26.
#pragma once

#include "companions/webrtc/mailbox.h"
#include "companions/webrtc/sdp.h"
#include "engine/network/call/gstreamer.h"

#include <deque>

namespace orva::webrtc {

// It is made before the first description, and used on its loop's thread.
class BinInternals {
 public:
  BinInternals(net::EventLoop& loop, GstElement* webrtcbin);

  uint64_t PacketsReceived() const;  // counts packets of any kind
  uint64_t Acknowledgements() const; // counts the peer's, of what we have sent on data channels
  call::Ref<GObject> RtpSession() const;
  call::Ref<GstPad> SinkPad(size_t section) const;
  static size_t SectionOf(GstPad* pad);

  void RenumberSources(Description& remote) const; // call this before webrtcbin gets the description
  // Drops the RTP of all other sources. webrtcbin would take it for the first section's, and crash if that has no
  // media. It knows the peer's sources from the answer on, so call this then: their packets may overtake it.
  void AdmitSources(const Description& remote);
  // Call this before the peer gets the description: what is sent to it again then comes from the source that it
  // expects.
  void AnnounceRtxSources(const Description& local);
  // Tells the peer how much of its video gets through. Call this once there is a session.
  void ReportPathEstimate() const;
  // Lets requests for lost packets out at once. Don't call this before the media have begun.
  void HastenFeedback() const;
  // In an answer, GStreamer 1.22 takes a transceiver's index for its section's. So the data section gets one too. 1.26
  // goes by the names of the sections, and would give this transceiver to the next one.
  void ReserveSection(size_t section);
  // Drops the data that the peer has not taken. Without this, a stop would wait for a peer that takes none.
  void DropUnsentData() const;

 private:
  struct Shared;
  void WatchSources();
  void WatchElements();
  static void KeepRtxSources(const std::shared_ptr<Shared>& shared, GstElement* rtxSender);
  void RemoveChannelElement(std::shared_ptr<GstElement> element);

  GstElement* const webrtcbin;
  const call::Ref<GstElement> rtpbin;
  const Mailbox mailbox;
  const std::shared_ptr<Shared> shared;
  std::deque<std::shared_ptr<GstElement>> removed; // their channels may touch them for a moment longer
};

} // namespace orva::webrtc

// An RtpMedium makes packets of one medium of an RTP session, from the datagrams that the network delivers:
//
//   RtpReceiver -> RtpUnpacker -> RtpFrames, for media that consist of frames
#pragma once

#include "engine/network/source/input_packet.h"
#include "engine/network/source/rtp_frames.h"
#include "engine/network/source/rtp_receiver.h"
#include "engine/network/source/rtp_unpacker.h"
#include "engine/network/source/transport_frames.h"

namespace orva::source {

class RtpMedium {
 public:
  // Returns null for a medium that nothing here can read.
  static std::unique_ptr<RtpMedium> Open(const SdpMedium& medium, Ticks reorderLimit, network::PeerTimes& times);
  explicit RtpMedium(const SdpMedium& medium) : description(medium) {}

  void SetStart(uint32_t timestamp) { receiver->SetStart(timestamp); }
  void Take(std::string_view datagram, std::string_view sender, int64_t now);
  // Returns false when there is no whole packet yet. Its stream is an index in Streams.
  bool Next(SourcePacket& packet, int64_t now);

  const SdpMedium& Description() const { return description; }
  const RtpReceiver& Receiver() const { return *receiver; }
  std::string WriteReport(int64_t now) { return receiver->WriteReport(now); }
  int64_t NextDue() const { return receiver->NextDue(); } // when Next may have something even if nothing comes
  const std::vector<StreamInfo>& Streams() const { return frames ? frames->Streams() : unpacker.Streams(); } // may grow
  bool HasOwnTimes() const { return hasOwnTimes; } // they are the container's inside RTP, such as a transport stream's
  bool HasHadTooMuch() const { return receiver->IsFull() || (frames && frames->HasHadTooMuch()); }

  // Only frames tell these.
  int Breaks() const { return frames ? frames->Breaks() : 0; }
  std::optional<int64_t> BrokenSince() const { return frames ? frames->BrokenSince() : std::nullopt; }

 private:
  bool OpenStreams(Ticks reorderLimit, network::PeerTimes& times);
  bool NextOfOthers(SourcePacket& packet, int64_t now);

  const SdpMedium description;
  RtpUnpacker unpacker;
  std::optional<RtpReceiver> receiver;
  std::optional<RtpFrames> frames;
  uint16_t rawSequence = 0;
  bool hasOwnTimes = false, isTransportStream = false;
  std::optional<int64_t> libavZero; // the count that libav begins with
  int64_t fromLibav = 0;            // from its times to ours
  TransportOpening opening;
  DamageMarks damage;
};

} // namespace orva::source

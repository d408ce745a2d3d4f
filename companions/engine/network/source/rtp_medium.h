// An RtpMedium makes packets of one medium of an RTP session. libavformat takes the payloads out of RTP, in a context
// for each medium, because it would mix the clocks of several. What belongs to one frame of video is told by us, who
// alone see what is missing: a frame that lacks a piece is not passed on, and the next one is marked as following a
// loss.
#pragma once

#include "companions/engine/network/source/av1_depacketizer.h"
#include "companions/engine/network/source/parameter_set_filter.h"
#include "companions/engine/network/source/rtp_receiver.h"
#include "companions/engine/network/source/sdp_reader.h"
#include "companions/engine/source/demuxer.h"

namespace orva::source {

class RtpMedium {
 public:
  // Returns null for a medium that nothing here can read.
  static std::unique_ptr<RtpMedium> Open(const SdpSession& session, const SdpMedium& medium, Ticks reorderLimit);
  RtpMedium(const SdpMedium& medium, Ticks reorderLimit) : description(medium), reorderLimit(reorderLimit) {}

  // The server has told the timestamp that stands for the start of all media.
  void SetZero(uint32_t timestamp) { announcedZero = timestamp; }
  void Take(std::string_view datagram, std::string_view sender, int64_t now);
  // Returns false when there is no whole packet yet. Its stream is an index in Streams.
  bool Next(SourcePacket& packet, int64_t now);

  const SdpMedium& Description() const { return description; }
  const RtpReceiver& Receiver() const { return *receiver; }
  std::string WriteReport(int64_t now) { return receiver->WriteReport(now); }
  int64_t NextDue() const { return receiver->NextDue(); } // when Next may have something even if nothing comes
  const std::vector<StreamInfo>& Streams() const { return hasFrames ? own : demuxer.Streams(); } // Next may add some
  bool HasOwnTimes() const { return hasOwnTimes; } // they are the container's inside RTP, such as a transport stream's
  int64_t SenderZero() const;                      // the sender's time at 0, in ticks; NoTime before the first report
  bool HasAnnouncedZero() const { return announcedZero.has_value(); }
  int Breaks() const { return breaks; } // how often a loss has interrupted the video
  // Since then video is missing, and the next key frame hasn't come.
  std::optional<int64_t> BrokenSince() const { return brokenSince; }
  bool HasHadTooMuch() const { return hasHadTooMuch; }

 private:
  struct Frame {
    std::vector<uint8_t> data = {};
    int64_t count = 0;
    bool isDamaged = false, hasMarker = false;
    bool isAfterLoss = false; // what is missing may be its beginning
  };
  struct CloseIo {
    void operator()(AVIOContext* io) const;
  };
  struct FreeParser {
    void operator()(AVCodecParserContext* parser) const { av_parser_close(parser); }
  };
  bool OpenDemuxer(const SdpSession& session);
  bool OpenFrames();
  void SetCodec(AVCodecID codec);
  static int ReadPayload(void* self, uint8_t* buffer, int capacity);
  bool NextOfFrames(SourcePacket& packet, int64_t now);
  bool NextOfOthers(SourcePacket& packet, int64_t now);
  void AddToFrame(const RtpPayload& payload);
  bool FinishFrame(SourcePacket& packet);
  bool HasBeginning(const Frame& whole);
  bool HasParameterSets(const Frame& whole);
  bool IsKeyFrame(const SourcePacket& packet);
  int64_t FindZero(int64_t count) const;
  int64_t TimeOf(int64_t count) const;

  const SdpMedium description;
  const Ticks reorderLimit;
  std::unique_ptr<AVIOContext, CloseIo> io;
  Demuxer demuxer; // after what it reads from
  std::optional<RtpReceiver> receiver;
  std::string_view payload; // for the demuxer
  uint32_t clockRate = 90000;
  uint16_t rawSequence = 0;
  bool hasOwnTimes = false, hasHadTooMuch = false;

  std::optional<uint32_t> announcedZero;
  std::optional<int64_t> zero;      // the count that has the time 0
  std::optional<int64_t> libavZero; // the one that libav begins with

  // ---- For media that consist of frames
  bool hasFrames = false, isAv1 = false;
  std::vector<StreamInfo> own;
  std::optional<PacketForm> form;
  std::unique_ptr<AVCodecParserContext, FreeParser> parser; // tells the key frames
  CodecContextPointer parserCodec;
  ParameterSetFilter parameterSets;
  Av1Depacketizer av1;
  const PacketPointer piece = Own(av_packet_alloc());
  std::optional<Frame> frame;
  std::optional<RtpPayload> held;          // begins the next frame
  std::optional<int64_t> finishedByMarker; // the count of the last frame that was
  int breaks = 0;
  std::optional<int64_t> brokenSince;
  bool followsLoss = true; // what came before we did is missing, too
  bool marksPieces = false, endsAtMarker = false;
  bool repeatsSets = false; // the last key frame had its own
  std::vector<uint8_t> sets;
};

} // namespace orva::source

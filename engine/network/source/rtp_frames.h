// An RtpFrames joins the payloads of one medium to frames. libavformat doesn't notice missing packets. Here, a frame
// that lacks a piece is not passed on, and the next one is marked as following a loss.
#pragma once

#include "engine/network/source/av1_depacketizer.h"
#include "engine/network/source/parameter_set_filter.h"
#include "engine/network/source/rtp_clock.h"
#include "engine/network/source/rtp_receiver.h"
#include "engine/network/source/rtp_unpacker.h"

namespace orva::source {

class RtpFrames {
 public:
  // All three outlive it. The unpacker gives the pieces of frames.
  RtpFrames(const SdpMedium& description, RtpUnpacker& unpacker, RtpClock& clock)
      : description(description), unpacker(unpacker), clock(clock) {}
  bool Open(); // false: nothing here knows the codec

  // Returns false when there is no whole frame yet.
  bool Next(SourcePacket& packet, RtpReceiver& receiver, int64_t now);

  const std::vector<StreamInfo>& Streams() const { return streams; }
  int Breaks() const { return breaks; } // how often a loss has interrupted the video
  // Since when video is missing; nothing once the next key frame has come.
  std::optional<int64_t> BrokenSince() const { return brokenSince; }
  bool HasHadTooMuch() const { return hasHadTooMuch; }

 private:
  struct Frame {
    std::vector<uint8_t> data = {};
    size_t receivedBytes = 0; // some of which only their depacketizer has yet
    int64_t count = 0;
    bool isDamaged = false, hasMarker = false;
    bool isAfterLoss = false;  // what is missing may be its beginning
    bool mayLackStart = false; // the first one, which may have begun before we joined
  };
  struct FreeParser {
    void operator()(AVCodecParserContext* parser) const { av_parser_close(parser); }
  };
  void SetCodec(AVCodecID codec);
  void Add(const RtpPayload& payload);
  bool Finish(SourcePacket& packet);
  std::optional<bool> HasBeginning(const Frame& whole);
  bool HasParameterSets(const Frame& whole);
  bool IsKeyFrame(const SourcePacket& packet);

  const SdpMedium& description;
  RtpUnpacker& unpacker;
  RtpClock& clock;

  // ---- The codec
  bool isAv1 = false;
  std::vector<StreamInfo> streams;
  std::optional<PacketForm> form;
  std::unique_ptr<AVCodecParserContext, FreeParser> parser; // tells the key frames
  CodecContextPointer parserCodec;
  ParameterSetFilter parameterSets;
  Av1Depacketizer av1;

  // ---- What has come
  const PacketPointer piece = Own(av_packet_alloc());
  std::optional<Frame> frame;
  std::optional<RtpPayload> held;          // begins the next frame
  std::optional<int64_t> finishedByMarker; // the count of the last frame that was
  bool marksPieces = false, endsAtMarker = false;
  bool hasHadTooMuch = false;

  // ---- Losses
  bool isJoining = true, hasKeyFrame = false;
  int breaks = 0;
  std::optional<int64_t> brokenSince;
  bool followsLoss = true;  // what came before we did is missing, too
  bool repeatsSets = false; // the last key frame had its own
  std::vector<uint8_t> sets;
};

} // namespace orva::source

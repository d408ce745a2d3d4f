// An RtpFrames joins the payloads of one medium to frames. libavformat doesn't notice missing packets. Here, a frame
// that lacks a piece is not passed on, and the next one is marked as following a loss.
#pragma once

#include "engine/network/source/av1_depacketizer.h"
#include "engine/network/source/jpeg_size.h"
#include "engine/network/source/parameter_set_filter.h"
#include "engine/network/source/rtp_receiver.h"
#include "engine/network/source/rtp_unpacker.h"
#include "engine/syntax/h264_syntax.h"

namespace orva::source {

class RtpFrames {
 public:
  // Both outlive it. The unpacker gives the pieces of frames.
  RtpFrames(const SdpMedium& description, RtpUnpacker& unpacker) : description(description), unpacker(unpacker) {}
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
    explicit Frame(const RtpPayload& first)
        : count(first.count), arrival(first.arrival), steadyStamp(first.steadyStamp), isAfterLoss(first.followsLoss) {}

    std::vector<uint8_t> data = {};
    size_t receivedBytes = 0; // some of which only their depacketizer has yet
    int64_t count, arrival;
    uint32_t steadyStamp;
    bool isDamaged = false, hasMarker = false;
    bool isAfterLoss;          // what is missing may be its beginning
    bool mayLackStart = false; // the first one, which may have begun before we joined
    size_t slicesEnd = 0;      // what comes behind it may be for the next picture; 0: there is no slice yet
    std::optional<h264::Field> unpaired = {}; // its only field so far
  };
  struct FreeParser {
    void operator()(AVCodecParserContext* parser) const { av_parser_close(parser); }
  };
  struct SliceStart {
    bool isFirst = false; // in its picture
    std::optional<h264::Field> field;
  };
  void SetCodec(AVCodecID codec);
  void Add(const RtpPayload& payload);
  std::optional<SliceStart> FindSlice(Bytes units);
  bool AddPiece(Bytes bytes, const RtpPayload& payload);
  std::vector<uint8_t> TakeBegun();
  void BeginNext(const RtpPayload& payload);
  bool IsEnded() const;
  bool Finish(Frame done, SourcePacket& packet, RtpReceiver& receiver);
  std::optional<bool> HasBeginning(const Frame& whole);
  bool HasParameterSets(const Frame& whole);
  bool IsKeyFrame(const SourcePacket& packet);

  const SdpMedium& description;
  RtpUnpacker& unpacker;

  // ---- The codec
  bool isAv1 = false, hasSlices = false; // the latter: which tell where a picture begins
  std::vector<StreamInfo> streams;
  std::optional<PacketForm> form;
  std::unique_ptr<AVCodecParserContext, FreeParser> parser; // tells the key frames
  CodecContextPointer parserCodec;
  ParameterSetFilter parameterSets;
  h264::SliceParser fields;
  Av1Depacketizer av1;
  std::optional<JpegSize> jpegSize; // of images

  // ---- What has come
  const PacketPointer piece = Own(av_packet_alloc());
  std::optional<Frame> frame, ended;       // the latter has the same time as the next
  std::optional<RtpPayload> held;          // begins the next frame
  std::vector<uint8_t> begun;              // comes before that
  std::optional<int64_t> finishedByMarker; // the count of the last frame that was
  bool marksPieces = false, endsAtMarker = false;
  bool hasHadTooMuch = false;

  // ---- Losses
  bool isJoining = true;
  int breaks = 0;
  std::optional<int64_t> brokenSince;
  bool followsLoss = true;  // what came before we did is missing, too
  bool repeatsSets = false; // the last key frame had its own
  std::vector<uint8_t> sets;
};

} // namespace orva::source

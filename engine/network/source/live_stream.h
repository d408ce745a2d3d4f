// A LiveStream is one elementary stream of a network input. What a container or an SDP says of a live stream is often
// missing or out of date, so the format is learnt by decoding a packet, and again whenever the packets' headers change.
#pragma once

#include "engine/source/decoders.h"

#include <deque>

namespace orva::source {

// Marks the first frame after a loss, at which the decoder is restarted. Some streams refresh the picture gradually,
// and only a decoder that starts there reports when the picture is complete.
inline void MarkAsResumed(SourcePacket& packet) { packet.libav->flags |= AV_PKT_FLAG_CORRUPT; }
inline bool TakeResumption(SourcePacket& packet) {
  const bool isMarked = packet.libav->flags & AV_PKT_FLAG_CORRUPT;
  packet.libav->flags &= ~AV_PKT_FLAG_CORRUPT;
  return isMarked;
}

class LiveStream {
 public:
  // Returns false when the packet is of no use, like all video before the first key frame, and after a loss before the
  // next. Audio that has no format number is replaced by its PCM, so that it can be passed on and recorded like any
  // other.
  bool Take(const StreamInfo& announced, SourcePacket& packet);
  void Trust(const StreamInfo& announced); // takes the format of raw video or PCM as it is announced

  // This is null until a packet has told the format, and another object after each change.
  const std::shared_ptr<const StreamInfo>& Info() const { return info; }
  bool IsDescribed() const { return info && (info->kind != StreamKind::Video || info->frameRate.num); }
  int ReorderDepth() const { return reorderDepth; }
  // Whether it has refused the packet only because an earlier one is lost.
  bool AwaitsKeyFrame(const SourcePacket& refused) const {
    return brokenSince && !(refused.libav->flags & AV_PKT_FLAG_CORRUPT);
  }
  bool HasDts() const { return hasDts; } // false: the sender has the order of the frames only in their PTS

 private:
  bool Admit(SourcePacket& packet);
  bool TakeVideo(const StreamInfo& announced, SourcePacket& packet);
  bool DescribeVideo(const StreamInfo& announced, const SourcePacket& keyFrame);
  void MeasureFrameRate(int64_t time);
  bool TakeAudio(const StreamInfo& announced, SourcePacket& packet);
  bool DescribeAudio(const StreamInfo& announced, const SourcePacket& packet);
  void CompleteAudioTime(AVPacket& packet);
  bool ReplaceByPcm(SourcePacket& packet);
  bool GiveUp(const StreamInfo& announced);
  void Publish(const StreamInfo& found);

  std::shared_ptr<const StreamInfo> info;
  std::shared_ptr<const AVCodecParameters> undecodable; // no decoder opens for these: tried and logged once
  int reorderDepth = 0;
  bool hasDts = true;
  std::optional<int64_t> brokenSince; // the time of the first frame that was lost
  std::optional<int64_t> resumedAt;   // and of the key frame after it
  // The format was learnt from these.
  std::shared_ptr<const AVCodecParameters> parameters;
  std::vector<uint8_t> header;
  std::vector<uint8_t> scratch;
  std::deque<SourcePacket> silentPackets; // the first packets of Vorbis and others yield no audio
  std::vector<int64_t> firstTimes;        // while the frame rate is unknown
  int64_t frameDuration = 0, lastGivenTime = NoTime, nextTime = NoTime; // of audio
  std::unique_ptr<AudioDecoder> pcmDecoder;                             // for audio without a format number
};

} // namespace orva::source

// Some containers lose frames without a mark: the continuity counter of a transport stream wraps after 16 packets, and
// a program stream has none. But the codecs count the frames in the order in which they are shown. Where both this
// count and the times have a hole, a frame is missing; an encoder that has left one out itself goes on counting.
#pragma once

#include "engine/repair/salvage.h"
#include "engine/source/stream_info.h"

namespace orva::repair {

class FrameOrder {
 public:
  explicit FrameOrder(const source::StreamInfo& stream);
  ~FrameOrder();

  void MeetLoss() { isBehindLoss = true; } // somewhere before the next packet
  // Add is called for each packet in decode order, and End behind the last. They return the group that turns out to
  // lack a frame.
  std::optional<GroupTimes> Add(const source::SourcePacket& packet);
  std::optional<GroupTimes> End();

 private:
  struct Frame {
    int64_t order, time, dts = 0;
    bool followsLoss = false;
  };
  class MpegCount;

  int64_t OrderOf(const source::SourcePacket& packet);
  std::optional<GroupTimes> Examine(std::vector<Frame> frames, int64_t end) const;
  static int64_t FindHeadless(const std::vector<Frame>& frames, const Frame& usual);

  const CodecContextPointer context = Own(avcodec_alloc_context3(nullptr));
  std::unique_ptr<AVCodecParserContext, void (*)(AVCodecParserContext*)> parser;
  std::unique_ptr<MpegCount> mpegCount; // null: another codec
  std::vector<Frame> group;             // since the last key frame
  bool isBehindLoss = false;
};

} // namespace orva::repair

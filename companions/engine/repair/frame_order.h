// A transport stream counts its packets only up to 16, so a frame may be lost without a mark. But the codecs count the
// frames in the order in which they are shown. Where both this count and the times have a hole, a frame is missing; an
// encoder that has left one out itself goes on counting.
#pragma once

#include "companions/engine/source/stream_info.h"

namespace orva::repair {

class FrameOrder {
 public:
  explicit FrameOrder(const source::StreamInfo& stream);

  void Add(const source::SourcePacket& packet, bool followsLoss); // in decode order
  // Looks at the frames since the key frame before the last one, or at the end of the stream at all that are left.
  bool IsFrameMissing(bool isAtEnd);
  // Those that IsFrameMissing has looked at belong to two groups, and the second one has lost its key frame. This is
  // the decode time of the first frame there.
  std::optional<int64_t> HeadlessGroup() const { return headlessGroup; }

 private:
  struct Frame {
    int64_t order, time, decodeTime = 0;
    bool followsLoss = false;
  };
  int64_t OrderOf(const source::SourcePacket& packet);
  void FollowTimeCode(const source::SourcePacket& packet);
  static std::optional<int64_t> FindHeadlessGroup(const std::vector<Frame>& frames, const Frame& usual);

  const CodecContextPointer context = Own(avcodec_alloc_context3(nullptr));
  std::unique_ptr<AVCodecParserContext, void (*)(AVCodecParserContext*)> parser;
  std::vector<Frame> group, complete;
  const int frameRate;
  int lastReference = 0; // of MPEG-2, in its group, like the next ones
  std::optional<int> timeCode;
  int64_t startTime = 0, shownInGroup = 0; // the latter: how long its frames are
  int framesInGroup = 0;
  bool hasLostFrame = false; // since the last call of IsFrameMissing
  std::optional<int64_t> headlessGroup;
};

} // namespace orva::repair

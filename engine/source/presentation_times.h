// AVI, ASF and bare video store no PTS, and MPEG streams only some. With B-frames they are not the DTS, and a copy into
// another container would show its frames in the wrong order. Some muxers leave them out of MP4, too. PresentationTimes
// finds the order of the frames in one video stream, and holds each packet back until its place is known. Only one
// thread at a time may use it.
#pragma once

#include "engine/source/stream_info.h"

extern "C" {
#include <libavcodec/bsf.h>
}

#include <deque>

namespace orva::source {

class PresentationTimes {
 public:
  // `format`: libav's name of the demuxer. Matroska lacks them where it holds the video as AVI does.
  static bool AreMissingIn(std::string_view format, const StreamInfo& stream);
  static bool CanBeFound(const StreamInfo& stream); // and differ from the DTS
  explicit PresentationTimes(const StreamInfo& stream);

  // Call this for each packet in decode order, unless Add does. The frames are shown in rising order of the results.
  int64_t OrderNext(const SourcePacket& packet);

  void Add(const SourcePacket& packet); // in decode order
  // Takes the oldest packet, once its time is known or no more will follow. A time that the container gave is kept.
  bool Take(SourcePacket& packet, bool isAtEnd);

 private:
  struct Held {
    SourcePacket packet;
    int64_t order;
    int lead; // it is shown when the packet so many places later is decoded
  };

  struct FilterDeleter {
    void operator()(AVBSFContext* filter) const { av_bsf_free(&filter); }
  };

  bool Unpack(SourcePacket& packet);
  void ForgetTimesOfLast();
  bool IsOldestPlaced() const;

  const int delay; // frames from the first one that is decoded to the first one that is shown
  const CodecContextPointer context = Own(avcodec_alloc_context3(nullptr));
  std::unique_ptr<AVCodecParserContext, void (*)(AVCodecParserContext*)> parser;
  std::unique_ptr<AVBSFContext, FilterDeleter> unpacker; // of MPEG-4
  std::deque<Held> held;
  int64_t highestOrder = 0, orderBase = 0;
  int64_t longestStep = TicksPerSecond; // from one frame to the next
};

} // namespace orva::source

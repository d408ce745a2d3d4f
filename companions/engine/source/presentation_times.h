// AVI, ASF and bare H.264 or H.265 store no presentation times, and MPEG program streams only some. With B-frames they
// are not the decode times, and a copy into another container would show its frames in the wrong order.
// PresentationTimes finds the order in the packets of one video stream, and holds each back until it knows its place.
// Only one thread at a time may use it.
#pragma once

#include "companions/engine/source/stream_info.h"

#include <deque>

namespace orva::source {

class PresentationTimes {
 public:
  static bool AreMissing(std::string_view format, const StreamInfo& stream); // `format`: libav's name of the demuxer
  explicit PresentationTimes(const StreamInfo& stream);

  void Add(const SourcePacket& packet); // in decode order
  // Takes the oldest packet, once its time is known or no more will follow. A time that the container gave is kept.
  bool Take(SourcePacket& packet, bool isAtEnd);

 private:
  struct Held {
    SourcePacket packet;
    int64_t order;
    int lead; // it is shown when the packet so many places later is decoded
  };

  int64_t OrderOf(const SourcePacket& packet);

  const int delay; // frames from the first one that is decoded to the first one that is shown
  const CodecContextPointer context = Own(avcodec_alloc_context3(nullptr));
  std::unique_ptr<AVCodecParserContext, void (*)(AVCodecParserContext*)> parser;
  std::deque<Held> held;
  int64_t highestOrder = 0, orderBase = 0;
  bool isPacked = false; // its frames have no packets of their own, so their times are left to the decoder
};

} // namespace orva::source

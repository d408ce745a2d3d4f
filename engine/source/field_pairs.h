// In a transport stream, the two fields of an H.264 frame come in packets of their own, and only the first has times.
// FieldPairs makes one packet of them, as other containers have it, so that packets, frames and times agree. Only one
// thread at a time may use it.
#pragma once

#include "engine/source/stream_info.h"
#include "engine/syntax/h264_syntax.h"

#include <deque>

namespace orva::source {

class FieldPairs {
 public:
  static bool MayCome(std::string_view format, const StreamInfo& stream); // `format`: libav's name of the demuxer

  void Add(const SourcePacket& packet);          // in decode order
  bool Take(SourcePacket& packet, bool isAtEnd); // the oldest one, unless its second field may still come

 private:
  struct Held {
    SourcePacket packet;
    std::optional<h264::Field> unpaired; // its only field so far
  };
  std::optional<h264::Field> FieldOf(Bytes packet);

  h264::SliceParser parser;
  std::deque<Held> held;
};

} // namespace orva::source

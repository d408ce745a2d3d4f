// Some senders repeat the parameter sets before every slice of a key frame. libav's parser would begin a new frame at
// each of them. Others leave start codes in their packets, and no player takes the empty units between these.
#pragma once

#include "engine/bitstream.h"
#include "engine/source/stream_info.h"

namespace orva::source {

class ParameterSetFilter {
 public:
  // Removes empty units, and the sets that the frame already has, from a payload that libav has taken out of RTP.
  // Returns whether anything is left.
  bool Apply(AVPacket& payload, AVCodecID codec);

 private:
  int64_t time = NoTime;
  std::vector<uint8_t> sets, found; // the former are those of the frame with this time
};

} // namespace orva::source

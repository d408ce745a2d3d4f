// These two make up for what libavformat does with the frames of a transport stream.
#pragma once

#include "engine/source/stream_info.h"

#include <set>
#include <string_view>

namespace orva::source {

// Where no program map has come yet, libavformat guesses what a stream is, and may take pictures for audio. So the
// frames before the first map are kept from it.
class TransportOpening {
 public:
  // Takes an RTP packet and its payload. Returns what to pass on, which is valid until the next call.
  std::string_view Filter(std::string_view packet, std::string_view payload);

 private:
  bool hasTable = false, hasMap = false; // of the programs; of one of them
  std::string kept;
};

// libavformat marks the frame that it returns when it meets the damage, which is in the next one of the stream.
class DamageMarks {
 public:
  bool Move(SourcePacket& packet); // returns whether the packet is damaged

 private:
  std::set<int> marked; // the streams whose last packet was
};

} // namespace orva::source

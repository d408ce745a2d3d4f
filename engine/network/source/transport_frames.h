// These correct how libavformat handles the frames of a transport stream.
#pragma once

#include "engine/source/stream_info.h"

#include <set>
#include <string_view>

namespace orva::source {

// Returns the first PMT in these packets, with what fills its own. libavformat 5.1 keeps the first codec of a PID for
// good, so a stream with another PMT needs a new demuxer.
std::string_view FindPmt(std::string_view packets);

// Before the first PMT, libavformat guesses what a stream is, and may take video for audio. So it doesn't get the
// frames that come before the first PMT.
class TransportOpening {
 public:
  // Takes an RTP packet and its payload. Returns what to pass on, which is valid until the next call.
  std::string_view Filter(std::string_view packet, std::string_view payload);

 private:
  bool hasPat = false, hasPmt = false; // the PAT; a PMT
  std::string kept;
};

// When libavformat meets damage, it marks the frame that it is returning. The damage is in the next frame of that
// stream.
class DamageMarks {
 public:
  bool Move(SourcePacket& packet); // returns whether the packet is damaged

 private:
  std::set<int> marked; // the streams whose last packet was
};

} // namespace orva::source

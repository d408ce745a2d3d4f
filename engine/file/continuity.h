// The packets of a transport stream are counted for each PID, so that one sees where some are missing. A muxer that has
// started anew, as where a track joins, says so, and counts from 0.
#pragma once

#include "engine/file/file_bytes.h"
#include "engine/pmt.h"

#include <set>

namespace orva::source {

class Continuity {
 public:
  explicit Continuity(uint64_t start = 0) : position(start) {}

  void Check(const FileBytes& bytes, uint64_t end); // up to a place behind the end
  // Returns whether a packet was missing before this place, since the last call for this PID.
  bool TakeBreakBefore(uint32_t pid, uint64_t place);
  bool IsWhole() const { return isWhole; }
  bool HasOtherCodec() const { return hasOtherCodec; } // A PID goes on with another one.

 private:
  uint64_t position;
  bool isWhole = true, hasOtherCodec = false;
  struct Codec {
    uint8_t type;
    int others; // tables in a row that say another one
  };
  std::map<uint32_t, Codec> codecs;              // by PID, as all that follows
  std::map<uint32_t, uint32_t> last;             // counters
  std::map<uint32_t, std::set<uint64_t>> breaks; // the places of the packets behind them
};

} // namespace orva::source

// The packets of a transport stream are counted for each PID, so that one sees where some are missing.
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
  bool HasBreakBefore(uint32_t pid, uint64_t place);
  bool IsWhole() const { return isWhole; }
  bool HasOtherCodec() const { return hasOtherCodec; } // A PID now has another one than before.

 private:
  uint64_t position;
  bool isWhole = true, hasOtherCodec = false;
  StreamTypes types;
  std::map<uint32_t, uint32_t> last;             // counters
  std::map<uint32_t, std::set<uint64_t>> breaks; // the places of the packets behind them
};

} // namespace orva::source

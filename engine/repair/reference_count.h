#pragma once

#include "engine/syntax/h264_syntax.h"

namespace orva::repair {

// Each reference frame of H.264 raises the frame number by 1. A decoder conceals a missing one without a complaint, so
// this counts them.
class ReferenceCount {
 public:
  // Returns how many are missing, or nothing when the frame can't be read.
  std::optional<uint32_t> MissingBefore(Bytes packet);
  bool MayHaveGaps() const { return mayHaveGaps; } // on purpose
  bool IsField(Bytes packet) const;

 private:
  h264::SliceParser parser;
  std::optional<uint32_t> last;
  bool mayHaveGaps = false;
};

} // namespace orva::repair

// A PcmStretcher keeps audio in step with another clock than that of its source. No two crystals agree, and a hundred
// parts in a million are a third of a second in an hour.
#pragma once

#include "engine/api/media_types.h"

#include <vector>

namespace orva {

class PcmStretcher {
 public:
  // `missing` seconds of audio are to be added, or removed if it is negative. The audio that follows is stretched for
  // that within some seconds, but never so much that it would be heard.
  void MakeUpFor(double missing, double within);
  // Returns the block, as a rule as it is. Else it has some samples more or fewer, and is valid until the next call.
  // Its first and last sample stay, so that the blocks join without a click.
  Bytes Apply(const PcmFormat& format, Bytes pcm);

 private:
  double stretch = 0; // frames to add for each one; below 0: to remove
  double pendingFrames = 0;
  std::vector<uint8_t> stretched;
};

} // namespace orva

// A host's own encoder may send its parameter sets only once, or repeat only a part of them. A file or a stream that
// began without them could not be played.
#pragma once

#include "engine/api/media_types.h"

#include <vector>

namespace orva {

class ParameterSets {
 public:
  // Remembers the sets of a packet if they are complete. One that lacks them gets the last ones if it needs them; it is
  // valid until the next call.
  void Complete(uint32_t codec, bool needsThem, Packet* packet);

 private:
  std::vector<uint8_t> latest, scratch;
};

} // namespace orva

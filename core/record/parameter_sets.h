// A host's own encoder may send its parameter sets only once. A file that began without them could not be played.
#pragma once

#include "engine/bitstream.h"
#include "engine/media_types.h"

#include <vector>

namespace orva {

class ParameterSets {
 public:
  // Remembers the sets of a key frame. One that lacks them gets the last ones where it begins a file; it is valid until
  // the next call.
  void Complete(uint32_t codec, bool beginsFile, Packet* keyFrame) {
    if (codec != color::H264 && codec != color::H265) return;
    const Bytes frame(keyFrame->data, keyFrame->length);
    const bool hasOwn = FindParameterSets(codec, frame, scratch);
    if (hasOwn) latest = scratch;
    if (hasOwn || !beginsFile) return;
    scratch = latest;
    scratch.insert(scratch.end(), frame.begin(), frame.end());
    keyFrame->data = scratch.data();
    keyFrame->length = uint32_t(scratch.size());
  }

 private:
  std::vector<uint8_t> latest, scratch;
};

} // namespace orva

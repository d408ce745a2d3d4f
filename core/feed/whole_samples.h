// A host may read its PCM from a pipe, whose blocks end anywhere. WholeSamples keeps what a block has of its last
// sample of all channels, and the next block goes on with it, whether the audio is recorded at that time or not. Any
// thread may call.
#pragma once

#include "core/audio/pcm.h"

#include <map>
#include <mutex>
#include <vector>

namespace orva {

class WholeSamples {
 public:
  // Returns the whole samples that there are now. `memory` may hold them.
  PcmBytes Join(uint32_t stream, PcmBytes block, size_t bytesOfSample, std::vector<uint8_t>& memory) {
    const std::lock_guard guard(lock);
    std::vector<uint8_t>& rest = rests[{stream, bytesOfSample}];
    if (!bytesOfSample || (rest.empty() && block.size() % bytesOfSample == 0)) return block;
    memory.reserve(rest.size() + block.size());
    memory = rest;
    memory.insert(memory.end(), block.begin(), block.end());
    const size_t whole = memory.size() - memory.size() % bytesOfSample;
    rest.assign(memory.begin() + ptrdiff_t(whole), memory.end());
    return PcmBytes(memory).first(whole);
  }

 private:
  std::mutex lock;                                                        // guards the map
  std::map<std::pair<uint32_t, size_t>, std::vector<uint8_t>> rests = {}; // by stream and bytes of a sample
};

} // namespace orva

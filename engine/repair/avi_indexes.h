// AVI files have indexes of their chunks. With a false one, a demuxer loses frames although all chunks are there.
// Without any it finds them all.
#pragma once

#include "engine/repair/salvage.h"

namespace orva::repair {

class AviIndexes {
 public:
  // Each chunk with media or an index has to come here, in their order.
  void Pass(uint64_t start, uint32_t name, uint32_t bytes) { chunks.push_back({start, name, bytes}); }

  // Returns patches that hide each index which contradicts these chunks. The header ends at the first chunk.
  std::vector<source::Patch> HideFalseOnes(FileWindow& window) const;

 private:
  struct Chunk {
    uint64_t start;
    uint32_t name, bytes;
  };

  bool Has(uint64_t start, uint32_t stream, std::optional<uint32_t> bytes) const;
  bool IsPlainIndexTrue(FileWindow& window, const Chunk& index) const;
  bool IsStreamIndexTrue(FileWindow& window, uint64_t content) const;

  std::vector<Chunk> chunks;
};

} // namespace orva::repair

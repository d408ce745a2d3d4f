// AVI files have indexes of their chunks. A demuxer that relies on a false one loses frames, though all chunks are
// there. It can do without.
#pragma once

#include "engine/repair/salvage.h"

namespace orva::repair {

class AviIndexes {
 public:
  // Each chunk with media or an index has to come here, in their order.
  void Pass(uint64_t start, uint32_t name, uint32_t bytes) { chunks.push_back({start, name, bytes}); }

  // Returns what hides each index that contradicts these chunks. The header ends at the first one.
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

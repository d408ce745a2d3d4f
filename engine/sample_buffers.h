// SampleBuffers has the captured or decoded samples that the library's callbacks get. Two buffers are used in turn: a
// sample stays intact until the callback of the next one has returned.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace orva {

class SampleBuffers {
 public:
  uint8_t* Next(size_t bytes) {
    std::vector<uint8_t>& buffer = buffers[turn ^= 1];
    if (buffer.size() < bytes + VectorPadding) buffer.resize(bytes + VectorPadding);
    return buffer.data();
  }

 private:
  static constexpr size_t VectorPadding = 64; // vector code reaches a little behind the last row
  std::vector<uint8_t> buffers[2];
  int turn = 0;
};

} // namespace orva

// These read and write single samples of PCM, for code that works the same for 8, 16, 24 and 32 bits.
#pragma once

#include <cstdint>

namespace orva {

// The highest bit stands at the top of the word. PCM of 8 bits counts from 128, all others are signed.
inline int32_t LoadSample(const uint8_t* from, uint32_t bytes) {
  uint32_t word = 0;
  for (uint32_t i = 0; i < bytes; ++i) word = word >> 8 | uint32_t(from[i]) << 24;
  return int32_t(bytes == 1 ? word ^ 0x80000000 : word);
}
inline void StoreSample(int32_t sample, uint8_t* to, uint32_t bytes) {
  const uint32_t word = bytes == 1 ? uint32_t(sample) ^ 0x80000000 : uint32_t(sample);
  for (uint32_t i = 0; i < bytes; ++i) to[i] = uint8_t(word >> 8 * (4 - bytes + i));
}

} // namespace orva

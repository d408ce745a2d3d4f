// Reads the fields of an H.264 or H.265 NAL unit. Past its end everything reads as 0, and IsValid turns false. The
// position goes on, so that every loop up to one ends.
#pragma once

#include "engine/bitstream.h"

#include <algorithm>

namespace orva {

class BitReader {
 public:
  explicit BitReader(Bytes unit) : rest(unit) {}

  bool IsValid() const { return isValid; }
  size_t Position() const { return 8 * bytesRead - bitsLeft; }
  Bytes Rest() const { return rest; } // behind the byte that is being read, as they stand in the unit
  bool Flag() {
    if (!bitsLeft) NextByte();
    return byte >> --bitsLeft & 1;
  }
  uint32_t Bits(uint32_t count) {
    uint32_t value = 0;
    while (count--) value = value << 1 | Flag();
    return value;
  }
  // Reads an Exp-Golomb number. One above `most` makes the unit invalid and reads as 0, which bounds every loop over
  // it.
  uint32_t Number(uint32_t most = UINT32_MAX) {
    uint32_t zeros = 0;
    while (isValid && !Flag()) isValid &= ++zeros < 32;
    const uint32_t value = isValid ? (1u << zeros) - 1 + Bits(zeros) : 0;
    isValid &= value <= most;
    return isValid ? value : 0;
  }
  int32_t SignedNumber(uint32_t most) {
    const int32_t code = int32_t(Number(2 * most));
    return code % 2 ? (code + 1) / 2 : -code / 2;
  }
  void SkipNumbers(uint32_t count) {
    while (count--) Number();
  }

 private:
  void NextByte() {
    if (zeroBytes >= 2 && !rest.empty() && rest[0] == 3) { // keeps start codes out
      rest = rest.subspan(1);
      zeroBytes = 0;
    }
    isValid &= !rest.empty();
    byte = rest.empty() ? 0 : rest[0];
    rest = rest.subspan(std::min<size_t>(rest.size(), 1));
    bitsLeft = 8;
    ++bytesRead;
    zeroBytes = byte ? 0 : zeroBytes + 1;
  }

  Bytes rest;
  size_t bytesRead = 0;
  uint8_t byte = 0;
  uint32_t bitsLeft = 0, zeroBytes = 0;
  bool isValid = true;
};

} // namespace orva

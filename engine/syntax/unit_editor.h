// Changes the headers of slices of H.264 and H.265, and leaves their data as it is.
#pragma once

#include "engine/syntax/bit_reader.h"

#include <bit>

namespace orva {

// A UnitEditor copies what follows the header of a NAL unit, and replaces some fields.
class UnitEditor {
 public:
  UnitEditor(Bytes unit, size_t headerBytes, std::vector<uint8_t>& out) : source(unit.subspan(headerBytes)), out(out) {}

  void CopyTo(size_t position) {
    while (source.Position() < position) Write(source.Flag(), 1);
  }
  void SkipTo(size_t position) {
    while (source.Position() < position) source.Flag();
  }
  void Replace(uint32_t value, uint32_t count) {
    Write(value, count);
    source.Bits(count);
  }
  void Write(uint32_t value, uint32_t count) {
    pending = pending << count | (value & ((uint64_t(1) << count) - 1));
    for (pendingBits += count; pendingBits >= 8;) WriteByte(uint8_t(pending >> (pendingBits -= 8)));
  }
  void WriteNumber(uint32_t value) {
    const uint32_t width = uint32_t(std::bit_width(value + 1));
    Write(0, width - 1);
    Write(value + 1, width);
  }

  // CABAC data begins at a whole byte. The byte before it is never 0, so the escapes in the data stay right.
  void CopyAlignedData(uint8_t filler = 0xFF) {
    Write(filler, -pendingBits % 8);
    Append(out, source.Rest());
  }
  // Data that is not CABAC follows the header at once, and ends with the last bit that is set.
  void CopyShiftedData() {
    CopyTo((source.Position() + 7) / 8 * 8);
    uint32_t zeros = 0;
    for (const uint8_t byte : source.Rest()) {
      if (zeros < 2 || byte != Escape) Write(byte, 8);
      zeros = byte ? 0 : zeros + 1;
    }
    if (pending & ((1u << pendingBits) - 1)) Write(0, 8 - pendingBits);
  }

 private:
  static constexpr uint8_t Escape = 3; // This byte keeps start codes out of the data.

  void WriteByte(uint8_t byte) {
    if (zeroBytes >= 2 && byte <= Escape) {
      out.push_back(Escape);
      zeroBytes = 0;
    }
    out.push_back(byte);
    zeroBytes = byte ? 0 : zeroBytes + 1;
  }

  BitReader source;
  std::vector<uint8_t>& out;
  uint64_t pending = 0;
  uint32_t pendingBits = 0, zeroBytes = 0;
};

} // namespace orva

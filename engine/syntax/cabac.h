// This is the arithmetic decoder of H.265 (section 9.3 of the standard).
#pragma once

#include "engine/bitstream.h"

#include <algorithm>
#include <bit>

namespace orva {

class Cabac {
 public:
  // A context is how likely a decision is to be the usual one. It learns with each.
  class Context {
   public:
    Context() = default;
    Context(int slope, int offset, int quantizer) {
      const int state = std::clamp((slope * std::clamp(quantizer, 0, 51) >> 4) + offset, 1, 126);
      usual = state > 63;
      rank = uint8_t(usual ? state - 64 : 63 - state);
    }

   private:
    friend class Cabac;
    uint8_t rank = 0;
    bool usual = false;
  };

  // The data has no escapes. Behind its end everything reads as 0.
  void Begin(Bytes data) {
    rest = data;
    range = 510;
    isPastEnd = false;
    value = NextByte() << 8;
    value |= NextByte();
    needed = -8;
  }

  bool Decide(Context& context) {
    const uint32_t unlikely = UnlikelyRange[context.rank][range >> 6 & 3];
    range -= unlikely;
    const uint32_t border = range << 7;
    if (value < border) {
      if (context.rank < 62) ++context.rank;
      if (range < 256) Shift(1);
      return context.usual;
    }
    value -= border;
    range = unlikely;
    Shift(uint32_t(std::countl_zero(unlikely)) - 23);
    const bool result = !context.usual;
    if (!context.rank) context.usual = result;
    context.rank = AfterUnlikely[context.rank];
    return result;
  }

  bool Bypass() {
    value <<= 1;
    if (!++needed) Refill(0);
    const uint32_t border = range << 7;
    const bool result = value >= border;
    if (result) value -= border;
    return result;
  }
  uint32_t Bypass(uint32_t count) {
    uint32_t bits = 0;
    while (count--) bits = bits << 1 | Bypass();
    return bits;
  }

  // Returns whether the data ends here, or a part of it.
  bool Terminate() {
    range -= 2;
    if (value >= range << 7) return true;
    if (range < 256) Shift(1);
    return false;
  }

  // Behind the end comes a 1, and the rest of its byte is zeros, or a mark of the encoder's.
  bool HasEndMark() const { return !isPastEnd && lastByte << (8 + needed) & 0x80; }
  Bytes Rest() const { return rest; } // behind that byte
  bool IsPastEnd() const { return isPastEnd; }

 private:
  static const uint8_t UnlikelyRange[64][4], AfterUnlikely[64];

  uint32_t NextByte() {
    isPastEnd |= rest.empty();
    if (rest.empty()) return lastByte = 0;
    lastByte = rest[0];
    rest = rest.subspan(1);
    return lastByte;
  }
  void Refill(int shift) {
    value |= NextByte() << shift;
    needed -= 8;
  }
  void Shift(uint32_t count) {
    range <<= count;
    value <<= count;
    needed += int(count);
    if (needed >= 0) Refill(needed);
  }

  Bytes rest;
  uint32_t range = 0, value = 0; // The value has 7 more bits than the range.
  int needed = 0;                // -8 to -1: so many bits are left of the last byte
  uint8_t lastByte = 0;
  bool isPastEnd = false;
};

} // namespace orva

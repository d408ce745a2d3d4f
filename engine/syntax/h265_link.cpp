/*
 * Gives the CRA slices of a key frame the type of a BLA frame in place, so its length stays the
 * same.
 */
#include "engine/syntax/h265_link.h"

namespace orva::h265 {

void MarkBrokenLink(std::span<uint8_t> keyFrame) {
  constexpr uint8_t TypeMask = 63 << 1, CleanRandomAccess = 21 << 1, BrokenLink = 16 << 1, NoOutputOfPriorFrames = 0x40;
  Bytes rest = keyFrame;
  for (Bytes unit = NextUnit(rest); !unit.empty(); unit = NextUnit(rest)) {
    // The third byte is changed too, so shorter units are passed over.
    if (unit.size() < 3 || (unit[0] & TypeMask) != CleanRandomAccess) continue;
    uint8_t* const header = keyFrame.data() + (unit.data() - keyFrame.data());
    header[0] = (header[0] & ~TypeMask) | BrokenLink;
    header[2] &= ~NoOutputOfPriorFrames;
  }
}

} // namespace orva::h265

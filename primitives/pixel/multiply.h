// These multiply bytes in place: byte * value / 2^scaleFactor, to nearest with ties to even, at most 255.

namespace orva::PRIM_BUILD {

template <class Formula>
inline void ChangeRow(uint8_t* row, int width, Formula formula) {
  MapRow(
      width, [formula](const uint8_t* from, uint8_t* to) { Store(to, InWords(formula, Load(from))); }, From<1>{row},
      To<1>{row});
}

// The shift is 1 to 16. Almost a half is added, and the rest of it where the quotient is odd. From a shift of 10 on
// that sum would leave 16 bits, so one bit is taken off before and its rounding carried along.
inline void MultiplyShiftingRight(uint8_t value, uint8_t* row, int width, int shift) {
  const auto almostHalf = static_cast<uint16_t>((1u << (shift - 1)) - 1);
  if (shift < 10)
    ChangeRow(row, width, [=](Words bytes) {
      const Words product = bytes * value, odd = (product >> shift) & 1;
      return (product + almostHalf + odd) >> shift;
    });
  else
    ChangeRow(row, width, [=](Words bytes) {
      const Words product = bytes * value, halved = product >> 1, odd = (halved >> (shift - 1)) & 1;
      return (halved + (((product & 1) + almostHalf + odd) >> 1)) >> (shift - 1);
    });
}

// The shift is 0 to 7.
inline void MultiplyShiftingLeft(uint8_t value, uint8_t* row, int width, int shift) {
  ChangeRow(row, width, [=](Words bytes) {
    const Words product = bytes * value;
    return (product > 255 ? Words{} + 255 : product) << shift;
  });
}

template <int shift>
void MultiplyRow(uint8_t value, uint8_t* row, int width) {
  if constexpr (shift > 0)
    MultiplyShiftingRight(value, row, width, shift);
  else
    MultiplyShiftingLeft(value, row, width, -shift);
}

// A shift of 8 and more to the left leaves 255 wherever there was anything.
inline void SaturateRow(uint8_t* row, int width) { MultiplyShiftingLeft(255, row, width, 0); }

inline int MultiplyInPlace(uint8_t value, uint8_t* image, int step, int width, int height, int scaleFactor) {
  if (value == 0 || scaleFactor > 16) return Fill<uint8_t>(0, image, step, width, height);
  if (!image) return PrimNullPointer;
  if (IsEmpty(width, height)) return PrimBadSize;
  if (value == 1 && scaleFactor == 0) return PrimOk;
  for (int y = 0; y < height; ++y) {
    uint8_t* row = RowAt(image, step, y);
    if (scaleFactor > 0)
      MultiplyShiftingRight(value, row, width, scaleFactor);
    else if (scaleFactor > -8)
      MultiplyShiftingLeft(value, row, width, -scaleFactor);
    else
      SaturateRow(row, width);
  }
  return PrimOk;
}

} // namespace orva::PRIM_BUILD

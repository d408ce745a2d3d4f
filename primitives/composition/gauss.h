// This filters 8-bit images with one of two Gauss masks.
//
//   3x3: 1 2 1      5x5:  2   7  12   7   2     outer row
//        2 4 2            7  31  52  31   7     inner row
//        1 2 1           12  52 127  52  12     middle row
//                         7  31  52  31   7
//                         2   7  12   7   2
//
// The sums are divided by 16 and by 571 to nearest; a tie, which only 16 has, goes to the even value. Rows are done in
// tiles, down the columns first. Every value is kept to 16 bits, which lets the compiler use such lanes.

namespace orva::PRIM_BUILD {

inline constexpr int gaussTile = 1024, mostChannels = 4;

// `src` is the sample above and to the left of the tile; the samples of a channel stand `stride` apart.
inline void Gauss3x3Tile(const uint8_t* src, std::ptrdiff_t step, uint8_t* __restrict dst, int count, int stride) {
  uint16_t columns[gaussTile + 2 * mostChannels];
  for (int x = 0; x < count + 2 * stride; ++x) columns[x] = src[x] + 2 * src[step + x] + src[2 * step + x];
  for (int x = 0; x < count; ++x) {
    const uint16_t sum = columns[x] + 2 * columns[x + stride] + columns[x + 2 * stride];
    const uint16_t rounded = sum + 7 + (sum >> 4 & 1);
    dst[x] = static_cast<uint8_t>(rounded >> 4);
  }
}

// A line is five samples, weighed with each of the three different rows of the 5x5 mask, which are also its columns.
struct GaussLine {
  uint16_t outer, inner, middle;

  GaussLine(const uint8_t* samples, std::ptrdiff_t distance) {
    const uint16_t far = samples[0] + samples[4 * distance], near = samples[distance] + samples[3 * distance];
    const uint16_t center = samples[2 * distance];
    outer = 2 * far + 7 * near + 12 * center;
    inner = 7 * far + 31 * near + 52 * center;
    middle = 12 * far + 52 * near + 127 * center;
  }
};

// Returns (a + b + c) / 571 to nearest. The sum has 18 bits: its quarter gives the quotient or one less, and its low 16
// bits then give the remainder.
inline uint8_t Gauss5x5Mean(uint16_t a, uint16_t b, uint16_t c) {
  constexpr uint16_t total = 571, reciprocal = 4 * 65536 / total;
  const uint16_t quarter = (a >> 2) + (b >> 2) + (c >> 2);
  const uint16_t quotient = uint32_t{quarter} * reciprocal >> 16;
  const auto remainder = static_cast<int16_t>(a + b + c - total * quotient);
  return static_cast<uint8_t>(quotient + (remainder > total / 2));
}

// `src` is two pixels above and to the left of the tile.
inline void Gauss5x5Tile(const uint8_t* src, std::ptrdiff_t step, uint8_t* __restrict dst, int count, int stride) {
  constexpr int length = gaussTile + 4 * mostChannels;
  uint16_t outer[length], inner[length], middle[length];
  for (int x = 0; x < count + 4 * stride; ++x) {
    const GaussLine column(src + x, step);
    outer[x] = column.outer;
    inner[x] = column.inner;
    middle[x] = column.middle;
  }
  for (int x = 0; x < count; ++x)
    dst[x] = Gauss5x5Mean(outer[x] + outer[x + 4 * stride], inner[x + stride] + inner[x + 3 * stride],
                          middle[x + 2 * stride]);
}

template <int side>
int GaussRows(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height, int channels) {
  if (channels < 1 || channels > mostChannels) return PrimBadMask;
  constexpr int reach = side / 2;
  constexpr auto filterTile = side == 3 ? Gauss3x3Tile : Gauss5x5Tile;
  const int64_t samples = int64_t{width} * channels;
  for (int y = 0; y < height; ++y) {
    const uint8_t* from = RowAt(src, srcStep, y - reach) - reach * channels;
    for (int64_t x = 0; x < samples; x += gaussTile)
      filterTile(from + x, srcStep, RowAt(dst, dstStep, y) + x,
                 static_cast<int>(std::min<int64_t>(gaussTile, samples - x)), channels);
  }
  return PrimOk;
}

inline void GaussImage(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height, int side) {
  const auto filterRows = side == 3 ? GaussRows<3> : GaussRows<5>;
  filterRows(src, srcStep, dst, dstStep, width, height, 1);
}

inline int Gauss(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height, int maskSize) {
  if (AnyNull(src, dst)) return PrimNullPointer;
  if (IsEmpty(width, height)) return PrimBadSize;
  if (srcStep < 1 || dstStep < 1) return PrimBadStep;
  if (maskSize != PrimMask3x3 && maskSize != PrimMask5x5) return PrimBadMask;
  GaussImage(src, srcStep, dst, dstStep, width, height, maskSize == PrimMask3x3 ? 3 : 5);
  return PrimOk;
}

// ---- The 5x5 filter as two passes, along the rows first -------------------------------------------------------------

inline void Gauss5x5Across(const uint8_t* src, uint32_t* outer, uint32_t* inner, uint32_t* middle, int count) {
  for (int x = 0; x < count; ++x) {
    const GaussLine row(src + x, 1);
    outer[x] = row.outer;
    inner[x] = row.inner;
    middle[x] = row.middle;
  }
}

inline void Gauss5x5Down(const uint32_t* row0, const uint32_t* row1, const uint32_t* row2, const uint32_t* row3,
                         const uint32_t* row4, uint8_t* __restrict dst, int count) {
  for (int x = 0; x < count; ++x) dst[x] = Gauss5x5Mean(row0[x] + row4[x], row1[x] + row3[x], row2[x]);
}

} // namespace orva::PRIM_BUILD

// Mirrors exchange the rows, reverse the pixels within their row, or do both.

namespace orva::PRIM_BUILD {

// ---- Runs of pixels -------------------------------------------------------------------------------------------------

template <int pixelBytes>
using Pixel = std::array<uint8_t, pixelBytes>;

// Three-byte pixels go by groups; the others fill a vector exactly.
template <int pixelBytes>
struct Reversal {
  // No whole number of three-byte pixels fills a 16-byte block, but 48 bytes hold exactly 16 of
  // them. Other pixel sizes must divide 16, or the shuffle would cut a pixel in two.
  static constexpr int vectors = pixelBytes == 3 ? 3 : 1, bytes = vectors * vectorBytes;
  // Pixels change places while the bytes inside each keep their order. With three-byte pixels,
  // bytes 0, 1, 2 come from 45, 46, 47 and byte 3 from 42; with four-byte pixels, byte 0 comes
  // from 12.
  static constexpr Shuffle<vectors> shuffle{
      [](int i) { return vectors * blockBytes - (i / pixelBytes + 1) * pixelBytes + i % pixelBytes; }};

  static Group<vectors> Of(const uint8_t* from) {
    Group<vectors> pixels = LoadGroup<vectors>(from);
    // The shuffle reverses only within blocks, so the blocks of each vector trade places first.
    // Otherwise the later pixels would not come out ahead of the earlier ones.
    for (Bytes& vector : pixels) vector = JoinBlocks<1, 0>(vector, vector);
    return shuffle(pixels);
  }
};

// Fills `bytes` bytes at dst with the pixels before srcEnd, last first.
template <int pixelBytes>
[[gnu::flatten]] void CopyReversed(const uint8_t* srcEnd, uint8_t* dst, std::ptrdiff_t bytes) {
  using Reversed = Reversal<pixelBytes>;
  // `done` counts the bytes written upwards from dst and equally those read downwards from srcEnd.
  // `bytes` must be a multiple of the pixel size, or the last single pixel would run past the end.
  std::ptrdiff_t done = 0;
  for (; done + Reversed::bytes <= bytes; done += Reversed::bytes)
    StoreGroup<Reversed::vectors>(dst + done, Reversed::Of(srcEnd - done - Reversed::bytes));
  // The remainder goes pixel by pixel, so nothing outside the run is touched. With 32-byte
  // vectors, 100 three-byte pixels take three groups of 96 bytes and then four single pixels.
  for (; done < bytes; done += pixelBytes) Store(dst + done, Load<Pixel<pixelBytes>>(srcEnd - done - pixelBytes));
}

// Exchanges the pixels in the `bytes` bytes from `begin` upwards with those from `end` downwards.
template <int pixelBytes>
[[gnu::flatten]] void ExchangeReversed(uint8_t* begin, uint8_t* end, std::ptrdiff_t bytes) {
  using Reversed = Reversal<pixelBytes>;
  // `bytes` is the length of one side. Within a single row it may be at most half the row, so that
  // the two sides never meet.
  for (; bytes >= Reversed::bytes; bytes -= Reversed::bytes, begin += Reversed::bytes) {
    end -= Reversed::bytes;
    // Both sides are loaded before either is stored, since each store overwrites the other's
    // source.
    const auto left = Reversed::Of(begin), right = Reversed::Of(end);
    StoreGroup<Reversed::vectors>(begin, right);
    StoreGroup<Reversed::vectors>(end, left);
  }
  for (; bytes > 0; bytes -= pixelBytes, begin += pixelBytes) {
    end -= pixelBytes;
    const auto left = Load<Pixel<pixelBytes>>(begin), right = Load<Pixel<pixelBytes>>(end);
    Store(begin, right);
    Store(end, left);
  }
}

// ---- Left to right, and with `both` also top to bottom --------------------------------------------------------------

template <int pixelBytes>
void Reverse(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height, bool both) {
  const std::ptrdiff_t rowBytes = std::ptrdiff_t{pixelBytes} * width;
  // The source is read from its end while the destination fills from its start, so a row can't be
  // reversed onto itself here; ReverseInPlace does that.
  for (int y = 0; y < height; ++y)
    CopyReversed<pixelBytes>(RowAt(src, srcStep, y) + rowBytes, RowAt(dst, dstStep, both ? height - 1 - y : y),
                             rowBytes);
}

template <int pixelBytes>
void ReverseInPlace(uint8_t* image, int step, int width, int height, bool both) {
  const std::ptrdiff_t rowBytes = std::ptrdiff_t{pixelBytes} * width,
                       halfRow = std::ptrdiff_t{pixelBytes} * (width / 2);
  // With `both`, each step finishes two rows. A height of 5 takes three steps: rows 0 and 4, 1 and
  // 3, then row 2 with itself.
  for (int y = 0; y < (both ? height - height / 2 : height); ++y) {
    const int partner = both ? height - 1 - y : y;
    // A row that is its own partner goes only half way, as the full length would exchange its
    // pairs a second time. The middle pixel of an odd width stays put.
    ExchangeReversed<pixelBytes>(RowAt(image, step, y), RowAt(image, step, partner) + rowBytes,
                                 partner == y ? halfRow : rowBytes);
  }
}

// ---- Top to bottom --------------------------------------------------------------------------------------------------

inline void SwapRows(uint8_t* image, int step, int64_t rowBytes, int height) {
  // The middle row of an odd height is already in place.
  for (int y = 0; y < height / 2; ++y) {
    uint8_t* upper = RowAt(image, step, y);
    std::swap_ranges(upper, upper + rowBytes, RowAt(image, step, height - 1 - y));
  }
}

// ---- The entries ----------------------------------------------------------------------------------------------------

inline int CheckMirror(int width, int height, int axis) {
  if (IsEmpty(width, height)) return PrimBadSize;
  if (axis < PrimMirrorTopBottom || axis > PrimMirrorBoth) return PrimBadAxis;
  // A mirror needs at least two pixels in each direction it reverses: an image one pixel wide can
  // go top to bottom, but not left to right or both.
  if (axis != PrimMirrorLeftRight && height < 2) return PrimBadSize;
  if (axis != PrimMirrorTopBottom && width < 2) return PrimBadSize;
  return PrimOk;
}

template <int pixelBytes>
int Mirror(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height, int axis) {
  if (AnyNull(src, dst)) return PrimNullPointer;
  // This relies on PrimOk being 0: any other status ends the call before a pixel is written.
  if (const int status = CheckMirror(width, height, axis)) return status;
  if (axis == PrimMirrorTopBottom)
    for (int y = 0; y < height; ++y)
      std::memmove(RowAt(dst, dstStep, height - 1 - y), RowAt(src, srcStep, y), std::size_t{pixelBytes} * width);
  else
    Reverse<pixelBytes>(src, srcStep, dst, dstStep, width, height, axis == PrimMirrorBoth);
  return PrimOk;
}

template <int pixelBytes>
int MirrorInPlace(uint8_t* image, int step, int width, int height, int axis) {
  if (!image) return PrimNullPointer;
  if (const int status = CheckMirror(width, height, axis)) return status;
  if (axis == PrimMirrorTopBottom)
    SwapRows(image, step, int64_t{pixelBytes} * width, height);
  else
    ReverseInPlace<pixelBytes>(image, step, width, height, axis == PrimMirrorBoth);
  return PrimOk;
}

} // namespace orva::PRIM_BUILD

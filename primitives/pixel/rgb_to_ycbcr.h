// These convert RGB to YCbCr: BT.601, video range. The level decides the precision and with it the bytes; what is left
// of a row after the last whole block is always exact.

namespace orva::PRIM_BUILD {

struct YCbCr {
  int y, cb, cr;
};

// The weights are times 65536.
constexpr YCbCr ExactYCbCr(int r, int g, int b) {
  return {(16843 * r + 33030 * g + 6423 * b + 1081344) >> 16, (-9699 * r - 19071 * g + 28770 * b + 8421376) >> 16,
          (28770 * r - 24117 * g - 4653 * b + 8421376) >> 16};
}

// The weights are halved, and each pair of products loses 11 bits before the sum.
constexpr YCbCr HalvedYCbCr(int r, int g, int b) {
  return {(((8421 * r + 16515 * g) >> 11) + ((3211 * b) >> 11) + 264) >> 4,
          (((-4850 * r - 9535 * g) >> 11) + ((14385 * b) >> 11) + 2056) >> 4,
          (((14385 * r - 12059 * g) >> 11) + ((-2327 * b) >> 11) + 2056) >> 4};
}

// The weights are divided by four, and each product is rounded by itself.
constexpr YCbCr QuarteredYCbCr(int r, int g, int b) {
  auto weigh = [](int weight, int value) { return (weight * value + 128) >> 8; };
  return {(weigh(4211, r) + weigh(8258, g) + weigh(1606, b) + 1026) >> 6,
          (weigh(7193, b) - weigh(4768, g) - weigh(2425, r) + 8194) >> 6,
          (weigh(7193, r) - weigh(6029, g) - weigh(1163, b) + 8194) >> 6};
}

// This serves planes: every product keeps its upper 16 bits, of value * 256 for Y and of value * 128 for chroma.
inline std::array<Words, 3> PlanarYCbCr(Words r, Words g, Words b) {
  const auto chroma = [=](int16_t red, int16_t green, int16_t blue) {
    const SignedWords sum = MultiplyHigh(SignedWords(r << 7), red) + MultiplyHigh(SignedWords(g << 7), green) +
                            MultiplyHigh(SignedWords(b << 7), blue);
    return Words(sum + (64 + (128 << 7))) >> 7;
  };
  const Words luma = MultiplyHigh(r << 8, 16843) + MultiplyHigh(g << 8, 33030) + MultiplyHigh(b << 8, 6423);
  return {(luma + (128 + (16 << 8))) >> 8, chroma(-9699, -19071, 28770), chroma(28770, -24117, -4653)};
}

template <int channels, bool inBlocks>
void RgbRowToPlanes(const uint8_t* src, uint8_t* y, uint8_t* cb, uint8_t* cr, int width) {
  const int blocksEnd = inBlocks ? width / 8 * 8 : 0;
  const auto convert = [](const uint8_t* pixels, auto*... planes) {
    const auto formula = [](Words r, Words g, Words b, auto...) { return PlanarYCbCr(r, g, b); };
    StorePlanes(ChannelsInWords<channels>(formula, pixels), planes...);
  };
  MapRow(blocksEnd, convert, From<channels>{src}, To<1>{y}, To<1>{cb}, To<1>{cr});
  for (int x = blocksEnd; x < width; ++x) {
    const uint8_t* pixel = src + std::ptrdiff_t{channels} * x;
    const YCbCr exact = ExactYCbCr(pixel[0], pixel[1], pixel[2]);
    y[x] = static_cast<uint8_t>(exact.y);
    cb[x] = static_cast<uint8_t>(exact.cb);
    cr[x] = static_cast<uint8_t>(exact.cr);
  }
}

template <int channels, bool inBlocks>
int RgbToPlanes(const uint8_t* src, int srcStep, uint8_t* const* dst, int dstStep, int width, int height) {
  if (AnyNull(src, dst) || AnyNullPlane(dst, 3)) return PrimNullPointer;
  if (IsEmpty(width, height)) return PrimBadSize;
  for (int y = 0; y < height; ++y)
    RgbRowToPlanes<channels, inBlocks>(RowAt(src, srcStep, y), RowAt(dst[0], dstStep, y), RowAt(dst[1], dstStep, y),
                                       RowAt(dst[2], dstStep, y), width);
  return PrimOk;
}

// The packed form has a formula and a block for each group of levels. It converts single colors: speed is no concern.
template <YCbCr (*formula)(int, int, int), int block>
int RgbToPacked(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height) {
  if (AnyNull(src, dst)) return PrimNullPointer;
  if (IsEmpty(width, height)) return PrimBadSize;
  const int blocksEnd = width / block * block;
  for (int y = 0; y < height; ++y) {
    const uint8_t* from = RowAt(src, srcStep, y);
    uint8_t* to = RowAt(dst, dstStep, y);
    for (int x = 0; x < width; ++x, from += 3, to += 3) {
      const YCbCr result = x < blocksEnd ? formula(from[0], from[1], from[2]) : ExactYCbCr(from[0], from[1], from[2]);
      to[0] = static_cast<uint8_t>(result.y);
      to[1] = static_cast<uint8_t>(result.cb);
      to[2] = static_cast<uint8_t>(result.cr);
    }
  }
  return PrimOk;
}

template <PrimLevel level>
inline constexpr auto rgbToPacked = level == PrimLevel::Generic ? RgbToPacked<ExactYCbCr, 1>
                                    : level < PrimLevel::Ssse3  ? RgbToPacked<HalvedYCbCr, 8>
                                                                : RgbToPacked<QuarteredYCbCr, 16>;

} // namespace orva::PRIM_BUILD

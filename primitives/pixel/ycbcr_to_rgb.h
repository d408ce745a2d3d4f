// These convert YCbCr to RGB: BT.601, video range. The generic level computes in 32 bits, all others in 16-bit lanes,
// with results that differ by one here and there. Rows of planes end with up to three pixels in 32 bits at every level.

namespace orva::PRIM_BUILD {

// ---- In 32 bits -----------------------------------------------------------------------------------------------------

// The weights are times 65536; the offsets take off what black and gray would add. Those for BGRA also round.
struct RgbWeights {
  int y, crToR, cbToG, crToG, cbToB;
  int offsetR, offsetG, offsetB;
};

inline constexpr RgbWeights packedWeights{76284, 104595, 25690, 53281, 132186, -14608761, 8887730, -18140365};
inline constexpr RgbWeights planarWeights{76284, 104595, 25690, 53281, 132186, -14608704, 8887744, -18140352};
inline constexpr RgbWeights bgraWeights{76282, 104593, 25689, 53279, 132184, -14575648, 8920160, -18107296};

inline void ExactRgb(const RgbWeights& weights, int y, int cb, int cr, uint8_t& r, uint8_t& g, uint8_t& b) {
  const auto cut = [](int value) { return static_cast<uint8_t>(std::clamp(value >> 16, 0, 255)); };
  r = cut(weights.y * y + weights.crToR * cr + weights.offsetR);
  g = cut(weights.y * y - weights.cbToG * cb - weights.crToG * cr + weights.offsetG);
  b = cut(weights.y * y + weights.cbToB * cb + weights.offsetB);
}

// ---- In lanes: weights times 8192 on differences times 128 ----------------------------------------------------------

// BGRA has its own luma weight, rounds, and subtracts in green.
template <bool bgra>
inline std::array<SignedWords, 3> ShortRgb(Words lumas, Words blues, Words reds) {
  const auto y = SignedWords((lumas - 16) << 7), cb = SignedWords((blues - 128) << 7),
             cr = SignedWords((reds - 128) << 7);
  const SignedWords luma = bgra ? MultiplyHigh(y, 9535) + 8 : MultiplyHigh(y, 9536);
  const SignedWords green =
      bgra ? -(MultiplyHigh(cb, 3211) + MultiplyHigh(cr, 6660)) : MultiplyHigh(cb, -3203) + MultiplyHigh(cr, -6660);
  return {(luma + MultiplyHigh(cr, 13074)) >> 4, (luma + green) >> 4, (luma + MultiplyHigh(cb, 16523)) >> 4};
}

template <bool bgra>
inline Group<3> LoadAsRgb(const uint8_t* lumas, const uint8_t* blues, const uint8_t* reds) {
  return InWords([](auto... ycbcr) { return ShortRgb<bgra>(ycbcr...); }, Load(lumas), Load(blues), Load(reds));
}

template <bool inLanes>
constexpr int PixelsInLanes(int width) {
  return inLanes ? width / 4 * 4 : 0;
}

// ---- Planes to planes -----------------------------------------------------------------------------------------------

template <bool inLanes>
void PlaneRowsToRgb(int width, const uint8_t* y, const uint8_t* cb, const uint8_t* cr, uint8_t* r, uint8_t* g,
                    uint8_t* b) {
  const auto convert = [](const uint8_t* lumas, const uint8_t* blues, const uint8_t* reds, auto*... rgb) {
    StorePlanes(LoadAsRgb<false>(lumas, blues, reds), rgb...);
  };
  MapRow(PixelsInLanes<inLanes>(width), convert, From<1>{y}, From<1>{cb}, From<1>{cr}, To<1>{r}, To<1>{g}, To<1>{b});
  for (int x = PixelsInLanes<inLanes>(width); x < width; ++x)
    ExactRgb(planarWeights, y[x], cb[x], cr[x], r[x], g[x], b[x]);
}

template <bool inLanes>
int PlanesToRgb(const uint8_t* const* src, int srcStep, uint8_t* const* dst, int dstStep, int width, int height) {
  if (AnyNull(src, dst)) return PrimNullPointer;
  if (IsEmpty(width, height)) return PrimBadSize;
  if (AnyNullPlane(dst, 3) || AnyNullPlane(src, 3)) return PrimNullPointer;
  for (int y = 0; y < height; ++y)
    PlaneRowsToRgb<inLanes>(width, RowAt(src[0], srcStep, y), RowAt(src[1], srcStep, y), RowAt(src[2], srcStep, y),
                            RowAt(dst[0], dstStep, y), RowAt(dst[1], dstStep, y), RowAt(dst[2], dstStep, y));
  return PrimOk;
}

// ---- Pairs of pixels, bytes Y Cr Y Cb, to planes --------------------------------------------------------------------

template <bool inLanes>
void PairRowToRgb(int width, const uint8_t* src, uint8_t* r, uint8_t* g, uint8_t* b) {
  const auto bothPixels = [](Words firstY, Words cr, Words secondY, Words cb) {
    const auto first = ShortRgb<false>(firstY, cb, cr), second = ShortRgb<false>(secondY, cb, cr);
    return std::array{first[0], second[0], first[1], second[1], first[2], second[2]};
  };
  const auto convert = [bothPixels](const uint8_t* pairs, uint8_t* reds, uint8_t* greens, uint8_t* blues) {
    const auto rgb = ChannelsInWords<4>(bothPixels, pairs);
    StoreChannels<2>(reds, {rgb[0], rgb[1]});
    StoreChannels<2>(greens, {rgb[2], rgb[3]});
    StoreChannels<2>(blues, {rgb[4], rgb[5]});
  };
  MapRow(PixelsInLanes<inLanes>(width) / 2, convert, From<4>{src}, To<2>{r}, To<2>{g}, To<2>{b});
  for (std::ptrdiff_t x = PixelsInLanes<inLanes>(width); x < width; ++x) {
    // An odd last pixel has no Cb of its own and takes the one before it, or its Cr when it stands alone.
    const uint8_t* pair = src + x / 2 * 4;
    const int cb = (x | 1) < width ? pair[3] : width > 1 ? pair[-1] : pair[1];
    ExactRgb(packedWeights, src[2 * x], cb, pair[1], r[x], g[x], b[x]);
  }
}

template <bool inLanes>
int PairsToRgb(const uint8_t* src, int srcStep, uint8_t* const* dst, int dstStep, int width, int height) {
  if (AnyNull(src, dst)) return PrimNullPointer;
  if (IsEmpty(width, height)) return PrimBadSize;
  if (AnyNullPlane(dst, 3)) return PrimNullPointer;
  for (int y = 0; y < height; ++y)
    PairRowToRgb<inLanes>(width, RowAt(src, srcStep, y), RowAt(dst[0], dstStep, y), RowAt(dst[1], dstStep, y),
                          RowAt(dst[2], dstStep, y));
  return PrimOk;
}

// ---- Planes to pixels B G R A ---------------------------------------------------------------------------------------

template <bool inLanes>
void PlaneRowsToBgra(int width, const uint8_t* y, const uint8_t* cb, const uint8_t* cr, uint8_t* dst, uint8_t alpha) {
  if constexpr (inLanes) {
    const auto convert = [alpha](const uint8_t* lumas, const uint8_t* blues, const uint8_t* reds, uint8_t* pixels) {
      const auto [r, g, b] = LoadAsRgb<true>(lumas, blues, reds);
      StoreChannels<4>(pixels, {b, g, r, Bytes{} + alpha});
    };
    MapRow(width, convert, From<1>{y}, From<1>{cb}, From<1>{cr}, To<4>{dst});
  } else {
    for (int x = 0; x < width; ++x, dst += 4) {
      ExactRgb(bgraWeights, y[x], cb[x], cr[x], dst[2], dst[1], dst[0]);
      dst[3] = alpha;
    }
  }
}

template <bool inLanes>
int PlanesToBgra(const uint8_t* const* src, int srcStep, uint8_t* dst, int dstStep, int width, int height,
                 uint8_t alpha) {
  if (AnyNull(src, dst) || AnyNullPlane(src, 3)) return PrimNullPointer;
  if (IsEmpty(width, height)) return PrimBadSize;
  for (int y = 0; y < height; ++y)
    PlaneRowsToBgra<inLanes>(width, RowAt(src[0], srcStep, y), RowAt(src[1], srcStep, y), RowAt(src[2], srcStep, y),
                             RowAt(dst, dstStep, y), alpha);
  return PrimOk;
}

} // namespace orva::PRIM_BUILD

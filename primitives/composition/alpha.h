// Alpha composition of two images of three colour planes and an alpha plane.
//
// Compose has the operators, for colours p and q with the alphas a and b; sums are cut to 255. Colours that are not
// premultiplied are first multiplied by their own alpha. The alpha plane follows the same formula with p = a and q = b,
// except that ATop copies b.

namespace orva::PRIM_BUILD {

// a * b / 255, rounded down, for bytes.
inline Words Share(Words a, Words b) { return MultiplyHigh(a * b + 1, 257); }

template <PrimAlphaType type>
inline Words Compose(Words p, Words a, Words q, Words b) {
  if constexpr (type == PrimAlphaOver) return p + Share(q, 255 - a);
  if constexpr (type == PrimAlphaIn) return Share(p, b);
  if constexpr (type == PrimAlphaOut) return Share(p, 255 - b);
  if constexpr (type == PrimAlphaATop) return Share(p, b) + Share(q, 255 - a);
  if constexpr (type == PrimAlphaXor) return Share(p, 255 - b) + Share(q, 255 - a);
  if constexpr (type == PrimAlphaPlus) return p + q;
}

template <class Formula, class... Sources>
inline void ComposeRow(uint8_t* dst, int width, Formula formula, const Sources*... sources) {
  MapRow(
      width, [formula](uint8_t* to, const auto*... from) { Store(to, InWords(formula, Load(from)...)); }, To<1>{dst},
      From<1>{sources}...);
}

template <PrimAlphaType type>
void ColourRow(const uint8_t* src1, const uint8_t* alpha1, const uint8_t* src2, const uint8_t* alpha2, uint8_t* dst,
               int width, bool premultiplied) {
  const auto asTheyAre = [](Words p, Words a, Words q, Words b) { return Compose<type>(p, a, q, b); };
  const auto multiplied = [](Words p, Words a, Words q, Words b) {
    return Compose<type>(Share(p, a), a, Share(q, b), b);
  };
  if (premultiplied)
    ComposeRow(dst, width, asTheyAre, src1, alpha1, src2, alpha2);
  else
    ComposeRow(dst, width, multiplied, src1, alpha1, src2, alpha2);
}

template <PrimAlphaType type>
void AlphaRow(const uint8_t* alpha1, const uint8_t* alpha2, uint8_t* dst, int width) {
  if constexpr (type == PrimAlphaATop)
    std::memmove(dst, alpha2, std::max(width, 0));
  else
    ColourRow<type>(alpha1, alpha1, alpha2, alpha2, dst, width, true);
}

// What every frame with an overlay comes to: b is 255, so q needs no multiplying and the result is opaque too.
inline bool IsOpaque(const uint8_t* alpha, int width) {
  return alpha[0] == 255 && std::memcmp(alpha, alpha + 1, width - 1) == 0;
}

struct AlphaImage {
  const uint8_t* const* planes;
  int step;
  const uint8_t* Row(int plane, int y) const { return RowAt(planes[plane], step, y); }
};

// Share(p, a) + Share(q, 255 - a) with one product for each: Share(x, a) is (x * (257 a + 1)) >> 16. For a share of 255
// that factor wraps to 0, and the other share is none; there the colour is taken as it is.
class OverOpaque {
 public:
  explicit OverOpaque(Bytes a)
      : low(Words(InterleaveLow(a, a))),
        high(Words(InterleaveHigh(a, a))),
        onlyP(Bytes(a == 255)),
        onlyQ(Bytes(a == 0)) {}

  Bytes operator()(Bytes p, Bytes q) const {
    const auto mix = [](Words p, Words q, Words a257) {
      return MultiplyHigh(p, a257 + 1) + MultiplyHigh(q, ~a257 + 1);
    };
    return Pack(mix(WidenLow(p), WidenLow(q), low), mix(WidenHigh(p), WidenHigh(q), high)) | (p & onlyP) | (q & onlyQ);
  }

 private:
  Words low, high;
  Bytes onlyP, onlyQ;
};

// The three colours in one go, so that the factors are made once.
inline void OverOpaqueRow(AlphaImage src1, AlphaImage src2, uint8_t* const* dst, int dstStep, int y, int width) {
  const auto overThree = [](const uint8_t* alpha, const uint8_t* p0, const uint8_t* p1, const uint8_t* p2,
                            const uint8_t* q0, const uint8_t* q1, const uint8_t* q2, uint8_t* to0, uint8_t* to1,
                            uint8_t* to2) {
    const OverOpaque over(Load(alpha));
    Store(to0, over(Load(p0), Load(q0)));
    Store(to1, over(Load(p1), Load(q1)));
    Store(to2, over(Load(p2), Load(q2)));
  };
  const auto from = [y](AlphaImage image, int plane) { return From<1>{image.Row(plane, y)}; };
  const auto to = [=](int plane) { return To<1>{RowAt(dst[plane], dstStep, y)}; };
  MapRow(width, overThree, from(src1, 3), from(src1, 0), from(src1, 1), from(src1, 2), from(src2, 0), from(src2, 1),
         from(src2, 2), to(0), to(1), to(2));
}

// The alpha of a row comes last: the destination may be one of the sources, whose alpha the colours need.
template <PrimAlphaType type>
void ComposeImage(AlphaImage src1, AlphaImage src2, uint8_t* const* dst, int dstStep, int width, int height,
                  bool premultiplied) {
  constexpr int alpha = 3;
  for (int y = 0; y < height; ++y) {
    const uint8_t *alpha1 = src1.Row(alpha, y), *alpha2 = src2.Row(alpha, y);
    if (type == PrimAlphaOver && !premultiplied && IsOpaque(alpha2, width)) {
      OverOpaqueRow(src1, src2, dst, dstStep, y, width);
      std::memmove(RowAt(dst[alpha], dstStep, y), alpha2, width);
    } else {
      for (int plane = 0; plane < alpha; ++plane)
        ColourRow<type>(src1.Row(plane, y), alpha1, src2.Row(plane, y), alpha2, RowAt(dst[plane], dstStep, y), width,
                        premultiplied);
      AlphaRow<type>(alpha1, alpha2, RowAt(dst[alpha], dstStep, y), width);
    }
  }
}

inline int AlphaComposite(const uint8_t* const* src1, int src1Step, const uint8_t* const* src2, int src2Step,
                          uint8_t* const* dst, int dstStep, int width, int height, int type) {
  if (AnyNull(src1, src2, dst) || AnyNullPlane(src1, 4) || AnyNullPlane(src2, 4) || AnyNullPlane(dst, 4))
    return PrimNullPointer;
  if (IsEmpty(width, height)) return PrimBadSize;
  if (type < PrimAlphaOver || type > PrimAlphaPlusPremul) return PrimBadComposition;
  static constexpr decltype(&ComposeImage<PrimAlphaOver>) images[] = {
      ComposeImage<PrimAlphaOver>, ComposeImage<PrimAlphaIn>,  ComposeImage<PrimAlphaOut>,
      ComposeImage<PrimAlphaATop>, ComposeImage<PrimAlphaXor>, ComposeImage<PrimAlphaPlus>};
  images[type % PrimAlphaOverPremul]({src1, src1Step}, {src2, src2Step}, dst, dstStep, width, height,
                                     type >= PrimAlphaOverPremul);
  return PrimOk;
}

} // namespace orva::PRIM_BUILD

// This composes two images of three color planes and an alpha plane.
//
// Compose has the operators, for colors p and q with the alphas a and b; sums are cut to 255. Colors that are not
// premultiplied are first multiplied by their own alpha. The alpha plane follows the same formula with p = a and q = b,
// except that ATop copies b.

namespace orva::PRIM_BUILD {

// Returns a * b / 255, rounded down, for bytes.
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
void ColorRow(const uint8_t* src1, const uint8_t* alpha1, const uint8_t* src2, const uint8_t* alpha2, uint8_t* dst,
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
    ColorRow<type>(alpha1, alpha1, alpha2, alpha2, dst, width, true);
}

struct AlphaImage {
  const uint8_t* const* planes;
  int step;
  const uint8_t* Row(int plane, int y) const { return RowAt(planes[plane], step, y); }
};

inline constexpr int alphaPlane = 3;

// ---- Over, of colors that are not premultiplied: what overlays use -------------------------------------------------

// Computes Over on the half of a vector that `interleave` widens, with one product for each share: Share(x, a) is the
// top byte of 257 x * (256 a + 1). The first factor is x in both bytes of a lane, the second a beside a 1.
template <Bytes (*interleave)(Bytes, Bytes)>
struct HalfOfOver {
  Words a, rest, b; // second factors; `rest` is that of 255 - a

  HalfOfOver(Bytes alpha1, Bytes alpha2) : a(Factor(alpha1)), rest(Factor(~alpha1)), b(Factor(alpha2)) {}

  template <bool opaque>
  Words Color(Bytes p, Bytes q) const {
    const Words below = opaque ? Twice(q) : RepeatHighBytes(MultiplyHigh(Twice(q), b));
    // They are added as bytes, so that the low ones carry nothing.
    return Words(Bytes(MultiplyHigh(Twice(p), a)) + Bytes(MultiplyHigh(below, rest))) >> 8;
  }

  Words AlphaBelow(Bytes alpha2) const { return MultiplyHigh(Twice(alpha2), rest) >> 8; }

  static Words Twice(Bytes bytes) { return Words(interleave(bytes, bytes)); }
  static Words Factor(Bytes alpha) { return Words(interleave(Bytes{} + 1, alpha)); }
};

// Composes all planes in one go, so that the factors are made once. Where b is `opaque`, as in a frame, it multiplies
// nothing and is the result's alpha too.
template <bool opaque>
void OverRow(AlphaImage src1, AlphaImage src2, uint8_t* const* dst, int dstStep, int y, int width) {
  using In = const uint8_t*;
  const auto over = [](In p0, In p1, In p2, In alpha1, In q0, In q1, In q2, In alpha2, uint8_t* to0, uint8_t* to1,
                       uint8_t* to2, uint8_t* toAlpha = nullptr) {
    const Bytes a = Load(alpha1), b = Load(alpha2);
    const HalfOfOver<InterleaveLow> low(a, b);
    const HalfOfOver<InterleaveHigh> high(a, b);
    const auto color = [&](Bytes p, Bytes q) { return Pack(low.Color<opaque>(p, q), high.Color<opaque>(p, q)); };
    // All loads come first: planes often lie whole pages apart, and a load then waits for a store to another.
    const Bytes colors[] = {color(Load(p0), Load(q0)), color(Load(p1), Load(q1)), color(Load(p2), Load(q2))};
    Store(to0, colors[0]);
    Store(to1, colors[1]);
    Store(to2, colors[2]);
    if (!opaque) Store(toAlpha, a + Pack(low.AlphaBelow(b), high.AlphaBelow(b)));
  };
  const auto p = [=](int plane) { return From<1>{src1.Row(plane, y)}; };
  const auto q = [=](int plane) { return From<1>{src2.Row(plane, y)}; };
  const auto to = [=](int plane) { return To<1>{RowAt(dst[plane], dstStep, y)}; };
  if constexpr (opaque) {
    MapRow(width, over, p(0), p(1), p(2), p(3), q(0), q(1), q(2), q(3), to(0), to(1), to(2));
    std::memmove(to(alphaPlane).first, q(alphaPlane).first, width);
  } else {
    MapRow(width, over, p(0), p(1), p(2), p(3), q(0), q(1), q(2), q(3), to(0), to(1), to(2), to(3));
  }
}

inline bool IsOpaque(const uint8_t* alpha, int width) {
  return alpha[0] == 255 && std::memcmp(alpha, alpha + 1, width - 1) == 0;
}

// ---- The entry ------------------------------------------------------------------------------------------------------

// The alpha of a row comes last: the destination may be one of the sources, whose alpha the colors need.
template <PrimAlphaType type>
void ComposeImage(AlphaImage src1, AlphaImage src2, uint8_t* const* dst, int dstStep, int width, int height,
                  bool premultiplied) {
  for (int y = 0; y < height; ++y) {
    const uint8_t *alpha1 = src1.Row(alphaPlane, y), *alpha2 = src2.Row(alphaPlane, y);
    if (type == PrimAlphaOver && !premultiplied) {
      const auto composeRow = IsOpaque(alpha2, width) ? OverRow<true> : OverRow<false>;
      composeRow(src1, src2, dst, dstStep, y, width);
    } else {
      for (int plane = 0; plane < alphaPlane; ++plane)
        ColorRow<type>(src1.Row(plane, y), alpha1, src2.Row(plane, y), alpha2, RowAt(dst[plane], dstStep, y), width,
                       premultiplied);
      AlphaRow<type>(alpha1, alpha2, RowAt(dst[alphaPlane], dstStep, y), width);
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

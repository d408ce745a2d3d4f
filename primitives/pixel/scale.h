// These map the whole range of bytes onto that of signed 16-bit samples, and back.

namespace orva::PRIM_BUILD {

template <class Source, class Result, class Body>
int ConvertSamples(const Source* src, int srcStep, Result* dst, int dstStep, int width, int height, Body body) {
  if (AnyNull(src, dst)) return PrimNullPointer;
  if (IsEmpty(width, height)) return PrimBadSize;
  if (srcStep < 1 || dstStep < 1) return PrimBadStep;
  for (int y = 0; y < height; ++y)
    MapRow(width, body, From<sizeof(Source)>{RowAt(reinterpret_cast<const uint8_t*>(src), srcStep, y)},
           To<sizeof(Result)>{RowAt(reinterpret_cast<uint8_t*>(dst), dstStep, y)});
  return PrimOk;
}

// The result is 257 * byte - 32768: the byte in both halves of the sample, with the top bit turned.
inline int ScaleUp(const uint8_t* src, int srcStep, int16_t* dst, int dstStep, int width, int height) {
  return ConvertSamples(src, srcStep, dst, dstStep, width, height, [](const uint8_t* bytes, uint8_t* samples) {
    StoreChannels<2>(samples, {Load(bytes), Load(bytes) ^ 0x80});
  });
}

// Returns (sample + 32768) / 257, either to nearest or close to it. For unsigned x, (x - (x >> 8)) >> 8 is x / 257
// rounded down.
template <bool toNearest>
inline Words SamplesAsBytes(SignedWords samples) {
  if constexpr (!toNearest) return Words(((samples - (samples >> 8)) >> 8) + 128);
  constexpr int16_t half = 257 / 2, highest = INT16_MAX - half;
  const Words raised = Words(samples > highest ? highest : samples) + uint16_t{32768 + half};
  return (raised - (raised >> 8)) >> 8;
}

template <bool toNearest>
int ScaleDownRounding(const int16_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height) {
  return ConvertSamples(src, srcStep, dst, dstStep, width, height, [](const uint8_t* samples, uint8_t* bytes) {
    Store(bytes, PackInOrder(SamplesAsBytes<toNearest>(Load<SignedWords>(samples)),
                             SamplesAsBytes<toNearest>(Load<SignedWords>(samples + vectorBytes))));
  });
}

inline int ScaleDown(const int16_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height, int roundHint) {
  constexpr int hintToNearest = 2;
  const auto scale = roundHint == hintToNearest ? ScaleDownRounding<true> : ScaleDownRounding<false>;
  return scale(src, srcStep, dst, dstStep, width, height);
}

} // namespace orva::PRIM_BUILD

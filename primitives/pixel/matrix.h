// This brings YCbCr planes to another matrix. All that changes is a sum over the two chroma samples of a pixel, so the
// lumas that share them need no other precision than they have.

namespace orva::PRIM_BUILD {

struct ChromaWeights {
  int16_t cb, cr; // in units of 1/512
};

// A sum stays well within a byte. Here it is 128 for nothing.
inline Bytes WeighChroma(Bytes cb, Bytes cr, ChromaWeights weights) {
  const auto weigh = [=](Words blue, Words red) {
    const SignedWords sum = SignedWords(blue - 128) * weights.cb + SignedWords(red - 128) * weights.cr;
    return Words((sum + 256) >> 9) + 128;
  };
  return InWords(weigh, cb, cr);
}

inline Bytes AddWeighed(Bytes samples, Bytes sums) {
  const Bytes middle = Bytes{} + 128;
  return SubtractDownTo0(AddUpTo255(samples, SubtractDownTo0(sums, middle)), SubtractDownTo0(middle, sums));
}

// `columns` lumas share a sample of chroma.
template <int columns>
void ChangeLumas(int count, const uint8_t* src, const uint8_t* cb, const uint8_t* cr, uint8_t* dst,
                 ChromaWeights weights) {
  const auto change = [=](const uint8_t* blues, const uint8_t* reds, const uint8_t* from, uint8_t* to) {
    const Bytes sums = WeighChroma(Load(blues), Load(reds), weights);
    Group<columns> lumas = LoadGroup<columns>(from), shared = {sums};
    if constexpr (columns == 2) shared = Zip(sums, sums);
    for (int i = 0; i < columns; ++i) lumas[i] = AddWeighed(lumas[i], shared[i]);
    StoreGroup<columns>(to, lumas);
  };
  MapRow(count / columns, change, From<1>{cb}, From<1>{cr}, From<columns>{src}, To<columns>{dst});
  if (count % columns == 0) return;
  uint8_t last[columns] = {src[count - 1]};
  ChangeLumas<columns>(columns, last, cb + count / columns, cr + count / columns, last, weights);
  dst[count - 1] = last[0];
}

inline void ChangeChroma(int count, const uint8_t* cb, const uint8_t* cr, uint8_t* newCb, uint8_t* newCr,
                         ChromaWeights forCb, ChromaWeights forCr) {
  const auto change = [=](const uint8_t* blues, const uint8_t* reds, uint8_t* newBlues, uint8_t* newReds) {
    const Bytes blue = Load(blues), red = Load(reds);
    Store(newBlues, AddWeighed(blue, WeighChroma(blue, red, forCb)));
    Store(newReds, AddWeighed(red, WeighChroma(blue, red, forCr)));
  };
  MapRow(count, change, From<1>{cb}, From<1>{cr}, To<1>{newCb}, To<1>{newCr});
}

inline int ChangeMatrix(const uint8_t* const* src, const int* srcSteps, uint8_t* const* dst, const int* dstSteps,
                        int width, int height, int columns, int rows, const int16_t* weights) {
  if (AnyNull(src, srcSteps, dst, dstSteps, weights) || AnyNullPlane(src, 3) || AnyNullPlane(dst, 3))
    return PrimNullPointer;
  if (IsEmpty(width, height)) return PrimBadSize;
  const auto changeLumas = columns == 2 ? ChangeLumas<2> : ChangeLumas<1>;
  for (int y = 0; y < height; ++y) {
    const int shared = y / rows;
    const uint8_t *const cb = RowAt(src[1], srcSteps[1], shared), *const cr = RowAt(src[2], srcSteps[2], shared);
    changeLumas(width, RowAt(src[0], srcSteps[0], y), cb, cr, RowAt(dst[0], dstSteps[0], y), {weights[0], weights[1]});
    if (y % rows == rows - 1 || y == height - 1) // in place, the lumas need the old chroma
      ChangeChroma((width + columns - 1) / columns, cb, cr, RowAt(dst[1], dstSteps[1], shared),
                   RowAt(dst[2], dstSteps[2], shared), {weights[2], weights[3]}, {weights[4], weights[5]});
  }
  return PrimOk;
}

} // namespace orva::PRIM_BUILD

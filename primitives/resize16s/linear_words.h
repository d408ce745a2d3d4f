// This is the linear resize of one channel of signed 16-bit samples, which audio runs on, in vectors. Rows that are
// shorter than a vector use resize8u/linear.h, which has the same formulas.

namespace orva::PRIM_BUILD {

using namespace resize;

inline constexpr int vectorWords = vectorBytes / 2, blockWords = blockBytes / 2, blockPairs = blockWords / 2;

// This table is as long as the block of audio, so it is made with this build's instructions too.
[[gnu::flatten]] inline ShiftTable<uint16_t> LinearColumns(const ShiftAxis& axis, int stride, WorkBlocks& work) {
  return MakeLinearTable<uint16_t, 2>(axis, stride, work);
}

// Both vectors hold pairs: `taps` the first and second tap, `weights` their weights.
inline Integers BlendPairs(SignedWords taps, SignedWords weights) {
  return (MultiplyAddPairs(taps, weights) + linearOne / 2) >> linearBits;
}

// vectorAt(i) gives the values from i on. The last vector may overlap the one before it.
template <class VectorAt>
inline void StoreWords(int16_t* out, std::ptrdiff_t count, VectorAt vectorAt) {
  for (std::ptrdiff_t i = 0; i < count - vectorWords; i += vectorWords) Store(out + i, vectorAt(i));
  Store(out + count - vectorWords, vectorAt(count - vectorWords));
}

[[gnu::flatten]] inline void WordsAcross(const int16_t* row, int count, int stride, const int* offsets,
                                         const uint16_t* weights, int16_t* out) {
  if (count < vectorWords) return LinearAcross<int16_t, 1>(row, count, stride, offsets, weights, out);
  // This makes half of the columns of each block of the result, and Pack puts the halves together.
  const auto blend = [=](std::ptrdiff_t i) {
    Integers taps;
    for (int lane = 0; lane < vectorWords / 2; ++lane)
      taps[lane] = Load<int32_t>(row + offsets[i + lane / blockPairs * blockWords + lane % blockPairs]);
    const auto weightsAt = [=](std::ptrdiff_t column) {
      return reinterpret_cast<const uint8_t*>(weights + 2 * column);
    };
    return BlendPairs(SignedWords(taps), SignedWords(LoadBlocks(weightsAt(i), weightsAt(i + blockWords))));
  };
  StoreWords(out, count, [=](std::ptrdiff_t i) { return Pack(blend(i), blend(i + blockPairs)); });
}

[[gnu::flatten]] inline void WordsDown(int16_t* dst, int count, uint16_t weight, const int16_t* const* rows) {
  if (count < vectorWords) return LinearDown<int16_t, AllSamples>(dst, count, weight, rows);
  const auto weights = SignedWords(Integers{} + (weight << 16 | (linearOne - weight)));
  StoreWords(dst, count, [upperRow = rows[0], lowerRow = rows[1], weights](std::ptrdiff_t i) {
    const Words upper = Load<Words>(upperRow + i), lower = Load<Words>(lowerRow + i);
    return Pack(BlendPairs(SignedWords(InterleaveLow(upper, lower)), weights),
                BlendPairs(SignedWords(InterleaveHigh(upper, lower)), weights));
  });
}

inline void WordRows(const LinearJob<int16_t>& job) {
  FilterRows<2>(
      job,
      [&](const int16_t* row, int16_t* out) { WordsAcross(row, job.width, 1, job.columns, job.columnWeights, out); },
      [&](int16_t* dst, uint16_t weight, const int16_t* const* rows) { WordsDown(dst, job.width, weight, rows); });
}

} // namespace orva::PRIM_BUILD

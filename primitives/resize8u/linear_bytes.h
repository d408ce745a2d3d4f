// These are the formulas of linear.h for bytes, in 16-bit lanes. Both passes are rewritten as first + weight * (second
// - first), which gives the same bits. The largest weight fits a lane only below zero, so differences and weights both
// have their sign turned.
#include "primitives/resize8u/linear_taps.h"

namespace orva::PRIM_BUILD {

// ---- Between rows ---------------------------------------------------------------------------------------------------

// A pair is two rows and their blend. It starts from the nearer row: the other weighs at most a half, four times which
// fits a lane.
template <class Sample>
struct RowPair {
  const Sample *nearer, *farther;
  int16_t laneWeight;

  RowPair(const Sample* upper, const Sample* lower, int lowerWeight)
      : nearer(upper),
        farther(lower),
        laneWeight(static_cast<int16_t>(-4 * std::min(lowerWeight, linearOne - lowerWeight))) {
    if (lowerWeight > linearOne / 2) std::swap(nearer, farther);
  }

  // filtered(row, i) gives the filtered values from i on; `count` is at least vectorValues.
  template <class Filtered>
  void BlendInto(uint8_t* dst, std::ptrdiff_t count, Filtered filtered) const {
    const auto blend = [*this, filtered](std::ptrdiff_t i) {
      constexpr int16_t half = 1 << (keptBits<uint8_t> - 1);
      const SignedWords start = filtered(nearer, i);
      return Words(start + half + MultiplyHigh(start - filtered(farther, i), laneWeight)) >> keptBits<uint8_t>;
    };
    std::ptrdiff_t done = 0;
#pragma GCC unroll 2
    for (; done + vectorBytes <= count; done += vectorBytes)
      Store(dst + done, PackInOrder(blend(done), blend(done + vectorValues)));
    for (; done < count; done += vectorValues) {
      const std::ptrdiff_t start = std::min(done, count - vectorValues);
      const Bytes rest = PackInOrder(blend(start), Words{});
      std::memcpy(dst + start, &rest, vectorValues);
    }
  }
};

[[gnu::flatten]] inline void BytesDown(uint8_t* dst, int count, uint16_t weight, const uint16_t* const* rows) {
  if (count < vectorValues) return LinearDown<uint8_t, AllSamples>(dst, count, weight, rows);
  const auto filtered = [](const uint16_t* row, std::ptrdiff_t i) { return Load<SignedWords>(row + i); };
  RowPair(rows[0], rows[1], weight).BlendInto(dst, count, filtered);
}

inline void PairsDown(uint8_t* dst, int pairs, uint16_t weight, const uint16_t* const* rows) {
  BytesDown(dst, 4 * pairs, weight, rows);
}

// ---- Along the row --------------------------------------------------------------------------------------------------

// Gives the filtered values of a source row from i on. Picker is one of those in linear_taps.h.
template <class Picker>
struct RowFilter {
  Picker picker;
  const int16_t* laneWeights; // -2 times the weight of each value's second tap

  SignedWords operator()(const uint8_t* row, std::ptrdiff_t i) const {
    constexpr int8_t scale = 1 << keptBits<uint8_t>;
    const Bytes taps = picker.Pick(row, i);
    return WeighPairs(taps, scale, 0) +
           MultiplyRounded(WeighPairs(taps, scale, -scale), Load<SignedWords>(laneWeights + i));
  }
};

template <class Filter>
[[gnu::flatten]] void BytesAcross(const uint8_t* row, Filter filter, std::ptrdiff_t count, uint16_t* out) {
#pragma GCC unroll 4
  for (std::ptrdiff_t i = 0; i < count - vectorValues; i += vectorValues) Store(out + i, filter(row, i));
  Store(out + count - vectorValues, filter(row, count - vectorValues));
}

template <class Filter>
[[gnu::flatten]] void BytesAcrossAndDown(const LinearJob<uint8_t>& job, Filter filter, std::ptrdiff_t count) {
  for (int y = 0; y < job.height; ++y) {
    const uint8_t* upper = RowAt(job.src, job.srcStep, job.rows[y]);
    RowPair(upper, upper + job.srcStep, job.rowWeights[y]).BlendInto(RowAt(job.dst, job.dstStep, y), count, filter);
  }
}

// ---- The row loops. Those that return false have written nothing ----------------------------------------------------

template <class Picker>
bool RowsByPicker(const LinearJob<uint8_t>& job, const RowTaps& taps, Picker picker) {
  const Scratch<int16_t> laneWeights(taps.count);
  if (!laneWeights) return false;
  for (int i = 0; i < taps.count; ++i) laneWeights[i] = static_cast<int16_t>(-2 * taps.values[i].weight);
  const RowFilter<Picker> filter{picker, laneWeights};

  // Where few source rows serve twice, both passes at once beat keeping the filtered rows.
  constexpr double fewServeTwice = 1.5; // source rows for each destination row, found by measurement
  if (job.rows[job.height - 1] - job.rows[0] >= fewServeTwice * (job.height - 1))
    BytesAcrossAndDown(job, filter, taps.count);
  else
    FilterRows<2>(
        job, [&](const uint8_t* row, uint16_t* out) { BytesAcross(row, filter, taps.count, out); },
        [&](uint8_t* dst, uint16_t weight, const uint16_t* const* rows) { BytesDown(dst, taps.count, weight, rows); });
  return true;
}

// Uses as few loads as will do. Returns false where taps lie too far apart, as when an image is made very much smaller.
template <int loads, int mostLoads>
bool RowsByRecipes(const LinearJob<uint8_t>& job, const RowTaps& taps, int lastRun) {
  if (const Scratch<Recipe<loads>> recipes(taps.Vectors()); recipes && Recipes<loads>{recipes}.Plan(taps, lastRun))
    return RowsByPicker(job, taps, Recipes<loads>{recipes});
  if constexpr (loads < mostLoads) return RowsByRecipes<loads + 1, mostLoads>(job, taps, lastRun);
  return false;
}

// Takes the fastest way that fits.
template <bool hasFourBytePixels>
bool RowsByTaps(const LinearJob<uint8_t>& job, const RowTaps& taps) {
  if (IsHalved(taps))
    return job.channels == 1 ? RowsByPicker(job, taps, Halves<true>(taps, job.srcStep))
                             : RowsByPicker(job, taps, Halves<false>(taps, job.srcStep));
  int begin = INT_MAX, end = INT_MIN;
  for (int i = 0; i < taps.count; ++i) {
    begin = std::min(begin, taps.values[i].first);
    end = std::max(end, taps.values[i].second + 1);
  }
  const int lastRun = end - blockBytes;
  if (lastRun < begin) return false;
  if (!hasFourBytePixels) return RowsByRecipes<1, 4>(job, taps, lastRun);
  return RowsByRecipes<1, 1>(job, taps, lastRun) || RowsByPicker(job, taps, FourBytePixels{job.columns});
}

// Calls tapsOf(value) for each value of a row.
template <bool hasFourBytePixels, class TapsOf>
bool RowsInVectors(const LinearJob<uint8_t>& job, TapsOf tapsOf) {
  if constexpr (!hasByteShuffle) {
    return false;
  } else {
    const int count = job.width * job.channels;
    const Scratch<ByteTaps> values(count);
    if (count < vectorValues || !values) return false;
    for (int i = 0; i < count; ++i) values[i] = tapsOf(i);
    return RowsByTaps<hasFourBytePixels>(job, {values, count});
  }
}

template <int channels>
bool PixelRowsInVectors(const LinearJob<uint8_t>& job) {
  return RowsInVectors<channels == 4>(job, [&job](int value) -> ByteTaps {
    const int column = value / channels, first = job.columns[column] + value % channels;
    return {first, first + channels, job.columnWeights[2 * column + 1]};
  });
}

inline void ByteRows(const LinearJob<uint8_t>& job) {
  if (IsEmpty(job.width, job.height)) return;
  const auto inVectors = ByChannels(job.channels, PixelRowsInVectors<1>, PixelRowsInVectors<3>, PixelRowsInVectors<4>);
  if (KeepsFourth(job) || !inVectors(job)) LinearRows<uint8_t>(job);
}

inline void PairRows(const LinearJob<uint8_t>& job, const PairColumns<uint16_t>& columns) {
  if (IsEmpty(job.width, job.height)) return;
  if (RowsInVectors<false>(job, [&columns](int value) { return PairTaps(columns, value); })) return;
  FilterRows<2>(
      job, [&](const uint8_t* row, uint16_t* out) { LinearPairsAcross(row, job.width, columns, out); },
      [&](uint8_t* dst, uint16_t weight, const uint16_t* const* rows) { PairsDown(dst, job.width, weight, rows); });
}

} // namespace orva::PRIM_BUILD

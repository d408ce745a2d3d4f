// The formulas of linear.h for bytes, in 16-bit lanes. Both passes are rewritten as first + weight * (second - first),
// which gives the same bits. Twice a weight fits a lane only below zero, so differences and weights both have their
// sign turned.

namespace orva::PRIM_BUILD {

using namespace resize;

inline constexpr int vectorValues = vectorBytes / 2, blockValues = blockBytes / 2;

constexpr int16_t LaneWeight(int weight) { return static_cast<int16_t>(-2 * weight); }

// ---- Between rows ---------------------------------------------------------------------------------------------------

inline Words BlendDown(SignedWords upper, SignedWords lower, int16_t laneWeight) {
  constexpr int16_t half = 1 << (keptBits<uint8_t> - 1);
  return Words(upper + half + MultiplyHigh((upper - lower) << 1, laneWeight)) >> keptBits<uint8_t>;
}

inline void BytesDown(uint8_t* dst, int count, uint16_t weight, const uint16_t* const* rows) {
  if (count < vectorBytes) return LinearDown<uint8_t, AllSamples>(dst, count, weight, rows);
  const auto blend = [upper = rows[0], lower = rows[1], laneWeight = LaneWeight(weight)](std::ptrdiff_t at) {
    return BlendDown(Load<SignedWords>(upper + at), Load<SignedWords>(lower + at), laneWeight);
  };
  const std::ptrdiff_t last = count - vectorBytes; // the last vector may overlap the one before it
  for (std::ptrdiff_t at = 0; at < last; at += vectorBytes)
    Store(dst + at, PackInOrder(blend(at), blend(at + vectorValues)));
  Store(dst + last, PackInOrder(blend(last), blend(last + vectorValues)));
}

inline void PairsDown(uint8_t* dst, int pairs, uint16_t weight, const uint16_t* const* rows) {
  BytesDown(dst, 4 * pairs, weight, rows);
}

// ---- Along the row, in any layout -----------------------------------------------------------------------------------

// How one vector of filtered values comes about: each of its blocks picks its taps from `loads` runs of 16 source
// bytes. Worked out once, it serves every row.
template <int loads>
struct Recipe {
  uint8_t selectors[loads][vectorBytes]; // the two taps of each value side by side
  int16_t weights[vectorValues];
  int offsets[loads][vectorBlocks];

  SignedWords Filter(const uint8_t* row) const {
    Bytes taps{};
    for (int load = 0; load < loads; ++load)
      taps |= Select(LoadBlocks(row + offsets[load][0], row + offsets[load][vectorBlocks - 1]), Load(selectors[load]));
    constexpr int8_t scale = 1 << keptBits<uint8_t>;
    return WeighPairs(taps, scale, 0) + MultiplyRounded(WeighPairs(taps, scale, -scale), Load<SignedWords>(weights));
  }

  // Each run starts at the leftmost tap still missing, but not after `lastRun`. False if `loads` runs are too few.
  bool PlanBlock(int block, const ByteTaps* values, int lastRun) {
    int missing[blockBytes];
    for (int i = 0; i < blockValues; ++i) {
      missing[2 * i] = values[i].first;
      missing[2 * i + 1] = values[i].second;
      weights[block * blockValues + i] = LaneWeight(values[i].weight);
    }
    constexpr int found = INT_MAX;
    for (int load = 0; load < loads; ++load) {
      int run = lastRun;
      for (int tap : missing) run = std::min(run, tap);
      offsets[load][block] = run;
      for (int i = 0; i < blockBytes; ++i) {
        const bool inRun = missing[i] < run + blockBytes;
        selectors[load][block * blockBytes + i] = inRun ? static_cast<uint8_t>(missing[i] - run) : selectNothing;
        missing[i] = inRun ? found : missing[i];
      }
    }
    return std::ranges::count(missing, found) == blockBytes;
  }
};

template <int loads>
void BytesAcross(const uint8_t* row, const Recipe<loads>* recipes, int vectors, uint16_t* out) {
  for (int i = 0; i < vectors; ++i, out += vectorValues) Store(out, recipes[i].Filter(row));
}

// Both passes at once. Where few source rows serve twice, this beats keeping them: each recipe is fetched once for two.
template <int loads>
void BytesAcrossAndDown(const uint8_t* upper, const uint8_t* lower, const Recipe<loads>* recipes, uint8_t* dst,
                        int count, int weight) {
  const auto blend = [=, laneWeight = LaneWeight(weight)](const Recipe<loads>& recipe) {
    return BlendDown(recipe.Filter(upper), recipe.Filter(lower), laneWeight);
  };
  for (; count >= vectorBytes; count -= vectorBytes, dst += vectorBytes, recipes += 2)
    Store(dst, PackInOrder(blend(recipes[0]), blend(recipes[1])));
  if (count == 0) return;
  const Bytes rest = PackInOrder(blend(recipes[0]), blend(recipes[count > vectorValues]));
  std::memcpy(dst, &rest, count);
}

template <int loads>
bool RunRecipes(const LinearJob<uint8_t>& job, const Recipe<loads>* recipes, int vectors) {
  const int count = job.width * job.channels;
  const auto src = [&job](int y) { return RowAt(job.src, job.srcStep, y); };
  const auto dst = [&job](int y) { return RowAt(job.dst, job.dstStep, y); };
  constexpr double fewServeTwice = 1.5; // source rows for each destination row, by measurement
  if (job.rows[job.height - 1] - job.rows[0] >= fewServeTwice * (job.height - 1)) {
    for (int y = 0; y < job.height; ++y)
      BytesAcrossAndDown(src(job.rows[y]), src(job.rows[y] + 1), recipes, dst(y), count, job.rowWeights[y]);
    return true;
  }
  const Scratch<uint16_t> window(int64_t{2} * vectors * vectorValues);
  if (!window) return false;
  ForEachWindow<2, uint16_t>(
      job.height, job.rows, INT_MIN + 1, INT_MAX, window, vectors * vectorValues,
      [&](int y, uint16_t* out) { BytesAcross(src(y), recipes, vectors, out); },
      [&](int y, const uint16_t* const* rows) { BytesDown(dst(y), count, job.rowWeights[y], rows); });
  return true;
}

// The taps of all values of a row, filled up to whole vectors.
struct RowTaps {
  const ByteTaps* values;
  int vectors;
  int lastRun; // the 16 bytes from here end on the last tap
};

// With as few loads as will do. False where taps lie too far apart, as when a picture is made very much smaller.
template <int loads = 1>
bool RowsByRecipe(const LinearJob<uint8_t>& job, const RowTaps& taps) {
  constexpr int mostLoads = 4;
  if constexpr (loads > mostLoads) {
    return false;
  } else {
    const Scratch<Recipe<loads>> recipes(taps.vectors);
    if (!recipes) return false;
    for (int block = 0; block < taps.vectors * vectorBlocks; ++block)
      if (!recipes[block / vectorBlocks].PlanBlock(block % vectorBlocks, taps.values + block * blockValues,
                                                   taps.lastRun))
        return RowsByRecipe<loads + 1>(job, taps);
    return RunRecipes<loads>(job, recipes, taps.vectors);
  }
}

// tapsOf(value) for each value of a row. Nothing outside the outermost taps is read; false if that is less than a run.
template <class TapsOf>
bool RowsByTaps(const LinearJob<uint8_t>& job, TapsOf tapsOf) {
  if constexpr (!hasByteShuffle) {
    return false;
  } else {
    const int count = job.width * job.channels, vectors = (count + vectorValues - 1) / vectorValues;
    const Scratch<ByteTaps> values(int64_t{vectors} * vectorValues);
    if (!values) return false;
    int begin = INT_MAX, end = INT_MIN;
    for (int i = 0; i < count; ++i) {
      values[i] = tapsOf(i);
      begin = std::min(begin, values[i].first);
      end = std::max(end, values[i].second + 1);
    }
    std::fill(values + count, values + vectors * vectorValues, values[count - 1]);
    return end - begin >= blockBytes && RowsByRecipe(job, {values, vectors, end - blockBytes});
  }
}

// ---- The row loops --------------------------------------------------------------------------------------------------

template <int channels>
bool PixelRowsByTaps(const LinearJob<uint8_t>& job) {
  return RowsByTaps(job, [&job](int value) -> ByteTaps {
    const int column = value / channels, first = job.columns[column] + value % channels;
    return {first, first + channels, job.columnWeights[2 * column + 1]};
  });
}

inline void ByteRows(const LinearJob<uint8_t>& job) {
  if (IsEmpty(job.width, job.height)) return;
  const auto byTaps = ByChannels(job.channels, PixelRowsByTaps<1>, PixelRowsByTaps<3>, PixelRowsByTaps<4>);
  if (KeepsFourth(job) || !byTaps(job)) LinearRows<uint8_t>(job);
}

inline void PairRows(const LinearJob<uint8_t>& job, const PairColumns<uint16_t>& columns) {
  if (IsEmpty(job.width, job.height)) return;
  if (RowsByTaps(job, [&columns](int value) { return PairTaps(columns, value); })) return;
  FilterRows<2>(
      job, [&](const uint8_t* row, uint16_t* out) { LinearPairsAcross(row, job.width, columns, out); },
      [&](uint8_t* dst, uint16_t weight, const uint16_t* const* rows) { PairsDown(dst, job.width, weight, rows); });
}

} // namespace orva::PRIM_BUILD

// These are the ways of picking the taps of a linear resize from a row of bytes. Each is planned once for all rows;
// then Pick(row, i) gives, for the vector of filtered values from i on, the two taps of each value side by side. None
// reads outside the outermost taps.

namespace orva::PRIM_BUILD {

using namespace resize;

inline constexpr int vectorValues = vectorBytes / 2, blockValues = blockBytes / 2;

// This has the taps of all values of a filtered row, of which there are at least vectorValues. The row is made in
// vectors, the last of which may overlap the one before it.
struct RowTaps {
  const ByteTaps* values;
  int count;

  int Vectors() const { return (count + vectorValues - 1) / vectorValues; }
  int StartOf(int vector) const { return std::min(vector * vectorValues, count - vectorValues); }
  static std::size_t VectorAt(std::size_t start) { return (start + vectorValues - 1) / vectorValues; }
};

// Serves blocks that all have the taps of their values at tapsOf(0) to tapsOf(7).
template <class TapsOf>
inline Bytes SelectorsOf(TapsOf tapsOf) {
  Bytes selectors;
  for (int i = 0; i < vectorValues; ++i) {
    const ByteTaps taps = tapsOf(i % blockValues);
    selectors[2 * i] = static_cast<uint8_t>(taps.first);
    selectors[2 * i + 1] = static_cast<uint8_t>(taps.second);
  }
  return selectors;
}

// ---- Half the width -------------------------------------------------------------------------------------------------

// The weights drift along the row, but the taps don't: each pair of neighboring samples gives one value. Where those
// stand 1, 2 or 4 bytes apart, every 16 source bytes give 8 values in the same way.
inline bool IsHalved(const RowTaps& taps) {
  for (int i = 0; i < taps.count; ++i) {
    const int first = taps.values[i].first, distance = taps.values[i].second - first;
    if (distance == 3 || first != 2 * i - (i & (distance - 1))) return false;
  }
  return true;
}

// In a plane the taps stand side by side already.
template <bool isPlane>
struct Halves {
  Bytes selectors;
  std::ptrdiff_t toNextRows; // with so little to do it is memory that takes the time, so it is asked for early

  Halves(const RowTaps& taps, int srcStep)
      : selectors(SelectorsOf([&taps](int value) { return taps.values[value]; })),
        toNextRows(2 * std::ptrdiff_t{srcStep}) {}

  Bytes Pick(const uint8_t* row, std::ptrdiff_t i) const {
    Prefetch(row + 2 * i, toNextRows);
    return isPlane ? Load(row + 2 * i) : Select(Load(row + 2 * i), selectors);
  }
};

// ---- Pixels of four bytes, at any distance --------------------------------------------------------------------------

// The taps of a pixel are one run of eight bytes.
struct FourBytePixels {
  static constexpr int channels = 4;

  const int* columns;
  Bytes selectors = SelectorsOf([](int value) -> ByteTaps {
    const int first = value / channels * 2 * channels + value % channels;
    return {first, first + channels, 0};
  });

  Bytes Pick(const uint8_t* row, std::size_t i) const {
    return Select(LoadHalfBlocks(row, columns + i / channels), selectors);
  }
};

// ---- Any layout -----------------------------------------------------------------------------------------------------

// A recipe says how one vector comes about: each of its blocks picks its taps from `loads` runs of 16 source bytes.
template <int loads>
struct Recipe {
  uint8_t selectors[loads][vectorBytes];
  int offsets[loads][vectorBlocks];

  // Each run starts at the leftmost tap still missing, but not after `lastRun`. Returns false if `loads` runs are too
  // few.
  bool PlanBlock(int block, const ByteTaps* values, int lastRun) {
    int missing[blockBytes];
    for (int i = 0; i < blockValues; ++i) {
      missing[2 * i] = values[i].first;
      missing[2 * i + 1] = values[i].second;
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
struct Recipes {
  Recipe<loads>* recipes; // one for each vector

  bool Plan(const RowTaps& taps, int lastRun) const {
    for (int vector = 0; vector < taps.Vectors(); ++vector)
      for (int block = 0; block < vectorBlocks; ++block)
        if (!recipes[vector].PlanBlock(block, taps.values + taps.StartOf(vector) + block * blockValues, lastRun))
          return false;
    return true;
  }

  Bytes Pick(const uint8_t* row, std::ptrdiff_t i) const {
    const auto& [selectors, offsets] = recipes[RowTaps::VectorAt(i)];
    Bytes taps{};
    for (int load = 0; load < loads; ++load)
      taps |= Select(LoadBlocks(row + offsets[load][0], row + offsets[load][vectorBlocks - 1]), Load(selectors[load]));
    return taps;
  }
};

} // namespace orva::PRIM_BUILD

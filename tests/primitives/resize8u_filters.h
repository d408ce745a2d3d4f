// These are the three separable filters of the resize, one value at a time, in the order of operations of the level in
// use.
#pragma once

#include <array>
#include <cmath>

#include "primitives/resize8u/names.h"
#include "tests/primitives/harness.h"

namespace orva::test {

// The level is read at each call, so the filters follow a change of primLevel such as InGroups
// makes in resize8u_passes_test.cpp.
inline bool IsGeneric() { return primLevel == PrimLevel::Generic; }

inline int Resize(const PrimEntry<PrimResizeFunction>& entry, const ResizeCall& call, int interpolation) {
  return entry(call.src, call.srcWidth, call.srcHeight, call.srcStep, call.x, call.y, call.width, call.height, call.dst,
               call.dstStep, call.dstWidth, call.dstHeight, call.xFactor, call.yFactor, interpolation);
}

// A place says which value of a pass is being made. `index` and `count` are pixels along the row, and values between
// rows.
struct Place {
  int index, count;
  int channels = 1;
  bool keepsFourth = false;
};

// Clamping comes before the cast because casting a floating value that does not fit an integer
// type is undefined. Sample must be an integer type here: for float, Limits::min() is the smallest
// positive number.
template <class Sample>
Sample Cut(double value) {
  using Limits = std::numeric_limits<Sample>;
  return static_cast<Sample>(std::clamp<double>(std::trunc(value), Limits::min(), Limits::max()));
}

// Halves go away from zero: 2.5 becomes 3.0000001 and then 3, and -1.5 becomes -2. The half is
// added in Real, so float and double can part here. Float samples are neither rounded nor clamped.
template <class Sample, class Real>
Sample Rounded(Real value) {
  if constexpr (std::is_floating_point_v<Sample>) return static_cast<Sample>(value);
  return Cut<Sample>(value < 0 ? value - Real(0.5000001) : value + Real(0.5000001));
}

// Returns a fraction from low to high, which often is a whole number.
inline float RandomFraction(int low, int high) {
  return Random(0, 4) ? static_cast<float>(Random(low * 100'000, high * 100'000) / 1e5) : Random(low, high);
}

// Integer weights are fixed-point with 16384 for one, and filtered bytes are held at 64 times
// their value between the passes.
template <class SampleType>
struct Linear {
  using Sample = SampleType;
  using Weight = LinearWeight<Sample>;
  using Value = LinearValue<Sample>;
  static constexpr bool floats = std::is_same_v<Sample, float>, bytes = std::is_same_v<Sample, uint8_t>;
  static constexpr int taps = 2, columnWeights = floats ? 1 : 2, rowWeights = 1;

  // The last weight is that of the right or lower tap. For integers, a fraction of 0.25 gives
  // 12288 and 4096, which add up to 16384.
  static void MakeWeights(Weight* weights, int count) {
    weights[count - 1] = static_cast<Weight>(RandomFraction(0, 1) * (floats ? 1 : 16384));
    if (count == 2) weights[0] = static_cast<Weight>(16384 - weights[1]);
  }
  static Value RandomValue() { return bytes ? static_cast<Value>(Random(0, 255 * 64)) : RandomSample<Value>(); }

  // Bytes 10 and 20 with weights 12288 and 4096 give 204800 / 256 = 800, which is 12.5 * 64.
  static Value Across(const std::array<Sample, taps>& s, const Weight* w, Place) {
    if constexpr (floats) return IsGeneric() ? s[0] + (double{s[1]} - s[0]) * w[0] : s[0] + (s[1] - s[0]) * w[0];
    return static_cast<Value>(std::floor((1.0 * s[0] * w[0] + 1.0 * s[1] * w[1]) / (bytes ? 256 : 16384) + 0.5));
  }

  // Byte values 800 and 1600 with weight 8192 give 1200, then 18.75, stored as 19. Halves go up,
  // so -1.5 would become -1, unlike in Rounded.
  static Sample Down(const std::array<Value, taps>& v, const Weight* w, Place) {
    if constexpr (floats) return IsGeneric() ? v[0] * (1.0 - *w) + v[1] * double{*w} : v[0] * (1 - *w) + v[1] * *w;
    return static_cast<Sample>(std::floor((v[0] * (16384.0 - *w) + 1.0 * v[1] * *w) / 16384 / (bytes ? 64 : 1) + 0.5));
  }
};

// Filtered values overshoot the range of their samples.
template <class Sample>
float RandomOvershooting() {
  return RandomSample<Sample>() * 1.1f + RandomFraction(-9, 9);
}

// With `pairs` it computes as packed 4:2:2 does: in groups of eight values, and with weights in single precision at
// every level.
template <class SampleType, bool pairs = false>
struct Cubic {
  using Sample = SampleType;
  using Weight = float;
  using Value = float;
  static constexpr bool floats = std::is_same_v<Sample, float>;
  // One number, t, is stored, since the weights follow from it. Outside the generic level, values
  // are computed `group` at a time.
  static constexpr int taps = 4, columnWeights = 1, rowWeights = 1, group = pairs ? 8 : 4;

  // t runs over the four taps: -1 falls on the first, 0 on the second, 1 on the third and 2 on the
  // last.
  static void MakeWeights(float* t, int) { *t = RandomFraction(-1, 2); }
  static float RandomValue() { return RandomOvershooting<Sample>(); }

  // Puts a cubic through the four taps by their first, second and third differences. Taps 0, 1, 4,
  // 9 with t = 0.5 have differences 1, 2, 0 and weights w1 = 1.5 and w2 = 0.375, so the result is
  // 0 + 0.75 + 1.5 = 2.25. `down` and `pairs` change only how the steps round.
  template <class Real>
  static Real Single(Real a, Real b, Real c, Real d, Real t, bool down) {
    const auto single = [](Real weight, bool rounded) { return rounded ? static_cast<float>(weight) : weight; };
    const Real w1 = t + 1, w2 = t * w1 * Real(0.5), w3 = (t - 1) * w2 / 3;
    const Real d1 = b - a, d2 = c - b - d1, d3 = down ? d - c - c + b - d2 : b - c - c + d - d2;
    return a + single(w3, down || pairs) * d3 + single(w2, pairs) * d2 + single(w1, pairs) * d1;
  }

  // The same cubic as in Single, in float throughout and with a product in place of the division
  // by 3. Regrouping these terms, however equal on paper, can change the last bit and break the
  // exact comparisons.
  static float Grouped(float a, float b, float c, float d, float t, bool down, bool thirdFirst) {
    const float w1 = t + 1, w2 = t * 0.5f * w1,
                w3 = thirdFirst ? (t - 1) * (w2 * 0.3333333f) : (t - 1) * 0.3333333f * w2;
    const float d1 = b - a, d2 = c - b - d1, d3 = down ? d - d2 + (b - c - c) : d - c - c + (b - d2);
    return a + w1 * d1 + (w2 * d2 + w3 * d3);
  }

  static float Across(const std::array<Sample, taps>& s, const float* t, Place place) {
    if (IsGeneric()) return static_cast<float>(Single<double>(s[0], s[1], s[2], s[3], *t, false));
    // With 10 columns and groups of 4, columns 8 and 9 are left over and take Single. Pixels of
    // several channels leave no such remainder.
    if (place.channels == 1 && place.index >= place.count / group * group)
      return Single<float>(s[0], s[1], s[2], s[3], *t, false);
    return Grouped(s[0], s[1], s[2], s[3], *t, false, floats && place.channels == 1);
  }

  static Sample Down(const std::array<float, taps>& v, const float* weight, Place place) {
    const auto [a, b, c, d] = v;
    const float t = *weight;
    if (IsGeneric()) return Rounded<Sample>(Single<double>(a, b, c, d, t, true));
    // Float pixels with a kept fourth sample have their own order at every index, with no
    // remainder.
    if (floats && place.keepsFourth) {
      const float w1 = t + 1, w2 = t * w1 * 0.5f, w3 = (t - 1) * w2 / 3, d1 = b - a, d2 = c - d1 - b;
      return static_cast<Sample>(w3 * (d - d2 - c - c + b) + w2 * d2 + w1 * d1 + a);
    }
    // The remainder is summed in float, yet its half is added in double; whole groups do both in
    // float.
    if (place.index >= place.count / group * group) return Rounded<Sample, double>(Single<float>(a, b, c, d, t, true));
    return Rounded<Sample>(Grouped(a, b, c, d, t, true, false));
  }
};

template <class SampleType>
struct Lanczos {
  using Sample = SampleType;
  using Weight = float;
  using Value = float;
  using Order = std::initializer_list<int>;
  static constexpr int taps = 6, columnWeights = 6, rowWeights = 6;

  // The weights come from the library's own function, so the passes are checked for given weights;
  // WeighsLanczos checks the weights themselves.
  static void MakeWeights(float* weights, int) {
    const float fraction = RandomFraction(0, 1);
    PrimResizeLanczosWeights(&fraction, 1, weights);
  }
  static float RandomValue() { return RandomOvershooting<Sample>(); }

  // Floating sums depend on their order, so the list of taps is part of the expected result.
  template <class Real, class Taps>
  static Real Sum(const Taps& s, const float* w, Order order) {
    Real sum = 0;
    for (int tap : order) sum += Real(s[tap]) * w[tap];
    return sum;
  }

  // One channel has an order for even columns and one for odd ones; a last single column goes like an even one.
  static float Inside(const std::array<Sample, taps>& s, const float* w, int channels, bool even) {
    const auto sum = [&](Order order) { return Sum<float>(s, w, order); };
    if (channels > 1) return sum({0, 1}) + sum({2, 3}) + sum({4, 5});
    return even ? sum({0, 4, 2}) + sum({1, 5, 3}) : sum({0, 2, 4}) + sum({1, 3, 5});
  }

  static float Across(const std::array<Sample, taps>& s, const float* w, Place place) {
    if (IsGeneric()) return static_cast<float>(Sum<double>(s, w, {5, 4, 3, 2, 1, 0}));
    return Inside(s, w, place.channels, place.index % 2 == 0);
  }

  // `before` taps lie left of the image and `after` taps right of it; `s` has the edge pixel in their place.
  template <class Real>
  static float AtEdge(const std::array<Sample, taps>& s, const float* w, int before, int after, Order order) {
    // The weights that fall on the edge pixel are added up first and multiplied by it once. With
    // before = 2, taps 0 and 1 lie outside and tap 2 is the edge pixel itself, hence tap <=
    // before. Only one side is folded, so the image must be at least six pixels wide.
    Real folded = 0, inside = 0;
    for (int tap : order) {
      const bool onEdge = before > 0 ? tap <= before : tap >= 5 - after;
      (onEdge ? folded : inside) += onEdge ? w[tap] : Real(s[tap]) * w[tap];
    }
    return static_cast<float>(folded * Real(s[before > 0 ? 0 : 5]) + inside);
  }

  // Makes a row of values from a row of the image, whose pixels `left` to `right` exist.
  static std::vector<float> AcrossEdges(const Sample* row, int stride, int channels, const std::vector<int>& offsets,
                                        const float* weights, int left, int right) {
    std::vector<float> values;
    const auto inside = [&](int offset) { return offset / stride - 2 >= left && offset / stride + 3 <= right; };
    int toCome = static_cast<int>(std::ranges::count_if(offsets, inside));
    const bool oddRun = toCome % 2;
    for (std::size_t i = 0; i < offsets.size(); ++i, weights += taps) {
      const int center = offsets[i] / stride, before = left - (center - 2), after = center + 3 - right;
      // The count goes down only for inside columns, as && stops early. If columns 1 to 3 are
      // inside, column 3 is the last of an odd run and takes the even order in spite of its index.
      const bool lastSingle = inside(offsets[i]) && --toCome == 0 && oddRun;
      for (int c = 0; c < channels; ++c) {
        std::array<Sample, taps> s;
        for (int tap = 0; tap < taps; ++tap) s[tap] = row[std::clamp(center + tap - 2, left, right) * stride + c];
        if (inside(offsets[i]))
          values.push_back(IsGeneric() ? static_cast<float>(Sum<double>(s, weights, {0, 1, 2, 3, 4, 5}))
                                       : Inside(s, weights, channels, i % 2 == 0 || lastSingle));
        else
          values.push_back(IsGeneric() ? AtEdge<double>(s, weights, before, after, {0, 1, 2, 3, 4, 5})
                                       : AtEdge<float>(s, weights, before, after, {0, 1, 2, 3, 5, 4}));
      }
    }
    return values;
  }

  static Sample Down(const std::array<float, taps>& v, const float* w, Place) {
    if (!IsGeneric()) return Rounded<Sample>(Sum<float>(v, w, {0, 1, 2, 3, 4, 5}));
    // Signed 16-bit samples alone add tap 0 last, and only at the generic level.
    if (std::is_same_v<Sample, int16_t>) return Rounded<Sample>(Sum<double>(v, w, {1, 2, 3, 4, 5, 0}));
    return Rounded<Sample>(Sum<double>(v, w, {0, 1, 2, 3, 4, 5}));
  }
};

// ---- Whole rows -----------------------------------------------------------------------------------------------------

// A table says where tap 0 of `count` rows or columns stands, from `first` to `last` pixels and never going back, and
// has their weights.
template <class Filter>
struct Table {
  std::vector<int> offsets;
  std::vector<typename Filter::Weight> weights;

  Table(int count, int first, int last, int stride, int weightsEach) : weights(count * weightsEach) {
    for (int i = 0; i < count; ++i) {
      offsets.push_back(Random(first, last) * stride);
      Filter::MakeWeights(&weights[i * weightsEach], weightsEach);
    }
    // Sorting the offsets apart from the weights does no harm, as the two are drawn independently.
    // It keeps the columns inside the image in one run, as AcrossEdges expects.
    std::ranges::sort(offsets);
  }

  // All taps stand among `pixels` pixels.
  static Table Inside(int count, int pixels, int stride, int weightsEach) {
    // A cubic among 10 pixels gets offsets 1 to 7 and reads pixels 0 to 9. Fewer pixels than taps
    // would leave no valid offset.
    return {count, Filter::taps / 2 - 1, pixels - 1 - Filter::taps / 2, stride, weightsEach};
  }
};

template <class Filter>
auto TapsAt(const typename Filter::Sample* tap0, int stride) {
  std::array<typename Filter::Sample, Filter::taps> taps;
  for (int tap = 0; tap < Filter::taps; ++tap) taps[tap] = tap0[(tap + 1 - Filter::taps / 2) * stride];
  return taps;
}

template <class Filter>
using Values = std::vector<typename Filter::Value>;

template <class Filter>
Values<Filter> RowAcross(const typename Filter::Sample* row, int stride, int channels, const Table<Filter>& columns) {
  Values<Filter> values;
  const int count = static_cast<int>(columns.offsets.size());
  for (int i = 0; i < count; ++i)
    for (int c = 0; c < channels; ++c)
      values.push_back(Filter::Across(TapsAt<Filter>(row + columns.offsets[i] + c, stride),
                                      &columns.weights[i * Filter::columnWeights], {i, count, channels}));
  return values;
}

// Turns bytes Y Cb Y Cr into values in the same order.
template <class Filter>
Values<Filter> PairsAcross(const uint8_t* row, const Table<Filter>& luma, const Table<Filter>& chroma) {
  Values<Filter> values;
  const int count = 4 * static_cast<int>(chroma.offsets.size());
  for (int i = 0; i < count; ++i) {
    const bool isLuma = i % 2 == 0;
    const Table<Filter>& table = isLuma ? luma : chroma;
    // Value 6 is luma column 3, and value 7 is chroma column 1, read 3 bytes after its offset.
    const int column = i / (isLuma ? 2 : 4);
    values.push_back(Filter::Across(TapsAt<Filter>(row + table.offsets[column] + (isLuma ? 0 : i % 4), isLuma ? 2 : 4),
                                    &table.weights[column * Filter::columnWeights], {i, count}));
  }
  return values;
}

template <class Filter>
void RowDown(const std::vector<Values<Filter>>& window, const typename Filter::Weight* weights, bool keepsFourth,
             typename Filter::Sample* dst) {
  const int count = static_cast<int>(window[0].size());
  for (int i = 0; i < count; ++i) {
    std::array<typename Filter::Value, Filter::taps> values;
    for (int tap = 0; tap < Filter::taps; ++tap) values[tap] = window[tap][i];
    // With a kept fourth sample, values 0 to 5 go to samples 0, 1, 2, 4, 5 and 6. Sample 3 is not
    // written, so dst must have its contents beforehand.
    dst[keepsFourth ? i + i / 3 : i] = Filter::Down(values, weights, {i, count, 1, keepsFourth});
  }
}

// Three channels stand in pixels of three or four samples.
inline int RandomStride(int channels) { return channels == 3 ? Random(3, 4) : channels; }

} // namespace orva::test

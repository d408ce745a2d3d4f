// Every separable resize has this row loop: source rows are filtered along the row once, into the rows of a window that
// moves down the image, and each destination row combines the rows of its window.
#pragma once

#include <algorithm>
#include <climits>
#include <cstddef>

#include "primitives/dispatch/image.h"
#include "primitives/resize8u/names.h"

namespace orva::resize {

// The taps stand around tap 0: 0 and 1, -1 to 2, or -2 to 3.
template <int taps>
inline constexpr int firstTap = 1 - taps / 2;

// center[i] is the source row of tap 0 for destination row i. Rows outside top..bottom repeat the edge. `window` has
// `taps` rows of `length` values. filter(y, values) fills one from source row y, combine(i, rows) writes destination
// row i.
template <int taps, class Value, class Filter, class Combine>
void ForEachWindow(int count, const int* center, int top, int bottom, Value* window, std::ptrdiff_t length,
                   Filter filter, Combine combine) {
  int held[taps];
  std::fill_n(held, taps, INT_MIN);
  for (int i = 0; i < count; ++i) {
    const Value* rows[taps];
    for (int tap = 0; tap < taps; ++tap) {
      const int y = static_cast<int>(std::clamp<int64_t>(int64_t{center[i]} + firstTap<taps> + tap, top, bottom));
      const auto slot = (int64_t{y} - top) % taps;
      if (held[slot] != y) filter(y, window + slot * length);
      held[slot] = y;
      rows[tap] = window + slot * length;
    }
    combine(i, rows);
  }
}

// Does the same for a job whose taps all lie in the image: across(source row, values), down(destination row, weight,
// rows).
template <int taps, class Job, class Across, class Down>
void FilterRows(const Job& job, Across across, Down down) {
  ForEachWindow<taps>(
      job.height, job.rows, INT_MIN + 1, INT_MAX, job.window, std::ptrdiff_t{job.width} * job.channels,
      [&](int y, auto* values) { across(RowAt(job.src, job.srcStep, y), values); },
      [&](int y, const auto* rows) { down(RowAt(job.dst, job.dstStep, y), job.rowWeights[y], rows); });
}

// Returns the form of a family that serves a job.
template <class Form>
constexpr Form ByChannels(int channels, Form one, Form three, Form four) {
  return channels == 1 ? one : channels == 3 ? three : four;
}

// These say where a vertical pass puts its values: one after the other, or three into each pixel of four samples.
struct AllSamples {
  static constexpr int Values(int count) { return count; }
  static constexpr std::ptrdiff_t Place(std::ptrdiff_t value) { return value; }
};

struct ThreeOfFour {
  static constexpr int Values(int pixels) { return 3 * pixels; }
  static constexpr std::ptrdiff_t Place(std::ptrdiff_t value) { return value / 3 * 4 + value % 3; }
};

template <class Job>
constexpr bool KeepsFourth(const Job& job) {
  return job.stride != job.channels;
}

// Returns the count for the vertical pass.
template <class Job>
constexpr int DownCount(const Job& job) {
  return KeepsFourth(job) ? job.width : job.width * job.channels;
}

// This is the place of a value in a filtered 4:2:2 row: the byte of its tap 0, the distance to the next tap, and its
// column of luma or chroma.
struct PairPlace {
  int offset, stride, column;
};

template <class Weight>
constexpr PairPlace PairSample(const PairColumns<Weight>& columns, int value) {
  if (value % 2 == 0) return {columns.luma[value / 2], 2, value / 2};
  return {columns.chroma[value / 4] + value % 4, 4, value / 4};
}

} // namespace orva::resize

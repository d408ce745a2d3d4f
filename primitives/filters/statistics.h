// These find the smallest and largest bytes of a rectangle, per channel. An empty rectangle writes nothing.
#pragma once

#include "primitives/filters/elements.h"

namespace orva::filters {

struct Smallest {
  static constexpr uint8_t worst = 255, best = 0;
  static bool Beats(uint8_t a, uint8_t b) { return a < b; }
};

struct Largest {
  static constexpr uint8_t worst = 0, best = 255;
  static bool Beats(uint8_t a, uint8_t b) { return a > b; }
};

struct Extreme {
  uint8_t value;
  int x, y; // the first such pixel in raster order
};

// Looks at the first channel of pixels that lie `pixelBytes` apart, and stops at a value that nothing can beat.
template <class Kind>
Extreme FindExtreme(const uint8_t* src, int step, int width, int height, int pixelBytes) {
  Extreme found = {Kind::worst, 0, 0};
  for (int y = 0; y < height && found.value != Kind::best; ++y)
    for (int x = 0; x < width; ++x) {
      const uint8_t value = RowAt(src, step, y)[Index{x} * pixelBytes];
      if (Kind::Beats(value, found.value)) found = {value, x, y};
    }
  return found;
}

// `extremes` gets one byte for each channel, and three for AC4.
template <Layout layout, class Kind>
void RegionExtremes(const uint8_t* src, int step, int width, int height, uint8_t* extremes) {
  if (IsEmpty(width, height)) return;
  FillRow<layout>(extremes, Channels(layout), [=](Index channel, Place) {
    return FindExtreme<Kind>(src + channel, step, width, height, Channels(layout)).value;
  });
}

template <Layout layout>
void RegionRange(const uint8_t* src, int step, int width, int height, uint8_t* smallest, uint8_t* largest) {
  RegionExtremes<layout, Smallest>(src, step, width, height, smallest);
  RegionExtremes<layout, Largest>(src, step, width, height, largest);
}

template <Layout layout, class Kind>
void RowExtremes(const uint8_t* src, int width, uint8_t* extremes) {
  RegionExtremes<layout, Kind>(src, 0, width, 1, extremes);
}

template <class Kind>
void ExtremePosition(const uint8_t* src, int step, int width, int height, uint8_t* value, int* x, int* y) {
  if (IsEmpty(width, height)) return;
  const Extreme found = FindExtreme<Kind>(src, step, width, height, 1);
  *value = found.value;
  *x = found.x;
  *y = found.y;
}

// Finds the first pixel whose first byte equals the low byte of `value`, or gives the width when there is none.
template <Layout layout>
void FindValue(const uint8_t* src, int width, int value, int* index) {
  int x = 0;
  while (x < width && src[Index{x} * Channels(layout)] != static_cast<uint8_t>(value)) ++x;
  *index = x;
}

inline int FindByte(int value, const uint8_t* src, int count) {
  int index = 0;
  FindValue<Layout::C1>(src, count, value, &index);
  return index;
}

} // namespace orva::filters

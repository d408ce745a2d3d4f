// These keep four floats in one register, for sums whose order of additions is defined by such lanes.
#pragma once

#include <cstdint>
#include <cstring>

#include <emmintrin.h>

namespace orva::resize {

typedef float FourFloats __attribute__((vector_size(4 * sizeof(float))));

inline FourFloats AsFourFloats(const float* samples) { return _mm_loadu_ps(samples); }

inline FourFloats AsFourFloats(const int16_t* samples) {
  const __m128i words = _mm_loadu_si64(samples);
  return _mm_cvtepi32_ps(_mm_srai_epi32(_mm_unpacklo_epi16(words, words), 16));
}

inline FourFloats AsFourFloats(const uint16_t* samples) {
  return _mm_cvtepi32_ps(_mm_unpacklo_epi16(_mm_loadu_si64(samples), __m128i{}));
}

inline FourFloats AsFourFloats(const uint8_t* samples) {
  int32_t bytes;
  std::memcpy(&bytes, samples, sizeof bytes);
  return _mm_cvtepi32_ps(_mm_unpacklo_epi16(_mm_unpacklo_epi8(_mm_cvtsi32_si128(bytes), __m128i{}), __m128i{}));
}

// Returns a0 + a1, a2 + a3, b0 + b1 and b2 + b3.
inline FourFloats AddNeighbors(FourFloats a, FourFloats b) {
  return __builtin_shufflevector(a, b, 0, 2, 4, 6) + __builtin_shufflevector(a, b, 1, 3, 5, 7);
}

inline float AddLanesCrosswise(FourFloats lanes) { return (lanes[0] + lanes[2]) + (lanes[1] + lanes[3]); }
inline float AddLanesInPairs(FourFloats lanes) { return (lanes[0] + lanes[1]) + (lanes[2] + lanes[3]); }

} // namespace orva::resize

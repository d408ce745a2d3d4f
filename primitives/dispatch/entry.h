// PrimCopy8uC1(...) runs the variant of the level in use, and PrimCopy8uC1[PrimLevel::Sse2](...) that of a given level.
// The same goes for every primitive.
#pragma once

namespace orva {

// Levels are told apart by what they compute, not by how fast: the bytes an entry writes depend on the level alone.
// InitCpuDispatch never chooses Avx, which equals Sse41. Sse41OnAvx2 is level Sse41 compiled for CPUs with AVX2.
enum class PrimLevel : int { Generic, Sse2, Sse3, Ssse3, Sse41, Avx, Sse41OnAvx2 };
inline constexpr int primLevelCount = 7;

// InitCpuDispatch and tests write this; everything else only reads it.
extern PrimLevel primLevel;

struct PrimName {
  const char* name;
};

template <class Function>
struct PrimEntry;

template <class Result, class... Arguments>
struct PrimEntry<Result(Arguments...)> : PrimName {
  using Variant = Result (*)(Arguments...);

  Variant variants[primLevelCount];

  constexpr Variant operator[](PrimLevel level) const { return variants[static_cast<int>(level)]; }
  Result operator()(Arguments... arguments) const { return (*this)[primLevel](arguments...); }
};

} // namespace orva

/*
 * Reads the CPU's abilities through CPUID, and reads and sets the SSE control register MXCSR. The
 * feature word and the cache size are probed on the first request and then kept in statics, while
 * LevelOfFeatures maps such a word to a PrimLevel. SetMxcsrBits and SetMxcsrRounding return the
 * former register value, which a caller can hand to RestoreMxcsr afterwards.
 */
#include "primitives/dispatch/processor.h"

#include <algorithm>
#include <array>
#include <climits>

#include <cpuid.h>
#include <immintrin.h>

#include "primitives/prim.h"

namespace orva {

namespace {

// ExecuteCpuid fills its four words in this order, so these names index them.
enum Register { Eax, Ebx, Ecx, Edx };
enum Leaf : uint32_t { VendorLeaf = 0, FeatureLeaf = 1, DescriptorLeaf = 2, CacheLeaf = 4 };

std::array<uint32_t, 4> Cpuid(uint32_t leaf, uint32_t subLeaf = 0) {
  std::array<uint32_t, 4> registers;
  ExecuteCpuid(registers.data(), leaf, subLeaf);
  return registers;
}

constexpr struct {
  CpuFeature feature;
  Register where;
  uint32_t bit;
} featureBits[] = {
    {CpuMmx, Edx, bit_MMX},     {CpuSse, Edx, bit_SSE},     {CpuSse2, Edx, bit_SSE2},    {CpuSse3, Ecx, bit_SSE3},
    {CpuSsse3, Ecx, bit_SSSE3}, {CpuMovbe, Ecx, bit_MOVBE}, {CpuSse41, Ecx, bit_SSE4_1}, {CpuSse42, Ecx, bit_SSE4_2},
    {CpuAvx, Ecx, bit_AVX},     {CpuAes, Ecx, bit_AES},     {CpuClmul, Ecx, bit_PCLMUL},
};

uint64_t ProbeFeatures() {
  const auto registers = Cpuid(FeatureLeaf);
  // CpuAvx in the table tells only what the CPU can do; this flag also needs the operating
  // system's support.
  uint64_t features = IsAvxOsEnabled() ? uint64_t{CpuAvxEnabled} : 0;
  for (const auto& [feature, where, bit] : featureBits)
    if (registers[where] & bit) features |= feature;
  return features;
}

// Each sub-leaf describes one cache as ways x partitions x line size x sets, every number one too low.
int LargestDataCache() {
  constexpr uint32_t mostCaches = 32, typeMask = 31, noCache = 0, instructionCache = 2;
  uint64_t largest = 0;
  // The bound ends the loop even on a CPU that reports no empty sub-leaf.
  for (uint32_t cache = 0; cache < mostCaches; ++cache) {
    const auto [type, shape, sets, unused] = Cpuid(CacheLeaf, cache);
    if ((type & typeMask) == noCache) break;
    if ((type & typeMask) == instructionCache) continue;
    // With shape = 7 << 22 | 63 and sets = 63, this gives 8 ways * 1 partition * 64 bytes * 64
    // sets = 32768 bytes.
    const uint64_t ways = (shape >> 22) + 1, partitions = (shape >> 12 & 0x3FF) + 1, line = (shape & 0xFFF) + 1;
    largest = std::max(largest, ways * partitions * line * (uint64_t{sets} + 1));
  }
  return static_cast<int>(std::min<uint64_t>(largest, INT_MAX));
}

} // namespace

void ExecuteCpuid(uint32_t* registers, uint32_t leaf, uint32_t subLeaf) {
  __cpuid_count(leaf, subLeaf, registers[Eax], registers[Ebx], registers[Ecx], registers[Edx]);
}

uint32_t GetMaxCpuidLeaf() { return Cpuid(VendorLeaf)[Eax]; }

bool IsGenuineIntelCpu() {
  const auto vendor = Cpuid(VendorLeaf);
  return vendor[Ebx] == signature_INTEL_ebx && vendor[Edx] == signature_INTEL_edx && vendor[Ecx] == signature_INTEL_ecx;
}

[[gnu::target("xsave")]] bool IsAvxOsEnabled() {
  constexpr uint32_t needed = bit_OSXSAVE | bit_AVX, savedRegisters = 0b110;
  // XGETBV faults unless OSXSAVE is set, so the CPUID test must come first. Bits 1 and 2 of its
  // result say that the system saves the XMM and YMM registers.
  return (Cpuid(FeatureLeaf)[Ecx] & needed) == needed && (_xgetbv(0) & savedRegisters) == savedRegisters;
}

bool QueryCpuFeatureWord(uint64_t* features) {
  static const uint64_t probed = ProbeFeatures();
  *features = probed;
  return true;
}

int GetCpuFeatures(uint64_t* features, uint32_t* registers) {
  if (!features) return PrimNullPointer;
  QueryCpuFeatureWord(features);
  if (registers) ExecuteCpuid(registers, FeatureLeaf, 0);
  return PrimOk;
}

PrimLevel LevelOfFeatures(uint64_t features) {
  if (features & CpuSse41) return PrimLevel::Sse41;
  if (features & CpuSsse3) return PrimLevel::Ssse3;
  if (features & CpuSse3) return PrimLevel::Sse3;
  return features & CpuSse2 ? PrimLevel::Sse2 : PrimLevel::Generic;
}

int PrimGetCacheSize(int* size) {
  if (!size) return PrimNullPointer;
  static const bool suitable = IsGenuineIntelCpu() && GetMaxCpuidLeaf() >= DescriptorLeaf;
  // A suitable CPU whose leaves end before CacheLeaf gets size 0, and with it
  // CpuNoCacheInformation.
  static const int largest = suitable && GetMaxCpuidLeaf() >= CacheLeaf ? LargestDataCache() : 0;
  *size = largest;
  if (!suitable) return CpuUnsuitable;
  return largest ? int{PrimOk} : CpuNoCacheInformation;
}

uint32_t GetMxcsr() { return _mm_getcsr(); }

// Only bits inside the mask change: with 0x1F80 in the register, value and mask 0x6000 write
// 0x7F80 and return 0x1F80.
uint32_t SetMxcsrBits(uint32_t value, uint32_t mask) {
  const uint32_t before = GetMxcsr();
  RestoreMxcsr((before & ~mask) | (value & mask));
  return before;
}

uint32_t SetMxcsrRounding(uint32_t rounding) { return SetMxcsrBits(rounding, mxcsrRounding); }

void RestoreMxcsr(uint32_t value) { _mm_setcsr(value); }

} // namespace orva

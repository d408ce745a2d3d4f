/*
 * Turns the output of CPUID into a word of feature bits and the size of the largest data cache,
 * maps such a word to a PrimLevel, and changes MXCSR. Feature bits and cache size are worked out
 * on the first call and kept in function-local statics. The cache size comes from leaf 4, or from
 * leaf 2 and the descriptor table where the leaves end earlier. A caller undoes an MXCSR change by
 * giving the returned value to RestoreMxcsr.
 */
#include "primitives/dispatch/cpu.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <climits>

#include <cpuid.h>
#include <immintrin.h>

#include "primitives/prim.h"

namespace orva {

namespace {

// These index the array that ExecuteCpuid fills, so their order must match it.
enum Register { Eax, Ebx, Ecx, Edx };
enum Leaf : uint32_t { VendorLeaf = 0, FeatureLeaf = 1, DescriptorLeaf = 2, CacheLeaf = 4, MoreFeaturesLeaf = 7 };

std::array<uint32_t, 4> Cpuid(uint32_t leaf, uint32_t subLeaf = 0) {
  std::array<uint32_t, 4> registers;
  ExecuteCpuid(registers.data(), leaf, subLeaf);
  return registers;
}

// `bit` is a mask within the register `where` of leaf 1, not a bit number.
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
  // CpuAvx from the table speaks for the CPU alone; this bit also needs the operating system's
  // support.
  uint64_t features = IsAvxOsEnabled() ? uint64_t{CpuAvxEnabled} : 0;
  for (const auto& [feature, where, bit] : featureBits)
    if (registers[where] & bit) features |= feature;
  return features;
}

constexpr int32_t kibi = 1 << 10, mebi = 1 << 20;

// Each sub-leaf of the cache leaf describes one cache as ways x partitions x line size x sets, every number one too
// low.
int LargestDataCache() {
  // A failed search gives -1, which becomes 0 here so that PrimGetCacheSize reports missing
  // information.
  if (GetMaxCpuidLeaf() < CacheLeaf) return std::max(GetCacheSizeFromDescriptors(PrimCacheDescriptorTable), 0);
  // `mostCaches` ends the loop even if no sub-leaf reports type 0.
  constexpr uint32_t mostCaches = 32, typeMask = 31, noCache = 0, instructionCache = 2;
  uint64_t largest = 0;
  for (uint32_t cache = 0; cache < mostCaches; ++cache) {
    const auto [type, shape, sets, unused] = Cpuid(CacheLeaf, cache);
    if ((type & typeMask) == noCache) break;
    if ((type & typeMask) == instructionCache) continue;
    // For example, a shape of 7 << 22 | 63 with `sets` 63 is 8 ways x 1 partition x 64 bytes x 64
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
  // The vendor string runs through EBX, EDX and then ECX.
  return vendor[Ebx] == signature_INTEL_ebx && vendor[Edx] == signature_INTEL_edx && vendor[Ecx] == signature_INTEL_ecx;
}

[[gnu::target("xsave")]] bool IsAvxOsEnabled() {
  constexpr uint32_t needed = bit_OSXSAVE | bit_AVX, savedRegisters = 0b110;
  // The order matters: xgetbv faults unless OSXSAVE is set. Bits 1 and 2 of its result stand for
  // the XMM and YMM state.
  return (Cpuid(FeatureLeaf)[Ecx] & needed) == needed && (_xgetbv(0) & savedRegisters) == savedRegisters;
}

bool HasFastStringMoves() {
  constexpr uint32_t enhancedMoves = 1 << 9;
  // The maximum is checked first because an Intel CPU answers a leaf beyond it with data of
  // another leaf.
  static const bool has = GetMaxCpuidLeaf() >= MoreFeaturesLeaf && (Cpuid(MoreFeaturesLeaf)[Ebx] & enhancedMoves);
  return has;
}

// `features` must not be null; GetCpuFeatures checks that before it calls.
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

// The highest feature decides alone, so 0x44 (SSE2 and SSE4.1) gives Sse41 without a look at the
// bits between.
PrimLevel LevelOfFeatures(uint64_t features) {
  if (features & CpuSse41) return PrimLevel::Sse41;
  if (features & CpuSsse3) return PrimLevel::Ssse3;
  if (features & CpuSse3) return PrimLevel::Sse3;
  return features & CpuSse2 ? PrimLevel::Sse2 : PrimLevel::Generic;
}

// FindCacheDescriptor stops at the first match, so a new entry must keep the falling order of
// sizes and stand before the closing {0, 0}.
const CacheDescriptor PrimCacheDescriptorTable[] = {
    {0xEC, 24 * mebi},  {0xEB, 18 * mebi},   {0x4D, 16 * mebi},  {0xEA, 12 * mebi},
    {0x4C, 12 * mebi},  {0xE4, 8 * mebi},    {0x4B, 8 * mebi},   {0x47, 8 * mebi},
    {0xDE, 6 * mebi},   {0x4E, 6 * mebi},    {0x4A, 6 * mebi},   {0xE3, 4 * mebi},
    {0xD8, 4 * mebi},   {0x49, 4 * mebi},    {0x29, 4 * mebi},   {0x46, 4 * mebi},
    {0xDD, 3 * mebi},   {0x48, 3 * mebi},    {0xE2, 2 * mebi},   {0xD7, 2 * mebi},
    {0xD2, 2 * mebi},   {0x25, 2 * mebi},    {0x7D, 2 * mebi},   {0x85, 2 * mebi},
    {0x45, 2 * mebi},   {0xDC, 1536 * kibi}, {0xD6, mebi},       {0xD1, mebi},
    {0x23, mebi},       {0x87, mebi},        {0x7C, mebi},       {0x78, mebi},
    {0x84, mebi},       {0x44, mebi},        {0xD0, 512 * kibi}, {0x22, 512 * kibi},
    {0x7B, 512 * kibi}, {0x80, 512 * kibi},  {0x86, 512 * kibi}, {0x3E, 512 * kibi},
    {0x7F, 512 * kibi}, {0x83, 512 * kibi},  {0x43, 512 * kibi}, {0x3D, 384 * kibi},
    {0x21, 256 * kibi}, {0x7A, 256 * kibi},  {0x82, 256 * kibi}, {0x3C, 256 * kibi},
    {0x3F, 256 * kibi}, {0x42, 256 * kibi},  {0x3A, 192 * kibi}, {0x79, 128 * kibi},
    {0x39, 128 * kibi}, {0x3B, 128 * kibi},  {0x41, 128 * kibi}, {0, 0},
};

int FindCacheDescriptor(const CacheDescriptor* table, const uint32_t* registers) {
  // The lowest byte of EAX counts the calls that the leaf takes; a register with its top bit set holds no codes.
  constexpr uint32_t callCount = 0xFF, holdsNothing = 1u << 31;
  if ((registers[Eax] & callCount) != 1) return -1;
  // Collecting the codes first lets the table's order decide, not the registers'. With EAX =
  // 0x00454301 and the others 0, codes 0x45 and 0x43 are named, and the result is 2 MiB, as 0x45
  // comes earlier in the table.
  std::bitset<256> named;
  for (const Register which : {Eax, Ebx, Ecx, Edx})
    if (!(registers[which] & holdsNothing))
      for (int byte = which == Eax ? 1 : 0; byte < 4; ++byte) named.set(registers[which] >> 8 * byte & 0xFF);
  for (; table->code != 0; ++table)
    if (table->code < named.size() && named[table->code]) return table->bytes;
  return -1;
}

int GetCacheSizeFromDescriptors(const CacheDescriptor* table) {
  // The temporary array lives until the end of the full expression, so the pointer holds for the
  // whole call.
  return FindCacheDescriptor(table, Cpuid(DescriptorLeaf).data());
}

int PrimGetCacheSize(int* size) {
  if (!size) return PrimNullPointer;
  // Leaf 2 is enough here, since LargestDataCache chooses between it and leaf 4 itself.
  static const bool suitable = IsGenuineIntelCpu() && GetMaxCpuidLeaf() >= DescriptorLeaf;
  static const int largest = suitable ? LargestDataCache() : 0;
  *size = largest;
  // `size` has already been set to 0 when this status is returned.
  if (!suitable) return CpuUnsuitable;
  return largest ? int{PrimOk} : CpuNoCacheInformation;
}

uint32_t GetMxcsr() { return _mm_getcsr(); }

uint32_t SetMxcsrBits(uint32_t value, uint32_t mask) {
  const uint32_t before = GetMxcsr();
  // Bits outside `mask` keep their value: 0x1F80 with value 0x2000 and mask 0x6000 becomes 0x3F80.
  RestoreMxcsr((before & ~mask) | (value & mask));
  return before;
}

uint32_t SetMxcsrRounding(uint32_t rounding) { return SetMxcsrBits(rounding, mxcsrRounding); }

// The register belongs to the calling thread, and setting a reserved bit faults, so `value` should
// derive from one that was read.
void RestoreMxcsr(uint32_t value) { _mm_setcsr(value); }

} // namespace orva

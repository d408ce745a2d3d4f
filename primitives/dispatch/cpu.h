// This reads which features the CPU has, and sets its floating-point control register.
#pragma once

#include <cstdint>

#include "primitives/dispatch/entry.h"

namespace orva {

// ---- Identification -------------------------------------------------------------------------------------------------

enum CpuFeature : uint64_t {
  CpuMmx = 0x1,
  CpuSse = 0x2,
  CpuSse2 = 0x4,
  CpuSse3 = 0x8,
  CpuSsse3 = 0x10,
  CpuMovbe = 0x20,
  CpuSse41 = 0x40,
  CpuSse42 = 0x80,
  CpuAvx = 0x100,
  CpuAvxEnabled = 0x200, // the operating system saves the wide registers
  CpuAes = 0x400,
  CpuClmul = 0x800,
};

enum CpuStatus : int { CpuUnsuitable = 36, CpuNoCacheInformation = 37 };

constexpr bool IsCpuidSupported() { return true; }                       // on every 64-bit CPU
void ExecuteCpuid(uint32_t* registers, uint32_t leaf, uint32_t subLeaf); // EAX, EBX, ECX, EDX
uint32_t GetMaxCpuidLeaf();
bool IsGenuineIntelCpu();
bool IsAvxOsEnabled();
bool HasFastStringMoves(); // `rep movsb` moves whole cache lines

// Both give the CpuFeature bits. GetCpuFeatures returns a status, and also gives the registers of leaf 1 unless they
// are null.
bool QueryCpuFeatureWord(uint64_t* features);
int GetCpuFeatures(uint64_t* features, uint32_t* registers);

// Returns the level for a CPU with these features, before AVX2 is looked at.
PrimLevel LevelOfFeatures(uint64_t features);

// ---- Caches ---------------------------------------------------------------------------------------------------------

// CPUs without leaf 4 name their caches by codes in leaf 2.
struct CacheDescriptor {
  uint32_t code;
  int32_t bytes;
};

// The table has second and third levels, largest first, up to a code of 0.
extern const CacheDescriptor PrimCacheDescriptorTable[];

// Both return the size of the first cache in the table that the CPU names, or that the registers of a leaf 2 name;
// else -1.
int GetCacheSizeFromDescriptors(const CacheDescriptor* table);
int FindCacheDescriptor(const CacheDescriptor* table, const uint32_t* registers);

// Gives the largest data cache in bytes, or 0 and a CpuStatus where the CPU doesn't report it.
int PrimGetCacheSize(int* size);

// ---- The SSE control and status register. No kernel depends on its rounding mode for a conversion -------------------

inline constexpr uint32_t mxcsrRounding = 0x6000; // 0 to nearest, 0x2000 down, 0x4000 up, 0x6000 toward zero

// The functions that change the register return what it was.
uint32_t GetMxcsr();
uint32_t SetMxcsrBits(uint32_t value, uint32_t mask);
uint32_t SetMxcsrRounding(uint32_t rounding);
void RestoreMxcsr(uint32_t value);

} // namespace orva

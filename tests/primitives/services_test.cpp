// This tests memory, the CPU's features and the choice of a level.
#include <climits>
#include <cmath>
#include <thread>

#include "primitives/dispatch/cpu.h"
#include "primitives/dispatch/memory.h"
#include "primitives/dispatch/numbers.h"
#include "primitives/dispatch/scratch.h"
#include "tests/primitives/harness.h"

namespace orva::test {
namespace {

PrimCheck MovesRuns(const decltype(PrimMoveVec16)& entry, int elementBytes, bool overlapping) {
  return {&entry, [=, &entry] {
            ForEachCount([&](int count) {
              // Without overlap the target starts at 9 + bytes, where the source has ended even if
              // it starts at 9. The buffer is one byte longer than the furthest end, so that
              // indexing it is valid for a count of 0 too.
              const int bytes = count * elementBytes, from = Random(0, 9), to = overlapping ? Random(0, 9) : 9 + bytes;
              const auto before = RandomSamples<uint8_t>(10 + 2 * bytes);
              auto memory = before, expected = before;
              // The expected bytes come from the untouched copy, as if the run had gone through a
              // buffer of its own. That is what a move must give when source and target overlap.
              std::copy_n(&before[from], bytes, &expected[to]);
              EXPECT_EQ(entry(&memory[from], &memory[to], count), count ? PrimOk : PrimBadSize);
              // The missing pointer is reported even for a count of 0, so it has to be tested
              // before the size.
              EXPECT_EQ(entry(&memory[from], nullptr, count), PrimNullPointer);
              EXPECT_EQ(memory, expected);
            });
          }};
}

PrimCheck ZeroesRuns() {
  return {&PrimZeroVec8u, [] {
            std::vector<uint8_t> bytes{1, 2, 3, 4};
            // Both arguments are unusable here, and the pointer takes precedence.
            EXPECT_EQ(PrimZeroVec8u(nullptr, 0), PrimNullPointer);
            EXPECT_EQ(PrimZeroVec8u(&bytes[0], -1), PrimBadSize);
            EXPECT_EQ(PrimZeroVec8u(&bytes[1], 2), PrimOk);
            // The bytes on either side of the run must survive.
            EXPECT_EQ(bytes, (std::vector<uint8_t>{1, 0, 0, 4}));
          }};
}

const PrimChecks runs{"RunsOfMemory",
                      {MovesRuns(PrimMoveVec16, 2, true), MovesRuns(PrimMoveVec32, 4, true),
                       MovesRuns(PrimCopyVec32, 4, false), ZeroesRuns()}};

TEST(PrimMemory, AlignsBlocksAndRefusesWhatDoesNotFit) {
  for (const auto& [allocate, elementBytes] :
       {std::pair{&PrimMalloc, 1}, {PrimAlignedMalloc, 1}, {PrimMalloc16, 2}, {PrimMalloc32, 4}, {PrimMalloc64, 8}}) {
    // The argument counts elements, not bytes, so the block must hold 33 * elementBytes; the
    // memset below writes to all of them.
    void* block = allocate(33);
    ASSERT_NE(block, nullptr);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 32, 0u);
    std::memset(block, 0, 33 * elementBytes);
    PrimFree(block);
    EXPECT_EQ(allocate(0), nullptr);
  }
  // (2^29 + 1) * 8 is 2^32 + 8, which would wrap to a block of 8 bytes.
  EXPECT_EQ(PrimMalloc64((1 << 29) + 1), nullptr) << "8 bytes in 32 bits";
  PrimAlignedFree(nullptr);

  int step = -1;
  uint8_t* image = PrimImageMalloc8uC1(33, 3, &step);
  ASSERT_NE(image, nullptr);
  EXPECT_EQ(step, 64);
  // Filling 64 columns, not 33, writes to the padding as well, which belongs to the block.
  EXPECT_EQ(PrimSet8uC1(1, image, step, 64, 3), PrimOk);
  PrimImageFree(image);

  // 65536 x 65537 bytes would wrap to a small block in 32 bits.
  for (const auto& [width, height] : {std::pair{0, 1}, {1, -1}, {-40, -1}, {65536, 65537}, {INT_MAX, 1}}) {
    // The step is set anew each time, so that the 0 below must come from the refused call.
    step = -1;
    EXPECT_EQ(PrimImageMalloc8uC1(width, height, &step), nullptr);
    EXPECT_EQ(step, 0);
  }
  EXPECT_EQ(PrimImageMalloc8uC1(1, 1, nullptr), nullptr);
}

// The first round takes from the heap, the second from the thread's block, the third from both.
TEST(PrimScratch, BlocksInUseNeverOverlap) {
  // The mark differs between the two threads, so a block handed to both at once could show up as a
  // wrong count.
  const auto rounds = [](uint8_t mark) {
    for (const int size : {1000, 1000, 1500, 3'000'000, 1000}) {
      const Scratch<uint8_t> first(size);
      std::memset(first, mark, size);
      // The second block is given back and taken again while the first is still in use.
      for (int i = 0; i < 2; ++i) {
        // A request for 2^40 bytes must fail without harming the blocks that are held.
        const Scratch<uint8_t> second(size), tooLarge(int64_t{1} << 40);
        EXPECT_FALSE(tooLarge);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(static_cast<uint8_t*>(second)) % 64, 0u);
        std::memset(second, 0, size);
      }
      EXPECT_EQ(std::count<const uint8_t*>(first, first + size, mark), size);
    }
  };
  // The thread is joined when `other` is destroyed, so its round runs alongside the one below.
  const std::jthread other(rounds, 1);
  rounds(2);
}

TEST(PrimDispatch, TakesTheBestOfFourFeatures) {
  constexpr uint64_t upToSse3 = CpuMmx | CpuSse | CpuSse2 | CpuSse3;
  // SSE without SSE2 is not enough for a level of its own.
  EXPECT_EQ(LevelOfFeatures(CpuMmx | CpuSse), PrimLevel::Generic);
  EXPECT_EQ(LevelOfFeatures(CpuSse2), PrimLevel::Sse2);
  EXPECT_EQ(LevelOfFeatures(upToSse3 | CpuMovbe), PrimLevel::Sse3);
  EXPECT_EQ(LevelOfFeatures(upToSse3 | CpuSsse3), PrimLevel::Ssse3);
  // AVX without AVX2 does not lift the level above SSE4.1.
  EXPECT_EQ(LevelOfFeatures(upToSse3 | CpuSsse3 | CpuSse41 | CpuAvx | CpuAvxEnabled), PrimLevel::Sse41);

  // This holds only if nothing before it in the process has left another level behind.
  EXPECT_EQ(primLevel, PrimLevel::Generic) << "before the set-up";
  InitCpuDispatch();
  EXPECT_EQ(primLevel == PrimLevel::Sse41OnAvx2, __builtin_cpu_supports("avx2") != 0);
  EXPECT_NE(primLevel, PrimLevel::Generic);
  // The level is global, so it is put back for the tests that follow.
  primLevel = PrimLevel::Generic;
}

TEST(PrimProcessor, AgreesWithTheCompilersOwnProbe) {
  uint64_t features = 0;
  ASSERT_EQ(GetCpuFeatures(&features, nullptr), PrimOk);
  for (const auto& [feature, present] : {std::pair<uint64_t, bool>{CpuSse2, true},
                                         {CpuSse3, __builtin_cpu_supports("sse3")},
                                         {CpuSsse3, __builtin_cpu_supports("ssse3")},
                                         {CpuSse41, __builtin_cpu_supports("sse4.1")},
                                         {CpuSse42, __builtin_cpu_supports("sse4.2")},
                                         {CpuAvxEnabled, __builtin_cpu_supports("avx")},
                                         {CpuAes, __builtin_cpu_supports("aes")},
                                         {CpuClmul, __builtin_cpu_supports("pclmul")}})
    EXPECT_EQ((features & feature) != 0, present) << feature;
  EXPECT_EQ(GetCpuFeatures(nullptr, nullptr), PrimNullPointer);

  int size = -1;
  const int status = PrimGetCacheSize(&size);
  // The size is available on Intel processors only; elsewhere the status must say so and the size
  // must not be positive.
  EXPECT_EQ(status == CpuUnsuitable, !__builtin_cpu_is("intel"));
  EXPECT_EQ(size > 0, status == PrimOk);
  EXPECT_EQ(PrimGetCacheSize(nullptr), PrimNullPointer);
}

TEST(PrimProcessor, TakesTheLargestCacheThatIsNamed) {
  const struct {
    const char* what;
    uint32_t registers[4];
    // -1 means that no size was found. The second case expects 512 KiB, although the register with
    // its top bit set names a larger cache.
    int bytes;
  } cases[] = {
      {"first level, 512 KiB and 2 MiB", {0x002C4301, 0, 0, 0x7D000000}, 2 << 20},
      {"the larger in a register without codes", {0x00004301, 0x8000007D, 0, 0}, 512 << 10},
      {"first level only", {0x00002C01, 0, 0, 0}, -1},
      {"more than one call", {0x00007D02, 0, 0, 0}, -1},
  };
  for (const auto& [what, registers, bytes] : cases)
    EXPECT_EQ(FindCacheDescriptor(PrimCacheDescriptorTable, registers), bytes) << what;
}

TEST(PrimProcessor, ChangesOnlyTheBitsOfTheControlRegisterThatAreAskedFor) {
  // The expectations below take for granted that both rounding bits are clear at the start.
  const uint32_t before = GetMxcsr(), towardZero = 0x6000;
  EXPECT_EQ(SetMxcsrRounding(towardZero), before);
  // The mask lets 0x2000 through and drops the upper bits. The bit 0x4000 from the call before is
  // cleared, because it lies in the mask but not in the value.
  EXPECT_EQ(SetMxcsrBits(0xFFFF2000, mxcsrRounding), before | towardZero);
  EXPECT_EQ(GetMxcsr(), before | 0x2000);
  // The register governs all later SSE arithmetic of this thread, so it must not stay changed.
  RestoreMxcsr(before);
  EXPECT_EQ(GetMxcsr(), before);
}

TEST(PrimNumbers, TruncationIsDefinedForEveryDouble) {
  // A plain cast is undefined outside the range of int and for NaN; here both must give INT_MIN.
  // 2147483647.9 still fits, because the fraction is dropped first.
  for (const auto& [value, whole] : {std::pair{-1.9, -1},
                                     {2147483647.9, INT_MAX},
                                     {2147483648.0, INT_MIN},
                                     {-1e30, INT_MIN},
                                     {std::nan(""), INT_MIN}})
    EXPECT_EQ(PrimTruncToInt(value), whole) << value;
}

} // namespace
} // namespace orva::test

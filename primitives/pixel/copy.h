// These copy and fill rectangles.

namespace orva::PRIM_BUILD {

// Rows without gaps between them go as one.
struct Runs {
  Runs(int64_t rowBytes, int height, bool gapless)
      : bytes(rowBytes * (gapless ? height : 1)), count(gapless ? 1 : height) {}

  std::size_t bytes;
  int count;
};

// A string instruction takes a while to start, but then writes whole cache lines without reading them first. The
// sanitizers can't see what it touches.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
inline constexpr bool usesStringInstructions = false;
#else
inline constexpr bool usesStringInstructions = true;
#endif

// The string instruction is a tenth faster than the C library for whole planes whose alignments match, and can be
// slower otherwise.
inline void CopyRun(const uint8_t* src, uint8_t* dst, std::size_t bytes) {
  constexpr std::size_t wholePlane = 256 << 10, alignment = 32;
  const auto from = reinterpret_cast<std::uintptr_t>(src), to = reinterpret_cast<std::uintptr_t>(dst);
  const std::size_t distance = std::max(from, to) - std::min(from, to);
  const bool suits = bytes >= wholePlane && distance >= bytes && distance % alignment == 0;
  if (usesStringInstructions && suits && HasFastStringMoves())
    asm volatile("rep movsb" : "+D"(dst), "+S"(src), "+c"(bytes) : : "memory");
  else
    std::memmove(dst, src, bytes);
}

template <int pixelBytes>
int Copy(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height) {
  if (AnyNull(src, dst)) return PrimNullPointer;
  if (IsEmpty(width, height)) return PrimBadSize;
  const int64_t rowBytes = int64_t{pixelBytes} * width;
  const Runs runs(rowBytes, height, srcStep == rowBytes && dstStep == rowBytes);
  for (int y = 0; y < runs.count; ++y) CopyRun(RowAt(src, srcStep, y), RowAt(dst, dstStep, y), runs.bytes);
  return PrimOk;
}

inline void FillRun(uint8_t value, uint8_t* run, std::size_t bytes) { std::memset(run, value, bytes); }

inline void FillRun(uint16_t value, uint8_t* run, std::size_t bytes) {
  constexpr std::size_t longRun = 4096;
  std::size_t count = bytes / sizeof value;
  if (usesStringInstructions && bytes >= longRun)
    asm volatile("rep stosw" : "+D"(run), "+c"(count) : "a"(value) : "memory");
  else
    for (std::size_t i = 0; i < count; ++i) Store(run + i * sizeof value, value);
}

template <class Pixel>
int Fill(Pixel value, uint8_t* dst, int dstStep, int width, int height) {
  if (!dst) return PrimNullPointer;
  if (IsEmpty(width, height)) return PrimBadSize;
  const int64_t rowBytes = int64_t{sizeof(Pixel)} * width;
  const Runs runs(rowBytes, height, dstStep == rowBytes);
  for (int y = 0; y < runs.count; ++y) FillRun(value, RowAt(dst, dstStep, y), runs.bytes);
  return PrimOk;
}

} // namespace orva::PRIM_BUILD

// Copies and fills of rectangles.

namespace orva::PRIM_BUILD {

// Rows without gaps between them go as one.
struct Runs {
  Runs(int64_t rowBytes, int height, bool gapless)
      : bytes(rowBytes * (gapless ? height : 1)), count(gapless ? 1 : height) {}

  std::size_t bytes;
  int count;
};

template <int pixelBytes>
int Copy(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height) {
  if (AnyNull(src, dst)) return PrimNullPointer;
  if (IsEmpty(width, height)) return PrimBadSize;
  const int64_t rowBytes = int64_t{pixelBytes} * width;
  const Runs runs(rowBytes, height, srcStep == rowBytes && dstStep == rowBytes);
  for (int y = 0; y < runs.count; ++y) std::memmove(RowAt(dst, dstStep, y), RowAt(src, srcStep, y), runs.bytes);
  return PrimOk;
}

inline void FillRun(uint8_t value, uint8_t* run, std::size_t bytes) { std::memset(run, value, bytes); }

// The string instruction takes a while to start, but then writes whole cache lines without reading them first.
inline void FillRun(uint16_t value, uint8_t* run, std::size_t bytes) {
  constexpr std::size_t longRun = 4096;
  std::size_t count = bytes / sizeof value;
  if (bytes >= longRun)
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

// Dilation gives every pixel the largest byte under the mask.

namespace orva::PRIM_BUILD {

// ---- The largest byte of a rectangle --------------------------------------------------------------------------------

inline void Max(const uint8_t* src, int step, int width, int height, uint8_t* largest) {
  uint8_t found = 0;
  for (int y = 0; y < height && found < 255; ++y)
    for (int x = 0; x < width; ++x) found = std::max(found, RowAt(src, step, y)[x]);
  *largest = found;
}

inline int CheckedMax(const uint8_t* src, int step, int width, int height, uint8_t* largest) {
  if (AnyNull(src, largest)) return PrimNullPointer;
  if (IsEmpty(width, height)) return PrimBadSize;
  Max(src, step, width, height, largest);
  return PrimOk;
}

// ---- Rows -----------------------------------------------------------------------------------------------------------

inline uint8_t Larger(uint8_t a, uint8_t b) { return std::max(a, b); }

// Works on `lanes` vectors or bytes at a time. The last of these chunks may overlap the one before it.
template <class Lane, int lanes, class ForEachTap>
inline void LargestInChunks(const uint8_t* src, uint8_t* dst, std::ptrdiff_t count, ForEachTap forEachTap) {
  constexpr std::ptrdiff_t laneBytes = sizeof(Lane), chunkBytes = lanes * laneBytes;
  for (std::ptrdiff_t next = 0; next < count; next += chunkBytes) {
    const std::ptrdiff_t x = std::min(next, count - chunkBytes);
    Lane largest[lanes] = {};
    forEachTap([&](std::ptrdiff_t offset) {
      for (int i = 0; i < lanes; ++i) largest[i] = Larger(largest[i], Load<Lane>(src + x + offset + i * laneBytes));
    });
    for (int i = 0; i < lanes; ++i) Store(dst + x + i * laneBytes, largest[i]);
  }
}

// Sets dst[x] to the largest src[x + offset] of the offsets that forEachTap(visit) visits.
template <class ForEachTap>
[[gnu::flatten]] void LargestOfTaps(const uint8_t* src, uint8_t* dst, int count, ForEachTap forEachTap) {
  if (count >= 4 * vectorBytes)
    LargestInChunks<Bytes, 4>(src, dst, count, forEachTap);
  else if (count >= vectorBytes)
    LargestInChunks<Bytes, 1>(src, dst, count, forEachTap);
  else
    LargestInChunks<uint8_t, 1>(src, dst, count, forEachTap);
}

inline void DilateRow(const uint8_t* src, int srcStep, uint8_t* dst, int width, const uint8_t* mask, int maskWidth,
                      int maskHeight) {
  LargestOfTaps(src, dst, width, [=](auto visit) {
    for (std::ptrdiff_t y = 0; y < maskHeight; ++y)
      for (int x = 0; x < maskWidth; ++x)
        if (mask[y * maskWidth + x]) visit(y * srcStep + x);
  });
}

// The taps stand in one line, `distance` bytes apart.
inline void LargestInLine(const uint8_t* src, uint8_t* dst, int count, int taps, std::ptrdiff_t distance) {
  LargestOfTaps(src, dst, count, [=](auto visit) {
    for (int tap = 0; tap < taps; ++tap) visit(tap * distance);
  });
}

// The taps stand side by side; `groups` has capacity for the row. A long run goes in two steps, groups of bytes and
// then the groups that cover it, which takes twice the root of its length in loads.
inline void LargestOfNeighbors(const uint8_t* row, uint8_t* groups, uint8_t* dst, int count, int taps) {
  constexpr int longRun = 7; // the shortest run for which that is fewer
  if (taps < longRun) return LargestInLine(row, dst, count, taps, 1);
  const int group = static_cast<int>(std::ceil(std::sqrt(taps))), lastGroup = taps - group;
  LargestInLine(row, groups, count + lastGroup, group, 1);
  LargestOfTaps(groups, dst, count, [=](auto visit) {
    for (int start = 0; start < lastGroup; start += group) visit(start);
    visit(lastGroup);
  });
}

// ---- The entry ------------------------------------------------------------------------------------------------------

inline int Dilate(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height,
                  const uint8_t* mask, int maskWidth, int maskHeight, int anchorX, int anchorY) {
  if (AnyNull(src, dst, mask)) return PrimNullPointer;
  if (srcStep < 1 || dstStep < 1) return PrimBadStep;
  if (IsEmpty(width, height)) return PrimBadSize;
  if (IsEmpty(maskWidth, maskHeight)) return PrimBadMask;
  const std::ptrdiff_t maskBytes = std::ptrdiff_t{maskWidth} * maskHeight,
                       holes = std::count(mask, mask + maskBytes, 0);
  if (holes == maskBytes) return PrimEmptyMask;
  if (anchorX < 0 || anchorX >= maskWidth || anchorY < 0 || anchorY >= maskHeight) return PrimBadAnchor;
  const int64_t readWidth = int64_t{width} + maskWidth - 1;
  if (srcStep < readWidth || dstStep < width) return PrimStepTooSmall;

  // A mask without holes is the same as one of its columns after one of its rows.
  const Scratch<uint8_t> columns(readWidth), groups(readWidth);
  for (int y = 0; y < height; ++y) {
    const uint8_t* from = RowAt(src, srcStep, std::ptrdiff_t{y} - anchorY) - anchorX;
    if (holes == 0 && columns && groups) {
      LargestInLine(from, columns, static_cast<int>(readWidth), maskHeight, srcStep);
      LargestOfNeighbors(columns, groups, RowAt(dst, dstStep, y), width, maskWidth);
    } else {
      DilateRow(from, srcStep, RowAt(dst, dstStep, y), width, mask, maskWidth, maskHeight);
    }
  }
  return PrimOk;
}

} // namespace orva::PRIM_BUILD

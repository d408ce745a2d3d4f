// These convert between 4:2:2 and 4:2:0 layouts: packed Y Cb Y Cr, three planes, and a luma plane with one plane of Cb
// Cr pairs. An odd last column is neither read nor written, nor an odd last row in 4:2:0.

namespace orva::PRIM_BUILD {

// ---- Rows, counted in pairs of pixels -------------------------------------------------------------------------------

inline void UnpackRow(int pairs, const uint8_t* src, uint8_t* y, uint8_t* cb, uint8_t* cr) {
  const auto unpack = [](const uint8_t* packed, uint8_t* lumas, uint8_t* blues, uint8_t* reds) {
    const Group<4> halves = Unzip(LoadGroup<4>(packed));
    StoreGroup<2>(lumas, {halves[0], halves[1]});
    StorePlanes(Unzip(halves[2], halves[3]), blues, reds);
  };
  MapRow(pairs, unpack, From<4>{src}, To<2>{y}, To<1>{cb}, To<1>{cr});
}

inline void UnpackLumaRow(int pairs, const uint8_t* src, uint8_t* y) {
  MapRow(
      2 * pairs, [](const uint8_t* packed, uint8_t* lumas) { Store(lumas, LoadChannels<2>(packed)[0]); }, From<2>{src},
      To<1>{y});
}

inline void PackRow(int pairs, const uint8_t* y, const uint8_t* cb, const uint8_t* cr, uint8_t* dst) {
  const auto pack = [](const uint8_t* lumas, const uint8_t* blues, const uint8_t* reds, uint8_t* packed) {
    const Group<2> luma = LoadGroup<2>(lumas), chroma = Zip(Load(blues), Load(reds));
    StoreGroup<4>(packed, Zip({luma[0], luma[1], chroma[0], chroma[1]}));
  };
  MapRow(pairs, pack, From<2>{y}, From<1>{cb}, From<1>{cr}, To<4>{dst});
}

// ---- Images. One row of chroma serves `sharing` rows: 1 in 4:2:2, 2 in 4:2:0 ----------------------------------------

// Rows that share their chroma take that of the first of them.
template <int sharing>
int PackedToPlanes(const uint8_t* src, int srcStep, uint8_t* const* dst, const int* dstSteps, int width, int height) {
  if (AnyNull(src, dst, dstSteps) || AnyNullPlane(dst, 3)) return PrimNullPointer;
  if (width < 2 || height < sharing) return PrimBadSize;
  for (int y = 0; y < height / sharing * sharing; ++y) {
    if (y % sharing == 0)
      UnpackRow(width / 2, RowAt(src, srcStep, y), RowAt(dst[0], dstSteps[0], y),
                RowAt(dst[1], dstSteps[1], y / sharing), RowAt(dst[2], dstSteps[2], y / sharing));
    else
      UnpackLumaRow(width / 2, RowAt(src, srcStep, y), RowAt(dst[0], dstSteps[0], y));
  }
  return PrimOk;
}

// `cb` and `cr` say which plane holds which.
template <int sharing, int cb, int cr>
int PlanesToPacked(const uint8_t* const* src, const int* srcSteps, uint8_t* dst, int dstStep, int width, int height) {
  if (AnyNull(src, srcSteps, dst) || AnyNullPlane(src, 3)) return PrimNullPointer;
  if (width < 2 || height < sharing) return PrimBadSize;
  for (int y = 0; y < height / sharing * sharing; ++y)
    PackRow(width / 2, RowAt(src[0], srcSteps[0], y), RowAt(src[cb], srcSteps[cb], y / sharing),
            RowAt(src[cr], srcSteps[cr], y / sharing), RowAt(dst, dstStep, y));
  return PrimOk;
}

inline int BiplanarToPacked(const uint8_t* srcY, int srcYStep, const uint8_t* srcCbCr, int srcCbCrStep, uint8_t* dst,
                            int dstStep, int width, int height) {
  if (AnyNull(srcY, srcCbCr, dst)) return PrimNullPointer;
  if (width < 2 || height < 2) return PrimBadSize;
  for (int y = 0; y < (height & ~1); ++y)
    MergeRow(width & ~1, RowAt(dst, dstStep, y), RowAt(srcY, srcYStep, y), RowAt(srcCbCr, srcCbCrStep, y / 2));
  return PrimOk;
}

inline int BiplanarToPlanes(const uint8_t* srcY, int srcYStep, const uint8_t* srcCbCr, int srcCbCrStep,
                            uint8_t* const* dst, const int* dstSteps, int width, int height) {
  if (AnyNull(srcY, srcCbCr, dst, dstSteps)) return PrimNullPointer;
  if (IsEmpty(width, height)) return PrimBadSize;
  if (AnyNullPlane(dst, 3)) return PrimNullPointer;
  if (width < 2 || height < 2) return PrimBadSize;
  for (int y = 0; y < height / 2; ++y)
    SplitRow(width / 2, RowAt(srcCbCr, srcCbCrStep, y), RowAt(dst[1], dstSteps[1], y), RowAt(dst[2], dstSteps[2], y));
  return Copy<1>(srcY, srcYStep, dst[0], dstSteps[0], width & ~1, height & ~1);
}

} // namespace orva::PRIM_BUILD

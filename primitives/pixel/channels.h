// These split packed channels into planes, merge them again, and reorder them within their pixel.

namespace orva::PRIM_BUILD {

template <class... Planes>
void SplitRow(int width, const uint8_t* src, Planes*... planes) {
  constexpr int channels = sizeof...(planes);
  MapRow(
      width, [](const uint8_t* pixels, Planes*... to) { StorePlanes(LoadChannels<channels>(pixels), to...); },
      From<channels>{src}, To<1>{planes}...);
}

template <class... Planes>
void MergeRow(int width, uint8_t* dst, const Planes*... planes) {
  constexpr int channels = sizeof...(planes);
  MapRow(
      width, [](uint8_t* pixels, const Planes*... from) { StoreChannels<channels>(pixels, {Load(from)...}); },
      To<channels>{dst}, From<1>{planes}...);
}

// `plane` lists the channels: 0, 1, 2 or 0, 1, 2, 3.
template <int... plane>
int Split(const uint8_t* src, int srcStep, uint8_t* const* dst, int dstStep, int width, int height) {
  if (AnyNull(src, dst) || AnyNull(dst[plane]...)) return PrimNullPointer;
  if (IsEmpty(width, height)) return PrimBadSize;
  for (int y = 0; y < height; ++y) SplitRow(width, RowAt(src, srcStep, y), RowAt(dst[plane], dstStep, y)...);
  return PrimOk;
}

template <int... plane>
int Merge(const uint8_t* const* src, int srcStep, uint8_t* dst, int dstStep, int width, int height) {
  if (AnyNull(src, dst) || AnyNull(src[plane]...)) return PrimNullPointer;
  if (IsEmpty(width, height)) return PrimBadSize;
  for (int y = 0; y < height; ++y) MergeRow(width, RowAt(dst, dstStep, y), RowAt(src[plane], srcStep, y)...);
  return PrimOk;
}

// ---- Order of channels. `ordered` channels move; a fourth that does not is left as the destination has it ----------

// Pixels of four bytes never lie in two blocks, so each vector is shuffled by itself.
template <int channels>
using PixelShuffle = Shuffle<channels == 4 ? 1 : channels, 1>;

template <int channels, int ordered>
void ReorderRow(int width, const uint8_t* src, uint8_t* dst, const PixelShuffle<channels>& shuffle) {
  const auto reorder = [shuffle](const uint8_t* from, const uint8_t* before, uint8_t* to) {
    if constexpr (channels == 3) {
      StoreGroup<3>(to, shuffle(LoadGroup<3>(from)));
    } else {
      const Bytes fourth = Bytes(Integers{} + (0xFF << 24));
      for (int at = 0; at < channels * vectorBytes; at += vectorBytes) {
        const Bytes moved = shuffle({Load(from + at)})[0];
        Store(to + at, ordered == 4 ? moved : (moved & ~fourth) | (Load(before + at) & fourth));
      }
    }
  };
  MapRow(width, reorder, From<channels>{src}, From<channels>{dst}, To<channels>{dst});
}

template <int channels, int ordered>
int Reorder(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height, const int* order) {
  if (AnyNull(src, dst, order)) return PrimNullPointer;
  if (IsEmpty(width, height)) return PrimBadSize;
  if (srcStep < 1 || dstStep < 1) return PrimBadStep;
  for (int c = 0; c < ordered; ++c)
    if (order[c] < 0 || order[c] >= ordered) return PrimBadOrder;
  const PixelShuffle<channels> shuffle([order](int byte) {
    const int channel = byte % channels;
    return channel < ordered ? byte - channel + order[channel] : byte;
  });
  for (int y = 0; y < height; ++y)
    ReorderRow<channels, ordered>(width, RowAt(src, srcStep, y), RowAt(dst, dstStep, y), shuffle);
  return PrimOk;
}

template <int channels>
int ReorderInPlace(uint8_t* image, int step, int width, int height, const int* order) {
  // The four-channel form tests the step before the size, all others after it.
  if (channels == 4 && !AnyNull(image, order) && step < 1) return PrimBadStep;
  return Reorder<channels, channels>(image, step, image, step, width, height, order);
}

} // namespace orva::PRIM_BUILD

#include "engine/fast_frames.h"

#include "primitives/prim.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <libyuv.h>

#include <algorithm>
#include <array>

namespace orva {
namespace {

using namespace libyuv; // its names give the order of a little-endian word: ARGB is the bytes B, G, R, A

// ---- Conversion

using Conversion = void (*)(const LibavFrame& from, const LibavFrame& to);

template <int count>
auto PlanesAndStrides(const LibavFrame& frame) {
  if constexpr (count == 0)
    return std::tuple();
  else
    return std::tuple_cat(PlanesAndStrides<count - 1>(frame),
                          std::tuple(frame.planes[count - 1], frame.strides[count - 1]));
}

template <auto function, int sourcePlanes, int targetPlanes>
void Call(const LibavFrame& from, const LibavFrame& to) {
  std::apply(function, std::tuple_cat(PlanesAndStrides<sourcePlanes>(from), PlanesAndStrides<targetPlanes>(to),
                                      std::tuple(int(from.width), int(from.height))));
}

constexpr uint32_t TileWidth = 2048;

// Converts through `middle`, in tiles that stay in the cache.
template <class First, class Second>
void ConvertThrough(AVPixelFormat middle, First first, Second second, const LibavFrame& from, const LibavFrame& to) {
  constexpr uint32_t tileHeight = 4, stride = 4 * TileWidth;
  alignas(64) uint8_t memory[tileHeight * stride];
  for (uint32_t y = 0; y < from.height; y += tileHeight)
    for (uint32_t x = 0; x < from.width; x += TileWidth) {
      const LibavFrame source = CropFrame(from, x, y, TileWidth, tileHeight);
      const LibavFrame tile = {.format = middle,
                               .width = source.width,
                               .height = source.height,
                               .planes = {memory, memory + TileWidth, memory + 2 * TileWidth},
                               .strides = {stride, stride, stride}};
      first(source, tile);
      second(tile, CropFrame(to, x, y, TileWidth, tileHeight));
    }
}

void P010ToNv12(const LibavFrame& from, const LibavFrame& to) {
  constexpr int keepsHighByte = 256;
  for (const int plane : {0, 1})
    Convert16To8Plane(reinterpret_cast<const uint16_t*>(from.planes[plane]), from.strides[plane] / 2, to.planes[plane],
                      to.strides[plane], keepsHighByte, int(from.width), int(from.height) >> plane);
}

void P010ToI420(const LibavFrame& from, const LibavFrame& to) {
  ConvertThrough(AV_PIX_FMT_NV12, P010ToNv12, Call<NV12ToI420, 2, 3>, from, to);
}

// Merging a plane with zeros puts its bytes into the high halves of words.
void TileToP010(const LibavFrame& from, const LibavFrame& to) {
  static constexpr uint8_t zeros[TileWidth] = {};
  for (const int plane : {0, 1})
    MergeUVPlane(zeros, 0, from.planes[plane], from.strides[plane], to.planes[plane], to.strides[plane],
                 int(from.width), int(from.height) >> plane);
}

void I420ToP010(const LibavFrame& from, const LibavFrame& to) {
  ConvertThrough(AV_PIX_FMT_NV12, Call<I420ToNV12, 3, 2>, TileToP010, from, to);
}

constexpr AVPixelFormat Bgra = AV_PIX_FMT_BGRA, Rgba = AV_PIX_FMT_RGBA, Bgr = AV_PIX_FMT_BGR24, Rgb = AV_PIX_FMT_RGB24;
constexpr AVPixelFormat I420 = AV_PIX_FMT_YUV420P, I422 = AV_PIX_FMT_YUV422P, I444 = AV_PIX_FMT_YUV444P;
constexpr AVPixelFormat Nv12 = AV_PIX_FMT_NV12, P010 = AV_PIX_FMT_P010LE;
constexpr AVPixelFormat Yuy2 = AV_PIX_FMT_YUYV422, Uyvy = AV_PIX_FMT_UYVY422;

constexpr struct {
  AVPixelFormat from, to;
  Conversion convert;
} conversions[] = {
    {Bgra, I420, Call<ARGBToI420, 1, 3>},
    {I420, Bgra, Call<I420ToARGB, 3, 1>},
    {Bgra, I422, Call<ARGBToI422, 1, 3>},
    {I422, Bgra, Call<I422ToARGB, 3, 1>},
    {Bgra, I444, Call<ARGBToI444, 1, 3>},
    {I444, Bgra, Call<I444ToARGB, 3, 1>},
    {Bgra, Nv12, Call<ARGBToNV12, 1, 2>},
    {Nv12, Bgra, Call<NV12ToARGB, 2, 1>},
    {Bgra, Yuy2, Call<ARGBToYUY2, 1, 1>},
    {Yuy2, Bgra, Call<YUY2ToARGB, 1, 1>},
    {Bgra, Uyvy, Call<ARGBToUYVY, 1, 1>},
    {Uyvy, Bgra, Call<UYVYToARGB, 1, 1>},
    {Bgra, Rgba, Call<ARGBToABGR, 1, 1>},
    {Rgba, Bgra, Call<ABGRToARGB, 1, 1>},
    {Bgra, Bgr, Call<ARGBToRGB24, 1, 1>},
    {Bgr, Bgra, Call<RGB24ToARGB, 1, 1>},
    {Bgra, Rgb, Call<ARGBToRAW, 1, 1>},
    {Rgb, Bgra, Call<RAWToARGB, 1, 1>},
    {Rgba, I420, Call<ABGRToI420, 1, 3>},
    {I420, Rgba, Call<I420ToABGR, 3, 1>},
    {Bgr, I420, Call<RGB24ToI420, 1, 3>},
    {I420, Bgr, Call<I420ToRGB24, 3, 1>},
    {Rgb, I420, Call<RAWToI420, 1, 3>},
    {I420, Rgb, Call<I420ToRAW, 3, 1>},
    {Nv12, I420, Call<NV12ToI420, 2, 3>},
    {I420, Nv12, Call<I420ToNV12, 3, 2>},
    {Yuy2, I420, Call<YUY2ToI420, 1, 3>},
    {I420, Yuy2, Call<I420ToYUY2, 3, 1>},
    {Uyvy, I420, Call<UYVYToI420, 1, 3>},
    {I420, Uyvy, Call<I420ToUYVY, 3, 1>},
    {Yuy2, I422, Call<YUY2ToI422, 1, 3>},
    {I422, Yuy2, Call<I422ToYUY2, 3, 1>},
    {Uyvy, I422, Call<UYVYToI422, 1, 3>},
    {I422, Uyvy, Call<I422ToUYVY, 3, 1>},
    {I422, I420, Call<I422ToI420, 3, 3>},
    {P010, I420, P010ToI420},
    {I420, P010, I420ToP010},
    {P010, Nv12, P010ToNv12},
};

// libyuv treats a fourth byte as alpha, whether it is one or not.
AVPixelFormat ByteLayout(AVPixelFormat format) { return WithAlpha({.format = format}).format; }

Conversion FindConversion(AVPixelFormat from, AVPixelFormat to) {
  for (const auto& known : conversions)
    if (known.from == ByteLayout(from) && known.to == ByteLayout(to)) return known.convert;
  return nullptr;
}

// Between two YCbCr formats the way through RGB would clip colors.
bool CanConvert(AVPixelFormat from, AVPixelFormat to) {
  if (from != ByteLayout(from) && (to == Bgra || to == Rgba)) return false; // the fourth byte must become opaque
  return FindConversion(from, to) ||
         ((IsRgb(from) || IsRgb(to)) && FindConversion(from, Bgra) && FindConversion(Bgra, to));
}

void Convert(const LibavFrame& from, const LibavFrame& to) {
  if (const Conversion direct = FindConversion(from.format, to.format)) return direct(from, to);
  ConvertThrough(Bgra, FindConversion(from.format, Bgra), FindConversion(Bgra, to.format), from, to);
}

// ---- Change of the matrix

// Returns the format of separate planes with the same samples.
AVPixelFormat PlanesOf(AVPixelFormat format) {
  if (format == Yuy2 || format == Uyvy) return I422;
  if (format == Nv12) return I420;
  constexpr AVPixelFormat planar[] = {I420, I422, I444, AV_PIX_FMT_YUVJ420P};
  return std::ranges::count(planar, format) ? format : AV_PIX_FMT_NONE;
}

// `planes` has the format of PlanesOf, and may be `from` itself.
void UnpackAndChange(const LibavFrame& from, const LibavFrame& planes, Matrix to) {
  const bool isUnpacked = from.format == planes.format;
  if (!isUnpacked) FindConversion(from.format, planes.format)(from, planes);
  const LibavFrame& source = isUnpacked ? from : planes;
  const AVPixFmtDescriptor& layout = *av_pix_fmt_desc_get(planes.format);
  const std::array weights = ChangeWeights(from.matrix, to, planes.format == AV_PIX_FMT_YUVJ420P);
  PrimChangeMatrix8uP3(source.planes, source.strides, planes.planes, planes.strides, int(planes.width),
                       int(planes.height), 1 << layout.log2_chroma_w, 1 << layout.log2_chroma_h, weights.data());
}

// libyuv is exact for BT.601 only, so what has another matrix takes a step more, while its rows are in the cache.
void ConvertToRgb(const LibavFrame& from, const LibavFrame& to) {
  const auto unpack = [](const LibavFrame& source, const LibavFrame& tile) {
    UnpackAndChange(source, tile, Matrix::Bt601);
  };
  ConvertThrough(PlanesOf(from.format), unpack, Convert, from, to);
}

void ConvertFromRgb(const LibavFrame& from, const LibavFrame& to) {
  const auto convert = [&](const LibavFrame& source, LibavFrame planes) {
    planes.matrix = Matrix::Bt601;
    Convert(source, planes);
    UnpackAndChange(planes, planes, to.matrix);
  };
  const AVPixelFormat planar = PlanesOf(to.format);
  if (planar != to.format) return ConvertThrough(planar, convert, FindConversion(planar, to.format), from, to);
  constexpr uint32_t Rows = 16;
  for (uint32_t y = 0; y < from.height; y += Rows)
    convert(CropFrame(from, 0, y, from.width, Rows), CropFrame(to, 0, y, to.width, Rows));
}

// ---- Resizing
//
// libyuv's weights for interleaved samples add up to 127/128, which would darken colors and make opaque pixels
// transparent. So it only gets separate planes and exact halves; the primitives do the rest.

// Frames of this format are resized in the returned one.
AVPixelFormat ResizedAs(AVPixelFormat format) {
  if (format == Yuy2 || format == Uyvy) return I422;
  if (format == Nv12) return I420;
  if (format == Bgr || format == Rgb) return Bgra;
  constexpr AVPixelFormat asTheyAre[] = {Bgra, Rgba, I420, I422, I444, AV_PIX_FMT_GRAY8};
  return std::ranges::count(asTheyAre, ByteLayout(format)) ? format : AV_PIX_FMT_NONE;
}

bool IsToThreeQuarters(const LibavFrame& from, const LibavFrame& to) {
  return 4 * to.width == 3 * from.width && 4 * to.height == 3 * from.height;
}

// libyuv's filter for this reduction takes separate planes. It makes three pixels of each four, so tiles have no seam.
void ResizeRgbToThreeQuarters(const LibavFrame& from, const LibavFrame& to) {
  constexpr uint32_t Rows = 4, MadeRows = 3, MadeWidth = TileWidth * 3 / 4;
  alignas(64) uint8_t read[4][Rows * TileWidth], made[4][MadeRows * MadeWidth];
  for (uint32_t y = 0; y < from.height; y += Rows)
    for (uint32_t x = 0; x < from.width; x += TileWidth) {
      const LibavFrame source = CropFrame(from, x, y, TileWidth, Rows);
      const LibavFrame target = CropFrame(to, x * 3 / 4, y * 3 / 4, MadeWidth, MadeRows);
      const int width = int(source.width), madeWidth = int(target.width);
      SplitARGBPlane(source.planes[0], source.strides[0], read[0], TileWidth, read[1], TileWidth, read[2], TileWidth,
                     read[3], TileWidth, width, Rows);
      for (int plane = 0; plane < 4; ++plane)
        ScalePlane(read[plane], TileWidth, width, Rows, made[plane], MadeWidth, madeWidth, MadeRows, kFilterBilinear);
      MergeARGBPlane(made[0], MadeWidth, made[1], MadeWidth, made[2], MadeWidth, made[3], MadeWidth, target.planes[0],
                     target.strides[0], madeWidth, MadeRows);
    }
}

// The filter is bilinear; a reduction to exactly half takes the mean of four pixels.
bool Resize(const LibavFrame& from, const LibavFrame& to) {
  const AVPixFmtDescriptor& layout = *av_pix_fmt_desc_get(from.format);
  const auto arguments = [&](int plane) {
    const auto planeOf = [&](const LibavFrame& frame) {
      return std::tuple(frame.planes[plane], frame.strides[plane],
                        AV_CEIL_RSHIFT(int(frame.width), plane ? layout.log2_chroma_w : 0),
                        AV_CEIL_RSHIFT(int(frame.height), plane ? layout.log2_chroma_h : 0));
    };
    return std::tuple_cat(planeOf(from), planeOf(to), std::tuple(kFilterBilinear));
  };
  if (!IsRgb(from.format)) {
    for (int plane = 0; plane < layout.nb_components; ++plane) std::apply(ScalePlane, arguments(plane));
    return true;
  }
  if (from.width == 2 * to.width && from.height == 2 * to.height) return std::apply(ARGBScale, arguments(0)) == 0;
  if (IsToThreeQuarters(from, to)) {
    ResizeRgbToThreeQuarters(from, to);
    return true;
  }
  const int width = int(from.width), height = int(from.height);
  return PrimResize8uC4(from.planes[0], width, height, from.strides[0], 0, 0, width, height, to.planes[0],
                        to.strides[0], int(to.width), int(to.height), double(to.width) / width,
                        double(to.height) / height, PrimLinear) == PrimOk;
}

// Tiny frames lack the taps that libyuv reads, and in huge ones its 16.16 positions overflow.
bool HasUsualSize(const LibavFrame& frame) {
  return std::min(frame.width, frame.height) >= 16 && std::max(frame.width, frame.height) <= 16384;
}

} // namespace

std::optional<LibavFrame> NextFastStep(const LibavFrame& from, const LibavFrame& to) {
  if (from.isFullRange) return {};
  const bool hasWholeChroma = from.width % 2 == 0 && from.height % 2 == 0;
  if (from.width == to.width && from.height == to.height) {
    const bool hasOddWords = from.format == P010 && (uintptr_t(from.planes[0]) | uintptr_t(from.strides[0])) % 2;
    if (!CanConvert(from.format, to.format) || hasOddWords || !(hasWholeChroma || IsRgb(to.format))) return {};
    return LibavFrame{to.format, to.width, to.height};
  }
  const AVPixelFormat format = ResizedAs(from.format);
  if (format == AV_PIX_FMT_NONE || !HasUsualSize(from) || !HasUsualSize(to)) return {};
  if (format != to.format && !CanConvert(format, to.format)) return {};
  const LibavFrame sameSize = {format, from.width, from.height};
  // A bilinear filter skips no pixels where a side grows or is halved.
  const auto isDirect = [](uint32_t side, uint32_t wanted) { return side <= wanted || side == 2 * wanted; };
  // For exactly three quarters, as from 1440 to 1080 lines, libyuv has a filter of its own. What leaves RGB does so
  // before that, since it then has fewer samples.
  const bool isThreeQuarters = IsToThreeQuarters(from, to) && (!IsRgb(format) || IsRgb(to.format));
  const bool canTakeSize = (isDirect(from.width, to.width) && isDirect(from.height, to.height)) || isThreeQuarters;
  const bool canHalve =
      from.width >= 2 * to.width && from.height >= 2 * to.height && (from.width | from.height) % 4 == 0;
  if (!canTakeSize && !canHalve) {
    // Here it would, and thin strokes of texts with them. The filter of libswscale adapts to the reduction, but is slow
    // in RGB, where an enlargement before the half keeps the strokes, too.
    if (!IsRgb(format)) return {};
    if (!IsRgb(to.format) && hasWholeChroma) return LibavFrame{to.format, from.width, from.height};
    if (from.width > 2 * to.width || from.height > 2 * to.height) return {};
    return format == from.format ? LibavFrame{format, 2 * to.width, 2 * to.height} : sameSize;
  }
  if (format != from.format) return sameSize;
  if (canTakeSize) return LibavFrame{format, to.width, to.height};
  return LibavFrame{format, from.width / 2, from.height / 2};
}

bool TakeFastStep(const LibavFrame& from, const LibavFrame& to) {
  if (from.format == to.format) return Resize(from, to);
  const bool isFromRgb = IsRgb(from.format), isToRgb = IsRgb(to.format);
  if (isFromRgb == isToRgb || (isFromRgb ? to : from).matrix == Matrix::Bt601)
    Convert(from, to);
  else
    (isFromRgb ? ConvertFromRgb : ConvertToRgb)(from, to);
  return true;
}

bool CanChangeMatrix(AVPixelFormat format) { return PlanesOf(format) != AV_PIX_FMT_NONE; }

void ChangeMatrix(const LibavFrame& frame, Matrix to) {
  const AVPixelFormat planar = PlanesOf(frame.format);
  if (planar == frame.format) return UnpackAndChange(frame, frame, to);
  const auto unpack = [to](const LibavFrame& packed, const LibavFrame& tile) { UnpackAndChange(packed, tile, to); };
  ConvertThrough(planar, unpack, FindConversion(planar, frame.format), frame, frame);
}

} // namespace orva

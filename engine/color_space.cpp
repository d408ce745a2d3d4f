/*
 * Describes the raw video layouts and computes the size of a frame in each. A short table gives
 * the code, libav format, chroma spacing and plane contents of a layout; at compile time each row
 * is expanded into a full ColorSpaceLayout with element sizes, black values and bytes per frame.
 * Lookups by code search the expanded table, and FrameBytes works from what they find.
 */
#include "engine/api/color_space.h"

extern "C" {
#include <libavutil/pixfmt.h>
}

#include <algorithm>
#include <array>

namespace orva {
namespace {

using enum Samples;

// All that the library knows of a raw layout is said here, or follows from it.
struct Row {
  // Each code must be unique, as a lookup returns the first match. Planes left out of a row are
  // value-initialized, and Describe takes the first None as the end.
  uint32_t code;
  const char* name;
  AVPixelFormat pixelFormat;
  uint32_t bitsPerSample, chromaColumns, chromaRows;
  std::array<Samples, 3> planes;
  bool hasCrFirst = false;
};

// clang-format off
constexpr Row rows[] = {
  // code          name     libav's layout       bits chroma planes
  {color::Rgb24,  "RGB24", AV_PIX_FMT_RGB24,     8,   1, 1, {Bgr}},  // An overlay takes every RGB frame for blue first.
  {color::Bgr24,  "RGB24", AV_PIX_FMT_BGR24,     8,   1, 1, {Bgr}},
  {color::Rgba32, "RGB32", AV_PIX_FMT_RGB0,      8,   1, 1, {Bgra}},
  {color::Bgra32, "RGB32", AV_PIX_FMT_BGR0,      8,   1, 1, {Bgra}},
  {color::Yuy2,   "YUY2",  AV_PIX_FMT_YUYV422,   8,   2, 1, {YCbYCr}},
  {color::Uyvy,   "UYVY",  AV_PIX_FMT_UYVY422,   8,   2, 1, {CbYCrY}},
  {color::Yv12,   "YV12",  AV_PIX_FMT_YUV420P,   8,   2, 2, {Y, Cb, Cr}, /*hasCrFirst=*/true},
  {color::I420,   "I420",  AV_PIX_FMT_YUV420P,   8,   2, 2, {Y, Cb, Cr}},
  {color::Nv12,   "NV12",  AV_PIX_FMT_NV12,      8,   2, 2, {Y, CbCr}},
  {color::Yv24,   "YV24",  AV_PIX_FMT_YUV444P,   8,   1, 1, {Y, Cb, Cr}, /*hasCrFirst=*/true},
  {color::Y800,   "Y800",  AV_PIX_FMT_GRAY8,     8,   1, 1, {Y}},
  {color::P010,   "P010",  AV_PIX_FMT_P010LE,    10,  2, 2, {Y, CbCr}},
  {color::P210,   "P210",  AV_PIX_FMT_P210LE,    10,  2, 1, {Y, CbCr}},
  {color::Y416,   "Y416",  AV_PIX_FMT_AYUV64LE,  16,  1, 1, {CbYCrX}}, // libav has the words of a pixel in another order.
};

// The samples of an element. Black has chroma in the middle and alpha at its end: a bit stands for a sample.
struct Element {
  Samples samples;
  uint32_t count;
  uint32_t chroma = 0, alpha = 0;
};
constexpr Element elements[] = {
  {None, 0}, {Y, 1}, {Cb, 1, 0b1}, {Cr, 1, 0b1}, {CbCr, 2, 0b11},
  {YCbYCr, 2, 0b10}, {CbYCrY, 2, 0b01}, {CbYCrX, 4, 0b0101, 0b1000}, {Bgr, 3}, {Bgra, 4, 0, 0b1000},
};
// clang-format on

constexpr PlaneElement DescribePlane(const Row& row, uint32_t plane) {
  // The result isn't checked against the end: this runs at compile time, so a row that uses
  // samples without an entry in the elements fails to build.
  const Element& element = *std::ranges::find(elements, row.planes[plane], &Element::samples);
  const uint32_t sampleBytes = row.bitsPerSample > 8 ? 2 : 1, sampleBits = 8 * sampleBytes;
  PlaneElement described = {element.samples, element.count * sampleBytes, element.count};
  if (plane) {
    described.columns = row.chromaColumns;
    described.rows = row.chromaRows;
  }
  for (uint32_t sample = 0; sample < element.count; ++sample) {
    const uint64_t middle = element.chroma >> sample & 1, end = element.alpha >> sample & 1;
    // Chroma gets the top bit of its word and alpha all bits, each moved to its sample's place;
    // luma stays 0. YUY2 gives 0x8000, with its chroma in the second byte, and Y416 gives
    // 0xFFFF800000008000, which fills the 64 bits.
    described.black |= ((middle << (sampleBits - 1)) | end * ((1ull << sampleBits) - 1)) << sample * sampleBits;
  }
  return described;
}

constexpr ColorSpaceLayout Describe(const Row& row) {
  ColorSpaceLayout layout = {row.code,          row.name,       row.pixelFormat, row.bitsPerSample,
                             row.chromaColumns, row.chromaRows, row.hasCrFirst};
  uint32_t bytesOfFourPixels = 0;
  for (; layout.planeCount < 3 && row.planes[layout.planeCount] != None; ++layout.planeCount) {
    const PlaneElement& plane = layout.planes[layout.planeCount] = DescribePlane(row, layout.planeCount);
    // Counting over four pixels keeps chroma shared by 2x2 pixels whole: NV12 has 4 bytes of luma
    // and 4 * 2 / 4 = 2 of chroma, 6 in all.
    bytesOfFourPixels += 4 * plane.elementBytes / (plane.columns * plane.rows);
  }
  layout.bytesPerPixel = layout.planes[0].elementBytes;
  // This is the frame's size in halves of its first plane, so that 4:2:0 needs no fraction: 6 / (2
  // * 1) = 3 for NV12, with 2 * 6 = 12 bits per pixel.
  layout.frameHalves = bytesOfFourPixels / (2 * layout.bytesPerPixel);
  layout.bitsPerPixel = 2 * bytesOfFourPixels;
  return layout;
}

constexpr auto layouts = [] {
  std::array<ColorSpaceLayout, std::size(rows)> described = {};
  std::ranges::transform(rows, described.begin(), Describe);
  return described;
}();

} // namespace

constinit const std::span<const ColorSpaceLayout> colorSpaceLayouts = layouts;

const ColorSpaceLayout* FindColorSpace(uint32_t code) {
  const auto found = std::ranges::find(layouts, code, &ColorSpaceLayout::code);
  return found == layouts.end() ? nullptr : &*found;
}

size_t FrameBytes(uint32_t code, uint32_t width, uint32_t height) {
  const ColorSpaceLayout* layout = FindColorSpace(code);
  // Zero stands for an unknown code, an empty frame or a side above 32768.
  if (!layout || !width || !height || width > 32768 || height > 32768) return 0;
  // The division comes last, so that the half isn't lost early: NV12 at 1920x1080 takes 1920 * 1 *
  // 1080 * 3 / 2 = 3110400 bytes.
  return size_t(width) * layout->bytesPerPixel * height * layout->frameHalves / 2;
}

} // namespace orva

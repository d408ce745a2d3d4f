#include "core/overlay/frame_layout.h"

#include "companions/engine/color_space.h"

#include <climits>

namespace orva::overlay {
namespace {

using enum Samples;
using enum ColorModel;

constexpr PlaneLayout bgr[] = {{Bgr, 6}};
constexpr PlaneLayout bgra[] = {{Bgra, 8}};
constexpr PlaneLayout yuy2[] = {{YCbYCr, 4}};
constexpr PlaneLayout uyvy[] = {{CbYCrY, 4}};
constexpr PlaneLayout y416[] = {{CbYCrX, 8}};
constexpr PlaneLayout y800[] = {{Y, 2}};
constexpr PlaneLayout yv12[] = {{Y, 2}, {Cr, 1, 1}, {Cb, 1, 1}};
constexpr PlaneLayout i420[] = {{Y, 2}, {Cb, 1, 1}, {Cr, 1, 1}};
constexpr PlaneLayout yv24[] = {{Y, 2}, {Cr, 2}, {Cb, 2}};
constexpr PlaneLayout nv12[] = {{Y, 2}, {CbCr, 2, 1}};
constexpr PlaneLayout p210[] = {{Y, 2}, {CbCr, 2}};

constexpr SampleLayout sampleLayouts[] = {
    {color::Rgb24, Rgb, false, 8, bgr},   {color::Bgr24, Rgb, false, 8, bgr},    {color::Rgba32, Rgb, false, 8, bgra},
    {color::Bgra32, Rgb, false, 8, bgra}, {color::Yuy2, YCbCr, true, 8, yuy2},   {color::Uyvy, YCbCr, true, 8, uyvy},
    {color::Yv12, YCbCr, true, 8, yv12},  {color::I420, YCbCr, true, 8, i420},   {color::Nv12, YCbCr, true, 8, nv12},
    {color::Yv24, YCbCr, false, 8, yv24}, {color::Y800, YCbCr, false, 8, y800},  {color::P010, YCbCr, true, 10, nv12},
    {color::P210, YCbCr, true, 10, p210}, {color::Y416, YCbCr, false, 16, y416},
};

} // namespace

const SampleLayout* FindSampleLayout(uint32_t colorSpace) {
  for (const SampleLayout& layout : sampleLayouts)
    if (layout.colorSpace == colorSpace) return &layout;
  return nullptr;
}

std::optional<FramePlanes> LocatePlanes(const SourceFrame& frame) {
  const SampleLayout* layout = FindSampleLayout(frame.colorSpace);
  const size_t packedBytes = FrameBytes(frame.colorSpace, frame.width, frame.height);
  if (!layout || !frame.data || !packedBytes || frame.length < packedBytes || frame.length > INT_MAX)
    return std::nullopt;
  const ColorSpaceLayout& space = *FindColorSpace(frame.colorSpace);
  const size_t firstStride = size_t(frame.length) * 2 / space.frameHalves / frame.height;
  if (firstStride < size_t(frame.width) * space.bytesPerPixel) return std::nullopt;

  FramePlanes located{layout, {}};
  uint8_t* start = frame.data;
  for (size_t i = 0; i < layout->planes.size(); ++i) {
    const PlaneLayout& plane = layout->planes[i];
    const int stride = int(firstStride * plane.samplesPerPair / layout->planes[0].samplesPerPair);
    const int rowBytes = int(frame.width) * plane.samplesPerPair / 2 * layout->BytesPerSample();
    const Plane inMemory{start, stride, rowBytes, int(frame.height >> plane.rowShift)};
    located.planes[i] = inMemory;
    if (layout->model == Rgb)
      located.planes[i] = {inMemory.Row(inMemory.height - 1), -stride, rowBytes, inMemory.height};
    start += size_t(stride) * frame.height >> plane.rowShift;
  }
  return located;
}

} // namespace orva::overlay

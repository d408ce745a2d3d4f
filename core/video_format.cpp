/*
 * Translates the numbers of video formats into color spaces and FourCCs. One table of raw layouts
 * is searched by number in RawColorSpace and by layout in HasRawFormat. StreamFourCc settles the
 * compressed codecs itself and leaves the rest to RawColorSpace, so an unknown number ends as
 * NoColorSpace.
 */
#include "core/video_format.h"

#include <algorithm>

namespace orva {
namespace {

struct RawFormat {
  uint32_t format, colorSpace;
};
// Each number and each layout occurs once, so a search has one answer in either direction.
constexpr RawFormat rawFormats[] = {{20, color::Yuy2}, {22, color::Yv12},  {23, color::I420},  {24, color::Y800},
                                    {25, color::Nv12}, {26, color::Yv24},  {30, color::Y416},  {31, color::P210},
                                    {32, color::P010}, {41, color::Bgr24}, {42, color::Bgra32}};

} // namespace

uint32_t RawColorSpace(uint32_t format, uint32_t colorSpace) {
  if (format == video::Raw) return colorSpace;
  for (const RawFormat& raw : rawFormats)
    if (raw.format == format) return raw.colorSpace;
  return NoColorSpace;
}

bool HasRawFormat(uint32_t colorSpace) { return std::ranges::count(rawFormats, colorSpace, &RawFormat::colorSpace); }

uint32_t StreamFourCc(uint32_t videoFormat, uint32_t colorSpace) {
  switch (videoFormat) {
    case video::H264:
    // The variants of H.264 share a FourCC, so VideoFormatOf can't tell them apart again.
    case video::H264Stereo:
    case video::H264Vc:
      return color::H264;
    case video::Mpeg2:
      return color::Mpg2;
    case video::H265:
      return color::H265;
    case video::Av1:
      return color::Av01;
    default:
      return RawColorSpace(videoFormat, colorSpace);
  }
}

} // namespace orva

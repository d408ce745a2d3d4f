// What stands behind the video formats by which hosts and encoder settings name a stream.
#pragma once

#include "engine/api/color_space.h"
#include "engine/api/media_types.h"

namespace orva {

// video::Raw takes the layout from the source's color space; the other raw formats have numbers of their own.
inline constexpr uint32_t NoColorSpace = 0xFFFFFFFF;
uint32_t RawColorSpace(uint32_t format, uint32_t colorSpace);
bool HasRawFormat(uint32_t colorSpace); // true: one of those numbers stands for this layout

// This is what an encoder puts out: the FourCC of its codec, or the raw layout.
uint32_t StreamFourCc(uint32_t videoFormat, uint32_t colorSpace);

// The inverse for compressed streams. A codec without a video format gets that of H.264.
constexpr uint32_t VideoFormatOf(uint32_t fourCc) {
  if (fourCc == color::Mpg2) return video::Mpeg2;
  if (fourCc == color::Av01) return video::Av1;
  return fourCc == color::H265 ? video::H265 : video::H264;
}

} // namespace orva

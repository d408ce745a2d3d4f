// Hosts, engine components and recordings name the color spaces of raw frames by these codes.
// A code is a FourCC, or one of four small numbers for packed RGB.
#pragma once

#include <cstddef>
#include <cstdint>

namespace orva {

constexpr uint32_t FourCc(const char (&text)[5]) {
  return uint32_t(uint8_t(text[0])) | uint32_t(uint8_t(text[1])) << 8 | uint32_t(uint8_t(text[2])) << 16 |
         uint32_t(uint8_t(text[3])) << 24;
}

namespace color {
inline constexpr uint32_t Rgb24 = 0;  // bytes R, G, B
inline constexpr uint32_t Bgr24 = 1;  // bytes B, G, R
inline constexpr uint32_t Rgba32 = 2; // bytes R, G, B, A
inline constexpr uint32_t Bgra32 = 3; // bytes B, G, R, A
inline constexpr uint32_t Yuy2 = FourCc("YUY2");
inline constexpr uint32_t Uyvy = FourCc("UYVY");
inline constexpr uint32_t Yv12 = FourCc("YV12");
inline constexpr uint32_t I420 = FourCc("I420");
inline constexpr uint32_t Nv12 = FourCc("NV12");
inline constexpr uint32_t Yv24 = FourCc("YV24");
inline constexpr uint32_t Y800 = FourCc("Y800");
inline constexpr uint32_t P010 = FourCc("P010");
inline constexpr uint32_t P210 = FourCc("P210");
inline constexpr uint32_t Y416 = FourCc("Y416");
inline constexpr uint32_t Mjpg = FourCc("MJPG");
inline constexpr uint32_t H264 = FourCc("H264");
inline constexpr uint32_t X264 = FourCc("X264");
inline constexpr uint32_t H265 = FourCc("H265");
inline constexpr uint32_t Av01 = FourCc("AV01");
inline constexpr uint32_t Mpg2 = FourCc("MPG2");
} // namespace color

constexpr bool IsPackedRgb(uint32_t colorSpace) { return colorSpace <= color::Bgra32; }
// For packed RGB this is the layout of the same depth with blue in the first byte, else the color space itself.
constexpr uint32_t BlueFirst(uint32_t colorSpace) {
  return colorSpace == color::Rgb24 ? color::Bgr24 : colorSpace == color::Rgba32 ? color::Bgra32 : colorSpace;
}

// This is what a raw layout looks like in memory. Planar layouts have chroma planes behind the luma plane; rowBytes
// counts the first plane only, frameHalves the whole frame in half rows of the first plane.
struct ColorSpaceLayout {
  uint32_t code;
  const char* name;       // as in the names of engine components
  uint32_t bitsPerPixel;  // as format calls state it
  uint32_t bytesPerPixel; // of the first plane
  uint32_t frameHalves;   // frame bytes = rowBytes * height * frameHalves / 2
  uint32_t chromaDivider; // width and height of 4:2:0 frames must be even: 2, else 1
};

inline constexpr ColorSpaceLayout colorSpaceLayouts[] = {
    {color::Rgb24, "RGB24", 24, 3, 2, 1},  {color::Bgr24, "RGB24", 24, 3, 2, 1}, {color::Rgba32, "RGB32", 32, 4, 2, 1},
    {color::Bgra32, "RGB32", 32, 4, 2, 1}, {color::Yuy2, "YUY2", 16, 2, 2, 1},   {color::Uyvy, "UYVY", 16, 2, 2, 1},
    {color::Yv12, "YV12", 12, 1, 3, 2},    {color::I420, "I420", 12, 1, 3, 2},   {color::Nv12, "NV12", 12, 1, 3, 2},
    {color::Yv24, "YV24", 24, 1, 6, 1},    {color::Y800, "Y800", 8, 1, 2, 1},    {color::P010, "P010", 24, 2, 3, 2},
    {color::P210, "P210", 32, 2, 4, 1},    {color::Y416, "Y416", 64, 8, 2, 1},
};

constexpr const ColorSpaceLayout* FindColorSpace(uint32_t code) {
  for (const ColorSpaceLayout& layout : colorSpaceLayouts)
    if (layout.code == code) return &layout;
  return nullptr;
}

// Returns the bytes of a tightly packed frame, and 0 for an unknown color space or a size that no frame has.
constexpr size_t FrameBytes(uint32_t code, uint32_t width, uint32_t height) {
  const ColorSpaceLayout* layout = FindColorSpace(code);
  if (!layout || !width || !height || width > 32768 || height > 32768) return 0;
  return size_t(width) * layout->bytesPerPixel * height * layout->frameHalves / 2;
}

} // namespace orva

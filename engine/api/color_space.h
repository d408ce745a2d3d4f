// Hosts, engine components and recordings name the color spaces of raw frames by these codes.
// A code is a FourCC, or one of four small numbers for packed RGB.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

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

// The samples that a row of a plane repeats. X is an alpha that is left alone.
enum class Samples : uint8_t { None, Y, Cb, Cr, CbCr, YCbYCr, CbYCrY, CbYCrX, Bgr, Bgra };

// A plane is made of these elements: a sample, a chroma pair or a packed pixel.
struct PlaneElement {
  Samples samples = Samples::None;
  uint32_t elementBytes = 0, elementSamples = 0;
  uint32_t columns = 1, rows = 1; // pixels that share an element
  uint64_t black = 0;             // the bytes of a black element, the first one lowest

  // So many samples lie in a row of this plane beside `pixels` of the frame.
  constexpr int64_t SamplesBeside(int64_t pixels) const { return pixels * int64_t(elementSamples) / int64_t(columns); }
};

// This is what a raw layout looks like in memory. Planar layouts have chroma planes behind the luma plane.
struct ColorSpaceLayout {
  uint32_t code = 0;
  const char* name = "";                      // as in the names of engine components
  int pixelFormat = -1;                       // the AVPixelFormat
  uint32_t bitsPerSample = 0;                 // above 8: the sample is in the high bits of 16
  uint32_t chromaColumns = 1, chromaRows = 1; // pixels that share their chroma samples
  bool hasCrFirst = false;                    // in memory, as planes or in each pair; `planes` has Cb first
  uint32_t planeCount = 0;
  PlaneElement planes[3] = {};

  uint32_t bytesPerPixel = 0; // of the first plane
  uint32_t frameHalves = 0;   // frame bytes = row bytes of the first plane * height * frameHalves / 2
  uint32_t bitsPerPixel = 0;  // as format calls state it

  uint32_t BytesPerSample() const { return bitsPerSample > 8 ? 2 : 1; }
};

extern const std::span<const ColorSpaceLayout> colorSpaceLayouts;
const ColorSpaceLayout* FindColorSpace(uint32_t code); // null for a code that isn't of a raw layout

// Returns the bytes of a tightly packed frame, and 0 for an unknown color space or a size that no frame has.
size_t FrameBytes(uint32_t code, uint32_t width, uint32_t height);

} // namespace orva

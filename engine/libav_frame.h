// This header describes raw frames in the terms of libav, and converts between their layouts.
#pragma once

#include "engine/api/frame_view.h"
#include "engine/libav.h"

#include <array>
#include <vector>

struct SwsContext;

namespace orva {

// A LibavFrame has its top row first and its planes in the order Y, U, V, whatever the memory order is: packed RGB
// frames are stored bottom-up, YV12 and YV24 have V before U.
struct LibavFrame {
  AVPixelFormat format = AV_PIX_FMT_NONE;
  uint32_t width = 0, height = 0;
  uint8_t* planes[4] = {};
  int strides[4] = {};
  bool isPadded = false; // memory of libav: every row has padding after it
  bool isY416 = false;   // AYUV64, but with the words of a pixel in the order U, Y, V, A
  Matrix matrix = {};    // of YCbCr
  // YCbCr that a decoder has made with values up to 255. Of 8 bits it may also have a format that says so.
  bool isFullRange = false;

  bool operator==(const LibavFrame&) const = default;
};

AVPixelFormat PixelFormatOf(uint32_t colorSpace); // NONE for one that isn't raw
bool IsRgb(AVPixelFormat format);
// What has no tag, or an unusual one, has the matrix of its size.
Matrix MatrixOf(AVColorSpace tag, uint32_t width, uint32_t height);
AVColorSpace TagOf(Matrix matrix);
// Returns false for a color space that isn't raw and a size that no frame of it has.
bool IsFrameFormat(uint32_t colorSpace, uint32_t width, uint32_t height);
// `stride` is the bytes from row to row of the first plane, 0 for a tightly packed frame. A negative one reverses the
// order of rows that the color space has: packed RGB then is stored top-down, everything else bottom row first. `frame`
// is the start of the memory in any case. The result has the format NONE when there is no such frame.
LibavFrame DescribeFrame(uint32_t colorSpace, uint32_t width, uint32_t height, const uint8_t* frame,
                         int32_t stride = 0);

// The fourth byte of packed RGB means nothing in a frame. Between two such frames it is carried along as alpha.
LibavFrame WithAlpha(LibavFrame view);

// Format calls name packed RGB 0 and tell B, G, R from B, G, R, A by the bits of a pixel.
constexpr uint32_t FormatColorSpace(uint32_t code, uint32_t bitsPerPixel) {
  if (code) return code;
  return bitsPerPixel == 32 ? color::Bgra32 : color::Bgr24;
}

// Returns a part of a frame. Its corner moves to an even place where the chroma planes are halved.
LibavFrame CropFrame(const LibavFrame& view, uint32_t x, uint32_t y, uint32_t width, uint32_t height);

// The result has the format NONE when the color space isn't raw or the frame is empty.
LibavFrame DescribePlanes(const FrameView& view);

// The frame is a decoder's, or one made by AllocateFrame.
LibavFrame DescribeFrame(const AVFrame& frame);
FramePointer AllocateFrame(AVPixelFormat format, uint32_t width, uint32_t height);

// Returns the same pixels with the last row first.
LibavFrame UpsideDown(const LibavFrame& view);

// A FrameScaler converts and scales, and brings colors from the matrix of the one frame to that of the other. It
// touches no byte beside the two frames. It keeps its tables for the next frame of the same sizes, so only one thread
// at a time may use it.
class FrameScaler {
 public:
  FrameScaler() = default;
  FrameScaler(const FrameScaler&) = delete;
  FrameScaler& operator=(const FrameScaler&) = delete;
  ~FrameScaler();
  bool Convert(const LibavFrame& from, const LibavFrame& to);

 private:
  bool ConvertWithinMatrix(const LibavFrame& from, const LibavFrame& to);
  bool ConvertWithSwscale(const LibavFrame& from, const LibavFrame& to);
  bool Prepare(const LibavFrame& from, const LibavFrame& to);
  LibavFrame WithChroma(LibavFrame gray);

  std::vector<FramePointer> steps; // the frames between source and target
  SwsContext* context = nullptr;
  std::array<int, 9> prepared = {};         // what the context is made for
  FramePointer sourceCopy, destinationCopy; // for frames that libswscale can't work on where they lie
  std::vector<uint8_t> spareChroma;
};

} // namespace orva

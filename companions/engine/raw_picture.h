// Raw frames in the terms of libav: planes, steps and conversion between layouts.
#pragma once

#include "companions/engine/engine.h"
#include "companions/engine/libav.h"

#include <array>
#include <vector>

struct SwsContext;

namespace orva {

// A picture with its top row first and its planes in the order Y, U, V, whatever the memory order is: packed RGB frames
// lie bottom row first, YV12 and YV24 have V before U.
struct RawPicture {
  AVPixelFormat format = AV_PIX_FMT_NONE;
  uint32_t width = 0, height = 0;
  uint8_t* planes[4] = {};
  int steps[4] = {};
  bool isPadded = false; // memory of libav: every row has room behind it
  bool isY416 = false;   // AYUV64, but with the words of a pixel in the order U, Y, V, A

  bool operator==(const RawPicture&) const = default;
};

// False for a colour space that isn't raw and a size that no frame of it has.
bool IsFrameFormat(uint32_t colourSpace, uint32_t width, uint32_t height);
// rowStep: bytes from row to row of the first plane, 0 for a tightly packed frame. A negative step reverses the order
// of rows that the colour space has: packed RGB then lies top row first, everything else bottom row first. `frame` is
// the start of the memory in any case. Format NONE when there is no such frame.
RawPicture DescribeFrame(uint32_t colourSpace, uint32_t width, uint32_t height, const uint8_t* frame,
                         int32_t rowStep = 0);

// The fourth byte of packed RGB means nothing in a frame. Between two such pictures it is carried along as alpha.
RawPicture WithAlpha(RawPicture picture);

// Format calls name packed RGB 0 and tell B, G, R from B, G, R, A by the bits of a pixel.
constexpr uint32_t FormatColourSpace(uint32_t code, uint32_t bitsPerPixel) {
  if (code) return code;
  return bitsPerPixel == 32 ? colour::Bgra32 : colour::Bgr24;
}

// A part of a picture. The corner moves to an even place where the chroma planes are halved.
RawPicture CropPicture(const RawPicture& picture, uint32_t x, uint32_t y, uint32_t width, uint32_t height);

// Format NONE when the colour space isn't raw or the picture is empty.
RawPicture DescribePlanes(const PicturePlanes& picture);

// A frame of libav: a decoder's picture, or one made by AllocatePicture.
RawPicture DescribeFrame(const AVFrame& frame);
FramePointer AllocatePicture(AVPixelFormat format, uint32_t width, uint32_t height);

// The same pixels with the last row first.
RawPicture UpsideDown(const RawPicture& picture);

// Converts and scales in one pass, between RGB and YCbCr by BT.601 like the imaging primitives. Touches no byte beside
// the two pictures. Keeps its tables for the next picture of the same sizes; one thread at a time.
class PictureScaler {
 public:
  PictureScaler() = default;
  PictureScaler(const PictureScaler&) = delete;
  PictureScaler& operator=(const PictureScaler&) = delete;
  ~PictureScaler();
  bool Convert(const RawPicture& from, const RawPicture& to);

 private:
  bool Prepare(const RawPicture& from, const RawPicture& to);
  RawPicture WithChroma(RawPicture grey);

  SwsContext* context = nullptr;
  std::array<int, 6> prepared = {};         // sizes and formats that the context is made for
  FramePointer sourceCopy, destinationCopy; // for pictures that libswscale can't work on where they lie
  std::vector<uint8_t> spareChroma;
};

} // namespace orva

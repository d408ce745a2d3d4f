/*
 * Describes raw frames, caller's planes and libav's frames in one form, RawPicture, and converts
 * between any two of them with libswscale. The descriptions only point into memory that others
 * own; turning and cropping change pointers, steps and sizes but move no pixels. PictureScaler
 * copies pictures that already agree. For the others it prepares a context, replaces a side that
 * libswscale can't work on in place by a padded twin, scales, and copies the result back from the
 * twin. The context, twins and spare chroma stay for the next call, which is why two threads can't
 * share a scaler.
 */
#include "companions/engine/raw_picture.h"

#include "companions/engine/libav_log.h"

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <cstring>
#include <utility>

namespace orva {
namespace {

struct PixelFormat {
  uint32_t colourSpace;
  AVPixelFormat format;
};
// YV12 and I420 share a format, as do YV24 and its twin order: the pointers tell them apart, not
// the format. Y416 borrows AYUV64, so its pictures also need isY416 set, or their words would be
// misread.
constexpr PixelFormat pixelFormats[] = {
    {colour::Rgb24, AV_PIX_FMT_RGB24},  {colour::Bgr24, AV_PIX_FMT_BGR24},   {colour::Rgba32, AV_PIX_FMT_RGB0},
    {colour::Bgra32, AV_PIX_FMT_BGR0},  {colour::Yuy2, AV_PIX_FMT_YUYV422},  {colour::Uyvy, AV_PIX_FMT_UYVY422},
    {colour::Yv12, AV_PIX_FMT_YUV420P}, {colour::I420, AV_PIX_FMT_YUV420P},  {colour::Nv12, AV_PIX_FMT_NV12},
    {colour::Yv24, AV_PIX_FMT_YUV444P}, {colour::Y800, AV_PIX_FMT_GRAY8},    {colour::P010, AV_PIX_FMT_P010LE},
    {colour::P210, AV_PIX_FMT_P210LE},  {colour::Y416, AV_PIX_FMT_AYUV64LE},
};

// Relies on the codes: those of packed RGB run up to Bgra32, and all other layouts have to lie
// above.
constexpr bool IsRgb(uint32_t colourSpace) { return colourSpace <= colour::Bgra32; }

const PixelFormat* FindPixelFormat(uint32_t colourSpace) {
  for (const PixelFormat& known : pixelFormats)
    if (known.colourSpace == colourSpace) return &known;
  return nullptr;
}

// Chroma rows round up: 5 rows of a layout that halves them have 3, not 2. A fourth plane would be
// alpha, which has full height.
int PlaneRows(const RawPicture& picture, int plane) {
  const bool isChroma = plane == 1 || plane == 2;
  return AV_CEIL_RSHIFT(int(picture.height), isChroma ? av_pix_fmt_desc_get(picture.format)->log2_chroma_h : 0);
}

// Each side advances by its own step, so rows may be padded differently, and steps of opposite
// sign turn the picture over.
void CopyPicture(const RawPicture& from, const RawPicture& to) {
  av_image_copy(const_cast<uint8_t**>(to.planes), const_cast<int*>(to.steps), const_cast<const uint8_t**>(from.planes),
                from.steps, from.format, int(from.width), int(from.height));
}

// Word i of each 8-byte pixel is taken from word order[i].
using WordOrder = std::array<int, 4>;
// Y416 holds U, Y, V, A and libav wants A, Y, U, V. So word 0 comes from word 3, word 1 stays, and
// words 2 and 3 come from 0 and 2. The second order undoes the first.
constexpr WordOrder Y416ToAyuv = {3, 1, 0, 2}, AyuvToY416 = {2, 1, 3, 0};
void ReorderWords(const RawPicture& from, const RawPicture& to, const WordOrder& order) {
  for (uint32_t y = 0; y < from.height; ++y) {
    const uint8_t* source = from.planes[0] + ptrdiff_t(y) * from.steps[0];
    uint8_t* destination = to.planes[0] + ptrdiff_t(y) * to.steps[0];
    for (size_t x = 0; x < from.width; ++x) {
      uint16_t words[4];
      // A row may start at any address, so the words are copied out instead of being read through
      // a pointer to uint16_t.
      std::memcpy(words, source + x * sizeof words, sizeof words);
      const uint16_t other[4] = {words[order[0]], words[order[1]], words[order[2]], words[order[3]]};
      std::memcpy(destination + x * sizeof other, other, sizeof other);
    }
  }
}

// Between a picture and its twin in memory of libav, which knows Y416 only with its words in another order.
void CopyOrReorder(const RawPicture& from, const RawPicture& to) {
  // At most one side is marked as Y416 here, because a twin is described from its AVFrame, which
  // never sets the mark.
  if (from.isY416) return ReorderWords(from, to, Y416ToAyuv);
  if (to.isY416) return ReorderWords(from, to, AyuvToY416);
  CopyPicture(from, to);
}

// libswscale reads a little past the end of a row. That is harmless unless a page of memory ends there.
bool CanBeReadInPlace(const RawPicture& picture) {
  constexpr uintptr_t pageBytes = 4096, overread = 128;
  if (picture.isY416) return false;
  for (int plane = 0; plane < 4 && picture.planes[plane] && !picture.isPadded; ++plane) {
    // With a negative step the first row lies highest in memory, so that is the one whose end
    // matters.
    const int lastRow = picture.steps[plane] > 0 ? PlaneRows(picture, plane) - 1 : 0;
    const uint8_t* lastByte = picture.planes[plane] + ptrdiff_t(lastRow) * picture.steps[plane] +
                              av_image_get_linesize(picture.format, int(picture.width), plane) - 1;
    // The limit is 4096 - 128 = 3968: a last byte at offset 3967 of its page may stay, one at 3968
    // forces a copy.
    if (uintptr_t(lastByte) % pageBytes >= pageBytes - overread) return false;
  }
  return true;
}

// It writes whole blocks of pixels, also past the end of a row.
bool CanBeWrittenInPlace(const RawPicture& picture) {
  constexpr uint32_t blockPixels = 32;
  // A row of 640 pixels is 20 whole blocks and can be written directly; one of 650 leaves 10 over
  // and needs the twin.
  return !picture.isY416 && (picture.isPadded || picture.width % blockPixels == 0);
}

// A picture like `model` in memory of libav, which `frame` keeps from call to call.
RawPicture PaddedTwin(const RawPicture& model, FramePointer& frame) {
  // A kept frame still has the pixels of the last call, so whoever asks for a twin has to fill all
  // of it.
  if (!frame || frame->format != model.format || frame->width != int(model.width) || frame->height != int(model.height))
    frame = AllocatePicture(model.format, model.width, model.height);
  return DescribeFrame(*frame);
}

bool IsRgb(const RawPicture& picture) { return av_pix_fmt_desc_get(picture.format)->flags & AV_PIX_FMT_FLAG_RGB; }

} // namespace

bool IsFrameFormat(uint32_t colourSpace, uint32_t width, uint32_t height) {
  const PixelFormat* known = FindPixelFormat(colourSpace);
  const size_t bytes = FrameBytes(colourSpace, width, height);
  // An odd size has no whole number of chroma samples in the layouts that halve them.
  return known && bytes && av_image_get_buffer_size(known->format, int(width), int(height), 1) == int64_t(bytes);
}

RawPicture DescribeFrame(uint32_t colourSpace, uint32_t width, uint32_t height, const uint8_t* frame, int32_t rowStep) {
  constexpr int32_t longestRow = 1 << 20;
  if (!frame || !IsFrameFormat(colourSpace, width, height)) return {};
  RawPicture picture;
  picture.format = FindPixelFormat(colourSpace)->format;
  picture.width = width;
  picture.height = height;
  av_image_fill_linesizes(picture.steps, picture.format, int(width));
  if (rowStep) {
    const int64_t packed = picture.steps[0], step = std::abs(int64_t(rowStep));
    // A shorter step would make rows overlap.
    if (step < packed || step > longestRow) return {};
    // All planes grow in the same ratio: I420 of width 640 has steps of 640, 320 and 320, and a
    // rowStep of 768 makes them 768, 384 and 384.
    for (int& planeStep : picture.steps) planeStep = int(planeStep * step / packed);
  }
  // The planes are laid out with positive steps, since `frame` is the lowest address. The sign of
  // rowStep only counts at the end.
  if (av_image_fill_pointers(picture.planes, picture.format, int(height), const_cast<uint8_t*>(frame), picture.steps) <
      0)
    return {};
  // Both chroma planes have the same step, so swapping the pointers is enough.
  if (colourSpace == colour::Yv12 || colourSpace == colour::Yv24) std::swap(picture.planes[1], picture.planes[2]);
  picture.isY416 = colourSpace == colour::Y416;
  // Packed RGB with a positive step and other layouts with a negative one are turned. In the other
  // two cases the first row in memory is already the top one.
  return IsRgb(colourSpace) != (rowStep < 0) ? UpsideDown(picture) : picture;
}

RawPicture CropPicture(const RawPicture& picture, uint32_t x, uint32_t y, uint32_t width, uint32_t height) {
  const AVPixFmtDescriptor* layout = av_pix_fmt_desc_get(picture.format);
  if (!layout) return {};
  RawPicture part = picture;
  part.isPadded = false; // behind its rows stand other pixels
  // In a layout with halved chroma, x = 101 becomes 100. The width isn't enlarged for it, so the
  // right edge moves along by a pixel, too.
  x = std::min(x, picture.width - 1) >> layout->log2_chroma_w << layout->log2_chroma_w;
  y = std::min(y, picture.height - 1) >> layout->log2_chroma_h << layout->log2_chroma_h;
  part.width = std::min(width, picture.width - x);
  part.height = std::min(height, picture.height - y);
  for (int plane = 0; plane < 4 && part.planes[plane]; ++plane) {
    const bool isChroma = plane == 1 || plane == 2;
    const int row = isChroma ? int(y) >> layout->log2_chroma_h : int(y);
    // The bytes of a row that is x pixels wide are the distance to pixel x: 30 for x = 10 in
    // BGR24. A negative step works as well, since the rows count from the top.
    part.planes[plane] += ptrdiff_t(row) * part.steps[plane] + av_image_get_linesize(picture.format, int(x), plane);
  }
  return part;
}

RawPicture DescribePlanes(const PicturePlanes& planes) {
  const PixelFormat* known = FindPixelFormat(planes.colourSpace);
  if (!known || !planes.width || !planes.height) return {};
  RawPicture picture = {known->format, planes.width, planes.height};
  // The planes are taken in the order in which they are given; the swap for YV12 belongs to
  // DescribeFrame alone.
  std::copy_n(planes.planes, av_pix_fmt_count_planes(known->format), picture.planes);
  std::copy_n(planes.steps, av_pix_fmt_count_planes(known->format), picture.steps);
  picture.isY416 = planes.colourSpace == colour::Y416;
  return picture;
}

RawPicture WithAlpha(RawPicture picture) {
  if (picture.format == AV_PIX_FMT_RGB0) picture.format = AV_PIX_FMT_RGBA;
  if (picture.format == AV_PIX_FMT_BGR0) picture.format = AV_PIX_FMT_BGRA;
  return picture;
}

RawPicture DescribeFrame(const AVFrame& frame) {
  RawPicture picture;
  picture.format = AVPixelFormat(frame.format);
  picture.isPadded = true;
  picture.width = uint32_t(frame.width);
  picture.height = uint32_t(frame.height);
  // Only the pointers are copied, so the frame has to outlive the picture.
  std::copy_n(frame.data, 4, picture.planes);
  std::copy_n(frame.linesize, 4, picture.steps);
  return picture;
}

FramePointer AllocatePicture(AVPixelFormat format, uint32_t width, uint32_t height) {
  constexpr int widestBlock = 64;
  FramePointer frame = Own(av_frame_alloc());
  frame->format = format;
  // The buffer is made for a wider picture and the true width is put back afterwards: 650 becomes
  // 704, which leaves 54 pixels of room behind each row.
  frame->width = FFALIGN(int(width), widestBlock);
  frame->height = int(height);
  if (av_frame_get_buffer(frame.get(), widestBlock) < 0) throw std::bad_alloc();
  frame->width = int(width);
  return frame;
}

RawPicture UpsideDown(const RawPicture& picture) {
  RawPicture turned = picture;
  for (int plane = 0; plane < 4 && picture.planes[plane]; ++plane) {
    // For 480 rows of 1920 bytes the start moves by 479 * 1920 bytes to the last row. Turning
    // twice gives the first picture again.
    turned.planes[plane] += ptrdiff_t(PlaneRows(picture, plane) - 1) * picture.steps[plane];
    turned.steps[plane] = -picture.steps[plane];
  }
  return turned;
}

PictureScaler::~PictureScaler() { sws_freeContext(context); }

bool PictureScaler::Prepare(const RawPicture& from, const RawPicture& to) {
  const std::array<int, 6> wanted = {int(from.width), int(from.height), from.format,
                                     int(to.width),   int(to.height),   to.format};
  // After a failure the context is null, so the same sizes are tried again instead of passing as
  // prepared.
  if (context && wanted == prepared) return true;
  sws_freeContext(context);
  int flags = SWS_BILINEAR;
  // libswscale reads RGB in pairs of pixels, also where the last one has no partner, and it goes from RGB to RGB
  // through YCbCr with half the colour.
  if (IsRgb(from) && (from.width % 2 || IsRgb(to))) flags |= SWS_FULL_CHR_H_INP;
  if (IsRgb(from) && IsRgb(to)) flags |= SWS_FULL_CHR_H_INT;
  context = sws_getContext(int(from.width), int(from.height), from.format, int(to.width), int(to.height), to.format,
                           flags, nullptr, nullptr, nullptr);
  prepared = wanted;
  return context != nullptr;
}

// A grey frame is the luma plane of a video picture. Without chroma beside it libswscale takes it for full range.
RawPicture PictureScaler::WithChroma(RawPicture grey) {
  constexpr uint8_t neutral = 128;
  // Filled anew each time, because a conversion to grey writes its unwanted chroma here. Both
  // planes can share the buffer: as a source they are equal, and as a destination nobody reads
  // them.
  spareChroma.assign(size_t(grey.width) * grey.height, neutral);
  grey.format = AV_PIX_FMT_YUV444P;
  grey.isPadded = false;
  grey.planes[1] = grey.planes[2] = spareChroma.data();
  grey.steps[1] = grey.steps[2] = int(grey.width);
  return grey;
}

bool PictureScaler::Convert(const RawPicture& from, const RawPicture& to) {
  if (from.format == AV_PIX_FMT_NONE || to.format == AV_PIX_FMT_NONE) return false;
  // The formats alone don't suffice, since Y416 and AYUV64 have the same one with different orders
  // of words.
  if (from.format == to.format && from.isY416 == to.isY416 && from.width == to.width && from.height == to.height) {
    CopyPicture(from, to);
    return true;
  }
  // Grey takes this detour on one side at most, so one spare buffer is enough. Scaling grey to
  // grey needs none.
  if (from.format != to.format && from.format == AV_PIX_FMT_GRAY8) return Convert(WithChroma(from), to);
  if (from.format != to.format && to.format == AV_PIX_FMT_GRAY8) return Convert(from, WithChroma(to));
  const OwnLibavWork work;
  if (!Prepare(from, to)) return false;
  const bool copiesSource = !CanBeReadInPlace(from), copiesDestination = !CanBeWrittenInPlace(to);
  const RawPicture source = copiesSource ? PaddedTwin(from, sourceCopy) : from;
  const RawPicture destination = copiesDestination ? PaddedTwin(to, destinationCopy) : to;
  if (copiesSource) CopyOrReorder(from, source);
  // On failure a destination with a twin is left as it was, because the copy back comes later.
  if (sws_scale(context, source.planes, source.steps, 0, int(source.height), destination.planes, destination.steps) <=
      0)
    return false;
  if (copiesDestination) CopyOrReorder(destination, to);
  return true;
}

} // namespace orva

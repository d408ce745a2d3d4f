/*
 * Describes frames of several origins as LibavFrame and converts between them in format, size and
 * matrix. FrameScaler::Convert settles the matrix first; ConvertWithinMatrix then copies, or takes
 * fast steps for as long as there are any, and leaves the rest to libswscale. Descriptions borrow
 * their pixels, and an empty one stands for a frame that can't be used. A scaler keeps its
 * context, intermediate frames and spare chroma from call to call, so it can do one conversion at
 * a time.
 */
#include "engine/libav_frame.h"

#include "engine/fast_frames.h"
#include "engine/libav_log.h"

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/opt.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <cstring>
#include <utility>

namespace orva {
namespace {

// Chroma rows are rounded up: 5 rows of 4:2:0 have 3 rows of chroma. Plane 3 is alpha and has the
// full height.
int PlaneRows(const LibavFrame& view, int plane) {
  const bool isChroma = plane == 1 || plane == 2;
  return AV_CEIL_RSHIFT(int(view.height), isChroma ? av_pix_fmt_desc_get(view.format)->log2_chroma_h : 0);
}

// Both frames must have the same format and size, as both are taken from the first.
void CopyFrame(const LibavFrame& from, const LibavFrame& to) {
  av_image_copy(const_cast<uint8_t**>(to.planes), const_cast<int*>(to.strides),
                const_cast<const uint8_t**>(from.planes), from.strides, from.format, int(from.width), int(from.height));
}

// Word i of each 8-byte pixel is taken from word order[i].
using WordOrder = std::array<int, 4>;
// The two orders undo each other: the words 10, 20, 30, 40 become 40, 20, 10, 30 by the first, and
// the second brings them back.
constexpr WordOrder Y416ToAyuv = {3, 1, 0, 2}, AyuvToY416 = {2, 1, 3, 0};
void ReorderWords(const LibavFrame& from, const LibavFrame& to, const WordOrder& order) {
  for (uint32_t y = 0; y < from.height; ++y) {
    const uint8_t* source = from.planes[0] + ptrdiff_t(y) * from.strides[0];
    uint8_t* destination = to.planes[0] + ptrdiff_t(y) * to.strides[0];
    for (size_t x = 0; x < from.width; ++x) {
      uint16_t words[4];
      // memcpy lets rows begin at any address, whereas access through a uint16_t pointer would
      // need an even one.
      std::memcpy(words, source + x * sizeof words, sizeof words);
      const uint16_t other[4] = {words[order[0]], words[order[1]], words[order[2]], words[order[3]]};
      std::memcpy(destination + x * sizeof other, other, sizeof other);
    }
  }
}

// Copies between a frame and its twin in memory of libav, which knows Y416 only with its words in another order.
void CopyOrReorder(const LibavFrame& from, const LibavFrame& to) {
  // One of the two frames is the twin, which isn't marked as Y416, so the mark on the other tells
  // the direction.
  if (from.isY416) return ReorderWords(from, to, Y416ToAyuv);
  if (to.isY416) return ReorderWords(from, to, AyuvToY416);
  CopyFrame(from, to);
}

// libswscale reads a little past the end of a row. That is harmless unless a page of memory ends there.
bool CanBeReadInPlace(const LibavFrame& view) {
  constexpr uintptr_t pageBytes = 4096, overread = 128;
  // libav needs the words of Y416 in its own order, so there is always a copy to make.
  if (view.isY416) return false;
  for (int plane = 0; plane < 4 && view.planes[plane] && !view.isPadded; ++plane) {
    // The row at the highest address counts. With a negative stride that is the first one.
    const int lastRow = view.strides[plane] > 0 ? PlaneRows(view, plane) - 1 : 0;
    const uint8_t* lastByte = view.planes[plane] + ptrdiff_t(lastRow) * view.strides[plane] +
                              av_image_get_linesize(view.format, int(view.width), plane) - 1;
    // A last byte at offset 3967 of its page passes, since 128 more bytes end at 4095. One at 3968
    // would reach the next page, which may not be mapped.
    if (uintptr_t(lastByte) % pageBytes >= pageBytes - overread) return false;
  }
  return true;
}

// It writes whole blocks of pixels, also past the end of a row.
bool CanBeWrittenInPlace(const LibavFrame& view) {
  constexpr uint32_t blockPixels = 32;
  // A width of 640 is 20 whole blocks. With 650 the last block would overwrite what lies behind
  // the row, so such a frame is written by way of a twin.
  return !view.isY416 && (view.isPadded || view.width % blockPixels == 0);
}

// Returns a frame like `model` in memory of libav, which `frame` keeps from call to call.
LibavFrame PaddedTwin(const LibavFrame& model, FramePointer& frame) {
  // Another format or size replaces the frame, which frees the pixels of earlier descriptions. The
  // matrix of the result comes from the new frame's tag and not from `model`, so callers that need
  // it must set it.
  if (!frame || frame->format != model.format || frame->width != int(model.width) || frame->height != int(model.height))
    frame = AllocateFrame(model.format, model.width, model.height);
  return DescribeFrame(*frame);
}

// sws_getContext takes no range. Set later, it would change nothing between frames of one size.
SwsContext* CreateContext(const LibavFrame& from, const LibavFrame& to, int flags) {
  SwsContext* const context = sws_alloc_context();
  const std::pair<const char*, int64_t> options[] = {
      {"srcw", from.width}, {"srch", from.height}, {"src_format", from.format}, {"src_range", from.isFullRange},
      {"dstw", to.width},   {"dsth", to.height},   {"dst_format", to.format},   {"sws_flags", flags}};
  for (const auto& [name, value] : options) av_opt_set_int(context, name, value, 0);
  // Initialization fails for formats or sizes that libswscale doesn't take. The context is then
  // freed, and the caller gets null.
  if (context && sws_init_context(context, nullptr, nullptr) >= 0) return context;
  sws_freeContext(context);
  return nullptr;
}

} // namespace

// The format must be one that libav knows, because its descriptor is used unchecked. Convert
// therefore turns AV_PIX_FMT_NONE away first.
bool IsRgb(AVPixelFormat format) { return av_pix_fmt_desc_get(format)->flags & AV_PIX_FMT_FLAG_RGB; }

Matrix MatrixOf(AVColorSpace tag, uint32_t width, uint32_t height) {
  switch (tag) {
    case AVCOL_SPC_BT709:
      return Matrix::Bt709;
    case AVCOL_SPC_BT470BG:
    case AVCOL_SPC_SMPTE170M:
      return Matrix::Bt601;
    case AVCOL_SPC_BT2020_NCL:
    case AVCOL_SPC_BT2020_CL:
      return Matrix::Bt2020;
    // A frame without a tag, or with a tag not listed here, gets the matrix that is usual for its
    // size.
    default:
      return MatrixOfSize(width, height);
  }
}

// This isn't an exact inverse of MatrixOf: AVCOL_SPC_BT470BG comes back as AVCOL_SPC_SMPTE170M,
// which has the same coefficients.
AVColorSpace TagOf(Matrix matrix) {
  if (matrix == Matrix::Bt2020) return AVCOL_SPC_BT2020_NCL;
  return matrix == Matrix::Bt709 ? AVCOL_SPC_BT709 : AVCOL_SPC_SMPTE170M;
}

AVPixelFormat PixelFormatOf(uint32_t colorSpace) {
  const ColorSpaceLayout* layout = FindColorSpace(colorSpace);
  return layout ? AVPixelFormat(layout->pixelFormat) : AV_PIX_FMT_NONE;
}

bool IsFrameFormat(uint32_t colorSpace, uint32_t width, uint32_t height) {
  const size_t bytes = FrameBytes(colorSpace, width, height);
  // An odd size has no whole number of chroma samples in the layouts that halve them.
  return bytes && av_image_get_buffer_size(PixelFormatOf(colorSpace), int(width), int(height), 1) == int64_t(bytes);
}

// `frame` is the lowest address, whatever the sign of the stride. A stride of 0 means tightly
// packed rows.
LibavFrame DescribeFrame(uint32_t colorSpace, uint32_t width, uint32_t height, const uint8_t* frame, int32_t stride) {
  constexpr int32_t longestRow = 1 << 20;
  if (!frame || !IsFrameFormat(colorSpace, width, height)) return {};
  LibavFrame view;
  view.format = PixelFormatOf(colorSpace);
  view.width = width;
  view.height = height;
  av_image_fill_linesizes(view.strides, view.format, int(width));
  if (stride) {
    const int64_t packed = view.strides[0], rowStride = std::abs(int64_t(stride));
    if (rowStride < packed || rowStride > longestRow) return {};
    // The stride is that of the first plane, and the others grow in proportion: if 640 bytes
    // become 704, chroma rows of 320 become 352. `packed` is a copy, since the loop changes
    // strides[0] first.
    for (int& planeStride : view.strides) planeStride = int(planeStride * rowStride / packed);
  }
  if (av_image_fill_pointers(view.planes, view.format, int(height), const_cast<uint8_t*>(frame), view.strides) < 0)
    return {};
  // libav expects Cb before Cr. To exchange the pointers is enough, as both planes have equal
  // strides.
  if (FindColorSpace(colorSpace)->hasCrFirst && view.planes[2]) std::swap(view.planes[1], view.planes[2]);
  view.isY416 = colorSpace == color::Y416;
  view.matrix = MatrixOfSize(width, height);
  // RGB is stored from the bottom up, and a negative stride reverses the order of any format. For
  // RGB with a negative stride the two cancel out, and the view stays as it is.
  return IsPackedRgb(colorSpace) != (stride < 0) ? UpsideDown(view) : view;
}

LibavFrame CropFrame(const LibavFrame& view, uint32_t x, uint32_t y, uint32_t width, uint32_t height) {
  const AVPixFmtDescriptor* layout = av_pix_fmt_desc_get(view.format);
  if (!layout) return {};
  LibavFrame part = view;
  part.isPadded = false; // behind its rows stand other pixels
  // The corner moves to the start of a chroma sample, so with halved chroma x = 5 becomes 4. It is
  // first held within the frame; the size is then cut to what is left, so 20 columns from x = 630
  // of 640 become 10.
  x = std::min(x, view.width - 1) >> layout->log2_chroma_w << layout->log2_chroma_w;
  y = std::min(y, view.height - 1) >> layout->log2_chroma_h << layout->log2_chroma_h;
  part.width = std::min(width, view.width - x);
  part.height = std::min(height, view.height - y);
  for (int plane = 0; plane < 4 && part.planes[plane]; ++plane) {
    const bool isChroma = plane == 1 || plane == 2;
    const int row = isChroma ? int(y) >> layout->log2_chroma_h : int(y);
    // The bytes that a row of x pixels takes are also the distance to column x in that plane.
    part.planes[plane] += ptrdiff_t(row) * part.strides[plane] + av_image_get_linesize(view.format, int(x), plane);
  }
  return part;
}

LibavFrame DescribePlanes(const FrameView& planes) {
  const ColorSpaceLayout* layout = FindColorSpace(planes.colorSpace);
  if (!layout || !planes.width || !planes.height) return {};
  // The planes are taken as they are, because a FrameView already has its chroma in order and its
  // rows from the top, with negative strides where needed.
  LibavFrame view = {AVPixelFormat(layout->pixelFormat), planes.width, planes.height};
  std::copy_n(planes.planes, layout->planeCount, view.planes);
  std::copy_n(planes.strides, layout->planeCount, view.strides);
  view.isY416 = planes.colorSpace == color::Y416;
  view.matrix = planes.matrix;
  return view;
}

// Only the label changes. The fourth byte then counts as alpha and is carried along, where it
// would otherwise be filler.
LibavFrame WithAlpha(LibavFrame view) {
  if (view.format == AV_PIX_FMT_RGB0) view.format = AV_PIX_FMT_RGBA;
  if (view.format == AV_PIX_FMT_BGR0) view.format = AV_PIX_FMT_BGRA;
  return view;
}

LibavFrame DescribeFrame(const AVFrame& frame) {
  LibavFrame view;
  view.format = AVPixelFormat(frame.format);
  view.isPadded = true;
  view.width = uint32_t(frame.width);
  view.height = uint32_t(frame.height);
  view.matrix = MatrixOf(frame.colorspace, view.width, view.height);
  // For RGB the tag is passed over: a frame marked as full range is denied the plain copy in
  // ConvertWithinMatrix.
  view.isFullRange = frame.color_range == AVCOL_RANGE_JPEG && !IsRgb(view.format);
  std::copy_n(frame.data, 4, view.planes);
  std::copy_n(frame.linesize, 4, view.strides);
  return view;
}

FramePointer AllocateFrame(AVPixelFormat format, uint32_t width, uint32_t height) {
  constexpr int widestBlock = 64;
  FramePointer frame = Own(av_frame_alloc());
  frame->format = format;
  // The buffer is laid out for a wider frame, and the true width is put back afterwards. A frame
  // of 650 columns has room for 704, which holds the blocks that libswscale writes past the end.
  frame->width = FFALIGN(int(width), widestBlock);
  frame->height = int(height);
  if (av_frame_get_buffer(frame.get(), widestBlock) < 0) throw std::bad_alloc();
  frame->width = int(width);
  return frame;
}

LibavFrame UpsideDown(const LibavFrame& view) {
  LibavFrame turned = view;
  for (int plane = 0; plane < 4 && view.planes[plane]; ++plane) {
    // The pointer goes to the last row, and the stride leads back from there. Doing this twice
    // gives the first view again.
    turned.planes[plane] += ptrdiff_t(PlaneRows(view, plane) - 1) * view.strides[plane];
    turned.strides[plane] = -view.strides[plane];
  }
  return turned;
}

FrameScaler::~FrameScaler() { sws_freeContext(context); }

bool FrameScaler::Prepare(const LibavFrame& from, const LibavFrame& to) {
  const bool areBothRgb = IsRgb(from.format) && IsRgb(to.format);
  // RGB has no matrix of its own, so the one of the YCbCr side counts. Between two RGB formats any
  // will do, if both directions use the same.
  const Matrix known = areBothRgb ? Matrix::Bt601 : IsRgb(from.format) ? to.matrix : from.matrix;
  const int sourceMatrix = TagOf(known), targetMatrix = IsRgb(to.format) ? sourceMatrix : TagOf(to.matrix);
  const std::array<int, 9> wanted = {int(from.width), int(from.height), from.format,  sourceMatrix,    int(to.width),
                                     int(to.height),  to.format,        targetMatrix, from.isFullRange};
  // After a failure `prepared` already equals `wanted`, so the context must be checked too.
  if (context && wanted == prepared) return true;
  sws_freeContext(context);
  int flags = SWS_BILINEAR;
  // libswscale reads RGB in pairs of pixels, also where the last one has no partner, and it goes from RGB to RGB
  // through YCbCr with half the color.
  if (IsRgb(from.format) && (from.width % 2 || IsRgb(to.format))) flags |= SWS_FULL_CHR_H_INP;
  if (IsRgb(from.format) && IsRgb(to.format)) flags |= SWS_FULL_CHR_H_INT;
  context = CreateContext(from, to, flags);
  prepared = wanted;
  if (!context) return false;
  int *sourceWeights, *targetWeights, sourceRange, targetRange, brightness, contrast, saturation;
  // The details are read first so that the new matrices can be set without changing the ranges,
  // brightness, contrast and saturation.
  sws_getColorspaceDetails(context, &sourceWeights, &sourceRange, &targetWeights, &targetRange, &brightness, &contrast,
                           &saturation);
  sws_setColorspaceDetails(context, sws_getCoefficients(sourceMatrix), sourceRange, sws_getCoefficients(targetMatrix),
                           targetRange, brightness, contrast, saturation);
  return true;
}

// A gray frame is the luma plane of a video frame. Without chroma beside it libswscale takes it for full range.
LibavFrame FrameScaler::WithChroma(LibavFrame gray) {
  constexpr uint8_t neutral = 128;
  const size_t samples = size_t(gray.width) * gray.height;
  // The samples are written anew each time, because with a gray target libswscale puts its chroma
  // here. A frame of 100x50 takes 10000 bytes, and the second plane begins at 5000.
  spareChroma.assign(2 * samples, neutral);
  gray.format = AV_PIX_FMT_YUV444P;
  // The spare planes have no room behind their rows, so the checks for work in place must look at
  // this frame.
  gray.isPadded = false;
  gray.planes[1] = spareChroma.data();
  gray.planes[2] = spareChroma.data() + samples;
  gray.strides[1] = gray.strides[2] = int(gray.width);
  return gray;
}

bool FrameScaler::Convert(const LibavFrame& from, const LibavFrame& to) {
  if (from.format == AV_PIX_FMT_NONE || to.format == AV_PIX_FMT_NONE) return false;
  const auto hasMatrix = [](const LibavFrame& frame) {
    return !IsRgb(frame.format) && frame.format != AV_PIX_FMT_GRAY8;
  };
  // RGB and gray have no chroma matrix to change, so a difference in the field means nothing for
  // them.
  if (from.matrix == to.matrix || !hasMatrix(from) || !hasMatrix(to)) return ConvertWithinMatrix(from, to);
  if (!CanChangeMatrix(to.format)) return ConvertWithSwscale(from, to);
  LibavFrame unchanged = to;
  // The target first receives pixels in the source's matrix, and these are then changed where they
  // lie. Thus ConvertWithinMatrix can use its fast steps although the matrices differ.
  unchanged.matrix = from.matrix;
  if (!ConvertWithinMatrix(from, unchanged)) return false;
  ChangeMatrix(unchanged, to.matrix);
  return true;
}

bool FrameScaler::ConvertWithinMatrix(const LibavFrame& from, const LibavFrame& to) {
  // Full range needs a conversion even if format and size agree. Two Y416 frames have the same
  // word order and are copied directly.
  if (from.format == to.format && from.isY416 == to.isY416 && from.width == to.width && from.height == to.height &&
      !from.isFullRange) {
    CopyFrame(from, to);
    return true;
  }
  // The frame with added chroma is no longer AV_PIX_FMT_GRAY8, so this calls itself once. Gray on
  // both sides doesn't come here, and one buffer of spare chroma is enough.
  if (from.format != to.format && from.format == AV_PIX_FMT_GRAY8) return ConvertWithinMatrix(WithChroma(from), to);
  if (from.format != to.format && to.format == AV_PIX_FMT_GRAY8) return ConvertWithinMatrix(from, WithChroma(to));
  LibavFrame current = from;
  for (size_t step = 0; const std::optional<LibavFrame> next = NextFastStep(current, to); ++step) {
    const bool isLast = next->format == to.format && next->width == to.width && next->height == to.height;
    // Each intermediate step has a frame of its own, since a step reads the one before it. Growing
    // the list moves the pointers to the frames and not their pixels, so `current` stays valid.
    if (!isLast && step == steps.size()) steps.emplace_back();
    LibavFrame target = isLast ? to : PaddedTwin(*next, steps[step]);
    // A twin would have the matrix of its tag or size. All steps must agree on one, or the colors
    // would shift between them.
    target.matrix = IsRgb(from.format) ? to.matrix : from.matrix;
    // When a step is refused, `current` still holds the result of the last one, and libswscale
    // goes on from there.
    if (!TakeFastStep(current, target)) break;
    if (isLast) return true;
    current = target;
  }
  return ConvertWithSwscale(current, to);
}

bool FrameScaler::ConvertWithSwscale(const LibavFrame& from, const LibavFrame& to) {
  const OwnLibavWork work;
  if (!Prepare(from, to)) return false;
  const bool copiesSource = !CanBeReadInPlace(from), copiesDestination = !CanBeWrittenInPlace(to);
  // The twins have the format and size that Prepare was given, so the context fits them as well.
  const LibavFrame source = copiesSource ? PaddedTwin(from, sourceCopy) : from;
  const LibavFrame destination = copiesDestination ? PaddedTwin(to, destinationCopy) : to;
  if (copiesSource) CopyOrReorder(from, source);
  if (sws_scale(context, source.planes, source.strides, 0, int(source.height), destination.planes,
                destination.strides) <= 0)
    return false;
  // If scaling fails, a target that is written by way of a twin keeps its old pixels.
  if (copiesDestination) CopyOrReorder(destination, to);
  return true;
}

} // namespace orva

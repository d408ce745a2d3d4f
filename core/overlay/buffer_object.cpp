/*
 * Turns a host's raw frame into the single image of a layer. CheckBuffer must have passed first,
 * since the other steps rely on a known color space and on sizes that fit. Render reserves the
 * image with room for a frame, lets Transfer crop, split and scale the samples into the part
 * inside it, mirrors that part, and then settles its alpha by key, source or constant and at last
 * by the mask. Parts of an image are views on the same memory, so each step works on what the one
 * before left there.
 */
#include "core/overlay/buffer_object.h"

#include "core/api/status.h"
#include "core/frame_checks.h"
#include "engine/api/color_space.h"
#include "primitives/prim.h"

#include <algorithm>
#include <climits>
#include <cstdlib>

namespace orva::overlay {
namespace {

// Transfer relies on this list: packed RGB and YUY2 have paths of their own, and whatever is left
// counts as planar, with halved chroma unless it is YV24 and with Cr first unless it is I420. A
// new entry must fit one of these paths.
constexpr uint32_t bufferColorSpaces[] = {color::Rgb24, color::Bgr24, color::Rgba32, color::Bgra32,
                                          color::Yuy2,  color::Yv12,  color::I420,   color::Yv24};
constexpr uint32_t MaxOutlineWidth = 255; // A wider outline would take seconds.

int BytesPerPixel(const OverlaySource& source) { return int(FindColorSpace(source.colorSpace)->bytesPerPixel); }
bool HasOwnAlpha(const OverlaySource& source) { return BytesPerPixel(source) == 4; }
bool HasKeyColor(const OverlayBuffer& buffer) { return buffer.key.color != ChromaKey::None; }
// With a key color the border is an outline around the subject instead.
uint32_t FrameWidth(const OverlayBuffer& buffer) { return HasKeyColor(buffer) ? 0 : buffer.border.width; }

// A crop with a width or height of 0 means the whole source, and its x and y are then ignored as
// well.
Rect CropOf(const OverlayBuffer& buffer) {
  if (buffer.crop.width && buffer.crop.height) return buffer.crop;
  return {0, 0, buffer.source.width, buffer.source.height};
}

// A side of 0 takes the size of the crop. A negative one asks for mirroring, so -320 gives 320
// here. It is widened first, because the absolute value of the least 32-bit number does not fit in
// 32 bits.
int64_t TargetSide(int32_t wanted, uint32_t cropped) { return wanted ? std::abs(int64_t(wanted)) : cropped; }
int64_t TargetHeight(const OverlayBuffer& buffer) { return TargetSide(buffer.target.height, CropOf(buffer).height); }

bool SourceFits(const OverlaySource& source) {
  if (!FrameBytes(source.colorSpace, source.width, source.height)) return false;
  const uint32_t rowBytes = source.width * BytesPerPixel(source);
  const uint32_t divider = FindColorSpace(source.colorSpace)->chromaRows;
  if (source.stride && (source.stride < rowBytes || uint64_t(source.stride) * source.height > INT_MAX)) return false;
  if (source.colorSpace == color::Yuy2 && source.width % 2) return false;
  // Halved chroma needs at least one sample in each direction, because ChromaUnder clamps to the
  // last one there is.
  return source.width >= divider && source.height >= divider;
}

// The first plane of the source is only read. Its width counts pixels.
Plane FirstPlane(const OverlaySource& source) {
  const uint32_t stride = source.stride ? source.stride : source.width * BytesPerPixel(source);
  return {const_cast<uint8_t*>(source.data), int(stride), int(source.width), int(source.height)};
}

// Each plane is passed off as a gray frame, so that the converter scales its samples and leaves
// their values to mean what they did.
FrameView AsGrayFrame(const Plane& plane) {
  return {color::Y800, uint32_t(plane.width), uint32_t(plane.height), {plane.pixels}, {plane.stride}};
}

// libswscale takes the nearest of fewer than four samples, which a host may stretch to a gradient, and refuses to make
// a long line a short and thick one.
void CopyOrScale(const Plane& from, const Plane& to, FrameConverter& scaler) {
  const bool isTiny = std::min(from.width, from.height) < 4;
  if ((!isTiny || (from.width == to.width && from.height == to.height)) &&
      scaler.Convert(AsGrayFrame(from), AsGrayFrame(to)))
    return;
  // Two cases come here: tiny planes that change their size, and whatever the converter refused.
  if (PrimResize8uC1(from.pixels, from.width, from.height, from.stride, 0, 0, from.width, from.height, to.pixels,
                     to.stride, to.width, to.height, double(to.width) / from.width, double(to.height) / from.height,
                     PrimLinear) == PrimNoMemory)
    throw std::bad_alloc();
}

// These are the samples of a chroma plane that lie under a box of pixels.
Plane ChromaUnder(const SignedRect& box, const Plane& chroma, int xShift, int yShift) {
  // A box at x 6 of width 5 over halved chroma gives x 3 and width 2. The last column of an odd
  // width has no chroma of its own: in a frame 5 wide, x 4 would give sample 2, but only 0 and 1
  // exist, so it takes sample 1.
  const int left = std::min(box.x >> xShift, chroma.width - 1);
  const int top = std::min(box.y >> yShift, chroma.height - 1);
  return chroma.Part({left, top, std::max(box.width >> xShift, 1), std::max(box.height >> yShift, 1)});
}

void Mirror(const Image& image, PrimMirrorAxis axis) {
  for (const Plane& plane : image.planes) PrimMirror8uC1I(plane.pixels, plane.stride, plane.width, plane.height, axis);
}

// The middle is painted too, and later steps of Render overwrite it. The lowest byte of the color
// is red, so 0x0000FF gives a red border.
void PaintBorder(const Image& whole, uint32_t color, uint8_t alpha) {
  const YCbCr rgb{uint8_t(color), uint8_t(color >> 8), uint8_t(color >> 16)};
  const YCbCr values = whole.model == ColorModel::Rgb ? rgb : ToYCbCr(color, whole.matrix);
  for (int c = 0; c < Image::AlphaPlane; ++c) FillPlane(whole.planes[c], values[c]);
  FillPlane(whole.Alpha(), alpha);
}

// The mask has one byte for each pixel of the shown size, without gaps between rows. It hides: 255
// makes a pixel transparent, 0 leaves it alone, and 155 turns an alpha of 255 into 100.
void ApplyMask(const uint8_t* mask, const Plane& alpha) {
  for (int y = 0; y < alpha.height; ++y, mask += alpha.width) {
    uint8_t* __restrict row = alpha.Row(y);
    for (int x = 0, width = alpha.width; x < width; ++x) row[x] = DivideBy255((255 - mask[x]) * row[x]);
  }
}

} // namespace

bool ShowsNothing(const OverlayBuffer& buffer) {
  return !buffer.source.data || !buffer.alpha || !TargetSide(buffer.target.width, CropOf(buffer).width) ||
         !TargetHeight(buffer);
}

bool IsKeyed(const OverlayBuffer& buffer) { return HasKeyColor(buffer) && !HasOwnAlpha(buffer.source); }
int TargetWidth(const OverlayBuffer& buffer) { return int(TargetSide(buffer.target.width, CropOf(buffer).width)); }

Status CheckBuffer(const OverlayBuffer& buffer) {
  const OverlaySource& source = buffer.source;
  // This test must stay first. The helpers below look up the color space and use the result at
  // once, and for an unknown one there is none.
  if (!std::ranges::count(bufferColorSpaces, source.colorSpace))
    return Fail(status::NotSupported,
                "an overlay buffer is RGB of 24 or 32 bits, YUY2, YV12, I420 or YV24, not color space %08X",
                source.colorSpace);
  if (ShowsNothing(buffer)) return status::Success;
  const Rect crop = CropOf(buffer);
  const int64_t bothFrames = 2 * int64_t(FrameWidth(buffer));
  if (!SourceFits(source))
    return Fail(status::InvalidArgument, "%u x %u with a stride of %u is no frame of color space %08X", source.width,
                source.height, source.stride, source.colorSpace);
  const int64_t width = TargetSide(buffer.target.width, crop.width) + bothFrames,
                height = TargetHeight(buffer) + bothFrames;
  // The sums are made in 64 bits: an x of 4294967295 and a width of 2 would otherwise wrap to 1
  // and seem to fit. RejectCrop is only called for a crop that reaches outside.
  const bool fits =
      (uint64_t(crop.x) + crop.width <= source.width && uint64_t(crop.y) + crop.height <= source.height) ||
      RejectCrop(crop, source.width, source.height);
  if (!fits) return status::InvalidArgument;
  if (!FitsInObject(width, height))
    return Fail(status::InvalidArgument, "%lld x %lld, with the border, is too large for an overlay", width, height);
  // This limit is for the outline of a keyed buffer. A plain frame is bounded by the size of the
  // object instead.
  return SuccessIf(!IsKeyed(buffer) || IsInRange("the border width", buffer.border.width, 0, MaxOutlineWidth),
                   status::InvalidArgument);
}

void BufferPainter::Render(const OverlayBuffer& buffer, Layer* layer) {
  const int width = TargetWidth(buffer), height = int(TargetHeight(buffer));
  const int frame = int(FrameWidth(buffer));
  const uint8_t alpha = AsAlpha(buffer.alpha);
  const bool hasOwnAlpha = HasOwnAlpha(buffer.source);
  const bool staysRgb = IsPackedRgb(buffer.source.colorSpace) && !IsKeyed(buffer);

  layer->frames.resize(1);
  StoredImage& whole = layer->frames[0];
  // The matrix is that of the buffer, whatever size it is shown at.
  whole.Reserve(width + 2 * frame, height + 2 * frame, staysRgb ? ColorModel::Rgb : ColorModel::YCbCr,
                MatrixOfSize(buffer.source.width, buffer.source.height));
  if (frame) PaintBorder(whole, buffer.border.color, hasOwnAlpha ? Opaque : alpha);
  // This is a view on the middle of `whole`, so whatever is written to it already lies inside the
  // border.
  const Image image = whole.Part({frame, frame, width, height});
  Transfer(buffer, image);
  // Mirroring comes before the mask, which is therefore laid over the picture as it is shown and
  // not mirrored with it.
  if (buffer.target.width < 0) Mirror(image, PrimMirrorLeftRight);
  if (buffer.target.height < 0) Mirror(image, PrimMirrorTopBottom);

  SignedRect visible = image.Whole();
  if (IsKeyed(buffer))
    visible = keyer.Key(image, buffer.key, alpha, buffer.border);
  else if (hasOwnAlpha)
    ScaleAlpha(image.Alpha(), alpha);
  else
    FillPlane(image.Alpha(), alpha);
  if (buffer.mask) ApplyMask(buffer.mask, image.Alpha());
  // The keyer has returned its own box, and a constant alpha shows the full image. A mask or the
  // source's alpha can clear whole rows and columns, so the box is searched for again.
  if (buffer.mask || hasOwnAlpha) visible = BoxOfVisible(image.Alpha());

  // `visible` counts from the corner of `image`, which is the corner of `whole` only without a
  // frame.
  layer->box = frame ? whole.Whole() : visible;
  layer->border = frame;
  layer->hasRowOrderOfFrames = IsPackedRgb(buffer.source.colorSpace);
  layer->canBeMadeAgain = false;
}

void BufferPainter::Transfer(const OverlayBuffer& buffer, const Image& image) {
  const Rect wanted = CropOf(buffer);
  const SignedRect crop{int(wanted.x), int(wanted.y), int(wanted.width), int(wanted.height)};
  const Plane first = FirstPlane(buffer.source);
  if (IsPackedRgb(buffer.source.colorSpace))
    TransferRgb(first, buffer.source.colorSpace, crop, image);
  else if (buffer.source.colorSpace == color::Yuy2)
    TransferYuy2(first, crop, image);
  else
    TransferPlanar(first, buffer.source.colorSpace, crop, image);
}

// While it is scaled, the colors are multiplied by their alpha: those of transparent pixels mean nothing, and would
// make a dark seam.
void BufferPainter::TransferRgb(const Plane& frame, uint32_t colorSpace, const SignedRect& crop, const Image& image) {
  const int bytesPerPixel = int(FindColorSpace(colorSpace)->bytesPerPixel);
  const bool isBlueFirst = colorSpace == color::Bgr24 || colorSpace == color::Bgra32, hasAlpha = bytesPerPixel == 4;
  const PackedPixels pixels{frame.Row(crop.y) + crop.x * bytesPerPixel, frame.stride, bytesPerPixel, isBlueFirst};
  // These are the planes of `image` under another color model. For a keyed buffer they hold RGB
  // until ConvertColors changes them in place at the end.
  const Image rgb{ColorModel::Rgb, image.planes};
  if (crop.width == image.Width() && crop.height == image.Height()) {
    Split(pixels, rgb);
  } else {
    unscaled.Reserve(crop.width, crop.height, ColorModel::Rgb);
    Split(pixels, unscaled);
    if (hasAlpha) MultiplyByAlpha(unscaled);
    // The bytes of a pixel are also the number of its planes, so alpha is scaled only when the
    // source has it.
    for (int c = 0; c < bytesPerPixel; ++c) CopyOrScale(unscaled.planes[c], rgb.planes[c], scaler);
    if (hasAlpha) DivideByAlpha(rgb);
  }
  if (image.model != rgb.model) ConvertColors(rgb, image);
}

// `luma` is the part of the pixels under the chroma that is shown. What grows is brought to the size of the luma first,
// so that both are scaled alike, or colors would run over the edges.
void BufferPainter::TransferHalfChroma(const Plane& chroma, const SignedRect& luma, const Plane& to) {
  // Chroma with as many rows as the luma, as in YUY2, is doubled in width only.
  const int width = 2 * chroma.width, height = luma.height > chroma.height ? 2 * chroma.height : chroma.height;
  const bool isEnlarged = to.width >= luma.width && to.height >= luma.height;
  if (!isEnlarged || (to.width == width && to.height == height)) return CopyOrScale(chroma, to, chromaScaler);
  // For a crop of 100 x 100 shown at 150 x 150, chroma of 50 x 50 becomes 100 x 100 here and 150 x
  // 150 in the next step. That step has the sizes of the luma and can share the tables of
  // `scaler`, while this one has a scaler of its own so as not to displace them.
  const Plane doubled = chromaMemory.Reserve(width, height);
  CopyOrScale(chroma, doubled, chromaScaler);
  CopyOrScale(
      doubled.Part({luma.x, luma.y, std::min(luma.width, width - luma.x), std::min(luma.height, height - luma.y)}), to,
      scaler);
}

void BufferPainter::TransferPlanar(const Plane& luma, uint32_t colorSpace, const SignedRect& crop, const Image& image) {
  const int shift = colorSpace == color::Yv24 ? 0 : 1;
  const size_t lumaBytes = size_t(luma.stride) * luma.height;
  // In a tightly packed 5 x 5 frame the luma takes 25 bytes, and the two chroma planes of 2 x 2
  // begin at bytes 25 and 29.
  Plane cr{luma.pixels + lumaBytes, luma.stride >> shift, luma.width >> shift, luma.height >> shift};
  Plane cb = cr;
  // The planes of an odd size are rounded down, and nothing lies between them.
  cb.pixels += size_t(cr.stride) * cr.height;
  if (colorSpace == color::I420) std::swap(cb, cr);
  CopyOrScale(luma.Part(crop), image.planes[0], scaler);
  for (const auto& [from, to] : {std::pair(cb, image.planes[1]), {cr, image.planes[2]}}) {
    const Plane chroma = ChromaUnder(crop, from, shift, shift);
    if (shift)
      TransferHalfChroma(chroma, {0, 0, crop.width, crop.height}, to);
    else
      CopyOrScale(chroma, to, scaler);
  }
}

// Pairs of pixels are split as a whole, also where the crop begins or ends inside one.
void BufferPainter::TransferYuy2(const Plane& frame, const SignedRect& crop, const Image& image) {
  // A crop at x 3 of width 4 covers pixels 3 to 6, which lie in pairs 1 to 3: the first pair is 1
  // and there are 3 of them.
  const int firstPair = crop.x / 2;
  const int pairs = (crop.x + crop.width + 1) / 2 - firstPair;
  // Each row holds the luma, then Cb, then Cr, which is two samples and one and one for each pair.
  const Plane work = workMemory.Reserve(4 * pairs, crop.height);
  const Plane cb = work.Part({2 * pairs, 0, pairs, crop.height});
  const Plane cr = work.Part({3 * pairs, 0, pairs, crop.height});
  uint8_t* const planes[] = {work.pixels, cb.pixels, cr.pixels};
  const int strides[] = {work.stride, work.stride, work.stride};
  PrimYCbCr422_8uC2P3(frame.Row(crop.y) + 4 * firstPair, frame.stride, planes, strides, 2 * pairs, crop.height);
  // An odd x begins at the second pixel of the first pair, so one sample of luma is skipped.
  const SignedRect luma{crop.x % 2, 0, crop.width, crop.height};
  CopyOrScale(work.Part(luma), image.planes[0], scaler);
  TransferHalfChroma(cb, luma, image.planes[1]);
  TransferHalfChroma(cr, luma, image.planes[2]);
}

} // namespace orva::overlay

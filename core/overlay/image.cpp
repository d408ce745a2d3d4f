/*
 * Holds the planar images that overlays are made of, and moves pixels between packed and planar
 * form, RGB and YCbCr, and one matrix and another. A StoredImage owns one block for its four
 * planes, while an Image or a Plane only points into such memory. Conversions go by BT.601 in
 * short pieces of a row, with a change of matrix before or after where the image has another one.
 * Color conversions leave the alpha plane alone, which has its own functions.
 */
#include "core/overlay/image.h"

#include "primitives/prim.h"

#include <algorithm>
#include <new>

namespace orva::overlay {
namespace {

// A count of 0 is clear, which BoxOfVisible needs once its box touches the left or right edge.
bool IsClear(const uint8_t* bytes, int count) {
  uint8_t any = 0;
  for (int i = 0; i < count; ++i) any |= bytes[i];
  return !any;
}

void ChangeMatrix(const std::array<uint8_t*, 4>& from, const std::array<uint8_t*, 4>& to, int count,
                  const std::array<int16_t, 6>& weights) {
  const std::array strides{count, count, count}; // Strides don't matter for a single row.
  PrimChangeMatrix8uP3(from.data(), strides.data(), to.data(), strides.data(), count, 1, 1, 1, weights.data());
}

// The primitives convert only by BT.601, not in place, and not from planar RGB. So the pixels pass through small
// buffers.
constexpr int PixelsAtOnce = 1024;

// The same bytes serve as three planes of 1024 samples or as 1024 packed pixels of three bytes.
// The fourth pointer of Planes is null.
class RowBuffer {
 public:
  std::array<uint8_t*, 4> Planes() { return {bytes, bytes + PixelsAtOnce, bytes + 2 * PixelsAtOnce}; }
  uint8_t* Pixels() { return bytes; }

 private:
  uint8_t bytes[3 * PixelsAtOnce];
};

// A row of 2500 pixels is visited in parts of 1024, 1024 and 452, so that each fits a RowBuffer.
template <class Visit>
void ForEachRowPart(const Image& image, Visit visit) {
  for (int y = 0; y < image.Height(); ++y)
    for (int x = 0; x < image.Width(); x += PixelsAtOnce)
      visit(SignedRect{x, y, std::min(PixelsAtOnce, image.Width() - x), 1});
}

// This returns a part of a YCbCr image by BT.601.
class Bt601Rows {
 public:
  explicit Bt601Rows(const Image& image) : image(image), weights(ChangeWeights(image.matrix, Matrix::Bt601)) {}

  // The part must lie in one row. The result points either into the image itself or into the
  // buffer, so it is only for reading, and the next call may overwrite it.
  std::array<uint8_t*, 4> At(const SignedRect& part) {
    const std::array<uint8_t*, 4> rows = image.Part(part).Rows();
    if (image.matrix == Matrix::Bt601) return rows;
    ChangeMatrix(rows, buffer.Planes(), part.width, weights);
    return buffer.Planes();
  }

 private:
  const Image& image;
  const std::array<int16_t, 6> weights;
  RowBuffer buffer;
};

// Each part is packed into the buffer before its target is written, so both images may share their
// planes, as they do in BufferPainter::TransferRgb.
void RgbToYCbCr(const Image& from, const Image& to) {
  const std::array weights = ChangeWeights(Matrix::Bt601, to.matrix);
  RowBuffer buffer;
  ForEachRowPart(from, [&](const SignedRect& part) {
    const std::array<uint8_t*, 4> source = from.Part(part).Rows(), target = to.Part(part).Rows();
    PrimCopy8uP3C3(source.data(), from.Stride(), buffer.Pixels(), 3 * PixelsAtOnce, part.width, 1);
    PrimRgbToYCbCr8uC3P3(buffer.Pixels(), 3 * PixelsAtOnce, target.data(), to.Stride(), part.width, 1);
    if (to.matrix != Matrix::Bt601) ChangeMatrix(target, target, part.width, weights);
  });
}

void YCbCrToRgb(const Image& from, const Image& to) {
  Bt601Rows rows(from);
  RowBuffer buffer;
  ForEachRowPart(from, [&](const SignedRect& part) {
    PrimYCbCrToRgb8uP3(rows.At(part).data(), PixelsAtOnce, buffer.Planes().data(), PixelsAtOnce, part.width, 1);
    for (int c = 0; c < Image::AlphaPlane; ++c)
      std::copy_n(buffer.Planes()[c], part.width, to.planes[c].Part(part).pixels);
  });
}

void CopyColors(const Image& from, const Image& to) {
  // A matrix means nothing for RGB, so such samples are copied whatever the two images say.
  const bool hasOtherMatrix = from.model == ColorModel::YCbCr && from.matrix != to.matrix;
  const std::array weights = ChangeWeights(from.matrix, to.matrix);
  for (int y = 0; y < from.Height(); ++y)
    if (hasOtherMatrix)
      ChangeMatrix(from.Rows(y), to.Rows(y), from.Width(), weights);
    else
      for (int c = 0; c < Image::AlphaPlane; ++c) std::copy_n(from.planes[c].Row(y), from.Width(), to.planes[c].Row(y));
}

} // namespace

void CopyPlane(const Plane& from, const Plane& to) {
  PrimCopy8uC1(from.pixels, from.stride, to.pixels, to.stride, from.width, from.height);
}

void FillPlane(const Plane& plane, uint8_t value) {
  PrimSet8uC1(value, plane.pixels, plane.stride, plane.width, plane.height);
}

void ScaleAlpha(const Plane& alpha, uint8_t factor) {
  if (factor == Opaque) return;
  for (int y = 0; y < alpha.height; ++y)
    std::for_each_n(alpha.Row(y), alpha.width, [factor](uint8_t& value) { value = DivideBy255(value * factor); });
}

SignedRect BoxOfVisible(const Plane& alpha) {
  int top = 0, bottom = alpha.height;
  while (top < bottom && IsClear(alpha.Row(top), alpha.width)) ++top;
  while (top < bottom && IsClear(alpha.Row(bottom - 1), alpha.width)) --bottom;
  if (top == bottom) return {};

  int left = alpha.width, right = 0;
  for (int y = top; y < bottom; ++y) {
    const uint8_t* row = alpha.Row(y);
    // Only a sample left of the box so far can widen it, so the rest of the row is not searched.
    // The top row is known to hold something, which sets both sides at the first pass.
    if (!IsClear(row, left))
      for (left = 0; !row[left];) ++left;
    if (!IsClear(row + right, alpha.width - right))
      for (right = alpha.width; !row[right - 1];) --right;
  }
  return {left, top, right - left, bottom - top};
}

void AV_IMAGE_BUFFER_INFO::Free::operator()(uint8_t* pixels) const { PrimImageFree(pixels); }

// Memory only grows, and a smaller request gets the old stride. When it grows, the old contents
// are lost and planes handed out before are no longer valid. The old block is freed first, so the
// two never exist at once.
Plane AV_IMAGE_BUFFER_INFO::Reserve(int width, int height) {
  if (!pixels || width > stride || height > rows) {
    pixels.reset();
    pixels.reset(PrimImageMalloc8uC1(width, height, &stride));
    rows = height;
    if (!pixels) throw std::bad_alloc();
  }
  return {pixels.get(), stride, width, height};
}

std::array<uint8_t*, 4> Image::Rows(int y) const {
  return {planes[0].Row(y), planes[1].Row(y), planes[2].Row(y), planes[3].Row(y)};
}

Image Image::Part(const SignedRect& box) const {
  return {model, {planes[0].Part(box), planes[1].Part(box), planes[2].Part(box), planes[3].Part(box)}, matrix};
}

// The planes lie one below the other with one stride, at rows 0, height, 2 * height and 3 *
// height. Their samples are not cleared.
void StoredImage::Reserve(int width, int height, ColorModel newModel, Matrix newMatrix) {
  const Plane all = memory.Reserve(width, height * int(planes.size()));
  for (int i = 0; i < int(planes.size()); ++i) planes[i] = all.Part({0, i * height, width, height});
  model = newModel;
  matrix = newMatrix;
}

void Split(const PackedPixels& from, const Image& to) {
  std::array<uint8_t*, 4> planes = to.Rows();
  // Swapping the targets is enough to put red in the first plane for either byte order.
  if (from.isBlueFirst) std::swap(planes[0], planes[2]);
  const auto& split = from.bytesPerPixel == 4 ? PrimCopy8uC4P4 : PrimCopy8uC3P3;
  split(from.topRow, from.stride, planes.data(), to.Stride(), to.Width(), to.Height());
}

void MultiplyByAlpha(const Image& image) {
  for (int c = 0; c < Image::AlphaPlane; ++c)
    for (int y = 0; y < image.Height(); ++y) {
      uint8_t* __restrict color = image.planes[c].Row(y);
      const uint8_t* alpha = image.Alpha().Row(y);
      for (int x = 0, width = image.Width(); x < width; ++x) color[x] = DivideBy255(color[x] * alpha[x]);
    }
}

// Undoes MultiplyByAlpha after scaling. Halfway between an opaque 200 and a transparent pixel the
// color is 100 and the alpha 128, which gives 199 again, not a darkened 100.
void DivideByAlpha(const Image& image) {
  for (int c = 0; c < Image::AlphaPlane; ++c)
    for (int y = 0; y < image.Height(); ++y) {
      uint8_t* __restrict color = image.planes[c].Row(y);
      const uint8_t* alpha = image.Alpha().Row(y);
      // An alpha of 0 is taken as 1 to avoid dividing by zero. Rounding can leave a color above
      // its alpha, so the result is capped at 255.
      for (int x = 0, width = image.Width(); x < width; ++x)
        color[x] = uint8_t(std::min(color[x] * 255.0f / std::max<float>(alpha[x], 1) + 0.5f, 255.0f));
    }
}

// The alpha of `to` stays as it is, so a caller that needs it must bring it over separately.
void ConvertColors(const Image& from, const Image& to) {
  if (from.model == to.model)
    CopyColors(from, to);
  else if (to.model == ColorModel::YCbCr)
    RgbToYCbCr(from, to);
  else
    YCbCrToRgb(from, to);
}

void WriteBgra(const Image& image, const Plane& to) {
  Bt601Rows rows(image);
  ForEachRowPart(image, [&](const SignedRect& part) {
    uint8_t* __restrict pixels = to.Row(part.y) + 4 * part.x;
    const uint8_t* alpha = image.Alpha().Part(part).pixels;
    PrimYCbCrToBgr8uP3C4(rows.At(part).data(), PixelsAtOnce, pixels, to.stride, part.width, 1, 0);
    // The conversion has put a constant in every fourth byte, so the alpha must be written after
    // it.
    for (int x = 0; x < part.width; ++x) pixels[4 * x + 3] = alpha[x];
  });
}

} // namespace orva::overlay

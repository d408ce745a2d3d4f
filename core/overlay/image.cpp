#include "core/overlay/image.h"

#include "primitives/prim.h"

#include <algorithm>
#include <new>

namespace orva::overlay {
namespace {

bool IsClear(const uint8_t* bytes, int count) {
  uint8_t any = 0;
  for (int i = 0; i < count; ++i) any |= bytes[i];
  return !any;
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
    if (!IsClear(row, left))
      for (left = 0; !row[left];) ++left;
    if (!IsClear(row + right, alpha.width - right))
      for (right = alpha.width; !row[right - 1];) --right;
  }
  return {left, top, right - left, bottom - top};
}

void AV_IMAGE_BUFFER_INFO::Free::operator()(uint8_t* pixels) const { PrimImageFree(pixels); }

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
  return {model, {planes[0].Part(box), planes[1].Part(box), planes[2].Part(box), planes[3].Part(box)}};
}

void StoredImage::Reserve(int width, int height, ColorModel newModel) {
  const Plane all = memory.Reserve(width, height * int(planes.size()));
  for (int i = 0; i < int(planes.size()); ++i) planes[i] = all.Part({0, i * height, width, height});
  model = newModel;
}

void Split(const PackedPixels& from, const Image& to) {
  std::array<uint8_t*, 4> planes = to.Rows();
  if (from.isBlueFirst) std::swap(planes[0], planes[2]);
  const auto& split = from.bytesPerPixel == 4 ? PrimCopy8uC4P4 : PrimCopy8uC3P3;
  split(from.topRow, from.stride, planes.data(), to.Stride(), to.Width(), to.Height());
}

void ConvertColors(const Image& from, const Image& to, Matrix matrix) {
  // The primitives convert neither in place nor from planar RGB, so the pixels pass through a small buffer.
  constexpr int Stretch = 1024;
  uint8_t passage[3 * Stretch];
  uint8_t* const passagePlanes[] = {passage, passage + Stretch, passage + 2 * Stretch};
  const std::array weights = ChangeWeights(Matrix::Bt601, matrix);
  const std::array strides = {to.Stride(), to.Stride(), to.Stride()};
  for (int y = 0; y < from.Height(); ++y)
    for (int x = 0; x < from.Width(); x += Stretch) {
      const SignedRect part{x, y, std::min(Stretch, from.Width() - x), 1};
      const std::array<uint8_t*, 4> source = from.Part(part).Rows(), target = to.Part(part).Rows();
      if (from.model == to.model) {
        for (int c = 0; c < 3; ++c) std::copy_n(source[c], part.width, target[c]);
      } else if (to.model == ColorModel::YCbCr) {
        PrimCopy8uP3C3(source.data(), from.Stride(), passage, sizeof passage, part.width, 1);
        PrimRgbToYCbCr8uC3P3(passage, sizeof passage, target.data(), to.Stride(), part.width, 1);
        if (matrix != Matrix::Bt601)
          PrimChangeMatrix8uP3(target.data(), strides.data(), target.data(), strides.data(), part.width, 1, 1, 1,
                               weights.data());
      } else {
        PrimYCbCrToRgb8uP3(source.data(), from.Stride(), passagePlanes, Stretch, part.width, 1);
        for (int c = 0; c < 3; ++c) std::copy_n(passagePlanes[c], part.width, target[c]);
      }
    }
}

} // namespace orva::overlay

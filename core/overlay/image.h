// The overlay engine keeps all pixels in this form, as four planes of full size, whatever they came from.
#pragma once

#include "engine/api/matrix.h"
#include "engine/api/media_types.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace orva::overlay {

inline constexpr int Opaque = 255;

// Values beyond 255 are opaque too.
constexpr uint8_t AsAlpha(uint32_t value) { return uint8_t(value < Opaque ? value : Opaque); }

// An object may be as large as a frame of 8K, or as long and thin as a ticker.
constexpr bool FitsInObject(int64_t width, int64_t height) {
  constexpr int64_t MaxSide = 32767, MaxPixels = 8192 * 4320;
  return width <= MaxSide && height <= MaxSide && width * height <= MaxPixels;
}

// The quotient is rounded down. `product` is that of two bytes. The formula stays within 16 bits in vector code.
constexpr uint8_t DivideBy255(uint16_t product) { return uint8_t(uint16_t(uint32_t(product) * 0x8081 >> 16) >> 7); }

// A Plane is a view of bytes in rows.
struct Plane {
  uint8_t* pixels = nullptr;
  int stride = 0, width = 0, height = 0;

  uint8_t* Row(int y) const { return pixels + ptrdiff_t(y) * stride; }
  Plane Part(const SignedRect& box) const { return {Row(box.y) + box.x, stride, box.width, box.height}; }
};

void CopyPlane(const Plane& from, const Plane& to);
void FillPlane(const Plane& plane, uint8_t value);
void ScaleAlpha(const Plane& alpha, uint8_t factor); // This multiplies all bytes by factor / 255.
SignedRect BoxOfVisible(const Plane& alpha);         // The result is the box around all bytes that are not 0.

// This is the memory of a plane. It only grows, so steady overlays allocate nothing.
class AV_IMAGE_BUFFER_INFO {
 public:
  Plane Reserve(int width, int height); // The contents are undefined. This may throw std::bad_alloc.

 private:
  struct Free {
    void operator()(uint8_t* pixels) const;
  };
  std::unique_ptr<uint8_t, Free> pixels;
  int stride = 0, rows = 0;
};

enum class ColorModel { YCbCr, Rgb };

// An Image is a view of three color planes, in the order of the model's name, and an alpha plane. The colors are not
// multiplied by their alpha. All planes have the same size and stride.
struct Image {
  static constexpr int AlphaPlane = 3;

  ColorModel model = ColorModel::YCbCr;
  std::array<Plane, 4> planes;
  Matrix matrix = Matrix::Bt601; // of YCbCr

  int Width() const { return planes[0].width; }
  int Height() const { return planes[0].height; }
  int Stride() const { return planes[0].stride; }
  SignedRect Whole() const { return {0, 0, Width(), Height()}; }
  const Plane& Alpha() const { return planes[AlphaPlane]; }
  std::array<uint8_t*, 4> Rows(int y = 0) const;
  Image Part(const SignedRect& box) const;
};

// A StoredImage owns its planes.
class StoredImage : public Image {
 public:
  // This follows the rules of AV_IMAGE_BUFFER_INFO::Reserve.
  void Reserve(int width, int height, ColorModel model, Matrix matrix = Matrix::Bt601);

 private:
  AV_IMAGE_BUFFER_INFO memory;
};

struct PackedPixels {
  const uint8_t* topRow;
  int stride; // negative when the rows are stored bottom-up
  int bytesPerPixel;
  bool isBlueFirst;
};

// `to` is an RGB image of the same size. Pixels of three bytes leave its alpha plane as it is.
void Split(const PackedPixels& from, const Image& to);

// The colors of an image that is scaled or blended are multiplied by their alpha for that time.
void MultiplyByAlpha(const Image& image);
void DivideByAlpha(const Image& image);

// This converts the colors of one image to the color model and the matrix of another of the same size, which may have
// the same planes.
void ConvertColors(const Image& from, const Image& to);

// This makes bytes B, G, R, A of a YCbCr image.
void WriteBgra(const Image& image, const Plane& to);

// A Layer is what an object shows: one image, or the frames of an animation.
struct Layer {
  std::vector<StoredImage> frames; // A frame without pixels shows nothing.
  uint32_t speed = 1;              // number of blends for which a frame is shown
  bool loops = true;
  SignedRect box; // part of each frame that is drawn
  int border = 0; // The frames reach this far beyond the object's position, to the left and to the top.
  // The first row of a host's RGB buffer is the bottom one in RGB frames, as in the frames into which it is blended.
  bool hasRowOrderOfFrames = false;
  bool canBeMadeAgain = false; // The object knows what it was made from.
};

} // namespace orva::overlay

// The form in which the overlay engine keeps pixels: four planes of full size, whatever they came from.
#pragma once

#include "companions/engine/media_types.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace orva::overlay {

inline constexpr int Opaque = 255;

// What a host gives beyond 255 is opaque too.
constexpr uint8_t AsAlpha(uint32_t value) { return uint8_t(value < Opaque ? value : Opaque); }

// An object may be as large as a frame of 8K, or as long and thin as a ticker.
constexpr bool FitsInObject(int64_t width, int64_t height) {
  constexpr int64_t MaxSide = 32767, MaxPixels = 8192 * 4320;
  return width <= MaxSide && height <= MaxSide && width * height <= MaxPixels;
}

// Rounded down, for products of two bytes; in a form that stays within 16 bits in vector code.
constexpr uint8_t DivideBy255(uint16_t product) { return uint8_t(uint16_t(uint32_t(product) * 0x8081 >> 16) >> 7); }

// A view of bytes in rows.
struct Plane {
  uint8_t* pixels = nullptr;
  int stride = 0, width = 0, height = 0;

  uint8_t* Row(int y) const { return pixels + ptrdiff_t(y) * stride; }
  Plane Part(const SignedRect& box) const { return {Row(box.y) + box.x, stride, box.width, box.height}; }
};

void CopyPlane(const Plane& from, const Plane& to);
void FillPlane(const Plane& plane, uint8_t value);
void ScaleAlpha(const Plane& alpha, uint8_t factor); // by factor / 255
SignedRect BoxOfVisible(const Plane& alpha);         // around all bytes that are not 0

// The memory of a plane. It only grows, so steady overlays allocate nothing.
class AV_IMAGE_BUFFER_INFO {
 public:
  Plane Reserve(int width, int height); // contents are undefined; throws std::bad_alloc

 private:
  struct Free {
    void operator()(uint8_t* pixels) const;
  };
  std::unique_ptr<uint8_t, Free> pixels;
  int stride = 0, rows = 0;
};

enum class ColorModel { YCbCr, Rgb };

// A view of three color planes, in the order of the model's name, and an alpha plane that they are not multiplied by.
// All have the same size and stride.
struct Image {
  static constexpr int AlphaPlane = 3;

  ColorModel model = ColorModel::YCbCr;
  std::array<Plane, 4> planes;

  int Width() const { return planes[0].width; }
  int Height() const { return planes[0].height; }
  int Stride() const { return planes[0].stride; }
  SignedRect Whole() const { return {0, 0, Width(), Height()}; }
  const Plane& Alpha() const { return planes[AlphaPlane]; }
  std::array<uint8_t*, 4> Rows(int y = 0) const;
  Image Part(const SignedRect& box) const;
};

// An image that owns its planes.
class StoredImage : public Image {
 public:
  void Reserve(int width, int height, ColorModel model); // as AV_IMAGE_BUFFER_INFO::Reserve

 private:
  AV_IMAGE_BUFFER_INFO memory;
};

struct PackedPixels {
  const uint8_t* topRow;
  int stride; // negative when the rows are stored bottom-up
  int bytesPerPixel;
  bool isBlueFirst;
};

// Into an RGB image of their size. Pixels of three bytes leave its alpha plane as it is.
void Split(const PackedPixels& from, const Image& to);

// Writes the colors of one image into another of the same size, which may be the same planes, in that one's model.
void ConvertColors(const Image& from, const Image& to);

// What an object shows: one image, or the frames of an animation.
struct Layer {
  std::vector<StoredImage> frames; // one without pixels shows nothing
  uint32_t speed = 1;              // blends a frame
  bool loops = true;
  SignedRect box; // the part of each frame that is drawn
  int border = 0; // so far the frames reach beyond the object's position, to the left and to the top
  // A host's RGB buffer lies like the frames it is blended into: its first row is the bottom one in RGB frames.
  bool liesLikeFrame = false;
};

} // namespace orva::overlay

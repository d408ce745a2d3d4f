// A Keyer makes pixels of a color transparent. It keeps its tables and work planes from one image to the next. Only one
// thread may use it at a time.
#pragma once

#include "companions/matting/matting.h"
#include "core/overlay/matte.h"
#include "core/overlay/requests.h"

namespace orva::overlay {

// Apart from outlines, the keying of a pixel depends on nothing that is farther away than this.
inline constexpr int KeyingReach = 6;

enum class KeyKind { Green, Blue, Other };
KeyKind KindOfKey(uint32_t color);

using YCbCr = std::array<uint8_t, 3>;
YCbCr ToYCbCr(uint32_t color, Matrix matrix); // `color` is 0x00BBGGRR.

class Keyer {
 public:
  // This writes the alpha plane of a YCbCr image and cleans its colors. `alpha` is that of the subject. The result is
  // the box to which the object is cut.
  SignedRect Key(const Image& image, const ChromaKey& key, uint8_t alpha, const OverlayBorder& outline);

 private:
  void KeyWithMatting(const Image& image, const ChromaKey& key, uint8_t alpha);
  SignedRect KeyWithMatte(const Image& image, const ChromaKey& key, uint8_t alpha, const OverlayBorder& outline);
  void DrawOutline(const Image& image, const Plane& hardAlpha, uint32_t cleanUpLevel, const OverlayBorder& outline);
  const matte_t& MatteFor(const ChromaKey& key, Matrix matrix);

  struct MatteSettings {
    KeyKind kind;
    Matrix matrix;
    int threshold, spillThreshold;
    bool operator==(const MatteSettings&) const = default;
  };
  MatteSettings matteSettings{};
  std::unique_ptr<matte_t> matte;
  // It is made when the configuration value KY is first found set, and used from then on.
  std::unique_ptr<OpMatting> matting;
  AV_IMAGE_BUFFER_INFO hardAlphaMemory, dilatedMemory, marginMemory;
  StoredImage outlineRow;
};

} // namespace orva::overlay

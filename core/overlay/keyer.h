// Keying by color. A keyer keeps its tables and work planes from one image to the next; one thread at a time.
#pragma once

#include "companions/matting/matting.h"
#include "core/overlay/matte.h"
#include "core/overlay/requests.h"

namespace orva::overlay {

// The keying of a pixel depends on nothing that is farther away, outlines aside.
inline constexpr int KeyingReach = 6;

enum class KeyKind { Green, Blue, Other };
KeyKind KindOfKey(uint32_t color);

using YCbCr = std::array<uint8_t, 3>;
YCbCr ToYCbCr(uint32_t color); // of 0x00BBGGRR

class Keyer {
 public:
  // Writes the alpha plane of a YCbCr image and cleans its colors; `alpha` is that of the subject. Returns the box
  // that the object is cut to.
  SignedRect Key(const Image& image, const ChromaKey& key, uint8_t alpha, const OverlayBorder& outline);

 private:
  void KeyWithMatting(const Image& image, const ChromaKey& key, uint8_t alpha);
  SignedRect KeyWithMatte(const Image& image, const ChromaKey& key, uint8_t alpha, const OverlayBorder& outline);
  void DrawOutline(const Image& image, const Plane& hardAlpha, uint32_t cleanUpLevel, const OverlayBorder& outline);
  const matte_t& MatteFor(const ChromaKey& key);

  struct MatteSettings {
    KeyKind kind;
    int threshold, spillThreshold;
    bool operator==(const MatteSettings&) const = default;
  };
  MatteSettings matteSettings{};
  std::unique_ptr<matte_t> matte;
  std::unique_ptr<OpMatting> matting; // made while configuration value KY is set, and used from then on
  AV_IMAGE_BUFFER_INFO hardAlphaMemory, dilatedMemory;
  StoredImage outlineRow;
};

} // namespace orva::overlay

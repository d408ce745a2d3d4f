// Keys a screen of any color out softly. Only hue and saturation of a pixel count, so a screen may be lit
// unevenly, and hair, glass and motion blur come out half transparent. Only one thread at a time may use an object.
#pragma once

#include <cstdint>
#include <vector>

namespace orva {

class OpMatting {
 public:
  // The "keyness" of a pixel is how far its chroma reaches in the direction of the key's, less what it lies to the
  // side: it is 200 for the key color, and 0 for gray and for hues that are `angle` away.
  struct Settings {
    int keyY, keyCb, keyCr;
    int angle;     // degrees, 1..90
    int softness;  // passes of smoothing over the alpha; each reaches one pixel
    int clearFrom; // the keyness from which a pixel is transparent
    int spill;     // how much of the keyness is taken out of opaque pixels, in 128ths
    int solidUpTo; // the keyness up to which a pixel is opaque

    bool operator==(const Settings&) const = default;
  };

  // This costs nothing when the settings are those of the last call.
  void createByYUV(const Settings& settings);

  // Writes the alpha of a planar 4:4:4 image and takes the key's color out of what stays visible.
  void ckYUV444_alpha(uint8_t* y, uint8_t* cb, uint8_t* cr, uint8_t* alpha, int stride, int width, int height);

 private:
  struct KeyedColor {
    uint8_t alpha, lumaLoss, cb, cr;
  };
  KeyedColor KeyOut(int cb, int cr) const;
  void Soften(uint8_t* alpha, int stride, int width, int height);

  Settings settings{};
  double sidePenalty = 0;              // what the angle makes of the distance to the side
  std::vector<KeyedColor> keyedColors; // for every pair of Cb and Cr
  std::vector<uint8_t> unsoftened;
};

} // namespace orva

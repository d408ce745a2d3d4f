// Reads image files: BMP, JPEG, PNG and TIFF, and the frames of an animated GIF. A file is outside input: only regular
// files of bounded length are read, and sizes are checked in the header before anything is decoded. Every function may
// be called on any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

struct FIBITMAP;

namespace orva::images {

inline constexpr uint32_t MaxSide = 32768;
inline constexpr uint64_t MaxPixels = 64 << 20;
inline constexpr size_t MaxFileBytes = 256 << 20;

// Returns the last of ".BMP", ".JPG", ".PNG", ".TIF", ".GIF" and ".INI" that stands anywhere in the name, in any letter
// case, or an empty text: "scan.gif.png" has ".PNG", and so has "scan.png.new".
std::string_view ExtensionOf(std::string_view fileName);
bool IsStillName(std::string_view fileName); // by its extension: one of the first four

enum class Result {
  Loaded,
  Unreadable,      // missing, no regular file, cut short or damaged
  TooLarge,        // beyond the limits above
  UnsupportedDepth // a BMP file of neither 24 nor 32 bits a pixel; one of the rarer kinds of TIFF
};

// A pixel has the bytes B, G, R and, with 32 bits, an alpha that the colors are not multiplied by. The bottom row comes
// first.
class Bitmap {
 public:
  Bitmap() = default;
  explicit Bitmap(FIBITMAP* owned) : bitmap(owned) {}

  explicit operator bool() const { return bitmap != nullptr; }
  uint32_t Width() const;
  uint32_t Height() const;
  uint32_t BitsPerPixel() const;
  uint32_t Pitch() const; // bytes a row, a multiple of 4
  uint8_t* Bits() const;
  uint8_t* RowFromTop(uint32_t row) const { return Bits() + size_t(Height() - 1 - row) * Pitch(); }
  bool WasTurned() const; // to be upright; see Load
  FIBITMAP* Handle() const { return bitmap.get(); }

  // Scales with a bicubic filter; the color of transparent pixels does not bleed into visible ones. Throws
  // std::bad_alloc.
  Bitmap Scaled(uint32_t width, uint32_t height) const;

 private:
  struct Unload {
    void operator()(FIBITMAP* bitmap) const;
  };
  std::unique_ptr<FIBITMAP, Unload> bitmap;
};

// Takes a still of any of the four formats, whatever its name says. A palette, gray and 16 bits a sample become 24 bits
// a pixel, or 32 where the file has transparency. The image is upright: a phone stores its photos as the sensor saw
// them, and says beside the pixels how they are to be shown.
Result Load(const std::string& fileName, Bitmap* image);

// Hands each frame of a GIF to `take` as a viewer shows it: 32 bits, laid over the frames before it, transparent where
// none has drawn. `take` also learns how many frames there are, and ends the reading by returning anything but Loaded.
Result LoadGif(const std::string& fileName, const std::function<Result(const Bitmap& frame, size_t frameCount)>& take);

} // namespace orva::images

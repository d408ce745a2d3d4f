// Reads image files: BMP, JPEG, PNG and TIFF, and the frames of an animated GIF. A file is outside input: only regular
// files of bounded length are read, and sizes are checked in the header before anything is decoded. Every function may
// be called on any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

struct FIBITMAP;

namespace orva::images {

inline constexpr uint32_t MaxSide = 32768;
inline constexpr uint64_t MaxPixels = 64 << 20;
inline constexpr size_t MaxFileBytes = 256 << 20;

enum class Format { Bmp, Jpeg, Png, Tiff };

// Returns the last of ".BMP", ".JPG", ".PNG", ".TIF", ".GIF" and ".INI" that stands anywhere in the name, in any letter
// case, or an empty text: "scan.jpg.png" is a PNG file, and so is "scan.png.new".
std::string_view ExtensionOf(std::string_view fileName);
std::optional<Format> FormatOfName(std::string_view fileName); // by its extension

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

// A phone stores its photos as the sensor saw them, and says beside the pixels how they are to be shown.
enum class Orientation { AsStored, Upright };

// A palette, gray and 16 bits a sample become 24 bits a pixel, or 32 where the file has transparency.
Result Load(const std::string& fileName, Format format, Bitmap* image, Orientation orientation = Orientation::AsStored);

// Hands each frame of a GIF to `take` as a viewer shows it: 32 bits, laid over the frames before it, transparent where
// none has drawn. `take` also learns how many frames there are, and ends the reading by returning anything but Loaded.
Result LoadGif(const std::string& fileName, const std::function<Result(const Bitmap& frame, size_t frameCount)>& take);

} // namespace orva::images

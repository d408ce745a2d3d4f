/*
 * Paints synthetic pictures for the overlay tests and judges what blending makes of them. Painters
 * give a color for a pixel position, frames and RGBA images are filled from them, and a result is
 * examined by its extent, at single pixels or against a stored PNG. FreeImage counts rows from the
 * bottom while the frames here start at the top, so both loading and saving flip the rows.
 */
#include "tests/core/overlay/canvas.h"
#include "tests/support/paths.h"

#include <FreeImage.h>
#include <algorithm>
#include <cmath>
#include <filesystem>

namespace orva::test {
namespace {

using Bitmap = std::unique_ptr<FIBITMAP, decltype(&FreeImage_Unload)>;

Color Mix(Color a, Color b, double share) {
  // Clamping lets callers pass a plain distance as the share. Adding 0.5 before the cut to int
  // rounds to the nearest value.
  const auto mix = [&](int from, int to) { return int(std::lerp(from, to, std::clamp(share, 0.0, 1.0)) + 0.5); };
  return {mix(a.red, b.red), mix(a.green, b.green), mix(a.blue, b.blue)};
}

RgbFrame LoadPng(const std::string& path) {
  const Bitmap file(FreeImage_Load(FIF_PNG, path.c_str()), FreeImage_Unload);
  // A file that can't be loaded gives an empty frame, which LooksLike then meets as a difference
  // in size.
  if (!file) return {};
  RgbFrame image{int(FreeImage_GetWidth(file.get())), int(FreeImage_GetHeight(file.get())), {}};
  for (int y = image.height - 1; y >= 0; --y)
    for (int x = 0; x < image.width; ++x) {
      RGBQUAD pixel{};
      FreeImage_GetPixelColor(file.get(), x, y, &pixel);
      image.pixels.insert(image.pixels.end(), {pixel.rgbRed, pixel.rgbGreen, pixel.rgbBlue});
    }
  return image;
}

// Both frames must have the same size, because the width of a also indexes b.
int WorstPatch(const RgbFrame& a, const RgbFrame& b) {
  constexpr int Side = 4;
  int worst = 0;
  for (int top = 0; top + Side <= a.height; top += Side)
    for (int left = 0; left + Side <= a.width; left += Side)
      for (int channel = 0; channel < 3; ++channel) {
        int sum = 0;
        for (int i = 0; i < Side * Side; ++i) {
          const size_t at = (size_t(top + i / Side) * a.width + left + i % Side) * 3 + channel;
          // The differences keep their sign, so noise around the right value cancels within a
          // patch while a shift of the whole patch adds up.
          sum += a.pixels[at] - b.pixels[at];
        }
        // The division drops the remainder: a sum of 111 counts as 6 and passes a tolerance of 6,
        // while 112 counts as 7.
        worst = std::max(worst, std::abs(sum) / (Side * Side));
      }
  return worst;
}

} // namespace

Color Landscape(int x, int y) { return {60 + x / 3 % 160, 90 + y / 2 % 120, 190 - (x + y) / 4 % 160}; }

Painter Studio(Color screen) {
  return [screen](int x, int y) {
    // These are depths in pixels: positive inside the shape, 0 on its edge, negative outside.
    const double inHead = 26 - std::hypot(x - 80, (y - 46) * 0.85), inBody = 44 - std::hypot((x - 80) * 0.9, y - 118);
    const double inside = std::max(inHead, inBody);
    const Color subject = inHead > inBody ? Color{224, 172, 140} : Color{150, 60, 50};
    const Color litUnevenly = Mix(screen, Black, x / 500.0);
    // The subject's share goes from 0 at 2 pixels outside the edge to 1 at 2 pixels inside. The
    // screen's cast is 15% on the edge and ends 9 pixels inside, where 9 / 60 reaches 0.15.
    return Mix(litUnevenly, Mix(subject, screen, 0.15 - inside / 60), inside / 4 + 0.5);
  };
}

Extent ExtentOf(const RgbFrame& image, Color background) {
  int left = image.width, top = image.height, right = 0, bottom = 0;
  for (int y = 0; y < image.height; ++y)
    for (int x = 0; x < image.width; ++x) {
      if (IsNear(image.At(x, y), background, 4)) continue;
      left = std::min(left, x);
      right = std::max(right, x + 1);
      top = std::min(top, y);
      bottom = y + 1;
    }
  // A pixel that counts makes right at least 1, so 0 means that none was found.
  return right ? Extent{left, top, right - left, bottom - top} : Extent{};
}

testing::AssertionResult Shows(const RgbFrame& image, int x, int y, Color color, int tolerance) {
  const Color found = image.At(x, y);
  if (IsNear(found, color, tolerance)) return testing::AssertionSuccess();
  return testing::AssertionFailure() << "at " << x << "," << y << ": " << found.red << " " << found.green << " "
                                     << found.blue << " for " << color.red << " " << color.green << " " << color.blue;
}

testing::AssertionResult LooksLike(const RgbFrame& image, const std::string& name, int tolerance) {
  const RgbFrame stored = LoadPng(SourcePath("tests/core/overlay/images/" + name + ".png"));
  const bool hasSize = stored.width == image.width && stored.height == image.height;
  // 255 is the largest difference a channel can have, so a wrong size fails with every smaller
  // tolerance.
  const int difference = hasSize ? WorstPatch(image, stored) : 255;
  if (difference <= tolerance) return testing::AssertionSuccess();
  const RgbaImage failed(image.width, image.height, [&](int x, int y) { return image.At(x, y); });
  return testing::AssertionFailure() << "differs by " << difference << ", see "
                                     << failed.Save(std::filesystem::temp_directory_path() / (name + ".png"), 24);
}

RgbaImage::RgbaImage(int width, int height, const Painter& painter, const std::function<int(int, int)>& alphaAt)
    : width(width), height(height), bytes(PaintFrame(color::Rgba32, width, height, painter, true)) {
  for (int i = 0; alphaAt && i < width * height; ++i) bytes[4 * i + 3] = uint8_t(alphaAt(i % width, i / width));
}

std::string RgbaImage::Save(const std::string& path, int bitsPerPixel) const {
  const Bitmap file(FreeImage_Allocate(width, height, bitsPerPixel), FreeImage_Unload);
  for (int i = 0; i < width * height; ++i) {
    // RGBQUAD starts with blue, hence the swapped indexes.
    RGBQUAD pixel{bytes[4 * i + 2], bytes[4 * i + 1], bytes[4 * i], bytes[4 * i + 3]};
    FreeImage_SetPixelColor(file.get(), i % width, height - 1 - i / width, &pixel);
  }
  EXPECT_TRUE(FreeImage_Save(FreeImage_GetFIFFromFilename(path.c_str()), file.get(), path.c_str())) << path;
  return path;
}

RgbaImage Logo(int side) {
  const auto radius = [side](int x, int y) {
    return std::hypot(x + 0.5 - side / 2.0, y + 0.5 - side / 2.0) * 2 / side;
  };
  const auto alpha = [&](int x, int y) {
    // Outside the circle the ring is opaque up to a radius of 0.875, where (1 - 0.875) * 8 is 1,
    // and fades to nothing at 1.
    return radius(x, y) < 0.6 ? 128 : int(255 * std::clamp((1 - radius(x, y)) * 8, 0.0, 1.0));
  };
  // Transparent pixels are black, as most programs write them.
  const auto color = [&](int x, int y) {
    return !alpha(x, y) ? Black : radius(x, y) < 0.6 ? Blue : Color{255, 150, 0};
  };
  return {side, side, color, alpha};
}

} // namespace orva::test

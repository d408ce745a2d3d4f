// This tests buffer objects without a key.
#include "include/orva/overlay.h"
#include "tests/core/overlay/canvas.h"

#include <climits>

namespace orva::test {
namespace {

constexpr uint32_t colorSpaces[] = {color::Yuy2,  color::Yv12,  color::I420,   color::Yv24,
                                    color::Rgb24, color::Bgr24, color::Rgba32, color::Bgra32};

// The image has 40 x 32 pixels.
Color Quarters(int x, int y) { return y < 16 ? (x < 20 ? Red : Green) : (x < 20 ? Blue : White); }

// Each call uses a new overlay and a frame of 96 x 80. YV24 is the default because it has chroma
// for every pixel, so edges are exact there.
RgbFrame Show(const OverlayBuffer& buffer, uint32_t frameColorSpace = color::Yv24) {
  CAVAlphaBlender overlay;
  EXPECT_EQ(overlay.SetBuffer(0, buffer, {}), 0u);
  return Blend(overlay, {frameColorSpace, 96, 80});
}

TEST(OverlayBuffer, EveryColorSpaceIsCroppedScaledAndMirrored) {
  // A size of 0 means that of the crop or, without one, of the source, and a negative size
  // mirrors. For 20, -16 the picture stands on its head at 20 x 16, with blue at the top left and
  // green at the bottom right. A crop without height counts as no crop.
  const struct {
    int width, height;
    Rect crop;
    int seenWidth, seenHeight;
    Color topLeft, bottomRight;
  } cases[] = {{0, 0, {}, 40, 32, Red, White},
               {83, 71, {}, 83, 71, Red, White},
               {20, -16, {}, 20, 16, Blue, Green},
               {-41, 0, {}, 41, 32, Green, Blue},
               {-40, -32, {}, 40, 32, White, Red},
               {0, 0, {23, 3, 15, 27}, 15, 27, Green, White},
               {30, 30, {3, 19, 33, 9}, 30, 30, Blue, White},
               {0, 0, {39, 0, 1, 1}, 1, 1, Green, Green},
               {0, 0, {9, 9, 5, 0}, 40, 32, Red, White}};
  for (uint32_t colorSpace : colorSpaces) {
    // The rows are painted 48 pixels wide while the source claims 40, so the stride has to be
    // followed or the picture would slant.
    const std::vector<uint8_t> padded = PaintFrame(colorSpace, 48, 32, Quarters, true);
    const OverlaySource source{colorSpace, padded.data(), 40, 32, 48 * FindColorSpace(colorSpace)->bytesPerPixel};
    for (const auto& c : cases) {
      SCOPED_TRACE(FindColorSpace(colorSpace)->name + (" case " + std::to_string(&c - cases)));
      const RgbFrame shown = Show({{5, 3, c.width, c.height}, source, c.crop});
      ASSERT_EQ(ExtentOf(shown), (Extent{5, 3, c.seenWidth, c.seenHeight}));
      EXPECT_TRUE(Shows(shown, 5, 3, c.topLeft));
      // The last pixel lies at 5 + width - 1 and 3 + height - 1, which gives the 4 and the 2.
      EXPECT_TRUE(Shows(shown, 4 + c.seenWidth, 2 + c.seenHeight, c.bottomRight));
    }
  }
}

// Frames of HD have another matrix than smaller ones.
TEST(OverlayBuffer, ColorsAreRightBetweenSizes) {
  constexpr Color Orange{230, 120, 30}, Violet{120, 40, 200};
  for (uint32_t colorSpace : colorSpaces)
    for (const auto& [sourceWidth, frameWidth] : {std::pair{32, 1280}, {1280, 32}, {1280, 1280}}) {
      SCOPED_TRACE(FindColorSpace(colorSpace)->name + (" " + std::to_string(sourceWidth)) + " on " +
                   std::to_string(frameWidth));
      const Canvas source(colorSpace, sourceWidth, 16, Plain(Orange));
      CAVAlphaBlender overlay;
      // Object 0 has no key and object 1, lower in the frame, has one that is far from orange.
      // Nothing is cut out, but the colors must be right with a key as well.
      for (const uint32_t key : {ORVA_KEY_NONE, 0xFFFF00u})
        EXPECT_EQ(overlay.SetBuffer(key != ORVA_KEY_NONE,
                                    {.target = {4, key == ORVA_KEY_NONE ? 4 : 18, 20, 8},
                                     .source = source.Source(),
                                     .border = {0xC82878, 3},
                                     .key = {key, 100}},
                                    {}),
                  status::Success);
      for (uint32_t frameColorSpace : {color::Yv24, color::Bgr24}) {
        const RgbFrame shown = Blend(overlay, {frameColorSpace, frameWidth, 32});
        // The points lie in object 0, in its border and in object 1. The border value 0xC82878 has
        // red in its lowest byte: 0x78, 0x28, 0xC8 is 120, 40, 200, which is the violet.
        EXPECT_TRUE(Shows(shown, 14, 8, Orange) && Shows(shown, 2, 8, Violet) && Shows(shown, 14, 22, Orange));
      }
    }
}

TEST(OverlayBuffer, AFewPixelsBecomeAGradientOfAnyShape) {
  for (uint32_t colorSpace : colorSpaces) {
    SCOPED_TRACE(FindColorSpace(colorSpace)->name);
    const Canvas sides(colorSpace, 2, 2, [](int x, int) { return x ? White : Black; });
    // Column 30 is the exact middle of 61, so black and white meet there in equal parts and give
    // 128.
    EXPECT_TRUE(Shows(Show({.target = {0, 0, 61, 40}, .source = sides.Source()}), 30, 20, {128, 128, 128}));
    // The width shrinks 375 times while the height grows 100 times, so one direction must not
    // decide how the other is scaled.
    const Canvas line(colorSpace, 3000, 4, Plain(Red));
    EXPECT_TRUE(Shows(Show({.target = {0, 0, 8, 400}, .source = line.Source()}), 4, 32, Red));
  }
}

TEST(OverlayBuffer, ThinLinesStayWhenItShrinks) {
  constexpr int Side = 128;
  // One pixel in eight is white, in every fourth column and every second row, so the mean must be
  // 255 / 8, about 32, at any size.
  const Painter lines = [](int x, int y) { return x % 4 == 1 && y % 2 ? White : Black; };
  for (uint32_t colorSpace : colorSpaces) {
    const Canvas source(colorSpace, Side, Side, lines);
    for (const auto& [width, height] : {std::pair{Side / 4, Side / 2}, {Side / 8, Side + 22}, {Side / 4, Side / 4}}) {
      const RgbFrame shown = Show({.target = {0, 0, width, height}, .source = source.Source()});
      int sum = 0;
      for (int x = 0; x < width; ++x) {
        // The widths divide 128 into whole groups of 4 or 8 columns. Each result column then
        // covers the same share of white and all must look alike. Picking single pixels would lose
        // the lines or make them too bright.
        EXPECT_NEAR(shown.At(x, 20).red, shown.At(0, 20).red, 8) << FindColorSpace(colorSpace)->name << " at " << x;
        sum += shown.At(x, 20).red + shown.At(x, 21).red;
      }
      // Two rows were added up for each column, hence the division by 2 and by the width. Taking
      // rows 20 and 21 together evens out the lines where the height does not shrink.
      EXPECT_NEAR(sum / 2 / width, 32, 8) << FindColorSpace(colorSpace)->name;
    }
  }
}

TEST(OverlayBuffer, TransparentPixelsLeaveNoSeamWhereItIsScaled) {
  // The transparent pixels are black on purpose. If scaling mixed colors without regard to alpha,
  // the black would darken the edge below the gray of the frame, and 126 leaves room only for
  // rounding.
  const RgbaImage source(
      32, 32, [](int x, int) { return x < 15 ? White : Black; }, [](int x, int) { return x < 15 ? 255 : 0; });
  for (const int side : {10, 24, 71}) {
    const RgbFrame shown = Show({.target = {0, 0, side, side}, .source = source.Source()});
    for (int x = 0; x < side; ++x) EXPECT_GE(shown.At(x, 5).red, 126) << side << " at " << x;
  }
}

TEST(OverlayBuffer, AnOddFrameEndsWithItsRoundedChromaPlanes) {
  // Half of 41 x 31 is rounded down to 20 x 15, so each chroma plane has 300 bytes, and the frame
  // 1271 + 600 = 1871.
  constexpr uint32_t width = 41, height = 31, chromaBytes = (width / 2) * (height / 2);
  constexpr uint8_t behindTheFrame = 255;
  std::vector<uint8_t> gray(width * height + 2 * chromaBytes, 128);
  // Bytes of 255 follow the frame. If the planes were rounded up, they would be read as chroma and
  // tint the last pixel.
  gray.resize(gray.size() + width, behindTheFrame);
  for (const uint32_t colorSpace : {color::Yv12, color::I420}) {
    const RgbFrame shown = Show({{}, {colorSpace, gray.data(), width, height}});
    // A luma of 128 in the range from 16 to 235 is (128 - 16) x 255 / 219, or 130 in RGB.
    EXPECT_TRUE(Shows(shown, width - 1, height - 1, {130, 130, 130})) << colorSpace;
  }
}

TEST(OverlayBuffer, AFrameOfOneSourceIsUprightOnAnotherOfItsKind) {
  const Canvas yuv(color::Yuy2, 40, 32, Quarters), rgb(color::Bgr24, 40, 32, Quarters);
  // Blue at this point would mean that the picture stands on its head, since blue is the quarter
  // below red.
  EXPECT_TRUE(Shows(Show({{}, yuv.Source()}, color::Yv12), 2, 2, Red));
  EXPECT_TRUE(Shows(Show({{}, yuv.Source()}, color::Bgra32), 2, 2, Red));
  EXPECT_TRUE(Shows(Show({{}, rgb.Source()}, color::Bgra32), 2, 2, Red));
}

TEST(OverlayBuffer, ABorderLiesAroundTheTargetAndSharesItsAlpha) {
  for (uint32_t colorSpace : {color::Yv12, color::Bgr24}) {
    const Canvas source(colorSpace, 20, 10, Plain(White));
    const RgbFrame shown =
        Show({.target = {10, 12}, .source = source.Source(), .border = {0xFF0000FF, 4}, .alpha = 128});
    // A border of 4 on a target of 20 x 10 makes 28 x 18, and its corner moves from 10,12 to 6,8.
    EXPECT_EQ(ExtentOf(shown), (Extent{6, 8, 28, 18}));
    // With an alpha of 128 over gray, 255 becomes about (255 + 128) / 2 = 191 and 0 becomes 64.
    // Border and picture share this alpha.
    EXPECT_TRUE(Shows(shown, 9, 11, {191, 64, 64}));
    EXPECT_TRUE(Shows(shown, 10, 12, {191, 191, 191}));
    EXPECT_TRUE(Shows(shown, 33, 25, {191, 64, 64}));
  }
}

TEST(OverlayBuffer, AMaskCutsTheObjectToWhatItLeavesAndAMovePlacesThat) {
  const Canvas source(color::Yv12, 20, 10, Plain(White));
  // In the mask 255 takes a pixel away and 0 keeps it whole, so all but two pixels vanish.
  std::vector<uint8_t> mask(20 * 10, 255);
  mask[2 * 20 + 12] = 0;
  mask[5 * 20 + 7] = 127;
  CAVAlphaBlender overlay;
  EXPECT_EQ(overlay.SetBuffer(0, {.target = {10, 20}, .source = source.Source(), .mask = mask.data()}, {}),
            status::Success);
  const RgbFrame shown = Blend(overlay);
  // The two pixels that are left, 12,2 and 7,5, span 6 x 4 pixels from 7,2. With the target at
  // 10,20 that box starts at 17,22.
  EXPECT_EQ(ExtentOf(shown), (Extent{17, 22, 6, 4}));
  EXPECT_TRUE(Shows(shown, 22, 22, White));
  // A mask value of 127 leaves about half of the white, and half white over gray is 191.
  EXPECT_TRUE(Shows(shown, 17, 25, {191, 191, 191}));
  EXPECT_EQ(overlay.MoveObject(0, 1, 2, {}), status::Success);
  // The move puts the corner of the cut box at 1,2, not the corner of the original source.
  EXPECT_EQ(ExtentOf(Blend(overlay)), (Extent{1, 2, 6, 4}));
}

TEST(OverlayBuffer, ThirtyTwoBitsBringTheirOwnAlphaAndAreNotKeyed) {
  // The picture is plain green and the key is green too. It would vanish if the key applied, but
  // only the alpha of the pixels decides, which leaves 12 x 6 of them from column 4.
  const RgbaImage source(16, 16, Plain({0, 255, 0}), [](int x, int y) { return x >= 4 && y < 6 ? 255 : 0; });
  const OverlayBuffer buffer{.target = {10, 10}, .source = source.Source(), .alpha = 128, .key = {ORVA_KEY_GREEN, 32}};
  EXPECT_EQ(ExtentOf(Show(buffer)), (Extent{14, 10, 12, 6}));
  EXPECT_TRUE(Shows(Show(buffer), 14, 10, {64, 191, 64}));
  // The object covers rows 10 to 25. Upside down, its first 6 rows come last, at 26 - 6 = 20.
  EXPECT_EQ(ExtentOf(Show(buffer, color::Bgr24)), (Extent{14, 20, 12, 6})) << "RGB frames lie bottom row first";
}

TEST(OverlayBuffer, WhatDoesNotFitIsRefusedAndChangesNothing) {
  const Canvas good(color::Yv12, 16, 16, Plain(White));
  const uint8_t* data = good.bytes.data();
  // Among the refused are a stride of 15 for 16 pixels, a crop that ends at 8 + 9 = 17, and an odd
  // width for YUY2. UINT_MAX would wrap around in a sum, and INT_MIN has no positive counterpart
  // to mirror with. The last two cases have no picture at all, which is no error: they empty the
  // object.
  const struct {
    OverlayBuffer buffer;
    uint32_t result;
  } cases[] = {
      {{{}, {color::Nv12, data, 16, 16}}, status::NotSupported},
      {{{}, {color::Yv12, data, 16, 16, 15}}, status::InvalidArgument},
      {{{}, {color::Yv12, data, 16, 16, UINT_MAX}}, status::InvalidArgument},
      {{{}, {color::Yv12, data, UINT_MAX, 16}}, status::InvalidArgument},
      {{{}, {color::Yv12, data, 1, 1}}, status::InvalidArgument},
      {{{}, {color::Yuy2, data, 3, 2}}, status::InvalidArgument},
      {{{0, 0, 8, 8}, {color::Yv12, data, 0, 0}}, status::InvalidArgument},
      {{{}, good.Source(), {8, 0, 9, 4}}, status::InvalidArgument},
      {{{}, good.Source(), {0, UINT_MAX, 4, 4}}, status::InvalidArgument},
      {{{0, 0, INT_MIN, 4}, good.Source()}, status::InvalidArgument},
      {{{0, 0, 20000, 20000}, good.Source()}, status::InvalidArgument},
      {{{}, good.Source(), {}, {0, UINT_MAX}}, status::InvalidArgument},
      {{{}, good.Source(), {}, {0, 5000}, 255, {ORVA_KEY_GREEN, 32, 1}}, status::InvalidArgument},
      {{{}, {color::Yv12, nullptr, 16, 16}}, 0},
      {{{}, {color::Yv12, data, 0, 16}}, 0},
  };
  CAVAlphaBlender overlay;
  for (const auto& c : cases) {
    // The good picture is set again before each case. A width of 16 afterwards proves that a
    // refused call left it alone, and 0 that an empty source removed it.
    ASSERT_EQ(overlay.SetBuffer(0, {{}, good.Source()}, {}), 0u);
    EXPECT_EQ(overlay.SetBuffer(0, c.buffer, {}), c.result) << &c - cases;
    EXPECT_EQ(ExtentOf(Blend(overlay)).width, c.result ? 16 : 0) << &c - cases;
  }
  EXPECT_EQ(overlay.SetBuffer(0, {{}, good.Source()}, {3}), status::InvalidArgument);
}

} // namespace
} // namespace orva::test

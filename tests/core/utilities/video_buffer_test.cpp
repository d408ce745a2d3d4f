/*
 * Runs the conversion, resize, rotate, warp and stereo calls on painted frames and compares the
 * results with frames painted the way the result should look. HostImage keeps a frame's bytes with
 * its size and pitch, SPREAD hands those to a call in the order it takes them, and Unlike measures
 * how much of two frames differs. A Painter gives the color at a point, so an expected picture is
 * described by geometry alone. Other tests cover refusals, padding, transparency and memory shared
 * by source and result.
 */
#include "engine/api/color_space.h"
#include "include/orva/utilities.h"
#include "tests/support/patterns.h"

#include <gtest/gtest.h>

#include <cmath>

namespace orva::test {
namespace {

using Painter = std::function<Color(int x, int y)>;
constexpr Color Red = {200, 40, 40}, Green = {40, 200, 40}, Blue = {40, 40, 200}, Gray = {128, 128, 128}, Black = {};

struct HostImage {
  HostImage(
      uint32_t colorSpace, uint32_t width, uint32_t height, const Painter& paint = [](int, int) { return Gray; })
      : width(width), height(height), bytes(PaintFrame(colorSpace, int(width), int(height), paint, true)) {
    // The pitch of these two takes in the chroma that belongs to a row: a P010 frame of 16 by 16
    // has 768 bytes, which makes 48 per row instead of 32.
    const bool countsChroma = colorSpace == color::P010 || colorSpace == color::P210;
    pitch = countsChroma ? uint32_t(bytes.size()) / height : width * FindColorSpace(colorSpace)->bytesPerPixel;
  }
  uint32_t width, height, pitch;
  std::vector<uint8_t> bytes;
};
#define SPREAD(frame) (frame).bytes.data(), (frame).width, (frame).height, (frame).pitch

// Returns the share of bytes that differ clearly. Edges between colors may be a little soft, and low bytes of words are
// free.
double Unlike(const HostImage& a, const HostImage& b, uint32_t colorSpace = 0) {
  const size_t stride = colorSpace == color::P010 || colorSpace == color::P210 || colorSpace == color::Y416 ? 2 : 1;
  size_t unlike = 0;
  // With a stride of 2 this starts at the high byte of the first word. Each counted byte then
  // stands for two, so 5 unlike words in 200 bytes give 5 * 2 / 200 = 0.05. The second frame must
  // be at least as long as the first.
  for (size_t i = stride - 1; i < a.bytes.size(); i += stride) unlike += std::abs(a.bytes[i] - b.bytes[i]) > 4;
  return double(unlike * stride) / double(a.bytes.size());
}

// The colors go clockwise from the top left.
Painter Quarters(int width, int height, Color first, Color second, Color third, Color fourth) {
  return [=](int x, int y) {
    return y < height / 2 ? (x < width / 2 ? first : second) : (x < width / 2 ? fourth : third);
  };
}

using Conversion = decltype(&ORVA_COLORSPACE_YUY2_TO_YV12);
// Gives functions with one more parameter at the end the type Conversion, so that a single table
// can hold both sorts; the extra argument is 0.
template <auto convert>
uint32_t WithReserved(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight, uint32_t sourcePitch,
                      uint8_t* destination, uint32_t width, uint32_t height, uint32_t pitch, uint32_t mirror,
                      uint32_t flip) {
  return convert(source, sourceWidth, sourceHeight, sourcePitch, destination, width, height, pitch, mirror, flip, 0);
}

TEST(VideoBuffer, EveryConversionKeepsTheColorsAndMirrorsAndFlips) {
  using namespace color;
  const std::tuple<Conversion, uint32_t, uint32_t> conversions[] = {
      {ORVA_COLORSPACE_ABGR32_TO_YUY2, Bgra32, Yuy2},
      {ORVA_COLORSPACE_ABGR32_TO_YV12, Bgra32, Yv12},
      {ORVA_COLORSPACE_BGR24_TO_YUY2, Bgr24, Yuy2},
      {ORVA_COLORSPACE_BGR24_TO_YV12, Bgr24, Yv12},
      {WithReserved<ORVA_COLORSPACE_YUY2_TO_ABGR32>, Yuy2, Bgra32},
      {WithReserved<ORVA_COLORSPACE_YV12_TO_ABGR32>, Yv12, Bgra32},
      {WithReserved<ORVA_COLORSPACE_YUY2_TO_ARGB32>, Yuy2, Rgba32},
      {WithReserved<ORVA_COLORSPACE_YV12_TO_ARGB32>, Yv12, Rgba32},
      {ORVA_COLORSPACE_YUY2_TO_BGR24, Yuy2, Bgr24},
      {ORVA_COLORSPACE_YV12_TO_BGR24, Yv12, Bgr24},
      {ORVA_COLORSPACE_YUY2_TO_RGB24, Yuy2, Rgb24},
      {ORVA_COLORSPACE_YV12_TO_RGB24, Yv12, Rgb24},
      {ORVA_COLORSPACE_YUY2_TO_YV12, Yuy2, Yv12},
      {ORVA_COLORSPACE_YV12_TO_YUY2, Yv12, Yuy2},
      {ORVA_COLORSPACE_YV12_TO_UYVY, Yv12, Uyvy},
      {ORVA_COLORSPACE_P010_TO_YV12, P010, Yv12},
      {ORVA_COLORSPACE_YV12_TO_P010, Yv12, P010},
      {ORVA_COLORSPACE_BGR24_TO_RGB24, Bgr24, Rgb24},
      {ORVA_COLORSPACE_RGB24_TO_BGR24, Rgb24, Bgr24}};
  constexpr int width = 96, height = 100;
  // The index is the value of flags: bit 0 swaps the columns and bit 1 the rows, so entry 3 is
  // turned by half.
  const Painter turned[] = {
      Quarters(width, height, Red, Green, Blue, Gray), Quarters(width, height, Green, Red, Gray, Blue),
      Quarters(width, height, Gray, Blue, Green, Red), Quarters(width, height, Blue, Gray, Red, Green)};
  for (const auto& [convert, from, to] : conversions) {
    // Mirroring must happen within those 96 columns. Over all 102 the edge would move from column
    // 48 to 54, and 6 of 96 columns would be wrong, far over the limit of 0.02.
    const HostImage source(from, width + 6, height + 2, turned[0]); // the destination takes its first rows and columns
    for (uint32_t flags = 0; flags < 4; ++flags) {
      HostImage result(to, width, height);
      ASSERT_EQ(convert(SPREAD(source), SPREAD(result), flags & 1, flags & 2), 0u);
      EXPECT_LT(Unlike(result, {to, width, height, turned[flags]}, to), 0.02) << from << " to " << to << ", " << flags;
    }
  }
}

TEST(VideoBuffer, RowsOfThreeBytePixelsMayBePaddedAndThePaddingStays) {
  constexpr uint32_t width = 6, height = 4, pitch = 20;
  const HostImage source(color::Yuy2, width, height, [](int, int) { return Red; });
  // A row is 18 bytes of pixels and 2 of padding, which have to stay 7 throughout.
  std::vector<uint8_t> rows(pitch * height, 7);
  ASSERT_EQ(ORVA_COLORSPACE_YUY2_TO_RGB24(SPREAD(source), rows.data(), width, height, pitch, 0, 0), 0u);
  // Works in place, with the same rows as source and destination, while mirroring and flipping
  // too.
  ASSERT_EQ(ORVA_COLORSPACE_RGB24_TO_BGR24(rows.data(), width, height, pitch, rows.data(), width, height, pitch, 1, 1),
            0u);
  // The third byte of a pixel is red after the swap to BGR; 3 allows for the rounding on the way
  // through YUY2.
  for (size_t i = 0; i < rows.size(); ++i)
    EXPECT_NEAR(rows[i], i % pitch >= 3 * width ? 7 : i % pitch % 3 == 2 ? Red.red : Red.blue, 3) << i;
}

TEST(VideoBuffer, RefusesWhatDoesNotFitAndWritesNothing) {
  std::vector<uint8_t> in(4096), out(4096, 7);
  struct Case {
    const uint8_t* source;
    uint32_t sourceWidth, sourceHeight, sourcePitch, width, height, pitch;
  };
  // The cases depart from a valid 16 by 16 call, for example by a pitch below the width or an odd
  // size. The last source begins 300 bytes into an output of at least 384, so the two overlap.
  const Case cases[] = {{nullptr, 16, 16, 16, 16, 16, 16},    {in.data(), 0, 16, 16, 16, 16, 16},
                        {in.data(), 16, 16, 14, 16, 16, 16},  {in.data(), 16, 16, 16, 16, 16, 14},
                        {in.data(), 15, 16, 16, 14, 16, 16},  {in.data(), 16, 16, 16, 16, 15, 16},
                        {in.data(), 16, 16, 17, 16, 16, 16},  {in.data(), 16, 16, 0xFFFFFFF0, 16, 16, 16},
                        {in.data(), ~1u, 16, 16, 16, 16, 16}, {out.data() + 300, 16, 16, 16, 16, 16, 16}};
  for (const Case& c : cases) {
    SCOPED_TRACE(&c - cases);
// Reads whatever is named c at the place of use, so the single case after the loop bears that name
// too.
#define PAIR c.source, c.sourceWidth, c.sourceHeight, c.sourcePitch, out.data(), c.width, c.height
    EXPECT_EQ(ORVA_COLORSPACE_YV12_TO_P010(PAIR, 3 * c.pitch, 0, 0), 5u);
    EXPECT_EQ(ORVA_RESIZE_VIDEO_BUFFER(color::Yv12, PAIR, c.pitch), 5u);
    EXPECT_EQ(ORVA_ROTATE_VIDEO_BUFFER(color::Yv12, PAIR, c.pitch, 10, 0, 0, 0), 5u);
    EXPECT_EQ(ORVA_WARP_VIDEO_BUFFER(color::Yv12, PAIR, c.pitch, 0, 0, 9, 0, 9, 9, 0, 9, nullptr, nullptr, 0), 5u);
  }
  const Case c = {in.data(), 8, 8, 64, 16, 16, 64};
  EXPECT_EQ(ORVA_COLORSPACE_YV12_TO_YUY2(PAIR, c.pitch, 0, 0), 5u); // the result would be larger than its source
  EXPECT_EQ(ORVA_RESIZE_VIDEO_BUFFER(color::Mjpg, PAIR, c.pitch), 5u);
  EXPECT_EQ(ORVA_ROTATE_VIDEO_BUFFER(color::P010, PAIR, c.pitch, 10, 0, 0, 0), 5u);
  EXPECT_EQ(ORVA_ROTATE_VIDEO_BUFFER(color::Yv12, PAIR, c.pitch, NAN, 0, 0, 0), 5u);
  // Three of these corners, (0, 0), (4, 4) and (8, 8), lie on one line. That is answered by 1 and
  // not by the 5 for bad arguments.
  EXPECT_EQ(ORVA_WARP_VIDEO_BUFFER(color::Yv12, PAIR, c.pitch, 0, 0, 4, 4, 8, 8, 0, 9, nullptr, nullptr, 0), 1u);
  EXPECT_EQ(out, std::vector<uint8_t>(4096, 7));
}

TEST(VideoBuffer, ResizesEveryLayout) {
  for (const ColorSpaceLayout& layout : colorSpaceLayouts) {
    const HostImage source(layout.code, 400, 160, Quarters(400, 160, Red, Green, Blue, Gray));
    HostImage result(layout.code, 200, 240);
    ASSERT_EQ(ORVA_RESIZE_VIDEO_BUFFER(layout.code, SPREAD(source), SPREAD(result)), 0u);
    EXPECT_LT(Unlike(result, {layout.code, 200, 240, Quarters(200, 240, Red, Green, Blue, Gray)}, layout.code), 0.03)
        << layout.name;
  }
}

TEST(VideoBuffer, ResizeCarriesAlphaAndMayFillOneHalfOfAFrameFromTheOther) {
  // Eight rows of 64 bytes: the left 32 of the first four rows are the source, and the right 32 of
  // all eight are the destination. The two interleave without sharing a byte, so an overlap check
  // by first and last address alone would wrongly refuse this.
  std::vector<uint8_t> both(2 * 8 * 4 * 8);
  for (size_t i = 0; i < both.size(); ++i) both[i] = i % 64 < 32 ? 90 : 0;
  ASSERT_EQ(ORVA_RESIZE_VIDEO_BUFFER(color::Bgra32, both.data(), 8, 4, 64, both.data() + 32, 8, 8, 64), 0u);
  for (const uint8_t byte : both) ASSERT_NEAR(byte, 90, 1);
}

// What can't be seen of an image is mostly black.
TEST(VideoBuffer, ATransparentImageGetsNoDarkEdge) {
  constexpr uint32_t size = 64, white = 0xFFFFFFFF, hiddenGreen = 0x0000FF00;
  std::vector<uint32_t> arrow(size * size), result(arrow.size());
  // Rows 0 to 7 are green with zero alpha; below them white lies right of the diagonal, and
  // transparent black on it and to its left.
  for (uint32_t i = 0; i < arrow.size(); ++i) arrow[i] = i / size < 8 ? hiddenGreen : i % size > i / size ? white : 0;
  const auto in = reinterpret_cast<const uint8_t*>(arrow.data());
  const auto out = reinterpret_cast<uint8_t*>(result.data());
  const auto change = [&](auto function, uint32_t width, auto... how) {
    return function(color::Bgra32, in, size, size, 4 * size, out, width, size, 4 * width, how...);
  };
  const std::function<uint32_t()> changes[] = {
      [&] { return change(ORVA_RESIZE_VIDEO_BUFFER, 23); },
      [&] { return change(ORVA_ROTATE_VIDEO_BUFFER, size, 20, 0, 0, 0); },
      [&] { return change(ORVA_WARP_VIDEO_BUFFER, size, 3, 0, 60, 9, 64, 64, 0, 50, nullptr, nullptr, 0); }};
  for (const auto& make : changes) {
    ASSERT_EQ(make(), 0u);
    int edge = 0, hidden = 0;
    for (const uint32_t pixel : result) {
      const uint32_t alpha = pixel >> 24;
      edge += alpha > 20 && alpha < 235;
      hidden += pixel == hiddenGreen;
      // Blue is the lowest byte and is 0 in both hidden colors, so mixing one of them into a
      // visible pixel regardless of alpha would pull it below 230.
      ASSERT_TRUE(alpha <= 20 || (pixel & 0xFF) >= 230) << std::hex << pixel;
    }
    // Without pixels of partial alpha the check above would prove little.
    EXPECT_GT(edge, 20);
    EXPECT_GT(hidden, 50) << "the fourth byte may mean nothing";
  }
}

TEST(VideoBuffer, RightAnglesOnlyMovePixels) {
  using namespace color;
  for (const uint32_t colorSpace : {Rgb24, Bgra32, Yuy2, Uyvy, Yv12, I420, Nv12, Yv24}) {
    const HostImage source(colorSpace, 48, 16, Quarters(48, 16, Red, Green, Blue, Gray));
    uint32_t width = 0, height = 0;
    ASSERT_EQ(ORVA_GET_ROTATE_VIDEO_BUFFER_BOUNDARY(48, 16, &width, &height, -270), 0u);
    ASSERT_EQ(std::pair(width, height), std::pair(16u, 48u));
    HostImage result(colorSpace, width, height);
    ASSERT_EQ(ORVA_ROTATE_VIDEO_BUFFER(colorSpace, SPREAD(source), SPREAD(result), -270, 0, 0, 0), 0u);
    // -270 degrees equals a quarter turn clockwise, so the gray lower left quarter comes to the
    // upper left.
    const HostImage expected(colorSpace, 16, 48, Quarters(16, 48, Gray, Red, Green, Blue));
    if (colorSpace == Yuy2 || colorSpace == Uyvy) // chroma that is halved in one direction only has to be resampled
      EXPECT_LT(Unlike(result, expected), 0.03);
    else
      EXPECT_EQ(result.bytes, expected.bytes) << colorSpace;
  }
}

// A millionth of a degree takes a rotation from the code for right angles to that for any angle.
TEST(VideoBuffer, EveryRightAngleAgreesWithTheGeneralRotation) {
  using namespace color;
  // In RGB a shift by one row changes green by 2, which is above the tolerance of 1. The values
  // stay between 40 and 200, so nothing is clipped.
  const Painter slopes = [](int x, int y) { return Color{40 + x, 40 + 2 * y, 200 - x - y}; };
  for (const uint32_t colorSpace : {Rgb24, Bgra32, Yuy2, Uyvy, Yv12, Nv12, Yv24})
    for (const int degrees : {90, 180, -90}) {
      const HostImage source(colorSpace, 70, 66, slopes);
      HostImage exact(colorSpace, degrees == 180 ? 70 : 66, degrees == 180 ? 66 : 70), general = exact;
      ASSERT_EQ(ORVA_ROTATE_VIDEO_BUFFER(colorSpace, SPREAD(source), SPREAD(exact), degrees, 0, 0, 0), 0u);
      ASSERT_EQ(ORVA_ROTATE_VIDEO_BUFFER(colorSpace, SPREAD(source), SPREAD(general), degrees + 1e-6, 0, 0, 0), 0u);
      for (size_t i = 0; i < exact.bytes.size(); ++i)
        ASSERT_NEAR(exact.bytes[i], general.bytes[i], 1) << colorSpace << " by " << degrees << ", byte " << i;
    }
}

TEST(VideoBuffer, ResizeKeepsWhiteAndOpaque) {
  const std::vector<uint8_t> white(96 * 96 * 4, 255);
  // Reduces by even and uneven factors and enlarges once; filter weights that did not add up to
  // one would darken white or make it partly transparent.
  for (const uint32_t size : {20u, 48u, 70u, 150u}) {
    std::vector<uint8_t> result(size * size * 4);
    ASSERT_EQ(
        ORVA_RESIZE_VIDEO_BUFFER(color::Bgra32, white.data(), 96, 96, 96 * 4, result.data(), size, size, size * 4), 0u);
    EXPECT_EQ(result, std::vector<uint8_t>(result.size(), 255)) << size;
  }
}

// Thin lines would vanish or turn white if pixels were skipped.
TEST(VideoBuffer, StrongReductionsAreFiltered) {
  using namespace color;
  const Painter lines = [](int x, int y) { return x % 4 == 0 || y % 4 == 0 ? Color{255, 255, 255} : Black; };
  for (const uint32_t colorSpace : {Rgb24, Bgra32, Yuy2, Yv12, Nv12})
    for (const auto& [width, height] : {std::pair(80u, 60u), {52u, 34u}, {20u, 16u}}) {
      HostImage result(colorSpace, width, height);
      const HostImage source(colorSpace, 640, 480, lines);
      ASSERT_EQ(ORVA_RESIZE_VIDEO_BUFFER(colorSpace, SPREAD(source), SPREAD(result)), 0u);
      EXPECT_LT(Unlike(result, {colorSpace, width, height,
                                [](int, int) {
                                  // Of 4 by 4 pixels 3 * 3 are black and 7 are white, so the
                                  // average is 255 * 7 / 16, about 112.
                                  return Color{112, 112, 112};
                                }}),
                0.01)
          << colorSpace << " to " << width;
    }
}

TEST(VideoBuffer, ATurnedFrameFillsItsBoundaryAndLeavesTheCornersBlack) {
  uint32_t width = 0, height = 0;
  ASSERT_EQ(ORVA_GET_ROTATE_VIDEO_BUFFER_BOUNDARY(100, 100, &width, &height, 45), 0u);
  // The diagonal of 100 by 100 is 141.4, rounded up.
  ASSERT_EQ(std::pair(width, height), std::pair(142u, 142u));
  const HostImage source(color::Yv12, 100, 100, Quarters(100, 100, Red, Green, Blue, Gray));
  HostImage result(color::Yv12, width, height);
  ASSERT_EQ(ORVA_ROTATE_VIDEO_BUFFER(color::Yv12, SPREAD(source), SPREAD(result), 45, 0, 0, 0), 0u);
  const auto diamond = [](int column, int row) {
    // 70.5 is the middle of columns 0 to 141, and 70.7 is half the diagonal. The quarter that was
    // upper left now points up, so the larger of the two distances chooses the color.
    const double x = column - 70.5, y = row - 70.5;
    if (std::abs(x) + std::abs(y) > 70.7) return Black;
    return std::abs(y) > std::abs(x) ? (y < 0 ? Red : Blue) : (x > 0 ? Green : Gray);
  };
  EXPECT_LT(Unlike(result, {color::Yv12, width, height, diamond}), 0.04);
}

TEST(VideoBuffer, WarpHasPerspective) {
  const HostImage source(color::Rgb24, 200, 200, Quarters(200, 200, Red, Green, Blue, Gray));
  HostImage result(color::Rgb24, 120, 90);
  ASSERT_EQ(ORVA_WARP_VIDEO_BUFFER(color::Rgb24, SPREAD(source), SPREAD(result), 30, 0, 90, 0, 120, 90, 0, 90, nullptr,
                                   nullptr, 0),
            0u);
  // The middle of the source lies where the diagonals cross: a third of the way down.
  const auto trapezium = [](int x, int y) {
    // The trapezium widens from 30 to 60 on either side of its middle, 30 + 90 / 3 at the bottom
    // edge. Quarters for a height of 60 changes color at row 30, where a mapping without
    // perspective would do so at row 45.
    return std::abs(x - 59.5) > 30 + (y + 0.5) / 3 ? Black : Quarters(120, 60, Red, Green, Blue, Gray)(x, y);
  };
  EXPECT_LT(Unlike(result, {color::Rgb24, 120, 90, trapezium}), 0.005);
}

TEST(VideoBuffer, MovesTheEyesFromEveryStereoLayoutToEveryOther) {
  constexpr uint32_t size = 128;
  // Paints the left eye green above red and the right eye blue, so swapped eyes and misplaced rows
  // both show. Layout 0 sets the eyes side by side, 1 one above the other and 2 on alternate rows,
  // with the left eye first unless they are swapped.
  const auto pair = [](uint32_t layout, bool isSwapped) {
    return HostImage(color::Yuy2, size, size, [=](uint32_t x, uint32_t y) {
      const bool isRight = (layout == 0 ? x >= size / 2 : layout == 1 ? y >= size / 2 : y % 2 == 1) != isSwapped;
      const bool isLowerHalfOfEye = layout == 1 ? y % (size / 2) >= size / 4 : y >= size / 2;
      return isRight ? Blue : isLowerHalfOfEye ? Red : Green;
    });
  };
  const auto convert = [](uint32_t colorSpace, uint32_t from, const HostImage& source, uint32_t to, HostImage& result,
                          bool swap) {
    return ORVA_CONVERT_3D_STEREO_BUFFER(colorSpace, from, SPREAD(source), to, result.bytes.data(), 0, 0, result.pitch,
                                         swap);
  };
  HostImage result(color::Yuy2, size, size);
  for (uint32_t choice = 0; choice < 18; ++choice) {
    // Splits the number into all 3 * 3 * 2 combinations: 14 means from 2, to 1, swapped.
    const uint32_t from = choice % 3, to = choice / 3 % 3, swap = choice / 9;
    ASSERT_EQ(convert(color::Yuy2, from, pair(from, false), to, result, swap), 0u);
    EXPECT_LT(Unlike(result, pair(to, swap)), 0.01) << from << " to " << to << ", " << swap;
  }
  EXPECT_EQ(convert(color::Uyvy, 0, pair(0, false), 1, result, false), 5u);
  EXPECT_EQ(convert(color::Yuy2, 0, pair(0, false), 3, result, false), 5u);
  EXPECT_EQ(convert(color::Yuy2, 0, {color::Yuy2, 6, 4}, 1, result, false), 5u); // an eye would have three pixels
}

} // namespace
} // namespace orva::test

/*
 * Checks the conversion between frame layouts and the removal of interlacing. Frames are painted
 * from a function of the position, treated, and compared with a frame painted the way the result
 * should look. The scaler is called directly on memory between two fences, so a stray access ends
 * the test at once. The deinterlacer is called through the engine, needs its format before its
 * first frame and remembers earlier frames, so the order of calls within a test matters.
 */
#include "engine/libav_frame.h"
#include "tests/engine/codecs/open_component.h"
#include "tests/support/patterns.h"

#include <gtest/gtest.h>

#include <sys/mman.h>

namespace orva::test {
namespace {

// The bytes have memory that can't be touched right behind or right before them. No sanitizer sees into libswscale.
class FencedBytes {
 public:
  // Leaves one closed page at each end and at least one more byte than the content between them.
  // For 5000 bytes there are 1 + 3 = 4 pages, of which the middle two, with 8192 bytes, are
  // opened.
  FencedBytes(const std::vector<uint8_t>& content, bool endsAtFence)
      : length((content.size() / Page + 3) * Page),
        pages(static_cast<uint8_t*>(mmap(nullptr, length, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0))) {
    mprotect(pages + Page, length - 2 * Page, PROT_READ | PROT_WRITE);
    // Memory is closed by whole pages, so only one end of the content can touch a fence. At the
    // end it catches access behind the bytes, at the beginning access before them.
    bytes = {endsAtFence ? pages + length - Page - content.size() : pages + Page, content.size()};
    std::ranges::copy(content, bytes.begin());
  }
  ~FencedBytes() { munmap(pages, length); }
  std::span<uint8_t> bytes;

 private:
  static constexpr size_t Page = 4096;
  // Has to stay before `pages`, because members are initialized in this order and mmap needs the
  // length.
  const size_t length;
  uint8_t* const pages;
};

// Returns the greatest difference of two frames, in steps of 8 bits.
int Difference(const ColorSpaceLayout& layout, std::span<const uint8_t> a, std::span<const uint8_t> b) {
  // Of 16-bit values only the high byte counts, at the odd offsets, so that the result has the
  // same scale for every layout.
  const bool hasWords = layout.code == color::P010 || layout.code == color::P210 || layout.code == color::Y416;
  // Skips the alpha value, which is the last in a pixel: byte 3 of 4, or byte 7 of 8. SIZE_MAX is
  // never reached, so other layouts are compared whole.
  const size_t alphaEvery = layout.code == color::Y416 ? 8 : layout.bytesPerPixel == 4 ? 4 : SIZE_MAX;
  int most = 0;
  for (size_t i = hasWords; i < a.size(); i += 1 + hasWords)
    if ((i + 1) % alphaEvery) most = std::max(most, std::abs(a[i] - b[i]));
  return most;
}

TEST(FrameScaler, TurnsEveryLayoutIntoEveryOtherAndTouchesNothingBeside) {
  struct Sizes {
    uint32_t fromWidth, fromHeight, toWidth, toHeight;
  };
  constexpr Sizes sizes[] = {{64, 8, 64, 8},    {70, 6, 70, 6},     {2, 2, 2, 2},
                             {50, 10, 96, 4},   {128, 4, 22, 10},   {2100, 6, 2100, 6},
                             {50, 18, 98, 30},  {36, 20, 72, 40},   {96, 48, 72, 36},
                             {152, 72, 26, 16}, {1300, 16, 66, 16}, {66, 16, 1300, 16}}; // HD video has another matrix
  for (const ColorSpaceLayout& from : colorSpaceLayouts) {
    for (const ColorSpaceLayout& to : colorSpaceLayouts) {
      // A frame of one color looks the same at any size, so the expected frame can be painted
      // directly. Y800 carries no color, hence what comes from it must be gray.
      const auto paint = [&](int, int) { return from.code == color::Y800 ? Color{30, 30, 30} : Color{220, 150, 30}; };
      // One scaler serves all sizes of a pair, so it also has to notice when the size changes.
      FrameScaler scaler;
      for (const Sizes& size : sizes) {
        const auto expected = PaintFrame(to.code, int(size.toWidth), int(size.toHeight), paint);
        for (const bool endsAtFence : {true, false}) {
          const FencedBytes source(PaintFrame(from.code, int(size.fromWidth), int(size.fromHeight), paint),
                                   endsAtFence);
          const FencedBytes result(std::vector<uint8_t>(expected.size()), endsAtFence);
          ASSERT_TRUE(scaler.Convert(DescribeFrame(from.code, size.fromWidth, size.fromHeight, source.bytes.data()),
                                     DescribeFrame(to.code, size.toWidth, size.toHeight, result.bytes.data())));
          EXPECT_LE(Difference(to, result.bytes, expected), 3)
              << from.name << " to " << to.name << ", " << size.fromWidth << " to " << size.toWidth;
        }
      }
    }
  }
}

class Deinterlacer : public testing::Test {
 protected:
  static constexpr int Width = 32, Height = 16;
  // Even rows belong to the top field and odd rows to the bottom one. Different grays make a comb.
  static std::vector<uint8_t> Fields(uint32_t colorSpace, int top, int bottom) {
    return PaintFrame(colorSpace, Width, Height, [&](int, int y) {
      const int gray = y % 2 ? bottom : top;
      return Color{gray, gray, gray};
    });
  }
  // The engine works in place. The frame is taken by value so that callers can go on using theirs.
  std::vector<uint8_t> Treated(std::vector<uint8_t> frame) {
    EXPECT_TRUE(LUMSDK_DI_DEINTERLACE(component, frame.data(), uint32_t(frame.size())));
    return frame;
  }
  const OpenComponent component{"Deinterlacer", DeinterlacerRecord{}};
};

TEST_F(Deinterlacer, TakesTheCombOutOfEveryLayout) {
  for (const ColorSpaceLayout& layout : colorSpaceLayouts) {
    ASSERT_TRUE(LUMSDK_SET_FORMAT(component, layout.code, Width, Height, layout.bitsPerPixel, 25.0));
    for (uint32_t method = 0; method < 4; ++method) {
      // Method 0 has just seen the same frame. That must not count for method 1, which would
      // otherwise find a still picture and keep its lines.
      ASSERT_TRUE(LUMSDK_DI_DEINTERLACE_METHOD(component, method));
      // Blending gives (200 + 40) / 2 = 120.
      const int gray = method == 0 ? 120 : 200; // the fields are blended, or the top one is kept
      EXPECT_LE(Difference(layout, Treated(Fields(layout.code, 200, 40)), Fields(layout.code, gray, gray)), 1)
          << layout.name << " by method " << method;
    }
  }
}

TEST_F(Deinterlacer, KeepsFineLinesOnlyWhereNothingMoves) {
  ASSERT_TRUE(LUMSDK_SET_FORMAT(component, color::Yuy2, Width, Height, 16, 25.0));
  ASSERT_TRUE(LUMSDK_DI_DEINTERLACE_METHOD(component, 1));
  const auto lines = Fields(color::Yuy2, 200, 40);
  // The first frame has nothing to be compared with and only prepares the next call.
  Treated(lines);
  EXPECT_EQ(Treated(lines), lines);
  // Now the fields have changed places, so every pixel moves and the top field, here 40, fills the
  // frame.
  EXPECT_EQ(Treated(Fields(color::Yuy2, 40, 200)), Fields(color::Yuy2, 40, 40));
}

TEST_F(Deinterlacer, KeepsFilmsWhole) {
  ASSERT_TRUE(LUMSDK_SET_FORMAT(component, color::Yv12, Width, Height, 12, 25.0));
  ASSERT_TRUE(LUMSDK_DI_DEINTERLACE_METHOD(component, 1));
  const auto scrolled = [](int rows) {
    return PaintFrame(color::Yv12, Width, Height, [&](int, int y) {
      // Neighboring rows always differ by 50, so both fields fit together although the picture has
      // moved by three rows. Motion alone must not cost a film its detail.
      const int gray = std::abs((y + rows) % 8 - 4) * 50;
      return Color{gray, gray, gray};
    });
  };
  Treated(scrolled(0));
  EXPECT_EQ(Treated(scrolled(3)), scrolled(3));
}

// In a turned frame the fields are the even and the odd columns. The even ones, with 200, have to
// fill the frame, in 8 bits as in 16.
TEST_F(Deinterlacer, FindsTheFieldsOfATurnedFrame) {
  const OpenComponent turning{"Deinterlacer", DeinterlacerRecord{.isTurned = true}};
  for (const uint32_t colorSpace : {color::Yv12, color::P010}) {
    const auto columns = [&](int odd) {
      return PaintFrame(colorSpace, Width, Height, [&](int x, int) {
        const int gray = x % 2 ? odd : 200;
        return Color{gray, gray, gray};
      });
    };
    ASSERT_TRUE(LUMSDK_SET_FORMAT(turning, colorSpace, Width, Height, 12, 25.0));
    ASSERT_TRUE(LUMSDK_DI_DEINTERLACE_METHOD(turning, 2));
    std::vector<uint8_t> frame = columns(40);
    ASSERT_TRUE(LUMSDK_DI_DEINTERLACE(turning, frame.data(), uint32_t(frame.size())));
    EXPECT_EQ(frame, columns(200)) << colorSpace;
  }
}

TEST_F(Deinterlacer, RefusesAFrameShorterThanItsFormat) {
  auto frame = Fields(color::Yv12, 200, 40);
  // No format has been set yet, so even a whole frame is refused.
  EXPECT_FALSE(LUMSDK_DI_DEINTERLACE(component, frame.data(), uint32_t(frame.size())));
  ASSERT_TRUE(LUMSDK_SET_FORMAT(component, color::Yuy2, Width, Height, 16, 25.0));
  // The frame has 32 * 16 * 3 / 2 = 768 bytes, but Yuy2 needs 1024.
  EXPECT_FALSE(LUMSDK_DI_DEINTERLACE(component, frame.data(), uint32_t(frame.size())));
  EXPECT_FALSE(LUMSDK_DI_DEINTERLACE_METHOD(component, 4));
}

} // namespace
} // namespace orva::test

/*
 * Paints pairs of frames with a known movement between them and checks the shift that the detector
 * reports in x and y. A detector remembers the frame it saw last, so each Look compares with the
 * one before, and the order of calls is part of each test. The first Look has nothing to compare
 * with and reports no shift. Later tests add things that move by themselves or stay still while
 * the camera moves.
 */
#include "companions/difference/difference.h"

#include "engine/api/color_space.h"
#include "tests/support/patterns.h"

#include <gtest/gtest.h>

#include <cmath>

namespace orva::test {
namespace {

constexpr int Width = 320, Height = 200;

// The scene has soft spots of light, moved and brightened.
std::vector<uint8_t> Scene(uint32_t colorSpace, double right, double down, int light = 0) {
  // The spots are computed for each pixel instead of copied, so the scene can also move by half a
  // pixel.
  return PaintFrame(colorSpace, Width, Height, [=](int x, int y) {
    double level = 30 + light;
    for (const auto& [spotX, spotY, size] : {std::tuple(110, 70, 12.0), {190, 120, 20.0}, {150, 95, 6.0}})
      level += 90 * std::exp(-(std::pow(x - right - spotX, 2) + std::pow(y - down - spotY, 2)) / (size * size));
    return Color{int(level), int(level), int(level)};
  });
}

// x and y start at -1, a value that tells a call that wrote no result from one that found no
// shift.
class Detector {
 public:
  explicit Detector(uint32_t colorSpace) {
    DiffDetector* made;
    EXPECT_TRUE(DIFF_Create(&made, colorSpace));
    detector.reset(made);
  }
  bool Look(const std::vector<uint8_t>& frame, int32_t reach = 0, uint32_t left = 0, uint32_t width = Width) {
    return DIFF_Detect(detector.get(), frame.data(), Width, Height, left, 0, width, Height, &x, &y, reach, reach);
  }
  float x = -1, y = -1;

 private:
  OwnedDiffDetector detector;
};

TEST(FrameDifference, FindsTheShiftInEveryLayout) {
  for (const ColorSpaceLayout& layout : colorSpaceLayouts) {
    SCOPED_TRACE(layout.name);
    Detector detector(layout.code);
    ASSERT_TRUE(detector.Look(Scene(layout.code, 0, 0)));
    EXPECT_EQ(std::pair(detector.x, detector.y), std::pair(0.f, 0.f));
    // The frame also gets 25 levels brighter; the detector must not take that for movement.
    detector.Look(Scene(layout.code, 17, -6.5, 25));
    EXPECT_NEAR(detector.x, 17, 0.2);
    EXPECT_NEAR(detector.y, -6.5, 0.2);
  }
}

TEST(FrameDifference, SeesNoShiftInAStillOrEmptyFrameAndNoneBeyondItsReach) {
  Detector detector(color::Yv12);
  const std::vector<uint8_t> empty(FrameBytes(color::Yv12, Width, Height), 16);
  for (const auto& frame : {empty, Scene(color::Yv12, 0, 0)}) {
    // The second Look compares the frame with itself. The first still compares with whatever came
    // before, so its result isn't checked.
    detector.Look(frame), detector.Look(frame);
    EXPECT_EQ(std::pair(detector.x, detector.y), std::pair(0.f, 0.f));
  }
  // The scene moves by 9 with a reach of 4, and the result stops at the limit.
  detector.Look(Scene(color::Yv12, 9, 0), 4);
  EXPECT_EQ(detector.x, 4);
}

TEST(FrameDifference, APasserByIsNoMovementOfTheCamera) {
  Detector detector(color::Yv12);
  for (const int passerBy : {100, 125}) {
    detector.Look(PaintFrame(color::Yv12, Width, Height, [=](int x, int y) {
      // The stripes get narrower to the right, changing at x = 45, 64 and 78, so no shift other
      // than the true one lines them all up.
      const bool isShelf = x * x / 2000 % 2;
      const int level = x >= passerBy && x < passerBy + 50 && y > 40 ? 230 : isShelf ? 110 : 50;
      return Color{level, level, level};
    }));
  }
  EXPECT_NEAR(detector.x, 0, 0.5);
}

// He changes the profiles of the whole frame, though most of the room has stayed where it was.
TEST(FrameDifference, NorIsOneWhoFillsAThirdOfThePicture) {
  Detector detector(color::Yv12);
  // Blocks of 8 by 8 pixels get irregular levels from 0 to 60. The unsigned arithmetic keeps the
  // pattern defined left of zero too.
  const auto shade = [](int x, int y) { return int((uint32_t(x / 8) * 73 ^ uint32_t(y / 8) * 151) % 16) * 4; };
  const auto look = [&](int passerBy, int knock) {
    detector.Look(PaintFrame(color::Yv12, Width, Height, [=](int x, int y) {
      const bool isHe = x >= passerBy && x < passerBy + 100 && y > 20;
      const int level = isHe ? 140 + shade(x - passerBy, y) : 60 + shade(x - knock, y);
      return Color{level, level, level};
    }));
  };
  look(60, 0), look(90, 0);
  EXPECT_EQ(std::pair(detector.x, detector.y), std::pair(0.f, 0.f));
  // He moves from 90 to 102 and the room by 12, so now everything agrees on 12.
  look(102, 12);
  EXPECT_NEAR(detector.x, 12, 0.5) << "the camera has moved, so all the picture has";
}

// The shift would bring the picture into them, while they stay as they are.
TEST(FrameDifference, BlackEdgesDontHideAMovementOfTheCamera) {
  Detector detector(color::Yv12);
  // Lowering left from 40 to 28 moves the shelves 12 pixels to the right, while the edges of 30
  // pixels stay.
  for (const int left : {40, 28}) {
    detector.Look(PaintFrame(color::Yv12, Width, Height, [=](int x, int) {
      const bool isEdge = x < 30 || x >= Width - 30, isShelf = (x + left) * (x + left) / 900 % 2;
      const int level = isEdge ? 16 : isShelf ? 110 : 50;
      return Color{level, level, level};
    }));
  }
  EXPECT_NEAR(detector.x, 12, 0.5);
}

TEST(FrameDifference, RefusesWhatItCannotRead) {
  DiffDetector* none;
  EXPECT_FALSE(DIFF_Create(&none, color::H264));
  Detector detector(color::Yv12);
  EXPECT_FALSE(detector.Look({}));
  EXPECT_FALSE(detector.Look(Scene(color::Yv12, 0, 0), 0, 1, Width));
  // The sum ~0u + 2 wraps round to 1, so a bounds check that simply adds would let this area pass.
  EXPECT_FALSE(detector.Look(Scene(color::Yv12, 0, 0), 0, ~0u, 2));
  // Still the starting value: refused calls leave the results untouched.
  EXPECT_EQ(detector.x, -1);
}

} // namespace
} // namespace orva::test

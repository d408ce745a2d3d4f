// This tests blending: every layout of frames, placement, stages, time, and the caller's work buffer.
#include "include/orva/overlay.h"
#include "primitives/prim.h"
#include "tests/core/overlay/canvas.h"
#include "tests/support/process.h"

#include <atomic>
#include <climits>
#include <thread>

namespace orva::test {
namespace {

using Blended = CAVAlphaBlender::Blended;

constexpr uint32_t colorSpaces[] = {color::Yuy2, color::Uyvy, color::Yv12, color::I420,  color::Nv12,  color::Yv24,
                                    color::P010, color::P210, color::Y416, color::Bgr24, color::Bgra32};

std::string NameOf(uint32_t colorSpace) { return FindColorSpace(colorSpace)->name; }

// The source is as large as the area, so nothing is scaled, and the area needs a positive size.
// The canvas is gone when this returns, so an object may not depend on the caller's pixels after
// SetBuffer. A failed ASSERT here leaves only this helper, not the test that called it.
void SetBox(CAVAlphaBlender& overlay, uint32_t object, SignedRect area, Color color, OverlayShowing showing = {},
            uint32_t alpha = 255) {
  const Canvas source(color::Bgr24, area.width, area.height, Plain(color));
  ASSERT_EQ(overlay.SetBuffer(object, {.target = area, .source = source.Source(), .alpha = alpha}, showing), 0u);
}

TEST(OverlayBlend, OneSceneLooksTheSameInEveryColorSpace) {
  CAVAlphaBlender overlay;
  const RgbaImage logo = Logo(48);
  const Canvas inset(color::Yv12, 40, 30, [](int x, int y) { return y < 10 ? Red : x < 20 ? White : Blue; });
  // The two logos hang over opposite corners: one starts left of and above the frame, and the
  // other would end at 165 + 48 = 213 and 63 + 48 = 111 in a frame of 200 x 96.
  EXPECT_EQ(overlay.SetBuffer(0, {.target = {-13, -9}, .source = logo.Source()}, {}), status::Success);
  EXPECT_EQ(overlay.SetBuffer(1, {.target = {165, 63}, .source = logo.Source()}, {}), status::Success);
  EXPECT_EQ(
      overlay.SetBuffer(2, {.target = {131, 7}, .source = inset.Source(), .border = {0x00FFFF, 3}, .alpha = 200}, {}),
      status::Success);
  EXPECT_EQ(overlay.SetText(511, {15, 47}, {"Orva 12:34", TestFont, ORVA_FONT_BOLD, 20},
                            {.outlineColor = 0xFF000000, .outlineWidth = 4}, {}),
            status::Success);
  // All layouts are held against the one picture "scene". The loop allows a difference of 16,
  // since layouts with less chroma cannot give the same edges.
  EXPECT_TRUE(LooksLike(Blend(overlay, {color::Bgr24, 200, 96, Landscape}), "scene"));
  for (uint32_t colorSpace : colorSpaces)
    EXPECT_TRUE(LooksLike(Blend(overlay, {colorSpace, 200, 96, Landscape}), "scene", 16)) << NameOf(colorSpace);
}

// Black and white have no chroma, so their edges are exact in every layout.
TEST(OverlayBlend, PlacesAndCutsToThePixel) {
  // The box has 21 x 11 pixels and the frame 64 x 48. At -10,-10 there remain 21 - 10 = 11 columns
  // and 11 - 10 = 1 row, and at 63,47 a single pixel. At INT_MAX, adding the width in an int would
  // overflow, so the cutting must not depend on that sum.
  const struct {
    int x, y;
    Extent seen;
  } cases[] = {{4, 6, {4, 6, 21, 11}},
               {5, 7, {5, 7, 21, 11}},
               {-10, -10, {0, 0, 11, 1}},
               {-3, 41, {0, 41, 18, 7}},
               {63, 47, {63, 47, 1, 1}},
               {50, -5, {50, 0, 14, 6}},
               {64, 0, {}},
               {0, 48, {}},
               {-21, 0, {}},
               {INT_MAX, INT_MAX, {}},
               {INT_MIN, INT_MIN, {}}};
  CAVAlphaBlender overlay;
  SetBox(overlay, 0, {0, 0, 21, 11}, White);
  const auto check = [&](uint32_t colorSpace) {
    for (const auto& c : cases) {
      // One object is moved through all the cases, so a position that cuts it must not shrink it
      // for the next one.
      EXPECT_EQ(overlay.MoveObject(0, c.x, c.y, {}), status::Success);
      EXPECT_EQ(ExtentOf(Blend(overlay, {colorSpace, 64, 48})), c.seen)
          << NameOf(colorSpace) << " " << c.x << "," << c.y;
    }
  };
  for (uint32_t colorSpace : colorSpaces) check(colorSpace);
  // Y800 is not in the list above, as it has no chroma and could not pass the tests that look at
  // colors.
  check(color::Y800);
}

// The fields of an interlaced frame differ from row to row where something moves.
TEST(OverlayBlend, KeepsTheFieldsApartAndTransparentPixelsAsTheyAre) {
  // Rows change in pairs: 0 and 1 are blue, 2 and 3 are red. The object starts at the odd position
  // 7,5, so its own pairs of rows and columns do not line up with those of the frame.
  const Painter fields = [](int, int y) { return y / 2 % 2 ? Red : Blue; };
  // The veil is half opaque in its columns 0, 1 and 30 to 39 and transparent between them. Placed
  // at x = 7, it leaves frame columns 9 to 36 clear.
  const RgbaImage veil(40, 24, Plain(White), [](int x, int) { return x < 2 || x > 29 ? 128 : 0; });
  CAVAlphaBlender overlay;
  EXPECT_EQ(overlay.SetBuffer(0, {.target = {7, 5}, .source = veil.Source()}, {}), status::Success);
  for (uint32_t colorSpace : colorSpaces) {
    SCOPED_TRACE(NameOf(colorSpace));
    const Canvas frame(colorSpace, 64, 48, fields);
    const RgbFrame before = frame.Shown(), after = Blend(overlay, frame);
    for (int y = 6; y < 28; ++y) {
      // No difference at all is allowed here. Transparent pixels must not be converted and written
      // back, and half opaque neighbors must not bleed into them.
      for (int x = 10; x < 36; ++x) ASSERT_TRUE(Shows(after, x, y, before.At(x, y), 0));
      ASSERT_TRUE(Shows(after, 41, y, y / 2 % 2 ? Color{238, 143, 143} : Color{143, 143, 238}, 6));
    }
  }
}

TEST(OverlayBlend, RoundsBothSharesDownAndLeavesItsAlphaInTheFourthByte) {
  const struct {
    // The result is object x alpha / 255 plus frame x (255 - alpha) / 255, each rounded down by
    // itself. In the first case 200 x 127 / 255 = 99.6 gives 99. In the last one 1 + 254 makes
    // 255, so the sum still reaches full white.
    uint8_t object, alpha, frame, result;
  } cases[] = {{0, 128, 200, 99}, {255, 128, 0, 128}, {77, 255, 200, 77}, {255, 1, 255, 255}};
  for (const auto& c : cases) {
    CAVAlphaBlender overlay;
    SetBox(overlay, 0, {0, 0, 1, 1}, {c.object, 0, 0}, {}, c.alpha);
    Canvas frame(color::Bgra32, 2, 1, Plain({c.frame, 0, 0}));
    overlay.BlendFrame(frame.Frame(), nullptr, false, 0, 0);
    // The bytes lie as blue, green, red and alpha. The first pixel takes the object's alpha in its
    // fourth byte, and the second, outside the object, keeps its 255.
    EXPECT_EQ(frame.bytes, (std::vector<uint8_t>{0, 0, c.result, c.alpha, 0, 0, c.frame, 255}));
  }
}

// Every alpha meets every value of the object and of the frame, in each channel with another partner.
TEST(OverlayBlend, GivesTheBytesOfTheCompositionPrimitive) {
  constexpr int Side = 256;
  // The column sets the color and the row sets the alpha, so 256 x 256 pixels hold every pair of
  // the two.
  const RgbaImage object(
      Side, Side,
      [](int x, int) {
        return Color{x, 255 - x, x};
      },
      [](int, int y) { return y; });
  // As 37 is odd, x * 37 % 256 takes each of the 256 values once, so blue meets other partners
  // than red and green do.
  const RgbaImage background(Side, Side, [](int x, int) { return Color{x, x, x * 37 % 256}; });
  std::vector<uint8_t> planes[8];
  std::array<uint8_t*, 8> rows;
  for (int i = 0; i < 8; ++i) {
    planes[i].resize(Side * Side);
    rows[i] = planes[i].data();
  }
  // Planes 0 to 3 take the object and 4 to 7 the background, split into one plane per channel.
  uint8_t *const *over = &rows[0], *const *under = &rows[4];
  PrimCopy8uC4P4(object.bytes.data(), 4 * Side, over, Side, Side, Side);
  PrimCopy8uC4P4(background.bytes.data(), 4 * Side, under, Side, Side, Side);
  Canvas frame(color::Bgr24, Side, Side), expected = frame;
  const std::array blueFirst{under[2], under[1], under[0]};
  // The frame must be filled before the composition, which writes its result over the background
  // planes. The same planes then fill the expected picture.
  PrimCopy8uP3C3(blueFirst.data(), Side, frame.bytes.data(), 3 * Side, Side, Side);
  ASSERT_EQ(PrimAlphaComposite8uP4(over, Side, under, Side, under, Side, Side, Side, PrimAlphaOver), PrimOk);
  PrimCopy8uP3C3(blueFirst.data(), Side, expected.bytes.data(), 3 * Side, Side, Side);

  CAVAlphaBlender overlay;
  EXPECT_EQ(overlay.SetBuffer(0, {{}, object.Source()}, {}), status::Success);
  overlay.BlendFrame(frame.Frame(), nullptr, false, 0, 0);
  EXPECT_TRUE(frame.bytes == expected.bytes);
}

TEST(OverlayBlend, DrawsOneStageInTheOrderOfTheObjects) {
  CAVAlphaBlender overlay;
  // Object 300 is set first and still covers object 2 where they overlap, at 10 to 13. The number
  // decides the order within a stage, not the time of the call.
  SetBox(overlay, 300, {10, 10, 8, 8}, Red, {1});
  SetBox(overlay, 2, {6, 6, 8, 8}, Blue, {1});
  const Canvas frame(color::Yv24, 32, 32);
  EXPECT_FALSE(overlay.HasActiveObjects(0));
  EXPECT_EQ(ExtentOf(Blend(overlay, frame, 0)), Extent{});
  EXPECT_TRUE(Shows(Blend(overlay, frame, 1), 12, 12, Red));

  // Stages 0, 1 and 2 are in use here, and 3 is refused.
  EXPECT_EQ(overlay.MoveObject(300, 0, 0, {3}), status::InvalidArgument);
  // A move can also change the stage. Blue is then alone in stage 1 and red alone in stage 2, as
  // the two extents show.
  EXPECT_EQ(overlay.MoveObject(300, 20, 21, {2}), 0u);
  EXPECT_EQ(overlay.MoveObject(7, 0, 0, {0}), 0u); // an empty object stays empty
  EXPECT_FALSE(overlay.HasActiveObjects(0));
  EXPECT_EQ(ExtentOf(Blend(overlay, frame, 1)), (Extent{6, 6, 8, 8}));
  EXPECT_EQ(ExtentOf(Blend(overlay, frame, 2)), (Extent{20, 21, 8, 8}));
  // With an alpha of 0 the object has nothing to show, so its stage no longer counts as active.
  SetBox(overlay, 2, {6, 6, 8, 8}, Blue, {1}, 0);
  EXPECT_FALSE(overlay.HasActiveObjects(1));
}

TEST(OverlayBlend, TheDurationCountsFromTheFirstFrame) {
  CAVAlphaBlender overlay;
  // Asking draws a frame, and the first frame starts the object's time. The order of these checks
  // is therefore part of the test.
  const auto isShownAt = [&](double time) {
    return ExtentOf(Blend(overlay, {color::Yuy2, 16, 16}, 0, time)).width > 0;
  };
  SetBox(overlay, 0, {0, 0, 4, 4}, White, {0, 5.0});
  // This first frame at 10 starts the 5 seconds. The end at 15 still belongs to them, and 15.04
  // does not.
  EXPECT_TRUE(isShownAt(10));
  EXPECT_TRUE(isShownAt(15));
  EXPECT_FALSE(isShownAt(15.04));
  // A move keeps the start at 10 and replaces the duration, so the end is now 10 + 10 = 20.
  EXPECT_EQ(overlay.MoveObject(0, 2, 2, {0, 10.0}), status::Success);
  EXPECT_TRUE(isShownAt(20));
  EXPECT_FALSE(isShownAt(20.04));
  // Setting the object again forgets the old start, so its 5 seconds begin with the next frame, at
  // 100.
  SetBox(overlay, 0, {0, 0, 4, 4}, White, {0, 5.0});
  EXPECT_TRUE(isShownAt(100));
}

TEST(OverlayBlend, WhatIsOverStaysAwayWhenTimesStartOver) {
  CAVAlphaBlender overlay;
  const auto isShownAt = [&](double time) {
    return ExtentOf(Blend(overlay, {color::Yuy2, 64, 32}, 0, time)).width > 0;
  };
  const auto showText = [&] {
    EXPECT_EQ(overlay.SetText(0, {}, {"Goal", TestFont, 0, 12}, {}, {0, 5.0}), status::Success);
  };
  showText();
  EXPECT_TRUE(isShownAt(1000));
  EXPECT_TRUE(isShownAt(1004));
  // The jump back from 1004 to 0 neither ends the object nor gives it new time. One second is
  // left, so it shows at 0.9 and is over at 1.1.
  EXPECT_TRUE(isShownAt(0)) << "four of five seconds are over";
  EXPECT_TRUE(isShownAt(0.9));
  EXPECT_FALSE(isShownAt(1.1));
  EXPECT_FALSE(overlay.HasActiveObjects(0));
  // Once over, it stays over for times in either direction, including those that would have been
  // within its duration.
  for (const double time : {0.0, 1000.0, -1e9, 1.0}) EXPECT_FALSE(isShownAt(time)) << time;
  // About 5 seconds have been used up, so a duration of 4 does not bring the object back, while
  // the 8 seconds below do.
  EXPECT_EQ(overlay.MoveObject(0, 1, 1, {0, 4.0}), status::Success);
  EXPECT_FALSE(isShownAt(1)) << "moved, but not for longer";
  EXPECT_EQ(overlay.MoveObject(0, 1, 1, {0, 8.0}), status::Success);
  EXPECT_TRUE(isShownAt(1));
  // Setting an empty text hides the object, and the move that follows must not show it again.
  EXPECT_EQ(overlay.SetText(0, {}, {}, {}, {}), status::Success);
  EXPECT_EQ(overlay.MoveObject(0, 1, 1, {}), status::Success);
  EXPECT_FALSE(isShownAt(1)) << "hidden";
  showText();
  EXPECT_TRUE(isShownAt(1));
  for (int i = 0; i < 2; ++i) SetBox(overlay, 0, {0, 0, 4, 4}, White, {0, 1.0});
  EXPECT_TRUE(isShownAt(1));
  EXPECT_FALSE(isShownAt(3));
  // The box was first seen at 1, so at 3 its single second is over, but only 2 of the new 5
  // seconds are. Its picture must still be there or be made again.
  EXPECT_EQ(overlay.MoveObject(0, 1, 1, {0, 5.0}), status::Success);
  EXPECT_TRUE(isShownAt(3)) << "a buffer that was rendered into the memory of a text";
}

TEST(OverlayBlend, ObjectsThatAreOverHoldNoImages) {
  CAVAlphaBlender overlay;
  Canvas frame(color::Yv12, 640, 360);
  const auto run = [&](uint32_t objects) {
    for (uint32_t i = 0; i < objects; ++i) {
      const std::string text = "A caption, number " + std::to_string(i);
      EXPECT_EQ(overlay.SetText(i, {0, 0, 600, 80}, {text.c_str(), TestFont, 0, 20}, {}, {0, 5.0}), status::Success);
    }
    overlay.BlendFrame(frame.Frame(), nullptr, false, 0, 0);
    const size_t shown = HeapBytes();
    // At 6 the 5 seconds that began at 0 are over, so this call must let go of the images, not
    // merely skip them.
    overlay.BlendFrame(frame.Frame(), nullptr, false, 0, 6);
    return std::pair(shown, HeapBytes());
  };
  // The run with one text comes first so that memory taken once, such as that for the font, is
  // already in the number compared against.
  const size_t before = run(1).second;
  const auto [shown, after] = run(100);
  // 100 texts must hold over 100,000 bytes each on average while they show, or their release would
  // prove nothing. Afterwards less than 5,000 bytes for each may remain.
  EXPECT_GT(shown, before + 10'000'000);
  EXPECT_LT(after, before + 500'000);
}

TEST(OverlayBlend, MovesAPaddedFrameIntoTheWorkBufferOnlyToDraw) {
  for (uint32_t colorSpace : colorSpaces) {
    SCOPED_TRACE(NameOf(colorSpace));
    CAVAlphaBlender overlay;
    WorkBuffer work;
    Canvas padded(colorSpace, 80, 48, Landscape);
    const Canvas original = padded;
    SourceFrame frame = padded.Frame();
    // The rows are 80 pixels long but only 64 count as picture. The remaining 16 are padding.
    frame.width = 64;
    // This box starts at 64, the first column of the padding, so there is nothing to draw and the
    // frame is not moved.
    SetBox(overlay, 0, {64, 0, 8, 8}, White);
    EXPECT_EQ(overlay.BlendFrame(frame, &work, true, 0, 0), Blended::Untouched);

    SetBox(overlay, 1, {57, 9, 20, 8}, Red);
    ASSERT_EQ(overlay.BlendFrame(frame, &work, true, 0, 0), Blended::InWorkBuffer);
    // The caller's padded frame stays as it was, and the drawing is in the work buffer alone.
    EXPECT_EQ(padded.bytes, original.bytes);
    Canvas packed(colorSpace, 64, 48, Landscape);
    EXPECT_EQ(overlay.BlendFrame(packed.Frame(), nullptr, false, 0, 0), Blended::InPlace);
    // The work buffer holds rows of 64 pixels without padding, so it must match, byte for byte, a
    // packed frame that gets the same objects.
    EXPECT_EQ(std::vector(work.data.get(), work.data.get() + work.size), packed.bytes);
    // A frame that already lies in the work buffer is drawn in place, so several blends can follow
    // one another without moving it again.
    EXPECT_EQ(overlay.BlendFrame({colorSpace, 64, 48, work.data.get(), uint32_t(work.size)}, &work, true, 0, 0),
              Blended::InPlace);
  }
}

TEST(OverlayBlend, StaysInsideFramesOfAnySizeAndLeavesWhatIsNoFrame) {
  CAVAlphaBlender overlay;
  SetBox(overlay, 0, {-1, -1, 20, 20}, White);
  for (uint32_t colorSpace : colorSpaces)
    for (uint32_t size = 0; size < 36; ++size) {
      // The 36 sizes are all those from 1 x 1 to 6 x 6, odd ones included. The box reaches beyond
      // each of them on every side.
      const uint32_t width = 1 + size % 6, height = 1 + size / 6;
      const size_t length = FrameBytes(colorSpace, width, height);
      for (size_t more : {0, 1, 7}) {
        // One byte more than the length passed on serves as a guard. The extra 0, 1 or 7 bytes
        // also give lengths that do not match the plain size.
        std::vector<uint8_t> bytes(length + more + 1, 1);
        overlay.BlendFrame({colorSpace, width, height, bytes.data(), uint32_t(length + more)}, nullptr, false, 0, 0);
        ASSERT_EQ(bytes.back(), 1) << NameOf(colorSpace) << " " << width << "x" << height;
      }
    }
  std::vector<uint8_t> bytes(16 * 16 * 2);
  // A YUY2 frame of 16 x 16 needs 512 bytes and the first entry offers 511. The others have no
  // height, a compressed format and no data.
  const SourceFrame noFrames[] = {{color::Yuy2, 16, 16, bytes.data(), uint32_t(bytes.size() - 1)},
                                  {color::Yuy2, 16, 0, bytes.data(), uint32_t(bytes.size())},
                                  {color::Mjpg, 16, 16, bytes.data(), uint32_t(bytes.size())},
                                  {color::Yuy2, 16, 16, nullptr, uint32_t(bytes.size())}};
  for (const SourceFrame& frame : noFrames)
    EXPECT_EQ(overlay.BlendFrame(frame, nullptr, false, 0, 0), Blended::Untouched);
}

TEST(OverlayBlend, AnObjectChangesBetweenFramesNeverInsideOne) {
  CAVAlphaBlender overlay;
  SetBox(overlay, 0, {0, 0, 32, 32}, White);
  std::atomic<int> fills = 0;
  const auto fill = [&](std::stop_token stop, Color color) {
    // The width runs from 32 to 38, so the box covers the whole frame but its image keeps changing
    // size while other threads use it.
    for (; !stop.stop_requested(); ++fills) SetBox(overlay, 0, {0, 0, 32 + fills % 7, 32}, color);
  };
  // The threads are declared last, so they are stopped and joined before the counter and the
  // overlay go away, even when an ASSERT leaves the test early.
  const std::jthread first(fill, White), second(fill, Black);
  for (int frames = 0; frames < 200 || fills < 200; ++frames) {
    const RgbFrame shown = Blend(overlay, {color::Yv12, 32, 32});
    // Gray would mean a frame without the object, drawn while it was being replaced. The next
    // check finds a mixture, since all pixels must equal the first one.
    ASSERT_FALSE(IsNear(shown.At(0, 0), Gray));
    ASSERT_EQ(ExtentOf(shown, shown.At(0, 0)), Extent{});
  }
}

TEST(OverlayBlend, MemoryStaysFlatWhileObjectsAreSetAndMoved) {
  CAVAlphaBlender overlay;
  Canvas frame(color::Yv12, 160, 120);
  const Canvas studio(color::Yuy2, StudioWidth, StudioHeight, Studio({0, 200, 40}));
  const auto run = [&](int frames) {
    for (int i = 0; i < frames; ++i) {
      // The numbers run from 1000 to 1299, always four digits, so the text itself does not grow.
      EXPECT_EQ(overlay.SetText(0, {}, {std::to_string(1000 + i).c_str(), TestFont, 0, 14}, {}, {}), status::Success);
      EXPECT_EQ(
          overlay.SetBuffer(
              1, {.target = {i % 5, i % 3}, .source = studio.Source(), .key = {ORVA_KEY_GREEN, 32 + i / 50, 1}}, {}),
          status::Success);
      overlay.BlendFrame(frame.Frame(), nullptr, false, 0, i / 30.0);
    }
    return HeapBytes();
  };
  // The first 50 frames fill what is kept for reuse. The next 300 may then add less than 100,000
  // bytes, about 333 a frame, so even a small leak per frame shows.
  const size_t settled = run(50);
  EXPECT_LT(run(300), settled + 100'000);
}

} // namespace
} // namespace orva::test

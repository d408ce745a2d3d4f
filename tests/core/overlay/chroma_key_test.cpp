// This tests keying by color: in overlay objects, and through the exports for the host's own frames.
#include "core/runtime/configuration.h"
#include "include/orva/overlay.h"
#include "tests/core/overlay/canvas.h"

#include <thread>

namespace orva::test {
namespace {

constexpr Color GreenScreen{20, 190, 60}, BlueScreen{20, 60, 200};
// In order: color, threshold, clean-up level, removal of spill, and the threshold for spill.
constexpr ChromaKey SoftGreen{ORVA_KEY_GREEN, 32, 2, 1, 56};

struct Keyed {
  // Everything starts as 1, so a test can tell a plane that was never written from one that was
  // keyed to 0.
  explicit Keyed(size_t pixels) : alpha(pixels, 1), y(pixels, 1), u(pixels, 1), v(pixels, 1), bgra(4 * pixels, 1) {}
  std::vector<uint8_t> alpha, y, u, v, bgra;
  uint32_t result = 0;
};

// The default keyer 63 is accepted and 64 is refused, as the last test here checks. The stride is
// that of the 32-bit image, and 0 leaves it to the export.
Keyed Key(const Canvas& source, const ChromaKey& key, uint32_t alpha = 255, uint32_t keyer = 63, uint32_t stride = 0) {
  Keyed out(source.width * source.height);
  out.result = ORVA_CALCULATE_CHROMAKEY(keyer, source.colorSpace, source.bytes.data(), source.width, source.height, 0,
                                        0, 0, 0, 0, out.alpha.data(), out.y.data(), out.u.data(), out.v.data(),
                                        out.bgra.data(), 0, 0, stride, alpha, key.color, key.threshold,
                                        key.cleanUpLevel, key.removeSpill, key.spillThreshold, 0, nullptr, 0);
  return out;
}

// The frame is blended into by the call itself, through its data pointer; an empty one asks for
// keying alone. The y, u and v planes are not requested and keep their 1s, so callers compare only
// alpha and bgra.
Keyed KeyInBands(const Canvas& source, const ChromaKey& key, const SourceFrame& frame, uint32_t threads) {
  Keyed out(source.width * source.height);
  out.result = ORVA_CALCULATE_CHROMAKEY_MT(0, source.colorSpace, source.bytes.data(), source.width, source.height, 0, 0,
                                           0, 0, 0, out.alpha.data(), nullptr, nullptr, nullptr, out.bgra.data(), 0, 0,
                                           0, 255, key.color, key.threshold, key.cleanUpLevel, key.removeSpill,
                                           key.spillThreshold, frame.colorSpace, frame.data, frame.length, threads);
  return out;
}

// While this lives, new keyers take the soft matting.
struct SoftMatting {
  SoftMatting() { configuration.usesSoftMatting = 1; }
  ~SoftMatting() { configuration.usesSoftMatting = 0; }
};

TEST(ChromaKey, SubjectsStandOnANewBackground) {
  CAVAlphaBlender overlay;
  const auto put = [&](int place, uint32_t colorSpace, Color screen, ChromaKey key, OverlayBorder outline = {}) {
    const std::vector<uint8_t> studio = PaintFrame(colorSpace, StudioWidth, StudioHeight, Studio(screen), true);
    // The places are 110 apart and the studio is 160 wide, so neighbors overlap by 50 and a
    // background that isn't removed hides part of the one before. The columns start at -25, 85 and
    // 195, so in a frame of 332 the outer ones are cut at its sides.
    const OverlayBuffer buffer{{place % 3 * 110 - 25, place / 3 * StudioHeight},
                               {colorSpace, studio.data(), StudioWidth, StudioHeight},
                               {},
                               outline,
                               255,
                               key};
    EXPECT_EQ(overlay.SetBuffer(place, buffer, {}), 0u);
  };
  put(0, color::Yv12, GreenScreen, SoftGreen);
  put(1, color::Yuy2, BlueScreen, {ORVA_KEY_BLUE, 32, 1, 1, 0});
  put(2, color::Bgr24, GreenScreen, {ORVA_KEY_GREEN, 32, 1, 1, 56}, {0xFFFFFF, 3});
  put(3, color::Yv24, {255, 0, 255}, {0xFF00FF, 88});
  // The position matters: places 0 to 3 are set before the switch, 4 and 5 after it.
  const SoftMatting soft;
  put(4, color::Yv12, GreenScreen, {ORVA_KEY_GREEN, 25, 1, 1, 60});
  put(5, color::I420, BlueScreen, {ORVA_KEY_BLUE, 25, 2, 1, 60});
  EXPECT_TRUE(LooksLike(Blend(overlay, {color::Yv12, 332, 240, Landscape}), "keyed"));
}

TEST(ChromaKey, SinglePixels) {
  // Pairs of cases enclose a limit from both sides. For the sample 90, 108, 108 the key takes the
  // pixel at threshold 55 but not at 57, so it goes by the smaller excess, 56.0. Spill is removed
  // at 64 but not at 65, so it goes by the 64.4. The red case fixes the byte order of a key color:
  // 0x0000FF is red.
  const struct {
    const char* what;
    std::vector<uint8_t> yuv;
    ChromaKey key;
    // For "between", the distances 20, 5 and 5 from the key give 400 + 25 + 25 = 450, half way
    // from 300 to 600, and the alpha is 50, a quarter of 200. "near" has 17 * 17 = 289 and "far"
    // 25 * 25 = 625, just beyond the limits on either side.
    std::vector<int> alphaYuv;
  } cases[] = {
      {"green", {145, 54, 34}, {ORVA_KEY_GREEN, 32}, {0, 145, 54, 34}},
      {"grey", {90, 128, 128}, {0xFF00FF00, 32}, {200, 90, 128, 128}},
      {"threshold 0 takes all", {90, 128, 128}, {ORVA_KEY_GREEN, 0}, {0, 90, 128, 128}},
      // Green exceeds red by 56.0 and blue by 64.4 here.
      {"below the threshold", {90, 108, 108}, {ORVA_KEY_GREEN, 57}, {200, 90, 108, 108}},
      {"above it", {90, 108, 108}, {ORVA_KEY_GREEN, 55}, {0, 90, 108, 108}},
      {"spill", {90, 108, 108}, {ORVA_KEY_GREEN, 57, 0, 1, 64}, {200, 90, 126, 131}},
      {"too little spill", {90, 108, 108}, {ORVA_KEY_GREEN, 57, 0, 1, 65}, {200, 90, 108, 108}},
      {"negative spill lifts", {90, 138, 128}, {ORVA_KEY_GREEN, 57, 0, 1, -30}, {200, 102, 130, 119}},
      {"blue", {41, 240, 110}, {ORVA_KEY_BLUE, 32}, {0, 41, 240, 110}},
      {"green before blue", {145, 54, 34}, {ORVA_KEY_BLUE, 32}, {200, 145, 54, 34}},
      {"blue spill", {90, 148, 128}, {ORVA_KEY_BLUE, 60, 0, 1, 10}, {200, 90, 126, 131}},
      // The key is gray with a luma of 126; threshold 117 puts the limits at the squared distances 300 and 600.
      {"near", {143, 128, 128}, {0x808080, 117}, {0, 143, 128, 128}},
      {"between", {146, 133, 123}, {0x808080, 117}, {50, 146, 133, 123}},
      {"far", {151, 128, 128}, {0x808080, 117}, {200, 151, 128, 128}},
      {"threshold 127 takes none", {126, 128, 128}, {0x808080, 127}, {200, 126, 128, 128}},
      {"red", {81, 90, 240}, {0x0000FF, 100}, {0, 81, 90, 240}},
      {"no key writes nothing", {81, 90, 240}, {}, {1, 1, 1, 1}},
  };
  for (const auto& c : cases) {
    Canvas pixel(color::Yv24, 1, 1);
    // Yv24 stores V before U, while the cases are written as Y, U, V.
    pixel.bytes = {c.yuv[0], c.yuv[2], c.yuv[1]};
    // An alpha of 200 instead of 255 shows that pixels which are kept take the caller's alpha.
    const Keyed out = Key(pixel, c.key, 200);
    EXPECT_EQ(out.result, 0u) << c.what;
    EXPECT_EQ((std::vector<int>{out.alpha[0], out.y[0], out.u[0], out.v[0]}), c.alphaYuv) << c.what;
    EXPECT_EQ(out.bgra[3], out.alpha[0]) << c.what;
  }
}

TEST(ChromaKey, CleanUpSmoothsAllButTheRim) {
  const Canvas dot(color::Yv24, 3, 3, [](int x, int y) { return x == 1 && y == 1 ? GreenScreen : Red; });
  const Keyed out = Key(dot, {ORVA_KEY_GREEN, 32, 1});
  // The centre is keyed to 0 and then smoothed with its opaque neighbors: 191 is three quarters of
  // 255, as if the centre itself weighed one quarter. The eight pixels of the rim keep 255.
  EXPECT_EQ(out.alpha, (std::vector<uint8_t>{255, 255, 255, 255, 191, 255, 255, 255, 255}));
  EXPECT_TRUE(IsNear({out.bgra[2], out.bgra[1], out.bgra[0]}, Red, 3));
  EXPECT_EQ(Key(dot, {ORVA_KEY_GREEN, 32, 2}).alpha[4], 0) << "too small for the mask";
}

TEST(ChromaKey, TheOutlineReachesTheEdgeThatCutsTheSubject) {
  // The subject covers columns 20 to 39 and runs from row 10 down to the last row, 47, so the
  // image's lower edge cuts it.
  const Canvas studio(color::Yv24, 64, 48, [](int x, int y) { return x >= 20 && x < 40 && y > 9 ? Red : GreenScreen; });
  CAVAlphaBlender overlay;
  EXPECT_EQ(overlay.SetBuffer(0, {{}, studio.Source(), {}, {0xFFFFFF, 6}, 255, {ORVA_KEY_GREEN, 32, 1}}, {}), 0u);
  const RgbFrame shown = Blend(overlay, {color::Yv24, 64, 48});
  // An outline of 6 covers columns 14 to 19 and 40 to 45, so 16 and 43 are white while 10 and 49
  // are still gray. Rows 46 and 47 are where an outline that stops short of the edge would show.
  for (const int y : {20, 40, 46, 47}) {
    EXPECT_TRUE(Shows(shown, 30, y, Red)) << y;
    EXPECT_TRUE(Shows(shown, 16, y, White) && Shows(shown, 43, y, White)) << y;
    EXPECT_TRUE(Shows(shown, 10, y, Gray) && Shows(shown, 49, y, Gray)) << y;
  }
}

// The same colors have other samples there.
TEST(ChromaKey, HdIsKeyedLikeSmallerFrames) {
  const Color dimScreen{90, 130, 85}, spilled{120, 150, 110};
  // With the first key, dimScreen is keyed, as its green exceeds red by 40 and the threshold is
  // 35. The color spilled exceeds it by only 30, so it stays and loses its spill. The second key
  // is 90, 130, 90 in either byte order, close to dimScreen.
  for (const ChromaKey& key : {ChromaKey{ORVA_KEY_GREEN, 35, 0, 1, 20}, ChromaKey{0x5A825A, 100}})
    for (const Color& color : {dimScreen, spilled, Red}) {
      // Only the width differs, so 1280 alone has to select the other conversion. The tolerances
      // leave room for rounding in the two sets of samples.
      const Keyed sd = Key({color::Yv24, 16, 2, Plain(color)}, key),
                  hd = Key({color::Yv24, 1280, 2, Plain(color)}, key);
      EXPECT_NEAR(sd.alpha[0], hd.alpha[0], 12) << color.red;
      for (int c = 0; c < 3; ++c) EXPECT_NEAR(sd.bgra[c], hd.bgra[c], 6) << color.red;
    }
}

TEST(ChromaKey, AnEmptyStudioShowsNothing) {
  const Canvas studio(color::Yv12, 32, 32, Plain(GreenScreen));
  CAVAlphaBlender overlay;
  EXPECT_EQ(overlay.SetBuffer(0, {{}, studio.Source(), {}, {0xFFFFFF, 4}, 255, SoftGreen}, {}), 0u);
  // With no subject there must be no outline either, although one is set.
  EXPECT_EQ(ExtentOf(Blend(overlay)), Extent{});
}

TEST(ChromaKey, BandsGiveWhatOneThreadGivesWithoutSeams) {
  // So 7 threads can't get bands of equal height, and 1000 threads are more than there are rows.
  // SoftGreen also cleans up, which needs rows from beyond a band's border.
  const Canvas studio(color::Yv12, StudioWidth, 118, Studio(GreenScreen)); // the height is twice a prime
  const Keyed whole = Key(studio, SoftGreen);
  CAVAlphaBlender overlay;
  EXPECT_EQ(overlay.SetBuffer(0, {.target = {}, .source = studio.Source(), .key = SoftGreen}, {}), status::Success);
  for (uint32_t colorSpace : {color::Yv12, color::Yuy2, color::Nv12, color::Bgr24})
    for (uint32_t threads : {0, 1, 7, 1000}) {
      SCOPED_TRACE(FindColorSpace(colorSpace)->name + (" on " + std::to_string(threads)));
      // The copy is taken before keying, because KeyInBands blends into the frame. The overlay
      // then blends the same subject into the copy, and both must agree to the byte.
      Canvas frame(colorSpace, studio.width, studio.height, Landscape), expected = frame;
      KeyInBands(studio, {ORVA_KEY_BLUE, 32}, {}, threads); // it must leave nothing behind
      const Keyed bands = KeyInBands(studio, SoftGreen, frame.Frame(), threads);
      ASSERT_EQ(bands.result, 0u);
      EXPECT_TRUE(bands.alpha == whole.alpha);
      EXPECT_TRUE(bands.bgra == whole.bgra);
      overlay.BlendFrame(expected.Frame(), nullptr, false, 0, 0);
      EXPECT_TRUE(frame.bytes == expected.bytes);
    }
}

TEST(ChromaKey, CallsSideBySideDoNotMix) {
  const auto run = [](Color screen, uint32_t key) {
    const Canvas studio(color::Yv12, StudioWidth, StudioHeight, Studio(screen));
    // Both threads use keyer 0 with different keys, and even the expected image is made while the
    // other thread may be keying.
    const Keyed expected = Key(studio, {key, 32, 1}, 255, 0);
    for (int i = 0; i < 20; ++i) EXPECT_TRUE(KeyInBands(studio, {key, 32, 1}, {}, 3).bgra == expected.bgra);
  };
  // The destructors join both threads, so all their checks are done before the test ends.
  const std::jthread green(run, GreenScreen, ORVA_KEY_GREEN), blue(run, BlueScreen, ORVA_KEY_BLUE);
}

TEST(ChromaKey, WhatDoesNotFitIsRefusedAndNothingWritten) {
  Canvas studio(color::Yv12, 16, 16), shortFrame(color::Yuy2, 16, 14);
  const std::pair<Keyed, uint32_t> calls[] = {
      {Key(studio, SoftGreen, 255, 64), status::InvalidArgument},
      {Key(studio, SoftGreen, 255, 0, 16), status::InvalidArgument}, // the rows are too short for the 32-bit image
      {Key({color::Nv12, 16, 16}, SoftGreen), status::NotSupported},
      {Key(studio, SoftGreen, 0), 0},
      {KeyInBands({color::I420, 16, 16}, SoftGreen, {}, 2), status::NotSupported},
      {KeyInBands(studio, SoftGreen, shortFrame.Frame(), 2), status::InvalidArgument},
      {KeyInBands(studio, SoftGreen, {color::Mjpg, 0, 0, shortFrame.bytes.data(), 99}, 2), status::NotSupported},
  };
  for (const auto& [out, result] : calls) {
    EXPECT_EQ(out.result, result);
    // A fresh Keyed holds only 1s, so equality means that the alpha plane was not touched.
    EXPECT_TRUE(out.alpha == Keyed(16 * 16).alpha);
  }
}

} // namespace
} // namespace orva::test

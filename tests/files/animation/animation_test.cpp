// This tests animation clips as a host uses them, and judges them by the pixels of the stage.
#include "include/orva/animation.h"
#include "include/orva/device.h"
#include "include/orva/utilities.h"
#include "tests/recording/host.h"
#include "tests/support/paths.h"

#include <fstream>

namespace orva::test {
namespace {

constexpr Color Red = {200, 40, 40}, Green = {40, 200, 40}, Blue = {40, 40, 200}, White = {255, 255, 255}, Black = {};
const std::string Stage = "[STAGE]\nWIDTH=128\nHEIGHT=64\nCOLOR.SPACE=BGR24\nFRAMES=11\nSPRITES=2\n";

class Animation : public testing::Test {
 protected:
  ~Animation() override { ORVA_DESTROY_ANIMATION_CLIP(clip); }

  uint32_t Open(const std::string& path) {
    return ORVA_CREATE_ANIMATION_CLIP(path.c_str(), &clip, &frames, &sprites, &colorSpace, &width, &height);
  }
  uint32_t Load(const std::string& text) {
    std::ofstream(directory.File("clip.ini")) << text;
    return Open(directory.File("clip.ini"));
  }
  // The image is red on the left and green on the right.
  void GiveHalves(uint32_t sprite, Color left = Red, Color right = Green) {
    const auto frame = PaintFrame(ORVA_COLOR_YUY2, 32, 32, [&](int x, int) { return x < 16 ? left : right; });
    ASSERT_EQ(
        ORVA_SET_ANIMATION_CLIP_SPRITE_BUFFER(clip, sprite, ORVA_COLOR_YUY2, 32, 32, frame.data(), LengthOf(frame), 0),
        0u);
  }
  RgbFrame Render(uint32_t frame) {
    uint8_t* pixels = nullptr;
    uint32_t length = 0;
    EXPECT_EQ(ORVA_SEEK_ANIMATION_CLIP(clip, frame, &pixels, &length, 1), 0u);
    return ReadFrame(colorSpace, int(width), int(height), {pixels, length}, /*rgbTopFirst=*/true);
  }

  TemporaryDirectory directory;
  void* clip = nullptr;
  uint32_t frames = 0, sprites = 0, colorSpace = 0, width = 0, height = 0;
};

TEST_F(Animation, TheExampleMovesOneSourceAndRevealsTheOther) {
  ASSERT_EQ(Open(SourcePath("examples/picture_in_picture.ini")), 0u);
  EXPECT_EQ((std::vector{frames, sprites, colorSpace, width, height}),
            (std::vector{61u, 2u, ORVA_COLOR_YV12, 1280u, 720u}));
  GiveHalves(0);
  GiveHalves(1, Blue, Blue);
  EXPECT_TRUE(IsNear(Render(0).At(100, 700), Red));
  const RgbFrame halfWay = Render(40);
  EXPECT_TRUE(IsNear(halfWay.At(950, 50), Red));
  EXPECT_TRUE(IsNear(halfWay.At(1200, 200), Green));
  EXPECT_TRUE(IsNear(halfWay.At(100, 170), Blue));
  EXPECT_TRUE(IsNear(halfWay.At(100, 190), {0x10, 0x20, 0x30}));
  int32_t x, y, boxWidth, boxHeight;
  ASSERT_EQ(ORVA_GET_ANIMATION_CLIP_SPRITE_TRANSFORM_PROPERTY(clip, 0, 15, &x, &y, &boxWidth, &boxHeight), 0u);
  EXPECT_EQ((std::vector{x, y, boxWidth, boxHeight}), (std::vector{460, 20, 800, 450}));
}

TEST_F(Animation, StepsStayAtTheEndUnlessTheClipIsStarted) {
  ASSERT_EQ(Load(Stage), 0u);
  uint8_t* pixels;
  uint32_t length;
  const auto step = [&] {
    uint32_t frame = 99;
    EXPECT_EQ(ORVA_STEP_ANIMATION_CLIP(clip, &frame, &pixels, &length, 0), 0u);
    return frame;
  };
  EXPECT_EQ(step(), 0u);
  Render(8);
  EXPECT_EQ((std::vector{step(), step(), step()}), (std::vector{9u, 10u, 10u}));
  ASSERT_EQ(ORVA_START_ANIMATION_CLIP(clip), 0u);
  EXPECT_EQ((std::vector{step(), step(), step()}), (std::vector{10u, 0u, 1u}));
  EXPECT_EQ(ORVA_SEEK_ANIMATION_CLIP(clip, 11, &pixels, &length, 1), ORVA_STATUS_FAILED);
}

TEST_F(Animation, EveryPropertyShowsOnTheStage) {
  ASSERT_EQ(Load(Stage), 0u);
  GiveHalves(1);
  const auto place = [&](int x, int size) {
    return ORVA_SET_ANIMATION_CLIP_SPRITE_TRANSFORM_PROPERTY(clip, 1, 0, x, 0, size, 64);
  };
  const struct {
    const char* what;
    std::function<uint32_t()> change;
    Color at10, at50, at100;
  } steps[] = {
      {"nothing", [] { return 0u; }, Red, Red, Green},
      {"fit", [&] { return ORVA_SET_ANIMATION_CLIP_SPRITE_SCALE_PROPERTY(clip, 1, ORVA_SCALE_FIT); }, Black, Red,
       Black},
      {"fill", [&] { return ORVA_SET_ANIMATION_CLIP_SPRITE_SCALE_PROPERTY(clip, 1, 7); }, Red, Red, Green},
      {"mirror", [&] { return ORVA_SET_ANIMATION_CLIP_SPRITE_MIRROR_PROPERTY(clip, 1, 9); }, Green, Green, Red},
      {"half off the stage", [&] { return place(-64, 128); }, Red, Red, Black},
      {"huge", [&] { return place(0, 1'000'000); }, Green, Green, Green},
      {"alpha",
       [&] { return place(0, 128) | ORVA_SET_ANIMATION_CLIP_SPRITE_ALPHA_PROPERTY(clip, 1, 0, 0.5); },
       {20, 100, 20},
       {20, 100, 20},
       {100, 20, 20}},
      {"blinds", [&] { return ORVA_SET_ANIMATION_CLIP_SPRITE_BLINDS_PROPERTY(clip, 1, ORVA_BLINDS_VERTICAL, 2, 1); },
       Black, Green, Red},
      {"a sprite below",
       [&] {
         GiveHalves(0, White, White);
         return 0u;
       },
       White, Green, Red},
      {"z-order", [&] { return ORVA_SET_ANIMATION_CLIP_SPRITE_ZORDER_PROPERTY(clip, 0, 5); }, White, White, White}};
  for (const auto& step : steps) {
    ASSERT_EQ(step.change(), 0u) << step.what;
    const RgbFrame stage = Render(3);
    EXPECT_TRUE(IsNear(stage.At(10, 30), step.at10) && IsNear(stage.At(50, 30), step.at50) &&
                IsNear(stage.At(100, 30), step.at100))
        << step.what;
  }
  uint32_t axis = 0;
  EXPECT_EQ(ORVA_GET_ANIMATION_CLIP_SPRITE_MIRROR_PROPERTY(clip, 1, &axis), 0u);
  EXPECT_EQ(axis, 3u);
  EXPECT_EQ(ORVA_GET_ANIMATION_CLIP_SPRITE_MIRROR_PROPERTY(clip, 2, &axis), ORVA_STATUS_FAILED);
  EXPECT_EQ(ORVA_SET_ANIMATION_CLIP_SPRITE_ALPHA_PROPERTY(clip, 1, 0, NAN), ORVA_STATUS_FAILED);
}

TEST_F(Animation, ImagesComeFromFilesAndBuffersAreChecked) {
  const auto frame = NumberedFrame(ORVA_COLOR_YV12, 128, 64, 21);
  ASSERT_EQ(ORVA_SNAPSHOT_BUFFER_TO_JPG_EX(directory.File("a.png").c_str(), ORVA_COLOR_YV12, frame.data(), 128, 64, 128,
                                           0, 0, 0, 0, 0, 0, 90, 0, 0, nullptr, nullptr, nullptr, nullptr),
            0u);
  ASSERT_EQ(Load(Stage + "[SPRITE.0]\nIMAGE=a.png"), 0u);
  EXPECT_EQ(ReadNumber(Render(0)), 21);
  EXPECT_EQ(ORVA_SET_ANIMATION_CLIP_SPRITE_PICTURE(clip, 1, "logo.gif"), ORVA_STATUS_NOT_SUPPORTED);
  EXPECT_EQ(ORVA_SET_ANIMATION_CLIP_SPRITE_PICTURE(clip, 2, directory.File("a.png").c_str()),
            ORVA_STATUS_INVALID_ARGUMENT);
  const auto give = [&](uint32_t sprite, uint32_t length, uint32_t cropY) {
    return ORVA_SET_ANIMATION_CLIP_SPRITE_BUFFER_EX(clip, sprite, ORVA_COLOR_YV12, 128, 64, frame.data(), length, 100,
                                                    cropY, 20, 20, 1);
  };
  EXPECT_EQ(give(2, LengthOf(frame), 30), ORVA_STATUS_NOT_USABLE);
  EXPECT_EQ(give(1, 100, 30), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(give(1, LengthOf(frame), 50), ORVA_STATUS_INVALID_ARGUMENT);
  ASSERT_EQ(give(1, LengthOf(frame), 30), 0u);
  EXPECT_TRUE(IsNear(Render(0).At(5, 5), BarColors[2]));
}

// The image has 16 x 16 pixels: on the right a light red, on the left black that is wholly transparent.
std::string HalfTransparentBmp() {
  std::string file = "BM";
  const auto add = [&](uint32_t word) { file.append(reinterpret_cast<const char*>(&word), sizeof word); };
  for (const uint32_t word : {54 + 1024, 0, 54, 40, 16, 16, 32 << 16 | 1, 0, 1024, 0, 0, 0, 0}) add(word);
  for (int pixel = 0; pixel < 256; ++pixel) add(pixel % 16 < 8 ? 0 : 0xFFFFC0C0);
  return file;
}

TEST_F(Animation, SpritesAreBlendedInEveryColorSpace) {
  directory.Write("logo.bmp", HalfTransparentBmp());
  for (const std::string name : {"YUY2", "UYVY", "YV12", "I420", "NV12", "RGB24", "BGR24", "RGBA32", "BGRA32"}) {
    SCOPED_TRACE(name);
    ORVA_DESTROY_ANIMATION_CLIP(clip);
    ASSERT_EQ(Load("[STAGE]\nBACKGROUND=C0C0FF\nCOLOR.SPACE=" + name + "\n" + Stage.substr(8) +
                   "[SPRITE.0]\nKEY.0=0 0 0 40 20 1\nKEY.1=1 3 5 41 21 1\nKEY.2=2 3 5 41 21 0.5\n"
                   "[SPRITE.1]\nIMAGE=logo.bmp\nKEY.0=0 61 1 63 31 1"),
              0u);
    constexpr Color Back = {192, 192, 255};
    GiveHalves(0);
    for (const uint32_t frame : {0, 1}) { // the sprite stands on the grid of the chroma samples, and beside it
      const RgbFrame stage = Render(frame);
      EXPECT_TRUE(IsNear(stage.At(10, 10), Red) && IsNear(stage.At(34, 10), Green)) << frame;
      EXPECT_TRUE(IsNear(stage.At(10, 50), Back) && IsNear(stage.At(50, 10), Back)) << frame;
      EXPECT_TRUE(IsNear(stage.At(70, 10), Back) && IsNear(stage.At(110, 10), {255, 192, 192})) << frame;
      for (int x = 80; x < 105; ++x) EXPECT_NEAR(stage.At(x, 10).green, 192, 10) << "a dark seam at " << x;
    }
    EXPECT_TRUE(IsNear(Render(2).At(10, 10), {196, 116, 147}));
    GiveHalves(0, Black, Black); // nothing but the image changes
    EXPECT_TRUE(IsNear(Render(2).At(10, 10), {96, 96, 127}));
  }
}

TEST_F(Animation, SlowSpritesMoveByPartsOfAPixel) {
  for (const std::string name : {"YUY2", "YV12", "BGR24"}) {
    SCOPED_TRACE(name);
    ORVA_DESTROY_ANIMATION_CLIP(clip);
    ASSERT_EQ(Load("[STAGE]\nCOLOR.SPACE=" + name + "\n" + Stage.substr(8) +
                   "[SPRITE.0]\nKEY.0=0 20 10 40 30 1\nKEY.1=10 21 10 42 30 1"),
              0u);
    GiveHalves(0, White, White);
    for (const uint32_t frame : {0, 3, 5, 8, 10}) {
      const RgbFrame stage = Render(frame);
      const double shift = frame / 10.0;
      EXPECT_NEAR(stage.At(20, 20).green, 255 * (1 - shift), 8) << frame;
      EXPECT_NEAR(stage.At(60, 20).green + stage.At(61, 20).green + stage.At(62, 20).green, 255 * 3 * shift, 20)
          << frame;
      for (int x = 21; x < 60; ++x) ASSERT_TRUE(IsNear(stage.At(x, 20), White)) << frame << " at " << x;
      EXPECT_TRUE(IsNear(stage.At(18, 20), Black) && IsNear(stage.At(64, 20), Black)) << frame;
    }
  }
}

TEST_F(Animation, APictureOverTheWholeStageMovesByPartsOfAPixelToo) {
  for (const std::string name : {"YUY2", "YV12", "I420"}) {
    SCOPED_TRACE(name);
    ORVA_DESTROY_ANIMATION_CLIP(clip);
    ASSERT_EQ(Load("[STAGE]\nCOLOR.SPACE=" + name + "\n" + Stage.substr(8) +
                   "[SPRITE.0]\nKEY.0=0 -4 -4 136 72 1\nKEY.1=10 -3 -4 136 72 1"),
              0u);
    double first = 0;
    for (const uint32_t frame : {0, 5, 10}) {
      GiveHalves(0);
      const RgbFrame stage = Render(frame);
      double redPixels = 0;
      for (int x = 0; x < 128; ++x)
        redPixels += double(Green.green - stage.At(x, 30).green) / (Green.green - Red.green);
      if (frame == 0) first = redPixels;
      EXPECT_NEAR(first, 64, 1);
      EXPECT_NEAR(redPixels - first, frame / 10.0, 0.1);
      for (const int y : {0, 63}) EXPECT_TRUE(IsNear(stage.At(0, y), Red) && IsNear(stage.At(127, y), Green)) << y;
    }
  }
}

TEST_F(Animation, TheFourthByteOfABufferIsNoAlpha) {
  ASSERT_EQ(Load("[STAGE]\nCOLOR.SPACE=BGRA32\n" + Stage.substr(8) +
                 "[SPRITE.0]\nKEY.0=0 0 0 128 64 1\nKEY.1=1 0 0 128 64 0.5"),
            0u);
  const std::vector<uint32_t> white(128 * 64, 0x00FFFFFF);
  ASSERT_EQ(
      ORVA_SET_ANIMATION_CLIP_SPRITE_BUFFER(clip, 0, ORVA_COLOR_BGRA32, 128, 64, BytesOf(white), LengthOf(white), 0),
      0u);
  for (const int expected : {255, 128}) {
    uint32_t frame, length;
    uint8_t* pixels;
    ASSERT_EQ(ORVA_STEP_ANIMATION_CLIP(clip, &frame, &pixels, &length, 1), 0u);
    EXPECT_NEAR(pixels[0], expected, 1);
    EXPECT_EQ(pixels[3], 255);
  }
}

TEST_F(Animation, BadFilesAreRejected) {
  const std::string sprite = Stage + "[SPRITE.1]\n";
  for (const std::string& text :
       {std::string("\xFF\xFE\x01"), "[STAGE]\nWIDTH=99999\n" + Stage.substr(8),
        "[STAGE]\nSPRITES=-1\n" + Stage.substr(8), Stage + "BACKGROUND=1FFFFFFFF\n",
        "[STAGE]\nCOLOR.SPACE=YV12\nHEIGHT=63\n" + Stage.substr(8), sprite + "IMAGE=none.png",
        sprite + "KEY.0=11 0 0 9 9 1", sprite + "KEY.0=0 1e30 0 9 9 1", sprite + "KEY.0=0 0 0 9",
        sprite + "KEY.0=0 0 0 9 9 0,5", sprite + "BLINDS.TYPE=1\nBLINDS.SLICES=0", sprite + "Z.ORDER=-1"})
    EXPECT_EQ(Load(text), ORVA_STATUS_CLIP_REJECTED) << text;
  EXPECT_EQ(Open("/dev/zero"), ORVA_STATUS_CLIP_REJECTED);
  EXPECT_EQ(clip, nullptr);
}

TEST_F(Animation, ADeviceFeedsASpriteAndEitherMayGoFirst) {
  setenv("ORVA_SIMULATED_DEVICES", "GU3925 PCI=format 640x480 30", 1);
  for (const bool deviceGoesFirst : {true, false}) {
    void* device = nullptr;
    ASSERT_EQ(ORVA_CREATE("GU3925 PCI", 0, 0, &device, 0, 0), 0u);
    const uint32_t delivered = deviceGoesFirst ? ORVA_COLOR_YUY2 : ORVA_COLOR_RGB24;
    ASSERT_EQ(ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT(device, delivered, 640, 480, 0, 30), 0u);
    ASSERT_EQ(Load(Stage), 0u);
    EXPECT_EQ(ORVA_SET_ANIMATION_CLIP_SPRITE_SOURCE(clip, 0, clip, 0, 0), ORVA_STATUS_INVALID_ARGUMENT);
    ASSERT_EQ(ORVA_SET_ANIMATION_CLIP_SPRITE_SOURCE(clip, 0, device, 1, 0), 0u);
    ASSERT_EQ(ORVA_RUN(device), 0u);
    EXPECT_TRUE(WaitUntil([&] {
      const RgbFrame stage = Render(0);
      return HasBars(stage) && ReadNumber(stage) > 3;
    }));
    if (deviceGoesFirst) {
      ASSERT_EQ(ORVA_DESTROY(device), 0u);
      EXPECT_TRUE(IsNear(Render(0).At(20, 50), Black));
    }
    ASSERT_EQ(ORVA_DESTROY_ANIMATION_CLIP(clip), 0u);
    ORVA_DESTROY(device);
  }
}

} // namespace
} // namespace orva::test

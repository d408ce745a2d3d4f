/*
 * Sends painted frames through a decoder or a card and reads them back, from the engine's surface
 * or from a screenshot of a window on a virtual server. View opens a decoder, sets a 128 x 64
 * format and runs it; a test then shows a numbered frame and looks for the number and the colour
 * bars. Drawing in a window takes its own time, so those tests poll with Shows, while the surface
 * is read directly. The window tests are repeated for servers with different depths and with or
 * without shared memory.
 */
#include "engine/engine.h"
#include "tests/engine/capture/rig.h"
#include "tests/support/process.h"
#include "tests/support/virtual_display.h"

namespace orva::test {
namespace {

constexpr Color Black = {0, 0, 0}, White = {255, 255, 255}, Gray = {128, 128, 128};
constexpr Color Red = BarColors[0], Green = BarColors[1], Blue = BarColors[2];

// This is a running display of 128 x 64 frames.
class View : public Opened {
 public:
  explicit View(const DecoderRecord& record, const char* name = "YV12", uint32_t colorSpace = color::Yv12)
      : Opened(name, record), colorSpace(colorSpace) {
    // RGB formats are set as colour space 0, and the bit count alone tells 24 from 32 bits.
    const bool isRgb = colorSpace <= color::Bgra32;
    EXPECT_TRUE(
        LUMSDK_SET_FORMAT(*this, isRgb ? 0 : colorSpace, 128, 64, FindColorSpace(colorSpace)->bitsPerPixel, 30.0));
    LUMSDK_RUN(*this);
    // The result is thrown away. The first read tells the engine that somebody wants copies of the
    // frames, as the test with the card shows; without it the next frame might not be kept.
    if (!record.window) Surface(*this);
  }
  // With 1 as the last argument the frame is taken at the size that was set. A size can be given
  // there instead, as width << 16 | height.
  bool Show(const std::vector<uint8_t>& frame) const {
    return LUMSDK_CODEC_DECODE(*this, frame.data(), uint32_t(frame.size()), 1);
  }
  bool ShowNumber(uint32_t number) const { return Show(NumberedFrame(colorSpace, 128, 64, number)); }

 private:
  const uint32_t colorSpace;
};

bool Shows(TestWindow& window, int number) {
  return WaitUntil([&] {
    const RgbFrame image = window.Screenshot();
    return ReadNumber(image) == number && HasBars(image, 8);
  });
}

TEST(Display, ShowsEveryLayoutUprightInItsColors) {
  const std::pair<const char*, uint32_t> layouts[] = {
      {"RGB24", color::Bgr24}, {"RGB32", color::Bgra32}, {"YUY2", color::Yuy2}, {"YV12", color::Yv12},
      {"I420", color::I420},   {"NV12", color::Nv12},    {"YV24", color::Yv24}, {"P010", color::P010},
      {"P210", color::P210},   {"Y416", color::Y416},    {"YUY2", color::Bgr24} /* the format counts, not the name */};
  for (const auto& [name, colorSpace] : layouts) {
    const View view({}, name, colorSpace);
    ASSERT_TRUE(view.ShowNumber(0x1234)) << name;
    // Both reads come after a single frame, so a read must not use it up. The size 333 x 77 makes
    // the engine scale by uneven factors.
    for (const RgbFrame& image : {Surface(view), Surface(view, 333, 77)}) {
      EXPECT_EQ(ReadNumber(image), 0x1234) << name;
      EXPECT_TRUE(HasBars(image, 8)) << name;
    }
  }
}

TEST(Display, FollowsItsSettings) {
  struct Probe {
    // Shares of the image's width and height, from 0 at the left or top to nearly 1 at the right
    // or bottom.
    double x, y;
    Color color;
  };
  struct Case {
    const char* name;
    uint32_t keepAspect;
    std::function<void(EngineHandle)> set;
    std::vector<Probe> probes; // the window is square; the frame is twice as wide as high, and white only top left
  };
  // The expected colours fit a red of {200, 40, 40} and a neutral setting of 128. Brightness 168
  // adds 40, and contrast 64 halves. Without saturation the luma remains: 0.299 * 200 + 0.587 * 40
  // + 0.114 * 40 = 88. Hue 0 is half a turn and mirrors the colour around that luma: 88 - 112 is
  // clamped to 0, and 88 + 48 gives 136.
  const auto control = [](uint32_t property, uint32_t value) {
    return [=](EngineHandle h) { LUMSDK_SET_VIDEOPROCAMP_DISPLAY_PROPERTY(h, property, value); };
  };
  // At its own shape the frame fills half the height of the square, from 0.25 to 0.75, and at 1:2
  // half the width; the probes lie 0.01 to either side of these borders. The region that starts at
  // column 100 has the largest possible size, so adding the two would overflow 32 bits; it has to
  // end at the frame's edge, which leaves 28 columns of blue.
  const Case cases[] = {
      {"fills", 0, [](EngineHandle) {}, {{0, 0, White}, {0, 0.99, Red}, {0.99, 0.99, Blue}}},
      {"keeps its shape",
       1,
       [](EngineHandle) {},
       {{0, 0.24, Black}, {0, 0.26, White}, {0, 0.74, Red}, {0, 0.76, Black}}},
      {"1:2",
       0,
       [](EngineHandle h) { LUMSDK_SET_ASPECT_RATIO(h, 1 << 12 | 2, 0); },
       {{0.24, 0.9, Black}, {0.26, 0.9, Red}, {0.74, 0.9, Blue}, {0.76, 0.9, Black}}},
      {"left to right", 0, [](EngineHandle h) { LUMSDK_SET_MIRROR(h, 1, 0, 0); }, {{0.99, 0, White}, {0, 0.99, Blue}}},
      {"upside down", 0, [](EngineHandle h) { LUMSDK_SET_MIRROR(h, 0, 1, 0); }, {{0, 0.99, White}, {0, 0, Red}}},
      {"region",
       0,
       [](EngineHandle h) { LUMSDK_SET_REGION_DISPLAY(h, 48, 32, 32, 16, 0); },
       {{0, 0, Green}, {0.99, 0.99, Green}}},
      {"region over the edge",
       0,
       [](EngineHandle h) { LUMSDK_SET_REGION_DISPLAY(h, 100, 32, ~0u, ~0u, 0); },
       {{0, 0, Blue}, {0.99, 0.99, Blue}}},
      {"brightness", 0, control(0, 168), {{0.1, 0.9, {240, 80, 80}}}},
      {"contrast", 0, control(1, 64), {{0.1, 0.9, {100, 20, 20}}}},
      {"hue", 0, control(2, 0), {{0.1, 0.9, {0, 136, 136}}, {0, 0, White}}},
      {"saturation", 0, control(3, 0), {{0.1, 0.9, {88, 88, 88}}}},
  };
  for (const Case& c : cases) {
    const View view({.keepAspect = c.keepAspect});
    // The frame comes before the setting, so a setting has to work on a picture that is already
    // there.
    view.ShowNumber(1);
    c.set(view);
    const RgbFrame image = Surface(view, 202, 202);
    for (const Probe& probe : c.probes)
      EXPECT_TRUE(IsNear(image.AtShare(probe.x, probe.y), probe.color)) << c.name << " " << probe.x << " " << probe.y;
  }
}

TEST(Display, SharpensAndSoftensEdges) {
  const View view({}, "RGB32", color::Bgra32);
  // The edge lies between columns 63 and 64 and is a step of 64. In Bgra32 no chroma subsampling
  // blurs it beforehand.
  view.Show(PaintFrame(color::Bgra32, 128, 64, [](int x, int) { return x < 64 ? Color{64, 64, 64} : Gray; }));
  // 128 leaves the step of 64 as it is, 0 halves it to 32, and 255 raises it by half to 96.
  for (const auto& [sharpness, step] : {std::pair(0u, 32), {128u, 64}, {255u, 96}}) {
    ASSERT_TRUE(LUMSDK_SET_VIDEOPROCAMP_PROPERTY(view, 4, sharpness));
    const RgbFrame image = Surface(view);
    EXPECT_NEAR(image.At(64, 30).red - image.At(63, 30).red, step, 3);
    // Away from the edge the picture must stay exact, hence the tolerance of 0.
    EXPECT_TRUE(IsNear(image.At(100, 30), Gray, 0));
  }
  EXPECT_FALSE(LUMSDK_SET_VIDEOPROCAMP_PROPERTY(view, 4, 256));
  EXPECT_FALSE(LUMSDK_SET_VIDEOPROCAMP_PROPERTY(view, 5, 0));
}

TEST(Display, RefusesWhatItCannotShowAndTakesTheSizeThatComesWithAFrame) {
  const View view({});
  EXPECT_FALSE(view.Show(std::vector<uint8_t>(FrameBytes(color::Yv12, 128, 64) - 1)));
  const auto larger = NumberedFrame(color::Yv12, 256, 96, 7);
  // 256 x 98 in Yv12 needs 37632 bytes, but the frame has the 36864 of 256 x 96. The surface must
  // still be empty after both refusals.
  EXPECT_FALSE(LUMSDK_CODEC_DECODE(view, larger.data(), uint32_t(larger.size()), 256 << 16 | 98));
  EXPECT_EQ(Surface(view).width, 0);
  EXPECT_TRUE(LUMSDK_CODEC_DECODE(view, larger.data(), uint32_t(larger.size()), 256 << 16 | 96));
  EXPECT_EQ(std::pair(Surface(view).width, ReadNumber(Surface(view))), std::pair(256, 7));
  LUMSDK_STOP(view);
  EXPECT_FALSE(view.ShowNumber(1));
}

TEST(Display, OfACardShowsWhatTheCallbackDrewAndLetThroughOnceSomebodyLooks) {
  const ScriptedDevices devices("Card=format 128x64 30,speed max,pictures 3");
  Receiver video;
  // The count runs on over both batches of three. Nobody has looked during the first, so its
  // frames aren't copied, and the read that finds nothing asks for the later ones. In the second
  // batch 104 is let through while 105 and 106 are refused with 0, so 104 stays on the surface.
  video.react = [count = 0](uint8_t* frame) mutable {
    const auto drawn = NumberedFrame(color::Yuy2, 128, 64, 100 + ++count);
    std::ranges::copy(drawn, frame);
    return int(count != 3 && count < 5);
  };
  const Opened card("Card", video.Pin());
  LUMSDK_RUN(card);
  video.Await(3);
  EXPECT_EQ(Surface(card).width, 0) << "no frame was copied for nobody";
  card.Command("pictures 3");
  video.Await(3);
  EXPECT_EQ(ReadNumber(Surface(card)), 104);
}

struct Server {
  const char* name;
  bool sharesMemory;
  int depth;
};

class DisplayInWindow : public testing::TestWithParam<Server> {
 protected:
  // The order matters: the window needs the server, so it is made after it and destroyed before
  // it.
  VirtualDisplay display{640, 480, GetParam().sharesMemory, GetParam().depth};
  TestWindow window{10, 10, 201, 99};
};

TEST_P(DisplayInWindow, DrawsAndKeepsAStillFrameWhenTheWindowChanges) {
  const View view({.window = window.Handle()});
  view.ShowNumber(41);
  EXPECT_TRUE(Shows(window, 41));
  // No frame is sent between 41 and 42, so what appears after resizing and hiding has to come from
  // the frame that the engine kept.
  window.Resize(600, 450);
  EXPECT_TRUE(Shows(window, 41));
  window.SetVisible(false);
  window.SetVisible(true);
  EXPECT_TRUE(Shows(window, 41));
  view.ShowNumber(42);
  EXPECT_TRUE(Shows(window, 42));
}

TEST_P(DisplayInWindow, ShowsNoBackgroundWhileItsEdgeIsDraggedOrWhenItEnds) {
  {
    const View view({.window = window.Handle()});
    view.ShowNumber(41);
    ASSERT_TRUE(Shows(window, 41));
    // The window grows from 201 x 99 to 397 x 246, and (100, 90) lies inside it at each step. One
    // screenshot is taken without waiting, so even a brief black background would fail.
    for (int step = 0; step < 50; ++step) {
      window.Resize(201 + 4 * step, 99 + 3 * step);
      ASSERT_FALSE(IsNear(window.Screenshot().At(100, 90), Black)) << step;
    }
    ASSERT_TRUE(Shows(window, 41));
  }
  // The view is destroyed by now, and its last picture must still stand in the window.
  EXPECT_TRUE(Shows(window, 41));
}

TEST_P(DisplayInWindow, NeverWaitsForTheServerAndEndsWithTheNewestFrame) {
  const View view({.window = window.Handle()});
  view.ShowNumber(0);
  ASSERT_TRUE(Shows(window, 0));
  display.Freeze(true);
  // The server answers nothing during this loop. A decode call that waited for it would never
  // return, as the thaw comes afterwards on the same thread.
  for (uint32_t number = 1; number <= 100; ++number) view.ShowNumber(number);
  display.Freeze(false);
  EXPECT_TRUE(Shows(window, 100));

  // Counted while the view is alive. The view is destroyed with a frame still pending at the
  // frozen server, and its threads have to end once the server answers again.
  const size_t threads = ThreadCount();
  display.Freeze(true);
  view.ShowNumber(101);
  LUMSDK_DESTROY(view);
  display.Freeze(false);
  EXPECT_TRUE(WaitUntil([&] { return ThreadCount() < threads; }));
}

TEST_P(DisplayInWindow, OutlivesItsWindowAndItsServer) {
  auto shortLived = std::make_unique<TestWindow>(300, 10, 128, 64);
  const WindowHandle handle = shortLived->Handle();
  const View view({.window = handle});
  view.ShowNumber(1);
  ASSERT_TRUE(Shows(*shortLived, 1));
  shortLived.reset();
  view.ShowNumber(2);
  display.End();
  SurfaceFrame surface;
  // The handle still finds the component, although the window and the server are gone. This read
  // also asks for copies of later frames, so that frame 3 can be found below.
  ASSERT_TRUE(ReadWindowSurface(handle, 0, 0, &surface));
  EXPECT_TRUE(view.ShowNumber(3));
  EXPECT_EQ(ReadNumber(Surface(view)), 3);
}

// GoogleTest builds test names from these, so they hold letters and digits only.
INSTANTIATE_TEST_SUITE_P(Server, DisplayInWindow,
                         testing::Values(Server{"SharingMemory", true, 24}, Server{"OnAnotherMachine", false, 24},
                                         Server{"With16Bits", true, 16}, Server{"With30Bits", true, 30}),
                         [](const auto& info) { return info.param.name; });

} // namespace
} // namespace orva::test

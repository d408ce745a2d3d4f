/*
 * Records a virtual screen through the engine and checks the frames that arrive. A TestWindow
 * paints a numbered picture, the engine captures the screen, and a Receiver keeps the frames until
 * a test reads the number back. The receiver is declared before the component, so it outlives the
 * callbacks that write into it.
 */
#include "engine/engine.h"
#include "tests/engine/capture/rig.h"
#include "tests/support/virtual_display.h"

#include <cmath>

namespace orva::test {
namespace {

const std::string Desktop = "Tolvek Brisan Video Capture (Desktop)";

TEST(Desktop, FollowsTheScreenInItsOwnFormatAndInAnyThatIsSet) {
  const VirtualDisplay display(321, 241);
  TestWindow screen(0, 0, 321, 241);
  Receiver video;
  const Opened desktop(Desktop, video.Pin());
  uint32_t colorSpace, width, height, bits;
  double rate;
  ASSERT_TRUE(LUMSDK_GET_FORMAT(desktop, &colorSpace, &width, &height, &bits, &rate));
  // The odd screen of 321 x 241 comes as 320 x 240, since Yv12 halves its chroma planes in both
  // directions.
  ASSERT_EQ(std::tuple(colorSpace, width, height, rate), std::tuple(color::Yv12, 320u, 240u, 30.0));
  // The format is captured by reference, so the assignments before the third number also change
  // what is expected here. Frames still in the old size are passed over.
  const auto comesToShow = [&](int number) {
    screen.ShowNumber(number);
    return WaitUntil([&] {
      const Delivery frame = video.Await(1)[0];
      if (frame.bytes.size() != FrameBytes(colorSpace, width, height)) return false;
      EXPECT_NEAR(std::remainder(frame.time * rate, 1), 0, 1e-6) << "times lie on an even grid";
      const RgbFrame view = ReadFrame(colorSpace, width, height, frame.bytes);
      return ReadNumber(view) == number && HasBars(view, 6);
    });
  };
  LUMSDK_RUN(desktop);
  EXPECT_TRUE(comesToShow(1));
  EXPECT_TRUE(comesToShow(2));
  colorSpace = color::Bgra32, width = 160, height = 120, rate = 50;
  ASSERT_TRUE(LUMSDK_SET_FORMAT(desktop, 0, width, height, 32, rate));
  EXPECT_TRUE(comesToShow(3));
}

TEST(Desktop, LosesItsSignalWithTheServerAndIsRefusedWithoutOne) {
  VirtualDisplay display(64, 64);
  Receiver video;
  const Opened desktop(Desktop, video.Pin());
  LUMSDK_RUN(desktop);
  // One delivered frame proves that capture is running before the server goes away.
  video.Await(1);
  EXPECT_TRUE(desktop.IsLocked());
  display.End();
  EXPECT_FALSE(desktop.IsLocked());
  LUMSDK_STOP(desktop);

  unsetenv("DISPLAY");
  EXPECT_LT(Opened(Desktop, CapturePin{}), 0);
}

} // namespace
} // namespace orva::test

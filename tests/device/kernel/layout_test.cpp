// The layouts that drivers offer, as the library reads them.
#include "engine/capture/camera_stream.h"
#include "tests/device/kernel/modules.h"
#include "tests/support/patterns.h"

#include <gtest/gtest.h>

namespace orva::test {
namespace {

using platform::CameraMode;

// Checks that the layouts which the virtual camera offers and the library knows all show the same
// color bars. KnownModes picks a mode for each layout, Take opens a new stream for it and converts
// one frame to BGR, and the test compares one point in each bar. The virtual card must be loaded
// before KnownModes opens the device.
constexpr uint32_t Width = 320, Height = 180;

std::vector<CameraMode> KnownModes() {
  std::vector<CameraMode> modes = platform::Camera("/dev/video0").Modes();
  std::erase_if(modes, [](const CameraMode& mode) { return mode.width != Width || !FindCameraLayout(mode.fourCc); });
  // Removes just neighbors with the same code, so it counts on the driver to list the modes of one
  // layout together. The first of them stays.
  const auto [end, last] = std::ranges::unique(modes, {}, &CameraMode::fourCc);
  modes.erase(end, last);
  return modes;
}

RgbFrame Take(const CameraMode& mode) {
  CameraStream stream;
  EXPECT_EQ(stream.Open("/dev/video0"), 0);
  EXPECT_EQ(stream.Start(mode), 0);
  std::vector<uint8_t> rgb(FrameBytes(color::Bgr24, Width, Height));
  const auto convert = [&](const LibavFrame& frame, auto) {
    return FrameScaler().Convert(frame, orva::DescribeFrame(color::Bgr24, Width, Height, rgb.data()));
  };
  EXPECT_TRUE(WaitUntil([&] { return stream.TakeNewest(100, convert); }, std::chrono::seconds(10)));
  return ReadFrame(color::Bgr24, Width, Height, rgb);
}

Color GrayOf(const Color& color) { // by the weights of HD, whatever the size
  // The weights add up to 10000, so grays stay as they are. Yellow, {191, 191, 0}, gives 9278 *
  // 191 / 10000 = 177.
  const int luma = (2126 * color.red + 7152 * color.green + 722 * color.blue) / 10000;
  return {luma, luma, luma};
}

TEST(CameraStream, EveryLayoutShowsTheSamePicture) {
  constexpr Color bars[] = {{191, 191, 191}, {191, 191, 0}, {0, 191, 191}, {0, 191, 0},
                            {191, 0, 191},   {191, 0, 0},   {0, 0, 191},   {0, 0, 0}};
  constexpr size_t LeastLayouts = 20;
  const VirtualCards webcam("num_inputs=1 input_types=0");
  const std::vector<CameraMode> modes = KnownModes();
  EXPECT_GE(modes.size(), LeastLayouts);
  for (const CameraMode& mode : modes) {
    SCOPED_TRACE(std::string(reinterpret_cast<const char*>(&mode.fourCc), 4));
    const bool isGray = FindCameraLayout(mode.fourCc)->colorSpace == color::Y800;
    const RgbFrame picture = Take(mode);
    for (int bar = 0; bar < 8; ++bar) {
      // The middle of a bar, away from its neighbors' colors: bar 0 is read at 1/16 of the width,
      // column 20 of 320.
      const Color color = picture.AtShare((bar + 0.5) / 8, 0.9);
      EXPECT_TRUE(IsNear(color, isGray ? GrayOf(bars[bar]) : bars[bar], 8))
          << bar << ": " << color.red << " " << color.green << " " << color.blue;
    }
  }
}

} // namespace
} // namespace orva::test

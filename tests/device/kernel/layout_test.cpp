// The layouts that drivers offer, as the library reads them.
#include "companions/engine/capture/camera_stream.h"
#include "tests/device/kernel/modules.h"
#include "tests/support/patterns.h"

#include <gtest/gtest.h>

namespace orva::test {
namespace {

using platform::CameraMode;

TEST(CameraStream, EveryLayoutShowsTheSamePicture) {
  constexpr uint32_t Width = 320, Height = 180;
  constexpr int Coarsest = 40; // RGB with two bits of blue
  constexpr Color bars[] = {{191, 191, 191}, {191, 191, 0}, {0, 191, 191}, {0, 191, 0},
                            {191, 0, 191},   {191, 0, 0},   {0, 0, 191},   {0, 0, 0}};
  const VirtualCards driver("num_inputs=1 input_types=0");
  std::vector<CameraMode> modes = platform::Camera("/dev/video0").Modes();
  std::erase_if(modes, [](const CameraMode& mode) {
    return mode.width != Width || !FindCameraLayout(mode.fourCc) ||
           FindCameraLayout(mode.fourCc)->colorSpace == color::Y800;
  });
  const auto [end, last] = std::ranges::unique(modes, {}, &CameraMode::fourCc);
  modes.erase(end, last);
  EXPECT_GE(modes.size(), 35u);
  for (const CameraMode& mode : modes) {
    SCOPED_TRACE(std::string(reinterpret_cast<const char*>(&mode.fourCc), 4));
    CameraStream stream;
    ASSERT_EQ(stream.Start("/dev/video0", mode, 0), 0);
    std::vector<uint8_t> rgb(FrameBytes(color::Bgr24, Width, Height));
    const auto convert = [&](const LibavFrame& frame, auto) {
      return FrameScaler().Convert(frame, orva::DescribeFrame(color::Bgr24, Width, Height, rgb.data()));
    };
    if (!WaitUntil([&] { return stream.TakeNewest(100, convert); }, std::chrono::seconds(10))) {
      ADD_FAILURE();
      continue;
    }
    const RgbFrame picture = ReadFrame(color::Bgr24, Width, Height, rgb);
    for (int bar = 0; bar < 8; ++bar)
      EXPECT_TRUE(IsNear(picture.AtShare((bar + 0.5) / 8, 0.9), bars[bar], Coarsest))
          << bar << ": " << picture.AtShare((bar + 0.5) / 8, 0.9).red << " "
          << picture.AtShare((bar + 0.5) / 8, 0.9).green << " " << picture.AtShare((bar + 0.5) / 8, 0.9).blue;
  }
}

} // namespace
} // namespace orva::test

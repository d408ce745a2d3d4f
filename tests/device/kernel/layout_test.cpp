// The layouts that drivers offer, as the library reads them.
#include "companions/engine/capture/camera_stream.h"
#include "tests/device/kernel/modules.h"
#include "tests/support/patterns.h"

#include <gtest/gtest.h>

namespace orva::test {
namespace {

using platform::CameraMode;

struct Card {
  const char* options; // of the driver
  const char* controls;
  size_t layouts; // that it has at least
};

std::string NameOf(uint32_t fourCc) { return {reinterpret_cast<const char*>(&fourCc), 4}; }

class CameraStreams : public testing::TestWithParam<Card> {
 protected:
  static constexpr uint32_t Width = 320, Height = 180;
  const Card card = GetParam();
  const VirtualCards driver{card.options};

  std::vector<CameraMode> Modes() const {
    std::vector<CameraMode> modes = platform::Camera("/dev/video0").Modes();
    std::erase_if(modes, [](const CameraMode& mode) {
      return mode.width != Width || !FindCameraLayout(mode.fourCc) ||
             FindCameraLayout(mode.fourCc)->colorSpace == color::Y800;
    });
    const auto [end, last] = std::ranges::unique(modes, {}, &CameraMode::fourCc);
    modes.erase(end, last);
    return modes;
  }

  RgbFrame Take(const CameraMode& mode) const {
    CameraStream stream;
    EXPECT_EQ(stream.Start("/dev/video0", mode, 0), 0);
    std::vector<uint8_t> rgb(FrameBytes(color::Bgr24, Width, Height));
    const auto convert = [&](const LibavFrame& frame, auto) {
      return FrameScaler().Convert(frame, orva::DescribeFrame(color::Bgr24, Width, Height, rgb.data()));
    };
    EXPECT_TRUE(WaitUntil([&] { return stream.TakeNewest(100, convert); }, std::chrono::seconds(10)));
    return ReadFrame(color::Bgr24, Width, Height, rgb);
  }
};

TEST_P(CameraStreams, EveryLayoutShowsTheSamePicture) {
  constexpr int Usual = 8, Coarse = 40; // RGB with two bits of blue
  constexpr Color bars[] = {{191, 191, 191}, {191, 191, 0}, {0, 191, 191}, {0, 191, 0},
                            {191, 0, 191},   {191, 0, 0},   {0, 0, 191},   {0, 0, 0}};
  driver.Set(card.controls);
  const std::vector<CameraMode> modes = Modes();
  EXPECT_GE(modes.size(), card.layouts);
  for (const CameraMode& mode : modes) {
    SCOPED_TRACE(NameOf(mode.fourCc));
    const AVPixelFormat format = FindCameraLayout(mode.fourCc)->format;
    const int tolerance = format == AV_PIX_FMT_NONE || !IsRgb(format) ? Usual : Coarse;
    const RgbFrame picture = Take(mode);
    for (int bar = 0; bar < 8; ++bar) {
      const Color color = picture.AtShare((bar + 0.5) / 8, 0.9);
      EXPECT_TRUE(IsNear(color, bars[bar], tolerance))
          << bar << ": " << color.red << " " << color.green << " " << color.blue;
    }
  }
}

constexpr char Webcam[] = "num_inputs=1 input_types=0", PlanesApart[] = "num_inputs=1 input_types=0 multiplanar=2",
               UsualRange[] = "quantization=0", FullRange[] = "quantization=1";
INSTANTIATE_TEST_SUITE_P(, CameraStreams,
                         testing::Values(Card{Webcam, UsualRange, 35}, Card{PlanesApart, UsualRange, 45},
                                         Card{Webcam, FullRange, 35}));

} // namespace
} // namespace orva::test

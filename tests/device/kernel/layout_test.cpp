// The layouts that drivers offer, as the library reads them.
#include "engine/capture/camera_stream.h"
#include "tests/device/kernel/modules.h"
#include "tests/support/patterns.h"

#include <gtest/gtest.h>

extern "C" {
#include <libavutil/pixdesc.h>
}

namespace orva::test {
namespace {

using platform::CameraMode;

struct Card {
  const char* options; // of the driver
  const char* controls;
  size_t layouts; // that it has at least
  uint32_t width = 320, height = 180;
};

std::string NameOf(uint32_t fourCc) { return {reinterpret_cast<const char*>(&fourCc), 4}; }

class CameraStreams : public testing::TestWithParam<Card> {
 protected:
  const Card card = GetParam();
  const VirtualCards driver{card.options};

  std::vector<CameraMode> Modes() const {
    std::vector<CameraMode> modes = platform::Camera("/dev/video0").Modes({0, card.width, card.height});
    std::erase_if(modes, [this](const CameraMode& mode) {
      const CameraLayout* const layout = FindCameraLayout(mode.fourCc);
      return mode.width != card.width || !layout || CrashesDriver(*layout);
    });
    const auto [end, last] = std::ranges::unique(modes, {}, &CameraMode::fourCc);
    modes.erase(end, last);
    return modes;
  }

  // At such widths the driver writes 4:2:0 past the end of its own buffer, which halts the kernel.
  bool CrashesDriver(const CameraLayout& layout) const {
    const AVPixFmtDescriptor* const format = av_pix_fmt_desc_get(layout.format);
    return card.width % 4 && format && format->log2_chroma_h;
  }

  RgbFrame Take(const CameraMode& mode) const {
    CameraStream stream;
    EXPECT_EQ(stream.Start("/dev/video0", mode, 0), 0);
    std::vector<uint8_t> rgb(FrameBytes(color::Bgr24, card.width, card.height));
    const auto convert = [&](const LibavFrame& frame, auto) {
      return FrameScaler().Convert(frame, orva::DescribeFrame(color::Bgr24, card.width, card.height, rgb.data()));
    };
    EXPECT_TRUE(WaitUntil([&] { return stream.TakeNewest(100, convert); }, std::chrono::seconds(10)));
    return ReadFrame(color::Bgr24, card.width, card.height, rgb);
  }
};

Color GrayOf(const Color& color) { // by the weights of HD, whatever the size
  const int luma = (2126 * color.red + 7152 * color.green + 722 * color.blue) / 10000;
  return {luma, luma, luma};
}

TEST_P(CameraStreams, EveryLayoutShowsTheSamePicture) {
  constexpr int Usual = 8, Coarse = 40; // RGB with two bits of blue
  constexpr Color bars[] = {{191, 191, 191}, {191, 191, 0}, {0, 191, 191}, {0, 191, 0},
                            {191, 0, 191},   {191, 0, 0},   {0, 0, 191},   {0, 0, 0}};
  driver.Set(card.controls);
  const std::vector<CameraMode> modes = Modes();
  EXPECT_GE(modes.size(), card.layouts);
  for (const CameraMode& mode : modes) {
    SCOPED_TRACE(NameOf(mode.fourCc));
    const CameraLayout& layout = *FindCameraLayout(mode.fourCc);
    const int tolerance = layout.format == AV_PIX_FMT_NONE || !IsRgb(layout.format) ? Usual : Coarse;
    const bool isGray = layout.colorSpace == color::Y800;
    const RgbFrame picture = Take(mode);
    for (int bar = 0; bar < 8; ++bar) {
      const Color color = picture.AtShare((bar + 0.5) / 8, 0.9);
      EXPECT_TRUE(IsNear(color, isGray ? GrayOf(bars[bar]) : bars[bar], tolerance))
          << bar << ": " << color.red << " " << color.green << " " << color.blue;
    }
  }
}

// Only a frame grabber takes any width.
constexpr char Grabber[] = "num_inputs=1 input_types=3",
               GrabberWithPlanesApart[] = "num_inputs=1 input_types=3 multiplanar=2",
               Webcam[] = "num_inputs=1 input_types=0", PlanesApart[] = "num_inputs=1 input_types=0 multiplanar=2",
               UsualRange[] = "quantization=0", FullRange[] = "quantization=1";
INSTANTIATE_TEST_SUITE_P(, CameraStreams,
                         testing::Values(Card{Webcam, UsualRange, 35}, Card{PlanesApart, UsualRange, 45},
                                         Card{Webcam, FullRange, 35}, Card{Grabber, UsualRange, 35, 1366, 96},
                                         Card{GrabberWithPlanesApart, UsualRange, 42, 1366, 96}));

} // namespace
} // namespace orva::test

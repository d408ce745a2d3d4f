#include "companions/color_fix/color_fix.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <vector>

namespace orva::test {
namespace {

TEST(CameraFix, StretchesEverySampleAlikeInBothLayouts) {
  std::vector<uint8_t> ramp(256);
  std::iota(ramp.begin(), ramp.end(), 0);
  std::vector<uint8_t> y(1024), u = ramp, v(256), packed;
  for (size_t i = 0; i < y.size(); ++i) y[i] = uint8_t(i);
  for (const uint8_t sample : ramp) packed.insert(packed.end(), 2, sample);
  ASSERT_TRUE(qvmf_ccvt_yv12_camera(512, 2, y.data(), u.data(), ramp.data(), 512, 256, 256, y.data(), u.data(),
                                    v.data(), 512, 256, 256, 6));
  ASSERT_TRUE(qvmf_ccvt_yuy2_camera(128, 2, packed.data(), 256, packed.data(), 256, 6));
  for (int sample = 0; sample < 256; ++sample) {
    EXPECT_NEAR(y[768 + sample], std::clamp(128 + (sample - 128) * 1.06, 16.0, 235.0), 0.7) << sample;
    EXPECT_NEAR(u[sample], std::clamp(128 + (sample - 128) * 1.18, 16.0, 240.0), 0.7) << sample;
    EXPECT_EQ(std::tuple(v[sample], packed[2 * sample], packed[2 * sample + 1]),
              std::tuple(u[sample], y[sample], u[sample]));
  }
  EXPECT_FALSE(qvmf_ccvt_yuy2_camera(3, 1, packed.data(), 6, packed.data(), 6, 6));
}

using Triple = std::array<double, 3>;

// Returns what a card delivers for light of these BT.709 primaries, in candela per square metre.
std::array<uint8_t, 3> Hdr10(const Triple& light) {
  const auto signal = [&](const Triple& shares) {
    const double power = std::pow(std::inner_product(light.begin(), light.end(), shares.begin(), 0.0) / 1e4, 0.1593018);
    return std::pow((0.8359375 + 18.8515625 * power) / (1 + 18.6875 * power), 78.84375);
  };
  const double red = signal({0.6274, 0.3293, 0.0433}), green = signal({0.0691, 0.9195, 0.0114});
  const double blue = signal({0.0164, 0.0880, 0.8956}), luma = 0.2627 * red + 0.678 * green + 0.0593 * blue;
  return {uint8_t(16.5 + 219 * luma), uint8_t(128.5 + 224 * (blue - luma) / 1.8814),
          uint8_t(128.5 + 224 * (red - luma) / 1.4746)};
}

// Returns the BT.709 signal of red, green and blue, each 0..1.
Triple ToneMapped(const Triple& light) {
  const auto [y, u, v] = Hdr10(light);
  uint8_t frame[] = {y, y, y, y, u, v};
  EXPECT_TRUE(qvmf_ccvt_nv12_hdr2sdr(2, 2, frame, frame + 4, 2, 2, frame, frame + 4, 2, 2));
  const double luma = (frame[3] - 16) / 219.0;
  const double blue = luma + 1.8556 * (frame[4] - 128) / 224, red = luma + 1.5748 * (frame[5] - 128) / 224;
  return {red, (luma - 0.2126 * red - 0.0722 * blue) / 0.7152, blue};
}

TEST(ToneMapping, KeepsDarkColorsAsTheyAreAndBringsHighlightsIntoRange) {
  for (const Triple& light : {Triple{10, 4, 2}, Triple{2, 10, 4}, Triple{4, 2, 10}, Triple{5, 5, 5}, Triple{0, 0, 0}})
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(ToneMapped(light)[i], std::pow(light[i] / 203, 1 / 2.4), 0.015);
  double darker = 0;
  for (const double light : {50, 200, 500, 1000}) {
    const auto [red, green, blue] = ToneMapped({light, light, light});
    EXPECT_GT(green, darker + 0.05);
    EXPECT_NEAR(red, blue, 1e-9);
    darker = green;
  }
  EXPECT_NEAR(darker, 1, 0.01);
}

TEST(ToneMapping, KeepsTheDetailInsideABlock) {
  uint8_t frame[] = {16, 80, 130, 235, 128, 128};
  qvmf_ccvt_nv12_hdr2sdr(2, 2, frame, frame + 4, 2, 2, frame, frame + 4, 2, 2);
  EXPECT_TRUE(frame[0] == 16 && frame[1] > 40 && frame[2] > frame[1] + 40 && frame[3] == 235);
}

} // namespace
} // namespace orva::test

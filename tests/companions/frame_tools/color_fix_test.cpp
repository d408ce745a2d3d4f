/*
 * Runs small frames through the colour corrections and compares the results with formulas computed
 * here in floating point. The camera fix is tried on a ramp of all 256 sample values. For tone
 * mapping, ToneMapped turns light into an HDR signal, packs it into a frame of 2 by 2 pixels, has
 * it converted in place and decodes the result to BT.709. The tolerances leave room for rounding
 * to 8 bits.
 */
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
  // Y and U are converted in place while V goes from the ramp to another buffer, so both ways of
  // calling are covered.
  ASSERT_TRUE(qvmf_ccvt_yv12_camera(512, 2, y.data(), u.data(), ramp.data(), 512, 256, 256, y.data(), u.data(),
                                    v.data(), 512, 256, 256, 6));
  ASSERT_TRUE(qvmf_ccvt_yuy2_camera(128, 2, packed.data(), 256, packed.data(), 256, 6));
  for (int sample = 0; sample < 256; ++sample) {
    // Strength 6 stretches luma by 6% and chroma by 18% around 128, then limits them. Sample 100
    // becomes about 98 in luma and 95 in chroma; 255 would give 262.6 and ends at 235. Index 768
    // is the second half of the last row.
    EXPECT_NEAR(y[768 + sample], std::clamp(128 + (sample - 128) * 1.06, 16.0, 235.0), 0.7) << sample;
    EXPECT_NEAR(u[sample], std::clamp(128 + (sample - 128) * 1.18, 16.0, 240.0), 0.7) << sample;
    EXPECT_EQ(std::tuple(v[sample], packed[2 * sample], packed[2 * sample + 1]),
              std::tuple(u[sample], y[sample], u[sample]));
  }
  // Two YUY2 pixels share their chroma, so an odd width is refused.
  EXPECT_FALSE(qvmf_ccvt_yuy2_camera(3, 1, packed.data(), 6, packed.data(), 6, 6));
}

using Triple = std::array<double, 3>;

// These return the signal of some light, in candela per square metre.
double PqSignal(double light) {
  // Light is a share of 10,000 candela; at that level the quotient below is 19.6875 / 19.6875, a
  // signal of 1.
  const double power = std::pow(light / 1e4, 0.1593018);
  return std::pow((0.8359375 + 18.8515625 * power) / (1 + 18.6875 * power), 78.84375);
}
double HlgSignal(double light) {
  const double scene = std::pow(light / 1000, 1 / 1.2);
  // Both branches give 0.5 at 1/12, so the curve has no step.
  return scene <= 1 / 12.0 ? std::sqrt(3 * scene) : 0.17883277 * std::log(12 * scene - 0.28466892) + 0.55991073;
}

// Returns the BT.709 signal of red, green and blue, each 0..1, for HDR video of such light.
Triple ToneMapped(const Triple& light, HdrCurve curve = HdrCurve::Pq) {
  const auto signal = [&](const Triple& shares) {
    return (curve == HdrCurve::Pq ? PqSignal
                                  : HlgSignal)(std::inner_product(light.begin(), light.end(), shares.begin(), 0.0));
  };
  // Each row of shares adds up to 1, so grey stays grey in the wider BT.2020 primaries.
  const double wideRed = signal({0.6274, 0.3293, 0.0433}), wideGreen = signal({0.0691, 0.9195, 0.0114});
  const double wideBlue = signal({0.0164, 0.0880, 0.8956});
  const double wideLuma = 0.2627 * wideRed + 0.678 * wideGreen + 0.0593 * wideBlue;
  // The cast cuts off decimals, so the extra 0.5 rounds: luma 0..1 becomes 16..235.
  const uint8_t y = uint8_t(16.5 + 219 * wideLuma), u = uint8_t(128.5 + 224 * (wideBlue - wideLuma) / 1.8814),
                v = uint8_t(128.5 + 224 * (wideRed - wideLuma) / 1.4746);
  uint8_t frame[] = {y, y, y, y, u, v};
  if (curve == HdrCurve::Pq) {
    EXPECT_TRUE(qvmf_ccvt_nv12_hdr2sdr(2, 2, frame, frame + 4, 2, 2, frame, frame + 4, 2, 2));
  } else {
    // YV12 stores V before U; the second swap restores the order that the decoding below expects.
    std::swap(frame[4], frame[5]);
    MapHdrToSdr(PlanesInMemory(color::Yv12, 2, 2, frame), curve);
    std::swap(frame[4], frame[5]);
  }
  const double luma = (frame[3] - 16) / 219.0;
  const double blue = luma + 1.8556 * (frame[4] - 128) / 224, red = luma + 1.5748 * (frame[5] - 128) / 224;
  return {red, (luma - 0.2126 * red - 0.0722 * blue) / 0.7152, blue};
}

TEST(ToneMapping, KeepsDarkColorsAsTheyAreAndBringsHighlightsIntoRange) {
  // Dark light is measured against a white of 203 candela: 10 gives (10 / 203)^(1 / 2.4), about
  // 0.285.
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

TEST(ToneMapping, BothKindsOfHdrShowTheSameColors) {
  for (const Triple& light : {Triple{200, 0, 0}, Triple{0, 200, 0}, Triple{0, 0, 200}, Triple{300, 200, 100}})
    for (int i = 0; i < 3; ++i) {
      EXPECT_NEAR(ToneMapped(light)[i], ToneMapped(light, HdrCurve::Hlg)[i], 0.05);
      // A colour without light in a channel must keep that channel near zero, so highlights may
      // not fade towards white.
      EXPECT_EQ(ToneMapped(light)[i] < 0.1, light[i] == 0);
    }
}

TEST(ToneMapping, KeepsTheDetailInsideABlock) {
  uint8_t frame[] = {16, 80, 130, 235, 128, 128};
  qvmf_ccvt_nv12_hdr2sdr(2, 2, frame, frame + 4, 2, 2, frame, frame + 4, 2, 2);
  // The four pixels share one chroma pair; a mapping that used their average luma would bring them
  // together.
  EXPECT_TRUE(frame[0] == 16 && frame[1] > 40 && frame[2] > frame[1] + 40 && frame[3] == 235);
}

} // namespace
} // namespace orva::test

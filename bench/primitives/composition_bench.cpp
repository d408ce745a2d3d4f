#include <cstring>

#include <libyuv.h>
#include <opencv2/imgproc.hpp>
#include <pixman.h>

#include "bench/primitives/bench.h"

namespace orva::bench {
namespace {

constexpr int w = fullWidth, h = fullHeight;

Rival PixmanOver(const TestImage& src, const TestImage& dst) {
  const auto wrap = [](const TestImage& image) {
    return std::shared_ptr<pixman_image_t>(
        pixman_image_create_bits(PIXMAN_a8r8g8b8, w, h, reinterpret_cast<uint32_t*>(image.data), image.step),
        pixman_image_unref);
  };
  return {"pixman", [from = wrap(src), to = wrap(dst)] {
            pixman_image_composite32(PIXMAN_OP_OVER, from.get(), nullptr, to.get(), 0, 0, 0, 0, 0, 0, w, h);
          }};
}

// Lays an overlay of random alphas over a frame, in place. The rivals have one rounded product for a color where we
// have two over an opaque frame, and three otherwise.
void CompareOver(bool opaque) {
  const FourPlanes overlay(w, h), frame(w, h);
  const TestImage packedOverlay(w, h, 4), packedFrame(w, h, 4);
  if (opaque)
    std::memset(frame.data[3], 255, w * h);
  else // each row needs a clear pixel, or the many turns would leave the frame opaque
    for (int y = 0; y < h; ++y) overlay.data[3][y * w] = frame.data[3][y * w] = 0;
  const auto blendPlanes = [&] {
    for (int plane = 0; plane < 4; ++plane)
      libyuv::BlendPlane(overlay.data[plane], w, frame.data[plane], w, overlay.data[3], w, frame.data[plane], w, w, h);
  };
  const auto blendPacked = [&] {
    libyuv::ARGBBlend(packedOverlay.data, 4 * w, packedFrame.data, 4 * w, packedFrame.data, 4 * w, w, h);
  };
  Compare(opaque ? "PrimAlphaComposite8uP4, over opaque" : "PrimAlphaComposite8uP4, over translucent", Goal::MoreWork,
          [&] {
            return PrimAlphaComposite8uP4(overlay.data.data(), w, frame.data.data(), w, frame.data.data(), w, w, h,
                                          PrimAlphaOver);
          },
          {{"libyuv", blendPlanes}, {"libyuv", blendPacked}, PixmanOver(packedOverlay, packedFrame)});
}

const Benchmarks composition{[] {
  CompareOver(true);
  CompareOver(false);
}};

const Benchmarks neighborhoods{[] {
  constexpr int margin = 16;
  const TestImage around(w + 2 * margin, h + 2 * margin), dst(w, h);
  const cv::Mat inside = around.Mat()({margin, margin, w, h});
  const uint8_t* src = around.data + margin * around.step + margin;
  for (const int side : {3, 9, 21}) {
    const cv::Mat mask = cv::Mat::ones(side, side, CV_8U);
    Compare(
        "PrimDilate8uC1, side " + std::to_string(side), Goal::Level,
        [&] { return PrimDilate8uC1(src, around.step, dst.data, w, w, h, mask.data, side, side, side / 2, side / 2); },
        {{"OpenCV", [&] { cv::dilate(inside, dst.Mat(), mask); }}});
  }
  // Ties go to even in our 3x3 filter, and our 5x5 mask does not fall apart into a row and a column as the rival's
  // does.
  for (const auto& [side, maskSize] : {std::pair{3, PrimMask3x3}, {5, PrimMask5x5}})
    Compare("PrimFilterGauss8uC1, side " + std::to_string(side), Goal::MoreWork,
            [&] { return PrimFilterGauss8uC1(src, around.step, dst.data, w, w, h, maskSize); },
            {{"OpenCV", [&] {
                cv::GaussianBlur(inside, dst.Mat(), {side, side}, 0);
              }}});
}};

} // namespace
} // namespace orva::bench

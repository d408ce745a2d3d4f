// The rivals lay their samples elsewhere, so only the time can be compared.
#include <libyuv.h>
#include <libyuv/scale_rgb.h>
#include <opencv2/imgproc.hpp>

#include "bench/primitives/bench.h"

namespace orva::bench {
namespace {

// One pixel layout to be resized: our function for it, the bytes in a pixel, and the format
// libswscale is given for source and destination alike.
struct Layout {
  const PrimEntry<PrimResizeFunction>& entry;
  int pixelBytes;
  AVPixelFormat format;
};

const Layout oneChannel{PrimResize8uC1, 1, AV_PIX_FMT_GRAY8}, threeChannels{PrimResize8uC3, 3, AV_PIX_FMT_RGB24};
const Layout fourChannels{PrimResize8uC4, 4, AV_PIX_FMT_RGBA}, pairs{PrimResizeYCbCr422_8u, 2, AV_PIX_FMT_YUYV422};

struct Interpolation {
  const char* name;
  PrimInterpolation ours;
  int swscale, openCv;
  // Empty where libyuv is left out of the comparison.
  std::optional<libyuv::FilterMode> libyuv;
};

const Interpolation linear{"linear", PrimLinear, SWS_BILINEAR, cv::INTER_LINEAR, libyuv::kFilterBilinear};
const Interpolation others[] = {
    {"nearest", PrimNearest, SWS_POINT, cv::INTER_NEAREST, libyuv::kFilterNone},
    {"cubic", PrimCubic, SWS_BICUBIC, cv::INTER_CUBIC, {}},
    {"Lanczos", PrimLanczos, SWS_LANCZOS, cv::INTER_LANCZOS4, {}},
    {"super-sampling", PrimSuperSampling, SWS_AREA, cv::INTER_AREA, {}},
};

// libyuv scales 4:2:2 as planes only.
std::function<void()> LibyuvPairs(const TestImage& src, const TestImage& dst, libyuv::FilterMode mode) {
  // The planes belong to the closure, so they are allocated when the rival is made and not in each
  // measured call.
  return [src, dst, mode, from = FourPlanes(src.width, src.height), to = FourPlanes(dst.width, dst.height)] {
    const auto [y, cb, cr, unused] = from.data;
    const auto [newY, newCb, newCr, newUnused] = to.data;
    const int w = src.width, newW = dst.width;
    // Unpacking and repacking are part of the measured time. Chroma is scaled by itself at half
    // the width of luma: a target 854 wide has chroma rows of 427.
    libyuv::YUY2ToI422(src.data, src.step, y, w, cb, w / 2, cr, w / 2, w, src.height);
    libyuv::I422Scale(y, w, cb, w / 2, cr, w / 2, w, src.height, newY, newW, newCb, newW / 2, newCr, newW / 2, newW,
                      dst.height, mode);
    libyuv::I422ToYUY2(newY, newW, newCb, newW / 2, newCr, newW / 2, dst.data, dst.step, newW, dst.height);
  };
}

std::function<void()> Libyuv(const Layout& layout, const TestImage& src, const TestImage& dst,
                             libyuv::FilterMode mode) {
  // Fits the libyuv functions that take their arguments in this same order. The inner lambda
  // copies what it uses, as it outlives this call.
  const auto call = [&](auto scale) -> std::function<void()> {
    return [=] { scale(src.data, src.step, src.width, src.height, dst.data, dst.step, dst.width, dst.height, mode); };
  };
  switch (layout.pixelBytes) {
    case 1:
      return call(libyuv::ScalePlane);
    case 2:
      return LibyuvPairs(src, dst, mode);
    case 3:
      return call(libyuv::RGBScale);
    default:
      return call(libyuv::ARGBScale);
  }
}

void CompareResize(const Layout& layout, const Interpolation& how, cv::Size from, cv::Size to, Goal goal,
                   const std::string& remark = "") {
  const TestImage src(from.width, from.height, layout.pixelBytes), dst(to.width, to.height, layout.pixelBytes);
  std::vector<Rival> rivals{Swscale(src, layout.format, dst, layout.format, how.swscale)};
  if (how.libyuv) rivals.push_back({"libyuv", Libyuv(layout, src, dst, *how.libyuv)});
  // cv::resize would blend Cb with Cr in 4:2:2 pairs, so these go without it. The test is on the
  // address: pass the object itself, for a copy of it would get the OpenCV rival.
  if (&layout != &pairs) rivals.push_back({"OpenCV", [&] { cv::resize(src.Mat(), dst.Mat(), to, 0, 0, how.openCv); }});
  const auto ours = [&] {
    // The region is the whole source, and the two factors are target over source, so halving gives
    // 0.5 and not 2.
    return layout.entry(src.data, from.width, from.height, src.step, 0, 0, from.width, from.height, dst.data, dst.step,
                        to.width, to.height, double(to.width) / from.width, double(to.height) / from.height, how.ours);
  };
  Compare(
      cv::format("%s %s %dx%d to %dx%d", layout.entry.name, how.name, from.width, from.height, to.width, to.height) +
          remark,
      goal, ours, rivals);
}

const Benchmarks resizes{[] {
  const cv::Size full{fullWidth, fullHeight}, hd{1280, 720};
  for (const Layout* layout : {&oneChannel, &threeChannels, &fourChannels, &pairs}) {
    CompareResize(*layout, linear, full, hd, Goal::Level);
    CompareResize(*layout, linear, hd, full, Goal::Level);
    CompareResize(*layout, linear, full, {854, 480}, Goal::Level);
    CompareResize(*layout, linear, full, {352, 198}, Goal::Level);
    // For whole ratios the rivals have fixed weights or just pick pixels. Our samples drift: every one has its own.
    for (const cv::Size whole : {full / 2, full / 3, full * 2})
      CompareResize(*layout, linear, full, whole, Goal::MoreWork);
  }
  // Here only the width changes: the factors are 0.5 across and 1 down.
  CompareResize(pairs, linear, full, {fullWidth / 2, fullHeight}, Goal::MoreWork);
  CompareResize(oneChannel, linear, {1024, 1}, {1115, 1}, Goal::None, " (audio)");
  // Four methods on two layouts make eight comparisons without a goal, and only nearest has a
  // libyuv rival among them.
  for (const Interpolation& how : others)
    for (const Layout* layout : {&oneChannel, &fourChannels}) CompareResize(*layout, how, full, hd, Goal::None);
}};

} // namespace
} // namespace orva::bench

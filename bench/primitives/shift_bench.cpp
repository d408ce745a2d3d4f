// Measures the shifted resize: rows of audio as the resampler hands them in, and whole images of 16-bit samples.
#include <libyuv/scale.h>
#include <opencv2/imgproc.hpp>

#include "bench/primitives/bench.h"

namespace orva::bench {
namespace {

struct Method {
  const char* name;
  int ours, openCv, swscale;
  int libyuv; // a FilterMode, or none
  Goal goal;
};

constexpr int none = -1;
constexpr Method linear{"linear", PrimLinear, cv::INTER_LINEAR, SWS_BILINEAR, libyuv::kFilterBilinear, Goal::Level};
// On one row no table is used twice: every sample pays for a position in double precision, which the rivals don't form.
constexpr Method audio{"linear", PrimLinear, cv::INTER_LINEAR, SWS_BILINEAR, libyuv::kFilterBilinear, Goal::MoreWork};
constexpr Method others[] = {
    {"nearest", PrimNearest, cv::INTER_NEAREST, SWS_POINT, libyuv::kFilterNone, Goal::None},
    {"cubic", PrimCubicCatmullRom, cv::INTER_CUBIC, SWS_BICUBIC, none, Goal::None},
    {"Lanczos", PrimLanczos, cv::INTER_LANCZOS4, SWS_LANCZOS, none, Goal::None},
    {"super-sampling", PrimSuperSampling, cv::INTER_AREA, SWS_AREA, none, Goal::None},
};

// A call on a row takes microseconds, below the resolution of the clock.
template <class Run>
auto Repeated(int times, Run run) {
  return [=] {
    for (int i = 1; i < times; ++i) run();
    return run();
  };
}

// libyuv and libswscale take the samples as unsigned, which is the same work.
void CompareResize(const Method& method, cv::Size from, cv::Size to) {
  const TestImage src(from.width, from.height, 2), dst(to.width, to.height, 2);
  int bytes = 0;
  PrimResizeShiftGetBufferSize(0, 0, src.width, src.height, 0, 0, dst.width, dst.height, 1, method.ours, &bytes);
  std::vector<uint8_t> buffer(bytes);
  const auto ours = [&] {
    return PrimResizeShift16sC1(reinterpret_cast<const int16_t*>(src.data), src.width, src.height, src.step, 0, 0,
                                src.width, src.height, reinterpret_cast<int16_t*>(dst.data), dst.step, 0, 0, dst.width,
                                dst.height, double(dst.width) / src.width, double(dst.height) / src.height, 0, 0,
                                method.ours, buffer.data());
  };
  const auto openCv = [&] { cv::resize(src.Mat(CV_16SC1), dst.Mat(CV_16SC1), to, 0, 0, method.openCv); };
  const auto libyuv = [&] {
    libyuv::ScalePlane_16(reinterpret_cast<const uint16_t*>(src.data), src.width, src.width, src.height,
                          reinterpret_cast<uint16_t*>(dst.data), dst.width, dst.width, dst.height,
                          libyuv::FilterMode(method.libyuv));
  };
  std::vector<Rival> rivals{{"OpenCV", openCv},
                            Swscale(src, AV_PIX_FMT_GRAY16, dst, AV_PIX_FMT_GRAY16, method.swscale)};
  if (method.libyuv != none) rivals.push_back({"libyuv", libyuv});

  const int times = from.height == 1 ? 100 : 1;
  for (Rival& rival : rivals) rival.run = Repeated(times, rival.run);
  const auto text = [](cv::Size size) { return std::to_string(size.width) + "x" + std::to_string(size.height); };
  Compare(std::string("PrimResizeShift16sC1 ") + method.name + " " + text(from) + " to " + text(to) +
              (times > 1 ? ", 100 calls" : ""),
          method.goal, Repeated(times, ours), rivals);
}

const Benchmarks shift{[] {
  // These are 10 and 100 ms of audio between the common rates.
  for (const auto& [from, to] :
       {std::pair{441, 480}, {4410, 4800}, {4800, 4410}, {800, 4800}, {4800, 800}, {4800, 1600}})
    CompareResize(audio, {from, 1}, {to, 1});
  const cv::Size full{fullWidth, fullHeight}, smaller{1280, 720};
  CompareResize(linear, full, smaller);
  CompareResize(linear, smaller, full);
  for (const Method& method : others) CompareResize(method, full, smaller);
}};

} // namespace
} // namespace orva::bench

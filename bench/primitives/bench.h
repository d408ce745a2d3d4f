// Measures the imaging primitives side by side with the libraries that do comparable work, on one thread:
//
//   primitives_bench [part of a row's name]
//
// Every row prints our time, the fastest rival's and the ratio. A file adds rows like this:
//
//   const Benchmarks copies{[] {
//     Image src(fullWidth, fullHeight), dst(fullWidth, fullHeight);
//     Compare("PrimCopy8uC1", Goal::Level, [&] { return PrimCopy8uC1(...); }, {{"libyuv", [&] { CopyPlane(...); }}});
//   }};
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include <opencv2/core.hpp>

extern "C" {
#include <libswscale/swscale.h>
}

#include "primitives/prim.h"

namespace orva::bench {

inline constexpr int fullWidth = 1920, fullHeight = 1080;

// The image has random bytes in rows without gaps.
struct TestImage {
  TestImage(int width, int height, int pixelBytes = 1);

  // Both give the same memory to OpenCV: as bytes with a channel for each, or as the given type.
  cv::Mat Mat() const { return Mat(CV_8UC(step / width)); }
  cv::Mat Mat(int type) const { return {height, width, type, data, static_cast<std::size_t>(step)}; }

  int width, height, step;
  std::shared_ptr<void> memory;
  uint8_t* data;
};

struct FourPlanes {
  FourPlanes(int width, int height);

  std::vector<cv::Mat> Mats() const;

  std::vector<TestImage> images;
  std::array<uint8_t*, 4> data;
};

// A goal is what a row is held to. Its ratio is marked when it misses.
enum class Goal {
  Level,    // the rivals do the same arithmetic: as fast as the best
  MoreWork, // our bytes ask for more work: within 1.3 times
  Export,   // an exported function, checks included: within 1.2 times
  None,     // not on the frame path
};

struct Rival {
  const char* name;
  std::function<void()> run;
};

// Scales or converts one image of a packed format to another with libswscale.
Rival Swscale(const TestImage& src, AVPixelFormat srcFormat, const TestImage& dst, AVPixelFormat dstFormat, int flags);

// `ours` returns the entry's status, which must be PrimOk. The machine may be busy: the contenders take turns, and the
// least CPU time of each counts.
void Compare(const std::string& name, Goal goal, const std::function<int()>& ours, const std::vector<Rival>& rivals);

// This adds some rows and the images they share. Define it at namespace scope.
struct Benchmarks {
  explicit Benchmarks(void (*rows)());
};

} // namespace orva::bench

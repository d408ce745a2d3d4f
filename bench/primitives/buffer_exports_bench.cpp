// Measures the exports that convert, resize, rotate and warp a host's frames, against libyuv and OpenCV.
#include "bench/primitives/bench.h"
#include "include/orva/utilities.h"

#include <libyuv.h>

#include <opencv2/imgproc.hpp>

namespace orva::bench {
namespace {

using namespace libyuv;
constexpr int w = fullWidth, h = fullHeight;

struct Layout {
  const char* name;
  uint32_t colorSpace;
  int pixelBytes; // bytes in the first plane
};
constexpr Layout yv12 = {"YV12", ORVA_COLOR_YV12, 1}, nv12 = {"NV12", ORVA_COLOR_NV12, 1};
constexpr Layout yuy2 = {"YUY2", ORVA_COLOR_YUY2, 2}, bgr = {"BGR24", ORVA_COLOR_BGR24, 3};
constexpr Layout bgra = {"BGRA", ORVA_COLOR_BGRA32, 4};

// The memory is large enough for any layout.
struct Frame {
  Frame(int width, int height) : width(width), height(height), memory(width, height, 4), data(memory.data) {}

  // Each 4:2:2 plane has half the bytes of the first: at 1920 x 1080 they begin at 2,073,600 and
  // 3,110,400 and end at 4,147,200, within the 8,294,400 that the frame has.
  uint8_t* Chroma(int index) const { return data + width * height + index * width * height / 2; }
  // The planes stand as in YV12; other layouts get 4:2:2 planes from Chroma.
  uint8_t* Quarter(int index) const { return data + width * height + index * width * height / 4; }

  // OpenCV gets these. It takes YUY2 only as two channels, which is less work than ours.
  std::vector<cv::Mat> Mats(const Layout& layout) const {
    // These matrices point into the frame without owning it, so the frame must outlive them and
    // the rivals that capture them.
    std::vector<cv::Mat> mats = {cv::Mat(height, width, CV_8UC(layout.pixelBytes), data)};
    if (layout.colorSpace == ORVA_COLOR_NV12) mats.emplace_back(height / 2, width / 2, CV_8UC2, Quarter(0));
    if (layout.colorSpace == ORVA_COLOR_YV12)
      for (const int i : {0, 1}) mats.emplace_back(height / 2, width / 2, CV_8UC1, Quarter(i));
    return mats;
  }

  int width, height;
  TestImage memory;
  uint8_t* data;
};
#define PACKED(frame, bytes) frame.data, frame.width*(bytes)
// libyuv takes U before V, but YV12 stores V first, which is why Quarter(1) comes before
// Quarter(0).
#define I420(frame) frame.data, frame.width, frame.Quarter(1), frame.width / 2, frame.Quarter(0), frame.width / 2
#define I422(frame) frame.data, frame.width, frame.Chroma(0), frame.width / 2, frame.Chroma(1), frame.width / 2
// A row of U and V pairs is as long as a row of the first plane: half as many pairs, two bytes
// each.
#define NV12(frame) frame.data, frame.width, frame.Quarter(0), frame.width
#define OURS(frame, bytes) frame.data, frame.width, frame.height, frame.width*(bytes)

const Benchmarks conversions{[] {
  // The rows of this block share these frames. The lambdas may hold them by reference, because
  // Compare runs them before it returns.
  const Frame a(w, h), b(w, h), middle(w, h);
  const auto row = [&](const char* name, auto convert, int fromBytes, int toBytes, std::function<void()> rival) {
    const auto ours = [&]() -> int {
      // The exports end in two or in three further parameters. The compiler tries the call with
      // two zeros and takes the other branch where that does not fit.
      if constexpr (requires { convert(OURS(a, 1), OURS(b, 1), 0, 0); })
        return int(convert(OURS(a, fromBytes), OURS(b, toBytes), 0, 0));
      else
        return int(convert(OURS(a, fromBytes), OURS(b, toBytes), 0, 0, 0));
    };
    Compare(name, Goal::Export, ours, {{"libyuv", rival}});
  };
  const auto fromYuy2 = [&](auto second, int bytes) {
    // `second` and `bytes` are captured by value because the lambda outlives this call; the frames
    // belong to the enclosing block.
    return [&, second, bytes] {
      YUY2ToARGB(PACKED(a, 2), PACKED(middle, 4), w, h), second(PACKED(middle, 4), PACKED(b, bytes), w, h);
    };
  };
  const auto words = [](const Frame& frame) { return reinterpret_cast<uint16_t*>(frame.data); };
#define ROW(name, ...) row("ORVA_COLORSPACE_" #name, ORVA_COLORSPACE_##name, __VA_ARGS__)
  // libyuv names a pixel by its 32-bit word, so its ARGB lies in memory as B, G, R, A. The rows
  // therefore pair ABGR32 with its ARGB functions and ARGB32 with its ABGR ones.
  ROW(ABGR32_TO_YV12, 4, 1, [&] { ARGBToI420(PACKED(a, 4), I420(b), w, h); });
  ROW(ABGR32_TO_YUY2, 4, 2, [&] { ARGBToYUY2(PACKED(a, 4), PACKED(b, 2), w, h); });
  ROW(BGR24_TO_YV12, 3, 1, [&] { RGB24ToI420(PACKED(a, 3), I420(b), w, h); });
  ROW(BGR24_TO_YUY2, 3, 2,
      [&] { RGB24ToARGB(PACKED(a, 3), PACKED(middle, 4), w, h), ARGBToYUY2(PACKED(middle, 4), PACKED(b, 2), w, h); });
  ROW(YUY2_TO_ABGR32, 2, 4, [&] { YUY2ToARGB(PACKED(a, 2), PACKED(b, 4), w, h); });
  ROW(YUY2_TO_ARGB32, 2, 4, fromYuy2(ARGBToABGR, 4));
  ROW(YUY2_TO_BGR24, 2, 3, fromYuy2(ARGBToRGB24, 3));
  // What libyuv calls RAW is R, G, B in memory, and its RGB24 is B, G, R.
  ROW(YUY2_TO_RGB24, 2, 3, fromYuy2(ARGBToRAW, 3));
  ROW(YUY2_TO_YV12, 2, 1, [&] { YUY2ToI420(PACKED(a, 2), I420(b), w, h); });
  ROW(YV12_TO_ABGR32, 1, 4, [&] { I420ToARGB(I420(a), PACKED(b, 4), w, h); });
  ROW(YV12_TO_ARGB32, 1, 4, [&] { I420ToABGR(I420(a), PACKED(b, 4), w, h); });
  ROW(YV12_TO_BGR24, 1, 3, [&] { I420ToRGB24(I420(a), PACKED(b, 3), w, h); });
  ROW(YV12_TO_RGB24, 1, 3, [&] { I420ToRAW(I420(a), PACKED(b, 3), w, h); });
  ROW(YV12_TO_YUY2, 1, 2, [&] { I420ToYUY2(I420(a), PACKED(b, 2), w, h); });
  ROW(YV12_TO_UYVY, 1, 2, [&] { I420ToUYVY(I420(a), PACKED(b, 2), w, h); });
  ROW(BGR24_TO_RGB24, 3, 3, [&] { RAWToRGB24(PACKED(a, 3), PACKED(b, 3), w, h); });
  // Swapping the first and third byte undoes itself, so one function serves both directions.
  ROW(RGB24_TO_BGR24, 3, 3, [&] { RAWToRGB24(PACKED(a, 3), PACKED(b, 3), w, h); });
  ROW(P010_TO_YV12, 3, 1, [&] {
    // The steps of the source count 16-bit words. 1,080 * 3 / 2 = 1,620 rows cover the first plane
    // and the pairs below it in one go, and the factor 256 keeps the upper byte: 0x8000 * 256 >>
    // 16 = 0x80.
    Convert16To8Plane(words(a), w, middle.data, w, 256, w, h * 3 / 2), NV12ToI420(NV12(middle), I420(b), w, h);
  });
  ROW(YV12_TO_P010, 1, 3, [&] {
    I420ToNV12(I420(a), NV12(middle), w, h), Convert8To16Plane(middle.data, w, words(b), w, 1024, w, h * 3 / 2);
  });
}};

void ResizeRows(int width, int height) {
  // middleA has the source's size and middleB the target's, for rivals that unpack, scale and pack
  // again.
  const Frame a(w, h), b(width, height), middleA(w, h), middleB(width, height);
  const auto row = [&](const Layout& layout, Rival rival) {
    Compare(std::string("ORVA_RESIZE_VIDEO_BUFFER ") + layout.name + " to " + std::to_string(width), Goal::Export,
            [&] {
              return ORVA_RESIZE_VIDEO_BUFFER(layout.colorSpace, OURS(a, layout.pixelBytes),
                                              OURS(b, layout.pixelBytes));
            },
            {rival});
  };
  // libyuv filters a strong reduction only in planes of single bytes.
  const auto filtered = [&](const Layout& layout, std::function<void()> withLibyuv) -> Rival {
    // For widths of 1,280 and 2,560 libyuv stays the rival; for 640, 2 * 640 is less than 1,920
    // and OpenCV's area filter takes over.
    if (2 * width >= w) return {"libyuv", withLibyuv};
    return {"OpenCV", [from = a.Mats(layout), to = b.Mats(layout)] {
              for (size_t i = 0; i < from.size(); ++i) cv::resize(from[i], to[i], to[i].size(), 0, 0, cv::INTER_AREA);
            }};
  };
  row(yv12, {"libyuv", [&] { I420Scale(I420(a), w, h, I420(b), width, height, kFilterBox); }});
  row(yuy2, {"libyuv", [&] {
               YUY2ToI422(PACKED(a, 2), I422(middleA), w, h);
               I422Scale(I422(middleA), w, h, I422(middleB), width, height, kFilterBox);
               I422ToYUY2(I422(middleB), PACKED(b, 2), width, height);
             }});
  row(nv12, filtered(nv12, [&] { NV12Scale(NV12(a), w, h, NV12(b), width, height, kFilterBox); }));
  row(bgra, filtered(bgra, [&] { ARGBScale(PACKED(a, 4), w, h, PACKED(b, 4), width, height, kFilterBox); }));
  row(bgr, filtered(bgr, [&] {
        RGB24ToARGB(PACKED(a, 3), PACKED(middleA, 4), w, h);
        ARGBScale(PACKED(middleA, 4), w, h, PACKED(middleB, 4), width, height, kFilterBox);
        ARGBToRGB24(PACKED(middleB, 4), PACKED(b, 3), width, height);
      }));
}

const Benchmarks resizes{[] {
  ResizeRows(1280, 720);
  ResizeRows(640, 360);
  ResizeRows(2560, 1440);
}};

Rival OnEveryPlane(const Layout& layout, const Frame& a, const Frame& b, void (*call)(const cv::Mat&, const cv::Mat&)) {
  // Both frames are read in the same layout, so plane i of one belongs to plane i of the other.
  // The targets already have their size and type, so OpenCV writes into the frame's own memory.
  return {"OpenCV", [call, from = a.Mats(layout), to = b.Mats(layout)] {
            for (size_t i = 0; i < from.size(); ++i) call(from[i], to[i]);
          }};
}

void TurnBy30(const cv::Mat& from, const cv::Mat& to) {
  // Each plane turns about its own middle, so half-size chroma still fits the first plane. A
  // negative angle is clockwise in OpenCV.
  cv::warpAffine(from, to, cv::getRotationMatrix2D(cv::Point2f(from.size()) / 2, -30, 1), to.size());
}

void ToTrapezium(const cv::Mat& from, const cv::Mat& to) {
  const float x = float(from.cols), y = float(from.rows);
  // The top edge loses an eighth at both ends and the bottom stays: it runs from 240 to 1,680 in a
  // width of 1,920, and from 120 to 840 in a chroma plane of 960. The warp rows below pass the
  // same corners to the export, clockwise from the top left.
  const cv::Point2f whole[] = {{0, 0}, {x, 0}, {x, y}, {0, y}}, narrow[] = {{x / 8, 0}, {x * 7 / 8, 0}, {x, y}, {0, y}};
  cv::warpPerspective(from, to, cv::getPerspectiveTransform(whole, narrow), to.size());
}

const Benchmarks rotations{[] {
  // A quarter turn swaps the sides, so its target and the turned planes are h wide and w high.
  const Frame a(w, h), b(w, h), upright(h, w), middleA(w, h), middleB(h, w);
  const auto turn = [&](const Layout& layout, const Frame& to, int degrees, Rival rival) {
    Compare(std::string("ORVA_ROTATE_VIDEO_BUFFER ") + layout.name + " by " + std::to_string(degrees), Goal::Export,
            [&] {
              return ORVA_ROTATE_VIDEO_BUFFER(layout.colorSpace, OURS(a, layout.pixelBytes),
                                              OURS(to, layout.pixelBytes), degrees, 0, 0, 0);
            },
            {rival});
  };
  const auto byQuarter = [](const cv::Mat& from, const cv::Mat& to) { cv::rotate(from, to, cv::ROTATE_90_CLOCKWISE); };
  turn(yv12, upright, 90, {"libyuv", [&] { I420Rotate(I420(a), I420(upright), w, h, kRotate90); }});
  turn(yv12, b, 180, {"libyuv", [&] { I420Rotate(I420(a), I420(b), w, h, kRotate180); }});
  turn(bgra, upright, 90, {"libyuv", [&] { ARGBRotate(PACKED(a, 4), PACKED(upright, 4), w, h, kRotate90); }});
  turn(yuy2, upright, 90, {"libyuv", [&] {
                             YUY2ToI422(PACKED(a, 2), I422(middleA), w, h);
                             // The rotation takes the size before the turn, the packing after it
                             // the swapped one.
                             I422Rotate(I422(middleA), I422(middleB), w, h, kRotate90);
                             I422ToYUY2(I422(middleB), PACKED(upright, 2), h, w);
                           }});
  turn(nv12, upright, 90, OnEveryPlane(nv12, a, upright, byQuarter));
  turn(bgr, upright, 90, OnEveryPlane(bgr, a, upright, byQuarter));
  for (const Layout& layout : {yv12, nv12, yuy2, bgr, bgra}) {
    turn(layout, b, 30, OnEveryPlane(layout, a, b, TurnBy30));
    Compare(std::string("ORVA_WARP_VIDEO_BUFFER ") + layout.name, Goal::Export,
            [&] {
              return ORVA_WARP_VIDEO_BUFFER(layout.colorSpace, OURS(a, layout.pixelBytes), OURS(b, layout.pixelBytes),
                                            w / 8, 0, w * 7 / 8, 0, w, h, 0, h, nullptr, nullptr, 0);
            },
            {OnEveryPlane(layout, a, b, ToTrapezium)});
  }
}};

} // namespace
} // namespace orva::bench

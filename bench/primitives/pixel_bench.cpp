/*
 * Times whole-image pixel work, from copies and fills to mirroring and color conversion, against
 * libyuv, OpenCV and libswscale. Each group is a lambda kept in a file-level Benchmarks object: it
 * sets up its images, then hands Compare a name, a goal, our call and the rivals. The closures
 * written here hold the images by reference, so they may run only while the group's lambda does.
 * Ours and the rivals mostly share buffers, so a run can start from pixels that an earlier one
 * wrote.
 */
#include <libyuv.h>
#include <opencv2/imgproc.hpp>

#include "bench/primitives/bench.h"

namespace orva::bench {
namespace {

using namespace libyuv;

// Calls below pass w / 2, w / 4 and h / 2, so w has to divide by four and h by two. Otherwise a
// rival would leave out the last columns, or the half-high chroma image would be a row short.
constexpr int w = fullWidth, h = fullHeight;

const Benchmarks copies{[] {
  // The list takes its type from the first pair, so an entry added here needs the same type as
  // that of PrimCopy8uC1.
  for (const auto& [entry, pixelBytes] :
       {std::pair{&PrimCopy8uC1, 1}, {&PrimCopy16uC1, 2}, {&PrimCopy8uC3, 3}, {&PrimCopy8uC4, 4}}) {
    const TestImage src(w, h, pixelBytes), dst(w, h, pixelBytes);
    // The entry is copied into the closure by name, since not every compiler lets [&] capture a
    // structured binding. libyuv copies bytes, not pixels, so its width is the row step: 3 * w for
    // three-byte pixels in rows without padding.
    Compare(entry->name, Goal::Level,
            [&, entry = entry] { return (*entry)(src.data, src.step, dst.data, dst.step, w, h); },
            {{"libyuv", [&] { CopyPlane(src.data, src.step, dst.data, dst.step, src.step, h); }},
             {"OpenCV", [&] { src.Mat().copyTo(dst.Mat()); }}});
  }
  const TestImage bytes(w, h), words(w, h, 2);
  Compare("PrimSet8uC1", Goal::Level, [&] { return PrimSet8uC1(128, bytes.data, w, w, h); },
          {{"libyuv", [&] { SetPlane(bytes.data, w, w, h, 128); }}, {"OpenCV", [&] { bytes.Mat() = 128; }}});
  // Two 16-bit samples fit in one 32-bit pixel, so libyuv fills w / 2 pixels with 0x80008000: the
  // same 2 * w bytes a row, each sample 0x8000.
  Compare("PrimSet16uC1", Goal::Level, [&] { return PrimSet16uC1(0x8000, words.data, words.step, w, h); },
          {{"libyuv", [&] { ARGBRect(words.data, words.step, 0, 0, w / 2, h, 0x80008000); }},
           {"OpenCV", [&] { words.Mat(CV_16UC1) = 0x8000; }}});
}};

const Benchmarks channels{[] {
  const TestImage three(w, h, 3), four(w, h, 4);
  const FourPlanes planes(w, h);
  const auto [r, g, b, a] = planes.data;
  uint8_t* const* all = planes.data.data();
  // cv::split keeps the buffer of an output Mat whose size and type already fit, so these are made
  // once, outside the measured calls.
  std::vector<cv::Mat> mats = planes.Mats();
  Compare("PrimCopy8uC3P3", Goal::Level, [&] { return PrimCopy8uC3P3(three.data, three.step, all, w, w, h); },
          {{"libyuv", [&] { SplitRGBPlane(three.data, three.step, r, w, g, w, b, w, w, h); }},
           {"OpenCV", [&] { cv::split(three.Mat(), mats.data()); }}});
  Compare("PrimCopy8uP3C3", Goal::Level, [&] { return PrimCopy8uP3C3(all, w, three.data, three.step, w, h); },
          {{"libyuv", [&] { MergeRGBPlane(r, w, g, w, b, w, three.data, three.step, w, h); }},
           {"OpenCV", [&] { cv::merge(mats.data(), 3, three.Mat()); }}});
  Compare("PrimCopy8uC4P4", Goal::Level, [&] { return PrimCopy8uC4P4(four.data, four.step, all, w, w, h); },
          {{"libyuv", [&] { SplitARGBPlane(four.data, four.step, r, w, g, w, b, w, a, w, w, h); }},
           {"OpenCV", [&] { cv::split(four.Mat(), mats.data()); }}});
  Compare("PrimCopy8uP4C4", Goal::Level, [&] { return PrimCopy8uP4C4(all, w, four.data, four.step, w, h); },
          {{"libyuv", [&] { MergeARGBPlane(r, w, g, w, b, w, a, w, four.data, four.step, w, h); }},
           {"OpenCV", [&] { cv::merge(mats.data(), 4, four.Mat()); }}});
}};

const Benchmarks orders{[] {
  const TestImage three(w, h, 3), otherThree(w, h, 3), four(w, h, 4), otherFour(w, h, 4);
  // Swaps the first and third channel and leaves the others. The order is its own inverse, so it
  // means the same whether an entry names the channel to read or the one to write.
  const int order[] = {2, 1, 0, 3};
  Compare("PrimSwapChannels8uC3", Goal::Level,
          [&] { return PrimSwapChannels8uC3(three.data, three.step, otherThree.data, three.step, w, h, order); },
          {{"libyuv", [&] { RAWToRGB24(three.data, three.step, otherThree.data, three.step, w, h); }},
           {"OpenCV", [&] { cv::cvtColor(three.Mat(), otherThree.Mat(), cv::COLOR_RGB2BGR); }},
           Swscale(three, AV_PIX_FMT_RGB24, otherThree, AV_PIX_FMT_BGR24, SWS_POINT)});
  Compare("PrimSwapChannels8uC3I", Goal::Level,
          [&] { return PrimSwapChannels8uC3I(three.data, three.step, w, h, order); },
          {{"libyuv", [&] { RAWToRGB24(three.data, three.step, three.data, three.step, w, h); }}});
  Compare("PrimSwapChannels8uC4I", Goal::Level,
          [&] { return PrimSwapChannels8uC4I(four.data, four.step, w, h, order); },
          {{"libyuv", [&] { ARGBToABGR(four.data, four.step, four.data, four.step, w, h); }}});
  // The rivals write all four bytes, and need not read the destination.
  Compare("PrimSwapChannels8uAC4", Goal::MoreWork,
          [&] { return PrimSwapChannels8uAC4(four.data, four.step, otherFour.data, four.step, w, h, order); },
          {{"libyuv", [&] { ARGBToABGR(four.data, four.step, otherFour.data, four.step, w, h); }},
           Swscale(four, AV_PIX_FMT_RGBA, otherFour, AV_PIX_FMT_BGRA, SWS_POINT)});
}};

const Benchmarks mirrors{[] {
  constexpr int axis = PrimMirrorLeftRight;
  const TestImage one(w, h), otherOne(w, h), two(w, h, 2), otherTwo(w, h, 2), three(w, h, 3), otherThree(w, h, 3);
  // The return type must be written out, as a lambda can't deduce one from a braced list. The 1
  // flips around the vertical axis, so left and right change places.
  const auto flip = [](const TestImage& src, const TestImage& dst) -> Rival {
    return {"OpenCV", [&] { cv::flip(src.Mat(), dst.Mat(), 1); }};
  };
  const Rival ones{"libyuv", [&] { MirrorPlane(one.data, w, otherOne.data, w, w, h); }};
  // Mirrors pairs of bytes and keeps the order within a pair, so it suits 16-bit samples too.
  const Rival twos{"libyuv", [&] { MirrorUVPlane(two.data, two.step, otherTwo.data, two.step, w, h); }};
  const Rival threes{"libyuv", [&] { RGB24Mirror(three.data, three.step, otherThree.data, three.step, w, h); }};
  Compare("PrimMirror8uC1", Goal::Level, [&] { return PrimMirror8uC1(one.data, w, otherOne.data, w, w, h, axis); },
          {ones, flip(one, otherOne)});
  Compare("PrimMirror16uC1", Goal::Level,
          [&] { return PrimMirror16uC1(two.data, two.step, otherTwo.data, two.step, w, h, axis); },
          {twos, flip(two, otherTwo)});
  // In the in-place cases libyuv still writes to the second image, while OpenCV gets one image as
  // source and destination.
  Compare("PrimMirror8uC1I", Goal::Level, [&] { return PrimMirror8uC1I(one.data, w, w, h, axis); },
          {ones, flip(one, one)});
  Compare("PrimMirror16uC1I", Goal::Level, [&] { return PrimMirror16uC1I(two.data, two.step, w, h, axis); },
          {twos, flip(two, two)});
  Compare("PrimMirror8uC3I", Goal::Level, [&] { return PrimMirror8uC3I(three.data, three.step, w, h, axis); },
          {threes, flip(three, three)});
}};

const Benchmarks arithmetic{[] {
  const TestImage bytes(w, h), words(w, h, 2);
  auto* samples = reinterpret_cast<int16_t*>(words.data);
  auto* unsignedSamples = reinterpret_cast<uint16_t*>(words.data);
  // The factor is 200 / 256 for us and OpenCV: 128 becomes 128 * 200 / 256 = 100. libyuv shades
  // four bytes as one pixel, hence the width of w / 4 and 200, or 0xC8, in each byte of its
  // factor. All three work in place, so the samples shrink from run to run.
  Compare("PrimMulConst8uC1I", Goal::MoreWork, [&] { return PrimMulConst8uC1I(200, bytes.data, w, w, h, 8); },
          {{"libyuv", [&] { ARGBShade(bytes.data, w, bytes.data, w, w / 4, h, 0xC8C8C8C8); }},
           {"OpenCV", [&] { bytes.Mat().convertTo(bytes.Mat(), -1, 200 / 256.0); }}});
  // Stretches 0 to 255 over the whole signed range, as OpenCV's 257 * s - 32768 shows: 0 gives
  // -32768, 128 gives 128 and 255 gives 32767. The strides differ: ours is in bytes, libyuv counts
  // samples and gets w.
  Compare("PrimScale8u16sC1", Goal::Level, [&] { return PrimScale8u16sC1(bytes.data, w, samples, words.step, w, h); },
          {{"libyuv", [&] { Convert8To16Plane(bytes.data, w, unsignedSamples, w, 1024, w, h); }},
           {"OpenCV", [&] { bytes.Mat().convertTo(words.Mat(CV_16SC1), CV_16S, 257, -32768); }}});
  // The way back divides by the same 257: 128 gives (128 + 32768) / 257 = 128. libyuv's scale of
  // 256 keeps the upper byte of the unsigned sample, without rounding.
  Compare("PrimScale16s8uC1, to nearest", Goal::MoreWork,
          [&] { return PrimScale16s8uC1(samples, words.step, bytes.data, w, w, h, 2); },
          {{"libyuv", [&] { Convert16To8Plane(unsignedSamples, w, bytes.data, w, 256, w, h); }},
           {"OpenCV", [&] { words.Mat(CV_16SC1).convertTo(bytes.Mat(), CV_8U, 1 / 257.0, 32768 / 257.0); }}});
}};

// The rivals' weights have 6 to 8 bits, and where they have no planar form they make packed pixels.
const Benchmarks colors{[] {
  const TestImage two(w, h, 2), three(w, h, 3), otherThree(w, h, 3), four(w, h, 4);
  const FourPlanes planes(w, h), others(w, h);
  const auto [y, cb, cr, unused] = planes.data;
  uint8_t* const* ycbcr = planes.data.data();
  // Serves two comparisons below. OpenCV writes Y, Cr, Cb in that order, packed into the second
  // image, also where our call fills planes.
  const Rival threeToYCbCr{"OpenCV", [&] { cv::cvtColor(three.Mat(), otherThree.Mat(), cv::COLOR_RGB2YCrCb); }};
  const Rival planesToFour{"libyuv", [&] { I444ToARGB(y, w, cb, w, cr, w, four.data, four.step, w, h); }};
  Compare("PrimRgbToYCbCr8uAC4P3", Goal::MoreWork,
          [&] { return PrimRgbToYCbCr8uAC4P3(four.data, four.step, ycbcr, w, w, h); },
          {{"libyuv", [&] { ARGBToI444(four.data, four.step, y, w, cb, w, cr, w, w, h); }}});
  Compare("PrimRgbToYCbCr8uC3P3", Goal::MoreWork,
          [&] { return PrimRgbToYCbCr8uC3P3(three.data, three.step, ycbcr, w, w, h); }, {threeToYCbCr});
  Compare("PrimRgbToYCbCr8uC3 (serves single colours only)", Goal::None,
          [&] { return PrimRgbToYCbCr8uC3(three.data, three.step, otherThree.data, three.step, w, h); },
          {threeToYCbCr});
  Compare("PrimYCbCrToBgr8uP3C4", Goal::MoreWork,
          [&] { return PrimYCbCrToBgr8uP3C4(ycbcr, w, four.data, four.step, w, h, 0); }, {planesToFour});
  Compare("PrimYCbCrToRgb8uP3", Goal::MoreWork,
          [&] { return PrimYCbCrToRgb8uP3(ycbcr, w, others.data.data(), w, w, h); }, {planesToFour});
  // The rivals read the chroma in opposite orders: libyuv takes Y Cb Y Cr, OpenCV's YVYU code Y Cr
  // Y Cb. That changes the colors, not the number of samples converted.
  Compare("PrimYCrCb422ToRgb8uC2P3", Goal::MoreWork,
          [&] { return PrimYCrCb422ToRgb8uC2P3(two.data, two.step, ycbcr, w, w, h); },
          {{"libyuv", [&] { YUY2ToARGB(two.data, two.step, four.data, four.step, w, h); }},
           {"OpenCV", [&] { cv::cvtColor(two.Mat(), three.Mat(), cv::COLOR_YUV2RGB_YVYU); }}});
}};

const Benchmarks repacking{[] {
  // The last image interleaves Cb and Cr: w / 2 pairs make w bytes a row, and 4:2:0 has one such
  // row for every two of luma.
  const TestImage packed(w, h, 2), luma(w, h), pairs(w, h / 2);
  const FourPlanes planes(w, h);
  const auto [y, cb, cr, unused] = planes.data;
  uint8_t* const* ycbcr = planes.data.data();
  // Chroma rows are w / 2 bytes apart, so they lie packed at the start of planes made at full
  // size: 4:2:2 takes w / 2 * h bytes of each, 4:2:0 half of that.
  const int steps[] = {w, w / 2, w / 2};
  Compare("PrimYCbCr422_8uC2P3", Goal::Level,
          [&] { return PrimYCbCr422_8uC2P3(packed.data, packed.step, ycbcr, steps, w, h); },
          {{"libyuv", [&] { YUY2ToI422(packed.data, packed.step, y, w, cb, w / 2, cr, w / 2, w, h); }}});
  Compare("PrimYCbCr422_8uP3C2", Goal::Level,
          [&] { return PrimYCbCr422_8uP3C2(ycbcr, steps, packed.data, packed.step, w, h); },
          {{"libyuv", [&] { I422ToYUY2(y, w, cb, w / 2, cr, w / 2, packed.data, packed.step, w, h); }}});
  Compare("PrimYCbCr422ToYCbCr420_8uC2P3", Goal::Level,
          [&] { return PrimYCbCr422ToYCbCr420_8uC2P3(packed.data, packed.step, ycbcr, steps, w, h); },
          {{"libyuv", [&] { YUY2ToI420(packed.data, packed.step, y, w, cb, w / 2, cr, w / 2, w, h); }}});
  // Reads three planes in both comparisons below, also where our call takes luma and interleaved
  // chroma.
  const Rival planesToPacked{"libyuv", [&] { I420ToYUY2(y, w, cb, w / 2, cr, w / 2, packed.data, packed.step, w, h); }};
  Compare("PrimYCrCb420ToYCbCr422_8uP3C2", Goal::Level,
          [&] { return PrimYCrCb420ToYCbCr422_8uP3C2(ycbcr, steps, packed.data, packed.step, w, h); },
          {planesToPacked});
  Compare("PrimYCbCr420ToYCbCr422_8uP2C2", Goal::Level,
          [&] { return PrimYCbCr420ToYCbCr422_8uP2C2(luma.data, w, pairs.data, w, packed.data, packed.step, w, h); },
          {planesToPacked});
  Compare("PrimYCbCr420_8uP2P3", Goal::Level,
          [&] { return PrimYCbCr420_8uP2P3(luma.data, w, pairs.data, w, ycbcr, steps, w, h); },
          {{"libyuv", [&] { NV12ToI420(luma.data, w, pairs.data, w, y, w, cb, w / 2, cr, w / 2, w, h); }}});
}};

} // namespace
} // namespace orva::bench

// The 8-bit resizes are compared with a reference that computes every destination sample by itself, without tables or
// row buffers.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "tests/primitives/resize8u_filters.h"

namespace orva::test {
namespace {

struct ResizeCase {
  const char* what;
  // The region may reach beyond the source; the reference cuts it off there.
  int srcWidth, srcHeight;
  int x, y, width, height;
  int dstWidth, dstHeight;
  double xFactor, yFactor;
  // This is the size that must come out, stated by hand. For "region over the edge" 10 by 5 pixels
  // are left, and 17 by 11.5 becomes 17 by 11.
  int writtenWidth, writtenHeight;
};

// Widths are even and regions start at even columns, so that packed 4:2:2 images can take the same cases. They write
// whole pairs, at least one.
const ResizeCase cases[] = {
    {"same size", 34, 7, 0, 0, 34, 7, 34, 7, 1, 1, 34, 7},
    {"doubled", 18, 9, 0, 0, 18, 9, 36, 18, 2, 2, 36, 18},
    {"two thirds", 96, 30, 0, 0, 96, 30, 64, 20, 64.0 / 96, 20.0 / 30, 64, 20},
    {"half across only", 64, 9, 0, 0, 64, 9, 32, 9, 0.5, 1, 32, 9},
    {"a tenth", 120, 60, 0, 0, 120, 60, 12, 6, 0.1, 0.1, 12, 6},
    {"region inside", 60, 40, 10, 7, 32, 20, 48, 30, 1.5, 1.5, 48, 30},
    {"region over the edge", 40, 20, 30, 15, 20, 20, 100, 100, 1.7, 2.3, 17, 11},
    {"cut off by the destination", 40, 20, 0, 0, 40, 20, 10, 5, 0.9, 0.9, 10, 5},
    {"narrow", 8, 12, 0, 0, 8, 12, 30, 30, 3.3, 0.7, 26, 8},
    {"smallest for all filters", 8, 8, 0, 0, 8, 8, 8, 8, 0.99, 0.99, 7, 7},
    {"last columns and rows", 32, 16, 30, 15, 2, 1, 9, 9, 3.4, 3.4, 6, 3},
    {"sizes rounded up", 32, 16, 28, 15, 4, 1, 9, 9, 0.45, 0.6, 1, 1},
    {"half of a last row", 8, 8, 4, 7, 4, 1, 9, 9, 0.4, 0.5, 1, 1},
    {"a hair under two rows", 16, 8, 0, 6, 16, 2, 9, 9, 0.5, 0.49999996, 8, 1},
    {"too low for Lanczos", 20, 7, 0, 0, 20, 7, 30, 9, 1.5, 1.3, 30, 9},
    {"too narrow for cubic pairs", 6, 9, 0, 0, 6, 9, 9, 9, 1.5, 0.7, 9, 6},
    {"too low for cubic", 20, 3, 0, 0, 20, 3, 16, 5, 0.8, 1.7, 16, 5},
    {"one pair", 2, 5, 0, 0, 2, 5, 7, 5, 3.5, 1, 7, 5},
    {"audio", 200, 1, 0, 0, 200, 1, 217, 1, 48000.0 / 44100, 1, 217, 1},
    // Halved rows have a way of their own, unless the last tap lies beside the region or the pattern slips.
    {"halved", 200, 14, 0, 0, 200, 14, 100, 7, 0.5, 0.5, 100, 7},
    {"halved to an odd width", 150, 10, 0, 0, 150, 10, 75, 5, 0.5, 0.5, 75, 5},
    {"halved and cut off", 200, 14, 20, 2, 160, 12, 52, 6, 0.5, 0.5, 52, 6},
    {"halved inside", 200, 14, 20, 2, 128, 8, 64, 4, 0.5, 0.5, 64, 4},
    {"almost halved", 200, 8, 0, 0, 200, 8, 101, 4, 0.505, 0.5, 101, 4},
    {"a third", 210, 15, 0, 0, 210, 15, 70, 5, 1.0 / 3, 1.0 / 3, 70, 5},
    // The vector code picks the taps of eight values from one to four runs of 16 bytes, and gives up beyond that.
    {"long rows, 0.45", 400, 9, 0, 0, 400, 9, 180, 4, 0.45, 0.45, 180, 4},
    {"long rows, 0.3", 400, 8, 0, 0, 400, 8, 120, 9, 0.3, 1.2, 120, 9},
    {"long rows, 0.19", 400, 8, 0, 0, 400, 8, 76, 3, 0.19, 0.4, 76, 3},
    {"long rows, 0.13", 400, 8, 0, 0, 400, 8, 52, 8, 0.13, 1, 52, 8},
    {"long rows, 0.07", 600, 8, 0, 0, 600, 8, 42, 2, 0.07, 0.3, 42, 2},
};

// This says where the samples of one channel of a packed image stand in a row, and how many pixels share one.
struct Channel {
  int offset, stride, pixels;
};

using Layout = std::vector<Channel>;
const Layout oneChannel{{0, 1, 1}}, threeChannels{{0, 3, 1}, {1, 3, 1}, {2, 3, 1}};
// The order of the channels matters: CheckCase() takes the bytes of a pixel from the first one,
// and Demoted() the pixels that share a sample from the last. Resizes() knows `pairsOf422` by its
// address, so a copy would not do.
const Layout fourChannels{{0, 4, 1}, {1, 4, 1}, {2, 4, 1}, {3, 4, 1}}, pairsOf422{{0, 2, 1}, {1, 4, 2}, {3, 4, 2}};

// All of this is counted in samples of one channel, so for chroma in pairs. `length` is the region
// after it has been cut off at the image, and `count` the number of samples written.
struct Axis {
  int origin, length, image;
  double factor;
  int count;
};

// Returns a position relative to the region's first sample. Positions grow by repeated addition, as every level does
// it.
double PositionOf(const Axis& axis, int i, int interpolation) {
  const bool nearest = interpolation == PrimNearest;
  const double scaled = axis.length * axis.factor;
  // Nearest steps by the inverse factor. The other filters lay the first and last samples of
  // source and destination on each other: 2 samples doubled to 4 give steps of 1/3. If one sample
  // or less comes out, the step is 0, which avoids dividing by zero.
  const double step = nearest ? 1 / axis.factor : scaled > 1 ? (axis.length - 1) / (scaled - 1) : 0;
  // Nearest starts in the middle of the first step: a factor of 0.5 gives 1, 3, 5.
  double position = nearest ? 0.5 * step : 0;
  for (int k = 0; k < i; ++k) position += step;
  // Nearest stays within the region, while the other filters may go on to the last sample of the
  // image.
  const int last = nearest ? axis.length - 1 : axis.image - axis.origin - 1;
  return std::min<double>(position, last);
}

// The index counts from the start of the region, so it is negative for samples before it. Linear
// weights are whole numbers that add up to 16384; those of the other filters add up to 1.
struct Tap {
  int index;
  double weight;
};

// At 0 the quotient would be 0 / 0; its limit is 1.
double Sinc(double x) { return x == 0 ? 1 : std::sin(std::numbers::pi * x) / (std::numbers::pi * x); }

std::vector<Tap> TapsOf(const Axis& axis, int i, int interpolation) {
  if (interpolation == PrimSuperSampling) {
    // The second term keeps the last cell inside the region. With 2 rows and a factor of
    // 0.49999996 the inverse is slightly more than 2, and the cell is limited to 2.
    const double ratio = std::min(1 / axis.factor, double(axis.length) / axis.count);
    std::vector<Tap> taps;
    for (int index = 0; index < axis.length; ++index) {
      // The weight is the part of the sample that the cell covers. With a ratio of 1.5, cell 1
      // reaches from 1.5 to 3 and takes a third of its value from sample 1 and two thirds from
      // sample 2.
      const double covered = std::min(index + 1.0, (i + 1) * ratio) - std::max<double>(index, i * ratio);
      if (covered > 0) taps.push_back({index, covered / ratio});
    }
    return taps;
  }
  const double position = PositionOf(axis, i, interpolation);
  // Repeated addition can end just below a whole position; the slack keeps that from picking the
  // sample before.
  const int last = axis.image - axis.origin - 1, index = static_cast<int>(position + 1e-7);
  if (interpolation == PrimNearest) return {{index, 1}};
  if (interpolation == PrimLinear) {
    // The last sample has no neighbor after it. The one before steps in with weight 0, so that
    // Expected() can count on two taps.
    if (index == last) return {{index - 1, 0}, {index, 16384}};
    // The weight is cut, not rounded: a position of 1/3 gives 5461, which leaves 10923 for the
    // left sample.
    const int weight = static_cast<int>((position - index) * 16384 + 1e-7);
    return {{index, 16384.0 - weight}, {index + 1, 1.0 * weight}};
  }
  std::vector<Tap> taps;
  if (interpolation == PrimCubic) {
    // This is the polynomial through four neighbors that all lie in the image.
    const int first = std::clamp(index - 1, -axis.origin, last - 3);
    // At the edges the four taps move inwards instead of repeating a sample, and the polynomial is
    // evaluated off its middle. The clamp needs an image of at least four samples, which Demoted()
    // sees to. Halfway between the middle taps the weights are -1/16, 9/16, 9/16 and -1/16.
    for (int tap = first; tap < first + 4; ++tap) {
      double weight = 1;
      for (int other = first; other < first + 4; ++other)
        if (other != tap) weight *= (position - other) / (tap - other);
      taps.push_back({tap, weight});
    }
    return taps;
  }
  double sum = 0;
  for (int tap = index - 2; tap <= index + 3; ++tap) {
    const double distance = position - tap;
    // Six taps are taken, but at a whole position the last one is 3 away and counts for nothing.
    const double weight = std::abs(distance) < 3 ? Sinc(distance) * Sinc(distance / 3) : 0;
    // Beyond the image the edge sample is repeated, so several taps can have the same index.
    taps.push_back({std::clamp(tap, -axis.origin, last), weight});
    sum += weight;
  }
  // The raw weights do not add up to exactly 1; without this step an even area would change its
  // brightness.
  for (Tap& tap : taps) tap.weight /= sum;
  return taps;
}

// Returns the exact value where it is defined to the byte, else one that the result must be near to.
double Expected(const Image& src, const ResizeCase& test, const Channel& channel, int written, int x, int y,
                int interpolation) {
  // For chroma all lengths are halved and the factor stays: a region at column 10 that is 32 wide
  // starts at sample 5 and has 16.
  const Axis columns{test.x / channel.pixels, std::min(test.width, test.srcWidth - test.x) / channel.pixels,
                     test.srcWidth / channel.pixels, test.xFactor, written / channel.pixels};
  const Axis rows{test.y, std::min(test.height, test.srcHeight - test.y), test.srcHeight, test.yFactor,
                  test.writtenHeight};
  const auto across = TapsOf(columns, x, interpolation), down = TapsOf(rows, y, interpolation);
  const auto sample = [&](const Tap& column, const Tap& row) -> int {
    return *src.Row(test.y + row.index, (columns.origin + column.index) * channel.stride + channel.offset);
  };
  // Linear results are defined to the byte, so the integer steps count: rows are blended first and
  // keep 6 of 14 fraction bits, then columns. For 0 and 255 at 1/3 the row gives (255 * 5461 +
  // 128) >> 8 = 5440, and with full weight down the column that becomes 85.
  if (interpolation == PrimLinear) {
    const auto blend = [&](const Tap& row) {
      return (sample(across[0], row) * int(across[0].weight) + sample(across[1], row) * int(across[1].weight) + 128) >>
             8;
    };
    return (blend(down[0]) * int(down[0].weight) + blend(down[1]) * int(down[1].weight) + 0x80000) >> 20;
  }
  double sum = 0;
  for (const Tap& row : down)
    for (const Tap& column : across) sum += sample(column, row) * column.weight * row.weight;
  // Cubic and Lanczos have negative weights and can leave the range of a byte next to sharp edges.
  return std::clamp(sum, 0.0, 255.0);
}

// Images that lack the taps of a filter get a shorter one. Packed 4:2:2 is as wide as its chroma.
int Demoted(int interpolation, const Layout& layout, const ResizeCase& test) {
  const int side = std::min(test.srcWidth / layout.back().pixels, test.srcHeight);
  // The minimum below relies on the constants growing with the length of the filter. Pairs 6
  // pixels wide have 3 chroma samples and end up with linear.
  const int longest = side >= 8 ? PrimLanczos : side >= 4 ? PrimCubic : side >= 2 ? PrimLinear : PrimNearest;
  return interpolation == PrimSuperSampling ? interpolation : std::min(interpolation, longest);
}

using Run = std::function<int(const ResizeCall& call, int interpolation)>;

void CheckCase(const Run& run, const Layout& layout, const ResizeCase& test, int asked) {
  const int pixelBytes = layout.front().stride, interpolation = Demoted(asked, layout, test);
  const Image src(test.srcWidth * pixelBytes, test.srcHeight);
  // `expected` keeps what the destination held before the call, for the comparison at the end.
  Image dst(test.dstWidth * pixelBytes, test.dstHeight), expected = dst;
  // The call gets the filter that was asked for and the reference the demoted one, so the code
  // under test has to step down by itself.
  ASSERT_EQ(run({src.Data(), test.srcWidth, test.srcHeight, src.Step(), test.x, test.y, test.width, test.height,
                 dst.Data(), dst.Step(), test.dstWidth, test.dstHeight, test.xFactor, test.yFactor},
                asked),
            PrimOk);
  // Pairs are written whole: 17 columns become 16, and a single one becomes 2.
  const int written =
      layout.size() > 1 && layout[1].pixels == 2 ? std::max(test.writtenWidth, 2) & ~1 : test.writtenWidth;
  const bool exact = interpolation == PrimNearest || interpolation == PrimLinear;
  for (const Channel& channel : layout)
    for (int y = 0; y < test.writtenHeight; ++y)
      for (int x = 0; x < written / channel.pixels; ++x) {
        const int byte = x * channel.stride + channel.offset;
        const double want = Expected(src, test, channel, written, x, y, interpolation);
        // Half a step is the rounding to a byte, and the rest leaves room for less precise
        // arithmetic. An accepted byte is copied to `expected`, so that only writes elsewhere show
        // up in the last comparison.
        ASSERT_NEAR(*dst.Row(y, byte), want, exact ? 0 : 0.53) << "column " << x << " row " << y << " byte " << byte;
        *expected.Row(y, byte) = *dst.Row(y, byte);
      }
  EXPECT_TRUE(Same(dst, expected)); // nothing else has been written
}

PrimCheck Resizes(const PrimName& name, const Layout& layout, std::vector<int> interpolations, Run run) {
  // The layout is held by reference and must outlive the check, as the constants above do.
  return {&name, [=, &layout] {
            for (const ResizeCase& test : cases)
              for (int interpolation : interpolations) {
                SCOPED_TRACE(testing::Message() << test.what << ", interpolation " << interpolation);
                // Super-sampling is checked for shrinking only; the cases that enlarge in either
                // direction are passed over.
                if (interpolation == PrimSuperSampling && (test.xFactor > 1 || test.yFactor > 1)) continue;
                CheckCase(run, layout, test, interpolation);
                // A failed assertion leaves CheckCase() but not this loop, which would go on to
                // report the remaining cases.
                if (testing::Test::HasFailure()) return;
              }
          }};
}

PrimCheck Resizes(const PrimEntry<PrimResizeFunction>& entry, const Layout& layout) {
  std::vector<int> interpolations{PrimNearest, PrimLinear, PrimCubic, PrimSuperSampling};
  if (&layout != &pairsOf422) interpolations.push_back(PrimLanczos);
  return Resizes(entry, layout, interpolations,
                 [&entry](const ResizeCall& call, int how) { return Resize(entry, call, how); });
}

// This works out the sizes before the call: it cuts the region off at the source and turns the
// factors into a destination size. 10 columns at 1.7 make 17, of which 16 are kept as whole pairs.
// `call` is a copy, so the caller's values stay.
int InterpolateFitted(ResizeCall call, int interpolation) {
  call.width = std::min(call.width, call.srcWidth - call.x);
  call.height = std::min(call.height, call.srcHeight - call.y);
  call.dstWidth = std::clamp(static_cast<int>(call.width * call.xFactor + 1e-7), 2, call.dstWidth) / 2 * 2;
  call.dstHeight = std::clamp(static_cast<int>(call.height * call.yFactor + 1e-7), 1, call.dstHeight);
  return PrimResizeYCbCr422Interp_8u(call, interpolation);
}

const PrimChecks entries{"ResizeEntries",
                         {Resizes(PrimResize8uC1, oneChannel), Resizes(PrimResize8uC3, threeChannels),
                          Resizes(PrimResize8uC4, fourChannels), Resizes(PrimResizeYCbCr422_8u, pairsOf422)}};

// The filter is fixed for each of these, and the first two are told the number of channels.
const PrimChecks mains{"ResizeMains",
                       {
                           Resizes(PrimResizeMain, oneChannel, {PrimLinear},
                                   [](const ResizeCall& call, int how) { return PrimResizeMain(call, 1, how); }),
                           Resizes(PrimResizeSuperMain, oneChannel, {PrimSuperSampling},
                                   [](const ResizeCall& call, int) { return PrimResizeSuperMain(call, 1); }),
                           Resizes(PrimResizeYCbCr422Interp_8u, pairsOf422, {PrimLinear}, InterpolateFitted),
                       }};

// These results were worked out by hand, because the references could share a misreading with the code.
TEST(ResizeEntries, GiveKnownValues) {
  using Bytes = std::vector<uint8_t>;
  // Super-sampling rounds to the nearest value: the first cell of the first such entry is (1 + 2 +
  // 3 + 4) / 4 = 2.5, which gives 3, while (0 + 0 + 0 + 1) / 4 gives 0.
  const struct {
    int interpolation, width;
    double xFactor, yFactor;
    Bytes src, expected;
  } known[] = {
      {PrimNearest, 6, 0.5, 1, {0, 1, 2, 3, 4, 5}, {1, 3, 5}},
      {PrimLinear, 2, 2, 1, {0, 255, 30, 0}, {0, 85, 170, 255, 30, 20, 10, 0}},
      {PrimSuperSampling, 4, 0.5, 0.5, {1, 2, 10, 20, 3, 4, 30, 40, 0, 0, 255, 255, 0, 1, 255, 255}, {3, 25, 0, 255}},
      {PrimSuperSampling, 4, 0.5, 1 / 1.5, {10, 20, 30, 40, 50, 60, 70, 80, 90, 100, 110, 120}, {28, 48, 82, 102}},
      {PrimSuperSampling, 3, 1 / 1.5, 1 / 1.5, {10, 20, 30, 40, 50, 60, 70, 80, 90}, {23, 37, 63, 77}},
      {PrimSuperSampling, 12, float(1.0 / 3), 1, {0, 10, 20, 30, 40, 50, 60, 70, 80, 90, 100, 110}, {10, 40, 70, 100}},
      {PrimSuperSampling, 1, 0.5, 0.5, {255}, {255}},
  };
  AtEveryLevel([&](PrimLevel) {
    for (const auto& [interpolation, width, xFactor, yFactor, src, expected] : known) {
      const int height = static_cast<int>(src.size()) / width,
                dstWidth = static_cast<int>(std::lround(width * xFactor));
      // The buffer holds just the expected bytes, although the call names 9 rows. The number of
      // rows written has to follow from the factor.
      Bytes dst(expected.size());
      EXPECT_EQ(PrimResize8uC1(src.data(), width, height, width, 0, 0, width, height, dst.data(), dstWidth, dstWidth, 9,
                               xFactor, yFactor, interpolation),
                PrimOk);
      EXPECT_EQ(dst, expected);
    }
  });
}

} // namespace
} // namespace orva::test

// Super-sampling is compared bit for bit: every destination sample is summed by itself, in the order of its level.
#include "tests/primitives/resize8u_filters.h"

namespace orva::test {
namespace {

// Returns the sum of one column over whole rows.
template <class Sample>
SuperSum<Sample> ColumnSum(const Raster<Sample>& src, int sample, int first, int rows, SuperSum<Sample> start,
                           bool inDouble) {
  // For float samples the two sums can differ in their last bits: `start` is rounded after each
  // addition, `wide` once at the end. With `inDouble` the value passed in as `start` plays no
  // part.
  double wide = 0;
  for (int y = first; y < first + rows; ++y) start += *src.Row(y, sample), wide += *src.Row(y, sample);
  return inDouble ? static_cast<SuperSum<Sample>>(wide) : start;
}

// The double sum belongs to the columns after the last full 16: with a width of 37 those are 32 to
// 36. Integer samples, several channels and the generic level do without it.
template <class Sample>
bool IsSummedInDouble(int channels, int x, int width) {
  return std::is_same_v<Sample, float> && !IsGeneric() && channels == 1 && x >= width / 16 * 16;
}

template <class Sample>
PrimCheck AddsRows(const PrimAddRows<Sample>& entry, int channels) {
  // `entry` is captured by reference and must outlive the check. The rest is copied, because the
  // parameters are gone by the time the check runs.
  return {&entry, [=, &entry] {
            ForEachCount([&](int width) {
              const int stride = RandomStride(channels), rows = Random(1, 5);
              const Raster<Sample> src(width * stride + 1, rows);
              // `expected` starts as a copy of the sums, so the samples between the channels and
              // the stride must come out unchanged. The generic level adds to the sums it finds
              // and the others replace them, hence the two start values below.
              auto sums = RandomSamples<SuperSum<Sample>>(width * stride), expected = sums;
              for (int i = 0; i < width * stride; ++i)
                if (i % stride < channels)
                  expected[i] = ColumnSum(src, i, 0, rows, IsGeneric() ? sums[i] : 0,
                                          IsSummedInDouble<Sample>(channels, i, width));
              entry(src.Data(), src.Step(), width, rows, sums.data(), stride);
              EXPECT_EQ(sums, expected);
            });
          }};
}

// These are the items of a cell: shares of the one before and the one after the whole ones.
struct Span {
  // `head` is the share of item first - 1 and `tail` that of item first + whole. A share of 0
  // means that the item is not read at all.
  double head;
  int first, whole;
  double tail;
};

// Cells follow each other, and what a cell leaves of its last item is the head of the next. A
// ratio of 2.5 gives {0, 0, 2, 0.5}, then {0.5, 3, 2, 0}, then {1, 6, 1, 0.5}: once the carry is
// used up, item 5 comes in as a head of weight 1.
std::vector<Span> Spans(double ratio, int count) {
  const int whole = static_cast<int>(ratio);
  std::vector<Span> spans{{0, 0, whole, ratio - whole}};
  for (double carry = ratio - whole; std::ssize(spans) < count;) {
    const int next = spans.back().first + spans.back().whole;
    // Without this case a carry of 0 would turn the first item of later cells into a head, which
    // changes the order of the additions.
    if (ratio == whole) {
      spans.push_back({0, next, whole, 0});
      continue;
    }
    const double head = 1 - carry;
    // The slack keeps a whole item that rounding has put just below its integer. The carry can
    // then be slightly negative; it is stored as a tail of 0 but goes into the next cell as it is.
    const int inside = static_cast<int>(ratio - head + 1e-7);
    carry = ratio - head - inside;
    spans.push_back({head > 1e-7 ? head : 0, next + 1, inside, carry > 1e-7 ? carry : 0});
  }
  return spans;
}

// `Stored` is the type that the running sum has between two additions.
template <class Real, class Stored, class ItemAt>
float SumOf(const Span& span, bool inLanes, ItemAt itemAt) {
  // The product is formed in double and rounded to `Real` before it is added. Without a head
  // nothing is read, which matters in the first cell, where the item before would be -1.
  Stored sum = span.head ? static_cast<Real>(itemAt(span.first - 1) * span.head) : 0;
  int item = span.first;
  // Lanes begin at a multiple of 4 and need four items from there. For items 3 to 12, item 3 is
  // added singly, 4 to 11 go through the lanes and 12 follows singly.
  const int end = item + span.whole, aligned = (item + 3) / 4 * 4;
  if (inLanes && end - aligned >= 4) {
    while (item < aligned) sum += itemAt(item++);
    // The sum so far goes on in lane 0; the other lanes start at 0.
    Stored lanes[4] = {sum};
    for (; item < end / 4 * 4; ++item) lanes[item % 4] += itemAt(item);
    // The lanes must be joined in just this order, since another one can round differently.
    sum = (lanes[0] + lanes[2]) + (lanes[1] + lanes[3]);
  }
  while (item < end) sum += itemAt(item++);
  // The item at `end` is read only if it has a share, because it may lie beyond the row.
  return static_cast<float>(span.tail ? sum + static_cast<Real>(itemAt(end) * span.tail) : sum);
}

// The samples of the channel stand at first, first + stride and so on.
template <class Real, class Sample>
Sample MeanOf(const Raster<Sample>& src, const SuperJob<Sample>& job, int channels, int first, int stride, Span rows,
              Span columns) {
  constexpr bool floats = std::is_same_v<Sample, float>;
  double sum = 0;
  // Integer sums over whole cells are exact, so neither the order nor the lanes matter here.
  if (!floats && job.mode == SuperWhole) {
    for (int x = columns.first; x < columns.first + columns.whole; ++x)
      sum += ColumnSum(src, first + x * stride, rows.first, rows.whole, 0, false);
  } else {
    // Fractional rows alone rule the lanes out; together with fractional columns they do not.
    const bool inLanes = channels == 1 && !IsGeneric() && job.mode != SuperFractionalRows;
    sum = SumOf<Real, Real>(columns, inLanes, [&](int x) -> float {
      if (job.mode == SuperWhole)
        return ColumnSum(src, first + x * stride, rows.first, rows.whole, 0,
                         IsSummedInDouble<Sample>(channels, x, job.srcWidth));
      // The sum down a column is held as a float between additions, even where `Real` is double.
      return SumOf<Real, float>(rows, false, [&](int y) -> float { return *src.Row(y, first + x * stride); });
    });
  }
  return floats ? static_cast<Sample>(sum * job.scale) : Cut<Sample>(sum * job.scale + 0.5);
}

// The ratios are whole ones, fractions that leave no carry now and then, and ratios next to whole ones. expect(source,
// job, rows of the cell, destination row) makes one row of the reference.
template <class Sample, class Check>
void ForEachRatio(const PrimSuper<Sample>& entry, int channels, Check expect) {
  for (const double xRatio : {1.0, 3.0, 9.0, 1.5, 1 / 0.7, 10.25, 3 - 5e-8})
    for (const double yRatio : {2.0, 2.5, 1 / 0.9, 2 - 5e-8}) {
      const int stride = RandomStride(channels), width = Random(1, 9), height = Random(1, 4);
      // Rounding up gives the last cell all its columns: 3 cells of 1.5 end at 4.5 and need 5.
      const int srcWidth = static_cast<int>(std::ceil(width * xRatio));
      const Raster<Sample> src(srcWidth * stride, static_cast<int>(std::ceil(height * yRatio)));
      Raster<Sample> dst(width * stride, height), expected = dst;
      // A ratio just below a whole one, such as 3 - 5e-8, counts as fractional, since the cast
      // makes it 2.
      const int mode = (xRatio != int(xRatio)) * SuperFractionalColumns + (yRatio != int(yRatio)) * SuperFractionalRows;
      const SuperJob<Sample> job{src.Data(), dst.Data(), src.Step(), dst.Step(),          srcWidth, width,
                                 height,     xRatio,     yRatio,     1 / xRatio / yRatio, stride,   mode};
      for (int y = 0; y < height; ++y) expect(src, job, Spans(yRatio, height)[y], expected.Row(y));
      EXPECT_EQ(entry(job), PrimOk);
      ASSERT_TRUE(Same(dst, expected)) << xRatio << " by " << yRatio;
    }
}

template <class Sample>
PrimCheck Averages(const PrimSuper<Sample>& entry, int channels) {
  return {&entry, [=, &entry] {
            ForEachRatio(entry, channels,
                         [=](const Raster<Sample>& src, const SuperJob<Sample>& job, Span rows, Sample* row) {
                           // The generic level computes in double and the others in float, and the
                           // results differ in their last bits.
                           const auto meanOf = IsGeneric() ? MeanOf<double, Sample> : MeanOf<float, Sample>;
                           for (const Span& columns : Spans(job.xRatio, job.dstWidth)) {
                             for (int c = 0; c < channels; ++c)
                               row[c] = meanOf(src, job, channels, c, job.stride, rows, columns);
                             row += job.stride;
                           }
                         });
          }};
}

// With a fractional ratio the cells of luma lie between the multiples of the ratio.
Span LumaSpan(double ratio, int x) {
  if (ratio == int(ratio)) return Spans(ratio, x + 1)[x];
  // Each position is a product here, not a carry. A ratio of 1.5 gives cell 0 {1, 1, 0, 0.5} and
  // cell 1 {0.5, 2, 1, 0}; unlike in Spans(), the first item of cell 0 is a head.
  const int first = static_cast<int>(x * ratio + 1e-7), end = static_cast<int>((x + 1) * ratio + 1e-7);
  const double tail = (x + 1) * ratio - end;
  return {1 - (x * ratio - first), first + 1, end - first - 1, tail > 1e-7 ? tail : 0};
}

PrimCheck AveragesPairs() {
  return {&PrimResizeYCbCr422Super_8u, [] {
            ForEachRatio(PrimResizeYCbCr422Super_8u, 4,
                         [](const Image& src, const SuperJob<uint8_t>& job, Span rows, uint8_t* row) {
                           const std::vector<Span> chroma = Spans(job.xRatio, job.dstWidth);
                           // Odd bytes are chroma, four bytes apart, and even ones luma, two
                           // apart. Byte 6 is thus luma sample 3, and byte 7 the second chroma
                           // sample of pair 1.
                           for (int i = 0; i < 4 * job.dstWidth; ++i)
                             row[i] = i % 2 ? MeanOf<float>(src, job, 4, i % 4, 4, rows, chroma[i / 4])
                                            : MeanOf<float>(src, job, 4, 0, 2, rows, LumaSpan(job.xRatio, i / 2));
                         });
          }};
}

const PrimChecks checks{"SuperSampling",
                        {
                            AddsRows(PrimResizeSuperAddRows8uC1, 1),  AddsRows(PrimResizeSuperAddRows8uC3, 3),
                            AddsRows(PrimResizeSuperAddRows8uC4, 4),  AddsRows(PrimResizeSuperAddRows16uC1, 1),
                            AddsRows(PrimResizeSuperAddRows16uC3, 3), AddsRows(PrimResizeSuperAddRows16uC4, 4),
                            AddsRows(PrimResizeSuperAddRows16sC1, 1), AddsRows(PrimResizeSuperAddRows16sC3, 3),
                            AddsRows(PrimResizeSuperAddRows16sC4, 4), AddsRows(PrimResizeSuperAddRows32fC1, 1),
                            AddsRows(PrimResizeSuperAddRows32fC3, 3), AddsRows(PrimResizeSuperAddRows32fC4, 4),
                            Averages(PrimResizeSuper8uC1, 1),         Averages(PrimResizeSuper8uC3, 3),
                            Averages(PrimResizeSuper8uC4, 4),         Averages(PrimResizeSuper16uC1, 1),
                            Averages(PrimResizeSuper16uC3, 3),        Averages(PrimResizeSuper16uC4, 4),
                            Averages(PrimResizeSuper32fC1, 1),        Averages(PrimResizeSuper32fC3, 3),
                            Averages(PrimResizeSuper32fC4, 4),        AveragesPairs(),
                        }};

TEST(SuperSampling, SumsOfLargeCellsDoNotWrap) {
  constexpr int side = 300; // 90,000 samples of 65535 are more than 32 bits
  // The sum is 5,898,150,000. Cut to 32 bits it would be 1,603,182,704 and the mean about 17813.
  const std::vector<uint16_t> white(side * side, 65535);
  AtEveryLevel([&](PrimLevel) {
    uint16_t mean = 0;
    EXPECT_EQ(PrimResizeSuper16uC1(
                  {white.data(), &mean, 2 * side, 2, side, 1, 1, side, side, 1.0 / side / side, 1, SuperWhole}),
              PrimOk);
    EXPECT_EQ(mean, 65535);
  });
}

TEST(SuperSampling, LeavesOutWhatIsNotThere) {
  const uint8_t row[] = {100, 100, 100};
  uint8_t means[] = {7, 7};
  // Two cells of 2.5 columns need 5 columns, but the row has 3. The sevens in `means` show whether
  // anything has been written.
  SuperJob<uint8_t> job{row, means, 3, 2, 3, 2, 1, 2.5, 1, 0.4, 1, 7};
  EXPECT_EQ(PrimResizeSuper8uC1(job), PrimOk);
  EXPECT_EQ(means[0], 7) << "an unknown mode";
  job.mode = SuperFractionalColumns;
  EXPECT_EQ(PrimResizeSuper8uC1(job), PrimOk);
  EXPECT_EQ(means[0], 100);
  // The scale stays at 0.4 for a cell that is cut short: 0.5 * 100 * 0.4 = 20.
  EXPECT_EQ(means[1], 20) << "half a column of the second cell exists";
  job.srcWidth = 0;
  EXPECT_EQ(PrimResizeSuper8uC1(job), PrimNoMemory);
}

} // namespace
} // namespace orva::test

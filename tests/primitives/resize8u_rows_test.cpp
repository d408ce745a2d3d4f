// The row loops of the resize are compared with images whose every row is made afresh from its source rows.
#include "tests/primitives/resize8u_filters.h"

namespace orva::test {
namespace {

// Columns stand from a quarter of a pixel to nine pixels apart; rows repeat, follow each other and leap.
struct Sizes {
  int width, height, srcWidth, srcHeight;
};

// `least` is the fewest source pixels that the caller's tables can work with. With least = 4,
// width = 8 and quarters = 6, the source is 4 + 12 = 16 pixels wide. Few source rows make rows
// repeat, and many make them leap. A width of 0 is passed over.
void ForEachScale(int least, const std::function<void(Sizes)>& check) {
  ForEachCount([&](int width) {
    const int height = Random(1, 6), quarters = Random(0, 2) ? Random(1, 10) : Random(10, 36);
    if (width > 0)
      check({width, height, least + width * quarters / 4, least + Random(0, Random(0, 1) ? 2 : 6 * height)});
  });
}

template <class Sample>
PrimCheck CopiesNearest(const PrimRows<Sample>& entry, int channels) {
  return {&entry, [=, &entry] {
            ForEachScale(1, [&](Sizes sizes) {
              const int stride = RandomStride(channels);
              const Raster<Sample> src(sizes.srcWidth * stride, sizes.srcHeight);
              // Both images begin alike, so a fourth sample that is not copied has to keep its
              // value.
              Raster<Sample> dst(sizes.width * stride, sizes.height), expected = dst;
              // Only the offsets of these tables are used; the weights that come with them play no
              // part in copying.
              const Table<Cubic<Sample>> rows(sizes.height, 0, sizes.srcHeight - 1, 1, 1);
              const Table<Cubic<Sample>> columns(sizes.width, 0, sizes.srcWidth - 1, stride, 1);
              for (int y = 0; y < sizes.height; ++y)
                for (int x = 0; x < sizes.width; ++x)
                  std::copy_n(src.Row(rows.offsets[y], columns.offsets[x]), channels, expected.Row(y, x * stride));
              entry({src.Data(), src.Step(), dst.Data(), dst.Step(), sizes.width, sizes.height, stride, channels,
                     rows.offsets.data(), columns.offsets.data()});
              EXPECT_TRUE(Same(dst, expected));
            });
          }};
}

// across(source row) is the reference's horizontal pass, and run(job) calls the row loop. The region begins at
// edges.left and edges.top.
template <class Filter, class Across, class Run>
void CheckRows(Sizes sizes, int stride, int channels, const Table<Filter>& rows, ImageEdges edges, Across across,
               Run run) {
  using Sample = typename Filter::Sample;
  const Raster<Sample> src(sizes.srcWidth * stride, sizes.srcHeight);
  Raster<Sample> dst(sizes.width * stride, sizes.height), expected = dst;
  // The region begins at row -edges.top and pixel -edges.left of the image. Rows outside the image
  // repeat the outermost one: with top = -3 and 10 source rows, y = -5 reads row 0, y = 4 reads
  // row 7 and y = 8 reads row 9.
  const auto srcRow = [&](int y) {
    return src.Row(std::clamp(y - edges.top, 0, sizes.srcHeight - 1), -edges.left * stride);
  };
  for (int y = 0; y < sizes.height; ++y) {
    std::vector<Values<Filter>> window;
    // The positions match those of TapsAt: -2 to 3 for six taps, -1 to 2 for four, and 0 and 1 for
    // two.
    for (int tap = 1 - Filter::taps / 2; tap <= Filter::taps / 2; ++tap)
      window.push_back(across(srcRow(rows.offsets[y] + tap)));
    // Stride and channels differ only for three channels in four samples, so the comparison tells
    // that the fourth sample is kept.
    RowDown<Filter>(window, &rows.weights[y * Filter::rowWeights], stride != channels, expected.Row(y));
  }
  // This is working space for the row loop, one filtered row for each tap.
  Values<Filter> window(Filter::taps * sizes.width * channels);
  // The column pointers are left null here. `run` fills them in or, for packed pairs, passes the
  // column tables beside the job.
  run(RowJob<Sample, typename Filter::Weight, typename Filter::Value>{
      srcRow(0), src.Step(), dst.Data(), dst.Step(), sizes.width, sizes.height, stride, channels, rows.offsets.data(),
      nullptr, rows.weights.data(), nullptr, window.data(), edges});
  EXPECT_TRUE(Same(dst, expected)) << channels << " channels of " << stride;
}

template <class Entry, class Filter>
auto WithColumns(const Entry& entry, const Table<Filter>& columns) {
  // `job` is taken by value, so only a copy is filled in. The entry and the table are held by
  // reference, so the returned function must not outlive the table.
  return [&](auto job) {
    job.columns = columns.offsets.data();
    job.columnWeights = columns.weights.data();
    entry(job);
  };
}

enum class Channels { One, Several };

// Three channels come about twice as often as four. As RandomStride splits them between pixels of
// three and of four samples, the three layouts are about equally frequent.
int RandomChannels(Channels channels) { return channels == Channels::One ? 1 : Random(0, 2) ? 3 : 4; }

template <class Filter, class Entry>
PrimCheck FiltersRows(const Entry& entry, Channels howMany) {
  return {&entry, [=, &entry] {
            ForEachScale(Filter::taps, [&](Sizes sizes) {
              const int channels = RandomChannels(howMany), stride = RandomStride(channels);
              const auto columns = Table<Filter>::Inside(sizes.width, sizes.srcWidth, stride, Filter::columnWeights);
              // The last 1 in the table of rows is the number of weights for each row, so Filter
              // must have rowWeights of 1, as linear and cubic do. Lanczos has six and goes
              // through FiltersRowsToEdges.
              CheckRows<Filter>(
                  sizes, stride, channels, Table<Filter>::Inside(sizes.height, sizes.srcHeight, 1, 1), {},
                  [&](const auto* row) { return RowAcross<Filter>(row, stride, channels, columns); },
                  WithColumns(entry, columns));
            });
          }};
}

template <class Sample>
PrimCheck FiltersRowsToEdges(const PrimRows<Sample>& entry, Channels howMany) {
  using Filter = Lanczos<Sample>;
  return {&entry, [=, &entry] {
            // With at least eight source pixels each way, a row of the region remains even when y
            // is 7, and six taps cannot cross the left and right edges at once, which AtEdge
            // relies on.
            ForEachScale(8, [&](Sizes sizes) {
              const int channels = RandomChannels(howMany), stride = RandomStride(channels);
              const int x = Random(0, 3), y = Random(0, 1) * Random(1, 7);
              // The edges are counted from the region's first pixel, and the last two are
              // inclusive: 12 source columns with x = 3 give left = -3 and right = 8.
              const ImageEdges edges{-x, -y, sizes.srcWidth - x - 1, sizes.srcHeight - y - 1};
              const Table<Filter> columns(sizes.width, 0, edges.right, stride, 6);
              const auto across = [&](const Sample* row) {
                return Filter::AcrossEdges(row, stride, channels, columns.offsets, columns.weights.data(), -x,
                                           edges.right);
              };
              // Rows beyond the top and bottom are repeated by srcRow and then summed like the
              // others; only columns fold their weights onto the edge pixel.
              CheckRows<Filter>(sizes, stride, channels, {sizes.height, 0, edges.bottom, 1, 6}, edges, across,
                                WithColumns(entry, columns));
            });
          }};
}

template <class Filter, class Entry>
PrimCheck FiltersPairRows(const Entry& entry) {
  return {
      &entry, [&entry] {
        ForEachScale(Filter::taps, [&](Sizes sizes) {
          // Widths count pairs here. A pair has two luma samples and one of each chroma, so luma
          // has twice the columns at half the stride.
          const auto luma = Table<Filter>::Inside(2 * sizes.width, 2 * sizes.srcWidth, 2, Filter::columnWeights);
          const auto chroma = Table<Filter>::Inside(sizes.width, sizes.srcWidth, 4, Filter::columnWeights);
          // A pair goes in as one pixel of four channels in four samples, so no sample is skipped.
          CheckRows<Filter>(
              sizes, 4, 4, Table<Filter>::Inside(sizes.height, sizes.srcHeight, 1, 1), {},
              [&](const uint8_t* row) { return PairsAcross<Filter>(row, luma, chroma); },
              [&](const auto& job) {
                entry(job, {luma.offsets.data(), chroma.offsets.data(), luma.weights.data(), chroma.weights.data()});
              });
        });
      }};
}

// Entries for several channels get three or four by chance. FiltersRowsToEdges reads the sample
// type from the entry, while FiltersRows and FiltersPairRows have to be told the filter.
const PrimChecks rowLoops{"ResizeRowLoops",
                          {
                              CopiesNearest(PrimResizeRowsNearest8uC1, 1),
                              CopiesNearest(PrimResizeRowsNearest8uC3, 3),
                              CopiesNearest(PrimResizeRowsNearest8uC4, 4),
                              CopiesNearest(PrimResizeRowsNearest16uC1, 1),
                              CopiesNearest(PrimResizeRowsNearest16uC3, 3),
                              CopiesNearest(PrimResizeRowsNearest16uC4, 4),
                              CopiesNearest(PrimResizeRowsNearest32fC1, 1),
                              CopiesNearest(PrimResizeRowsNearest32fC3, 3),
                              CopiesNearest(PrimResizeRowsNearest32fC4, 4),
                              FiltersRows<Linear<uint8_t>>(PrimResizeRowsLinear8uC1, Channels::One),
                              FiltersRows<Linear<uint8_t>>(PrimResizeRowsLinear8uCn, Channels::Several),
                              FiltersRows<Linear<uint16_t>>(PrimResizeRowsLinear16uC1, Channels::One),
                              FiltersRows<Linear<uint16_t>>(PrimResizeRowsLinear16uCn, Channels::Several),
                              FiltersRows<Linear<int16_t>>(PrimResizeRowsLinear16sC1, Channels::One),
                              FiltersRows<Linear<int16_t>>(PrimResizeRowsLinear16sCn, Channels::Several),
                              FiltersRows<Linear<float>>(PrimResizeRowsLinear32fC1, Channels::One),
                              FiltersRows<Linear<float>>(PrimResizeRowsLinear32fCn, Channels::Several),
                              FiltersRows<Cubic<uint8_t>>(PrimResizeRowsCubic8uC1, Channels::One),
                              FiltersRows<Cubic<uint8_t>>(PrimResizeRowsCubic8uCn, Channels::Several),
                              FiltersRows<Cubic<uint16_t>>(PrimResizeRowsCubic16uC1, Channels::One),
                              FiltersRows<Cubic<uint16_t>>(PrimResizeRowsCubic16uCn, Channels::Several),
                              FiltersRows<Cubic<float>>(PrimResizeRowsCubic32fC1, Channels::One),
                              FiltersRows<Cubic<float>>(PrimResizeRowsCubic32fCn, Channels::Several),
                              FiltersRowsToEdges(PrimResizeRowsLanczos8uC1, Channels::One),
                              FiltersRowsToEdges(PrimResizeRowsLanczos8uCn, Channels::Several),
                              FiltersRowsToEdges(PrimResizeRowsLanczos16uC1, Channels::One),
                              FiltersRowsToEdges(PrimResizeRowsLanczos16uCn, Channels::Several),
                              FiltersRowsToEdges(PrimResizeRowsLanczos32fC1, Channels::One),
                              FiltersRowsToEdges(PrimResizeRowsLanczos32fCn, Channels::Several),
                              FiltersPairRows<Linear<uint8_t>>(PrimResizeYCbCr422LinearRows_8u),
                              FiltersPairRows<Cubic<uint8_t, true>>(PrimResizeYCbCr422CubicRows_8u),
                          }};

} // namespace
} // namespace orva::test

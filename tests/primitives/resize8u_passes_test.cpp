// The passes of the resize are compared bit for bit with resize8u_filters.h.
#include <numbers>

#include "tests/primitives/resize8u_filters.h"

namespace orva::test {
namespace {

// The Vec forms and the cubic 4:2:2 kernels have no generic member: the generic level has the others' there.
enum class Counts { Any, WholeGroups };

// Runs the reference as if at Sse2 when counts are whole groups, then puts the level back. The
// filters ask only whether the level is generic, so Sse2 stands for every other level. The entry
// must be called outside, or it too would run at the changed level.
template <class Reference>
auto InGroups(Counts counts, Reference reference) {
  const PrimLevel level = primLevel;
  if (counts == Counts::WholeGroups) primLevel = PrimLevel::Sse2;
  const auto result = reference();
  primLevel = level;
  return result;
}

template <template <class> class Kind, class Sample, class Weight, class Value>
PrimCheck FiltersAcross(const PrimAcross<Sample, Weight, Value>& entry, int channels, Counts counts = Counts::Any) {
  using Filter = Kind<Sample>;
  // The entry is captured by reference, so the call goes through the entry itself at the time of
  // the check and not through a copy taken when the list was built. It has to outlive the check.
  return {&entry, [=, &entry] {
            ForEachCount([&](int count) {
              // Four columns are one group of the cubic, so no column is left for Single.
              if (counts == Counts::WholeGroups) count *= 4;
              // There are at least `taps` pixels, or Table::Inside would have no room for an
              // offset.
              const int stride = RandomStride(channels), pixels = Filter::taps + Random(0, 2 * count);
              const auto row = RandomSamples<Sample>((pixels - 1) * stride + channels);
              const auto columns = Table<Filter>::Inside(count, pixels, stride, Filter::columnWeights);
              std::vector<Value> out(count * channels);
              entry(row.data(), count, stride, columns.offsets.data(), columns.weights.data(), out.data());
              // Values are compared with no tolerance, floats included, which is why the reference
              // has to repeat the order of operations.
              EXPECT_EQ(out,
                        InGroups(counts, [&] { return RowAcross<Filter>(row.data(), stride, channels, columns); }));
            });
          }};
}

template <class Sample>
PrimCheck FiltersEdges(const PrimLanczosEdgeAcross<Sample>& entry, int channels) {
  return {&entry, [=, &entry] {
            ForEachCount([&](int count) {
              // Columns start at 0 and reach two pixels back, so taps cross the left edge only if
              // left is 0 or 1; half of the draws keep it within 0 to 2. At most 7 of at least 8
              // pixels lie to the left, so a column always has a pixel to stand on.
              const int stride = RandomStride(channels), pixels = Random(8, 20), left = Random(0, Random(0, 1) ? 2 : 7);
              const auto image = RandomSamples<Sample>((pixels - 1) * stride + channels);
              const Sample* row = &image[left * stride];
              const Table<Lanczos<Sample>> columns(count, 0, pixels - left - 1, stride, 6);
              std::vector<float> out(count * channels);
              // The entry gets the pixels on each side as counts, while AcrossEdges gets the first
              // and last index. With 10 pixels and left = 3, the entry gets 3 and 7, and the
              // reference -3 and 6.
              entry(row, count, stride, columns.offsets.data(), columns.weights.data(), out.data(), left,
                    pixels - left);
              EXPECT_EQ(out, Lanczos<Sample>::AcrossEdges(row, stride, channels, columns.offsets,
                                                          columns.weights.data(), -left, pixels - left - 1));
            });
          }};
}

// This says what the count of a vertical pass means.
struct Unit {
  int counted, values; // a count of `counted` stands for `values` values
  bool keepsFourth;
  Counts counts = Counts::Any;
};

// For a count of 5, pixelsOfFour passes 5 to the entry, filters 15 values and needs 20 destination
// samples; `pairs` passes 5 and filters 20 values.
constexpr Unit samples{1, 1, false}, pixelsOfFour{1, 3, true}, pairs{1, 4, false};
// groupsInFour counts values and not pixels, so a group may end inside a pixel: 4 values fill
// samples 0, 1, 2 and 4, and sample 3 stays.
constexpr Unit groups{4, 4, false, Counts::WholeGroups}, groupsInFour{4, 4, true, Counts::WholeGroups};
constexpr Unit groupsOfPairs{2, 8, false, Counts::WholeGroups};

template <template <class> class Kind, class Sample, class Weight, class Value>
PrimCheck FiltersDown(const PrimDown<Sample, Weight, Value>& entry, Unit unit) {
  using Filter = Kind<Sample>;
  return {&entry, [=, &entry] {
            ForEachCount([&](int count) {
              const int values = count * unit.values;
              std::vector window(Filter::taps, std::vector<Value>(values));
              std::vector<const Value*> rows;
              // The pointers stay valid because `window` is not resized after this loop.
              for (auto& row : window) std::ranges::generate(row, Filter::RandomValue), rows.push_back(row.data());
              typename Filter::Weight weights[Filter::rowWeights];
              Filter::MakeWeights(weights, Filter::rowWeights);
              auto dst = RandomSamples<Sample>(unit.keepsFourth ? values + values / 3 : values);
              // The reference has to run before the entry. It works on a copy of dst, and after
              // the entry's call that copy would already hold the entry's output, so a fourth
              // sample overwritten by mistake would look right.
              const auto expected = InGroups(unit.counts, [&] {
                auto row = dst;
                RowDown<Filter>(window, weights, unit.keepsFourth, row.data());
                return row;
              });
              // An entry that takes a pointer gets the whole set, which Lanczos with its six
              // weights needs; otherwise the one weight goes by value.
              if constexpr (std::is_pointer_v<Weight>)
                entry(dst.data(), count * unit.counted, weights, rows.data());
              else
                entry(dst.data(), count * unit.counted, weights[0], rows.data());
              EXPECT_EQ(dst, expected);
            });
          }};
}

template <class Filter, class Entry>
PrimCheck FiltersPairs(const Entry& entry, Counts counts = Counts::Any) {
  return {&entry, [=, &entry] {
            ForEachCount([&](int count) {
              // Doubling makes the number of values a multiple of eight, so the cubic for pairs
              // leaves none for Single.
              if (counts == Counts::WholeGroups) count *= 2;
              const int srcPairs = Filter::taps + Random(0, 2 * count);
              const auto row = RandomSamples<uint8_t>(4 * srcPairs);
              // Luma has two columns for each chroma column. The two tables are drawn separately,
              // so the luma and chroma of one result may come from different places in the row.
              const auto luma = Table<Filter>::Inside(2 * count, 2 * srcPairs, 2, Filter::columnWeights);
              const auto chroma = Table<Filter>::Inside(count, srcPairs, 4, Filter::columnWeights);
              Values<Filter> out(4 * count);
              entry(row.data(), count,
                    {luma.offsets.data(), chroma.offsets.data(), luma.weights.data(), chroma.weights.data()},
                    out.data());
              EXPECT_EQ(out, InGroups(counts, [&] { return PairsAcross<Filter>(row.data(), luma, chroma); }));
            });
          }};
}

// FiltersAcross and FiltersDown take a template with one type parameter, and Cubic has a second,
// `pairs`, so each alias settles it.
template <class Sample>
using CubicOfPixels = Cubic<Sample>;
template <class Sample>
using CubicOfPairs = Cubic<Sample, true>;

// The table has the kernel at every hundredth, and straight lines between.
template <class Real>
std::array<float, 6> LanczosWeightsOf(float fraction, std::initializer_list<int> order) {
  // Whole hundreds are given outright because the sine of a rounded multiple of pi is not exactly
  // 0, and at 0 the formula would divide 0 by 0. Entry 301 is asked for when a distance is exactly
  // 3, and has to be 0. Other entries are rounded to float even if Real is double.
  const auto entry = [](int i) -> Real {
    const double x = std::numbers::pi * i / 100;
    return i % 100 == 0 || i > 300 ? i == 0 : static_cast<float>(3 * std::sin(x) * std::sin(x / 3) / (x * x));
  };
  std::array<float, 6> weights;
  Real sum = 0;
  for (int tap : order) {
    // This is the distance from the tap to the sampled point, in hundredths and capped at 300. A
    // fraction of 0.25 gives 225 for tap 0, 25 for tap 2 and 75 for tap 3.
    const Real at = std::min<Real>(std::abs(-Real{fraction} - 2 + tap), 3) * 100;
    const int i = static_cast<int>(at);
    const Real raw = (at - i) * (entry(i + 1) - entry(i)) + entry(i);
    weights[tap] = static_cast<float>(raw);
    // In double, the sum takes the unrounded weights, while the division below starts from the
    // rounded ones; this can show in the last bits.
    sum += raw;
  }
  for (float& weight : weights) weight = static_cast<float>(weight / sum);
  return weights;
}

PrimCheck WeighsLanczos() {
  return {&PrimResizeLanczosWeights, [] {
            const auto weigh = [](float fraction) {
              std::array<float, 6> weights;
              PrimResizeLanczosWeights(&fraction, 1, weights.data());
              return weights;
            };
            // At fraction 0 the other taps stand at whole distances, where the kernel is 0, so the
            // weights can be compared exactly.
            EXPECT_EQ(weigh(0), (std::array<float, 6>{0, 0, 1, 0, 0, 0}));
            // These fixed numbers do not depend on LanczosWeightsOf, so they can show a mistake
            // that it shares with the library. The tolerance leaves room for the levels to differ
            // in their last bits.
            const float quarter[] = {0.03011229f, -0.13327464f, 0.89277083f, 0.27101055f, -0.06799728f, 0.00737827f};
            for (int tap = 0; tap < 6; ++tap) EXPECT_NEAR(weigh(0.25f)[tap], quarter[tap], 2e-7);
            for (int i = 0; i < 200; ++i) {
              // Negative fractions push tap 5 farther than 3 pixels away, where the distance is
              // capped and the weight is 0.
              const float fraction = RandomFraction(-1, 1);
              ASSERT_EQ(weigh(fraction), IsGeneric() ? LanczosWeightsOf<double>(fraction, {0, 1, 2, 3, 4, 5})
                                                     : LanczosWeightsOf<float>(fraction, {0, 1, 3, 2, 4, 5}));
            }
          }};
}

// The sample type comes from the entry's own signature, and the number is the count of channels.
// Vertical passes treat a row as plain values unless the fourth sample is kept, so they need no
// form for each channel count.
const PrimChecks linear{"LinearPasses",
                        {
                            FiltersAcross<Linear>(PrimResizeLinearHorz8uC1, 1),
                            FiltersAcross<Linear>(PrimResizeLinearHorz8uC3, 3),
                            FiltersAcross<Linear>(PrimResizeLinearHorz8uC4, 4),
                            FiltersAcross<Linear>(PrimResizeLinearHorz16uC1, 1),
                            FiltersAcross<Linear>(PrimResizeLinearHorz16uC3, 3),
                            FiltersAcross<Linear>(PrimResizeLinearHorz16uC4, 4),
                            FiltersAcross<Linear>(PrimResizeLinearHorz16sC1, 1),
                            FiltersAcross<Linear>(PrimResizeLinearHorz16sC3, 3),
                            FiltersAcross<Linear>(PrimResizeLinearHorz16sC4, 4),
                            FiltersAcross<Linear>(PrimResizeLinearHorz32fC1, 1),
                            FiltersAcross<Linear>(PrimResizeLinearHorz32fC3, 3),
                            FiltersAcross<Linear>(PrimResizeLinearHorz32fC4, 4),
                            FiltersDown<Linear>(PrimResizeLinearVert8u, samples),
                            FiltersDown<Linear>(PrimResizeLinearVert8uAC4, pixelsOfFour),
                            FiltersDown<Linear>(PrimResizeLinearVert16u, samples),
                            FiltersDown<Linear>(PrimResizeLinearVert16uAC4, pixelsOfFour),
                            FiltersDown<Linear>(PrimResizeLinearVert16s, samples),
                            FiltersDown<Linear>(PrimResizeLinearVert16sAC4, pixelsOfFour),
                            FiltersDown<Linear>(PrimResizeLinearVert32f, samples),
                            FiltersDown<Linear>(PrimResizeLinearVert32fAC4, pixelsOfFour),
                            FiltersPairs<Linear<uint8_t>>(PrimResizeYCbCr422LinearHorz),
                            FiltersDown<Linear>(PrimResizeYCbCr422LinearVert, pairs),
                        }};

// Entries with WholeGroups, or with a unit of groups, get no remainder; the others get any count
// and so can also reach Single.
const PrimChecks cubic{"CubicPasses",
                       {
                           FiltersAcross<CubicOfPixels>(PrimResizeCubicHorz8uC1, 1),
                           FiltersAcross<CubicOfPixels>(PrimResizeCubicHorz8uC3, 3),
                           FiltersAcross<CubicOfPixels>(PrimResizeCubicHorz8uC4, 4),
                           FiltersAcross<CubicOfPixels>(PrimResizeCubicHorz16uC1, 1),
                           FiltersAcross<CubicOfPixels>(PrimResizeCubicHorz16uC3, 3),
                           FiltersAcross<CubicOfPixels>(PrimResizeCubicHorz16uC4, 4),
                           FiltersAcross<CubicOfPixels>(PrimResizeCubicHorz32fC1, 1),
                           FiltersAcross<CubicOfPixels>(PrimResizeCubicHorz32fC3, 3),
                           FiltersAcross<CubicOfPixels>(PrimResizeCubicHorz32fC4, 4),
                           FiltersAcross<CubicOfPixels>(PrimResizeCubicHorz8uC1Vec, 1, Counts::WholeGroups),
                           FiltersAcross<CubicOfPixels>(PrimResizeCubicHorz16uC1Vec, 1, Counts::WholeGroups),
                           FiltersAcross<CubicOfPixels>(PrimResizeCubicHorz32fC1Vec, 1, Counts::WholeGroups),
                           FiltersDown<CubicOfPixels>(PrimResizeCubicVert8u, samples),
                           FiltersDown<CubicOfPixels>(PrimResizeCubicVert8uAC4, pixelsOfFour),
                           FiltersDown<CubicOfPixels>(PrimResizeCubicVert16u, samples),
                           FiltersDown<CubicOfPixels>(PrimResizeCubicVert16uAC4, pixelsOfFour),
                           FiltersDown<CubicOfPixels>(PrimResizeCubicVert32f, samples),
                           FiltersDown<CubicOfPixels>(PrimResizeCubicVert32fAC4, pixelsOfFour),
                           FiltersDown<CubicOfPixels>(PrimResizeCubicVert8uVec, groups),
                           FiltersDown<CubicOfPixels>(PrimResizeCubicVert16uVec, groups),
                           FiltersDown<CubicOfPixels>(PrimResizeCubicVert32fVec, groups),
                           FiltersDown<CubicOfPixels>(PrimResizeCubicVert8uAC4Vec, groupsInFour),
                           FiltersDown<CubicOfPixels>(PrimResizeCubicVert16uAC4Vec, groupsInFour),
                           FiltersPairs<CubicOfPairs<uint8_t>>(PrimResizeYCbCr422CubicHorz, Counts::WholeGroups),
                           FiltersPairs<CubicOfPairs<uint8_t>>(PrimResizeYCbCr422CubicHorz_8u),
                           FiltersDown<CubicOfPairs>(PrimResizeYCbCr422CubicVert, groupsOfPairs),
                           FiltersDown<CubicOfPairs>(PrimResizeYCbCr422CubicVert_8u, pairs),
                       }};

// The checks after the first draw their weights from the function that the first one checks, so
// its failure bears on how theirs are read.
const PrimChecks lanczos{"LanczosPasses",
                         {
                             WeighsLanczos(),
                             FiltersAcross<Lanczos>(PrimResizeLanczosHorz8uC1, 1),
                             FiltersAcross<Lanczos>(PrimResizeLanczosHorz8uC3, 3),
                             FiltersAcross<Lanczos>(PrimResizeLanczosHorz8uC4, 4),
                             FiltersAcross<Lanczos>(PrimResizeLanczosHorz16uC1, 1),
                             FiltersAcross<Lanczos>(PrimResizeLanczosHorz16uC3, 3),
                             FiltersAcross<Lanczos>(PrimResizeLanczosHorz16uC4, 4),
                             FiltersAcross<Lanczos>(PrimResizeLanczosHorz16sC1, 1),
                             FiltersAcross<Lanczos>(PrimResizeLanczosHorz16sC3, 3),
                             FiltersAcross<Lanczos>(PrimResizeLanczosHorz16sC4, 4),
                             FiltersAcross<Lanczos>(PrimResizeLanczosHorz32fC1, 1),
                             FiltersAcross<Lanczos>(PrimResizeLanczosHorz32fC3, 3),
                             FiltersAcross<Lanczos>(PrimResizeLanczosHorz32fC4, 4),
                             FiltersEdges(PrimResizeLanczosHorzEdge8uC1, 1),
                             FiltersEdges(PrimResizeLanczosHorzEdge8uC3, 3),
                             FiltersEdges(PrimResizeLanczosHorzEdge8uC4, 4),
                             FiltersEdges(PrimResizeLanczosHorzEdge16uC1, 1),
                             FiltersEdges(PrimResizeLanczosHorzEdge16uC3, 3),
                             FiltersEdges(PrimResizeLanczosHorzEdge16uC4, 4),
                             FiltersEdges(PrimResizeLanczosHorzEdge32fC1, 1),
                             FiltersEdges(PrimResizeLanczosHorzEdge32fC3, 3),
                             FiltersEdges(PrimResizeLanczosHorzEdge32fC4, 4),
                             FiltersDown<Lanczos>(PrimResizeLanczosVert8u, samples),
                             FiltersDown<Lanczos>(PrimResizeLanczosVert8uAC4, pixelsOfFour),
                             FiltersDown<Lanczos>(PrimResizeLanczosVert16u, samples),
                             FiltersDown<Lanczos>(PrimResizeLanczosVert16uAC4, pixelsOfFour),
                             FiltersDown<Lanczos>(PrimResizeLanczosVert16s, samples),
                             FiltersDown<Lanczos>(PrimResizeLanczosVert16sAC4, pixelsOfFour),
                             FiltersDown<Lanczos>(PrimResizeLanczosVert32f, samples),
                             FiltersDown<Lanczos>(PrimResizeLanczosVert32fAC4, pixelsOfFour),
                         }};

// Random values hardly ever lie on a rounding boundary, where the orders of operations part.
TEST(ResizePasses, RoundAtTheBoundariesOfTheirLevel) {
  AtEveryLevel([](PrimLevel) {
    // The exact result is about 237.499993. Double keeps it below the half and gives 237, while
    // float, with steps of about 0.000015 there, arrives at 237.5 and gives 238. Four values make
    // a whole group, so outside the generic level it is Grouped whose order is met here.
    const std::vector<float> a(4, 13), b(4, 244), c(4, 149), d(4, 57);
    const float* const rows[] = {a.data(), b.data(), c.data(), d.data()};
    uint8_t bytes[4];
    PrimResizeCubicVert8u(bytes, 4, 0.2578125f, rows);
    EXPECT_EQ(bytes[0], IsGeneric() ? 237 : 238);

    // The weight lies on tap 2 alone, so each result is its input rounded: -1.5 goes to -2, -1.4
    // to -1 and 2.5 to 3, while 40000 is held at 32767. This is the same at every level.
    const float sums[] = {-2, -1.6f, -1.5f, -1.4f, -0.6f, 2.5f, 40000, -40000}, middleOnly[] = {0, 0, 1, 0, 0, 0};
    const float* const window[] = {sums, sums, sums, sums, sums, sums};
    std::vector<int16_t> words(8);
    PrimResizeLanczosVert16s(words.data(), 8, middleOnly, window);
    EXPECT_EQ(words, (std::vector<int16_t>{-2, -2, -2, -1, -1, 3, 32767, -32768}));
  });
}

} // namespace
} // namespace orva::test

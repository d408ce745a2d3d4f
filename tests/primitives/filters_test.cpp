// Every pass of the fixed-mask filters runs with a partner over a small image, against the plain sum of 9 or 25 taps.
#include "primitives/filters/names.h"

#include <array>
#include <cmath>

#include "primitives/composition/names.h"
#include "tests/primitives/harness.h"

namespace orva::test {
namespace {

using namespace filters;
using enum Layout;

// ---- The reference --------------------------------------------------------------------------------------------------

using Weights = std::vector<int>;

struct Mask {
  int side;
  // The divisor below applies to the sum of the products, after the last tap.
  Weights weights; // row by row
  int divisor = 1;
};

// Multiplies each weight of the column by each weight of the row, so both must have the same
// length. With rise down and box along, the rows are -1 -1 -1, then 0 0 0, then 1 1 1.
Mask Separable(const Weights& down, const Weights& along, int divisor = 1) {
  Mask mask = {int(down.size()), {}, divisor};
  for (const int a : down)
    for (const int b : along) mask.weights.push_back(a * b);
  return mask;
}

// Each tap is -1, and the weight is added to the one in the centre. With 9 the centre is 8 and the
// mask adds up to 0, so flat areas vanish. With 17 and a divisor of 8 it adds up to 8 / 8 = 1, so
// flat areas stay.
Mask CenterLessBox(int side, int centerWeight, int divisor = 1) {
  Mask mask = {side, Weights(side * side, -1), divisor};
  mask.weights[side * side / 2] += centerWeight;
  return mask;
}

// A rise is the later sample less the earlier one, and a fall is its negative. Mixing them up
// changes only the sign of a result.
const Weights box = {1, 1, 1}, binomial = {1, 2, 1}, scharr = {3, 10, 3}, rise = {-1, 0, 1}, fall = {1, 0, -1};
const Weights second = {1, -2, 1}, box5 = {1, 1, 1, 1, 1}, binomial5 = {1, 4, 6, 4, 1}, second5 = {1, 0, -2, 0, 1};
const Weights rise5 = {-1, -2, 0, 2, 1}, fall5 = {1, 2, 0, -2, -1};
// These are built from the weights above when the program starts. Within a file this happens in
// the order of definition, so they have to stay below the weights and above the lists of checks.
const Mask gauss3 = Separable(binomial, binomial, 16), mean3 = Separable(box, box, 9),
           mean5 = Separable(box5, box5, 25);
const Mask highPass3 = CenterLessBox(3, 9), sharpen3 = CenterLessBox(3, 17, 8), highPass5 = CenterLessBox(5, 25);
// This is no product of a row and a column, so it is written out: 7 * 7 / 2 would give 24.5 where
// it has 31.
const Mask gauss5 = {5, {2, 7, 12, 7, 2, 7, 31, 52, 31, 7, 12, 52, 127, 52, 12, 7, 31, 52, 31, 7, 2, 7, 12, 7, 2}, 571};
// The rows add up to -12, 0, 24, 0 and -12, and the whole mask to 0.
const Mask laplace5 = {5, {-1, -3, -4, -3, -1, -3, 0, 6, 0, -3, -4, 6, 20, 6, -4, -3, 0, 6, 0, -3, -1, -3, -4, -3, -1}};

// The source includes the margin that the mask reaches into, and not a sample more.
template <class Src, class Dst>
struct Job {
  // The first sample is the top left tap of the first result, so passes that start from the centre
  // have to move in by half a side. The images are only referred to and must outlive the call.
  const Raster<Src>& src;
  Raster<Dst>& dst;
  int width, height, channels;

  // Counts samples, not pixels. The margin is left out, so a pass that sums columns for a later
  // pass along the row has to add it.
  int Count() const { return width * channels; }
};

// Takes the position of the top left tap. Tap 7 of a mask with side 3 lies in row 2 and column 1,
// and a column is as many samples wide as there are channels.
template <class Src>
double PlainSum(const Mask& mask, const Raster<Src>& src, int y, int i, int channels) {
  double sum = 0;
  for (int tap = 0; tap < mask.side * mask.side; ++tap)
    sum += mask.weights[tap] * double(*src.Row(y + tap / mask.side, i + tap % mask.side * channels));
  return sum / mask.divisor;
}

// Floats may be off by their rounding errors, which are far below the effect of one wrong weight.
template <class Dst>
Dst Expected(double exact, Dst actual, const Mask& mask) {
  using Limits = std::numeric_limits<Dst>;
  // Integers are rounded with halves to even, then limited: 40 / 16 = 2.5 gives 2, and 300 gives
  // 255 in a byte. A float that is close enough is returned as its own expectation, so that the
  // later comparison for equality accepts it. For a divisor of 9, close means within 0.028.
  if constexpr (std::is_integral_v<Dst>)
    return Dst(std::clamp<double>(std::nearbyint(exact), Limits::min(), Limits::max()));
  else
    return std::abs(actual - exact) < 0.25 / mask.divisor ? actual : Dst(exact);
}

template <class Src, class Dst>
using Filter = std::function<void(const Job<Src, Dst>&)>;

template <class Src, class Dst>
void CheckFilter(const Mask& mask, Layout layout, const Filter<Src, Dst>& filter) {
  // The mask reaches side - 1 samples beyond the results in both directions, and the source is
  // larger by just that.
  const int channels = Channels(layout), margin = mask.side - 1;
  // The widths lie below, at and beyond a group of four, so that both the vector loops and their
  // remainders get to run. A width of 0 must write nothing.
  for (const int width : {0, 1, 2, 3, 4, 7, 13}) {
    const int height = width == 2 ? 7 : 2; // seven rows take every ring of work rows round
    const Raster<Src> src((width + margin) * channels, height + margin);
    // The expected image is copied before the filter runs. Samples that the filter must leave
    // alone, such as the fourth channel of AC4, are therefore compared with their old content. One
    // pixel is kept for width 0, to show a stray write.
    Raster<Dst> dst(std::max(width, 1) * channels, height), expected = dst;
    filter({src, dst, width, height, channels});
    for (int y = 0; y < height; ++y)
      for (int i = 0; i < width * channels; ++i)
        if (layout != AC4 || i % 4 != 3)
          *expected.Row(y, i) = Expected(PlainSum(mask, src, y, i, channels), *dst.Row(y, i), mask);
    // The first width that fails ends this check.
    ASSERT_TRUE(Same(dst, expected)) << "width " << width;
  }
}

// ---- The ways in which passes are put together ----------------------------------------------------------------------

template <class Src, class Work>
using RowsPass = PrimEntry<void(const Src*, Work*, int, int)>;
// A pass of this kind needs no step, since it works within a single row.
template <class From, class To>
using RowPass = PrimEntry<void(const From*, To*, int)>;
// Besides the sums, this takes the source row through the centre of the mask, as needed by masks
// that weigh the centre against the box around it.
template <class Src, class Work, class Dst>
using CenterPass = PrimEntry<void(const Src*, const Work*, Dst*, int)>;
// One source row gives three work rows, one for each different row of weights in a symmetrical
// mask of side 5.
template <class Src, class Work>
using MaskRowsPass = PrimEntry<void(const Src*, Work*, Work*, Work*, int)>;
template <class Work, class Dst>
using FiveRowsPass = PrimEntry<void(const Work*, const Work*, const Work*, const Work*, const Work*, Dst*, int)>;

// Passes on floats fill their last group of four with zeros, so their work rows need room beyond
// the count.
template <class Work>
std::vector<Work> WorkRow(int count) {
  return std::vector<Work>(isFloat<Work> ? PaddedCount(count) : count);
}

// Makes the vertical sums for one destination row after the other and hands each to `finish`
// before they are overwritten. With a `slide`, the sums have to survive from row to row, which is
// why they are allocated outside the loop.
template <class Src, class Work, class Finish>
void ForEachRowOfSums(const auto& job, int side, const RowsPass<Src, Work>& vertical, const RowsPass<Src, Work>* slide,
                      Finish finish) {
  // The pass along the row reads side - 1 pixels beyond the results, so the sums must cover them
  // too.
  const int count = job.Count() + (side - 1) * job.channels;
  auto sums = WorkRow<Work>(count);
  for (int y = 0; y < job.height; ++y) {
    // A slide gets the row that leaves the window and turns the old sums into the new ones. For
    // side 5 and y = 1 it has to take out row 0 and bring in row 5. The first row has no old sums
    // and is always summed in full.
    if (slide && y > 0)
      (*slide)(job.src.Row(y - 1), sums.data(), count, job.src.Step());
    else
      vertical(job.src.Row(y), sums.data(), count, job.src.Step());
    finish(y, sums.data());
  }
}

// The overloads of Join are chosen by the types of the two passes. The filter runs after Join has
// returned, so the side and the pointer are copied, and the passes are referred to and must live
// on.
template <class Src, class Work, class Dst>
Filter<Src, Dst> Join(int side, const RowsPass<Src, Work>& vertical, const RowPass<Work, Dst>& horizontal,
                      const RowsPass<Src, Work>* slide = nullptr) {
  return [&, side, slide](const Job<Src, Dst>& job) {
    ForEachRowOfSums(job, side, vertical, slide,
                     [&](int y, const Work* sums) { horizontal(sums, job.dst.Row(y), job.Count()); });
  };
}

template <class Src, class Work, class Dst>
Filter<Src, Dst> Join(int side, const RowsPass<Src, Work>& vertical, const CenterPass<Src, Work, Dst>& horizontal) {
  return [&, side](const Job<Src, Dst>& job) {
    ForEachRowOfSums<Src, Work>(job, side, vertical, nullptr, [&](int y, const Work* sums) {
      // For side 5 and 3 channels the centre of the first result is row y + 2, sample 6.
      horizontal(job.src.Row(y + side / 2, side / 2 * job.channels), sums, job.dst.Row(y), job.Count());
    });
  };
}

template <class Src, class Work, class Dst>
Filter<Src, Dst> Join(int, const MaskRowsPass<Src, Work>& horizontal, const FiveRowsPass<Work, Dst>& vertical) {
  return [&](const Job<Src, Dst>& job) {
    // The three work rows of each source row are weighted as an outer, an inner and the middle row
    // of the mask. Source rows are weighted first, because each one serves up to five destination
    // rows in different roles.
    std::vector sums(job.height + 4, std::vector(3, WorkRow<Work>(job.Count())));
    for (int y = 0; y < job.height + 4; ++y)
      horizontal(job.src.Row(y), sums[y][0].data(), sums[y][1].data(), sums[y][2].data(), job.Count());
    // The mask is the same from top and bottom, so rows y and y + 4 share weighting 0, rows y + 1
    // and y + 3 share weighting 1, and row y + 2 takes weighting 2.
    for (int y = 0; y < job.height; ++y)
      vertical(sums[y][0].data(), sums[y + 1][1].data(), sums[y + 2][2].data(), sums[y + 3][1].data(),
               sums[y + 4][0].data(), job.dst.Row(y), job.Count());
  };
}

// Here one weighting does for all five rows, as the mask is a product. The passes are given the
// width and no channels, so this fits layouts of one channel only.
template <class Src, class Work>
Filter<Src, Work> Join(int, const RowPass<Src, Work>& horizontal, const FiveRowsPass<Work, Work>& vertical) {
  return [&](const Job<Src, Work>& job) {
    std::vector rows(job.height + 4, std::vector<Work>(PaddedCount(job.width)));
    for (int y = 0; y < job.height + 4; ++y) horizontal(job.src.Row(y), rows[y].data(), job.width);
    for (int y = 0; y < job.height; ++y)
      vertical(rows[y].data(), rows[y + 1].data(), rows[y + 2].data(), rows[y + 3].data(), rows[y + 4].data(),
               job.dst.Row(y), job.width);
  };
}

// These passes have types of their own: the horizontal one is told the number of channels, and the
// vertical one joins three rows. That makes two extra source rows instead of four.
Filter<uint8_t, uint8_t> Join(int, decltype(PrimFilterGauss3x3Row8u32u)& horizontal,
                              decltype(PrimFilterGauss3x3Column32u8u)& vertical) {
  return [&](const Job<uint8_t, uint8_t>& job) {
    std::vector rows(job.height + 2, std::vector<uint32_t>(job.Count()));
    for (int y = 0; y < job.height + 2; ++y) horizontal(job.src.Row(y), rows[y].data(), job.Count(), job.channels);
    for (int y = 0; y < job.height; ++y)
      vertical(rows[y].data(), rows[y + 1].data(), rows[y + 2].data(), job.dst.Row(y), job.Count());
  };
}

// ---- Collecting checks ----------------------------------------------------------------------------------------------

template <class Entry>
struct Pass {
  // The pointer refers to an entry that must outlive the check, and its address also serves as the
  // name under which the check is listed.
  const Entry* entry;
  Layout layout = C1;
};

// Makes passes without a layout in their names, which count as C1. The entries must share one
// type, since they go into one vector.
template <class Entry, class... More>
std::vector<Pass<Entry>> Names(const Entry& entry, const More&... more) {
  return {{&entry}, {&more}...};
}

// clang-format off
#define IN(layout, name, ...) Pass{&PrimFilter##name##layout, layout} __VA_OPT__(, IN2(layout, __VA_ARGS__))
// A macro can't expand itself again, so each further name needs a macro of its own. This chain
// ends after three names.
#define IN2(layout, name, ...) Pass{&PrimFilter##name##layout, layout} __VA_OPT__(, IN3(layout, __VA_ARGS__))
#define IN3(layout, name) Pass{&PrimFilter##name##layout, layout}
// ALL(DiffRow32f) stands for PrimFilterDiffRow32fC1 and its C3, C4 and AC4 siblings, each with its
// layout. The first element is the C1 form of the first name, and it becomes the partner of the
// other list.
#define ALL(...) std::vector{IN(C1, __VA_ARGS__), IN(C3, __VA_ARGS__), IN(C4, __VA_ARGS__), IN(AC4, __VA_ARGS__)}
#define BUT_C4(...) std::vector{IN(C1, __VA_ARGS__), IN(C3, __VA_ARGS__), IN(AC4, __VA_ARGS__)}
#define BUT_AC4(...) std::vector{IN(C1, __VA_ARGS__), IN(C3, __VA_ARGS__), IN(C4, __VA_ARGS__)}
#define ONLY(layout, ...) std::vector{IN(layout, __VA_ARGS__)}
// Takes up to three names and adds no layout: N(Sum3Column8u16u, Box3x3Row8u16u) becomes
// Names(PrimFilterSum3Column8u16u, PrimFilterBox3x3Row8u16u).
#define N(name, ...) Names(PrimFilter##name __VA_OPT__(, N2(__VA_ARGS__)))
#define N2(name, ...) PrimFilter##name __VA_OPT__(, PrimFilter##__VA_ARGS__)
// clang-format on

struct CheckList : std::vector<PrimCheck> {
  // The source and destination types have to be named or deduced from the filter, as they decide
  // which images are made.
  template <class Src, class Dst>
  void Add(const PrimName* name, const Mask& mask, Layout layout, const Filter<Src, Dst>& filter) {
    // Everything is copied into the check, because the mask is often a temporary that is gone when
    // the check runs.
    push_back({name, [=] { CheckFilter(mask, layout, filter); }});
  }

  // Each pass runs with the first of the other list. Of a pair, the one that has a layout decides.
  template <class First, class Second>
  void Pairs(const Mask& mask, const std::vector<Pass<First>>& firsts, const std::vector<Pass<Second>>& seconds) {
    // Passes without a layout count as C1, so the larger of the two layouts is the one that was
    // named. This relies on C1 being the smallest value of Layout, and AC4 being greater than C4.
    const auto add = [&](const PrimName* name, const Pass<First>& a, const Pass<Second>& b) {
      Add(name, mask, std::max(a.layout, b.layout), Join(mask.side, *a.entry, *b.entry));
    };
    // Three passes and twelve partners give 15 checks. The two front passes meet twice, once under
    // each name. If a front pass is wrong, the checks of the whole other list fail with it.
    for (const auto& pass : firsts) add(pass.entry, pass, seconds.front());
    for (const auto& pass : seconds) add(pass.entry, firsts.front(), pass);
  }

  // Checks passes that update the sums of five rows. The given sum starts off the first row, the
  // slide makes the later ones, and the mean turns them into results that are compared with mean5.
  template <class Entry, class Mean>
  void Slides(const Entry& sum, const std::vector<Pass<Entry>>& slides, const Mean& mean) {
    // The seven rows used at width 2 give a slide six updates in succession, so errors that pile
    // up can show.
    for (const auto& slide : slides) Add(slide.entry, mean5, C1, Join(5, sum, mean, slide.entry));
  }

  template <class Src, class Dst, class Entry, class... Codes>
  void WholeImage(const Mask& mask, const Entry& entry, Layout layout, Codes... codes) {
    // The entry gets the sample under the centre of the mask and reads the margin before and
    // behind it. The codes, if there are any, follow the size.
    Add<Src, Dst>(&entry, mask, layout, [=, &entry, reach = mask.side / 2](const Job<Src, Dst>& job) {
      entry(job.src.Row(reach, reach * job.channels), job.src.Step(), job.dst.Data(), job.dst.Step(), job.width,
            job.height, codes...);
    });
  }

  template <class Entry>
  void WholeImages(const Mask& mask, const std::vector<Pass<Entry>>& entries) {
    for (const auto& pass : entries) WholeImage<uint16_t, uint16_t>(mask, *pass.entry, pass.layout);
  }

  // Checks entries that are told the sample type and the layout by codes. The template argument
  // has to agree with the type code, since nothing here compares them. Each call adds three masks
  // for each of four layouts, so 12 checks.
  template <class Sample>
  void ByCodes(PrimFilterType type) {
    const std::pair<Layout, PrimFilterLayout> layouts[] = {
        {C1, PrimFilterC1}, {C3, PrimFilterC3}, {C4, PrimFilterC4}, {AC4, PrimFilterAC4}};
    for (const auto& [layout, code] : layouts) {
      WholeImage<Sample, Sample>(gauss3, PrimFilterGauss3x3, layout, type, code);
      // The 5x5 entry serves two masks and takes a code for the mask before the other two; the 3x3
      // entry has no such code.
      WholeImage<Sample, Sample>(gauss5, PrimFilterFixed5x5, layout, PrimFilterGauss, type, code);
      WholeImage<Sample, Sample>(laplace5, PrimFilterFixed5x5, layout, PrimFilterLaplace, type, code);
    }
  }
};

// clang-format off
CheckList ThreeByThree() {
  CheckList c;
  // These lists hold the vertical passes. They are shared below by the masks that start with the
  // same sums, and each time their members run again with a new partner.
  const auto sum8u = N(Sum3Column8u16u, Box3x3Row8u16u);
  const auto sum16s = N(Sum3Column16s32s, Box3x3Row16s32u);
  const auto sum32f = N(Sum3Column32f, Box3x3Row32f, ColumnSum3Vert32f);
  const auto gauss32f = N(Gauss3x3Column32f, Gauss3x3Row32f, Gauss3x3Vert32f);
  const auto rise8u = N(DiffColumn8u16s, Deriv3x3RowDiff8u16s);
  const auto rise16s = N(DiffColumn16s32s, Deriv3x3RowDiff16s32s);
  const auto rise32f = N(DiffColumn32f, Deriv3x3RowDiff32f, CentralDiffVert32f);
  // These work along the row, unlike the lists above, and serve two masks whose vertical passes
  // read bytes, unsigned and signed.
  const auto binomialRow16s = ONLY(C1, BinomRow16s, Binomial3x3ColSum16s, SobelSmoothHorz16s);

  c.Pairs(gauss3, N(Gauss3x3Column8u16u, Gauss3x3Row8u16u, Gauss3x3Vert8u16u), ALL(Gauss3x3Row16u8u, Gauss3x3Col16u8u, Gauss3x3Horz8u));
  c.Pairs(gauss3, N(Gauss3x3Column16s32s, Gauss3x3Row16s32u), ALL(Gauss3x3Row32s16s, Gauss3x3Col32u16s));
  c.Pairs(gauss3, gauss32f, ALL(Gauss3x3Row32f, Gauss3x3Col32f, Gauss3x3Horz32f));
  // The layout is given by hand, since these names don't carry one. Here the horizontal passes
  // come first and are told the channels as an argument, so one runs with C1 and the other with
  // C3.
  c.Pairs(gauss3, std::vector{Pass{&PrimFilterGauss3x3Row8u32u}, Pass{&PrimFilterGauss3x3Horz8u32u, C3}}, N(Gauss3x3Column32u8u, Gauss3x3Vert32u8u));
  c.Pairs(mean3, sum8u, BUT_C4(Mean3x3Row8u, Box3x3Col16u8u, Box3x3Horz8u));
  c.Pairs(mean3, sum16s, BUT_C4(Mean3x3Row16s, Box3x3Col32u16s, Box3x3Horz16s));
  c.Pairs(mean3, sum32f, BUT_C4(Mean3x3Row32f, Box3x3Col32f, Box3x3Horz32f));
  // The result is 9 times the centre less the sum of the box. With a centre of 20 among eight 10s
  // this is 180 - 100 = 80, the same as 8 * 20 - 8 * 10.
  c.Pairs(highPass3, sum8u, ALL(HighPass3x3Row8u, HighPass3x3Col16u8u));
  c.Pairs(highPass3, sum8u, ONLY(C1, HighPass3x3Row8u16s, HighPass3x3Col16u16s));
  c.Pairs(highPass3, N(Sum3Column8s16s, Box3x3Row8s16s), ONLY(C1, HighPass3x3Row8s16s, HighPass3x3Col16s16s));
  c.Pairs(highPass3, sum16s, ALL(HighPass3x3Row16s, HighPass3x3Col32u16s));
  c.Pairs(highPass3, sum32f, ALL(HighPass3x3Row32f, HighPass3x3Col32f, HighPass3x3Horz32f));
  // The result is 17 times the centre less the sum of the box, divided by 8: a centre of 20 among
  // eight 10s gives (340 - 100) / 8 = 30.
  c.Pairs(sharpen3, sum8u, ALL(Sharpen3x3Row8u, Sharpen3x3Col16u8u, Sharpen3x3Horz8u));
  c.Pairs(sharpen3, sum16s, ALL(Sharpen3x3Row16s, Sharpen3x3Col32u16s, Sharpen3x3Horz16s));
  c.Pairs(sharpen3, sum32f, ALL(Sharpen3x3Row32f, Sharpen3x3Col32f, Sharpen3x3Horz32f));

  // The first weights belong to the vertical pass and the second to the horizontal one. Box down
  // and fall along is the left column less the right one. Negative results become 0 in bytes.
  c.Pairs(Separable(box, fall), sum8u, ALL(DiffRow16u8u, Deriv3x3ColNegDiff16u8u));
  c.Pairs(Separable(box, fall), sum16s, ALL(DiffRow32s16s, Deriv3x3ColNegDiff32u16s));
  // The floats start from binomial sums instead of box sums, so the mask differs from that of the
  // two lines above.
  c.Pairs(Separable(binomial, fall), gauss32f, ALL(DiffRow32f, Deriv3x3ColNegDiff32f, CentralDiffNegHorz32f));
  c.Pairs(Separable(rise, box), rise8u, ALL(Sum3Row16s8u, Box3x3ColSum16s8u));
  c.Pairs(Separable(rise, box), rise16s, ALL(Sum3Row32s16s, Box3x3ColSum32s16s));
  c.Pairs(Separable(rise, box), rise32f, ALL(Sum3Row32f, Box3x3ColSum32f, PrewittSmoothHorz32f));
  c.Pairs(Separable(rise, binomial), rise8u, ALL(BinomRow16s8u, Binomial3x3ColSum16s8u));
  c.Pairs(Separable(rise, binomial), rise16s, ALL(BinomRow32s16s, Binomial3x3ColSum32s16s));
  c.Pairs(Separable(rise, binomial), rise32f, ALL(BinomRow32f, Binomial3x3ColSum32f, SobelSmoothHorz32f));
  c.Pairs(Separable(rise, scharr), N(DiffColumn8s16s, Deriv3x3RowDiff8s16s, CentralDiffVert8s16s), ONLY(C1, ScharrSmoothRow16s, Scharr3x3ColSmooth16s, ScharrSmoothHorz16s));
  c.Pairs(Separable(scharr, fall), N(ScharrSmoothColumn8u16s, Scharr3x3RowSmooth8u16u, ScharrSmoothVert8u16s), ONLY(C1, DiffRow16s, Deriv3x3ColNegDiff16s, CentralDiffNegHorz16s));
  // Some of these vertical passes add a constant to their sums and some don't. The difference
  // along the row cancels it, so one partner and one mask do for both.
  c.Pairs(Separable(scharr, rise), N(ScharrSmoothColumn8s16s, Scharr3x3RowSmooth8s16u, ScharrSmoothVert8s16s), ONLY(C1, DiffRevRow16s, Deriv3x3ColDiff16s, CentralDiffHorz16s));
  c.Pairs(Separable(scharr, rise), N(ScharrSmoothColumn32f, Scharr3x3RowSmooth32f, ScharrSmoothVert32f), ONLY(C1, DiffRevRow32f, Deriv3x3ColDiff32f, CentralDiffHorz32f));
  // A constant in the sums cancels here too, because 1 - 2 + 1 = 0.
  c.Pairs(Separable(binomial, second), N(BinomColumn8s16s, Binomial3x3Row8s16u, SobelSmoothVert8s16s), ONLY(C1, SecondDiffRow16s, Deriv3x3ColSecondDiff16s, SecondDiffHorz16s));
  c.Pairs(Separable(binomial, second), gauss32f, ONLY(C1, SecondDiffRow32f, Deriv3x3ColSecondDiff32f, SecondDiffHorz32f));
  c.Pairs(Separable(second, binomial), N(SecondDiffColumn8u16s, Deriv3x3RowSecondDiff8u16s, SecondDiffVert8u16s), binomialRow16s);
  c.Pairs(Separable(second, binomial), N(SecondDiffColumn8s16s, Deriv3x3RowSecondDiff8s16s, SecondDiffVert8s16s), binomialRow16s);
  c.Pairs(Separable(second, scharr), N(SecondDiffColumn32f, Deriv3x3RowSecondDiff32f, SecondDiffVert32f), ONLY(C1, ScharrSmoothRow32f, Scharr3x3ColSmooth32f, ScharrSmoothHorz32f));
  return c;
}

// Collects the passes of masks with side 5. Most masks that are no product go through three
// weightings per source row, the box sums start with a column of five, and the derivatives go
// along the row first.
CheckList FiveByFive() {
  CheckList c;
// The vertical passes don't care about channels until one has to be left out. So C1, C3 and C4
// share the plain vertical passes, and AC4 takes the horizontal passes of C4 with vertical passes
// of its own. AC4, as the larger layout, then decides what is compared.
#define MASK_ROWS(mask, horizontal1, horizontal2, ...)                 \
  c.Pairs(mask, BUT_AC4(horizontal1, horizontal2), N(__VA_ARGS__));    \
  c.Pairs(mask, ONLY(C4, horizontal1, horizontal2), ONLY(AC4, __VA_ARGS__))
  MASK_ROWS(gauss5, Gauss5x5Row8u16u, Gauss5x5Horz8u, Gauss5x5Column16u8u, Gauss5x5Col16u8u, Gauss5x5Vert8u);
  MASK_ROWS(gauss5, Gauss5x5Row16s32s, Gauss5x5Horz16s, Gauss5x5Column32s16s, Gauss5x5Col32s16s, Gauss5x5Vert16s);
  MASK_ROWS(gauss5, Gauss5x5Row32f, Gauss5x5Horz32f, Gauss5x5Column32f, Gauss5x5Col32f, Gauss5x5Vert32f);
  MASK_ROWS(laplace5, Laplace5x5Row8u16s, Laplace5x5Horz8u, Laplace5x5Column16s8u, Laplace5x5Col16s8u, Laplace5x5Vert8u);
  MASK_ROWS(laplace5, Laplace5x5Row16s32s, Laplace5x5Horz16s, Laplace5x5Column32s16s, Laplace5x5Col32s16s, Laplace5x5Vert16s);
  MASK_ROWS(laplace5, Laplace5x5Row32f, Laplace5x5Horz32f, Laplace5x5Column32f, Laplace5x5Col32f, Laplace5x5Vert32f);
  // The horizontal names already end in C1, so they are listed as plain names and count as C1
  // anyway.
  c.Pairs(laplace5, N(Laplace5x5Row8s16sC1, Laplace5x5Horz8sC1), N(Laplace5x5Column16s16s, Laplace5x5Col16s, Laplace5x5Vert8u16s));
  c.Pairs(gauss5, N(Gauss5x5Row8u32uC1, Gauss5x5Horz8u32u), N(Gauss5x5Column32u8u, Gauss5x5Vert32u8u));

  const auto sum8u = N(Sum5Column8u16u, Box5x5RowSum8u16u, ColumnSum5Vert8u16u);
  const auto sum16s = N(Sum5Column16s32s, Box5x5RowSum16s32u);
  const auto sum32f = N(Box5x5RowSum32f, ColumnSum5Vert32f);
  c.Pairs(mean5, sum8u, BUT_C4(Mean5x5Row16u8u, Box5x5Col16u8u, Box5x5Horz8u));
  c.Pairs(mean5, sum16s, BUT_C4(Mean5x5Row32s16s, Box5x5Col32u16s));
  // This vertical pass isn't in sum16s, so it is joined with horizontal passes of its own here and
  // for the high-pass below.
  c.Pairs(mean5, N(ColumnSum5Vert16s32s), BUT_C4(Box5x5Horz16s));
  c.Pairs(mean5, sum32f, BUT_C4(Box5x5Col32f, Box5x5Horz32f));
  // The result is 25 times the centre less the sum of the 25 samples, which leaves the centre with
  // a weight of 24.
  c.Pairs(highPass5, sum8u, ALL(HighPass5x5Row8u, HighPass5x5Col16u8u, HighPass5x5Horz8u));
  c.Pairs(highPass5, sum16s, ALL(HighPass5x5Row16s, HighPass5x5Col32u16s));
  c.Pairs(highPass5, N(ColumnSum5Vert16s32s), ALL(HighPass5x5Horz16s));
  c.Pairs(highPass5, sum32f, ALL(HighPass5x5Col32f, HighPass5x5Horz32f));
  // The first argument only makes the sums of the first row. The slides in the list are what is
  // being checked, each with the same mean.
  c.Slides(PrimFilterSum5Column8u16u, N(Sum5ColumnUpdate8u16u, Box5x5RowSlide8u16u, ColumnSum5Slide8u16u), PrimFilterBox5x5Horz8uC1);
  c.Slides(PrimFilterColumnSum5Vert16s32s, N(Sum5ColumnUpdate16s32s, Box5x5RowSlide16s32u, ColumnSum5Slide16s32s), PrimFilterBox5x5Horz16sC1);
  c.Slides(PrimFilterBox5x5RowSum32f, N(Box5x5RowSlide32f, ColumnSum5Slide32f), PrimFilterBox5x5Horz32fC1);

  // These lists hold vertical passes that join five rows. They are the second list of each pair
  // below, the reverse of the order in ThreeByThree.
  const auto smooth16s = N(Binom5Column16s, Sobel5x5ColSmooth16s, SobelSmooth5Vert16s);
  const auto rise16s = N(Diff5Column16s, Sobel5x5ColDiff16s, SobelDiff5Vert16s);
  const auto second16s = N(SecondDiff5Column16s, Sobel5x5ColSecondDiff16s, SecondDiff5Vert16s);
  // The mask still names the vertical weights first: rise5 belongs to rise16s, the second list,
  // and binomial5 to the passes along the row.
  c.Pairs(Separable(rise5, binomial5), ONLY(C1, Binom5Row8u16s, Sobel5x5RowSmooth8u16s, SobelSmooth5Horz8u16s), rise16s);
  c.Pairs(Separable(second5, binomial5), ONLY(C1, Binom5Row8s16s, Sobel5x5RowSmooth8s16s, SobelSmooth5Horz8s16s), second16s);
  c.Pairs(Separable(binomial5, fall5), ONLY(C1, Diff5Row8u16s, Sobel5x5RowDiff8u16s, SobelDiff5Horz8u16s), smooth16s);
  c.Pairs(Separable(rise5, fall5), ONLY(C1, Diff5Row8s16s, Sobel5x5RowDiff8s16s, SobelDiff5Horz8s16s), rise16s);
  c.Pairs(Separable(second5, second5), ONLY(C1, SecondDiff5Row8u16s, Sobel5x5RowSecondDiff8u16s, SecondDiff5Horz8u16s), second16s);
  c.Pairs(Separable(binomial5, second5), ONLY(C1, SecondDiff5Row8s16s, Sobel5x5RowSecondDiff8s16s, SecondDiff5Horz8s16s), smooth16s);
  // For floats the vertical lists are written in place, since each of them serves a single mask.
  c.Pairs(Separable(second5, binomial5), ONLY(C1, Binom5Row32f, Sobel5x5RowSmooth32f, SobelSmooth5Horz32f), N(SecondDiff5Column32f, Sobel5x5ColSecondDiff32f, SecondDiff5Vert32f));
  c.Pairs(Separable(binomial5, fall5), ONLY(C1, Diff5Row32f, Sobel5x5RowDiff32f, SobelDiff5Horz32f), N(Binom5Column32f, Sobel5x5ColSmooth32f, SobelSmooth5Vert32f));
  c.Pairs(Separable(rise5, second5), ONLY(C1, SecondDiff5Row32f, Sobel5x5RowSecondDiff32f, SecondDiff5Horz32f), N(Diff5Column32f, Sobel5x5ColDiff32f, SobelDiff5Vert32f));
  return c;
}
// clang-format on

CheckList WholeImages() {
  CheckList c;
  c.WholeImages(gauss3, ALL(Gauss3x3Direct16u, Gauss3x3Roi16u));
  c.WholeImages(gauss5, ALL(Gauss5x5Direct16u, Gauss5x5Roi16u));
  c.WholeImages(mean3, BUT_C4(Box3x3Direct16u, Box3x3Roi16u));
  c.WholeImages(mean5, BUT_C4(Box5x5Direct16u, Box5x5Roi16u));
  c.ByCodes<uint8_t>(PrimFilter8u);
  c.ByCodes<int16_t>(PrimFilter16s);
  c.ByCodes<float>(PrimFilter32f);
  // Here the destination is wider than the source, so negative sums and sums above 255 are kept
  // rather than cut off as in bytes.
  c.WholeImage<uint8_t, int16_t>(laplace5, PrimFilterFixed5x5, C1, PrimFilterLaplace, PrimFilter8uTo16s, PrimFilterC1);
  c.WholeImage<int8_t, int16_t>(laplace5, PrimFilterFixed5x5, C1, PrimFilterLaplace, PrimFilter8sTo16s, PrimFilterC1);
  // These take nothing and return nothing that could be compared, so the check is that the call
  // comes back.
  for (const auto* end : {&PrimEndKernels, &PrimFilterFinish, &PrimStoreFence}) c.push_back({end, [=] { (*end)(); }});
  return c;
}

// The lists are built when the program starts and use the masks defined above them, so they have
// to stay below those.
const PrimChecks threeByThree{"Filters3x3", ThreeByThree()};
const PrimChecks fiveByFive{"Filters5x5", FiveByFive()};
const PrimChecks wholeImages{"FiltersOfWholeImages", WholeImages()};

// ---- What the sums of a whole filter don't show ---------------------------------------------------------------------

TEST(Filters, WorkRowsCarryTheirBiasAndPadding) {
  // Four times -32768 is -131072, yet the sum must come out as 0: the pass adds 131072, so that
  // its sums are never negative. A matching pass along the row hides this, which is why the work
  // rows are looked at here.
  const int16_t lowest[5] = {-32768, -32768, -32768, -32768, -32768};
  const int8_t zero = 0;
  int32_t words[3];
  int16_t halves[4] = {};
  // A step of 0 makes the pass read the same row three times.
  PrimFilterGauss3x3Column16s32s(lowest, words, 1, 0);
  EXPECT_EQ(words[0], 0);
  PrimFilterScharrSmoothColumn8s16s(&zero, &halves[0], 1, 0);
  PrimFilterScharrSmoothVert8s16s(&zero, &halves[1], 1, 0);
  PrimFilterBinomColumn8s16s(&zero, &halves[2], 1, 0);
  PrimFilterSobelSmoothVert8s16s(&zero, &halves[3], 1, 0);
  // A zero byte gives 16 * 128 = 2048 with Scharr weights and 4 * 128 = 512 with binomial ones, as
  // if 128 had been added to each sample. The other two passes keep plain sums.
  EXPECT_EQ(std::to_array(halves), (std::array<int16_t, 4>{2048, 0, 512, 0}));
  // The outer weights add up to -12, which gives 12 * 32768, the inner ones to 0 and the middle
  // ones to 24, which gives -24 * 32768. At the Ssse3 level constants bring the three to 0. Over
  // five rows these constants cancel, as two outer rows weigh as much as one middle row with the
  // opposite sign.
  for (const auto& [level, outer] : {std::pair{PrimLevel::Sse2, 12 * 32768}, {PrimLevel::Ssse3, 0}}) {
    PrimFilterLaplace5x5Row16s32sC1[level](lowest, &words[0], &words[1], &words[2], 1);
    EXPECT_EQ(std::to_array(words), (std::array{outer, 0, -2 * outer}));
  }

  const uint8_t ones[5] = {1, 1, 1, 1, 1};
  PrimFilterBinom5Row8u16sC1(ones, halves, 1);
  // One result is asked for and four are written. The later ones count samples beyond the fifth as
  // 0: 1 + 4 + 6 + 4 = 15, 1 + 4 + 6 = 11 and 1 + 4 = 5.
  EXPECT_EQ(std::to_array(halves), (std::array<int16_t, 4>{16, 15, 11, 5}));
  const float one = 1;
  std::array<float, 5> sums = {9, 9, 9, 9, 9};
  // A negative count must leave the row untouched.
  PrimFilterSum3Column32f(&one, sums.data(), -1, 0);
  EXPECT_EQ(sums[0], 9);
  PrimFilterSum3Column32f(&one, sums.data(), 1, 0);
  // The one result is followed by zeros up to the end of its group of four, and the fifth float
  // stays as it was.
  EXPECT_EQ(sums, (std::array<float, 5>{3, 0, 0, 0, 9}));
}

// The taps have very different sizes, so that their sum shows in which order they were added.
TEST(Filters, FloatsAreAddedInTheOrderOfTheirPlace) {
  // From 2 to the power of 24 on, a float can't hold odd numbers, so big + 1 is big again and the
  // 1 is lost.
  constexpr float big = 1 << 24;
  using Call = std::function<void(const float* work, float* dst, int count)>;
  static const std::vector<float> ones(16, 1);
  // Fits passes that also take the centre row into the common form of a call. With a centre of 1
  // everywhere, the result depends on the work row alone.
  const auto aroundOnes = [](const auto& pass) -> Call {
    return [&](const float* work, float* dst, int count) { pass(ones.data(), work, dst, count); };
  };
  // This gives the taps of a row as five rows, and the destination lies so far off alignment.
  const auto down = [](int offset) -> Call {
    return [=](const float* work, float* dst, int count) {
      // The buffer is aligned, so an offset of 1 puts the destination just 4 bytes past a
      // boundary.
      alignas(16) float results[20];
      PrimFilterBinom5Column32f(work, work + 1, work + 2, work + 3, work + 4, results + offset, count);
      std::copy_n(results + offset, count, dst);
    };
  };
  // Each case gives the taps of one result and what that result must be at four places in the row.
  // The place matters because a row is handled in stretches that add in different orders. For taps
  // 1, big and -big, adding from the left gives 0, and adding the last two first gives 1.
  const struct {
    const char* what;
    Call call;
    int channels, offset; // `offset` is that of the work row from a 16-byte boundary, in floats
    std::vector<float> taps;
    // There may be fewer than four values, and the loop below tries as many places as there are.
    std::vector<float> atElements0And4And8And12;
  } cases[] = {
      {"1 1 1", PrimFilterSum3Row32fC4, 4, 0, {1, big, -big}, {1, 0, 1}},
      {"1 2 1", PrimFilterBinomRow32fC1, 1, 0, {1, big / 2, -big}, {0, 0, 0, 1}},
      {"mean", PrimFilterMean3x3Row32fAC4, 4, 0, {1, 1, big}, {1864135.125f, 1864135.375f, 1864135.125f}},
      {"high-pass", aroundOnes(PrimFilterHighPass3x3Row32fC3), 3, 0, {1, big, 1}, {8 - big, 7 - big, 9 - big, 7 - big}},
      {"sharpen",
       aroundOnes(PrimFilterSharpen3x3Row32fAC4),
       4,
       0,
       {1, big, 3},
       {-2097150.5f, -2097150.25f, -2097150.375f}},
      {"mean of 5", PrimFilterBox5x5Col32fC1, 1, 0, {big, 25, 0, 0, -big}, {1, 1, 1, 24 * 0.04f}},
      {"aligned 1 4 6 4 1",
       PrimFilterBinom5Row32fC1,
       1,
       0,
       {1, .25f, big / 4, 0, 1},
       {25165828.f, 25165828.f, 25165828.f, 25165826.f}},
      {"1 4 6 4 1, 8 bytes off",
       PrimFilterBinom5Row32fC1,
       1,
       2,
       {1, .25f, big / 4, 0, 0},
       {25165824.f, 25165826.f, 25165824.f, 25165824.f}},
      {"aligned column", down(0), 1, 0, {1, .25f, big / 4, 0, 1}, {25165826.f, 25165826.f, 25165826.f, 25165828.f}},
      {"column, 4 bytes off",
       down(1),
       1,
       0,
       {1, .25f, big / 4, 0, 1},
       {25165828.f, 25165828.f, 25165828.f, 25165828.f}},
  };
  for (const auto& each : cases)
    for (size_t i = 0; i < 4 * each.atElements0And4And8And12.size(); i += 4) {
      // The work row is zero but for the taps, and is made anew for each place, so only one place
      // is under test at a time.
      alignas(16) float work[32] = {}, dst[16];
      for (size_t tap = 0; tap < each.taps.size(); ++tap) work[each.offset + i + tap * each.channels] = each.taps[tap];
      // The count stays the same for all places of a case, so element i keeps its way of being
      // computed. With 13 the last element is left over after three groups of four.
      each.call(work + each.offset, dst, each.channels == 4 ? 12 : 13);
      EXPECT_EQ(dst[i], each.atElements0And4And8And12[i / 4]) << each.what << ", element " << i;
    }
}

TEST(Filters, AFloatSumOfFourChannelsRunsAlongTheRow) {
  std::vector<float> sums(24, 1), means(8);
  sums[0] = 1e8f;
  PrimFilterBox5x5Col32fAC4(sums.data(), means.data(), 8);
  // The four ones are too small to change 1e8, so the first mean is 1e8 * 0.04.
  EXPECT_EQ(means[0], 4e6f);
  // Five ones summed afresh would give 0.2. The pass instead takes 1e8 out of the previous sum,
  // which leaves 0, and adds the next 1, so the mean is 1 * 0.04.
  EXPECT_EQ(means[4], 0.04f);
}

// ---- Statistics -----------------------------------------------------------------------------------------------------

using Bytes4 = std::array<uint8_t, 4>;
// Both arrays start with 7 in the actual and in the expected range, so a primitive that writes to
// a channel it should leave alone is found out.
struct Range {
  Bytes4 smallest = {7, 7, 7, 7}, largest = {7, 7, 7, 7};
};
// The values are bits, so Min | Max asks for both ends at once.
enum Wanted { Min = 1, Max = 2 };

PrimCheck Measures(const PrimName& name, Layout layout, int wanted, bool isOneRow,
                   std::function<void(const Image&, int width, int height, Range&)> call) {
  return {&name, [=] {
            ForEachSize([&](int width, int height) {
              // Entries for a single row know no height, so the rest of the image must not count
              // towards the expected values.
              if (isOneRow) height = 1;
              const int channels = Channels(layout);
              Image src(width * channels, height);
              if (width % 2) // leaves out the limits, which end a search early and hide its mistakes
                for (int y = 0; y < height; ++y)
                  std::generate_n(src.Row(y), width * channels, [] { return Random(9, 240); });
              Range actual, expected;
              // With AC4 the fourth channel isn't measured, and its 7 has to survive.
              for (int c = 0; c < (layout == AC4 ? 3 : channels); ++c) {
                std::vector<uint8_t> all;
                // For width 5, 3 channels, i = 7 and c = 1 this is row 1, sample 2 * 3 + 1 = 7.
                for (int i = 0; i < width * height; ++i) all.push_back(*src.Row(i / width, i % width * channels + c));
                if (wanted & Min) expected.smallest[c] = std::ranges::min(all);
                if (wanted & Max) expected.largest[c] = std::ranges::max(all);
              }
              call(src, width, height, actual);
              EXPECT_EQ(actual.smallest, expected.smallest);
              EXPECT_EQ(actual.largest, expected.largest);
            });
          }};
}

// Takes any entry that has the type of PrimStatMin8uC1. The type doesn't tell a smallest from a
// largest value, so `wanted` has to say which array the entry fills.
PrimCheck Measures(decltype(PrimStatMin8uC1)& entry, Layout layout, Wanted wanted) {
  return Measures(entry, layout, wanted, false, [&, wanted](const Image& src, int width, int height, Range& range) {
    entry(src.Data(), src.Step(), width, height, (wanted == Min ? range.smallest : range.largest).data());
  });
}

// The overload is chosen by the type of the entry: one without a step and a height is measured on
// one row.
PrimCheck Measures(decltype(PrimStatMinRow8uC3)& entry, Layout layout, Wanted wanted) {
  return Measures(entry, layout, wanted, true, [&, wanted](const Image& src, int width, int, Range& range) {
    entry(src.Data(), width, (wanted == Min ? range.smallest : range.largest).data());
  });
}

PrimCheck Measures(decltype(PrimStatMinMax8uC1)& entry, Layout layout) {
  return Measures(entry, layout, Min | Max, false, [&](const Image& src, int width, int height, Range& range) {
    entry(src.Data(), src.Step(), width, height, range.smallest.data(), range.largest.data());
  });
}

PrimCheck Locates(decltype(PrimStatMinPos8uC1)& entry, Wanted wanted) {
  return {&entry, [&, wanted] {
            ForEachSize([&](int width, int height) {
              const Image src(width, height);
              std::vector<uint8_t> all;
              // The rows are put together without the bytes between them, so that an index in the
              // vector is y * width + x.
              for (int y = 0; y < height; ++y) all.insert(all.end(), src.Row(y), src.Row(y, width));
              // Both algorithms return the first of several equal bytes, so the primitive has to
              // report the first place in reading order as well.
              const auto first = wanted == Min ? std::ranges::min_element(all) : std::ranges::max_element(all);
              uint8_t value = 0;
              // An entry that stores no position leaves -1, which gives a negative index and never
              // matches.
              int x = -1, y = -1;
              entry(src.Data(), src.Step(), width, height, &value, &x, &y);
              EXPECT_EQ(value, *first);
              EXPECT_EQ(y * width + x, first - all.begin());
            });
          }};
}

// The value has a bit above the byte: 0x105 must find 5, so only its low byte may be compared.
PrimCheck Finds(const PrimName& name, int pixelBytes, int (*find)(const uint8_t* row, int width, int value)) {
  return {&name, [=] {
            ForEachCount([&](int width) {
              std::vector<uint8_t> row(width * pixelBytes, 5); // the other channels hold the value too
              // When this equals the width, no pixel matches, and the width itself is the expected
              // answer.
              const int first = Random(0, width);
              // Only the first channel is changed to 6. A search that looks at the other channels
              // stops too early.
              for (int x = 0; x < first; ++x) row[x * pixelBytes] = 6;
              EXPECT_EQ(find(row.data(), width, 0x105), first);
            });
          }};
}

// Turns an entry that stores its result into a function that returns it. The entry is a template
// argument, so the function captures nothing and fits the plain pointer that Finds takes. The -1
// shows when nothing was stored.
template <auto& entry>
int IndexOf(const uint8_t* row, int width, int value) {
  int index = -1;
  entry(row, width, value, &index);
  return index;
}

// The largest byte of one channel isn't in this list, as composition_test.cpp checks
// PrimStatMax8uC1 with its search for a bright byte.
const PrimChecks statistics{"Statistics",
                            {Measures(PrimStatMin8uC1, C1, Min),
                             Measures(PrimStatMin8uC3, C3, Min),
                             Measures(PrimStatMin8uC4, C4, Min),
                             Measures(PrimStatMin8uAC4, AC4, Min),
                             Measures(PrimStatMax8uC3, C3, Max),
                             Measures(PrimStatMax8uC4, C4, Max),
                             Measures(PrimStatMax8uAC4, AC4, Max),
                             Measures(PrimStatMinMax8uC1, C1),
                             Measures(PrimStatMinMax8uC3, C3),
                             Measures(PrimStatMinMax8uC4, C4),
                             Measures(PrimStatMinMax8uAC4, AC4),
                             Measures(PrimStatMinRow8uC3, C3, Min),
                             Measures(PrimStatMinRow8uC4, C4, Min),
                             Measures(PrimStatMinRow8uAC4, AC4, Min),
                             Measures(PrimStatMaxRow8uC3, C3, Max),
                             Measures(PrimStatMaxRow8uC4, C4, Max),
                             Measures(PrimStatMaxRow8uAC4, AC4, Max),
                             Locates(PrimStatMinPos8uC1, Min),
                             Locates(PrimStatMaxPos8uC1, Max),
                             Finds(PrimStatFindValue8uC3, 3, IndexOf<PrimStatFindValue8uC3>),
                             Finds(PrimStatFindValue8uC4, 4, IndexOf<PrimStatFindValue8uC4>),
                             Finds(PrimStatFindByteRow8u, 1, [](const uint8_t* row, int width, int value) {
                               return PrimStatFindByteRow8u(value, row, width);
                             })}};

} // namespace
} // namespace orva::test

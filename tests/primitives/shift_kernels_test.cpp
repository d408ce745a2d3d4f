// The kernels of the shifted resize are each called by their names.
#include <array>

#include "primitives/resize16s/names.h"
#include "tests/primitives/shift_reference.h"

namespace orva::test {
namespace {

using namespace resize;

// The C1 border and interior kernels run on planar, their general counterparts on interleaved. In
// threeOfFour a pixel has more samples than channels, so those runs also show whether the spare
// sample is left alone.
const std::vector<Layout> planar{oneChannel}, interleaved{threeChannels, threeOfFour, fourChannels};

// Calls run(trial), which calls a kernel that has to write the given pixels.
template <class Sample, class Run>
void Try(int interpolation, const std::vector<Layout>& layouts, Pixels pixels, Run run) {
  // Geometries and layouts are combined in full. The assertion leaves Try at the first mismatch,
  // so the remaining combinations for that kernel are not run.
  for (const ShiftGeometry& geometry : ShiftGeometries(interpolation))
    for (Layout layout : layouts) {
      // A fresh trial is needed each time, because Wrote also compares what lies outside the given
      // pixels, and results of an earlier call would count as stray writes.
      ShiftTrial<Sample> trial(interpolation, layout, geometry);
      // A run returns false when its kernel does not take this geometry. It was not called then,
      // so there is nothing to compare.
      if (run(trial)) {
        ASSERT_TRUE(trial.Wrote(pixels));
      }
    }
}

// ---- Weights --------------------------------------------------------------------------------------------------------

PrimCheck Weighs(const PrimTapWeights& weigh, int interpolation) {
  // The check runs after this function has returned. It therefore copies interpolation, and refers
  // to the kernel itself, whose address also tells which kernel the check belongs to.
  return {&weigh, [&weigh, interpolation] {
            // The list has both ends of the range: 0, a fraction so small that 1 minus it is 1 in
            // single precision, and the largest float below 1.
            for (float fraction : {0.f, 1e-9f, 0.25f, 0.3f, 0.5f, 0.8333333f, 0.99999994f}) {
              // One fraction gives four weights, for the pixels at -1, 0, 1 and 2 from the center.
              std::vector<float> weights(4);
              weigh(&fraction, 1, weights.data());
              const std::vector<Tap> taps = TapsOf(interpolation, {0, 1, 9, 1, fraction}, 0);
              // The reference works in double precision, so a few units in the last place of a
              // float are allowed. Which way the kernel rounds is left to CheckLastBitsOfWeights.
              for (int tap = 0; tap < 4; ++tap) EXPECT_NEAR(weights[tap], taps[tap].weight, 3e-7) << fraction;
            }
          }};
}

void CheckLastBitsOfWeights() {
  // The fraction 1 is not among those in Weighs. It puts the position right on the third tap.
  const float fractions[] = {0.3f, 1};
  // Two fractions with four weights each, one set after the other: the second set starts at index
  // 4.
  std::array<float, 8> weights;
  PrimResizeShiftCubicWeightsCatmullRom(fractions, 2, weights.data());
  // The second tap is the one at distance 0.3. The generic level ends just below the exact weight
  // and the other levels just above it.
  EXPECT_EQ(weights[1], primLevel == PrimLevel::Generic ? 0.8154999613761902f : 0.8155000805854797f);
  // At fraction 1 the distances are 2, 1, 0 and 1, where the kernel is 0, 0, 1 and 0. These have
  // to come out exactly, with no residue in the outer taps.
  EXPECT_EQ(std::vector(weights.begin() + 4, weights.end()), (std::vector<float>{0, 0, 1, 0}));
}

// The Catmull-Rom kernel is listed twice, once for closeness to the reference and once for its
// exact bits.
const PrimChecks weights{"ShiftWeights",
                         {Weighs(PrimResizeShiftCubicWeightsLagrange, PrimCubic),
                          Weighs(PrimResizeShiftCubicWeightsBSpline, PrimCubicBSpline),
                          Weighs(PrimResizeShiftCubicWeightsCatmullRom, PrimCubicCatmullRom),
                          Weighs(PrimResizeShiftCubicWeightsB05C03, PrimCubicB05C03),
                          {&PrimResizeShiftCubicWeightsCatmullRom, CheckLastBitsOfWeights}}};

// ---- Borders and interiors ------------------------------------------------------------------------------------------

template <class Sample>
ShiftJob<Sample> FilterJob(ShiftTrial<Sample>& trial, WorkBlocks& work) {
  // Lanczos needs six taps in each direction and the cubic filter four. The weights come from the
  // current level, like the kernel under test, and work has to outlive the job, so the callers
  // hold it.
  if (trial.interpolation == PrimLanczos)
    return MakeFilterJob<6>(trial.Images(), trial.columns, trial.rows, PrimResizeLanczosWeights[primLevel], work);
  // Any interpolation other than Lanczos gets the Lagrange weights here. Of the cubic filters only
  // PrimCubic has these in the reference, so a table that passed another one would fail.
  return MakeFilterJob<4>(trial.Images(), trial.columns, trial.rows, PrimResizeShiftCubicWeightsLagrange[primLevel],
                          work);
}

// Weight is deduced from the job type the kernel takes, so the tables need not spell it out for
// each sample type.
template <class Sample, class Weight>
PrimCheck LinearBorders(const PrimEntry<void(const ShiftJob<Sample, Weight>&)>& kernel,
                        const std::vector<Layout>& layouts) {
  // Capturing by reference works because both parameters are references themselves, to a kernel
  // and to planar or interleaved, which last as long as the program. A layout list written in
  // place would be gone before the check runs.
  return {&kernel, [&] {
            Try<Sample>(PrimLinear, layouts, Pixels::Border, [&](ShiftTrial<Sample>& trial) {
              WorkBlocks work(trial.Buffer());
              kernel(MakeLinearJob(primLevel, trial.Images(), trial.columns, trial.rows, work));
              return true;
            });
          }};
}

// Runs a border kernel alone, so the trial expects the interior of the destination to be as it was
// before the call.
template <class Sample>
PrimCheck Borders(const PrimFilterBorder<Sample>& kernel, int interpolation, const std::vector<Layout>& layouts) {
  // Unlike the kernel and the layouts, interpolation is a parameter passed by value, so it has to
  // be copied into the check.
  return {&kernel, [&, interpolation] {
            Try<Sample>(interpolation, layouts, Pixels::Border, [&](ShiftTrial<Sample>& trial) {
              WorkBlocks work(trial.Buffer());
              kernel(FilterJob(trial, work));
              return true;
            });
          }};
}

// The counterpart of Borders: here the border pixels must stay as they were. The reference decides
// from its own taps which pixels are interior, so an interior that is one column too wide shows up
// as a change outside it.
template <class Sample>
PrimCheck Interiors(const PrimRows<Sample>& kernel, int interpolation, const std::vector<Layout>& layouts) {
  // As in Borders, only interpolation is copied; the layouts must be objects that outlive this
  // call.
  return {&kernel, [&, interpolation] {
            Try<Sample>(interpolation, layouts, Pixels::Interior, [&](ShiftTrial<Sample>& trial) {
              WorkBlocks work(trial.Buffer());
              // The same job as for the border kernel; Interior() below derives from it what the
              // row kernel takes.
              const ShiftJob<Sample> job = FilterJob(trial, work);
              // Room for perLine lines of the interior columns with all their channels. With 4
              // lines, 10 columns and 3 channels that makes 120 floats.
              std::vector<float> window(job.rows.perLine * job.columns.InteriorCount() * job.channels);
              // A small source, such as one of a single pixel, has no interior, as every set of
              // taps leaves the image. The kernel is not called then, and the trial only finds an
              // unchanged destination.
              if (job.HasInterior()) kernel(job.Interior(window.data()));
              return true;
            });
          }};
}

// Each sample type has a kernel for one channel and one for several, and the two lists of layouts
// share them out accordingly.
const PrimChecks linearBorders{
    "ShiftLinearBorders",
    {LinearBorders(PrimResizeShiftLinearBorder8uC1, planar), LinearBorders(PrimResizeShiftLinearBorder8u, interleaved),
     LinearBorders(PrimResizeShiftLinearBorder16uC1, planar),
     LinearBorders(PrimResizeShiftLinearBorder16u, interleaved),
     LinearBorders(PrimResizeShiftLinearBorder16sC1, planar),
     LinearBorders(PrimResizeShiftLinearBorder16s, interleaved),
     LinearBorders(PrimResizeShiftLinearBorder32fC1, planar),
     LinearBorders(PrimResizeShiftLinearBorder32f, interleaved)}};

// For each sample type the border and interior kernels meet the same geometries, and the reference
// counts a pixel as one or the other. Between them they answer for every pixel of the result.
const PrimChecks cubicKernels{"ShiftCubicKernels",
                              {Borders(PrimResizeShiftCubicBorder8uC1, PrimCubic, planar),
                               Borders(PrimResizeShiftCubicBorder8u, PrimCubic, interleaved),
                               Borders(PrimResizeShiftCubicBorder16uC1, PrimCubic, planar),
                               Borders(PrimResizeShiftCubicBorder16u, PrimCubic, interleaved),
                               Borders(PrimResizeShiftCubicBorder16sC1, PrimCubic, planar),
                               Borders(PrimResizeShiftCubicBorder16s, PrimCubic, interleaved),
                               Borders(PrimResizeShiftCubicBorder32fC1, PrimCubic, planar),
                               Borders(PrimResizeShiftCubicBorder32f, PrimCubic, interleaved),
                               Interiors(PrimResizeShiftCubicInterior8uC1, PrimCubic, planar),
                               Interiors(PrimResizeShiftCubicInterior8u, PrimCubic, interleaved),
                               Interiors(PrimResizeShiftCubicInterior16uC1, PrimCubic, planar),
                               Interiors(PrimResizeShiftCubicInterior16u, PrimCubic, interleaved),
                               Interiors(PrimResizeShiftCubicInterior16sC1, PrimCubic, planar),
                               Interiors(PrimResizeShiftCubicInterior16s, PrimCubic, interleaved),
                               Interiors(PrimResizeShiftCubicInterior32fC1, PrimCubic, planar),
                               Interiors(PrimResizeShiftCubicInterior32f, PrimCubic, interleaved)}};

// Six taps reach further than four, so on the same geometries more pixels count as border here
// than for the cubic kernels, and more of the small images have no interior.
const PrimChecks lanczosKernels{"ShiftLanczosKernels",
                                {Borders(PrimResizeShiftLanczosBorder8uC1, PrimLanczos, planar),
                                 Borders(PrimResizeShiftLanczosBorder8u, PrimLanczos, interleaved),
                                 Borders(PrimResizeShiftLanczosBorder16uC1, PrimLanczos, planar),
                                 Borders(PrimResizeShiftLanczosBorder16u, PrimLanczos, interleaved),
                                 Borders(PrimResizeShiftLanczosBorder16sC1, PrimLanczos, planar),
                                 Borders(PrimResizeShiftLanczosBorder16s, PrimLanczos, interleaved),
                                 Borders(PrimResizeShiftLanczosBorder32fC1, PrimLanczos, planar),
                                 Borders(PrimResizeShiftLanczosBorder32f, PrimLanczos, interleaved),
                                 Interiors(PrimResizeShiftLanczosInterior8uC1, PrimLanczos, planar),
                                 Interiors(PrimResizeShiftLanczosInterior8u, PrimLanczos, interleaved),
                                 Interiors(PrimResizeShiftLanczosInterior16uC1, PrimLanczos, planar),
                                 Interiors(PrimResizeShiftLanczosInterior16u, PrimLanczos, interleaved),
                                 Interiors(PrimResizeShiftLanczosInterior16sC1, PrimLanczos, planar),
                                 Interiors(PrimResizeShiftLanczosInterior16s, PrimLanczos, interleaved),
                                 Interiors(PrimResizeShiftLanczosInterior32fC1, PrimLanczos, planar),
                                 Interiors(PrimResizeShiftLanczosInterior32f, PrimLanczos, interleaved)}};

// ---- The two cubic passes -------------------------------------------------------------------------------------------

template <class Sample>
void CheckAcross(const PrimAcross<Sample>& pass, Layout layout, int count) {
  // The taps run from one pixel before a center to two after it. With centers from 1 to count they
  // stay within pixels 0 to count + 2, hence the three extra pixels.
  const std::vector<Sample> row = RandomSamples<Sample>((count + 3) * layout.stride);
  const std::vector<float> weights = RandomSamples<float>(4 * count);
  // Centers are given in samples, not pixels, so each is multiplied by the stride.
  std::vector<int> centers;
  // The last center is always count, so that the last column reads right up to the end of the row.
  // The others are random and need not ascend.
  for (int i = 0; i < count; ++i) centers.push_back(layout.stride * (i + 1 < count ? Random(1, count) : count));
  // The output is packed: a layout with three channels in a stride of four still gives three
  // floats per pixel.
  std::vector<float> out(count * layout.channels);
  pass(row.data(), count, layout.stride, centers.data(), weights.data(), out.data());
  for (int i = 0; i < count; ++i)
    for (int c = 0; c < layout.channels; ++c) {
      // The product of a float and a sample fits a double without rounding. Stored in p it is
      // rounded once, just as a single-precision multiplication would do.
      double exact[4];
      float p[4];
      for (int tap = 0; tap < 4; ++tap)
        p[tap] = exact[tap] = double{weights[4 * i + tap]} * row[centers[i] + (tap - 1) * layout.stride + c];
      // Adding floats in another order changes the last bits, so the order is part of the result.
      // The generic level adds in double precision from the last tap and rounds once. The others
      // add floats in pairs: the outer and inner taps for several channels; for one channel,
      // neighbors in full groups of four columns and alternate taps in the rest. With 7 columns, 0
      // to 3 take the first of these two forms and 4 to 6 the second.
      const float want = primLevel == PrimLevel::Generic ? exact[3] + exact[2] + exact[1] + exact[0]
                         : layout.channels > 1           ? (p[0] + p[3]) + (p[1] + p[2])
                         : i < count / 4 * 4             ? (p[0] + p[1]) + (p[2] + p[3])
                                                         : (p[0] + p[2]) + (p[1] + p[3]);
      // No tolerance, since the order of the additions above is what is being tested.
      ASSERT_EQ(out[i * layout.channels + c], want) << "column " << i;
    }
}

// The layouts are taken by value, as the table writes them in place.
template <class Sample>
PrimCheck Across(const PrimAcross<Sample>& pass, std::vector<Layout> layouts) {
  // The copy of the layouts keeps them alive for the check. A failed assertion ends one
  // CheckAcross only, and the next count still runs.
  return {&pass, [&pass, layouts] {
            for (Layout layout : layouts) ForEachCount([&](int count) { CheckAcross(pass, layout, count); });
          }};
}

// Quarters add up exactly in any order, and land on a half often: there the levels round differently.
template <class Sample>
void CheckDown(const PrimFilterDown<Sample>& pass, Layout layout, int count) {
  using Limits = std::numeric_limits<Sample>;
  // The weights add up to 2 and one is negative, so sums leave the range at both ends and the
  // clamping is tested too. Four bytes of 200 give 400, which becomes 255, and 100 in the first
  // row alone gives -25, which becomes 0.
  const float weights[] = {-0.25f, 1, 0.75f, 0.5f};
  std::vector<float> rows[4];
  // The rows are packed like the output of the horizontal pass, and hold whole numbers for float
  // samples too, so that the products are whole quarters.
  for (auto& row : rows)
    for (int i = 0; i < count * layout.channels; ++i) row.push_back(std::trunc(float(RandomSample<Sample>())));
  // The destination starts with random samples and want as a copy of it, so a spare fourth sample
  // that gets overwritten is noticed.
  std::vector<Sample> dst = RandomSamples<Sample>(count * layout.stride), want = dst;
  // The array of row pointers is a temporary, which lasts until the call has returned.
  pass(dst.data(), count, weights,
       std::array<const float*, 4>{rows[0].data(), rows[1].data(), rows[2].data(), rows[3].data()}.data());
  for (int i = 0; i < count * layout.channels; ++i) {
    // Summed in double precision, so that the only rounding is the one chosen below.
    double sum = 0;
    for (int tap = 0; tap < 4; ++tap) sum += rows[tap][i] * weights[tap];
    // std::round takes halves away from zero and std::nearbyint, in the default mode, to the even
    // neighbor: 2.5 becomes 3 at the generic level and 2 at the others. Float samples are not
    // rounded to whole numbers.
    if (Limits::is_integer) sum = primLevel == PrimLevel::Generic ? std::round(sum) : std::nearbyint(sum);
    // Turns a packed index into one with a stride. With three channels in four, i = 7 is channel 1
    // of pixel 2 and goes to 2 * 4 + 1 = 9.
    want[i / layout.channels * layout.stride + i % layout.channels] =
        static_cast<Sample>(std::clamp<double>(sum, Limits::lowest(), Limits::max()));
  }
  // Comparing the whole vectors covers the spare samples as well.
  ASSERT_EQ(dst, want);
}

template <class Sample>
PrimCheck Down(const PrimFilterDown<Sample>& pass, Layout layout) {
  // The layout is copied into the check, while the kernel is referred to.
  return {&pass, [&pass, layout] { ForEachCount([&](int count) { CheckDown(pass, layout, count); }); }};
}

// The C3 kernels run on both three-channel layouts, as they are told the stride. The AC4 kernels
// must skip the fourth sample of the destination.
const PrimChecks cubicPasses{"ShiftCubicPasses",
                             {Across(PrimResizeShiftCubicHorz8uC1, {oneChannel}),
                              Across(PrimResizeShiftCubicHorz8uC3, {threeChannels, threeOfFour}),
                              Across(PrimResizeShiftCubicHorz8uC4, {fourChannels}),
                              Across(PrimResizeShiftCubicHorz16uC1, {oneChannel}),
                              Across(PrimResizeShiftCubicHorz16uC3, {threeChannels, threeOfFour}),
                              Across(PrimResizeShiftCubicHorz16uC4, {fourChannels}),
                              Across(PrimResizeShiftCubicHorz16sC1, {oneChannel}),
                              Across(PrimResizeShiftCubicHorz16sC3, {threeChannels, threeOfFour}),
                              Across(PrimResizeShiftCubicHorz16sC4, {fourChannels}),
                              Across(PrimResizeShiftCubicHorz32fC1, {oneChannel}),
                              Across(PrimResizeShiftCubicHorz32fC3, {threeChannels, threeOfFour}),
                              Across(PrimResizeShiftCubicHorz32fC4, {fourChannels}),
                              Down(PrimResizeShiftCubicVert8u, oneChannel),
                              Down(PrimResizeShiftCubicVert8uAC4, threeOfFour),
                              Down(PrimResizeShiftCubicVert16u, oneChannel),
                              Down(PrimResizeShiftCubicVert16uAC4, threeOfFour),
                              Down(PrimResizeShiftCubicVert16s, oneChannel),
                              Down(PrimResizeShiftCubicVert16sAC4, threeOfFour),
                              Down(PrimResizeShiftCubicVert32f, oneChannel),
                              Down(PrimResizeShiftCubicVert32fAC4, threeOfFour)}};

// ---- Super-sampling -------------------------------------------------------------------------------------------------

enum class Ratios { Whole, Any };

// One template serves both families of area kernels; ratios says whether a kernel can be given
// cells that are not whole.
template <class Sample>
PrimCheck Averages(const PrimShiftSuper<Sample>& kernel, Ratios ratios, std::vector<Layout> layouts) {
  // Everything but the kernel is copied, as the layouts are written in place in the tables.
  return {&kernel, [&kernel, ratios, layouts] {
            Try<Sample>(PrimSuperSampling, layouts, Pixels::All, [&](ShiftTrial<Sample>& trial) {
              // The last member is one over the area of a cell, which turns a sum into a mean:
              // cells of 2.5 by 2 pixels give 1 / 5.
              const AreaJob<Sample> job{trial.Images(), trial.columns.Areas(), trial.rows.Areas(),
                                        1 / (trial.columns.ratio * trial.rows.ratio)};
              // Both directions have to be whole. Otherwise the geometry is skipped, not failed.
              if (ratios == Ratios::Whole && !(job.columns.IsWhole() && job.rows.IsWhole())) return false;
              kernel(job);
              return true;
            });
          }};
}

// Tests a kernel made for one block size, which takes plain pointers, steps and counts in place of
// a job.
PrimCheck Blocks(const PrimShiftBlocks& kernel, int width, int height) {
  return {
      &kernel, [&kernel, width, height] {
        // The source is exactly 5 by 2 blocks, so the result has 5 by 2 pixels from the origin on.
        // Five is odd, so a kernel that takes blocks in pairs has one left over.
        const ShiftGeometry geometry{WholeAxis(5 * width, 1.0 / width), WholeAxis(2 * height, 1.0 / height)};
        ShiftTrial<float> trial(PrimSuperSampling, oneChannel, geometry);
        // The destination starts at its first pixel because neither axis is shifted.
        kernel({trial.src.Data(), trial.dst.Data(), trial.src.Step(), trial.dst.Step(), 5, 2, 1.0 / (width * height)});
        EXPECT_TRUE(trial.Wrote(Pixels::All));
      }};
}

// Next to 2^24 a single-precision sum loses a 1, so the result shows the order: two blocks as a pair, and one left
// over.
void CheckOrderInSquaresOfFour() {
  // Only the first row is set; the other three add nothing, so the order within one row decides
  // the result.
  float src[4][12] = {};
  // Each block gets 2^24, 1, -2^24, 1, which add up to 2. From left to right the first 1 is lost
  // and the sum is 1; with the large values added to each other first, it is 2.
  for (int x = 0; x < 12; ++x) src[0][x] = x % 2 ? 1 : x % 4 ? -0x1p24f : 0x1p24f;
  std::array<float, 3> means;
  // There is one row of three blocks, so the destination step is not needed and is 0.
  PrimResizeShiftSuper32fC1X4Y4({src[0], means.data(), sizeof src[0], 0, 3, 1, 1.0 / 16});
  // A sum of 2 over 16 pixels is 0.125 and a sum of 1 is 0.0625. Levels above Sse2 lose a 1 in
  // paired blocks.
  const float paired = primLevel <= PrimLevel::Sse2 ? 0.125f : 0.0625f;
  // The block left over keeps both ones at all levels, so its mean does not depend on the level.
  EXPECT_EQ(means, (std::array{paired, paired, 0.125f}));
}

// The kernel works in place: the pixels stand at the start of the row, and it has to move them
// right by left places and then repeat the outer ones on both sides.
PrimCheck Replicates(const PrimShiftReplicate& kernel, Layout layout) {
  return {&kernel, [&kernel, layout] {
            // The cases are no edges at all, a left edge only, both edges, and a single pixel
            // repeated to the right.
            for (const auto& [left, count, right] : {std::array{0, 2, 0}, {1, 3, 0}, {3, 2, 2}, {0, 1, 4}}) {
              // The original is kept apart, as the pixels overlap their new places. With 3, 2 and
              // 2, a row that starts with A B becomes A A A A B B B.
              const std::vector<uint32_t> before = RandomSamples<uint32_t>((left + count + right) * layout.stride);
              std::vector<uint32_t> row = before, want = before;
              // The pointer is to the start of the whole row, not to where the first pixel will
              // end up.
              kernel(row.data(), count, left, right, layout.stride);
              for (int x = 0; x < left + count + right; ++x)
                std::copy_n(&before[std::clamp(x - left, 0, count - 1) * layout.stride], layout.channels,
                            &want[x * layout.stride]);
              // Only the channels were copied into want, so a spare fourth sample has to keep its
              // old value in its old place.
              EXPECT_EQ(row, want);
            }
          }};
}

// These kernels see only the geometries that are whole in both directions.
const PrimChecks wholeCells{"ShiftWholeCells",
                            {Averages(PrimResizeShiftSuper8uC1, Ratios::Whole, {oneChannel}),
                             Averages(PrimResizeShiftSuper8uC3, Ratios::Whole, {threeChannels, threeOfFour}),
                             Averages(PrimResizeShiftSuper8uC4, Ratios::Whole, {fourChannels}),
                             Averages(PrimResizeShiftSuper16uC1, Ratios::Whole, {oneChannel}),
                             Averages(PrimResizeShiftSuper16uC3, Ratios::Whole, {threeChannels, threeOfFour}),
                             Averages(PrimResizeShiftSuper16uC4, Ratios::Whole, {fourChannels}),
                             Averages(PrimResizeShiftSuper16sC1, Ratios::Whole, {oneChannel}),
                             Averages(PrimResizeShiftSuper16sC3, Ratios::Whole, {threeChannels, threeOfFour}),
                             Averages(PrimResizeShiftSuper16sC4, Ratios::Whole, {fourChannels}),
                             Averages(PrimResizeShiftSuper32fC1, Ratios::Whole, {oneChannel}),
                             Averages(PrimResizeShiftSuper32fC3, Ratios::Whole, {threeChannels, threeOfFour}),
                             Averages(PrimResizeShiftSuper32fC4, Ratios::Whole, {fourChannels})}};

// These kernels take every super-sampling geometry, the whole ones included.
const PrimChecks anyCells{"ShiftAnyCells",
                          {Averages(PrimResizeShiftSuperEdge8uC1, Ratios::Any, {oneChannel}),
                           Averages(PrimResizeShiftSuperEdge8uC3, Ratios::Any, {threeChannels, threeOfFour}),
                           Averages(PrimResizeShiftSuperEdge8uC4, Ratios::Any, {fourChannels}),
                           Averages(PrimResizeShiftSuperEdge16uC1, Ratios::Any, {oneChannel}),
                           Averages(PrimResizeShiftSuperEdge16uC3, Ratios::Any, {threeChannels, threeOfFour}),
                           Averages(PrimResizeShiftSuperEdge16uC4, Ratios::Any, {fourChannels}),
                           Averages(PrimResizeShiftSuperEdge16sC1, Ratios::Any, {oneChannel}),
                           Averages(PrimResizeShiftSuperEdge16sC3, Ratios::Any, {threeChannels, threeOfFour}),
                           Averages(PrimResizeShiftSuperEdge16sC4, Ratios::Any, {fourChannels}),
                           Averages(PrimResizeShiftSuperEdge32fC1, Ratios::Any, {oneChannel}),
                           Averages(PrimResizeShiftSuperEdge32fC3, Ratios::Any, {threeChannels, threeOfFour}),
                           Averages(PrimResizeShiftSuperEdge32fC4, Ratios::Any, {fourChannels})}};

// The 4 by 4 kernel has a second check for its order of addition, which the tolerance of the first
// would not show.
const PrimChecks blocks{"ShiftBlocks",
                        {Blocks(PrimResizeShiftSuper32fC1X2Y2, 2, 2),
                         Blocks(PrimResizeShiftSuper32fC1X2Y4, 2, 4),
                         Blocks(PrimResizeShiftSuper32fC1X2Y8, 2, 8),
                         Blocks(PrimResizeShiftSuper32fC1X2Y16, 2, 16),
                         Blocks(PrimResizeShiftSuper32fC1X4Y2, 4, 2),
                         Blocks(PrimResizeShiftSuper32fC1X4Y4, 4, 4),
                         Blocks(PrimResizeShiftSuper32fC1X4Y8, 4, 8),
                         Blocks(PrimResizeShiftSuper32fC1X4Y16, 4, 16),
                         Blocks(PrimResizeShiftSuper32fC1X8Y2, 8, 2),
                         Blocks(PrimResizeShiftSuper32fC1X8Y4, 8, 4),
                         Blocks(PrimResizeShiftSuper32fC1X8Y8, 8, 8),
                         Blocks(PrimResizeShiftSuper32fC1X8Y16, 8, 16),
                         Blocks(PrimResizeShiftSuper32fC1X16Y2, 16, 2),
                         Blocks(PrimResizeShiftSuper32fC1X16Y4, 16, 4),
                         Blocks(PrimResizeShiftSuper32fC1X16Y8, 16, 8),
                         Blocks(PrimResizeShiftSuper32fC1X16Y16, 16, 16),
                         {&PrimResizeShiftSuper32fC1X4Y4, CheckOrderInSquaresOfFour}}};

// The C3 kernel is listed once for each stride that three channels can have here.
const PrimChecks replication{"ShiftReplication",
                             {Replicates(PrimResizeShiftReplicateEdgesC1, oneChannel),
                              Replicates(PrimResizeShiftReplicateEdgesC3, threeChannels),
                              Replicates(PrimResizeShiftReplicateEdgesC3, threeOfFour),
                              Replicates(PrimResizeShiftReplicateEdgesC4, fourChannels)}};

} // namespace
} // namespace orva::test

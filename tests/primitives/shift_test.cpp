// This tests the shifted resize as its callers see it: the query, the check, whole resizes, and the rim.
#include <array>
#include <bit>
#include <climits>
#include <utility>

#include "primitives/resize16s/names.h"
#include "tests/primitives/shift_reference.h"

namespace orva::test {
namespace {

using Samples = std::vector<int16_t>;

// Checks the shifted 16-bit resize, its buffer query, its argument check and its main pass, partly
// against tables of known answers and partly against ShiftTrial, which works the result out from
// the definition. A Call holds the arguments of one resize: Run passes them on, Resize adds a
// buffer of the queried size and a destination, and Plan asks only for the check's plan. RunMain
// goes past the check and hands a trial's axes straight to the main pass, so that other sample
// types and layouts can be tried. The PrimChecks at the end pair these functions with primitives.
constexpr double infinity = std::numeric_limits<double>::infinity(),
                 notANumber = std::numeric_limits<double>::quiet_NaN();

// The last-bit and rim checks ask this while they run, not when their tables are built, because
// their expected numbers depend on the level.
bool IsGeneric() { return primLevel == PrimLevel::Generic; }

// This is a call of the entry on images without gaps; it is valid until a test changes it.
struct Call {
  int srcWidth = 10, srcHeight = 10;
  // The source region follows the two sizes above it, so they must stay declared before it:
  // `.srcWidth = 5` alone gives a region 5 wide. The destination region stays 10 x 10 whatever the
  // source is.
  PrimRect srcRoi{0, 0, srcWidth, srcHeight}, dstRoi{0, 0, 10, 10};
  // A source position p lands at p * factor + shift, so one pixel with factor 5 and shift 2.5
  // covers 2.5 to 7.5.
  double xFactor = 1, yFactor = 1, xShift = 0, yShift = 0;
  int interpolation = PrimLinear;

  int Run(const int16_t* src, int16_t* dst, int dstWidth, uint8_t* buffer) const {
    // Steps are in bytes, two per sample. The source step comes from the region's width, not from
    // srcWidth, so a call that reads pixels needs a region as wide as its image.
    return PrimResizeShift16sC1(src, srcWidth, srcHeight, 2 * srcRoi.width, srcRoi.x, srcRoi.y, srcRoi.width,
                                srcRoi.height, dst, 2 * dstWidth, dstRoi.x, dstRoi.y, dstRoi.width, dstRoi.height,
                                xFactor, yFactor, xShift, yShift, interpolation, buffer);
  }

  // The destination ends with its region and holds `background` before the call.
  Samples Resize(const Samples& src, int16_t background = 0) const {
    int bytes = 0;
    // The query gets neither the image size nor the factors and shifts, so the size it gives has
    // to do for whatever values the call has.
    EXPECT_EQ(PrimResizeShiftGetBufferSize(srcRoi.x, srcRoi.y, srcRoi.width, srcRoi.height, dstRoi.x, dstRoi.y,
                                           dstRoi.width, dstRoi.height, 1, interpolation, &bytes),
              PrimOk);
    std::vector<uint8_t> buffer(bytes);
    // The image starts at its own origin and not at the region's, so the samples above and left of
    // the region are part of the result and show stray writes.
    const int dstWidth = dstRoi.x + dstRoi.width;
    Samples dst(dstWidth * (dstRoi.y + dstRoi.height), background);
    EXPECT_EQ(Run(src.data(), dst.data(), dstWidth, buffer.data()), PrimOk);
    return dst;
  }

  ResizeShiftPlan Plan() const {
    ResizeShiftPlan plan{};
    // No pixels are needed for a plan, so the address of the call stands for source, destination
    // and buffer, merely as something that is not null.
    EXPECT_EQ(PrimResizeShiftCheck(this, srcWidth, srcHeight, srcRoi, this, dstRoi, xFactor, yFactor, xShift, yShift,
                                   interpolation, this, &plan),
              PrimOk);
    return plan;
  }
};

// ---- The query ------------------------------------------------------------------------------------------------------

void CheckQuery() {
  // Cases that are refused give no size and so expect this value: a failing query must leave the
  // caller's variable alone.
  constexpr int untouched = -1;
  // Channels 2 and interpolation 3 are both wrong, and the refused cases mix them to fix the
  // order: size first, then channels, then interpolation.
  const struct {
    PrimRect src, dst;
    int channels, interpolation, status, size = untouched;
  } cases[] = {
      {{0, 0, 441, 1}, {0, 0, 480, 1}, 1, PrimLinear, PrimOk, 8400},
      {{0, 0, 1, 1}, {0, 0, 100, 1}, 1, PrimNearest, PrimOk, 528},
      {{7, 8, 1, 1}, {9, 5, 100, 1}, 1, PrimLinear | PrimBlendEdges, PrimOk, 2576},
      {{0, 0, 1, 1}, {0, 0, 100, 1}, 1, PrimCubicB05C03, PrimOk, 6288},
      {{0, 0, 1, 1}, {0, 0, 100, 1}, 1, PrimLanczos | PrimFadeEdges, PrimOk, 8080},
      {{0, 0, 1000, 1}, {0, 0, 1, 1}, 1, PrimSuperSampling, PrimOk, 8080},
      {{0, 0, 1, 1}, {0, 0, 320, 240}, 3, PrimLinear, PrimOk, 13008},
      {{-1, 0, 1, 1}, {0, 0, 1, 1}, 2, 3, PrimBadSize},
      {{0, 0, 1, 1}, {0, 0, 0, 1}, 2, 3, PrimBadSize},
      {{0, 0, 1, 1}, {0, 0, 1, 1}, 2, 3, PrimBadChannels},
      {{0, 0, 1, 1}, {0, 0, 1, 1}, 4, 3, PrimBadInterpolation},
      {{0, 0, 1, 1}, {0, 0, 1, 1}, 1, PrimLinear | PrimBlendEdges | PrimFadeEdges, PrimBadInterpolation},
      {{0, 0, 1, 1}, {0, 0, 1 << 28, 1}, 1, PrimLinear, PrimBadSize}, // the size would wrap round to a small one
      {{0, 0, INT_MAX, INT_MAX}, {0, 0, INT_MAX, INT_MAX}, 4, PrimLanczos, PrimBadSize},
  };
  for (const auto& [src, dst, channels, interpolation, status, size] : cases) {
    int got = untouched;
    EXPECT_EQ(PrimResizeShiftGetBufferSize(src.x, src.y, src.width, src.height, dst.x, dst.y, dst.width, dst.height,
                                           channels, interpolation, &got),
              status);
    EXPECT_EQ(got, size);
  }
  // The null pointer is reported first, though the place, the sizes, the channels and the
  // interpolation are wrong too.
  EXPECT_EQ(PrimResizeShiftGetBufferSize(-1, 0, 0, 0, 0, 0, 0, 0, 2, 3, nullptr), PrimNullPointer);
}

// ---- The check ------------------------------------------------------------------------------------------------------

void CheckRefusals() {
  // A case with two faults shows which comes first.
  const std::pair<Call, int> cases[] = {
      {{.srcHeight = 0, .srcRoi{0, 0, 1, 1}, .xFactor = 0}, PrimBadSize},
      {{.srcRoi{0, -1, 10, 10}}, PrimBadSize},
      {{.srcRoi{0, 1, 10, INT_MAX}}, PrimBadSize},
      {{.dstRoi{0, 0, 0, 10}}, PrimBadSize},
      {{.dstRoi{INT_MAX, 0, 1, 10}}, PrimBadSize},
      {{.xFactor = 0, .interpolation = 3}, PrimBadFactor},
      {{.yFactor = notANumber}, PrimBadFactor},
      {{.xFactor = 1e-300, .xShift = 0.5}, PrimBadFactor},
      {{.srcRoi{10, 0, 1, 1}, .interpolation = 9}, PrimBadInterpolation},
      {{.interpolation = PrimLinear | PrimBlendEdges | PrimFadeEdges}, PrimBadInterpolation},
      {{.srcRoi{10, 0, 1, 1}, .xFactor = 0.5, .interpolation = PrimSuperSampling}, PrimBadFactor},
      {{.yFactor = 0.5, .interpolation = PrimSuperSampling}, PrimBadFactor},
      {{.xFactor = 0.5, .yFactor = 1e-6, .yShift = 0.5, .interpolation = PrimSuperSampling}, PrimBadFactor},
      {{.srcRoi{10, 0, 1, 1}, .xShift = 50}, PrimOutsideSource},
      {{.srcRoi{0, 10, 1, 1}}, PrimOutsideSource},
      {{.xShift = 9.6}, PrimNothingToResize},
      {{.xFactor = 0.03, .xShift = 2.6}, PrimNothingToResize},
      {{.yFactor = 0.1, .yShift = 0.5, .interpolation = PrimLinear | PrimFadeEdges}, PrimNothingToResize},
      {{.yShift = -1e300}, PrimNothingToResize},
      {{.xShift = notANumber}, PrimNothingToResize},
      {{.xFactor = infinity}, PrimNothingToResize},
  };
  // All refused calls share one destination, which is compared once at the end.
  const Samples src(100, 1), blank(100, 7);
  Samples dst = blank;
  std::vector<uint8_t> buffer(10000);
  // With factor 1 and shift 9.6 the result starts beyond 9.5, the middle of the last of ten
  // columns, so nothing is left. With factor 0.03 and shift 2.6 it covers 2.6 to 2.9, which has no
  // pixel's middle in it.
  for (const auto& entry : cases)
    EXPECT_EQ(entry.first.Run(src.data(), dst.data(), 10, buffer.data()), entry.second) << "case " << &entry - cases;
  // The region becomes empty along with the width, so these calls also have a bad size, and the
  // null pointer must still win.
  const Call empty{.srcWidth = 0};
  EXPECT_EQ(empty.Run(nullptr, dst.data(), 10, buffer.data()), PrimNullPointer);
  EXPECT_EQ(empty.Run(src.data(), nullptr, 10, buffer.data()), PrimNullPointer);
  EXPECT_EQ(empty.Run(src.data(), dst.data(), 10, nullptr), PrimNullPointer);
  EXPECT_EQ(dst, blank);
}

// Each region is x, y, width, height. In the first case five columns shifted by 2.5 cover 2.5 to
// 7.5, and columns 2 and 7 count because their middles lie on the edges, which makes six. With
// PrimFadeEdges only the whole columns 3 to 6 are planned.
void CheckPlannedRegions() {
  const std::pair<Call, std::array<int, 4>> cases[] = {
      {{.srcWidth = 5, .srcHeight = 3, .xShift = 2.5, .yShift = 0.51}, {2, 1, 6, 3}},
      {{.srcWidth = 5, .srcHeight = 3, .xShift = 2.5, .interpolation = PrimLinear | PrimFadeEdges}, {3, 0, 4, 3}},
      {{.srcRoi{6, 4, 100, 2}, .dstRoi{0, 0, 99, 99}, .xFactor = 2, .yFactor = 3}, {12, 12, 8, 6}},
      {{.dstRoi{3, 2, 4, 30}, .xFactor = 2, .yShift = -1}, {3, 2, 4, 7}},
  };
  for (const auto& [call, region] : cases) {
    const ResizeShiftPlan plan = call.Plan();
    // The inner parentheses keep the commas of the braces from splitting the macro's arguments.
    EXPECT_EQ((std::array{plan.dstX, plan.dstY, plan.width, plan.height}), region);
  }
}

// The smaller side decides: Lanczos stays at 6 pixels and falls to cubic at 5, and a cubic stays
// at 4 and falls to linear at 3. With blended or faded edges the filter is kept even for one
// pixel, and the planned code no longer holds the edge flag.
void CheckSmallImagesGetShorterFilters() {
  const struct {
    int width, height, asked, planned;
  } cases[] = {{6, 6, PrimLanczos, PrimLanczos},
               {5, 10, PrimLanczos, PrimCubic},
               {10, 3, PrimLanczos, PrimLinear},
               {4, 4, PrimCubicBSpline, PrimCubicBSpline},
               {3, 10, PrimCubicB05C03, PrimLinear},
               {1, 1, PrimNearest, PrimNearest},
               {1, 1, PrimLanczos | PrimBlendEdges, PrimLanczos},
               {1, 1, PrimCubic | PrimFadeEdges, PrimCubic}};
  for (const auto& [width, height, asked, planned] : cases)
    EXPECT_EQ((Call{.srcWidth = width, .srcHeight = height, .interpolation = asked}.Plan().interpolation), planned);
}

// ---- Whole resizes --------------------------------------------------------------------------------------------------

// The regions are smaller than their images: taps reach beyond the source's, nothing is written beyond the
// destination's.
void CheckRegionsAgainstReference() {
  for (int interpolation : shiftInterpolations)
    for (double factor : {0.25, 0.7, 1.6}) {
      // Super sampling only shrinks; the check refuses it for larger factors.
      if (interpolation == PrimSuperSampling && factor > 1) continue;
      // The region's 100 rows go beyond the image's 30, so the image cuts it below. On the right
      // it ends at column 37 of 41, which leaves real pixels for the taps to reach.
      constexpr PrimRect roi{4, 3, 33, 100};
      constexpr int width = 41, height = 30;
      constexpr double xShift = -2.25, yShift = 1.15;
      resize::ShiftAxis columns = WholeAxis(roi.x + roi.width, factor, xShift),
                        rows = WholeAxis(height, factor, yShift);
      // Moves the start to the first pixel whose middle is not before the edge, and shortens the
      // count by as much so that the end stays. For columns at factor 1.6 the edge is 4 * 1.6 -
      // 2.25 = 4.15, so the first is 4.
      const auto startAt = [](resize::ShiftAxis& axis, double edge) {
        const int first = std::max(0, static_cast<int>(std::ceil(edge - 0.5)));
        axis.count -= first - std::exchange(axis.first, first);
      };
      startAt(columns, roi.x * factor + xShift);
      startAt(rows, roi.y * factor + yShift);
      // The axis was made with size 37 so that the result ends with the region. Only then does it
      // get the true width, because taps are limited by the image and not by the region.
      columns.size = width;
      // The call's destination region ends one row early to match, so the row below has to stay as
      // it was.
      --rows.count;
      ShiftTrial<int16_t> trial(interpolation, oneChannel, {columns, rows});
      // The destination's width of 1000 is more than the result needs, so the source region limits
      // the columns, while the destination region limits the rows.
      ASSERT_EQ(
          PrimResizeShift16sC1(trial.src.Data(), width, height, trial.src.Step(), roi.x, roi.y, roi.width, roi.height,
                               trial.dst.Data(), trial.dst.Step(), 0, 0, 1000, rows.first + rows.count, factor, factor,
                               xShift, yShift, interpolation, trial.Buffer()),
          PrimOk);
      ASSERT_TRUE(trial.Wrote(Pixels::All));
    }
}

// This is how the resampler calls it.
void CheckRowsOfAudio() {
  for (double rate : {48000 / 44100.0, 44100 / 48000.0, 6.0, 1 / 2.0, 1 / 3.0, 1 / 6.0})
    ForEachCount([rate](int from) {
      // An empty source would be refused, and the factor below would divide by zero.
      if (from == 0) return;
      // The count is cut down to a whole number but is at least 1, and the factor is then taken
      // from the two counts: 100 samples at 48000 / 44100 give 108 and a factor of 1.08, while 4
      // samples at 1 / 6 give 1 and 0.25.
      const int to = std::max(1, static_cast<int>(from * rate));
      const double factor = double(to) / from;
      // An axis holds source pixels per destination pixel, the inverse of the factor: 100 / 108 in
      // the example above.
      ShiftTrial<int16_t> trial(PrimLinear, oneChannel, {{0, to, from, 1 / factor, 0}, WholeAxis(1, 1)});
      ASSERT_EQ(PrimResizeShift16sC1(trial.src.Data(), from, 1, 2 * from, 0, 0, from, 1, trial.dst.Data(), 2 * to, 0, 0,
                                     to, 1, factor, 1, 0, 0, PrimLinear, trial.Buffer()),
                PrimOk);
      // A failed assertion returns from the lambda only, not from the whole check.
      ASSERT_TRUE(trial.Wrote(Pixels::All));
    });
}

void CheckKnownValues() {
  const auto row = [](int from, int to, double factor, int interpolation, double shift = 0) {
    // Super sampling does not take a factor of 1, so its single row is halved. The result then
    // covers 0 to 0.5, and row 0 still counts because its middle lies on the edge.
    const double yFactor = interpolation == PrimSuperSampling ? 0.5 : 1;
    return Call{from, 1, {0, 0, from, 1}, {0, 0, to, 1}, factor, yFactor, shift, 0, interpolation};
  };
  // Linear rounds halves up, so the mean of -1 and -2 becomes -1, but super sampling gives -2. At
  // factor 0.4 a super sampling cell has 2.5 source pixels: (10 + 20 + 30 / 2) / 2.5 = 18. Where a
  // shifted cell begins before the image, the edge pixel repeats.
  const struct {
    Call call;
    Samples src, result;
  } cases[] = {
      {row(4, 8, 2, PrimLinear), {10, 20, 30, 40}, {10, 13, 18, 23, 28, 33, 38, 40}},
      {row(6, 3, 0.5, PrimLinear), {1, 2, -1, -2, -32768, 32767}, {2, -1, 0}},
      {row(4, 2, 0.5, PrimNearest), {1, 2, 3, 4}, {1, 3}},
      {row(3, 4, 1, PrimNearest, 0.4999999999), {1, 2, 3}, {1, 2, 3, 3}}, // the last middle lies just past the image
      {row(6, 3, 0.5, PrimSuperSampling), {1, 2, -1, -2, -1, 1}, {2, -2, 0}},
      {row(4, 3, 0.5, PrimSuperSampling, 0.5), {10, 20, 30, 40}, {10, 25, 40}},
      {row(5, 2, 0.4, PrimSuperSampling), {10, 20, 30, 40, 50}, {18, 42}},
      {{5, 2, {0, 0, 5, 2}, {0, 0, 2, 1}, 0.4, 0.5, 0.2, 0, PrimSuperSampling},
       {10, 20, 30, 40, 50, 30, 40, 50, 60, 70},
       {24, 48}},
  };
  for (const auto& [call, src, result] : cases) EXPECT_EQ(call.Resize(src), result);

  Samples grid;
  for (int i = 0; i < 36; ++i) grid.push_back(static_cast<int16_t>(i / 6 * 1000 + i % 6 * 100));
  // A cell is 1.5 pixels wide and high. The first one averages columns 0 and 100 to 33.3 and rows
  // 0 and 1000 to 333.3, together 367 after rounding.
  EXPECT_EQ((Call{6, 6, {0, 0, 6, 6}, {0, 0, 4, 4}, 2 / 3.0, 2 / 3.0, 0, 0, PrimSuperSampling}.Resize(grid)),
            (Samples{367, 500, 667, 800, 1700, 1833, 2000, 2133, 3367, 3500, 3667, 3800, 4700, 4833, 5000, 5133}));
}

void CheckFlatImagesStayFlat() {
  // The two ends of the range are here because a result that goes over by one must be held there
  // and not wrap round.
  for (int16_t value : {-32768, -2, 32767}) {
    // A flat image comes out flat only if the weights of each pixel add up to one, also for the
    // filters with negative weights.
    for (int interpolation : shiftInterpolations)
      EXPECT_EQ((Call{.dstRoi{0, 0, 7, 9}, .xFactor = 0.7, .yFactor = 0.9, .interpolation = interpolation}.Resize(
                    Samples(100, value))),
                Samples(63, value))
          << "interpolation " << interpolation;
    // These sums have more than 32 bits, and rounding errors that add up beyond the range. The one pixel repeats for
    // its cell.
    for (double cell : {512.0, 1500.5}) {
      // The shift of 0.5 puts the tiny result's edge on the middle of pixel 0, so that this pixel
      // is still written. Its cell has 512 x 512 source pixels, and 262144 * 32767 is about twice
      // what 32 bits hold.
      const Call huge{1, 1, {0, 0, 1, 1}, {0, 0, 1, 1}, 1 / cell, 1 / cell, 0.5, 0.5, PrimSuperSampling};
      EXPECT_NEAR(huge.Resize({value})[0], value, 1) << cell;
    }
  }
}

// ---- Every sample type and layout -----------------------------------------------------------------------------------

template <class Sample>
int RunMain(ShiftTrial<Sample>& trial, const void* src, void* dst, Layout layout, PrimSampleType type, bool planar) {
  const auto &x = trial.columns, &y = trial.rows;
  // Source and destination are void pointers because they are pixels for packed images but arrays
  // of plane pointers for planar ones. The inverse of the two ratios is the factor of the area, by
  // which a sum over a cell becomes a mean.
  return PrimResizeShiftMain(src, x.size, y.size, trial.src.Step(), dst, trial.dst.Step(), x.first, y.first, x.count,
                             y.count, x.ratio, y.ratio, x.offset, y.offset, 1 / (x.ratio * y.ratio),
                             trial.interpolation, trial.Buffer(), layout.stride, layout.channels, type, planar);
}

// The code `type` is not derived from Sample, so the caller must give two that match, or the
// kernel would read the images as other samples than the reference does.
template <class Sample>
void CheckMainPass(PrimSampleType type) {
  for (int interpolation : shiftInterpolations)
    for (const ShiftGeometry& geometry : ShiftGeometries(interpolation))
      for (Layout layout : {oneChannel, threeChannels, threeOfFour, fourChannels}) {
        // A new trial for each combination keeps one kernel's output from hiding what the next one
        // fails to write. With threeOfFour the fourth sample of a pixel must stay unchanged.
        ShiftTrial<Sample> trial(interpolation, layout, geometry);
        ASSERT_EQ(RunMain(trial, trial.src.Data(), trial.dst.Data(), layout, type, false), PrimOk);
        ASSERT_TRUE(trial.Wrote(Pixels::All)) << "type " << type;
      }
}

void CheckPlanes() {
  for (int count : {3, 4}) {
    const ShiftTrial<uint16_t> first(PrimCubic, oneChannel, {WholeAxis(9, 1.5, 2.2), WholeAxis(7, 0.8, 1)});
    // The planes are copies with the same random images, so a mix-up of planes would go unseen
    // without the change in the loop below.
    std::vector<ShiftTrial<uint16_t>> planes(count, first);
    std::vector<void*> src, dst;
    // The number of pointers gathered so far is the plane's index, so one pixel becomes 0, 10000,
    // 20000 or 30000. It must be set before the push, which raises that number.
    for (auto& plane : planes) {
      *plane.src.Row(3, 4) = static_cast<uint16_t>(10000 * src.size());
      // These pointers lead into the trials, so `planes` must not grow or move until the call is
      // done.
      src.push_back(plane.src.Data());
      dst.push_back(plane.dst.Data());
    }
    ASSERT_EQ(RunMain(planes[0], src.data(), dst.data(), {count, count}, PrimSamples16u, true), PrimOk);
    for (const auto& plane : planes) EXPECT_TRUE(plane.Wrote(Pixels::All));
  }
}

void CheckUnknownCodesWriteNothing() {
  Samples src{1}, dst{7};
  uint8_t buffer[4000];
  // The first pair has an unknown interpolation and the second an unknown sample type. The main
  // pass answers PrimOk to both, so refusing such codes is up to the check before it.
  for (const auto& [interpolation, type] : {std::pair<int, int>{3, PrimSamples16s}, {PrimNearest, 4}})
    EXPECT_EQ(PrimResizeShiftMain(src.data(), 1, 1, 2, dst.data(), 2, 0, 0, 1, 1, 1, 1, 0, 0, 0, interpolation, buffer,
                                  1, 1, type, false),
              PrimOk);
  EXPECT_EQ(dst[0], 7);
}

// Returns what the float resizes of one interpolation write, in all layouts, as one number.
uint32_t Fingerprint(int interpolation) {
  // The source is large enough for four samples a pixel; layouts with fewer read only its front
  // part.
  constexpr int width = 37, height = 12;
  std::vector<float> src(4 * width * height);
  // Values run from -70 to 74 in sevenths, most of which a float cannot hold exactly, so that
  // roundings matter.
  for (std::size_t i = 0; i < src.size(); ++i) src[i] = static_cast<float>(i * i % 1009) / 7 - 70;
  std::vector<uint8_t> buffer(100'000);
  uint32_t print = 0;
  for (double factor : {interpolation == PrimSuperSampling ? 0.2 : 2.3, 0.7})
    for (Layout layout : {oneChannel, threeChannels, fourChannels}) {
      const resize::ShiftAxis x = WholeAxis(width, factor), y = WholeAxis(height, factor);
      // In these three layouts the stride equals the channels, so there are no skipped samples
      // among those that are hashed.
      std::vector<float> dst(x.count * y.count * layout.stride);
      PrimResizeShiftMain(src.data(), width, height, 4 * width * layout.stride, dst.data(), 4 * x.count * layout.stride,
                          0, 0, x.count, y.count, x.ratio, y.ratio, 0, 0, factor * factor, interpolation, buffer.data(),
                          layout.stride, layout.channels, PrimSamples32f, false);
      // The bits are hashed and not the values, so 0 and -0 differ. Each step multiplies what came
      // before, so the order counts: a change to the factors, the layouts or the source changes
      // the expected numbers below.
      for (float value : dst) print = print * 1000003 + std::bit_cast<uint32_t>(value);
    }
  return print;
}

// The reference leaves the last bits open, and they are promised too. A compiler that reorders, fuses or drops a
// rounding shows here, as does a change to an order of additions.
void CheckLastBits() {
  // All levels but the generic one share a number, so they have to agree to the last bit. Super
  // sampling has the same number in both columns and so must not differ at all.
  const struct {
    int interpolation;
    uint32_t generic, vector;
  } cases[] = {{PrimLinear, 0x8c49aa3b, 0xb626b122},       {PrimCubic, 0x9c5be1f0, 0xff9e2d06},
               {PrimCubicBSpline, 0xd548c6e2, 0xf1ceddfc}, {PrimCubicCatmullRom, 0xf81a4f2a, 0x3df4b78d},
               {PrimCubicB05C03, 0xe9e7236a, 0x44316889},  {PrimLanczos, 0x3eca7962, 0xed208bdf},
               {PrimSuperSampling, 0x7d2f4673, 0x7d2f4673}};
  for (const auto& [interpolation, generic, vector] : cases)
    EXPECT_EQ(Fingerprint(interpolation), IsGeneric() ? generic : vector) << "interpolation " << interpolation;
}

// ---- The rim --------------------------------------------------------------------------------------------------------

// The result covers columns 2.5 to 7.5 and rows 1.25 to 3.75.
void CheckRimAroundResult() {
  // Columns 2 and 7 are half covered and rows 1 and 3 by three quarters. Fading scales by the
  // cover, so a corner is 1000 * 0.5 * 0.75 = 375.
  Call call{1, 1, {0, 0, 1, 1}, {0, 0, 9, 4}, 5, 2.5, 2.5, 1.25, PrimLanczos | PrimFadeEdges};
  EXPECT_EQ(call.Resize({1000}, 100), (Samples{100, 100, 100, 100,  100,  100,  100,  100, 100, //
                                               100, 100, 375, 750,  750,  750,  750,  375, 100, //
                                               100, 100, 500, 1000, 1000, 1000, 1000, 500, 100, //
                                               100, 100, 375, 750,  750,  750,  750,  375, 100}));
  // Where the destination's region cuts the result, there is no rim.
  call.dstRoi = {0, 2, 5, 2};
  call.interpolation = PrimCubic | PrimBlendEdges;
  // Blending mixes with the background of 100: 100 + 900 * 0.5 = 550 at the left, 775 below, and
  // 437.5, rounded to 438, in the corner. Column 4 is whole, since the region and not the result
  // ends there.
  EXPECT_EQ(call.Resize({1000}, 100), (Samples{100, 100, 100, 100,  100,  //
                                               100, 100, 100, 100,  100,  //
                                               100, 100, 550, 1000, 1000, //
                                               100, 100, 438, 775,  775}));
  // 100 x 0.28 is a hair more than 28.
  const Call hair{100, 1, {0, 0, 100, 1}, {0, 0, 29, 1}, 0.28, 1, 0, 0, PrimNearest | PrimFadeEdges};
  // The last sample is column 28, which the result covers only by a rounding error. Taken for a
  // rim, it would fade to about 0 instead of keeping its 9.
  EXPECT_EQ(hair.Resize(Samples(100, 5), 9).back(), 9);
}

// `outer` is what the rim pixel holds before the call, `inner` is the whole pixel next to it, and
// the last two are what the rim becomes at the generic level and at the others.
struct RimCase {
  int16_t outer, inner;
  double edge;
  int16_t generic, vector;
};

PrimCheck Rims(const PrimShiftRim& fill, std::vector<RimCase> cases) {
  // The cases are copied because the parameter is gone when the check runs. The reference is to
  // the primitive itself, which outlives this function.
  return {&fill, [&fill, cases] {
            for (const auto& [outer, inner, edge, generic, vector] : cases) {
              // The column has two whole pixels, with the rim above them.
              Samples column{outer, inner, 0};
              // The far edge is a whole number, so there is no rim below, and the two samples from
              // `inner` on must come back unchanged.
              fill(&column[1], 2, 1, 2, 0, 1, edge, std::ceil(edge) + 2);
              EXPECT_EQ(column, (Samples{IsGeneric() ? generic : vector, inner, 0})) << "edge " << edge;
            }
          }};
}

const PrimChecks arguments{"ShiftArguments",
                           {{&PrimResizeShiftGetBufferSize, CheckQuery},
                            {&PrimResizeShift16sC1, CheckRefusals},
                            {&PrimResizeShiftCheck, CheckPlannedRegions},
                            {&PrimResizeShiftCheck, CheckSmallImagesGetShorterFilters}}};

// CheckRowsOfAudio is listed under the linear columns, though it calls the entry: its single rows
// with a vertical factor of 1 leave only the columns to resample.
const PrimChecks entry{"ShiftEntry",
                       {{&PrimResizeShift16sC1, CheckRegionsAgainstReference},
                        {&PrimResizeShiftLinearColumns, CheckRowsOfAudio},
                        {&PrimResizeShift16sC1, CheckKnownValues},
                        {&PrimResizeShift16sC1, CheckFlatImagesStayFlat}}};

const PrimChecks mainPass{"ShiftTypesAndLayouts",
                          {{&PrimResizeShiftMain, [] { CheckMainPass<uint8_t>(PrimSamples8u); }},
                           {&PrimResizeShiftMain, [] { CheckMainPass<uint16_t>(PrimSamples16u); }},
                           {&PrimResizeShiftMain, [] { CheckMainPass<int16_t>(PrimSamples16s); }},
                           {&PrimResizeShiftMain, [] { CheckMainPass<float>(PrimSamples32f); }},
                           {&PrimResizeShiftMain, CheckLastBits},
                           {&PrimResizeShiftMain, CheckPlanes},
                           {&PrimResizeShiftMain, CheckUnknownCodesWriteNothing}}};

// The cover is the distance from the edge up to the next whole number: 3.25 gives 0.75, and 100 *
// 0.25 + 200 * 0.75 = 175. At 4.22 the blend is 60.5, a tie that the levels round differently. An
// edge at exactly 3 has no rim, so the 9 stays.
const PrimChecks rims{
    "ShiftRims",
    {{&PrimResizeShift16sC1, CheckRimAroundResult},
     Rims(PrimResizeShiftEdgeBlend, {{100, 200, 3.25, 175, 175}, {-32768, 32767, 0.5, -1, -1}, {2, 77, 4.22, 61, 60}}),
     Rims(PrimResizeShiftEdgeScale,
          {{9, 5, 0.5, 3, 3}, {9, -2, 3.25, -2, -2}, {9, 200, 3, 9, 9}, {9, 90, 4.35, 59, 58}})}};

} // namespace
} // namespace orva::test

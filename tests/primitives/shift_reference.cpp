/*
 * Computes what a shifted resize should give, straight from the definition of each filter, and
 * compares a kernel's output with it. An axis and a destination index become a list of taps, each
 * a source line with its weight; the taps across and down are then combined over the source, with
 * lines outside the image read from its edge. Integer linear interpolation is instead followed
 * step by step in fixed point. The comparison also requires that samples outside the tested pixels
 * have kept the values they had when the trial was built.
 */
#include "tests/primitives/shift_reference.h"

#include <numbers>

namespace orva::test {

using resize::ShiftAxis;

namespace {

// The weight 1 in fixed point, 2 to the power 14.
constexpr int linearUnit = 16384;

// Takes a distance from 0 to 2 and does not check it; the four taps never lie further away. For b
// = 1 and c = 0 it gives 4/6 at 0, and 1/6 at 1 from either formula.
double TwoParameterCubic(double b, double c, double x) {
  if (x < 1) return ((12 - 9 * b - 6 * c) * x * x * x + (-18 + 12 * b + 6 * c) * x * x + (6 - 2 * b)) / 6;
  return ((-b - 6 * c) * x * x * x + (6 * b + 30 * c) * x * x + (-12 * b - 48 * c) * x + (8 * b + 24 * c)) / 6;
}

// The kernel is known every hundredth of a pixel, and straight in between.
double Lanczos(double x) {
  // At 0 the quotient would be 0 / 0, so its limit is given instead.
  const auto sinc = [](double t) { return t == 0 ? 1 : std::sin(std::numbers::pi * t) / (std::numbers::pi * t); };
  // In hundredths, x is a hundredth of the argument and x / 3 a three-hundredth, the two factors
  // of a Lanczos kernel with three lobes.
  const auto sample = [&](double hundredths) { return sinc(hundredths / 100) * sinc(hundredths / 300); };
  // A distance of 0.256 lies 0.6 of the way from 0.25 to 0.26.
  const double below = std::floor(100 * x);
  return std::lerp(sample(below), sample(below + 1), 100 * x - below);
}

// x is a distance and must not be negative. Whatever is not listed is taken as Lanczos.
double Kernel(int interpolation, double x) {
  switch (interpolation) {
    case PrimLinear:
      return 1 - x;
    case PrimCubic:
      // The cubic through four neighboring pixels. Halfway between two of them the weights are
      // -0.0625, 0.5625, 0.5625 and -0.0625.
      return x < 1 ? (x + 1) * (x - 1) * (x - 2) / 2 : -(x - 1) * (x - 2) * (x - 3) / 6;
    case PrimCubicBSpline:
      return TwoParameterCubic(1, 0, x);
    case PrimCubicCatmullRom:
      return TwoParameterCubic(0, 0.5, x);
    case PrimCubicB05C03:
      return TwoParameterCubic(0.5, 0.3, x);
    default:
      return Lanczos(x);
  }
}

std::vector<Tap> AreaTaps(double begin, double end) {
  std::vector<Tap> taps;
  for (int line = static_cast<int>(std::floor(begin)); line < end; ++line)
    taps.push_back({line, (std::min(end, line + 1.0) - std::max<double>(begin, line)) / (end - begin)});
  return taps;
}

// A position more than a pixel outside the image keeps its fraction and moves up to the edge.
std::vector<Tap> FilterTaps(int interpolation, double position, int size) {
  // The number of taps on each side of the position, so two, four or six in all.
  const int reach = interpolation == PrimLinear ? 1 : interpolation == PrimLanczos ? 3 : 2;
  const double fraction = position - std::floor(position);
  // For -3.25 the fraction is 0.75 and the center -1, so cubic taps run from -2 to 1 and still
  // reach pixel 1.
  const int center = std::clamp(static_cast<int>(std::floor(position)), -1, size - 1);
  std::vector<Tap> taps;
  double sum = 0;
  for (int offset = 1 - reach; offset <= reach; ++offset) {
    taps.push_back({center + offset, Kernel(interpolation, std::abs(offset - fraction))});
    sum += taps.back().weight;
  }
  // Lanczos weights do not quite add up to 1, and without this a flat image would change its
  // brightness.
  if (interpolation == PrimLanczos)
    for (Tap& tap : taps) tap.weight /= sum;
  return taps;
}

// Taps are in ascending order, so the first and last are enough.
bool LeavesImage(const std::vector<Tap>& taps, int size) { return taps.front().line < 0 || taps.back().line >= size; }

// A failed call is reported but does not stop the trial, as an assertion that returns cannot be
// used in a function with a result.
int BufferBytes(int interpolation, int channels, const ShiftGeometry& geometry) {
  int bytes = 0;
  EXPECT_EQ(PrimResizeShiftGetBufferSize(0, 0, geometry.columns.size, geometry.rows.size, 0, 0, geometry.columns.count,
                                         geometry.rows.count, channels, interpolation, &bytes),
            PrimOk);
  return bytes;
}

} // namespace

ShiftAxis WholeAxis(int size, double factor, double shift) {
  // Keeps the destination pixels whose centers fall on the scaled image, and none before 0. For
  // size 21, factor 0.7 and shift 1.3 the image covers 1.3 to 16, so first is 1 and end is 16. The
  // 1e-10 keeps a center that rounding puts just outside.
  const int first = std::max(0, static_cast<int>(std::ceil(shift - 0.5)));
  const int end = static_cast<int>(std::floor(size * factor + shift + 0.5 + 1e-10));
  return {first, end - first, size, 1 / factor, -shift / factor};
}

std::vector<ShiftGeometry> ShiftGeometries(int interpolation) {
  // Super-sampling only shrinks, so all factors are below 1.
  if (interpolation == PrimSuperSampling)
    return {{WholeAxis(1, 0.5), WholeAxis(1, 0.75)},
            {WholeAxis(23, 0.4), WholeAxis(9, 0.5)},
            {WholeAxis(21, 0.7, 1.3), WholeAxis(17, 0.3, 0.45)},
            {WholeAxis(30, 1 / 3.f), WholeAxis(15, 1 / 3.f)},           // just short of a whole ratio
            {WholeAxis(20, 0.789, 3e-9), WholeAxis(9, 0.4, 0.4)},       // starts next to and on a pixel boundary
            {WholeAxis(18, 0.1111111111), WholeAxis(34, 0.1111111111)}, // just above a whole ratio
            {WholeAxis(2, 0.05, 0.45), WholeAxis(1, 0.1, 0.45)},        // one cell, much larger than the image
            {WholeAxis(1300, 0.013), WholeAxis(3, 0.6)},
            {WholeAxis(38, 0.5), WholeAxis(6, 0.5)},
            {WholeAxis(1411, 0.2), WholeAxis(7, 1 / 3.0)},
            {WholeAxis(700, 0.77, 0.3), WholeAxis(2, 0.5)},
            {WholeAxis(36, 0.125), WholeAxis(8, 0.25)},
            {WholeAxis(12, 0.25, 0.5), WholeAxis(9, 0.25, 0.25)}}; // whole blocks over all four edges
  // Two of these have the smallest interiors: 4 by 4 pixels for four taps, and 6 by 6 for six,
  // where just one column is interior.
  return {{WholeAxis(1, 1), WholeAxis(1, 1)},
          {WholeAxis(1, 3), WholeAxis(9, 1.5)},
          {WholeAxis(2, 2.5), WholeAxis(3, 2, 0.3)},
          {WholeAxis(45, 48000 / 44100.0), WholeAxis(1, 1)},
          {WholeAxis(4, 2), WholeAxis(4, 1)},
          {WholeAxis(6, 1), WholeAxis(6, 2)},
          {WholeAxis(19, 1, 0.25), WholeAxis(8, 1, -0.6)},
          {WholeAxis(13, 3.3, 2.7), WholeAxis(9, 1.7, 1.2)},
          {WholeAxis(44, 0.5), WholeAxis(21, 1 / 3.0)}, // whole steps: all weights alike
          {WholeAxis(47, 0.8, -3.1), WholeAxis(13, 0.6)},
          {WholeAxis(70, 0.13, 0.45), WholeAxis(50, 0.12, 0.48)}}; // far outside, and steps longer than any window
}

// i counts from the first destination pixel of the axis. Areas map both ends of a pixel to the
// source, the other filters its center.
std::vector<Tap> TapsOf(int interpolation, const ShiftAxis& axis, int i) {
  const double line = axis.first + i;
  if (interpolation == PrimSuperSampling)
    return AreaTaps(line * axis.ratio + axis.offset, (line + 1) * axis.ratio + axis.offset);
  if (interpolation == PrimNearest) return {{static_cast<int>((line + 0.5) * axis.ratio + axis.offset - 1e-10), 1}};
  return FilterTaps(interpolation, ((line + 0.5) * axis.ratio - 0.5) + axis.offset, axis.size);
}

// The rasters are sized from the layout and axes, and untouched copies dst, so those members must
// be initialized first. The destination includes the pixels before first, where stray writes would
// show. The extra byte keeps the buffer from being empty.
template <class Sample>
ShiftTrial<Sample>::ShiftTrial(int interpolation, Layout layout, const ShiftGeometry& geometry)
    : interpolation(interpolation),
      layout(layout),
      columns(geometry.columns),
      rows(geometry.rows),
      src(columns.size * layout.stride, rows.size),
      dst((columns.first + columns.count) * layout.stride, rows.first + rows.count),
      untouched(dst),
      buffer(1 + BufferBytes(interpolation, layout.channels, geometry)) {}

template <class Sample>
resize::ShiftImages<Sample> ShiftTrial<Sample>::Images() {
  // Kernels count from the first pixel to be written, not from the start of the raster.
  Sample* first = dst.Row(rows.first, columns.first * layout.stride);
  return {src.Data(), first, src.Step(), dst.Step(), layout.stride, layout.channels};
}

// Repeats the edge pixels outward without end.
template <class Sample>
double ShiftTrial<Sample>::Source(int x, int y, int channel) const {
  return *src.Row(std::clamp(y, 0, rows.size - 1), std::clamp(x, 0, columns.size - 1) * layout.stride + channel);
}

// The result is clamped, as negative weights can overshoot the range, but not rounded; Wrote
// allows for that.
template <class Sample>
double ShiftTrial<Sample>::Exact(const std::vector<Tap>& across, const std::vector<Tap>& down, int channel) const {
  double sum = 0;
  for (const Tap& y : down)
    for (const Tap& x : across) sum += y.weight * x.weight * Source(x.line, y.line, channel);
  return std::clamp<double>(sum, std::numeric_limits<Sample>::lowest(), std::numeric_limits<Sample>::max());
}

// Linear interpolation of integers has weights of 14 bits and rounds after each direction; interior bytes keep 6 more
// bits in between.
template <class Sample>
double ShiftTrial<Sample>::InFixedPoint(const std::vector<Tap>& across, const std::vector<Tap>& down, int channel,
                                        bool border) const {
  // The weight is cut to 14 bits, not rounded: 0.3 becomes 4915 / 16384. The 1e-7 saves a weight
  // that falls just short of a step. Halves round up.
  const auto mix = [](double first, double second, const std::vector<Tap>& taps) {
    return std::floor(std::lerp(first, second, std::floor(taps[1].weight * linearUnit + 1e-7) / linearUnit) + 0.5);
  };
  // Between 10 and 11 at weight 0.3, an interior byte keeps 659 / 64, about 10.3, for the second
  // direction, where a border byte keeps 10.
  const double finer = sizeof(Sample) == 1 && !border ? 64 : 1;
  const auto row = [&](int y) {
    return mix(Source(across[0].line, y, channel) * finer, Source(across[1].line, y, channel) * finer, across) / finer;
  };
  return mix(row(down[0].line), row(down[1].line), down);
}

template <class Sample>
testing::AssertionResult ShiftTrial<Sample>::Wrote(Pixels pixels) const {
  constexpr bool isInteger = std::is_integral_v<Sample>;
  // This allows for rounding to a whole number, and for what single precision loses on samples of this size.
  constexpr double allowed = isInteger ? 0.5 + 2e-6 * std::numeric_limits<Sample>::max() : 2e-3;
  // Tested pixels are copied into this raster from the result as they are checked, so the final
  // comparison finds only changes elsewhere.
  Raster<Sample> expected = untouched;
  for (int x = 0; x < columns.count; ++x) {
    const std::vector<Tap> across = TapsOf(interpolation, columns, x);
    for (int y = 0; y < rows.count; ++y) {
      const std::vector<Tap> down = TapsOf(interpolation, rows, y);
      const bool border = LeavesImage(across, columns.size) || LeavesImage(down, rows.size);
      // Skips the kind that was not asked for; with Pixels::All nothing is skipped.
      if (pixels == (border ? Pixels::Interior : Pixels::Border)) continue;
      for (int c = 0; c < layout.channels; ++c) {
        const int line = rows.first + y, sample = (columns.first + x) * layout.stride + c;
        const double got = *expected.Row(line, sample) = *dst.Row(line, sample);
        const double want =
            isInteger && interpolation == PrimLinear ? InFixedPoint(across, down, c, border) : Exact(across, down, c);
        // Written as a negation so that a NaN fails too.
        if (!(std::abs(got - want) <= allowed))
          return testing::AssertionFailure()
                 << "interpolation " << interpolation << ", " << layout.channels << " of " << layout.stride
                 << " channels, source " << columns.size << " x " << rows.size << ": pixel " << x << ", " << y << " is "
                 << got << " instead of " << want;
      }
    }
  }
  return Same(dst, expected);
}

// The member functions are defined in this file, so each sample type used elsewhere has to be
// instantiated here.
template class ShiftTrial<uint8_t>;
template class ShiftTrial<uint16_t>;
template class ShiftTrial<int16_t>;
template class ShiftTrial<float>;

} // namespace orva::test

// Color is mapped once for each block of two by two pixels, as NV12 and YV12 have it; the detail inside a block follows
// the curve of gray.
#include "companions/color_fix/color_fix.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <vector>

namespace orva {
namespace {

constexpr int Black = 16, White = 235, Colorless = 128;
constexpr double LumaRange = 219, ChromaRange = 224;
constexpr double DiffuseWhite = 203, Peak = 1000; // candela per square metre
constexpr int SignalSteps = 1024, LightSteps = 65536, Fraction = 12;

constexpr int Fixed(double factor) { return int(factor * (1 << Fraction) + (factor < 0 ? -0.5 : 0.5)); }
constexpr int Whole(int fixed) { return (fixed + Fixed(0.5)) >> Fraction; }

// These convert a signal of 0..1 to candela per square metre.
double LuminanceOfPq(double signal) {
  constexpr double m1 = 0.1593017578125, m2 = 78.84375, c1 = 0.8359375, c2 = 18.8515625, c3 = 18.6875;
  const double power = std::pow(signal, 1 / m2);
  return 10000 * std::pow(std::max(power - c1, 0.0) / (c2 - c3 * power), 1 / m1);
}

// A display of 1000 cd/m² shows the light of the scene with a gamma of 1.2.
double LuminanceOfHlg(double signal) {
  constexpr double a = 0.17883277, b = 0.28466892, c = 0.55991073;
  const double scene = signal <= 0.5 ? signal * signal / 3 : (std::exp((signal - c) / a) + b) / 12;
  return 1000 * std::pow(scene, 1.2);
}

// Reinhard's curve leaves the dark as it is, and bends the highlights so that the peak becomes white.
double CompressHighlights(double luminance) {
  constexpr double PeakLight = Peak / DiffuseWhite;
  const double light = luminance / DiffuseWhite;
  return light * (1 + light / (PeakLight * PeakLight)) / (1 + light);
}

struct Yuv {
  int y, u, v;
};

class ToneMap {
 public:
  explicit ToneMap(HdrCurve curve) {
    constexpr double DisplayGamma = 2.4;
    const auto luminance = curve == HdrCurve::Pq ? LuminanceOfPq : LuminanceOfHlg;
    for (int i = 0; i < SignalSteps; ++i)
      lightOf[i] = uint16_t(std::lround(std::min(luminance(i / (SignalSteps - 1.0)) / Peak, 1.0) * (LightSteps - 1)));
    for (int i = 0; i < LightSteps; ++i)
      signalOf[i] =
          uint8_t(std::lround(std::pow(CompressHighlights(i * Peak / (LightSteps - 1)), 1 / DisplayGamma) * 255));
  }

  Yuv Map(Yuv hdr) const {
    constexpr double Luma = (SignalSteps - 1) / LumaRange, Chroma = (SignalSteps - 1) / ChromaRange;
    const int y = (hdr.y - Black) * Fixed(Luma), u = hdr.u - Colorless, v = hdr.v - Colorless;
    const int wideRed = Light(y + v * Fixed(1.4746 * Chroma));
    const int wideGreen = Light(y - u * Fixed(0.16455 * Chroma) - v * Fixed(0.57135 * Chroma));
    const int wideBlue = Light(y + u * Fixed(1.8814 * Chroma));
    // This goes from the primaries of BT.2020 to those of BT.709, and is written so that gray stays exactly gray.
    const int redExcess = wideRed - wideGreen, blueExcess = wideBlue - wideGreen;
    const int red = Signal(wideGreen + Whole(redExcess * Fixed(1.6605) + blueExcess * Fixed(-0.0728)));
    const int green = Signal(wideGreen + Whole(redExcess * Fixed(-0.1246) + blueExcess * Fixed(-0.0083)));
    const int blue = Signal(wideGreen + Whole(redExcess * Fixed(-0.0182) + blueExcess * Fixed(1.1187)));
    const int luma = green + Whole((red - green) * Fixed(0.2126) + (blue - green) * Fixed(0.0722));
    return {Black + Whole(luma * Fixed(LumaRange / 255)),
            Colorless + Whole((blue - luma) * Fixed(ChromaRange / 255 / 1.8556)),
            Colorless + Whole((red - luma) * Fixed(ChromaRange / 255 / 1.5748))};
  }

 private:
  int Light(int fixedSignal) const { return lightOf[std::clamp(Whole(fixedSignal), 0, SignalSteps - 1)]; }
  int Signal(int light) const { return signalOf[std::clamp(light, 0, LightSteps - 1)]; }

  std::array<uint16_t, SignalSteps> lightOf;
  std::array<uint8_t, LightSteps> signalOf;
};

// The table has the result for every color at every eighth luma. It is made with the first frame and takes 6 MB, of
// which a frame touches a small part. A look-up takes less than half the time of working a block out.
class ToneTable {
 public:
  explicit ToneTable(HdrCurve curve) : entries(256 * 256 * Levels) {
    const ToneMap map(curve);
    for (int y = 0; y < 256; ++y) gray[y] = uint8_t(map.Map({y, Colorless, Colorless}).y);
    for (int y = INT8_MIN; y <= 255 + INT8_MAX; ++y) limited[y - INT8_MIN] = uint8_t(std::clamp(y, Black, White));
    auto entry = entries.begin();
    for (int color = 0; color < 256 * 256; ++color)
      for (int level = 0; level < Levels; ++level) {
        const int y = std::min(level * LevelStep, 255);
        const Yuv sdr = map.Map({y, color / 256, color % 256});
        *entry++ = {int8_t(std::clamp(sdr.y - gray[y], INT8_MIN, INT8_MAX)), uint8_t(sdr.u), uint8_t(sdr.v)};
      }
  }

  // The luma of the result is how much brighter the color is than the gray of that luma.
  Yuv LookUp(unsigned y, unsigned u, unsigned v) const {
    const Entry* low = &entries[(u * 256 + v) * Levels + y / LevelStep];
    const int share = int(y % LevelStep);
    const auto between = [share](int a, int b) { return a + (((b - a) * share + LevelStep / 2) >> LevelBits); };
    return {between(low[0].aboveGray, low[1].aboveGray), between(low[0].u, low[1].u), between(low[0].v, low[1].v)};
  }
  uint8_t Gray(unsigned y) const { return gray[y]; }
  // Returns the sums of each gray and this difference, within the range of luma.
  const uint8_t* GraysPlus(int difference) const { return &limited[difference - INT8_MIN]; }

 private:
  static constexpr int LevelBits = 3, LevelStep = 1 << LevelBits, Levels = 256 / LevelStep + 1;
  struct Entry {
    int8_t aboveGray;
    uint8_t u, v;
  };
  std::vector<Entry> entries;
  std::array<uint8_t, 256> gray;
  std::array<uint8_t, 512> limited; // A table takes less time than two comparisons.
};

const ToneTable& TableOf(HdrCurve curve) {
  // Capture threads may outlive static destruction.
  if (curve == HdrCurve::Hlg) {
    static const ToneTable& hlg = *new ToneTable(HdrCurve::Hlg);
    return hlg;
  }
  static const ToneTable& pq = *new ToneTable(HdrCurve::Pq);
  return pq;
}

// The two samples of a color are in planes of their own, or take turns in one.
template <size_t chromaStep>
void MapRowPair(const ToneTable& table, size_t width, const uint8_t* y, size_t yStride, const uint8_t* u,
                const uint8_t* v, uint8_t* toY, size_t toYStride, uint8_t* toU, uint8_t* toV) {
  for (size_t x = 0, color = 0; x < width; x += 2, color += chromaStep) {
    const unsigned block[] = {y[x], y[x + 1], y[x + yStride], y[x + yStride + 1]};
    const Yuv sdr = table.LookUp((block[0] + block[1] + block[2] + block[3] + 2) / 4, u[color], v[color]);
    const uint8_t* const luma = table.GraysPlus(sdr.y);
    toY[x] = luma[table.Gray(block[0])], toY[x + 1] = luma[table.Gray(block[1])];
    toY[x + toYStride] = luma[table.Gray(block[2])], toY[x + toYStride + 1] = luma[table.Gray(block[3])];
    toU[color] = uint8_t(sdr.u), toV[color] = uint8_t(sdr.v);
  }
}

} // namespace

int qvmf_ccvt_nv12_hdr2sdr(uint32_t width, uint32_t height, const uint8_t* y, const uint8_t* uv, uint32_t yStride,
                           uint32_t uvStride, uint8_t* toY, uint8_t* toUv, uint32_t toYStride, uint32_t toUvStride) {
  if (!y || !uv || !toY || !toUv || width % 2 || height % 2) return 0;
  const ToneTable& table = TableOf(HdrCurve::Pq);
  for (size_t row = 0; row < height; row += 2) {
    const uint8_t* const color = uv + row / 2 * uvStride;
    uint8_t* const toColor = toUv + row / 2 * toUvStride;
    MapRowPair<2>(table, width, y + row * yStride, yStride, color, color + 1, toY + row * toYStride, toYStride, toColor,
                  toColor + 1);
  }
  return 1;
}

void MapHdrToSdr(const FrameView& frame, HdrCurve curve) {
  const ToneTable& table = TableOf(curve);
  const BytePlane luma = PlaneOf(frame, 0), u = PlaneOf(frame, 1), v = PlaneOf(frame, 2);
  for (int row = 0; row < u.rows; ++row) {
    uint8_t* const y = luma.Row(2 * row);
    MapRowPair<1>(table, frame.width, y, size_t(luma.stride), u.Row(row), v.Row(row), y, size_t(luma.stride),
                  u.Row(row), v.Row(row));
  }
}

} // namespace orva

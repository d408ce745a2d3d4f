/*
 * Paints test pictures in raw color spaces, reads such frames back as RGB, and makes and measures
 * tones. SamplesOf says for each color space where the components lie, and both painting and
 * reading go by it, so they agree on the layout. A numbered frame carries 16 bits as black and
 * white blocks in its top quarter, above three colored bars; ReadNumber and HasBars look for these
 * in an RGB picture, also after it was encoded and scaled. Tone and AmplitudeAt are the matching
 * pair for sound.
 */
#include "tests/support/patterns.h"

#include "engine/api/color_space.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstring>
#include <numbers>
#include <stdexcept>

namespace orva::test {
namespace {

constexpr int NumberBits = 16;

// A component says where its samples lie in a frame.
struct Component {
  size_t offset;
  // A step of 0 marks a component that the format lacks, as in Y800: painting skips it and reading
  // takes 128, which is neutral chroma.
  size_t pixelStep, stride; // bytes
  int shiftX = 0, shiftY = 0;
};

struct Layout {
  Component components[3]; // R, G, B or Y, Cb, Cr; the 16-bit layouts get the high byte of each sample
  bool isRgb = false;
  int alphaOffset = -1;
  bool isHd = false;
};

Layout SamplesOf(uint32_t colorSpace, size_t w, size_t h) {
  const size_t area = w * h;
  switch (colorSpace) {
    case color::Rgb24:
      return {{{0, 3, w * 3}, {1, 3, w * 3}, {2, 3, w * 3}}, true};
    case color::Bgr24:
      return {{{2, 3, w * 3}, {1, 3, w * 3}, {0, 3, w * 3}}, true};
    case color::Rgba32:
      return {{{0, 4, w * 4}, {1, 4, w * 4}, {2, 4, w * 4}}, true, 3};
    case color::Bgra32:
      return {{{2, 4, w * 4}, {1, 4, w * 4}, {0, 4, w * 4}}, true, 3};
    case color::Yuy2:
      return {{{0, 2, w * 2}, {1, 4, w * 2, 1}, {3, 4, w * 2, 1}}};
    case color::Uyvy:
      return {{{1, 2, w * 2}, {0, 4, w * 2, 1}, {2, 4, w * 2, 1}}};
    case color::I420:
      // At 128x96 the area is 12288, so Cb starts at 12288 and Cr at 12288 * 5 / 4 = 15360, with
      // 64 bytes a row. Width and height must be even.
      return {{{0, 1, w}, {area, 1, w / 2, 1, 1}, {area * 5 / 4, 1, w / 2, 1, 1}}};
    case color::Yv12:
      return {{{0, 1, w}, {area * 5 / 4, 1, w / 2, 1, 1}, {area, 1, w / 2, 1, 1}}};
    case color::Nv12:
      return {{{0, 1, w}, {area, 2, w, 1, 1}, {area + 1, 2, w, 1, 1}}};
    case color::Yv24:
      return {{{0, 1, w}, {area * 2, 1, w}, {area, 1, w}}};
    case color::Y800:
      return {{{0, 1, w}, {}, {}}};
    case color::P010:
      // Samples are little-endian, so the high byte is the second one. Cb and Cr alternate, two
      // bytes each, hence the step of 4. At 128x96 their high bytes start at 24577 and 24579; low
      // bytes stay 0.
      return {{{1, 2, w * 2}, {area * 2 + 1, 4, w * 2, 1, 1}, {area * 2 + 3, 4, w * 2, 1, 1}}};
    case color::P210:
      return {{{1, 2, w * 2}, {area * 2 + 1, 4, w * 2, 1}, {area * 2 + 3, 4, w * 2, 1}}};
    case color::Y416:
      return {{{3, 8, w * 8}, {1, 8, w * 8}, {5, 8, w * 8}}, false, 7};
  }
  // An unknown color space ends here, before a frame is allocated or painted.
  throw std::invalid_argument("not a raw color space");
}

Layout LayoutOf(uint32_t colorSpace, int width, int height) {
  Layout layout = SamplesOf(colorSpace, width, height);
  layout.isHd = width >= 1280 || height >= 720;
  return layout;
}

// The result reuses Color: red holds Y, green Cb and blue Cr. The HD weights are scaled by 65536
// and the others by 256, and half of that is added to round. White gives 16 + 219 = 235 for Y and
// 128 for both others, either way.
Color ToYCbCr(const Color& c, bool isHd) {
  const auto weigh = [&](int red, int green, int blue) {
    return (red * c.red + green * c.green + blue * c.blue + (1 << 15)) >> 16;
  };
  if (isHd)
    return {16 + weigh(11966, 40254, 4064), 128 + weigh(-6596, -22189, 28784), 128 + weigh(28784, -26145, -2639)};
  return {16 + ((66 * c.red + 129 * c.green + 25 * c.blue + 128) >> 8),
          128 + ((-38 * c.red - 74 * c.green + 112 * c.blue + 128) >> 8),
          128 + ((112 * c.red - 94 * c.green - 18 * c.blue + 128) >> 8)};
}

// The weights are scaled by 256, and 298 stretches the luma range 16 to 235 to 0 to 255: 298 * 219
// + 128 = 65390, and >> 8 gives 255. Other input can leave that range, as Y = 255 gives 278, so
// the caller has to clamp.
Color FromYCbCr(int y, int cb, int cr, bool isHd) {
  const int luma = 298 * (y - 16) + 128, u = cb - 128, v = cr - 128;
  if (isHd) return {(luma + 459 * v) >> 8, (luma - 55 * u - 136 * v) >> 8, (luma + 541 * u) >> 8};
  return {(luma + 409 * v) >> 8, (luma - 100 * u - 208 * v) >> 8, (luma + 516 * u) >> 8};
}

void PaintRow(uint8_t* frame, const Layout& layout, int width, int row, const std::function<Color(int x)>& colorAt) {
  for (int x = 0; x < width; ++x) {
    const Color color = layout.isRgb ? colorAt(x) : ToYCbCr(colorAt(x), layout.isHd);
    const int values[] = {color.red, color.green, color.blue};
    for (int i = 0; i < 3; ++i) {
      const Component& c = layout.components[i];
      // Pixels that share a chroma sample each write it, so the last one wins and nothing is
      // averaged. Colors should change only at even positions.
      if (c.pixelStep) frame[c.offset + (row >> c.shiftY) * c.stride + (x >> c.shiftX) * c.pixelStep] = values[i];
    }
    const Component& first = layout.components[0];
    if (layout.alphaOffset >= 0) frame[layout.alphaOffset + row * first.stride + x * first.pixelStep] = 255;
  }
}

void RepeatRow(uint8_t* frame, const Layout& layout, int from, int to) {
  for (const Component& c : layout.components) {
    if (!c.pixelStep) continue;
    // Rounds down to where the plane's row starts, so that whole rows are copied with their
    // interleaved neighbors and alpha. In NV12, Cr at area + 1 with a step of 2 starts at area.
    uint8_t* plane = frame + c.offset - c.offset % c.pixelStep;
    // Two picture rows can share one chroma row, and source and target are then the same bytes.
    // memmove allows that, memcpy doesn't.
    std::memmove(plane + (to >> c.shiftY) * c.stride, plane + (from >> c.shiftY) * c.stride, c.stride);
  }
}

} // namespace

bool IsNear(const Color& a, const Color& b, int tolerance) {
  // The largest difference of a single channel counts, not the sum of the three.
  return std::max({std::abs(a.red - b.red), std::abs(a.green - b.green), std::abs(a.blue - b.blue)}) <= tolerance;
}

Color RgbFrame::At(int x, int y) const {
  // A position past the last pixel throws, but an x beyond the width reads from the next row.
  const size_t first = (size_t(y) * width + x) * 3;
  return {pixels.at(first), pixels.at(first + 1), pixels.at(first + 2)};
}

std::vector<uint8_t> PaintFrame(uint32_t colorSpace, int width, int height,
                                const std::function<Color(int, int)>& colorAt, bool rgbTopFirst) {
  const Layout layout = LayoutOf(colorSpace, width, height);
  std::vector<uint8_t> frame(FrameBytes(colorSpace, width, height));
  for (int y = 0; y < height; ++y) {
    // RGB frames are stored from the bottom up unless rgbTopFirst is set: with 96 rows, y = 0 goes
    // to row 95. The YCbCr formats start at the top in either case.
    const int row = layout.isRgb && !rgbTopFirst ? height - 1 - y : y;
    PaintRow(frame.data(), layout, width, row, [&](int x) { return colorAt(x, y); });
  }
  return frame;
}

// Undoes PaintFrame when called with the same color space, size and row order. The frame must hold
// all bytes of that layout.
RgbFrame ReadFrame(uint32_t colorSpace, int width, int height, std::span<const uint8_t> frame, bool rgbTopFirst) {
  const Layout layout = LayoutOf(colorSpace, width, height);
  RgbFrame image{width, height, {}};
  for (int y = 0; y < height; ++y) {
    const int row = layout.isRgb && !rgbTopFirst ? height - 1 - y : y;
    for (int x = 0; x < width; ++x) {
      const auto sample = [&](const Component& c) {
        return c.pixelStep ? frame[c.offset + (row >> c.shiftY) * c.stride + (x >> c.shiftX) * c.pixelStep] : 128;
      };
      const Color stored{sample(layout.components[0]), sample(layout.components[1]), sample(layout.components[2])};
      const Color color = layout.isRgb ? stored : FromYCbCr(stored.red, stored.green, stored.blue, layout.isHd);
      for (int value : {color.red, color.green, color.blue}) image.pixels.push_back(std::clamp(value, 0, 255));
    }
  }
  return image;
}

std::vector<uint8_t> NumberedFrame(uint32_t colorSpace, int width, int height, uint32_t number, bool rgbTopFirst) {
  const Layout layout = LayoutOf(colorSpace, width, height);
  std::vector<uint8_t> frame(FrameBytes(colorSpace, width, height));
  const auto rowOf = [&](int y) { return layout.isRgb && !rgbTopFirst ? height - 1 - y : y; };
  // Only the top row of a band asks for colors; the others are copies of it, which is much faster
  // for large frames.
  const auto paintBand = [&](int top, int bottom, const std::function<Color(int)>& colorAt) {
    PaintRow(frame.data(), layout, width, rowOf(top), colorAt);
    for (int y = top + 1; y < bottom; ++y) RepeatRow(frame.data(), layout, rowOf(top), rowOf(y));
  };
  // The border must be an even row, or blocks and bars would share a chroma row: a height of 108
  // gives 27, and so 26.
  const int barsTop = height / 4 & ~1;
  paintBand(0, barsTop, [&](int x) {
    // The lowest bit is at the left. At a width of 128, the number 5 makes x = 0 to 7 and 16 to 23
    // white. Bits above the 16th are dropped, so 65536 looks like 0.
    return number >> (x * NumberBits / width) & 1 ? Color{255, 255, 255} : Color{0, 0, 0};
  });
  paintBand(barsTop, height, [&](int x) { return BarColors[x * 3 / width]; });
  return frame;
}

int ReadNumber(const RgbFrame& image) {
  int number = 0;
  for (int bit = 0; bit < NumberBits; ++bit) {
    // Looks at the middle of the block, a tenth of the way down, away from edges that scaling and
    // compression blur.
    const Color block = image.AtShare((bit + 0.5) / NumberBits, 0.1);
    // Channels of 155 and more pass as white, and up to 100 as black. Anything between gives -1,
    // which no painted number can be, rather than a wrong number.
    if (IsNear(block, {255, 255, 255}, 100))
      number |= 1 << bit;
    else if (!IsNear(block, {0, 0, 0}, 100))
      return -1;
  }
  return number;
}

bool HasBars(const RgbFrame& image, int tolerance) {
  for (int bar = 0; bar < 3; ++bar)
    if (!IsNear(image.AtShare((bar + 0.5) / 3, 0.7), BarColors[bar], tolerance)) return false;
  return true;
}

std::vector<int16_t> Tone(double hertz, uint32_t sampleRate, uint32_t channels, uint64_t firstFrame, size_t frames,
                          double amplitude) {
  std::vector<int16_t> samples(frames * channels);
  for (size_t frame = 0; frame < frames; ++frame) {
    // The phase follows from the absolute frame number, so pieces made by separate calls join
    // without a jump. 1000 Hz at 48000 Hz repeats after 48 frames.
    const double phase = 2 * std::numbers::pi * hertz * double(firstFrame + frame) / sampleRate;
    // Each channel gets the same value. The amplitude may be at most 1, or the sample doesn't fit
    // into 16 bits.
    std::fill_n(&samples[frame * channels], channels, int16_t(std::lround(32767 * amplitude * std::sin(phase))));
  }
  return samples;
}

// Measures one frequency in the samples of a single channel, as a share of full scale. It is exact
// over whole periods: 4800 samples of a 1000 Hz tone at 48000 Hz, made with amplitude 0.5, give
// about 0.5.
double AmplitudeAt(std::span<const int16_t> samples, uint32_t sampleRate, double hertz) {
  if (samples.empty()) return 0;
  std::complex<double> sum;
  for (size_t i = 0; i < samples.size(); ++i)
    sum += double(samples[i]) * std::polar(1.0, -2 * std::numbers::pi * hertz * double(i) / sampleRate);
  // A real sine has half of its strength at the negative frequency, hence the factor 2.
  return 2 * std::abs(sum) / double(samples.size()) / 32767;
}

} // namespace orva::test

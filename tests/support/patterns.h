// These patterns of video and audio can be recognised after they have been scaled, encoded and decoded.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

namespace orva::test {

struct Color {
  int red, green, blue;
};
// Each channel may differ a little, since frames pass YUV layouts and scalers.
bool IsNear(const Color& a, const Color& b, int tolerance = 12);

struct RgbFrame {
  int width = 0, height = 0;
  std::vector<uint8_t> pixels; // bytes R, G, B, top row first
  Color At(int x, int y) const;
  Color AtShare(double x, double y) const { return At(int(x * width), int(y * height)); } // both are 0..1
};

// Paints a tightly packed frame in any raw color space, in video range: BT.709 for HD, else BT.601. Packed RGB is
// bottom row first, as inside the library, unless `rgbTopFirst` is set. The time it takes goes with the pixels: paint
// large frames once.
std::vector<uint8_t> PaintFrame(uint32_t colorSpace, int width, int height,
                                const std::function<Color(int x, int y)>& colorAt, bool rgbTopFirst = false);
// Returns what such a frame shows.
RgbFrame ReadFrame(uint32_t colorSpace, int width, int height, std::span<const uint8_t> frame,
                   bool rgbTopFirst = false);

// The top quarter of the numbered frame holds the number as 16 black or white blocks, the lowest bit left; below lie
// three bars: red, green and blue. The frame has at least 64 x 16 pixels.
inline constexpr Color BarColors[3] = {{200, 40, 40}, {40, 200, 40}, {40, 40, 200}};
std::vector<uint8_t> NumberedFrame(uint32_t colorSpace, int width, int height, uint32_t number,
                                   bool rgbTopFirst = false);
// Returns -1 when the blocks are not clearly black or white.
int ReadNumber(const RgbFrame& image);
// Returns whether the bars have their colors, in their order.
bool HasBars(const RgbFrame& image, int tolerance = 30);

// Returns interleaved 16-bit audio: `frames` samples a channel of a sine that began `firstFrame` samples ago.
std::vector<int16_t> Tone(double hertz, uint32_t sampleRate, uint32_t channels, uint64_t firstFrame, size_t frames,
                          double amplitude = 0.5);
// Returns the amplitude of one frequency in one channel's samples, where 1 is full scale.
double AmplitudeAt(std::span<const int16_t> samples, uint32_t sampleRate, double hertz);

} // namespace orva::test

#include "engine/capture/simulated/patterns.h"

#include "engine/pcm_sample.h"

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/pixdesc.h>
}

#include <cmath>
#include <cstring>
#include <numbers>

namespace orva::simulated {
namespace {

constexpr uint32_t StripRows = 2, NumberBits = 16, FramesPerCrossing = 120;
constexpr uint32_t BlackPixel = 0xFF000000, WhitePixel = 0xFFFFFFFF, BarPixels[] = {0xFFC82828, 0xFF28C828, 0xFF2828C8};
constexpr double FlashSeconds = 0.1;

// Parity 0 stands for the even lines.
LibavFrame FieldOf(LibavFrame view, uint32_t parity, bool areStacked) {
  const uint32_t rows = view.height / 2;
  if (areStacked) return CropFrame(view, 0, parity ? 0 : rows, view.width, rows);
  for (int plane = 0; plane < 4 && view.planes[plane]; ++plane) {
    view.planes[plane] += ptrdiff_t(parity) * view.strides[plane];
    view.strides[plane] *= 2;
  }
  view.height = rows;
  return view;
}

void RepeatFirstRow(const LibavFrame& from, const LibavFrame& to) {
  const int chromaShift = av_pix_fmt_desc_get(to.format)->log2_chroma_h;
  for (int plane = 0; plane < 4 && to.planes[plane]; ++plane) {
    const int rows = int(to.height) >> (plane ? chromaShift : 0);
    const size_t bytes = size_t(av_image_get_linesize(to.format, int(to.width), plane));
    for (int row = 0; row < rows; ++row)
      std::memcpy(to.planes[plane] + ptrdiff_t(row) * to.strides[plane], from.planes[plane], bytes);
  }
}

} // namespace

void VideoPattern::PaintStrips() {
  const uint32_t width = layout.format.width, colorSpace = DeliveredColorSpace(layout.format.colorSpace);
  std::vector<uint32_t> pixels(size_t(width) * StripRows);
  uint8_t* bytes = reinterpret_cast<uint8_t*>(pixels.data());
  FrameScaler scaler;
  for (const Strip strip : {Black, White, Bars}) {
    for (size_t i = 0; i < pixels.size(); ++i)
      pixels[i] = strip == Bars ? BarPixels[i % width * std::size(BarPixels) / width]
                                : (strip == White ? WhitePixel : BlackPixel);
    AdjustColors(layout.controls, bytes, pixels.size());
    strips[strip].resize(FrameBytes(colorSpace, width, StripRows));
    scaler.Convert(DescribeFrame(color::Bgra32, width, StripRows, bytes),
                   DescribeFrame(colorSpace, width, StripRows, strips[strip].data()));
  }
}

void VideoPattern::Draw(const Layout& wanted, uint64_t number, double time, uint8_t* frame) {
  if (wanted != layout) {
    layout = wanted;
    PaintStrips();
  }
  LibavFrame view = DescribeDelivered(layout.format, frame);
  const uint32_t lines = layout.ancillaryLines;
  for (uint32_t line = 0; line < lines; ++line)
    std::memset(frame + size_t(line) * view.strides[0], int(line + 1), size_t(view.strides[0]));
  view = CropFrame(view, 0, lines, view.width, view.height - lines);

  constexpr double Rounding = 1e-6;
  const bool isFlashing = std::fmod(time + Rounding, 1) < FlashSeconds;
  if (!layout.isInterlaced || view.height % 4) return DrawField(view, number, 0, isFlashing);
  for (const uint32_t parity : {0u, 1u})
    DrawField(FieldOf(view, parity, layout.hasStackedFields), number, parity, isFlashing);
}

void VideoPattern::DrawField(const LibavFrame& field, uint64_t number, uint32_t parity, bool isFlashing) const {
  for (uint32_t bit = 0; bit < NumberBits; ++bit)
    Fill(field, number >> bit & 1 ? White : Black, double(bit) / NumberBits, 0, double(bit + 1) / NumberBits, 0.25);
  Fill(field, Bars, 0, 0.25, 1, 1);
  // The later field shows the square half a step on.
  const double left = (double(number % FramesPerCrossing) + parity / 2.0) / FramesPerCrossing * 0.9;
  Fill(field, White, left, 0.35, left + 0.1, 0.55);
  if (isFlashing) Fill(field, White, 0.9, 0.85, 1, 1);
}

// The edges are shares of the frame's sides.
void VideoPattern::Fill(const LibavFrame& field, Strip strip, double left, double top, double right,
                        double bottom) const {
  const auto edge = [](double share, uint32_t side) { return share >= 1 ? side : uint32_t(share * side) & ~1u; };
  const uint32_t x = edge(left, field.width), width = edge(right, field.width) - x;
  const uint32_t y = edge(top, field.height), height = edge(bottom, field.height) - y;
  if (!width || !height) return;
  const LibavFrame from =
      DescribeFrame(DeliveredColorSpace(layout.format.colorSpace), field.width, StripRows, strips[strip].data());
  RepeatFirstRow(CropFrame(from, x, 0, width, StripRows), CropFrame(field, x, y, width, height));
}

TonePattern::TonePattern(const PcmFormat& format)
    : frameBytes(format.FrameBytes()), second(format.sampleRate * frameBytes) {
  constexpr double LoudHertz = 1000, Loud = 0.5, SoftHertz = 250, Soft = 0.05;
  uint8_t* to = second.data();
  for (uint32_t frame = 0; frame < format.sampleRate; ++frame) {
    const double time = double(frame) / format.sampleRate;
    const bool isLoud = time < FlashSeconds;
    const double wave = std::sin(2 * std::numbers::pi * (isLoud ? LoudHertz : SoftHertz) * time);
    for (uint32_t channel = 0; channel < format.channels; ++channel, to += format.SampleBytes())
      StoreSample(int32_t(wave * (isLoud ? Loud : Soft) * INT32_MAX), to, format.SampleBytes());
  }
}

void TonePattern::Copy(uint64_t firstFrame, size_t frames, uint8_t* to) const {
  const size_t bytes = frames * frameBytes;
  for (size_t done = 0; done < bytes;) {
    const size_t at = (firstFrame * frameBytes + done) % second.size();
    const size_t part = std::min(bytes - done, second.size() - at);
    std::memcpy(to + done, &second[at], part);
    done += part;
  }
}

} // namespace orva::simulated

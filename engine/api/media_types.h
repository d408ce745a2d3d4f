// All layers describe media in these plain types: times, rectangles, formats and packets. Frames are in frame_view.h.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

namespace orva {

using Bytes = std::span<const uint8_t>;

// Times are counted in ticks of 100 ns, except where the host passes or receives seconds.
inline constexpr int64_t TicksPerSecond = 10'000'000, TicksPerMillisecond = TicksPerSecond / 1000;

constexpr double TicksToSeconds(int64_t ticks) { return double(ticks) / TicksPerSecond; }
// The result is truncated toward zero. It stays far enough from overflow for sums of times; what is not a number
// becomes 0.
constexpr int64_t SecondsToTicks(double seconds) {
  constexpr double Farthest = double(int64_t(1) << 58);
  return seconds == seconds ? int64_t(std::clamp(seconds * TicksPerSecond, -Farthest, Farthest)) : 0;
}

template <class Coordinate>
struct BasicRect {
  Coordinate x = 0, y = 0, width = 0, height = 0;

  constexpr bool IsEmpty() const { return width < 1 || height < 1; }
  bool operator==(const BasicRect&) const = default;
};
using Rect = BasicRect<uint32_t>;      // a part of a frame
using SignedRect = BasicRect<int32_t>; // a position that may reach beyond the frame, such as an overlay's

constexpr bool LiesWithin(const Rect& crop, uint32_t width, uint32_t height) {
  return uint64_t(crop.x) + crop.width <= width && uint64_t(crop.y) + crop.height <= height;
}

// This is the format of a video stream. The color space of a compressed stream is its FourCC.
struct FrameFormat {
  uint32_t colorSpace = 0, width = 0, height = 0;
  double frameRate = 0;

  bool operator==(const FrameFormat&) const = default;
};

// The samples are interleaved PCM: unsigned with 8 bits, and signed with 16, 24 and 32 bits.
struct PcmFormat {
  static constexpr uint32_t MostChannels = 8, LowestRate = 1000, HighestRate = 768000;

  uint32_t channels = 0, bitsPerSample = 0, sampleRate = 0;

  uint32_t SampleBytes() const { return bitsPerSample / 8; }
  uint32_t FrameBytes() const { return channels * bitsPerSample / 8; }
  bool IsSet() const { return channels && bitsPerSample && sampleRate; }
  bool IsValid() const { // the engine can capture, code and play it
    return channels >= 1 && channels <= MostChannels && bitsPerSample >= 8 && bitsPerSample <= 32 &&
           bitsPerSample % 8 == 0 && sampleRate >= LowestRate && sampleRate <= HighestRate;
  }
  bool operator==(const PcmFormat&) const = default;
};

// This says who encodes.
enum class EncoderType : uint32_t { Software = 0, Device = 1, Intel = 2, Amd = 3, NvidiaCuda = 4, NvidiaNvEnc = 5 };

// By these numbers hosts and encoder settings name a video stream.
namespace video {
inline constexpr uint32_t H264 = 0, Mpeg2 = 1, H264Stereo = 2, H264Vc = 3, Raw = 4, H265 = 5, Av1 = 6;
}

// Encoders, file writers and recording settings name an audio format by these numbers.
namespace audio {
inline constexpr uint32_t Pcm = 0, Aac = 1, AacAdts = 2, Mp2 = 4, Mp3 = 5, Opus = 6, Ac3 = 7;
inline constexpr uint32_t G711ALaw = 10, G711ULaw = 11, G722 = 12, G726 = 14;
// This returns the samples per channel in one packet of a codec that has frames.
constexpr uint32_t FrameSamples(uint32_t format, uint32_t sampleRate) {
  switch (format) {
    case Aac:
    case AacAdts:
      return 1024;
    case Ac3:
      return 1536;
    case Mp3:
      return sampleRate < 32000 ? 576 : 1152;
    case Opus:
      return sampleRate / 50;
    default:
      return 1152;
  }
}
} // namespace audio

// A packet doesn't own its compressed data. From an encoder it is valid until the next call on that encoder; length 0
// means that nothing came out for this input.
struct Packet {
  uint8_t* data = nullptr;
  uint32_t length = 0;
  uint32_t keyFrame = 0;
  uint64_t pts = 0;
  uint64_t dts = 0;
};

} // namespace orva

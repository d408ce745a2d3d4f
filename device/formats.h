// The classes of a capture device hand these formats and samples to each other.
#pragma once

#include "engine/api/media_types.h"

#include <cstdint>

namespace orva::device {

inline constexpr uint32_t RecordChannelCount = 4, StreamCount = 2;

struct Size {
  uint32_t width = 0, height = 0;
  bool operator==(const Size&) const = default;
  bool IsSet() const { return width && height; }
  Size Divided(uint32_t divider) const { return {width / divider, height / divider}; }
  double Pixels() const { return double(width) * height; }
  double Shape() const { return double(width) / height; }
};

struct VideoFormat {
  Size size;
  uint32_t interlaced = 0;
  double frameRate = 0; // counts fields when interlaced
  bool operator==(const VideoFormat&) const = default;
  double EffectiveFrameRate() const { return interlaced ? frameRate / 2 : frameRate; }
  double PixelRate() const { return size.Pixels() * frameRate; }
};

struct SignalFormat {
  VideoFormat video;
  PcmFormat audio;
  bool operator==(const SignalFormat&) const = default;
  bool IsSet() const { return video.size.IsSet() && audio.IsSet(); }
};

struct FrameLayout {
  uint32_t colorSpace = 0;
  Size size;
};

// The engine delivers each frame, block of audio and packet in this form.
struct EngineSample {
  double time = 0;
  uint8_t* data = nullptr;
  uint32_t length = 0;
  uint32_t keyFrame = 0;
};

} // namespace orva::device

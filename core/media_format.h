// The media format of a stream: CAVBase holds one, CAVBaseS the sixteen of a record file. Zero means not set yet.
#pragma once

#include <cstdint>

namespace orva {

class CAVBase {
 public:
  virtual ~CAVBase() = default;

  uint32_t colorSpace = 0;
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t interleaved = 0;
  double frameRate = 0;
  uint32_t channels = 0;
  uint32_t bitsPerSample = 0;
  uint32_t sampleRate = 0;
};

inline constexpr uint32_t MaxStreams = 16;

class CAVBaseS {
 public:
  virtual ~CAVBaseS() = default;

  bool SetVideoFormat(uint32_t slot, uint32_t colorSpace, uint32_t width, uint32_t height, uint32_t interleaved,
                      double frameRate) {
    if (slot >= MaxStreams) return false;
    streams[slot].colorSpace = colorSpace;
    streams[slot].width = width;
    streams[slot].height = height;
    streams[slot].interleaved = interleaved;
    streams[slot].frameRate = frameRate;
    return true;
  }

  struct StreamFormat {
    uint32_t colorSpace = 0, width = 0, height = 0, interleaved = 0;
    double frameRate = 0;
    uint32_t channels = 0, bitsPerSample = 0, sampleRate = 0;
  };
  StreamFormat streams[MaxStreams];
};

} // namespace orva

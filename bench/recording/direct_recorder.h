// This is the yardstick: it records frames into an MP4 file with libavcodec and libavformat alone, set as Orva sets
// them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace orva::bench {

inline constexpr int Width = 1920, Height = 1080, FrameRate = 60, BitRate = 12'000'000, KeyFrameDistance = 60;

struct SourceClip {
  uint32_t colorSpace;    // YV12, NV12 or YUY2
  bool hasSeveralThreads; // the encoder's
  std::vector<std::vector<uint8_t>> frames;
  int length; // number of frames; their pictures repeat
  const std::vector<uint8_t>& operator[](int number) const { return frames[number % frames.size()]; }
};

void RecordDirectly(const SourceClip& sourceClip, const std::string& path);

} // namespace orva::bench

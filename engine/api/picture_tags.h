// PictureTags say how a video is to be shown: turned, projected, with which colors and how bright. A container says it
// beside the video, and some codecs inside. All values are libav's.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

namespace orva {

struct ColorTags {
  static constexpr uint8_t Unknown = 2;
  uint8_t primaries = Unknown, transfer = Unknown, matrix = Unknown;
  static constexpr uint8_t Limited = 1;
  uint8_t range = 0; // 0: unknown

  bool operator==(const ColorTags&) const = default;
};

struct PictureTags {
  ColorTags color;
  std::map<int, std::vector<uint8_t>> sideData; // by AVPacketSideDataType
  // In ticks: the video begins so much before the file does, with frames that later ones need. An edit list hides them,
  // together with the audio of their time. In a container without one they are shown.
  int64_t hiddenLead = 0;
};

} // namespace orva

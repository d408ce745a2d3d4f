// What a media file holds, in the engine's codes: its first video stream, its first audio stream and its length.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace orva {

// A stream that the file doesn't have is all 0.
struct FileDescription {
  uint32_t videoFourCc = 0, width = 0, height = 0;
  double frameRate = 0;
  uint32_t audioFormat = 0, channels = 0, bitsPerSample = 0, sampleRate = 0;
  double seconds = 0;
};

// Nothing for a path that is no media file. The path is never taken for an address.
std::optional<FileDescription> DescribeFile(const std::string& path);

} // namespace orva

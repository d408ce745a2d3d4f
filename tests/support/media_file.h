// This is a recorded file as a player sees it: opened with libavformat and decoded to its end.
#pragma once

#include "tests/support/patterns.h"

#include <map>
#include <string>

namespace orva::test {

struct DecodedFrame {
  double time = 0; // seconds, as the file has them
  bool isKeyFrame = false;
  int number = -1; // what ReadNumber gives for it
};

struct VideoTrack {
  std::string codec, pixelFormat; // libav's names: "h264", "yuv420p"
  int width = 0, height = 0;
  double frameRate = 0;
  std::vector<DecodedFrame> frames; // in the order they are shown
  RgbFrame first, last;
  std::vector<int> Numbers() const;
};

struct AudioTrack {
  std::string codec;
  int channels = 0, sampleRate = 0;
  double startTime = 0, endTime = 0;         // seconds, as the file has them
  std::vector<std::vector<int16_t>> samples; // for each channel
  double Seconds() const { return samples.empty() ? 0 : double(samples[0].size()) / sampleRate; }
};

struct DataPacket {
  double time = 0;
  std::string bytes;
};

struct MediaFile {
  bool isOpen = false;
  std::string format;              // libav's name of the demuxer
  double seconds = 0;              // as the container states it
  std::vector<std::string> errors; // errors of reading and decoding; none in an intact file
  std::map<std::string, std::string> tags;
  std::vector<VideoTrack> video;
  std::vector<AudioTrack> audio;
  std::vector<DataPacket> data; // packets of all tracks that are neither video nor audio
};

// `onFrame` sees every frame at full size, with the index of its track; without it only the first and last are
// kept.
using FrameVisitor = std::function<void(size_t track, const DecodedFrame&, const RgbFrame&)>;
MediaFile ReadMediaFile(const std::string& path, const FrameVisitor& onFrame = nullptr);

// Has players turn the first track of an MP4 or MOV file, clockwise. Phones mark their upright videos so.
void SetRotation(const std::string& path, int degrees);
// Has viewers turn a JPEG file clockwise by a quarter. Phones mark their upright photos so.
void SetQuarterTurn(const std::string& path);

// Returns first, first + 1 and so on: what VideoTrack::Numbers gives when nothing is lost.
std::vector<int> Counting(int first, int count);

} // namespace orva::test

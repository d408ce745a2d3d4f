// A Video Endoscopic file is a header, an MP4 stream as it is, and a trailer.
#pragma once

#include "companions/medical/medical.h"

#include <memory>

namespace orva::medical {

// Describes an H.264 video.
struct VideoFormat {
  uint32_t width = 0, height = 0;
  double frameRate = 0;
  bool isEightBit420 = true;
  uint32_t level = 0; // times ten; 0: the least that the size and the rate need
  uint32_t audioChannels = 0;
};

// Returns whether DICOM has a transfer syntax for the video, which it has up to 1080p60.
bool IsDicomVideo(const VideoFormat& format);

class Instance;
class VideoEnvelope {
 public:
  static constexpr uint64_t MaxStreamBytes = 0xFFFFFFFE; // one fragment holds it all

  VideoEnvelope();
  ~VideoEnvelope();
  Result Open(); // reads the settings, and gives the file its identity and time

  // The header's length depends on the size, the rate and the channels alone, so a recording can write it again at its
  // end.
  std::string Header(const VideoFormat& format, uint32_t frames, uint64_t streamBytes);
  static std::string Trailer(uint64_t streamBytes);

 private:
  std::unique_ptr<Instance> instance;
};

// Copies the stream in small pieces. `progress` gets 0 to 1.
Result ImportVideo(const std::string& mp4Path, const VideoFormat& format, uint32_t frames, const std::string& path,
                   const std::function<void(double)>& progress);

} // namespace orva::medical

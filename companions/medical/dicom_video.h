// A Video Endoscopic file is a header, an MP4 stream as it is, and a trailer.
#pragma once

#include "companions/medical/examination.h"

#include <memory>
#include <vector>

namespace orva::platform {
class InputFile;
}

namespace orva::medical {

struct VideoFormat {
  enum class Codec { H264, H265 } codec = Codec::H264;
  uint32_t width = 0, height = 0;
  double frameRate = 0;
  uint32_t bits = 8;  // of a sample in 4:2:0; 0 for any other layout
  uint32_t level = 0; // times ten; 0: the least that the size and the rate need
  uint32_t audioChannels = 0;
  uint32_t pixelWidth = 1, pixelHeight = 1; // their ratio; at most five digits each
};

// Returns whether DICOM has a transfer syntax for the video: for H.264 up to 1080p60 in 8 bits, for H.265 up to 2160p60
// in 8 and 10 bits.
bool IsDicomVideo(const VideoFormat& format);

class Instance;
class VideoEnvelope {
 public:
  static constexpr uint64_t MaxStreamBytes = 0xFFFFFFFE; // one fragment holds it all

  explicit VideoEnvelope(std::shared_ptr<Examination> examination); // the file becomes the next of its series
  ~VideoEnvelope();
  Result Open(); // settles the examination, and gives the file its identity and time

  // The header's length depends on the size, the pixels' shape and the channels alone, so a recording can write it
  // again at its end.
  std::string Header(const VideoFormat& format, uint32_t frames, uint64_t streamBytes);
  static std::string Trailer(uint64_t streamBytes);

 private:
  const std::shared_ptr<Examination> examination;
  const uint32_t number;
  std::unique_ptr<Instance> instance;
};

bool IsDicomFile(const platform::InputFile& file); // whatever it holds

struct FilePart {
  uint64_t start = 0, bytes = 0;
};
// Finds the parts of the stream in a DICOM video, in their order. The result is empty for all other files. The stream
// of a recording that was interrupted goes on to the end of the file.
std::vector<FilePart> FindVideo(const std::string& path, const platform::InputFile& file);

// Copies the stream in small pieces. `progress` gets 0 to 1.
Result ImportVideo(const std::string& mp4Path, const VideoFormat& format, uint32_t frames, const std::string& path,
                   const std::function<void(double)>& progress);

} // namespace orva::medical

// A DICOM recording is an MP4 stream with a header before it and a trailer behind it, written in place.
#pragma once

#include "companions/medical/dicom_video.h"
#include "engine/containers/track.h"
#include "platform/output_file.h"

#include <optional>

namespace orva::containers {

// Describes a video as DICOM needs it, which holds only H.264 and H.265.
std::optional<medical::VideoFormat> DicomFormatOf(uint32_t codec, uint32_t width, uint32_t height, double frameRate);
void SetPixelShape(int64_t x, int64_t y, medical::VideoFormat& format);
void SetDepthAndLevel(int pixelFormat, int level, medical::VideoFormat& format); // which only the stream itself tells

bool FitsDicom(const Track& track); // as far as can be told before its first packet

// Viewers show all frames at the one rate in the header. That is the mean rate of the frames, without the pauses.
class UsualRate {
 public:
  void Add(int64_t dts); // of each frame in turn, in ticks
  // Corrects a rate that is some way off, if the right one is in the limits of DICOM.
  void Correct(medical::VideoFormat& format) const;

 private:
  std::optional<int64_t> last;
  int64_t steps = 0, ticks = 0; // from frame to frame
};

class DicomEnvelope {
 public:
  explicit DicomEnvelope(std::shared_ptr<medical::Examination> examination) : envelope(std::move(examination)) {}
  bool Open(); // false: the settings are invalid

  // Writes a provisional header, and returns where the stream begins.
  std::optional<uint64_t> Begin(const Tracks& tracks, platform::OutputFile& file);
  // Takes note of a packet, with which the stream may grow to `streamBytes`. Returns false when DICOM can't hold that.
  bool Admit(const TrackPacket& packet, uint64_t streamBytes);
  bool HasFrames() const { return frames; } // without any there is no DICOM video
  bool Finish(uint64_t streamBytes, platform::OutputFile& file);

 private:
  medical::VideoEnvelope envelope;
  medical::VideoFormat format;
  uint32_t frames = 0;
  UsualRate rate;
};

} // namespace orva::containers

// A DICOM recording is an MP4 stream with a header before it and a trailer behind it, written in place.
#pragma once

#include "companions/engine/containers/track.h"
#include "companions/medical/dicom_video.h"
#include "platform/output_file.h"

namespace orva::containers {

// These describe a video to DICOM, which holds only H.264 and H.265.
std::optional<medical::VideoFormat> DicomFormatOf(uint32_t codec, uint32_t width, uint32_t height, double frameRate);
void SetPixelShape(int64_t x, int64_t y, medical::VideoFormat& format);
void SetDepthAndLevel(int pixelFormat, int level, medical::VideoFormat& format); // which only the stream itself tells

bool FitsDicom(const Track& track); // as far as can be told before its first packet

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
  void CorrectFrameRate();

  medical::VideoEnvelope envelope;
  medical::VideoFormat format;
  uint32_t frames = 0;
  int64_t firstTime = 0, lastTime = 0; // of these frames
};

} // namespace orva::containers

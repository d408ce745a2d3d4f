// TranscoderRun: one pass through a file. The output has a constant frame rate; each of its frames shows the last frame
// of the source that is due by then. One thread at a time uses it.
#pragma once

#include "core/feed/frame_fitter.h"
#include "core/view/deinterlacing.h"
#include "engine/api/frame_rate.h"
#include "files/editing/edited_file.h"
#include "files/transcoder/audio_transcoding.h"

namespace orva {

struct TranscoderVideo {
  EncoderSettings encoder;
  uint32_t width = 0, height = 0;
  double frameRate = 0;
  uint32_t scaleMode = 0; // a ScaleMode; other values fill the frame
};

class TranscoderRun {
 public:
  TranscoderRun(const FileTracks& source, const TranscoderVideo& video)
      : source(source), video(video), own(source.Description().video) {
    this->video.frameRate = ExactFrameRate(video.frameRate);
  }

  Status Open(const std::string& outputName, uint32_t decoderType);
  Status EncodeFrame();
  bool IsComplete() const { return seconds > duration; }
  double Percent() const { return duration > 0 ? seconds * 100 / duration : 0; }
  Status Finish();

 private:
  void TurnByQuarter();
  void ChooseAspect();
  void NameMatrix(ColorTags& color) const;
  StreamFormat OutputFormat() const;
  bool OpenEncoder(const StreamFormat& format, const PictureTags& picture);
  bool KeepsFields() const;
  void TakeFrame();
  Status DecodeUntil(int64_t time);
  std::optional<FrameView> FitFrame();
  void PutBehindAudio(const Packet& packet);

  const FileTracks source;
  TranscoderVideo video;
  FrameFormat own;       // of the decoded frames
  bool isTurned = false; // by a quarter, against the stored ones
  uint32_t colorSpace = color::Yv12;
  std::unique_ptr<DecodingReader> frames, pcm;
  editing::EditedFile output;
  CAVEncoder encoder;
  std::optional<AudioTranscoding> audio;
  Deinterlacing deinterlacing;
  FrameFitter fitter;
  FrameBuffer fitted;

  int64_t origin = 0; // time in the source that becomes 0
  // `duration` is the length of the source from the origin on. `seconds` is the time of the frame that was encoded
  // last.
  double duration = 0, seconds = 0;
  double audioFramesPerSecond = 0, nextLogTime = 0; // only for the log
  uint64_t frameCount = 0;
  std::span<uint8_t> frame; // latest frame of the source
  int64_t frameTime = 0;
};

} // namespace orva

// Recording: one recording from start to stop. Feeding threads share ownership, so a stop never frees what they are
// using.
#pragma once

#include "core/feed/audio_input.h"
#include "core/feed/video_input.h"

namespace orva {

class Recording {
 public:
  Recording(const RecordSettings& settings, const RecorderParts& parts, bool isGroupMember);

  // A status code. A recording that could not be opened is just let go.
  uint32_t Open(std::shared_ptr<CAVFileWriter> writer, const RecordTarget& target);
  // Starts the workers and timers, unless the recording is finished already.
  bool StartThreads();
  // Once, and on none of the recording's own threads: everything that was taken is written, the host is told, and the
  // file is handed off. Null when the recording has no file of its own.
  std::shared_ptr<FileClose> Finish();

  bool TakesVideo() const { return settings.HasVideo() && !settings.flags.IsFailSafe(); }
  uint32_t FeedData(std::span<const uint8_t> data, uint32_t type, double time);

  // In dependency order: each uses those above it.
  const RecordSettings settings;
  Timeline timeline;
  RecordOutput output;
  PreviewOutput preview;
  VideoTrack videoTrack;
  VideoPreview videoPreview;
  AudioInput audio;
  VideoInput video;

 private:
  uint32_t OpenPreview();

  std::mutex lifeLock; // guards the flag, and is held while the threads are started
  bool isFinishing = false;
};

} // namespace orva

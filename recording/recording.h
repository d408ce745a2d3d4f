// Recording: one record from its start to its stop, with everything that exists only for that time. It is shared with
// the host's threads that are feeding it, so a stop never pulls anything away from under them.
#pragma once

#include "recording/sound_input.h"
#include "recording/video_input.h"

namespace orva {

class Recording {
 public:
  Recording(const RecordSettings& settings, const RecorderParts& parts, bool isGroupMember);

  // A status code. A record that could not be opened is just let go.
  uint32_t Open(std::shared_ptr<CAVFileWriter> writer, const RecordTarget& target);
  // Starts the workers and timers, unless the record is finished already.
  bool StartThreads();
  // Once, and on none of the record's own threads: everything that was taken is written, the host is told, and the file
  // is handed off. Null when the record has no file of its own.
  std::shared_ptr<FileClose> Finish();

  bool TakesPictures() const { return settings.HasVideo() && !settings.flags.IsFailSafe(); }
  uint32_t FeedData(std::span<const uint8_t> data, uint32_t type, double time);

  // In the order of their dependence: each stands on those above it.
  const RecordSettings settings;
  TimeLine timeLine;
  RecordOutput output;
  PreviewOutput preview;
  VideoTrack videoTrack;
  VideoPreview videoPreview;
  SoundInput sound;
  VideoInput video;

 private:
  uint32_t OpenPreview();

  std::mutex lifeLock; // guards the flag, and is held while the threads are started
  bool isFinishing = false;
};

} // namespace orva

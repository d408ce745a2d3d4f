// What all operations that make one file from others have in common.
#pragma once

#include "companions/engine/api/file_tracks.h"
#include "core/api/status.h"

namespace orva::editing {

// The host's progress value in percent, or a stretch of it. The host reads it on another thread; it may be null.
class Progress {
 public:
  explicit Progress(double* percent) : percent(percent) {}

  void Reset() const;
  // From 0 to 1. The value never falls.
  void Set(double share) const;
  Progress Part(double index, double count) const;

 private:
  double* percent;
  double first = 0, span = 100;
};

// Runs `work(progress)`. The host's value is 0 before it and 100 after it, whatever the result.
template <class Work>
Status WithProgress(double* percent, Work work) {
  const Progress progress(percent);
  progress.Reset();
  const Status result = work(progress);
  progress.Set(1);
  return result;
}

// InvalidArgument when the output would replace this source.
Status CheckIsOtherFile(const std::string& outputName, const std::string& sourceName);

// None, with a log line, for a file that is missing, encrypted or no media file.
std::optional<FileTracks> OpenSource(const std::string& name);

} // namespace orva::editing

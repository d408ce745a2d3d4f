// All operations that make one file from others share these functions.
#pragma once

#include "core/api/status.h"
#include "engine/api/file_tracks.h"

namespace orva::editing {

// Progress sets the host's progress value in percent, or a part of it. The host reads the value on another thread. It
// may be null.
class Progress {
 public:
  explicit Progress(double* percent) : percent(percent) {}

  void Reset() const;
  // `share` goes from 0 to 1. The value never falls.
  void Set(double share) const;
  Progress Part(double index, double count) const;

 private:
  double* percent;
  double first = 0, span = 100;
};

// The host's value is 0 before `work(progress)` and 100 after it, whatever the result.
template <class Work>
Status WithProgress(double* percent, Work work) {
  const Progress progress(percent);
  progress.Reset();
  const Status result = work(progress);
  progress.Set(1);
  return result;
}

// The result is InvalidArgument when the output would replace this source.
Status CheckIsOtherFile(const std::string& outputName, const std::string& sourceName);

// The result is empty for a file that is missing, encrypted or no media file, and the log says why.
std::optional<FileTracks> OpenSource(const std::string& name);

} // namespace orva::editing

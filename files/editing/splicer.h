// Splicer: makes one file from pieces of others by copying their packets. The output has the formats of its first
// source. After a failure nothing but the destructor may be called, which leaves no output.
#pragma once

#include "files/editing/audio_splicer.h"
#include "files/editing/operation.h"
#include "files/editing/output.h"
#include "files/editing/video_cut.h"

namespace orva::editing {

class Splicer {
 public:
  explicit Splicer(std::string outputName) : outputName(std::move(outputName)) {}

  Status Open(const FileTracks& first);
  void CopyHeader(const FileTracks& source) { output.SetHeader(source.Header()); }
  // NotSupported for a codec that can't be copied, InvalidArgument for other formats than the output's.
  Status Check(const FileTracks& source) const;

  // ---- Pieces end to end. A range without a key frame adds nothing.

  Status AppendRange(const FileTracks& source, const TimeRange& range, const Progress& progress);
  Status AppendFile(const FileTracks& source, const Progress& progress);

  // ---- Video at given times, in their order, over audio that runs on unchanged

  void KeepAudioOf(const FileTracks& base);
  Status PlaceVideo(const FileTracks& source, const TimeRange& range, int64_t outputTime, const Progress& progress);

  Status Finish(); // InvalidArgument when nothing was added

 private:
  struct Readers {
    FileTracks file;
    std::unique_ptr<PacketReader> video, audio;
  };
  // From the times of a source to those of the output, and the stretch of the progress that they stand for.
  struct Placement {
    int64_t shift;
    TimeRange range;
    const Progress& progress;
  };

  Status Use(const FileTracks& source);
  Placement Place(const TimeRange& range, int64_t outputTime, const Progress& progress) const;
  Status CopyVideo(VideoCut& cut, const Placement& placement);
  Status CopyAudioAlone(const Placement& placement);
  Status Result() const;

  const std::string outputName;
  Output output;
  FileDescription formats;
  std::optional<Readers> current;
  std::optional<VideoCut> lastRange; // reads from `current`
  std::unique_ptr<PacketReader> baseAudio;
  std::optional<AudioSplicer> audio;
  int64_t end = 0; // where the next piece begins
  std::optional<int64_t> lastDecodeTime;
};

} // namespace orva::editing

// A Splicer makes one file from pieces of others by copying their packets. The output has the video format of its first
// source, and the audio format of the first one with audio; pieces without audio leave a gap. After a failure only the
// destructor may be called, which leaves no output.
#pragma once

#include "files/editing/audio_splicer.h"
#include "files/editing/edited_file.h"
#include "files/editing/operation.h"
#include "files/editing/video_cut.h"

namespace orva::editing {

class Splicer {
 public:
  explicit Splicer(std::string outputName) : outputName(std::move(outputName)) {}

  // Each source whose video and audio will be copied is announced before the output is opened.
  Status Announce(const FileTracks& source);
  Status Open();
  // The result is NotSupported for a codec that can't be copied, and InvalidArgument for other formats than the
  // output's.
  Status Check(const FileTracks& source) const;

  // ---- These functions put pieces end to end. A range without a key frame is an InvalidArgument.

  Status AppendRange(const FileTracks& source, const TimeRange& range, const Progress& progress);
  Status AppendFile(const FileTracks& source, const Progress& progress);

  // ---- These functions put video at given times, in their order, over audio that runs on unchanged

  void KeepAudioOf(const FileTracks& base);
  Status PlaceVideo(const FileTracks& source, const TimeRange& range, int64_t outputTime, const Progress& progress);

  Status Finish(); // The result is InvalidArgument when nothing was added.

 private:
  struct Readers {
    FileTracks file;
    std::unique_ptr<PacketReader> video, audio;
  };
  // A Placement leads from the times of a source to those of the output, and has the part of the progress that the
  // piece stands for.
  struct Placement {
    int64_t shift;
    TimeRange range;
    const Progress& progress;
    double hiddenPace = 1; // that of the frames before the source's time 0, which an edit list hides

    int64_t OutputTime(int64_t time) const { return shift + (time < 0 ? int64_t(double(time) * hiddenPace) : time); }
  };

  Status Use(const FileTracks& source);
  const char* DifferenceOf(const FileTracks& source) const;
  Placement Place(const TimeRange& range, int64_t outputTime, const Progress& progress) const;
  Placement Place(const VideoCut& cut, const TimeRange& range, const Progress& progress) const;
  std::optional<int64_t> SoundAhead(int64_t start) const;
  Status CopyVideo(VideoCut& cut, const Placement& placement);
  void EndPiece(const VideoCut& cut, const Placement& placement, int64_t audioEnd);
  Status CopyAudioAlone(const Placement& placement);
  Status Result() const;

  const std::string outputName;
  EditedFile output;
  std::optional<FileHeader> firstHeader;
  FileHeader header; // of the output
  FileDescription formats;
  std::optional<Readers> current;
  std::optional<VideoCut> lastRange; // It reads from `current`.
  std::unique_ptr<PacketReader> baseAudio;
  std::optional<AudioSplicer> audio;
  int64_t end = 0; // The next piece begins here.
  std::optional<int64_t> lastDts;
};

} // namespace orva::editing

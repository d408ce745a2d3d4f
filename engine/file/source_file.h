// These are the parts of the file source, from the bottom up:
//
//   FileBytes -> FileInput -> TrackReader -> TrackPlayer -> callback, Presenter
//                    `- SourceFile, PacketIndex    `- PlayClock
//
// Every track has a demuxer of its own. So no packet ever waits in a queue, however the file is interleaved, and
// reading packets never disturbs playback.
//
// SourceFile is what the readers of one file share: its formats, its extent and its index. The index is built when it
// is first needed; that of a growing file is shared with its writer. Times count from the origin. Any thread may use
// it.
#pragma once

#include "engine/file/edited_pieces.h"
#include "engine/file/packet_index.h"
#include "engine/file/stream_clock.h"
#include "engine/frame_shape.h"
#include "engine/source/frame_pace.h"

#include <atomic>

namespace orva::source {

class SourceFile {
 public:
  // Returns null, with a log line, when it has neither video nor audio. Waits some seconds for a growing file's first
  // packets.
  static std::shared_ptr<SourceFile> Open(FileLocation location);
  static std::shared_ptr<SourceFile> Open(std::shared_ptr<FileBytes> bytes); // of a file that is complete
  explicit SourceFile(std::shared_ptr<FileBytes> bytes);

  const FileDescription& Description() const { return description; }
  const FileHeader& Header() const { return header; }
  const std::optional<StreamInfo>& Video() const { return video; }
  const std::optional<StreamInfo>& Audio() const { return audio; }
  const ChosenStreams& Streams() const { return streams; }
  const std::shared_ptr<FileBytes>& Bytes() const { return bytes; }
  bool IsGrowing() const { return growing != nullptr; } // was, when it was opened

  // The origin is the container's time that counts as 0: at first, that of the earliest video or audio. Set it before
  // any reading.
  int64_t Origin() const { return origin; }
  void SetOrigin(int64_t time);

  // Containers round times, some to milliseconds: a frame this close to a time is the frame of that time.
  int64_t TimeTolerance() const;

  int64_t Duration();
  int64_t VideoStart() const { return videoStart == NoTime ? 0 : videoStart - origin; } // as the header has it
  std::optional<int64_t> HiddenFrom() const; // where an edit list ends the video before its packets end
  const EditedPieces* Pieces() const { return pieces.get(); } // null: an edit list cuts out no middle
  uint64_t PacketCount(StreamKind kind);
  int64_t Length(MediaLength kind);
  std::optional<int64_t> Dts(StreamKind kind, uint64_t number);
  // See PacketIndex.
  std::optional<uint64_t> NumberOf(StreamKind kind, const SourcePacket& packet);
  bool Identify(StreamKind kind, uint64_t number, SourcePacket& packet);
  FramePace Pace(uint64_t frames = UINT64_MAX); // of so many from the first one on
  std::optional<int64_t> FrameTime(uint64_t number);
  uint64_t FrameAt(int64_t time);
  // Builds the index that the calls above need, and may read the whole file for it. Returns false when interrupted.
  bool CountFrames(const std::function<bool()>& isInterrupted);

  // Bare video has no times, so they are counted, and no demuxer finds a place in such a file.
  bool HasCountedTimes() const { return format == "h264" || format == "hevc" || format == "mpegvideo"; }
  std::optional<int64_t> KeyFrameBefore(int64_t time);          // see PacketIndex
  bool FindsAudioByVideo() const { return !keyFrames.empty(); } // A seek gets to where a key frame is stored.
  const StreamClock& Clock() const { return clock; }
  // Returns where reading must begin to get to this time, if the demuxer can't find that.
  std::optional<uint64_t> PositionBefore(int64_t time) const;
  // Opens a demuxer at the start of the file; for a growing file, at an entry point before `time`.
  bool OpenInput(FileInput& input, FileInput::Request request, int64_t time = 0) const;

 private:
  bool Probe();
  bool MayLackTrack(const Demuxer& demuxer) const;
  bool FindLateTracks(FileInput& input);
  void ChooseStreams(const Demuxer& demuxer);
  void Describe(const Demuxer& demuxer);
  int64_t FindEnd(Demuxer& demuxer) const;
  bool GoToLastPackets(Demuxer& demuxer, int64_t measured) const;
  std::optional<FramePace> PaceOfAvi() const;
  void ReadPieces();
  bool TakeIndex(Demuxer& demuxer);
  int64_t IndexOrigin() const { return origin + indexShift; }
  int64_t ShownFrom() const; // see StartOfShownFrames
  bool ScanHeaders(FileInput& input, const std::function<bool()>& isInterrupted);
  enum class Times { Decode, Presentation };
  // Brings the index up to date, unless that is interrupted.
  std::unique_lock<std::mutex> LockIndex(Times needed = Times::Decode,
                                         const std::function<bool()>& isInterrupted = nullptr);

  // These are constant once the file is open.
  const std::shared_ptr<FileBytes> bytes;
  const std::shared_ptr<containers::GrowingFile> growing; // null for a file that was complete when it was opened
  uint64_t headerBytes = 0;                               // of a growing file
  int64_t indexShift = 0;                                 // from its times to those in the index
  std::string format;
  bool areAllDescribed = false;
  std::unique_ptr<const EditedPieces> pieces;
  ChosenStreams streams;
  std::optional<StreamInfo> video, audio;
  FileDescription description;
  FileHeader header;
  int64_t origin = 0, videoStart = NoTime;
  std::optional<FileExtent> tables; // where the header has a trustworthy index
  std::optional<int64_t> hiddenFrom;
  StreamClock clock;
  bool hasRisingFlvTags = false;
  // A Matroska file has an index of its video alone, and a recording of a browser has none. libavformat would then read
  // on until it gets to the target of a seek. So each reader gets the key frames that were found at first.
  std::vector<AVIndexEntry> keyFrames;
  bool hasFrameTimesInTables = false;
  TimeFaults faults;       // see Demuxer
  bool isEndKnown = false; // without the index

  std::atomic<int64_t> end = NoTime;
  std::mutex lock; // guards the rest, but for a growing file; held while the file is scanned
  PacketIndex index;
  bool isIndexed = false;
  bool isScanned = false; // the index comes from the packets, not from the tables
};

FrameShape ShapeOf(const FileHeader& header, const FrameFormat& video); // of the stored frames
std::shared_ptr<SourceFile> FirstFileOf(EngineHandle source);           // null: that is no file source

} // namespace orva::source

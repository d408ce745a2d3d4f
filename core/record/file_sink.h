// FileSink is the PacketSink that records. It writes the same packets into one file or two, or into one slot of a
// synchronized group's file, and can stream the muxed bytes to the host. Packets may be stamped by any clock; a live
// source passes them through a SourceTimeline first, which cuts out the pauses.
//
//   FileSink files({.done = ..., .failure = ...});
//   if (!files.Open(target, streams)) files.Close();
//   files.PutVideo(packet); files.PutAudio(0, packet);
//   for (const auto& close : files.Close()) close->WaitForStatus(milliseconds);
//
// It is thread-safe, and may be opened again after a close. Files are then reported in order. No lock is held during a
// callback. The destructor waits until the files are finished, but not for their done callbacks.
#pragma once

#include "core/group_clock.h"
#include "core/packet_sink.h"
#include "core/record/file_writer.h"
#include "core/record/record_copies.h"

#include <array>
#include <chrono>
#include <optional>

namespace orva {

// A start waits for its files until this time, or for two seconds if there is none.
using FileLimit = std::optional<std::chrono::steady_clock::time_point>;

// GroupSlot is a member's place in the one file of a synchronized group.
struct GroupSlot {
  std::shared_ptr<CAVFileWriter> writer; // null: no group file
  uint32_t slot = 0;
  MediaCallback* media = nullptr; // the first member that wants the muxed bytes fills it; lives as long as the writer
};

// FileTarget says where a recording goes.
struct FileTarget {
  FileRequest file;       // name (empty: none), segments, offsets, fail-safe values; FileStreams supplies the rest
  std::string secondName; // of a second file with the same content
  const char* key = nullptr;
  GroupSlot group; // takes the place of both files
  // The clock that the members of a group share. With one, the owner records nothing until the group arms it.
  std::shared_ptr<GroupClock> groupClock;
  FileLimit fileLimit;
};

// FileStreams says what goes into the file.
struct FileStreams {
  uint32_t flags = 0;  // ORVA_RECORD_... and PassThroughFlag; no file is written without ORVA_RECORD_FILE
  StreamFormat format; // zeros for a medium that is left out
  uint32_t videoFormat = 0, audioFormat = 0;
  uint32_t audioTracks = 1; // a group's file takes only the first
};

class FileSink : public PacketSink {
 public:
  // Each may be empty. `failure` is called on the thread that puts a packet, once when a file begins to lose some. The
  // others are called on each file's own thread, also after the sink is gone. `lost` reports a file that could not be
  // written to its end; `done` follows, unless nothing of the file is left. Where `lost` is empty, `failure` is called
  // in its place.
  struct Callbacks {
    DoneCallback done = nullptr;
    std::function<void(const char* fileName, uint32_t failure)> failure = nullptr; // ORVA_RECORD_FAIL_...
    DoneCallback lost = nullptr;
  };
  using Closes = std::vector<std::shared_ptr<FileClose>>;
  enum class MediaRoute { None, OwnFile, GroupFile };

  explicit FileSink(Callbacks callbacks) : callbacks(std::move(callbacks)) {}

  // Returns the audio format that an encoder is to make for the target's containers when `audioFormat` was asked for.
  static uint32_t FitAudioFormat(const FileTarget& target, uint32_t videoFormat, uint32_t audioFormat);
  static bool CountsFrames(const FileTarget& target); // a file of it shows each frame for one period
  static bool CanHoldAudio(const FileTarget& target, uint32_t audioFormat, const PcmFormat& pcm);

  // `media` gets the bytes of the first file that can be streamed. After a failure the sink must still be closed or
  // destroyed; no file is reported.
  //
  // Open doesn't wait for the disk, and packets may come as soon as it has returned. WaitUntilOpen returns false, and
  // nothing is recorded, when one of the files can't be made. When the limit is over it returns true, and the stop
  // reports whether the files could be made. The caller must hold no lock that a feeding or capturing thread may need.
  bool Open(const FileTarget& target, const FileStreams& streams, MediaCallback media = nullptr);
  bool WaitUntilOpen(const FileLimit& limit = std::nullopt);
  // Hands its own files off to be finished, and never waits. Another call before the next Open has the same result.
  Closes Close();
  void LeaveGroup();                                     // the group's writer is not touched after this
  MediaRoute RouteOfMedia() const { return mediaRoute; } // as decided by the last Open

  // While it is closed, packets are dropped. The copies get them all the same.
  void PutVideo(const Packet& packet, const PacketInfo& = {}) override;
  void PutAudio(uint32_t track, const Packet& packet, const PacketInfo& = {}) override;
  void OnEncoderFailure(Medium medium) override;
  std::optional<AudioBalance> ReadAudioBalance(uint32_t track) const override;

  bool PutMetadata(Bytes data, uint64_t time);
  void SetMetadataHeader(const MetadataHeader& header, bool isWide);
  void SetStartReference(uint64_t time);
  void RequestSegment();
  std::shared_ptr<medical::Examination> Examination() const; // null where no DICOM recording runs
  // Returns whether the sink has one file, on a disc, and `name` is on another disc. The recording can then change over
  // to that without a gap.
  bool CanChangeDiscTo(const std::string& name) const;
  // The packets from now on have other formats: a new segment begins with the next key frame, or with the next audio
  // if there is no video. A group's file can't do this.
  void ChangeStreams(const FileStreams& streams);

  RecordCopies copies;

 private:
  struct OpenFile {
    std::shared_ptr<CAVFileWriter> writer;
    uint32_t slot = 0;
    bool isGroupFile = false;
    bool isLosing = false; // which the host has been told

    bool HasTrack(uint32_t track) const { return track == 0 || !isGroupFile; }
  };

  void JoinGroup(const FileTarget& target, const FileStreams& streams, MediaCallback media);
  std::vector<OpenFile> OpenFiles() const; // for what waits for a disk, and must not hold the lock
  template <class Use>
  void ForEachFile(Use use) const;
  template <class Write>
  void PutIntoAll(uint32_t track, Write write);

  const Callbacks callbacks;
  std::array<CAVFileWriter, 2> ownWriters;
  std::atomic<MediaRoute> mediaRoute = MediaRoute::None;
  std::atomic<bool> hasVideo = false;

  std::mutex putting;      // held while a packet is put, which may take long; goes before the other
  mutable std::mutex lock; // guards the files, and is held while they are used, but not while a packet waits
  std::vector<OpenFile> files;
  Closes closes; // those of the last close
};

} // namespace orva

// ContainerWriter writes one file from a recording's packets. It decides which tracks the file has and where its time
// starts, keeps audio and video in sync, and leaves a playable file even when the disk fills up. It runs on the
// thread of the QueuedFileWriter.
#pragma once

#include "engine/containers/audio_times.h"
#include "engine/containers/container.h"
#include "engine/containers/dicom.h"
#include "engine/containers/interleaver.h"
#include "engine/containers/muxer.h"
#include "engine/containers/segmented_output.h"

#include <bitset>

namespace orva::containers {

// FilePlan has what is settled before the first packet.
struct FilePlan {
  std::string path = {}; // empty: there is no file
  ContainerFormat format;
  Tracks tracks = {};
  std::string key = {};
  bool isLaterSegment = false, isOffline = false;
  int64_t start = 0;                            // see FileWriterRecord
  std::optional<SegmentLocation> segments = {}; // of a playlist
  int64_t syncInterval = 0;                     // not 0: a power cut may cost no more than this
  std::shared_ptr<DicomEnvelope> dicom = {};
  std::shared_ptr<GrowingFile> growing = {}; // where others read it meanwhile
};

// WriterOwner is the QueuedFileWriter as the ContainerWriter sees it.
class WriterOwner {
 public:
  virtual FileTags TakeTags() = 0;
  virtual void RefuseTrack(uint32_t track) = 0; // the file has begun without it and can't take it later
  virtual bool WantsBytes() const = 0;
  virtual bool HasTime() const = 0;   // all packets have come, and nobody waits for the end yet
  virtual bool HasRoom() const = 0;   // nothing is lost if the file waits for its disk
  virtual bool IsOverdue() const = 0; // the last packet came so long ago that a disk which refuses data is given up
  virtual void TakeBytes(int64_t time, std::span<uint8_t> bytes) = 0;

 protected:
  ~WriterOwner() = default;
};

class ContainerWriter {
 public:
  ContainerWriter(FilePlan plan, platform::OutputFile file, WriterOwner& owner);

  // Returns false while the file takes nothing; the log says why. A live recording goes on with a key frame once the
  // disk has space again.
  bool Add(TrackPacket packet);
  bool Finish();       // false: this or an earlier write has failed
  bool IsFull() const; // The file system allows hardly more in one file.

 private:
  struct TrackState {
    AudioTimes audio;
    std::optional<int64_t> lastTime, writtenEnd;
    int64_t countedEnd = 0;      // of audio, in players that count its samples
    bool awaitsKeyFrame = false; // after an interruption
  };

  void PassHiddenFrames(TrackPacket& packet);
  void CorrectAudioStart(uint32_t slot);
  bool ReleaseWhatIsDue(bool all);
  bool Begin();
  void FillLateStart(uint32_t slot);
  void ChooseTracks();
  void ChooseShift();
  bool StartMuxer();
  bool Join(const TrackPacket& first);
  bool PlaceInTransportStream(const TrackPacket& packet);
  bool PlaceEarlyBlocks();
  bool IsEntryPoint(const TrackPacket& packet) const;
  bool IsInterrupted() const;
  bool PlaceOrDrop(const TrackPacket& packet);
  void PlaceOrSkip(const TrackPacket& packet);
  void Interrupt(int64_t time);
  void Resume(int64_t time);
  bool Place(TrackPacket packet);
  int64_t LongestGap() const;
  bool FillAudioGap(const TrackPacket& packet);
  bool FillCompressedGap(TrackPacket& packet);
  bool FillLostAudio(TrackPacket& packet);
  bool CheckProportion();
  template <class Attempt>
  bool AwaitDisk(const platform::OutputFile& file, Attempt attempt) const;
  bool Store(platform::OutputFile& file);
  bool ReserveSpace(uint64_t finalSize);
  bool Mux(const TrackPacket& packet);
  bool StartSegmentIfDue(const TrackPacket& next);
  platform::OutputFile& NamedFile() { return segments ? segments->List() : output->File(); }
  bool CheckFileExists();
  void Sync(int64_t time);
  bool DropEmptyTracks();
  bool AllowParameterSets();
  bool IndexFragments();
  int FinishMuxer();
  bool HoldsNothing();
  bool Withdraw();
  bool Check(int libavResult);
  bool Check(bool succeeded, const platform::OutputFile& file);
  bool Fail(const std::string& reason); // returns false

  FilePlan plan;
  WriterOwner& owner;
  std::optional<SegmentedOutput> segments;
  std::optional<ByteSink> output;
  std::optional<Muxer> muxer;
  Interleaver interleaver;
  const uint64_t mostBytes;
  std::array<TrackState, TrackSlots> states;
  std::optional<int64_t> visibleFrom; // the time of the first frame that no edit list has hidden in the source
  std::vector<uint32_t> chosen;       // the muxer's tracks, in its order
  struct Block {
    int64_t time;
    std::vector<uint8_t> bytes;
  };
  std::vector<Block> earlyBlocks; // metadata that waits for its track to join a transport stream
  uint32_t muxerRuns = 0;
  bool hasFailed = false, wasInterrupted = false;
  bool isRefused = false;           // by the disk, at the moment
  std::optional<int64_t> retryTime; // while a transport stream is interrupted
  uint64_t givenBytes = 0, muxedBytes = 0, muxedPackets = 0;
  int64_t shift = -plan.start;         // from the times of the packets to those of the file
  int64_t latestTime = 0, endTime = 0; // in the file: where the latest packet begins, and where all end
  int64_t syncedAt = 0, checkedAt = 0;
};

} // namespace orva::containers

// CAVFileWriter writes one record file, and with segments a chain of them, through the engine's file renderer.
//
// The owner fills the stream formats, calls SetEncryptionKey, CheckCreateParameters and Create, sets callbacks and
// start references, feeds packets and calls Destroy. Calls may come from any thread: the members of a synchronized
// group feed one writer. Done callbacks come on a thread for each file, media callbacks on the renderer's; neither
// comes under a lock.
//
// A segment begins with a key frame, and has the sound and the data from then on. Both wait here for the video of their
// time, because the encoder may give out its frames seconds later.
#pragma once

#include "companions/engine/bitstream.h"
#include "core/media_format.h"
#include "core/record/frame_count.h"
#include "core/record/record_file.h"
#include "core/record/record_times.h"
#include "core/record/waiting_packets.h"

#include <bitset>
#include <mutex>

namespace orva {

namespace record_flag {
inline constexpr uint32_t AudioDecidesSegments = 0x20, VideoTimesFromCount = 0x40, AudioTimesFromBytes = 0x80;
inline constexpr uint32_t ConstantRateFormat = 0x400;
inline constexpr uint32_t PassThrough = 0x1000; // a copy of another recording: one file, from its next key frame on
} // namespace record_flag

struct FileRequest {
  std::string name;
  void** physicalObject = nullptr; // receives the growing file, for readers of it
  uint32_t videoFormat = 0, audioFormat = 0;
  uint32_t videoStreams = 1, audioStreams = 1;
  uint32_t segmentKilobytes = 0; // 0 none
  double segmentSeconds = 0;     // 0 none
  uint32_t flags = 0;
  bool wideTransportStream = false;
  bool isOffline = false; // see RendererRecord
  bool failSafe = false;
  double failSafeSeconds[2] = {};
  uint32_t streamValue = 0;                // hint for buffer sizes
  double videoOffset = 0, audioOffset = 0; // seconds by which these streams begin later in each file
};

class CAVFileWriter : public CAVBaseS {
 public:
  CAVFileWriter() = default;
  ~CAVFileWriter() override; // closes, then waits until all files of this writer are finished
  CAVFileWriter(const CAVFileWriter&) = delete;
  CAVFileWriter& operator=(const CAVFileWriter&) = delete;

  void SetEncryptionKey(const char* key);        // null: none
  void SetMediaCallback(MediaCallback callback); // before Create, which drops it if the container can't be streamed
  // Changes the audio format to one that the container of `name` can hold.
  void CheckCreateParameters(const char* name, uint32_t* videoFormat, uint32_t* audioFormat);
  bool Create(const FileRequest& request); // true also when a file is open already
  // Create drops both. `lost` takes the place of `done` for a file that was deleted before it was finished.
  void SetDoneCallback(DoneCallback done, DoneCallback lost = nullptr);

  // Hands the file off to be finished and resets the writer, callbacks included. Returns null when no file was open.
  std::shared_ptr<FileClose> Close(bool log);
  // Returns false when the caller waits and the file was not finished within the time-out. A file with a media callback
  // is always waited for, because its last bytes are delivered now. Hold no lock that the callbacks may need.
  static bool WaitForClose(const std::shared_ptr<FileClose>& close, bool noWait, uint32_t milliseconds);
  // Closes and waits. `close` receives the result of Close.
  bool Destroy(bool noWait, uint32_t milliseconds, bool log, std::shared_ptr<FileClose>* close = nullptr);

  // With no file open there is nothing to do, which is a success. After a new segment could not be opened these fail,
  // until a later key frame succeeds in opening one.
  bool SetVideoStreamBuffer(uint32_t stream, Packet packet);
  bool SetAudioStreamBuffer(uint32_t stream, Packet packet);
  bool SetMetadata(const uint8_t* data, uint32_t length, uint64_t time, uint32_t type);
  void SetMetadataHeader(const MetadataHeader& header, bool wide);
  // The owner's drift correction needs these, and is due when the result is true: on every twentieth frame.
  bool GetRecordedDuration(uint32_t stream, double* seconds, uint64_t* expectedBytes, uint64_t* pcmBytes) const;

  bool IsOpen() const { return Renderer() >= 0; }
  EngineHandle Renderer() const;
  std::string FileName() const;

  void RequestSegment(); // at the next key frame, or audio block where audio decides
  // A segment with these formats begins as soon as one can. The recording has one video and one audio stream.
  void ChangeFormats(const StreamFormat& format, uint32_t videoFormat, uint32_t audioFormat, uint32_t flags);
  void SetStartReference(uint32_t stream, uint64_t time); // after Create

 private:
  struct Segment {
    std::shared_ptr<RecordFile> file;           // null: none is open
    std::bitset<stream_index::Count> hasStream; // set once a stream has brought something for it
    uint64_t bytes = 0;
    int64_t start = 0; // the time in the recording that is 0 in the file
  };
  struct VideoStream {
    uint64_t frames = 0;
    FrameCount count;                   // makes the times, if they are to follow from the count
    std::vector<uint8_t> parameterSets; // the last that came
    int64_t fileStart = 0;              // when its first frame in the current file is shown
    int64_t settled = INT64_MIN;        // every later file begins after this time
    int64_t soundTime = 0;              // of the latest sound that belongs to it
    int64_t soundLead = 0;              // so far the sound has come at most this long before the video of its time
    int64_t soundLag = 0;               // and at most this long behind it
  };
  // A Span is when the content of a packet is heard, on the timeline of the video that belongs to it. A compressed
  // packet is heard before its time, by the priming of its encoder.
  struct Span {
    int64_t begin, end;
    int64_t Middle() const { return begin + (end - begin) / 2; }
  };
  // Record has all that lasts from Create to Close.
  struct Record {
    FileRequest request;
    std::string name; // of the current file: the start time is filled in, the close time not
    RecordTimes times;
    Segment current;
    Segment previous; // stays open for the streams that have not come to the cut
    WaitingPackets waiting;
    std::shared_ptr<RecordFile> newestFile; // also after it was handed off: a wait for it covers all before it
    std::shared_ptr<std::atomic<bool>> hasFailed;
    bool replacesRecording = false; // of the same name, whose later segments are still there
    int64_t cutTime = 0;            // where in the recording the current file begins
    int64_t durationsBefore = 0;    // how many segment durations have passed there
    uint32_t segmentNumber = 0;
    bool isSegmentRequested = false, hasNewFormats = false, hasSegmentFailed = false;
    bool hasLoggedLostData = false, hasLoggedLostSound = false;
    VideoStream video[MaxStreams];
    std::vector<uint8_t> scratch;
    uint64_t pcmBytes[MaxStreams] = {}; // PCM equivalent of the audio written
  };

  bool IsAudioOnly() const;
  int64_t LongestGap() const;
  bool HasFlag(uint32_t flags) const { return record.request.flags & flags; }
  bool OpenFile(bool isFirst);
  std::shared_future<void> LastReport() const;
  bool SetVideoFormats(EngineHandle renderer) const;
  bool SetAudioFormats(EngineHandle renderer) const;
  void LogMissingMedia() const;
  void HandOff(Segment& segment);

  bool IsSegmentDue(uint32_t index, int64_t time, uint32_t length) const;
  void SetOldSegmentsAside();
  std::string NextSegmentName() const;
  int64_t DurationsUntil(uint32_t index, int64_t time) const;
  bool ContinueInNextSegment(const char* caller, uint32_t index, int64_t time);
  bool IsPreviousNeeded(int64_t time, uint32_t streamsEnd) const; // by one of the streams before that index
  bool MayBegin(uint32_t index, int64_t time) const;
  bool AwaitsSound(int64_t time) const;
  bool IsBehind(uint32_t index) const;
  int64_t FileStart() const;
  int64_t OffsetOf(uint32_t index) const;
  std::optional<int64_t> CountedLength(uint32_t audioStream) const;
  bool WriteCountedFrames(uint32_t stream, bool isAtEnd);
  bool WriteVideo(uint32_t stream, Packet packet);
  bool Write(Segment& segment, uint32_t index, Packet packet);
  void MakeSelfContained(uint32_t stream, Packet* keyFrame);
  bool AwaitsKeyFrame() const;

  // ---- These are in file_writer_sound.cpp
  std::optional<uint32_t> VideoOf(uint32_t index) const;
  int64_t StartOfFileFor(uint32_t index) const;
  Span SpanOf(uint32_t index, const Packet& packet) const;
  bool IsDue(uint32_t index, const Packet& packet) const;
  bool WriteWhenDue(uint32_t index, const Packet& packet, uint32_t metadataType = 0);
  bool WriteWaiting(uint32_t index, bool all);
  bool WriteEntry(uint32_t index, const WaitingPackets::Entry& entry);
  void WriteAllWaiting();
  bool WriteWhatPrecedes(uint32_t videoStream, int64_t time);
  bool WriteAudio(uint32_t stream, Packet packet);
  bool WriteAudioTo(Segment& segment, uint32_t index, const Packet& packet);
  bool WriteMetadata(const WaitingPackets::Entry& block);

  PcmFormat PcmOf(uint32_t stream) const;
  uint64_t BytesPerSecond(uint32_t stream) const;
  uint64_t PcmBytesOf(uint32_t stream, uint32_t length) const;

  mutable std::mutex lock; // guards the members below; never held while a close is waited for
  Record record;
  Container container = {};
  std::string encryptionKey;
  DoneCallback done, lost;
  MediaCallback media;
  std::shared_future<void> lastFinished; // ready when every file that this writer has opened is finished
};

} // namespace orva

// CAVFileWriter writes one record file, and with segments a chain of them. It gives each packet its time in the
// recording, a Segmenter decides into which file it goes, and a RecordFile is each of these files.
//
// The owner fills the stream formats, calls SetEncryptionKey and Create, sets callbacks and start references, feeds
// packets and calls Close. Calls may come from any thread: the members of a synchronized group feed one writer. Done
// and media callbacks come on the thread of their file, `orva-file`, and not under a lock.
#pragma once

#include "core/record/parameter_sets.h"
#include "core/record/record_file.h"
#include "core/record/segmenter.h"
#include "platform/leavable_thread.h"

#include <chrono>
#include <mutex>

namespace orva {

class CAVFileWriter : public CAVBaseS, private SegmentOutput {
 public:
  CAVFileWriter() = default;
  ~CAVFileWriter() override; // closes, then waits until all files of this writer are finished
  CAVFileWriter(const CAVFileWriter&) = delete;
  CAVFileWriter& operator=(const CAVFileWriter&) = delete;

  void SetEncryptionKey(const char* key);        // null: none
  void SetMediaCallback(MediaCallback callback); // before Create, which drops it if the container can't be streamed
  // Returns the audio format, or in its place one that the container of `name` can hold.
  static uint32_t CheckCreateParameters(const std::string& name, uint32_t videoFormat, uint32_t audioFormat);
  // Both also return true when a recording is running already. Create waits for the disk, for two seconds at most.
  // Begin does not wait: WaitUntilOpen tells whether the file could be opened. Packets are queued until it is open, so
  // a slow disk costs none.
  bool Create(const FileRequest& request) { return Begin(request) && WaitUntilOpen(); }
  bool Begin(const FileRequest& request);
  // False: there can be no file, and nothing is recorded or reported.
  bool WaitUntilOpen(std::chrono::milliseconds limit = platform::Patience);
  void Abandon(); // what Begin has begun, before the first packet
  // Create removes both. A file that could not be written to its end is reported by `lost` and then by `done`; one that
  // is empty or was deleted, by `lost` alone.
  void SetDoneCallback(DoneCallback done, DoneCallback lost = nullptr);

  // Hands the file off to be finished and resets the writer, callbacks included. Returns null when no file was open.
  std::shared_ptr<FileClose> Close(bool log);

  // These return true when no file is open. Where no new segment can begin, the recording goes on in its current file.
  // If that could not be opened, they return false until a later key frame begins another. While the disk refuses data,
  // they return false for all streams.
  bool SetVideoStreamBuffer(uint32_t stream, Packet packet);
  bool SetAudioStreamBuffer(uint32_t stream, Packet packet);
  bool SetMetadata(const uint8_t* data, uint32_t length, uint64_t time);
  void SetMetadataHeader(const MetadataHeader& header, bool wide);
  // These are for the owner's drift correction, which is due when the result is true: on every twentieth frame.
  bool GetRecordedDuration(uint32_t stream, double* seconds, uint64_t* expectedBytes, uint64_t* pcmBytes) const;

  bool IsOpen() const { return Component() >= 0; }
  EngineHandle Component() const;
  std::string FileName() const;
  std::shared_ptr<medical::Examination> Examination() const; // null where no DICOM recording runs

  void RequestSegment(); // at the next key frame, or audio block where audio decides
  // A segment with these formats begins as soon as one can. The recording has one video and one audio stream.
  void ChangeFormats(const StreamFormat& format, uint32_t videoFormat, uint32_t audioFormat, uint32_t flags);
  void SetStartReference(uint32_t stream, uint64_t time); // after Create

 private:
  struct Segment {
    std::shared_ptr<RecordFile> file; // null: none is open
    int64_t start = 0;                // the time in the recording that is 0 in the file
  };
  struct VideoStream {
    uint64_t frames = 0; // with those that have been left out
    uint64_t packets = 0;
    std::optional<int64_t> firstTime;
    ParameterSets parameterSets;
  };
  // Record has all that lasts from Begin to Close.
  struct Record {
    FileRequest request;
    std::shared_ptr<RecordParts> parts;
    RecordTimes times;
    Segment current;
    std::shared_ptr<RecordFile> newestFile; // also after it was handed off: a wait for it covers all before it
    std::shared_ptr<std::atomic<bool>> hasFailed;
    bool isLosing = false; // the current file takes nothing at the moment
    bool hasLoggedLostData = false;
    VideoStream video[MaxStreams];
    uint64_t pcmBytes[MaxStreams] = {}; // PCM equivalent of the audio written
  };

  bool IsAudioOnly() const;
  bool HasFlag(uint32_t flags) const { return record.request.flags & flags; }
  SegmentRules Rules() const;
  bool CreateFile(bool isFirst, int64_t start, void** physicalObject = nullptr);
  int64_t StartOf(int64_t time) const;
  void Reset();
  void LogMissingMedia() const;
  std::string NameOfCurrent() const;
  void HandOffCurrent();

  bool AwaitsKeyFrame() const;
  void CountFrame(uint32_t stream, const Packet& packet);
  bool Place(uint32_t index, std::optional<int64_t> counted, Packet packet);

  bool BeginFile(uint32_t index, int64_t time) override;
  bool PutIntoFile(uint32_t index, const Packet& packet, bool isFirst) override;
  bool CanBeginFile() const override;
  bool PutDataIntoFile(const Packet& block, bool isFirst);

  PcmFormat PcmOf(uint32_t stream) const;
  uint64_t BytesPerSecond(uint32_t stream) const;
  uint64_t PcmBytesOf(uint32_t stream, uint32_t length) const;
  std::optional<int64_t> CountedLength(uint32_t audioStream) const;

  mutable std::mutex lock; // guards the members below; never held while a close is waited for
  Record record;
  Segmenter segmenter{*this};
  Container container = {};
  std::string encryptionKey;
  DoneCallback done, lost;
  MediaCallback media;
  std::vector<std::shared_future<void>> unfinished; // each is ready when one of this writer's files is finished
  std::shared_future<void> lastBytes;               // likewise, for the latest that calls the host back
};

} // namespace orva

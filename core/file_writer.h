// CAVFileWriter: one record file, and with segments a chain of them, written through the engine's file renderer.
// The owner calls SetEncryptionKey, CheckCreateParameters, Create, sets callbacks and start references, feeds buffers
// and calls Destroy. Input calls are serialised by the owner. Finished files are closed, renamed and reported on
// threads of their own, one per file.
#pragma once

#include "companions/engine/engine.h"
#include "core/file_name.h"
#include "core/media_format.h"

#include <atomic>
#include <memory>
#include <string>

namespace orva {

namespace record_flag {
inline constexpr uint32_t AudioDecidesSegments = 0x20, VideoTimesFromCount = 0x40, AudioTimesFromBytes = 0x80;
inline constexpr uint32_t ConstantRateFormat = 0x400, PassThrough = 0x1000;
} // namespace record_flag

// Callbacks are named by what they receive in front of the file name or the sample.
struct DeviceDoneCallback { // (handle, number, fileName, user)
  void (*function)(void* handle, uintptr_t number, const char* fileName, void* user) = nullptr;
  void* user = nullptr;
  void* handle = nullptr;
  uintptr_t number = 0;
};
struct RecorderDoneCallback { // (number, fileName, user)
  void (*function)(uintptr_t number, const char* fileName, void* user) = nullptr;
  void* user = nullptr;
  uintptr_t number = 0;
};
struct DeviceMediaCallback { // (handle, number, time, data, length, user)
  void (*function)(void* handle, uintptr_t number, double time, uint8_t* data, uint32_t length, void* user) = nullptr;
  void* user = nullptr;
  void* handle = nullptr;
  uintptr_t number = 0;
};
struct RecorderMediaCallback { // (number, time, data, length, user)
  void (*function)(uintptr_t number, double time, uint8_t* data, uint32_t length, void* user) = nullptr;
  void* user = nullptr;
  uintptr_t number = 0;
};

struct FileRequest {
  std::string name;
  void** physicalObject = nullptr; // receives the growing file, for readers of it
  uint32_t videoFormat = 0, audioFormat = 0;
  uint32_t videoStreams = 1, audioStreams = 1;
  uint32_t segmentKilobytes = 0; // 0 none
  double segmentSeconds = 0;     // 0 none
  uint32_t flags = 0;
  bool wideTransportStream = false;
  bool failSafe = false;
  double failSafeSeconds[2] = {};
  uint32_t streamValue = 0;                // hint for buffer sizes
  double videoOffset = 0, audioOffset = 0; // seconds, added to the first samples of each file
};

// A close that the caller may wait for later.
class FileClose {
 public:
  virtual ~FileClose() = default;
  virtual bool Wait(uint32_t milliseconds) = 0; // 0xFFFFFFFF: without limit
};

class CAVFileWriter : public CAVBaseS {
 public:
  CAVFileWriter();
  ~CAVFileWriter() override; // closes, then waits until all files of this writer are finished
  CAVFileWriter(const CAVFileWriter&) = delete;
  CAVFileWriter& operator=(const CAVFileWriter&) = delete;

  uint32_t SetEncryptionKey(const char* key); // null: none
  uint32_t CheckCreateParameters(const char* name, uint32_t* videoFormat, uint32_t* audioFormat);
  uint32_t Create(const FileRequest& request); // 1 done (or already open), 0 failed
  // 1 closed or handed off, 0 when the file was not finished within the time-out. `close` then receives the rest of the
  // wait.
  uint32_t Destroy(bool noWait, uint32_t milliseconds, bool log, std::shared_ptr<FileClose>* close = nullptr);

  // 1 written, 0 refused. With no file open there is nothing to do: 1; after a failed new segment: 0.
  uint32_t SetVideoStreamBuffer(const uint8_t* data, uint32_t stream, uint32_t length, uint32_t keyFrame,
                                uint64_t presentationTime, uint64_t decodeTime);
  uint32_t SetAudioStreamBuffer(const uint8_t* data, uint32_t stream, uint32_t length, uint64_t time);
  uint32_t SetMetadata(const uint8_t* data, uint32_t length, uint64_t time, uint32_t type);
  void SetMetadataHeader(const MetadataHeader& header, bool wide);
  // For the owner's drift correction; 1 on every twentieth frame.
  uint32_t GetRecordedDuration(uint32_t stream, double* seconds, uint64_t* expectedBytes, uint64_t* pcmBytes) const;

  bool IsOpen() const { return renderer >= 0; }
  Container Kind() const { return container; }
  const std::string& FileName() const { return currentName; }
  EngineHandle Renderer() const { return renderer; }

  void RequestSegment() { segmentRequested = true; } // at the next key frame, or audio block where audio decides
  uint64_t VideoEndTime(uint32_t stream) const { return videoClocks[stream].end; }
  uint64_t AudioEndTime(uint32_t stream) const { return audioClocks[stream].end; }
  void SetStartReference(uint32_t stream, uint64_t time) { startReference[stream] = time; } // after Create

  // Set after Create; both Create and Destroy clear the done callbacks. Media callbacks are set before Create.
  DeviceDoneCallback done1, done3;
  RecorderDoneCallback done2;
  DeviceMediaCallback media1;
  RecorderMediaCallback media2;

 private:
  struct StreamClock {
    uint64_t base = 0;         // time that is 0 in the current file
    uint64_t start = 0;        // first time of the whole recording
    uint64_t last = 0;         // times never go backwards within a file
    uint64_t end = 0;          // last relative time, with the stream's offset
    uint64_t delay = 0;        // of the first sample behind the start of the file
    uint64_t blocks = 0;       // in the current file
    uint64_t recordBlocks = 0; // in the whole recording
  };
  struct PlacedTime {
    uint64_t time, delay;
  };
  struct PendingCloses;
  struct CloseJob;

  static int on_process_file_writer_buffer(double time, uint8_t* data, uint32_t length, uint32_t flags, void* writer);
  static int on_process_file_burning_writer_buffer(double time, uint8_t* data, uint32_t length, uint32_t flags,
                                                   void* drive);

  bool HasMediaCallback() const { return media1.function || media2.function; }
  bool IsSoundOnly() const {
    return container == Container::Wma || container == Container::Wav || container == Container::Mp3;
  }
  bool FindDisc();
  EngineHandle OpenRenderer(bool failSafe, bool wide);
  bool PrepareRenderer(EngineHandle handle);
  bool SetVideoFormats(EngineHandle handle);
  bool SetAudioFormats(EngineHandle handle);
  uint64_t BytesPerSecond(uint32_t stream) const;
  bool SegmentIsDue(const StreamClock& clock, uint64_t time, uint32_t length) const;
  bool ContinueInNextSegment(const char* caller, uint64_t stamp);
  std::string NextSegmentName() const;
  PlacedTime PlaceInFile(StreamClock& clock, uint64_t time, uint64_t stamp, uint32_t stream, double offset);
  uint64_t FirstSampleDelay(StreamClock& clock, uint64_t stamp, uint32_t stream);
  std::shared_ptr<FileClose> HandOff();
  void ResetStreams();
  void Reset();

  std::string nameTemplate, currentName, encryptionKey;
  bool hasEncryptionKey = false, isKeyRefused = false;
  EngineHandle renderer = NoComponent;
  Container container = Container::Avi;
  char discDrive = 0; // letter of real-time disc recording, 0 none
  FileRequest request;
  uint64_t segmentVideoBytes = 0, segmentAudioBytes = 0;
  uint64_t pcmBytes[MaxStreams] = {}; // that the written sound stands for, whole recording
  uint32_t aacFrameBytes[MaxStreams] = {};
  StreamClock videoClocks[MaxStreams], audioClocks[MaxStreams], metadataClock;
  uint64_t startReference[MaxStreams] = {};
  uint64_t fileOrigin = 0; // stamp of the first sample of the current file, of any stream
  bool hasFileOrigin = false;
  std::atomic<bool> segmentRequested = false;
  bool segmentFailed = false;
  uint32_t segmentNumber = 0;
  std::shared_ptr<PendingCloses> pendingCloses;
};

} // namespace orva

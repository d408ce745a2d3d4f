// RecordFile is one file of a recording, from the creation of its renderer to the done callback. The writer opens it,
// feeds the renderer and hands it off; it is then finished, renamed and reported on its own thread. Neither that thread
// nor the renderer's touches the writer.
#pragma once

#include "companions/engine/api/file_writer.h"
#include "core/api/status.h"
#include "core/media_format.h"
#include "core/record/open_files.h"
#include "core/runtime/background.h"
#include "platform/program.h"

#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <span>

namespace orva {

enum class Container : uint32_t; // containers/container.h has what is true of each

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

// Both may be called after the writer is gone, so they must own what they use.
using DoneCallback = std::function<void(const char* fileName)>;
using MediaCallback = std::function<void(double time, uint8_t* data, uint32_t length)>; // the muxed bytes

// FileClose is a close that the caller may wait for later.
class FileClose {
 public:
  static constexpr uint32_t NoTimeLimit = 0xFFFFFFFF;

  virtual ~FileClose() = default;
  // Waits until the file is finished and reported. Inside a callback that this would wait for, it returns true at once.
  virtual bool Wait(uint32_t milliseconds) = 0;
  virtual bool CallsBackMedia() const = 0;
  // Says that a file of the recording could not be written to its end. This is final once a wait has succeeded.
  virtual bool HasFailed() const = 0;

  Status WaitForStatus(uint32_t milliseconds); // what a stop that waits returns
};

class RecordFile final : public FileClose, public std::enable_shared_from_this<RecordFile> {
 public:
  struct Target {
    FileRequest request;
    std::string name; // of this file
    Container container = {};
    std::string key = {};
    bool isLaterSegment = false;
    int64_t start = 0; // see RendererRecord
    MediaCallback media;
    const void* writer = nullptr; // only tells the files of one writer from those of others
    // This is ready when the writer's file before this one is finished. Bytes and reports of this one wait for it.
    std::shared_future<void> previous;
    // This is ready when the recording's file before this one is reported, so that the reports come in order.
    std::shared_future<void> previousReport;
    std::shared_ptr<std::atomic<bool>> hasRecordFailed; // one for all files of a recording
  };

  explicit RecordFile(Target target);
  ~RecordFile() override; // one that was not handed off is finished here, without a report

  bool Open(std::span<const StreamFormat> streams);
  void HandOff(const DoneCallback& done, const DoneCallback& lost); // `lost`: instead, when there is no file to report

  EngineHandle Renderer() const { return renderer; }
  bool HasDiscFailed() const { return hasDiscFailed; }
  std::shared_future<void> Finished() const { return finished; } // comes before the report
  std::shared_future<void> Reported() const { return reported; }

  bool Wait(uint32_t milliseconds) override;
  bool CallsBackMedia() const override { return bool(target.media); }
  bool HasFailed() const override { return *target.hasRecordFailed; }
  static bool IsInMediaCallback(const void* writer); // on this thread
  static bool GoesToDisc(const std::string& name);

 private:
  static int on_process_file_writer_buffer(double time, uint8_t* data, uint32_t length, uint32_t flags, void* file);
  static int on_process_file_burning_writer_buffer(double time, uint8_t* data, uint32_t length, uint32_t flags,
                                                   void* file);
  bool Claim();
  bool OpenOnDisc();
  std::string RendererName() const;
  bool SetVideoFormats(std::span<const StreamFormat> streams) const;
  bool SetAudioFormats(std::span<const StreamFormat> streams) const;
  bool EndRenderer();
  void FileCloseThread(const platform::LocalTime& closeTime, const DoneCallback& done, const DoneCallback& lost);
  bool IsMissing() const;
  void Rename(const platform::LocalTime& closeTime) const;

  const Target target;
  std::string workingDirectory; // when the file was opened: the host may change it
  std::optional<FileClaim> claim;
  std::optional<UnloadDelay> unloadDelay; // from the hand-off until the file is finished
  EngineHandle renderer = NoComponent;
  char discDrive = 0; // letter of real-time disc recording, 0 none
  std::atomic<bool> hasDiscFailed = false;
  std::promise<void> finishing, reporting;
  const std::shared_future<void> finished = finishing.get_future(), reported = reporting.get_future();
};

} // namespace orva

// RecordFile is one file of a recording, from its creation to the done callback. A CAVFileWriter creates it, feeds its
// component of the engine and hands it off, all without waiting for the disk. One thread, the component's, opens the
// file, writes it, finishes, renames and reports it, and never touches the CAVFileWriter.
#pragma once

#include "core/api/status.h"
#include "core/media_format.h"
#include "core/record/record_parts.h"
#include "core/runtime/background.h"
#include "core/runtime/services.h"
#include "engine/api/file_writer.h"
#include "platform/program.h"

#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <span>

namespace orva {

enum class Container : uint32_t; // containers/container.h has what is true of each

// This flag stands among the ORVA_RECORD_ flags of the host: a copy of another recording, from its next key frame on.
inline constexpr uint32_t PassThroughFlag = 0x1000;

struct FileRequest {
  std::string name;
  void** physicalObject = nullptr; // receives the growing file, for readers of it
  bool isReadWhileItGrows = false; // all files of the recording; the writer fills this in
  uint32_t videoFormat = 0, audioFormat = 0;
  uint32_t videoStreams = 1, audioStreams = 1;
  uint32_t segmentKilobytes = 0; // 0 none
  double segmentSeconds = 0;     // 0 none
  uint32_t flags = 0;
  bool isOffline = false; // see FileWriterRecord
  bool failSafe = false;
  double failSafeSeconds = 0;
  double videoOffset = 0, audioOffset = 0; // seconds by which these streams begin later in each file
  // All files of the recording keep what the configuration said as it began. The writer fills this in.
  std::string playlistDirectory = {}, playlistName = {};
  // The patient and study of a DICOM recording. Null: those of the settings as it begins.
  std::shared_ptr<medical::Examination> examination = nullptr;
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

  // What a stop that waits returns. `isHeldUp` is for a call of the host's, see WaitUnlessHeldUp.
  Status WaitForStatus(
      uint32_t milliseconds, const std::function<bool()>& isHeldUp = [] { return false; });
};

class RecordFile final : public FileClose, public FilePlace, public std::enable_shared_from_this<RecordFile> {
 public:
  struct Target {
    FileRequest request;
    Container container = {};
    std::string key = {};
    std::string name;              // by which the host knows the file until it is open
    platform::LocalTime time = {}; // when it begins
    bool isLaterSegment = false;
    int64_t start = 0; // see FileWriterRecord
    MediaCallback media;
    // Reports at once that the file can't be opened. It is null for the first file, where the start fails instead, and
    // while the recording is losing packets already, which has been reported.
    DoneCallback lost;
    const void* writer = nullptr; // only tells the files of one writer from those of others
    // These keep files in order. They are ready when the file before this one has its name, when it has been reported,
    // and when the writer's last file with muxed bytes for the host has delivered them.
    std::shared_future<void> previousOpening, previousReport, previousBytes;
    std::shared_ptr<std::atomic<bool>> hasRecordFailed; // one for all files of a recording
  };

  // `parts` are those of its recording, which give the file its name and its place.
  RecordFile(Target target, std::shared_ptr<RecordParts> parts);

  // A codec that the container can't hold fails here, and not on every packet. `physicalObject` may be null.
  bool Create(std::span<const StreamFormat> streams, void** physicalObject);
  void Discard(); // before the first packet: there will be no file, and no report
  // `lost` comes first when the file could not be written to its end, and alone when there is none.
  void HandOff(const DoneCallback& done, const DoneCallback& lost);

  EngineHandle Component() const { return component; }
  std::string Name() const;
  bool HasDiscFailed() const { return hasDiscFailed; }
  std::shared_future<void> Opened() const { return opened; }     // or it can't be
  std::shared_future<void> Finished() const { return finished; } // comes before the report
  std::shared_future<void> Reported() const { return reported; }

  bool Wait(uint32_t milliseconds) override;
  bool CallsBackMedia() const override { return bool(target.media); }
  bool HasFailed() const override { return *target.hasRecordFailed; }
  static bool IsInMediaCallback(const void* writer); // on this thread
  static bool GoesToDisc(const std::string& name);
  // Returns whether both go to discs, but not to the same. Then one need not end before the other begins.
  static bool GoToTwoDiscs(const std::string& name, const std::string& other);

 private:
  static int on_process_file_writer_buffer(double time, uint8_t* data, uint32_t length, uint32_t flags, void* file);
  static int on_process_file_burning_writer_buffer(double time, uint8_t* data, uint32_t length, uint32_t flags,
                                                   void* file);
  bool SetVideoFormats(std::span<const StreamFormat> streams) const;
  bool SetAudioFormats(std::span<const StreamFormat> streams) const;

  // ---- These run on the file's thread
  bool Open(platform::OutputFile* file, std::string* path) override;
  void Begin() override;
  bool HasTime() const override { return !parts->HasEnded(); }
  void Leave(bool isComplete) override;
  bool OpenPart(platform::OutputFile* file, std::string* path);
  bool OpenOnDisc();
  void Report(const DoneCallback& report);

  const Target target;
  const bool isForDisc;      // the burning driver of a drive writes it
  const bool isForHostAlone; // there are only muxed bytes
  EngineHandle component = NoComponent;

  // ---- The hand-off settles these for the file's thread
  bool isDiscarded = false;
  platform::LocalTime closeTime = {};
  DoneCallback done, lost;
  std::optional<UnloadDelay> unloadDelay; // until the file is finished

  std::shared_ptr<RecordParts> parts;      // until it is finished
  std::optional<LibraryServices> database; // until then, if the file gets a row in it
  mutable std::mutex nameLock;             // guards the part's name
  RecordPart part;
  std::optional<FileClaim> discClaim;
  bool hasBegun = false, isLossKnown = false;
  std::atomic<bool> hasDiscFailed = false;
  std::promise<void> opening, finishing, reporting;
  const std::shared_future<void> opened = opening.get_future(), finished = finishing.get_future(),
                                 reported = reporting.get_future();
};

} // namespace orva

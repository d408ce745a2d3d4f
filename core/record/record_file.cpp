/*
 * Takes one file of a recording through its life, from two sides. The writer's calls set up the
 * component in Create and give it up in Discard or HandOff. On the file's own thread, Open, Begin,
 * the write callbacks and Leave do the rest. The file goes to a disk, through the burning driver
 * to a disc, or only as muxed bytes to the host. Three promises, for opening, finishing and
 * reporting, keep successive files in order and release waiting callers, so each must be set after
 * a failure too.
 */
#include "core/record/record_file.h"

#include "companions/ascii.h"
#include "core/api/failure.h"
#include "core/api/host_callback.h"
#include "core/api/status.h"
#include "core/disc/burning_driver.h"
#include "core/record/file_name.h"
#include "core/runtime/log.h"
#include "core/video_format.h"
#include "engine/component_names.h"
#include "engine/containers/container.h"
#include "engine/engine.h"

#include <filesystem>
#include <utility>

namespace orva {
namespace {

// Both are kept per thread. They tell Wait that it was called from a callback on a thread whose
// progress it would wait for.
thread_local const void* writerInMediaCallback = nullptr;
thread_local const RecordFile* fileInReport = nullptr;

// Something must follow the root: "E:\a" names a drive here, "E:\" alone does not.
bool NamesDrive(const std::string& name) { return name.size() > 3 && name.compare(1, 2, ":\\") == 0; }

// A file without a predecessor has an empty future, on which waiting is not allowed.
void WaitFor(const std::shared_future<void>& event) {
  if (event.valid()) event.wait();
}

} // namespace

Status FileClose::WaitForStatus(uint32_t milliseconds, const std::function<bool()>& isHeldUp) {
  const auto isFinished = [this](std::chrono::milliseconds step) { return Wait(uint32_t(step.count())); };
  const auto limit = milliseconds == NoTimeLimit ? WithoutLimit : std::chrono::milliseconds(milliseconds);
  if (!WaitUnlessHeldUp(isFinished, isHeldUp, limit))
    return Fail(status::TimedOut, "the file is still being finished, after %u ms at most", milliseconds);
  // The flag is read only after the wait has succeeded, because Leave may set it until then.
  return HasFailed() ? Fail(status::Failed, "the file could not be written to its end") : status::Success;
}

RecordFile::RecordFile(Target wanted, std::shared_ptr<RecordParts> parts)
    : target(std::move(wanted)),
      isForDisc(GoesToDisc(target.name)),
      isForHostAlone(CallsBackMedia() && IsBareExtension(target.name)),
      parts(std::move(parts)) {}

// The name is one such as "E:\cap.ts", and the burning driver of drive E is started.
bool RecordFile::GoesToDisc(const std::string& name) { return NamesDrive(name) && disc::IsStarted(name[0]); }

bool RecordFile::GoToTwoDiscs(const std::string& name, const std::string& other) {
  return GoesToDisc(name) && GoesToDisc(other) && ToUpper(name[0]) != ToUpper(other[0]);
}

// A further segment has no name before it is open: the one that the host has asked for is that of the first, which may
// be complete.
std::string RecordFile::Name() const {
  const std::lock_guard guard(nameLock);
  // A later segment on disk has an empty name until OpenPart has stored its part.
  const bool hasFixedName = !target.isLaterSegment || isForDisc || isForHostAlone;
  return part.name.empty() && hasFixedName ? target.name : part.name;
}

// ---- Creation

bool RecordFile::Create(std::span<const StreamFormat> streams, void** physicalObject) {
  const ContainerFormat& format = FormatOf(target.container);
  const FileRequest& request = target.request;
  if (isForDisc && !format.fitsDisc) {
    WriteLog("\"%s\" can't be recorded: only TS and FLV can be written straight onto a disc", target.name);
    return false;
  }
  if (NamesDrive(target.name) && disc::MustBeStarted(target.name[0])) {
    WriteLog("\"%s\" can't be recorded: the drive is not started", target.name);
    return false;
  }
  // The write callbacks get this object back as `file`. For `place`, a shared_ptr must own it
  // already, so Create can't be called on a plain local object.
  FileWriterRecord record = {.context = this,
                             .isReadWhileItGrows = request.isReadWhileItGrows,
                             .isLaterSegment = target.isLaterSegment,
                             .isOffline = request.isOffline,
                             .start = target.start,
                             .place = shared_from_this(),
                             .examination = request.examination};
  // Only a file without a callback takes over the request for fail-safe writing.
  if (isForDisc)
    record.callback = on_process_file_burning_writer_buffer;
  else if (CallsBackMedia())
    record.callback = on_process_file_writer_buffer;
  else
    record.failSafe = request.failSafe;
  if (!request.playlistDirectory.empty()) record.playlistDirectory = request.playlistDirectory.c_str();
  if (!request.playlistName.empty()) record.playlistName = request.playlistName.c_str();
  if (format.isListed) database.emplace();
  const FileWriterName name = {isForDisc ? format.streamName : target.name};
  component = LUMSDK_CREATE(name.Text().c_str(), 0, record);
  // The key and all formats are set before the component runs. The first refusal skips the rest
  // and makes the start fail.
  if (component < 0 || !LUMSDK_FILE_SET_ENCRYPT_KEY(component, target.key.empty() ? nullptr : target.key.c_str()) ||
      !SetVideoFormats(streams) || !SetAudioFormats(streams))
    return false;
  if (physicalObject) LUMSDK_FILE_GET_PHYSICAL_OBJECT(component, physicalObject);
  if (record.failSafe) LUMSDK_FILE_SET_FAILSAFE_DURATION(component, uint64_t(SecondsToTicks(request.failSafeSeconds)));
  return LUMSDK_RUN(component);
}

bool RecordFile::SetVideoFormats(std::span<const StreamFormat> streams) const {
  const FileRequest& request = target.request;
  // Video and audio share the entries: video stream 0 and audio stream 0 both read streams[0]. So
  // the span needs as many entries as the larger of the two counts.
  for (uint32_t i = 0; i < request.videoStreams && !FormatOf(target.container).IsAudioOnly(); ++i) {
    const StreamFormat& format = streams[i];
    if (!format.width || !format.height) continue;
    const uint32_t fourCc = StreamFourCc(request.videoFormat, format.colorSpace);
    if (!LUMSDK_FILE_SET_VIDEO_STREAM_FORMAT_EX(component, i, fourCc, format.width, format.height, format.frameRate) ||
        !LUMSDK_FILE_SET_VIDEO_ASPECT(component, i, format.aspectX, format.aspectY))
      return false;
  }
  return true;
}

bool RecordFile::SetAudioFormats(std::span<const StreamFormat> streams) const {
  // This starts as true only for a container without video, and the first complete audio format
  // clears it. A video file without sound therefore passes.
  bool lacksAudio = FormatOf(target.container).IsAudioOnly();
  for (uint32_t i = 0; i < target.request.audioStreams; ++i) {
    const StreamFormat& format = streams[i];
    if (!format.channels || !format.bitsPerSample || !format.sampleRate) continue;
    lacksAudio = false;
    if (!LUMSDK_FILE_SET_AUDIO_STREAM_FORMAT_EX(component, i, target.request.audioFormat, format.channels,
                                                format.bitsPerSample, format.sampleRate) ||
        (format.aacCore && !LUMSDK_FILE_SET_AAC_CORE(component, i, *format.aacCore)))
      return false;
  }
  if (lacksAudio) WriteLog("CAVFileWriter::Create( %s ) FAIL!! THERE IS NO SOUND FOR IT", target.name);
  return !lacksAudio;
}

void RecordFile::Discard() {
  // The flag is set before the component is destroyed, as Leave reads it on the file's thread and
  // then neither renames nor reports.
  isDiscarded = true;
  DiscardFile(component);
  LUMSDK_DESTROY(std::exchange(component, NoComponent));
}

void RecordFile::HandOff(const DoneCallback& newDone, const DoneCallback& newLost) {
  // All of this is stored before the component is destroyed, because Leave uses it on the file's
  // thread.
  closeTime = platform::ReadLocalTime();
  done = newDone;
  lost = newLost;
  unloadDelay.emplace();
  LUMSDK_DESTROY(std::exchange(component, NoComponent));
}

// ---- On the file's thread: its start

bool RecordFile::Open(platform::OutputFile* file, std::string* path) {
  WaitFor(target.previousOpening);
  const bool isOpen = OpenPart(file, path);
  // This is set after a failure too, or the next file would wait in its Open for ever.
  opening.set_value();
  // The loss of a later segment is reported here, so Leave must not report it a second time.
  isLossKnown = !isOpen && target.isLaterSegment;
  if (isLossKnown) Report(target.lost); // The packets that wait for it are lost.
  return isOpen;
}

bool RecordFile::OpenPart(platform::OutputFile* file, std::string* path) {
  if (isForDisc) return OpenOnDisc();
  if (isForHostAlone) return true;
  RecordPart opened;
  // The file is opened before the lock is taken, so that Name() doesn't have to wait for the disk.
  if (!parts->Open(target.time, &opened, file)) return false;
  *path = opened.path;
  const std::lock_guard guard(nameLock);
  part = std::move(opened);
  return true;
}

bool RecordFile::OpenOnDisc() {
  const char drive = target.name[0];
  discClaim = FileClaim::ForDisc(drive, parts->Owner());
  // The driver gets the path without its drive: "\cap.ts" for "E:\cap.ts".
  if (discClaim && disc::CreateFile(drive, target.name.c_str() + 2) == disc::Done) return true;
  WriteLog("\"%s\" can't be recorded: %s", target.name,
           discClaim ? "the disc takes no file of this name" : "another recording goes to this disc");
  discClaim.reset();
  return false;
}

// ---- Its content

void RecordFile::Begin() {
  hasBegun = true;
  parts->MarkBegun(target.isLaterSegment);
  if (!part.path.empty()) platform::SyncDirectory(std::filesystem::path(part.path).parent_path()); // it may be new
}

int RecordFile::on_process_file_writer_buffer(double time, uint8_t* data, uint32_t length, uint32_t, void* file) {
  const Target& target = static_cast<RecordFile*>(file)->target;
  WaitFor(target.previousBytes); // the bytes of two files must not mix
  // While this is set, a Wait that the host calls from its callback returns at once. Otherwise
  // this thread would wait for itself.
  writerInMediaCallback = target.writer;
  target.media(time, data, length);
  writerInMediaCallback = nullptr;
  return 1;
}

int RecordFile::on_process_file_burning_writer_buffer(double, uint8_t* data, uint32_t length, uint32_t, void* file) {
  RecordFile& self = *static_cast<RecordFile*>(file);
  const int result = disc::WriteFile(self.target.name[0], data, length);
  if (result != disc::Done) {
    WriteLog("on_process_file_burning_writer_buffer( %C, %08X, bytes = %d, returns = %d )", self.target.name[0], 0,
             length, result);
    // The callback returns 1 all the same. The failure is kept for Leave, which then counts the
    // file as not written.
    self.hasDiscFailed = true;
  }
  return 1;
}

// The writer must not be null, since null stands for a thread outside these callbacks.
bool RecordFile::IsInMediaCallback(const void* writer) { return writerInMediaCallback == writer; }

// ---- Its end

void RecordFile::Leave(bool isComplete) {
  if (discClaim && disc::CloseFile(target.name[0]) != disc::Done) hasDiscFailed = true;
  const bool isWritten = isComplete && !hasDiscFailed;
  // All files of the recording share this flag, so one failure marks the whole recording. It is
  // set before the promises, whose waiters read it.
  if (!isWritten && !isDiscarded) *target.hasRecordFailed = true;
  const bool isMissing =
      !isWritten && !isForHostAlone && !isForDisc && (!hasBegun || parts->IsMissing(part)); // else it is an older file
  // The file gets its final name while its lock and claim are still held.
  if (!part.path.empty() && !isMissing && !isDiscarded) {
    parts->Rename(part, closeTime);
    platform::SyncDirectory(std::filesystem::path(part.path).parent_path());
  }
  part.lock = {}; // before the claim, whose next owner locks the file
  part.claim.reset();
  // This has to be fetched before the parts are released below.
  const std::shared_ptr<OldSegments> oldSegments = parts->HasEnded() ? parts->SegmentsBeingRenamed() : nullptr;
  parts.reset();
  discClaim.reset();
  // The segments of an older recording are getting other names. A host that hears of the end should not find them among
  // the new ones; but thousands of them take too long to wait for.
  constexpr std::chrono::milliseconds Moment(1000);
  if (oldSegments) oldSegments->WaitForAll(Moment);
  database.reset();
  WaitFor(target.previousBytes);
  finishing.set_value();
  unloadDelay.reset();
  WaitFor(target.previousReport);
  if (!isDiscarded && !isLossKnown) {
    // A complete file gives `done` alone, one that was cut short gives `lost` and then `done`, and
    // a missing one gives `lost` alone.
    if (!isWritten) Report(lost); // The calls that fed the file had returned before the disk refused its end.
    if (!isMissing) Report(done);
  }
  // It is set even where nothing was reported, since Wait and the next file's report depend on it.
  reporting.set_value();
}

void RecordFile::Report(const DoneCallback& report) {
  fileInReport = this;
  if (report) report(Name().c_str());
  fileInReport = nullptr;
}

bool RecordFile::Wait(uint32_t milliseconds) {
  // The writers are compared, not the files. If the report of file 1 waits for file 2 of the same
  // writer, file 2 in turn waits for that report to return, and neither would go on.
  const bool isInReport = fileInReport && fileInReport->target.writer == target.writer;
  if (isInReport || IsInMediaCallback(target.writer)) return true;
  // With 0 this only asks whether the file has been reported.
  if (milliseconds != NoTimeLimit)
    return reported.wait_for(std::chrono::milliseconds(milliseconds)) == std::future_status::ready;
  reported.wait();
  return true;
}

} // namespace orva

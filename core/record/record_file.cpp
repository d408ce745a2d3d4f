#include "core/record/record_file.h"

#include "companions/engine/component_names.h"
#include "companions/engine/containers/container.h"
#include "core/api/failure.h"
#include "core/api/status.h"
#include "core/disc/burning_driver.h"
#include "core/record/file_name.h"
#include "core/runtime/configuration.h"
#include "core/runtime/log.h"
#include "core/runtime/services.h"
#include "core/video_format.h"
#include "platform/thread.h"

#include <filesystem>
#include <thread>
#include <utility>

namespace orva {
namespace {

thread_local const void* writerInMediaCallback = nullptr;
thread_local const RecordFile* fileBeingClosed = nullptr;

} // namespace

Status FileClose::WaitForStatus(uint32_t milliseconds) {
  if (!Wait(milliseconds)) return Fail(status::TimedOut, "the file is still being finished after %u ms", milliseconds);
  return HasFailed() ? Fail(status::Failed, "the file could not be written to its end") : status::Success;
}

RecordFile::RecordFile(Target target) : target(std::move(target)) {}

RecordFile::~RecordFile() { EndRenderer(); }

// ---- Opening

// A codec that the container cannot hold fails here, and not on every packet.
bool RecordFile::Open(std::span<const StreamFormat> streams) {
  if (!Claim()) return false;
  const std::string playlistDirectory = configuration.PlaylistDirectory(), playlistName = configuration.PlaylistName();
  RendererRecord record = {.flag = configuration.fileRendererFlag && !discDrive ? -1 : 0,
                           .context = this,
                           .isLaterSegment = target.isLaterSegment,
                           .isOffline = target.request.isOffline,
                           .start = target.start};
  if (discDrive)
    record.callback = on_process_file_burning_writer_buffer;
  else if (CallsBackMedia())
    record.callback = on_process_file_writer_buffer;
  else
    record.failSafe = target.request.failSafe && !target.isLaterSegment;
  if (!playlistDirectory.empty()) record.playlistDirectory = playlistDirectory.c_str();
  if (!playlistName.empty()) record.playlistName = playlistName.c_str();
  std::optional<LibraryServices> database; // the renderer of a numbered file takes it over
  if (FormatOf(target.container).isListed) database.emplace();
  renderer = LUMSDK_CREATE(RendererName().c_str(), 0, record); // file renderers may share an index
  return renderer >= 0 && LUMSDK_FILE_SET_ENCRYPT_KEY(renderer, target.key.empty() ? nullptr : target.key.c_str()) &&
         SetVideoFormats(streams) && SetAudioFormats(streams);
}

bool RecordFile::SetVideoFormats(std::span<const StreamFormat> streams) const {
  constexpr uint32_t StreamFlags = 0x6000000, ConstantRate = 0x8000000, Stereo = 0x20000000, CompressedBits = 24;
  const FileRequest& request = target.request;
  uint32_t flags = StreamFlags;
  if (request.flags & (record_flag::VideoTimesFromCount | record_flag::ConstantRateFormat)) flags |= ConstantRate;
  if (request.videoFormat == video::H264Stereo) flags |= Stereo;
  for (uint32_t i = 0; i < request.videoStreams && !FormatOf(target.container).IsAudioOnly(); ++i) {
    const StreamFormat& format = streams[i];
    if (!format.width || !format.height) continue;
    const uint32_t fourCc = StreamFourCc(request.videoFormat, format.colorSpace);
    const ColorSpaceLayout* raw = FindColorSpace(fourCc);
    if (!LUMSDK_FILE_SET_VIDEO_STREAM_FORMAT_EX(renderer, i, fourCc, format.width, format.height,
                                                raw ? raw->bitsPerPixel : CompressedBits, format.frameRate, flags,
                                                request.streamValue) ||
        !LUMSDK_FILE_SET_VIDEO_ASPECT(renderer, i, format.aspectX, format.aspectY))
      return false;
  }
  return true;
}

bool RecordFile::SetAudioFormats(std::span<const StreamFormat> streams) const {
  for (uint32_t i = 0; i < target.request.audioStreams; ++i) {
    const StreamFormat& format = streams[i];
    if (!format.channels || !format.bitsPerSample || !format.sampleRate) continue;
    if (!LUMSDK_FILE_SET_AUDIO_STREAM_FORMAT_EX(renderer, i, target.request.audioFormat, format.channels,
                                                format.bitsPerSample, format.sampleRate))
      return false;
  }
  return true;
}

bool RecordFile::Claim() {
  const std::string& name = target.name;
  if (GoesToDisc(name)) return OpenOnDisc();
  if (CallsBackMedia() && IsBareExtension(name)) return true;
  std::error_code ignored;
  workingDirectory = std::filesystem::current_path(ignored);
  claim = FileClaim::ForFile(name);
  return claim || Reject("\"%s\" is being recorded already", name);
}

// The name is one such as "E:\cap.ts", and the burning driver of drive E is started.
bool RecordFile::GoesToDisc(const std::string& name) {
  return name.size() > 3 && name.compare(1, 2, ":\\") == 0 && disc::IsStarted(name[0]);
}

bool RecordFile::OpenOnDisc() {
  const char drive = target.name[0];
  if (!FormatOf(target.container).fitsDisc) return false;
  claim = FileClaim::ForDisc(drive);
  if (!claim || disc::CreateFile(drive, target.name.c_str() + 2) != disc::Done) return false;
  discDrive = drive;
  return true;
}

std::string RecordFile::RendererName() const {
  const ContainerFormat& format = FormatOf(target.container);
  if (discDrive) return FileRendererName{format.streamName}.Text();
  return FileRendererName{target.name,
                          format.hasWideForm && target.request.wideTransportStream && !target.isLaterSegment}
      .Text();
}

// ---- On the renderer's thread

int RecordFile::on_process_file_writer_buffer(double time, uint8_t* data, uint32_t length, uint32_t, void* file) {
  const Target& target = static_cast<RecordFile*>(file)->target;
  if (target.previous.valid()) target.previous.wait(); // the bytes of two files must not mix
  writerInMediaCallback = target.writer;
  target.media(time, data, length);
  writerInMediaCallback = nullptr;
  return 1;
}

int RecordFile::on_process_file_burning_writer_buffer(double, uint8_t* data, uint32_t length, uint32_t, void* file) {
  RecordFile& self = *static_cast<RecordFile*>(file);
  const int result = disc::WriteFile(self.discDrive, data, length);
  if (result != disc::Done) {
    WriteLog("on_process_file_burning_writer_buffer( %C, %08X, bytes = %d, returns = %d )", self.discDrive, 0, length,
             result);
    self.hasDiscFailed = true;
  }
  return 1;
}

bool RecordFile::IsInMediaCallback(const void* writer) { return writerInMediaCallback == writer; }

// ---- Closing

void RecordFile::HandOff(const DoneCallback& done, const DoneCallback& lost) {
  if (claim) claim->MarkFinishing(CallsBackMedia());
  unloadDelay.emplace();
  const auto close = [self = shared_from_this(), closeTime = platform::ReadLocalTime(), done, lost] {
    self->FileCloseThread(closeTime, done, lost);
  };
  try {
    std::thread([close] {
      platform::NameThread("orva-file-close");
      close();
    }).detach();
  } catch (const std::system_error&) {
    close(); // no thread to be had: the file is finished all the same
  }
}

// Returns false when some of the data did not reach the file.
bool RecordFile::EndRenderer() {
  const bool isWritten = LUMSDK_DESTROY(std::exchange(renderer, NoComponent));
  const bool isClosed = !discDrive || disc::CloseFile(std::exchange(discDrive, 0)) == disc::Done;
  return isWritten && isClosed && !hasDiscFailed;
}

bool RecordFile::IsMissing() const {
  std::error_code ignored;
  return !workingDirectory.empty() &&
         !std::filesystem::exists(std::filesystem::path(workingDirectory) / target.name, ignored);
}

void RecordFile::FileCloseThread(const platform::LocalTime& closeTime, const DoneCallback& done,
                                 const DoneCallback& lost) {
  const bool isWritten = EndRenderer();
  if (!isWritten) *target.hasRecordFailed = true;
  const DoneCallback& report = !isWritten && IsMissing() ? lost : done;
  Rename(closeTime);
  claim.reset();
  if (target.previous.valid()) target.previous.wait();
  finishing.set_value();
  unloadDelay.reset();
  if (target.previousReport.valid()) target.previousReport.wait();

  // The done callback gets the name under which the file was started.
  fileBeingClosed = this;
  if (report) report(target.name.c_str());
  fileBeingClosed = nullptr;
  reporting.set_value();
}

void RecordFile::Rename(const platform::LocalTime& closeTime) const {
  const std::string finalName = ExpandTime(target.name, '%', closeTime);
  if (finalName == target.name || FormatOf(target.container).isListed || workingDirectory.empty()) return;
  const std::filesystem::path directory = workingDirectory;
  const bool isMoved = platform::MoveFileWithoutReplacing(directory / target.name, directory / finalName);
  WriteLog(isMoved ? "FileCloseThread( %s )" : "FileCloseThread( %s ) FAIL!!", finalName);
}

bool RecordFile::Wait(uint32_t milliseconds) {
  const bool isInReport = fileBeingClosed && fileBeingClosed->target.writer == target.writer;
  if (isInReport || IsInMediaCallback(target.writer)) return true;
  if (milliseconds != NoTimeLimit)
    return reported.wait_for(std::chrono::milliseconds(milliseconds)) == std::future_status::ready;
  reported.wait();
  return true;
}

} // namespace orva

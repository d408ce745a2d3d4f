#include "files/player/file_reader.h"

#include "companions/ascii.h"
#include "companions/medical/examination.h"
#include "companions/redact.h"
#include "core/api/export.h"
#include "core/audio/pcm.h"
#include "core/runtime/configuration.h"
#include "core/video_format.h"
#include "core/view/owned_component.h"
#include "engine/api/display.h"
#include "engine/component_names.h"
#include "engine/engine.h"
#include "include/orva/media.h"
#include "platform/program.h"
#include "platform/window.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <thread>

namespace orva {
namespace {

constexpr std::chrono::seconds LongestSeek{10};

std::string SourceName(const PlayerRequest& request) {
  const FileLocation& first = request.files[0].location;
  const SourceVariant variant = {VendorOf(EncoderType(request.decoderType)), request.isStereo};
  return FileSourceName{variant, first.growingFile ? "MP4" : first.path}.Text();
}

SourceWindow ForEngine(const ViewWindow& window) { return {window.handle, window.stretch == 0, window.displayMode}; }

FileLocation WithSegmentDirectory(FileLocation location) {
  location.segmentDirectory = configuration.PlaylistDirectory();
  return location;
}

bool HasItsWindows(const PlayerRequest& request) {
  const auto isUsable = [](const ViewWindow& window) { return !window.handle || platform::IsWindow(window.handle); };
  return std::ranges::all_of(request.files, isUsable, &PlayerRequest::File::window) &&
         (!request.isStereo || isUsable(request.rightEyeWindow));
}

PositionUnit UnitOf(uint32_t unit) {
  return unit == ORVA_POSITION_SECONDS ? PositionUnit::Ticks : PositionUnit::Frames;
}

void StopPlayersAtUnload() {
  for (const auto& player : Handles<CAVFileReader>().All()) LUMSDK_STOP(player->Source());
}

const LoadStep unloadStep(0, nullptr, StopPlayersAtUnload);

// The log names the first file that the system objects to, or else the first of all.
Status FailToOpen(Status failure, const PlayerRequest& request) {
  const auto isAbsent = [](const PlayerRequest::File& file) {
    std::error_code ignored;
    return !std::filesystem::exists(file.location.path, ignored);
  };
  if (request.files.empty()) return Fail(failure, "there is no file to open");
  const auto absent = std::ranges::find_if(request.files, isAbsent);
  const std::string& path = (absent == request.files.end() ? request.files.front() : *absent).location.path;
  return Fail(failure, "\"%s\" can't be opened: %s", RedactUrls(path), WhyUnreadable(path));
}

} // namespace

bool HasExtension(std::string_view fileName, std::string_view lowerCaseExtension) {
  const size_t dot = fileName.rfind('.');
  return dot != fileName.npos && std::ranges::equal(fileName.substr(dot), lowerCaseExtension, {}, ToLower);
}

bool TsIs3D(const char* fileName) {
  const PlayerRequest request = {.files = {{WithSegmentDirectory({fileName})}}};
  const EngineHandle probe =
      LUMSDK_CREATE(SourceName(request).c_str(), 0, FileSourceRecord{{{request.files[0].location}}});
  FileDescription description;
  LUMSDK_FILE_GET_STREAM_FORMATS(probe, 0, &description);
  LUMSDK_DESTROY(probe);
  return description.hasSecondView;
}

// ---- Opening and closing

Status CAVFileReader::Create(const PlayerRequest& request, std::shared_ptr<CAVFileReader>* player) {
  if (!IsInRange("decoderType", request.decoderType, 0, ORVA_ENCODER_NVIDIA_NVENC)) return status::InvalidArgument;
  if (!HasItsWindows(request)) {
    WriteLog("CAVFileReader::Create( Attached.Window ) FAIL!!");
    return Fail(status::InvalidArgument, "a window is neither 0 nor an X11 window");
  }
  const auto created = std::make_shared<CAVFileReader>();
  try {
    if (const Status failure = created->Open(request)) return failure;
    Handles<OverlayOwner>().Add(created);
    Handles<CAVFileReader>().Add(created);
  } catch (...) {
    created->Destroy(); // The source holds a reference, so the player would never be freed by itself.
    throw;
  }
  *player = created;
  return Logged(status::Success, "CAVFileReader::Create() SUCCESS!!");
}

Status CAVFileReader::Open(const PlayerRequest& request) {
  FileSourceRecord record = {.files = {},
                             .rightEyeWindow = ForEngine(request.rightEyeWindow),
                             .videoCallback = on_process_file_reader_video_buffer,
                             .audioCallback = on_process_file_reader_audio_buffer,
                             .context = shared_from_this()};
  for (const PlayerRequest::File& file : request.files)
    record.files.push_back({WithSegmentDirectory(file.location), ForEngine(file.window)});
  sourceName = SourceName(request);
  source = LUMSDK_CREATE(sourceName.c_str(), 0, record);
  if (source < 0) WriteLog("CAVFileReader::Create( %08X ) FAIL!!", source);
  if (source == SourceRefused)
    return FailToOpen(request.files.size() == 1 ? status::InvalidArgument : status::End, request);
  if (source < 0) return Fail(status::End, "this machine has no decoder of type %u", request.decoderType);

  snapshots.SetOwner(weak_from_this());
  examination = medical::Examination::OfPicturesFrom(request.files[0].location.path);
  isStereo = request.isStereo;
  isTimeShift = request.files[0].location.growingFile;
  while (views.size() < request.files.size()) AddView();
  const bool isPlainMp4 =
      request.files.size() == 1 && !isStereo && HasExtension(request.files[0].location.path, ".mp4");
  isHdr = isPlainMp4 && Description().isHdr;
  views[0]->SetPixelAspect(Description().pixelAspect);
  LUMSDK_FILE_GET_METADATA_HEADER_EX(source, &header);
  std::ranges::transform(header.texts, wideTexts, [](const std::string& text) { return platform::Utf16(text); });
  return status::Success;
}

void CAVFileReader::AddView() {
  const uint32_t index = uint32_t(views.size());
  LUMSDK_FILE_GET_STREAM_FORMATS(source, index, &descriptions.emplace_back());
  Connect(*views.emplace_back(std::make_unique<DecodedView>(*this, index == 0 ? snapshots : noSnapshots)), source,
          index);
}

void CAVFileReader::Connect(DecodedView& view, EngineHandle to, uint32_t file) const {
  const FileDescription& description = descriptions[file];
  if (description.isTurned) view.deinterlacing.ExpectQuarterTurn();
  view.Attach(to, file, isStereo);
  view.SetFormat({color::Yv12, description.video.width, description.video.height, description.video.frameRate},
                 description.audio);
}

void CAVFileReader::Destroy() {
  Handles<OverlayOwner>().Remove(Handle());
  LUMSDK_STOP(source); // The source stops at once, also where the rest has to wait for a callback to return.
  callbacks.Destroy([self = shared_from_this()] { self->Close(); });
}

// The end notices come last, when no frame is under way any more. A host that is stuck in a callback gets none, because
// it would free what that callback still uses.
void CAVFileReader::Close() {
  for (const auto& view : views) view->Detach();
  LUMSDK_DESTROY(source);
  snapshots.Clear();
  snapshots.WaitForServed();
  if (callbacks.calls.IsAnotherStuck()) return;
  constexpr uint8_t* NoData = nullptr;
  callbacks.Call(callbacks.video, 0.0, NoData, 0u);
  callbacks.Call(callbacks.videoEx, 0u, 0.0, NoData, 0u);
  for (const uint32_t eye : {0u, 1u}) callbacks.Call(callbacks.stereo, eye, 0.0, NoData, 0u);
  for (const uint32_t eye : {0u, 1u}) callbacks.Call(callbacks.stereoEx, eye, eye, 0.0, NoData, 0u);
  OfferAudio(0, 0, {});
}

// ---- Information

const FileDescription* CAVFileReader::GetSynchronizedFileInfo(uint32_t index) const {
  return index < descriptions.size() ? &descriptions[index] : nullptr;
}

uint32_t CAVFileReader::VideoFormat() const { return VideoFormatOf(Description().video.colorSpace); }

void CAVFileReader::RefreshFileInfo(double* seconds, uint32_t* videoPackets, uint32_t* audioPackets,
                                    uint32_t* metadataPackets) const {
  const auto measure = [&](MediaLength kind) {
    int64_t length = 0;
    LUMSDK_FILE_GET_MEDIA_LENGTH(source, &length, kind);
    return length;
  };
  if (seconds) *seconds = TicksToSeconds(measure(MediaLength::Duration));
  if (videoPackets) *videoPackets = uint32_t(measure(MediaLength::VideoPackets));
  if (audioPackets) *audioPackets = uint32_t(measure(MediaLength::AudioPackets));
  if (metadataPackets) *metadataPackets = uint32_t(measure(MediaLength::MetadataPackets));
}

// ---- Controls

Status CAVFileReader::Play() { return SuccessIf(LUMSDK_RUN(source), "the file can't be played"); }
Status CAVFileReader::Pause() { return SuccessIf(LUMSDK_PAUSE(source), "the file can't be paused"); }
Status CAVFileReader::Stop() { return SuccessIf(LUMSDK_STOP(source), "the file can't be stopped"); }

Status CAVFileReader::PlayRange(double start, double stop) {
  int64_t duration = 0;
  LUMSDK_FILE_GET_MEDIA_LENGTH(source, &duration, MediaLength::Duration);
  if (!(start < TicksToSeconds(duration) && stop > 0))
    return Fail(status::InvalidArgument, "%f..%f s is not in a file of %f s", start, stop, TicksToSeconds(duration));
  // A stop at the duration means the end of the file, which may lie a little beyond what its header says.
  const bool isOpenEnded = !isTimeShift && stop >= TicksToSeconds(duration);
  const int64_t stopTime = SecondsToTicks(isOpenEnded ? INFINITY : stop);
  const int64_t startTime = SecondsToTicks(std::max(start, 0.0)), leastStop = startTime + 1; // for one frame
  return SuccessIf(LUMSDK_FILE_RUN_RANGE(source, {startTime, std::max(stopTime, leastStop)}),
                   "the range %f..%f s can't be played", start, stop);
}

Status CAVFileReader::GetPosition(uint32_t unit, double* position) const {
  int64_t value = 0;
  if (!LUMSDK_FILE_GET_MEDIA_POSITION(source, &value, UnitOf(unit)))
    return Fail(status::Failed, "the file has no position in unit %u", unit);
  *position = unit == ORVA_POSITION_SECONDS ? TicksToSeconds(value) : double(value);
  return status::Success;
}

Status CAVFileReader::SetPosition(uint32_t unit, double position) {
  if (std::isnan(position)) return Fail(status::InvalidArgument, "the position is not a number");
  const int64_t value =
      unit == ORVA_POSITION_SECONDS ? SecondsToTicks(position) : int64_t(std::clamp<double>(position, 0, UINT32_MAX));
  return SuccessIf(LUMSDK_FILE_SET_MEDIA_POSITION(source, value, UnitOf(unit)), "the file can't seek to %f in unit %u",
                   position, unit);
}

Status CAVFileReader::SetLoopCount(int32_t count) {
  loopCount = count;
  return SuccessIf(LUMSDK_FILE_SET_LOOP_COUNT(source, count), "the loop count %d is refused", count);
}

Status CAVFileReader::SetStereoMode(PlayerStereoMode mode) {
  stereoMode = mode;
  return SuccessIf(LUMSDK_SET_3D_DISPLAY_MODE(source, mode.layout, mode.swapsEyes, 0),
                   "the display has refused stereo layout %u", mode.layout);
}

// The host may have sought a frame just before. A callback can't wait for it, nor can a thread that one waits for.
bool CAVFileReader::WaitForSeek(std::chrono::milliseconds limit) const {
  if (callbacks.IsCallingOnThisThread()) return true;
  const auto isShown = [this](std::chrono::milliseconds step) { return !LUMSDK_FILE_IS_STILL_SEEKING(source, step); };
  return WaitUnlessHeldUp(
      isShown, [this] { return callbacks.IsStuck(); }, limit);
}

// Of a 3D file the right eye comes right after the left one, unless a callback keeps it back. That one may wait for
// this thread, so the request is left to the right eye.
Status CAVFileReader::SnapshotNow(const SnapshotJob& job) {
  constexpr std::chrono::milliseconds Pause{1};
  std::optional<Status> result;
  const auto isTaken = [&](std::chrono::milliseconds) {
    result = View().SnapshotNow(job);
    if (!result) std::this_thread::sleep_for(Pause);
    return result.has_value();
  };
  const auto isCalling = [this] {
    return callbacks.IsCallingOnThisThread() || !callbacks.calls.WaitForOthers(std::chrono::milliseconds(0));
  };
  return WaitUnlessHeldUp(isTaken, isCalling, Patience) ? *result : snapshots.Order(job);
}

// This is for a player that has shown no frame yet. It may be stopped, and the host wants every frame from it once, so
// another source decodes it from the same file.
Status CAVFileReader::SnapshotAhead(const SnapshotJob& job) {
  struct Still {
    std::shared_ptr<CAVFileReader> player;
    SnapshotQueue queue{player->callbacks};
    DecodedView view{*player, queue};
  };
  const auto still = std::make_shared<Still>(shared_from_this());
  still->queue.SetPixelAspect(Description().pixelAspect);
  still->view.deinterlacing.SetEnabled(View().deinterlacing.Enabled());
  still->view.deinterlacing.SetMethod(View().deinterlacing.Method());
  const SampleCallback pass = [](double time, uint8_t* data, uint32_t length, uint32_t eye, void* context) -> int {
    return static_cast<Still*>(context)->view.PassFrame({data, length}, time, Eye(eye), [] { return false; });
  };
  const FileSourceRecord record = {.files = {{}}, .sharedSource = source, .videoCallback = pass, .context = still};
  const OwnedComponent apart(sourceName, record);
  Connect(still->view, apart, 0);
  int64_t position = 0;
  LUMSDK_FILE_GET_MEDIA_POSITION(source, &position, PositionUnit::Ticks);
  const bool isShown = LUMSDK_FILE_SET_MEDIA_POSITION(apart, position, PositionUnit::Ticks) &&
                       !LUMSDK_FILE_IS_STILL_SEEKING(apart, LongestSeek);
  const Status result = isShown ? still->view.SnapshotNow(job).value_or(status::NoFormat) : status::NoFormat;
  still->view.Detach();
  if (result != status::NoFormat) return result;
  return Fail(status::Failed, "the snapshot %s is not saved: the file has no frame to show", job.fileName);
}

// An asynchronous request takes a frame that no other request has taken. This is the newest one, or else the next.
Status CAVFileReader::Snapshot(SnapshotJob job) {
  if (!job.IsValid()) return status::InvalidArgument;
  job.run = snapshots.Run();
  job.examination = examination;
  const bool isSeeking = !WaitForSeek(job.oneAFrame ? std::chrono::seconds(0) : LongestSeek);
  if (job.oneAFrame) {
    const uint32_t frame = View().FrameCount();
    if (isSeeking || snapshots.HasRequests() || snappedFrame.exchange(frame) == frame) return snapshots.Order(job);
  }
  if (isSeeking) return Fail(status::Failed, "the snapshot %s is not saved: the file is still seeking", job.fileName);
  const Status result = SnapshotNow(job);
  return result == status::NoFormat ? SnapshotAhead(job) : result;
}

// ---- The engine's threads call these functions

void CAVFileReader::OfferFrame(uint32_t stream, double time, std::span<uint8_t> frame) const {
  const uint32_t length = uint32_t(frame.size());
  if (isStereo) {
    callbacks.Call(callbacks.stereo, stream, time, frame.data(), length);
    callbacks.Call(callbacks.stereoEx, stream, stream, time, frame.data(), length);
  } else {
    callbacks.Call(callbacks.video, time, frame.data(), length);
    callbacks.Call(callbacks.videoEx, stream, time, frame.data(), length);
  }
}

uint32_t CAVFileReader::OfferAudio(uint32_t file, double time, std::span<uint8_t> pcm) const {
  const uint32_t result = callbacks.Call(callbacks.audio, time, pcm.data(), uint32_t(pcm.size()));
  return callbacks.audioEx.IsSet() ? callbacks.Call(callbacks.audioEx, file, time, pcm.data(), uint32_t(pcm.size()))
                                   : result;
}

int CAVFileReader::on_process_file_reader_video_buffer(double time, uint8_t* data, uint32_t length, uint32_t stream,
                                                       void* context) {
  CAVFileReader& player = *static_cast<CAVFileReader*>(context);
  DecodedView& view = *player.views[player.isStereo ? 0 : stream];
  return view.PassFrame({data, length}, time, player.isStereo && stream ? Eye::Right : Eye::Left, [&] {
    player.OfferFrame(stream, time, {data, length});
    // This frame will now serve a request, so it isn't there for a later one.
    if (player.snapshots.HasRequests()) player.snappedFrame = player.View().FrameCount();
    return true;
  });
}

int CAVFileReader::on_process_file_reader_audio_buffer(double time, uint8_t* data, uint32_t length, uint32_t file,
                                                       void* context) {
  constexpr uint32_t SilencingBits = 1 | 4;
  CAVFileReader& player = *static_cast<CAVFileReader*>(context);
  if (player.OfferAudio(file, time, {data, length}) & SilencingBits || player.View().settings.GetVolume().IsMuted())
    std::fill_n(data, length, SilenceByte(player.descriptions[file].audio));
  return 1;
}

} // namespace orva

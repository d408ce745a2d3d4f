#include "recording/share_recorder.h"

#include "core/api/limits.h"
#include "core/record/record_member.h"
#include "include/orva/media.h"
#include "platform/time_until.h"

#include <algorithm>
#include <utility>

namespace orva {
namespace {

// A start inside a callback of another recorder waits this long for the previous recording to end.
constexpr auto RestartPatience = Patience;

// Returns whether a stop has ended, within the limit. Where a disk hangs, a start no longer waits for the stop before
// it, and then nothing else does.
bool IsReady(const std::optional<CAVShareRecorder::PendingStop>& stop, std::chrono::milliseconds limit) {
  return !stop || stop->wait_for(limit) == std::future_status::ready;
}

} // namespace

CAVShareRecorder::CAVShareRecorder(uint32_t record) : FeedOwner(callbacks, record, Volume()), callbacks(record) {}

// ---- Start

FeedSettings CAVShareRecorder::SettingsFor(uint32_t flags) const {
  FeedSettings settings = Settings();
  settings.flags = FeedFlags::FromHost(flags & ~record_flag::PassThrough); // Only the library itself may set this flag.
  const std::lock_guard guard(lock);
  if (hdrValue) settings.hdr = hdrMetadata;
  return settings;
}

Status CAVShareRecorder::StartRecord(uint32_t flags, const FileTarget& target, std::shared_ptr<Recording>* begun) {
  FeedSettings settings = SettingsFor(flags);
  if (!settings.IsComplete()) return status::InvalidArgument;
  settings.countsFrames = (flags & ORVA_RECORD_FILE) && FileSink::CountsFrames(target);
  const bool encodesForFile = (flags & ORVA_RECORD_FILE) && (flags & ORVA_RECORD_ENCODE);
  if (encodesForFile || callbacks.media.IsSet())
    settings.audio.encoderFormat =
        FileSink::FitAudioFormat(target, settings.video.encoder.format, settings.audio.encoderFormat);
  return Begin(settings, target, begun);
}

Status CAVShareRecorder::StartFailsafeRecord(CAVShareRecorder& followed, const FileTarget& target) {
  const std::shared_ptr<Recording> source = followed.Current();
  if (source && source->IsFailSafe())
    return Fail(status::InvalidArgument, "the followed recorder is itself a fail-safe one");
  if (!source || !source->settings.HasVideo() || !source->settings.flags.HasOutput())
    return Fail(status::NoFormat, "the followed recorder is not recording video");
  FeedSettings settings = source->settings;
  settings.flags = {ORVA_RECORD_FILE | ORVA_RECORD_VIDEO_ONLY | record_flag::PassThrough};
  std::shared_ptr<Recording> copy;
  FileTarget ofSamePatient = target;
  ofSamePatient.file.examination = source->files.Examination();
  if (const Status failure = Begin(settings, ofSamePatient, &copy)) return failure;
  source->files.AddFollower(std::shared_ptr<FileSink>(copy, &copy->files));
  return status::Success;
}

Status CAVShareRecorder::Begin(const FeedSettings& settings, const FileTarget& target,
                               std::shared_ptr<Recording>* begun) {
  const LibraryServices services; // Overlays can also be set while a running recording gives way to this one.
  const auto changesDisc = [&](const auto& running) {
    return running && running->files.CanChangeDiscTo(target.file.name);
  };
  if (!changesDisc(Current())) {
    Replace(nullptr, false);
    // The new file may have the same name as the old one.
    if (!WaitForStops(RestartPatience, WithoutLimit, [this] { return AreBytesHeldUp(); })) LeaveBytes();
    snapshots.Clear();
  }

  const auto recording = std::make_shared<Recording>(settings, target.groupClock, callbacks,
                                                     std::bind_front(&CAVShareRecorder::Parts, this));
  if (const Status failure = recording->Open(target, LendWriter())) return BlameLimits(failure);
  // Another thread may have started a recording in the meantime.
  if (Replace(recording, !target.groupClock)) WaitForStops({}, WithoutLimit, [this] { return AreBytesHeldUp(); });
  if (!recording->feed.StartThreads()) {
    (void)StopRecord(true, 0);
    return BlameLimits(Fail(status::Failed, "a thread or timer could not be started"));
  }
  if (begun) *begun = recording;
  return status::Success;
}

std::shared_ptr<CAVFileWriter> CAVShareRecorder::LendWriter() {
  std::unique_lock guard(lock);
  if (idleWriters.empty()) idleWriters.push_back(std::make_unique<CAVFileWriter>());
  // The shared pointer below owns the writer until it comes back.
  CAVFileWriter* const writer = idleWriters.back().release();
  idleWriters.pop_back();
  guard.unlock();
  return {writer, [this](CAVFileWriter* returned) {
            const std::lock_guard guard(lock);
            idleWriters.emplace_back(returned);
          }};
}

// ---- Stop

// `next` becomes the current recording, and the one before it begins to end, if there was one.
std::optional<CAVShareRecorder::PendingStop> CAVShareRecorder::Replace(std::shared_ptr<Recording> next, bool isByHost) {
  if (isByHost) AcquireLibraryServices();
  const std::lock_guard guard(lock);
  const std::optional<PendingStop> stop = EndCurrent();
  current = std::move(next);
  isStartedByHost = isByHost;
  if (current) SetFeed({current, &current->feed});
  return stop;
}

// The caller holds the lock.
std::optional<CAVShareRecorder::PendingStop> CAVShareRecorder::EndCurrent() {
  if (!current) return std::nullopt;
  SetFeed(nullptr);
  const bool wasByHost = std::exchange(isStartedByHost, false);
  const std::shared_ptr<Recording> previous = std::exchange(current, nullptr);
  ending = previous;
  const auto finish = [this, previous, wasByHost] {
    const std::shared_ptr<FileClose> close = previous->Finish();
    if (!Current()) snapshots.Clear();
    if (wasByHost) ReleaseLibraryServices();
    return close;
  };
  // Callbacks may wait for the thread that stops the recording, so that one must be able to give up.
  return latestStop = stops.Begin(finish, [previous] { (void)previous->files.Close(); });
}

// The result is false when an end is still under way.
bool CAVShareRecorder::WaitForStops(std::chrono::milliseconds limitInCallback, std::chrono::milliseconds limit,
                                    const IsHeldUp& isHeldUpByDisk) {
  if (callbacks.IsCallingOnThisThread()) return false;
  if (CallbackScope::IsInsideAny()) return stops.WaitForAll(limitInCallback);
  bool isStuck = false;
  if (stops.WaitUnlessStuck([&] { return (isStuck = IsStuck()) || (isHeldUpByDisk && isHeldUpByDisk()); }, limit))
    return true;
  if (!isStuck) return false;
  WriteLog("CH%02d: a callback has not returned, so the recording ends in the background", logNumber);
  if (const std::shared_ptr<Recording> last = Ending())
    stops.SaveFilesUnlessDone([last] { (void)last->files.Close(); });
  return false;
}

std::shared_ptr<Recording> CAVShareRecorder::Ending() const {
  const std::lock_guard guard(lock);
  return ending.lock();
}

bool CAVShareRecorder::IsHeldUpByDisk(std::chrono::milliseconds limit) const {
  const std::shared_ptr<Recording> last = Ending();
  return last && last->WaitForDisk() >= limit;
}

// A start waits for all who still feed the recording before.
bool CAVShareRecorder::AreBytesHeldUp() const {
  const std::shared_ptr<Recording> last = Ending();
  return last && last->WaitForBytes() >= RestartPatience;
}

// The next recording has nothing to do with a disk that hangs. Its writer must be another one, which doesn't wait for
// the bytes of earlier files.
void CAVShareRecorder::LeaveBytes() {
  if (CallbackScope::IsInsideAny() || IsStuck() || !AreBytesHeldUp()) return;
  const std::shared_ptr<Recording> last = Ending();
  std::unique_lock guard(lock);
  const auto writers = std::make_shared<decltype(idleWriters)>(std::exchange(idleWriters, {}));
  guard.unlock();
  if (last) last->LeaveBytes();
  stops.Leave();
  RunInBackground([writers] { writers->clear(); }); // which waits for their files
}

Status CAVShareRecorder::StopRecord(bool noWait, uint32_t milliseconds) {
  std::unique_lock guard(lock);
  // A callback, or a stop that didn't wait, may have ended the recording while its files are still to be reported.
  const bool wasRunning = EndCurrent().has_value();
  const std::optional<PendingStop> stop = latestStop;
  ForgetHdr();
  guard.unlock();
  const bool waits = !noWait && milliseconds && !callbacks.IsCallingOnThisThread();
  const std::chrono::milliseconds limit(waits ? milliseconds : 0);
  const auto end = std::chrono::steady_clock::now() + limit; // for all that follows
  // Also without a wait for the file, the media callback gets its last bytes first.
  const bool hasEnded = WaitForStops(limit, waits ? limit : WithoutLimit) && IsReady(stop, platform::TimeUntil(end));
  if (!stop) return status::Success;
  if (!hasEnded) return waits ? Fail(status::TimedOut, "the recording is still being finished") : status::Success;
  const std::shared_ptr<FileClose> file = stop->get();
  // The host may free what its callbacks use.
  const bool areServed = snapshots.WaitForServed(waits ? platform::TimeUntil(end) : Patience);
  if (waits && !areServed) return Fail(status::TimedOut, "snapshots are still being written");
  if (!waits || !file || (!wasRunning && file->Wait(0))) return status::Success;
  return file->WaitForStatus(uint32_t(platform::TimeUntil(end).count()), [this] { return IsStuck(); });
}

// The exiting thread must not wait for the recording's threads: it may be one of them.
void CAVShareRecorder::StopAtExit() {
  const std::lock_guard guard(lock);
  EndCurrent();
}

std::optional<CAVShareRecorder::PendingStop> CAVShareRecorder::EndMemberRecord(
    const std::shared_ptr<Recording>& record) {
  const std::lock_guard guard(lock);
  if (current != record) return std::nullopt;
  ForgetHdr();
  return EndCurrent();
}

std::shared_ptr<FileClose> CAVShareRecorder::WaitForMemberRecord(const std::optional<PendingStop>& stop,
                                                                 std::chrono::milliseconds limitForDisk) {
  bool isHeldUp = false;
  while (!stops.WaitUnlessStuck([&] { return isHeldUp = IsHeldUpByDisk(limitForDisk); }))
    if (isHeldUp) return nullptr;
  return stop && IsReady(stop, {}) ? stop->get() : nullptr;
}

// ---- The running recording

std::shared_ptr<Recording> CAVShareRecorder::Current() const {
  const std::lock_guard guard(lock);
  return current;
}

bool CAVShareRecorder::IsStartedByHost() const {
  const std::lock_guard guard(lock);
  return isStartedByHost;
}

void CAVShareRecorder::ArmRecord(uint64_t time) {
  const auto recording = Current();
  if (!recording) return;
  recording->files.SetStartReference(time);
  recording->timeline.Arm();
}

void CAVShareRecorder::PauseRecord(uint64_t time) {
  if (const auto recording = Current()) recording->timeline.Pause(time);
}

void CAVShareRecorder::ResumeRecord(uint64_t time) {
  if (const auto recording = Current()) recording->timeline.Resume(time);
}

void CAVShareRecorder::SegmentRecord() {
  if (const auto recording = Current()) recording->files.RequestSegment();
}

std::shared_ptr<medical::Examination> CAVShareRecorder::Examination() const {
  const auto recording = Current();
  return recording ? recording->files.Examination() : nullptr;
}

void CAVShareRecorder::SetMetadataHeader(const MetadataHeader& header, bool isWide) {
  if (const auto recording = Current()) recording->files.SetMetadataHeader(header, isWide);
}

Status CAVShareRecorder::SetMetadataDataBuffer(Bytes data, uint32_t type, double time) {
  if (!HasBytes(data)) return status::InvalidArgument;
  const auto recording = Current();
  return recording ? recording->FeedData(data, type, time) : status::Success;
}

// ---- Properties

void CAVShareRecorder::AdaptAudio(AudioProperties* properties) const {
  constexpr uint32_t AacBits = 16;
  if (properties->encoderFormat != audio::Aac && properties->encoderFormat != audio::AacAdts) return;
  uint32_t& bits = properties->format.bitsPerSample;
  if (bits && bits != AacBits)
    WriteLog("AAC is encoded from samples of %u bits: feed those, and not %u bits as the audio property says", AacBits,
             bits);
  bits = AacBits;
}

Status CAVShareRecorder::SetVideoHDR(uint32_t value, void* device) {
  uint32_t metadata[std::tuple_size_v<ColorMetadata>] = {};
  if (!readDeviceColorMetadata || !readDeviceColorMetadata(device, metadata))
    return Fail(status::InvalidArgument, "%08X is not the handle of a device", device);
  const std::lock_guard guard(lock);
  hdrValue = value;
  hdrMetadata = std::to_array(metadata);
  return status::Success;
}

uint32_t CAVShareRecorder::GetVideoHDR() const {
  const std::lock_guard guard(lock);
  return hdrValue;
}

// The caller holds the lock.
void CAVShareRecorder::ForgetHdr() {
  hdrValue = 0;
  hdrMetadata = {};
}

} // namespace orva

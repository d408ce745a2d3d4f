#include "recording/share_recorder.h"

#include <utility>

namespace orva {
namespace {

// How long a callback of another recorder waits for a recording to end that it wants to start anew.
constexpr std::chrono::seconds RestartPatience(2);

bool CanMakeRecord(const RecordSettings& settings) {
  constexpr double SlowestTimer = 0.001, FastestTimer = 1000;
  const FrameFormat& format = settings.video.format;
  if (settings.Tracks() && !IsPcmFormat(settings.audio.format)) return false;
  if (!settings.HasVideo()) return settings.Tracks() > 0;
  const bool hasTimerRate = format.frameRate >= SlowestTimer && format.frameRate <= FastestTimer;
  return format.width && format.height && (hasTimerRate || !settings.flags.HasAny(ORVA_RECORD_VIDEO_TIMER));
}

} // namespace

CAVShareRecorder::CAVShareRecorder(uint32_t record) : callbacks(record), snapshots(callbacks) {}

// ---- Start

RecordSettings CAVShareRecorder::SettingsFor(uint32_t flags) const {
  const std::lock_guard guard(lock);
  return {.flags = {flags},
          .video = {encoderSettings.GetVideoSettings(), frameFormat, window},
          .audio = audio,
          .soundRenderer = soundRenderer,
          .hdr = hdrValue ? std::optional(hdrMetadata) : std::nullopt};
}

uint32_t CAVShareRecorder::StartRecord(uint32_t flags, const RecordTarget& target, std::shared_ptr<Recording>* begun) {
  RecordSettings settings = SettingsFor(RecordFlags::FromHost(flags).bits);
  if (!CanMakeRecord(settings)) return status::InvalidArgument;
  const bool encodesForFile = (flags & ORVA_RECORD_FILE) && (flags & ORVA_RECORD_ENCODE);
  if (encodesForFile || callbacks.media.IsSet())
    LendWriter()->CheckCreateParameters(target.file.name.c_str(), &settings.video.encoder.format,
                                        &settings.audio.encoderFormat);
  return Begin(settings, target, begun);
}

uint32_t CAVShareRecorder::StartFailsafeRecord(CAVShareRecorder& followed, const RecordTarget& target) {
  const std::shared_ptr<Recording> source = followed.Current();
  if (source && source->settings.flags.IsFailSafe()) return status::InvalidArgument; // it encodes nothing to follow
  if (!source || !source->settings.HasVideo() || !source->settings.flags.Records()) return status::NoFormat;
  RecordSettings settings = source->settings;
  settings.flags = {ORVA_RECORD_FILE | record_flag::PassThrough};
  std::shared_ptr<Recording> copy;
  if (const uint32_t failure = Begin(settings, target, &copy)) return failure;
  source->output.AddFollower(std::shared_ptr<RecordOutput>(copy, &copy->output));
  return status::Success;
}

uint32_t CAVShareRecorder::Begin(const RecordSettings& settings, const RecordTarget& target,
                                 std::shared_ptr<Recording>* begun) {
  Replace(nullptr, false);
  WaitForEndings(RestartPatience); // the new file may have the name of the old one
  snapshots.Clear();

  const auto recording = std::make_shared<Recording>(settings, RecorderParts{callbacks, *this, snapshots, noiseRemoval},
                                                     target.isGroupMember);
  auto writer = target.groupWriter ? target.groupWriter : LendWriter();
  if (const uint32_t failure = recording->Open(std::move(writer), target)) return failure;
  if (Replace(recording, !target.isGroupMember)) WaitForEndings({}); // another thread has started one in the meantime
  if (!recording->StartThreads()) {
    StopRecord(true, 0);
    return status::Failed;
  }
  if (begun) *begun = recording;
  return status::Success;
}

std::shared_ptr<CAVFileWriter> CAVShareRecorder::LendWriter() {
  std::unique_lock guard(lock);
  if (idleWriters.empty()) idleWriters.push_back(std::make_unique<CAVFileWriter>());
  CAVFileWriter* const writer = idleWriters.back().release(); // owned by the shared pointer until it comes back
  idleWriters.pop_back();
  guard.unlock();
  return {writer, [this](CAVFileWriter* returned) {
            const std::lock_guard guard(lock);
            idleWriters.emplace_back(returned);
          }};
}

// ---- Stop

// Makes `next` the current recording, and begins the end of the one before it, if there was one.
std::optional<CAVShareRecorder::Ending> CAVShareRecorder::Replace(std::shared_ptr<Recording> next, bool isByHost) {
  if (isByHost) AcquireLibraryServices();
  const std::lock_guard guard(lock);
  const std::optional<Ending> ending = EndCurrent();
  current = std::move(next);
  isStartedByHost = isByHost;
  ApplyVolume();
  return ending;
}

// Under the lock.
std::optional<CAVShareRecorder::Ending> CAVShareRecorder::EndCurrent() {
  if (!current) return std::nullopt;
  const bool wasByHost = std::exchange(isStartedByHost, false);
  return endings.Begin([this, previous = std::exchange(current, nullptr), wasByHost] {
    const std::shared_ptr<FileClose> close = previous->Finish();
    if (!Current()) snapshots.Clear();
    if (wasByHost) ReleaseLibraryServices();
    return close;
  });
}

// False when an end is still under way.
bool CAVShareRecorder::WaitForEndings(std::chrono::milliseconds limitInCallback) {
  if (callbacks.IsCallingOnThisThread()) return false;
  if (CallbackScope::IsInsideAny()) return endings.WaitForAll(limitInCallback);
  endings.WaitForAll();
  return true;
}

uint32_t CAVShareRecorder::StopRecord(bool noWait, uint32_t milliseconds) {
  std::unique_lock guard(lock);
  const std::optional<Ending> ending = EndCurrent();
  ForgetHdr();
  guard.unlock();
  const bool waits = !noWait && milliseconds && !callbacks.IsCallingOnThisThread();
  const bool hasEnded = WaitForEndings(std::chrono::milliseconds(waits ? milliseconds : 0));
  if (!ending) return status::Success;
  if (!hasEnded) return waits ? status::TimedOut : status::Success;
  const std::shared_ptr<FileClose> file = ending->get();
  return waits && file ? file->WaitForStatus(milliseconds) : status::Success;
}

std::shared_ptr<FileClose> CAVShareRecorder::StopMemberRecord(const std::shared_ptr<Recording>& record) {
  std::optional<Ending> ending;
  if (const std::lock_guard guard(lock); current == record) {
    ending = EndCurrent();
    ForgetHdr();
  }
  return WaitForEndings({}) && ending ? ending->get() : nullptr;
}

// ---- The running recording

std::shared_ptr<Recording> CAVShareRecorder::Current() const {
  const std::lock_guard guard(lock);
  return current;
}

bool CAVShareRecorder::IsAtRest() { return !Current() && endings.WaitForAll({}); }

bool CAVShareRecorder::IsStartedByHost() const {
  const std::lock_guard guard(lock);
  return isStartedByHost;
}

void CAVShareRecorder::ArmRecord(uint64_t time) {
  const auto recording = Current();
  if (!recording) return;
  recording->output.SetStartReference(time);
  recording->timeline.Arm();
}

void CAVShareRecorder::PauseRecord(uint64_t time) {
  if (const auto recording = Current()) recording->timeline.Pause(time);
}

void CAVShareRecorder::ResumeRecord(uint64_t time) {
  if (const auto recording = Current()) recording->timeline.Resume(time);
}

void CAVShareRecorder::SegmentRecord() {
  if (const auto recording = Current()) recording->output.RequestSegment();
}

uint32_t CAVShareRecorder::Snapshot(SnapshotKind kind, SnapshotJob job) {
  job.kind = kind;
  if (callbacks.IsCallingOnThisThread()) job.waitMilliseconds = 0; // this may be the thread that takes it
  return Current() ? snapshots.Order(job) : status::NotUsable;
}

} // namespace orva

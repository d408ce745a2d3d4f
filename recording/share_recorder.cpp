/*
 * Starts, replaces and ends the recordings of one recorder. Both kinds of start go through Begin,
 * which opens a new Recording, makes it current and only then starts its threads. `current` is the
 * recording that takes input, while `latest` still finds one that has ended but has files to
 * report, which is what StopRecord waits for. Both pointers and the HDR values are used under the
 * lock, but the waits for files and snapshots come after it is released.
 */
#include "recording/share_recorder.h"

#include "core/api/limits.h"
#include "core/record/record_member.h"
#include "engine/api/frame_rate.h"
#include "include/orva/media.h"
#include "platform/time_until.h"

#include <algorithm>
#include <utility>

namespace orva {

// The base is built before the member `callbacks`, so FeedOwner's constructor may keep the
// reference but must not use it yet.
CAVShareRecorder::CAVShareRecorder(uint32_t record) : FeedOwner(callbacks, record, Volume()), callbacks(record) {}

// ---- Start

FeedSettings CAVShareRecorder::SettingsFor(uint32_t flags) const {
  FeedSettings settings = Settings();
  settings.flags = FeedFlags::FromHost(flags & ~PassThroughFlag); // Only the library itself may set this flag.
  settings.video.format.frameRate = ExactFrameRate(settings.video.format.frameRate);
  const std::lock_guard guard(lock);
  // An hdrValue of 0 means that no HDR is set, and the metadata then stays out of the settings.
  if (hdrValue) settings.hdr = hdrMetadata;
  return settings;
}

Status CAVShareRecorder::StartRecord(uint32_t flags, const FileTarget& target, std::shared_ptr<Recording>* begun) {
  FeedSettings settings = SettingsFor(flags);
  if (!settings.IsComplete()) return status::InvalidArgument;
  if (settings.flags.Encodes() && settings.HasVideo() && settings.video.encoder.type == uint32_t(EncoderType::Device))
    return Fail(status::NoEncoder, "a recorder of buffers has no device that could encode them");
  settings.countsFrames = (flags & ORVA_RECORD_FILE) && FileSink::CountsFrames(target);
  // The audio format is fitted only if encoded packets have somewhere to go, a file or the media
  // callback. It has to happen before Begin, because a Recording's settings are const.
  if ((flags & ORVA_RECORD_ENCODE) && ((flags & ORVA_RECORD_FILE) || callbacks.media.IsSet()))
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
  // The copy takes over the source's settings, since its file must describe the very packets that
  // the source produces. Only the flags are replaced.
  FeedSettings settings = source->settings;
  settings.flags = {ORVA_RECORD_FILE | ORVA_RECORD_VIDEO_ONLY | PassThroughFlag};
  std::shared_ptr<Recording> copy;
  FileTarget ofSamePatient = target;
  ofSamePatient.file.examination = source->Files().Examination();
  if (const Status failure = Begin(settings, ofSamePatient, &copy)) return failure;
  // The copy is added only after Begin has succeeded, so no packet reaches a recording whose file
  // is not open.
  source->Files().copies.Add(copy);
  return status::Success;
}

Status CAVShareRecorder::Begin(const FeedSettings& settings, const FileTarget& target,
                               std::shared_ptr<Recording>* begun) {
  const LibraryServices services; // Overlays can also be set while a running recording gives way to this one.
  std::shared_ptr<Recording> before = Current();
  // If the files of the running recording can change over to the new name, it stays current and
  // takes input until the new one is open, and a failed start leaves it running. Otherwise it is
  // ended here, before the new file is opened, and a failed start does not bring it back.
  if (!before || !before->Files().CanChangeDiscTo(target.file.name)) {
    before = Replace(nullptr);
    if (before) before->GiveWay(); // The new file may have the same name as the old one.
    snapshots.Clear();
  }
  // Drain calls this when a recording ends, which may be after a newer one has become current. The
  // snapshots are then left alone, as they may belong to the newer one. The lambda holds `this`,
  // so the recorder must outlive its recordings.
  const auto dropSnapshots = [this] {
    if (!Current()) snapshots.Clear();
  };
  const auto recording = std::make_shared<Recording>(
      settings, target.groupClock,
      Recording::Owner{callbacks, std::bind_front(&CAVShareRecorder::Parts, this), dropSnapshots}, before);
  if (const Status failure = recording->Open(target)) return BlameLimits(failure);
  // Another thread may have started a recording in the meantime.
  if (const auto other = Replace(recording)) other->GiveWay();
  // The recording is already current at this point, so a failure is undone by an ordinary stop
  // that doesn't wait for the file.
  if (!recording->feed.StartThreads()) {
    (void)StopRecord(true, 0);
    return BlameLimits(Fail(status::Failed, "a thread or timer could not be started"));
  }
  if (begun) *begun = recording;
  return status::Success;
}

// ---- Stop

// `next` becomes the current recording. Returns the one before it, which may still be ending, or null.
std::shared_ptr<Recording> CAVShareRecorder::Replace(std::shared_ptr<Recording> next) {
  const std::lock_guard guard(lock);
  // Unlike `current`, `latest` also finds a recording that was stopped but is still finishing its
  // files, so Begin can make that one give way too.
  const std::shared_ptr<Recording> before = latest.lock();
  EndCurrent();
  // `latest` is left as it is, so that a later StopRecord can still wait for the recording that
  // was just ended.
  if (!next) return before;
  latest = current = std::move(next);
  // This pointer shares ownership of the whole Recording but points at its feed, so whoever holds
  // the feed keeps the recording alive.
  SetFeed({current, &current->feed});
  return before;
}

// The caller holds the lock.
void CAVShareRecorder::EndCurrent() {
  // The feed is taken away first, so no new input finds it. `current` is null before End runs, and
  // the temporary from std::exchange keeps the recording alive during the call.
  if (!current) return;
  SetFeed(nullptr);
  std::exchange(current, nullptr)->End();
}

Status CAVShareRecorder::StopRecord(bool noWait, uint32_t milliseconds) {
  std::unique_lock guard(lock);
  // A callback, or a stop that didn't wait, may have ended the recording while its files are still to be reported.
  const std::shared_ptr<Recording> recording = latest.lock();
  const bool wasRunning = current != nullptr;
  EndCurrent();
  ForgetHdr();
  // The waits below must not hold the lock: a callback that calls into this recorder from another
  // thread would block on it, and the recording could not finish.
  guard.unlock();
  if (!recording || (!wasRunning && recording->IsReported())) return status::Success;
  // A limit of 0 counts as no wait, just like noWait. The hand-off below is then waited for
  // without a limit, but not the final status of the file.
  const bool waits = !noWait && milliseconds;
  const std::chrono::milliseconds limit = waits ? std::chrono::milliseconds(milliseconds) : WithoutLimit;
  // One deadline covers all steps. With 5000 ms, a hand-off that takes 2000 leaves 3000 for the
  // snapshots, and what they don't use is left for the file's status.
  const auto end = std::chrono::steady_clock::now() + limit; // for all that follows
  // Also without a wait for the file, the media callback gets its last bytes first.
  if (!recording->WaitUntilHandedOff(limit, limit))
    return waits ? Fail(status::TimedOut, "the recording is still being finished") : status::Success;
  // The host may free what its callbacks use.
  const bool areServed = snapshots.WaitForServed(waits ? platform::TimeUntil(end) : Patience);
  if (!waits) return status::Success;
  if (!areServed) return Fail(status::TimedOut, "snapshots are still being written");
  return recording->WaitForStatus(uint32_t(platform::TimeUntil(end).count()), [this] { return IsStuck(); });
}

void CAVShareRecorder::EndRecord(const std::shared_ptr<Recording>& record) {
  const std::lock_guard guard(lock);
  // The check for null matters while the recorder is stopped: a null `record` would equal
  // `current`, and the HDR values set for the next start would be lost.
  if (!record || current != record) return;
  ForgetHdr();
  EndCurrent();
}

void CAVShareRecorder::StopAtExit() {
  const std::lock_guard guard(lock);
  EndCurrent();
}

// ---- The running recording

std::shared_ptr<Recording> CAVShareRecorder::Current() const {
  const std::lock_guard guard(lock);
  // The caller's copy keeps the recording alive even if another thread stops it right after the
  // lock is released.
  return current;
}

bool CAVShareRecorder::IsStartedByHost() const {
  const std::lock_guard guard(lock);
  return current && !current->isOfGroup;
}

void CAVShareRecorder::PauseRecord(uint64_t time) {
  // While the recorder is stopped, a pause is dropped and not remembered for the next start.
  if (const auto recording = Current()) recording->timeline.Pause(time);
}

void CAVShareRecorder::ResumeRecord(uint64_t time) {
  if (const auto recording = Current()) recording->timeline.Resume(time);
}

void CAVShareRecorder::SegmentRecord() {
  if (const auto recording = Current()) recording->Files().RequestSegment();
}

std::shared_ptr<medical::Examination> CAVShareRecorder::Examination() const {
  const auto recording = Current();
  return recording ? recording->Files().Examination() : nullptr;
}

void CAVShareRecorder::SetMetadataHeader(const MetadataHeader& header, bool isWide) {
  if (const auto recording = Current()) recording->Files().SetMetadataHeader(header, isWide);
}

Status CAVShareRecorder::SetMetadataDataBuffer(Bytes data, uint32_t type, double time) {
  if (!HasBytes(data)) return status::InvalidArgument;
  const auto recording = Current();
  return recording ? recording->FeedData(data, type, time) : status::Success;
}

// ---- Properties

Status CAVShareRecorder::SetVideoHDR(uint32_t value, void* device) {
  uint32_t metadata[std::tuple_size_v<ColorMetadata>] = {};
  // The device is read before anything is stored, so a failure leaves the earlier values in place.
  // New values take effect at the next start, and StopRecord forgets them.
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

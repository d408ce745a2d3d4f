/*
 * Runs recorders and device channels as one group. Start attaches the members to the shared file
 * if there is one, starts them, creates that file and then arms those that started with one common
 * time. A stop has a thread of its own, which ends the members before it closes the shared file
 * and leaves the files in `latestFiles`, where Stop and Destroy wait for them. A new start first
 * waits for the stop before it.
 */
#include "recording/sync_recorder.h"

#include "companions/medical/examination.h"
#include "core/record/file_name.h"
#include "core/runtime/background.h"
#include "core/runtime/clock.h"
#include "engine/containers/container.h"
#include "include/orva/media.h"
#include "platform/time_until.h"
#include "recording/pool.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace orva {
namespace {

// Adapts one recorder to the group. It keeps a plain reference, so the recorder must outlive it. A
// running recording is held weakly: the group doesn't prolong its life, and control calls after
// its end do nothing.
class RecorderMember : public RecordMember {
 public:
  explicit RecorderMember(CAVShareRecorder& recorder) : recorder(recorder) {}

  void AttachWriter(const std::shared_ptr<GroupFile>& file, uint32_t slot, uint32_t* videoFormat,
                    uint32_t* audioFormat) override {
    // The slot carries `file` along with the address of its writer, so the owner travels with the
    // pointer into it. The formats are reported before the start, so that the group can compare
    // them.
    group = {{file, &file->writer}, slot, &file->recorderMedia};
    *videoFormat = recorder.GetVideoProperty().encoder.format;
    *audioFormat = recorder.GetAudioMxProperty().encoderFormat;
  }
  Status Start(const MemberStart& start) override {
    FileTarget target;
    target.key = start.key;
    target.group = group;
    target.groupClock = start.clock;
    target.fileLimit = start.fileLimit;
    target.file.name = start.fileName;
    target.file.physicalObject = start.physicalObject;
    target.file.segmentKilobytes = start.segmentKilobytes;
    target.file.segmentSeconds = start.segmentSeconds;
    target.file.examination = start.examination;
    std::shared_ptr<Recording> begun;
    const Status result = recorder.StartRecord(start.flags, target, &begun);
    Remember(begun);
    return result;
  }
  void Arm(uint64_t time) override {
    const auto running = Remembered();
    if (!running) return;
    // The reference is set first, because an armed timeline may begin with the very next input on
    // another thread.
    running->Files().SetStartReference(time);
    running->timeline.Arm();
  }
  void BeginStop() override {
    ending = Remembered(); // It may have ended already, and still be writing into the group's file.
    // From here on Pause, Resume and Segment find no recording, while `ending` keeps it alive for
    // Stop.
    Remember({});
    recorder.EndRecord(ending);
  }
  void Stop(std::chrono::milliseconds limitForDisk, std::shared_ptr<FileClose>* close) override {
    // The strong reference moves to a local and is gone on return. If there was no recording, or
    // it didn't end within the limit, `close` stays as it was, and StopMembers removes the null.
    const std::shared_ptr<Recording> stopped = std::exchange(ending, nullptr);
    if (!stopped || !stopped->WaitInBackground(limitForDisk)) return;
    const FileSink::Closes closes = stopped->Files().Close(); // lighter than the recording, which the group would keep
    if (!closes.empty()) *close = closes[0];
  }
  void WaitForSnapshots(std::chrono::milliseconds limit) override { recorder.WaitForSnapshots(limit); }
  const HostCalls& Host() const override { return recorder.callbacks; }
  void Pause(uint64_t time) override {
    if (const auto running = Remembered()) running->timeline.Pause(time);
  }
  void Resume(uint64_t time) override {
    if (const auto running = Remembered()) running->timeline.Resume(time);
  }
  void Segment() override {
    if (const auto running = Remembered()) running->Files().RequestSegment();
  }

 private:
  void Remember(std::weak_ptr<Recording> running) {
    const std::lock_guard guard(lock);
    record = std::move(running);
  }
  // The result is a strong reference or null, so callers can use the recording after the lock is
  // released.
  std::shared_ptr<Recording> Remembered() {
    const std::lock_guard guard(lock);
    return record.lock();
  }

  CAVShareRecorder& recorder;
  GroupSlot group;
  std::shared_ptr<Recording> ending; // by the group's stop

  std::mutex lock;                 // It guards `record`.
  std::weak_ptr<Recording> record; // that the group has started: it controls no other
};

// Either callback may be empty, and then only the other is called.
MediaCallback ToBoth(MediaCallback first, MediaCallback second) {
  return [first, second](double time, uint8_t* data, uint32_t length) {
    if (first) first(time, data, length);
    if (second) second(time, data, length);
  };
}

} // namespace

std::unique_ptr<RecordMember> FindRecorderMember(uint32_t record) {
  CAVShareRecorder* const recorder = FindRecorder(record);
  return recorder ? std::make_unique<RecorderMember>(*recorder) : nullptr;
}

bool CAVSyncRecorder::IsMemberName(const char* fileName) {
  // The last dot decides: "a.b.mp4" is judged by ".mp4".
  const char* const dot = fileName ? std::strrchr(fileName, '.') : nullptr;
  if (!dot || !IsBareExtension(dot)) return false;
  const ContainerFormat format = FindContainerFormat(dot);
  // It isn't enough that the format knows the extension: it has to match the first one that the
  // format lists.
  return format.joinsGroups && FindExtension(dot) == format.extensions[0].text;
}

bool CAVSyncRecorder::ShareOneFile(const std::vector<Member>& members) {
  // Names are compared as text, so two spellings of one path count as two files.
  return std::ranges::all_of(members, [&](const Member& member) { return member.fileName == members[0].fileName; });
}

CAVSyncRecorder::CAVSyncRecorder(std::vector<Member> newMembers)
    : members(std::move(newMembers)), isSingleFile(ShareOneFile(members)) {
  // `records` points to objects that `members` owns. That vector is const, so the pointers hold
  // for the life of the group.
  for (const Member& member : members)
    if (member.record) records.push_back(member.record.get());
}

void CAVSyncRecorder::Destroy() {
  // Read before BeginStop, whose thread clears the flag. It is set only for a shared file, so
  // members with files of their own are not stopped here.
  const bool isRecording = isFileOpen;
  if (isRecording) BeginStop(FileClose::NoTimeLimit);
  if (!WaitForStops()) return; // They hold a reference to the group.
  if (isRecording) WaitForSnapshots(std::chrono::steady_clock::now() + Patience);
  if (!isSingleFile) return;
  for (const std::shared_ptr<FileClose>& close : LatestFiles())
    if (close->WaitForStatus(FileClose::NoTimeLimit, [this] { return IsStuck(); }) == status::TimedOut) return;
  // StopMembers may have told the end already. The flag inside endBytes turns a second call into
  // nothing.
  if (endBytes) endBytes();
}

void CAVSyncRecorder::WaitForSnapshots(std::chrono::steady_clock::time_point end) {
  // The remaining time is worked out anew for each member, so all of them share one limit.
  for (RecordMember* record : records) record->WaitForSnapshots(platform::TimeUntil(end));
}

bool CAVSyncRecorder::IsStuck() const { return std::ranges::any_of(records, &HostCalls::IsStuck, &RecordMember::Host); }

bool CAVSyncRecorder::IsInOwnCallback() const {
  return std::ranges::any_of(records, &HostCalls::IsCallingOnThisThread, &RecordMember::Host);
}

// The result is false when the limit is over, or when a callback of a member holds a stop up.
bool CAVSyncRecorder::WaitForStops(std::chrono::milliseconds limit) {
  return stops.WaitUnlessStuck([this] { return IsStuck(); }, limit);
}

Status CAVSyncRecorder::Start(const MemberStart& start, void** files) {
  // Inside a member's callback the end of the last recording can't be waited for, and it would end the new one too.
  if (IsInOwnCallback() && (isFileOpen || IsStopping()))
    return Fail(status::WrongState, "a group can't be restarted inside a callback of a member");
  if (isFileOpen) BeginStop(uint32_t(Patience.count()));
  if (!WaitForStops()) return Fail(status::WrongState, "a callback of the previous recording has not returned");

  // No stop is in progress any more, so its thread can't touch the state that is reset here.
  latestFiles.clear();
  // The last file's callbacks must hear of its end before a new one begins. The exchange empties
  // the member, so the new recording doesn't inherit it.
  if (endBytes) std::exchange(endBytes, nullptr)();
  file->recorderMedia = file->channelMedia = nullptr;

  FileRequest request;
  // Set before any member starts, so that the stop after a failure also closes the shared file.
  isFileOpen = isSingleFile;
  std::vector<RecordMember*> started;
  Status result =
      !isSingleFile || AttachMembers(start.flags, &request)
          ? status::Success
          : Fail(status::InvalidArgument, "the members of one file must have the same video and audio format");
  if (result == status::Success) result = StartMembers(start, files, &started);
  // The file comes after the members, because CreateFile looks at the media callbacks, to which
  // they hold pointers through their slots.
  if (result == status::Success && isSingleFile && !CreateFile(start, request))
    result = Fail(status::NoWriter, "the file \"%s\" can't be created", members[0].fileName);
  if (result != status::Success) {
    // With a shared file some members may be running by now. With separate files a failure means
    // that none has started.
    if (isSingleFile) (void)Stop(true, 0);
    return result;
  }
  // Members take different times to start, but nothing is recorded before Arm, and all get the
  // same reading.
  const uint64_t now = ORVA_QUERY_SYSTEM_TIME();
  for (RecordMember* record : started) record->Arm(now);
  return status::Success;
}

// A file has one video and one audio format. The result is false when the members don't agree on them.
bool CAVSyncRecorder::AttachMembers(uint32_t flags, FileRequest* request) {
  bool isFirst = true, agree = true;
  for (uint32_t slot = 0; slot < members.size(); ++slot) {
    if (!members[slot].record) continue;
    // These values stand for a member that leaves its formats unset.
    uint32_t videoFormat = video::H264, audioFormat = audio::Aac;
    members[slot].record->AttachWriter(file, slot, &videoFormat, &audioFormat);
    // What counts is the format that CheckCreateParameters settles on, not the one that the member
    // asked for.
    if (flags & ORVA_RECORD_ENCODE)
      audioFormat = CAVFileWriter::CheckCreateParameters(members[0].fileName, videoFormat, audioFormat);
    // The first used member only sets the request, and each later one is compared with its
    // predecessor. As `agree` never turns true again, that is enough: with formats A, A, B the
    // third member makes it false.
    if (!std::exchange(isFirst, false)) {
      agree &= videoFormat == request->videoFormat || (flags & ORVA_RECORD_AUDIO_ONLY);
      agree &= audioFormat == request->audioFormat || (flags & ORVA_RECORD_VIDEO_ONLY);
    }
    request->videoFormat = videoFormat;
    request->audioFormat = audioFormat;
  }
  return agree;
}

// The result is success when at least one member has started, else the status of the last one that couldn't.
Status CAVSyncRecorder::StartMembers(MemberStart start, void** files, std::vector<RecordMember*>* started) {
  using std::chrono::steady_clock;
  Status failure = status::Success;
  const steady_clock::time_point end = steady_clock::now() + Patience; // for all together
  // `start` is a copy, so the shared objects and the changing names don't reach the caller's.
  start.clock = std::make_shared<GroupClock>();
  start.examination = std::make_shared<medical::Examination>(); // the first DICOM file settles it for all
  for (size_t index = 0; index < members.size(); ++index) {
    RecordMember* const record = members[index].record.get();
    if (!record) continue;
    void* growingFile = nullptr;
    start.fileName = members[index].fileName.c_str();
    start.physicalObject = files ? &growingFile : nullptr;
    // Where the disk of one hangs, the later ones still have time to say that their files can't be made.
    const steady_clock::time_point now = steady_clock::now();
    // Each member gets an equal part of what is left. With 12 seconds and 4 members the first may
    // take 3; if it needs none of them, the second may take 4. The last gets all that remains.
    start.fileLimit = now + (end - now) / int(members.size() - index);
    const Status result = record->Start(start);
    if (result == status::Success)
      started->push_back(record);
    else
      failure = result;
    if (!files) continue;
    // A member that failed gets its place written too, while the place of an unused member is left
    // alone.
    files[index] = growingFile;
    WriteLog("[%02d] [PHYSICAL.FILE.WRITER = %08X]", index, growingFile);
  }
  // A partial start counts as success, and Start then arms only the members in `started`.
  return started->empty() ? failure : status::Success;
}

bool CAVSyncRecorder::CreateFile(const MemberStart& start, FileRequest request) {
  const bool writesFile = start.flags & ORVA_RECORD_FILE;
  const bool goesToHost = file->recorderMedia || file->channelMedia;
  const char* const streamName = goesToHost ? StreamOnlyName(members[0].fileName) : nullptr;
  // Having nothing to write is no failure: no member is used, or there is neither a file on disk
  // nor a stream for the host.
  if (records.empty() || (!writesFile && !streamName)) return true;
  request.name = writesFile ? members[0].fileName : streamName;
  // Unused members are counted as well, so that each slot has its streams and the numbers need no
  // shifting.
  request.videoStreams = request.audioStreams = uint32_t(members.size());
  request.segmentKilobytes = start.segmentKilobytes;
  request.segmentSeconds = start.segmentSeconds;
  request.flags = FeedFlags::FromHost(start.flags & ~PassThroughFlag).bits;
  file->writer.SetEncryptionKey(start.key);
  if (goesToHost) {
    const auto hasEnded = std::make_shared<std::atomic<bool>>(false);
    const auto media = ToBoth(file->channelMedia, file->recorderMedia);
    // Both lambdas copy the callback and share the flag without capturing the group, so they can
    // outlive it. Bytes that arrive after the end are dropped.
    file->writer.SetMediaCallback([=](double time, uint8_t* data, uint32_t length) {
      if (!*hasEnded) media(time, data, length);
    });
    endBytes = [=] {
      // StopMembers, Destroy and the next Start may all call this, but the exchange lets only the
      // first one through.
      if (!hasEnded->exchange(true)) media(0, nullptr, 0);
    };
  }
  return file->writer.Create(request);
}

// Callbacks of the members may wait for the thread that stops the group, so the stop has one of its own.
void CAVSyncRecorder::BeginStop(uint32_t limitForDisk) {
  const std::lock_guard guard(stopLock);
  // A second request joins the stop in progress, and its own limit is ignored.
  if (IsStopping()) return;
  // This must come before Begin, because SteerMembers does nothing once a stop is in progress.
  Pause(); // The members take different times to stop, but now they all end at one moment.
  // `self` keeps the group alive for the stop's thread. The second function needs only the file
  // and holds no reference to the group.
  stops.Begin([self = shared_from_this(), limitForDisk] { self->StopMembers(limitForDisk); },
              [file = file] { (void)file->writer.Close(true); });
}

FileSink::Closes CAVSyncRecorder::LatestFiles() {
  // The caller gets a copy, so it can wait for the files without holding the lock.
  const std::lock_guard guard(stopLock);
  return latestFiles;
}

Status CAVSyncRecorder::Stop(bool noWait, uint32_t milliseconds) {
  const bool waits = !noWait && milliseconds;
  BeginStop(waits ? milliseconds : FileClose::NoTimeLimit);
  const std::chrono::milliseconds limit(milliseconds);
  const auto end = std::chrono::steady_clock::now() + limit; // for all that follows
  // Inside a callback the call returns at once, because the stop may be waiting for that very
  // callback. Elsewhere even `noWait` waits for the members to stop, and only the wait for the
  // files is left out.
  if (IsInOwnCallback() || !WaitForStops(waits ? limit : WithoutLimit)) return status::Success;
  WaitForSnapshots(waits ? end : std::chrono::steady_clock::now() + Patience);
  if (!waits) return status::Success;
  Status result = status::Success; // A group reports no time-out.
  for (const std::shared_ptr<FileClose>& close : LatestFiles())
    if (Quietly([&] {
          // The files share what is left until `end`. A failure doesn't end the loop, so the
          // others are still waited for.
          return close->WaitForStatus(uint32_t(platform::TimeUntil(end).count()), [this] { return IsStuck(); });
        }) == status::Failed)
      result = Fail(status::Failed, "a file of the group could not be written to its end");
  return result;
}

void CAVSyncRecorder::StopMembers(uint32_t limitForDisk) {
  FileSink::Closes closes;
  // All members begin to end before the first is waited for, so that their waits overlap instead
  // of adding up.
  for (RecordMember* record : records) record->BeginStop();
  // The pointer into `closes` is used only during this call, since the next emplace_back may move
  // the elements.
  for (RecordMember* record : records) record->Stop(std::chrono::milliseconds(limitForDisk), &closes.emplace_back());
  // The writer closes after the members, which may write into it until they have stopped. The
  // exchange gives the close to one stop only, and the result is null where no shared file is
  // open.
  const std::shared_ptr<FileClose> sharedFile = isFileOpen.exchange(false) ? file->writer.Close(true) : nullptr;
  closes.push_back(sharedFile);
  std::erase(closes, nullptr);
  std::unique_lock guard(stopLock);
  // Appended, not assigned, so that a repeated stop doesn't lose the files of the first. Start
  // empties the list.
  latestFiles.insert(latestFiles.end(), closes.begin(), closes.end());
  guard.unlock();
  if (!sharedFile || !endBytes) return;
  // The end may be told only after the last bytes. If the disk takes longer than the limit, a
  // background task waits for it instead of this thread.
  if (sharedFile->Wait(limitForDisk)) return endBytes();
  // The function is copied, because the next Start empties the member.
  RunInBackground([sharedFile, end = endBytes] {
    sharedFile->Wait(FileClose::NoTimeLimit);
    end();
  });
}

// While a stop is in progress, the members belong to its thread, and there is nothing left to control.
template <class Steer>
void CAVSyncRecorder::SteerMembers(Steer steer) {
  if (!IsStopping()) std::ranges::for_each(records, steer);
}

void CAVSyncRecorder::Pause() {
  // The clock is read once, when the lambda is made, so all members pause at the same time value
  // however long the loop takes.
  SteerMembers([now = ORVA_QUERY_SYSTEM_TIME()](RecordMember* record) { record->Pause(now); });
}

void CAVSyncRecorder::Resume() {
  SteerMembers([now = ORVA_QUERY_SYSTEM_TIME()](RecordMember* record) { record->Resume(now); });
}

void CAVSyncRecorder::Segment() {
  SteerMembers([](RecordMember* record) { record->Segment(); });
}

} // namespace orva

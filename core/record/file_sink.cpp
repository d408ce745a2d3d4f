/*
 * Spreads each packet over the open files, which are up to two writers of the sink's own or one
 * slot in a group's writer. Open fills `files`, the feeding calls go through PutIntoAll, and Close
 * empties the list and keeps what is needed to wait for the files' end. `lock` guards the list,
 * while `putting` keeps packets in turn and is taken first. Failures are collected under the locks
 * and reported after their release, so a host's callback can call the sink again.
 */
#include "core/record/file_sink.h"

#include "core/record/file_name.h"
#include "core/runtime/log.h"
#include "engine/containers/container.h"
#include "include/orva/media.h"
#include "include/orva/recording.h"
#include "platform/time_until.h"

#include <algorithm>
#include <utility>

namespace orva {
namespace {

// Only the first track carries the video's format. With 3 tracks from slot 0, slots 1 and 2 get
// just the audio fields, so their width stays 0. The slot must be below MaxStreams, or the
// difference wraps.
void DescribeStreams(CAVFileWriter& writer, uint32_t slot, const StreamFormat& format, uint32_t tracks) {
  writer.streams[slot] = format;
  for (uint32_t track = 1; track < std::min(tracks, MaxStreams - slot); ++track)
    writer.streams[slot + track] = {
        .channels = format.channels, .bitsPerSample = format.bitsPerSample, .sampleRate = format.sampleRate};
}

// These fields of the caller's request are overwritten, and the others stay.
FileRequest CompleteRequest(FileRequest request, const FileStreams& streams) {
  request.flags = streams.flags;
  request.videoFormat = streams.videoFormat;
  request.audioFormat = streams.audioFormat;
  request.audioStreams = streams.audioTracks;
  return request;
}

} // namespace

// ---- Opening and closing

// Each file changes the format to its own liking. Of two files, the first may not hold what the second prefers.
uint32_t FileSink::FitAudioFormat(const FileTarget& target, uint32_t videoFormat, uint32_t audioFormat) {
  // An empty name has no wishes, so the format passes through unchanged.
  const auto fit = [&](const std::string& name, uint32_t wanted) {
    return name.empty() ? wanted : CAVFileWriter::CheckCreateParameters(name, videoFormat, wanted);
  };
  const uint32_t forFirst = fit(target.file.name, audioFormat), forBoth = fit(target.secondName, forFirst);
  // The second file's choice wins only if the first container can hold it too. Otherwise the first
  // file's choice stands.
  return target.file.name.empty() || FindContainerFormat(target.file.name).HoldsAudio(forBoth) ? forBoth : forFirst;
}

bool FileSink::CountsFrames(const FileTarget& target) {
  return std::ranges::any_of(std::array{target.file.name, target.secondName}, [](const std::string& name) {
    return !name.empty() && !FindContainerFormat(name).structure->hasTimes;
  });
}

bool FileSink::CanHoldAudio(const FileTarget& target, uint32_t audioFormat, const PcmFormat& pcm) {
  return std::ranges::all_of(std::array{target.file.name, target.secondName}, [&](const std::string& name) {
    // The qualifier is needed, because the member function hides the free one of the same name.
    return name.empty() || orva::CanHoldAudio(FindContainerFormat(name), audioFormat, pcm);
  });
}

// The list must be empty here, as it is after a Close. Its size picks the writer, and there are
// only two.
bool FileSink::Open(const FileTarget& target, const FileStreams& streams, MediaCallback media) {
  const std::lock_guard guard(lock);
  closes.clear();
  mediaRoute = MediaRoute::None;
  hasVideo = streams.format.width != 0;
  if (streams.flags & PassThroughFlag) media = nullptr;
  if (target.group.writer) {
    JoinGroup(target, streams, std::move(media));
    return true;
  }
  FileRequest request = CompleteRequest(target.file, streams);
  for (const std::string* name : {&target.file.name, &target.secondName}) {
    const char* const streamName = media ? StreamOnlyName(*name) : nullptr;
    // Without ORVA_RECORD_FILE only a name for streaming is left, and a file without one is
    // skipped. If the first is skipped, the second takes writer 0.
    request.name = streams.flags & ORVA_RECORD_FILE ? *name : streamName ? streamName : "";
    if (request.name.empty()) continue;
    CAVFileWriter& writer = ownWriters[files.size()];
    // This shared pointer owns nothing, because the writer is a member of the sink. A group's
    // writer is really shared.
    files.push_back({.writer = {std::shared_ptr<void>(), &writer}});
    // Format, key and media callback must be set before Begin, which creates the first file with
    // them.
    DescribeStreams(writer, 0, streams.format, streams.audioTracks);
    writer.SetEncryptionKey(target.key);
    if (streamName) {
      // The exchange leaves nothing for the second file, so the host gets the bytes of one file
      // only.
      writer.SetMediaCallback(std::exchange(media, nullptr));
      mediaRoute = MediaRoute::OwnFile;
    }
    if (!writer.Begin(request)) {
      // The writer that failed is in the list as well; for it, Abandon only resets.
      for (const OpenFile& file : files) file.writer->Abandon();
      return false;
    }
    request.physicalObject = nullptr; // the growing file is the first one
    // Two DICOM files then share one examination.
    if (!request.examination) request.examination = writer.Examination();
  }
  if (media && files.empty() && !target.file.name.empty())
    WriteLog("The media callback gets no bytes of \"%s\": only TS, M3U8, FLV and MP4 can be streamed",
             target.file.name);
  // The lambda holds a copy of the callback and not the sink, because a file may report after the
  // sink is gone.
  const auto fail = [failure = callbacks.failure](const char* fileName) {
    if (failure) failure(fileName, ORVA_RECORD_FAIL_WRITE);
  };
  const DoneCallback lost = callbacks.lost ? callbacks.lost : fail;
  // This has to follow Begin, which clears both callbacks. The lock is still held, so no packet
  // comes in between.
  for (const OpenFile& file : files) file.writer->SetDoneCallback(callbacks.done, lost);
  return true;
}

// The copied pointers keep a group's writer alive while the caller works without the lock.
std::vector<FileSink::OpenFile> FileSink::OpenFiles() const {
  const std::lock_guard guard(lock);
  return files;
}

bool FileSink::WaitUntilOpen(const FileLimit& limit) {
  const std::vector<OpenFile> opened = OpenFiles();
  // If the first file takes 1.5 of 2 seconds, the second has 0.5 left.
  const auto end = limit.value_or(std::chrono::steady_clock::now() + platform::Patience); // for both files together
  // A group's file counts as open, since it is created only after all members have joined.
  const bool areOpen = std::ranges::all_of(opened, [&](const OpenFile& file) {
    return file.isGroupFile || file.writer->WaitUntilOpen(platform::TimeUntil(end));
  });
  // One failure gives up both files, also the one that could be made.
  for (const OpenFile& file : opened)
    if (!areOpen && !file.isGroupFile) file.writer->Abandon();
  return areOpen;
}

// The group creates its file after all members have joined.
void FileSink::JoinGroup(const FileTarget& target, const FileStreams& streams, MediaCallback media) {
  const GroupSlot& group = target.group;
  files.push_back({.writer = group.writer, .slot = group.slot, .isGroupFile = true});
  DescribeStreams(*group.writer, group.slot, streams.format, 1);
  // The first member with a callback for a name that can be streamed wins. `group.media` must not
  // be null when a callback is given.
  if (!media || *group.media || !StreamOnlyName(target.file.name)) return;
  *group.media = std::move(media);
  mediaRoute = MediaRoute::GroupFile;
}

FileSink::Closes FileSink::Close() {
  std::vector<OpenFile> closed; // released after the lock: the last reference to a writer waits for its files
  const std::lock_guard guard(lock);
  // From here on packets find no file and are dropped.
  closed.swap(files);
  for (const OpenFile& file : closed) {
    // Other members may still be writing into the group's file.
    if (file.isGroupFile) continue;
    if (auto close = file.writer->Close(true)) closes.push_back(std::move(close));
  }
  // A second call finds no files and returns the list of the first, which only Open clears.
  return closes;
}

void FileSink::LeaveGroup() {
  // Declared before the guard, so that it is destroyed after the unlock, as in Close.
  std::vector<OpenFile> left;
  const std::lock_guard guard(lock);
  if (!files.empty() && files[0].isGroupFile) left.swap(files);
}

// ---- Writing

template <class Use>
void FileSink::ForEachFile(Use use) const {
  // `use` runs under the lock, so it must neither wait for a disk nor call the sink.
  const std::lock_guard guard(lock);
  for (const OpenFile& file : files) use(file);
}

template <class Write>
void FileSink::PutIntoAll(uint32_t track, Write write) {
  std::vector<std::string> refused;
  std::array<EngineHandle, std::tuple_size_v<decltype(ownWriters)>> components;
  size_t count = 0;
  // This is held also while waiting for room, so a slow disk holds back all feeding threads and
  // packets can't overtake each other.
  std::unique_lock turn(putting);
  std::unique_lock guard(lock);
  for (OpenFile& file : files) {
    components[count++] = file.writer->Component();
    if (!file.HasTrack(track)) continue;
    // Only the change to losing is reported: of the results good, bad, bad, good, bad, the second
    // and the last are.
    const bool wasLosing = std::exchange(file.isLosing, !write(file));
    if (file.isLosing && !wasLosing) refused.push_back(file.writer->FileName());
  }
  // The wait for room needs only the handles, so Close and the queries can go on meanwhile.
  guard.unlock();
  for (const EngineHandle component : std::span(components).first(count)) AwaitRoom(component);
  turn.unlock();
  if (!callbacks.failure) return;
  for (const std::string& name : refused) callbacks.failure(name.c_str(), ORVA_RECORD_FAIL_WRITE);
}

void FileSink::PutVideo(const Packet& packet, const PacketInfo&) {
  PutIntoAll(0, [&](const OpenFile& file) { return file.writer->SetVideoStreamBuffer(file.slot, packet); });
  copies.PutVideo(packet);
}

void FileSink::PutAudio(uint32_t track, const Packet& packet, const PacketInfo&) {
  // A file of the sink's own has slot 0, so the track is the stream. A group's file takes track 0
  // only, so the slot is.
  PutIntoAll(track, [&](const OpenFile& file) { return file.writer->SetAudioStreamBuffer(file.slot + track, packet); });
  // The copies get only the first track.
  if (track == 0) copies.PutAudio(packet, hasVideo);
}

// The host is told once for each file, or once without a name when there is none.
void FileSink::OnEncoderFailure(Medium medium) {
  if (!callbacks.failure) return;
  std::vector<std::string> names;
  // The names are collected under the lock, and the callbacks run without it.
  ForEachFile([&](const OpenFile& file) { names.push_back(file.writer->FileName()); });
  if (names.empty()) names.emplace_back();
  const uint32_t failure = medium == Medium::Video ? ORVA_RECORD_FAIL_VIDEO_ENCODER : ORVA_RECORD_FAIL_AUDIO_ENCODER;
  for (const std::string& name : names) callbacks.failure(name.c_str(), failure);
}

std::optional<AudioBalance> FileSink::ReadAudioBalance(uint32_t track) const {
  std::optional<AudioBalance> balance;
  ForEachFile([&](const OpenFile& file) {
    AudioBalance read;
    // The first file with a balance answers for both, as they get the same packets.
    if (!balance && file.HasTrack(track) &&
        file.writer->GetRecordedDuration(file.slot + track, &read.videoSeconds, &read.dueBytes, &read.writtenBytes))
      balance = read;
  });
  return balance;
}

bool FileSink::PutMetadata(Bytes data, uint64_t time) {
  bool isWritten = true;
  // The &= has no short cut, so a refusal by one file doesn't keep the data from the other.
  // Without a file the result is true.
  ForEachFile(
      [&](const OpenFile& file) { isWritten &= file.writer->SetMetadata(data.data(), uint32_t(data.size()), time); });
  return isWritten;
}

// A group's file has the header of its first member. The thumbnail is read here, and its disk may hang.
void FileSink::SetMetadataHeader(const MetadataHeader& header, bool isWide) {
  for (const OpenFile& file : OpenFiles())
    if (file.slot == 0) file.writer->SetMetadataHeader(header, isWide);
}

void FileSink::SetStartReference(uint64_t time) {
  ForEachFile([&](const OpenFile& file) { file.writer->SetStartReference(file.slot, time); });
}

void FileSink::RequestSegment() {
  ForEachFile([](const OpenFile& file) { file.writer->RequestSegment(); });
}

std::shared_ptr<medical::Examination> FileSink::Examination() const {
  std::shared_ptr<medical::Examination> examination;
  ForEachFile([&](const OpenFile& file) {
    if (!examination) examination = file.writer->Examination();
  });
  return examination;
}

bool FileSink::CanChangeDiscTo(const std::string& name) const {
  const std::lock_guard guard(lock);
  // The order counts: files[0] may be read only when there is a file.
  return files.size() == 1 && !files[0].isGroupFile && RecordFile::GoToTwoDiscs(files[0].writer->FileName(), name);
}

void FileSink::ChangeStreams(const FileStreams& streams) {
  ForEachFile([&](const OpenFile& file) {
    file.writer->ChangeFormats(streams.format, streams.videoFormat, streams.audioFormat, streams.flags);
  });
}

} // namespace orva

/*
 * Carries the packets of one recording to its files and brings their results back to the host.
 * Open either joins the writer of a group or creates up to two files under the names that
 * ChooseNames picks. After that, packets, metadata and queries go through ForEachWriter, which
 * selects the writers and holds the lock while they are used. Failures are gathered there and
 * reported after the lock is released. The callbacks get the shared Reporter instead of this
 * object, so they don't depend on how long it lives.
 */
#include "device/record/record_files.h"

#include <algorithm>
#include <cmath>

namespace orva::device {

RecordFiles::RecordFiles(std::shared_ptr<HostCallbacks> host, uint32_t channel)
    : reporter(std::make_shared<Reporter>(Reporter{std::move(host), channel})) {}

void RecordFiles::OnDone(void*, uintptr_t, const char* fileName, void* context) {
  // Marks this thread as being inside a callback of this recording, which is what IsReporting asks
  // for.
  const CallbackScope reporting(context);
  const auto& [host, channel] = *static_cast<Reporter*>(context);
  // A file may be finished after the device has closed, and the host still has to hear of it.
  host->CallEvenWhenClosed(host->channels[channel].done, channel, fileName);
}

void RecordFiles::OnMedia(void*, uintptr_t, double time, uint8_t* data, uint32_t length, void* context) {
  const CallbackScope reporting(context);
  const auto& [host, channel] = *static_cast<Reporter*>(context);
  host->CallEvenWhenClosed(host->channels[channel].media, channel, time, data, length);
}

// A group's file is not the device's to finish, so its bytes stop coming when the device is destroyed.
void RecordFiles::OnGroupMedia(void*, uintptr_t, double time, uint8_t* data, uint32_t length, void* context) {
  // There is no CallbackScope here, so IsReporting doesn't count the delivery of a group's bytes.
  const auto& [host, channel] = *static_cast<Reporter*>(context);
  host->Call(host->channels[channel].media, channel, time, data, length);
}

void RecordFiles::CheckNames(const RecordRequest& request, RecordPlan* plan) {
  // Without encoding, or with neither a file nor a host that wants bytes, the formats stay as
  // planned.
  if (!(plan->flags & ORVA_RECORD_ENCODE) || (!(plan->flags & ORVA_RECORD_FILE) && !HostWantsBytes())) return;
  // The first writer checks both names, whichever writer will use them. Both work on the same
  // plan, so the second name is checked against what the first has changed.
  for (const std::string* name : {&request.file.name, &request.secondName})
    if (!name->empty()) writers[0].CheckCreateParameters(name->c_str(), &plan->encoder.format, &plan->audioFormat);
}

// Also gives the first writer that can stream its bytes to the host the callback for it.
std::array<std::string, 2> RecordFiles::ChooseNames(const RecordRequest& request, uint32_t flags) {
  const std::array<std::string, 2> wanted = {request.file.name, request.secondName};
  std::array<std::string, 2> names;
  if (flags & ORVA_RECORD_FILE) names = wanted;
  if (!HostWantsBytes() || flags & record_flag::PassThrough) return names;
  // At most one writer streams to the host, or it would get two files' bytes mixed. A writer that
  // has a file name does both; one without gets the stream-only word as its name. If no file is
  // asked for and just the second name can stream, the result is an empty name and that word.
  for (size_t which = 0; which < writers.size(); ++which) {
    const char* word = StreamOnlyName(wanted[which]);
    if (!word) continue;
    writers[which].media1 = {.function = OnMedia, .user = reporter.get()};
    if (names[which].empty()) names[which] = word;
    break;
  }
  return names;
}

// The group creates its file afterwards. Its bytes go to one channel, the first that asks.
void RecordFiles::JoinGroup(const RecordRequest& request, const RecordPlan& plan) {
  group = request.group;
  group.writer->streams[group.slot] = plan.format;
  hasGroupBytes = HostWantsBytes() && StreamOnlyName(request.file.name) && !group.writer->media1.function;
  // The group's writer can outlast this recording, so it is given a share of the reporter that its
  // callback uses.
  if (hasGroupBytes) group.writer->media1 = {.function = OnGroupMedia, .user = reporter.get(), .owner = reporter};
}

bool RecordFiles::Open(const RecordRequest& request, const RecordPlan& plan) {
  // A member of a group creates no files of its own, so its second name is not used.
  if (request.group.writer) {
    JoinGroup(request, plan);
    return true;
  }
  FileRequest file = request.file;
  file.flags = plan.flags;
  file.videoFormat = plan.encoder.format;
  file.audioFormat = plan.audioFormat;
  // A bit rate of 8000 gives 12000. The limit is applied while the value is still a double,
  // because converting one that is too large for uint32_t is undefined: 3,000,000,000 would give
  // 4,500,000,000.
  file.streamValue = uint32_t(std::min(std::round(1.5 * plan.bitRate), double(UINT32_MAX)));
  const std::array<std::string, 2> names = ChooseNames(request, plan.flags);
  for (size_t which = 0; which < writers.size(); ++which) {
    if (names[which].empty()) continue;
    file.name = names[which];
    writers[which].streams[0] = plan.format;
    writers[which].SetEncryptionKey(request.key);
    if (!writers[which].Create(file)) return false;
    // The object goes to the first file that is created, not to both.
    file.physicalObject = nullptr;
  }
  // Set only when all files exist. If the second can't be created, the host isn't told that the
  // first is done.
  for (CAVFileWriter& writer : writers) writer.done1 = {.function = OnDone, .user = reporter.get(), .owner = reporter};
  return true;
}

std::array<std::shared_ptr<FileClose>, 2> RecordFiles::Close() {
  // The group's file is left open for the other members; just the recording's own writers are
  // closed.
  LeaveGroup();
  return {writers[0].Close(true), writers[1].Close(true)};
}

void RecordFiles::LeaveGroup() {
  // Waits for a write that is using the group's writer. Once this returns, no later write can
  // reach it.
  const std::lock_guard guard(lock);
  group = {};
}

template <class Use>
void RecordFiles::ForEachWriter(Use use) {
  const std::lock_guard guard(lock);
  // The group's writer takes the place of the first one. The second is visited even if it has no
  // file, so `use` must cope with a writer that isn't open.
  use(group.writer ? *group.writer : writers[0], group.slot);
  use(writers[1], 0);
}

template <class Write>
void RecordFiles::WriteToBoth(Write write) {
  // Names are collected under the lock and reported after it. A host that called back into this
  // recording from its fail callback would otherwise block on a lock that its own thread holds.
  std::vector<std::string> refused;
  ForEachWriter([&](CAVFileWriter& writer, uint32_t slot) {
    if (!write(writer, slot)) refused.push_back(writer.FileName());
  });
  const auto& [host, channel] = *reporter;
  for (const std::string& name : refused)
    host->Call(host->channels[channel].fail, channel, name.c_str(), uint32_t(ORVA_RECORD_FAIL_WRITE));
}

void RecordFiles::WriteVideo(const Packet& sample) {
  WriteToBoth([&](CAVFileWriter& writer, uint32_t slot) {
    return writer.SetVideoStreamBuffer(sample.data, slot, sample.length, sample.keyFrame, sample.presentationTime,
                                       sample.decodeTime);
  });
}

void RecordFiles::WriteAudio(const Packet& sample) {
  WriteToBoth([&](CAVFileWriter& writer, uint32_t slot) {
    return writer.SetAudioStreamBuffer(sample.data, slot, sample.length, sample.presentationTime);
  });
}

// The bytes of a group's file end when the group closes it.
void RecordFiles::ReportEnd() {
  using Bytes = HostCallbacks::EndOfBytes;
  reporter->host->ReportEndOfRecord(reporter->channel, hasGroupBytes ? Bytes::Later : Bytes::OfOwnFile);
}

// Once for each file, and once without a name for a recording that has none.
void RecordFiles::ReportFailure(uint32_t error) {
  std::vector<std::string> names;
  ForEachWriter([&](CAVFileWriter& writer, uint32_t) {
    if (writer.IsOpen()) names.push_back(writer.FileName());
  });
  if (names.empty()) names.emplace_back();
  const auto& [host, channel] = *reporter;
  for (const std::string& name : names) host->Call(host->channels[channel].fail, channel, name.c_str(), error);
}

void RecordFiles::SetStartReference(uint64_t time) {
  ForEachWriter([&](CAVFileWriter& writer, uint32_t slot) { writer.SetStartReference(slot, time); });
}

void RecordFiles::RequestSegment() {
  ForEachWriter([](CAVFileWriter& writer, uint32_t) { writer.RequestSegment(); });
}

// A group's file takes its header from the first member.
void RecordFiles::SetMetadataHeader(const MetadataHeader& header, bool isWide) {
  ForEachWriter([&](CAVFileWriter& writer, uint32_t slot) {
    if (slot == 0) writer.SetMetadataHeader(header, isWide);
  });
}

void RecordFiles::WriteMetadata(const uint8_t* data, uint32_t length, uint64_t time, uint32_t type) {
  ForEachWriter([&](CAVFileWriter& writer, uint32_t) { writer.SetMetadata(data, length, time, type); });
}

std::optional<AudioBalance> RecordFiles::ReadAudioBalance() {
  std::optional<AudioBalance> balance;
  ForEachWriter([&](CAVFileWriter& writer, uint32_t slot) {
    AudioBalance read;
    // The first writer that can answer decides, and the second is then not asked. `read` is new
    // for each writer, so nothing from a failed query gets into the result.
    if (!balance && writer.GetRecordedDuration(slot, &read.videoSeconds, &read.dueBytes, &read.writtenBytes))
      balance = read;
  });
  return balance;
}

} // namespace orva::device

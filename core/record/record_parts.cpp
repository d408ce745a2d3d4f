#include "core/record/record_parts.h"

#include "core/record/file_name.h"
#include "core/runtime/background.h"
#include "core/runtime/log.h"
#include "engine/containers/byte_sink.h"
#include "engine/containers/container.h"

#include <filesystem>
#include <utility>

namespace orva {
namespace {

std::string WorkingDirectory() {
  std::error_code ignored;
  return std::filesystem::current_path(ignored);
}

// Tries for a while. Without the file, all packets up to the next key frame would be lost; until it is open they are
// queued.
template <class Open>
bool OpenWithRetries(platform::OutputFile* file, Open open) {
  return containers::RetryBriefly([&] { return open() || !file->HasPassingError(); }) && file->IsOpen();
}

// The file lies in its folder already.
std::string NameAtClose(const std::string& name, const platform::LocalTime& time) {
  return ExpandTime(name, '%', time, name.rfind('/') + 1); // from 0 without a directory
}
bool HasTimeOfClose(const std::string& name) { return NameAtClose(name, {}) != name; }
// A listed file is known under the name that it has from the start.
bool IsRenamedAtClose(const std::string& name) { return HasTimeOfClose(name) && !FindContainerFormat(name).isListed; }

} // namespace

RecordParts::RecordParts(std::string nameTemplate, bool hasSegments, bool isInCallback)
    : nameTemplate(std::move(nameTemplate)),
      workingDirectory(WorkingDirectory()),
      startOfTimes(FindTimes(this->nameTemplate, workingDirectory)),
      hasSegments(hasSegments),
      isInCallback(isInCallback) {}

std::string RecordParts::PathOf(const std::string& name) const {
  return std::filesystem::path(workingDirectory) / name;
}

std::string RecordParts::NameAt(const platform::LocalTime& start) const {
  return ExpandTime(nameTemplate, '$', start, startOfTimes);
}

// ---- The start of a file

bool RecordParts::Open(const platform::LocalTime& time, RecordPart* part, platform::OutputFile* file) {
  const std::string name = NameAt(time);
  const bool mayReplace = !firstClaim && name == nameTemplate && !HasTimeOfClose(name);
  if (name != std::exchange(lastName, name)) nextNumber = 0;
  if (!(mayReplace ? OpenNamed(name, part, file) : OpenNew(name, part, file))) return false;
  ++nextNumber;
  if (!firstClaim) std::swap(firstClaim, part->claim);
  return true;
}

// A new recording must not look like the continuation of the one that it replaces.
void RecordParts::MarkBegun(bool isLaterPart) {
  if (!oldSegments || !(hasSegments || isLaterPart) || renamesSegments.exchange(true)) return;
  // Without a thread, this would come too late: a later recording may have segments of these names by then.
  RunInBackground([old = std::weak_ptr(oldSegments)] {
    if (const std::shared_ptr<OldSegments> segments = old.lock()) segments->RenameAll();
  });
}

bool RecordParts::OpenNamed(const std::string& name, RecordPart* part, platform::OutputFile* file) {
  part->name = name;
  part->path = PathOf(name);
  part->claim = FileClaim::ForFile(part->path, owner, isInCallback);
  const bool isClaimed =
      part->claim && OpenWithRetries(file, [&] { return file->Open(part->path); }) && file->Lock(&part->lock);
  if (isClaimed) {
    if (!file->IsNew() && !FindContainerFormat(name).isListed) oldSegments = std::make_shared<OldSegments>(part->path);
    return true;
  }
  WriteLog("\"%s\" can't be recorded: %s", name, part->claim ? file->ErrorText() : "it is being recorded already");
  *file = {};
  part->claim.reset();
  return false;
}

// Number 0 is the name itself.
bool RecordParts::OpenNew(const std::string& name, RecordPart* part, platform::OutputFile* file) {
  for (;; ++nextNumber) {
    const std::string candidate = nextNumber ? NumberedName(name, nextNumber) : name;
    if (oldSegments) oldSegments->Rename(nextNumber);
    switch (TryNew(candidate, part, file)) {
      case Attempt::Done:
        // The name that the host has asked for tells it more than the free one beside it, which the close replaces.
        part->name = !firstClaim && IsRenamedAtClose(name) ? name : candidate;
        return true;
      case Attempt::NameTaken:
        continue;
      case Attempt::Failed:
        WriteLog("\"%s\" can't be recorded: %s", candidate, file->ErrorText());
        return false;
    }
  }
}

RecordParts::Attempt RecordParts::TryNew(const std::string& name, RecordPart* part, platform::OutputFile* file) const {
  const std::string path = PathOf(name);
  std::optional<FileClaim> claim = FileClaim::ForNewFile(path, owner);
  if (!claim) return Attempt::NameTaken;
  std::error_code ignored;
  if (!OpenWithRetries(file, [&] { return file->OpenNew(path); }))
    return std::filesystem::exists(path, ignored) ? Attempt::NameTaken : Attempt::Failed;
  if (!file->Lock(&part->lock)) return Attempt::NameTaken; // another process was faster
  part->path = path;
  part->claim = std::move(claim);
  return Attempt::Done;
}

// ---- Its end

void RecordParts::MarkFinishing(bool callsBack) {
  hasEnded = true;
  owner->MarkFinishing(callsBack);
}

bool RecordParts::IsMissing(const RecordPart& part) const {
  std::error_code ignored;
  return part.lock.IsFileDeleted() || !std::filesystem::exists(part.path, ignored);
}

void RecordParts::Rename(RecordPart& part, const platform::LocalTime& time) const {
  if (!IsRenamedAtClose(part.name)) return;
  const std::string name = NameAtClose(part.name, time);
  std::error_code ignored;
  for (uint32_t number = 0;; ++number) {
    const std::string candidate = number ? NumberedName(name, number) : name, path = PathOf(candidate);
    bool isMoved = false, isTaken = false;
    (void)containers::RetryBriefly([&] {
      isMoved = platform::MoveFileWithoutReplacing(part.path, path);
      isTaken = !isMoved && std::filesystem::exists(path, ignored);
      return isMoved || isTaken;
    });
    if (isTaken) continue;
    WriteLog(isMoved ? "FileCloseThread( %s )" : "FileCloseThread( %s ) FAIL!!", candidate);
    if (isMoved) part.path = path;
    return;
  }
}

} // namespace orva

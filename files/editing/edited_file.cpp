/*
 * Packets go to a staged file, and Finish commits it only if opening, writing and closing all
 * succeeded. Open must come before the packets, and Finish last. Failures that the sink reports
 * reach `hasFailed`, which Finish reads after it has waited for the closes.
 */
#include "files/editing/edited_file.h"

#include "core/api/failure.h"
#include "core/record/file_name.h"
#include "core/runtime/background.h"
#include "engine/containers/container.h"
#include "files/editing/operation.h"
#include "include/orva/media.h"

namespace orva::editing {

std::string OutputName(const std::string& name) {
  // The clock is read once, so that both kinds of placeholder show the same time.
  const platform::LocalTime now = platform::ReadLocalTime();
  const size_t start = FindTimes(name);
  return ExpandTime(ExpandTime(name, '$', now, start), '%', now, start);
}

// The callback holds its own reference to the flag. `hasFailed` is declared before `sink`, so it
// exists when it is copied here.
EditedFile::EditedFile() : sink({.failure = [failed = hasFailed](const char*, uint32_t) { *failed = true; }}) {}

Status EditedFile::Open(const std::string& wantedName, FileStreams streams) {
  const HostWork noneWhileAnotherThreadExits; // which then removes those that are open
  name = wantedName;
  const ContainerFormat format = FindContainerFormat(name);
  // These are entered in a database or an archive under the name that they are written with.
  if (format.isListed || format.isDicom)
    return Fail(status::NotSupported, "%s: only recorders write this container", name);
  if (!staged.Create(name)) return Fail(status::Failed, "%s can't be created: %s", name, WhyUnwritable(name));
  FileTarget target;
  target.file.name = staged.Path();
  target.file.isOffline = true;
  streams.flags = ORVA_RECORD_FILE;
  if (!sink.Open(target, streams))
    return Fail(status::NotSupported, "%s: this container can't hold these streams", name);
  isOpen = sink.WaitUntilOpen();
  return SuccessIf(isOpen, "%s: the file could not be written", name);
}

void EditedFile::SetHeader(const FileHeader& header) {
  sink.SetMetadataHeader({.picture = header.picture, .origin = header.origin, .thumbnail = header.thumbnail},
                         /*isWide=*/false);
}

Status EditedFile::Finish() {
  // Each close is waited for, even after one has failed, and a failure found this late still
  // prevents the commit.
  for (const auto& close : sink.Close())
    if (close->WaitForStatus(FileClose::NoTimeLimit)) *hasFailed = true;
  if (!isOpen || *hasFailed || !staged.Commit()) return Fail(status::Failed, "%s: the file could not be written", name);
  return status::Success;
}

} // namespace orva::editing

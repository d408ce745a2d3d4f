// RecordParts are the files of one recording. They get their names here, as they begin, and none ever takes the place
// of another recording: the host's own name replaces an older file of that name, but a name with times in it goes on to
// the next that is free.
//
// The threads that write the files call all this. Only MarkBegun doesn't wait for the disk.
#pragma once

#include "core/open_files.h"
#include "core/record/old_segments.h"
#include "platform/output_file.h"
#include "platform/program.h"

#include <atomic>
#include <memory>

namespace orva {

struct RecordPart {
  std::string name; // as the host is told: the time of its start is filled in, that of its close is not
  std::string path; // where it is until its close
  std::optional<FileClaim> claim;
  platform::FileLock lock;
};

class RecordParts {
 public:
  // The working directory is the present one, whatever the host makes of it later. `hasSegments`: more files may
  // follow.
  RecordParts(std::string nameTemplate, bool hasSegments, bool isInCallback);

  // The recording has ended. From now on, another one that wants its name waits until it is finished.
  void MarkFinishing(bool callsBack);
  bool HasEnded() const { return hasEnded; }
  const FileClaim::Owner& Owner() const { return owner; }

  std::string NameAt(const platform::LocalTime& start) const; // of a part, without a number
  // Opens the next part, which began at that time. False: there can be none, and the log says why. The parts are opened
  // one after the other.
  bool Open(const platform::LocalTime& time, RecordPart* part, platform::OutputFile* file);
  // A part is being written, so the start was not refused. If the recording has segments and replaces another, those of
  // that get other names in the background.
  void MarkBegun(bool isLaterPart);
  // Returns the segments of an older recording that are getting other names, or null.
  std::shared_ptr<OldSegments> SegmentsBeingRenamed() const { return renamesSegments ? oldSegments : nullptr; }
  bool IsMissing(const RecordPart& part) const; // deleted, though another file may have its name
  // Gives a part the name of its close, or a free one beside that.
  void Rename(RecordPart& part, const platform::LocalTime& time) const;

 private:
  enum class Attempt { Done, NameTaken, Failed };

  bool OpenNamed(const std::string& name, RecordPart* part, platform::OutputFile* file);
  bool OpenNew(const std::string& name, RecordPart* part, platform::OutputFile* file);
  Attempt TryNew(const std::string& name, RecordPart* part, platform::OutputFile* file) const;
  std::string PathOf(const std::string& name) const;

  const std::string nameTemplate, workingDirectory;
  const size_t startOfTimes; // in the template
  const bool hasSegments, isInCallback;
  const FileClaim::Owner owner = std::make_shared<FileOwner>();
  // No new recording may begin under the name of a recording that has gone on to its second file.
  std::optional<FileClaim> firstClaim;      // set once a part was opened
  std::string lastName;                     // of the latest part, without a number
  uint32_t nextNumber = 0;                  // for that name
  std::shared_ptr<OldSegments> oldSegments; // of the recording of the same name that this one replaces
  std::atomic<bool> hasEnded = false, renamesSegments = false;
};

} // namespace orva

// This list has the record files that the process is writing or finishing, so that no two writers ever share one.
#pragma once

#include "platform/file_lock.h"

#include <memory>
#include <optional>
#include <string>

namespace orva {

enum class RecordPhase { Writing, Finishing, CallingBack };

// A FileOwner is a recording, whose files are finished together. It counts as being written until MarkFinishing.
class FileOwner {
 public:
  // A file with a media callback may be blocked by a host callback, so a claim made inside a callback waits for such a
  // file only for a limited time.
  void MarkFinishing(bool callsBack);

 private:
  friend class FileClaim;
  RecordPhase phase = RecordPhase::Writing; // The lock of the list guards it.
};

// A FileClaim owns a file name exclusively, as long as it lives. Other processes notice it, too.
class FileClaim {
 public:
  using Owner = std::shared_ptr<FileOwner>;

  // Both wait while an earlier file of that name is being finished, and return nothing while one is being written.
  // `isInCallback`: the caller is, or waits for, a callback of the host.
  static std::optional<FileClaim> ForFile(const std::string& path, Owner owner, bool isInCallback = false);
  static std::optional<FileClaim> ForDisc(char driveLetter, Owner owner = NobodyElse());

  static std::optional<FileClaim> ForNewFile(const std::string& path, Owner owner); // nothing where there is one
  static Owner NobodyElse() { return std::make_shared<FileOwner>(); }

  FileClaim(FileClaim&& other) noexcept;
  FileClaim& operator=(FileClaim&& other) noexcept;
  ~FileClaim();

 private:
  explicit FileClaim(std::string key) : key(std::move(key)) {}
  static std::optional<FileClaim> Take(std::string key, Owner owner, bool isInCallback);

  std::string key; // empty: moved from
  platform::NameLock lock;
};

} // namespace orva

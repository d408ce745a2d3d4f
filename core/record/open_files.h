// This list has the record files that the process is writing or finishing, so that no two writers ever share one.
#pragma once

#include <optional>
#include <string>

namespace orva {

// A FileClaim owns a file name exclusively, as long as it lives.
class FileClaim {
 public:
  // Both wait while an earlier file of that name is being finished, and return nothing while one is being written.
  static std::optional<FileClaim> ForFile(const std::string& name);
  static std::optional<FileClaim> ForDisc(char driveLetter); // a drive takes one file at a time

  static bool IsFree(const std::string& name); // neither claimed nor on disk

  FileClaim(FileClaim&& other) noexcept;
  FileClaim& operator=(FileClaim&& other) noexcept;
  ~FileClaim();

  // A file with a media callback may be blocked by a host callback, so a claim made inside a callback waits for such a
  // file only for a limited time.
  void MarkFinishing(bool callsBack);

 private:
  explicit FileClaim(std::string key) : key(std::move(key)) {}
  static std::optional<FileClaim> Take(std::string key);

  std::string key; // empty: moved from
};

} // namespace orva

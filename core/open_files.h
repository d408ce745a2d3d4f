// The record files that this process is writing or finishing, so that no two writers ever share one.
#pragma once

#include <optional>
#include <string>

namespace orva {

// The sole right to a file, until the object goes.
class FileClaim {
 public:
  // Both wait while an earlier file there is being finished, and answer nothing while one is being written.
  static std::optional<FileClaim> ForFile(const std::string& name);
  static std::optional<FileClaim> ForDisc(char driveLetter); // a drive takes one file at a time

  static bool IsFree(const std::string& name); // neither claimed nor on the disc

  FileClaim(FileClaim&& other) noexcept;
  FileClaim& operator=(FileClaim&& other) noexcept;
  ~FileClaim();

  // A file that calls its last bytes back may be waiting for a callback of the host's. A claim that is asked for inside
  // a callback therefore waits for such a file only for a while.
  void MarkFinishing(bool callsBack);

 private:
  explicit FileClaim(std::string key) : key(std::move(key)) {}
  static std::optional<FileClaim> Take(std::string key);

  std::string key; // empty: moved from
};

} // namespace orva

// An output file is a regular file that is being written. Only one thread at a time may use it.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <utility>

namespace orva::platform {

// A FileLock keeps other writers away from a file, those of other processes and users too. It ends with its process.
class FileLock {
 public:
  FileLock() = default;
  FileLock(FileLock&& other) noexcept { *this = std::move(other); }
  FileLock& operator=(FileLock&& other) noexcept {
    std::swap(descriptor, other.descriptor);
    std::swap(countsNames, other.countsNames);
    return *this;
  }
  ~FileLock();
  bool HasFile() const { return descriptor >= 0; }
  bool IsFileDeleted() const; // another may have its name by now

 private:
  friend class OutputFile;
  int descriptor = -1; // a second one for the open file, so that the lock outlives the OutputFile
  bool countsNames = false;
};

bool IsLocked(const std::string& path); // by somebody who is writing the file

class OutputFile {
 public:
  OutputFile() = default;
  OutputFile(OutputFile&& other) noexcept { *this = std::move(other); }
  OutputFile& operator=(OutputFile&& other) noexcept;
  ~OutputFile() { Close(); }

  // A file that exists keeps its content until Empty is called. Pipes and devices, which may block, are refused.
  bool Open(const std::string& path);
  bool OpenNew(const std::string& path); // fails when the name is taken
  bool IsOpen() const { return descriptor >= 0; }
  bool IsNew() const { return isNew; }
  bool Lock(FileLock* lock); // false: another writer has the file. Where the file system knows no locks, it succeeds.

  bool Empty();
  bool Truncate(uint64_t size);
  bool HasName(); // false once the file was deleted: writes still succeed, but nobody will ever read them
  void Delete(const std::string& path); // unless another file has this name by now
  bool Write(uint64_t position, std::span<const uint8_t> bytes);
  bool Read(uint64_t position, std::span<uint8_t> bytes);
  // Makes sure that the file can grow to this size, as far as the file system can promise it. Close gives back the
  // rest.
  bool Reserve(uint64_t size);
  bool Sync(); // what was written outlasts a power cut
  bool Close();

  std::string ErrorText() const; // of the last call that failed
  bool HasMetFullDisk() const;   // that was its reason
  bool HasPassingError() const;  // it failed for a reason that often passes soon, as on a network share

 private:
  bool Check(bool succeeded);

  int descriptor = -1;
  int error = 0;
  bool isNew = false, countsNames = false;
  uint64_t reserved = 0;
};

// A HeldDirectory stays the same one when it is renamed, or another takes its name.
class HeldDirectory {
 public:
  explicit HeldDirectory(const std::string& path);
  ~HeldDirectory();
  HeldDirectory(const HeldDirectory&) = delete;
  std::string File(const std::string& name) const { return path + "/" + name; } // valid as long as this lives

 private:
  const int descriptor;
  std::string path;
};

// Creates the directory where it is missing. Returns false when no file can be put into it.
bool MakeWritableDirectory(const std::string& path);

} // namespace orva::platform

// An output file is a regular file that is being written. Only one thread at a time may use it.
#pragma once

#include "platform/file_lock.h"
#include "platform/write_back.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>

namespace orva::platform {

// A SpaceClaim is what a file still needs of a disk whose file system reserves nothing. The files of this process don't
// take it from each other.
class SpaceClaim {
 public:
  SpaceClaim() = default;
  SpaceClaim(SpaceClaim&& other) noexcept { *this = std::move(other); }
  SpaceClaim& operator=(SpaceClaim&& other) noexcept {
    std::swap(disk, other.disk);
    std::swap(bytes, other.bytes);
    return *this;
  }
  ~SpaceClaim();

  // Returns the size to which the file can grow from now on: `size` or more, or as `granted` before where that would
  // not leave `spared` bytes free.
  uint64_t Take(int file, uint64_t granted, uint64_t size, uint64_t spared);

 private:
  uint64_t disk = 0, bytes = 0;
};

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
  bool Lock(FileLock* lock); // false: another writer has the file

  uint64_t MostBytes() const; // that the file system allows in one file

  bool Empty();
  bool Truncate(uint64_t size);
  bool HasName(); // false once the file was deleted: writes still succeed, but nobody will ever read them
  void Delete(const std::string& path); // unless another file has this name by now
  bool Write(uint64_t position, std::span<const uint8_t> bytes);
  // From now on what is written goes to the disk step by step, so that the sync at the end is short. What a network
  // share loses while it is away is written again. Then and while the disk is behind, a call may take as long as that.
  void SyncWhileWriting();
  bool Read(uint64_t position, std::span<uint8_t> bytes);
  bool Reserve(uint64_t size); // Makes sure that the file can grow to this size. Close gives back the rest.
  bool Sync();                 // What was written outlasts a power cut. A call that follows a failure tries again.
  bool Close();                // false also when the disk has lost something before

  std::string ErrorText() const; // of the last call that failed
  bool HasMetFullDisk() const;   // that was its reason
  bool HasPassingError() const;  // it failed for a reason that often passes soon
  bool HasLostShare() const;     // among them, that a network share is away

 private:
  bool Check(bool succeeded);
  bool Claim(uint64_t size);
  bool Put(uint64_t position, std::span<const uint8_t> bytes);

  int descriptor = -1;
  int error = 0;
  bool isNew = false;
  uint64_t reserved = 0;
  SpaceClaim space;
  std::optional<WriteBack> writeBack; // set by SyncWhileWriting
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

void SyncDirectory(const std::string& path); // it and the names in it outlast a power cut

// Creates the directory where it is missing. Returns false when no file can be put into it.
bool MakeWritableDirectory(const std::string& path);

} // namespace orva::platform

// A process that writes a recording locks it against others. These locks leave the file readable, also where a lock
// keeps readers out, as on an SMB share: a NameLock is on the directory, and a FileLock far behind the end of the file.
// They end with their process. Where a file system knows no locks, they succeed.
#pragma once

#include <string>
#include <utility>

namespace orva::platform {

class HeldLock {
 public:
  HeldLock() = default;
  HeldLock(HeldLock&& other) noexcept { *this = std::move(other); }
  HeldLock& operator=(HeldLock&& other) noexcept {
    std::swap(descriptor, other.descriptor);
    return *this;
  }
  ~HeldLock();

 protected:
  int descriptor = -1;
};

// A NameLock is on the name of a file, whatever becomes of the file itself. Other machines don't notice it.
class NameLock : public HeldLock {
 public:
  bool Take(const std::string& path); // false: another has it
};

// A FileLock is on a file that is open. Other machines that share the disk notice it.
class FileLock : public HeldLock {
 public:
  bool Take(int openFile); // false: another has it
  bool IsFileDeleted() const;
};

bool IsLocked(const std::string& path); // the name or the file, by whomever

// Tells whether an open file can still be found under some name. What is written to it otherwise, nobody will ever
// read.
bool HasName(int openFile);

} // namespace orva::platform

// A FaultyDisk is a directory on a file system of its own that hangs or fails on demand, as a network share does. It
// needs /dev/fuse and the right to mount.
#pragma once

#include "tests/support/child_process.h"
#include "tests/support/paths.h"
#include "tests/support/temporary_directory.h"
#include "tests/support/wait.h"

#include <atomic>
#include <cstring>
#include <fcntl.h>
#include <new>
#include <sys/mman.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

namespace orva::test {

// The operations of a file system, by the moments in the life of a file.
namespace disk {
inline constexpr uint32_t Look = 1, Open = 2, Write = 4, Close = 8, Rename = 16, Remove = 32, Sync = 64, All = 127;
}

// Both processes see it.
struct DiskFaults {
  std::atomic<uint32_t> hanging = 0;  // these operations don't return
  std::atomic<uint32_t> failing = 0;  // these return `error`
  std::atomic<int> error = 0;         // of errno
  std::atomic<uint32_t> left = 0;     // so many operations are still to fail
  std::atomic<uint32_t> affected = 0; // counts the operations that have hung or failed
  std::atomic<off_t> badByte = -1;    // in each file; reading what holds it returns `badByteError`
  std::atomic<int> badByteError = EIO;
};

class FaultyDisk {
 public:
  FaultyDisk() {
    if (truncate(control.c_str(), sizeof(DiskFaults)) != 0) return;
    const int file = open(control.c_str(), O_RDWR | O_CLOEXEC);
    void* const view = mmap(nullptr, sizeof(DiskFaults), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    close(file);
    if (view == MAP_FAILED) return;
    faults = new (view) DiskFaults;
    program.emplace(BuildPath("tests/support/faulty_disk ") + mountPoint + " " + files + " " + control);
    isMounted = WaitUntil([&] { return IsAnotherFileSystem() || program->HasEnded(); }) && IsAnotherFileSystem();
  }
  ~FaultyDisk() {
    if (faults) Heal();
    umount2(mountPoint.c_str(), MNT_DETACH);
    program.reset();
    if (faults) munmap(faults, sizeof *faults);
  }
  FaultyDisk(const FaultyDisk&) = delete;

  bool IsMounted() const { return isMounted; }
  std::string File(std::string_view name) const { return mountPoint + "/" + std::string(name); }
  // What lies on the disk can always be read here.
  std::string Stored(std::string_view name) const { return files + "/" + std::string(name); }

  void Hang(uint32_t operations) { Set(operations, 0, 0, 0); }
  void Fail(uint32_t operations, int error, uint32_t times = UINT32_MAX) { Set(0, operations, error, times); }
  void Heal() { Set(0, 0, 0, 0); }
  void BreakSector(off_t position, int error = EIO) { faults->badByteError = error, faults->badByte = position; }
  bool WaitForFault() const {
    return WaitUntil([&] { return faults->affected > 0; });
  }

 private:
  void Set(uint32_t hanging, uint32_t failing, int error, uint32_t times) {
    faults->affected = 0;
    faults->error = error;
    faults->left = times;
    faults->failing = failing;
    faults->hanging = hanging;
  }
  bool IsAnotherFileSystem() const {
    struct stat here, around;
    return stat(mountPoint.c_str(), &here) == 0 && stat(directory.Path().c_str(), &around) == 0 &&
           here.st_dev != around.st_dev;
  }
  static std::string Make(const std::string& path) {
    std::filesystem::create_directory(path);
    return path;
  }

  const TemporaryDirectory directory;
  const std::string mountPoint = Make(directory.File("disk")), files = Make(directory.File("files")),
                    control = directory.Write("control", "");
  DiskFaults* faults = nullptr;
  std::optional<ChildProcess> program;
  bool isMounted = false;
};

} // namespace orva::test

#include "platform/file_lock.h"

#include <cerrno>
#include <chrono>
#include <climits>
#include <fcntl.h>
#include <filesystem>
#include <random>
#include <string_view>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace orva::platform {
namespace {

// No file is so long, and every file system can still count to it.
constexpr off_t FarOff = off_t(1) << 61;

// Returns whether the call has succeeded. These locks belong to the opened file, not to the process.
bool Control(int file, int command, struct flock* range) { return fcntl(file, command, range) == 0; }

struct flock ByteAt(off_t place, int type) {
  struct flock range = {};
  range.l_type = short(type);
  range.l_start = place;
  range.l_len = 1;
  return range;
}

// SMB says that access is denied.
bool IsTaken(int error) { return error == EAGAIN || error == EACCES; }

bool IsLockedByOthers(int directory, off_t place) {
  struct flock range = ByteAt(place, F_WRLCK);
  return Control(directory, F_OFD_GETLK, &range) && range.l_type != F_UNLCK;
}

std::string Reopened(int file) { return "/proc/self/fd/" + std::to_string(file); }

struct NamePlace {
  explicit NamePlace(const std::string& path) {
    std::error_code ignored;
    const std::filesystem::path resolved = std::filesystem::weakly_canonical(path, ignored);
    directory = open(resolved.parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    uint64_t hash = 0xCBF29CE484222325; // FNV-1a, because all builds of the library must agree
    const std::string last = resolved.filename();
    for (const char letter : last) hash = (hash ^ uint8_t(letter)) * 0x100000001B3;
    place = off_t(hash % uint64_t(FarOff));
  }

  int directory;
  off_t place;
};

} // namespace

// Closing alone would not do: a process that the host has forked meanwhile has the open file, too, and with it the
// lock.
HeldLock::~HeldLock() {
  if (descriptor < 0) return;
  struct flock all = {};
  all.l_type = F_UNLCK;
  Control(descriptor, F_OFD_SETLK, &all);
  close(descriptor);
}

// A directory can only be opened for reading, and so takes only locks that may be shared. A process that has a shared
// lock checks whether it is the only one. Of two who begin at the same moment both may see the other, and try again.
bool NameLock::Take(const std::string& path) {
  const NamePlace name(path);
  descriptor = name.directory;
  std::minstd_rand random{std::random_device()()};
  for (int triesLeft = 5; triesLeft; --triesLeft) {
    struct flock lock = ByteAt(name.place, F_RDLCK);
    if (!Control(descriptor, F_OFD_SETLK, &lock) || !IsLockedByOthers(descriptor, name.place)) return true;
    lock.l_type = F_UNLCK;
    Control(descriptor, F_OFD_SETLK, &lock);
    std::this_thread::sleep_for(std::chrono::milliseconds(random() % 8));
  }
  *this = {};
  return false;
}

// NFS loses the locks of a client that was away for long, and refuses what is written through their descriptor. So the
// lock has one of its own.
bool FileLock::Take(int openFile) {
  descriptor = open(Reopened(openFile).c_str(), O_RDWR | O_CLOEXEC | O_NONBLOCK);
  if (descriptor < 0) descriptor = fcntl(openFile, F_DUPFD_CLOEXEC, 0);
  struct flock lock = ByteAt(FarOff, F_WRLCK);
  if (Control(descriptor, F_OFD_SETLK, &lock) || !IsTaken(errno)) return true;
  *this = {};
  return false;
}

bool FileLock::IsFileDeleted() const { return descriptor >= 0 && !HasName(descriptor); }

bool IsLocked(const std::string& path) {
  const NamePlace name(path);
  const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NONBLOCK);
  struct flock lock = ByteAt(FarOff, F_RDLCK); // SMB answers only those who try
  const bool isLocked =
      IsLockedByOthers(name.directory, name.place) || (!Control(file, F_OFD_SETLK, &lock) && IsTaken(errno));
  for (const int descriptor : {name.directory, file})
    if (descriptor >= 0) close(descriptor);
  return isLocked;
}

// NFS and FUSE keep a deleted file under a hidden name until it is closed.
bool HasName(int openFile) {
  constexpr std::string_view Hidden[] = {"/.nfs", "/.fuse_hidden"};
  struct statx facts;
  char path[PATH_MAX];
  const ssize_t length = readlink(Reopened(openFile).c_str(), path, sizeof path);
  const std::string_view name(path, size_t(std::max<ssize_t>(length, 0)));
  const std::string_view last = name.substr(std::min(name.rfind('/'), name.size()));
  for (const std::string_view prefix : Hidden)
    if (last.starts_with(prefix)) return false;
  // Another machine may have deleted it. NFS remembers for a minute that it was there, unless it is made to ask.
  if (statx(openFile, "", AT_EMPTY_PATH | AT_STATX_FORCE_SYNC, STATX_NLINK, &facts) != 0) return errno != ESTALE;
  return facts.stx_nlink || !name.ends_with(" (deleted)"); // some file systems always report 0 links
}

} // namespace orva::platform

#include "platform/output_file.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <system_error>
#include <unistd.h>
#include <utility>

namespace orva::platform {
namespace {

constexpr int OpenFlags = O_RDWR | O_CLOEXEC | O_NOCTTY | O_NONBLOCK;
constexpr mode_t Rights = 0666; // less the process's mask

uint64_t FileSizeLimit() {
  rlimit limit;
  return getrlimit(RLIMIT_FSIZE, &limit) == 0 ? limit.rlim_cur : UINT64_MAX;
}

// Some file systems always report 0.
nlink_t NameCount(int descriptor) {
  struct stat facts;
  return fstat(descriptor, &facts) == 0 ? facts.st_nlink : 1;
}

} // namespace

OutputFile& OutputFile::operator=(OutputFile&& other) noexcept {
  Close();
  descriptor = std::exchange(other.descriptor, -1);
  error = other.error;
  isNew = other.isNew;
  countsNames = other.countsNames;
  reserved = std::exchange(other.reserved, 0);
  return *this;
}

bool OutputFile::Check(bool succeeded) {
  if (!succeeded) error = errno;
  return succeeded;
}

bool OutputFile::OpenNew(const std::string& path) {
  Close();
  descriptor = open(path.c_str(), OpenFlags | O_CREAT | O_EXCL, Rights);
  isNew = IsOpen();
  if (!Check(IsOpen())) return false;
  countsNames = NameCount(descriptor);
  return true;
}

bool OutputFile::Open(const std::string& path) {
  if (OpenNew(path)) return true;
  if (error != EEXIST) return false;
  descriptor = open(path.c_str(), OpenFlags | O_CREAT, Rights);
  if (!Check(IsOpen())) return false;
  countsNames = NameCount(descriptor);
  struct stat facts;
  if (fstat(descriptor, &facts) == 0 && S_ISREG(facts.st_mode)) return true;
  Close();
  error = ESPIPE;
  return false;
}

bool OutputFile::Lock(FileLock* lock) {
  *lock = {};
  if (flock(descriptor, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
    error = EBUSY;
    return false;
  }
  lock->descriptor = fcntl(descriptor, F_DUPFD_CLOEXEC, 0);
  lock->countsNames = countsNames;
  return true;
}

// Closing alone would not do: a process that the host has forked meanwhile has the open file, too, and with it the
// lock.
FileLock::~FileLock() {
  if (descriptor < 0) return;
  flock(descriptor, LOCK_UN);
  close(descriptor);
}

bool IsLocked(const std::string& path) {
  const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NONBLOCK);
  if (file < 0) return false;
  const bool isFree = flock(file, LOCK_SH | LOCK_NB) == 0 || errno != EWOULDBLOCK;
  if (isFree) flock(file, LOCK_UN);
  close(file);
  return !isFree;
}

bool FileLock::IsFileDeleted() const { return HasFile() && countsNames && !NameCount(descriptor); }

bool OutputFile::Empty() { return isNew || Truncate(0); }

bool OutputFile::Truncate(uint64_t size) { return Check(ftruncate(descriptor, off_t(size)) == 0); }

bool OutputFile::HasName() {
  if (!IsOpen() || !countsNames || NameCount(descriptor)) return true;
  error = ENOENT;
  return false;
}

void OutputFile::Delete(const std::string& path) {
  struct stat own, named;
  if (IsOpen() && fstat(descriptor, &own) == 0 && lstat(path.c_str(), &named) == 0 && own.st_dev == named.st_dev &&
      own.st_ino == named.st_ino)
    unlink(path.c_str());
}

bool OutputFile::Write(uint64_t position, std::span<const uint8_t> bytes) {
  while (!bytes.empty()) {
    const ssize_t written = pwrite(descriptor, bytes.data(), bytes.size(), off_t(position));
    if (written < 0 && errno == EINTR) continue;
    if (!Check(written > 0)) return false;
    position += uint64_t(written);
    bytes = bytes.subspan(size_t(written));
  }
  return true;
}

bool OutputFile::Read(uint64_t position, std::span<uint8_t> bytes) {
  return Check(pread(descriptor, bytes.data(), bytes.size(), off_t(position)) == ssize_t(bytes.size()));
}

bool OutputFile::Reserve(uint64_t size) {
  constexpr uint64_t Ahead = 4 << 20; // so that the file system is asked seldom
  if (size > FileSizeLimit()) {
    error = EFBIG;
    return false;
  }
  if (size <= reserved) return true;
  for (const uint64_t wanted : {size + Ahead, size}) {
    if (fallocate(descriptor, FALLOC_FL_KEEP_SIZE, off_t(reserved), off_t(wanted - reserved)) != 0) {
      error = errno;
      if (error == ENOSPC || error == EDQUOT || error == EFBIG) continue; // any other: it makes no promises
    }
    reserved = wanted;
    return true;
  }
  return false;
}

bool OutputFile::Sync() { return Check(fdatasync(descriptor) == 0); }

bool OutputFile::Close() {
  if (!IsOpen()) return true;
  struct stat facts;
  if (std::exchange(reserved, 0) && fstat(descriptor, &facts) == 0) Check(ftruncate(descriptor, facts.st_size) == 0);
  return Check(close(std::exchange(descriptor, -1)) == 0);
}

std::string OutputFile::ErrorText() const { return std::generic_category().message(error); }

bool OutputFile::HasMetFullDisk() const { return error == ENOSPC || error == EDQUOT; }

bool OutputFile::HasPassingError() const {
  constexpr int Passing[] = {EIO, EMFILE, ENFILE, EAGAIN, ENOMEM, ETIMEDOUT};
  return std::ranges::count(Passing, error);
}

HeldDirectory::HeldDirectory(const std::string& name)
    : descriptor(open(name.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)),
      path("/proc/self/fd/" + std::to_string(descriptor)) {
  if (access(path.c_str(), F_OK) != 0) path = name;
}

HeldDirectory::~HeldDirectory() {
  if (descriptor >= 0) close(descriptor);
}

bool MakeWritableDirectory(const std::string& path) {
  std::error_code error;
  std::filesystem::create_directories(path, error);
  return !error && faccessat(AT_FDCWD, path.c_str(), W_OK | X_OK, AT_EACCESS) == 0;
}

} // namespace orva::platform

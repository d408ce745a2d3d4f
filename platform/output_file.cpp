/*
 * Writes regular files so that a lack of space shows before the bytes are put, not halfway through
 * them. Write reserves room first, then puts the bytes, then hands them to the write-back if there
 * is one. Room comes from fallocate or, where that reserves nothing, from a SpaceClaim, which is
 * counted per device in a table that the files of this process share. The reason for a failure
 * stays in `error` as an errno value. Close gives back unused room and reports what the write-back
 * has lost.
 */
#include "platform/output_file.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <map>
#include <mutex>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <system_error>
#include <unistd.h>
#include <utility>

namespace orva::platform {
namespace {

// O_NONBLOCK keeps the open itself from waiting for a device, since Open learns the file's type
// only afterwards. O_NOCTTY keeps a terminal from becoming the controlling one.
constexpr int OpenFlags = O_RDWR | O_CLOEXEC | O_NOCTTY | O_NONBLOCK;
constexpr mode_t Rights = 0666; // less the process's mask

constexpr uint64_t ReservedAhead = 4 << 20; // so that the file system is asked seldom

struct ClaimedDisk {
  std::mutex lock; // guards `bytes`, and is held while the disk tells what is free: only its own files wait for that
  uint64_t bytes = 0;
};

// Entries are never erased and a map doesn't move them, so the reference stays valid after the
// lock is released. Neither object is ever destroyed, so static objects can still release claims
// at exit.
ClaimedDisk& FindDisk(uint64_t device) {
  static std::mutex& lock = *new std::mutex; // guards `disks`
  static auto& disks = *new std::map<uint64_t, ClaimedDisk>;
  const std::lock_guard guard(lock);
  return disks[device];
}

uint64_t FreeBytes(int file) {
  struct statvfs system;
  const bool isKnown = fstatvfs(file, &system) == 0 && system.f_blocks;
  // An unknown amount counts as unlimited, so it never stands in the way of a write.
  return isKnown ? uint64_t(system.f_bavail) * system.f_frsize : UINT64_MAX;
}

bool HasBlocks(int file, uint64_t bytes) {
  constexpr uint64_t BlockBytes = 512;
  struct stat facts;
  return fstat(file, &facts) == 0 && uint64_t(facts.st_blocks) * BlockBytes >= bytes;
}

uint64_t FileSizeLimit() {
  rlimit limit;
  return getrlimit(RLIMIT_FSIZE, &limit) == 0 ? limit.rlim_cur : UINT64_MAX;
}

} // namespace

OutputFile& OutputFile::operator=(OutputFile&& other) noexcept {
  Close();
  descriptor = std::exchange(other.descriptor, -1);
  error = other.error;
  isNew = other.isNew;
  reserved = std::exchange(other.reserved, 0);
  space = std::exchange(other.space, {});
  writeBack = std::exchange(other.writeBack, std::nullopt);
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
  return Check(IsOpen());
}

// Trying OpenNew first tells whether the file is new. The second open keeps O_CREAT because the
// file may vanish in between, or the name may be a symbolic link whose target is missing.
bool OutputFile::Open(const std::string& path) {
  if (OpenNew(path)) return true;
  if (error != EEXIST) return false;
  descriptor = open(path.c_str(), OpenFlags | O_CREAT, Rights);
  if (!Check(IsOpen())) return false;
  struct stat facts;
  if (fstat(descriptor, &facts) == 0 && S_ISREG(facts.st_mode)) return true;
  Close();
  error = ESPIPE;
  return false;
}

bool OutputFile::Lock(FileLock* lock) {
  *lock = {};
  if (lock->Take(descriptor)) return true;
  error = EBUSY;
  return false;
}

// FAT is the one that a recording can reach.
uint64_t OutputFile::MostBytes() const {
  constexpr uint64_t MostInFat = UINT32_MAX;
  // Seeks to 4294967296, one byte past the largest FAT file, which such a file system refuses. The
  // moved offset does no harm, because reads and writes here name their own position.
  return IsOpen() && lseek(descriptor, off_t(MostInFat) + 1, SEEK_SET) < 0 ? MostInFat : UINT64_MAX;
}

// A new file counts as empty without a look at it, so this belongs before the first Write.
bool OutputFile::Empty() { return isNew || Truncate(0); }

bool OutputFile::Truncate(uint64_t size) {
  if (!Check(ftruncate(descriptor, off_t(size)) == 0)) return false;
  // Truncating also frees the blocks reserved past the new end, so they must be reserved again
  // before use.
  reserved = std::min(reserved, size);
  if (writeBack) writeBack->Cut(size);
  return true;
}

bool OutputFile::HasName() {
  if (!IsOpen() || platform::HasName(descriptor)) return true;
  error = ENOENT;
  return false;
}

void OutputFile::Delete(const std::string& path) {
  struct stat own, named;
  // Device and inode together identify a file. lstat doesn't follow a symbolic link, so a link
  // with this name is left alone.
  if (IsOpen() && fstat(descriptor, &own) == 0 && lstat(path.c_str(), &named) == 0 && own.st_dev == named.st_dev &&
      own.st_ino == named.st_ino)
    unlink(path.c_str());
}

void OutputFile::SyncWhileWriting() { writeBack.emplace(descriptor); }

bool OutputFile::Write(uint64_t position, std::span<const uint8_t> bytes) {
  if (!Reserve(position + bytes.size())) return false;
  if (!writeBack) return Put(position, bytes);
  // After a failed write-back, nothing new is written until a sync has succeeded.
  if (writeBack->HasFailed() && !Sync()) return false;
  if (!Put(position, bytes)) {
    writeBack->NoteRefusal(error);
    return false;
  }
  writeBack->Add(position, bytes);
  return true;
}

// pwrite may take only part of the bytes or be interrupted by a signal, so the loop goes on with
// the rest.
bool OutputFile::Put(uint64_t position, std::span<const uint8_t> bytes) {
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
  // Checked beforehand because a write past this limit can raise SIGXFSZ, which by default ends
  // the process.
  if (size > FileSizeLimit()) {
    error = EFBIG;
    return false;
  }
  if (size <= reserved) return true;
  // With nothing reserved and a size of 1 MiB, this asks for 5 MiB, so the next 4 MiB need no
  // call. If the larger amount meets a full disk, a quota or a size limit, the exact size is
  // tried. Other errors lead to Claim.
  for (const uint64_t wanted : {size + ReservedAhead, size}) {
    const bool isTaken =
        Check(fallocate(descriptor, FALLOC_FL_KEEP_SIZE, off_t(reserved), off_t(wanted - reserved)) == 0);
    if (!isTaken && (HasMetFullDisk() || error == EFBIG)) continue;
    if (!isTaken || !HasBlocks(descriptor, wanted)) return Claim(size); // an SMB share says yes, and reserves nothing
    reserved = wanted;
    return true;
  }
  return false;
}

// What a recording has claimed must still be there at its end, so it leaves the file system space for its own lists,
// and syncs first: a share knows only what was synced.
bool OutputFile::Claim(uint64_t size) {
  constexpr uint64_t ForLists = 1 << 20;
  // With nothing granted yet, the first claim has nothing to sync.
  if (reserved && writeBack && !Sync()) return false;
  reserved = space.Take(descriptor, reserved, size, writeBack ? ForLists : 0);
  if (reserved < size) error = ENOSPC;
  return reserved >= size;
}

bool OutputFile::Sync() {
  const int failure = writeBack ? writeBack->Finish() : WriteBack(descriptor).Finish();
  if (failure) error = failure;
  return !failure;
}

bool OutputFile::Close() {
  if (!IsOpen()) return true;
  const bool isStored = !writeBack || !writeBack->HasFailed() || Sync();
  struct stat facts;
  // Truncating to the size that the file already has keeps its content, but frees the blocks that
  // fallocate put past its end.
  if (std::exchange(reserved, 0) && fstat(descriptor, &facts) == 0) Check(ftruncate(descriptor, facts.st_size) == 0);
  space = {};
  const int loss = writeBack ? writeBack->Loss() : 0;
  writeBack.reset();
  const bool isClosed = Check(close(std::exchange(descriptor, -1)) == 0);
  // Set last, so that a loss outweighs whatever the steps before have put into `error`.
  if (loss) error = loss;
  return isClosed && isStored && !loss;
}

std::string OutputFile::ErrorText() const { return std::generic_category().message(error); }

bool OutputFile::HasMetFullDisk() const { return error == ENOSPC || error == EDQUOT; }

bool OutputFile::HasPassingError() const {
  constexpr int Passing[] = {EIO, EMFILE, ENFILE, ENOMEM};
  return std::ranges::count(Passing, error) || HasLostShare();
}

bool OutputFile::HasLostShare() const {
  constexpr int Away[] = {EAGAIN,      ETIMEDOUT,    EHOSTDOWN,  EHOSTUNREACH, ENETDOWN,
                          ENETUNREACH, ECONNABORTED, ECONNRESET, ENOTCONN,     ECONNREFUSED};
  return std::ranges::count(Away, error);
}

SpaceClaim::~SpaceClaim() {
  if (!bytes) return;
  ClaimedDisk& all = FindDisk(disk);
  const std::lock_guard guard(all.lock);
  all.bytes -= bytes;
}

// A claim covers only what lies past the file's present end, and each call counts it anew, because
// written bytes have already left the free space. With 32 MiB free, 20 claimed by others, 10
// missing here and none spared, 2 are left over, and half of that, 1 MiB, is granted ahead.
uint64_t SpaceClaim::Take(int file, uint64_t granted, uint64_t size, uint64_t spared) {
  struct stat facts;
  if (fstat(file, &facts) != 0) return size;
  const auto missing = [present = uint64_t(facts.st_size)](uint64_t end) { return end - std::min(end, present); };
  ClaimedDisk& all = FindDisk(disk = facts.st_dev);
  const std::lock_guard guard(all.lock);
  const uint64_t free = FreeBytes(file), taken = all.bytes - bytes + missing(size) + spared;
  // Others get their share of the last space, too.
  if (taken <= free || !missing(size)) granted = size + std::min(ReservedAhead, (free - std::min(free, taken)) / 2);
  // The difference may be negative; unsigned arithmetic wraps around and still gives the right
  // sum.
  all.bytes += missing(granted) - bytes;
  bytes = missing(granted);
  return granted;
}

HeldDirectory::HeldDirectory(const std::string& name)
    : descriptor(open(name.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)),
      path("/proc/self/fd/" + std::to_string(descriptor)) {
  // Without /proc, or when the directory couldn't be opened, the plain name has to do, and that
  // follows renames no longer.
  if (access(path.c_str(), F_OK) != 0) path = name;
}

HeldDirectory::~HeldDirectory() {
  if (descriptor >= 0) close(descriptor);
}

// FAT stores a directory that is new only with the one above it.
void SyncDirectory(const std::string& path) {
  constexpr int Flags = O_RDONLY | O_DIRECTORY | O_CLOEXEC;
  struct stat facts, above;
  for (int directory = open(path.c_str(), Flags); directory >= 0;) {
    fsync(directory);
    // The walk ends at the root of the file system: there the parent is on another device or, for
    // "/", is the directory itself. From /mnt/a/b, with /mnt a mount point, it syncs b, a and
    // /mnt.
    const bool isTop = fstat(directory, &facts) || fstatat(directory, "..", &above, 0) ||
                       facts.st_dev != above.st_dev || facts.st_ino == above.st_ino;
    const int next = isTop ? -1 : openat(directory, "..", Flags);
    close(directory);
    directory = next;
  }
}

bool MakeWritableDirectory(const std::string& path) {
  std::error_code error;
  std::filesystem::create_directories(path, error);
  // Adding a name to a directory takes both write and search permission. AT_EACCESS checks the
  // effective user, as a later open would.
  return !error && faccessat(AT_FDCWD, path.c_str(), W_OK | X_OK, AT_EACCESS) == 0;
}

} // namespace orva::platform

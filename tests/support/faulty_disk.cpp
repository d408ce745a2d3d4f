// faulty_disk MOUNT_POINT DIRECTORY CONTROL: shows a directory as a file system that hangs and fails as the control
// file says. See faulty_disk.h.
#define FUSE_USE_VERSION 31
#include "tests/support/faulty_disk.h"

#include <cerrno>
#include <chrono>
#include <dirent.h>
#include <fcntl.h>
#include <fuse.h>
#include <thread>

namespace orva::test {
namespace {

// Lies in the control file that the test maps too. Run sets it before any operation can arrive.
DiskFaults* faults = nullptr;
std::string root;

// FUSE paths start with a slash at the mount point, so "/a" becomes root + "/a".
std::string Real(const char* path) { return root + path; }
// FUSE wants a negative errno for a failure, and a count or 0 otherwise.
int Result(ssize_t result) { return result < 0 ? -errno : int(result); }

// Takes one of the remaining failures. A failed exchange reloads `left`, so when two threads
// compete for the last one, the second sees 0 and succeeds, and the count never wraps.
bool IsToFail() {
  for (uint32_t left = faults->left; left;)
    if (faults->left.compare_exchange_weak(left, left - 1)) return true;
  return false;
}

// Returns 0 or, where the operation is to fail, its result.
int Suffer(uint32_t operation) {
  // The operation's bit is tested first, so that other operations don't use up the failures.
  const bool fails = faults->failing & operation && IsToFail();
  if (!fails && !(faults->hanging & operation)) return 0;
  // Counted before the wait, so that WaitForFault sees an operation while it still hangs.
  ++faults->affected;
  while (faults->hanging & operation) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  return fails ? -faults->error : 0;
}

// A failing operation never reaches the real directory. A hanging one does its work once it is
// released.
template <class Work>
int Do(uint32_t operation, Work work) {
  const int failure = Suffer(operation);
  return failure ? failure : Result(work());
}

int Open(const char* path, int flags, mode_t mode, fuse_file_info* info) {
  return Do(disk::Open, [&] {
    const int file = open(Real(path).c_str(), flags, mode);
    info->fh = uint64_t(file);
    // Success must be 0 and not the descriptor: 7 becomes 0, while -1 stays and turns into the
    // errno. Later operations find the descriptor in `fh`.
    return std::min(file, 0);
  });
}

// Passing offset 0 to each fill hands over the whole listing in one call, so the offset asked for
// doesn't matter.
int List(const char* path, void* buffer, fuse_fill_dir_t fill, off_t, fuse_file_info*, fuse_readdir_flags) {
  return Do(disk::Look, [&] {
    DIR* const directory = opendir(Real(path).c_str());
    if (!directory) return -1;
    while (const dirent* entry = readdir(directory)) fill(buffer, entry->d_name, nullptr, 0, fuse_fill_dir_flags(0));
    return closedir(directory);
  });
}

fuse_operations Operations() {
  fuse_operations all = {};
  all.init = [](fuse_conn_info*, fuse_config* config) -> void* {
    config->use_ino = 1;
    config->entry_timeout = config->attr_timeout = config->negative_timeout = 0; // each look reaches the disk
    return nullptr;
  };
  all.getattr = [](const char* path, struct stat* facts, fuse_file_info* info) {
    // An open file is asked by descriptor, which still works after it was renamed or removed.
    return Do(disk::Look, [&] { return info ? fstat(int(info->fh), facts) : lstat(Real(path).c_str(), facts); });
  };
  all.readdir = List;
  all.create = [](const char* path, mode_t mode, fuse_file_info* info) {
    return Open(path, info->flags | O_CREAT, mode, info);
  };
  all.open = [](const char* path, fuse_file_info* info) { return Open(path, info->flags, 0, info); };
  all.read = [](const char*, char* bytes, size_t count, off_t at, fuse_file_info* info) {
    // With badByte 5000, a read of 4096 bytes at 4096 fails and one at 0 doesn't. The initial -1
    // lies in no read. This neither hangs nor counts as affected.
    if (faults->badByte >= at && faults->badByte < at + off_t(count)) return -faults->badByteError;
    return Do(disk::Look, [&] { return pread(int(info->fh), bytes, count, at); });
  };
  all.write = [](const char*, const char* bytes, size_t count, off_t at, fuse_file_info* info) {
    return Do(disk::Write, [&] { return pwrite(int(info->fh), bytes, count, at); });
  };
  all.truncate = [](const char* path, off_t size, fuse_file_info* info) {
    return Do(disk::Write, [&] { return info ? ftruncate(int(info->fh), size) : truncate(Real(path).c_str(), size); });
  };
  all.fsync = [](const char*, int, fuse_file_info* info) {
    // Either bit is enough, so a fault in writing also hits fsync, while Sync alone spares the
    // writes.
    return Do(disk::Write | disk::Sync, [&] { return fdatasync(int(info->fh)); });
  };
  // The result of flush reaches the program's close(), that of release doesn't. So the fault
  // belongs here, and the real file is closed in release.
  all.flush = [](const char*, fuse_file_info*) { return Do(disk::Close, [] { return 0; }); };
  all.release = [](const char*, fuse_file_info* info) { return Result(close(int(info->fh))); };
  all.rename = [](const char* from, const char* to, unsigned flags) {
    return Do(disk::Rename, [&] { return renameat2(AT_FDCWD, Real(from).c_str(), AT_FDCWD, Real(to).c_str(), flags); });
  };
  all.unlink = [](const char* path) { return Do(disk::Remove, [&] { return unlink(Real(path).c_str()); }); };
  all.mkdir = [](const char* path, mode_t mode) {
    return Do(disk::Open, [&] { return mkdir(Real(path).c_str(), mode); });
  };
  all.rmdir = [](const char* path) { return Do(disk::Remove, [&] { return rmdir(Real(path).c_str()); }); };
  all.chmod = [](const char* path, mode_t mode, fuse_file_info*) { return Result(chmod(Real(path).c_str(), mode)); };
  return all;
}

int Run(char** arguments) {
  root = arguments[2];
  const int control = open(arguments[3], O_RDWR | O_CLOEXEC);
  // The file must already have the size of DiskFaults, which FaultyDisk sees to before it starts
  // this program. A control file that didn't open makes mmap fail as well.
  void* const view = mmap(nullptr, sizeof(DiskFaults), PROT_READ | PROT_WRITE, MAP_SHARED, control, 0);
  if (view == MAP_FAILED) return 1;
  faults = static_cast<DiskFaults*>(view);
  const fuse_operations operations = Operations();
  // In the foreground the process keeps the id that ChildProcess knows and kills. Each hanging
  // operation holds a thread.
  char program[] = "faulty_disk", foreground[] = "-f", threads[] = "-omax_threads=100"; // many may hang
  char* options[] = {program, foreground, threads, arguments[1]};
  return fuse_main(4, options, &operations, nullptr);
}

} // namespace
} // namespace orva::test

int main(int count, char** arguments) { return count == 4 ? orva::test::Run(arguments) : 2; }

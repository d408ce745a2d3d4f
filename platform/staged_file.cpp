/*
 * Fills a partial file in the target's directory and renames it over the target once its bytes are
 * on the disk. Create resolves the target and makes the file, the caller writes to Path, and
 * Commit syncs and renames; the destructor removes what was not committed. Paths noted in one set
 * under a mutex let RemoveAllAtExit clean up for objects whose destructors don't run. ReplaceFile
 * goes through these steps for bytes in memory.
 */
#include "platform/staged_file.h"

#include "platform/file_lock.h"
#include "platform/output_file.h"
#include "platform/utf8.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <mutex>
#include <random>
#include <set>
#include <unistd.h>
#include <utility>

namespace orva::platform {

namespace fs = std::filesystem;

namespace {

struct {
  std::mutex lock; // It guards the paths.
  // The child of a fork may exit while its parent's files are still being written.
  std::set<std::pair<pid_t, std::string>> paths;
} unfinished;

void Note(const std::string& path) {
  const std::lock_guard guard(unfinished.lock);
  unfinished.paths.emplace(getpid(), path);
}

void Forget(const std::string& path) {
  const std::lock_guard guard(unfinished.lock);
  unfinished.paths.erase({getpid(), path});
}

// fsync acts on the file and not on the descriptor, so a newly opened one also covers what the
// writer has written through its own.
bool IsOnDisk(const std::string& path) {
  constexpr int HasNoCache[] = {EINVAL, ENOSYS, EOPNOTSUPP}; // some file systems answer that
  const int file = open(path.c_str(), O_WRONLY | O_CLOEXEC);
  const bool isStored = file >= 0 && (!fsync(file) || std::ranges::count(HasNoCache, errno));
  if (file >= 0) close(file);
  return isStored;
}

// True only when permissions or a read-only file system refuse the directory. A missing one fails
// with ENOENT, and ReplaceFile then doesn't write in place.
bool IsInClosedDirectory(const std::string& path) {
  std::error_code error;
  const fs::path directory = fs::weakly_canonical(fs::absolute(path, error), error).parent_path();
  return faccessat(AT_FDCWD, directory.c_str(), W_OK, AT_EACCESS) && (errno == EACCES || errno == EROFS);
}

} // namespace

StagedFile::~StagedFile() {
  if (path.empty()) return;
  // The file goes before its note, so an exit in between still finds what is left.
  unlink(path.c_str());
  Forget(path);
}

void StagedFile::RemoveAllAtExit() {
  const std::lock_guard guard(unfinished.lock);
  for (const auto& [process, path] : unfinished.paths)
    if (process == getpid()) unlink(path.c_str());
}

bool StagedFile::Create(const std::string& wanted, std::string_view suffix, bool hasParts) {
  constexpr size_t LongestStem = 200; // a name has at most 255 bytes
  std::error_code error;
  const fs::path resolved = fs::weakly_canonical(fs::absolute(wanted, error), error);
  if (error || !resolved.has_filename()) return false;
  // A target that doesn't exist yet is no failure. An older one is tested for write access because
  // rename asks only for that of the directory, and would replace a protected file.
  const fs::file_status older = fs::status(resolved, error);
  if (fs::exists(older) &&
      (!fs::is_regular_file(older) || faccessat(AT_FDCWD, resolved.c_str(), W_OK, AT_EACCESS) || IsLocked(resolved)))
    return false;

  const std::string stem = resolved.stem(); // some file systems refuse a name that ends within a character
  // "report.txt" with the suffix "idx" may become "report.partial-4242-idx". The stem,
  // ".partial-", ten digits and the dash take up to 220 bytes, which leaves 35 for the suffix.
  const std::string name = std::string(CutBetweenCharacters(stem, LongestStem)) + ".partial-" +
                           std::to_string(std::random_device()()) + "-" + std::string(suffix);
  if (!OutputFile().OpenNew(resolved.parent_path() / name)) return false;
  // Set only now, so that the destructor can't remove a file that this object didn't create.
  path = resolved.parent_path() / name;
  if (!hasParts) Note(path);
  target = resolved;
  if (fs::exists(older)) fs::permissions(path, older.permissions() & fs::perms::all, error); // private stays private
  return true;
}

// A success may cost the source of the file, so the disk has to have all of it by then.
bool StagedFile::Commit() {
  // The lock is tested again, as a recording may have begun since Create. After a failure `path`
  // stays set, and the destructor removes the file.
  if (path.empty() || !IsOnDisk(path) || IsLocked(target) || std::rename(path.c_str(), target.c_str())) return false;
  Forget(path);
  path.clear();
  SyncDirectory(fs::path(target).parent_path());
  return true;
}

std::string ReplaceFile(const std::string& path, std::span<const uint8_t> bytes) {
  StagedFile staged;
  OutputFile file;
  const bool isStaged = staged.Create(path);
  if (!isStaged && (!IsInClosedDirectory(path) || IsLocked(path))) return "the file or its directory can't be written";
  // Truncate matters when writing in place: 100 bytes over an older 300 would otherwise keep the
  // last 200.
  if (!file.Open(isStaged ? staged.Path() : path) || !file.Write(0, bytes) || !file.Truncate(bytes.size()) ||
      !file.Sync() || !file.Close())
    return file.ErrorText();
  return !isStaged || staged.Commit() ? "" : "its name is taken";
}

// A path that can't be examined, such as a missing file, gives false instead of an exception.
bool IsSameFile(const std::string& first, const std::string& second) {
  std::error_code error;
  return fs::equivalent(first, second, error);
}

} // namespace orva::platform

#include "platform/program.h"

#include "platform/named_lock.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <vector>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace orva::platform {

std::string ProgramDirectory() {
  std::vector<char> path(4096);
  const ssize_t length = readlink("/proc/self/exe", path.data(), path.size());
  if (length <= 0) return ".";
  const std::string program(path.data(), size_t(length));
  const size_t slash = program.rfind('/');
  return slash == std::string::npos ? "." : program.substr(0, slash);
}

void FillStandardStreams() {
  int file = -1;
  do file = open("/dev/null", O_RDWR); // children inherit it
  while (file >= 0 && file <= STDERR_FILENO);
  if (file >= 0) close(file);
}

tm LocalTimeAt(time_t time) {
  tm local = {};
  tzset(); // localtime_r alone keeps the zone of its first call
  localtime_r(&time, &local);
  return local;
}

LocalTime ReadLocalTime() {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  const tm local = LocalTimeAt(now.tv_sec);
  return {uint16_t(local.tm_year + 1900), uint16_t(local.tm_mon + 1), uint16_t(local.tm_mday),
          uint16_t(local.tm_hour),        uint16_t(local.tm_min),     uint16_t(local.tm_sec),
          uint16_t(now.tv_nsec / 1000000)};
}

uint64_t LocalFileTime() {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  constexpr int64_t SecondsFrom1601To1970 = 11644473600;
  const int64_t seconds = now.tv_sec + LocalTimeAt(now.tv_sec).tm_gmtoff + SecondsFrom1601To1970;
  return uint64_t(seconds) * 10000000 + uint64_t(now.tv_nsec / 1000000) * 10000;
}

namespace {

void AppendUtf8(std::string& out, char32_t c) {
  if (c < 0x80) {
    out += char(c);
  } else if (c < 0x800) {
    out += {char(0xC0 | c >> 6), char(0x80 | (c & 63))};
  } else if (c < 0x10000) {
    out += {char(0xE0 | c >> 12), char(0x80 | (c >> 6 & 63)), char(0x80 | (c & 63))};
  } else {
    out += {char(0xF0 | c >> 18), char(0x80 | (c >> 12 & 63)), char(0x80 | (c >> 6 & 63)), char(0x80 | (c & 63))};
  }
}

constexpr char32_t Replacement = 0xFFFD;

// Reads one code point and moves `at` behind it; an invalid byte counts as one replacement character.
char32_t ReadUtf8(std::string_view text, size_t& at) {
  const uint8_t first = uint8_t(text[at++]);
  if (first < 0x80) return first;
  const int following = first >= 0xF0 && first < 0xF5   ? 3
                        : first >= 0xE0 && first < 0xF0 ? 2
                        : first >= 0xC2 && first < 0xE0 ? 1
                                                        : 0;
  if (!following || at + following > text.size()) return Replacement;
  char32_t c = first & (0x3F >> following);
  for (int i = 0; i < following; ++i) {
    const uint8_t next = uint8_t(text[at + i]);
    if ((next & 0xC0) != 0x80) return Replacement;
    c = c << 6 | (next & 0x3F);
  }
  constexpr char32_t smallest[] = {0, 0x80, 0x800, 0x10000};
  if (c < smallest[following] || c > 0x10FFFF || (c >= 0xD800 && c < 0xE000)) return Replacement;
  at += following;
  return c;
}

} // namespace

std::string Utf8(std::u16string_view text) {
  std::string out;
  out.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    const char16_t c = text[i];
    const bool isPair =
        c >= 0xD800 && c < 0xDC00 && i + 1 < text.size() && text[i + 1] >= 0xDC00 && text[i + 1] < 0xE000;
    if (isPair)
      AppendUtf8(out, 0x10000 + ((char32_t(c) - 0xD800) << 10) + (text[++i] - 0xDC00));
    else
      AppendUtf8(out, c >= 0xD800 && c < 0xE000 ? Replacement : char32_t(c));
  }
  return out;
}

std::u16string Utf16(std::string_view text) {
  std::u16string out;
  out.reserve(text.size());
  for (size_t at = 0; at < text.size();) {
    const char32_t c = ReadUtf8(text, at);
    if (c < 0x10000) {
      out += char16_t(c);
    } else {
      out += char16_t(0xD800 + ((c - 0x10000) >> 10));
      out += char16_t(0xDC00 + ((c - 0x10000) & 0x3FF));
    }
  }
  return out;
}

bool MoveFileWithoutReplacing(const std::string& from, const std::string& to) {
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return true;
  if (errno != EINVAL && errno != ENOSYS) return false;
  // Some file systems can't refuse to replace. There an empty file takes the name first.
  const int name = open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
  if (name < 0) return false;
  close(name);
  if (rename(from.c_str(), to.c_str()) == 0) return true;
  unlink(to.c_str());
  return false;
}

void WriteDebuggerOutput(const char* line) {
  static const bool wanted = std::getenv("ORVA_LOG") != nullptr;
  if (wanted) std::fputs(line, stderr);
}

bool SharedBlock::Open(const std::string& name, size_t bytes, bool mustExist) {
  constexpr std::chrono::milliseconds Preparation{250}; // its first user takes far less
  Close();
  objectName = "/" + name;
  const int file = OpenSharedObject(objectName, mustExist ? 0 : O_CREAT);
  if (file < 0) return false;
  // Every user keeps a shared lock. The process that gets the exclusive lock is the only one, whatever an earlier
  // process left behind.
  const bool isFirst = flock(file, LOCK_EX | LOCK_NB) == 0;
  // Pages that are not reserved would raise SIGBUS at their first use when /dev/shm is full.
  const bool isReserved = !isFirst || (ftruncate(file, 0) == 0 && posix_fallocate(file, 0, off_t(bytes)) == 0);
  const bool isUsable = isReserved && LockFile(file, LOCK_SH, Preparation) && lseek(file, 0, SEEK_END) >= off_t(bytes);
  struct stat object;
  if (isUsable && fstat(file, &object) == 0 && object.st_nlink == 0) { // its last user has just removed it
    close(file);
    return Open(name, bytes, mustExist);
  }
  void* view = isUsable ? mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0) : MAP_FAILED;
  if (view == MAP_FAILED) {
    if (!isReserved) shm_unlink(objectName.c_str());
    close(file);
    return false;
  }
  data = view, size = bytes, lockFile = file;
  return true;
}

// This kind of lock has nothing to do with the others on the file, and belongs to the opened file, not to the process.
bool SharedBlock::Claim() {
  struct flock whole = {};
  whole.l_type = F_WRLCK;
  return fcntl(lockFile, F_OFD_SETLK, &whole) == 0;
}

bool SharedBlock::CloseAndRemove() {
  const bool isLast = data && flock(lockFile, LOCK_EX | LOCK_NB) == 0;
  if (isLast) shm_unlink(objectName.c_str());
  Close();
  return isLast;
}

void SharedBlock::Close() {
  if (data) munmap(data, size);
  if (lockFile >= 0) close(lockFile);
  data = nullptr, size = 0, lockFile = -1;
}

} // namespace orva::platform

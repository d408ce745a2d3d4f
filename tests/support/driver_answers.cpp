/*
 * Defines open() and ioctl() for the whole program and looks each call up in a list of changed
 * device paths. A match goes to the test's function, the rest to the kernel by raw system call. A
 * DriverAnswers object is in the list from its construction to its destruction.
 */
#undef _FORTIFY_SOURCE // it would define open() inline
#include "tests/support/driver_answers.h"

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <filesystem>
#include <mutex>
#include <vector>

#include <fcntl.h>
#include <pthread.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace orva::test {

struct DriverAnswers::Changed {
  std::string node;
  Answer answer;
  Opener opener;
};

namespace {

using Changed = std::shared_ptr<const DriverAnswers::Changed>;

// Entries are shared and constant, so a call that has found one can finish with it after its
// DriverAnswers is gone.
struct Answers {
  std::mutex lock; // guards the list
  std::vector<Changed> all;
};
// Made at the first call and never destroyed, because files may be opened before this file's
// statics are ready and while the program exits.
Answers& Known() {
  static Answers& answers = *new Answers;
  return answers;
}
// A new process opens files before it becomes another program, so no other thread may hold the lock then.
const int atFork =
    pthread_atfork([] { Known().lock.lock(); }, [] { Known().lock.unlock(); }, [] { Known().lock.unlock(); });

// The earliest entry whose node begins the path wins. The lock is released before the caller runs
// the answer, which may itself call open() or ioctl() and come back here.
Changed Find(const std::string& path) {
  const std::lock_guard guard(Known().lock);
  const auto found =
      std::ranges::find_if(Known().all, [&](const Changed& changed) { return path.starts_with(changed->node); });
  return found == Known().all.end() ? nullptr : *found;
}

std::string PathOf(const std::filesystem::path& link) {
  std::error_code error;
  return std::filesystem::read_symlink(link, error).string();
}

} // namespace

// Uses the system call directly, as ioctl() would lead back to the same answer.
int DriverCall::Ask(unsigned long otherRequest, void* otherArgument) const {
  return syscall(SYS_ioctl, file, otherRequest, otherArgument) < 0 ? errno : 0;
}

int DriverAnswers::Open(const std::string& path, int flags) {
  return int(syscall(SYS_openat, AT_FDCWD, path.c_str(), flags));
}

bool DriverAnswers::IsOpen(const std::string& path) {
  std::error_code error;
  for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd", error))
    if (PathOf(file.path()) == path) return true;
  return false;
}

DriverAnswers::DriverAnswers(const std::string& node, Answer answer, Opener opener)
    : changed(std::make_shared<Changed>(node, std::move(answer), std::move(opener))) {
  const std::lock_guard guard(Known().lock);
  Known().all.push_back(changed);
}

DriverAnswers::~DriverAnswers() {
  const std::lock_guard guard(Known().lock);
  std::erase(Known().all, changed);
}

} // namespace orva::test

#pragma GCC visibility push(default)
extern "C" {

int open(const char* path, int flags, ...) {
  va_list rest;
  va_start(rest, flags);
  // The third argument exists only when a file may be created.
  const int permissions = flags & O_CREAT ? va_arg(rest, int) : 0;
  va_end(rest);
  if (const auto changed = orva::test::Find(path)) return changed->opener(path, flags);
  return int(syscall(SYS_openat, AT_FDCWD, path, flags, permissions));
}
[[gnu::alias("open")]] int open64(const char* path, int flags, ...);

int ioctl(int file, unsigned long request, ...) noexcept {
  va_list rest;
  va_start(rest, request);
  void* argument = va_arg(rest, void*);
  va_end(rest);
  // Only the descriptor is known here, so its link in /proc gives the path: 7 may lead to
  // /dev/video0, which the node /dev/video matches. A link that can't be read gives an empty path.
  const auto changed = orva::test::Find(orva::test::PathOf("/proc/self/fd/" + std::to_string(file)));
  if (!changed) return int(syscall(SYS_ioctl, file, request, argument));
  const int error = changed->answer({file, request, argument});
  // An answer of EBUSY becomes -1 with errno set, as a caller of ioctl() expects.
  return error ? (errno = error, -1) : 0;
}
}
#pragma GCC visibility pop

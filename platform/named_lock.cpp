/*
 * Polls flock until a time limit, on shared-memory objects that belong to this user or root. A
 * NamedLock must be opened before it is locked, and closing its descriptor releases the lock.
 */
#include "platform/named_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <thread>

namespace orva::platform {

bool LockFile(int file, int kind, std::chrono::milliseconds limit) {
  const auto end = std::chrono::steady_clock::now() + limit;
  // The lock is tried before the clock is read, so a limit of zero still gets one attempt.
  while (flock(file, kind | LOCK_NB) != 0) {
    if (std::chrono::steady_clock::now() >= end) return false;
    std::this_thread::sleep_for(std::chrono::microseconds(200));
  }
  return true;
}

std::string OwnNameOf(const std::string& name) {
  struct stat object;
  const bool isOthers = stat(("/dev/shm/" + name).c_str(), &object) == 0 && object.st_uid != geteuid();
  // For user 1000, "x" becomes "x.1000" if another user has "x".
  return isOthers ? name + "." + std::to_string(geteuid()) : name;
}

int OpenSharedObject(const std::string& name, int flags) {
  const int file = shm_open(name.c_str(), flags | O_RDWR | O_CLOEXEC, 0600);
  struct stat object;
  if (file < 0 || (fstat(file, &object) == 0 && (object.st_uid == geteuid() || object.st_uid == 0))) return file;
  close(file);
  // Set after close, which may change errno itself.
  errno = EACCES;
  return -1;
}

NamedLock::~NamedLock() {
  if (file >= 0) close(file);
}

bool NamedLock::Open(const std::string& name) {
  objectName = "/" + name;
  file = OpenSharedObject(objectName, O_CREAT);
  return file >= 0;
}

void NamedLock::RemoveName() { shm_unlink(objectName.c_str()); }

bool NamedLock::try_lock_for(std::chrono::milliseconds limit) { return LockFile(file, LOCK_EX, limit); }

void NamedLock::unlock() { flock(file, LOCK_UN); }

} // namespace orva::platform

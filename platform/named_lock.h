// A named lock is a mutex between processes. It is flock(2) on an empty shared-memory object, so a holder that dies
// releases it, and programs in any language can take it. Threads that share one NamedLock don't exclude each other.
#pragma once

#include <chrono>
#include <string>

namespace orva::platform {

// flock(2) has no time-out of its own. `kind` is LOCK_EX or LOCK_SH.
bool LockFile(int file, int kind, std::chrono::milliseconds limit);

// Returns this name for an object in shared memory. Where another user has an object of that name, perhaps one that a
// crash has left behind, the number of this user is added, because nobody else can open or remove that one.
std::string OwnNameOf(const std::string& name);

// As shm_open, for this user alone. It fails with EACCES where the object belongs to another user who is not root: he
// could read what is in it, and crash this process by truncating it.
int OpenSharedObject(const std::string& name, int flags);

class NamedLock {
 public:
  NamedLock() = default;
  NamedLock(const NamedLock&) = delete;
  NamedLock& operator=(const NamedLock&) = delete;
  ~NamedLock();

  bool Open(const std::string& name);
  void RemoveName(); // else it stays this user's until the machine restarts

  // std::unique_lock uses these two.
  bool try_lock_for(std::chrono::milliseconds limit);
  void unlock();

 private:
  std::string objectName;
  int file = -1;
};

} // namespace orva::platform

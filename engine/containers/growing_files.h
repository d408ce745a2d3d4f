// Readers may follow these files while they grow. Each is represented by a number that is never reused, so whatever a
// host passes back is only looked up, never dereferenced. Any thread may call.
#pragma once

#include <map>
#include <mutex>
#include <set>
#include <string>

namespace orva::containers {

class GrowingFiles {
 public:
  static GrowingFiles& All();

  void* Add(const std::string& path);
  void Begin(void* object, const std::string& path); // from now on `path` holds this file, and no older one
  bool HasBegun(void* object);
  void Remove(void* object);
  std::string Find(void* object); // its path; empty for what isn't one

 private:
  std::mutex lock; // guards all members
  std::map<void*, std::string> paths;
  std::set<void*> begun;
  uintptr_t count = 0;
};

} // namespace orva::containers

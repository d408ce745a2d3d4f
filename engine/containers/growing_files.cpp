#include "engine/containers/growing_files.h"

#include "engine/api/file_writer.h"

namespace orva {
namespace containers {

GrowingFiles& GrowingFiles::All() {
  static GrowingFiles& files = *new GrowingFiles; // files may be finished after static destruction
  return files;
}

void* GrowingFiles::Add(const std::string& path) {
  const std::lock_guard guard(lock);
  return paths.emplace(reinterpret_cast<void*>(++count), path).first->first;
}

void GrowingFiles::Begin(void* object, const std::string& path) {
  const std::lock_guard guard(lock);
  const auto found = paths.find(object);
  if (found == paths.end()) return;
  found->second = path;
  begun.insert(object);
}

bool GrowingFiles::HasBegun(void* object) {
  const std::lock_guard guard(lock);
  return begun.contains(object);
}

void GrowingFiles::Remove(void* object) {
  const std::lock_guard guard(lock);
  paths.erase(object);
  begun.erase(object);
}

std::string GrowingFiles::Find(void* object) {
  const std::lock_guard guard(lock);
  const auto found = paths.find(object);
  return found == paths.end() ? "" : found->second;
}

} // namespace containers

bool HasGrowingFileBegun(void* physicalObject) { return containers::GrowingFiles::All().HasBegun(physicalObject); }

std::string FindGrowingFile(void* physicalObject) { return containers::GrowingFiles::All().Find(physicalObject); }

} // namespace orva

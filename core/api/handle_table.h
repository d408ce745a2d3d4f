// A handle table leads from the handles that hosts hold to the objects behind them.
//
// A handle is a number that is issued once and never dereferenced, and each kind of object has its own table. So a
// handle that was destroyed, is of another kind or was never one finds nothing, even after its memory has been reused.
// A lookup returns a reference, so a destroy on another thread or inside a callback never frees an object in use.
#pragma once

#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

namespace orva {

// HandleObject is the base of every object that a host can hold. The handle is known from construction on, for
// callbacks and the log, and becomes valid when the object is added to its table.
class HandleObject {
 public:
  HandleObject();
  HandleObject(const HandleObject&) = delete;
  HandleObject& operator=(const HandleObject&) = delete;

  void* Handle() const { return handle; }

 protected:
  ~HandleObject() = default;

 private:
  void* const handle;
};

// All functions are safe from any thread.
template <class T>
class HandleTable {
 public:
  void* Add(std::shared_ptr<T> object) {
    void* const handle = object->Handle();
    const std::lock_guard guard(lock);
    objects.emplace(handle, std::move(object));
    return handle;
  }

  // The result is null for a handle that is not in the table.
  std::shared_ptr<T> Find(void* handle) const {
    const std::lock_guard guard(lock);
    const auto found = objects.find(handle);
    return found == objects.end() ? nullptr : found->second;
  }

  // When several threads remove one handle, exactly one of them gets the object.
  std::shared_ptr<T> Remove(void* handle) {
    const std::lock_guard guard(lock);
    auto node = objects.extract(handle);
    return node ? std::move(node.mapped()) : nullptr;
  }

  std::vector<std::shared_ptr<T>> All() const {
    std::vector<std::shared_ptr<T>> all;
    const std::lock_guard guard(lock);
    for (const auto& entry : objects) all.push_back(entry.second);
    return all;
  }

 private:
  mutable std::mutex lock; // It guards `objects`. No object is called or freed while it is held.
  std::unordered_map<void*, std::shared_ptr<T>> objects;
};

// There is one table for each kind of object. It is never freed, because other threads may still be calling while one
// thread of the host exits.
template <class T>
HandleTable<T>& Handles() {
  static auto& table = *new HandleTable<T>;
  return table;
}

} // namespace orva

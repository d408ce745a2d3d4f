#include "engine/component.h"

#include <map>
#include <mutex>
#include <set>
#include <shared_mutex>
#include <unordered_map>

namespace orva {
namespace {

struct Entry {
  std::shared_ptr<Component> component;
  std::string indexClass;
  uint32_t index;
};

struct Registry {
  std::shared_mutex lock; // guards all members; never held while a component is called
  std::unordered_map<EngineHandle, Entry> components;
  std::set<std::pair<std::string, uint32_t>> takenIndexes;
  EngineHandle lastHandle = 0;

  // A number is used again only after all others, so that a handle kept too long stays dead.
  EngineHandle FreeHandle() {
    do lastHandle = lastHandle == INT32_MAX ? 0 : lastHandle + 1;
    while (components.contains(lastHandle));
    return lastHandle;
  }
};

Registry& TheRegistry() {
  static Registry& registry = *new Registry; // components may outlive static destruction on their own threads
  return registry;
}

} // namespace

EngineHandle RegisterComponent(std::shared_ptr<Component> component, const ComponentRequest& request) {
  if (!component) return NoComponent;
  Registry& registry = TheRegistry();
  std::string indexClass = component->IndexClass(request);
  std::unique_lock guard(registry.lock);
  if (!indexClass.empty() && !registry.takenIndexes.emplace(indexClass, request.index).second) return NoComponent;
  const EngineHandle handle = registry.FreeHandle();
  registry.components.emplace(handle, Entry{component, std::move(indexClass), request.index});
  guard.unlock();
  try {
    if (component->Open()) return handle;
  } catch (...) { // out of memory, or of threads
    DestroyComponent(handle);
    throw;
  }
  DestroyComponent(handle);
  return NoComponent;
}

std::shared_ptr<Component> FindComponent(EngineHandle handle) {
  if (handle < 0) return nullptr;
  Registry& registry = TheRegistry();
  std::shared_lock guard(registry.lock);
  const auto found = registry.components.find(handle);
  return found == registry.components.end() ? nullptr : found->second.component;
}

bool DestroyComponent(EngineHandle handle) {
  Registry& registry = TheRegistry();
  Entry entry;
  {
    std::unique_lock guard(registry.lock);
    const auto found = registry.components.find(handle);
    if (found == registry.components.end()) return false;
    entry = std::move(found->second);
    registry.components.erase(found);
  }
  entry.component->Close();
  // The index stays taken until the work is done.
  std::unique_lock guard(registry.lock);
  registry.takenIndexes.erase({entry.indexClass, entry.index});
  return !entry.component->HasFailed();
}

} // namespace orva

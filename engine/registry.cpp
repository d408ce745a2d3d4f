#include "engine/component.h"

#include <mutex>
#include <shared_mutex>
#include <unordered_map>

namespace orva {
namespace {

struct Registry {
  std::shared_mutex lock; // guards all members; never held while a component is called
  std::unordered_map<EngineHandle, std::shared_ptr<Component>> components;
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

EngineHandle RegisterComponent(std::shared_ptr<Component> component) {
  if (!component) return NoComponent;
  Registry& registry = TheRegistry();
  std::unique_lock guard(registry.lock);
  const EngineHandle handle = registry.FreeHandle();
  registry.components.emplace(handle, component);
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
  return found == registry.components.end() ? nullptr : found->second;
}

bool DestroyComponent(EngineHandle handle) {
  Registry& registry = TheRegistry();
  std::shared_ptr<Component> component;
  {
    std::unique_lock guard(registry.lock);
    const auto found = registry.components.find(handle);
    if (found == registry.components.end()) return false;
    component = std::move(found->second);
    registry.components.erase(found);
  }
  component->Close();
  return !component->HasFailed();
}

} // namespace orva

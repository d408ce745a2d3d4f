#include "platform/loaded_library.h"

#include <dlfcn.h>
#include <link.h>

namespace orva::platform {
namespace {

const link_map* ModuleOf(const void* function) {
  Dl_info symbol;
  void* module = nullptr;
  return dladdr1(function, &symbol, &module, RTLD_DL_LINKMAP) ? static_cast<const link_map*>(module) : nullptr;
}

} // namespace

LoadedLibrary::LoadedLibrary(const std::string& name) : handle(dlopen(name.c_str(), RTLD_NOW | RTLD_LOCAL)) {}

void* LoadedLibrary::Find(const char* entryPoint) const { return handle ? dlsym(handle.get(), entryPoint) : nullptr; }

void LoadedLibrary::Unload::operator()(void* handle) const { dlclose(handle); }

bool WasLoadedBefore(const void* function, const void* otherFunction) {
  const link_map *const first = ModuleOf(function), *const second = ModuleOf(otherFunction);
  for (const link_map* module = second ? second->l_prev : nullptr; module; module = module->l_prev)
    if (module == first) return true;
  return false;
}

} // namespace orva::platform

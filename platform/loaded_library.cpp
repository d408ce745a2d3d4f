#include "platform/loaded_library.h"

#include <dlfcn.h>

namespace orva::platform {

LoadedLibrary::LoadedLibrary(const std::string& name) : handle(dlopen(name.c_str(), RTLD_NOW | RTLD_LOCAL)) {}

void* LoadedLibrary::Find(const char* entryPoint) const { return handle ? dlsym(handle.get(), entryPoint) : nullptr; }

void LoadedLibrary::Unload::operator()(void* handle) const { dlclose(handle); }

} // namespace orva::platform

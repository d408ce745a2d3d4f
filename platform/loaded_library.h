// Loads a shared library by its name at run time.
#pragma once

#include <memory>
#include <string>

namespace orva::platform {

class LoadedLibrary {
 public:
  LoadedLibrary() = default;
  explicit LoadedLibrary(const std::string& name); // one without a directory is looked for on the system's search path

  explicit operator bool() const { return handle != nullptr; }
  void* Find(const char* entryPoint) const; // null: it has none of that name

 private:
  struct Unload {
    void operator()(void* handle) const;
  };
  std::unique_ptr<void, Unload> handle;
};

// Returns whether the library or program that holds the first function came into the process before that of the second.
bool WasLoadedBefore(const void* function, const void* otherFunction);

} // namespace orva::platform

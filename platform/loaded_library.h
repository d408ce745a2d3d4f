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

// The functions of a library that many machines do without. A table derives from this and has a member for each.
class LoadedFunctions {
 public:
  LoadedFunctions(const LoadedFunctions&) = delete;
  bool IsComplete() const { return isComplete; }

 protected:
  explicit LoadedFunctions(const char* name) : library(name) {}
  template <class Function>
  Function* Find(const char* name) {
    void* const entry = library.Find(name);
    isComplete = isComplete && entry;
    return reinterpret_cast<Function*>(entry);
  }

 private:
  const LoadedLibrary library;
  bool isComplete = true;
};

// Loads the library at the first call. It stays, since its threads and tables do. Null: it is not installed.
template <class Table>
const Table* LoadOnce() {
  static const Table* const table = new Table;
  return table->IsComplete() ? table : nullptr;
}

// Returns whether the library or program that holds the first function came into the process before that of the second.
bool WasLoadedBefore(const void* function, const void* otherFunction);

} // namespace orva::platform

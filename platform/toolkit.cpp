#include "platform/toolkit.h"

#include "platform/free_with.h"

#include <memory>

#include <dlfcn.h>
#include <glib.h>

namespace orva::platform {
namespace {

// These two functions are the same in all versions.
bool SendRequestsOf(const char* library) {
  const std::unique_ptr<void, FreeWith<dlclose>> gdk(dlopen(library, RTLD_LAZY | RTLD_NOLOAD));
  if (!gdk) return false;
  const auto findDisplay = reinterpret_cast<void* (*)()>(dlsym(gdk.get(), "gdk_display_get_default"));
  const auto flush = reinterpret_cast<void (*)(void*)>(dlsym(gdk.get(), "gdk_display_flush"));
  void* const display = findDisplay && flush ? findDisplay() : nullptr;
  if (!display) return false;
  // A loop that runs belongs to its thread. Before it runs, any thread may have it.
  if (g_main_context_acquire(nullptr)) {
    flush(display);
    g_main_context_release(nullptr);
  }
  return true;
}

} // namespace

bool SendToolkitRequests() {
  bool isOnItsWay = false;
  for (const char* library : {"libgtk-4.so.1", "libgdk-3.so.0", "libgdk-x11-2.0.so.0"})
    isOnItsWay = SendRequestsOf(library) || isOnItsWay;
  return isOnItsWay;
}

} // namespace orva::platform

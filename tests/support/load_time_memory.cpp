// The leak checker is not to report what shared libraries allocate while they are loaded. GLib abandons its first table
// of quarks on purpose once GStreamer has filled it. A suppression could name only g_malloc, since GLib has no frame
// pointers, and would hide every pipeline and buffer that we lose.
#include <sanitizer/lsan_interface.h>

namespace {

// The program's own constructors run after those of its libraries.
[[gnu::section(".preinit_array"), gnu::used]] void (*const beforeLibraries)() = __lsan_disable;
[[gnu::constructor(101)]] void AfterLibraries() { __lsan_enable(); }

} // namespace

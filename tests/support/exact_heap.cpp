// Makes HeapBytes exact in the test program that lists this among its sources. It otherwise counts what waits in the
// caches of malloc and GLib, which grow by megabytes over hundreds of calls and would hide a leak.
#include <cstdlib>

#include <unistd.h>

namespace {

// Both settings are read before any code of ours runs, so the program starts again.
[[gnu::constructor]] void RestartWithoutCaches(int, char** arguments) {
  if (std::getenv("ORVA_TEST_EXACT_HEAP")) return;
  setenv("ORVA_TEST_EXACT_HEAP", "1", /*overwrite=*/1);
  setenv("G_SLICE", "always-malloc", /*overwrite=*/1);
  setenv("GLIBC_TUNABLES", "glibc.malloc.tcache_count=0", /*overwrite=*/1);
  execv("/proc/self/exe", arguments);
}

} // namespace

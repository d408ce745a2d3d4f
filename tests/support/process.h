// Tests that look for leaks ask here what this process holds.
#pragma once

#include <cstddef>
#include <string_view>

namespace orva::test {

size_t ThreadCount();                          // without the one that Pango keeps from its first text on
size_t BusyThreadCount(std::string_view name); // threads of that name that run or wait for a CPU
size_t NamedThreadCount(std::string_view name);
size_t OpenFileCount();
size_t ResidentBytes();
size_t HeapBytes(); // bytes allocated and not yet freed, also under the sanitizers

} // namespace orva::test

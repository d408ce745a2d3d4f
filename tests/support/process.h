// What this process holds, for tests that look for leaks.
#pragma once

#include <cstddef>
#include <string_view>

namespace orva::test {

size_t ThreadCount();
size_t BusyThreadCount(std::string_view name); // of that name, running or waiting for a CPU
size_t NamedThreadCount(std::string_view name);
size_t OpenFileCount();
size_t HeapBytes(); // allocated and not yet freed, also under the sanitizers

} // namespace orva::test

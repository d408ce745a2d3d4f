// What this process holds, for tests that look for leaks.
#pragma once

#include <cstddef>

namespace orva::test {

size_t ThreadCount();
size_t OpenFileCount();
size_t HeapBytes(); // allocated and not yet freed, also under the sanitizers

} // namespace orva::test

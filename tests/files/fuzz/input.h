// The readers of files take a path, so each input of their fuzzers becomes a file.
#pragma once

#include "tests/support/temporary_directory.h"

#include <algorithm>

namespace orva::test {

inline std::string WriteInput(const char* name, const uint8_t* data, size_t size) {
  static const TemporaryDirectory directory;
  return directory.Write(name, {reinterpret_cast<const char*>(data), size});
}

// The same for a list that names other files. Without slashes they are those in the fuzzer's own directory.
inline std::string WithoutSlashes(const uint8_t* data, size_t size) {
  std::string text(reinterpret_cast<const char*>(data), size);
  std::ranges::replace(text, '/', '_');
  return text;
}

} // namespace orva::test

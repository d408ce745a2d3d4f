// The readers of files take a path, so each input of their fuzzers becomes a file.
#pragma once

#include "tests/support/temporary_directory.h"

extern "C" {
#include <libavutil/log.h>
#include <libavutil/mem.h>
}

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

// libavformat takes memory for all the packets that a damaged header claims, and the fuzzer would blame the input.
inline int LimitLibav() {
  constexpr size_t MostBytes = 128 << 20;
  av_log_set_level(AV_LOG_QUIET);
  av_max_alloc(MostBytes);
  return 0;
}

} // namespace orva::test

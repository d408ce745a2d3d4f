// A benchmark ends at the first failure: the figures of a run that did less than its job would mislead.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <stdexcept>
#include <string>

namespace orva::bench {

inline void Check(uint32_t status) {
  if (status) throw std::runtime_error("status " + std::to_string(status));
}

inline void Require(bool isDone, std::string_view what) {
  if (!isDone) throw std::runtime_error("failed: " + std::string(what));
}

inline void Ffmpeg(const std::string& arguments) {
  Require(std::system(("ffmpeg -v error -nostdin -y " + arguments).c_str()) == 0, arguments);
}

} // namespace orva::bench

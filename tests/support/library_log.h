// Collects the lines that the library logs while the object lives. Only one may live at a time.
#pragma once

#include "include/orva/system.h"

#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

namespace orva::test {

class LibraryLog {
 public:
  LibraryLog() {
    const std::lock_guard guard(lock);
    lines.clear();
    ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION([](const char* line) {
      const std::lock_guard guard(lock);
      lines.emplace_back(line);
    });
  }
  LibraryLog(const LibraryLog&) = delete;
  ~LibraryLog() { ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION(nullptr); }

  size_t Count(const std::string& text) const { // counts the lines that hold the text
    const std::lock_guard guard(lock);
    return size_t(std::ranges::count_if(lines, [&](const std::string& line) { return line.find(text) != line.npos; }));
  }
  bool Has(const std::string& text) const { return Count(text) > 0; }
  std::string Text() const {
    const std::lock_guard guard(lock);
    std::string text;
    for (const std::string& line : lines) text += line;
    return text;
  }

 private:
  static inline std::recursive_mutex lock; // guards the lines
  static inline std::vector<std::string> lines;
};

} // namespace orva::test

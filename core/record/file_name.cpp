/*
 * Derives from a record's name what depends on it: the container, the name for streaming, the
 * expanded times and the names of segments. The result of FindTimes serves as `from` in
 * ExpandTime, so that signs in existing folders are not taken for placeholders.
 */
#include "core/record/file_name.h"

#include "engine/containers/container.h"
#include "platform/utf8.h"

#include <cstdio>
#include <filesystem>

namespace orva {

// The container is set even when the result is false, so a caller may go on with the fallback.
bool FindContainer(std::string_view name, Container* container) {
  *container = FindContainerFormat(name).container;
  return !FindExtension(name).empty();
}

const char* StreamOnlyName(const std::string& fileName) {
  return FindContainerFormat(" " + fileName).streamName; // the name may be nothing but the extension
}

std::string ExpandTime(std::string_view name, char mark, const platform::LocalTime& time, size_t from) {
  struct Placeholder {
    char letter;
    int digits;
    uint16_t value;
  };
  const Placeholder placeholders[] = {{'Y', 4, time.year},       {'M', 2, time.month},  {'D', 2, time.day},
                                      {'h', 2, time.hour},       {'m', 2, time.minute}, {'s', 2, time.second},
                                      {'i', 3, time.millisecond}};
  // `from` must not be beyond the end of the name, or substr throws.
  std::string out(name.substr(0, from));
  for (size_t i = from; i < name.size(); ++i) {
    const Placeholder* found = nullptr;
    // A mark without a known letter behind it is copied: "$$Y" gives "$" and the year. Case
    // counts, as M is the month and m the minute.
    for (const Placeholder& placeholder : placeholders)
      if (name[i] == mark && i + 1 < name.size() && name[i + 1] == placeholder.letter) found = &placeholder;
    if (!found) {
      out += name[i];
      continue;
    }
    char digits[8];
    std::snprintf(digits, sizeof digits, "%0*u", found->digits, found->value);
    out += digits;
    ++i;
  }
  return out;
}

// With an existing folder "Ke$ha", "Ke$ha/$Y/a.mp4" gives 6, the start of "$Y".
size_t FindTimes(const std::string& path, const std::string& directory) {
  size_t start = 0;
  for (size_t end; (end = path.find('/', start)) != path.npos; start = end + 1) {
    std::error_code ignored;
    const bool mayBeTime = path.find_first_of("$%", start) < end;
    if (mayBeTime && !std::filesystem::exists(std::filesystem::path(directory) / path.substr(0, end), ignored)) break;
  }
  return start;
}

std::string LabelledName(const std::string& name, const std::string& label) {
  const size_t start = name.rfind('/') + 1; // 0 without a directory
  // A dot in a folder's name is no extension: "a.b/rec" has none.
  const size_t dot = name.rfind('.');
  const size_t end = dot != std::string::npos && dot >= start ? dot : name.size();
  const std::string rest = "." + label + name.substr(end);
  // The min keeps the unsigned difference from wrapping when the label alone is too long.
  const size_t most = platform::LongestFileName - std::min(rest.size(), platform::LongestFileName);
  return name.substr(0, start).append(platform::CutBetweenCharacters({&name[start], end - start}, most)) + rest;
}

std::string NumberedName(const std::string& name, uint32_t number) {
  return LabelledName(name, std::to_string(number));
}

} // namespace orva

// Reads INI files, which have "[section]" lines and "key = value" lines, in UTF-8 or, behind a byte-order mark, UTF-16.
// Names are compared without regard to case, a line that starts with ';' is a comment, and of two equal keys the first
// holds.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace orva::platform {

class IniFile {
 public:
  static constexpr size_t MaxBytes = 4 << 20;

  IniFile() = default; // without any key
  explicit IniFile(std::string_view contents);
  // Returns nothing when the file is missing, no regular file or longer than MaxBytes.
  static std::optional<IniFile> Read(const std::string& path);

  // Returns the value without the blanks and the pair of quotes around it. It is empty for a missing key.
  std::string Text(std::string_view section, std::string_view key) const;
  // Returns the decimal number that the value starts with, else 0. A key that is missing or has no value gives
  // `fallback`.
  int64_t Number(std::string_view section, std::string_view key, int64_t fallback) const;

 private:
  std::map<std::string, std::map<std::string, std::string>> sections; // names in upper case
};

} // namespace orva::platform

// Changes and ignores the case of file extensions and protocol words. Only A to Z have a case here: std::toupper would
// follow the host's locale, and in a Turkish one "avi" is not "AVI".
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

namespace orva {

constexpr char ToUpper(char letter) { return letter >= 'a' && letter <= 'z' ? char(letter - 'a' + 'A') : letter; }
constexpr char ToLower(char letter) { return letter >= 'A' && letter <= 'Z' ? char(letter - 'A' + 'a') : letter; }

inline std::string UpperCase(std::string_view text) {
  std::string upper(text);
  std::ranges::transform(upper, upper.begin(), ToUpper);
  return upper;
}

inline std::string LowerCase(std::string_view text) {
  std::string lower(text);
  std::ranges::transform(lower, lower.begin(), ToLower);
  return lower;
}

constexpr bool ContainsIgnoringCase(std::string_view text, std::string_view word) {
  return !std::ranges::search(text, word, {}, ToUpper, ToUpper).empty();
}

} // namespace orva

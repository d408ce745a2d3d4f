// Where a text must not have more than some number of bytes.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace orva::platform {

// Returns the text up to the last character that ends within `most` bytes.
constexpr std::string_view CutBetweenCharacters(std::string_view text, size_t most) {
  size_t end = std::min(text.size(), most);
  while (end && end < text.size() && (uint8_t(text[end]) & 0xC0) == 0x80) --end;
  return text.substr(0, end);
}

// A file's name, without its directory, has at most this many bytes.
inline constexpr size_t LongestFileName = 255;

} // namespace orva::platform

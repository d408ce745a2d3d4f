// Reads and writes binary data as the file formats and protocols have it: in spans or in strings, with big-endian
// numbers.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace orva {

inline std::span<const uint8_t> AsBytes(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}
inline std::string_view AsText(std::span<const uint8_t> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// If there are more bytes than the number holds, the last ones count.
template <class Number = uint32_t>
Number ReadBigEndian(std::span<const uint8_t> bytes) {
  Number number = 0;
  for (const uint8_t byte : bytes) number = number << 8 | byte;
  return number;
}
template <class Number = uint32_t>
Number ReadBigEndian(std::string_view bytes) {
  return ReadBigEndian<Number>(AsBytes(bytes));
}

// Appends the low `count` bytes of the value.
inline void AppendBigEndian(std::string& out, uint64_t value, size_t count) {
  while (count--) out += char(value >> 8 * count);
}
inline std::string BigEndian(uint64_t value, size_t count) {
  std::string bytes;
  AppendBigEndian(bytes, value, count);
  return bytes;
}

} // namespace orva

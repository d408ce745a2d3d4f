// Has the encodings and hashes of text protocols. Binary data travels in strings.
#pragma once

#include <charconv>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace orva::net {

std::string ToBase64(std::string_view bytes);
std::optional<std::string> FromBase64(std::string_view text); // white space is skipped
std::string ToHex(std::string_view bytes);                    // lower case

std::string Md5(std::string_view bytes);    // 16 bytes
std::string Sha1(std::string_view bytes);   // 20 bytes
std::string Sha256(std::string_view bytes); // 32 bytes
std::string RandomBytes(size_t count);      // fit for secrets
// The comparison takes the same time wherever the two differ.
bool SecretsEqual(std::string_view a, std::string_view b);

bool EqualsIgnoringCase(std::string_view a, std::string_view b); // ASCII
std::string_view Trim(std::string_view text);
// Returns the trimmed parts between separators, without the empty ones.
std::vector<std::string_view> Split(std::string_view text, char separator);

// Returns nothing unless all of the text is a number that fits.
template <class Number>
std::optional<Number> ParseNumber(std::string_view text, int base = 10) {
  Number number{};
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return number;
}

} // namespace orva::net

// Converts between the character sets of medical texts.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace orva::medical {

std::string FromLatin1(std::string_view text);
std::string ToLatin1(std::string_view utf8); // '?' for what it lacks

// Converts a text whose character set is not stated, or is stated wrongly: valid UTF-8 stays, all else is read as
// Latin-1.
std::string GuessUtf8(std::string_view text);

// `encoding` is a name that iconv knows. Returns nothing when it doesn't, or when the text is not in that encoding.
std::optional<std::string> ToUtf8(std::string text, const std::string& encoding);

} // namespace orva::medical

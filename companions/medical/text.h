// Converts between the character sets of medical texts.
#pragma once

#include <string>
#include <string_view>

namespace orva::medical {

std::string FromLatin1(std::string_view text);
std::string ToLatin1(std::string_view utf8); // '?' for what it lacks

// Converts a text whose character set is not stated, or is stated wrongly: valid UTF-8 stays, all else is read as
// Latin-1.
std::string GuessUtf8(std::string_view text);

// `encoding` is a name that iconv knows. What is not in that encoding becomes U+FFFD.
std::string ToUtf8(std::string text, const char* encoding);

// Reads the sets that an escape sequence selects: ISO-IR 6, 13, 14, 87 and 159. Control characters end a selection.
std::string FromJapanese(std::string_view text);

} // namespace orva::medical

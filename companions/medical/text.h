// Converts between the character sets of medical texts.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace orva::medical {

// No name has control characters. Where Latin-1 has them, Windows has letters, as in O’Neill and Škoda.
std::string FromLatin1(std::string_view text);
std::string ToLatin1(std::string_view utf8); // '?' for what it lacks

// Converts a text whose character set is not stated, or is stated wrongly: valid UTF-8 stays, all else is read as
// Latin-1.
std::string GuessUtf8(std::string_view text);

// `encoding` is a name that iconv knows. What is not in that encoding becomes U+FFFD.
std::string ToUtf8(std::string text, const char* encoding);

// Leaves out the escape sequences of a text that is in UTF-8 all the same.
std::string WithoutEscapes(std::string_view utf8);

// Leaves out escape sequences, too, and makes other control characters blanks: no value forges a line or spoils a name.
std::string OnOneLine(std::string_view utf8);

// The C library unloads the tables of an encoding that nobody uses any more, and to load them again takes a tenth of a
// millisecond. A text may change its encoding with each letter, and a dataset with each item. So these stay loaded.
void KeepEncodingsLoaded();

// Returns the encoding of the set with this number of ISO-IR, or null: for those of ASCII, kanji and Unicode, too.
const char* EncodingOfRegistered(uint32_t number);

// Reads a text in which escape sequences select sets, as in DICOM and HL7. `first` is the encoding of its start, and
// again after each control character and delimiter. Null stands for an unknown one.
std::string FromIso2022(std::string_view text, const char* first, const std::string& delimiters = "");

} // namespace orva::medical

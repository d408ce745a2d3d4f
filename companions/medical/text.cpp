#include "companions/medical/text.h"

#include "platform/program.h"

#include <iconv.h>

namespace orva::medical {

std::string FromLatin1(std::string_view text) {
  std::u16string wide;
  for (const unsigned char letter : text) wide += letter;
  return platform::Utf8(wide);
}

std::string ToLatin1(std::string_view utf8) {
  std::string text;
  for (const char16_t unit : platform::Utf16(utf8)) {
    const bool isSecondOfPair = unit >= 0xDC00 && unit <= 0xDFFF;
    if (!isSecondOfPair) text += unit <= 0xFF ? char(unit) : '?';
  }
  return text;
}

std::string GuessUtf8(std::string_view text) {
  std::string repaired = platform::Utf8(platform::Utf16(text));
  return repaired == text ? repaired : FromLatin1(text);
}

std::optional<std::string> ToUtf8(std::string text, const std::string& encoding) {
  constexpr size_t MostBytesPerByte = 4;
  std::string utf8(text.size() * MostBytesPerByte, '\0');
  const iconv_t converter = iconv_open("UTF-8", encoding.c_str());
  if (converter == iconv_t(-1)) return std::nullopt;
  char *from = text.data(), *to = utf8.data();
  size_t fromBytes = text.size(), toBytes = utf8.size();
  const bool isConverted = iconv(converter, &from, &fromBytes, &to, &toBytes) != size_t(-1);
  iconv_close(converter);
  if (!isConverted) return std::nullopt;
  utf8.resize(utf8.size() - toBytes);
  return utf8;
}

} // namespace orva::medical

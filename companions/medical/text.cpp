#include "companions/medical/text.h"

#include "platform/program.h"

#include <cerrno>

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

std::string ToUtf8(std::string text, const char* encoding) {
  constexpr std::string_view Replacement = "\uFFFD";
  const iconv_t converter = iconv_open("UTF-8", encoding);
  if (converter == iconv_t(-1)) return GuessUtf8(text);
  std::string utf8;
  char *from = text.data(), buffer[4096];
  for (size_t fromBytes = text.size(); fromBytes;) {
    char* to = buffer;
    size_t toBytes = sizeof buffer;
    const bool isOver = iconv(converter, &from, &fromBytes, &to, &toBytes) != size_t(-1) || errno == E2BIG;
    utf8.append(buffer, sizeof buffer - toBytes);
    if (isOver) continue;
    utf8 += Replacement;
    ++from, --fromBytes;
  }
  iconv_close(converter);
  return utf8;
}

// The C library's iconv has these sets only as parts of EUC-JP.
std::string FromJapanese(std::string_view text) {
  constexpr char Escape = '\x1B', KatakanaPrefix = '\x8E', SupplementPrefix = '\x8F';
  if (text.find(Escape) == text.npos && GuessUtf8(text) == text) return std::string(text); // it is stated wrongly
  enum { Roman, Kanji, Supplement } set = Roman;
  std::string euc;
  while (!text.empty()) {
    size_t taken = 1;
    if (text[0] == Escape) {
      const std::string_view sequence = text.substr(1);
      const bool isSupplement = sequence.starts_with("$(D");
      set = isSupplement ? Supplement : sequence.starts_with("$") ? Kanji : Roman;
      taken = isSupplement ? 4 : 3;
    } else if (text[0] & 0x80) {
      euc += {KatakanaPrefix, text[0]};
    } else if (text[0] <= ' ') {
      euc += text[0];
      set = text[0] == ' ' ? set : Roman;
    } else if (set != Roman && text.size() > 1) {
      if (set == Supplement) euc += SupplementPrefix;
      euc += {char(text[0] | 0x80), char(text[1] | 0x80)};
      taken = 2;
    } else {
      euc += text[0];
    }
    text.remove_prefix(std::min(taken, text.size()));
  }
  return ToUtf8(euc, "EUC-JP");
}

} // namespace orva::medical

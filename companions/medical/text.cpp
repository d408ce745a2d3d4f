/*
 * Turns medical texts into UTF-8, mostly through iconv, and back into Latin-1. FromIso2022 cuts a
 * text into runs at escape sequences, control characters and delimiters, and hands each run to
 * ToUtf8 with the encoding selected at that point. ToUtf8 falls back to GuessUtf8 for Latin-1 and
 * for encodings that iconv doesn't open, and GuessUtf8 falls back to FromLatin1. One table of
 * registered sets serves the lookup by number as well as the one by escape sequence.
 */
#include "companions/medical/text.h"

#include "platform/program.h"

#include <algorithm>
#include <cerrno>
#include <vector>

#include <iconv.h>

namespace orva::medical {
namespace {

constexpr char Latin1[] = "ISO-8859-1";
constexpr char Katakana[] = "CP932"; // which has them in one byte
constexpr char Escape = '\x1B';

// These have the places of Latin-1's control characters.
constexpr uint8_t FirstControl = 0x80;
// The five places without a letter hold their own code, so these bytes survive both directions.
constexpr std::u16string_view OfWindows = u"€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8DŽ\x8F\x90‘’“”•–—˜™š›œ\x9DžŸ";

struct RegisteredSet {
  uint32_t number; // of ISO-IR
  std::string_view escape;
  const char* encoding;
};
// The escapes are stored without their leading Escape byte. None is the beginning of another, so
// the order of the rows doesn't matter. Kanji are absent because FromIso2022 handles them apart.
constexpr RegisteredSet registeredSets[] = {
    {13, ")I", Katakana},      {14, "(J", Katakana},      {58, "$)A", "GB2312"},     {100, "-A", Latin1},
    {101, "-B", "ISO-8859-2"}, {109, "-C", "ISO-8859-3"}, {110, "-D", "ISO-8859-4"}, {126, "-F", "ISO-8859-7"},
    {127, "-G", "ISO-8859-6"}, {138, "-H", "ISO-8859-8"}, {144, "-L", "ISO-8859-5"}, {148, "-M", "ISO-8859-9"},
    {149, "$)C", "EUC-KR"},    {166, "-T", "TIS-620"},    {203, "-b", "ISO-8859-15"}};

// The C library's iconv has the sets of kanji only as parts of EUC-JP.
std::string KanjiInEuc(std::string_view text, std::string_view prefix) {
  constexpr char KatakanaPrefix = '\x8E';
  std::string euc;
  // A byte with the high bit is katakana and gets a prefix: B1 becomes 8E B1. Other bytes go in
  // pairs with their high bits set: 30 21 becomes B0 A1, or 8F B0 A1 with the supplement's prefix.
  // A blank or a lone last byte is copied, so the pair never reads past the end.
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] & 0x80)
      euc += {KatakanaPrefix, text[i]};
    else if (text[i] == ' ' || i + 1 == text.size())
      euc += text[i];
    else
      euc.append(prefix).append({char(text[i] | 0x80), char(text[i + 1] | 0x80)}), ++i;
  }
  return euc;
}

} // namespace

std::string FromLatin1(std::string_view text) {
  std::u16string wide;
  for (const uint8_t letter : text) {
    // Below 0x80 the difference is negative and wraps to a huge size_t, so one comparison excludes
    // both ends: 0x80 gives place 0, the euro sign, while 0x41 and 0xA0 stay as they are.
    const size_t place = size_t(letter - FirstControl);
    wide += place < OfWindows.size() ? OfWindows[place] : letter;
  }
  return platform::Utf8(wide);
}

std::string ToLatin1(std::string_view utf8) {
  std::string text;
  for (const char16_t unit : platform::Utf16(utf8)) {
    // A character beyond 16 bits comes as two units. The first becomes '?' and the second is
    // dropped, which leaves one '?' for each character.
    const bool isSecondOfPair = unit >= 0xDC00 && unit <= 0xDFFF;
    const size_t place = OfWindows.find(unit);
    if (!isSecondOfPair)
      text += place < OfWindows.size() ? char(FirstControl + place) : unit <= 0xFF ? char(unit) : '?';
  }
  return text;
}

std::string GuessUtf8(std::string_view text) {
  std::string repaired = platform::Utf8(platform::Utf16(text));
  return repaired == text ? repaired : FromLatin1(text);
}

std::string ToUtf8(std::string text, const char* encoding) {
  if (encoding == std::string_view(Latin1)) return GuessUtf8(text); // it is many a program's default, whatever it sends
  constexpr std::string_view Replacement = "\uFFFD";
  const iconv_t converter = iconv_open("UTF-8", encoding);
  if (converter == iconv_t(-1)) return GuessUtf8(text);
  std::string utf8;
  char *from = text.data(), buffer[4096];
  for (size_t fromBytes = text.size(); fromBytes;) {
    char* to = buffer;
    size_t toBytes = sizeof buffer;
    // E2BIG only means that the buffer is full, and the next round goes on with an empty one.
    // After any other error, one byte gives way to the replacement, so the loop always advances.
    const bool isOver = iconv(converter, &from, &fromBytes, &to, &toBytes) != size_t(-1) || errno == E2BIG;
    utf8.append(buffer, sizeof buffer - toBytes);
    if (isOver) continue;
    utf8 += Replacement;
    ++from, --fromBytes;
  }
  iconv_close(converter);
  return utf8;
}

std::string WithoutEscapes(std::string_view utf8) {
  std::string text;
  bool isEscape = false;
  for (const char letter : utf8) {
    if (!isEscape && letter != Escape) text += letter;
    // In Escape, "$)C", the '$' and ')' keep the sequence open and 'C' closes it, so the letter
    // after 'C' is the first one kept.
    isEscape = letter == Escape || (isEscape && letter >= ' ' && letter <= '/'); // any other letter is the last
  }
  return text;
}

std::string OnOneLine(std::string_view utf8) {
  std::string text = WithoutEscapes(utf8);
  // Without the cast, the bytes of multibyte letters would be negative where char is signed, and
  // would become blanks.
  std::ranges::replace_if(
      text, [](char letter) { return uint8_t(letter) < ' '; }, ' ');
  return text;
}

void KeepEncodingsLoaded() {
  // The static is initialized once, even if several threads come at the same time, and its
  // converters are never closed.
  [[gnu::used]] static const auto* const kept = [] {
    auto* const converters = new std::vector<iconv_t>;
    for (const RegisteredSet& set : registeredSets) converters->push_back(iconv_open("UTF-8", set.encoding));
    for (const char* other : {"EUC-JP", "GB18030"}) converters->push_back(iconv_open("UTF-8", other));
    return converters;
  }();
}

const char* EncodingOfRegistered(uint32_t number) {
  const auto* const found = std::ranges::find(registeredSets, number, &RegisteredSet::number);
  return found == std::end(registeredSets) ? nullptr : found->encoding;
}

std::string FromIso2022(std::string_view text, const char* first, const std::string& delimiters) {
  constexpr std::string_view SupplementEscape = "$(D", SupplementPrefix = "\x8F";
  constexpr size_t OtherEscapeLength = 2;
  KeepEncodingsLoaded();
  const char* const start = first ? first : Katakana;
  // Without escapes, an unknown start means that the guess is final. If CP932 was stated, the
  // guess counts only when it leaves the text unchanged, that is, when the text is UTF-8 already.
  if (text.find(Escape) == text.npos && start == std::string_view(Katakana))
    if (std::string guess = GuessUtf8(text); !first || guess == text) return guess; // the sets are often stated wrongly
  const char* encoding = start;
  const std::string ends = delimiters + "\t\n\f\r" + Escape;
  bool isKanji = false, isSupplement = false;
  std::string utf8;
  while (!text.empty()) {
    size_t taken = 1;
    if (text[0] == Escape) {
      const std::string_view sequence = text.substr(1);
      const auto* const set = std::ranges::find_if(
          registeredSets, [&](const RegisteredSet& row) { return sequence.starts_with(row.escape); });
      if (set != std::end(registeredSets)) {
        encoding = set->encoding;
        isKanji = false;
        taken += set->escape.size();
      } else {
        // Any other sequence with '$' begins kanji: "$B" takes 3 bytes with its Escape, "$(D"
        // takes 4. One without it, such as "(B", ends kanji and leaves `encoding` as it was.
        isKanji = sequence.starts_with('$');
        isSupplement = sequence.starts_with(SupplementEscape);
        taken += isSupplement ? SupplementEscape.size() : OtherEscapeLength;
      }
    } else if (isKanji && uint8_t(text[0]) >= ' ') {
      // A byte of a kanji pair can equal a delimiter, so only a control character, Escape
      // included, ends this run.
      taken = size_t(std::ranges::find_if(text, [](char letter) { return uint8_t(letter) < ' '; }) - text.begin());
      utf8 += ToUtf8(KanjiInEuc(text.substr(0, taken), isSupplement ? SupplementPrefix : ""), "EUC-JP");
    } else if (ends.find(text[0]) != ends.npos) {
      utf8 += text[0];
      encoding = start;
      isKanji = false;
    } else {
      taken = std::min(text.find_first_of(ends), text.size());
      utf8 += ToUtf8(std::string(text.substr(0, taken)), encoding);
    }
    // A sequence cut off by the end of the text may claim more bytes than are left, and
    // remove_prefix must not get more than the size.
    text.remove_prefix(std::min(taken, text.size()));
  }
  return utf8;
}

} // namespace orva::medical

#include "platform/ini_file.h"

#include "platform/program.h"
#include "platform/whole_file.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace orva::platform {
namespace {

constexpr std::string_view Utf8Mark = "\xEF\xBB\xBF", Utf16Mark = "\xFF\xFE";

std::string AsUtf8(std::string_view contents) {
  if (contents.starts_with(Utf8Mark)) contents.remove_prefix(Utf8Mark.size());
  if (!contents.starts_with(Utf16Mark)) return std::string(contents);
  contents.remove_prefix(Utf16Mark.size());
  std::u16string wide(contents.size() / sizeof(char16_t), 0);
  std::memcpy(wide.data(), contents.data(), wide.size() * sizeof(char16_t));
  return Utf8(wide);
}

std::string_view Trim(std::string_view text) {
  constexpr char Blanks[] = " \t\r";
  const size_t first = text.find_first_not_of(Blanks);
  return first == text.npos ? std::string_view() : text.substr(first, text.find_last_not_of(Blanks) - first + 1);
}

std::string_view Unquote(std::string_view text) {
  const bool isQuoted = text.size() >= 2 && text.front() == text.back() && (text[0] == '"' || text[0] == '\'');
  return isQuoted ? text.substr(1, text.size() - 2) : text;
}

std::string Name(std::string_view text) {
  std::string name(Trim(text));
  for (char& letter : name)
    if (letter >= 'a' && letter <= 'z') letter -= 'a' - 'A';
  return name;
}

} // namespace

IniFile::IniFile(std::string_view contents) {
  const std::string text = AsUtf8(contents);
  auto* section = &sections[""];
  for (size_t start = 0, end; start < text.size(); start = end + 1) {
    end = std::min(text.find('\n', start), text.size());
    const std::string_view line = Trim(std::string_view(text).substr(start, end - start));
    if (line.starts_with(';')) continue;
    if (line.starts_with('['))
      section = &sections[Name(line.substr(1, line.find(']') - 1))];
    else if (const size_t equals = line.find('='); equals != line.npos)
      section->emplace(Name(line.substr(0, equals)), Unquote(Trim(line.substr(equals + 1))));
  }
}

std::optional<IniFile> IniFile::Read(const std::string& path) {
  std::string contents;
  if (ReadWholeFile(path, MaxBytes, &contents) != FileRead::Done) return std::nullopt;
  return IniFile(contents);
}

std::string IniFile::Text(std::string_view section, std::string_view key) const {
  const auto keys = sections.find(Name(section));
  if (keys == sections.end()) return {};
  const auto value = keys->second.find(Name(key));
  return value == keys->second.end() ? std::string() : value->second;
}

int64_t IniFile::Number(std::string_view section, std::string_view key, int64_t fallback) const {
  const std::string text = Text(section, key);
  return text.empty() ? fallback : std::strtoll(text.c_str(), nullptr, 10);
}

} // namespace orva::platform

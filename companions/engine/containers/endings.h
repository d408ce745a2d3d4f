// The container of a record file follows from the end of its name. Free of libav, so that the library can ask too.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

namespace orva {

enum class Container : uint32_t { Avi, Mp4, Flv, Ts, Asf, Jux, Wmv, Wma, Wav, M3u8, Mp3, Mov, Dcm };

struct FileEnding {
  std::string_view text;
  Container container;
};

// The first row that fits counts.
inline constexpr FileEnding fileEndings[] = {
    {"AVI", Container::Avi}, {"FMP4", Container::Mp4},  {"MP4", Container::Mp4}, {"FLV", Container::Flv},
    {"TS", Container::Ts},   {"TS_W", Container::Ts},   {"TS+", Container::Ts},  {"ASF", Container::Asf},
    {"JUX", Container::Jux}, {"WMV", Container::Wmv},   {"WMA", Container::Wma}, {"WAV", Container::Wav},
    {"MP3", Container::Mp3}, {"M3U8", Container::M3u8}, {"MOV", Container::Mov}, {"DCM", Container::Dcm},
};

// In any case, no dot needed, at least one character in front. Null: the name has none, and the file is an AVI.
constexpr const FileEnding* FindEnding(std::string_view name) {
  const auto upper = [](char letter) { return letter >= 'a' && letter <= 'z' ? char(letter - 'a' + 'A') : letter; };
  for (const FileEnding& ending : fileEndings) {
    const size_t length = ending.text.size();
    if (name.size() > length && std::ranges::equal(name.substr(name.size() - length), ending.text, {}, upper))
      return &ending;
  }
  return nullptr;
}

// ".TS" and the like: with a callback such a name asks for the muxed stream without a file.
constexpr bool IsBareEnding(std::string_view name) {
  const FileEnding* ending = FindEnding(name);
  return ending && name[0] == '.' && name.size() == 1 + ending->text.size();
}

} // namespace orva

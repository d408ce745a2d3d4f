// The container of a recording follows from the end of its name. Free of libav, so that the library can ask too.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

namespace orva {

enum class Container : uint32_t { Avi, Mp4, Flv, Ts, Asf, Jux, Wmv, Wma, Wav, M3u8, Mp3, Mov, Dcm };

struct FileExtension {
  std::string_view text;
  Container container;
};

// The first row that fits counts.
inline constexpr FileExtension fileExtensions[] = {
    {"AVI", Container::Avi}, {"FMP4", Container::Mp4},  {"MP4", Container::Mp4}, {"FLV", Container::Flv},
    {"TS", Container::Ts},   {"TS_W", Container::Ts},   {"TS+", Container::Ts},  {"ASF", Container::Asf},
    {"JUX", Container::Jux}, {"WMV", Container::Wmv},   {"WMA", Container::Wma}, {"WAV", Container::Wav},
    {"MP3", Container::Mp3}, {"M3U8", Container::M3u8}, {"MOV", Container::Mov}, {"DCM", Container::Dcm},
};

// In any case, no dot needed, at least one character in front. Null: the name has none, and the file is an AVI.
constexpr const FileExtension* FindExtension(std::string_view name) {
  const auto upper = [](char letter) { return letter >= 'a' && letter <= 'z' ? char(letter - 'a' + 'A') : letter; };
  for (const FileExtension& extension : fileExtensions) {
    const size_t length = extension.text.size();
    if (name.size() > length && std::ranges::equal(name.substr(name.size() - length), extension.text, {}, upper))
      return &extension;
  }
  return nullptr;
}

// ".TS" and the like: with a callback such a name asks for the muxed stream without a file.
constexpr bool IsBareExtension(std::string_view name) {
  const FileExtension* extension = FindExtension(name);
  return extension && name[0] == '.' && name.size() == 1 + extension->text.size();
}

} // namespace orva

// OriginTags say what a recording is: its title, when, where and by whom it was made, and what is spoken in it. Its
// copies keep them all: photo libraries sort by the date and the place.
#pragma once

#include <cstdint>
#include <map>
#include <string>

namespace orva {

struct OriginTags {
  std::map<std::string, std::string> texts;       // by libavformat's names, in lower case
  std::map<uint32_t, std::string> languages = {}; // of the audio streams
};

} // namespace orva

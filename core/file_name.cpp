/*
 * Finds the container from the ending of a file name, fills time placeholders into names and puts
 * numbers in front of endings; the functions keep no state between calls and work on their
 * arguments and constant tables alone.
 */
#include "core/file_name.h"

#include <cstdio>
#include <strings.h>

namespace orva {
namespace {

struct Ending {
  std::string_view text;
  Container container;
};
constexpr Ending endings[] = {
    {"AVI", Container::Avi},   {"MP4", Container::Mp4}, {"FLV", Container::Flv}, {"TS", Container::Ts},
    {"TS_W", Container::Ts},   {"TS+", Container::Ts},  {"ASF", Container::Asf}, {"JUX", Container::Jux},
    {"WMV", Container::Wmv},   {"WMA", Container::Wma}, {"WAV", Container::Wav}, {"MP3", Container::Mp3},
    {"M3U8", Container::M3u8}, {"MOV", Container::Mov}, {"DCM", Container::Dcm},
};

// Upper and lower case are the same here, and something must stand before the ending: "a.ts"
// matches TS, "TS" alone does not.
bool EndsWith(std::string_view name, std::string_view ending) {
  return name.size() > ending.size() &&
         strncasecmp(name.data() + name.size() - ending.size(), ending.data(), ending.size()) == 0;
}

} // namespace

bool FindContainer(std::string_view name, Container* container) {
  for (const Ending& ending : endings) {
    if (!EndsWith(name, ending.text)) continue;
    *container = ending.container;
    return true;
  }
  *container = Container::Avi;
  return false;
}

// With the mark '$', "cap$h$m.ts" at 9:05 gives "cap0905.ts". Letters are case-sensitive, M for
// the month and m for the minute. A mark in front of anything else, or at the end, is copied
// unchanged.
std::string ExpandTime(std::string_view name, char mark, const platform::LocalTime& time) {
  struct Placeholder {
    char letter;
    int digits;
    uint16_t value;
  };
  const Placeholder placeholders[] = {{'Y', 4, time.year},       {'M', 2, time.month},  {'D', 2, time.day},
                                      {'h', 2, time.hour},       {'m', 2, time.minute}, {'s', 2, time.second},
                                      {'i', 3, time.millisecond}};
  std::string out;
  for (size_t i = 0; i < name.size(); ++i) {
    const Placeholder* found = nullptr;
    for (const Placeholder& placeholder : placeholders)
      if (name[i] == mark && i + 1 < name.size() && name[i + 1] == placeholder.letter) found = &placeholder;
    if (!found) {
      out += name[i];
      continue;
    }
    char digits[8];
    std::snprintf(digits, sizeof digits, "%0*u", found->digits, found->value);
    out += digits;
    ++i;
  }
  return out;
}

std::string NumberedName(const std::string& name, uint32_t number) {
  const size_t slash = name.rfind('/');
  const size_t dot = name.rfind('.');
  // A dot before the last slash belongs to a folder, not to an ending: "a.b/cap.ts" with number 2
  // gives "a.b/cap.2.ts".
  const bool hasDot = dot != std::string::npos && (slash == std::string::npos || dot > slash);
  const size_t place = hasDot ? dot : slash == std::string::npos ? 0 : slash + 1;
  return name.substr(0, place) + "." + std::to_string(number) + name.substr(place);
}

} // namespace orva

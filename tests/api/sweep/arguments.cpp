/*
 * Chooses the values that the sweep passes for each parameter of an exported function.
 * ArgumentsFor goes by the parameter's type and then by its name; numbers begin with an ordinary
 * value and go on to extremes. An Argument holds a text or a block of memory only as a raw word,
 * so the data itself is kept here in static containers whose elements do not move. ResetMemory has
 * to run after ArgumentsFor and before a call, as a new block is all zeros until it writes the
 * first word.
 */
#include "include/orva.h"
#include "tests/api/sweep/sweep.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <memory>
#include <set>

namespace orva::test {
namespace {

constexpr uint32_t Side = 64, BlockBytes = 1 << 20;
using Words = std::initializer_list<const char*>;

// `words` must be in lower case, as only the name is converted: "bufferLength" ends with "length".
bool EndsWithAny(std::string name, Words words) {
  for (char& letter : name) letter = char(std::tolower(letter));
  return std::ranges::any_of(words, [&](const char* word) { return name.ends_with(word); });
}

// ---- Numbers

uint32_t OrdinaryNumber(const std::string& name) {
  // The first matching ending wins, so longer endings stand before the shorter ones they contain:
  // "borderWidth" gets 1, but would get 64 if "width" came first. The length of 64 * 64 * 4 =
  // 16384 bytes fits a picture of four bytes per pixel and stays within a block.
  static const std::pair<const char*, uint32_t> byName[] = {{"borderwidth", 1},
                                                            {"outlinewidth", 1},
                                                            {"width", Side},
                                                            {"height", Side},
                                                            {"colorspace", ORVA_COLOR_YUY2},
                                                            {"length", Side * Side * 4},
                                                            {"fontsize", 12},
                                                            {"size", 16},
                                                            {"channels", 2},
                                                            {"databits", 8},
                                                            {"bits", 16},
                                                            {"samplerate", 48000},
                                                            {"baudrate", 9600},
                                                            {"bitrate", 500000},
                                                            {"quality", 80},
                                                            {"gop", 25},
                                                            {"transport", 0},
                                                            {"port", 20000},
                                                            {"count", 2},
                                                            {"sessions", 1},
                                                            {"transparency", 255},
                                                            {"alpha", 255},
                                                            {"numerator", 1},
                                                            {"denominator", 1},
                                                            {"flags", ORVA_RECORD_FILE | ORVA_RECORD_ENCODE},
                                                            {"driveletter", 'e'},
                                                            {"pitch", Side * 4},
                                                            {"portnumber", 1},
                                                            {"sourcechannel", 1}};
  for (const auto& [ending, value] : byName)
    if (EndsWithAny(name, {ending})) return value;
  return 0;
}

std::vector<Argument> Numbers(const Export& function, const std::string& name) {
  std::vector<uint32_t> values = {OrdinaryNumber(name), 0, 1};
  // This pop_back and the next one drop the 1 at the end of the list, so they must come before the
  // extremes are added.
  if (EndsWithAny(name, {"samplerate"})) values.pop_back(); // 1 Hz is resampled to a gigabyte
  if (name == "channel" || name == "record")
    values.pop_back(); // a second recording would wait for the first one's file
  // A number that measures memory gets no extremes, since a callee that believes it would run past
  // the 1048576 bytes of a block. fontSize has such an ending but measures no memory.
  const bool measuresMemory = EndsWithAny(name, {"length", "size", "count", "stride", "pitch"}) ||
                              (name == "index" && function.Has("ENUMERATION_ITEM"));
  if (EndsWithAny(name, {"milliseconds", "timeoutms"}))
    values = {1}; // 0 may mean "for ever"
  else if (!measuresMemory || name == "fontSize")
    for (const uint32_t extreme : {999u, uint32_t(INT32_MAX), 0x80000000, UINT32_MAX}) values.push_back(extreme);
  std::vector<Argument> arguments;
  // The ordinary value comes first and is not repeated: "width" gives 64, 0, 1 and the four
  // extremes, "borderWidth" gives 1, 0 and the extremes.
  for (size_t i = 0; i < values.size(); ++i)
    if (i == 0 || values[i] != values[0]) arguments.push_back({.word = values[i], .shown = std::to_string(values[i])});
  return arguments;
}

std::vector<Argument> Reals(const std::string& name) {
  std::vector<Argument> arguments;
  const double ordinary = EndsWithAny(name, {"rate"}) ? 25 : EndsWithAny(name, {"stop", "speed"}) ? 1 : 0;
  for (const double value : {ordinary, 0.0, -1.0, 1e18, -double(INFINITY), double(NAN)})
    arguments.push_back({.real = value, .shown = std::to_string(value)});
  return arguments;
}

// ---- Texts

const char* OrdinaryFile(const Export& function) {
  if (function.Has("SNAPSHOT")) return function.Has("BMP") ? "new.bmp" : "new.jpg";
  if (function.name == "ORVA_CREATE") return "GU3925 PCI";
  if (function.Has("CREATE_ANIMATION")) return "clip.ini";
  if (function.Has("PICTURE")) return "image.bmp";
  return function.Has("OPEN_") || function.Has("CREATE_FILE") ? "source.mp4" : "new.mp4";
}

std::vector<std::string> TextsFor(const Export& function, const std::string& name) {
  if (function.Has("UPLOAD_FILE_TO") && name == "fileName")
    return {"absent/a.mp4", ""};                                           // a real one is retried for minutes
  if (name == "key") return {"", Secret, std::string(5000, 'k') + Secret}; // each encrypted file takes half a second
  if (EndsWithAny(name, {"key", "password", "passphrase", "token"}))
    return {std::string("open-sixteen-") + Secret, "", std::string(5000, 'k') + Secret};
  const char* const ordinary = EndsWithAny(name, {"host", "address", "registrar"}) ? "127.0.0.1"
                               : EndsWithAny(name, {"url"})                        ? "rtmp://127.0.0.1:9/live/a"
                               : EndsWithAny(name, {"adapter", "server"})          ? ""
                               : name.starts_with("second")                        ? "second.mp4"
                                                                                   : OrdinaryFile(function);
  // The last two are a format string with a byte that is not valid UTF-8, which upsets a callee
  // that uses the text as a format, and a name longer than the 4096 bytes Linux allows for a path.
  return {ordinary,       "",
          "source.mp4",   "source.bmp",
          "source.xyz",   "image.bmp",
          "image.dcm",    "absent/a.mp4",
          "absent/a.bmp", "absent/a.jpg",
          "%s%n\xFF",     std::string(5000, 'a')};
}

template <class Text>
std::vector<Argument> Texts(const Export& function, const std::string& name) {
  // Nodes of a set never move, so the pointers stay valid until the program ends, and equal texts
  // share one copy. Each Text type has a set of its own; for char16_t the bytes are widened one by
  // one.
  static std::set<Text> kept;
  std::vector<Argument> arguments;
  for (const std::string& text : TextsFor(function, name))
    arguments.push_back({.word = uintptr_t(kept.emplace(text.begin(), text.end()).first->c_str()),
                         .shown = '"' + text.substr(0, 30) + '"'});
  arguments.push_back({.shown = "null"});
  return arguments;
}

// ---- Memory: a block for each position and first word

std::map<std::pair<size_t, uint32_t>, std::vector<uint8_t>> blocks;

// Two pointer parameters of one call differ in position, so they never share a block. Resizing
// again to the same size moves nothing, so earlier pointers stay valid.
Argument Block(size_t position, uint32_t firstWord) {
  std::vector<uint8_t>& block = blocks[{position, firstWord}];
  block.resize(BlockBytes);
  return {.word = uintptr_t(block.data()), .shown = "&" + std::to_string(firstWord)};
}

} // namespace

std::vector<Argument> ArgumentsFor(const Export& function, size_t position) {
  const auto& [name, type] = function.parameters[position];
  const Argument null = {.shown = "null"};
  switch (type) {
    case Type::Integer:
      return Numbers(function, name);
    case Type::Real:
      return Reals(name);
    case Type::Text:
      return Texts<std::string>(function, name);
    case Type::WideText:
      return Texts<std::u16string>(function, name);
    case Type::Callback:
      return {null};
    default:
      // A callee may read such a memory as the room it has been given: once the true 1048576 bytes
      // and once 1, for the case of too little room.
      if (EndsWithAny(name, {"size", "length"})) return {Block(position, BlockBytes), Block(position, 1), null};
      return {Block(position, 0), null};
  }
}

void ResetMemory() {
  for (auto& [key, block] : blocks) {
    // Only the first 256 bytes are cleared; beyond them a block keeps what earlier calls have
    // written. The copy then puts the 4 bytes of the first word over the zeros, so that on a
    // little-endian machine a 1 also reads as 1 in 64 bits.
    std::fill_n(block.begin(), 256, 0);
    std::memcpy(block.data(), &key.second, sizeof key.second);
  }
}

} // namespace orva::test

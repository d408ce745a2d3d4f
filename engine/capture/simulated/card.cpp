/*
 * Turns the entries of ORVA_SIMULATED_DEVICES into capture devices whose signal, parts and
 * properties follow small scripts. A card applies its script when it is made, keeps the commands
 * for later in a timeline, and takes more from a host through SetProperty. No thread runs the
 * timeline: calls such as Now, CountFrame and GetProperty begin with LockAndCatchUp, which applies
 * what is due and holds the lock while they answer. Values that were not stored are worked out
 * from the current signal.
 */
#include "engine/capture/simulated/card.h"

#include "companions/log.h"
#include "engine/capture/capture.h"

#include <cstdlib>
#include <cstring>
#include <fstream>
#include <sstream>

namespace orva::simulated {
namespace {

constexpr uint32_t SixtyHertzStandards = 0xA07, Ntsc = 0x1, Pal = 0x10;

namespace property {
constexpr uint32_t Identity = 0, LinkSpeed = 11, Description = 20, Rate = 208, Size = 210, IsInterlaced = 223;
constexpr uint32_t HasAncillaryLines = 236, AncillaryLines = 237, InputsWithSignal = 239, IsRateFractional = 241;
constexpr uint32_t SampleRate = 253, IsUltraHigh = 504, PreviewQueue = 733;
constexpr uint32_t Command = 60000, FramesSent = 60001, FramesLost = 60002;
} // namespace property

// ---- Reading scripts

WantedDevice ReadEntry(const std::string& entry) {
  // "CAMERA:Front=signal off" gives a camera named "Front" with the script "signal off". The colon
  // is sought only before the equals sign, so scripts may contain colons. A card keeps its whole
  // name, colon included.
  const size_t equals = entry.find('=');
  const std::string name = entry.substr(0, equals), script = equals == entry.npos ? "" : entry.substr(equals + 1);
  const size_t colon = name.find(':');
  const std::string kind = name.substr(0, colon), own = colon == name.npos ? "" : name.substr(colon + 1);
  if (kind == "CAMERA") return {Kind::Camera, own.empty() ? capture_device::AnyCamera : own, script};
  if (kind == "SOUNDCARD") return {Kind::SoundCard, own.empty() ? capture_device::AnySoundCard : own, script};
  return {Kind::Card, name, script};
}

std::string NextWord(std::istream& words) {
  std::string word;
  words >> word;
  return word;
}

bool ReadNumber(const std::string& word, uint32_t* value) {
  char* end;
  // Base 0 takes "0x10" as 16 and "010" as 8. The whole word must be a number; an empty word needs
  // its own test, because strtoul then stops at the final zero as well.
  const uint32_t number = uint32_t(std::strtoul(word.c_str(), &end, 0));
  if (word.empty() || *end) return false;
  *value = number;
  return true;
}

bool ReadSwitch(std::istream& words, const char* on, const char* off, bool* value) {
  const std::string word = NextWord(words);
  if (word != on && word != off) return false;
  *value = word == on;
  return true;
}

bool ReadFormat(std::istream& words, Signal* signal) {
  FrameFormat format = {color::Yv12};
  char scan = 'p';
  // "1920x1080i" sets all three. Without a letter two are read and the scan stays progressive.
  if (std::sscanf(NextWord(words).c_str(), "%5ux%5u%c", &format.width, &format.height, &scan) < 2) return false;
  if (!(words >> format.frameRate) || !IsCaptureFormat(format)) return false;
  // The signal is changed only after everything was read and checked, so a refused format leaves
  // the old one.
  signal->width = format.width;
  signal->height = format.height;
  signal->rate = format.frameRate;
  signal->isInterlaced = scan == 'i';
  return true;
}

bool ApplyToSignal(const std::string& command, std::istream& words, Signal* signal) {
  if (command == "format") return ReadFormat(words, signal);
  if (command == "signal") return ReadSwitch(words, "on", "off", &signal->isOn);
  if (command == "standard") return ReadNumber(NextWord(words), &signal->standard);
  if (command != "audio") return false;
  const std::string rate = NextWord(words);
  return ReadNumber(rate == "off" ? "0" : rate, &signal->sampleRate);
}

std::string ReadScriptFile(const std::string& path) {
  std::ifstream file(path);
  if (!file) CompanionLog("SimulatedCard( %s ) FAIL!! NO SUCH FILE", path.c_str());
  std::string commands;
  // Each line ends up as a command or several, since commas separate them. Lines with only a
  // remark become empty commands, which Apply accepts.
  for (std::string line; std::getline(file, line);) commands += line.substr(0, line.find('#')) + ',';
  return commands;
}

} // namespace

std::vector<WantedDevice> WantedDevices() {
  std::vector<WantedDevice> devices;
  const char* list = std::getenv("ORVA_SIMULATED_DEVICES");
  std::istringstream entries(list ? list : "");
  for (std::string entry; std::getline(entries, entry, ';');)
    if (!entry.empty()) devices.push_back(ReadEntry(entry));
  return devices;
}

// Equal kind, name and index share one card while somebody holds it. The map has only weak
// pointers, so after the last holder lets go the next call makes a new card, whose script starts
// again.
std::shared_ptr<Card> Card::Find(Kind kind, std::string_view name, uint32_t index) {
  struct OpenCards {
    std::mutex lock; // guards the map
    std::map<std::tuple<Kind, std::string, uint32_t>, std::weak_ptr<Card>> cards;
  };
  static OpenCards& open = *new OpenCards; // hosts open devices during static destruction too
  for (const WantedDevice& device : WantedDevices()) {
    if (device.kind != kind || device.name != name) continue;
    std::lock_guard guard(open.lock);
    std::weak_ptr<Card>& known = open.cards[{kind, device.name, index}];
    std::shared_ptr<Card> card = known.lock();
    if (!card) known = card = std::make_shared<Card>(device);
    return card;
  }
  return nullptr;
}

Card::Card(const WantedDevice& device) : standard(Ntsc) {
  properties[Video].Set(property::Description, device.name.c_str(), uint32_t(device.name.size() + 1));
  // A script that begins with a slash is the path of a file with the commands. No lock is needed
  // yet, as nobody else has the card.
  ApplyAll(device.script.starts_with('/') ? ReadScriptFile(device.script) : device.script);
}

// A command that can't be read is logged and the rest still run. Except in the constructor, the
// caller holds the lock.
bool Card::ApplyAll(std::string_view commands) {
  bool areAllRead = true;
  std::istringstream list{std::string(commands)};
  for (std::string command; std::getline(list, command, ',');) {
    std::istringstream words(command);
    if (Apply(words)) continue;
    CompanionLog("SimulatedCard( %s ) FAIL!! NO SUCH COMMAND", command.c_str());
    areAllRead = false;
  }
  return areAllRead;
}

bool Card::Apply(std::istream& words) {
  const std::string command = NextWord(words);
  uint32_t number, value;
  if (command == "at") {
    double time;
    std::string later;
    if (!(words >> time) || !std::getline(words, later)) return false;
    // "at 5 signal off" keeps " signal off" for second 5. The text is not checked before it is
    // due.
    timeline.emplace(time, later);
    return true;
  }
  // The first mention of an input copies the card's signal for it. Later changes of the card's
  // signal no longer reach that input.
  if (command == "input")
    return ReadNumber(NextWord(words), &number) &&
           ApplyToSignal(NextWord(words), words, &inputSignals.try_emplace(number, signal).first->second);
  if (command == "property") {
    if (!ReadNumber(NextWord(words), &number) || !ReadNumber(NextWord(words), &value)) return false;
    // Stored in all parts, where GetProperty prefers it to a worked out value.
    for (PropertyStore& store : properties) store.SetNumber(number, value);
    return true;
  }
  return command.empty() || ApplyToCard(command, words) || ApplyToSignal(command, words, &signal);
}

bool Card::ApplyToCard(const std::string& command, std::istream& words) {
  if (command == "parts") return ReadParts(words);
  if (command == "fields") return ReadSwitch(words, "stacked", "woven", &hasStackedFields);
  if (command == "card") return ReadSwitch(words, "in", "out", &isIn);
  if (command == "speed") return ReadSwitch(words, "max", "real", &isAtFullSpeed);
  if (command != "pictures") return false;
  const std::string word = NextWord(words);
  uint32_t count = 0;
  if (word != "all" && !ReadNumber(word, &count)) return false;
  // Without a number there is no limit; 0 ends the pictures at once.
  framesLeft = word == "all" ? std::nullopt : std::optional(count);
  return true;
}

bool Card::ReadParts(std::istream& words) {
  // Starts over with video alone, so "parts sound" removes an encoder named earlier, and "parts
  // none" leaves just video.
  parts = {Video};
  for (std::string word; words >> word;) {
    if (word != "sound" && word != "encoder" && word != "none") return false;
    if (word != "none") parts.insert(word == "sound" ? Audio : Encoder);
  }
  return true;
}

std::unique_lock<std::mutex> Card::LockAndCatchUp() {
  std::unique_lock guard(lock);
  // Each entry is taken out before it runs, because its commands may add to the timeline. What
  // they add is run here too if it is already due.
  while (!timeline.empty() && timeline.begin()->first <= sinceOpened.Now())
    ApplyAll(timeline.extract(timeline.begin()).mapped());
  return guard;
}

// ---- The signal

Signal Card::SignalAt(uint32_t input) const {
  // An input without a signal of its own shows that of the card. The caller holds the lock.
  const auto own = inputSignals.find(input);
  Signal there = own == inputSignals.end() ? signal : own->second;
  there.isOn = there.isOn && isIn;
  return there;
}

Signal Card::LockedSignal() const {
  Signal now = SignalAt(inputs[Video]);
  // A signal with a standard is seen only if the card is set to the same group. With Pal, 0x10 &
  // 0xA07 is 0, but with Ntsc, 0x1 & 0xA07 is 1, so a card set to Ntsc sees no Pal signal.
  if (now.standard && bool(now.standard & SixtyHertzStandards) != bool(standard & SixtyHertzStandards))
    now.isOn = false;
  return now;
}

Card::State Card::Now() {
  const auto guard = LockAndCatchUp();
  const PropertyStore& store = properties[Video];
  const uint32_t lines = store.Number(property::HasAncillaryLines) ? store.Number(property::AncillaryLines) : 0;
  return {LockedSignal(), hasStackedFields, isAtFullSpeed, lines, controls};
}

bool Card::Has(Part part) {
  const auto guard = LockAndCatchUp();
  return isIn && parts.contains(part);
}

uint32_t Card::Input(Part part) {
  const auto guard = LockAndCatchUp();
  return inputs[part];
}

bool Card::SelectInput(Part part, uint32_t input) {
  const auto guard = LockAndCatchUp();
  if (isIn) inputs[part] = input;
  return isIn;
}

uint32_t Card::Standard() {
  const auto guard = LockAndCatchUp();
  return standard;
}

void Card::SetStandard(uint32_t mask) {
  const auto guard = LockAndCatchUp();
  standard = mask;
}

uint32_t Card::DetectStandard() {
  const auto guard = LockAndCatchUp();
  // Not LockedSignal, which hides a signal of the other group, the very one that has to be
  // detected.
  const Signal now = SignalAt(inputs[Video]);
  if (!now.isOn) return 0;
  // Without a named standard the rate decides: 25 and 50 are multiples of 25 and give Pal, while
  // 59.94 is rounded to 60 and gives Ntsc. The result is also set as the card's standard.
  return standard = now.standard ? now.standard : std::lround(now.rate) % 25 == 0 ? Pal : Ntsc;
}

bool Card::SetControl(uint32_t property, uint32_t value) {
  const auto guard = LockAndCatchUp();
  return isIn && controls.Set(property, value);
}

bool Card::CountFrame(uint64_t lostBefore) {
  const auto guard = LockAndCatchUp();
  // An optional without a value does not equal 0, so unlimited pictures pass. A refused frame
  // changes no counter.
  if (framesLeft == 0u) return false;
  if (framesLeft) --*framesLeft;
  ++framesSent;
  framesLost += lostBefore;
  return true;
}

// ---- Properties

std::optional<uint32_t> Card::WorkOut(uint32_t id) const {
  constexpr uint32_t FastLink = 4, UsualQueue = 2, FullHeight = 1080;
  const Signal now = LockedSignal();
  const uint32_t rate = uint32_t(std::lround(now.rate));
  switch (id) {
    case property::Identity:
      return 0;
    case property::LinkSpeed:
      return FastLink;
    case property::PreviewQueue:
      return UsualQueue;
    case property::Rate:
      return now.isOn ? rate : 0;
    case property::IsRateFractional:
      // For 59.94 the rounded rate is 60, and 60 / 1.001 is nearer than 60, so this is 1. For 60
      // it is 0.
      return std::abs(now.rate - rate / 1.001) < std::abs(now.rate - rate);
    case property::Size:
      // Interlaced signals report the height of one field: 540 for 1080 lines.
      return now.isOn ? now.width << 16 | (now.isInterlaced ? now.height / 2 : now.height) : 0;
    case property::IsInterlaced:
      return now.isInterlaced;
    case property::IsUltraHigh:
      return now.height > FullHeight;
    case property::SampleRate:
      return now.isOn ? now.sampleRate : 0;
    case property::InputsWithSignal:
      // Inputs 0, 1 and 3 have the bits 0, 1 and 2, so signals at 0 and 3 give 5.
      return SignalAt(0).isOn | SignalAt(1).isOn << 1 | SignalAt(3).isOn << 2;
    case property::FramesSent:
      return uint32_t(framesSent);
    case property::FramesLost:
      return uint32_t(framesLost);
  }
  return std::nullopt;
}

bool Card::GetProperty(Part part, uint32_t id, void* buffer, uint32_t bytes) {
  const auto guard = LockAndCatchUp();
  if (!isIn || !buffer) return false;
  // A stored value comes first, so a script or host can replace what WorkOut would say.
  if (properties[part].Get(id, buffer, bytes)) return true;
  const std::optional<uint32_t> value = WorkOut(id);
  if (!value || bytes < sizeof *value) return false;
  std::memcpy(buffer, &*value, sizeof *value);
  return true;
}

bool Card::SetProperty(Part part, uint32_t id, const void* buffer, uint32_t bytes) {
  const auto guard = LockAndCatchUp();
  // Commands are taken even while the card is out, or "card in" could not bring it back.
  if (id != property::Command || !buffer) return isIn && properties[part].Set(id, buffer, bytes);
  const char* text = static_cast<const char*>(buffer);
  // The text may end with a zero or just with the buffer.
  return ApplyAll({text, strnlen(text, bytes)});
}

bool PropertyStore::Get(uint32_t id, void* buffer, uint32_t bytes) const {
  const auto kept = values.find(id);
  if (kept == values.end() || !buffer) return false;
  // A longer buffer gets zeros after the kept bytes; a shorter one gets only the first of them.
  std::memset(buffer, 0, bytes);
  std::copy_n(kept->second.begin(), std::min<size_t>(bytes, kept->second.size()), static_cast<uint8_t*>(buffer));
  return true;
}

bool PropertyStore::Set(uint32_t id, const void* buffer, uint32_t bytes) {
  constexpr uint32_t MostBytes = 1 << 20;
  // More than 1048576 bytes are refused, and the former value stays.
  if (!buffer || bytes > MostBytes) return false;
  const uint8_t* from = static_cast<const uint8_t*>(buffer);
  values[id].assign(from, from + bytes);
  return true;
}

uint32_t PropertyStore::Number(uint32_t id, uint32_t otherwise) const {
  uint32_t value = otherwise;
  // Get leaves the value alone when nothing is kept under this id, so `otherwise` is returned.
  Get(id, &value, sizeof value);
  return value;
}

} // namespace orva::simulated

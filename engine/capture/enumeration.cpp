// This file lists what the machine can capture from and play on.
#include "engine/api/display.h"
#include "engine/capture/capture.h"
#include "engine/capture/simulated/card.h"
#include "platform/camera.h"
#include "platform/program.h"

namespace orva {
namespace {

using Names = std::vector<std::string>;
using simulated::Card;
using simulated::Kind;

// Hosts keep the pointers that they are given, so a name stays for the life of the process, once however often it is
// listed.
const std::pair<const std::string, std::u16string>& Keep(const std::string& name) {
  // std::map never moves its nodes and nothing is erased here, so a returned pair keeps its
  // address after the lock is released, whatever other threads add.
  struct KeptNames {
    std::mutex lock; // guards the names
    std::map<std::string, std::u16string> names;
  };
  // Made with new and not deleted, so static destruction leaves the names in place for a host that
  // still reads them.
  static KeptNames& kept = *new KeptNames;
  std::lock_guard guard(kept.lock);
  return *kept.names.try_emplace(name, platform::Utf16(name)).first;
}

Names ScriptedNames(Kind kind) {
  Names names;
  for (const simulated::WantedDevice& device : simulated::WantedDevices())
    if (device.kind == kind) names.push_back(device.name);
  return names;
}

Names CameraNames() {
  Names names = ScriptedNames(Kind::Camera);
  for (const platform::CameraEntry& camera : platform::ListCameras()) names.push_back(camera.name);
  return names;
}

Names SoundCardNames() {
  Names names = ScriptedNames(Kind::SoundCard);
  for (const sound::Device& device : sound::ListDevices(sound::Direction::Capture)) names.push_back(device.name);
  return names;
}

// Either target may be null and is then skipped. Past the end the targets get null and the result
// is false, which is how a host sees the end of a list.
bool HandOut(const Names& names, size_t index, const char16_t** wideName, const char** name) {
  const auto* kept = index < names.size() ? &Keep(names[index]) : nullptr;
  if (wideName) *wideName = kept ? kept->second.c_str() : nullptr;
  if (name) *name = kept ? kept->first.c_str() : nullptr;
  return kept != nullptr;
}

// A walk hands out one name a call, of the list as it was at the first. Each thread has its own, so that two can list
// at once.
class Walk {
 public:
  // With two names, the calls use the indices 0, 1 and 2, and the third returns false. The index
  // keeps growing, so the walk stays at its end until a restart lists the devices afresh. A
  // thread's first call makes the list even without a restart.
  int Next(Names (*list)(), bool restart, const char16_t** wideName, const char** name) {
    if (restart || !hasBegun) {
      names = list();
      next = 0;
      hasBegun = true;
    }
    return HandOut(names, next++, wideName, name);
  }

 private:
  Names names;
  size_t next = 0;
  bool hasBegun = false;
};

// The devices have the names that a host opens.
struct DeviceLists {
  Names video, audio, encoders, others;
};

// If a host has this card open as index 0, Find returns that very card, so commands it got since
// then count here too. Otherwise the card lives only for these questions.
void AddScriptedCard(const std::string& name, bool onlyResponding, DeviceLists& lists) {
  const auto card = Card::Find(Kind::Card, name, 0);
  const bool isIn = card && card->Has(Card::Video);
  if (onlyResponding && !isIn) return;
  if (name == capture_device::Kvm || name == capture_device::Hid) return lists.others.push_back(name);
  lists.video.push_back(name);
  // A card that is out fails these tests. With onlyResponding false it is still listed, but
  // without its sound and encoder.
  if (isIn && card->Has(Card::Audio)) lists.audio.push_back(name);
  if (isIn && card->Has(Card::Encoder)) lists.encoders.push_back(name);
}

// With onlyResponding false a name is enough for scripted cards and the desktop; otherwise they
// must respond now. Cameras share one entry, as do sound cards; the walks give their own names.
DeviceLists ListDevices(bool onlyResponding) {
  DeviceLists lists;
  for (const std::string& name : ScriptedNames(Kind::Card)) AddScriptedCard(name, onlyResponding, lists);
  if (!CameraNames().empty()) lists.video.push_back("CAMERA");
  if (onlyResponding ? HasDesktop() : NamesDesktop()) lists.video.push_back("DESKTOP");
  const bool hasScriptedAudio = !ScriptedNames(Kind::SoundCard).empty();
  // A scripted sound card is enough in both cases, and the real ones are then not asked.
  if (hasScriptedAudio || (onlyResponding ? sound::IsPresent(sound::DefaultDevice) : !SoundCardNames().empty()))
    lists.audio.push_back("SOUNDCARD");
  return lists;
}

// The count goes in as the room in the list and comes out as the number of names. With room for 2
// and 5 names, 2 pointers are written and the count becomes 5. Without a list only the count is
// set.
void Fill(const Names& names, const char** list, uint32_t* count) {
  if (!count) return;
  for (size_t i = 0; list && i < std::min<size_t>(*count, names.size()); ++i) list[i] = Keep(names[i]).first.c_str();
  *count = uint32_t(names.size());
}

bool Fill(const DeviceLists& lists, const char** videoNames, uint32_t* videoCount, const char** audioNames,
          uint32_t* audioCount, const char** encoderNames, uint32_t* encoderCount, const char** otherNames,
          uint32_t* otherCount) {
  Fill(lists.video, videoNames, videoCount);
  Fill(lists.audio, audioNames, audioCount);
  Fill(lists.encoders, encoderNames, encoderCount);
  Fill(lists.others, otherNames, otherCount);
  return true;
}

} // namespace

bool LUMSDK_CAPTURE_DEVICE_NAME_ENUMERATION(const char** videoNames, uint32_t* videoCount, const char** audioNames,
                                            uint32_t* audioCount, const char** encoderNames, uint32_t* encoderCount,
                                            const char** otherNames, uint32_t* otherCount) {
  return Fill(ListDevices(false), videoNames, videoCount, audioNames, audioCount, encoderNames, encoderCount,
              otherNames, otherCount);
}

bool LUMSDK_CAPTURE_DEVICE_ENUMERATION(const char** videoNames, uint32_t* videoCount, const char** audioNames,
                                       uint32_t* audioCount, const char** encoderNames, uint32_t* encoderCount,
                                       const char** otherNames, uint32_t* otherCount) {
  return Fill(ListDevices(true), videoNames, videoCount, audioNames, audioCount, encoderNames, encoderCount, otherNames,
              otherCount);
}

bool LUMSDK_CAMERA_ENUMERATION(const char16_t** wideName, const char** name, uint32_t restart) {
  // Belongs to this function alone, so listing sound cards on the same thread does not move this
  // walk.
  thread_local Walk walk;
  return walk.Next(CameraNames, restart, wideName, name);
}

bool LUMSDK_SOUNDCARD_ENUMERATION(const char16_t** wideName, const char** name, uint32_t restart) {
  thread_local Walk walk;
  return walk.Next(SoundCardNames, restart, wideName, name);
}

bool LUMSDK_SOUNDRENDERER_ENUMERATION(const char16_t** wideName, const char** name, uint32_t index) {
  Names names;
  // Nothing is kept between calls, so a device that comes or goes in between can shift the later
  // names.
  for (const sound::Device& device : sound::ListOutputs(index == 0)) names.push_back(device.name);
  return HandOut(names, index, wideName, name);
}

} // namespace orva

#include "core/api/failure.h"
#include "device/hardware/card.h"
#include "engine/component_names.h"

#include <cstring>
#include <mutex>

namespace orva::device::default_names {
namespace {

constexpr size_t LongestName = 263;

struct Names {
  std::mutex lock; // guards the rest
  std::string camera = capture_device::AnyCamera;
  std::string firstSoundCard = capture_device::AnySoundCard, secondSoundCard = capture_device::AnySoundCard;
};

Names& TheNames() {
  static auto& names = *new Names; // The object is never freed, because devices may be at work while the process exits.
  return names;
}

bool Fits(const char* name) { return !name || IsInRange("the length of the name", std::strlen(name), 0, LongestName); }

void Store(std::string& stored, const char* name) {
  if (name && *name) stored = name;
}

} // namespace

std::string Camera() {
  const std::lock_guard guard(TheNames().lock);
  return TheNames().camera;
}

std::string SoundCard(uint32_t audioInput) {
  const std::lock_guard guard(TheNames().lock);
  return audioInput == input::SecondSoundCard ? TheNames().secondSoundCard : TheNames().firstSoundCard;
}

bool SetCamera(const char* name) {
  if (!Fits(name)) return false;
  const std::lock_guard guard(TheNames().lock);
  Store(TheNames().camera, name);
  return true;
}

bool SetSoundCards(const char* first, const char* second) {
  if (!Fits(first) || !Fits(second)) return false;
  Names& names = TheNames();
  const std::lock_guard guard(names.lock);
  Store(names.firstSoundCard, first);
  Store(names.secondSoundCard, second);
  return true;
}

} // namespace orva::device::default_names

#include "core/api/view_family.h"

namespace orva::view {
namespace {

// A getter writes its log line after the work, also when it has failed.
template <class T, class Read, class... Results>
Status Get(const char* name, const char* format, const Locator<T>& target, Read read, Results*... results) {
  if (!AreSet(results...)) return status::InvalidArgument;
  const Status result = Export(target, read);
  target.Log(name, format, *results...);
  return result;
}

} // namespace

Status SetRegion(const char* name, const Target& target, const Rect& region) {
  target.Log(name, "%d, %d, %d, %d", region.x, region.y, region.width, region.height);
  return Export(target, [&](ViewSettings& settings) { return settings.SetRegion(region); });
}

Status GetRegion(const char* name, const Target& target, uint32_t* x, uint32_t* y, uint32_t* width, uint32_t* height) {
  const auto read = [&](ViewSettings& settings) { return settings.GetRegion(x, y, width, height); };
  return Get(name, "%d, %d, %d, %d", target, read, x, y, width, height);
}

Status SetMirror(const char* name, const Target& target, uint32_t horizontal, uint32_t vertical) {
  target.Log(name, "%d, %d", horizontal, vertical);
  return Export(target, [&](ViewSettings& settings) { return settings.SetMirror(horizontal, vertical); });
}

Status GetMirror(const char* name, const Target& target, uint32_t* horizontal, uint32_t* vertical) {
  const auto read = [&](ViewSettings& settings) { return settings.GetMirror(horizontal, vertical); };
  return Get(name, "%d, %d", target, read, horizontal, vertical);
}

Status SetAspectRatio(const char* name, const Target& target, uint32_t ratio) {
  target.Log(name, "%d", ratio);
  return Export(target, [&](ViewSettings& settings) { return settings.SetAspectRatio(ratio); });
}

Status GetAspectRatio(const char* name, const Target& target, uint32_t* ratio) {
  const auto read = [&](ViewSettings& settings) { return settings.GetAspectRatio(ratio); };
  return Get(name, "%d", target, read, ratio);
}

Status SetAdjustment(const char* name, const Target& target, PictureAdjustment which, uint32_t value) {
  target.Log(name, "%d", value);
  return Export(target, [&](ViewSettings& settings) { return settings.SetAdjustment(which, value); });
}

Status GetAdjustment(const char* name, const Target& target, PictureAdjustment which, uint32_t* value) {
  const auto read = [&](ViewSettings& settings) { return settings.GetAdjustment(which, value); };
  return Get(name, "%d", target, read, value);
}

Status SetAudioOutput(const char* name, const Target& target, uint32_t number) {
  target.Log(name, "%d", number);
  return Export(target, [&](ViewSettings& settings) { settings.SetAudioOutput(number); });
}

Status GetAudioOutput(const char* name, const Target& target, uint32_t* number) {
  const auto read = [&](ViewSettings& settings) { *number = settings.GetAudioOutput(); };
  return Get(name, "%d", target, read, number);
}

Status SetVolume(const Target& target, int32_t volume) {
  return Export(target, [&](ViewSettings& settings) { settings.SetVolume(Volume(volume)); });
}

Status GetVolume(const Target& target, int32_t* volume) {
  if (!AreSet(volume)) return status::InvalidArgument;
  return Export(target, [&](ViewSettings& settings) { *volume = settings.GetVolume().Value(); });
}

Status SetDeinterlacing(const char* name, const Locator<Deinterlacing>& target, uint32_t isOn) {
  target.Log(name, "%d", isOn);
  return Export(target, [&](Deinterlacing& deinterlacing) { deinterlacing.SetEnabled(isOn); });
}

Status GetDeinterlacing(const char* name, const Locator<Deinterlacing>& target, uint32_t* isOn) {
  const auto read = [&](Deinterlacing& deinterlacing) { *isOn = deinterlacing.Enabled(); };
  return Get(name, "%d", target, read, isOn);
}

Status SetDeinterlaceMethod(const char* name, const Locator<Deinterlacing>& target, uint32_t method) {
  target.Log(name, "%d", method);
  return Export(target, [&](Deinterlacing& deinterlacing) { deinterlacing.SetMethod(method); });
}

Status GetDeinterlaceMethod(const char* name, const Locator<Deinterlacing>& target, uint32_t* method) {
  const auto read = [&](Deinterlacing& deinterlacing) { *method = deinterlacing.Method(); };
  return Get(name, "%d", target, read, method);
}

} // namespace orva::view

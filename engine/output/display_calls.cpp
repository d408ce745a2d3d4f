#include "engine/api/display.h"
#include "engine/output/audio_output.h"
#include "engine/output/display.h"
#include "engine/output/surface.h"

namespace orva {
namespace {

// use(settings) returns whether it succeeded.
template <class Use>
bool ReadSettings(EngineHandle handle, uint32_t stream, Use use) {
  return With<ShowsVideo>(handle, [&](ShowsVideo& component) {
    const StreamDisplays displays = component.DisplaysOf(stream);
    return displays.first && use(displays.first->Settings());
  });
}

// Every change also redraws the last frame.
template <class Change>
bool ChangeSettings(EngineHandle handle, uint32_t stream, Change change) {
  return With<ShowsVideo>(handle, [&](ShowsVideo& component) {
    const auto [first, second] = component.DisplaysOf(stream);
    if (first) first->ChangeSettings(change);
    if (second) second->ChangeSettings(change);
    return first != nullptr;
  });
}

template <class Change>
bool ChangeAudioOutput(EngineHandle handle, uint32_t stream, Change change) {
  return With<PlaysAudio>(handle, [&](PlaysAudio& component) {
    AudioOutput* const output = component.AudioOutputOf(stream);
    if (output) change(*output);
    return output != nullptr;
  });
}

bool IsDevice(EngineHandle handle) {
  return With<DeviceControls>(handle, [](DeviceControls&) { return true; });
}

} // namespace

bool LUMSDK_SET_REGION_DISPLAY(EngineHandle handle, uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                               uint32_t stream) {
  return ChangeSettings(handle, stream, [&](DisplaySettings& settings) { settings.region = {x, y, width, height}; });
}

bool LUMSDK_GET_REGION_DISPLAY(EngineHandle handle, uint32_t* x, uint32_t* y, uint32_t* width, uint32_t* height,
                               uint32_t stream) {
  return ReadSettings(handle, stream, [&](const DisplaySettings& settings) {
    *x = settings.region.x;
    *y = settings.region.y;
    *width = settings.region.width;
    *height = settings.region.height;
    return true;
  });
}

bool LUMSDK_SET_MIRROR(EngineHandle handle, uint32_t horizontal, uint32_t vertical, uint32_t stream) {
  return ChangeSettings(handle, stream, [&](DisplaySettings& settings) {
    settings.mirrorHorizontally = horizontal != 0;
    settings.mirrorVertically = vertical != 0;
  });
}

bool LUMSDK_GET_MIRROR(EngineHandle handle, uint32_t* horizontal, uint32_t* vertical, uint32_t stream) {
  return ReadSettings(handle, stream, [&](const DisplaySettings& settings) {
    *horizontal = settings.mirrorHorizontally;
    *vertical = settings.mirrorVertically;
    return true;
  });
}

bool LUMSDK_SET_ASPECT_RATIO(EngineHandle handle, uint32_t value, uint32_t stream) {
  return ChangeSettings(handle, stream, [&](DisplaySettings& settings) { settings.aspectRatio = value; });
}

bool LUMSDK_GET_ASPECT_RATIO(EngineHandle handle, uint32_t* value, uint32_t stream) {
  return ReadSettings(handle, stream, [&](const DisplaySettings& settings) {
    *value = settings.aspectRatio;
    return true;
  });
}

bool LUMSDK_SET_3D_DISPLAY_MODE(EngineHandle handle, uint32_t layout, uint32_t swapEyes, uint32_t stream) {
  return With<ShowsStereo>(handle, [&](auto& source) { return source.SetStereoMode(stream, layout, swapEyes != 0); });
}

bool LUMSDK_GET_VIDEOPROCAMP_PROPERTY(EngineHandle handle, uint32_t property, uint32_t* value, uint32_t stream) {
  if (!IsDevice(handle)) return LUMSDK_GET_VIDEOPROCAMP_DISPLAY_PROPERTY(handle, property, value, stream);
  return With<DeviceControls>(
      handle, [&](auto& device) { return device.GetControl(ControlGroup::ProcAmp, property, value, nullptr); });
}

bool LUMSDK_SET_VIDEOPROCAMP_PROPERTY(EngineHandle handle, uint32_t property, uint32_t value, uint32_t stream) {
  if (!IsDevice(handle)) return LUMSDK_SET_VIDEOPROCAMP_DISPLAY_PROPERTY(handle, property, value, stream);
  return With<DeviceControls>(
      handle, [&](auto& device) { return device.SetControl(ControlGroup::ProcAmp, property, value, 0); });
}

bool LUMSDK_GET_VIDEOPROCAMP_DISPLAY_PROPERTY(EngineHandle handle, uint32_t property, uint32_t* value,
                                              uint32_t stream) {
  return ReadSettings(handle, stream,
                      [&](const DisplaySettings& settings) { return settings.controls.Get(property, value); });
}

bool LUMSDK_SET_VIDEOPROCAMP_DISPLAY_PROPERTY(EngineHandle handle, uint32_t property, uint32_t value, uint32_t stream) {
  bool isTaken = false;
  ChangeSettings(handle, stream, [&](DisplaySettings& settings) { isTaken = settings.controls.Set(property, value); });
  return isTaken;
}

bool LUMSDK_SET_VOLUME(EngineHandle handle, uint32_t level, uint32_t stream) {
  return ChangeAudioOutput(handle, stream, [&](AudioOutput& output) { output.SetVolume(level); });
}

SoundRenderer::SoundRenderer(uint32_t number)
    : number(number), id(number ? sound::OutputId(number) : sound::DefaultDevice) {}

bool LUMSDK_SET_AUDIO_SOUND_RENDERER(EngineHandle handle, const SoundRenderer& renderer, uint32_t stream) {
  return ChangeAudioOutput(handle, stream, [&](AudioOutput& output) { output.SetRenderer(renderer); });
}

bool ReadSurface(EngineHandle handle, uint32_t width, uint32_t height, SurfaceFrame* out, uint32_t stream) {
  return With<ShowsVideo>(handle, [&](ShowsVideo& component) {
    const StreamDisplays displays = component.DisplaysOf(stream);
    return displays.first && displays.first->Read(width, height, out);
  });
}

} // namespace orva

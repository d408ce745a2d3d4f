// All components share these calls.
#include "engine/engine.h"

#include "engine/component.h"
#include "engine/libav_frame.h"

namespace orva {

bool LUMSDK_RUN(EngineHandle handle) {
  return With<Component>(handle, [](Component& component) { return component.Run(); });
}

// Stop hands back no result here, so the call reports true once it has run, whereas LUMSDK_RUN
// passes on what Run returns.
bool LUMSDK_STOP(EngineHandle handle) {
  return With<Component>(handle, [](Component& component) {
    component.Stop();
    return true;
  });
}

bool LUMSDK_DESTROY(EngineHandle handle) {
  // Must be declared before the return, so that it lives until DestroyComponent has finished.
  const OwnLibavWork work;
  return DestroyComponent(handle);
}

bool LUMSDK_SET_FORMAT(EngineHandle handle, uint32_t colorSpace, uint32_t width, uint32_t height, uint32_t bitsPerPixel,
                       double frameRate) {
  // The depth goes into the choice of the format, since color space 0 alone doesn't tell how many
  // bits a pixel has.
  const FrameFormat format = {FormatColorSpace(colorSpace, bitsPerPixel), width, height, frameRate};
  return With<TakesVideoFormat>(handle, [&](auto& component) { return component.SetVideoFormat(format); });
}

bool LUMSDK_SET_FORMAT(EngineHandle handle, uint32_t channels, uint32_t bitsPerSample, uint32_t sampleRate) {
  const PcmFormat format = {channels, bitsPerSample, sampleRate};
  return With<TakesAudioFormat>(handle, [&](auto& component) { return component.SetAudioFormat(format); });
}

} // namespace orva

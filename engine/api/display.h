// These calls say how a component shows its video and plays its audio. `stream` selects one of the outputs of a source
// that has several; all other components have stream 0 only.
#pragma once

#include "engine/api/handles.h"

namespace orva {

bool LUMSDK_SET_REGION_DISPLAY(EngineHandle handle, uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                               uint32_t stream);
bool LUMSDK_GET_REGION_DISPLAY(EngineHandle handle, uint32_t* x, uint32_t* y, uint32_t* width, uint32_t* height,
                               uint32_t stream);
bool LUMSDK_SET_MIRROR(EngineHandle handle, uint32_t horizontal, uint32_t vertical, uint32_t stream);
bool LUMSDK_GET_MIRROR(EngineHandle handle, uint32_t* horizontal, uint32_t* vertical, uint32_t stream);
bool LUMSDK_SET_ASPECT_RATIO(EngineHandle handle, uint32_t value, uint32_t stream);
bool LUMSDK_GET_ASPECT_RATIO(EngineHandle handle, uint32_t* value, uint32_t stream);

// This is for stereo sources. `layout` is 0 for side by side, 1 for top and bottom, 2 for alternate rows, 3 for the
// left eye only and 4 for the right eye only.
bool LUMSDK_SET_3D_DISPLAY_MODE(EngineHandle handle, uint32_t layout, uint32_t swapEyes, uint32_t stream);

// These two adjust the picture: in the device for a capture component, and in the display for every other.
bool LUMSDK_GET_VIDEOPROCAMP_PROPERTY(EngineHandle handle, uint32_t property, uint32_t* value, uint32_t stream = 0);
bool LUMSDK_SET_VIDEOPROCAMP_PROPERTY(EngineHandle handle, uint32_t property, uint32_t value, uint32_t stream = 0);
// These two always adjust it in the display.
bool LUMSDK_GET_VIDEOPROCAMP_DISPLAY_PROPERTY(EngineHandle handle, uint32_t property, uint32_t* value,
                                              uint32_t stream = 0);
bool LUMSDK_SET_VIDEOPROCAMP_DISPLAY_PROPERTY(EngineHandle handle, uint32_t property, uint32_t value,
                                              uint32_t stream = 0);

bool LUMSDK_SET_VOLUME(EngineHandle handle, uint32_t level, uint32_t stream); // 0 silent, else 75..100
bool LUMSDK_SET_AUDIO_SOUND_RENDERER(EngineHandle handle, const SoundRenderer& renderer, uint32_t stream);
bool LUMSDK_SOUNDRENDERER_ENUMERATION(const char16_t** wideName, const char** name, uint32_t index);

} // namespace orva

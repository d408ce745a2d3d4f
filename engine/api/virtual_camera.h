// What these components are fed, other programs see as a camera and its microphone. LUMSDK_CODEC_DECODE feeds them, as
// it does displays and audio outputs.
#pragma once

#include "engine/api/handles.h"
#include "engine/api/media_types.h"

namespace orva {

struct VirtualCameraRecord {
  FrameFormat video;
  PcmFormat audio;
};

// The number is the camera's. Without a device for it there is no component, and the log says why.
EngineHandle LUMSDK_CREATE(const char* name, uint32_t number, const VirtualCameraRecord& record);

} // namespace orva

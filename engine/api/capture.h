// Capture components are cameras, sound cards, the desktop and simulated cards. Their previews are controlled through
// display.h.
#pragma once

#include "engine/api/color_space.h"
#include "engine/api/handles.h"

namespace orva {

// A pin is one output of a capture component.
struct CapturePin {
  WindowHandle window = 0;
  SampleCallback callback = nullptr;
  uint32_t keepAspect = 0;
  uint32_t displayMode = 0;
  void* context = nullptr;
};

struct CaptureRecord {
  CapturePin pins[6];
};

EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const CaptureRecord& record);

// Frames that travel as JPEG are delivered decoded.
constexpr uint32_t DeliveredColorSpace(uint32_t captured) { return captured == color::Mjpg ? color::Yv12 : captured; }

bool LUMSDK_GET_FORMAT(EngineHandle handle, uint32_t* colorSpace, uint32_t* width, uint32_t* height,
                       uint32_t* bitsPerPixel, double* frameRate);
bool LUMSDK_GET_FORMAT(EngineHandle handle, uint32_t* channels, uint32_t* bitsPerSample, uint32_t* sampleRate);
bool LUMSDK_GET_NUMBER_OF_OUTPUT_FORMATS(EngineHandle handle, uint32_t* count);
bool LUMSDK_GET_OUTPUT_FORMAT(EngineHandle handle, uint32_t index, uint32_t* colorSpace, uint32_t* width,
                              uint32_t* height, double* frameRate);
bool LUMSDK_GET_OUTPUT_FORMAT(EngineHandle handle, uint32_t index, uint32_t* channels, uint32_t* bitsPerSample,
                              uint32_t* sampleRate);

bool LUMSDK_GET_STANDARD(EngineHandle handle, uint32_t* mask);
bool LUMSDK_SET_STANDARD(EngineHandle handle, uint32_t mask);
bool LUMSDK_AUTO_STANDARD_DETECTION(EngineHandle handle, uint32_t* mask);
bool LUMSDK_GET_SIGNAL_LOCK(EngineHandle handle, uint32_t* locked); // bit 0
bool LUMSDK_GET_INPUT(EngineHandle handle, uint32_t* input);
bool LUMSDK_GET_NUMBER_OF_INPUTS(EngineHandle handle, uint32_t* count); // of a card that the system has a driver for
bool LUMSDK_SET_INPUT(EngineHandle handle, uint32_t input);

// ---- Controls of the device itself

bool LUMSDK_GET_VIDEOPROCAMP_PROPERTY_RANGE(EngineHandle handle, uint32_t property, uint32_t* low, uint32_t* high,
                                            uint32_t* standard);
bool LUMSDK_GET_CAMERACONTROL_PROPERTY_RANGE(EngineHandle handle, uint32_t property, uint32_t* low, uint32_t* high,
                                             uint32_t* standard);
bool LUMSDK_GET_CAMERACONTROL_PROPERTY(EngineHandle handle, uint32_t property, uint32_t* value, uint32_t* flag);
bool LUMSDK_SET_CAMERACONTROL_PROPERTY(EngineHandle handle, uint32_t property, uint32_t value, uint32_t flag);
bool LUMSDK_GET_VIDEOCOMPRESSION_PROPERTY(EngineHandle handle, uint32_t property, uint32_t* value);
bool LUMSDK_SET_VIDEOCOMPRESSION_PROPERTY(EngineHandle handle, uint32_t property, uint32_t value);
bool LUMSDK_GET_CUSTOM_PROPERTY(EngineHandle handle, uint32_t id, uint32_t* value);
bool LUMSDK_SET_CUSTOM_PROPERTY(EngineHandle handle, uint32_t id, uint32_t value);
bool LUMSDK_GET_CUSTOM_PROPERTY_EX(EngineHandle handle, uint32_t id, void* buffer, uint32_t bytes);
bool LUMSDK_SET_CUSTOM_PROPERTY_EX(EngineHandle handle, uint32_t id, const void* buffer, uint32_t bytes);

// ---- Enumeration

// The engine owns the names. Each count is the capacity of its list on entry and the number found on return; any list
// may be null. The first form lists all known devices, the second only those that respond now.
bool LUMSDK_CAPTURE_DEVICE_NAME_ENUMERATION(const char** videoNames, uint32_t* videoCount, const char** audioNames,
                                            uint32_t* audioCount, const char** encoderNames, uint32_t* encoderCount,
                                            const char** otherNames, uint32_t* otherCount);
bool LUMSDK_CAPTURE_DEVICE_ENUMERATION(const char** videoNames, uint32_t* videoCount, const char** audioNames,
                                       uint32_t* audioCount, const char** encoderNames, uint32_t* encoderCount,
                                       const char** otherNames, uint32_t* otherCount);
bool LUMSDK_CAMERA_ENUMERATION(const char16_t** wideName, const char** name, uint32_t restart);
bool LUMSDK_SOUNDCARD_ENUMERATION(const char16_t** wideName, const char** name, uint32_t restart);

} // namespace orva

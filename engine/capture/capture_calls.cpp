#include "engine/capture/capture.h"

namespace orva {
namespace {

// Every source converts, so these are only the formats that hosts are offered.
constexpr PcmFormat offeredAudioFormats[] = {{2, 16, 48000}, {2, 16, 44100}, {2, 16, 32000}, {1, 16, 48000},
                                             {1, 16, 44100}, {1, 16, 16000}, {1, 16, 8000}};

bool Store(uint32_t value, uint32_t* result) {
  *result = value;
  return true;
}

bool Store(const FrameFormat& format, uint32_t* colorSpace, uint32_t* width, uint32_t* height, double* frameRate) {
  *colorSpace = format.colorSpace;
  *width = format.width;
  *height = format.height;
  *frameRate = format.frameRate;
  return true;
}

bool Store(const PcmFormat& format, uint32_t* channels, uint32_t* bitsPerSample, uint32_t* sampleRate) {
  *channels = format.channels;
  *bitsPerSample = format.bitsPerSample;
  *sampleRate = format.sampleRate;
  return true;
}

bool GetControl(EngineHandle handle, ControlGroup group, uint32_t property, uint32_t* value, uint32_t* flag) {
  return With<DeviceControls>(handle, [&](auto& device) { return device.GetControl(group, property, value, flag); });
}

bool SetControl(EngineHandle handle, ControlGroup group, uint32_t property, uint32_t value, uint32_t flag) {
  return With<DeviceControls>(handle, [&](auto& device) { return device.SetControl(group, property, value, flag); });
}

bool GetRange(EngineHandle handle, ControlGroup group, uint32_t property, uint32_t* low, uint32_t* high,
              uint32_t* standard) {
  return With<DeviceControls>(
      handle, [&](auto& device) { return device.GetControlRange(group, property, low, high, standard); });
}

} // namespace

// ---- Formats

bool LUMSDK_GET_FORMAT(EngineHandle handle, uint32_t* colorSpace, uint32_t* width, uint32_t* height,
                       uint32_t* bitsPerPixel, double* frameRate) {
  return With<VideoCapture>(handle, [&](VideoCapture& capture) {
    const FrameFormat format = capture.Format();
    if (!IsCaptureFormat(format)) return false;
    *bitsPerPixel = FindColorSpace(DeliveredColorSpace(format.colorSpace))->bitsPerPixel;
    return Store(format, colorSpace, width, height, frameRate);
  });
}

bool LUMSDK_GET_FORMAT(EngineHandle handle, uint32_t* channels, uint32_t* bitsPerSample, uint32_t* sampleRate) {
  return With<AudioCapture>(
      handle, [&](auto& capture) { return Store(capture.Format(), channels, bitsPerSample, sampleRate); });
}

bool LUMSDK_GET_NUMBER_OF_OUTPUT_FORMATS(EngineHandle handle, uint32_t* count) {
  return With<VideoCapture>(handle, [&](auto& capture) { return Store(capture.OutputFormats().size(), count); }) ||
         With<AudioCapture>(handle, [&](auto&) { return Store(std::size(offeredAudioFormats), count); });
}

bool LUMSDK_GET_OUTPUT_FORMAT(EngineHandle handle, uint32_t index, uint32_t* colorSpace, uint32_t* width,
                              uint32_t* height, double* frameRate) {
  return With<VideoCapture>(handle, [&](VideoCapture& capture) {
    const std::vector<FrameFormat> formats = capture.OutputFormats();
    return index < formats.size() && Store(formats[index], colorSpace, width, height, frameRate);
  });
}

bool LUMSDK_GET_OUTPUT_FORMAT(EngineHandle handle, uint32_t index, uint32_t* channels, uint32_t* bitsPerSample,
                              uint32_t* sampleRate) {
  return With<AudioCapture>(handle, [&](AudioCapture&) {
    return index < std::size(offeredAudioFormats) &&
           Store(offeredAudioFormats[index], channels, bitsPerSample, sampleRate);
  });
}

// ---- Signal and inputs

bool LUMSDK_GET_STANDARD(EngineHandle handle, uint32_t* mask) {
  return With<AnalogStandards>(handle, [&](auto& device) { return Store(device.Standard(), mask); });
}

bool LUMSDK_SET_STANDARD(EngineHandle handle, uint32_t mask) {
  return With<AnalogStandards>(handle, [&](AnalogStandards& device) {
    device.SetStandard(mask);
    return true;
  });
}

bool LUMSDK_AUTO_STANDARD_DETECTION(EngineHandle handle, uint32_t* mask) {
  return With<AnalogStandards>(handle, [&](auto& device) { return Store(device.DetectStandard(), mask); });
}

bool LUMSDK_GET_SIGNAL_LOCK(EngineHandle handle, uint32_t* locked) {
  return With<SignalLock>(handle, [&](auto& device) { return Store(device.HasSignal(), locked); });
}

bool LUMSDK_GET_INPUT(EngineHandle handle, uint32_t* input) {
  return With<InputSelector>(handle, [&](auto& device) { return Store(device.Input(), input); });
}

bool LUMSDK_GET_NUMBER_OF_INPUTS(EngineHandle handle, uint32_t* count) {
  return With<InputSelector>(handle, [&](auto& device) { return Store(device.InputCount(), count); });
}

bool LUMSDK_SET_INPUT(EngineHandle handle, uint32_t input) {
  return With<InputSelector>(handle, [&](auto& device) { return device.SelectInput(input); });
}

// ---- Controls and properties

bool LUMSDK_GET_VIDEOPROCAMP_PROPERTY_RANGE(EngineHandle handle, uint32_t property, uint32_t* low, uint32_t* high,
                                            uint32_t* standard) {
  return GetRange(handle, ControlGroup::ProcAmp, property, low, high, standard);
}

bool LUMSDK_GET_CAMERACONTROL_PROPERTY_RANGE(EngineHandle handle, uint32_t property, uint32_t* low, uint32_t* high,
                                             uint32_t* standard) {
  return GetRange(handle, ControlGroup::Camera, property, low, high, standard);
}

bool LUMSDK_GET_CAMERACONTROL_PROPERTY(EngineHandle handle, uint32_t property, uint32_t* value, uint32_t* flag) {
  return GetControl(handle, ControlGroup::Camera, property, value, flag);
}

bool LUMSDK_SET_CAMERACONTROL_PROPERTY(EngineHandle handle, uint32_t property, uint32_t value, uint32_t flag) {
  return SetControl(handle, ControlGroup::Camera, property, value, flag);
}

bool LUMSDK_GET_VIDEOCOMPRESSION_PROPERTY(EngineHandle handle, uint32_t property, uint32_t* value) {
  return GetControl(handle, ControlGroup::Compression, property, value, nullptr);
}

bool LUMSDK_SET_VIDEOCOMPRESSION_PROPERTY(EngineHandle handle, uint32_t property, uint32_t value) {
  return SetControl(handle, ControlGroup::Compression, property, value, 0);
}

bool LUMSDK_GET_CUSTOM_PROPERTY(EngineHandle handle, uint32_t id, uint32_t* value) {
  return LUMSDK_GET_CUSTOM_PROPERTY_EX(handle, id, value, sizeof *value);
}

bool LUMSDK_SET_CUSTOM_PROPERTY(EngineHandle handle, uint32_t id, uint32_t value) {
  return LUMSDK_SET_CUSTOM_PROPERTY_EX(handle, id, &value, sizeof value);
}

bool LUMSDK_GET_CUSTOM_PROPERTY_EX(EngineHandle handle, uint32_t id, void* buffer, uint32_t bytes) {
  return With<CustomProperties>(handle, [&](auto& device) { return device.GetProperty(id, buffer, bytes); });
}

bool LUMSDK_SET_CUSTOM_PROPERTY_EX(EngineHandle handle, uint32_t id, const void* buffer, uint32_t bytes) {
  return With<CustomProperties>(handle, [&](auto& device) { return device.SetProperty(id, buffer, bytes); });
}

} // namespace orva

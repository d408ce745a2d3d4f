// These exports adjust the image and the camera controls of a device, and list the machine's cameras and sound cards.
#include "device/exports/device_export.h"
#include "include/orva/device.h"

using namespace orva;
using namespace orva::device;

namespace {

// ---- Image adjustments
//
// The device and its display each have a set of these.

using enum PictureAdjustment;

Status GetAdjustment(const char* name, void* handle, PictureAdjustment which, uint32_t* value, uint32_t* displayValue) {
  if (!value && !displayValue) return Fail(status::InvalidArgument, "both out-parameters are null");
  return OnDevice(handle, [&](CAVManager& device) {
    const Hardware parts = device.Parts();
    Status result =
        value ? Ask(parts.video, LUMSDK_GET_VIDEOPROCAMP_PROPERTY, uint32_t(which), value, 0u) : status::Success;
    if (displayValue)
      result = std::max(
          result, Ask(parts.Display(), LUMSDK_GET_VIDEOPROCAMP_DISPLAY_PROPERTY, uint32_t(which), displayValue, 0u));
    return Logged(result, "%s( %08X, %d )", name, handle, value ? int32_t(*value) : -1);
  });
}

template <class Function>
Status SendAdjustment(EngineHandle component, Function function, PictureAdjustment which, uint32_t value) {
  constexpr uint32_t Highest = 255;
  return component >= 0 && !IsInRange("value", value, 0, Highest)
             ? status::InvalidArgument
             : Ask(component, function, uint32_t(which), value, 0u);
}

Status SetAdjustment(const char* name, void* handle, PictureAdjustment which, uint32_t value) {
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("%s( %08X, %d )", name, handle, value);
    return SendAdjustment(device.Parts().video, LUMSDK_SET_VIDEOPROCAMP_PROPERTY, which, value);
  });
}

Status SetAdjustmentEx(const char* name, void* handle, PictureAdjustment which, uint32_t value, uint32_t displayValue) {
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("%s( %08X, %d, %d )", name, handle, value, displayValue);
    if (value == Keep && displayValue == Keep)
      return Fail(status::InvalidArgument, "both values say to keep what is set");
    const Hardware parts = device.Parts();
    Status result = status::Success;
    if (value != Keep) result = SendAdjustment(parts.video, LUMSDK_SET_VIDEOPROCAMP_PROPERTY, which, value);
    if (displayValue != Keep)
      result = std::max(result,
                        SendAdjustment(parts.Display(), LUMSDK_SET_VIDEOPROCAMP_DISPLAY_PROPERTY, which, displayValue));
    return result;
  });
}

template <class Function>
Status GetRange(const char* name, void* handle, Function function, uint32_t property, uint32_t* low, uint32_t* high,
                uint32_t* standard) {
  if (!AreSet(low, high, standard)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    return Logged(Ask(device.Parts().video, function, property, low, high, standard), "%s( %08X, %08X, %d, %d, %d )",
                  name, handle, property, *low, *high, *standard);
  });
}

// ---- Camera values

constexpr uint32_t AutomaticBit = 0x80000000;

struct CameraValue {
  enum Group { ProcAmp, Control } group;
  uint32_t number;
  bool hasAutomaticBit; // The device has its automatic mode as the top bit of the value.
};
constexpr CameraValue gammaCurve = {CameraValue::ProcAmp, 5, true};
constexpr CameraValue whiteBalance = {CameraValue::ProcAmp, 7, true};
constexpr CameraValue backlight = {CameraValue::ProcAmp, 8, true};
constexpr CameraValue gain = {CameraValue::ProcAmp, 9, true};
constexpr CameraValue powerLine = {CameraValue::ProcAmp, 13, false};
constexpr CameraValue zoom = {CameraValue::Control, 3, false};
constexpr CameraValue exposure = {CameraValue::Control, 4, false};
constexpr CameraValue focus = {CameraValue::Control, 6, true};
constexpr CameraValue fieldOfView = {CameraValue::Control, 10, false};

Status ReadCamera(EngineHandle video, const CameraValue& which, uint32_t* value, uint32_t* automatic) {
  const Status result = which.group == CameraValue::ProcAmp
                            ? Ask(video, LUMSDK_GET_VIDEOPROCAMP_PROPERTY, which.number, value, 0u)
                            : Ask(video, LUMSDK_GET_CAMERACONTROL_PROPERTY, which.number, value, automatic);
  if (result != status::Success || !which.hasAutomaticBit) return result;
  if (which.group == CameraValue::ProcAmp) *automatic = (*value & AutomaticBit) != 0;
  *value &= ~AutomaticBit;
  return result;
}

Status GetCamera(const char* name, void* handle, const CameraValue& which, uint32_t* value, uint32_t* automatic) {
  if (!AreSet(value, automatic)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    return Logged(ReadCamera(device.Parts().video, which, value, automatic), "%s( %08X, %d, %d )", name, handle, *value,
                  *automatic);
  });
}

Status GetCamera(const char* name, void* handle, const CameraValue& which, uint32_t* value) {
  if (!AreSet(value)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    uint32_t automatic = 0;
    return Logged(ReadCamera(device.Parts().video, which, value, &automatic), "%s( %08X, %d )", name, handle, *value);
  });
}

Status SetCamera(const char* name, void* handle, const CameraValue& which, uint32_t value,
                 std::optional<uint32_t> automatic = {}) {
  return OnDevice(handle, [&](CAVManager& device) {
    const uint32_t flag = automatic.value_or(0);
    WriteLog(automatic ? "%s( %08X, %d, %d )" : "%s( %08X, %d )", name, handle, value, flag);
    const uint32_t sent = flag && which.hasAutomaticBit ? value | AutomaticBit : value;
    const EngineHandle video = device.Parts().video;
    return which.group == CameraValue::ProcAmp
               ? Ask(video, LUMSDK_SET_VIDEOPROCAMP_PROPERTY, which.number, sent, 0u)
               : Ask(video, LUMSDK_SET_CAMERACONTROL_PROPERTY, which.number, sent, flag);
  });
}

// ---- Names

using Enumeration = bool (*)(const char16_t** wideName, const char** name, uint32_t restart);

// The host asks for one of the two names.
Status Enumerate(const char* function, Enumeration next, const char16_t** wideName, const char** name,
                 uint32_t restart) {
  return Export([&] {
    if (!wideName && !AreSet(name)) return status::InvalidArgument;
    if (!next(wideName, name, restart)) return Logged(status::End, "%s( NIL )", function);
    return name ? Logged(status::Success, "%s( \"%s\" )", function, *name)
                : Logged(status::Success, "%s( \"%ws\" )", function, *wideName);
  });
}

} // namespace

uint32_t ORVA_GET_VIDEO_BRIGHTNESS(void* handle, uint32_t* value) {
  return GetAdjustment(__func__, handle, Brightness, value, nullptr);
}
uint32_t ORVA_SET_VIDEO_BRIGHTNESS(void* handle, uint32_t value) {
  return SetAdjustment(__func__, handle, Brightness, value);
}
uint32_t ORVA_GET_VIDEO_BRIGHTNESS_EX(void* handle, uint32_t* value, uint32_t* displayValue) {
  return GetAdjustment(__func__, handle, Brightness, value, displayValue);
}
uint32_t ORVA_SET_VIDEO_BRIGHTNESS_EX(void* handle, uint32_t value, uint32_t displayValue) {
  return SetAdjustmentEx(__func__, handle, Brightness, value, displayValue);
}

uint32_t ORVA_GET_VIDEO_CONTRAST(void* handle, uint32_t* value) {
  return GetAdjustment(__func__, handle, Contrast, value, nullptr);
}
uint32_t ORVA_SET_VIDEO_CONTRAST(void* handle, uint32_t value) {
  return SetAdjustment(__func__, handle, Contrast, value);
}
uint32_t ORVA_GET_VIDEO_CONTRAST_EX(void* handle, uint32_t* value, uint32_t* displayValue) {
  return GetAdjustment(__func__, handle, Contrast, value, displayValue);
}
uint32_t ORVA_SET_VIDEO_CONTRAST_EX(void* handle, uint32_t value, uint32_t displayValue) {
  return SetAdjustmentEx(__func__, handle, Contrast, value, displayValue);
}

uint32_t ORVA_GET_VIDEO_HUE(void* handle, uint32_t* value) {
  return GetAdjustment(__func__, handle, Hue, value, nullptr);
}
uint32_t ORVA_SET_VIDEO_HUE(void* handle, uint32_t value) { return SetAdjustment(__func__, handle, Hue, value); }
uint32_t ORVA_GET_VIDEO_HUE_EX(void* handle, uint32_t* value, uint32_t* displayValue) {
  return GetAdjustment(__func__, handle, Hue, value, displayValue);
}
uint32_t ORVA_SET_VIDEO_HUE_EX(void* handle, uint32_t value, uint32_t displayValue) {
  return SetAdjustmentEx(__func__, handle, Hue, value, displayValue);
}

uint32_t ORVA_GET_VIDEO_SATURATION(void* handle, uint32_t* value) {
  return GetAdjustment(__func__, handle, Saturation, value, nullptr);
}
uint32_t ORVA_SET_VIDEO_SATURATION(void* handle, uint32_t value) {
  return SetAdjustment(__func__, handle, Saturation, value);
}
uint32_t ORVA_GET_VIDEO_SATURATION_EX(void* handle, uint32_t* value, uint32_t* displayValue) {
  return GetAdjustment(__func__, handle, Saturation, value, displayValue);
}
uint32_t ORVA_SET_VIDEO_SATURATION_EX(void* handle, uint32_t value, uint32_t displayValue) {
  return SetAdjustmentEx(__func__, handle, Saturation, value, displayValue);
}

uint32_t ORVA_GET_VIDEO_SHARPNESS(void* handle, uint32_t* value) {
  return GetAdjustment(__func__, handle, Sharpness, value, nullptr);
}
uint32_t ORVA_SET_VIDEO_SHARPNESS(void* handle, uint32_t value) {
  return SetAdjustment(__func__, handle, Sharpness, value);
}
uint32_t ORVA_GET_VIDEO_SHARPNESS_EX(void* handle, uint32_t* value, uint32_t* displayValue) {
  return GetAdjustment(__func__, handle, Sharpness, value, displayValue);
}
uint32_t ORVA_SET_VIDEO_SHARPNESS_EX(void* handle, uint32_t value, uint32_t displayValue) {
  return SetAdjustmentEx(__func__, handle, Sharpness, value, displayValue);
}

uint32_t ORVA_GET_VIDEO_PROCAMP_PROPERTY_RANGE_EX(void* handle, uint32_t property, uint32_t* low, uint32_t* high,
                                                  uint32_t* standard) {
  return GetRange(__func__, handle, LUMSDK_GET_VIDEOPROCAMP_PROPERTY_RANGE, property, low, high, standard);
}

uint32_t ORVA_GET_CAMERA_BACKLIGHTCOMP(void* handle, uint32_t* value, uint32_t* automatic) {
  return GetCamera(__func__, handle, backlight, value, automatic);
}
uint32_t ORVA_SET_CAMERA_BACKLIGHTCOMP(void* handle, uint32_t value, uint32_t automatic) {
  return SetCamera(__func__, handle, backlight, value, automatic);
}

uint32_t ORVA_GET_CAMERA_GAIN(void* handle, uint32_t* value, uint32_t* automatic) {
  return GetCamera(__func__, handle, gain, value, automatic);
}
uint32_t ORVA_SET_CAMERA_GAIN(void* handle, uint32_t value, uint32_t automatic) {
  return SetCamera(__func__, handle, gain, value, automatic);
}

uint32_t ORVA_GET_CAMERA_GAMMA(void* handle, uint32_t* value, uint32_t* automatic) {
  return GetCamera(__func__, handle, gammaCurve, value, automatic);
}
uint32_t ORVA_SET_CAMERA_GAMMA(void* handle, uint32_t value, uint32_t automatic) {
  return SetCamera(__func__, handle, gammaCurve, value, automatic);
}

uint32_t ORVA_GET_CAMERA_WHITE_BALANCE(void* handle, uint32_t* value, uint32_t* automatic) {
  return GetCamera(__func__, handle, whiteBalance, value, automatic);
}
uint32_t ORVA_SET_CAMERA_WHITE_BALANCE(void* handle, uint32_t value, uint32_t automatic) {
  return SetCamera(__func__, handle, whiteBalance, value, automatic);
}

uint32_t ORVA_GET_CAMERA_EXPOSURE(void* handle, uint32_t* value, uint32_t* automatic) {
  return GetCamera(__func__, handle, exposure, value, automatic);
}
uint32_t ORVA_SET_CAMERA_EXPOSURE(void* handle, uint32_t value, uint32_t automatic) {
  return SetCamera(__func__, handle, exposure, value, automatic);
}

uint32_t ORVA_GET_CAMERA_FOCUS(void* handle, uint32_t* value, uint32_t* automatic) {
  return GetCamera(__func__, handle, focus, value, automatic);
}
uint32_t ORVA_SET_CAMERA_FOCUS(void* handle, uint32_t value, uint32_t automatic) {
  return SetCamera(__func__, handle, focus, value, automatic);
}

uint32_t ORVA_GET_CAMERA_POWERLINE_FREQUENCY(void* handle, uint32_t* value) {
  return GetCamera(__func__, handle, powerLine, value);
}
uint32_t ORVA_SET_CAMERA_POWERLINE_FREQUENCY(void* handle, uint32_t value) {
  return SetCamera(__func__, handle, powerLine, value);
}

uint32_t ORVA_GET_CAMERA_FOV(void* handle, uint32_t* value) { return GetCamera(__func__, handle, fieldOfView, value); }
uint32_t ORVA_SET_CAMERA_FOV(void* handle, uint32_t value) { return SetCamera(__func__, handle, fieldOfView, value); }

uint32_t ORVA_GET_CAMERA_ZOOM(void* handle, uint32_t* value) { return GetCamera(__func__, handle, zoom, value); }
uint32_t ORVA_SET_CAMERA_ZOOM(void* handle, uint32_t value) { return SetCamera(__func__, handle, zoom, value); }

uint32_t ORVA_GET_CAMERA_CONTROL_PROPERTY_RANGE_EX(void* handle, uint32_t property, uint32_t* low, uint32_t* high,
                                                   uint32_t* standard) {
  return GetRange(__func__, handle, LUMSDK_GET_CAMERACONTROL_PROPERTY_RANGE, property, low, high, standard);
}

uint32_t ORVA_CAMERA_ENUMERATION(const char** name, uint32_t restart) {
  return Enumerate(__func__, LUMSDK_CAMERA_ENUMERATION, nullptr, name, restart);
}
uint32_t ORVA_CAMERA_ENUMERATION_W(const char16_t** name, uint32_t restart) {
  return Enumerate(__func__, LUMSDK_CAMERA_ENUMERATION, name, nullptr, restart);
}

uint32_t ORVA_SOUNDCARD_ENUMERATION(const char** name, uint32_t restart) {
  return Enumerate(__func__, LUMSDK_SOUNDCARD_ENUMERATION, nullptr, name, restart);
}
uint32_t ORVA_SOUNDCARD_ENUMERATION_W(const char16_t** name, uint32_t restart) {
  return Enumerate(__func__, LUMSDK_SOUNDCARD_ENUMERATION, name, nullptr, restart);
}

uint32_t ORVA_SET_DEFAULT_CAMERA(const char* name) {
  return Export([&] {
    const Status result = default_names::SetCamera(name) ? status::Success : status::InvalidArgument;
    return Logged(result, "ORVA_SET_DEFAULT_CAMERA( %s, %s )", name, default_names::Camera());
  });
}

uint32_t ORVA_SET_DEFAULT_SOUNDCARD(const char* firstName, const char* secondName) {
  return Export([&] {
    const Status result =
        default_names::SetSoundCards(firstName, secondName) ? status::Success : status::InvalidArgument;
    return Logged(result, "ORVA_SET_DEFAULT_SOUNDCARD( %s, %s, %s, %s )", firstName, secondName,
                  default_names::SoundCard(input::FirstSoundCard), default_names::SoundCard(input::SecondSoundCard));
  });
}

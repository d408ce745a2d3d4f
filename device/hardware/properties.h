// This module reads and writes these numbered properties of capture components.
#pragma once

#include "core/api/failure.h"
#include "core/api/status.h"
#include "engine/api/capture.h"

namespace orva::device {

namespace property {
inline constexpr uint32_t Identity = 0, LinkSpeed = 11, FollowInput = 12, Information = 20, SubIdentity = 23;
inline constexpr uint32_t Deinterlacing = 200;
inline constexpr uint32_t DetectedRate = 208, DetectedSize = 210, Proportions = 213, RateIsFractional = 241,
                          DetectedSampleRate = 253;
inline constexpr uint32_t TelevisionWidth = 214, SecondStreamIsOn = 214; // The card decides which of the two it is.
inline constexpr uint32_t ClearedAtStart = 215, SetAtStart = 218, KeptOverRuns = 243;
inline constexpr uint32_t OutputIsForced = 220, OutputSize = 233;
inline constexpr uint32_t SignalIsInterlaced = 223, SignalIsUltraHd = 504;
inline constexpr uint32_t AncillaryIsOn = 236, AncillaryLines = 237;
inline constexpr uint32_t InputSignals = 239, Standby = 250, OfTheAudioPart = 251, AudioInput = 255;
inline constexpr uint32_t EncoderChips = 273, EncodersAreOff = 610;
inline constexpr uint32_t HdrRange = 380, HdrSignalling = 394, ToneMapping = 722;
inline constexpr uint32_t ColorFix = 385; // The library keeps this value, and never sends it to the card.
inline constexpr uint32_t BitRate = 403, Gop = 405, RateMode = 407;
inline constexpr uint32_t Profile = 412, Aspect = 413, Level = 414, Entropy = 415, EncoderCrop = 423;
inline constexpr uint32_t ColorMetadata[] = {720, 721};
inline constexpr uint32_t PreviewQueueSize = 733, PreviewBuffer = 734;
inline constexpr uint32_t ChangesFormat = 801;
inline constexpr uint32_t OsdLine = 920, OsdText = 921;
inline constexpr uint32_t Upload = 985, UploadIndex = 986, UploadByte = 987, SecondUpload = 988;
inline constexpr uint32_t KvmKeyboard = 1000, KvmMouse = 1001, KvmTouch = 1002;
inline constexpr uint32_t TextBytes = 260; // size of the values of Information and OsdText
} // namespace property

namespace compression { // properties of the card's own encoder
inline constexpr uint32_t Gop = 0, Quality = 1, KeyFrameNow = 2, Mode = 3, BitRate = 4, Size = 8, FrameSkip = 9;
inline constexpr uint32_t BFrames = 10, FrameRate = 13;
constexpr uint32_t Pair(uint32_t first, uint32_t second) { return first << 12 | second; }
} // namespace compression

// The result is 0 when the component doesn't know the property.
inline uint32_t ReadProperty(EngineHandle component, uint32_t id) {
  uint32_t value = 0;
  LUMSDK_GET_CUSTOM_PROPERTY(component, id, &value);
  return value;
}

// A call returns this status when it needs a part that the device doesn't have.
inline Status FailWithout(const char* part) { return Fail(status::NotUsable, "the device has no %s", part); }

// A device may lack the component. That gives a status, as does a refusal of the engine's call.
template <class Function, class... Arguments>
Status Ask(EngineHandle component, Function function, Arguments... arguments) {
  if (component < 0) return FailWithout("video, audio or window for this call");
  return SuccessIf(function(component, arguments...),
                   "the device does not have that property, or has refused the value");
}

} // namespace orva::device

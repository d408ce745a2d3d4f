#include "core/encoder_settings.h"

#include "core/api/failure.h"

#include <algorithm>

namespace orva {
namespace {

// These are the highest values. Some settings refuse a higher one, others bring it down.
namespace highest {
constexpr uint32_t Format = 42, Profile = 4, Level = 62, Mode = 4, AudioFormat = 14, DeviceEncoderMode = 3;
constexpr uint32_t Entropy = 1, Complexity = 6, Quality = 10000, Layers = 5, Gop = 255, BFrames = 255, Slices = 255;
} // namespace highest

bool IsAtMost(const char* name, uint32_t value, uint32_t limit) {
  return value == Keep || IsInRange(name, value, 0, limit);
}
void Limit(uint32_t& value, uint32_t limit) {
  if (value != Keep) value = std::min(value, limit);
}
void Store(uint32_t& stored, uint32_t value) {
  if (value != Keep) stored = value;
}

bool CodecValuesAreValid(const EncoderSettings& values) {
  return IsAtMost("the video format", values.format, highest::Format) &&
         IsAtMost("the profile", values.profile, highest::Profile) &&
         IsAtMost("the level", values.level, highest::Level) &&
         IsAtMost("the rate control mode", values.mode, highest::Mode);
}

} // namespace

Status StoreDynamicValues(uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop, EncoderSettings* stored) {
  if (!IsAtMost("the rate control mode", mode, highest::Mode)) return status::InvalidArgument;
  Limit(quality, highest::Quality);
  Limit(gop, highest::Gop);
  Store(stored->mode, mode);
  Store(stored->quality, quality);
  Store(stored->bitRate, bitRate);
  Store(stored->gop, gop);
  return status::Success;
}

EncoderSettings CheckedEncoderSettings::GetVideoSettings() const {
  const std::lock_guard guard(lock);
  return settings;
}

void CheckedEncoderSettings::StoreCodecValues(EncoderSettings values, EncoderType typeForThreads) {
  Limit(values.entropy, highest::Entropy);
  Limit(values.complexity, highest::Complexity);
  Limit(values.quality, highest::Quality);
  Limit(values.layers, highest::Layers);
  Limit(values.gop, highest::Gop);
  Limit(values.bFrames, highest::BFrames);
  Limit(values.slices, highest::Slices);
  constexpr uint32_t EncoderSettings::*kept[] = {
      &EncoderSettings::format,     &EncoderSettings::profile,  &EncoderSettings::level,   &EncoderSettings::entropy,
      &EncoderSettings::complexity, &EncoderSettings::mode,     &EncoderSettings::quality, &EncoderSettings::bitRate,
      &EncoderSettings::gop,        &EncoderSettings::bFrames,  &EncoderSettings::slices,  &EncoderSettings::interleave,
      &EncoderSettings::layers,     &EncoderSettings::sceneCut, &EncoderSettings::cbr};
  for (const auto member : kept) Store(settings.*member, values.*member);
  for (int i = 0; i < 2; ++i) {
    Store(settings.rateControl[i], values.rateControl[i]);
    Store(settings.qp[i], values.qp[i]);
    Store(settings.vbv[i], values.vbv[i]);
  }
  settings.multiThread = values.multiThread != Keep ? values.multiThread : typeForThreads == EncoderType::Software;
}

void CheckedEncoderSettings::StoreGeometry(const EncoderSettings& values) {
  if (values.cropWidth != Keep && values.cropHeight != Keep) {
    Store(settings.cropX, values.cropX);
    Store(settings.cropY, values.cropY);
    settings.cropWidth = values.cropWidth;
    settings.cropHeight = values.cropHeight;
  }
  if (values.destinationWidth != Keep && values.destinationHeight != Keep) {
    settings.destinationWidth = values.destinationWidth;
    settings.destinationHeight = values.destinationHeight;
  }
  Store(settings.frameSkip, values.frameSkip);
  Store(settings.targetFrameRate, values.targetFrameRate);
}

Status CheckedEncoderSettings::SetSoftwareValues(const EncoderSettings& values) {
  const bool needsIntel = values.format == video::H264Stereo || values.format == video::H264Vc;
  if (!IsInRange("the encoder type", values.type, 0, uint32_t(EncoderType::NvidiaNvEnc)) ||
      !CodecValuesAreValid(values))
    return status::InvalidArgument;
  if (needsIntel && values.type != uint32_t(EncoderType::Intel))
    return Fail(status::InvalidArgument, "video format %u needs the Intel encoder, not type %u", values.format,
                values.type);
  settings.gpu = values.gpu;
  settings.type = values.type;
  StoreCodecValues(values, EncoderType(values.type));
  for (int i = 0; i < 2; ++i) Store(settings.aspect[i], values.aspect[i]);
  return status::Success;
}

Status CheckedEncoderSettings::SetVideoProperty(const EncoderSettings& values) {
  const std::lock_guard guard(lock);
  if (const Status result = SetSoftwareValues(values)) return result;
  if (values.deviceEncoderMode != Keep)
    settings.deviceEncoderMode = std::min(values.deviceEncoderMode, highest::DeviceEncoderMode);
  StoreGeometry({});
  return status::Success;
}

Status CheckedEncoderSettings::SetVideoPropertyEx(const EncoderSettings& values, double frameRate) {
  const std::lock_guard guard(lock);
  EncoderSettings wanted = values;
  constexpr uint32_t BroadcastPreset = 7;
  if (values.complexity == BroadcastPreset) {
    wanted.profile = 2;
    wanted.complexity = 3;
    wanted.level = std::max(values.level == Keep ? settings.level : values.level, 42u);
    wanted.entropy = wanted.mode = 1;
    // A key frame comes every two seconds.
    wanted.gop = frameRate > 0 ? uint32_t(std::min(2 * frameRate + 0.5, double(highest::Gop))) : 0;
    wanted.bFrames = values.type == uint32_t(EncoderType::Software) ? 3 : 7;
  }
  if (const Status result = SetSoftwareValues(wanted)) return result;
  settings.deviceEncoderMode = 0;
  StoreGeometry(values);
  return status::Success;
}

Status CheckedEncoderSettings::SetHardwareValues(const EncoderSettings& values) {
  if (!CodecValuesAreValid(values)) return status::InvalidArgument;
  settings.type = uint32_t(EncoderType::Device);
  StoreCodecValues(values, EncoderType(values.type));
  if (values.aspect[0] != Keep && values.aspect[1] != Keep) std::copy_n(values.aspect, 2, settings.aspect);
  return status::Success;
}

Status CheckedEncoderSettings::SetVideoHardwareEncoderProperty(const EncoderSettings& values) {
  const std::lock_guard guard(lock);
  if (!IsAtMost("the device encoder mode", values.deviceEncoderMode, highest::DeviceEncoderMode))
    return status::InvalidArgument;
  if (const Status result = SetHardwareValues(values)) return result;
  Store(settings.deviceEncoderMode, values.deviceEncoderMode);
  StoreGeometry({.frameSkip = values.frameSkip, .targetFrameRate = values.targetFrameRate});
  return status::Success;
}

Status CheckedEncoderSettings::SetVideoHardwareEncoderPropertyEx(const EncoderSettings& values) {
  const std::lock_guard guard(lock);
  if (const Status result = SetHardwareValues(values)) return result;
  settings.deviceEncoderMode = 0;
  StoreGeometry(values);
  return status::Success;
}

Status CheckedEncoderSettings::SetVideoDynamicPropertyEx(uint32_t mode, uint32_t quality, uint32_t bitRate,
                                                         uint32_t gop) {
  const std::lock_guard guard(lock);
  return StoreDynamicValues(mode, quality, bitRate, gop, &settings);
}

AudioEncoderSettings CheckedEncoderSettings::GetAudioSettings() const {
  const std::lock_guard guard(lock);
  return audioSettings;
}

Status CheckedEncoderSettings::SetAudioPropertyEx(uint32_t format, uint32_t bitRate) {
  if (!IsAtMost("the audio format", format, highest::AudioFormat)) return status::InvalidArgument;
  const std::lock_guard guard(lock);
  Store(audioSettings.format, format);
  Store(audioSettings.bitRate, bitRate);
  return status::Success;
}

} // namespace orva

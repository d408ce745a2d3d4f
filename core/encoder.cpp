#include "core/encoder.h"

#include "core/api/failure.h"
#include "core/api/status.h"
#include "core/runtime/log.h"

#include <algorithm>
#include <atomic>
#include <string>
#include <utility>

namespace orva {
namespace {

constexpr uint32_t Instances = 64; // indexes that are tried until one is free

// The highest value of each setting. A higher one is refused by some and brought down to it by others.
namespace highest {
constexpr uint32_t Format = 42, Profile = 4, Level = 62, Mode = 4, AudioFormat = 14, DeviceEncoderMode = 3;
constexpr uint32_t Entropy = 1, Complexity = 6, Quality = 10000, Layers = 5, Gop = 255, BFrames = 255, Slices = 255;
} // namespace highest

struct UseCounters {
  std::atomic<uint32_t> software = 0, intel = 0;
  std::atomic<uint32_t> amd[MaxGpus] = {}, cuda[MaxGpus] = {}, nvEnc[MaxGpus] = {};

  std::atomic<uint32_t>* Of(EncoderType type, uint32_t gpu) {
    const bool isCard = gpu < MaxGpus;
    switch (type) {
      case EncoderType::Software:
        return &software;
      case EncoderType::Intel:
        return &intel;
      case EncoderType::Amd:
        return isCard ? &amd[gpu] : nullptr;
      case EncoderType::NvidiaCuda:
        return isCard ? &cuda[gpu] : nullptr;
      case EncoderType::NvidiaNvEnc:
        return isCard ? &nvEnc[gpu] : nullptr;
      case EncoderType::Device:
        break;
    }
    return nullptr;
  }
};
UseCounters useCounters;

struct VideoName {
  uint32_t format;
  EncoderType type;
  const char* name;
};
constexpr VideoName videoNames[] = {
    {video::H264, EncoderType::Software, "Tolvek Brisan Encoder (H.264)"},
    {video::H264, EncoderType::Intel, "Tolvek Brisan Intel Encoder (H.264)"},
    {video::H264, EncoderType::Amd, "Tolvek Brisan Amd Vce Encoder (H.264)"},
    {video::H264, EncoderType::NvidiaCuda, "Tolvek Brisan Nvidia Cuda Encoder (H.264)"},
    {video::H264, EncoderType::NvidiaNvEnc, "Tolvek Brisan Nvidia NvEnc Encoder (H.264)"},
    {video::Mpeg2, EncoderType::Software, "Tolvek Brisan Encoder (MPEG2)"},
    {video::Mpeg2, EncoderType::Intel, "Tolvek Brisan Intel Encoder (MPEG2)"},
    {video::H264Stereo, EncoderType::Intel, "Tolvek Brisan Intel Encoder (H.264 3D)"},
    {video::H264Vc, EncoderType::Intel, "Tolvek Brisan Intel Encoder (H.264 VC)"},
    {video::H265, EncoderType::Software, "Tolvek Brisan Encoder (H.265)"},
    {video::H265, EncoderType::Intel, "Tolvek Brisan Intel Encoder (H.265)"},
    {video::H265, EncoderType::Amd, "Tolvek Brisan Amd Vce Encoder (H.265)"},
    {video::H265, EncoderType::NvidiaNvEnc, "Tolvek Brisan Nvidia NvEnc Encoder (H.265)"},
    {video::Av1, EncoderType::Software, "Tolvek Brisan Encoder (AV1)"},
    {video::Av1, EncoderType::Intel, "Tolvek Brisan Intel Encoder (AV1)"},
    {video::Av1, EncoderType::Amd, "Tolvek Brisan Amd Vce Encoder (AV1)"},
    {video::Av1, EncoderType::NvidiaNvEnc, "Tolvek Brisan Nvidia NvEnc Encoder (AV1)"},
};

struct AudioName {
  uint32_t format;
  const char* name;
};
constexpr AudioName audioNames[] = {
    {audio::Aac, "Tolvek Brisan Encoder (AAC)"},
    {audio::AacAdts, "Tolvek Brisan Encoder (AAC.ADTS)"},
    {audio::Mp2, "Tolvek Brisan Encoder (MP2)"},
    {audio::Mp3, "Tolvek Brisan Encoder (MP3)"},
    {audio::Opus, "Tolvek Brisan Encoder (OPUS)"},
    {audio::Ac3, "Tolvek Brisan Encoder (AC3)"},
    {audio::G711ALaw, "Tolvek Brisan Encoder (G711.ALAW)"},
    {audio::G711ULaw, "Tolvek Brisan Encoder (G711.ULAW)"},
    {audio::G722, "Tolvek Brisan Encoder (G722)"},
    {audio::G726, "Tolvek Brisan Encoder (G726)"},
};

struct RawFormat {
  uint32_t format, colorSpace;
};
constexpr RawFormat rawFormats[] = {{20, color::Yuy2}, {22, color::Yv12},  {23, color::I420},  {24, color::Y800},
                                    {25, color::Nv12}, {26, color::Yv24},  {30, color::Y416},  {31, color::P210},
                                    {32, color::P010}, {41, color::Bgr24}, {42, color::Bgra32}};

// Raw "encoders" pass the frame on in their own layout, whatever the vendor.
std::string RawName(uint32_t format, uint32_t colorSpace, bool takesAnyLayout) {
  const ColorSpaceLayout* layout = FindColorSpace(RawColorSpace(format, colorSpace));
  if (!layout || !(takesAnyLayout || std::ranges::count(rawFormats, layout->code, &RawFormat::colorSpace))) return "";
  return "Tolvek Brisan Encoder (" + std::string(layout->name) + ")";
}

std::string VideoComponentName(uint32_t format, EncoderType type, uint32_t colorSpace, bool takesAnyRawLayout) {
  for (const VideoName& entry : videoNames)
    if (entry.format == format && entry.type == type) return entry.name;
  return RawName(format, colorSpace, takesAnyRawLayout);
}

const char* AudioComponentName(uint32_t format) {
  for (const AudioName& entry : audioNames)
    if (entry.format == format) return entry.name;
  return nullptr;
}

EngineHandle CreateAnyInstance(const std::string& name, const EncoderRecord& record) {
  EngineHandle handle = NoComponent;
  for (uint32_t index = 0; index < Instances && handle < 0 && !name.empty(); ++index)
    handle = LUMSDK_CREATE(name.c_str(), index, record);
  return handle;
}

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

uint32_t RawColorSpace(uint32_t format, uint32_t colorSpace) {
  if (format == video::Raw) return colorSpace;
  for (const RawFormat& raw : rawFormats)
    if (raw.format == format) return raw.colorSpace;
  return NoColorSpace;
}

uint32_t StreamFourCc(uint32_t videoFormat, uint32_t colorSpace) {
  switch (videoFormat) {
    case video::H264:
    case video::H264Stereo:
    case video::H264Vc:
      return color::H264;
    case video::Mpeg2:
      return color::Mpg2;
    case video::H265:
      return color::H265;
    case video::Av1:
      return color::Av01;
    default:
      return RawColorSpace(videoFormat, colorSpace);
  }
}

uint32_t EncodersInUse(EncoderType type, uint32_t gpu) {
  const std::atomic<uint32_t>* counter = useCounters.Of(type, gpu);
  return counter ? counter->load() : 0;
}

CAVEncoder::~CAVEncoder() { Destroy(false); }

// ---- Life ----------------------------------------------------------------------------------------------------------

bool CAVEncoder::Create() {
  const std::scoped_lock guard(videoLock, audioLock);
  if (!CreateVideoComponent()) return false;
  if (!CreateAudioComponent()) {
    DestroyComponents();
    return false;
  }
  const uint32_t profileCode = ProfileCode();
  if (!SetVideoComponentFormat() || !SetAudioComponentFormat()) {
    WriteLog("CAVEncoder::Create( %08X, %08X [CP:%08X] ) FAIL!!", videoHandle, audioHandle, profileCode);
    DestroyComponents();
    return false;
  }
  WriteLog("CAVEncoder::Create( %08X, %08X [CP:%08X] ) SUCCESS!!", videoHandle, audioHandle, profileCode);
  cropInForce = {settings.cropX, settings.cropY, settings.cropWidth, settings.cropHeight};
  return true;
}

bool CAVEncoder::CreateEx(const uint32_t* metadata, uint32_t newExtraValue, uint32_t newAudioExtraValue) {
  {
    const std::scoped_lock guard(videoLock, audioLock);
    hasColorMetadata = metadata != nullptr;
    if (metadata) std::copy_n(metadata, std::size(colorMetadata), colorMetadata);
    extraValue = newExtraValue;
    audioExtraValue = newAudioExtraValue;
  }
  return Create();
}

bool CAVEncoder::CreateVideoComponent() {
  const EncoderType type = EncoderType(settings.type);
  if (type == EncoderType::Device || !width || !height) return true;
  EncoderRecord record;
  if (type >= EncoderType::Amd) record = {on_process_encoder_buffer, this};
  videoHandle = CreateAnyInstance(VideoComponentName(settings.format, type, colorSpace, takesAnyRawLayout), record);
  if (videoHandle >= 0) {
    IncrementUseCount();
    return true;
  }
  WriteLog("CAVEncoder::Create( Video: %08X ) FAIL!!", videoHandle);
  return false;
}

bool CAVEncoder::CreateAudioComponent() {
  audioFrameBytes = 0;
  const char* name = AudioComponentName(audioSettings.format);
  if (!name || !channels || !bitsPerSample || !sampleRate) return true;
  audioHandle = CreateAnyInstance(name, {});
  if (audioHandle >= 0) return true;
  WriteLog("CAVEncoder::Create( Audio: %08X ) FAIL!!", audioHandle);
  return false;
}

bool CAVEncoder::SetVideoComponentFormat() {
  const EncoderSettings& s = settings;
  const VideoEncoderSettings values = {
      .colorSpace = colorSpace,
      .width = width,
      .height = height,
      .frameRate = frameRate,
      .profile = s.profile,
      .level = s.level,
      .entropy = s.entropy,
      .mode = s.mode,
      .bitRate = s.bitRate,
      .quality = s.quality,
      .gop = s.gop,
      .interleaved = interleaved == 1 || s.interleave == 1,
      .bFrames = s.bFrames,
      .slices = s.slices,
      .layers = s.layers,
      .sceneCut = s.sceneCut,
      .rateControl = {s.rateControl[0], s.rateControl[1]},
      .qp = {s.qp[0], s.qp[1]},
      .vbv = {s.vbv[0], s.vbv[1]},
      .cbr = s.cbr,
      .aspectX = s.aspect[0],
      .aspectY = s.aspect[1],
      .profileCode = ProfileCode(),
      .gpu = s.gpu,
      .colorMetadata = hasColorMetadata ? colorMetadata : nullptr,
      .extraValue = extraValue,
  };
  return videoHandle < 0 || LUMSDK_SET_FORMAT_EX(videoHandle, values);
}

bool CAVEncoder::SetAudioComponentFormat() {
  if (audioHandle < 0) return true;
  if (!LUMSDK_SET_FORMAT(audioHandle, channels, bitsPerSample, sampleRate, audioSettings.bitRate, audioExtraValue))
    return false;
  uint32_t samples = 0;
  LUMSDK_CODEC_GET_FRAME_SIZE(audioHandle, &samples);
  audioFrameBytes = bitsPerSample / 8 * samples * channels;
  return true;
}

// The engine's speed presets: 1..6 and 8 for software encoders, 0..6 for the others.
uint32_t CAVEncoder::ProfileCode() const {
  constexpr uint32_t SlowestInSoftware = 8, SeveralThreads = 0x80000000;
  const uint32_t complexity = settings.complexity;
  const bool isSoftware = settings.type == uint32_t(EncoderType::Software);
  const uint32_t inSoftware = complexity == highest::Complexity ? SlowestInSoftware : complexity + 1;
  return (isSoftware ? inSoftware : complexity) | (settings.multiThread ? SeveralThreads : 0);
}

void CAVEncoder::DestroyComponents() {
  LUMSDK_DESTROY(std::exchange(videoHandle, NoComponent));
  LUMSDK_DESTROY(std::exchange(audioHandle, NoComponent));
  DecrementUseCount();
}

void CAVEncoder::IncrementUseCount() {
  useCounter = useCounters.Of(EncoderType(settings.type), settings.gpu);
  if (useCounter) ++*useCounter;
}

void CAVEncoder::DecrementUseCount() {
  if (useCounter) --*useCounter;
  useCounter = nullptr;
}

void CAVEncoder::Destroy(bool log) {
  const std::scoped_lock guard(videoLock, audioLock);
  if (log) WriteLog("CAVEncoder::Destroy()");
  DestroyComponents();
  isKeyFrameOwed = false;
  pacing = {};
  static_cast<CAVBase&>(*this) = CAVBase();
}

void CAVEncoder::Run() {
  const std::scoped_lock guard(videoLock, audioLock);
  WriteLog("CAVEncoder::Run()");
  LUMSDK_RUN(videoHandle);
  LUMSDK_RUN(audioHandle);
}

void CAVEncoder::Stop() {
  const std::scoped_lock guard(videoLock, audioLock);
  WriteLog("CAVEncoder::Stop()");
  LUMSDK_STOP(videoHandle);
  LUMSDK_STOP(audioHandle);
}

// ---- Encoding ------------------------------------------------------------------------------------------------------

// False: this frame is left out to keep the wanted rate.
bool CAVEncoder::PaceFrame() {
  if (settings.frameSkip) return pacing.credit++ % (uint64_t(settings.frameSkip) + 1) == 0;
  if (!settings.targetFrameRate) return true;
  pacing.credit += pacing.outputRate;
  if (pacing.credit < pacing.inputRate) return false;
  pacing.credit -= pacing.inputRate;
  return true;
}

bool CAVEncoder::EncodeVideo(const FrameView& frame, uint64_t time, bool makeKeyFrame, Packet* out) {
  const std::lock_guard guard(videoLock);
  if (videoHandle < 0) return false;
  *out = {};
  isKeyFrameOwed |= makeKeyFrame;
  if (!PaceFrame()) return true;
  return LUMSDK_CODEC_ENCODE_EX(videoHandle, frame, std::exchange(isKeyFrameOwed, false), time, out);
}

bool CAVEncoder::DrainVideo(Packet* out) {
  const std::lock_guard guard(videoLock);
  return LUMSDK_CODEC_DRAIN(videoHandle, out);
}

bool CAVEncoder::EncodeAudio(const uint8_t* pcm, uint32_t length, uint64_t time, Packet* out) {
  const std::lock_guard guard(audioLock);
  if (audioHandle >= 0) return LUMSDK_CODEC_ENCODE(audioHandle, pcm, length, time, out);
  *out = {const_cast<uint8_t*>(pcm), length, 1, time, time}; // PCM passes through
  return true;
}

bool CAVEncoder::DrainAudio(Packet* out) {
  const std::lock_guard guard(audioLock);
  return LUMSDK_CODEC_DRAIN(audioHandle, out);
}

int CAVEncoder::on_process_encoder_buffer(double time, uint8_t* data, uint32_t length, uint32_t flags, void* encoder) {
  const CAVEncoder& self = *static_cast<CAVEncoder*>(encoder);
  return self.frameCallback ? self.frameCallback(time, data, length, flags, self.frameCallbackContext) : 1;
}

// ---- Settings ------------------------------------------------------------------------------------------------------

EncoderSettings CAVEncoder::GetVideoSettings() const {
  const std::lock_guard guard(videoLock);
  return settings;
}

void CAVEncoder::StoreCodecValues(EncoderSettings values, EncoderType typeForThreads) {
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

void CAVEncoder::StoreGeometry(const EncoderSettings& values) {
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

Status CAVEncoder::SetSoftwareValues(const EncoderSettings& values, EncodedFrameCallback callback, void* context) {
  const bool needsIntel = values.format == video::H264Stereo || values.format == video::H264Vc;
  if (!IsInRange("the encoder type", values.type, 0, uint32_t(EncoderType::NvidiaNvEnc)) ||
      !CodecValuesAreValid(values))
    return status::InvalidArgument;
  if (needsIntel && values.type != uint32_t(EncoderType::Intel))
    return Fail(status::InvalidArgument, "video format %u needs the Intel encoder, not type %u", values.format,
                values.type);
  settings.gpu = values.gpu;
  settings.type = values.type;
  frameCallback = callback;
  frameCallbackContext = context;
  StoreCodecValues(values, EncoderType(values.type));
  for (int i = 0; i < 2; ++i) Store(settings.aspect[i], values.aspect[i]);
  return status::Success;
}

Status CAVEncoder::SetVideoProperty(const EncoderSettings& values, EncodedFrameCallback callback, void* context) {
  const std::lock_guard guard(videoLock);
  if (const Status result = SetSoftwareValues(values, callback, context)) return result;
  if (values.deviceEncoderMode != Keep)
    settings.deviceEncoderMode = std::min(values.deviceEncoderMode, highest::DeviceEncoderMode);
  StoreGeometry({});
  return status::Success;
}

Status CAVEncoder::SetVideoPropertyEx(const EncoderSettings& values, EncodedFrameCallback callback, void* context) {
  const std::lock_guard guard(videoLock);
  EncoderSettings wanted = values;
  constexpr uint32_t BroadcastPreset = 7;
  if (values.complexity == BroadcastPreset) {
    wanted.profile = 2;
    wanted.complexity = 3;
    wanted.level = std::max(values.level == Keep ? settings.level : values.level, 42u);
    wanted.entropy = wanted.mode = 1;
    wanted.gop = frameRate > 0 ? uint32_t(std::min(2 * frameRate + 0.5, double(highest::Gop))) : 0; // two seconds
    wanted.bFrames = values.type == uint32_t(EncoderType::Software) ? 3 : 7;
  }
  if (const Status result = SetSoftwareValues(wanted, callback, context)) return result;
  settings.deviceEncoderMode = 0;
  StoreGeometry(values);
  return status::Success;
}

Status CAVEncoder::SetHardwareValues(const EncoderSettings& values) {
  if (!CodecValuesAreValid(values)) return status::InvalidArgument;
  settings.type = uint32_t(EncoderType::Device);
  frameCallback = nullptr;
  frameCallbackContext = nullptr;
  StoreCodecValues(values, EncoderType(values.type));
  if (values.aspect[0] != Keep && values.aspect[1] != Keep) std::copy_n(values.aspect, 2, settings.aspect);
  return status::Success;
}

Status CAVEncoder::SetVideoHardwareEncoderProperty(const EncoderSettings& values) {
  const std::lock_guard guard(videoLock);
  if (!IsAtMost("the device encoder mode", values.deviceEncoderMode, highest::DeviceEncoderMode))
    return status::InvalidArgument;
  if (const Status result = SetHardwareValues(values)) return result;
  Store(settings.deviceEncoderMode, values.deviceEncoderMode);
  StoreGeometry({.frameSkip = values.frameSkip, .targetFrameRate = values.targetFrameRate});
  return status::Success;
}

Status CAVEncoder::SetVideoHardwareEncoderPropertyEx(const EncoderSettings& values) {
  const std::lock_guard guard(videoLock);
  if (const Status result = SetHardwareValues(values)) return result;
  settings.deviceEncoderMode = 0;
  StoreGeometry(values);
  return status::Success;
}

Status CAVEncoder::SetVideoDynamicPropertyEx(uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop) {
  const std::lock_guard guard(videoLock);
  if (!IsAtMost("the rate control mode", mode, highest::Mode)) return status::InvalidArgument;
  Limit(quality, highest::Quality);
  Limit(gop, highest::Gop);
  Store(settings.mode, mode);
  Store(settings.quality, quality);
  Store(settings.bitRate, bitRate);
  Store(settings.gop, gop);
  const VideoEncoderSettings change = {
      .mode = settings.mode, .bitRate = settings.bitRate, .quality = settings.quality, .gop = settings.gop};
  LUMSDK_SET_FORMAT_EX(videoHandle, change);
  return status::Success;
}

void CAVEncoder::SetFrameRate(double rate) {
  const std::lock_guard guard(videoLock);
  frameRate = rate;
}

void CAVEncoder::SetPacing(const Pacing& values) {
  const std::lock_guard guard(videoLock);
  pacing = values;
}

Rect CAVEncoder::CropInForce() const {
  const std::lock_guard guard(videoLock);
  return cropInForce;
}

CAVEncoder::AudioSettings CAVEncoder::GetAudioSettings() const {
  const std::lock_guard guard(audioLock);
  return audioSettings;
}

Status CAVEncoder::SetAudioPropertyEx(uint32_t format, uint32_t bitRate) {
  if (!IsAtMost("the audio format", format, highest::AudioFormat)) return status::InvalidArgument;
  const std::lock_guard guard(audioLock);
  Store(audioSettings.format, format);
  Store(audioSettings.bitRate, bitRate);
  return status::Success;
}

} // namespace orva

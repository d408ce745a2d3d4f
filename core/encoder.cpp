#include "core/encoder.h"

#include "core/runtime/log.h"
#include "core/video_format.h"
#include "engine/api/codec.h"
#include "engine/api/frame_view.h"
#include "engine/component_names.h"
#include "engine/engine.h"

#include <algorithm>
#include <string>
#include <utility>

namespace orva {
namespace {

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

bool HasVideoEncoder(uint32_t format, EncoderType type) {
  switch (format) {
    case video::H264:
      return true;
    case video::H265:
    case video::Av1:
      return type != EncoderType::NvidiaCuda;
    case video::Mpeg2:
    case video::H264Stereo:
    case video::H264Vc:
      return type == EncoderType::Software || type == EncoderType::Intel;
    default:
      return false;
  }
}

// Raw "encoders" pass the frame on in their own layout, whatever the vendor. The name is empty where there is no
// encoder.
std::string VideoEncoderName(uint32_t format, EncoderType type, uint32_t colorSpace, bool takesAnyRawLayout) {
  if (HasVideoEncoder(format, type)) return EncoderName{type, {Codec::Video, format}}.Text();
  const uint32_t layout = RawColorSpace(format, colorSpace);
  if (!takesAnyRawLayout && !HasRawFormat(layout)) return "";
  return EncoderName{.codec = {Codec::RawVideo, layout}}.Text();
}

// B-frames and fields leave no room for layers.
bool WantsLayers(const EncoderSettings& settings) {
  return settings.format == video::H264 && settings.type == uint32_t(EncoderType::Software) && settings.layers > 1 &&
         !settings.bFrames && !settings.interleave;
}

std::string AudioEncoderName(uint32_t format) {
  return format == audio::Pcm ? "" : EncoderName{.codec = {Codec::Audio, format}}.Text();
}

EngineHandle OpenEncoder(const std::string& name) {
  return name.empty() ? NoComponent : LUMSDK_CREATE(name.c_str(), 0, EncoderRecord());
}

} // namespace

uint32_t EncodersInUse(EncoderType type, uint32_t gpu) {
  const std::atomic<uint32_t>* counter = useCounters.Of(type, gpu);
  return counter ? counter->load() : 0;
}

CAVEncoder::~CAVEncoder() { Destroy(false); }

// ---- Life

bool CAVEncoder::Create(const EncoderSetup& wanted) {
  const std::scoped_lock guard(videoLock, audioLock);
  setup = wanted;
  static_cast<StreamFormat&>(*this) = setup.format;
  if (!CreateVideoComponent()) return false;
  if (!CreateAudioComponent()) {
    DestroyComponents();
    return false;
  }
  const bool isOpen = SetVideoComponentFormat() && SetAudioComponentFormat();
  WriteLog("CAVEncoder::Create( %08X, %08X [CP:%08X] ) %s!!", videoHandle, audioHandle, ProfileCode(),
           isOpen ? "SUCCESS" : "FAIL");
  if (!isOpen) DestroyComponents();
  return isOpen;
}

bool CAVEncoder::CreateVideoComponent() {
  const EncoderType type = EncoderType(setup.settings.type);
  if (type == EncoderType::Device || !width || !height) return true;
  const uint32_t format = WantsLayers(setup.settings) ? video::H264Vc : setup.settings.format;
  videoHandle = OpenEncoder(VideoEncoderName(format, type, colorSpace, setup.takesAnyRawLayout));
  if (videoHandle >= 0) {
    IncrementUseCount();
    return true;
  }
  WriteLog("CAVEncoder::Create( Video: %08X ) FAIL!!", videoHandle);
  return false;
}

bool CAVEncoder::CreateAudioComponent() {
  audioFrameBytes = 0;
  const std::string name = AudioEncoderName(setup.audio.format);
  if (name.empty() || !channels || !bitsPerSample || !sampleRate) return true;
  audioHandle = OpenEncoder(name);
  if (audioHandle >= 0) return true;
  WriteLog("CAVEncoder::Create( Audio: %08X ) FAIL!!", audioHandle);
  return false;
}

bool CAVEncoder::SetVideoComponentFormat() {
  const EncoderSettings& s = setup.settings;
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
      .qp = {s.qp[0], s.qp[1]},
      .vbv = {s.vbv[0], s.vbv[1]},
      .cbr = s.cbr,
      .aspectX = s.aspect[0],
      .aspectY = s.aspect[1],
      .profileCode = ProfileCode(),
      .gpu = s.gpu,
      .colorMetadata = setup.colorMetadata ? setup.colorMetadata->data() : nullptr,
      .picture = setup.picture ? &*setup.picture : nullptr,
      .mostSliceBytes = setup.mostSliceBytes,
  };
  return videoHandle < 0 || LUMSDK_SET_FORMAT_EX(videoHandle, values);
}

bool CAVEncoder::SetAudioComponentFormat() {
  if (audioHandle < 0) return true;
  if (!LUMSDK_SET_FORMAT(audioHandle, channels, bitsPerSample, sampleRate, setup.audio.bitRate)) return false;
  uint32_t samples = 0;
  LUMSDK_CODEC_GET_FRAME_SIZE(audioHandle, &samples);
  audioFrameBytes = bitsPerSample / 8 * samples * channels;
  return true;
}

// The engine has the speed presets 1..6 and 8 for software encoders, and 0..6 for the others.
uint32_t CAVEncoder::ProfileCode() const {
  constexpr uint32_t Slowest = 6, SlowestInSoftware = 8, SeveralThreads = 0x80000000;
  const uint32_t complexity = setup.settings.complexity;
  const bool isSoftware = setup.settings.type == uint32_t(EncoderType::Software);
  const uint32_t inSoftware = complexity == Slowest ? SlowestInSoftware : complexity + 1;
  return (isSoftware ? inSoftware : complexity) | (setup.settings.multiThread ? SeveralThreads : 0);
}

void CAVEncoder::DestroyComponents() {
  LUMSDK_DESTROY(std::exchange(videoHandle, NoComponent));
  LUMSDK_DESTROY(std::exchange(audioHandle, NoComponent));
  DecrementUseCount();
}

void CAVEncoder::IncrementUseCount() {
  useCounter = useCounters.Of(EncoderType(setup.settings.type), setup.settings.gpu);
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
  static_cast<StreamFormat&>(*this) = {};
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

// ---- Encoding

// False means that this frame is left out to keep the wanted rate.
bool CAVEncoder::PaceFrame() {
  EncoderSetup::Pacing& pacing = setup.pacing;
  if (setup.settings.frameSkip) return pacing.credit++ % (uint64_t(setup.settings.frameSkip) + 1) == 0;
  if (!pacing.outputRate) return true;
  pacing.credit += pacing.outputRate;
  if (pacing.credit < pacing.inputRate) return false;
  pacing.credit %= pacing.inputRate;
  return true;
}

void CAVEncoder::NoteMissedFrames(uint64_t count) {
  const std::lock_guard guard(videoLock);
  if (!setup.settings.frameSkip) setup.pacing.credit += count * setup.pacing.outputRate;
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

// ---- Settings

Status CAVEncoder::SetVideoDynamicPropertyEx(uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop) {
  const std::lock_guard guard(videoLock);
  EncoderSettings& settings = setup.settings;
  if (const Status failure = StoreDynamicValues(mode, quality, bitRate, gop, &settings)) return failure;
  const VideoEncoderSettings change = {
      .mode = settings.mode, .bitRate = settings.bitRate, .quality = settings.quality, .gop = settings.gop};
  LUMSDK_SET_FORMAT_EX(videoHandle, change);
  return status::Success;
}

bool CAVEncoder::CodesFields() const {
  const std::lock_guard guard(videoLock);
  return LUMSDK_CODEC_CODES_FIELDS(videoHandle);
}

Rect CAVEncoder::CropInForce() const {
  const std::lock_guard guard(videoLock);
  const EncoderSettings& settings = setup.settings;
  return {settings.cropX, settings.cropY, settings.cropWidth, settings.cropHeight};
}

} // namespace orva

// CAVEncoder: one video and one audio encoder of the media engine held together. Its owner writes the CAVBase fields
// and the settings, opens it, pushes raw buffers through it and hands the output to a CAVFileWriter or a network.
// videoLock guards the video component, settings and pacing, audioLock the audio ones; always video before audio.
#pragma once

#include "companions/engine/api/codec.h"
#include "core/media_format.h"

#include <array>
#include <atomic>
#include <bit>
#include <mutex>

namespace orva {

enum class EncoderType : uint32_t { Software = 0, Device = 1, Intel = 2, Amd = 3, NvidiaCuda = 4, NvidiaNvEnc = 5 };

namespace video {
inline constexpr uint32_t H264 = 0, Mpeg2 = 1, H264Stereo = 2, H264Vc = 3, Raw = 4, H265 = 5, Av1 = 6;
}

// The raw layout behind a video format: format 4 takes the source's color space, others name their own.
inline constexpr uint32_t NoColorSpace = 0xFFFFFFFF;
uint32_t RawColorSpace(uint32_t format, uint32_t colorSpace);

// Every value of a setter: Keep (-1) leaves what is stored.
inline constexpr uint32_t Keep = 0xFFFFFFFF;

struct EncoderSettings {
  uint32_t gpu = 0;
  uint32_t type = 0;   // EncoderType
  uint32_t format = 0; // video::..., or a raw layout by number
  uint32_t profile = 0, level = 41, entropy = 0, complexity = 0, mode = 1, quality = 8000, bitRate = 12582912, gop = 30;
  uint32_t bFrames = 0, interleave = 0, slices = 0, layers = 0, sceneCut = 0, multiThread = 0;
  uint32_t rateControl[2] = {}, qp[2] = {}, vbv[2] = {};
  uint32_t cbr = 0, aspect[2] = {};
  uint32_t deviceEncoderMode = 0;                               // plain calls only
  uint32_t cropX = 0, cropY = 0, cropWidth = 0, cropHeight = 0; // from here on extended calls only
  uint32_t destinationWidth = 0, destinationHeight = 0;
  uint32_t frameSkip = 0, targetFrameRate = 0;
};

// Settings that change nothing: callers put in what their host gave. GPU and type have no such value.
constexpr EncoderSettings KeepAllSettings() {
  std::array<uint32_t, sizeof(EncoderSettings) / sizeof(uint32_t)> words;
  words.fill(Keep);
  auto settings = std::bit_cast<EncoderSettings>(words);
  settings.gpu = settings.type = 0;
  return settings;
}

using EncodedFrameCallback = int (*)(double time, uint8_t* data, uint32_t length, uint32_t keyFrame, void* context);

class CAVEncoder : public CAVBase {
 public:
  CAVEncoder() = default;
  ~CAVEncoder() override;
  CAVEncoder(const CAVEncoder&) = delete;
  CAVEncoder& operator=(const CAVEncoder&) = delete;

  // 1 done, 0 failed.
  uint32_t Create();
  uint32_t CreateEx(const uint32_t* colorMetadata, uint32_t extraValue, uint32_t audioExtraValue);
  uint32_t Destroy(bool log);
  uint32_t Run();
  uint32_t Stop();
  // Out values describe the compressed frame until the next call; length 0 means no output for this input, as
  // with a frame that the pacing leaves out. Drain the video before every Stop, the audio at the end of a recording.
  uint32_t EncodeVideo(const RawFrame& frame, uint64_t time, uint32_t makeKeyFrame, Packet* out);
  uint32_t DrainVideo(Packet* out); // 0 when nothing is held any more
  // At most AudioFrameBytes() a call.
  uint32_t EncodeAudio(const uint8_t* pcm, uint32_t length, uint64_t time, Packet* out);
  uint32_t DrainAudio(Packet* out);

  // Status codes. The Ex forms take crop, destination and frame-rate values, the plain ones the device encoder mode.
  EncoderSettings GetVideoSettings() const;
  uint32_t SetVideoProperty(const EncoderSettings& values, EncodedFrameCallback callback, void* context);
  uint32_t SetVideoPropertyEx(const EncoderSettings& values, EncodedFrameCallback callback, void* context);
  uint32_t SetVideoHardwareEncoderProperty(const EncoderSettings& values);
  uint32_t SetVideoHardwareEncoderPropertyEx(const EncoderSettings& values);
  uint32_t SetVideoDynamicPropertyEx(uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop);
  uint32_t SetAudioPropertyEx(uint32_t type, uint32_t value1, uint32_t value2, uint32_t format, uint32_t bitValue);

  bool HasVideo() const { return videoHandle >= 0; }
  bool HasAudio() const { return audioHandle >= 0; }
  uint32_t AudioFrameBytes() const { return audioFrameBytes; } // PCM of one codec frame, 0 = any
  uint32_t AudioFormat() const { return audioFormat; }
  uint32_t AudioBitValue() const { return audioBitValue; }

  struct Crop {
    uint32_t left = 0, top = 0, right = 0, bottom = 0;
  };
  Crop cropInForce;
  // Fractional pacing: the owner sets step and threshold when it starts recording.
  uint64_t pacingCounter = 0, pacingStep = 0, pacingThreshold = 0;

  // The two locks are open to the owner, which clears run-time values under them before it creates the encoder.
  mutable std::recursive_mutex videoLock;
  mutable std::recursive_mutex audioLock;

 private:
  static int on_process_encoder_buffer(double time, uint8_t* data, uint32_t length, uint32_t flags, void* encoder);
  void StoreCodecValues(EncoderSettings values, EncoderType typeForThreads);
  void StoreGeometry(const EncoderSettings& values);
  uint32_t SetSoftwareValues(const EncoderSettings& values, EncodedFrameCallback callback, void* context);
  uint32_t SetHardwareValues(const EncoderSettings& values);
  bool CreateVideoComponent();
  bool CreateAudioComponent();
  bool SetVideoComponentFormat();
  bool SetAudioComponentFormat();
  void DestroyComponents();
  void IncrementUseCount();
  void DecrementUseCount();
  bool PaceFrame();
  uint32_t ProfileCode() const;

  EncoderSettings settings;
  EngineHandle videoHandle = NoComponent;
  EngineHandle audioHandle = NoComponent;
  EncodedFrameCallback frameCallback = nullptr;
  void* frameCallbackContext = nullptr;
  uint32_t colorMetadata[8] = {};
  bool hasColorMetadata = false;
  uint32_t extraValue = 0, audioExtraValue = 0;
  // In which the open video component counts; the type may change meanwhile.
  std::atomic<uint32_t>* useCounter = nullptr;
  bool isKeyFrameOwed = false; // was asked for with a frame that the pacing left out
  uint32_t audioValue1 = 0, audioValue2 = 0;
  uint32_t audioFormat = 0, audioBitValue = 0, audioFrameBytes = 0;
};

inline constexpr uint32_t MaxGpus = 16;
// Encoders in use, for the host's query. Cards beyond MaxGpus are not counted.
uint32_t EncodersInUse(EncoderType type, uint32_t gpu);

} // namespace orva

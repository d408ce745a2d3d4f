// CAVEncoder: one video and one audio encoder of the media engine. Its owner sets the CAVBase format and the settings,
// calls Create and Run, pushes raw buffers through it and passes the packets to a PacketSink. One that is never created
// serves as a validated store of settings. The methods are thread-safe; the CAVBase fields are not.
#pragma once

#include "companions/engine/api/codec.h"
#include "core/api/status.h"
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
// What the encoder puts out: the FourCC of its codec, or the raw layout.
uint32_t StreamFourCc(uint32_t videoFormat, uint32_t colorSpace);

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

  bool Create();
  bool CreateEx(const uint32_t* colorMetadata, uint32_t extraValue = 0, uint32_t audioExtraValue = 0);
  void Destroy(bool log);
  void Run();
  void Stop();
  // `out` is valid until the next call. Length 0 means no output for this input, as with a frame that the pacing leaves
  // out. Drain the video before every Stop, and the audio at the end of the stream.
  bool EncodeVideo(const FrameView& frame, uint64_t time, bool makeKeyFrame, Packet* out);
  bool DrainVideo(Packet* out); // false when the encoder is empty
  // At most AudioFrameBytes() per call.
  bool EncodeAudio(const uint8_t* pcm, uint32_t length, uint64_t time, Packet* out);
  bool DrainAudio(Packet* out);

  // The Ex forms take crop, destination and frame-rate values, the plain ones the device encoder mode. The callback is
  // for hardware encoders that deliver their packets later.
  EncoderSettings GetVideoSettings() const;
  Status SetVideoProperty(const EncoderSettings& values, EncodedFrameCallback callback = nullptr,
                          void* context = nullptr);
  Status SetVideoPropertyEx(const EncoderSettings& values, EncodedFrameCallback callback = nullptr,
                            void* context = nullptr);
  Status SetVideoHardwareEncoderProperty(const EncoderSettings& values);
  Status SetVideoHardwareEncoderPropertyEx(const EncoderSettings& values);
  Status SetVideoDynamicPropertyEx(uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop);
  void SetFrameRate(double rate); // for a store of settings that several threads use

  // Reduces the frame rate when the settings have a target rate. Each input frame adds `outputRate` to the credit, and
  // is encoded if that reaches `inputRate`: 30 to 25 leaves out every sixth frame. Destroy resets it.
  struct Pacing {
    uint64_t inputRate = 0, outputRate = 0, credit = 0;
  };
  void SetPacing(const Pacing& values);

  struct AudioSettings {
    uint32_t format = audio::Pcm, bitRate = 0;
  };
  AudioSettings GetAudioSettings() const;
  Status SetAudioPropertyEx(uint32_t format, uint32_t bitRate);

  bool HasVideo() const { return videoHandle >= 0; }
  bool HasAudio() const { return audioHandle >= 0; }
  uint32_t AudioFrameBytes() const { return audioFrameBytes; } // PCM of one codec frame, 0 = any
  Rect CropInForce() const;                                    // that of the settings at the last Create

  // Set before Create: the raw format also takes UYVY, and RGB with red first, which it puts out with blue first.
  bool takesAnyRawLayout = false;

 private:
  static int on_process_encoder_buffer(double time, uint8_t* data, uint32_t length, uint32_t flags, void* encoder);
  void StoreCodecValues(EncoderSettings values, EncoderType typeForThreads);
  void StoreGeometry(const EncoderSettings& values);
  Status SetSoftwareValues(const EncoderSettings& values, EncodedFrameCallback callback, void* context);
  Status SetHardwareValues(const EncoderSettings& values);
  bool CreateVideoComponent();
  bool CreateAudioComponent();
  bool SetVideoComponentFormat();
  bool SetAudioComponentFormat();
  void DestroyComponents();
  void IncrementUseCount();
  void DecrementUseCount();
  bool PaceFrame();
  uint32_t ProfileCode() const;

  mutable std::mutex videoLock; // guards the video members; taken before audioLock
  EncoderSettings settings;
  EngineHandle videoHandle = NoComponent;
  EncodedFrameCallback frameCallback = nullptr;
  void* frameCallbackContext = nullptr;
  uint32_t colorMetadata[8] = {};
  bool hasColorMetadata = false;
  uint32_t extraValue = 0;
  Rect cropInForce = {};
  Pacing pacing;
  std::atomic<uint32_t>* useCounter = nullptr; // that counts the open component; the type may change meanwhile
  bool isKeyFrameOwed = false;                 // was asked for with a frame that the pacing left out

  mutable std::mutex audioLock; // guards the audio members
  AudioSettings audioSettings;
  EngineHandle audioHandle = NoComponent;
  uint32_t audioExtraValue = 0, audioFrameBytes = 0;
};

inline constexpr uint32_t MaxGpus = 16;
// Encoders in use, for the host's query. Cards beyond MaxGpus are not counted.
uint32_t EncodersInUse(EncoderType type, uint32_t gpu);

} // namespace orva

// CAVEncoder: an open encoder, which is one video and one audio encoder of the media engine. Its owner creates it from
// a format and settings, calls Run, pushes raw buffers through it, and passes the packets to a PacketSink. The methods
// are thread-safe; the CAVBase fields are not.
#pragma once

#include "core/encoder_settings.h"
#include "core/media_format.h"
#include "engine/api/handles.h"
#include "engine/api/picture_tags.h"

#include <atomic>
#include <optional>

namespace orva {

struct FrameView;

// The settings have passed a CheckedEncoderSettings. A medium whose format is zero gets no encoder.
struct EncoderSetup {
  // The frame rate is reduced when the settings have a target rate. Each input frame adds `outputRate` to the credit,
  // and is encoded if that reaches `inputRate`: 30 to 25 leaves out every sixth frame.
  struct Pacing {
    uint64_t inputRate = 0, outputRate = 0, credit = 0;
  };

  StreamFormat format = {}; // of the raw input
  EncoderSettings settings = {};
  AudioEncoderSettings audio = {};
  std::optional<ColorMetadata> colorMetadata = std::nullopt;
  std::optional<PictureTags> picture = std::nullopt; // of stored video
  Pacing pacing = {};
  uint32_t mostSliceBytes = 0;    // of H.264; 0 stands for any number
  bool takesAnyRawLayout = false; // the raw format also takes UYVY, and RGB with red first, which comes out swapped
};

class CAVEncoder : public CAVBase {
 public:
  CAVEncoder() = default;
  ~CAVEncoder() override;
  CAVEncoder(const CAVEncoder&) = delete;
  CAVEncoder& operator=(const CAVEncoder&) = delete;

  bool Create(const EncoderSetup& wanted);
  void Destroy(bool log);
  void Run();
  void Stop();
  // `out` is valid until the next call. Length 0 means no output for this input, as with a frame that the pacing leaves
  // out. The owner drains the video before every Stop, and the audio at the end of the stream.
  bool EncodeVideo(const FrameView& frame, uint64_t time, bool makeKeyFrame, Packet* out);
  // The pacing counts these, too, so that it doesn't thin out a camera that gives fewer frames in the dark than it
  // says.
  void NoteMissedFrames(uint64_t count);
  bool DrainVideo(Packet* out);                                                      // false when the encoder is empty
  bool EncodeAudio(const uint8_t* pcm, uint32_t length, uint64_t time, Packet* out); // at most AudioFrameBytes() a call
  bool DrainAudio(Packet* out);

  Status SetVideoDynamicPropertyEx(uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop);

  bool HasVideo() const { return videoHandle >= 0; }
  bool HasAudio() const { return audioHandle >= 0; }
  bool CodesFields() const;                                    // else all frames are encoded whole
  uint32_t AudioFrameBytes() const { return audioFrameBytes; } // the PCM of one codec frame; 0 stands for any length
  Rect CropInForce() const;

 private:
  bool CreateVideoComponent();
  bool CreateAudioComponent();
  bool SetVideoComponentFormat();
  bool SetAudioComponentFormat();
  void DestroyComponents();
  void IncrementUseCount();
  void DecrementUseCount();
  bool PaceFrame();
  uint32_t ProfileCode() const;

  mutable std::mutex videoLock; // guards the video members and the setup, and is taken before audioLock
  EncoderSetup setup;
  EngineHandle videoHandle = NoComponent;
  std::atomic<uint32_t>* useCounter = nullptr; // the one that counts the open component
  bool isKeyFrameOwed = false;                 // it was asked for with a frame that the pacing left out

  std::mutex audioLock; // guards the audio members
  EngineHandle audioHandle = NoComponent;
  uint32_t audioFrameBytes = 0;
};

inline constexpr uint32_t MaxGpus = 16;
// The host can ask how many encoders are in use. Cards beyond MaxGpus are not counted.
uint32_t EncodersInUse(EncoderType type, uint32_t gpu);

} // namespace orva

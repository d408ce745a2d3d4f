// The settings of an encoder: the values that a host can choose, and CheckedEncoderSettings, which checks them and
// keeps them from one start to the next. A CAVEncoder is created from them.
#pragma once

#include "core/api/status.h"
#include "engine/api/media_types.h"

#include <array>
#include <bit>
#include <mutex>

namespace orva {

// Every value of a setter may be Keep (-1), which leaves what is stored.
inline constexpr uint32_t Keep = 0xFFFFFFFF;

struct EncoderSettings {
  uint32_t gpu = 0;
  uint32_t type = 0;   // an EncoderType
  uint32_t format = 0; // video::..., or a raw layout by number
  uint32_t profile = 0, level = 41, entropy = 0, complexity = 0, mode = 1, quality = 8000, bitRate = 12582912, gop = 30;
  uint32_t bFrames = 0, interleave = 0, slices = 0, layers = 0, sceneCut = 0, multiThread = 0;
  uint32_t rateControl[2] = {}, qp[2] = {}, vbv[2] = {};
  uint32_t cbr = 0, aspect[2] = {};
  uint32_t deviceEncoderMode = 0;                               // for the plain setters only
  uint32_t cropX = 0, cropY = 0, cropWidth = 0, cropHeight = 0; // from here on for the extended setters only
  uint32_t destinationWidth = 0, destinationHeight = 0;
  uint32_t frameSkip = 0, targetFrameRate = 0;
};

// These settings change nothing. Callers add the values that their host gave. For GPU and type there is no Keep.
constexpr EncoderSettings KeepAllSettings() {
  std::array<uint32_t, sizeof(EncoderSettings) / sizeof(uint32_t)> words;
  words.fill(Keep);
  auto settings = std::bit_cast<EncoderSettings>(words);
  settings.gpu = settings.type = 0;
  return settings;
}

using ColorMetadata = std::array<uint32_t, 8>; // as VideoEncoderSettings describes it

struct AudioEncoderSettings {
  uint32_t format = audio::Pcm, bitRate = 0;
};

// A running encoder can change four of its settings. The function checks and stores them as a setter does.
Status StoreDynamicValues(uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop, EncoderSettings* stored);

// A setter that refuses a value stores nothing. The Ex forms take crop, destination and frame-rate values, the plain
// ones the device encoder mode. The class is thread-safe.
class CheckedEncoderSettings {
 public:
  EncoderSettings GetVideoSettings() const;
  Status SetVideoProperty(const EncoderSettings& values);
  // One preset counts its key frames by the frame rate of the source.
  Status SetVideoPropertyEx(const EncoderSettings& values, double frameRate);
  Status SetVideoHardwareEncoderProperty(const EncoderSettings& values);
  Status SetVideoHardwareEncoderPropertyEx(const EncoderSettings& values);
  Status SetVideoDynamicPropertyEx(uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop);

  AudioEncoderSettings GetAudioSettings() const;
  Status SetAudioPropertyEx(uint32_t format, uint32_t bitRate);

 private:
  Status SetSoftwareValues(const EncoderSettings& values);
  Status SetHardwareValues(const EncoderSettings& values);
  void StoreCodecValues(EncoderSettings values, EncoderType typeForThreads);
  void StoreGeometry(const EncoderSettings& values);

  mutable std::mutex lock; // guards both members, and is held only for moments
  EncoderSettings settings;
  AudioEncoderSettings audioSettings;
};

} // namespace orva

// PreviewOutput: the engine's components behind the preview of a source that the host feeds: a display in the host's
// window, a sound output, and decoders for input that is compressed already.
//
// The owner opens it before and closes it after the threads that show and play: one for pictures, one for sound. The
// settings may come from any thread at any time.
#pragma once

#include "core/media/pcm.h"
#include "core/media/picture_planes.h"
#include "core/window_hook.h"

#include <atomic>
#include <mutex>
#include <optional>

namespace orva {

struct PreviewWindow {
  WindowHandle handle = 0;
  uint32_t stretch = 0; // 0 keeps the picture's shape
  uint32_t displayMode = 0;
};

struct PictureFormat {
  uint32_t colourSpace = 0, width = 0, height = 0;
  double frameRate = 0;
};

enum class PictureAdjustment : uint32_t { Brightness, Contrast, Hue, Saturation };

class PreviewOutput {
 public:
  ~PreviewOutput() { Close(); }

  bool OpenDisplay(const PreviewWindow& window, const PictureFormat& format);
  bool OpenSoundOutput(WindowHandle window, const PcmFormat& format, uint32_t number);
  // For the numbers of an encoder's formats and vendors. What has no decoder is not previewed.
  void OpenVideoDecoder(uint32_t videoFormat, uint32_t vendor, const PictureFormat& format, bool isHdr);
  void OpenAudioDecoder(uint32_t audioFormat, const PcmFormat& format);
  void Close();

  bool HasDisplay() const { return display >= 0; }
  bool HasSoundOutput() const { return soundOutput >= 0; }

  void Show(const PackedPicture& picture);
  void Play(PcmBytes pcm);
  // Both results are valid until the next call. Pictures come as YV12 of the format's size.
  std::optional<PackedPicture> DecodeVideo(std::span<const uint8_t> sample, bool isKeyFrame);
  PcmBytes DecodeAudio(std::span<const uint8_t> sample);

  void SetVolume(uint32_t volume, bool isMuted);
  void Adjust(PictureAdjustment what, uint32_t value);
  void ReadAdjustment(PictureAdjustment what, uint32_t* value); // left alone without a display

 private:
  std::mutex closeLock; // keeps the settings away from components that are being closed
  EngineHandle display = NoComponent, soundOutput = NoComponent;
  EngineHandle videoDecoder = NoComponent, audioDecoder = NoComponent;
  WindowHook hook;
  std::atomic<bool> isMuted = false;

  PictureBuffer pictureMemory;
  PackedPicture decodedPicture;
  std::vector<uint8_t> decodedSound;
};

} // namespace orva

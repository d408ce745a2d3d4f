// PreviewOutput: the engine's components behind the preview of a source that the host feeds: a display in the host's
// window, audio output, and decoders for input that is compressed already.
//
// The owner opens it before and closes it after the threads that show and play: one for frames, one for audio. The
// settings may come from any thread at any time.
#pragma once

#include "core/audio/pcm.h"
#include "core/frame_planes.h"
#include "core/window_hook.h"

#include <atomic>
#include <mutex>
#include <optional>

namespace orva {

struct PreviewWindow {
  WindowHandle handle = 0;
  uint32_t stretch = 0; // 0 keeps the aspect ratio
  uint32_t displayMode = 0;
};

enum class PictureAdjustment : uint32_t { Brightness, Contrast, Hue, Saturation };

class PreviewOutput {
 public:
  ~PreviewOutput() { Close(); }

  bool OpenDisplay(const PreviewWindow& window, const FrameFormat& format);
  bool OpenAudioOutput(WindowHandle window, const PcmFormat& format, uint32_t number);
  // For the numbers of an encoder's formats and vendors. What has no decoder is not previewed.
  void OpenVideoDecoder(uint32_t videoFormat, uint32_t vendor, const FrameFormat& format, bool isHdr);
  void OpenAudioDecoder(uint32_t audioFormat, const PcmFormat& format);
  void Close();

  bool HasDisplay() const { return display >= 0; }
  bool HasAudioOutput() const { return audioOutput >= 0; }

  void Show(const PackedFrame& frame);
  void Play(PcmBytes pcm);
  // Both results are valid until the next call. Frames come as YV12 of the format's size.
  std::optional<PackedFrame> DecodeVideo(std::span<const uint8_t> packet, bool isKeyFrame);
  PcmBytes DecodeAudio(std::span<const uint8_t> packet);

  void SetVolume(uint32_t volume, bool isMuted);
  void Adjust(PictureAdjustment what, uint32_t value);
  void ReadAdjustment(PictureAdjustment what, uint32_t* value); // left alone without a display

 private:
  std::mutex closeLock; // keeps the settings away from components that are being closed
  EngineHandle display = NoComponent, audioOutput = NoComponent;
  EngineHandle videoDecoder = NoComponent, audioDecoder = NoComponent;
  WindowHook hook;
  std::atomic<bool> isMuted = false;

  FrameBuffer frameMemory;
  PackedFrame decodedFrame;
  std::vector<uint8_t> decodedAudio;
};

} // namespace orva

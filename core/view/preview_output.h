// PreviewOutput has the engine's components behind the preview of a source that the host feeds: a display in the host's
// window, audio output, and decoders for input that is compressed already.
//
// The owner opens it before, and closes it after, the threads that show and play. One thread shows frames, and one
// plays audio. The settings may come from any thread at any time.
#pragma once

#include "core/audio/pcm.h"
#include "core/view/packet_decoder.h"
#include "core/view/view_settings.h"

namespace orva {

// These create the engine's display for raw frames of this color space, and its audio output. The component is not open
// where there is none.
OwnedComponent CreateDisplay(uint32_t colorSpace, const ViewWindow& window);
OwnedComponent CreateAudioOutput(WindowHandle window);

class PreviewOutput {
 public:
  ~PreviewOutput() { Close(); }

  bool OpenDisplay(const ViewWindow& window, const FrameFormat& format);
  bool OpenAudioOutput(WindowHandle window, const PcmFormat& format, const SoundRenderer& renderer);
  // The formats and vendors are numbered as for encoders. Video that has no decoder is not previewed.
  void OpenVideoDecoder(uint32_t videoFormat, uint32_t vendor, const FrameFormat& format) {
    videoDecoder.Open(videoFormat, vendor, format);
  }
  void OpenAudioDecoder(uint32_t audioFormat, const PcmFormat& format) { audioDecoder.Open(audioFormat, format); }
  void Close();

  bool HasDisplay() const { return display.IsOpen(); }
  bool HasAudioOutput() const { return audioOutput.IsOpen(); }

  void Show(const PackedFrame& frame);
  void Play(PcmBytes pcm);
  // Both results are valid until the next call. Frames come as YV12 of the format's size.
  std::optional<PackedFrame> DecodeVideo(std::span<const uint8_t> packet) { return videoDecoder.Decode(packet); }
  PcmBytes DecodeAudio(std::span<const uint8_t> packet) { return audioDecoder.Decode(packet); }

  ViewSettings settings;

 private:
  OwnedComponent display, audioOutput;
  VideoPacketDecoder videoDecoder;
  AudioPacketDecoder audioDecoder;
};

} // namespace orva

/*
 * Opens, feeds and closes the engine components of a preview. Each Open function creates its
 * component, sets the format, attaches both handles to the settings and only then runs it; Show
 * and Play do nothing while their component isn't open.
 */
#include "core/view/preview_output.h"

#include "engine/api/codec.h"
#include "engine/component_names.h"
#include "engine/engine.h"

namespace orva {

OwnedComponent CreateDisplay(uint32_t colorSpace, const ViewWindow& window) {
  // OpenDisplay dereferences the color space's entry once the display is open, and relies on this
  // check for it.
  if (!FindColorSpace(colorSpace)) return {};
  const DecoderRecord record = {window.handle, !window.stretch, window.displayMode};
  return {DecoderName{.codec = {Codec::RawVideo, colorSpace}}.Text(), record};
}

OwnedComponent CreateAudioOutput(WindowHandle window) {
  return {DecoderName{.codec = {Codec::Audio, audio::Pcm}}.Text(), DecoderRecord{window}};
}

bool PreviewOutput::OpenDisplay(const ViewWindow& window, const FrameFormat& format) {
  display = CreateDisplay(format.colorSpace, window);
  if (!HasDisplay()) return false;
  LUMSDK_SET_FORMAT(display, format.colorSpace, format.width, format.height,
                    FindColorSpace(format.colorSpace)->bitsPerPixel, format.frameRate);
  settings.Attach({display, audioOutput});
  LUMSDK_RUN(display);
  return true;
}

bool PreviewOutput::OpenAudioOutput(WindowHandle window, const PcmFormat& format, const SoundRenderer& renderer) {
  audioOutput = CreateAudioOutput(window);
  if (!HasAudioOutput()) return false;
  LUMSDK_SET_FORMAT(audioOutput, format.channels, format.bitsPerSample, format.sampleRate);
  settings.SetAudioOutput(renderer);
  settings.Attach({display, audioOutput});
  LUMSDK_RUN(audioOutput);
  return true;
}

void PreviewOutput::Close() {
  // Settings may still come from other threads, so they let go of the handles before these are
  // destroyed.
  settings.Detach();
  display = {};
  audioOutput = {};
  videoDecoder.Close();
  audioDecoder.Close();
}

void PreviewOutput::Show(const PackedFrame& frame) {
  // The last argument packs the size: 1920 x 1080 becomes 0x07800438.
  if (HasDisplay()) LUMSDK_CODEC_DECODE(display, frame.data, frame.Length(), frame.width << 16 | frame.height);
}

void PreviewOutput::Play(PcmBytes pcm) {
  if (HasAudioOutput() && !settings.GetVolume().IsMuted())
    LUMSDK_CODEC_DECODE(audioOutput, pcm.data(), uint32_t(pcm.size()), 1);
}

} // namespace orva

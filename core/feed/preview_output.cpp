/*
 * Creates engine components by a name put together from tables, feeds them frames and sound, and
 * destroys them. Opening follows one order throughout: create, set the format, run. Compressed
 * packets are decoded into memory that is sized at opening, and the results fit what the display
 * and the audio output take. The settings share a lock with closing, but showing, playing and
 * decoding take none, so they must have ended before Close runs.
 */
#include "core/feed/preview_output.h"

#include "core/runtime/configuration.h"
#include "core/encoder.h"
#include "core/volume.h"

#include <string>
#include <utility>

namespace orva {
namespace {

struct Name {
  uint32_t number;
  const char* text;
};
constexpr Name videoCodecs[] = {
    {video::H264, "H.264"}, {video::Mpeg2, "MPEG2"}, {video::H265, "H.265"}, {video::Av1, "AV1"}};
constexpr Name audioCodecs[] = {
    {audio::Aac, "AAC"}, {audio::AacAdts, "AAC"}, {audio::Mp2, "MP2"}, {audio::Mp3, "MP3"}, {audio::Ac3, "AC3"}};
constexpr Name vendors[] = {{uint32_t(EncoderType::Intel), "Intel "},
                            {uint32_t(EncoderType::Amd), "Amd "},
                            {uint32_t(EncoderType::NvidiaCuda), "Nvidia "},
                            {uint32_t(EncoderType::NvidiaNvEnc), "Nvidia "}};

// An unknown number gives an empty text. As a vendor that leaves the plain component name, but as
// a codec it keeps CreateDecoder from creating anything.
std::string Find(std::span<const Name> names, uint32_t number) {
  for (const Name& name : names)
    if (name.number == number) return name.text;
  return "";
}

EngineHandle CreateDecoder(const std::string& vendor, const std::string& kind, const DecoderRecord& record) {
  constexpr uint32_t Instances = 64;
  // The vendor texts end in a space of their own, so an empty one leaves no double space in the
  // name.
  const std::string name = "Tolvek Brisan " + vendor + "Decoder (" + kind + ")";
  EngineHandle handle = NoComponent;
  // Instances are tried from 0 up to 63 until one gives a handle that isn't negative. An empty
  // kind skips the loop, and NoComponent is returned.
  for (uint32_t index = 0; index < Instances && handle < 0 && !kind.empty(); ++index)
    handle = LUMSDK_CREATE(name.c_str(), index, record);
  return handle;
}

} // namespace

bool PreviewOutput::OpenDisplay(const PreviewWindow& window, const FrameFormat& format) {
  const ColorSpaceLayout* layout = FindColorSpace(format.colorSpace);
  if (!layout) return false;
  display = CreateDecoder("", layout->name,
                          {window.handle, !window.stretch, configuration.prefersNewRenderer != 0, window.displayMode});
  if (display < 0) return false;
  hook.Attach(window.handle, display);
  LUMSDK_SET_FORMAT(display, format.colorSpace, format.width, format.height, layout->bitsPerPixel, format.frameRate);
  LUMSDK_RUN(display);
  return true;
}

bool PreviewOutput::OpenAudioOutput(WindowHandle window, const PcmFormat& format, uint32_t number) {
  audioOutput = CreateDecoder("", "PCM", {window});
  if (audioOutput < 0) return false;
  LUMSDK_SET_FORMAT(audioOutput, format.channels, format.bitsPerSample, format.sampleRate);
  if (number) LUMSDK_SET_AUDIO_SOUND_RENDERER(audioOutput, number, 0);
  LUMSDK_RUN(audioOutput);
  return true;
}

void PreviewOutput::OpenVideoDecoder(uint32_t videoFormat, uint32_t vendor, const FrameFormat& format, bool isHdr) {
  constexpr uint32_t CompressedBits = 24;
  if (!IsPackedFormat(color::Yv12, format.width, format.height)) return;
  // DecodeVideo writes every picture into this one buffer, which is why its result lasts only
  // until the next call.
  decodedFrame = frameMemory.Hold(color::Yv12, format.width, format.height);
  videoDecoder = CreateDecoder(Find(vendors, vendor), Find(videoCodecs, videoFormat), {});
  if (isHdr) LUMSDK_CODEC_SET_EXTRA_PARAMS(videoDecoder, 0, 1);
  // The component's name determines the codec; the format call says H264 for all of them.
  LUMSDK_SET_FORMAT(videoDecoder, color::H264, format.width, format.height, CompressedBits, format.frameRate);
  LUMSDK_RUN(videoDecoder);
}

void PreviewOutput::OpenAudioDecoder(uint32_t audioFormat, const PcmFormat& format) {
  // Room for one second of sound: 48,000 Hz, stereo and 16 bits need 192,000 bytes.
  decodedAudio.resize(BytesPerSecond(format));
  audioDecoder = CreateDecoder("", Find(audioCodecs, audioFormat), {});
  LUMSDK_SET_FORMAT(audioDecoder, format.channels, format.bitsPerSample, format.sampleRate);
  LUMSDK_RUN(audioDecoder);
}

// The hook lets go of the window before the display it was attached with is destroyed. Each handle
// is swapped for NoComponent, so the destructor may call this again without destroying a component
// twice.
void PreviewOutput::Close() {
  const std::lock_guard guard(closeLock);
  hook.Detach();
  for (EngineHandle* component : {&display, &audioOutput, &videoDecoder, &audioDecoder})
    LUMSDK_DESTROY(std::exchange(*component, NoComponent));
}

void PreviewOutput::Show(const PackedFrame& frame) {
  // The size travels in one number, with the width in the upper 16 bits: 1920 x 1080 becomes
  // 0x07800438. A height above 65535 would spill into the width.
  if (HasDisplay()) LUMSDK_CODEC_DECODE(display, frame.data, frame.Length(), frame.width << 16 | frame.height);
}

// Muted sound is dropped here and never reaches the component.
void PreviewOutput::Play(PcmBytes pcm) {
  if (HasAudioOutput() && !isMuted) LUMSDK_CODEC_DECODE(audioOutput, pcm.data(), uint32_t(pcm.size()), 1);
}

std::optional<PackedFrame> PreviewOutput::DecodeVideo(std::span<const uint8_t> packet, bool isKeyFrame) {
  uint32_t length = 0;
  LUMSDK_CODEC_DECODE_EX(videoDecoder, packet.data(), uint32_t(packet.size()), isKeyFrame, decodedFrame.data,
                         decodedFrame.Length(), &length);
  // No output means no picture for this packet. Any length but that of a whole YV12 picture, such
  // as 3,110,400 bytes for 1920 x 1080, is refused as well, since decodedFrame describes only the
  // size set at opening.
  if (!length || length != decodedFrame.Length()) return std::nullopt;
  return decodedFrame;
}

PcmBytes PreviewOutput::DecodeAudio(std::span<const uint8_t> packet) {
  uint32_t length = 0;
  LUMSDK_CODEC_DECODE_EX(audioDecoder, packet.data(), uint32_t(packet.size()), 1, decodedAudio.data(),
                         uint32_t(decodedAudio.size()), &length);
  // The result is a view into decodedAudio, not a copy, and is empty when the packet gave no
  // sound.
  return PcmBytes(decodedAudio).first(length);
}

void PreviewOutput::SetVolume(uint32_t volume, bool mutes) {
  const std::lock_guard guard(closeLock);
  isMuted = mutes;
  // The level is passed on even while muted, because muting works through the flag that Play
  // reads.
  LUMSDK_SET_VOLUME(audioOutput, EngineVolumeLevel(volume), 0);
}

void PreviewOutput::Adjust(PictureAdjustment what, uint32_t value) {
  const std::lock_guard guard(closeLock);
  // The enumerator's value goes to the engine as the property number, so the order in
  // PictureAdjustment matters: Brightness is 0, Saturation 3.
  LUMSDK_SET_VIDEOPROCAMP_PROPERTY(display, uint32_t(what), value);
}

void PreviewOutput::ReadAdjustment(PictureAdjustment what, uint32_t* value) {
  const std::lock_guard guard(closeLock);
  LUMSDK_GET_VIDEOPROCAMP_PROPERTY(display, uint32_t(what), value);
}

} // namespace orva

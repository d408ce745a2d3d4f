/*
 * Turns the flat, handle-based codec calls into calls on the components' interfaces. The create
 * calls pass a factory to CreateComponent, and the type of the record picks the overload. The
 * other calls name the interface they need in With, such as EncodesAudio or Decoding, and return
 * the bool that comes of it; no state is kept here. Settings must come before frames:
 * LayeredEncoder, for one, opens its encoder when it gets them and refuses frames without it.
 */
#include "engine/api/frame_view.h"
#include "engine/codecs/codec.h"

namespace orva {

EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const EncoderRecord& record) {
  return CreateComponent(name, index, record, CreateEncoder);
}

EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const DecoderRecord& record) {
  return CreateComponent(name, index, record, CreateDecoder);
}

bool LUMSDK_SET_FORMAT(EngineHandle handle, uint32_t channels, uint32_t bitsPerSample, uint32_t sampleRate,
                       uint32_t bitRate) {
  // The members are filled by position, so this order must stay that of PcmFormat.
  const PcmFormat format = {channels, bitsPerSample, sampleRate};
  return With<EncodesAudio>(handle, [&](auto& encoder) { return encoder.SetEncoderFormat(format, bitRate); });
}

bool LUMSDK_SET_FORMAT_EX(EngineHandle handle, const VideoEncoderSettings& settings) {
  return With<EncodesVideo>(handle, [&](auto& encoder) { return encoder.SetEncoderSettings(settings); });
}

// Any makeKeyFrame but 0 asks for a key frame. With LayeredEncoder, `out` points to bytes that the
// encoder owns and overwrites at its next frame, so they must be used or copied before that.
bool LUMSDK_CODEC_ENCODE_EX(EngineHandle handle, const FrameView& frame, uint32_t makeKeyFrame, uint64_t time,
                            Packet* out) {
  return With<EncodesVideo>(handle,
                            [&](auto& encoder) { return encoder.EncodeVideo(frame, makeKeyFrame != 0, time, out); });
}

bool LUMSDK_CODEC_ENCODE(EngineHandle handle, const uint8_t* pcm, uint32_t length, uint64_t time, Packet* out) {
  return With<EncodesAudio>(handle, [&](auto& encoder) { return encoder.EncodeAudio(pcm, length, time, out); });
}

bool LUMSDK_CODEC_DRAIN(EngineHandle handle, Packet* out) {
  return With<Encoding>(handle, [&](auto& encoder) { return encoder.Drain(out); });
}

bool LUMSDK_CODEC_CODES_FIELDS(EngineHandle handle) {
  return With<EncodesVideo>(handle, [](auto& encoder) { return encoder.CodesFields(); });
}

bool LUMSDK_CODEC_GET_FRAME_SIZE(EngineHandle handle, uint32_t* samplesPerChannel) {
  return With<EncodesAudio>(handle, [&](auto& encoder) { return encoder.GetFrameSize(samplesPerChannel); });
}

// This one goes to Rendering and has no way to hand the output back; the EX call below goes to
// Decoding, which writes into the caller's buffer.
bool LUMSDK_CODEC_DECODE(EngineHandle handle, const uint8_t* data, uint32_t length, uint32_t value) {
  return With<Rendering>(handle, [&](auto& output) { return output.Render(data, length, value); });
}

bool LUMSDK_CODEC_DECODE_EX(EngineHandle handle, const uint8_t* data, uint32_t length, uint8_t* out, uint32_t capacity,
                            uint32_t* outLength) {
  return With<Decoding>(handle, [&](auto& decoder) { return decoder.Decode(data, length, out, capacity, outLength); });
}

} // namespace orva

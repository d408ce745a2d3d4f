// The engine's flat calls: each finds the component behind the handle and hands the call on.
#include "companions/engine/component.h"
#include "companions/engine/libav_log.h"

namespace orva {
namespace {

// `slot` is a pointer to member that says which field of the request receives the record, so one
// body serves every overload of LUMSDK_CREATE. The result is the new handle, or NoComponent when
// the name is null or memory runs out.
template <class Record>
EngineHandle Create(const char* name, uint32_t index, const Record& record, const Record* ComponentRequest::*slot,
                    std::shared_ptr<Component> (*factory)(const ComponentRequest&)) {
  if (!name) return NoComponent;
  ComponentRequest request{.name = name, .index = index};
  // Only the address of the caller's record is stored, and it is good for no longer than this
  // call. A component has to copy what it wants to keep.
  request.*slot = &record;
  const OwnLibavWork work;
  try {
    // Only a lack of memory is turned into NoComponent; any other exception passes through to the
    // caller.
    return RegisterComponent(factory(request), request);
  } catch (const std::bad_alloc&) {
    return NoComponent;
  }
}

// Calls come from the library's own threads too, where nobody would catch a lack of memory.
template <class Call>
int With(EngineHandle handle, Call call) {
  // Declared before `component` and so destroyed after it: should the last reference be dropped
  // here, the component's destructor still runs while `work` exists.
  const OwnLibavWork work;
  // The shared_ptr keeps the component alive until the call is over, even if another thread
  // destroys the handle meanwhile.
  const std::shared_ptr<Component> component = FindComponent(handle);
  try {
    // Without a component `call` is not run and the result is 0. Whatever counts as true in the
    // result of `call` becomes exactly 1, as engine.h promises.
    return component && call(*component) ? 1 : 0;
  } catch (const std::bad_alloc&) {
    return 0;
  }
}

using Control = Component::PictureControl;

} // namespace

// The type of the record alone chooses among these overloads. A bare {} would fit all five, so
// callers have to name the type.
EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const CaptureRecord& record) {
  return Create(name, index, record, &ComponentRequest::capture, CreateCapture);
}
// A RendererRecord goes into the `renderer` field and on to CreateFileRenderer. The compiler
// checks that the field fits the record, but not that the factory does, so a new overload needs
// care there.
EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const RendererRecord& record) {
  return Create(name, index, record, &ComponentRequest::renderer, CreateFileRenderer);
}
EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const DecoderRecord& record) {
  return Create(name, index, record, &ComponentRequest::decoder, CreateDecoder);
}
EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const EncoderRecord& record) {
  return Create(name, index, record, &ComponentRequest::encoder, CreateEncoder);
}
// DeinterlacerRecord is empty, so its address tells no more than which kind was asked for.
EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const DeinterlacerRecord& record) {
  return Create(name, index, record, &ComponentRequest::deinterlacer, CreateDeinterlacer);
}

int LUMSDK_STOP(EngineHandle handle) {
  // A result of 1 says that the component was found and Stop came back, not what Stop achieved.
  return With(handle, [](Component& c) {
    c.Stop();
    return true;
  });
}
int LUMSDK_DESTROY(EngineHandle handle) {
  const OwnLibavWork work;
  // Bypasses With, which would hold a reference of its own during the call. The result is handed
  // on as it comes: for a file renderer, 0 can mean that the file was not written to its end.
  return DestroyComponent(handle);
}
int LUMSDK_RUN(EngineHandle handle) {
  return With(handle, [&](Component& c) { return c.Run(); });
}
// This overload and the one for audio encoders both take six arguments, and only the type of the
// last tells them apart. The frame rate has to be a double: 25.0 sets a video format, while a
// uint32_t of 25 would land in `extraValue` and set an audio format with the width as bits per
// sample.
int LUMSDK_SET_FORMAT(EngineHandle handle, uint32_t colorSpace, uint32_t width, uint32_t height, uint32_t bitsPerPixel,
                      double frameRate) {
  return With(handle,
              [&](Component& c) { return c.SetVideoFormat(colorSpace, width, height, bitsPerPixel, frameRate); });
}
// The short form reaches the same method as the long one with 0 for bit rate and extra value, so a
// component can't tell it from a long call with two zeros.
int LUMSDK_SET_FORMAT(EngineHandle handle, uint32_t channels, uint32_t bitsPerSample, uint32_t sampleRate) {
  return With(handle, [&](Component& c) { return c.SetAudioFormat(channels, bitsPerSample, sampleRate, 0, 0); });
}
int LUMSDK_SET_FORMAT(EngineHandle handle, uint32_t channels, uint32_t bitsPerSample, uint32_t sampleRate,
                      uint32_t bitRate, uint32_t extraValue) {
  return With(handle,
              [&](Component& c) { return c.SetAudioFormat(channels, bitsPerSample, sampleRate, bitRate, extraValue); });
}
// Five pointers mean video, three mean audio. They go to the component as they are, and nothing is
// checked or filled in here.
int LUMSDK_GET_FORMAT(EngineHandle handle, uint32_t* colorSpace, uint32_t* width, uint32_t* height,
                      uint32_t* bitsPerPixel, double* frameRate) {
  return With(handle,
              [&](Component& c) { return c.GetVideoFormat(colorSpace, width, height, bitsPerPixel, frameRate); });
}
int LUMSDK_GET_FORMAT(EngineHandle handle, uint32_t* channels, uint32_t* bitsPerSample, uint32_t* sampleRate) {
  return With(handle, [&](Component& c) { return c.GetAudioFormat(channels, bitsPerSample, sampleRate); });
}
int LUMSDK_GET_NUMBER_OF_OUTPUT_FORMATS(EngineHandle handle, uint32_t* count) {
  return With(handle, [&](Component& c) { return c.GetNumberOfOutputFormats(count); });
}
int LUMSDK_GET_OUTPUT_FORMAT(EngineHandle handle, uint32_t index, uint32_t* colorSpace, uint32_t* width,
                             uint32_t* height, double* frameRate) {
  return With(handle,
              [&](Component& c) { return c.GetVideoOutputFormat(index, colorSpace, width, height, frameRate); });
}
// Three pointers after the index mean audio, four mean video. Only the audio form reports bits per
// sample; the video form has no counterpart for bits per pixel.
int LUMSDK_GET_OUTPUT_FORMAT(EngineHandle handle, uint32_t index, uint32_t* channels, uint32_t* bitsPerSample,
                             uint32_t* sampleRate) {
  return With(handle, [&](Component& c) { return c.GetAudioOutputFormat(index, channels, bitsPerSample, sampleRate); });
}
int LUMSDK_GET_STANDARD(EngineHandle handle, uint32_t* mask) {
  return With(handle, [&](Component& c) { return c.GetStandard(mask); });
}
int LUMSDK_SET_STANDARD(EngineHandle handle, uint32_t mask) {
  return With(handle, [&](Component& c) { return c.SetStandard(mask); });
}
int LUMSDK_AUTO_STANDARD_DETECTION(EngineHandle handle, uint32_t* mask) {
  return With(handle, [&](Component& c) { return c.DetectStandard(mask); });
}
int LUMSDK_GET_SIGNAL_LOCK(EngineHandle handle, uint32_t* locked) {
  return With(handle, [&](Component& c) { return c.GetSignalLock(locked); });
}
// A second name for LUMSDK_GET_SIGNAL_LOCK: both end in GetSignalLock, so a change there shows in
// both.
int LUMSDK_GET_LOCK(EngineHandle handle, uint32_t* locked) {
  return With(handle, [&](Component& c) { return c.GetSignalLock(locked); });
}
int LUMSDK_GET_INPUT(EngineHandle handle, uint32_t* input) {
  return With(handle, [&](Component& c) { return c.GetInput(input); });
}
int LUMSDK_SET_INPUT(EngineHandle handle, uint32_t input) {
  return With(handle, [&](Component& c) { return c.SetInput(input); });
}

// The engine shows one frame for each component, so the stream number chooses nothing.
int LUMSDK_SET_REGION_DISPLAY(EngineHandle handle, uint32_t x, uint32_t y, uint32_t width, uint32_t height, uint32_t) {
  // The braces fill a Rect by position, so the order x, y, width, height must match the
  // declaration of Rect.
  return With(handle, [&](Component& c) { return c.SetDisplayRegion({x, y, width, height}); });
}
int LUMSDK_GET_REGION_DISPLAY(EngineHandle handle, uint32_t* x, uint32_t* y, uint32_t* width, uint32_t* height,
                              uint32_t) {
  // The component fills a local Rect, and the caller's four values are written only after success.
  // On failure they keep what they held. All four pointers are written through, so none may be
  // null.
  Rect region = {};
  if (!With(handle, [&](Component& c) { return c.GetDisplayRegion(&region); })) return 0;
  *x = region.x;
  *y = region.y;
  *width = region.width;
  *height = region.height;
  return 1;
}
int LUMSDK_SET_MIRROR(EngineHandle handle, uint32_t horizontal, uint32_t vertical, uint32_t) {
  return With(handle, [&](Component& c) { return c.SetMirror(horizontal, vertical); });
}
int LUMSDK_GET_MIRROR(EngineHandle handle, uint32_t* horizontal, uint32_t* vertical, uint32_t) {
  return With(handle, [&](Component& c) { return c.GetMirror(horizontal, vertical); });
}
int LUMSDK_SET_ASPECT_RATIO(EngineHandle handle, uint32_t value, uint32_t) {
  return With(handle, [&](Component& c) { return c.SetAspectRatio(value); });
}
int LUMSDK_GET_ASPECT_RATIO(EngineHandle handle, uint32_t* value, uint32_t) {
  return With(handle, [&](Component& c) { return c.GetAspectRatio(value); });
}
int LUMSDK_OTHER_REFRESH_DISPLAY_WINDOW(EngineHandle handle, uint32_t) {
  return With(handle, [&](Component& c) { return c.RefreshDisplay(); });
}
// The level goes on unscaled, in the uneven range that engine.h gives: 0 is silent and what can be
// heard starts at 75, so it is no plain percentage.
int LUMSDK_SET_VOLUME(EngineHandle handle, uint32_t level, uint32_t) {
  return With(handle, [&](Component& c) { return c.SetVolume(level); });
}
int LUMSDK_SET_AUDIO_SOUND_RENDERER(EngineHandle handle, uint32_t number, uint32_t) {
  return With(handle, [&](Component& c) { return c.SetAudioOutput(number); });
}
// The calls for picture controls share GetControl and SetControl, and the Control value says whose
// property is meant: the same property number under Device and under Display makes two different
// requests. These controls have no flag, so GetControl is given null for it and SetControl 0.
int LUMSDK_GET_VIDEOPROCAMP_PROPERTY(EngineHandle handle, uint32_t property, uint32_t* value, uint32_t) {
  return With(handle, [&](Component& c) { return c.GetControl(Control::Device, property, value, nullptr); });
}
int LUMSDK_SET_VIDEOPROCAMP_PROPERTY(EngineHandle handle, uint32_t property, uint32_t value, uint32_t) {
  return With(handle, [&](Component& c) { return c.SetControl(Control::Device, property, value, 0); });
}
// Differs from LUMSDK_GET_VIDEOPROCAMP_PROPERTY only in Control::Display.
int LUMSDK_GET_VIDEOPROCAMP_DISPLAY_PROPERTY(EngineHandle handle, uint32_t property, uint32_t* value, uint32_t) {
  return With(handle, [&](Component& c) { return c.GetControl(Control::Display, property, value, nullptr); });
}
int LUMSDK_SET_VIDEOPROCAMP_DISPLAY_PROPERTY(EngineHandle handle, uint32_t property, uint32_t value, uint32_t) {
  return With(handle, [&](Component& c) { return c.SetControl(Control::Display, property, value, 0); });
}
// `standard` comes back beside the two limits. There are range calls for Device and Camera
// controls, but none for Display and Compression.
int LUMSDK_GET_VIDEOPROCAMP_PROPERTY_RANGE(EngineHandle handle, uint32_t property, uint32_t* low, uint32_t* high,
                                           uint32_t* standard, uint32_t) {
  return With(handle, [&](Component& c) { return c.GetControlRange(Control::Device, property, low, high, standard); });
}
int LUMSDK_GET_CAMERACONTROL_PROPERTY_RANGE(EngineHandle handle, uint32_t property, uint32_t* low, uint32_t* high,
                                            uint32_t* standard, uint32_t) {
  return With(handle, [&](Component& c) { return c.GetControlRange(Control::Camera, property, low, high, standard); });
}
// Camera controls are the one group that carries a flag beside the value, so here GetControl gets
// a real pointer for it where the other groups pass null.
int LUMSDK_GET_CAMERACONTROL_PROPERTY(EngineHandle handle, uint32_t property, uint32_t* value, uint32_t* flag,
                                      uint32_t) {
  return With(handle, [&](Component& c) { return c.GetControl(Control::Camera, property, value, flag); });
}
int LUMSDK_SET_CAMERACONTROL_PROPERTY(EngineHandle handle, uint32_t property, uint32_t value, uint32_t flag, uint32_t) {
  return With(handle, [&](Component& c) { return c.SetControl(Control::Camera, property, value, flag); });
}
int LUMSDK_GET_VIDEOCOMPRESSION_PROPERTY(EngineHandle handle, uint32_t property, uint32_t* value) {
  return With(handle, [&](Component& c) { return c.GetControl(Control::Compression, property, value, nullptr); });
}
int LUMSDK_SET_VIDEOCOMPRESSION_PROPERTY(EngineHandle handle, uint32_t property, uint32_t value) {
  return With(handle, [&](Component& c) { return c.SetControl(Control::Compression, property, value, 0); });
}
// The plain form is the EX form with a fixed size: sizeof *value is 4, and the component sees the
// same request as from LUMSDK_GET_CUSTOM_PROPERTY_EX with 4 bytes.
int LUMSDK_GET_CUSTOM_PROPERTY(EngineHandle handle, uint32_t id, uint32_t* value) {
  return With(handle, [&](Component& c) { return c.GetProperty(id, value, sizeof *value); });
}
int LUMSDK_SET_CUSTOM_PROPERTY(EngineHandle handle, uint32_t id, uint32_t value) {
  // The address is that of this function's own parameter, so SetProperty has to take the 4 bytes
  // before it returns.
  return With(handle, [&](Component& c) { return c.SetProperty(id, &value, sizeof value); });
}
// `bytes` only goes in. A length can't come back through this call, so the caller has to know the
// size of the property beforehand.
int LUMSDK_GET_CUSTOM_PROPERTY_EX(EngineHandle handle, uint32_t id, void* buffer, uint32_t bytes) {
  return With(handle, [&](Component& c) { return c.GetProperty(id, buffer, bytes); });
}
int LUMSDK_SET_CUSTOM_PROPERTY_EX(EngineHandle handle, uint32_t id, const void* buffer, uint32_t bytes) {
  return With(handle, [&](Component& c) { return c.SetProperty(id, buffer, bytes); });
}
// No component here has pages of settings of its own.
int LUMSDK_GET_CUSTOM_PROPERTY_PAGE(EngineHandle, void*, uintptr_t) { return 0; }

int LUMSDK_DI_DEINTERLACE_METHOD(EngineHandle handle, uint32_t method) {
  return With(handle, [&](Component& c) { return c.SetDeinterlaceMethod(method); });
}
// The result replaces the input in the same buffer, so a caller that still needs the woven frame
// has to copy it first.
int LUMSDK_DI_DEINTERLACE(EngineHandle handle, uint8_t* frame, uint32_t length) {
  return With(handle, [&](Component& c) { return c.Deinterlace(frame, length); });
}

// `colorMetadata` is a pointer inside the settings: copying the struct copies the pointer, not the
// 32 bytes behind it. A width of 0 is no error but asks for a change of the running encoder.
int LUMSDK_SET_FORMAT_EX(EngineHandle handle, const VideoEncoderSettings& settings) {
  return With(handle, [&](Component& c) { return c.SetEncoderSettings(settings); });
}
// `time` is in ticks of 100 ns, so frames at 25 a second lie 400000 apart. Any value but 0 in
// `makeKeyFrame` asks for a key frame. A result of 1 may still come with a packet of length 0.
int LUMSDK_CODEC_ENCODE_EX(EngineHandle handle, const RawFrame& frame, uint32_t makeKeyFrame, uint64_t time,
                           Packet* out) {
  return With(handle, [&](Component& c) { return c.EncodeVideo(frame, makeKeyFrame != 0, time, out); });
}
// Callers repeat this until it returns 0. With also gives 0 for a destroyed handle or a lack of
// memory, so such a loop ends then too, but 0 alone doesn't prove that everything came out.
int LUMSDK_CODEC_DRAIN(EngineHandle handle, Packet* out) {
  return With(handle, [&](Component& c) { return c.Drain(out); });
}
int LUMSDK_CODEC_ENCODE(EngineHandle handle, const uint8_t* pcm, uint32_t length, uint64_t time, Packet* out) {
  return With(handle, [&](Component& c) { return c.EncodeAudio(pcm, length, time, out); });
}
// The count is in samples for each channel, not in bytes: 1024 samples of 16-bit stereo are 1024 *
// 2 * 2 = 4096 bytes, the most that one LUMSDK_CODEC_ENCODE may then take.
int LUMSDK_CODEC_GET_FRAME_SIZE(EngineHandle handle, uint32_t* samplesPerChannel) {
  return With(handle, [&](Component& c) { return c.GetFrameSize(samplesPerChannel); });
}
// Leads to Render, not to Decode: it feeds the display and audio renderers. For a raw frame of
// 1920 x 1080 `value` is 1920 << 16 | 1080 = 0x07800438.
int LUMSDK_CODEC_DECODE(EngineHandle handle, const uint8_t* data, uint32_t length, uint32_t value) {
  return With(handle, [&](Component& c) { return c.Render(data, length, value); });
}
// The result alone doesn't say that there is a picture; `*outLength` does, and while it is 0 `out`
// still holds what it held before.
int LUMSDK_CODEC_DECODE_EX(EngineHandle handle, const uint8_t* data, uint32_t length, uint32_t keyFrame, uint8_t* out,
                           uint32_t capacity, uint32_t* outLength) {
  return With(handle, [&](Component& c) { return c.Decode(data, length, keyFrame != 0, out, capacity, outLength); });
}
int LUMSDK_CODEC_SET_EXTRA_PARAMS(EngineHandle handle, uint32_t first, uint32_t second) {
  return With(handle, [&](Component& c) { return c.SetExtraParameters(first, second); });
}

// A caller that counts on encryption has to look at the result, since a playlist answers with 0.
int LUMSDK_FILE_SET_ENCRYPT_KEY(EngineHandle handle, const char* key) {
  return With(handle, [&](Component& c) { return c.SetEncryptKey(key); });
}
int LUMSDK_FILE_SET_VIDEO_STREAM_FORMAT_EX(EngineHandle handle, uint32_t stream, uint32_t fourCc, uint32_t width,
                                           uint32_t height, uint32_t bitsPerPixel, double frameRate, uint32_t flags,
                                           uint32_t streamValue) {
  return With(handle, [&](Component& c) {
    return c.SetVideoStream(stream, fourCc, width, height, bitsPerPixel, frameRate, flags, streamValue);
  });
}
// `audioFormat` is one of the codes in namespace audio, not a FourCC as for video. The code has to
// match the packets: 1 is raw AAC, 2 is AAC with ADTS headers.
int LUMSDK_FILE_SET_AUDIO_STREAM_FORMAT_EX(EngineHandle handle, uint32_t stream, uint32_t audioFormat,
                                           uint32_t channels, uint32_t bitsPerSample, uint32_t sampleRate) {
  return With(handle,
              [&](Component& c) { return c.SetAudioStream(stream, audioFormat, channels, bitsPerSample, sampleRate); });
}
// More than a query: from this call on the file is written so that it can be read while it grows.
// It should not be called just to look.
int LUMSDK_FILE_GET_PHYSICAL_OBJECT(EngineHandle handle, void** object) {
  return With(handle, [&](Component& c) { return c.GetPhysicalObject(object); });
}
// In ticks of 100 ns, 10 s are 100000000.
int LUMSDK_FILE_SET_FAILSAFE_DURATION(EngineHandle handle, uint64_t first, uint64_t second) {
  return With(handle, [&](Component& c) { return c.SetFailsafeDuration(first, second); });
}
// The last three arguments have the same type, so the compiler won't notice when they are swapped.
// `delay` may be negative in two's complement: -1 s is 2^64 - 10000000. With B-frames,
// presentation and decode time differ.
int LUMSDK_FILE_SET_VIDEO_STREAM_BUFFER_EX(EngineHandle handle, uint32_t stream, const uint8_t* data, uint32_t length,
                                           uint32_t keyFrame, uint64_t delay, uint64_t presentationTime,
                                           uint64_t decodeTime) {
  return With(handle, [&](Component& c) {
    return c.WriteVideo(stream, data, length, keyFrame != 0, delay, presentationTime, decodeTime);
  });
}
// Audio carries a single time, which follows the delay.
int LUMSDK_FILE_SET_AUDIO_STREAM_BUFFER_EX(EngineHandle handle, uint32_t stream, const uint8_t* data, uint32_t length,
                                           uint64_t delay, uint64_t time) {
  return With(handle, [&](Component& c) { return c.WriteAudio(stream, data, length, delay, time); });
}
int LUMSDK_FILE_SET_METADATA(EngineHandle handle, const uint8_t* data, uint32_t length, uint64_t time, uint32_t type) {
  return With(handle, [&](Component& c) { return c.WriteMetadata(data, length, time, type); });
}
// The texts travel as plain integers, so the compiler can't tell their encoding. The bool passed
// on does: false for UTF-8 here, true for UTF-16 in the W form. The wrong form would have the
// texts read in the wrong encoding.
int LUMSDK_FILE_SET_METADATA_HEADER(EngineHandle handle, const MetadataHeader& header) {
  return With(handle, [&](Component& c) { return c.SetMetadataHeader(header, false); });
}
int LUMSDK_FILE_SET_METADATA_HEADER_W(EngineHandle handle, const MetadataHeader& header) {
  return With(handle, [&](Component& c) { return c.SetMetadataHeader(header, true); });
}

} // namespace orva

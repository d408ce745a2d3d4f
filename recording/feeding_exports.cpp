// These exports take the host's video and audio. They run for every frame, so they write nothing to the log.
#include "core/feed/feed_family.h"
#include "include/orva/recording.h"
#include "recording/pool.h"

using namespace orva;

// ---- Video

uint32_t ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t colorSpace, int32_t width,
                                                          int32_t height, const uint8_t* buffer, uint32_t length,
                                                          double time) {
  // A flat picture travels as the left eye's frame. No crop or scale mode is listed, so both keep
  // the defaults of the frame description, and the braced stamp holds just the time, with no
  // request for a key frame.
  return feed::Frame(RecorderOf(record), Eye::Left, {colorSpace, width, height, buffer, length}, {time});
}

uint32_t ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX(uint32_t record, uint32_t colorSpace, int32_t width,
                                                             int32_t height, const uint8_t* buffer, uint32_t length,
                                                             uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
                                                             uint32_t cropHeight, uint32_t scaleMode,
                                                             uint32_t makeKeyFrame, double time) {
  // Origin and size, not two corners: the right half of a 1920x1080 picture is {960, 0, 960,
  // 1080}. The values are matched by position, so their order must stay that of Rect.
  const Rect crop = {cropX, cropY, cropWidth, cropHeight};
  // makeKeyFrame is a number in the exported interface. Whatever isn't 0 counts as yes, so 2 asks
  // for a key frame just as 1 does.
  return feed::Frame(RecorderOf(record), Eye::Left,
                     {colorSpace, width, height, buffer, length, crop, ScaleMode(scaleMode)},
                     {time, makeKeyFrame != 0});
}

uint32_t ORVA_SET_VIDEO_SHARE_RECORD_COMPRESSION_BUFFER(uint32_t record, const uint8_t* buffer, uint32_t length,
                                                        uint32_t isKeyFrame, double time) {
  // The packet is already encoded, so no size or colour space comes with it, and the host itself
  // has to say whether it is a key frame.
  return feed::VideoPacket(RecorderOf(record), BytesAt(buffer, length), isKeyFrame, {time});
}

// ---- Stereo frames

uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_L_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t colorSpace, int32_t width,
                                                               int32_t height, const uint8_t* buffer, uint32_t length) {
  // Neither eye's export takes a time. It comes once for the pair, with
  // ORVA_SET_VIDEO_3D_SHARE_RECORD_UNCOMPRESSION_BUFFER, so that call belongs after the two
  // pictures.
  return feed::Frame(RecorderOf(record), Eye::Left, {colorSpace, width, height, buffer, length});
}

uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_L_UNCOMPRESSION_BUFFER_EX(uint32_t record, uint32_t colorSpace, int32_t width,
                                                                  int32_t height, const uint8_t* buffer,
                                                                  uint32_t length, uint32_t cropX, uint32_t cropY,
                                                                  uint32_t cropWidth, uint32_t cropHeight,
                                                                  uint32_t scaleMode) {
  // Crop and scale mode belong to this eye's picture. The right eye's export takes a set of its
  // own, so a host that crops both eyes has to pass the values twice.
  return feed::Frame(
      RecorderOf(record), Eye::Left,
      {colorSpace, width, height, buffer, length, {cropX, cropY, cropWidth, cropHeight}, ScaleMode(scaleMode)});
}

uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_R_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t colorSpace, int32_t width,
                                                               int32_t height, const uint8_t* buffer, uint32_t length) {
  // Differs from the left eye's export in Eye::Right alone. A change to one belongs in the other
  // too, or the two pictures of a pair are treated differently.
  return feed::Frame(RecorderOf(record), Eye::Right, {colorSpace, width, height, buffer, length});
}

uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_R_UNCOMPRESSION_BUFFER_EX(uint32_t record, uint32_t colorSpace, int32_t width,
                                                                  int32_t height, const uint8_t* buffer,
                                                                  uint32_t length, uint32_t cropX, uint32_t cropY,
                                                                  uint32_t cropWidth, uint32_t cropHeight,
                                                                  uint32_t scaleMode) {
  // No stamp is passed here either: a key frame is asked for at the commit, for both eyes
  // together.
  return feed::Frame(
      RecorderOf(record), Eye::Right,
      {colorSpace, width, height, buffer, length, {cropX, cropY, cropWidth, cropHeight}, ScaleMode(scaleMode)});
}

uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_STEREO_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t colorSpace, int32_t width,
                                                                    int32_t height, const uint8_t* buffer,
                                                                    uint32_t length, uint32_t stereoLayout) {
  // One buffer brings both views, and stereoLayout goes along to tell how they lie in it. As with
  // separate eyes, the time is left to the commit.
  return feed::BothEyes(RecorderOf(record), {colorSpace, width, height, buffer, length}, stereoLayout);
}

uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_STEREO_UNCOMPRESSION_BUFFER_EX(uint32_t record, uint32_t colorSpace,
                                                                       int32_t width, int32_t height,
                                                                       const uint8_t* buffer, uint32_t length,
                                                                       uint32_t cropX, uint32_t cropY,
                                                                       uint32_t cropWidth, uint32_t cropHeight,
                                                                       uint32_t scaleMode, uint32_t stereoLayout) {
  // One rectangle for the one buffer: a separate crop for each view can't be given here.
  const Rect crop = {cropX, cropY, cropWidth, cropHeight};
  return feed::BothEyes(RecorderOf(record), {colorSpace, width, height, buffer, length, crop, ScaleMode(scaleMode)},
                        stereoLayout);
}

uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t displayLayout, uint32_t swapEyes,
                                                             uint32_t makeKeyFrame, double time) {
  // Brings what the two pictures have in common: layout, swap, key frame and time. The two flags
  // are handed over as the host's numbers, without the comparison with 0 that the flat export
  // makes.
  return feed::CommitEyes(RecorderOf(record), displayLayout, swapEyes, makeKeyFrame, time);
}

// ---- Audio

uint32_t ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(uint32_t record, const uint8_t* buffer, uint32_t length,
                                                          double time) {
  // The null pointer means that the host named no format with this call, which keeps that case
  // apart from a format that was given.
  return feed::Pcm(RecorderOf(record), nullptr, BytesAt(buffer, length), time);
}

uint32_t ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX(uint32_t record, uint32_t channels, uint32_t bits,
                                                             uint32_t sampleRate, const uint8_t* buffer,
                                                             uint32_t length, double time) {
  // Filled by position from three numbers of the same type, so a swapped pair would still compile.
  // 16-bit stereo at 48 kHz is {2, 16, 48000}.
  const PcmFormat format = {channels, bits, sampleRate};
  // The pointer leads to a local variable and is good just until this function returns, so the
  // format must be read or copied during the call.
  return feed::Pcm(RecorderOf(record), &format, BytesAt(buffer, length), time);
}

uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_MIXING_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t track, uint32_t input,
                                                                    const uint8_t* buffer, uint32_t length) {
  // An input comes without a time. That is given once for the whole track, when
  // ORVA_SET_AUDIO_MX_SHARE_RECORD_UNCOMPRESSION_BUFFER mixes it.
  return feed::MixingInput(RecorderOf(record), track, input, nullptr, BytesAt(buffer, length));
}

uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_MIXING_UNCOMPRESSION_BUFFER_EX(uint32_t record, uint32_t track, uint32_t input,
                                                                       uint32_t channels, uint32_t bits,
                                                                       uint32_t sampleRate, const uint8_t* buffer,
                                                                       uint32_t length) {
  const PcmFormat format = {channels, bits, sampleRate};
  // Track comes before input, and both have the same type, so the compiler wouldn't notice a swap:
  // track 1, input 0 isn't track 0, input 1.
  return feed::MixingInput(RecorderOf(record), track, input, &format, BytesAt(buffer, length));
}

uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t track, double time,
                                                             uint32_t keepInSync) {
  // The order changes on the way: the export takes the time before keepInSync, feed::Mix after it.
  // Numbers convert silently between the two types, so passing them on in the export's order could
  // go unnoticed.
  return feed::Mix(RecorderOf(record), track, keepInSync, time);
}

uint32_t ORVA_SET_AUDIO_SHARE_RECORD_COMPRESSION_BUFFER(uint32_t record, const uint8_t* buffer, uint32_t length,
                                                        double time) {
  // One track is track 0 of the multi-track export, so both kinds of host take the same path.
  return ORVA_SET_AUDIO_MX_SHARE_RECORD_COMPRESSION_BUFFER(record, 0, buffer, length, time);
}

uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_COMPRESSION_BUFFER(uint32_t record, uint32_t track, const uint8_t* buffer,
                                                           uint32_t length, double time) {
  return feed::AudioPacket(RecorderOf(record), track, BytesAt(buffer, length), {time});
}

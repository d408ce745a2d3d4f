// These exports take the host's video and audio. They run for every frame, so they write nothing to the log.
#include "broadcast/server/server.h"
#include "core/feed/feed_family.h"
#include "include/orva/broadcast_server.h"

using namespace orva;
using namespace orva::broadcast;

// Flat video goes in as the left eye, as a device's frames do. The crop and the scale mode are
// left out of the braces and keep their defaults. The height is signed and has to get through
// unchanged, since a negative one is how AsFedFrame describes packed RGB with its bottom row
// first.
uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(void* server, uint32_t session, uint32_t colorSpace,
                                                              int32_t width, int32_t height, const uint8_t* buffer,
                                                              uint32_t length, double time) {
  return feed::Frame(SessionOf(server, session), Eye::Left, {colorSpace, width, height, buffer, length}, {time});
}

uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER_EX(
    void* server, uint32_t session, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer,
    uint32_t length, uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode,
    uint32_t makeKeyFrame, const uint8_t* sideData, uint32_t sideDataLength, double time) {
  // These rows are counted in the order of memory. To keep the top 200 rows of a bottom-up picture
  // that is 1080 high, a host passes a cropY of 880, not 0.
  const Rect crop = {cropX, cropY, cropWidth, cropHeight};
  return feed::Frame(SessionOf(server, session), Eye::Left,
                     {colorSpace, width, height, buffer, length, crop, ScaleMode(scaleMode)},
                     {time, makeKeyFrame != 0, BytesAt(sideData, sideDataLength)});
}

// The buffer holds a packet that is already encoded, so no size or color space comes with it. The
// key frame number is handed on without the masking to one bit that a device's packets get.
uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_COMPRESSION_BUFFER(void* server, uint32_t session, const uint8_t* buffer,
                                                            uint32_t length, uint32_t isKeyFrame, double time) {
  return feed::VideoPacket(SessionOf(server, session), BytesAt(buffer, length), isKeyFrame, {time});
}

uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_COMPRESSION_BUFFER_EX(void* server, uint32_t session, const uint8_t* buffer,
                                                               uint32_t length, uint32_t isKeyFrame,
                                                               const uint8_t* sideData, uint32_t sideDataLength,
                                                               double time) {
  // The options are filled by position. Side data comes second here but third in the options of a
  // frame, where the key frame request stands between it and the time.
  return feed::VideoPacket(SessionOf(server, session), BytesAt(buffer, length), isKeyFrame,
                           {time, BytesAt(sideData, sideDataLength)});
}

// An eye comes without a time or a key frame request. The host gives both once for the pair, in
// ORVA_SET_VIDEO_3D_BROADCAST_SERVER_UNCOMPRESSION_BUFFER, after it has fed the left and the right
// picture.
uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_L_UNCOMPRESSION_BUFFER(void* server, uint32_t session, uint32_t colorSpace,
                                                                   int32_t width, int32_t height, const uint8_t* buffer,
                                                                   uint32_t length) {
  return feed::Frame(SessionOf(server, session), Eye::Left, {colorSpace, width, height, buffer, length});
}

// The crop and the scale mode belong to this eye alone. The right eye gets its own in a separate
// call, and nothing here compares the two.
uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_L_UNCOMPRESSION_BUFFER_EX(
    void* server, uint32_t session, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer,
    uint32_t length, uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode) {
  const Rect crop = {cropX, cropY, cropWidth, cropHeight};
  return feed::Frame(SessionOf(server, session), Eye::Left,
                     {colorSpace, width, height, buffer, length, crop, ScaleMode(scaleMode)});
}

// Apart from the eye this equals the call for the left one, so a change to either has to be made
// in both.
uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_R_UNCOMPRESSION_BUFFER(void* server, uint32_t session, uint32_t colorSpace,
                                                                   int32_t width, int32_t height, const uint8_t* buffer,
                                                                   uint32_t length) {
  return feed::Frame(SessionOf(server, session), Eye::Right, {colorSpace, width, height, buffer, length});
}

uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_R_UNCOMPRESSION_BUFFER_EX(
    void* server, uint32_t session, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer,
    uint32_t length, uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode) {
  // Rows count in memory order here too, so for bottom-up pictures both eyes need a cropY that is
  // measured from the bottom.
  const Rect crop = {cropX, cropY, cropWidth, cropHeight};
  return feed::Frame(SessionOf(server, session), Eye::Right,
                     {colorSpace, width, height, buffer, length, crop, ScaleMode(scaleMode)});
}

// One buffer carries both pictures, so `length` covers the two together and `stereoLayout` tells
// how they share it. As with separate eyes, no time is taken here.
uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_STEREO_UNCOMPRESSION_BUFFER(void* server, uint32_t session,
                                                                        uint32_t colorSpace, int32_t width,
                                                                        int32_t height, const uint8_t* buffer,
                                                                        uint32_t length, uint32_t stereoLayout) {
  return feed::BothEyes(SessionOf(server, session), {colorSpace, width, height, buffer, length}, stereoLayout);
}

// A single crop and scale mode are passed for the pair, so a host that needs different ones for
// each eye has to feed the eyes separately.
uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_STEREO_UNCOMPRESSION_BUFFER_EX(
    void* server, uint32_t session, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer,
    uint32_t length, uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode,
    uint32_t stereoLayout) {
  const Rect crop = {cropX, cropY, cropWidth, cropHeight};
  return feed::BothEyes(SessionOf(server, session),
                        {colorSpace, width, height, buffer, length, crop, ScaleMode(scaleMode)}, stereoLayout);
}

// This takes no pixels. It adds what the calls for the eyes lack: the layout, the swap, the key
// frame request and the time.
uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(void* server, uint32_t session, uint32_t displayLayout,
                                                                 uint32_t swapEyes, uint32_t makeKeyFrame,
                                                                 double time) {
  return feed::CommitEyes(SessionOf(server, session), displayLayout, swapEyes, makeKeyFrame, time);
}

uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(void* server, uint32_t session, const uint8_t* buffer,
                                                              uint32_t length, double time) {
  // Session 2 of a server with this flag is turned away here, while session 0 goes on. An unknown
  // server passes this test as well, and is left to the lookup of the session below.
  if (const auto found = ServerOf(server); session && found && found->settings.hasNdiFlag)
    return Fail(status::InvalidArgument, "only session 0 of this server has audio, not session %u", session);
  // The null pointer stands for a format that the host hasn't given. The variant with EX passes
  // one.
  return feed::Pcm(SessionOf(server, session), nullptr, BytesAt(buffer, length), time);
}

uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER_EX(void* server, uint32_t session, uint32_t channels,
                                                                 uint32_t bits, uint32_t sampleRate,
                                                                 const uint8_t* buffer, uint32_t length,
                                                                 const uint8_t* /*reserved1*/, uint32_t /*reserved2*/,
                                                                 double time) {
  // The format lives on this stack frame and is passed by its address, so the callee may read it
  // during the call but must not keep the pointer. The reserved arguments have no names, and their
  // values change nothing.
  const PcmFormat format = {channels, bits, sampleRate};
  return feed::Pcm(SessionOf(server, session), &format, BytesAt(buffer, length), time);
}

// This hands over one input of a track and takes no time. The time comes with
// ORVA_SET_AUDIO_MX_BROADCAST_SERVER_UNCOMPRESSION_BUFFER, which is called for the track once its
// inputs are in.
uint32_t ORVA_SET_AUDIO_MX_BROADCAST_SERVER_MIXING_UNCOMPRESSION_BUFFER(void* server, uint32_t session, uint32_t track,
                                                                        uint32_t input, const uint8_t* buffer,
                                                                        uint32_t length) {
  return feed::MixingInput(SessionOf(server, session), track, input, nullptr, BytesAt(buffer, length));
}

// The format goes with this input, so inputs of one track can be described differently from call
// to call.
uint32_t ORVA_SET_AUDIO_MX_BROADCAST_SERVER_MIXING_UNCOMPRESSION_BUFFER_EX(void* server, uint32_t session,
                                                                           uint32_t track, uint32_t input,
                                                                           uint32_t channels, uint32_t bits,
                                                                           uint32_t sampleRate, const uint8_t* buffer,
                                                                           uint32_t length) {
  const PcmFormat format = {channels, bits, sampleRate};
  return feed::MixingInput(SessionOf(server, session), track, input, &format, BytesAt(buffer, length));
}

// No samples are passed, only the track to mix and its time. The host can't choose `keepInSync`,
// which is fixed to true here.
uint32_t ORVA_SET_AUDIO_MX_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(void* server, uint32_t session, uint32_t track,
                                                                 double time) {
  return feed::Mix(SessionOf(server, session), track, /*keepInSync=*/true, time);
}

// Without a track argument the packet goes to track 0, just as if the MX variant had been called
// with 0.
uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_COMPRESSION_BUFFER(void* server, uint32_t session, const uint8_t* buffer,
                                                            uint32_t length, double time) {
  return feed::AudioPacket(SessionOf(server, session), 0, BytesAt(buffer, length), {time});
}

// The extra arguments are ignored, so this does the same as the call without EX.
uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_COMPRESSION_BUFFER_EX(void* server, uint32_t session, const uint8_t* buffer,
                                                               uint32_t length, const uint8_t* /*reserved1*/,
                                                               uint32_t /*reserved2*/, double time) {
  return feed::AudioPacket(SessionOf(server, session), 0, BytesAt(buffer, length), {time});
}

// `track` and `length` have the same type, so the compiler won't notice if they are exchanged.
uint32_t ORVA_SET_AUDIO_MX_BROADCAST_SERVER_COMPRESSION_BUFFER(void* server, uint32_t session, uint32_t track,
                                                               const uint8_t* buffer, uint32_t length, double time) {
  return feed::AudioPacket(SessionOf(server, session), track, BytesAt(buffer, length), {time});
}

uint32_t ORVA_CLEAR_VIDEO_BROADCAST_SERVER_DELAY_LIVE_BUFFER(void* server, uint32_t session, uint32_t hold,
                                                             const uint8_t* buffer, uint32_t length,
                                                             uint32_t isKeyFrame, double time) {
  // The lambda captures the arguments by reference. That holds because its result is what Export
  // returns, so it has run before they go out of scope.
  return Export(SessionOf(server, session), [&](CAVShareBroadcaster& found) {
    return found.ClearVideoDelay(hold, BytesAt(buffer, length), isKeyFrame, time);
  });
}

uint32_t ORVA_CLEAR_AUDIO_BROADCAST_SERVER_DELAY_LIVE_BUFFER(void* server, uint32_t session, uint32_t hold,
                                                             const uint8_t* buffer, uint32_t length, double time) {
  // The track goes in before `hold`. Both are uint32_t, so a wrong order would compile and clear
  // the track that `hold` names.
  return ORVA_CLEAR_AUDIO_MX_BROADCAST_SERVER_DELAY_LIVE_BUFFER(server, session, 0, hold, buffer, length, time);
}

// Audio has no key frame argument, unlike the video call. The variant without MX ends up here with
// track 0, so a change to this one reaches both.
uint32_t ORVA_CLEAR_AUDIO_MX_BROADCAST_SERVER_DELAY_LIVE_BUFFER(void* server, uint32_t session, uint32_t track,
                                                                uint32_t hold, const uint8_t* buffer, uint32_t length,
                                                                double time) {
  return Export(SessionOf(server, session), [&](CAVShareBroadcaster& found) {
    return found.ClearAudioDelay(track, hold, BytesAt(buffer, length), time);
  });
}

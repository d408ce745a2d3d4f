// These exports read and change the video and audio properties of a session.
#include "broadcast/server/server.h"
#include "core/feed/feed_family.h"
#include "include/orva/broadcast_server.h"

using namespace orva;
using namespace orva::broadcast;

namespace {

// A session's property exports take the same values as a recorder's, and the session's flags after them.
template <class Form>
struct WithFlags {
  static constexpr size_t OptionalOutputs = 0;
  // Only multiThread differs from the defaults of EncoderSettings. The plain exports have no
  // parameter for it, while the _EX exports take it from the host.
  static EncoderSettings Unlisted() { return {.multiThread = 1}; }
  // std::tie holds a reference, so a value assigned through the tuple lands in video.flags itself.
  // The flags stand last, which is why both formats below end with them and the video exports pass
  // `flags` as their last argument. A property added here needs the same place in all of them.
  static auto Values(VideoProperties& video) { return std::tuple_cat(Form::Values(video), std::tie(video.flags)); }
};
struct PlainVideo : WithFlags<feed::PlainVideo> {
  // The qualified name is needed, because inside this struct the plain name means the struct
  // itself, and Line would call itself without end. Flags of 0x10 come out as eight digits: ",
  // 00000010".
  static std::string Line() { return feed::PlainVideo::Line().append(", %08X"); }
};
struct ExtendedVideo : WithFlags<feed::ExtendedVideo> {
  // Here the same flags come out as ", F:00000010". The conversion has to stay last, as the flags
  // do in Values.
  static std::string Line() { return feed::ExtendedVideo::Line().append(", F:%08X"); }
};

// The two network status exports share this and differ only in the medium. The outputs are written
// only inside the function given to Export, so they keep their old values when it is not run.
Status GetQuality(const Locator<CAVShareBroadcaster>& target, Medium medium, uint32_t* isDelivering, uint32_t* bitRate,
                  uint32_t* droppedPackets) {
  // All three pointers are needed. One null among them gives InvalidArgument before the session is
  // read, so the assignments below need no tests of their own.
  if (!AreSet(isDelivering, bitRate, droppedPackets)) return status::InvalidArgument;
  return Export(target, [&](CAVShareBroadcaster& session) {
    // One reading serves all three outputs, since a call for each could mix the numbers of
    // different moments.
    const NetworkSink::Quality quality = session.ReadQuality(medium);
    *isDelivering = quality.isDelivering;
    *bitRate = quality.bitRate;
    *droppedPackets = quality.droppedPackets;
  });
}

} // namespace

uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(void* server, uint32_t session, uint32_t encoderType,
                                                  uint32_t encoderFormat, uint32_t colorSpace, uint32_t width,
                                                  uint32_t height, double frameRate, uint32_t mode, uint32_t quality,
                                                  uint32_t bitRate, uint32_t gop, uint32_t aspectX, uint32_t aspectY,
                                                  uintptr_t window, uint32_t stretch, uint32_t displayMode,
                                                  uint32_t flags) {
  // __func__ has to be written in the export itself, because a shared helper would give its own
  // name. The property values go by position, and most are uint32_t, so the compiler does not
  // notice an exchange: with width and height swapped, 1920 x 1080 would become 1080 x 1920.
  return feed::SetVideo<PlainVideo>(__func__, SessionOf(server, session), encoderType, encoderFormat, colorSpace, width,
                                    height, frameRate, mode, quality, bitRate, gop, aspectX, aspectY, window, stretch,
                                    displayMode, flags);
}

uint32_t ORVA_GET_VIDEO_BROADCAST_SERVER_PROPERTY(void* server, uint32_t session, uint32_t* encoderType,
                                                  uint32_t* encoderFormat, uint32_t* colorSpace, uint32_t* width,
                                                  uint32_t* height, double* frameRate, uint32_t* mode,
                                                  uint32_t* quality, uint32_t* bitRate, uint32_t* gop,
                                                  uint32_t* aspectX, uint32_t* aspectY, uintptr_t* window,
                                                  uint32_t* stretch, uint32_t* displayMode, uint32_t* flags) {
  // SessionOf finds the session through FindSession: on a server with 4 sessions, 0 to 3 are found
  // and 4 is not. The pointers stand in the order of the setter's values, so the two exports have
  // to be changed together.
  return feed::GetVideo<PlainVideo>(__func__, SessionOf(server, session), encoderType, encoderFormat, colorSpace, width,
                                    height, frameRate, mode, quality, bitRate, gop, aspectX, aspectY, window, stretch,
                                    displayMode, flags);
}

// The plain list is no prefix of this one. gpu comes first, profile to complexity stand between
// frameRate and mode, and bFrames to cbr between gop and aspectX, so a plain call can't be
// extended by adding arguments at its end.
uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY_EX(
    void* server, uint32_t session, uint32_t gpu, uint32_t encoderType, uint32_t encoderFormat, uint32_t colorSpace,
    uint32_t width, uint32_t height, double frameRate, uint32_t profile, uint32_t level, uint32_t entropy,
    uint32_t complexity, uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop, uint32_t bFrames,
    uint32_t interleave, uint32_t slices, uint32_t layers, uint32_t sceneCut, uint32_t multiThread,
    uint32_t rateControl1, uint32_t rateControl2, uint32_t qp1, uint32_t qp2, uint32_t vbv1, uint32_t vbv2,
    uint32_t cbr, uint32_t aspectX, uint32_t aspectY, uintptr_t window, uint32_t stretch, uint32_t displayMode,
    uint32_t flags) {
  return feed::SetVideo<ExtendedVideo>(__func__, SessionOf(server, session), gpu, encoderType, encoderFormat,
                                       colorSpace, width, height, frameRate, profile, level, entropy, complexity, mode,
                                       quality, bitRate, gop, bFrames, interleave, slices, layers, sceneCut,
                                       multiThread, rateControl1, rateControl2, qp1, qp2, vbv1, vbv2, cbr, aspectX,
                                       aspectY, window, stretch, displayMode, flags);
}

uint32_t ORVA_GET_VIDEO_BROADCAST_SERVER_PROPERTY_EX(
    void* server, uint32_t session, uint32_t* gpu, uint32_t* encoderType, uint32_t* encoderFormat, uint32_t* colorSpace,
    uint32_t* width, uint32_t* height, double* frameRate, uint32_t* profile, uint32_t* level, uint32_t* entropy,
    uint32_t* complexity, uint32_t* mode, uint32_t* quality, uint32_t* bitRate, uint32_t* gop, uint32_t* bFrames,
    uint32_t* interleave, uint32_t* slices, uint32_t* layers, uint32_t* sceneCut, uint32_t* multiThread,
    uint32_t* rateControl1, uint32_t* rateControl2, uint32_t* qp1, uint32_t* qp2, uint32_t* vbv1, uint32_t* vbv2,
    uint32_t* cbr, uint32_t* aspectX, uint32_t* aspectY, uintptr_t* window, uint32_t* stretch, uint32_t* displayMode,
    uint32_t* flags) {
  return feed::GetVideo<ExtendedVideo>(__func__, SessionOf(server, session), gpu, encoderType, encoderFormat,
                                       colorSpace, width, height, frameRate, profile, level, entropy, complexity, mode,
                                       quality, bitRate, gop, bFrames, interleave, slices, layers, sceneCut,
                                       multiThread, rateControl1, rateControl2, qp1, qp2, vbv1, vbv2, cbr, aspectX,
                                       aspectY, window, stretch, displayMode, flags);
}

uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_DYNAMIC_PROPERTY_EX(void* server, uint32_t session, uint32_t mode,
                                                             uint32_t quality, uint32_t bitRate, uint32_t gop) {
  // Only these four values are passed, not the whole video property. Whether the session is
  // started is not asked here, as it is in the getter below.
  return feed::SetDynamicVideo(__func__, SessionOf(server, session), mode, quality, bitRate, gop);
}

uint32_t ORVA_GET_VIDEO_BROADCAST_SERVER_DYNAMIC_PROPERTY_EX(void* server, uint32_t session, uint32_t* mode,
                                                             uint32_t* quality, uint32_t* bitRate, uint32_t* gop) {
  const auto target = SessionOf(server, session);
  // The tests run from left to right, so target-> is reached only when a session was found. With
  // no session or a null output the condition is false, and the answer is left to
  // feed::GetDynamicVideo. Only a complete call to a session without a feed ends here, with
  // Failed.
  if (target && mode && quality && bitRate && gop && !target->CurrentFeed())
    return Fail(status::Failed, "session %u is not started", session);
  return feed::GetDynamicVideo(__func__, target, mode, quality, bitRate, gop);
}

uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_PROPERTY(void* server, uint32_t session, uint32_t encoderType,
                                                  uint32_t encoderFormat, uint32_t channels, uint32_t bits,
                                                  uint32_t sampleRate) {
  // The first nullopt stands where the MX export passes its number of tracks, the second where the
  // _EX export passes its bit rate. It says that the export has no such parameter, which is not
  // the same as a 0 from the host.
  return feed::SetAudio(__func__, SessionOf(server, session), std::nullopt, encoderType, encoderFormat,
                        {channels, bits, sampleRate}, std::nullopt, /*unlistedBitRate=*/0);
}

uint32_t ORVA_GET_AUDIO_BROADCAST_SERVER_PROPERTY(void* server, uint32_t session, uint32_t* encoderType,
                                                  uint32_t* encoderFormat, uint32_t* channels, uint32_t* bits,
                                                  uint32_t* sampleRate) {
  return feed::GetAudio(__func__, SessionOf(server, session), std::nullopt, encoderType, encoderFormat, channels, bits,
                        sampleRate, std::nullopt);
}

uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_PROPERTY_EX(void* server, uint32_t session, uint32_t encoderType,
                                                     uint32_t encoderFormat, uint32_t channels, uint32_t bits,
                                                     uint32_t sampleRate, uint32_t bitRate) {
  // The braces build one value from channels, bits and sampleRate by position, such as {2, 16,
  // 48000}. All three are uint32_t, so an exchange of two would still compile.
  return feed::SetAudio(__func__, SessionOf(server, session), std::nullopt, encoderType, encoderFormat,
                        {channels, bits, sampleRate}, bitRate);
}

uint32_t ORVA_GET_AUDIO_BROADCAST_SERVER_PROPERTY_EX(void* server, uint32_t session, uint32_t* encoderType,
                                                     uint32_t* encoderFormat, uint32_t* channels, uint32_t* bits,
                                                     uint32_t* sampleRate, uint32_t* bitRate) {
  return feed::GetAudio(__func__, SessionOf(server, session), std::nullopt, encoderType, encoderFormat, channels, bits,
                        sampleRate, bitRate);
}

uint32_t ORVA_SET_AUDIO_MX_BROADCAST_SERVER_PROPERTY_EX(void* server, uint32_t session, uint32_t tracks,
                                                        uint32_t encoderType, uint32_t encoderFormat, uint32_t channels,
                                                        uint32_t bits, uint32_t sampleRate, uint32_t bitRate) {
  // NetworkSink makes MaxTracks audio queues and picks one by the track's index, so a larger
  // number would have tracks without a queue. The test comes before SessionOf, so a number out of
  // range gives InvalidArgument whatever the handle is.
  if (!IsInRange("the number of tracks", tracks, 0, MaxTracks)) return status::InvalidArgument;
  return feed::SetAudio(__func__, SessionOf(server, session), tracks, encoderType, encoderFormat,
                        {channels, bits, sampleRate}, bitRate);
}

uint32_t ORVA_GET_AUDIO_MX_BROADCAST_SERVER_PROPERTY_EX(void* server, uint32_t session, uint32_t* tracks,
                                                        uint32_t* encoderType, uint32_t* encoderFormat,
                                                        uint32_t* channels, uint32_t* bits, uint32_t* sampleRate,
                                                        uint32_t* bitRate) {
  // The pointer for the tracks, in place of nullopt, is the only difference from the _EX getter
  // above.
  return feed::GetAudio(__func__, SessionOf(server, session), tracks, encoderType, encoderFormat, channels, bits,
                        sampleRate, bitRate);
}

uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_SOUND_RENDERER(void* server, uint32_t session, uint32_t renderer) {
  return feed::SetSoundRenderer(__func__, SessionOf(server, session), renderer);
}

uint32_t ORVA_GET_AUDIO_BROADCAST_SERVER_SOUND_RENDERER(void* server, uint32_t session, uint32_t* renderer) {
  return feed::GetSoundRenderer(__func__, SessionOf(server, session), renderer);
}

uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_VOLUME(void* server, uint32_t session, int32_t volume) {
  return feed::SetVolume(SessionOf(server, session), volume);
}

uint32_t ORVA_GET_AUDIO_BROADCAST_SERVER_VOLUME(void* server, uint32_t session, int32_t* volume) {
  return feed::GetVolume(SessionOf(server, session), volume);
}

uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_NOISE_REMOVAL(void* server, uint32_t session, uint32_t isOn) {
  return feed::SetNoiseRemoval(SessionOf(server, session), isOn);
}

uint32_t ORVA_GET_AUDIO_BROADCAST_SERVER_NOISE_REMOVAL(void* server, uint32_t session, uint32_t* isOn) {
  return feed::GetNoiseRemoval(SessionOf(server, session), isOn);
}

uint32_t ORVA_GET_VIDEO_BROADCAST_SERVER_NETWORK_QOS_STATUS(void* server, uint32_t session, uint32_t* isDelivering,
                                                            uint32_t* bitRate, uint32_t* droppedPackets) {
  return GetQuality(SessionOf(server, session), Medium::Video, isDelivering, bitRate, droppedPackets);
}

uint32_t ORVA_GET_AUDIO_BROADCAST_SERVER_NETWORK_QOS_STATUS(void* server, uint32_t session, uint32_t* isDelivering,
                                                            uint32_t* bitRate, uint32_t* droppedPackets) {
  return GetQuality(SessionOf(server, session), Medium::Audio, isDelivering, bitRate, droppedPackets);
}

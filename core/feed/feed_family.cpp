/*
 * Turns the plain arguments of the exports into calls on a FeedOwner. The functions hand Export a
 * lambda that receives the owner for the given locator, and return the status that Export gives
 * back. Input functions merely regroup their arguments and leave the checks to the owner, whereas
 * getters refuse null outputs before an owner is involved. Volume and noise removal write no log
 * line here.
 */
#include "core/feed/feed_family.h"

#include "include/orva/media.h"

namespace orva::feed {
namespace {

// Logs those of the values that are present.
void LogAudio(const char* name, const Target& target, std::initializer_list<std::optional<uint32_t>> values) {
  // An absent value leaves neither a gap nor a comma: {empty, 1, 2} becomes "1, 2". The cast
  // prints numbers from 2^31 up as negative ones, so 0xFFFFFFFF appears as -1.
  std::string list;
  for (const auto& value : values)
    if (value) list += (list.empty() ? "" : ", ") + std::to_string(int32_t(*value));
  target.Log(name, "%s", list);
}

// Returns the value it writes, so that one expression fills an output and feeds the log. An empty
// optional writes nothing and stays empty. A null pointer inside it must have been refused before.
std::optional<uint32_t> PutIfListed(std::optional<uint32_t*> output, uint32_t value) {
  return output ? std::optional(**output = value) : std::nullopt;
}

} // namespace

// ---- Input

Status Frame(const Target& target, Eye eye, const FedFrame& fed, const FrameOptions& options) {
  return Export(target, [&](FeedOwner& owner) { return owner.SetVideoUncompressionBuffer(eye, fed, options); });
}

Status BothEyes(const Target& target, const FedFrame& fed, uint32_t layout) {
  return Export(target,
                [&](FeedOwner& owner) { return owner.SetVideoStereoUncompressionBuffer(fed, StereoLayout(layout)); });
}

Status CommitEyes(const Target& target, uint32_t displayLayout, bool swapsEyes, bool makeKeyFrame, double time) {
  const StereoCommit commit = {StereoLayout(displayLayout), swapsEyes, makeKeyFrame, time};
  return Export(target, [&](FeedOwner& owner) { return owner.CommitVideo3DUncompressionBuffer(commit); });
}

Status VideoPacket(const Target& target, Bytes packet, bool isKeyFrame, const PacketInfo& info) {
  return Export(target, [&](FeedOwner& owner) { return owner.SetVideoCompressionBuffer(packet, isKeyFrame, info); });
}

Status Pcm(const Target& target, const PcmFormat* format, Bytes pcm, double time) {
  return Export(target, [&](FeedOwner& owner) { return owner.SetAudioUncompressionBuffer(format, pcm, time); });
}

Status MixingInput(const Target& target, uint32_t track, uint32_t input, const PcmFormat* format, Bytes pcm) {
  return Export(target,
                [&](FeedOwner& owner) { return owner.SetAudioMixingUncompressionBuffer(track, input, format, pcm); });
}

Status Mix(const Target& target, uint32_t track, bool keepInSync, double time) {
  return Export(target, [&](FeedOwner& owner) { return owner.MixAudioUncompressionBuffer(track, keepInSync, time); });
}

Status AudioPacket(const Target& target, uint32_t track, Bytes packet, const PacketInfo& info) {
  return Export(target, [&](FeedOwner& owner) { return owner.SetAudioCompressionBuffer(track, packet, info); });
}

// ---- Video properties

Status SetDynamicVideo(const char* name, const Target& target, uint32_t mode, uint32_t quality, uint32_t bitRate,
                       uint32_t gop) {
  target.Log(name, "%d, %d, %d, %d", mode, quality, bitRate, gop);
  return Export(target, [&](FeedOwner& owner) { return owner.SetVideoDynamicProperty(mode, quality, bitRate, gop); });
}

Status GetDynamicVideo(const char* name, const Target& target, uint32_t* mode, uint32_t* quality, uint32_t* bitRate,
                       uint32_t* gop) {
  if (!AreSet(mode, quality, bitRate, gop)) return status::InvalidArgument;
  return Export(target, [&](FeedOwner& owner) {
    const EncoderSettings encoder = owner.GetVideoProperty().encoder;
    // The two ties pair up by position, so both lists must keep the same order; a swapped pair
    // would still compile.
    std::tie(*mode, *quality, *bitRate, *gop) = std::tie(encoder.mode, encoder.quality, encoder.bitRate, encoder.gop);
    target.Log(name, "%d, %d, %d, %d", *mode, *quality, *bitRate, *gop);
  });
}

// ---- Audio properties

Status SetAudio(const char* name, const Target& target, std::optional<uint32_t> tracks, uint32_t encoderType,
                uint32_t encoderFormat, const PcmFormat& format, std::optional<uint32_t> bitRate,
                uint32_t unlistedBitRate) {
  // A missing number of tracks counts as 1, and a missing bit rate takes `unlistedBitRate`; with
  // its default, Keep, the owner retains the bit rate it has. The encoder type isn't part of the
  // properties: it is logged and goes no further.
  const AudioProperties properties = {tracks.value_or(1), encoderFormat, bitRate.value_or(unlistedBitRate), format};
  return Export([&] {
    // The log gets the optionals themselves, not the values put in their place, so it shows just
    // what the export was given.
    LogAudio(name, target,
             {tracks, encoderType, encoderFormat, format.channels, format.bitsPerSample, format.sampleRate, bitRate});
    return Export(target, [&](FeedOwner& owner) { return owner.SetAudioMxProperty(properties); });
  });
}

Status GetAudio(const char* name, const Target& target, std::optional<uint32_t*> tracks, uint32_t* encoderType,
                uint32_t* encoderFormat, uint32_t* channels, uint32_t* bits, uint32_t* sampleRate,
                std::optional<uint32_t*> bitRate) {
  // An empty optional means that the export has no such argument, which is fine, while a null
  // pointer inside one is an error of the host's.
  if (!AreSet(encoderType, encoderFormat, channels, bits, sampleRate) || (tracks && !AreSet(*tracks)) ||
      (bitRate && !AreSet(*bitRate)))
    return status::InvalidArgument;
  return Export(target, [&](FeedOwner& owner) {
    // The encoder type below is a constant, since SetAudio stores none. The format is the one left
    // by AdaptAudio, so it can differ from the one the host set.
    const AudioProperties audio = owner.GetAudioMxProperty();
    *encoderType = ORVA_ENCODER_SOFTWARE;
    *encoderFormat = audio.encoderFormat;
    *channels = audio.format.channels;
    *bits = audio.format.bitsPerSample;
    *sampleRate = audio.format.sampleRate;
    // The two optional outputs are written while this list is being built, through PutIfListed;
    // without the log call they would stay unset.
    LogAudio(name, target,
             {PutIfListed(tracks, audio.tracks), *encoderType, *encoderFormat, *channels, *bits, *sampleRate,
              PutIfListed(bitRate, audio.bitRate)});
  });
}

Status SetSoundRenderer(const char* name, const Target& target, uint32_t renderer) {
  target.Log(name, "%d", renderer);
  return Export(target, [&](FeedOwner& owner) { owner.SetSoundRenderer(renderer); });
}

Status GetSoundRenderer(const char* name, const Target& target, uint32_t* renderer) {
  if (!AreSet(renderer)) return status::InvalidArgument;
  return Export(target, [&](FeedOwner& owner) { target.Log(name, "%d", *renderer = owner.GetSoundRenderer()); });
}

Status SetVolume(const Target& target, int32_t volume) {
  return Export(target, [&](FeedOwner& owner) { owner.SetAudioVolume(volume); });
}

Status GetVolume(const Target& target, int32_t* volume) {
  if (!AreSet(volume)) return status::InvalidArgument;
  return Export(target, [&](FeedOwner& owner) { *volume = owner.GetAudioVolume(); });
}

Status SetNoiseRemoval(const Target& target, uint32_t isOn) {
  // The member is atomic and is set without the owner's lock. The number is kept as it is: after
  // 5, GetNoiseRemoval returns 5.
  return Export(target, [&](FeedOwner& owner) { owner.noiseRemoval = isOn; });
}

Status GetNoiseRemoval(const Target& target, uint32_t* isOn) {
  if (!AreSet(isOn)) return status::InvalidArgument;
  return Export(target, [&](FeedOwner& owner) { *isOn = owner.noiseRemoval; });
}

} // namespace orva::feed

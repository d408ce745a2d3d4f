// All feed owners have these exports in common: input and properties. A property helper takes the export's name for the
// log, the locator, and then the export's own arguments in their order.
#pragma once

#include "core/api/export.h"
#include "core/feed/feed_owner.h"

#include <algorithm>
#include <tuple>

namespace orva::feed {

using Target = Locator<FeedOwner>;

// ---- Input. These run for every frame and write no log line.

Status Frame(const Target& target, Eye eye, const FedFrame& fed, const FrameOptions& options = {});
// Feeds the left eye, then the right one out of the same buffer; if the left one fails, the right
// one isn't fed. CommitEyes brings the time of the pair.
Status BothEyes(const Target& target, const FedFrame& fed, uint32_t layout);
Status CommitEyes(const Target& target, uint32_t displayLayout, bool swapsEyes, bool makeKeyFrame, double time);
Status VideoPacket(const Target& target, Bytes packet, bool isKeyFrame, const PacketInfo& info);
Status Pcm(const Target& target, const PcmFormat* format, Bytes pcm, double time);
// `track` must be below MaxTracks and `input` below AudioMixer::Inputs, whether or not a feed is
// running.
Status MixingInput(const Target& target, uint32_t track, uint32_t input, const PcmFormat* format, Bytes pcm);
Status Mix(const Target& target, uint32_t track, bool keepInSync, double time);
Status AudioPacket(const Target& target, uint32_t track, Bytes packet, const PacketInfo& info);

// ---- Video properties. A form lists the values of one pair of exports, and their log line.

struct PlainVideo {
  // Line and Values must agree: one conversion for each tied field, in the same order, here 15 of
  // both. Unlisted supplies Keep for the encoder settings that the tie leaves out, so a plain
  // export doesn't reset what an extended one has set.
  static std::string Line() { return "%d, %d, %08X, %d, %d, %2.3f, %d, %d, %d, %d, %d, %d, %08X, %d, %d"; }
  static constexpr size_t OptionalOutputs = 3; // the last ones, those of the window
  static EncoderSettings Unlisted() { return KeepAllSettings(); }
  static auto Values(VideoProperties& video) {
    EncoderSettings& encoder = video.encoder;
    FrameFormat& format = video.format;
    return std::tie(encoder.type, encoder.format, format.colorSpace, format.width, format.height, format.frameRate,
                    encoder.mode, encoder.quality, encoder.bitRate, encoder.gop, encoder.aspect[0], encoder.aspect[1],
                    video.window.handle, video.window.stretch, video.window.displayMode);
  }
};

// Ties 33 fields. Those of the window are last again, so the inherited OptionalOutputs still fits,
// and the first 30 outputs are required.
struct ExtendedVideo : PlainVideo {
  static std::string Line() {
    return "G:%d, T:%d, F:%d, C:%d, W:%d, H:%d, F:%2.3f, P:%d, L:%d, E:%d, C:%d, M:%d, Q:%d, R:%d, G:%d, B:%d, I:%d, "
           "SL:%d, L:%d, JU:%d, MT:%d, RC:%d.%d, QP:%d.%d, VBV:%d.%d, CBR:%d, A:%d.%d, W:%08X.%d.%d";
  }
  // Hides the base's version. Nothing here is virtual: SetVideo and GetVideo pick the version
  // through `Form`.
  static auto Values(VideoProperties& video) {
    EncoderSettings& encoder = video.encoder;
    FrameFormat& format = video.format;
    return std::tie(encoder.gpu, encoder.type, encoder.format, format.colorSpace, format.width, format.height,
                    format.frameRate, encoder.profile, encoder.level, encoder.entropy, encoder.complexity, encoder.mode,
                    encoder.quality, encoder.bitRate, encoder.gop, encoder.bFrames, encoder.interleave, encoder.slices,
                    encoder.layers, encoder.sceneCut, encoder.multiThread, encoder.rateControl[0],
                    encoder.rateControl[1], encoder.qp[0], encoder.qp[1], encoder.vbv[0], encoder.vbv[1], encoder.cbr,
                    encoder.aspect[0], encoder.aspect[1], video.window.handle, video.window.stretch,
                    video.window.displayMode);
  }
};

template <class Form, class... Value>
Status SetVideo(const char* name, const Target& target, Value... values) {
  return Export([&] {
    target.Log(name, Form::Line().c_str(), values...);
    // Format, window and flags start from their defaults, then the tie writes the host's values
    // into the fields by position. A number of arguments other than the form's doesn't compile.
    VideoProperties properties = {Form::Unlisted(), {}, {}};
    Form::Values(properties) = std::tie(values...);
    return Export(target, [&](FeedOwner& owner) { return owner.SetVideoProperty(properties); });
  });
}

template <class Form, class... Value>
Status GetVideo(const char* name, const Target& target, Value*... outputs) {
  // Notes for each output whether it is null; the search then leaves out the last three. With the
  // plain form, outputs 1 to 12 are required and 13 to 15 may be null. A null third one gives
  // "out-parameter 3 is null", counted from 1.
  const std::array isMissing = {outputs == nullptr...};
  const auto required = isMissing.end() - Form::OptionalOutputs;
  if (const auto missing = std::find(isMissing.begin(), required, true); missing != required)
    return Fail(status::InvalidArgument, "out-parameter %d is null", missing - isMissing.begin() + 1);
  return Export(target, [&](FeedOwner& owner) {
    VideoProperties properties = owner.GetVideoProperty();
    // Both packs expand together, so outputs and fields pair up by position. The optional outputs
    // may reach Put as null.
    const auto handOut = [&](const Value&... values) {
      (Put(outputs, values), ...);
      // The fields are logged, not the outputs, so the line is complete even when the window's
      // outputs are null.
      target.Log(name, Form::Line().c_str(), values...);
    };
    // The tuple holds references into `properties`, which must therefore outlive this call.
    std::apply(handOut, Form::Values(properties));
  });
}

// FeedOwner's own version works while a feed is running, and fails otherwise.
Status SetDynamicVideo(const char* name, const Target& target, uint32_t mode, uint32_t quality, uint32_t bitRate,
                       uint32_t gop);
Status GetDynamicVideo(const char* name, const Target& target, uint32_t* mode, uint32_t* quality, uint32_t* bitRate,
                       uint32_t* gop);

// ---- Audio properties. An empty optional stands for an argument that the export doesn't have.

Status SetAudio(const char* name, const Target& target, std::optional<uint32_t> tracks, uint32_t encoderType,
                uint32_t encoderFormat, const PcmFormat& format, std::optional<uint32_t> bitRate,
                uint32_t unlistedBitRate = Keep);
Status GetAudio(const char* name, const Target& target, std::optional<uint32_t*> tracks, uint32_t* encoderType,
                uint32_t* encoderFormat, uint32_t* channels, uint32_t* bits, uint32_t* sampleRate,
                std::optional<uint32_t*> bitRate);

Status SetSoundRenderer(const char* name, const Target& target, uint32_t renderer);
Status GetSoundRenderer(const char* name, const Target& target, uint32_t* renderer);
// Works in any state: the owner keeps the volume, gives it to a running feed at once and to the
// next one at its start.
Status SetVolume(const Target& target, int32_t volume);
Status GetVolume(const Target& target, int32_t* volume);
Status SetNoiseRemoval(const Target& target, uint32_t isOn);
Status GetNoiseRemoval(const Target& target, uint32_t* isOn);

} // namespace orva::feed

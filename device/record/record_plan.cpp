/*
 * Works out what a recording will contain before anything is opened. PlanRecord settles which
 * streams there are and which encoder is in force. The video then goes through PlanOnBoard, where
 * the card determines the frame size, or through PlanEncoded, which crops or scales the captured
 * frames; both end in PlanRate. Only PlanEncoded can refuse, and then there is no plan.
 */
#include "device/record/record_plan.h"

#include "core/frame_checks.h"
#include "device/hardware/properties.h"
#include "device/signal/signal_detection.h"
#include "engine/api/frame_rate.h"
#include "include/orva/media.h"

#include <algorithm>

namespace orva::device {
namespace {

// A crop with one side of 0 counts as no crop.
bool HasCrop(const EncoderSettings& settings) { return settings.cropWidth && settings.cropHeight; }

// A format that is forced on the preview doesn't reach every card's encoder.
VideoFormat EncodedFormat(const PathSetup& source) {
  const Hardware& parts = source.parts;
  const bool takesInput = parts.model.Is(EncodesInput) ||
                          (parts.model.Is(FullSizeStream) && ReadProperty(parts.video, property::OutputIsForced) == 0);
  if (!takesInput || !source.settings.forcedVideo.size.IsSet()) return source.format.video;
  const VideoFormat input = GetInputFormat(parts, source.settings).video;
  // An input without a size can't be planned from, so the source's format is used instead.
  return input.size.IsSet() ? input : source.format.video;
}

double SourceRate(const Hardware& parts, const VideoFormat& input) {
  const double rate = input.EffectiveFrameRate();
  // The card decides by pixels per second: 1920 x 1080 at 60 is 124,416,000. If that is too much
  // for it, 30 frames arrive.
  return parts.HalvesFrameRate(input.size.Pixels() * rate) ? rate / 2 : rate;
}

void PlanRate(double rate, const EncoderSettings& settings, RecordPlan* plan) {
  // The source's rate is rounded, so 59.94 becomes 60, and is kept from before any frames are left
  // out.
  plan->sourceRate = uint32_t(rate + 0.5);
  // Skipping has precedence over a target rate. At 60, a skip of 1 gives 30. A target of 25 gives
  // 25, but one of 100 leaves 60, because a target can't add frames.
  if (settings.frameSkip)
    rate /= double(settings.frameSkip) + 1;
  else if (settings.targetFrameRate)
    rate = std::min(rate, double(settings.targetFrameRate));
  plan->format.frameRate = ExactFrameRate(rate);
}

void PlanOnBoard(const PathSetup& source, uint32_t stream, const EncoderSettings& settings, RecordPlan* plan) {
  const Model& model = source.parts.model;
  const VideoFormat input = EncodedFormat(source);
  Size size = CorrectStreamWidth(model, SizeOfStream(model, stream, LinkSize(model, input), settings, "FILE"));
  // A crop replaces the scaled size, but only on models whose encoder can crop. Elsewhere it has
  // no influence on the size.
  if (HasCrop(settings) && model.Is(EncoderCrops)) size = {settings.cropWidth, settings.cropHeight};
  plan->format.width = size.width;
  plan->format.height = size.height;
  PlanRate(SourceRate(source.parts, input), settings, plan);
}

bool PlanEncoded(const PathSetup& source, RecordPlan* plan) {
  EncoderSettings& settings = plan->encoder;
  const Size frames = source.captured.frames.size;
  // A crop as large as the frame is dropped together with its offset, so it can't fail the check
  // below and the scale mode applies again.
  if (!HasCrop(settings) || Size{settings.cropWidth, settings.cropHeight} == frames)
    settings.cropX = settings.cropY = settings.cropWidth = settings.cropHeight = 0;
  const Rect crop = {settings.cropX, settings.cropY, settings.cropWidth, settings.cropHeight};
  if (!LiesWithin(crop, frames.width, frames.height)) return RejectCrop(crop, frames.width, frames.height);

  const Rect area = OnChromaGrid(source.captured.frames.colorSpace, crop);
  const Size encoded = HasCrop(settings) ? Size{area.width, area.height} : frames;
  // A cropped picture is not scaled; the mode applies to whole frames.
  const Size size = HasCrop(settings) ? encoded : Scaled(frames, settings.deviceEncoderMode);
  plan->format.width = size.width & ~1u; // One chroma sample covers two pixels in each direction.
  plan->format.height = size.height & ~1u;
  // Lines of two fields stay apart only in frames that are neither scaled nor cropped, so anything
  // else is declared progressive.
  plan->format.interleaved =
      source.format.video.interlaced == 1 && size == frames && !source.settings.deinterlaceEnabled;
  const Size pixel = PixelOf(source.parts, frames);
  // Takes the size before scaling, which doesn't change the shape. Half the width of a 16:9
  // picture, 960 of 1920, gives 1.78 * 0.89 / 1.78 = 0.89.
  plan->shape = source.captured.shape * encoded.Shape() / frames.Shape();
  // An aspect ratio that the host has set stays. Otherwise 720 x 576 with pixels of 16:15 gives
  // 11520:8640, which is 4:3.
  if (pixel != Size{1, 1} && !(settings.aspect[0] && settings.aspect[1])) {
    settings.aspect[0] = encoded.width * pixel.width;
    settings.aspect[1] = encoded.height * pixel.height;
  }
  plan->format.aspectX = settings.aspect[0];
  plan->format.aspectY = settings.aspect[1];
  plan->isFromRgb = source.parts.model.family == family::Desktop;
  if (source.settings.hdrMode) plan->colorMetadata = ReadColorMetadata(source.parts.video);
  PlanRate(std::min(SourceRate(source.parts, source.format.video), source.captured.frameRate), settings, plan);
  // Rounding to even numbers turns a side of 1 into 0, so the rounded size is tested, while the
  // message names the one before.
  return (plan->format.width && plan->format.height) ||
         Reject("frames of %u x %u can't be recorded", size.width, size.height);
}

// A recording must not wait for or declare a stream that the source doesn't have.
uint32_t WithoutMissingStream(const Hardware& parts, uint32_t flags) {
  // A caller that has already chosen one stream keeps that choice.
  if (flags & (ORVA_RECORD_VIDEO_ONLY | ORVA_RECORD_AUDIO_ONLY)) return flags;
  if (parts.video < 0) return flags | ORVA_RECORD_AUDIO_ONLY;
  return parts.HasAudio() ? flags : flags | ORVA_RECORD_VIDEO_ONLY;
}

} // namespace

EncoderSettings EncoderInForce(const Hardware& parts, uint32_t channel, const CheckedEncoderSettings& channelSettings) {
  EncoderSettings settings = channelSettings.GetVideoSettings();
  if (settings.type != uint32_t(EncoderType::Device)) return settings;
  if (parts.HasStream(channel % StreamCount)) {
    // The card's stream is H.264, whatever format the settings hold.
    settings.format = video::H264;
  } else { // The card's encoder is switched off, so the recording would have no video.
    settings.type = uint32_t(EncoderType::Software);
    settings.multiThread = 1;
  }
  return settings;
}

std::optional<RecordPlan> PlanRecord(const PathSetup& source, uint32_t channel,
                                     const CheckedEncoderSettings& channelSettings, const EncoderSettings& onBoard,
                                     uint32_t flags) {
  const uint32_t stream = channel % StreamCount;
  RecordPlan plan;
  // The flag is not taken from the caller. StartFailsafeRecord sets it on the plan that it copies.
  plan.flags = WithoutMissingStream(source.parts, flags & ~PassThroughFlag);
  plan.encoder = EncoderInForce(source.parts, channel, channelSettings);
  if (!(plan.flags & ORVA_RECORD_AUDIO_ONLY)) {
    plan.format.colorSpace = source.captured.frames.colorSpace;
    if (plan.IsOnBoard())
      PlanOnBoard(source, stream, onBoard, &plan);
    else if (!PlanEncoded(source, &plan))
      return std::nullopt;
  }
  if (!(plan.flags & ORVA_RECORD_VIDEO_ONLY)) {
    plan.format.channels = source.format.audio.channels;
    plan.format.bitsPerSample = source.format.audio.bitsPerSample;
    plan.format.sampleRate = source.format.audio.sampleRate;
  }
  const AudioEncoderSettings audioSettings = channelSettings.GetAudioSettings();
  // Without encoding, the audio is PCM whatever the channel's settings say.
  plan.audioFormat = plan.flags & ORVA_RECORD_ENCODE ? audioSettings.format : audio::Pcm;
  plan.audioBitRate = audioSettings.bitRate;
  return plan;
}

ColorMetadata ReadColorMetadata(EngineHandle video) {
  ColorMetadata values = {};
  // Two properties hold one half each, and the second half starts at element 4. What isn't filled
  // in stays 0.
  for (size_t half = 0; half < 2; ++half)
    LUMSDK_GET_CUSTOM_PROPERTY_EX(video, property::ColorMetadata[half], &values[4 * half], sizeof values / 2);
  return values;
}

} // namespace orva::device

/*
 * Keeps the encoder settings of a card's streams and translates them into engine properties. Set
 * stores new values first and sends them on only if the store accepts them. A card that is one
 * component gets them through its capture component, other cards through the encoder of the
 * stream. When the input changes, SetFormat uses the kept settings again to work out the stream
 * sizes. Keep marks a value that is to stay unchanged, and the send helpers drop it.
 */
#include "device/hardware/board_encoder.h"

#include "core/runtime/log.h"
#include "device/hardware/properties.h"
#include "engine/api/codec.h"
#include "engine/engine.h"

namespace orva::device {
namespace {

// Zero is a real value and is sent; Keep alone is held back. Callers can therefore pass optional
// settings straight through.
void SendProperty(EngineHandle component, uint32_t id, uint32_t value) {
  if (value != Keep) LUMSDK_SET_CUSTOM_PROPERTY(component, id, value);
}

void SendCompression(EngineHandle encoder, uint32_t id, uint32_t value) {
  if (value != Keep) LUMSDK_SET_VIDEOCOMPRESSION_PROPERTY(encoder, id, value);
}

// Both numbers must be given, since one half of a ratio can't be sent alone.
bool HasAspect(const EncoderSettings& values) { return values.aspect[0] != Keep && values.aspect[1] != Keep; }

// Keep passes through so that SendProperty drops it. Otherwise profile 0 becomes code 1, and
// profile 1 becomes code 2 on a card with three profiles. All else becomes 0, including profile 1
// on other cards.
uint32_t ProfileCode(const Model& model, uint32_t profile) {
  if (profile == Keep) return Keep;
  if (model.Is(OneProfile)) return 0;
  return profile == 0 ? 1 : profile == 1 && model.Is(ThreeProfiles) ? 2 : 0;
}

// A card that is one component has the encoder's values among its own properties. `mode` is the rate control mode that
// is now set.
void SendToCapture(const Hardware& parts, Size input, const EncoderSettings& values, uint32_t mode) {
  if (HasAspect(values)) {
    // The comparison is exact and doesn't reduce the ratio: 16:9 gives 2, but 32:18 gives 0.
    const Size aspect = {values.aspect[0], values.aspect[1]};
    SendProperty(parts.video, property::Aspect, aspect == Size{4, 3} ? 1 : aspect == Size{16, 9} ? 2 : 0);
  }
  SendProperty(parts.video, property::RateMode, values.mode);
  // Bit rate and quality share one property here, so the mode decides which of them is sent. In
  // mode 0 the quality is converted to a bit rate for the input's width, and values.bitRate isn't
  // sent.
  if (mode != 0)
    SendProperty(parts.video, property::BitRate, values.bitRate);
  else if (values.quality != Keep)
    SendProperty(parts.video, property::BitRate, BitRateForQuality(input.width, values.quality));
  SendProperty(parts.video, property::Gop, values.gop);
  SendProperty(parts.video, property::Profile, ProfileCode(parts.model, values.profile));
}

void SendToEncoder(const Model& model, EngineHandle encoder, const EncoderSettings& values) {
  if (HasAspect(values)) SendProperty(encoder, property::Aspect, compression::Pair(values.aspect[0], values.aspect[1]));
  SendCompression(encoder, compression::Mode, values.mode);
  SendCompression(encoder, compression::Quality, values.quality);
  SendCompression(encoder, compression::BitRate, values.bitRate);
  SendCompression(encoder, compression::Gop, values.gop);
  SendCompression(encoder, compression::BFrames, values.bFrames);
  SendCompression(encoder, compression::FrameSkip, values.frameSkip);
  SendCompression(encoder, compression::FrameRate, values.targetFrameRate);
  SendProperty(encoder, property::Profile, ProfileCode(model, values.profile));
  // The sense is reversed: 0 is sent as 1 and other values as 0. A card with one profile gets 0 in
  // either case.
  if (values.entropy != Keep) SendProperty(encoder, property::Entropy, values.entropy == 0 && !model.Is(OneProfile));
  SendProperty(encoder, property::Level, values.level);
  // This return skips the crop alone, so settings added below it would be lost whenever no crop is
  // given.
  if (values.cropWidth == Keep || values.cropHeight == Keep) return;
  // The rectangle stays all zeros if a side is zero or the model can't crop, and is sent all the
  // same.
  Rect crop = {};
  if (values.cropWidth && values.cropHeight && model.Is(EncoderCrops))
    crop = {values.cropX, values.cropY, values.cropWidth, values.cropHeight};
  LUMSDK_SET_CUSTOM_PROPERTY_EX(encoder, property::EncoderCrop, &crop, sizeof crop);
}

// The result is empty when the values leave the size as it is.
std::optional<Size> WantedSize(const Model& model, uint32_t stream, Size input, const EncoderSettings& values,
                               bool isExtended) {
  const uint32_t scale = values.deviceEncoderMode;
  const Size destination = {values.destinationWidth, values.destinationHeight};
  // The extended form is judged by the destination width, where 1 also means unchanged; the plain
  // form is judged by the scale.
  const bool isKept = isExtended ? destination.width == Keep || destination.width == 1 : scale == Keep;
  if (isKept || !input.IsSet()) return std::nullopt;
  if (model.Is(FullSizeStream)) return input;
  if (isExtended) return ScaleStream(model, stream, input, 0, destination).size;
  Size size = ScaleStream(model, stream, input, scale, {}).size;
  // The width is rounded down to a multiple of 4 for scales from 3 up, and of 2 for scale 2: with
  // scale 3, 682 becomes 680. This applies only if the stream takes the input at its full size.
  if (StreamInputSize(model, stream, input) == input) size.width &= scale >= 3 ? ~3u : scale == 2 ? ~1u : ~0u;
  return size;
}

} // namespace

// Streams that the card doesn't encode keep their default settings. Nothing is sent here, as no
// hardware is at hand; SetFormat uses the preset scale later.
void BoardEncoder::Preset(const Model& model) {
  for (uint32_t stream = 0; stream < StreamCount; ++stream)
    if (IsChannelOnBoard(model, stream))
      (void)streams[stream].SetVideoHardwareEncoderProperty(
          {.type = uint32_t(EncoderType::Device), .deviceEncoderMode = PresetScale(stream)});
}

// Set and Settings index the array without a check, so a stream number from outside has to pass
// this test first.
bool BoardEncoder::IsStream(const Model& model, uint32_t stream) {
  return stream < (model.Is(OneStream) ? 1 : StreamCount);
}

Status BoardEncoder::Set(const Hardware& parts, Size input, uint32_t stream, const EncoderSettings& values,
                         bool isExtended) {
  CheckedEncoderSettings& kept = streams[stream];
  const Status result =
      isExtended ? kept.SetVideoHardwareEncoderPropertyEx(values) : kept.SetVideoHardwareEncoderProperty(values);
  if (result != status::Success) return result; // Values that were refused must not reach the card.
  if (parts.model.Is(OneComponent)) {
    // The mode is read back from the kept settings because values.mode may be Keep. This works
    // because the values were stored above.
    SendToCapture(parts, input, values, Settings(stream).mode);
    return status::Success;
  }
  SendToEncoder(parts.model, parts.encoders[stream], values);
  if (const auto size = WantedSize(parts.model, stream, input, values, isExtended))
    SendCompression(parts.encoders[stream], compression::Size, compression::Pair(size->width, size->height));
  return status::Success;
}

bool BoardEncoder::SetFormat(const Hardware& parts, Size input, double frameRate) const {
  for (uint32_t stream = 0; stream < StreamCount; ++stream) {
    const EngineHandle encoder = parts.encoders[stream];
    // A negative handle means that this stream has no encoder, which isn't a failure.
    if (encoder < 0) continue;
    // The encoder is told the full size that enters it. The scaled size of the stream follows
    // separately as a compression property.
    const Size whole = stream == 0 ? input : CorrectStreamWidth(parts.model, StreamInputSize(parts.model, 1, input));
    if (!LUMSDK_SET_FORMAT(encoder, stream == 0 ? color::H264 : color::X264, whole.width, whole.height, 24, frameRate))
      return false;
    const EncoderSettings settings = Settings(stream);
    const Size size = SizeOfStream(parts.model, stream, input, settings, "LIVE");
    SendCompression(encoder, compression::Size, compression::Pair(size.width, size.height));
    // Zero counts as not set here, unlike in Set, where zero is sent.
    if (settings.frameSkip) SendCompression(encoder, compression::FrameSkip, settings.frameSkip);
    if (settings.targetFrameRate) SendCompression(encoder, compression::FrameRate, settings.targetFrameRate);
  }
  return true;
}

Size SizeOfStream(const Model& model, uint32_t stream, Size input, const EncoderSettings& settings,
                  const char* purpose) {
  const auto [size, label] = ScaleStream(model, stream, input, settings.deviceEncoderMode,
                                         {settings.destinationWidth, settings.destinationHeight});
  WriteLog("------------------------------> %s SET FORMAT, %s %s %d.%d", purpose, stream == 0 ? "MAIN" : "SUB", label,
           size.width, size.height);
  return size;
}

} // namespace orva::device

// These properties are written to and read from a card right after it is opened.
#include "core/runtime/log.h"
#include "device/hardware/card.h"
#include "device/hardware/properties.h"
#include "platform/program.h"

namespace orva::device {
namespace {

struct Preset {
  FamilySet families;
  uint32_t property, value;
};
constexpr Preset presets[] = {{FramePresets, property::Deinterlacing, 1}, {FramePresets, property::ClearedAtStart, 0},
                              {FramePresets, property::SetAtStart, 1},    {StreamPresets, property::ClearedAtStart, 0},
                              {StreamPresets, property::SetAtStart, 1},   {FollowsInput, property::FollowInput, 1}};

void PresetProperties(const Hardware& parts) {
  for (const Preset& preset : presets)
    if (parts.model.Is(preset.families)) LUMSDK_SET_CUSTOM_PROPERTY(parts.video, preset.property, preset.value);
  if (parts.model.Is(AncillaryPreset) && ReadProperty(parts.video, property::AncillaryIsOn) == 1)
    LUMSDK_SET_CUSTOM_PROPERTY(parts.video, property::AncillaryIsOn, 0);
  if (parts.model.Is(ToneMappingPreset) && ReadProperty(parts.video, property::ToneMapping) != 1)
    LUMSDK_SET_CUSTOM_PROPERTY(parts.video, property::ToneMapping, 1);
  if (!parts.model.Is(EncoderCrops)) return;
  const Rect none = {};
  for (const EngineHandle encoder : parts.encoders)
    LUMSDK_SET_CUSTOM_PROPERTY_EX(encoder, property::EncoderCrop, &none, sizeof none);
}

void SetOsdText(EngineHandle video, const std::string& text) {
  char block[property::TextBytes] = {};
  text.copy(block, sizeof block - 1);
  LUMSDK_SET_CUSTOM_PROPERTY_EX(video, property::OsdText, block, sizeof block);
}

// Some cards put a text on the frame themselves. It outlasts the program that has set it, so it is cleared here.
void PresetOsd(const Card& card) {
  constexpr uint32_t LineCount = 24;
  const Hardware& parts = card.Parts();
  if (parts.model.Is(SpaceAsOsd)) SetOsdText(parts.video, " ");
  if (parts.model.Is(OsdLines)) {
    for (uint32_t line = 0; line < LineCount; ++line) {
      LUMSDK_SET_CUSTOM_PROPERTY(parts.video, property::OsdLine, line);
      SetOsdText(parts.video, "");
    }
    LUMSDK_SET_CUSTOM_PROPERTY(parts.video, property::OsdLine, 0);
  }
  if (parts.model.Is(OsdFile)) {
    const std::string number = (card.Index() < 10 ? "0" : "") + std::to_string(card.Index());
    const std::string path = platform::ProgramDirectory() + "/EJ2461.OSD." + number + ".TXT";
    WriteLog("%s", path);
    SetOsdText(parts.video, path);
  }
}

void ReadInputs(const Hardware& parts, SourceSettings* settings) {
  if (parts.model.family == family::SoundCard) settings->audioInput = input::FirstSoundCard;
  if (parts.model.Is(OneInput)) return;
  uint32_t video = 0, audio = 0;
  LUMSDK_GET_INPUT(parts.video, &video);
  LUMSDK_GET_INPUT(parts.audio, &audio);
  settings->videoInput = EngineVideoInputToIndex(parts.model, ReadProperty(parts.video, property::SubIdentity), video);
  settings->audioInput = EngineAudioInputToIndex(parts.model, audio);
}

void ReadFormats(const Hardware& parts, SourceSettings* settings) {
  VideoFormat& video = settings->reportedVideo;
  PcmFormat& audio = settings->forcedAudio;
  uint32_t bitsPerPixel = 0;
  LUMSDK_GET_FORMAT(parts.video, &settings->captureColorSpace, &video.size.width, &video.size.height, &bitsPerPixel,
                    &video.frameRate);
  LUMSDK_GET_FORMAT(parts.audio, &audio.channels, &audio.bitsPerSample, &audio.sampleRate);
}

} // namespace

SourceSettings ApplyPresets(const Card& card) {
  constexpr uint32_t HalfSize = 2;
  const Hardware& parts = card.Parts();
  const Model& model = parts.model;
  PresetProperties(parts);
  PresetOsd(card);

  SourceSettings settings;
  if (NeedsChosenStandard(model)) LUMSDK_GET_STANDARD(parts.video, &settings.videoStandard);
  if (model.Is(StartsScaled)) settings.fieldMode = HalfSize;
  settings.deinterlaceEnabled = model.Is(StartsDeinterlacing);
  ReadInputs(parts, &settings);
  if (model.Is(FormatIsReported)) ReadFormats(parts, &settings);
  return settings;
}

} // namespace orva::device

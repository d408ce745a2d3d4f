/*
 * Works out which inputs a device offers and switches its video and audio to one of them. A
 * request is checked, fitted to a mask of inputs by ChooseInput, stored in the settings under the
 * host's number, and passed to the engine under the engine's number. The settings also tell later
 * calls which audio component is in use.
 */
#include "device/hardware/inputs.h"

#include "core/runtime/log.h"
#include "device/hardware/properties.h"

#include <algorithm>

namespace orva::device {
namespace {

// The mask has a bit for each input that the driver knows. A host can't name more, nor the number that means the
// choice.
uint32_t CountedInputs(const Hardware& parts) {
  // If the call leaves the count alone, the mask still has input 0.
  uint32_t count = 1;
  LUMSDK_GET_NUMBER_OF_INPUTS(parts.video, &count);
  // A count of 3 gives 0x7. A count of 9 or more gives 0x1FF without bit 7, which is 0x17F.
  return ((1u << std::min(count, input::VideoCount)) - 1) & ~(1u << input::Automatic);
}

// The result is the host's number, not the engine's. With an audio mask of 2, a wanted 0 becomes
// input 1, and the engine is given 0.
uint32_t SelectOwnAudioInput(const Hardware& parts, uint32_t wanted) {
  const uint32_t choice = ChooseInput(AudioInputs(parts.model), wanted, input::AudioCount);
  const uint32_t engineInput = AudioInputIndexToEngine(parts.model, choice);
  LUMSDK_SET_INPUT(parts.audio, engineInput);
  if (parts.model.Is(UsbBridges)) LUMSDK_SET_CUSTOM_PROPERTY(parts.video, property::AudioInput, engineInput);
  return choice;
}

} // namespace

// A mask set by the host comes first and is returned as it is. Zero means that none is set.
uint32_t GetVideoInputConfig(const Hardware& parts, const SourceSettings& settings) {
  if (settings.videoInputConfig) return settings.videoInputConfig;
  if (parts.model.Is(CountsInputs)) return CountedInputs(parts);
  return ListedVideoInputs(parts.model, ReadProperty(parts.video, property::SubIdentity));
}

uint32_t GetAudioInputConfig(const Hardware& parts, const SourceSettings& settings) {
  return settings.audioInputConfig ? settings.audioInputConfig : AudioInputs(parts.model);
}

Status SelectVideoInput(const Hardware& parts, SourceSettings& settings, uint32_t wanted, bool isScanning) {
  if (parts.video < 0) return status::NotUsable;
  // Automatic is 7 and so lies within the range of inputs, which is why it needs a test of its
  // own.
  if (wanted == input::Automatic || wanted >= input::VideoCount) return status::InvalidArgument;
  const uint32_t subIdentity = ReadProperty(parts.video, property::SubIdentity);
  uint32_t current = 0;
  LUMSDK_GET_INPUT(parts.video, &current);

  const bool isCounted = parts.model.Is(CountsInputs);
  uint32_t mask = isCounted ? CountedInputs(parts) : SelectableVideoInputs(parts.model, subIdentity);
  if (isScanning && parts.model.Is(SwitchesInputs)) {
    mask &= InputsWithSignal(ReadProperty(parts.video, property::InputSignals));
    // Without any signal the scan stays where it is. `current` is the engine's number, and these
    // cards use 0, 1 and 3, so 3 is cut to 2 to find input 5.
    if (!mask) mask = 1u << input::BySignalBit[std::min(current, 2u)];
  }
  // This comes after the scan's fallback, so the host's mask limits that input too.
  if (settings.videoInputConfig) mask &= settings.videoInputConfig;

  settings.videoInput = ChooseInput(mask, wanted, input::VideoCount);
  const uint32_t engineInput =
      isCounted ? settings.videoInput : VideoInputIndexToEngine(parts.model, subIdentity, settings.videoInput);
  if (engineInput != current) LUMSDK_SET_INPUT(parts.video, engineInput);
  WriteLog("CAVLive::SetVideoInput( %d )", settings.videoInput);
  return status::Success;
}

// If a component can't be opened, the settings still take the new input and are applied, and the
// failure is returned at the end.
Status SelectAudioInput(Card& card, SourceSettings& settings, uint32_t wanted) {
  if (wanted > input::SecondSoundCard) return status::InvalidArgument;
  bool isOpen = true;
  if (input::IsSoundCard(wanted)) {
    isOpen = card.OpenSoundCard(wanted);
    settings.audioInput = wanted;
  } else {
    // The old setting shows whether a sound card is in use, so it must be read before the next
    // line replaces it.
    if (input::IsSoundCard(settings.audioInput)) isOpen = card.OpenOwnAudio();
    settings.audioInput = SelectOwnAudioInput(card.Parts(), wanted);
  }
  ApplyAudioSettings(card.Parts(), settings);
  WriteLog("CAVLive::SetAudioInput( %d )", settings.audioInput);
  return isOpen ? status::Success : Fail(status::NotUsable, "audio input %u can't be opened", wanted);
}

void ApplyAudioSettings(const Hardware& parts, const SourceSettings& settings) {
  if (settings.soundRenderer.number) LUMSDK_SET_AUDIO_SOUND_RENDERER(parts.audio, settings.soundRenderer, 0);
  ApplyVolume(parts, settings);
}

void ApplyVolume(const Hardware& parts, const SourceSettings& settings) {
  LUMSDK_SET_VOLUME(parts.video, settings.volume.Level(), 0);
  LUMSDK_SET_VOLUME(parts.audio, settings.volume.Level(), 0);
}

} // namespace orva::device

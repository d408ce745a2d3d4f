// Choosing the inputs of a device. The caller holds the device lock.
#pragma once

#include "core/api/status.h"
#include "device/hardware/card.h"

namespace orva::device {

uint32_t GetVideoInputConfig(const Hardware& parts, const SourceSettings& settings);
uint32_t GetAudioInputConfig(const Hardware& parts, const SourceSettings& settings);

// Both take the nearest input that the device has. While it scans, a card that knows where its signals are takes only
// those inputs.
Status SelectVideoInput(const Hardware& parts, SourceSettings& settings, uint32_t wanted, bool isScanning);
// May replace the audio component, so the source must be stopped.
Status SelectAudioInput(Card& card, SourceSettings& settings, uint32_t wanted);

// Sound renderer and volume, for components that are new.
void ApplyAudioSettings(const Hardware& parts, const SourceSettings& settings);
void ApplyVolume(const Hardware& parts, const SourceSettings& settings);

} // namespace orva::device

// These functions choose the inputs of a device. The caller holds the device lock.
#pragma once

#include "core/api/status.h"
#include "device/hardware/card.h"

namespace orva::device {

uint32_t GetVideoInputConfig(const Hardware& parts, const SourceSettings& settings);
uint32_t GetAudioInputConfig(const Hardware& parts, const SourceSettings& settings);

// Both functions take the nearest input that the device has. While the monitor scans the inputs, a card that knows
// where its signals are takes only those inputs.
Status SelectVideoInput(const Hardware& parts, SourceSettings& settings, uint32_t wanted, bool isScanning);
// This may replace the audio component, so the source must be stopped.
Status SelectAudioInput(Card& card, SourceSettings& settings, uint32_t wanted);

// A new component has to be given the sound renderer and the volume.
void ApplyAudioSettings(const Hardware& parts, const SourceSettings& settings);
void ApplyVolume(const Hardware& parts, const SourceSettings& settings);

} // namespace orva::device

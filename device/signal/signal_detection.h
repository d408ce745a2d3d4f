// What comes in at a device's input. These functions only ask the engine, so they need no lock.
#pragma once

#include "device/hardware/card.h"

#include <chrono>
#include <functional>

namespace orva::device {

struct DetectedFormat {
  SignalFormat format;  // zeros: no signal
  bool isFixed = false; // by a chosen standard or a forced format: it is no evidence of a signal
};

// Without a chosen television standard it tries both, and calls `wait` in between.
DetectedFormat DetectInputFormat(const Hardware& parts, const SourceSettings& settings,
                                 const std::function<void(std::chrono::milliseconds)>& wait);
// What the card reports as it is set now, whatever format is forced on a digital input.
SignalFormat GetInputFormat(const Hardware& parts, const SourceSettings& settings);
bool IsSignalLocked(const Hardware& parts);

double GetEffectiveFrameRate(const Hardware& parts, const VideoFormat& format);
constexpr bool IsSixtyHertz(uint32_t standard) { return standard & 0xA07; }

} // namespace orva::device

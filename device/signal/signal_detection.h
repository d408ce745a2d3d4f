// These functions find out which signal comes in at a device's input. They only ask the engine, so they need no lock.
#pragma once

#include "device/hardware/card.h"

#include <chrono>
#include <functional>

namespace orva::device {

struct DetectedFormat {
  SignalFormat format;  // zeros: no signal
  bool isFixed = false; // A chosen standard or a forced format fixes the format, which is then no evidence of a signal.
};

// Without a chosen television standard this function tries both 50 and 60 Hz, and calls `wait` in between.
DetectedFormat DetectInputFormat(const Hardware& parts, const SourceSettings& settings,
                                 const std::function<void(std::chrono::milliseconds)>& wait);
// The result is what the card reports as it is set now, whatever format is forced on a digital input.
SignalFormat GetInputFormat(const Hardware& parts, const SourceSettings& settings);
// The result is the video format that the host has asked for, or else that of a source which begins with its own.
VideoFormat AskedFormat(const Hardware& parts, const SourceSettings& settings);
bool IsSignalLocked(const Hardware& parts);
// Every signal has an audio format inside the library. A host is told zeros by a device without audio, such as a camera
// that has no microphone.
PcmFormat ToldAudio(const Hardware& parts, const PcmFormat& audio);

double GetEffectiveFrameRate(const Hardware& parts, const VideoFormat& format);
constexpr bool IsSixtyHertz(uint32_t standard) { return standard & 0xA07; }

} // namespace orva::device

#include "device/host_callbacks.h"

namespace orva::device {

void HostCallbacks::TellEndOfStreams() {
  if (endOfStreams.IsInside()) return;
  const Activity::Scope scope(endOfStreams);
  for (const auto* callback : {&ancillaryData, &videoPreview, &audioPreview}) Call(*callback, 0.0, nullptr, 0u);
  for (uint32_t stream = 0; stream < StreamCount; ++stream) Call(hardwareEncoder[stream], stream, 0.0, nullptr, 0u, 0u);
}

void HostCallbacks::TellEndOfRecord(uint32_t channel, bool hasRecorded) {
  if (endOfRecord[channel].IsInside()) return;
  const Activity::Scope scope(endOfRecord[channel]);
  Call(channels[channel].video, channel, 0.0, nullptr, 0u, 0u);
  Call(channels[channel].audio, channel, 0.0, nullptr, 0u);
  if (hasRecorded)
    CallEvenWhenClosed(channels[channel].media, channel, 0.0, nullptr, 0u);
  else
    Call(channels[channel].media, channel, 0.0, nullptr, 0u);
}

} // namespace orva::device

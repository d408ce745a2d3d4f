/*
 * Ends streams and channel recordings for the host by making its registered callbacks one last
 * time. Each kind of end has its own thread gate, which a report checks before it enters.
 */
#include "device/host_callbacks.h"

namespace orva::device {

void HostCallbacks::ReportEndOfStreams() {
  if (endOfStreams.IsInside()) return;
  const ThreadGate::Scope scope(endOfStreams);
  for (const auto* callback : {&ancillaryData, &videoPreview, &audioPreview}) Call(*callback, 0.0, nullptr, 0u);
  for (uint32_t stream = 0; stream < StreamCount; ++stream) Call(hardwareEncoder[stream], stream, 0.0, nullptr, 0u, 0u);
}

void HostCallbacks::ReportEndOfRecord(uint32_t channel, EndOfBytes bytes) {
  if (endOfRecord[channel].IsInside()) return;
  const ThreadGate::Scope scope(endOfRecord[channel]);
  Call(channels[channel].video, channel, 0.0, nullptr, 0u, 0u);
  Call(channels[channel].audio, channel, 0.0, nullptr, 0u);
  // A channel's media callback gets at most one end call here: OfOwnFile makes it even when
  // closed, and Later makes none.
  if (bytes == EndOfBytes::OfOwnFile) CallEvenWhenClosed(channels[channel].media, channel, 0.0, nullptr, 0u);
  if (bytes == EndOfBytes::OfNothing) Call(channels[channel].media, channel, 0.0, nullptr, 0u);
}

} // namespace orva::device

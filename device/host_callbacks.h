// HostCallbacks holds the callbacks that a host has registered on a device. The library calls the host only through it,
// and holds no lock that an export takes meanwhile. It is safe from any thread, and recordings keep it beyond the life
// of the device.
#pragma once

#include "core/api/host_callback.h"
#include "device/formats.h"
#include "include/orva/device.h"
#include "include/orva/device_recording.h"

#include <array>

namespace orva::device {

class HostCallbacks : public HostCaller<void*>, public std::enable_shared_from_this<HostCallbacks> {
 public:
  explicit HostCallbacks(void* handle) : HostCaller(handle), handle(handle) {}

  // The end of a stream is a call with a null buffer. A stop inside such a call doesn't cause another one.
  void ReportEndOfStreams();
  enum class EndOfBytes { OfNothing, OfOwnFile, Later };
  void ReportEndOfRecord(uint32_t channel, EndOfBytes bytes);

  void* const handle;

  HostCallback<ORVA_SIGNAL_CALLBACK> noSignal, signalRemoved;
  HostCallback<ORVA_FORMAT_CALLBACK> formatChanged;
  HostCallback<ORVA_FORMAT_CALLBACK_EX> formatChangedEx;
  HostCallback<ORVA_PREVIEW_CALLBACK> ancillaryData, videoPreview, audioPreview;
  std::array<HostCallback<ORVA_CHANNEL_VIDEO_CALLBACK>, StreamCount> hardwareEncoder;
  HostCallback<ORVA_DEVICE_SNAPSHOT_DONE_CALLBACK> snapshotDone;
  HostCallback<ORVA_DEVICE_SNAPSHOT_STREAM_CALLBACK> snapshotStream;
  struct OfChannel {
    HostCallback<ORVA_CHANNEL_DONE_CALLBACK> done;
    HostCallback<ORVA_CHANNEL_FAIL_CALLBACK> fail;
    HostCallback<ORVA_CHANNEL_VIDEO_CALLBACK> video;
    HostCallback<ORVA_CHANNEL_DATA_CALLBACK> audio, media;
  };
  std::array<OfChannel, RecordChannelCount> channels;

 private:
  ThreadGate endOfStreams;
  std::array<ThreadGate, RecordChannelCount> endOfRecord;
};

// Steering is the result of a preview callback, in which the host says what happens to the frame.
struct Steering {
  uint32_t result = 0;
  bool Ends() const { return result & ORVA_PREVIEW_END; }
  bool Hides() const { return result & ORVA_PREVIEW_HIDE; }
  bool SkipsClones() const { return result & ORVA_PREVIEW_NO_CLONES; }
  bool Skips(uint32_t channel) const { return HasAll(ORVA_PREVIEW_SKIP_CHANNELS(1u << channel)); }
  bool WantsKeyFrame(uint32_t channel) const { return HasAll(ORVA_PREVIEW_KEY_FRAME(1u << channel)); }
  bool HasAll(uint32_t bits) const { return (result & bits) == bits; }
};

} // namespace orva::device

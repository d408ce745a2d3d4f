// The callbacks that a host has registered on a device. Every call into the host goes through here, and no lock that an
// export takes is held meanwhile. Safe from any thread; recordings keep it beyond the life of the device.
#pragma once

#include "core/host_callback.h"
#include "device/activity.h"
#include "device/formats.h"
#include "include/orva.h"

#include <array>
#include <type_traits>

namespace orva::device {

class HostCallbacks {
 public:
  explicit HostCallbacks(void* handle) : handle(handle) {}

  // The host gets the device first and its user pointer last. 0 when nothing was called.
  template <class Function, class... Arguments>
  uint32_t Call(const HostCallback<Function>& callback, Arguments... arguments) {
    const Activity::Scope scope(calls);
    return scope ? Invoke(callback, arguments...) : 0;
  }
  // For the callbacks that report a finished file: they may come after the device is destroyed.
  template <class Function, class... Arguments>
  void CallEvenWhenClosed(const HostCallback<Function>& callback, Arguments... arguments) {
    const Activity::Scope scope(calls);
    Invoke(callback, arguments...);
  }

  // The end-of-stream calls, with a null buffer. A stop from inside one of them doesn't trigger it again.
  void ReportEndOfStreams();
  enum class EndOfBytes { OfNothing, OfOwnFile, Later };
  void ReportEndOfRecord(uint32_t channel, EndOfBytes bytes);

  void Silence(); // permanently, the file callbacks included

  void* const handle;
  Activity calls;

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
  template <class Function, class... Arguments>
  uint32_t Invoke(const HostCallback<Function>& callback, Arguments... arguments) {
    const auto [function, user] = callback.Get();
    if (!function) return 0;
    const CallbackScope inHost(this);
    if constexpr (std::is_void_v<decltype(function(handle, arguments..., user))>) {
      function(handle, arguments..., user);
      return 0;
    } else {
      return function(handle, arguments..., user);
    }
  }

  Activity endOfStreams;
  std::array<Activity, RecordChannelCount> endOfRecord;
};

// What the result of a preview callback asks for.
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

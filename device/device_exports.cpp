// Creating, running and destroying devices and clone views, and their callbacks.
#include "device/device_export.h"

using namespace orva;
using namespace orva::device;

namespace {

constexpr uint32_t DeviceIndexes = 64;

uint32_t Run(void* handle, bool followsSignal) {
  if (handle) WriteLog("ORVA_RUN( %08X )", handle);
  return OnDeviceOrClone(
      handle, [&](CAVManager& device) { device.Run(followsSignal); }, [](CAVManagerClone& clone) { clone.Run(); });
}

// `then` runs when the callback is in place.
template <class Function, class Then>
uint32_t Register(const char* name, void* handle, HostCallback<Function> HostCallbacks::*slot, Function callback,
                  void* user, Then then) {
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("%s( %08X, %08X, %08X )", name, handle, callback, user);
    ((*device.host).*slot).Set(callback, user);
    then(device);
  });
}

template <class Function>
uint32_t Register(const char* name, void* handle, HostCallback<Function> HostCallbacks::*slot, Function callback,
                  void* user) {
  return Register(name, handle, slot, callback, user, [](CAVManager&) {});
}

// Callbacks for samples refuse a channel that doesn't exist, those for files let it pass.
template <class Function>
uint32_t RegisterOnChannel(const char* name, void* handle, uint32_t channel,
                           HostCallback<Function> HostCallbacks::OfChannel::*slot, Function callback, void* user,
                           bool isForSamples) {
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog(isForSamples ? "%s( %08X, %02d, %08X, %08X )" : "%s( %08X, %d, %08X, %08X )", name, handle, channel,
             callback, user);
    if (channel >= RecordChannelCount) return isForSamples ? status::InvalidArgument : status::Success;
    (device.host->channels[channel].*slot).Set(callback, user);
    return status::Success;
  });
}

} // namespace

uint32_t ORVA_CREATE(const char* name, uint32_t index, uintptr_t window, void** handle, uint32_t stretch,
                     uint32_t displayMode) {
  return Export([&] {
    if (!name || index >= DeviceIndexes || !handle) return status::InvalidArgument;
    const auto device = std::make_shared<CAVManager>();
    if (const uint32_t result = device->Create(name, index, {window, stretch, displayMode})) return result;
    AddHandle(device);
    *handle = device->Handle();
    return Logged(status::Success, "ORVA_CREATE( %s, %d, %08X, %d, %d )", name, index, *handle, stretch, displayMode);
  });
}

uint32_t ORVA_CREATE_CLONE(void* parent, uintptr_t window, void** handle, uint32_t stretch, uint32_t displayMode) {
  if (!handle) return status::InvalidArgument;
  return OnDevice(parent, [&](CAVManager& device) {
    std::shared_ptr<CAVManagerClone> clone;
    if (const uint32_t result = device.CreateClone({window, stretch, displayMode}, &clone)) return result;
    AddHandle(clone);
    *handle = clone->Handle();
    return Logged(status::Success, "ORVA_CREATE_CLONE( %08X, %08X, %d, %d )", parent, *handle, stretch, displayMode);
  });
}

uint32_t ORVA_DESTROY(void* handle) {
  return Export([&] {
    const auto object = RemoveHandle(handle);
    if (!object) return status::InvalidArgument;
    WriteLog("ORVA_DESTROY( %08X )", handle);
    object->Destroy();
    return status::Success;
  });
}

uint32_t ORVA_RUN(void* handle) { return Run(handle, true); }
uint32_t ORVA_RUN_EX(void* handle, uint32_t followSignal) { return Run(handle, followSignal); }

uint32_t ORVA_STOP(void* handle) {
  if (handle) WriteLog("ORVA_STOP( %08X )", handle);
  return OnDeviceOrClone(
      handle, [](CAVManager& device) { device.Stop(); }, [](CAVManagerClone& clone) { clone.Stop(); });
}

uint32_t ORVA_QUERY_DEVICE_CAP(void* handle, uint32_t* identity, void* information, uint32_t* hasMainStream,
                               uint32_t* hasSecondStream) {
  return OnDevice(handle, [&](CAVManager& device) {
    const Hardware parts = device.Parts();
    Put(identity, parts.model.identity);
    if (information)
      LUMSDK_GET_CUSTOM_PROPERTY_EX(parts.video, property::Information, information, property::TextBytes);
    Put(hasMainStream, CapabilitiesOf(parts.model).main);
    Put(hasSecondStream, CapabilitiesOf(parts.model).second);
    WriteLog("ORVA_QUERY_DEVICE_CAP( %08X, %08X, %08X )", handle, parts.model.identity, parts.model.family);
  });
}

// ---- Callbacks

uint32_t ORVA_REGISTER_NO_SIGNAL_DETECTED_CALLBACK(void* handle, ORVA_SIGNAL_CALLBACK callback, void* user) {
  return Register(__func__, handle, &HostCallbacks::noSignal, callback, user,
                  [](CAVManager& device) { device.monitor.RepeatNoSignal(); });
}

uint32_t ORVA_REGISTER_SIGNAL_REMOVED_CALLBACK(void* handle, ORVA_SIGNAL_CALLBACK callback, void* user) {
  return Register(__func__, handle, &HostCallbacks::signalRemoved, callback, user,
                  [](CAVManager& device) { device.monitor.RepeatSignalRemoved(); });
}

uint32_t ORVA_REGISTER_FORMAT_CHANGED_CALLBACK(void* handle, ORVA_FORMAT_CALLBACK callback, void* user) {
  return Register(__func__, handle, &HostCallbacks::formatChanged, callback, user,
                  [](CAVManager& device) { device.monitor.RepeatFormat(false); });
}

uint32_t ORVA_REGISTER_FORMAT_CHANGED_CALLBACK_EX(void* handle, ORVA_FORMAT_CALLBACK_EX callback, void* user) {
  return Register(__func__, handle, &HostCallbacks::formatChangedEx, callback, user,
                  [](CAVManager& device) { device.monitor.RepeatFormat(true); });
}

uint32_t ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(void* handle, ORVA_PREVIEW_CALLBACK callback, void* user) {
  return Register(__func__, handle, &HostCallbacks::videoPreview, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_PREVIEW_CALLBACK(void* handle, ORVA_PREVIEW_CALLBACK callback, void* user) {
  return Register(__func__, handle, &HostCallbacks::audioPreview, callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_VERTICAL_ANCILLARY_DATA_CALLBACK(void* handle, ORVA_PREVIEW_CALLBACK callback,
                                                              void* user) {
  return Register(__func__, handle, &HostCallbacks::ancillaryData, callback, user);
}

uint32_t ORVA_REGISTER_SNAPSHOT_DONE_CALLBACK(void* handle, ORVA_DEVICE_SNAPSHOT_DONE_CALLBACK callback, void* user) {
  return Register(__func__, handle, &HostCallbacks::snapshotDone, callback, user);
}

uint32_t ORVA_REGISTER_SNAPSHOT_STREAM_CALLBACK(void* handle, ORVA_DEVICE_SNAPSHOT_STREAM_CALLBACK callback,
                                                void* user) {
  return Register(__func__, handle, &HostCallbacks::snapshotStream, callback, user,
                  [](CAVManager& device) { device.live.video.FollowSnapshotStream(); });
}

uint32_t ORVA_REGISTER_VIDEO_HARDWARE_ENCODER_CALLBACK(void* handle, uint32_t stream,
                                                       ORVA_CHANNEL_VIDEO_CALLBACK callback, void* user) {
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("ORVA_REGISTER_VIDEO_HARDWARE_ENCODER_CALLBACK( %08X, %02d, %08X, %08X )", handle, stream, callback, user);
    const Model model = device.Parts().model;
    if (model.Is(NoEncoder) || !EncoderStreams(model)) return status::NotSupported;
    if (stream >= EncoderStreams(model)) return status::InvalidArgument;
    device.host->hardwareEncoder[stream].Set(callback, user);
    return status::Success;
  });
}

uint32_t ORVA_REGISTER_RECORD_DONE_CALLBACK(void* handle, uint32_t channel, ORVA_CHANNEL_DONE_CALLBACK callback,
                                            void* user) {
  return RegisterOnChannel(__func__, handle, channel, &HostCallbacks::OfChannel::done, callback, user, false);
}

uint32_t ORVA_REGISTER_RECORD_FAIL_CALLBACK(void* handle, uint32_t channel, ORVA_CHANNEL_FAIL_CALLBACK callback,
                                            void* user) {
  return RegisterOnChannel(__func__, handle, channel, &HostCallbacks::OfChannel::fail, callback, user, false);
}

uint32_t ORVA_REGISTER_VIDEO_RECORD_CALLBACK(void* handle, uint32_t channel, ORVA_CHANNEL_VIDEO_CALLBACK callback,
                                             void* user) {
  return RegisterOnChannel(__func__, handle, channel, &HostCallbacks::OfChannel::video, callback, user, true);
}

uint32_t ORVA_REGISTER_AUDIO_RECORD_CALLBACK(void* handle, uint32_t channel, ORVA_CHANNEL_DATA_CALLBACK callback,
                                             void* user) {
  return RegisterOnChannel(__func__, handle, channel, &HostCallbacks::OfChannel::audio, callback, user, true);
}

uint32_t ORVA_REGISTER_MEDIA_RECORD_CALLBACK(void* handle, uint32_t channel, ORVA_CHANNEL_DATA_CALLBACK callback,
                                             void* user) {
  return RegisterOnChannel(__func__, handle, channel, &HostCallbacks::OfChannel::media, callback, user, true);
}

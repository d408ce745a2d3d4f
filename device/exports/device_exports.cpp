// These exports create, run and destroy devices and clone views, and register their callbacks.
#include "core/api/callback_family.h"
#include "device/exports/device_export.h"
#include "include/orva/device.h"

using namespace orva;
using namespace orva::device;

namespace {

constexpr uint32_t DeviceIndexes = 64;

Status Run(void* handle, bool followsSignal) {
  if (handle) WriteLog("ORVA_RUN( %08X )", handle);
  return OnDeviceOrClone(
      handle, [&](CAVManager& device) { device.Run(followsSignal); }, [](CAVManagerClone& clone) { clone.Run(); });
}

// The result selects one of the device's callbacks.
template <class Function>
auto Slot(HostCallback<Function> HostCallbacks::*member) {
  return [member](CAVManager & device) -> auto& { return (*device.host).*member; };
}

using ChannelCallbacks = HostCallbacks::OfChannel;

Locator<ChannelCallbacks> CallbacksOf(void* handle, uint32_t channel) {
  return DeviceOf(handle).Child(
      channel,
      [](CAVManager& device, uint32_t number) {
        return number < RecordChannelCount ? &device.host->channels[number] : nullptr;
      },
      "channel is %u, not 0..3");
}

// Unlike the exports for packets, those for files accept a channel that doesn't exist.
template <class Function>
Status RegisterFileCallback(const char* name, void* handle, uint32_t channel,
                            HostCallback<Function> ChannelCallbacks::*slot, Function callback, void* user) {
  const auto target = CallbacksOf(handle, channel);
  target.Log(name, "%08X, %08X", callback, user);
  return !target && target.address.hasOwner ? status::Success : RegisterCallback(nullptr, target, slot, callback, user);
}

} // namespace

uint32_t ORVA_CREATE(const char* name, uint32_t index, uintptr_t window, void** handle, uint32_t stretch,
                     uint32_t displayMode) {
  return Export([&] {
    if (!AreSet(name, handle) || !IsBelow("index", index, DeviceIndexes)) return status::InvalidArgument;
    const auto device = std::make_shared<CAVManager>();
    if (const Status result = device->Create(name, index, {window, stretch, displayMode})) return result;
    *handle = Handles<CAVManager>().Add(device);
    return Logged(status::Success, "ORVA_CREATE( %s, %d, %08X, %d, %d )", name, index, *handle, stretch, displayMode);
  });
}

uint32_t ORVA_CREATE_CLONE(void* parent, uintptr_t window, void** handle, uint32_t stretch, uint32_t displayMode) {
  if (!AreSet(handle)) return status::InvalidArgument;
  return OnDevice(parent, [&](CAVManager& device) {
    std::shared_ptr<CAVManagerClone> clone;
    if (const Status result = device.CreateClone({window, stretch, displayMode}, &clone)) return result;
    *handle = Handles<CAVManagerClone>().Add(clone);
    return Logged(status::Success, "ORVA_CREATE_CLONE( %08X, %08X, %d, %d )", parent, *handle, stretch, displayMode);
  });
}

uint32_t ORVA_DESTROY(void* handle) {
  if (const auto clone = Withdraw<CAVManagerClone>(handle))
    return LoggedExport(__func__, clone, &CAVManagerClone::Destroy);
  return LoggedExport(__func__, Withdraw<CAVManager>(handle), &CAVManager::Destroy);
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
  return RegisterCallback(__func__, DeviceOf(handle), Slot(&HostCallbacks::noSignal), callback, user,
                          [](CAVManager& device) { device.monitor.RepeatNoSignal(); });
}

uint32_t ORVA_REGISTER_SIGNAL_REMOVED_CALLBACK(void* handle, ORVA_SIGNAL_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, DeviceOf(handle), Slot(&HostCallbacks::signalRemoved), callback, user,
                          [](CAVManager& device) { device.monitor.RepeatSignalRemoved(); });
}

uint32_t ORVA_REGISTER_FORMAT_CHANGED_CALLBACK(void* handle, ORVA_FORMAT_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, DeviceOf(handle), Slot(&HostCallbacks::formatChanged), callback, user,
                          [](CAVManager& device) { device.monitor.RepeatFormat(false); });
}

uint32_t ORVA_REGISTER_FORMAT_CHANGED_CALLBACK_EX(void* handle, ORVA_FORMAT_CALLBACK_EX callback, void* user) {
  return RegisterCallback(__func__, DeviceOf(handle), Slot(&HostCallbacks::formatChangedEx), callback, user,
                          [](CAVManager& device) { device.monitor.RepeatFormat(true); });
}

uint32_t ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(void* handle, ORVA_PREVIEW_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, DeviceOf(handle), Slot(&HostCallbacks::videoPreview), callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_PREVIEW_CALLBACK(void* handle, ORVA_PREVIEW_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, DeviceOf(handle), Slot(&HostCallbacks::audioPreview), callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_VERTICAL_ANCILLARY_DATA_CALLBACK(void* handle, ORVA_PREVIEW_CALLBACK callback,
                                                              void* user) {
  return RegisterCallback(__func__, DeviceOf(handle), Slot(&HostCallbacks::ancillaryData), callback, user);
}

uint32_t ORVA_REGISTER_SNAPSHOT_DONE_CALLBACK(void* handle, ORVA_DEVICE_SNAPSHOT_DONE_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, DeviceOf(handle), Slot(&HostCallbacks::snapshotDone), callback, user);
}

uint32_t ORVA_REGISTER_SNAPSHOT_STREAM_CALLBACK(void* handle, ORVA_DEVICE_SNAPSHOT_STREAM_CALLBACK callback,
                                                void* user) {
  return RegisterCallback(__func__, DeviceOf(handle), Slot(&HostCallbacks::snapshotStream), callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_HARDWARE_ENCODER_CALLBACK(void* handle, uint32_t stream,
                                                       ORVA_CHANNEL_VIDEO_CALLBACK callback, void* user) {
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("ORVA_REGISTER_VIDEO_HARDWARE_ENCODER_CALLBACK( %08X, %02d, %08X, %08X )", handle, stream, callback, user);
    const Model model = device.Parts().model;
    if (model.Is(NoEncoder) || !EncoderStreams(model))
      return Fail(status::NotSupported, "the device has no hardware encoder");
    if (!IsBelow("stream", stream, EncoderStreams(model))) return status::InvalidArgument;
    device.host->hardwareEncoder[stream].Set(callback, user);
    return status::Success;
  });
}

uint32_t ORVA_REGISTER_RECORD_DONE_CALLBACK(void* handle, uint32_t channel, ORVA_CHANNEL_DONE_CALLBACK callback,
                                            void* user) {
  return RegisterFileCallback(__func__, handle, channel, &ChannelCallbacks::done, callback, user);
}

uint32_t ORVA_REGISTER_RECORD_FAIL_CALLBACK(void* handle, uint32_t channel, ORVA_CHANNEL_FAIL_CALLBACK callback,
                                            void* user) {
  return RegisterFileCallback(__func__, handle, channel, &ChannelCallbacks::fail, callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_RECORD_CALLBACK(void* handle, uint32_t channel, ORVA_CHANNEL_VIDEO_CALLBACK callback,
                                             void* user) {
  return RegisterCallback(__func__, CallbacksOf(handle, channel), &ChannelCallbacks::video, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_RECORD_CALLBACK(void* handle, uint32_t channel, ORVA_CHANNEL_DATA_CALLBACK callback,
                                             void* user) {
  return RegisterCallback(__func__, CallbacksOf(handle, channel), &ChannelCallbacks::audio, callback, user);
}

uint32_t ORVA_REGISTER_MEDIA_RECORD_CALLBACK(void* handle, uint32_t channel, ORVA_CHANNEL_DATA_CALLBACK callback,
                                             void* user) {
  return RegisterCallback(__func__, CallbacksOf(handle, channel), &ChannelCallbacks::media, callback, user);
}

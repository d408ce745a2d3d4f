// With these exports hosts fetch a device's newest frame and audio block, its snapshots and its diagnostics.
#include "core/api/snapshot_family.h"
#include "device/exports/device_export.h"
#include "include/orva/device.h"

#include <cstdlib>
#include <cstring>

using namespace orva;
using namespace orva::device;

namespace {

Status BindBuffer(const char* name, void* handle, uint32_t index, uint8_t* buffer, uint32_t size, bool binds) {
  if (!AreSet(buffer, size)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    const struct [[gnu::packed]] {
      uint32_t index;
      uint8_t* buffer;
      uint32_t size;
    } record = {index, binds ? buffer : nullptr, binds ? size : 0};
    return Logged(Ask(device.Parts().video, LUMSDK_SET_CUSTOM_PROPERTY_EX, property::PreviewBuffer, &record,
                      uint32_t(sizeof record)),
                  "%s( %08X, %d, %08X, %08X )", name, handle, index, static_cast<void*>(buffer), size);
  });
}

} // namespace

// ---- The newest samples

uint32_t ORVA_COPY_VIDEO_PREVIEW_BUFFER(void* handle, double* time, uint32_t colorSpace, uint8_t* buffer,
                                        uint32_t* size) {
  if (!AreSet(size)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    NewestSample& newest = device.live.video.newest;
    const bool converts = colorSpace == color::Rgba32 || colorSpace == color::Bgra32;
    return converts ? newest.CopyAsRgb(colorSpace, time, buffer, size) : newest.Copy(time, buffer, size);
  });
}

uint32_t ORVA_COPY_AUDIO_PREVIEW_BUFFER(void* handle, double* time, uint8_t* buffer, uint32_t* size) {
  if (!AreSet(size)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    const uint32_t capacity = *size;
    const Status result = device.live.audio.newest.Copy(time, buffer, size);
    return capacity >= *size && !AreSet(buffer) ? status::InvalidArgument : result;
  });
}

uint32_t ORVA_LOCK_VIDEO_PREVIEW_BUFFER(void* handle, double* time, uint8_t** buffer, uint32_t* size) {
  if (!AreSet(time, buffer, size)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) { return device.live.video.newest.Lock(time, buffer, size); });
}
uint32_t ORVA_UNLOCK_VIDEO_PREVIEW_BUFFER(void* handle) {
  return OnDevice(handle, [](CAVManager& device) { device.live.video.newest.Unlock(); });
}

uint32_t ORVA_LOCK_AUDIO_PREVIEW_BUFFER(void* handle, double* time, uint8_t** buffer, uint32_t* size) {
  if (!AreSet(time, buffer, size)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) { return device.live.audio.newest.Lock(time, buffer, size); });
}
uint32_t ORVA_UNLOCK_AUDIO_PREVIEW_BUFFER(void* handle) {
  return OnDevice(handle, [](CAVManager& device) { device.live.audio.newest.Unlock(); });
}

// ---- Buffers that a card captures into
//
// The host owns these buffers and frees them with an export, so no object of ours holds them.

uint32_t ORVA_ALLOC_VIDEO_GPUDIRECT_PREVIEW_BUFFER(void* handle, uint8_t** buffer, uint32_t size) {
  constexpr size_t PageBytes = 4096;
  if (!AreSet(buffer, size)) return status::InvalidArgument;
  const size_t bytes = (size + PageBytes - 1) / PageBytes * PageBytes;
  void* const pages = std::aligned_alloc(PageBytes, bytes);
  if (pages) std::memset(pages, 0, bytes);
  *buffer = static_cast<uint8_t*>(pages);
  return Logged(pages ? status::Success : Fail(status::NoMemory, "no memory for %u bytes", size),
                "%s( %08X, %08X, %08X )", __func__, handle, pages, size);
}

uint32_t ORVA_FREE_VIDEO_GPUDIRECT_PREVIEW_BUFFER(void* handle, uint8_t* buffer, uint32_t size) {
  WriteLog("%s( %08X, %08X, %08X )", __func__, handle, static_cast<void*>(buffer), size);
  std::free(buffer);
  return status::Success;
}

uint32_t ORVA_BIND_VIDEO_GPUDIRECT_PREVIEW_BUFFER(void* handle, uint32_t index, uint8_t* buffer, uint32_t size) {
  return BindBuffer(__func__, handle, index, buffer, size, true);
}
uint32_t ORVA_UNBIND_VIDEO_GPUDIRECT_PREVIEW_BUFFER(void* handle, uint32_t index, uint8_t* buffer, uint32_t size) {
  return BindBuffer(__func__, handle, index, buffer, size, false);
}

uint32_t ORVA_GET_VIDEO_GPUDIRECT_PREVIEW_QUEUE_SIZE(void* handle, uint32_t* size) {
  if (!AreSet(size)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    return Logged(device.GetDeviceCustomProperty(property::PreviewQueueSize, size),
                  "ORVA_GET_VIDEO_GPUDIRECT_PREVIEW_QUEUE_SIZE( %08X, %d )", handle, *size);
  });
}
uint32_t ORVA_SET_VIDEO_GPUDIRECT_PREVIEW_QUEUE_SIZE(void* handle, uint32_t size) {
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("ORVA_SET_VIDEO_GPUDIRECT_PREVIEW_QUEUE_SIZE( %08X, %d )", handle, size);
    return device.SetDeviceCustomProperty(property::PreviewQueueSize, size);
  });
}

// ---- Snapshots

uint32_t ORVA_SNAPSHOT_BMP(void* handle, const char* fileName, uint32_t oneAFrame, uint32_t milliseconds) {
  return snapshot::Bmp(__func__, DeviceOf(handle), fileName, {oneAFrame, milliseconds});
}

uint32_t ORVA_SNAPSHOT_JPG(void* handle, const char* fileName, uint32_t quality, uint32_t oneAFrame,
                           uint32_t milliseconds) {
  return snapshot::Jpg(__func__, DeviceOf(handle), fileName, quality, {oneAFrame, milliseconds});
}

uint32_t ORVA_SNAPSHOT_BMP_EX(void* handle, const char* fileName, uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
                              uint32_t cropHeight, uint32_t width, uint32_t height, uint32_t oneAFrame,
                              uint32_t milliseconds) {
  return snapshot::Bmp(__func__, DeviceOf(handle), fileName, {{cropX, cropY, cropWidth, cropHeight}, width, height},
                       {oneAFrame, milliseconds});
}

uint32_t ORVA_SNAPSHOT_JPG_EX(void* handle, const char* fileName, uint32_t quality, uint32_t cropX, uint32_t cropY,
                              uint32_t cropWidth, uint32_t cropHeight, uint32_t width, uint32_t height,
                              uint32_t oneAFrame, uint32_t milliseconds) {
  const auto device = DeviceOf(handle);
  // Unlike the other sources, a device takes and logs the quality before the area.
  device.Log(__func__, "%s, %d, %d, %d, %d, %d, %d, %d", fileName, quality, cropX, cropY, cropWidth, cropHeight, width,
             height);
  return snapshot::Jpg(nullptr, device, fileName, {{cropX, cropY, cropWidth, cropHeight}, width, height}, quality,
                       {oneAFrame, milliseconds});
}

// ---- Diagnoses

uint32_t ORVA_DIAGNOSE_VIDEO_STREAM_DIFF_SHIFT(void* handle, double* shiftX, double* shiftY, int32_t reachX,
                                               int32_t reachY) {
  return OnDevice(
      handle, [&](CAVManager& device) { device.diagnostics.DiagnoseVideoDiffShift(shiftX, shiftY, reachX, reachY); });
}

uint32_t ORVA_DIAGNOSE_VIDEO_STREAM_STATUS(void* handle, uint32_t* isStill, uint32_t threshold) {
  if (!AreSet(isStill)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) { device.diagnostics.DiagnoseVideoStill(isStill, threshold); });
}

uint32_t ORVA_DIAGNOSE_AUDIO_STREAM_STATUS(void* handle, double* leftDecibels, double* rightDecibels) {
  if (!AreSet(leftDecibels, rightDecibels)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    DiagnoseAudioLevels(device.live.audio.newest, device.live.Setup().format.audio, leftDecibels, rightDecibels);
  });
}

// These exports create, feed and destroy virtual cameras. files/overlay_exports.cpp has their overlay exports, which
// they share with players.
#include "core/api/callback_family.h"
#include "core/api/snapshot_family.h"
#include "files/camera/virtual_camera.h"
#include "include/orva/virtual_camera.h"

using namespace orva;

namespace {

Locator<CAVVirtualCamera> CameraOf(void* handle) { return Locate<CAVVirtualCamera>(handle); }
Locator<VirtualCameraCallbacks> CallbacksOf(void* handle) {
  return CameraOf(handle).Member(&CAVVirtualCamera::callbacks);
}

// A ring that nobody closes would keep its memory until the next boot.
const LoadStep unloadStep(0, nullptr, [] {
  for (const auto& camera : Handles<CAVVirtualCamera>().All()) camera->Destroy();
});

} // namespace

uint32_t ORVA_SET_DEFAULT_VIRTUAL_CAMERA(uint32_t /*reserved*/) { return status::Success; }

uint32_t ORVA_CREATE_VIRTUAL_CAMERA(uint32_t number, void** camera) {
  if (!AreSet(camera) || !IsBelow("the camera number", number, ORVA_VIRTUAL_CAMERAS)) return status::InvalidArgument;
  return Export([&] {
    const auto created = std::make_shared<CAVVirtualCamera>(number);
    WriteLog("CAVVirtualCamera::Create( %d )", number);
    Handles<OverlayOwner>().Add(created);
    *camera = Handles<CAVVirtualCamera>().Add(created);
    WriteLog("ORVA_CREATE_VIRTUAL_CAMERA( %d, %08X )", number, *camera);
  });
}

uint32_t ORVA_DESTROY_VIRTUAL_CAMERA(void* camera) {
  const Locator<CAVVirtualCamera> target = Withdraw<CAVVirtualCamera>(camera);
  return LoggedExport(__func__, target, [&](CAVVirtualCamera& own) {
    Handles<OverlayOwner>().Remove(camera);
    own.callbacks.Destroy([self = target.object] { self->Destroy(); });
  });
}

uint32_t ORVA_SET_VIDEO_VIRTUAL_CAMERA_PROPERTY(void* camera, uint32_t colorSpace, uint32_t width, uint32_t height,
                                                double frameRate) {
  CameraOf(camera).Log(__func__, "%08X, %d, %d, %2.3f", colorSpace, width, height, frameRate);
  return Export(CameraOf(camera), [&](CAVVirtualCamera& own) {
    return own.SetVideoProperty({colorSpace, width, height, frameRate});
  });
}

uint32_t ORVA_GET_VIDEO_VIRTUAL_CAMERA_PROPERTY(void* camera, uint32_t* colorSpace, uint32_t* width, uint32_t* height,
                                                double* frameRate) {
  if (!AreSet(colorSpace, width, height, frameRate)) return status::InvalidArgument;
  return Export(CameraOf(camera), [&](CAVVirtualCamera& own) {
    const FrameFormat format = own.GetFormats().video;
    *colorSpace = format.colorSpace;
    *width = format.width;
    *height = format.height;
    *frameRate = format.frameRate;
    WriteLog("ORVA_GET_VIDEO_VIRTUAL_CAMERA_PROPERTY( %08X, %08X, %d, %d, %2.3f )", camera, *colorSpace, *width,
             *height, *frameRate);
  });
}

uint32_t ORVA_SET_AUDIO_VIRTUAL_CAMERA_PROPERTY(void* camera, uint32_t channels, uint32_t bits, uint32_t sampleRate) {
  CameraOf(camera).Log(__func__, "%d, %d, %d", channels, bits, sampleRate);
  return Export(CameraOf(camera), [&](CAVVirtualCamera& own) {
    return own.SetAudioProperty({channels, bits, sampleRate});
  });
}

uint32_t ORVA_GET_AUDIO_VIRTUAL_CAMERA_PROPERTY(void* camera, uint32_t* channels, uint32_t* bits,
                                                uint32_t* sampleRate) {
  if (!AreSet(channels, bits, sampleRate)) return status::InvalidArgument;
  return Export(CameraOf(camera), [&](CAVVirtualCamera& own) {
    const PcmFormat format = own.GetFormats().audio;
    *channels = format.channels;
    *bits = format.bitsPerSample;
    *sampleRate = format.sampleRate;
  });
}

uint32_t ORVA_START_VIRTUAL_CAMERA(void* camera) {
  return LoggedExport(__func__, CameraOf(camera), &CAVVirtualCamera::Start);
}

uint32_t ORVA_STOP_VIRTUAL_CAMERA(void* camera) {
  return LoggedExport(__func__, CameraOf(camera), &CAVVirtualCamera::Destroy);
}

uint32_t ORVA_SET_VIDEO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER(void* camera, uint32_t colorSpace, int32_t width,
                                                            int32_t height, const uint8_t* buffer, uint32_t length,
                                                            double time) {
  return ORVA_SET_VIDEO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER_EX(camera, colorSpace, width, height, buffer, length, 0, 0,
                                                               0, 0, ORVA_SCALE_STRETCH, time);
}

uint32_t ORVA_SET_VIDEO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER_EX(void* camera, uint32_t colorSpace, int32_t width,
                                                               int32_t height, const uint8_t* buffer, uint32_t length,
                                                               uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
                                                               uint32_t cropHeight, uint32_t scaleMode, double time) {
  const FedFrame fed = {colorSpace,          width, height, buffer, length, {cropX, cropY, cropWidth, cropHeight},
                        ScaleMode(scaleMode)};
  return Export(CameraOf(camera), [&](CAVVirtualCamera& own) { return own.SetVideoUncompressionBuffer(fed, time); });
}

uint32_t ORVA_SET_AUDIO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER(void* camera, const uint8_t* buffer, uint32_t length,
                                                            double time) {
  return Export(CameraOf(camera), [&](CAVVirtualCamera& own) {
    return own.SetAudioUncompressionBuffer(nullptr, BytesAt(buffer, length), time);
  });
}

uint32_t ORVA_SET_AUDIO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER_EX(void* camera, uint32_t channels, uint32_t bits,
                                                               uint32_t sampleRate, const uint8_t* buffer,
                                                               uint32_t length, double time) {
  const PcmFormat format = {channels, bits, sampleRate};
  return Export(CameraOf(camera), [&](CAVVirtualCamera& own) {
    return own.SetAudioUncompressionBuffer(&format, BytesAt(buffer, length), time);
  });
}

uint32_t ORVA_SET_AUDIO_MX_VIRTUAL_CAMERA_MIXING_UNCOMPRESSION_BUFFER(void* camera, uint32_t input,
                                                                      const uint8_t* buffer, uint32_t length) {
  return Export(CameraOf(camera), [&](CAVVirtualCamera& own) {
    return own.SetAudioMxMixingUncompressionBuffer(input, nullptr, BytesAt(buffer, length));
  });
}

uint32_t ORVA_SET_AUDIO_MX_VIRTUAL_CAMERA_MIXING_UNCOMPRESSION_BUFFER_EX(void* camera, uint32_t input,
                                                                         uint32_t channels, uint32_t bits,
                                                                         uint32_t sampleRate, const uint8_t* buffer,
                                                                         uint32_t length) {
  const PcmFormat format = {channels, bits, sampleRate};
  return Export(CameraOf(camera), [&](CAVVirtualCamera& own) {
    return own.SetAudioMxMixingUncompressionBuffer(input, &format, BytesAt(buffer, length));
  });
}

uint32_t ORVA_SET_AUDIO_MX_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER(void* camera, double time, uint32_t /*reserved*/) {
  return Export(CameraOf(camera), [&](CAVVirtualCamera& own) { return own.SetAudioMxUncompressionBuffer(time); });
}

uint32_t ORVA_SNAPSHOT_VIRTUAL_CAMERA_BMP(void* camera, const char* fileName, uint32_t noWait, uint32_t milliseconds) {
  return snapshot::Bmp(__func__, CameraOf(camera), fileName, {noWait, milliseconds});
}

uint32_t ORVA_SNAPSHOT_VIRTUAL_CAMERA_BMP_EX(void* camera, const char* fileName, uint32_t cropX, uint32_t cropY,
                                             uint32_t cropWidth, uint32_t cropHeight, uint32_t outputWidth,
                                             uint32_t outputHeight, uint32_t noWait, uint32_t milliseconds) {
  return snapshot::Bmp(__func__, CameraOf(camera), fileName,
                       {{cropX, cropY, cropWidth, cropHeight}, outputWidth, outputHeight}, {noWait, milliseconds});
}

uint32_t ORVA_SNAPSHOT_VIRTUAL_CAMERA_JPG(void* camera, const char* fileName, uint32_t quality, uint32_t noWait,
                                          uint32_t milliseconds) {
  return snapshot::Jpg(__func__, CameraOf(camera), fileName, quality, {noWait, milliseconds});
}

uint32_t ORVA_SNAPSHOT_VIRTUAL_CAMERA_JPG_EX(void* camera, const char* fileName, uint32_t cropX, uint32_t cropY,
                                             uint32_t cropWidth, uint32_t cropHeight, uint32_t outputWidth,
                                             uint32_t outputHeight, uint32_t quality, uint32_t noWait,
                                             uint32_t milliseconds) {
  return snapshot::Jpg(__func__, CameraOf(camera), fileName,
                       {{cropX, cropY, cropWidth, cropHeight}, outputWidth, outputHeight}, quality,
                       {noWait, milliseconds});
}

uint32_t ORVA_REGISTER_VIRTUAL_CAMERA_SNAPSHOT_DONE_CALLBACK(void* camera,
                                                             ORVA_VIRTUAL_CAMERA_SNAPSHOT_DONE_CALLBACK callback,
                                                             void* user) {
  return RegisterCallback(__func__, CallbacksOf(camera), &VirtualCameraCallbacks::snapshotDone, callback, user);
}

uint32_t ORVA_REGISTER_VIRTUAL_CAMERA_SNAPSHOT_STREAM_CALLBACK(void* camera,
                                                               ORVA_VIRTUAL_CAMERA_SNAPSHOT_STREAM_CALLBACK callback,
                                                               void* user) {
  return RegisterCallback(__func__, CallbacksOf(camera), &VirtualCameraCallbacks::snapshotStream, callback, user);
}

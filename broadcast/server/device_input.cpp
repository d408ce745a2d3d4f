#include "broadcast/server/device_input.h"

#include "core/api/export.h"

#include <utility>

namespace orva::broadcast {
namespace {

// While this is true, the thread holds the lock of a device's list of attachments.
thread_local bool isFeedingFromDevice = false;

// Inside the library packed RGB has its bottom row first, and a fed crop counts rows in the order of memory.
FedFrame AsFedFrame(const AV_BROADCASTER_INFO& attachment, const SourceFrame& frame) {
  Rect crop = {attachment.cropX, attachment.cropY, attachment.cropWidth, attachment.cropHeight};
  int32_t height = int32_t(frame.height);
  if (IsPackedRgb(frame.colorSpace)) {
    height = -height;
    crop.y = frame.height - crop.y - crop.height;
  }
  return {frame.colorSpace,
          int32_t(frame.width),
          height,
          frame.data,
          frame.length,
          crop,
          ScaleMode(attachment.scalingMode)};
}

} // namespace

Status DeviceInput::Attach(void* device, const Rect& crop, uint32_t scaleMode, uint32_t stage) {
  if (isFeedingFromDevice) return Fail(status::WrongState, "a session's source can't be set on a device's thread");
  auto next = device && findDeviceAttachments ? findDeviceAttachments(device) : nullptr;
  if (device && !next) return Fail(status::InvalidArgument, "%08X is not the handle of a device", device);
  if (device && (!IsInRange("the scale mode", scaleMode, 0, uint32_t(ScaleMode::Fill)) ||
                 !IsBelow("stage", stage, OverlayStages)))
    return status::InvalidArgument;
  const bool takesPackets = crop == Rect{} && session.GetVideoProperty().encoder.type == uint32_t(EncoderType::Device);
  const std::shared_ptr<Feed> running = session.CurrentFeed();
  if (next && !takesPackets && running && running->settings.video.encoder.type == uint32_t(EncoderType::Device))
    return Fail(status::InvalidArgument, "the session has been started without an encoder, so it can't take frames");

  const std::lock_guard guard(lock);
  Detach();
  if (!next || isClosed) return status::Success;
  hasLoggedFailure = false;
  needsEncoder = !takesPackets;
  next->AddBroadcasterInfo({this, crop.x, crop.y, crop.width, crop.height, scaleMode, stage, takesPackets});
  source = std::move(next);
  return status::Success;
}

void DeviceInput::DetachForGood() {
  const std::lock_guard guard(lock);
  isClosed = true;
  Detach();
}

void DeviceInput::Detach() {
  if (const auto previous = std::exchange(source, nullptr)) previous->RemoveBroadcasterInfo(this);
  needsEncoder = false;
}

// Nobody sees the status, so the first failure is logged. A sender without a connection reports that itself.
template <class Call>
void DeviceInput::Forward(Call call) {
  isFeedingFromDevice = true;
  const Status result = hasLoggedFailure ? Quietly([&] { return Export(call); }) : Export(call);
  isFeedingFromDevice = false;
  if (result != status::Success && result != status::Refused && !hasLoggedFailure.exchange(true))
    WriteLog("CAVShareBroadcaster( %d ) FAIL!! the session cannot take the device's format or crop", result);
}

void DeviceInput::SetVideoUncompressionBuffer(const AV_BROADCASTER_INFO& attachment, const SourceFrame& frame) {
  const FrameOptions options = {.time = frame.time, .isFromRgb = frame.isFromRgb};
  Forward([&] { return session.SetVideoUncompressionBuffer(Eye::Left, AsFedFrame(attachment, frame), options); });
}

void DeviceInput::SetVideoCompressionBuffer(const uint8_t* data, uint32_t length, uint32_t keyFrame, double time) {
  if (length) Forward([&] { return session.SetVideoCompressionBuffer({data, length}, keyFrame & 1, {time}); });
}

void DeviceInput::SetAudioUncompressionBuffer(const uint8_t* pcm, uint32_t length, const PcmFormat& format,
                                              double time) {
  Forward([&] { return session.SetAudioUncompressionBuffer(&format, {pcm, length}, time, OnBacklog::Drop); });
}

} // namespace orva::broadcast

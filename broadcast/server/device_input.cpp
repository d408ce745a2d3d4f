/*
 * Links a capture device to a session by putting a Source into the device's broadcaster list,
 * where the device's calls become calls on the FeedOwner. Attach checks everything before it
 * changes anything, then takes the old Source out, waits for its feeds and registers the new one.
 * A Source holds its session weakly and keeps a gate scope open during a feed, so a feed that
 * comes after the detach or after the session's end is dropped.
 */
#include "broadcast/server/device_input.h"

#include "core/api/export.h"
#include "core/api/host_callback.h"

#include <utility>

namespace orva::broadcast {
namespace {

// Inside the library packed RGB has its bottom row first, and a fed crop counts rows in the order of memory.
FedFrame AsFedFrame(const AV_BROADCASTER_INFO& attachment, const SourceFrame& frame) {
  Rect crop = {attachment.cropX, attachment.cropY, attachment.cropWidth, attachment.cropHeight};
  int32_t height = int32_t(frame.height);
  if (IsPackedRgb(frame.colorSpace)) {
    height = -height;
    // The crop is counted from the other end to match the rows. With a height of 1080, y 100 and a
    // crop height of 200, y becomes 1080 - 100 - 200 = 780.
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

// A Source is one attachment of a device. The device's threads may use it for a while after it was detached.
class DeviceInput::Source final : public BroadcastSession {
 public:
  Source(std::shared_ptr<SourceAttachments> device, std::weak_ptr<FeedOwner> session, bool needsEncoder)
      : needsEncoder(needsEncoder), device(std::move(device)), session(std::move(session)) {}

  // The gate closes first, so a device thread that still holds this Source after its removal from
  // the list finds it closed.
  void Detach() {
    feeds.Close();
    device->RemoveBroadcasterInfo(this);
  }
  // Inside a callback the wait is skipped, because the feed to wait for may be the one that this
  // callback is holding up.
  void WaitForFeeds() {
    if (!CallbackScope::IsInsideAny()) feeds.WaitForOthers(Patience);
  }

  const bool needsEncoder;
  const std::shared_ptr<SourceAttachments> device;

 private:
  void SetVideoUncompressionBuffer(const AV_BROADCASTER_INFO& attachment, const SourceFrame& frame) override {
    const FrameOptions options = {.time = frame.time, .isFromRgb = frame.isFromRgb};
    Forward([&](FeedOwner& fed) {
      return fed.SetVideoUncompressionBuffer(Eye::Left, AsFedFrame(attachment, frame), options);
    });
  }
  void SetVideoCompressionBuffer(const uint8_t* data, uint32_t length, uint32_t keyFrame, double time) override {
    if (!length) return;
    // Only the lowest bit marks a key frame, so 3 counts as one and 2 doesn't.
    Forward([&](FeedOwner& fed) { return fed.SetVideoCompressionBuffer({data, length}, keyFrame & 1, {time}); });
  }
  void SetAudioUncompressionBuffer(const uint8_t* pcm, uint32_t length, const PcmFormat& format, double time) override {
    Forward([&](FeedOwner& fed) {
      return fed.SetAudioUncompressionBuffer(&format, {pcm, length}, time, OnBacklog::Drop);
    });
  }

  // Nobody sees the status, so the first failure is logged. A sender without a connection reports that itself.
  template <class Call>
  void Forward(Call call) {
    const ThreadGate::Scope isAttached(feeds);
    // The shared pointer keeps the session alive during the call. If it turns out to be the last
    // one, the session ends on this thread with the gate scope still open, which works because
    // Detach doesn't wait.
    const std::shared_ptr<FeedOwner> fed = isAttached ? session.lock() : nullptr;
    if (!fed) return;
    const auto feed = [&] { return Export([&] { return call(*fed); }); };
    const Status result = hasLoggedFailure ? Quietly(feed) : feed();
    // Refused neither logs nor sets the flag. The exchange lets one thread write the line when
    // several fail at once.
    if (result != status::Success && result != status::Refused && !hasLoggedFailure.exchange(true))
      WriteLog("CAVShareBroadcaster( %d ) FAIL!! the session cannot take the device's format or crop", result);
  }

  const std::weak_ptr<FeedOwner> session;
  std::atomic<bool> hasLoggedFailure = false;
  ThreadGate feeds;
};

Status DeviceInput::Attach(const std::shared_ptr<FeedOwner>& session, void* device, const Rect& crop,
                           uint32_t scaleMode, uint32_t stage) {
  auto attachments = device && findDeviceAttachments ? findDeviceAttachments(device) : nullptr;
  if (device && !attachments) return Fail(status::InvalidArgument, "%08X is not the handle of a device", device);
  if (device && (!IsInRange("the scale mode", scaleMode, 0, uint32_t(ScaleMode::Fill)) ||
                 !IsBelow("stage", stage, OverlayStages)))
    return status::InvalidArgument;
  // Packets can't be cropped without decoding them, so a crop makes the session encode frames even
  // if its encoder type is Device.
  const bool takesPackets = crop == Rect{} && session->GetVideoProperty().encoder.type == uint32_t(EncoderType::Device);
  const std::shared_ptr<Feed> running = session->CurrentFeed();
  if (device && !takesPackets && running && running->settings.video.encoder.type == uint32_t(EncoderType::Device))
    return Fail(status::InvalidArgument, "the session has been started without an encoder, so it can't take frames");

  // Replace has released the lock by the time this waits, and the returned pointer keeps the old
  // Source alive until then.
  if (const auto previous = Replace(nullptr, {})) previous->WaitForFeeds();
  if (device)
    Replace(std::make_shared<Source>(std::move(attachments), session, !takesPackets),
            {nullptr, crop.x, crop.y, crop.width, crop.height, scaleMode, stage, takesPackets});
  return status::Success;
}

// Both list changes happen under one lock, so of two concurrent Attach calls the later one
// detaches what the earlier one registered.
std::shared_ptr<DeviceInput::Source> DeviceInput::Replace(std::shared_ptr<Source> next,
                                                          AV_BROADCASTER_INFO attachment) {
  const std::lock_guard guard(lock);
  if (source) source->Detach();
  attachment.session = next;
  if (next) next->device->AddBroadcasterInfo(attachment);
  return std::exchange(source, std::move(next));
}

bool DeviceInput::NeedsEncoder() const {
  const std::lock_guard guard(lock);
  return source && source->needsEncoder;
}

} // namespace orva::broadcast

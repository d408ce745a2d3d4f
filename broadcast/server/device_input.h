// DeviceInput attaches a capture device to a session. The device's threads feed the session as a host would, except
// that they never wait for its encoders.
#pragma once

#include "core/feed/feed_owner.h"
#include "core/source_attachments.h"

namespace orva::broadcast {

class DeviceInput final : private BroadcastSession {
 public:
  explicit DeviceInput(FeedOwner& session) : session(session) {}

  // This replaces the source, or only detaches it when `device` is null. The old source feeds nothing once this has
  // returned.
  Status Attach(void* device, const Rect& crop, uint32_t scaleMode, uint32_t stage);
  void DetachForGood();
  // The session has to encode what the source sends.
  bool NeedsEncoder() const { return needsEncoder; }

 private:
  void SetVideoUncompressionBuffer(const AV_BROADCASTER_INFO& attachment, const SourceFrame& frame) override;
  void SetVideoCompressionBuffer(const uint8_t* data, uint32_t length, uint32_t keyFrame, double time) override;
  void SetAudioUncompressionBuffer(const uint8_t* pcm, uint32_t length, const PcmFormat& format, double time) override;
  template <class Call>
  void Forward(Call call);
  void Detach();

  FeedOwner& session;
  std::atomic<bool> hasLoggedFailure = false, needsEncoder = false;

  std::mutex lock; // It guards the members below, and is taken before the lock of the device's list.
  std::shared_ptr<SourceAttachments> source;
  bool isClosed = false;
};

} // namespace orva::broadcast

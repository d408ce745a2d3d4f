// DeviceInput attaches a capture device to a session. The device's threads feed the session as a host would, except
// that they never wait for its encoders.
#pragma once

#include "core/feed/feed_owner.h"
#include "core/source_attachments.h"

namespace orva::broadcast {

class DeviceInput {
 public:
  ~DeviceInput() { Detach(); }

  // This replaces the source, or only detaches it when `device` is null. The old source feeds nothing once this has
  // returned, except to a callback that doesn't return, or that calls this. `session` is the owner of this object.
  Status Attach(const std::shared_ptr<FeedOwner>& session, void* device, const Rect& crop, uint32_t scaleMode,
                uint32_t stage);
  void Detach() { Replace(nullptr, {}); } // What the source feeds is ignored from now on. This waits for nothing.
  // The session has to encode what the source sends.
  bool NeedsEncoder() const;

 private:
  class Source;
  std::shared_ptr<Source> Replace(std::shared_ptr<Source> next, AV_BROADCASTER_INFO attachment); // returns the old one

  mutable std::mutex lock; // It guards `source`, and is taken before the lock of the device's list.
  std::shared_ptr<Source> source;
};

} // namespace orva::broadcast

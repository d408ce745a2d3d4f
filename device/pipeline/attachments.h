// Attachments holds the sprites and broadcast sessions that are attached to one device, and feeds them.
#pragma once

#include "core/api/thread_gate.h"
#include "core/source_attachments.h"
#include "device/formats.h"

#include <memory>
#include <mutex>
#include <vector>

namespace orva::device {

class Attachments : public SourceAttachments {
 public:
  // A callback that a session makes while it is fed holds the device up like one of its own, so it counts in `calls`.
  explicit Attachments(ThreadGate& calls) : calls(calls) {}

  void AddSpriteInfo(const AV_SPRITE_INFO& sprite) override;
  void RemoveSpriteInfo(SpriteClip* clip, uint32_t spriteIndex) override;
  void AddBroadcasterInfo(const AV_BROADCASTER_INFO& attachment) override;
  void RemoveBroadcasterInfo(const BroadcastSession* session) override;

  void FeedFrame(uint32_t stage, const SourceFrame& frame);
  void FeedCompressed(const EngineSample& sample);
  void FeedAudio(const EngineSample& block, const PcmFormat& format);
  void ClearSprites();

 private:
  using SessionList = std::vector<AV_BROADCASTER_INFO>;

  template <class Change>
  void ChangeSessions(Change change);
  template <class Feed>
  void FeedSessions(Feed feed);

  ThreadGate& calls;                      // It lives as long as the device, whose threads alone feed.
  std::mutex spriteLock, broadcasterLock; // Each guards its list. They are never held together.
  std::vector<AV_SPRITE_INFO> spriteList;
  std::shared_ptr<const SessionList> broadcasterList = std::make_shared<SessionList>();
};

} // namespace orva::device

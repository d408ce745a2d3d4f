// Attachments holds the sprites and broadcast sessions that are attached to one device, and feeds them.
#pragma once

#include "core/source_attachments.h"
#include "device/formats.h"

#include <mutex>
#include <vector>

namespace orva::device {

class Attachments : public SourceAttachments {
 public:
  void AddSpriteInfo(const AV_SPRITE_INFO& sprite) override;
  void RemoveSpriteInfo(SpriteClip* clip, uint32_t spriteIndex) override;
  void AddBroadcasterInfo(const AV_BROADCASTER_INFO& attachment) override;
  void RemoveBroadcasterInfo(BroadcastSession* session) override;

  void FeedFrame(uint32_t stage, const SourceFrame& frame);
  void FeedCompressed(const EngineSample& sample);
  void FeedAudio(const EngineSample& block, const PcmFormat& format);
  void ClearSprites();

 private:
  std::mutex spriteLock, broadcasterLock; // Each guards its list. They are never held together.
  std::vector<AV_SPRITE_INFO> spriteList;
  std::vector<AV_BROADCASTER_INFO> broadcasterList;
};

} // namespace orva::device

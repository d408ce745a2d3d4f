/*
 * Passes frames, compressed samples and audio on to the attached sprites and broadcast sessions.
 * Sprites are fed with their lock held, while sessions are fed from a shared list that is replaced
 * on every change. A session can therefore be attached or removed while others are being fed, and
 * the new list counts from the next sample on.
 */
#include "device/pipeline/attachments.h"

#include <algorithm>
#include <utility>

namespace orva::device {
namespace {

// Only the first match goes, so a record that was added twice must be removed twice. Without a
// match the list stays as it is.
template <class Record, class Matches>
void RemoveFirst(std::vector<Record>& list, Matches matches) {
  if (const auto found = std::ranges::find_if(list, matches); found != list.end()) list.erase(found);
}

} // namespace

void Attachments::AddSpriteInfo(const AV_SPRITE_INFO& sprite) {
  const std::lock_guard guard(spriteLock);
  spriteList.push_back(sprite);
}

void Attachments::RemoveSpriteInfo(SpriteClip* clip, uint32_t spriteIndex) {
  const std::lock_guard guard(spriteLock);
  RemoveFirst(spriteList, [&](const auto& sprite) { return sprite.clip == clip && sprite.spriteIndex == spriteIndex; });
}

void Attachments::AddBroadcasterInfo(const AV_BROADCASTER_INFO& attachment) {
  ChangeSessions([&](auto& list) { list.push_back(attachment); });
}

void Attachments::RemoveBroadcasterInfo(const BroadcastSession* session) {
  ChangeSessions([&](auto& list) {
    RemoveFirst(list, [&](const auto& attachment) { return attachment.session.get() == session; });
  });
}

// A frame may be on its way to the sessions of the old list, so a change makes a new one.
template <class Change>
void Attachments::ChangeSessions(Change change) {
  // The lock covers copy, change and exchange together. Otherwise two changes at once could start
  // from the same list, and one would be lost.
  const std::lock_guard guard(broadcasterLock);
  auto changed = std::make_shared<SessionList>(*broadcasterList);
  change(*changed);
  broadcasterList = std::move(changed);
}

template <class Feed>
void Attachments::FeedSessions(Feed feed) {
  // The lock is held just long enough to copy the pointer, which keeps this list alive until the
  // feed ends.
  std::unique_lock guard(broadcasterLock);
  const std::shared_ptr<const SessionList> attached = broadcasterList;
  guard.unlock();
  if (attached->empty()) return;
  const ThreadGate::Scope calling(calls);
  std::ranges::for_each(*attached, feed);
}

void Attachments::FeedFrame(uint32_t stage, const SourceFrame& frame) {
  {
    // Because the lock is held during the calls, RemoveSpriteInfo returns only when no frame is
    // being set for the removed record.
    const std::lock_guard guard(spriteLock);
    for (const AV_SPRITE_INFO& sprite : spriteList)
      if (sprite.stage == stage) sprite.clip->SetSpriteBuffer(sprite, frame);
  }
  FeedSessions([&](const AV_BROADCASTER_INFO& attachment) {
    // A session with compressedFeed 1 gets its video from FeedCompressed instead, whatever its
    // stage. Audio goes to both kinds.
    if (attachment.stage == stage && attachment.compressedFeed != 1)
      attachment.session->SetVideoUncompressionBuffer(attachment, frame);
  });
}

void Attachments::FeedCompressed(const EngineSample& sample) {
  FeedSessions([&](const AV_BROADCASTER_INFO& attachment) {
    if (attachment.compressedFeed == 1)
      attachment.session->SetVideoCompressionBuffer(sample.data, sample.length, sample.keyFrame, sample.time);
  });
}

void Attachments::FeedAudio(const EngineSample& block, const PcmFormat& format) {
  FeedSessions([&](const AV_BROADCASTER_INFO& attachment) {
    attachment.session->SetAudioUncompressionBuffer(block.data, block.length, format, block.time);
  });
}

void Attachments::ClearSprites() {
  const std::lock_guard guard(spriteLock);
  // The records stay in the list, so the next frame of their stage sets the sprites again.
  for (const AV_SPRITE_INFO& sprite : spriteList) sprite.clip->ClearSprite(sprite.spriteIndex);
}

} // namespace orva::device

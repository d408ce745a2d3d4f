// CAVAnimationFactory has an animation clip, its rendered stage, and the capture devices that feed its sprites. All
// functions are safe from any thread once Create has returned.
#pragma once

#include "companions/animation/animation.h"
#include "core/api/handle_table.h"
#include "core/api/status.h"
#include "core/feed/fed_frame.h"
#include "core/runtime/services.h"
#include "core/source_attachments.h"
#include "files/animation/stage.h"

namespace orva {

class CAVAnimationFactory final : public HandleObject, private SpriteClip {
 public:
  ~CAVAnimationFactory() override { Destroy(); }

  Status Create(const char* fileName);
  void Destroy(); // This detaches the clip from all devices.

  // Without `renders` the stage stays as it is.
  Status Step(bool renders, uint32_t* frame, uint8_t** pixels, uint32_t* length);
  Status Seek(uint32_t frame, bool renders, uint8_t** pixels, uint32_t* length);

  Status SetSpritePicture(const char* fileName, uint32_t sprite);
  Status SetSpriteBuffer(uint32_t sprite, const FedFrame& fed);
  // A null `source` detaches the sprite's device. This function sets the clip of `entry` itself.
  Status SetSpriteSource(void* device, std::shared_ptr<SourceAttachments> source, AV_SPRITE_INFO entry);

  animation::Clip clip;

 private:
  void SetSpriteBuffer(const AV_SPRITE_INFO& entry, const SourceFrame& frame) override;
  void ClearSprite(uint32_t sprite) override { clip.moSetSpriteImage(sprite, {}); }

  const LibraryServices services;
  std::optional<animation::Stage> stage; // It is drawn under the clip's own lock.

  std::mutex lock; // It guards `sources`, and is taken before a device's own lock.
  std::vector<std::shared_ptr<SourceAttachments>> sources; // by sprite; empty once the clip is destroyed
};

} // namespace orva

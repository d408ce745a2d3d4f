// An animation clip has sprites that move over a stage. Frames and sprites count from 0. Every method may be called on
// any thread, and a sprite's new image never waits for a frame that is being drawn. A method returns false, or nothing,
// when a sprite, frame or value is out of range.
#pragma once

#include "companions/animation/clip_file.h"

#include <functional>
#include <mutex>
#include <optional>
#include <span>

namespace orva::animation {

class Clip {
 public:
  Result moLoadFromFile(const std::string& path) { return ReadClipFile(path, &file); } // must come first, and once

  uint32_t moGetTotalFrames() const { return file.frames; }
  uint32_t moGetSpriteCount() const { return uint32_t(file.sprites.size()); }
  FrameFormat StageFormat() const { return {file.colorSpace, file.width, file.height}; }
  uint32_t Background() const { return file.background; }

  // A started clip begins again after its last frame; a stopped one stays there.
  void moStartAnimationClip();
  void moStopAnimationClip();
  bool moSeekFrame(uint32_t frame);
  uint32_t moNextFrame(); // returns the frame that it leaves
  // `draw` gets the sprites that have an image, the lowest first. Its calls never overlap.
  bool moRenderFrame(uint32_t frame, const std::function<bool(std::span<const Placement>)>& draw);

  std::optional<Transform> moGetSpriteTransform(uint32_t sprite, uint32_t frame) const;
  std::optional<float> moGetSpriteAlpha(uint32_t sprite, uint32_t frame) const;
  // These two add a key at that frame.
  bool moSetSpriteTransform(uint32_t sprite, uint32_t frame, const Transform& transform);
  bool moSetSpriteAlpha(uint32_t sprite, uint32_t frame, float alpha);
  std::optional<Style> GetSpriteStyle(uint32_t sprite) const;
  bool ChangeSpriteStyle(uint32_t sprite, const std::function<void(Style&)>& change);

  // These two copy the pixels. A frame without a size clears the sprite.
  bool moSetSpriteImage(uint32_t sprite, const FrameView& frame);
  bool moWriteSpriteImage(uint32_t sprite, const images::Bitmap& bitmap);

 private:
  bool Exists(uint32_t sprite, uint32_t frame = 0) const { return sprite < file.sprites.size() && frame < file.frames; }
  std::shared_ptr<Image> TakeSpareImage(uint32_t sprite);
  void Show(uint32_t sprite, std::shared_ptr<Image> image);

  std::mutex renderLock; // guards the list; taken before `lock`
  std::vector<Placement> placements;

  mutable std::mutex lock; // guards the sprites, who holds their images, and the rest
  ClipFile file;
  uint32_t current = 0;
  bool isStarted = false;
};

} // namespace orva::animation

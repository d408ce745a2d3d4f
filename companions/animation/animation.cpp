/*
 * Plays a loaded clip: it keeps the current frame, works out how the sprites stand in a frame, and
 * lets callers change them meanwhile. Rendering copies sprite state and image references into a
 * list under `lock`, then draws from that list without it. New pixels go into a spare image that
 * Show swaps with the visible one. Checks made before `lock` is taken read only the frame and
 * sprite counts, which stay as loading left them.
 */
#include "companions/animation/animation.h"

#include <algorithm>
#include <utility>

namespace orva::animation {

namespace {

// True when the box changes next to this frame, but each of its four numbers by less than 2. A box
// whose x goes from 100 to 110 in 10 frames moves 1 a frame and is slow; at 5 a frame it isn't,
// nor when it stands still.
bool MovesSlowly(const Track<4>& transform, uint32_t frame) {
  constexpr float SlowPixels = 2;
  const Transform here = transform.At(frame), before = transform.At(frame ? frame - 1 : 0),
                  after = transform.At(frame + 1);
  const auto isNear = [&](const Transform& other) {
    return std::ranges::equal(here, other, [](float a, float b) { return std::abs(a - b) < SlowPixels; });
  };
  return (here != before || here != after) && isNear(before) && isNear(after);
}

} // namespace

// ---- Frames

void Clip::moStartAnimationClip() {
  const std::lock_guard guard(lock);
  isStarted = true;
}

void Clip::moStopAnimationClip() {
  const std::lock_guard guard(lock);
  isStarted = false;
}

bool Clip::moSeekFrame(uint32_t frame) {
  const std::lock_guard guard(lock);
  if (frame < file.frames) current = frame;
  return frame < file.frames;
}

uint32_t Clip::moNextFrame() {
  const std::lock_guard guard(lock);
  // In a clip of 3 frames, 1 leads to 2; from 2 a started clip goes to 0, and a stopped one stays
  // at 2.
  return std::exchange(current, current + 1 < file.frames ? current + 1 : isStarted ? 0 : current);
}

bool Clip::moRenderFrame(uint32_t frame, const std::function<bool(std::span<const Placement>)>& draw) {
  const std::lock_guard rendering(renderLock);
  std::unique_lock guard(lock);
  placements.clear();
  for (const Sprite& sprite : file.sprites) {
    if (!sprite.image) continue;
    // Sprites of equal order keep the order of the file, because upper_bound inserts each after
    // its equals.
    const auto above = std::ranges::upper_bound(placements, sprite.style.zOrder, {},
                                                [](const Placement& each) { return each.style.zOrder; });
    placements.insert(above, {sprite.image, sprite.transform.At(frame), sprite.alpha.At(frame)[0], sprite.style,
                              MovesSlowly(sprite.transform, frame)});
  }
  guard.unlock();
  const bool isDrawn = draw(placements);
  guard.lock();
  // The references are dropped under `lock`, where TakeSpareImage counts them, so a count of 1
  // there means that no drawing still reads the spare.
  placements.clear();
  return isDrawn;
}

// ---- Properties

std::optional<Transform> Clip::moGetSpriteTransform(uint32_t sprite, uint32_t frame) const {
  const std::lock_guard guard(lock);
  return Exists(sprite, frame) ? std::optional(file.sprites[sprite].transform.At(frame)) : std::nullopt;
}

std::optional<float> Clip::moGetSpriteAlpha(uint32_t sprite, uint32_t frame) const {
  const std::lock_guard guard(lock);
  return Exists(sprite, frame) ? std::optional(file.sprites[sprite].alpha.At(frame)[0]) : std::nullopt;
}

bool Clip::moSetSpriteTransform(uint32_t sprite, uint32_t frame, const Transform& transform) {
  if (!Exists(sprite, frame) || !IsTransform(transform)) return false;
  const std::lock_guard guard(lock);
  file.sprites[sprite].transform.keys[frame] = transform;
  return true;
}

bool Clip::moSetSpriteAlpha(uint32_t sprite, uint32_t frame, float alpha) {
  if (!Exists(sprite, frame) || !IsAlpha(alpha)) return false;
  const std::lock_guard guard(lock);
  file.sprites[sprite].alpha.keys[frame] = {alpha};
  return true;
}

std::optional<Style> Clip::GetSpriteStyle(uint32_t sprite) const {
  const std::lock_guard guard(lock);
  return Exists(sprite) ? std::optional(file.sprites[sprite].style) : std::nullopt;
}

bool Clip::ChangeSpriteStyle(uint32_t sprite, const std::function<void(Style&)>& change) {
  if (!Exists(sprite)) return false;
  const std::lock_guard guard(lock);
  Style style = file.sprites[sprite].style;
  // `lock` is held here and isn't recursive, so `change` must not call a method of this clip that
  // takes it. Working on a copy leaves the sprite as it was if the check fails.
  change(style);
  if (IsStyle(style)) file.sprites[sprite].style = style;
  return IsStyle(style);
}

// ---- Images

bool Clip::moSetSpriteImage(uint32_t sprite, const FrameView& frame) {
  if (!Exists(sprite) || uint64_t(frame.width) * frame.height > images::MaxPixels) return false;
  std::shared_ptr<Image> image;
  if (frame.width && frame.height) {
    if (!IsPackedFormat(frame.colorSpace, frame.width, frame.height)) return false;
    image = TakeSpareImage(sprite);
    image->Assign(frame);
  }
  Show(sprite, std::move(image));
  return true;
}

bool Clip::moWriteSpriteImage(uint32_t sprite, const images::Bitmap& bitmap) {
  if (!Exists(sprite)) return false;
  const std::shared_ptr<Image> image = TakeSpareImage(sprite);
  image->Assign(bitmap);
  Show(sprite, image);
  return true;
}

// Makes a new image only while a frame is still being drawn from the spare one.
std::shared_ptr<Image> Clip::TakeSpareImage(uint32_t sprite) {
  const std::lock_guard guard(lock);
  std::shared_ptr<Image>& spare = file.sprites[sprite].spareImage;
  // A sprite without a spare has a count of 0 and gets a new image too. Taking the spare out makes
  // the caller its sole owner, who can then write pixels without the lock.
  return spare.use_count() == 1 ? std::exchange(spare, nullptr) : std::make_shared<Image>();
}

void Clip::Show(uint32_t sprite, std::shared_ptr<Image> image) {
  const std::lock_guard guard(lock);
  // If A is shown and B arrives, A becomes the spare that the next call fills. A null image clears
  // the sprite.
  file.sprites[sprite].spareImage = std::exchange(file.sprites[sprite].image, std::move(image));
}

} // namespace orva::animation

#include "companions/animation/animation.h"

#include <cstring>
#include <utility>

namespace orva::animation {

Result Clip::moLoadFromFile(const std::string& path) {
  const Result result = ReadClipFile(path, &file);
  if (result == Done) stage.Resize(file.width, file.height);
  return result;
}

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
  return std::exchange(current, current + 1 < file.frames ? current + 1 : isStarted ? 0 : current);
}

bool Clip::moRenderFrame(uint32_t frame, const FrameView& target) {
  const std::lock_guard rendering(renderLock);
  std::unique_lock guard(lock);
  placements.clear();
  for (const Sprite& sprite : file.sprites)
    if (sprite.image)
      placements.push_back({sprite.image, sprite.transform.At(frame), sprite.alpha.At(frame)[0], sprite.style});
  guard.unlock();

  std::ranges::stable_sort(placements, {}, [](const Placement& each) { return each.style.zOrder; });
  const size_t rowBytes = size_t(stage.width) * 4;
  const uint32_t background = file.background | 0xFF000000;
  for (size_t i = 0; i < rowBytes; i += 4) std::memcpy(&stage.bytes[i], &background, 4);
  for (size_t y = 1; y < stage.height; ++y) std::memcpy(&stage.bytes[y * rowBytes], stage.bytes.data(), rowBytes);
  const bool isDrawn =
      std::ranges::all_of(placements, [&](const Placement& each) { return Draw(each, stage, scratch); });

  guard.lock();
  placements.clear();
  guard.unlock();
  return isDrawn && converter.Convert(stage.View(), target);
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
  change(style);
  if (IsStyle(style)) file.sprites[sprite].style = style;
  return IsStyle(style);
}

// ---- Images

bool Clip::moSetSpriteImage(uint32_t sprite, const FrameView& frame) {
  if (!Exists(sprite) || uint64_t(frame.width) * frame.height > images::MaxPixels) return false;
  std::shared_ptr<Image> image;
  if (frame.width && frame.height) {
    image = TakeSpareImage(sprite);
    image->Resize(frame.width, frame.height);
    image->hasAlpha = false;
    thread_local FrameConverter toBgra; // several devices may feed one clip at once
    if (!toBgra.Convert(frame, image->View())) return false;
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

// A new one only while a frame is still being drawn from the spare.
std::shared_ptr<Image> Clip::TakeSpareImage(uint32_t sprite) {
  const std::lock_guard guard(lock);
  std::shared_ptr<Image>& spare = file.sprites[sprite].spareImage;
  return spare.use_count() == 1 ? std::exchange(spare, nullptr) : std::make_shared<Image>();
}

void Clip::Show(uint32_t sprite, std::shared_ptr<Image> image) {
  const std::lock_guard guard(lock);
  file.sprites[sprite].spareImage = std::exchange(file.sprites[sprite].image, std::move(image));
}

} // namespace orva::animation

/*
 * Loads an animation clip, steps or seeks through its frames, and hands out the memory of the
 * stage they are drawn on. A sprite's picture comes from an image file, a caller's buffer, or an
 * attached device whose thread delivers frames through the private overload; all three paths end
 * in the clip. Create has to succeed first, because it makes the stage and one source slot per
 * sprite. Attaching and detaching devices goes through those slots under `lock`.
 */
#include "files/animation/animation_factory.h"

#include "core/api/export.h"
#include "core/overlay/image_failure.h"

namespace orva {
namespace {

Status NoSuchSprite(uint32_t sprite) { return Fail(status::NotUsable, "the clip has no sprite %u", sprite); }

} // namespace

Status CAVAnimationFactory::Create(const char* fileName) {
  if (const animation::Result failure = clip.moLoadFromFile(fileName)) {
    WriteLog("CAVAnimationFactory::Create( %s (%08X) ) FAIL!!", fileName, failure);
    WriteLog("CAVAnimationFactory::Destroy()");
    return Fail(failure == animation::BadArgument ? status::InvalidArgument : status::ClipRejected,
                "the clip \"%s\" can't be loaded: %s", fileName, WhyUnreadable(TextOrEmpty(fileName)));
  }
  const FrameFormat format = clip.StageFormat();
  stage.emplace(format, clip.Background());
  // Each slot starts out null, which means that no device feeds the sprite.
  sources.resize(clip.moGetSpriteCount());
  return Logged(status::Success, "CAVAnimationFactory::Create( %s, %08X, %d, %d, %08X, %d, %d ) SUCCESS!!", fileName,
                Handle(), clip.moGetTotalFrames(), clip.moGetSpriteCount(), format.colorSpace, format.width,
                format.height);
}

void CAVAnimationFactory::Destroy() {
  const std::lock_guard guard(lock);
  // Each device is told to forget this clip before its pointer is dropped, as it would otherwise
  // go on calling a clip that is going away. A second call, such as the destructor's, finds no
  // slots and does nothing.
  for (uint32_t sprite = 0; sprite < sources.size(); ++sprite)
    if (sources[sprite]) sources[sprite]->RemoveSpriteInfo(this, sprite);
  sources.clear();
}

Status CAVAnimationFactory::Step(bool renders, uint32_t* frame, uint8_t** pixels, uint32_t* length) {
  const uint32_t current = clip.moNextFrame();
  // Without `renders` the clip still advances, and the caller gets the pixels of the last drawing.
  // If drawing fails, no output is written.
  if (renders && !clip.moRenderFrame(current, [this](auto placements) { return stage->Draw(placements); }))
    return Fail(status::Failed, "frame %u of the clip could not be drawn", current);
  // Seek passes a null `frame`, so the number goes through Put; `pixels` and `length` are written
  // directly and must not be null.
  Put(frame, current);
  *pixels = stage->Pixels().data();
  *length = uint32_t(stage->Pixels().size());
  return status::Success;
}

Status CAVAnimationFactory::Seek(uint32_t frame, bool renders, uint8_t** pixels, uint32_t* length) {
  if (!clip.moSeekFrame(frame)) return Fail(status::Failed, "the clip has no frame %u", frame);
  return Step(renders, nullptr, pixels, length);
}

Status CAVAnimationFactory::SetSpritePicture(const char* fileName, uint32_t sprite) {
  if (!*fileName) return Fail(status::InvalidArgument, "the file name is empty");
  if (!IsBelow("sprite", sprite, clip.moGetSpriteCount())) return status::InvalidArgument;
  images::Bitmap bitmap;
  if (!images::IsStillName(fileName)) return FailOnImageType(status::NotSupported, fileName);
  if (const auto result = images::Load(fileName, &bitmap); result != images::Result::Loaded)
    return FailToLoad(status::NotSupported, fileName, result);
  return SuccessIf(clip.moWriteSpriteImage(sprite, bitmap), "sprite %u can't take the image %s", sprite, fileName);
}

Status CAVAnimationFactory::SetSpriteBuffer(uint32_t sprite, const FedFrame& fed) {
  constexpr uint32_t yuv[] = {color::Yuy2, color::Yv12, color::Yv24};
  if (sprite >= clip.moGetSpriteCount()) return NoSuchSprite(sprite);
  if (!IsPackedRgb(fed.colorSpace) && !std::ranges::count(yuv, fed.colorSpace))
    return Fail(status::NotSupported, "a sprite is packed RGB, YUY2, YV12 or YV24, not color space %08X",
                fed.colorSpace);
  CheckedFrame source;
  // No data with a size of 0 x 0 skips the frame check and leaves `source` empty, which takes the
  // sprite's image away.
  const bool clears = !fed.data && !fed.width && !fed.height;
  if (fed.width < 0 || fed.height < 0)
    return Fail(status::InvalidArgument, "the size %d x %d is negative", fed.width, fed.height);
  if (!clears && !CheckFedFrame(fed, &source)) return status::InvalidArgument;
  if (clip.moSetSpriteImage(sprite, source.planes)) return status::Success;
  return Fail(status::InvalidArgument, "%d x %d are too many pixels for a sprite", fed.width, fed.height);
}

// The device's thread calls this. A crop that leaves the frame, as after a change of the signal, shows nothing.
void CAVAnimationFactory::SetSpriteBuffer(const AV_SPRITE_INFO& entry, const SourceFrame& frame) try {
  const auto [x, y, width, height] = entry.spriteSettings;
  FrameView view = PackedFrame{frame.colorSpace, frame.width, frame.height, frame.data}.Planes();
  // An empty crop means the whole frame. In a frame 640 pixels wide, a crop at x = 600 with a
  // width of 100 would end at 700, so the sprite gets an empty view.
  if (const Rect crop = {x, y, width, height}; !crop.IsEmpty())
    view =
        LiesWithin(crop, frame.width, frame.height) ? PartOf(view, OnChromaGrid(frame.colorSpace, crop)) : FrameView();
  clip.moSetSpriteImage(entry.spriteIndex, view);
} catch (const std::bad_alloc&) { // The sprite keeps its last frame.
}

Status CAVAnimationFactory::SetSpriteSource(void* device, std::shared_ptr<SourceAttachments> source,
                                            AV_SPRITE_INFO entry) {
  const uint32_t sprite = entry.spriteIndex;
  const std::lock_guard guard(lock);
  // After Destroy there are no slots, so every sprite is refused here and no device can be
  // attached again.
  if (sprite >= sources.size()) return NoSuchSprite(sprite);
  WriteLog("CAVAnimationFactory::SetSpriteSource( %08X, %d, %08X, %08X, %d )", Handle(), sprite, device, entry.stage,
           entry.writeFlag);
  if (sources[sprite]) {
    sources[sprite]->RemoveSpriteInfo(this, sprite);
    // When another device takes over, the old picture stays until that device delivers its first
    // frame.
    if (!source) ClearSprite(sprite);
  }
  // The device gets its own entry with this pointer in it, so it must be set before AddSpriteInfo.
  entry.clip = this;
  sources[sprite] = source;
  if (source) source->AddSpriteInfo(entry);
  return status::Success;
}

} // namespace orva

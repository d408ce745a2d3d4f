#include "files/animation/animation_factory.h"

#include "core/api/export.h"

namespace orva {
namespace {

Status NoSuchSprite(uint32_t sprite) {
  return Logged(status::NotUsable, "CAVAnimationFactory( %d ) FAIL!! NO SUCH SPRITE", sprite);
}

} // namespace

Status CAVAnimationFactory::Create(const char* fileName) {
  if (const animation::Result failure = clip.moLoadFromFile(fileName)) {
    WriteLog("CAVAnimationFactory::Create( %s (%08X) ) FAIL!!", fileName, failure);
    WriteLog("CAVAnimationFactory::Destroy()");
    return failure == animation::BadArgument ? status::InvalidArgument : status::ClipRejected;
  }
  const FrameFormat format = clip.StageFormat();
  stage.emplace(format, clip.Background());
  sources.resize(clip.moGetSpriteCount());
  return Logged(status::Success, "CAVAnimationFactory::Create( %s, %08X, %d, %d, %08X, %d, %d ) SUCCESS!!", fileName,
                Handle(), clip.moGetTotalFrames(), clip.moGetSpriteCount(), format.colorSpace, format.width,
                format.height);
}

void CAVAnimationFactory::Destroy() {
  const std::lock_guard guard(lock);
  for (uint32_t sprite = 0; sprite < sources.size(); ++sprite)
    if (sources[sprite]) sources[sprite]->RemoveSpriteInfo(this, sprite);
  sources.clear();
}

Status CAVAnimationFactory::Step(bool renders, uint32_t* frame, uint8_t** pixels, uint32_t* length) {
  const uint32_t current = clip.moNextFrame();
  if (renders && !clip.moRenderFrame(current, [this](auto placements) { return stage->Draw(placements); }))
    return Logged(status::Failed, "CAVAnimationFactory::Step( %d ) FAIL!!", current);
  Put(frame, current);
  *pixels = stage->Pixels().data();
  *length = uint32_t(stage->Pixels().size());
  return status::Success;
}

Status CAVAnimationFactory::Seek(uint32_t frame, bool renders, uint8_t** pixels, uint32_t* length) {
  if (!clip.moSeekFrame(frame))
    return Logged(status::Failed, "CAVAnimationFactory::Seek( %d ) FAIL!! NO SUCH FRAME", frame);
  return Step(renders, nullptr, pixels, length);
}

Status CAVAnimationFactory::SetSpritePicture(const char* fileName, uint32_t sprite) {
  if (!*fileName || sprite >= clip.moGetSpriteCount())
    return Logged(status::InvalidArgument, "CAVAnimationFactory::SetSpritePicture( %d ) FAIL!! NO NAME OR SPRITE",
                  sprite);
  const std::optional<images::Format> format = images::FormatOfName(fileName);
  images::Bitmap bitmap;
  if (!format || images::Load(fileName, *format, &bitmap) != images::Result::Loaded)
    return Logged(status::NotSupported, "CAVAnimationFactory::SetSpritePicture( %s ) FAIL!!", fileName);
  return SuccessIf(clip.moWriteSpriteImage(sprite, bitmap));
}

Status CAVAnimationFactory::SetSpriteBuffer(uint32_t sprite, const FedFrame& fed) {
  constexpr uint32_t yuv[] = {color::Yuy2, color::Yv12, color::Yv24};
  if (sprite >= clip.moGetSpriteCount()) return NoSuchSprite(sprite);
  if (!IsPackedRgb(fed.colorSpace) && !std::ranges::count(yuv, fed.colorSpace))
    return Logged(status::NotSupported, "CAVAnimationFactory::SetSpriteBuffer() FAIL!! COLOR SPACE %08X",
                  fed.colorSpace);
  CheckedFrame source;
  const bool clears = !fed.data && !fed.width && !fed.height;
  if (!clears && (fed.width < 0 || fed.height < 0 || !CheckFedFrame(fed, &source)))
    return Logged(status::InvalidArgument,
                  "CAVAnimationFactory::SetSpriteBuffer() FAIL!! THE FRAME DOES NOT FIT ITS BUFFER");
  return SuccessIf(clip.moSetSpriteImage(sprite, source.planes));
}

// On the device's thread. A crop that leaves the frame, as after a change of the signal, shows nothing.
void CAVAnimationFactory::SetSpriteBuffer(const AV_SPRITE_INFO& entry, const SourceFrame& frame) try {
  const auto [x, y, width, height] = entry.spriteSettings;
  FrameView view = PackedFrame{frame.colorSpace, frame.width, frame.height, frame.data}.Planes();
  if (const Rect crop = {x, y, width, height}; !crop.IsEmpty())
    view =
        LiesWithin(crop, frame.width, frame.height) ? PartOf(view, OnChromaGrid(frame.colorSpace, crop)) : FrameView();
  clip.moSetSpriteImage(entry.spriteIndex, view);
} catch (const std::bad_alloc&) { // the sprite keeps its last frame
}

Status CAVAnimationFactory::SetSpriteSource(void* device, std::shared_ptr<SourceAttachments> source,
                                            AV_SPRITE_INFO entry) {
  const uint32_t sprite = entry.spriteIndex;
  const std::lock_guard guard(lock);
  if (sprite >= sources.size()) return NoSuchSprite(sprite);
  WriteLog("CAVAnimationFactory::SetSpriteSource( %08X, %d, %08X, %08X, %d )", Handle(), sprite, device, entry.stage,
           entry.writeFlag);
  if (sources[sprite]) {
    sources[sprite]->RemoveSpriteInfo(this, sprite);
    if (!source) ClearSprite(sprite);
  }
  entry.clip = this;
  sources[sprite] = source;
  if (source) source->AddSpriteInfo(entry);
  return status::Success;
}

} // namespace orva

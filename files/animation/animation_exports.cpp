// These exports create, draw and change animation clips.
#include "core/api/export.h"
#include "files/animation/animation_factory.h"
#include "include/orva/animation.h"

using namespace orva;
using animation::Style;
using animation::Transform;

namespace {

// The exports on an existing clip find it through this, except for the destroying one. Export
// takes the result together with a function to run on the clip.
Locator<CAVAnimationFactory> ClipOf(void* handle) { return Locate<CAVAnimationFactory>(handle); }

// Turns the clip's yes or no into a status. The message names the sprite, but the frame or the
// value may be at fault as well, as the clip doesn't tell which.
Status InRange(bool isDone, uint32_t sprite) {
  return SuccessIf(isDone, "sprite %u, the frame or a value is out of range", sprite);
}

// Shared by the getters of style values. The function `read` copies what it wants out of the style
// and runs only if there is one, so the caller's variables stay as they were when the sprite is
// out of range.
Status GetStyle(void* clip, uint32_t sprite, auto read) {
  return Export(ClipOf(clip), [&](CAVAnimationFactory& own) {
    const std::optional<Style> style = own.clip.GetSpriteStyle(sprite);
    if (style) read(*style);
    return InRange(style.has_value(), sprite);
  });
}

// Hands the clip the edit itself instead of a finished style, so each setter names just the
// members it changes and needs no read beforehand.
Status SetStyle(void* clip, uint32_t sprite, auto change) {
  return Export(ClipOf(clip),
                [&](CAVAnimationFactory& own) { return InRange(own.clip.ChangeSpriteStyle(sprite, change), sprite); });
}

// Both source exports end here. A null device is allowed and goes on with a null source, whereas a
// handle that isn't null must belong to a known device.
Status SetSource(const char* name, void* clip, void* device, const AV_SPRITE_INFO& entry) {
  constexpr uint32_t LastStage = 2;
  // The name is that of the calling export, so the log shows the public function and not this
  // helper.
  ClipOf(clip).Log(name, "%08X, %d", device, entry.writeFlag);
  return Export(ClipOf(clip), [&](CAVAnimationFactory& own) {
    // The shared pointer keeps the device's attachments alive for the length of the call.
    const std::shared_ptr<SourceAttachments> source = device ? findDeviceAttachments(device) : nullptr;
    if (device && !source) return Fail(status::InvalidArgument, "%08X is not the handle of a device", device);
    // Stages 0, 1 and 2 are accepted. Without a device the stage isn't checked.
    if (device && !IsInRange("stage", entry.stage, 0, LastStage)) return status::InvalidArgument;
    return own.SetSpriteSource(device, source, entry);
  });
}

} // namespace

// All seven pointers are required. The results are written only after the clip was created, and
// the handle is added last, so a failure in Create leaves them untouched and no handle behind.
uint32_t ORVA_CREATE_ANIMATION_CLIP(const char* fileName, void** clip, uint32_t* frames, uint32_t* sprites,
                                    uint32_t* colorSpace, uint32_t* width, uint32_t* height) {
  if (!AreSet(fileName, clip, frames, sprites, colorSpace, width, height)) return status::InvalidArgument;
  // There is no clip to locate yet, so this form of Export gets the function alone.
  return Export([&] {
    const auto created = std::make_shared<CAVAnimationFactory>();
    // A status other than zero is a failure. Returning here drops the only shared pointer, and the
    // unfinished clip goes with it.
    if (const Status failure = created->Create(fileName)) return failure;
    const FrameFormat stage = created->clip.StageFormat();
    *frames = created->clip.moGetTotalFrames();
    *sprites = created->clip.moGetSpriteCount();
    *colorSpace = stage.colorSpace;
    *width = stage.width;
    *height = stage.height;
    *clip = Handles<CAVAnimationFactory>().Add(created);
    return Logged(status::Success, "ORVA_CREATE_ANIMATION_CLIP( %s, %08X, %d, %d, %08X, %d, %d )", fileName, *clip,
                  *frames, *sprites, *colorSpace, *width, *height);
  });
}

uint32_t ORVA_DESTROY_ANIMATION_CLIP(void* clip) {
  // Here the handle is withdrawn and not merely looked up as in the other exports, and Destroy
  // runs on the clip that it stood for.
  return LoggedExport(__func__, Withdraw<CAVAnimationFactory>(clip), &CAVAnimationFactory::Destroy);
}

uint32_t ORVA_START_ANIMATION_CLIP(void* clip) {
  // The function returns no status, so none of its own is reported; the same holds for stopping.
  return LoggedExport(__func__, ClipOf(clip), [&](CAVAnimationFactory& own) {
    own.clip.moStartAnimationClip();
    WriteLog("CAVAnimationFactory::Start( %08X )", clip);
  });
}

uint32_t ORVA_STOP_ANIMATION_CLIP(void* clip) {
  return LoggedExport(__func__, ClipOf(clip), [&](CAVAnimationFactory& own) {
    own.clip.moStopAnimationClip();
    WriteLog("CAVAnimationFactory::Stop( %08X )", clip);
  });
}

// Here `frame` is a result: the clip moves on by itself and tells where it is. Any value of
// `renders` but 0 counts as yes.
uint32_t ORVA_STEP_ANIMATION_CLIP(void* clip, uint32_t* frame, uint8_t** pixels, uint32_t* length, uint32_t renders) {
  if (!AreSet(frame, pixels, length)) return status::InvalidArgument;
  return Export(ClipOf(clip), [&](CAVAnimationFactory& own) { return own.Step(renders != 0, frame, pixels, length); });
}

// The counterpart of stepping: the caller picks the frame, so only the pixels and their length
// come back.
uint32_t ORVA_SEEK_ANIMATION_CLIP(void* clip, uint32_t frame, uint8_t** pixels, uint32_t* length, uint32_t renders) {
  if (!AreSet(pixels, length)) return status::InvalidArgument;
  return Export(ClipOf(clip), [&](CAVAnimationFactory& own) { return own.Seek(frame, renders != 0, pixels, length); });
}

uint32_t ORVA_GET_ANIMATION_CLIP_SPRITE_TRANSFORM_PROPERTY(void* clip, uint32_t sprite, uint32_t frame, int32_t* x,
                                                           int32_t* y, int32_t* width, int32_t* height) {
  if (!AreSet(x, y, width, height)) return status::InvalidArgument;
  return Export(ClipOf(clip), [&](CAVAnimationFactory& own) {
    const std::optional<Transform> box = own.clip.moGetSpriteTransform(sprite, frame);
    // The order has to match the elements of Transform, which the setter fills in the same order.
    int32_t* const results[] = {x, y, width, height};
    // The test of `box` comes before its size is read, so an empty result skips the loop. Values
    // are rounded to the nearest whole number, halves away from zero: 10.5 gives 11 and -2.5 gives
    // -3.
    for (size_t i = 0; box && i < box->size(); ++i) *results[i] = int32_t(std::lround((*box)[i]));
    return InRange(box.has_value(), sprite);
  });
}

uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_TRANSFORM_PROPERTY(void* clip, uint32_t sprite, uint32_t frame, int32_t x,
                                                           int32_t y, int32_t width, int32_t height) {
  return Export(ClipOf(clip), [&](CAVAnimationFactory& own) {
    // The casts are needed, as braces don't accept a narrowing conversion. A float holds whole
    // numbers exactly up to 16777216, far beyond usual coordinates.
    return InRange(own.clip.moSetSpriteTransform(sprite, frame, {float(x), float(y), float(width), float(height)}),
                   sprite);
  });
}

uint32_t ORVA_GET_ANIMATION_CLIP_SPRITE_ALPHA_PROPERTY(void* clip, uint32_t sprite, uint32_t frame, double* alpha) {
  if (!AreSet(alpha)) return status::InvalidArgument;
  return Export(ClipOf(clip), [&](CAVAnimationFactory& own) {
    const std::optional<float> value = own.clip.moGetSpriteAlpha(sprite, frame);
    // The clip keeps a float, so an alpha that was set as 0.1 is read back as about 0.1000000015.
    if (value) *alpha = *value;
    return InRange(value.has_value(), sprite);
  });
}

uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_ALPHA_PROPERTY(void* clip, uint32_t sprite, uint32_t frame, double alpha) {
  return Export(ClipOf(clip), [&](CAVAnimationFactory& own) {
    // The clip itself decides whether the value, the frame and the sprite are acceptable; nothing
    // is clamped here.
    return InRange(own.clip.moSetSpriteAlpha(sprite, frame, float(alpha)), sprite);
  });
}

uint32_t ORVA_GET_ANIMATION_CLIP_SPRITE_ZORDER_PROPERTY(void* clip, uint32_t sprite, uint32_t* zOrder) {
  if (!AreSet(zOrder)) return status::InvalidArgument;
  return GetStyle(clip, sprite, [&](const Style& style) { *zOrder = style.zOrder; });
}

// The number is stored as given, unlike the scale style, which has an upper limit.
uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_ZORDER_PROPERTY(void* clip, uint32_t sprite, uint32_t zOrder) {
  return SetStyle(clip, sprite, [&](Style& style) { style.zOrder = zOrder; });
}

uint32_t ORVA_GET_ANIMATION_CLIP_SPRITE_SCALE_PROPERTY(void* clip, uint32_t sprite, uint32_t* scaleStyle) {
  if (!AreSet(scaleStyle)) return status::InvalidArgument;
  return GetStyle(clip, sprite, [&](const Style& style) { *scaleStyle = style.scaleStyle; });
}

uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_SCALE_PROPERTY(void* clip, uint32_t sprite, uint32_t scaleStyle) {
  // A style beyond the last known one becomes ORVA_SCALE_FILL without an error, so the getter may
  // return another value than was set.
  return SetStyle(clip, sprite,
                  [&](Style& style) { style.scaleStyle = std::min<uint32_t>(scaleStyle, ORVA_SCALE_FILL); });
}

uint32_t ORVA_GET_ANIMATION_CLIP_SPRITE_BLINDS_PROPERTY(void* clip, uint32_t sprite, uint32_t* type, uint32_t* slices,
                                                        uint32_t* direction) {
  if (!AreSet(type, slices, direction)) return status::InvalidArgument;
  return GetStyle(clip, sprite, [&](const Style& style) {
    *type = style.blindsType;
    *slices = style.blindsSlices;
    *direction = style.blindsDirection;
  });
}

uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_BLINDS_PROPERTY(void* clip, uint32_t sprite, uint32_t type, uint32_t slices,
                                                        uint32_t direction) {
  return SetStyle(clip, sprite, [&](Style& style) {
    // Only the type is limited, to the last known one. The slices and the direction are passed on
    // unchanged.
    style.blindsType = std::min<uint32_t>(type, ORVA_BLINDS_VERTICAL);
    style.blindsSlices = slices;
    style.blindsDirection = direction;
  });
}

uint32_t ORVA_GET_ANIMATION_CLIP_SPRITE_MIRROR_PROPERTY(void* clip, uint32_t sprite, uint32_t* axis) {
  if (!AreSet(axis)) return status::InvalidArgument;
  // The status is held back while the axis is logged, since the axis is known only after this
  // read.
  const Status result = GetStyle(clip, sprite, [&](const Style& style) { *axis = style.mirrorAxis; });
  ClipOf(clip).Log(__func__, "%d, %d", sprite, *axis);
  return result;
}

uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_MIRROR_PROPERTY(void* clip, uint32_t sprite, uint32_t axis) {
  // This logs the axis as the caller gave it, before it is limited below.
  ClipOf(clip).Log(__func__, "%d, %d", sprite, axis);
  return SetStyle(clip, sprite,
                  [&](Style& style) { style.mirrorAxis = std::min<uint32_t>(axis, ORVA_SPRITE_MIRROR_BOTH); });
}

uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_PICTURE(void* clip, uint32_t sprite, const char* fileName) {
  // A missing name is refused before the clip is looked up.
  if (!AreSet(fileName)) return status::InvalidArgument;
  return Export(ClipOf(clip), [&](CAVAnimationFactory& own) { return own.SetSpritePicture(fileName, sprite); });
}

uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_BUFFER(void* clip, uint32_t sprite, uint32_t colorSpace, uint32_t width,
                                               uint32_t height, const uint8_t* buffer, uint32_t length,
                                               uint32_t writeFlag) {
  // The plain form is the extended one with a crop of four zeros, so both take the same path.
  return ORVA_SET_ANIMATION_CLIP_SPRITE_BUFFER_EX(clip, sprite, colorSpace, width, height, buffer, length, 0, 0, 0, 0,
                                                  writeFlag);
}

uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_BUFFER_EX(void* clip, uint32_t sprite, uint32_t colorSpace, uint32_t width,
                                                  uint32_t height, const uint8_t* buffer, uint32_t length,
                                                  uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
                                                  uint32_t cropHeight, uint32_t /*reserved*/) {
  // The frame's description is gathered in one object, with the pointer to the caller's pixels.
  // The casts are needed because braces refuse to narrow an unsigned size to a signed one.
  const FedFrame fed = {colorSpace, int32_t(width), int32_t(height),
                        buffer,     length,         {cropX, cropY, cropWidth, cropHeight}};
  return Export(ClipOf(clip), [&](CAVAnimationFactory& own) { return own.SetSpriteBuffer(sprite, fed); });
}

uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_SOURCE(void* clip, uint32_t sprite, void* device, uint32_t stage,
                                               uint32_t writeFlag) {
  // The empty braces make a crop of zeros, the same as calling the extended form with four zeros.
  return SetSource(__func__, clip, device, {nullptr, sprite, {}, stage, writeFlag});
}

uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_SOURCE_EX(void* clip, uint32_t sprite, void* device, uint32_t cropX,
                                                  uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                                  uint32_t stage, uint32_t writeFlag) {
  // The members are filled by position: a change to AV_SPRITE_INFO has to be followed here and in
  // the plain form above.
  return SetSource(__func__, clip, device, {nullptr, sprite, {cropX, cropY, cropWidth, cropHeight}, stage, writeFlag});
}

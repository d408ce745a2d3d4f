/*
 * Host requests become layers in the object table, and BlendFrame draws the active objects of a
 * stage into a frame. The setters check their arguments, hide an object that would show nothing,
 * and otherwise pass a layer to the table under the slot's fillMutex. The slot's text remembers
 * the design behind a shown text, so that SetText can skip rendering an unchanged one and
 * MoveObject can render it anew; pictures and buffers reset it.
 */
#include "core/overlay/alpha_blender.h"

#include "core/api/status.h"
#include "core/overlay/image_failure.h"
#include "core/overlay/image_object.h"
#include "core/overlay/object.h"
#include "engine/api/color_space.h"
#include "platform/program.h"

#include <algorithm>
#include <new>

namespace orva {

using namespace overlay;

namespace {

bool LiesIn(const uint8_t* data, const WorkBuffer& work) {
  // One unsigned comparison tests both ends. With a buffer of 100 bytes at 1000, address 1050
  // gives 50 and lies inside, while 990 wraps round to a huge number and lies outside. An empty
  // buffer contains nothing.
  return uintptr_t(data) - uintptr_t(work.data.get()) < work.size;
}

// The result is empty for the few odd sizes that have no tightly packed form.
std::optional<FramePlanes> CopyToWorkBuffer(const SourceFrame& frame, const FramePlanes& planes, WorkBuffer& work) {
  const size_t bytes = FrameBytes(frame.colorSpace, frame.width, frame.height);
  // Reserve may free the old buffer, so the source frame must not lie in it. BlendFrame makes sure
  // of that with LiesIn.
  const auto copy = LocatePlanes({frame.colorSpace, frame.width, frame.height, work.Reserve(bytes), uint32_t(bytes)});
  for (size_t i = 0; copy && i < planes.layout->planeCount; ++i) CopyPlane(planes.planes[i], copy->planes[i]);
  return copy;
}

std::string Utf8OrEmpty(const char16_t* text) { return text ? platform::Utf8(text) : ""; }

} // namespace

CAVAlphaBlender::CAVAlphaBlender() : objects(std::make_unique<ObjectTable>()) {}
CAVAlphaBlender::~CAVAlphaBlender() = default;

bool CAVAlphaBlender::HasActiveObjects(uint32_t stage) const {
  return stage < OverlayStages && objects->HasActive(stage);
}

CAVAlphaBlender::Blended CAVAlphaBlender::BlendFrame(const SourceFrame& frame, WorkBuffer* work, bool mayMove,
                                                     uint32_t stage, double time) {
  Blended result = Blended::Untouched;
  // Without a work buffer a frame that must not be written has nowhere to go, so it stays as it
  // is.
  if (!HasActiveObjects(stage) || (mayMove && !work)) return result;
  std::optional<FramePlanes> planes = LocatePlanes(frame);
  // A frame that an earlier call has moved into the work buffer is drawn on directly, and the
  // result is then InPlace.
  const bool mustMove = mayMove && !LiesIn(frame.data, *work);
  try {
    objects->ForEachActive(stage, [&](Object& object) {
      // Advance comes before the copy, so a frame is copied only once an object really has
      // something to draw.
      if (!planes || !object.Advance(frame, *planes->layout, time)) return;
      // Only the first object that draws finds Untouched here, so later ones draw onto the same
      // copy. If the copy has no planes, the result stays Untouched and the remaining objects are
      // skipped.
      if (mustMove && result == Blended::Untouched) planes = CopyToWorkBuffer(frame, *planes, *work);
      if (!planes) return;
      // This is set before Draw, so that the caller learns of the work buffer even if drawing runs
      // out of memory.
      result = mustMove ? Blended::InWorkBuffer : Blended::InPlace;
      object.Draw(*planes);
    });
  } catch (const std::bad_alloc&) {
    // The frame goes on without the rest of its overlays.
  }
  return result;
}

Status CAVAlphaBlender::MoveObject(uint32_t object, int32_t x, int32_t y, OverlayShowing showing) {
  if (!IsBelow("stage", showing.stage, OverlayStages)) return status::InvalidArgument;
  // Where Move alone does not do it, the layer is made again from the remembered text and handed
  // to Return. An object without text hands over a default layer.
  if (objects->Move(object, x, y, showing)) return status::Success;
  AV_OSD_OBJECT_INFO& slot = objects->SlotOf(object);
  const std::lock_guard lock(slot.fillMutex);
  Layer layer;
  if (slot.text) (void)RenderText(*slot.text, &layer); // It has been drawn before.
  objects->Return(object, layer);
  return status::Success;
}

Status CAVAlphaBlender::GetTextBoundary(const OverlayText& text, uint32_t* width, uint32_t* height) const {
  if (!IsValidStyle(text)) return status::InvalidArgument;
  if (const Status result = CheckFonts(); result != status::Success) return result;
  const platform::TextSize size = platform::MeasureText(LineOf(text, pixelAspect));
  if (width) *width = size.width;
  if (height) *height = size.height;
  return status::Success;
}

Status CAVAlphaBlender::GetTextBoundaryW(const OverlayTextW& text, uint32_t* width, uint32_t* height) const {
  // The strings must outlive the call below, which gets only pointers into them.
  const std::string letters = Utf8OrEmpty(text.text), fontName = Utf8OrEmpty(text.fontName);
  return GetTextBoundary({letters.c_str(), fontName.c_str(), text.fontStyle, text.fontSize}, width, height);
}

Status CAVAlphaBlender::SetText(uint32_t object, const SignedRect& area, const OverlayText& text,
                                const OverlayTextLook& look, OverlayShowing showing) {
  if (!IsBelow("stage", showing.stage, OverlayStages) || !IsValidStyle(text) || !IsValidLook(look))
    return status::InvalidArgument;
  // This comes after the checks, so a bad style or look is an error even with an empty text.
  if (!text.text || !*text.text || !look.transparency) return Hide(object);
  TextDesign design = DesignText(area, text, look, pixelAspect);
  AV_OSD_OBJECT_INFO& slot = objects->SlotOf(object);
  // The lock is held from the comparison to the storing of the design, so that two threads setting
  // one object cannot leave a design that differs from the layer shown.
  const std::lock_guard lock(slot.fillMutex);
  // Hosts set a clock or a caption again for every frame, whether or not it has changed.
  if (slot.text == design && objects->ShowAgain(object, area.x, area.y, showing)) return status::Success;
  Layer layer;
  // On failure the object keeps both its old layer and its old design.
  if (const Status result = RenderText(design, &layer); result != status::Success) return result;
  if (layer.frames.empty()) return Hide(object);
  objects->Show(object, layer, area.x, area.y, showing);
  slot.text = std::move(design);
  return status::Success;
}

Status CAVAlphaBlender::SetTextW(uint32_t object, const SignedRect& area, const OverlayTextW& text,
                                 const OverlayTextLook& look, OverlayShowing showing) {
  const std::string letters = Utf8OrEmpty(text.text), fontName = Utf8OrEmpty(text.fontName);
  return SetText(object, area, {letters.c_str(), fontName.c_str(), text.fontStyle, text.fontSize}, look, showing);
}

Status CAVAlphaBlender::SetPicture(uint32_t object, const SignedRect& area, const char* fileName, uint32_t transparency,
                                   OverlayShowing showing) {
  if (!IsBelow("stage", showing.stage, OverlayStages)) return status::InvalidArgument;
  if (!fileName || !*fileName) return Hide(object);
  // The type is checked before the transparency, so an unknown type fails even where the picture
  // would be invisible.
  if (!IsKnownImageFile(fileName)) return FailOnImageType(status::NotSupported, fileName);
  if (!transparency) return Hide(object);
  // A side of zero or less counts as 1 here: 0 x 50 is checked as 1 x 50.
  if (!FitsInObject(std::max(area.width, 1), std::max(area.height, 1)))
    return Fail(status::InvalidArgument, "%d x %d is too large for an overlay", area.width, area.height);

  // Loading happens before the slot is locked, so a slow disk does not hold up other calls for
  // this object.
  LoadedImages loaded = LoadImages({fileName, area.width, area.height, AsAlpha(transparency), pixelAspect});
  if (loaded.effect == LoadedImages::Hide) (void)Hide(object);
  // An effect that is neither Show nor Hide leaves the object as it was and only reports the
  // status.
  if (loaded.effect != LoadedImages::Show) return loaded.status;
  AV_OSD_OBJECT_INFO& slot = objects->SlotOf(object);
  const std::lock_guard lock(slot.fillMutex);
  objects->Show(object, loaded.layer, area.x, area.y, showing);
  slot.text.reset();
  return loaded.status;
}

Status CAVAlphaBlender::SetBuffer(uint32_t object, const OverlayBuffer& buffer, OverlayShowing showing) {
  if (!IsBelow("stage", showing.stage, OverlayStages)) return status::InvalidArgument;
  if (const Status result = CheckBuffer(buffer); result != status::Success) return result;
  if (ShowsNothing(buffer)) return Hide(object);
  AV_OSD_OBJECT_INFO& slot = objects->SlotOf(object);
  const std::lock_guard lock(slot.fillMutex);
  // The painter is made for the first buffer and then stays with the slot.
  if (!slot.bufferPainter) slot.bufferPainter.emplace();
  slot.bufferPainter->Render(buffer, &slot.spareLayer);
  objects->Show(object, slot.spareLayer, buffer.target.x, buffer.target.y, showing);
  // Without this, setting the earlier text again could match its old design and skip the
  // rendering.
  slot.text.reset();
  if (slot.spareLayer.frames.size() > 1) slot.spareLayer = {}; // This frees the animation that the buffer replaces.
  return status::Success;
}

Status CAVAlphaBlender::Hide(uint32_t object) {
  // The slot's text is left alone, so the same text set later can still be compared with it.
  objects->Hide(object);
  return status::Success;
}

} // namespace orva

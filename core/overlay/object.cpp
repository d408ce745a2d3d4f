/*
 * Keeps the objects of one overlay engine and decides for each frame which of them to draw, and
 * with which animation frame. Object::Advance counts the frame and brings the prepared image up to
 * date, and Draw then blends it in at the same corner. ObjectTable guards the objects with its
 * mutex and counts the active ones of each stage. An object whose time is up frees what it can,
 * and may come back through Move, followed by Return if its images are gone.
 */
#include "core/overlay/object.h"

#include <algorithm>

namespace orva::overlay {
namespace {

constexpr double Endless = 1e-9; // This duration, and every shorter one, has no end.

Image UpsideDown(Image image) {
  for (Plane& plane : image.planes) plane = {plane.Row(plane.height - 1), -plane.stride, plane.width, plane.height};
  return image;
}

} // namespace

void ShownTime::Count(double frameTime) {
  constexpr double LargestStepBack = 0.1; // seconds; the two eyes of a stereo source may take turns
  if (!start) start = newest = frameTime;
  // Frame times of 10, 12 and 3 put 2 seconds into beforeStart and begin again at 3, so a frame at
  // 3.5 gives 2.5 seconds. A step back of up to 0.1 only lowers the result for that frame.
  if (frameTime < newest - LargestStepBack) {
    beforeStart += newest - *start;
    start = newest = frameTime;
  }
  newest = std::max(newest, frameTime);
  seconds = beforeStart + (frameTime - *start);
}

void Object::Exchange(Layer& other) {
  std::swap(layer, other);
  // PreparedOrigin compares the index of an animation frame and not its pixels, so without this
  // the old image could be drawn for the new layer.
  preparedOrigin.reset();
}

void Object::Restart(int32_t newX, int32_t newY, double newDuration) {
  Move(newX, newY, newDuration);
  wasMoved = false;
  shownTime = {};
  blendCount = 0;
  hasPlayedOut = false;
}

void Object::Move(int32_t newX, int32_t newY, double newDuration) {
  x = newX;
  y = newY;
  // The time shown so far goes on counting: after 5 seconds, a new duration of 8 leaves 3.
  duration = newDuration;
  wasMoved = true;
}

bool Object::IsOver() const { return hasPlayedOut || (duration > Endless && shownTime.Seconds() > duration); }

void Object::FreeImages() {
  prepared = {};
  preparedOrigin.reset();
  // A layer that can't be made again stays, so that a longer duration can bring it back. One that
  // has played out can go, since Move doesn't clear hasPlayedOut.
  if (layer.canBeMadeAgain || hasPlayedOut) layer = {};
}

bool Object::IsUpsideDown(const ColorSpaceLayout& layout) const {
  return layer.hasRowOrderOfFrames && IsPackedRgb(layout.code);
}

Object::Corner Object::CornerIn(const ColorSpaceLayout& layout) const {
  if (wasMoved) return {x, y};
  const SignedRect& box = layer.box;
  // In a frame of 100 rows, a box of 20 rows at row 10 begins at 100 - 10 - 20 = 70 after the
  // turn.
  const int top = IsUpsideDown(layout) ? layer.frames[0].Height() - box.y - box.height : box.y;
  return {int64_t(x) + box.x - layer.border, int64_t(y) + top - layer.border};
}

// An animation that plays once ends on reaching its last frame, which is not shown.
std::optional<size_t> Object::NextAnimationFrame() {
  const size_t count = layer.frames.size();
  // With a speed of 2 and 3 frames, the first two calls give frame 0, the next two frame 1, and
  // the fifth ends an animation that doesn't loop. Neither the speed nor the count may be 0 here.
  const size_t index = blendCount / layer.speed % count;
  hasPlayedOut = count > 1 && !layer.loops && index == count - 1;
  if (hasPlayedOut) return std::nullopt;
  ++blendCount;
  return index;
}

bool Object::Advance(const SourceFrame& frame, const ColorSpaceLayout& layout, double time) {
  const Corner corner = CornerIn(layout);
  if (layer.box.IsEmpty() || corner.x > frame.width || corner.y > frame.height) return false;
  shownTime.Count(time);
  const std::optional<size_t> shown = NextAnimationFrame();
  // `shown` is empty only when the animation has played out. IsOver is true then, so the index
  // isn't read. A width of 0 marks a frame that shows nothing.
  if (IsOver() || !layer.frames[*shown].Width()) return false;
  if (corner.x == frame.width || corner.x + layer.box.width <= 0) return false;
  if (corner.y == frame.height || corner.y + layer.box.height <= 0) return false;
  UpdatePreparedImage(*shown, layout, MatrixOfSize(frame.width, frame.height));
  return true;
}

void Object::UpdatePreparedImage(size_t animationFrame, const ColorSpaceLayout& layout, Matrix matrix) {
  const Corner corner = CornerIn(layout);
  const PreparedOrigin wanted{animationFrame, &layout, ChromaPhase::At(layout, corner.x, corner.y), matrix};
  if (preparedOrigin == wanted) return;
  // Prepare may throw with the image half made, so the origin stays empty until it has succeeded.
  preparedOrigin.reset();
  const Image image = layer.frames[animationFrame].Part(layer.box);
  prepared.Prepare(IsUpsideDown(layout) ? UpsideDown(image) : image, layout, wanted.phase, matrix);
  preparedOrigin = wanted;
}

void Object::Draw(const FramePlanes& frame) const {
  const Corner corner = CornerIn(*frame.layout);
  prepared.Apply(frame, corner.x, corner.y);
}

AV_OSD_OBJECT_INFO& ObjectTable::SlotOf(uint32_t index) {
  const std::lock_guard lock(mutex);
  return slots[index];
}

void ObjectTable::Show(uint32_t index, Layer& layer, int32_t x, int32_t y, OverlayShowing showing) {
  const std::lock_guard lock(mutex);
  AV_OSD_OBJECT_INFO& slot = slots[index];
  slot.object.Exchange(layer);
  slot.object.Restart(x, y, showing.duration);
  SetState(slot, true, showing.stage);
}

bool ObjectTable::ShowAgain(uint32_t index, int32_t x, int32_t y, OverlayShowing showing) {
  const std::lock_guard lock(mutex);
  AV_OSD_OBJECT_INFO& slot = slots[index];
  if (!slot.object.HasImages()) return false;
  slot.object.Restart(x, y, showing.duration);
  SetState(slot, true, showing.stage);
  return true;
}

void ObjectTable::Hide(uint32_t index) {
  const std::lock_guard lock(mutex);
  SetState(slots[index], false, 0);
}

bool ObjectTable::Move(uint32_t index, int32_t x, int32_t y, OverlayShowing showing) {
  const std::lock_guard lock(mutex);
  AV_OSD_OBJECT_INFO& slot = slots[index];
  slot.object.Move(x, y, showing.duration);
  // SetState clears isOver, so it is read first. An object that ended after 5 seconds returns if
  // the new duration is 8, while a hidden one only changes its place. Without images it stays
  // inactive and over, which is what Return looks for.
  const bool wasOver = slot.isOver, returns = wasOver && !slot.object.IsOver();
  const bool lacksImages = returns && !slot.object.HasImages();
  SetState(slot, slot.isActive || (returns && !lacksImages), showing.stage);
  slot.isOver = wasOver && (!returns || lacksImages);
  return !lacksImages;
}

void ObjectTable::Return(uint32_t index, Layer& layer) {
  const std::lock_guard lock(mutex);
  AV_OSD_OBJECT_INFO& slot = slots[index];
  if (!slot.isOver || slot.object.IsOver()) return; // Another thread was faster.
  slot.object.Exchange(layer);
  SetState(slot, true, slot.stage);
}

// The object can still return, but a host that runs for weeks shows and forgets hundreds of them.
void ObjectTable::End(AV_OSD_OBJECT_INFO& slot) {
  SetState(slot, false, slot.stage);
  slot.isOver = true;
  slot.object.FreeImages();
  // A fill that is going on needs its memory, and must not hold up the frame.
  if (const std::unique_lock lock(slot.fillMutex, std::try_to_lock); lock) {
    // Waiting for this mutex while the table's is held could also deadlock, because fills take the
    // two in the opposite order.
    slot.spareLayer = {};
    slot.bufferPainter.reset();
  }
}

// The counts go up before they go down, because a frame that comes between the two must not find the stage empty.
void ObjectTable::SetState(AV_OSD_OBJECT_INFO& slot, bool isActive, uint32_t stage) {
  if (isActive) ++activeCounts[stage];
  if (slot.isActive) --activeCounts[slot.stage];
  slot.isActive = isActive;
  slot.isOver = false;
  slot.stage = stage;
}

} // namespace orva::overlay

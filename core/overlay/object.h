// The objects of one overlay engine.
#pragma once

#include "core/overlay/bitmap.h"
#include "core/overlay/buffer_object.h"
#include "core/overlay/text_object.h"

#include <atomic>
#include <map>
#include <mutex>

namespace orva::overlay {

// What is shown, where and for how long. Not safe from two threads.
class Object {
 public:
  // Exchanges what the object shows for `other`; Restart follows.
  void Exchange(Layer& other);
  void Restart(int32_t x, int32_t y, double duration);
  void Move(int32_t x, int32_t y, double duration);

  // Counts a frame for the object's time and animation. True when there is something to draw into it.
  bool Advance(const SourceFrame& frame, const SampleLayout& layout, double time);
  void Draw(const FramePlanes& frame) const; // after an Advance that returned true

 private:
  struct Corner {
    int64_t x, y;
  };
  bool IsUpsideDown(const SampleLayout& layout) const;
  Corner CornerIn(const SampleLayout& layout) const;
  std::optional<size_t> NextAnimationFrame();
  void UpdateBitmap(size_t animationFrame, const SampleLayout& layout);

  Layer layer;
  int32_t x = 0, y = 0;
  bool wasMoved = false; // a move places what is drawn; a fill places the image that it was cut from or frames
  double startTime = -1, duration = 0;
  uint64_t blendCount = 0;

  struct BitmapOrigin {
    size_t animationFrame;
    const SampleLayout* layout;
    ChromaPhase phase;
    bool operator==(const BitmapOrigin&) const = default;
  };
  Bitmap bitmap;
  std::optional<BitmapOrigin> bitmapOrigin;
};

// An object and what its fills keep from one to the next.
struct AV_OSD_OBJECT_INFO {
  std::mutex fillMutex;           // held for a whole fill, and taken before the table's; guards the next three
  std::optional<TextDesign> text; // of the layer, when that is a text
  BufferRenderer bufferRenderer;
  Layer spareLayer; // a buffer is rendered into this one while the other is shown

  Object object; // guarded by the table's mutex, as are the next two
  bool isActive = false;
  uint32_t stage = 0;
};

class ObjectTable {
 public:
  AV_OSD_OBJECT_INFO& SlotOf(uint32_t index); // made at its first use; lives as long as the table

  // `layer` is exchanged for the object's; null shows that one again.
  void Show(uint32_t index, Layer* layer, int32_t x, int32_t y, OverlayShowing showing);
  void Hide(uint32_t index);
  void Move(uint32_t index, int32_t x, int32_t y, OverlayShowing showing);

  bool HasActive(uint32_t stage) const { return activeCounts[stage] != 0; }

  // Calls visit(object) for the active objects of a stage, in their order, each under the lock.
  template <class Visit>
  void ForEachActive(uint32_t stage, Visit visit) {
    for (uint32_t next = 0;;) {
      const std::lock_guard lock(mutex);
      auto found = slots.lower_bound(next);
      while (found != slots.end() && !(found->second.isActive && found->second.stage == stage)) ++found;
      if (found == slots.end()) return;
      visit(found->second.object);
      next = found->first + 1;
    }
  }

 private:
  void SetState(AV_OSD_OBJECT_INFO& slot, bool isActive, uint32_t stage);

  std::mutex mutex; // guards the map, and the changes of the counts
  std::map<uint32_t, AV_OSD_OBJECT_INFO> slots;
  std::atomic<uint32_t> activeCounts[OverlayStages] = {};
};

} // namespace orva::overlay

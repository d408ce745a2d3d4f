// This header has the objects of one overlay engine.
#pragma once

#include "core/overlay/alpha_blender.h"
#include "core/overlay/buffer_object.h"
#include "core/overlay/prepared_image.h"
#include "core/overlay/text_object.h"

#include <atomic>
#include <map>
#include <mutex>

namespace orva::overlay {

// This counts for how long an object has been shown. Frame times start over with a new clip, after a lost signal and
// when a clock is set back; what was shown before that still counts.
class ShownTime {
 public:
  void Count(double frameTime);
  double Seconds() const { return seconds; }

 private:
  std::optional<double> start;
  double newest = 0, beforeStart = 0, seconds = 0;
};

// An Object knows what is shown, where and for how long. Only one thread may use it at a time.
class Object {
 public:
  // This exchanges what the object shows for `other`. Restart must follow.
  void Exchange(Layer& other);
  void Restart(int32_t x, int32_t y, double duration);
  void Move(int32_t x, int32_t y, double duration);

  // This counts a frame for the object's time and animation. The result is true when there is something to draw into
  // the frame.
  bool Advance(const SourceFrame& frame, const ColorSpaceLayout& layout, double time);
  void Draw(const FramePlanes& frame) const; // It may be called after an Advance that returned true.

  // The object's time is up, or its animation has played once. Only a move with a longer duration ends the first.
  bool IsOver() const;
  // This keeps only what can't be made again and may still be shown.
  void FreeImages();
  bool HasImages() const { return !layer.frames.empty(); }

 private:
  struct Corner {
    int64_t x, y;
  };
  bool IsUpsideDown(const ColorSpaceLayout& layout) const;
  Corner CornerIn(const ColorSpaceLayout& layout) const;
  std::optional<size_t> NextAnimationFrame();
  void UpdatePreparedImage(size_t animationFrame, const ColorSpaceLayout& layout, Matrix matrix);

  Layer layer;
  int32_t x = 0, y = 0;
  // A move places what is drawn. A fill places the image from which that was cut, or around which there is a border.
  bool wasMoved = false;
  ShownTime shownTime;
  double duration = 0;
  uint64_t blendCount = 0;
  bool hasPlayedOut = false;

  struct PreparedOrigin {
    size_t animationFrame;
    const ColorSpaceLayout* layout;
    ChromaPhase phase;
    Matrix matrix;
    bool operator==(const PreparedOrigin&) const = default;
  };
  PreparedImage prepared;
  std::optional<PreparedOrigin> preparedOrigin;
};

// This is an object, and what its fills keep from one to the next.
struct AV_OSD_OBJECT_INFO {
  // It is held for a whole fill, and taken before the table's mutex. It guards the next three members.
  std::mutex fillMutex;
  std::optional<TextDesign> text; // the text that the layer shows, if it is one
  std::optional<BufferPainter> bufferPainter;
  Layer spareLayer; // A buffer is rendered into this layer while the other one is shown.

  Object object; // The table's mutex guards this member and the next three.
  bool isActive = false;
  bool isOver = false; // It was active until its time was up.
  uint32_t stage = 0;
};

class ObjectTable {
 public:
  AV_OSD_OBJECT_INFO& SlotOf(uint32_t index); // The slot is made at its first use, and lives as long as the table.

  // `layer` is exchanged for the object's own.
  void Show(uint32_t index, Layer& layer, int32_t x, int32_t y, OverlayShowing showing);
  bool ShowAgain(uint32_t index, int32_t x, int32_t y, OverlayShowing showing); // false: the images have been freed
  void Hide(uint32_t index);
  // The result is false when the object is to be shown again, but its images have been freed. Then Return must follow.
  bool Move(uint32_t index, int32_t x, int32_t y, OverlayShowing showing);
  void Return(uint32_t index, Layer& layer);

  bool HasActive(uint32_t stage) const { return activeCounts[stage] != 0; }

  // This calls visit(object) for the active objects of a stage, in their order, and takes the lock for each.
  template <class Visit>
  void ForEachActive(uint32_t stage, Visit visit) {
    for (uint32_t next = 0;;) {
      const std::lock_guard lock(mutex);
      auto found = slots.lower_bound(next);
      while (found != slots.end() && !(found->second.isActive && found->second.stage == stage)) ++found;
      if (found == slots.end()) return;
      visit(found->second.object);
      if (found->second.object.IsOver()) End(found->second);
      next = found->first + 1;
    }
  }

 private:
  void SetState(AV_OSD_OBJECT_INFO& slot, bool isActive, uint32_t stage);
  void End(AV_OSD_OBJECT_INFO& slot);

  std::mutex mutex; // It guards `slots`, and all changes of `activeCounts`.
  std::map<uint32_t, AV_OSD_OBJECT_INFO> slots;
  std::atomic<uint32_t> activeCounts[OverlayStages] = {};
};

} // namespace orva::overlay

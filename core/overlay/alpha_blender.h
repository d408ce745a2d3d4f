// CAVAlphaBlender is the overlay engine of every video source. It holds 512 objects, each a text, an image, an image
// sequence, or a raw or chroma-keyed buffer. Each object is on one of three stages, and one call blends the objects of
// a stage into a frame. The host's threads call the object operations, which render outside the engine's lock and store
// the result under it. The source's frame thread calls BlendFrame, which takes the lock once for each object.
//
// The other files of core/overlay/ do the work. Those named *_object turn the host's request into a Layer, and
// prepared_image.h converts a layer to the memory layout of the frames.
#pragma once

#include "core/api/status.h"
#include "core/frame_planes.h"
#include "core/overlay/requests.h"

#include <atomic>
#include <cstddef>
#include <memory>

namespace orva {

inline constexpr uint32_t OverlayObjects = 512;
inline constexpr uint32_t OverlayStages = 3;

// A frame path keeps a WorkBuffer, which grows only when a larger frame comes.
struct WorkBuffer {
  std::unique_ptr<uint8_t[]> data;
  size_t size = 0;

  uint8_t* Reserve(size_t bytes) {
    if (bytes > size) {
      data = std::make_unique_for_overwrite<uint8_t[]>(bytes);
      size = bytes;
    }
    return data.get();
  }
};

namespace overlay {
class ObjectTable;
}

class CAVAlphaBlender {
 public:
  CAVAlphaBlender();
  virtual ~CAVAlphaBlender();
  CAVAlphaBlender(const CAVAlphaBlender&) = delete;
  CAVAlphaBlender& operator=(const CAVAlphaBlender&) = delete;

  enum class Blended { Untouched, InPlace, InWorkBuffer };
  // The stride follows from length and height. Packed RGB is taken as bytes B, G, R, with the bottom row first. With
  // `mayMove` the frame itself is not written, unless it is the work buffer: when there is something to draw, the frame
  // is first copied into `work`, tightly packed, and the caller goes on with that. A frame that is too short for its
  // size stays untouched. When no object of the stage is active, the call costs one test. `time` is in seconds.
  Blended BlendFrame(const SourceFrame& frame, WorkBuffer* work, bool mayMove, uint32_t stage, double time);
  void Blend(const PackedFrame& frame, uint32_t stage, double time) { // This blends in place.
    BlendFrame({frame.colorSpace, frame.width, frame.height, frame.data, frame.Length()}, nullptr, false, stage, time);
  }
  bool HasActiveObjects(uint32_t stage) const;

  // This is the width of a pixel by its height, where the frames are shown. Texts and pictures that have their own size
  // keep their shape there. What is shown already stays as it is.
  void SetPixelAspect(double newAspect) { pixelAspect = newAspect; }

  // An object that is given nothing to show is hidden, which is a success.
  // Callers have checked that `object` is below OverlayObjects.
  Status MoveObject(uint32_t object, int32_t x, int32_t y, OverlayShowing showing);
  Status SetText(uint32_t object, const SignedRect& area, const OverlayText& text, const OverlayTextLook& look,
                 OverlayShowing showing);
  Status SetTextW(uint32_t object, const SignedRect& area, const OverlayTextW& text, const OverlayTextLook& look,
                  OverlayShowing showing);
  Status SetPicture(uint32_t object, const SignedRect& area, const char* fileName, uint32_t transparency,
                    OverlayShowing showing);
  Status SetBuffer(uint32_t object, const OverlayBuffer& buffer, OverlayShowing showing);

  // `width` and `height` may be null.
  Status GetTextBoundary(const OverlayText& text, uint32_t* width, uint32_t* height) const;
  Status GetTextBoundaryW(const OverlayTextW& text, uint32_t* width, uint32_t* height) const;

 private:
  Status Hide(uint32_t object);

  std::unique_ptr<overlay::ObjectTable> objects;
  std::atomic<double> pixelAspect = 1;
};

} // namespace orva

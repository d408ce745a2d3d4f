// CAVAlphaBlender: the overlay engine that every video source carries. 512 objects (text, picture, picture sequence,
// raw or chroma-keyed buffer), each on one of three stages; one call blends the active objects of a stage into a frame.
// Text and pictures are rendered without the lock and stored under it; blending takes it once per object.
#pragma once

#include "core/media_format.h"

#include <cstddef>
#include <memory>
#include <vector>

namespace orva {

inline constexpr uint32_t OverlayObjects = 512;
inline constexpr uint32_t OverlayStages = 3;

// A work buffer that a frame path keeps and that grows only when a larger frame comes.
struct WorkBuffer {
  std::unique_ptr<uint8_t[]> data;
  size_t size = 0;
  uint8_t* Reserve(size_t bytes) {
    if (bytes > size) data.reset(new uint8_t[bytes]), size = bytes; // contents are written by the caller anyway
    return data.get();
  }
};

struct FrameToBlend {
  uint32_t colourSpace, width, height;
  uint8_t* data;
  size_t length;
};

class OverlayEngine; // overlay.cpp

class CAVAlphaBlender {
 public:
  CAVAlphaBlender();
  virtual ~CAVAlphaBlender();
  CAVAlphaBlender(const CAVAlphaBlender&) = delete;
  CAVAlphaBlender& operator=(const CAVAlphaBlender&) = delete;

  enum class Blended { Untouched, InPlace, InWorkBuffer };
  // May move the frame into `work` first when `mayMove` is set (the host's own buffer is not to be written); the caller
  // then goes on with the work buffer. Costs one test when no object of the stage is active.
  Blended BlendFrame(const FrameToBlend& frame, WorkBuffer* work, bool mayMove, uint32_t stage, double time);
  bool HasActiveObjects(uint32_t stage) const;

  // 1 for 24-bit RGB frames, 3 for 32-bit ones, -1 for YUV. Set by the source before blending.
  int32_t rgbKind = -1;

  // The object operations (MoveObject, SetText, SetPicture, SetBuffer, ...) work on this:
  OverlayEngine& Engine() { return *engine; }

 private:
  std::unique_ptr<OverlayEngine> engine;
};

} // namespace orva

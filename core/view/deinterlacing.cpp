/*
 * Runs the frames of each eye in place through an engine component of its own. Apply creates and
 * starts a component when the eye's format differs from the stored one, and Reset clears both
 * stages so that the next frame does so again. One lock covers both eyes.
 */
#include "core/view/deinterlacing.h"

#include "engine/api/codec.h"
#include "engine/component_names.h"
#include "engine/engine.h"

namespace orva {

void Deinterlacing::SetEnabled(uint32_t value) {
  enabled = value;
  Reset();
}

void Deinterlacing::SetMethod(uint32_t value) {
  method = value;
  Reset();
}

void Deinterlacing::ExpectQuarterTurn() {
  const std::lock_guard guard(lock);
  // This is read only when a deinterlacer is created, so it has to be set before the first frame.
  isTurned = true;
}

void Deinterlacing::Reset() {
  const std::lock_guard guard(lock);
  for (Stage& stage : stages) stage = {};
}

void Deinterlacing::Apply(const PackedFrame& frame, Eye eye) {
  // The switch is atomic and read without the lock, so frames don't wait while deinterlacing is
  // off.
  if (!enabled) return;
  const std::lock_guard guard(lock);
  Stage& stage = stages[size_t(eye)];
  const FrameFormat format = {frame.colorSpace, frame.width, frame.height};
  if (stage.format != format) {
    stage = {{DeinterlacerName, DeinterlacerRecord{isTurned}}, format};
    // The component needs its format and method before it runs, and must run before it gets a
    // frame. The color space must be a known one, because the result of the search is used
    // unchecked.
    LUMSDK_SET_FORMAT(stage.component, format.colorSpace, format.width, format.height,
                      FindColorSpace(format.colorSpace)->bitsPerPixel, format.frameRate);
    LUMSDK_DI_DEINTERLACE_METHOD(stage.component, method);
    LUMSDK_RUN(stage.component);
  }
  LUMSDK_DI_DEINTERLACE(stage.component, frame.data, frame.Length());
}

} // namespace orva

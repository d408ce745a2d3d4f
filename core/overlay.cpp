/*
 * This overlay engine holds no objects: each stage counts as inactive, and BlendFrame leaves every
 * frame untouched.
 */
#include "core/overlay.h"

namespace orva {

class OverlayEngine {};

CAVAlphaBlender::CAVAlphaBlender() : engine(std::make_unique<OverlayEngine>()) {}
CAVAlphaBlender::~CAVAlphaBlender() = default;

CAVAlphaBlender::Blended CAVAlphaBlender::BlendFrame(const FrameToBlend&, WorkBuffer*, bool, uint32_t, double) {
  return Blended::Untouched; // no object can be active yet
}
bool CAVAlphaBlender::HasActiveObjects(uint32_t) const { return false; }

} // namespace orva

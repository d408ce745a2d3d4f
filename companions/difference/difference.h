// Measures how far a frame has moved since the one before. Only one thread at a time may use a detector.
#pragma once

#include <cstdint>
#include <memory>

namespace orva {

class DiffDetector;

// Makes a detector for frames of a raw color space. For any other it fails, and the detector is null. A detector for
// MJPG takes the YV12 frames that it is decoded to.
bool DIFF_Create(DiffDetector** detector, uint32_t colorSpace);
// Compares a region of the tightly packed frame with that of the call before. The shift is in pixels, to the right and
// downwards; it is 0 for the first frame and for a frame without detail. Either result may be null. The reaches say how
// far to look, in pixels; 0 or less stands for an eighth of the region. It fails for a null frame and for a region
// outside the frame.
bool DIFF_Detect(DiffDetector* detector, const uint8_t* frame, uint32_t width, uint32_t height, uint32_t left,
                 uint32_t top, uint32_t regionWidth, uint32_t regionHeight, float* shiftX, float* shiftY,
                 int32_t reachX, int32_t reachY);
void DIFF_Release(DiffDetector* detector);

struct ReleaseDiffDetector {
  void operator()(DiffDetector* detector) const { DIFF_Release(detector); }
};
using OwnedDiffDetector = std::unique_ptr<DiffDetector, ReleaseDiffDetector>;

} // namespace orva

// A buffer object shows a raw frame of the host's, which can be cropped, scaled, mirrored, framed, masked or keyed by
// color.
#pragma once

#include "core/api/status.h"
#include "core/overlay/keyer.h"
#include "engine/api/images.h"

namespace orva::overlay {

// This checks that the color space, the sizes and the rectangles fit. A buffer that shows nothing needs no sizes.
Status CheckBuffer(const OverlayBuffer& buffer);
bool ShowsNothing(const OverlayBuffer& buffer);
bool IsKeyed(const OverlayBuffer& buffer);    // Buffers with an alpha of their own are never keyed.
int TargetWidth(const OverlayBuffer& buffer); // The buffer must have passed the check.

// Hosts set a buffer for every frame of a video, so all memory is kept for the next one. Only one thread may use a
// painter at a time.
class BufferPainter {
 public:
  // The buffer must have passed the check and show something. A keyed one becomes a YCbCr image.
  void Render(const OverlayBuffer& buffer, Layer* layer);

 private:
  void Transfer(const OverlayBuffer& buffer, const Image& image);
  void TransferRgb(const Plane& frame, uint32_t colorSpace, const SignedRect& crop, const Image& image);
  void TransferYuy2(const Plane& frame, const SignedRect& crop, const Image& image);
  void TransferPlanar(const Plane& luma, uint32_t colorSpace, const SignedRect& crop, const Image& image);
  void TransferHalfChroma(const Plane& chroma, const SignedRect& luma, const Plane& to);

  Keyer keyer;
  AV_IMAGE_BUFFER_INFO workMemory, chromaMemory;
  FrameConverter scaler, chromaScaler; // Each keeps its tables while the sizes stay the same.
  StoredImage unscaled;
};

} // namespace orva::overlay

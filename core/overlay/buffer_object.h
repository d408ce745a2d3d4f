// Buffer objects: a raw frame of the host's, cropped, scaled, mirrored, framed, masked or keyed by color.
#pragma once

#include "core/api/status.h"
#include "core/overlay/keyer.h"

namespace orva::overlay {

// Whether color space, sizes and rectangles fit, as a status. A buffer that shows nothing needs no sizes.
Status CheckBuffer(const OverlayBuffer& buffer);
bool ShowsNothing(const OverlayBuffer& buffer);
bool IsKeyed(const OverlayBuffer& buffer);    // buffers with an alpha of their own never are
int TargetWidth(const OverlayBuffer& buffer); // of a buffer that passed the check

// Hosts set a buffer for every frame of a video, so all memory is kept for the next one. One thread at a time.
class BufferRenderer {
 public:
  // For a buffer that passed the check and shows something. A keyed one becomes a YCbCr image.
  void Render(const OverlayBuffer& buffer, Layer* layer);

 private:
  void Transfer(const OverlayBuffer& buffer, const Image& image);
  void TransferRgb(const Plane& frame, uint32_t colorSpace, const SignedRect& crop, const Image& image);
  void TransferYuy2(const Plane& frame, const SignedRect& crop, const Image& image);

  Keyer keyer;
  AV_IMAGE_BUFFER_INFO workMemory;
};

} // namespace orva::overlay

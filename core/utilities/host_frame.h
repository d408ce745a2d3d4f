// The video buffer utilities change frames in the host's own memory with these functions. They keep nothing and run on
// the host's thread. Rows count in the order in which they lie in memory, in every color space. A frame that is refused
// is not touched.
#pragma once

#include "core/api/status.h"

#include <cstdint>

namespace orva {

struct HostFrame {
  uint32_t colorSpace;
  const uint8_t* data;
  uint32_t width, height;
  uint32_t pitch; // bytes of a row of the first plane; for P010 and P210 with its share of the chroma plane
};

// A smaller destination gets the source's first rows and columns.
Status ConvertHostFrame(const HostFrame& from, const HostFrame& to, bool mirror, bool flip);
Status SwapRedAndBlue(const HostFrame& from, const HostFrame& to, bool mirror, bool flip); // This also works in place.
Status ConvertStereoFrame(const HostFrame& from, uint32_t fromLayout, const HostFrame& to, uint32_t toLayout,
                          bool swapEyes);
Status ResizeHostFrame(const HostFrame& from, const HostFrame& to);
Status RotateHostFrame(const HostFrame& from, const HostFrame& to, double degrees);
Status WarpHostFrame(const HostFrame& from, const HostFrame& to, const int32_t (&corners)[8]);

} // namespace orva

// What the video buffer utilities do with pictures in the host's own memory. They keep nothing and run on the host's
// thread. Rows count in the order in which they lie in memory, in every colour space. Answers are status codes, and a
// picture that is refused is not touched.
#pragma once

#include <cstdint>

namespace orva {

struct HostPicture {
  uint32_t colourSpace;
  const uint8_t* data;
  uint32_t width, height;
  uint32_t pitch; // bytes of a row of the first plane; for P010 and P210 with its share of the chroma plane
};

// A smaller destination gets the source's first rows and columns.
uint32_t ConvertHostPicture(const HostPicture& from, const HostPicture& to, bool mirror, bool flip);
uint32_t SwapRedAndBlue(const HostPicture& from, const HostPicture& to, bool mirror, bool flip); // also in place
uint32_t ConvertStereoPicture(const HostPicture& from, uint32_t fromLayout, const HostPicture& to, uint32_t toLayout,
                              bool swapEyes);
uint32_t ResizeHostPicture(const HostPicture& from, const HostPicture& to);
uint32_t RotateHostPicture(const HostPicture& from, const HostPicture& to, double degrees);
uint32_t WarpHostPicture(const HostPicture& from, const HostPicture& to, const int32_t (&corners)[8]);

} // namespace orva

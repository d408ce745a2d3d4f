// These exports change frames in the host's buffers.
#include "core/api/export.h"
#include "core/utilities/host_frame.h"
#include "engine/api/images.h"
#include "engine/engine.h"
#include "include/orva/utilities.h"

using namespace orva;

// Both pictures share the color space, width and height, so only the pitch and the stereo layout
// can differ. The two unnamed arguments are ignored, and any value but 0 swaps the eyes.
uint32_t ORVA_CONVERT_3D_STEREO_BUFFER(uint32_t colorSpace, uint32_t sourceLayout, const uint8_t* source,
                                       uint32_t width, uint32_t height, uint32_t sourcePitch, uint32_t layout,
                                       uint8_t* destination, uint32_t, uint32_t, uint32_t pitch, uint32_t swapEyes) {
  return Export([&] {
    return ConvertStereoFrame({colorSpace, source, width, height, sourcePitch}, sourceLayout,
                              {colorSpace, destination, width, height, pitch}, layout, swapEyes != 0);
  });
}

// One color space describes both pictures, so this changes the size but can't convert the format.
uint32_t ORVA_RESIZE_VIDEO_BUFFER(uint32_t colorSpace, const uint8_t* source, uint32_t sourceWidth,
                                  uint32_t sourceHeight, uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                  uint32_t height, uint32_t pitch) {
  return Export([&] {
    return ResizeHostFrame({colorSpace, source, sourceWidth, sourceHeight, sourcePitch},
                           {colorSpace, destination, width, height, pitch});
  });
}

// A host can call this before ORVA_ROTATE_VIDEO_BUFFER to learn how large a destination the turned
// picture needs. It works on sizes alone and touches no pixels.
uint32_t ORVA_GET_ROTATE_VIDEO_BUFFER_BOUNDARY(uint32_t sourceWidth, uint32_t sourceHeight, uint32_t* width,
                                               uint32_t* height, double degrees) {
  if (!AreSet(width, height)) return status::InvalidArgument;
  // The engine function writes straight to the host's variables, and a result other than 0 means
  // success.
  if (ROTATE_BOUNDARY_MMX(sourceWidth, sourceHeight, width, height, degrees)) return status::Success;
  return Fail(status::InvalidArgument, "%u x %u can't be rotated by %f degrees", sourceWidth, sourceHeight, degrees);
}

// The destination has the size that the host states. It isn't derived from the angle here, so the
// host has to choose it to suit the rotation. The three unnamed arguments at the end are ignored.
uint32_t ORVA_ROTATE_VIDEO_BUFFER(uint32_t colorSpace, const uint8_t* source, uint32_t sourceWidth,
                                  uint32_t sourceHeight, uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                  uint32_t height, uint32_t pitch, double degrees, uint32_t, uint32_t, uint32_t) {
  return Export([&] {
    return RotateHostFrame({colorSpace, source, sourceWidth, sourceHeight, sourcePitch},
                           {colorSpace, destination, width, height, pitch}, degrees);
  });
}

// The corners are absolute numbers, not fractions of the size, and may be negative as far as their
// type goes. The unnamed pointers and the last number are ignored.
uint32_t ORVA_WARP_VIDEO_BUFFER(uint32_t colorSpace, const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                uint32_t pitch, int32_t x0, int32_t y0, int32_t x1, int32_t y1, int32_t x2, int32_t y2,
                                int32_t x3, int32_t y3, void*, void*, uint32_t) {
  return Export([&] {
    // The corners are passed on as x and y in turn, so corner n has its x at index 2n and its y at
    // 2n + 1. For example, y2 is at index 5.
    return WarpHostFrame({colorSpace, source, sourceWidth, sourceHeight, sourcePitch},
                         {colorSpace, destination, width, height, pitch}, {x0, y0, x1, y1, x2, y2, x3, y3});
  });
}

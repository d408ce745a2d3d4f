// Exports that change frames in the host's buffers.
#include "companions/engine/api/images.h"
#include "core/export.h"
#include "core/utilities/host_frame.h"

using namespace orva;

// The conversions differ in nothing but their two color spaces.
#define CONVERSION(name, function, from, to, ...)                                              \
  uint32_t ORVA_COLORSPACE_##name(ORVA_CONVERSION_PARAMETERS __VA_OPT__(, ) __VA_ARGS__) {     \
    return Export([&] {                                                                        \
      return function({color::from, source, sourceWidth, sourceHeight, sourcePitch},           \
                      {color::to, destination, width, height, pitch}, mirror != 0, flip != 0); \
    });                                                                                        \
  }

// clang-format off
CONVERSION(ABGR32_TO_YUY2, ConvertHostFrame, Bgra32, Yuy2)
CONVERSION(ABGR32_TO_YV12, ConvertHostFrame, Bgra32, Yv12)
CONVERSION(BGR24_TO_YUY2,  ConvertHostFrame, Bgr24,  Yuy2)
CONVERSION(BGR24_TO_YV12,  ConvertHostFrame, Bgr24,  Yv12)
CONVERSION(YUY2_TO_ABGR32, ConvertHostFrame, Yuy2,   Bgra32, uint32_t)
CONVERSION(YV12_TO_ABGR32, ConvertHostFrame, Yv12,   Bgra32, uint32_t)
CONVERSION(YUY2_TO_ARGB32, ConvertHostFrame, Yuy2,   Rgba32, uint32_t)
CONVERSION(YV12_TO_ARGB32, ConvertHostFrame, Yv12,   Rgba32, uint32_t)
CONVERSION(YUY2_TO_BGR24,  ConvertHostFrame, Yuy2,   Bgr24)
CONVERSION(YV12_TO_BGR24,  ConvertHostFrame, Yv12,   Bgr24)
CONVERSION(YUY2_TO_RGB24,  ConvertHostFrame, Yuy2,   Rgb24)
CONVERSION(YV12_TO_RGB24,  ConvertHostFrame, Yv12,   Rgb24)
CONVERSION(YUY2_TO_YV12,   ConvertHostFrame, Yuy2,   Yv12)
CONVERSION(YV12_TO_YUY2,   ConvertHostFrame, Yv12,   Yuy2)
CONVERSION(YV12_TO_UYVY,   ConvertHostFrame, Yv12,   Uyvy)
CONVERSION(P010_TO_YV12,   ConvertHostFrame, P010,   Yv12)
CONVERSION(YV12_TO_P010,   ConvertHostFrame, Yv12,   P010)
CONVERSION(BGR24_TO_RGB24, SwapRedAndBlue,     Bgr24,  Rgb24)
CONVERSION(RGB24_TO_BGR24, SwapRedAndBlue,     Rgb24,  Bgr24)
// clang-format on

uint32_t ORVA_CONVERT_3D_STEREO_BUFFER(uint32_t colorSpace, uint32_t sourceLayout, const uint8_t* source,
                                       uint32_t width, uint32_t height, uint32_t sourcePitch, uint32_t layout,
                                       uint8_t* destination, uint32_t, uint32_t, uint32_t pitch, uint32_t swapEyes) {
  return Export([&] {
    return ConvertStereoFrame({colorSpace, source, width, height, sourcePitch}, sourceLayout,
                              {colorSpace, destination, width, height, pitch}, layout, swapEyes != 0);
  });
}

uint32_t ORVA_RESIZE_VIDEO_BUFFER(uint32_t colorSpace, ORVA_FRAME_PAIR_PARAMETERS) {
  return Export([&] {
    return ResizeHostFrame({colorSpace, source, sourceWidth, sourceHeight, sourcePitch},
                           {colorSpace, destination, width, height, pitch});
  });
}

uint32_t ORVA_GET_ROTATE_VIDEO_BUFFER_BOUNDARY(uint32_t sourceWidth, uint32_t sourceHeight, uint32_t* width,
                                               uint32_t* height, double degrees) {
  const bool isKnown = width && height && ROTATE_BOUNDARY_MMX(sourceWidth, sourceHeight, width, height, degrees);
  return isKnown ? status::Success : status::InvalidArgument;
}

uint32_t ORVA_ROTATE_VIDEO_BUFFER(uint32_t colorSpace, ORVA_FRAME_PAIR_PARAMETERS, double degrees, uint32_t, uint32_t,
                                  uint32_t) {
  return Export([&] {
    return RotateHostFrame({colorSpace, source, sourceWidth, sourceHeight, sourcePitch},
                           {colorSpace, destination, width, height, pitch}, degrees);
  });
}

uint32_t ORVA_WARP_VIDEO_BUFFER(uint32_t colorSpace, ORVA_FRAME_PAIR_PARAMETERS, int32_t x0, int32_t y0, int32_t x1,
                                int32_t y1, int32_t x2, int32_t y2, int32_t x3, int32_t y3, void*, void*, uint32_t) {
  return Export([&] {
    return WarpHostFrame({colorSpace, source, sourceWidth, sourceHeight, sourcePitch},
                         {colorSpace, destination, width, height, pitch}, {x0, y0, x1, y1, x2, y2, x3, y3});
  });
}

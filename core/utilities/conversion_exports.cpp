// These exports convert colors between the host's buffers.
#include "core/api/export.h"
#include "core/utilities/host_frame.h"
#include "engine/api/color_space.h"
#include "include/orva/utilities.h"

using namespace orva;

// Offers fixed pairs of color conversions as exported functions that return a status code. Each
// one packs its arguments into a source and a destination HostFrame and hands them on inside
// Export. Changes of the color space go to ConvertHostFrame, while the two functions that only
// exchange red and blue go to SwapRedAndBlue. Sizes, pitches and pointers are not looked at here
// but in those two functions. A destination may be smaller than its source, but not larger, and
// nothing is scaled. No state is kept, so the calls need no order.
uint32_t ORVA_COLORSPACE_ABGR32_TO_YUY2(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                        uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                        uint32_t pitch, uint32_t mirror, uint32_t flip) {
  return Export([&] {
    // The ABGR32 of the exported name is the layout Bgra32 here. Mirror and flip turn into bool on
    // the way, so any nonzero value switches them on, 2 as well as 1.
    return ConvertHostFrame({color::Bgra32, source, sourceWidth, sourceHeight, sourcePitch},
                            {color::Yuy2, destination, width, height, pitch}, mirror, flip);
  });
}

// The destination pitch is that of the Y plane, and the chroma planes follow in the same buffer.
// With 1280 x 720 and a pitch of 1280, the host must provide 1280 * 720 * 3 / 2 = 1382400 bytes.
uint32_t ORVA_COLORSPACE_ABGR32_TO_YV12(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                        uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                        uint32_t pitch, uint32_t mirror, uint32_t flip) {
  return Export([&] {
    return ConvertHostFrame({color::Bgra32, source, sourceWidth, sourceHeight, sourcePitch},
                            {color::Yv12, destination, width, height, pitch}, mirror, flip);
  });
}

// A source pitch may include padding. A row of 1918 pixels takes 5754 bytes, so a pitch of 5756 is
// accepted and one of 5752 is refused.
uint32_t ORVA_COLORSPACE_BGR24_TO_YUY2(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                       uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                       uint32_t pitch, uint32_t mirror, uint32_t flip) {
  return Export([&] {
    return ConvertHostFrame({color::Bgr24, source, sourceWidth, sourceHeight, sourcePitch},
                            {color::Yuy2, destination, width, height, pitch}, mirror, flip);
  });
}

// Flip turns over the rows that were picked and does not pick others. If 720 rows are taken from a
// source of 1080, the destination gets the source's rows 719 down to 0, not 1079 down to 360.
uint32_t ORVA_COLORSPACE_BGR24_TO_YV12(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                       uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                       uint32_t pitch, uint32_t mirror, uint32_t flip) {
  return Export([&] {
    return ConvertHostFrame({color::Bgr24, source, sourceWidth, sourceHeight, sourcePitch},
                            {color::Yv12, destination, width, height, pitch}, mirror, flip);
  });
}

// The last argument has no effect, whatever its value, but it belongs to the signature, so callers
// have to pass it.
uint32_t ORVA_COLORSPACE_YUY2_TO_ABGR32(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                        uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                        uint32_t pitch, uint32_t mirror, uint32_t flip, uint32_t /*reserved*/) {
  return Export([&] {
    return ConvertHostFrame({color::Yuy2, source, sourceWidth, sourceHeight, sourcePitch},
                            {color::Bgra32, destination, width, height, pitch}, mirror, flip);
  });
}

// The source is only read. A flip reads its rows from the bottom up, and mirroring works on the
// finished destination.
uint32_t ORVA_COLORSPACE_YV12_TO_ABGR32(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                        uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                        uint32_t pitch, uint32_t mirror, uint32_t flip, uint32_t /*reserved*/) {
  return Export([&] {
    return ConvertHostFrame({color::Yv12, source, sourceWidth, sourceHeight, sourcePitch},
                            {color::Bgra32, destination, width, height, pitch}, mirror, flip);
  });
}

// ARGB32 in the name selects Rgba32, which differs from the layout of the ABGR32 functions in the
// places of red and blue. Mixing up the two names gives a picture with these colors exchanged, not
// an error.
uint32_t ORVA_COLORSPACE_YUY2_TO_ARGB32(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                        uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                        uint32_t pitch, uint32_t mirror, uint32_t flip, uint32_t /*reserved*/) {
  return Export([&] {
    return ConvertHostFrame({color::Yuy2, source, sourceWidth, sourceHeight, sourcePitch},
                            {color::Rgba32, destination, width, height, pitch}, mirror, flip);
  });
}

// The destination takes 4 bytes per pixel, so 1920 columns need a pitch of at least 7680. A
// smaller one is refused before anything is written.
uint32_t ORVA_COLORSPACE_YV12_TO_ARGB32(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                        uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                        uint32_t pitch, uint32_t mirror, uint32_t flip, uint32_t /*reserved*/) {
  return Export([&] {
    return ConvertHostFrame({color::Yv12, source, sourceWidth, sourceHeight, sourcePitch},
                            {color::Rgba32, destination, width, height, pitch}, mirror, flip);
  });
}

// The destination pitch may be larger than the row, for hosts that align their rows. A row of 1366
// pixels takes 4098 bytes, and a pitch of 4100 works as well.
uint32_t ORVA_COLORSPACE_YUY2_TO_BGR24(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                       uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                       uint32_t pitch, uint32_t mirror, uint32_t flip) {
  return Export([&] {
    return ConvertHostFrame({color::Yuy2, source, sourceWidth, sourceHeight, sourcePitch},
                            {color::Bgr24, destination, width, height, pitch}, mirror, flip);
  });
}

// The two buffers must not share bytes of their planes. A conversion within one buffer returns
// InvalidArgument.
uint32_t ORVA_COLORSPACE_YV12_TO_BGR24(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                       uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                       uint32_t pitch, uint32_t mirror, uint32_t flip) {
  return Export([&] {
    return ConvertHostFrame({color::Yv12, source, sourceWidth, sourceHeight, sourcePitch},
                            {color::Bgr24, destination, width, height, pitch}, mirror, flip);
  });
}

// The samples are taken as BT.601 at every size, at 1920 x 1080 just as at 640 x 480.
uint32_t ORVA_COLORSPACE_YUY2_TO_RGB24(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                       uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                       uint32_t pitch, uint32_t mirror, uint32_t flip) {
  return Export([&] {
    return ConvertHostFrame({color::Yuy2, source, sourceWidth, sourceHeight, sourcePitch},
                            {color::Rgb24, destination, width, height, pitch}, mirror, flip);
  });
}

// Rows keep the order of the source in memory. A host that needs the bottom row first, as in a
// Windows bitmap with a positive height, has to set flip.
uint32_t ORVA_COLORSPACE_YV12_TO_RGB24(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                       uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                       uint32_t pitch, uint32_t mirror, uint32_t flip) {
  return Export([&] {
    return ConvertHostFrame({color::Yv12, source, sourceWidth, sourceHeight, sourcePitch},
                            {color::Rgb24, destination, width, height, pitch}, mirror, flip);
  });
}

// Both sides are YUV with the same matrix, so what changes is the layout: YUY2 has chroma in every
// row, while in YV12 two rows share it.
uint32_t ORVA_COLORSPACE_YUY2_TO_YV12(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                      uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                      uint32_t pitch, uint32_t mirror, uint32_t flip) {
  return Export([&] {
    return ConvertHostFrame({color::Yuy2, source, sourceWidth, sourceHeight, sourcePitch},
                            {color::Yv12, destination, width, height, pitch}, mirror, flip);
  });
}

// The frame grows from 12 to 16 bits per pixel. At 1920 x 1080 without padding, the source has
// 3110400 bytes and the destination needs 4147200.
uint32_t ORVA_COLORSPACE_YV12_TO_YUY2(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                      uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                      uint32_t pitch, uint32_t mirror, uint32_t flip) {
  return Export([&] {
    return ConvertHostFrame({color::Yv12, source, sourceWidth, sourceHeight, sourcePitch},
                            {color::Yuy2, destination, width, height, pitch}, mirror, flip);
  });
}

// UYVY needs the same pitch as YUY2, 2 bytes per pixel. Only the order within a pair of pixels
// differs, with chroma before luma.
uint32_t ORVA_COLORSPACE_YV12_TO_UYVY(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                      uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                      uint32_t pitch, uint32_t mirror, uint32_t flip) {
  return Export([&] {
    return ConvertHostFrame({color::Yv12, source, sourceWidth, sourceHeight, sourcePitch},
                            {color::Uyvy, destination, width, height, pitch}, mirror, flip);
  });
}

// The source pitch must include the share of the chroma plane. For 1920 columns of 2 bytes, the
// host passes 5760, of which 5760 / 3 * 2 = 3840 is the step between luma rows.
uint32_t ORVA_COLORSPACE_P010_TO_YV12(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                      uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                      uint32_t pitch, uint32_t mirror, uint32_t flip) {
  return Export([&] {
    return ConvertHostFrame({color::P010, source, sourceWidth, sourceHeight, sourcePitch},
                            {color::Yv12, destination, width, height, pitch}, mirror, flip);
  });
}

// Here it is the destination pitch that includes the chroma share. For 1280 columns, 3840 is
// right. The plain row size of 2560 would give a stride of 2560 / 3 * 2 = 1706, which is too
// short, so it is refused.
uint32_t ORVA_COLORSPACE_YV12_TO_P010(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                      uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                      uint32_t pitch, uint32_t mirror, uint32_t flip) {
  return Export([&] {
    return ConvertHostFrame({color::Yv12, source, sourceWidth, sourceHeight, sourcePitch},
                            {color::P010, destination, width, height, pitch}, mirror, flip);
  });
}

// Source and destination may be the same buffer if the pitches are equal too. The same address
// with another pitch counts as an overlap and is refused.
uint32_t ORVA_COLORSPACE_BGR24_TO_RGB24(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                        uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                        uint32_t pitch, uint32_t mirror, uint32_t flip) {
  return Export([&] {
    return SwapRedAndBlue({color::Bgr24, source, sourceWidth, sourceHeight, sourcePitch},
                          {color::Rgb24, destination, width, height, pitch}, mirror, flip);
  });
}

// The exchange is its own inverse, so this undoes ORVA_COLORSPACE_BGR24_TO_RGB24 when the size,
// mirror and flip are the same.
uint32_t ORVA_COLORSPACE_RGB24_TO_BGR24(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                        uint32_t sourcePitch, uint8_t* destination, uint32_t width, uint32_t height,
                                        uint32_t pitch, uint32_t mirror, uint32_t flip) {
  return Export([&] {
    return SwapRedAndBlue({color::Rgb24, source, sourceWidth, sourceHeight, sourcePitch},
                          {color::Bgr24, destination, width, height, pitch}, mirror, flip);
  });
}

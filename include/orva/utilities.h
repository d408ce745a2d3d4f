/* Operations on the host's frames, image files and packets, and on the machine's devices. */
#ifndef ORVA_UTILITIES_H
#define ORVA_UTILITIES_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Frames in the host's buffers. Rows count in the order in which they lie in memory. A pitch is the bytes of one row
 * of the first plane, and the other planes follow without a gap; for P010 it is 3 bytes a pixel and for P210 4, as a
 * row's share of the chroma counts too. Sizes must hold whole chroma samples, and the two frames must not overlap:
 * whatever doesn't fit is refused with ORVA_STATUS_INVALID_ARGUMENT. Reserved and unused values are not read. */

/* Conversions, by BT.601 in video range. ABGR32 is ORVA_COLOR_BGRA32 and ARGB32 is ORVA_COLOR_RGBA32; alpha is written
 * as 255. Nothing is scaled: a smaller destination gets the source's first rows and columns. `mirror` exchanges left
 * and right, `flip` writes the last row first. */
ORVA_API uint32_t ORVA_COLORSPACE_ABGR32_TO_YUY2(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                 uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                 uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);
ORVA_API uint32_t ORVA_COLORSPACE_ABGR32_TO_YV12(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                 uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                 uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);
ORVA_API uint32_t ORVA_COLORSPACE_BGR24_TO_YUY2(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);
ORVA_API uint32_t ORVA_COLORSPACE_BGR24_TO_YV12(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);
ORVA_API uint32_t ORVA_COLORSPACE_YUY2_TO_BGR24(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_BGR24(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);
ORVA_API uint32_t ORVA_COLORSPACE_YUY2_TO_RGB24(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_RGB24(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);
ORVA_API uint32_t ORVA_COLORSPACE_YUY2_TO_YV12(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                               uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                               uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_YUY2(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                               uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                               uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_UYVY(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                               uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                               uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);
ORVA_API uint32_t ORVA_COLORSPACE_P010_TO_YV12(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                               uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                               uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_P010(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                               uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                               uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);
ORVA_API uint32_t ORVA_COLORSPACE_YUY2_TO_ABGR32(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                 uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                 uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip,
                                                 uint32_t reserved);
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_ABGR32(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                 uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                 uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip,
                                                 uint32_t reserved);
ORVA_API uint32_t ORVA_COLORSPACE_YUY2_TO_ARGB32(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                 uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                 uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip,
                                                 uint32_t reserved);
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_ARGB32(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                 uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                 uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip,
                                                 uint32_t reserved);
/* These two also work in place. */
ORVA_API uint32_t ORVA_COLORSPACE_BGR24_TO_RGB24(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                 uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                 uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);
ORVA_API uint32_t ORVA_COLORSPACE_RGB24_TO_BGR24(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                 uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                 uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);

/* From one of the first three ORVA_STEREO_ layouts to another, YUY2 only. Both frames have the source's size. */
ORVA_API uint32_t ORVA_CONVERT_3D_STEREO_BUFFER(uint32_t colorSpace, uint32_t sourceLayout, const uint8_t* source,
                                                uint32_t width, uint32_t height, uint32_t sourcePitch, uint32_t layout,
                                                uint8_t* destination, uint32_t unusedWidth, uint32_t unusedHeight,
                                                uint32_t pitch, uint32_t swapEyes);
/* Packed RGB, YUY2, UYVY, YV12, I420, NV12, YV24, Y800, P010, P210 or Y416. */
ORVA_API uint32_t ORVA_RESIZE_VIDEO_BUFFER(uint32_t colorSpace, const uint8_t* source, uint32_t sourceWidth,
                                           uint32_t sourceHeight, uint32_t sourcePitch, uint8_t* destination,
                                           uint32_t width, uint32_t height, uint32_t pitch);
/* Rotation and warp take packed RGB, YUY2, UYVY, YV12, I420, NV12 and YV24. What the frame leaves uncovered becomes
 * black, with 32 bits transparent. Rotation is clockwise about the centre; the boundary is the smallest even size that
 * holds all of the turned frame. */
ORVA_API uint32_t ORVA_GET_ROTATE_VIDEO_BUFFER_BOUNDARY(uint32_t sourceWidth, uint32_t sourceHeight, uint32_t* width,
                                                        uint32_t* height, double degrees);
ORVA_API uint32_t ORVA_ROTATE_VIDEO_BUFFER(uint32_t colorSpace, const uint8_t* source, uint32_t sourceWidth,
                                           uint32_t sourceHeight, uint32_t sourcePitch, uint8_t* destination,
                                           uint32_t width, uint32_t height, uint32_t pitch, double degrees,
                                           uint32_t reserved1, uint32_t reserved2, uint32_t reserved3);
/* The source's top left, top right, bottom right and bottom left corner go to these four places of the destination,
 * in perspective. Fails when three of them lie on a line. */
ORVA_API uint32_t ORVA_WARP_VIDEO_BUFFER(uint32_t colorSpace, const uint8_t* source, uint32_t sourceWidth,
                                         uint32_t sourceHeight, uint32_t sourcePitch, uint8_t* destination,
                                         uint32_t width, uint32_t height, uint32_t pitch, int32_t x0, int32_t y0,
                                         int32_t x1, int32_t y1, int32_t x2, int32_t y2, int32_t x3, int32_t y3,
                                         void* reserved1, void* reserved2, uint32_t reserved3);

/* A snapshot of a frame without padding; packed RGB is read as B, G, R with the bottom row first, whichever of its
 * codes is given. A crop or output size of 0 means all of the frame at its own size. The encoded image goes to the file
 * unless the name is null, and to `image` unless that is null: `imageSize` is its capacity on entry and the encoded
 * size on return, with ORVA_STATUS_BUFFER_TOO_SMALL when it didn't fit. The JPG form writes JPEG, PNG, TIFF or WebP by
 * the name, with a quality of 0..100. `done` may be null; it is called before the function returns, with a null handle.
 */
typedef void (*ORVA_BUFFER_SNAPSHOT_DONE_CALLBACK)(void* handle, const char* fileName, void* user);
ORVA_API uint32_t ORVA_SNAPSHOT_BUFFER_TO_BMP_EX(const char* fileName, uint32_t colorSpace, const uint8_t* frame,
                                                 uint32_t width, uint32_t height, uint32_t unusedPitch, uint32_t cropX,
                                                 uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                                 uint32_t outputWidth, uint32_t outputHeight, uint32_t reserved,
                                                 uint32_t unused, uint8_t* image, uint32_t* imageSize,
                                                 ORVA_BUFFER_SNAPSHOT_DONE_CALLBACK done, void* user);
ORVA_API uint32_t ORVA_SNAPSHOT_BUFFER_TO_JPG_EX(const char* fileName, uint32_t colorSpace, const uint8_t* frame,
                                                 uint32_t width, uint32_t height, uint32_t unusedPitch, uint32_t cropX,
                                                 uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                                 uint32_t outputWidth, uint32_t outputHeight, uint32_t quality,
                                                 uint32_t reserved, uint32_t unused, uint8_t* image,
                                                 uint32_t* imageSize, ORVA_BUFFER_SNAPSHOT_DONE_CALLBACK done,
                                                 void* user);
/* Reads a .BMP (of 24 or 32 bits), .JPG, .PNG or .TIF file as ORVA_COLOR_BGR24 or, with transparency, _BGRA32, bottom
 * row first. `size` is the buffer's capacity on entry and the image's size on return; a null buffer asks for them
 * (ORVA_STATUS_BUFFER_TOO_SMALL). */
ORVA_API uint32_t ORVA_LOAD_PICTURE_BUFFER(const char* fileName, uint32_t* colorSpace, uint8_t* buffer, uint32_t* size,
                                           uint32_t* width, uint32_t* height, uint32_t* pitch);

/* Compressed video with start codes. The temporal layer of the first H.264 frame, 0 in a stream without layers. */
ORVA_API uint32_t ORVA_GET_H264_BUFFER_LAYER_ID(const uint8_t* buffer, uint32_t size, uint32_t* layer);
/* Matrix and range from the H.264 or H.265 parameter sets; without them `colorKind` stays as it is. Every matrix but
 * BT.601 counts as BT.709. */
enum {
  ORVA_COLOR_KIND_BT709_FULL = 0,
  ORVA_COLOR_KIND_BT709_LIMITED = 1,
  ORVA_COLOR_KIND_BT601_FULL = 4,
  ORVA_COLOR_KIND_BT601_LIMITED = 5
};
ORVA_API uint32_t ORVA_GET_H264_BUFFER_COLOR_INFO(const uint8_t* buffer, uint32_t size, uint32_t* colorKind);

/* The audio outputs from index 0 on, until ORVA_STATUS_END. The library owns the names. */
ORVA_API uint32_t ORVA_SOUNDRENDERER_ENUMERATION(const char** name, uint32_t index);
ORVA_API uint32_t ORVA_SOUNDRENDERER_ENUMERATION_W(const char16_t** name, uint32_t index);
/* Switches the USB devices with this product name on or off, or, when it is null, those with these two ids. The process
 * needs the right to do so. Recovering a device's firmware is not possible on this system, and fails. */
ORVA_API uint32_t ORVA_SYSTEM_ENABLE_HARDWARE_DEVICE(uint32_t vendor, uint32_t product, const char* name);
ORVA_API uint32_t ORVA_SYSTEM_DISABLE_HARDWARE_DEVICE(uint32_t vendor, uint32_t product, const char* name);
ORVA_API uint32_t ORVA_SYSTEM_RECOVER_HARDWARE_DEVICE(uint32_t vendor, uint32_t product, uint32_t first,
                                                      uint32_t second);
/* Where the perspective that takes quadrilateral A to B takes a point; each corner and point is x, y. Single precision.
 * Fails when three corners lie on a line. */
ORVA_API uint32_t ORVA_MATRIX_QUAD_MAPPING(const double quadA[8], const double quadB[8], const double point[2],
                                           double mapped[2]);
/* A handle as a number, for hosts that keep handles in 64-bit integers. Not a status. */
ORVA_API int64_t ORVA_HELPER_OBJPTR(void* handle);

#ifdef __cplusplus
}
#endif

#endif

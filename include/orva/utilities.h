/** @file
 * Operations on your frames, image files and packets, and on the machine's devices. They need no object and
 * work on the caller's thread.
 *
 * Frames lie as @ref color_spaces describes, and rows count in the order in which they lie in memory. A *pitch* is
 * the bytes of one row of the first plane, padding included, and never 0; the other planes follow without a gap.
 * For P010 it is 3 bytes a pixel and for P210 4, as a row's share of the chroma counts too; for YV12 and I420 it is
 * even. Sizes are 1..32768 and must hold whole chroma samples, a frame has less than 2 GiB, and the two frames of a
 * call must not overlap: whatever doesn't fit is refused with #ORVA_STATUS_INVALID_ARGUMENT. */
#ifndef ORVA_UTILITIES_H
#define ORVA_UTILITIES_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/** @name Color conversions
 * By BT.601 in video range, at every size: HD frames from other calls go by BT.709. In the names, ABGR32 is
 * #ORVA_COLOR_BGRA32 and ARGB32 is #ORVA_COLOR_RGBA32; alpha is written as 255. Nothing is scaled.
 * @{ */

/** Converts #ORVA_COLOR_BGRA32 to #ORVA_COLOR_YUY2.
 * @param source,sourceWidth,sourceHeight,sourcePitch The frame that is read, its size and its pitch.
 * @param[out] destination The frame that is written.
 * @param width,height,pitch Its size, at most the source's, and its pitch. A smaller one gets the source's first
 *   rows and columns.
 * @param mirror 1 exchanges left and right.
 * @param flip 1 writes the last row first, as is needed between YUV and RGB that lies bottom row first.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_COLORSPACE_ABGR32_TO_YUY2(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                 uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                 uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);

/** Converts #ORVA_COLOR_BGRA32 to #ORVA_COLOR_YV12.
 * @param source,sourceWidth,sourceHeight,sourcePitch,destination,width,height,pitch As for
 *   ORVA_COLORSPACE_ABGR32_TO_YUY2().
 * @param mirror,flip Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_COLORSPACE_ABGR32_TO_YV12(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                 uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                 uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);

/** Converts #ORVA_COLOR_BGR24 to #ORVA_COLOR_YUY2.
 * @param source,sourceWidth,sourceHeight,sourcePitch,destination,width,height,pitch As for
 *   ORVA_COLORSPACE_ABGR32_TO_YUY2().
 * @param mirror,flip Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_COLORSPACE_BGR24_TO_YUY2(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);

/** Converts #ORVA_COLOR_BGR24 to #ORVA_COLOR_YV12.
 * @param source,sourceWidth,sourceHeight,sourcePitch,destination,width,height,pitch As for
 *   ORVA_COLORSPACE_ABGR32_TO_YUY2().
 * @param mirror,flip Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_COLORSPACE_BGR24_TO_YV12(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);

/** Converts #ORVA_COLOR_YUY2 to #ORVA_COLOR_BGR24.
 * @param source,sourceWidth,sourceHeight,sourcePitch,destination,width,height,pitch As for
 *   ORVA_COLORSPACE_ABGR32_TO_YUY2().
 * @param mirror,flip Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_COLORSPACE_YUY2_TO_BGR24(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);

/** Converts #ORVA_COLOR_YV12 to #ORVA_COLOR_BGR24.
 * @param source,sourceWidth,sourceHeight,sourcePitch,destination,width,height,pitch As for
 *   ORVA_COLORSPACE_ABGR32_TO_YUY2().
 * @param mirror,flip Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_BGR24(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);

/** Converts #ORVA_COLOR_YUY2 to #ORVA_COLOR_RGB24.
 * @param source,sourceWidth,sourceHeight,sourcePitch,destination,width,height,pitch As for
 *   ORVA_COLORSPACE_ABGR32_TO_YUY2().
 * @param mirror,flip Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_COLORSPACE_YUY2_TO_RGB24(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);

/** Converts #ORVA_COLOR_YV12 to #ORVA_COLOR_RGB24.
 * @param source,sourceWidth,sourceHeight,sourcePitch,destination,width,height,pitch As for
 *   ORVA_COLORSPACE_ABGR32_TO_YUY2().
 * @param mirror,flip Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_RGB24(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);

/** Converts #ORVA_COLOR_YUY2 to #ORVA_COLOR_YV12.
 * @param source,sourceWidth,sourceHeight,sourcePitch,destination,width,height,pitch As for
 *   ORVA_COLORSPACE_ABGR32_TO_YUY2().
 * @param mirror,flip Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_COLORSPACE_YUY2_TO_YV12(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                               uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                               uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);

/** Converts #ORVA_COLOR_YV12 to #ORVA_COLOR_YUY2.
 * @param source,sourceWidth,sourceHeight,sourcePitch,destination,width,height,pitch As for
 *   ORVA_COLORSPACE_ABGR32_TO_YUY2().
 * @param mirror,flip Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_YUY2(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                               uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                               uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);

/** Converts #ORVA_COLOR_YV12 to #ORVA_COLOR_UYVY.
 * @param source,sourceWidth,sourceHeight,sourcePitch,destination,width,height,pitch As for
 *   ORVA_COLORSPACE_ABGR32_TO_YUY2().
 * @param mirror,flip Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_UYVY(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                               uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                               uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);

/** Converts #ORVA_COLOR_P010 to #ORVA_COLOR_YV12.
 * @param source,sourceWidth,sourceHeight,sourcePitch,destination,width,height,pitch As for
 *   ORVA_COLORSPACE_ABGR32_TO_YUY2().
 * @param mirror,flip Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_COLORSPACE_P010_TO_YV12(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                               uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                               uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);

/** Converts #ORVA_COLOR_YV12 to #ORVA_COLOR_P010.
 * @param source,sourceWidth,sourceHeight,sourcePitch,destination,width,height,pitch As for
 *   ORVA_COLORSPACE_ABGR32_TO_YUY2().
 * @param mirror,flip Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_P010(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                               uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                               uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);

/** Converts #ORVA_COLOR_YUY2 to #ORVA_COLOR_BGRA32.
 * @param source,sourceWidth,sourceHeight,sourcePitch,destination,width,height,pitch As for
 *   ORVA_COLORSPACE_ABGR32_TO_YUY2().
 * @param mirror,flip Likewise.
 * @param reserved No effect.
 * @return As there. */
ORVA_API uint32_t ORVA_COLORSPACE_YUY2_TO_ABGR32(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                 uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                 uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip,
                                                 uint32_t reserved);

/** Converts #ORVA_COLOR_YV12 to #ORVA_COLOR_BGRA32.
 * @param source,sourceWidth,sourceHeight,sourcePitch,destination,width,height,pitch As for
 *   ORVA_COLORSPACE_ABGR32_TO_YUY2().
 * @param mirror,flip Likewise.
 * @param reserved No effect.
 * @return As there. */
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_ABGR32(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                 uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                 uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip,
                                                 uint32_t reserved);

/** Converts #ORVA_COLOR_YUY2 to #ORVA_COLOR_RGBA32.
 * @param source,sourceWidth,sourceHeight,sourcePitch,destination,width,height,pitch As for
 *   ORVA_COLORSPACE_ABGR32_TO_YUY2().
 * @param mirror,flip Likewise.
 * @param reserved No effect.
 * @return As there. */
ORVA_API uint32_t ORVA_COLORSPACE_YUY2_TO_ARGB32(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                 uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                 uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip,
                                                 uint32_t reserved);

/** Converts #ORVA_COLOR_YV12 to #ORVA_COLOR_RGBA32.
 * @param source,sourceWidth,sourceHeight,sourcePitch,destination,width,height,pitch As for
 *   ORVA_COLORSPACE_ABGR32_TO_YUY2().
 * @param mirror,flip Likewise.
 * @param reserved No effect.
 * @return As there. */
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_ARGB32(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                 uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                 uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip,
                                                 uint32_t reserved);

/** Converts #ORVA_COLOR_BGR24 to #ORVA_COLOR_RGB24. It also works in place, with the same pointer and pitch for both
 * frames.
 * @param source,sourceWidth,sourceHeight,sourcePitch,destination,width,height,pitch As for
 *   ORVA_COLORSPACE_ABGR32_TO_YUY2().
 * @param mirror,flip Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_COLORSPACE_BGR24_TO_RGB24(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                 uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                 uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);

/** Converts #ORVA_COLOR_RGB24 to #ORVA_COLOR_BGR24. It also works in place, with the same pointer and pitch for both
 * frames.
 * @param source,sourceWidth,sourceHeight,sourcePitch,destination,width,height,pitch As for
 *   ORVA_COLORSPACE_ABGR32_TO_YUY2().
 * @param mirror,flip Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_COLORSPACE_RGB24_TO_BGR24(const uint8_t* source, uint32_t sourceWidth, uint32_t sourceHeight,
                                                 uint32_t sourcePitch, uint8_t* destination, uint32_t width,
                                                 uint32_t height, uint32_t pitch, uint32_t mirror, uint32_t flip);

/** @} */

/** @name Geometry
 * Both frames of a call have the same color space.
 * @{ */

/** Brings the two eyes of a frame from one layout into another, scaling each as needed.
 * @param colorSpace #ORVA_COLOR_YUY2 only.
 * @param sourceLayout,layout Of the source and the destination: #ORVA_STEREO_SIDE_BY_SIDE, for which the width is a
 *   multiple of 4, or #ORVA_STEREO_TOP_AND_BOTTOM or #ORVA_STEREO_ALTERNATE_ROWS, for which the height is even.
 * @param source,sourcePitch The frame that is read, and its pitch.
 * @param width,height The size of both frames.
 * @param[out] destination The frame that is written.
 * @param reservedWidth,reservedHeight No effect.
 * @param pitch Of the destination.
 * @param swapEyes 1 exchanges the left and the right eye.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_CONVERT_3D_STEREO_BUFFER(uint32_t colorSpace, uint32_t sourceLayout, const uint8_t* source,
                                                uint32_t width, uint32_t height, uint32_t sourcePitch, uint32_t layout,
                                                uint8_t* destination, uint32_t reservedWidth, uint32_t reservedHeight,
                                                uint32_t pitch, uint32_t swapEyes);

/** Scales a frame to another size, stretching it if the proportions differ. The colors keep their matrix, which the
 * library tells by the size: so feed SD video in its own size, rather than scale it to HD before.
 * @param colorSpace Any `ORVA_COLOR_` value of @ref color_spaces.
 * @param source,sourceWidth,sourceHeight,sourcePitch The frame that is read, its size and its pitch.
 * @param[out] destination The frame that is written.
 * @param width,height,pitch Its size and its pitch.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_RESIZE_VIDEO_BUFFER(uint32_t colorSpace, const uint8_t* source, uint32_t sourceWidth,
                                           uint32_t sourceHeight, uint32_t sourcePitch, uint8_t* destination,
                                           uint32_t width, uint32_t height, uint32_t pitch);

/** Gives the smallest even size that holds all of a turned frame.
 * @param sourceWidth,sourceHeight The size before the turn.
 * @param[out] width,height The size for the destination of ORVA_ROTATE_VIDEO_BUFFER().
 * @param degrees Any finite angle.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_ROTATE_VIDEO_BUFFER_BOUNDARY(uint32_t sourceWidth, uint32_t sourceHeight, uint32_t* width,
                                                        uint32_t* height, double degrees);

/** Turns a frame about its centre, which goes to the centre of the destination. Nothing is scaled. What the frame
 * leaves uncovered becomes black, with 32 bits transparent.
 * @param colorSpace Packed RGB, YUY2, UYVY, YV12, I420, NV12 or YV24.
 * @param source,sourceWidth,sourceHeight,sourcePitch The frame that is read, its size and its pitch.
 * @param[out] destination The frame that is written.
 * @param width,height,pitch Its size, of any proportions, and its pitch.
 * @param degrees Clockwise for a frame that lies top row first; any finite angle.
 * @param reserved1,reserved2,reserved3 No effect.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_ROTATE_VIDEO_BUFFER(uint32_t colorSpace, const uint8_t* source, uint32_t sourceWidth,
                                           uint32_t sourceHeight, uint32_t sourcePitch, uint8_t* destination,
                                           uint32_t width, uint32_t height, uint32_t pitch, double degrees,
                                           uint32_t reserved1, uint32_t reserved2, uint32_t reserved3);

/** Draws a frame in perspective onto a quadrilateral. What it leaves uncovered becomes black, with 32 bits
 * transparent.
 * @param x0,y0,x1,y1,x2,y2,x3,y3 The places in the destination, in pixels, for the source's top left, top right,
 *   bottom right and bottom left corner. They may lie outside it.
 * @param colorSpace,source,sourceWidth,sourceHeight,sourcePitch,destination,width,height As for
 *   ORVA_ROTATE_VIDEO_BUFFER().
 * @param pitch Likewise.
 * @param reserved1,reserved2,reserved3 No effect.
 * @return #ORVA_STATUS_FAILED when three corners lie on a line. */
ORVA_API uint32_t ORVA_WARP_VIDEO_BUFFER(uint32_t colorSpace, const uint8_t* source, uint32_t sourceWidth,
                                         uint32_t sourceHeight, uint32_t sourcePitch, uint8_t* destination,
                                         uint32_t width, uint32_t height, uint32_t pitch, int32_t x0, int32_t y0,
                                         int32_t x1, int32_t y1, int32_t x2, int32_t y2, int32_t x3, int32_t y3,
                                         void* reserved1, void* reserved2, uint32_t reserved3);

/** Says where the perspective that takes one quadrilateral to another takes a point. It works in single precision.
 * @param quadA,quadB The four corners of each as x, y, in the same order.
 * @param point x and y in the plane of `quadA`.
 * @param[out] mapped x and y in the plane of `quadB`.
 * @return #ORVA_STATUS_FAILED when three corners lie on a line, or the point goes to infinity. */
ORVA_API uint32_t ORVA_MATRIX_QUAD_MAPPING(const double quadA[8], const double quadB[8], const double point[2],
                                           double mapped[2]);

/** @} */

/** @name Image files
 * @{ */

/** The image is made. It is called on the caller's thread, before the snapshot function returns.
 * @param handle Always null.
 * @param fileName As given; it may be null.
 * @param user As given. */
typedef void (*ORVA_BUFFER_SNAPSHOT_DONE_CALLBACK)(void* handle, const char* fileName, void* user);

/** Encodes a frame as a BMP image, into a file, a buffer or both.
 * @param fileName The file, which is replaced; with the extension .DCM it is a DICOM image. Null or empty for none.
 * @param colorSpace Any `ORVA_COLOR_` value. Packed RGB is read as B, G, R with the bottom row first, whichever of
 *   its codes is given.
 * @param frame,width,height The frame and its size.
 * @param pitch Only that of a picture from ORVA_LOAD_PICTURE_BUFFER() has an effect: 24-bit rows, padded to a multiple
 *   of 4 bytes. With any other value, such as 0, the frame has no padding.
 * @param reserved1,reserved2 No effect.
 * @param cropX,cropY,cropWidth,cropHeight The part to take, which lies inside the frame; a size of 0 for all of it.
 * @param outputWidth,outputHeight The size that it is stretched to, at most as many pixels as 16384 x 8192. A 0 follows
 *   from the other one; both 0: its own size.
 * @param[out] image Gets the encoded image; null for none.
 * @param[in,out] imageSize On entry the bytes that `image` holds, on return those of the encoded image. It may be
 *   null when there is a file and no `image`.
 * @param done Called on success, and also when only the file could take the image; may be null.
 * @param user Handed to `done`.
 * @return #ORVA_STATUS_BUFFER_TOO_SMALL, with the needed size, when `image` is too small or there is neither
 *   `image` nor a file; the file is written all the same. #ORVA_STATUS_FAILED when the file can't be written. */
ORVA_API uint32_t ORVA_SNAPSHOT_BUFFER_TO_BMP_EX(const char* fileName, uint32_t colorSpace, const uint8_t* frame,
                                                 uint32_t width, uint32_t height, uint32_t pitch, uint32_t cropX,
                                                 uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                                 uint32_t outputWidth, uint32_t outputHeight, uint32_t reserved1,
                                                 uint32_t reserved2, uint8_t* image, uint32_t* imageSize,
                                                 ORVA_BUFFER_SNAPSHOT_DONE_CALLBACK done, void* user);

/** ORVA_SNAPSHOT_BUFFER_TO_BMP_EX() for compressed images.
 * @param fileName Its extension chooses .JPG, .PNG, .TIF, .WEBP or .DCM, in either case. A name that has none of
 *   these words, and no name, gives JPEG.
 * @param quality 0..100, for JPEG and WebP; the others are lossless.
 * @param colorSpace,frame,width,height,pitch,cropX,cropY,cropWidth,cropHeight As there.
 * @param outputWidth,outputHeight,reserved1,reserved2,image,imageSize,done,user Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_SNAPSHOT_BUFFER_TO_JPG_EX(const char* fileName, uint32_t colorSpace, const uint8_t* frame,
                                                 uint32_t width, uint32_t height, uint32_t pitch, uint32_t cropX,
                                                 uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                                 uint32_t outputWidth, uint32_t outputHeight, uint32_t quality,
                                                 uint32_t reserved1, uint32_t reserved2, uint8_t* image,
                                                 uint32_t* imageSize, ORVA_BUFFER_SNAPSHOT_DONE_CALLBACK done,
                                                 void* user);

/** Reads an image file as packed RGB, bottom row first. A JPEG is upright, however the phone was held.
 * @param fileName A .BMP (of 24 or 32 bits), .JPG, .PNG or .TIF file. It may be one of the others than its name says.
 * @param[out] colorSpace #ORVA_COLOR_BGR24 or, for an image with transparency, #ORVA_COLOR_BGRA32.
 * @param[out] buffer Gets the pixels; null asks for their size.
 * @param[in,out] size On entry the bytes that `buffer` holds; on return those of the image.
 * @param[out] width,height,pitch Its size, and the bytes from row to row, which may include padding.
 * @return #ORVA_STATUS_BUFFER_TOO_SMALL for a null or too small buffer, and only `size` is written;
 *   #ORVA_STATUS_FAILED when the file can't be read or holds something else; #ORVA_STATUS_NOT_SUPPORTED for another
 *   extension or depth. */
ORVA_API uint32_t ORVA_LOAD_PICTURE_BUFFER(const char* fileName, uint32_t* colorSpace, uint8_t* buffer, uint32_t* size,
                                           uint32_t* width, uint32_t* height, uint32_t* pitch);

/** @} */

/** @name Compressed video
 * @{ */

/** Gives the temporal layer of the first H.264 frame in a buffer.
 * @param buffer,size Video with start codes, and its bytes.
 * @param[out] layer From 0; 0 in a stream without layers.
 * @return #ORVA_STATUS_FAILED when the buffer holds no frame. */
ORVA_API uint32_t ORVA_GET_H264_BUFFER_LAYER_ID(const uint8_t* buffer, uint32_t size, uint32_t* layer);

/** Matrix and range of YUV video. */
enum {
  ORVA_COLOR_KIND_BT709_FULL = 0,    /**< BT.709, luma 0..255 */
  ORVA_COLOR_KIND_BT709_LIMITED = 1, /**< BT.709, luma 16..235 */
  ORVA_COLOR_KIND_BT601_FULL = 4,    /**< BT.601, luma 0..255 */
  ORVA_COLOR_KIND_BT601_LIMITED = 5  /**< BT.601, luma 16..235 */
};

/** Reads matrix and range from the parameter sets of H.264 or H.265. Every matrix but BT.601 counts as BT.709.
 * @param buffer,size Video with start codes, usually a key frame, and its bytes.
 * @param[in,out] colorKind An `ORVA_COLOR_KIND_` value. Without parameter sets it stays as it is, and the call
 *   succeeds.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_H264_BUFFER_COLOR_INFO(const uint8_t* buffer, uint32_t size, uint32_t* colorKind);

/** @} */

/** @name The machine's devices
 * @{ */

/** Gives the name of an audio output. The calls that choose a sound renderer take its index plus one.
 * @param[out] name Owned by the library and valid until the process ends; null after the last.
 * @param index From 0.
 * @return #ORVA_STATUS_END after the last. */
ORVA_API uint32_t ORVA_SOUNDRENDERER_ENUMERATION(const char** name, uint32_t index);

/** ORVA_SOUNDRENDERER_ENUMERATION() with a UTF-16 name.
 * @param name,index As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SOUNDRENDERER_ENUMERATION_W(const char16_t** name, uint32_t index);

/** Switches USB devices on, through the kernel's authorisation in sysfs. The process needs the right to write there.
 * It has never run on real hardware.
 * @param vendor,product The two USB ids, used when `name` is null.
 * @param name The product name that the devices report, or null. All that match are switched.
 * @return #ORVA_STATUS_FAILED without such a device or without the right. */
ORVA_API uint32_t ORVA_SYSTEM_ENABLE_HARDWARE_DEVICE(uint32_t vendor, uint32_t product, const char* name);

/** Switches USB devices off, until ORVA_SYSTEM_ENABLE_HARDWARE_DEVICE() switches them on again.
 * @param vendor,product,name As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SYSTEM_DISABLE_HARDWARE_DEVICE(uint32_t vendor, uint32_t product, const char* name);

/** Never succeeds here: taking a USB device back to its spare firmware needs a protocol of its maker.
 * @param vendor,product The two USB ids.
 * @param reserved1,reserved2 No effect.
 * @return Always #ORVA_STATUS_FAILED. */
ORVA_API uint32_t ORVA_SYSTEM_RECOVER_HARDWARE_DEVICE(uint32_t vendor, uint32_t product, uint32_t reserved1,
                                                      uint32_t reserved2);

/** @} */

/** Gives a handle as a number, for programs that keep handles in 64-bit integers.
 * @param handle Of any kind; it is not checked.
 * @return The number. This is not a status. */
ORVA_API int64_t ORVA_HELPER_OBJPTR(void* handle);

#ifdef __cplusplus
}
#endif

#endif

/* Overlays (OSD) and chroma key. */
#ifndef ORVA_OVERLAY_H
#define ORVA_OVERLAY_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Every video source has 512 overlay objects, drawn in the order of their numbers. Each is on a stage 0..2, which says
 * how early in a frame's path it is drawn, and is shown for `duration` seconds from the first frame it meets (0:
 * without end). Positions are in pixels from the frame's top left corner and may lie outside it. `transparency` and
 * `alpha` run from 0, which hides the object, to 255, opaque. An object has at most the pixels of a frame of 8192 x
 * 4320. */
enum { ORVA_OSD_OBJECTS = 512, ORVA_OSD_STAGES = 3 };
/* The first three can be added up; strikeout stands alone. */
enum {
  ORVA_FONT_REGULAR = 0,
  ORVA_FONT_BOLD = 1,
  ORVA_FONT_ITALIC = 2,
  ORVA_FONT_UNDERLINE = 4,
  ORVA_FONT_STRIKEOUT = 8
};
enum { ORVA_TEXT_ALIGN_LEFT = 0, ORVA_TEXT_ALIGN_CENTER = 1, ORVA_TEXT_ALIGN_RIGHT = 2 };
#define ORVA_KEY_NONE 0xFFFFFFFFu
#define ORVA_KEY_GREEN 0x00FF00u
#define ORVA_KEY_BLUE 0xFF0000u

/* Of a capture device; a clone view stands for its device. The preview callback and snapshots see stage 0, recordings
 * stages 0 and 1, windows and clone views all three. */

/* Puts the top left corner of what the object shows at (x, y). The duration counts from when it was first shown. */
ORVA_API uint32_t ORVA_MOVE_OSD_OBJECT(void* device, uint32_t object, int32_t x, int32_t y, uint32_t stage,
                                       double duration);

/* The size in pixels that a text needs. */
ORVA_API uint32_t ORVA_GET_OSD_TEXT_BOUNDARY(void* device, uint32_t object, const char* text, const char* fontName,
                                             uint32_t fontStyle, uint32_t fontSize, uint32_t* width, uint32_t* height);
ORVA_API uint32_t ORVA_GET_OSD_TEXT_BOUNDARY_W(void* device, uint32_t object, const char16_t* text,
                                               const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                               uint32_t* width, uint32_t* height);

/* Text on a box. A width or height below 1 is that of the text; (textX, textY) moves the text inside the box. An
 * unknown font gives the system's sans-serif font; fontSize is in points. textColor and backgroundColor are 0xAARRGGBB,
 * and their alphas are scaled by `transparency`. An empty text hides the object; setting an unchanged text again is
 * cheap. ORVA_STATUS_END when the box is too large. */
ORVA_API uint32_t ORVA_SET_OSD_TEXT(void* device, uint32_t object, int32_t x, int32_t y, int32_t width, int32_t height,
                                    const char* text, const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                    uint32_t textColor, uint32_t backgroundColor, uint32_t transparency, int32_t textX,
                                    int32_t textY, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_TEXT_W(void* device, uint32_t object, int32_t x, int32_t y, int32_t width,
                                      int32_t height, const char16_t* text, const char16_t* fontName,
                                      uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                      uint32_t backgroundColor, uint32_t transparency, int32_t textX, int32_t textY,
                                      uint32_t stage, double duration);

/* With an outline and an alignment. outlineColor is 0xAABBGGRR (red in the low byte) and is not scaled by
 * `transparency`. The outline is a stroke of 0..255 pixels along the edge of the letters, under the background. */
ORVA_API uint32_t ORVA_SET_OSD_TEXT_EX(void* device, uint32_t object, int32_t x, int32_t y, int32_t width,
                                       int32_t height, const char* text, const char* fontName, uint32_t fontStyle,
                                       uint32_t fontSize, uint32_t textColor, uint32_t backgroundColor,
                                       uint32_t outlineColor, uint32_t outlineWidth, uint32_t transparency,
                                       int32_t textX, int32_t textY, uint32_t alignment, uint32_t stage,
                                       double duration);
ORVA_API uint32_t ORVA_SET_OSD_TEXT_EX_W(void* device, uint32_t object, int32_t x, int32_t y, int32_t width,
                                         int32_t height, const char16_t* text, const char16_t* fontName,
                                         uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                         uint32_t backgroundColor, uint32_t outlineColor, uint32_t outlineWidth,
                                         uint32_t transparency, int32_t textX, int32_t textY, uint32_t alignment,
                                         uint32_t stage, double duration);

/* An image file, scaled to width x height (below 1: its own). The file extension gives the type: .BMP, .JPG, .PNG or
 * .TIF (a .BMP needs 24 or 32 bits a pixel), an animated .GIF, or an .INI file that lists a sequence:
 *
 *   [OUTLINE]
 *   ; video frames for each image, and whether it repeats; "name.ini" may set these two for "name.gif"
 *   SPEED=5
 *   LOOP=1
 *   LENGTH=2
 *   FILENAME.0=/pictures/first.png
 *   FILENAME.1=/pictures/second.png
 *
 * An animation that does not repeat ends before its last image. All its images are held in memory, 512 MiB at most.
 * A null or empty name hides the object, and so does a file that can't be read, with ORVA_STATUS_FAILED.
 * ORVA_STATUS_NOT_SUPPORTED for another kind or depth, or what is too large. A sequence is shown without the images
 * that fail, unless its last one does. */
ORVA_API uint32_t ORVA_SET_OSD_PICTURE(void* device, uint32_t object, int32_t x, int32_t y, int32_t width,
                                       int32_t height, const char* fileName, uint32_t transparency, uint32_t stage,
                                       double duration);

/* A raw frame of the host's: YUY2, YV12, I420, YV24 or packed RGB. It is copied before the call returns; null hides the
 * object. Packed RGB lies top row first, but bottom row first where the device captures RGB or the recorder's own
 * color space is RGB. A target size of 0 is the buffer's, a negative one mirrors. stride 0: tightly packed.
 * `mask`, if not null, has a byte for each pixel of the target: 0 keeps it, 255 hides it.
 *
 * keyColor (0x00BBGGRR) makes a color transparent, except in buffers of 32 bits, which bring their own alpha:
 * - ORVA_KEY_GREEN and ORVA_KEY_BLUE take the pixels in which that primary exceeds both others by keyThreshold (try
 *   32). cleanUpLevel 1 or 2 softens the edge. removeSpill takes a cast above spillThreshold out of the subject;
 *   before green, a threshold below about 50 turns skin pink.
 * - Any other color takes the pixels near it: the higher keyThreshold (0..127), the nearer they must be.
 * - With the setting usesSoftMatting every color is keyed softly by hue: keyThreshold (0..50) widens the range of hues,
 *   cleanUpLevel (0..5) softens the edge, spillThreshold (0..98) takes more of the cast out. */
ORVA_API uint32_t ORVA_SET_OSD_BUFFER(void* device, uint32_t object, int32_t x, int32_t y, int32_t targetWidth,
                                      int32_t targetHeight, uint32_t colorSpace, const uint8_t* buffer, uint32_t width,
                                      uint32_t height, uint32_t stride, uint32_t alpha, uint32_t keyColor,
                                      int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill,
                                      int32_t spillThreshold, const uint8_t* mask, uint32_t stage, double duration);

/* With a crop (used when it has a width and a height) and a border in borderColor (0x00BBGGRR). Without a key the
 * border is a frame outside the target rectangle; with a green or blue key and a clean-up level it is an outline of up
 * to 255 pixels around the subject. */
ORVA_API uint32_t ORVA_SET_OSD_BUFFER_EX(void* device, uint32_t object, int32_t x, int32_t y, int32_t targetWidth,
                                         int32_t targetHeight, uint32_t colorSpace, const uint8_t* buffer,
                                         uint32_t width, uint32_t height, uint32_t stride, uint32_t cropX,
                                         uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t borderColor,
                                         uint32_t borderWidth, uint32_t alpha, uint32_t keyColor, int32_t keyThreshold,
                                         uint32_t cleanUpLevel, uint32_t removeSpill, int32_t spillThreshold,
                                         const uint8_t* mask, uint32_t stage, double duration);

/* The same for a recorder of the host's buffers. Stages 0 and 1 are recorded, stage 2 is only previewed; the host's
 * buffer is never written. ORVA_STATUS_NOT_USABLE while no recorder is started and no other object of the library
 * exists. */
ORVA_API uint32_t ORVA_MOVE_OSD_SHARE_RECORD_OBJECT(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                    uint32_t stage, double duration);
ORVA_API uint32_t ORVA_GET_OSD_SHARE_RECORD_TEXT_BOUNDARY(uint32_t recorder, uint32_t object, const char* text,
                                                          const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                          uint32_t* width, uint32_t* height);
ORVA_API uint32_t ORVA_GET_OSD_SHARE_RECORD_TEXT_BOUNDARY_W(uint32_t recorder, uint32_t object, const char16_t* text,
                                                            const char16_t* fontName, uint32_t fontStyle,
                                                            uint32_t fontSize, uint32_t* width, uint32_t* height);
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_TEXT(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                 int32_t width, int32_t height, const char* text, const char* fontName,
                                                 uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                                 uint32_t backgroundColor, uint32_t transparency, int32_t textX,
                                                 int32_t textY, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_TEXT_W(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                   int32_t width, int32_t height, const char16_t* text,
                                                   const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                   uint32_t textColor, uint32_t backgroundColor, uint32_t transparency,
                                                   int32_t textX, int32_t textY, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_TEXT_EX(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                    int32_t width, int32_t height, const char* text,
                                                    const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                    uint32_t textColor, uint32_t backgroundColor, uint32_t outlineColor,
                                                    uint32_t outlineWidth, uint32_t transparency, int32_t textX,
                                                    int32_t textY, uint32_t alignment, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_TEXT_EX_W(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                      int32_t width, int32_t height, const char16_t* text,
                                                      const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                      uint32_t textColor, uint32_t backgroundColor,
                                                      uint32_t outlineColor, uint32_t outlineWidth,
                                                      uint32_t transparency, int32_t textX, int32_t textY,
                                                      uint32_t alignment, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_PICTURE(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                    int32_t width, int32_t height, const char* fileName,
                                                    uint32_t transparency, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_BUFFER(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                   int32_t targetWidth, int32_t targetHeight, uint32_t colorSpace,
                                                   const uint8_t* buffer, uint32_t width, uint32_t height,
                                                   uint32_t stride, uint32_t alpha, uint32_t keyColor,
                                                   int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill,
                                                   int32_t spillThreshold, const uint8_t* mask, uint32_t stage,
                                                   double duration);
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_BUFFER_EX(
    uint32_t recorder, uint32_t object, int32_t x, int32_t y, int32_t targetWidth, int32_t targetHeight,
    uint32_t colorSpace, const uint8_t* buffer, uint32_t width, uint32_t height, uint32_t stride, uint32_t cropX,
    uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t borderColor, uint32_t borderWidth, uint32_t alpha,
    uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill, int32_t spillThreshold,
    const uint8_t* mask, uint32_t stage, double duration);

/* Keys a buffer as ORVA_SET_OSD_BUFFER_EX does and hands the result back at the target size: the alpha, the Y, U and V
 * planes (4:4:4) without the spill, and bytes B, G, R, alpha. Each may be null; outputStride holds for all (0: tightly
 * packed). Nothing is written when nothing is keyed. `keyer` is 0..63: each keeps its tables for the next call, and
 * calls on different ones run side by side. The last three arguments are not used. */
ORVA_API uint32_t ORVA_CALCULATE_CHROMAKEY(uint32_t keyer, uint32_t colorSpace, const uint8_t* buffer, uint32_t width,
                                           uint32_t height, uint32_t stride, uint32_t cropX, uint32_t cropY,
                                           uint32_t cropWidth, uint32_t cropHeight, uint8_t* alphaPlane,
                                           uint8_t* yPlane, uint8_t* uPlane, uint8_t* vPlane, uint8_t* bgra,
                                           int32_t targetWidth, int32_t targetHeight, uint32_t outputStride,
                                           uint32_t alpha, uint32_t keyColor, int32_t keyThreshold,
                                           uint32_t cleanUpLevel, uint32_t removeSpill, int32_t spillThreshold,
                                           uint32_t frameColorSpace, uint8_t* frame, uint32_t frameLength);
/* The same for the whole of a YV12 buffer at its own size, on up to 64 threads (0: one for each CPU), with keyers
 * from 0 on. Crop, target size, outputStride and the Y, U and V planes are not used. A `frame` of the buffer's size,
 * if not null, gets the keyed frame blended in; packed RGB is taken as bytes B, G, R, bottom row first. */
ORVA_API uint32_t ORVA_CALCULATE_CHROMAKEY_MT(
    uint32_t keyer, uint32_t colorSpace, const uint8_t* buffer, uint32_t width, uint32_t height, uint32_t stride,
    uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint8_t* alphaPlane, uint8_t* yPlane,
    uint8_t* uPlane, uint8_t* vPlane, uint8_t* bgra, int32_t targetWidth, int32_t targetHeight, uint32_t outputStride,
    uint32_t alpha, uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill,
    int32_t spillThreshold, uint32_t frameColorSpace, uint8_t* frame, uint32_t frameLength, uint32_t threads);

/* ---- The same for a player. Stages 0 and 1 are in the frames of callbacks and snapshots, stage 2 only in the window.
 * Durations run on the file's time. */

ORVA_API uint32_t ORVA_MOVE_OSD_FILE_OBJECT(void* file, uint32_t object, int32_t x, int32_t y, uint32_t stage,
                                            double duration);
ORVA_API uint32_t ORVA_GET_OSD_FILE_TEXT_BOUNDARY(void* file, uint32_t object, const char* text, const char* fontName,
                                                  uint32_t fontStyle, uint32_t fontSize, uint32_t* width,
                                                  uint32_t* height);
ORVA_API uint32_t ORVA_GET_OSD_FILE_TEXT_BOUNDARY_W(void* file, uint32_t object, const char16_t* text,
                                                    const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                    uint32_t* width, uint32_t* height);
ORVA_API uint32_t ORVA_SET_OSD_FILE_TEXT(void* file, uint32_t object, int32_t x, int32_t y, int32_t width,
                                         int32_t height, const char* text, const char* fontName, uint32_t fontStyle,
                                         uint32_t fontSize, uint32_t textColor, uint32_t backgroundColor,
                                         uint32_t transparency, int32_t textX, int32_t textY, uint32_t stage,
                                         double duration);
ORVA_API uint32_t ORVA_SET_OSD_FILE_TEXT_W(void* file, uint32_t object, int32_t x, int32_t y, int32_t width,
                                           int32_t height, const char16_t* text, const char16_t* fontName,
                                           uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                           uint32_t backgroundColor, uint32_t transparency, int32_t textX,
                                           int32_t textY, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_FILE_TEXT_EX(void* file, uint32_t object, int32_t x, int32_t y, int32_t width,
                                            int32_t height, const char* text, const char* fontName, uint32_t fontStyle,
                                            uint32_t fontSize, uint32_t textColor, uint32_t backgroundColor,
                                            uint32_t outlineColor, uint32_t outlineWidth, uint32_t transparency,
                                            int32_t textX, int32_t textY, uint32_t alignment, uint32_t stage,
                                            double duration);
ORVA_API uint32_t ORVA_SET_OSD_FILE_TEXT_EX_W(void* file, uint32_t object, int32_t x, int32_t y, int32_t width,
                                              int32_t height, const char16_t* text, const char16_t* fontName,
                                              uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                              uint32_t backgroundColor, uint32_t outlineColor, uint32_t outlineWidth,
                                              uint32_t transparency, int32_t textX, int32_t textY, uint32_t alignment,
                                              uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_FILE_PICTURE(void* file, uint32_t object, int32_t x, int32_t y, int32_t width,
                                            int32_t height, const char* fileName, uint32_t transparency, uint32_t stage,
                                            double duration);
ORVA_API uint32_t ORVA_SET_OSD_FILE_BUFFER(void* file, uint32_t object, int32_t x, int32_t y, int32_t targetWidth,
                                           int32_t targetHeight, uint32_t colorSpace, const uint8_t* buffer,
                                           uint32_t width, uint32_t height, uint32_t stride, uint32_t alpha,
                                           uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel,
                                           uint32_t removeSpill, int32_t spillThreshold, const uint8_t* mask,
                                           uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_FILE_BUFFER_EX(void* file, uint32_t object, int32_t x, int32_t y, int32_t targetWidth,
                                              int32_t targetHeight, uint32_t colorSpace, const uint8_t* buffer,
                                              uint32_t width, uint32_t height, uint32_t stride, uint32_t cropX,
                                              uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                              uint32_t borderColor, uint32_t borderWidth, uint32_t alpha,
                                              uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel,
                                              uint32_t removeSpill, int32_t spillThreshold, const uint8_t* mask,
                                              uint32_t stage, double duration);

/* ---- And for a virtual camera. Each is the player's function under a second name, and takes either handle. */

ORVA_API uint32_t ORVA_MOVE_OSD_VIRTUAL_CAMERA_OBJECT(void* camera, uint32_t object, int32_t x, int32_t y,
                                                      uint32_t stage, double duration);
ORVA_API uint32_t ORVA_GET_OSD_VIRTUAL_CAMERA_TEXT_BOUNDARY(void* camera, uint32_t object, const char* text,
                                                            const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                            uint32_t* width, uint32_t* height);
ORVA_API uint32_t ORVA_GET_OSD_VIRTUAL_CAMERA_TEXT_BOUNDARY_W(void* camera, uint32_t object, const char16_t* text,
                                                              const char16_t* fontName, uint32_t fontStyle,
                                                              uint32_t fontSize, uint32_t* width, uint32_t* height);
ORVA_API uint32_t ORVA_SET_OSD_VIRTUAL_CAMERA_TEXT(void* camera, uint32_t object, int32_t x, int32_t y, int32_t width,
                                                   int32_t height, const char* text, const char* fontName,
                                                   uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                                   uint32_t backgroundColor, uint32_t transparency, int32_t textX,
                                                   int32_t textY, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_VIRTUAL_CAMERA_TEXT_W(void* camera, uint32_t object, int32_t x, int32_t y, int32_t width,
                                                     int32_t height, const char16_t* text, const char16_t* fontName,
                                                     uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                                     uint32_t backgroundColor, uint32_t transparency, int32_t textX,
                                                     int32_t textY, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_VIRTUAL_CAMERA_TEXT_EX(void* camera, uint32_t object, int32_t x, int32_t y,
                                                      int32_t width, int32_t height, const char* text,
                                                      const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                      uint32_t textColor, uint32_t backgroundColor,
                                                      uint32_t outlineColor, uint32_t outlineWidth,
                                                      uint32_t transparency, int32_t textX, int32_t textY,
                                                      uint32_t alignment, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_VIRTUAL_CAMERA_TEXT_EX_W(void* camera, uint32_t object, int32_t x, int32_t y,
                                                        int32_t width, int32_t height, const char16_t* text,
                                                        const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                        uint32_t textColor, uint32_t backgroundColor,
                                                        uint32_t outlineColor, uint32_t outlineWidth,
                                                        uint32_t transparency, int32_t textX, int32_t textY,
                                                        uint32_t alignment, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_VIRTUAL_CAMERA_PICTURE(void* camera, uint32_t object, int32_t x, int32_t y,
                                                      int32_t width, int32_t height, const char* fileName,
                                                      uint32_t transparency, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_VIRTUAL_CAMERA_BUFFER(void* camera, uint32_t object, int32_t x, int32_t y,
                                                     int32_t targetWidth, int32_t targetHeight, uint32_t colorSpace,
                                                     const uint8_t* buffer, uint32_t width, uint32_t height,
                                                     uint32_t stride, uint32_t alpha, uint32_t keyColor,
                                                     int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill,
                                                     int32_t spillThreshold, const uint8_t* mask, uint32_t stage,
                                                     double duration);
ORVA_API uint32_t ORVA_SET_OSD_VIRTUAL_CAMERA_BUFFER_EX(
    void* camera, uint32_t object, int32_t x, int32_t y, int32_t targetWidth, int32_t targetHeight, uint32_t colorSpace,
    const uint8_t* buffer, uint32_t width, uint32_t height, uint32_t stride, uint32_t cropX, uint32_t cropY,
    uint32_t cropWidth, uint32_t cropHeight, uint32_t borderColor, uint32_t borderWidth, uint32_t alpha,
    uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill, int32_t spillThreshold,
    const uint8_t* mask, uint32_t stage, double duration);

#ifdef __cplusplus
}
#endif

#endif

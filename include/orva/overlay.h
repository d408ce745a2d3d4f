/** @file
 * Overlays (OSD) and chroma key: texts, images and your own frames, drawn over video.
 *
 * Every video source has 512 overlay objects, drawn in the order of their numbers. An object shows one text, image
 * or buffer; setting it again replaces that, and setting it empty hides it. It is on one of three stages, which says
 * how early in a frame's path it is drawn:
 *
 * | Source         | Sees stage 0                | Sees stages 0 and 1               | Sees all three           |
 * | -------------- | --------------------------- | --------------------------------- | ------------------------ |
 * | Capture device | preview callback, snapshots | recordings                        | windows, clone views     |
 * | Recorder       |                             | file, decoder callback, snapshots | window, display callback |
 * | Player         |                             | callbacks, snapshots              | window                   |
 * | Virtual camera |                             |                                   | readers, snapshots       |
 *
 * An object that is shown for a duration is gone once that is over, also when times start over: in the next file, after
 * a lost signal, in a player that loops. What was shown before such a break counts. Only a move with a longer duration
 * shows the object again.
 *
 * Positions are in pixels from the frame's top left corner and may lie outside it. An object has at most the pixels
 * of a frame of 8192 x 4320, and no side beyond 32767. The calls are safe from any thread, also once for every
 * frame, and copy all that they need before they return.
 *
 * The calls for a capture device are explained in full. Recorders, players and virtual cameras have the same calls
 * here, broadcast servers and clients in their own headers. */
#ifndef ORVA_OVERLAY_H
#define ORVA_OVERLAY_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/** Limits of every source. */
enum {
  ORVA_OSD_OBJECTS = 512, /**< objects, numbered from 0 */
  ORVA_OSD_STAGES = 3     /**< stages, numbered from 0 */
};

/** When an object is drawn. The table at the top of overlay.h says who sees each stage. */
enum {
  ORVA_OSD_STAGE_EARLY = 0,    /**< first: everything that gets the frame sees it */
  ORVA_OSD_STAGE_RECORDED = 1, /**< for a device, after the preview callback and snapshots and before the recordings */
  ORVA_OSD_STAGE_DISPLAY = 2   /**< last: shown, but not recorded */
};

/** Font styles. Bold, italic and underline can be added up; strikeout stands alone. */
enum {
  ORVA_FONT_REGULAR = 0,   /**< none of the others */
  ORVA_FONT_BOLD = 1,      /**< the font's bold weight */
  ORVA_FONT_ITALIC = 2,    /**< the font's italic shape */
  ORVA_FONT_UNDERLINE = 4, /**< a rule under each line */
  ORVA_FONT_STRIKEOUT = 8  /**< a rule through each line */
};

/** Where each line of a text stands in its box, whatever the direction of its script. */
enum {
  ORVA_TEXT_ALIGN_LEFT = 0,   /**< at the left edge; also for an unknown value */
  ORVA_TEXT_ALIGN_CENTER = 1, /**< in the middle */
  ORVA_TEXT_ALIGN_RIGHT = 2   /**< at the right edge */
};

#define ORVA_KEY_NONE 0xFFFFFFFFu /**< As a key color: nothing is made transparent. */
#define ORVA_KEY_GREEN 0x00FF00u  /**< As a key color: a green screen. */
#define ORVA_KEY_BLUE 0xFF0000u   /**< As a key color: a blue screen. */

/** How the edge of a subject before a green or blue screen is smoothed. */
enum {
  ORVA_CLEAN_UP_NONE = 0,  /**< a hard edge */
  ORVA_CLEAN_UP_LIGHT = 1, /**< over 3 x 3 pixels */
  ORVA_CLEAN_UP_STRONG = 2 /**< over 5 x 5 pixels */
};

#define ORVA_CHROMA_KEYERS 64u /**< How many keyers ORVA_CALCULATE_CHROMAKEY() has. */

/** @name Overlays of a capture device
 * A clone view stands for its device. The preview callback and snapshots see stage 0, recordings stages 0 and 1,
 * windows and clone views all three. An object, a stage or a font style out of range gives
 * #ORVA_STATUS_INVALID_ARGUMENT.
 * @{ */

/** Moves an object without rendering it again. A hidden object stays hidden.
 * @param device From ORVA_CREATE(), or a clone view.
 * @param object 0..511. Within a stage, higher numbers lie on top.
 * @param x,y In pixels: the new top left corner of what the object shows, that is, with its border or without the
 *   margin that a green or blue key, the mask or the buffer's own alpha has made transparent. Add that margin to bring
 *   a logo to where ORVA_SET_OSD_BUFFER() would show it.
 * @param stage An ORVA_OSD_STAGE_ value.
 * @param duration Seconds, counted from when the object was first shown; 0: without end.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_MOVE_OSD_OBJECT(void* device, uint32_t object, int32_t x, int32_t y, uint32_t stage,
                                       double duration);

/** Measures the box that a text needs. It draws nothing.
 * @param device From ORVA_CREATE(), or a clone view.
 * @param object 0..511; it is only checked.
 * @param text,fontName,fontStyle,fontSize As for ORVA_SET_OSD_TEXT().
 * @param[out] width,height In pixels, without an outline; either may be null.
 * @return #ORVA_STATUS_END when no font is installed. */
ORVA_API uint32_t ORVA_GET_OSD_TEXT_BOUNDARY(void* device, uint32_t object, const char* text, const char* fontName,
                                             uint32_t fontStyle, uint32_t fontSize, uint32_t* width, uint32_t* height);

/** ORVA_GET_OSD_TEXT_BOUNDARY() with the text and the font name in UTF-16.
 * @param device,object,text,fontName,fontStyle,fontSize,width,height As there.
 * @return As there. */
ORVA_API uint32_t ORVA_GET_OSD_TEXT_BOUNDARY_W(void* device, uint32_t object, const char16_t* text,
                                               const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                               uint32_t* width, uint32_t* height);

/** Shows a text on a box. Setting an unchanged text again is cheap.
 * @param device From ORVA_CREATE(), or a clone view.
 * @param object 0..511. Within a stage, higher numbers lie on top.
 * @param x,y The top left corner of the box, in pixels.
 * @param width,height Of the box, in pixels; below 1: that of the text. Text outside the box is cut off.
 * @param text UTF-8, of which 16384 bytes count; a line feed begins a new line. Emoji keep their own colors. Null or
 *   empty hides the object.
 * @param fontName A font family such as "DejaVu Sans". Null, empty or unknown gives the system's sans-serif font.
 * @param fontStyle ORVA_FONT_ values.
 * @param fontSize In points of 4/3 pixels, limited to 4096.
 * @param textColor,backgroundColor 0xAARRGGBB; an alpha of 0 is invisible, 255 opaque.
 * @param transparency Scales the alphas of both colors: from 0, which hides the object, to 255, which leaves them as
 *   they are.
 * @param textX,textY Move the text inside the box, in pixels to the right and down; may be negative.
 * @param stage An ORVA_OSD_STAGE_ value.
 * @param duration Seconds for which the object is shown, from the first frame that it meets; 0: without end.
 * @return #ORVA_STATUS_END when the box is too large, or no font is installed. */
ORVA_API uint32_t ORVA_SET_OSD_TEXT(void* device, uint32_t object, int32_t x, int32_t y, int32_t width, int32_t height,
                                    const char* text, const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                    uint32_t textColor, uint32_t backgroundColor, uint32_t transparency, int32_t textX,
                                    int32_t textY, uint32_t stage, double duration);

/** ORVA_SET_OSD_TEXT() with the text and the font name in UTF-16.
 * @param device,object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor As there.
 * @param backgroundColor,transparency,textX,textY,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_TEXT_W(void* device, uint32_t object, int32_t x, int32_t y, int32_t width,
                                      int32_t height, const char16_t* text, const char16_t* fontName,
                                      uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                      uint32_t backgroundColor, uint32_t transparency, int32_t textX, int32_t textY,
                                      uint32_t stage, double duration);

/** ORVA_SET_OSD_TEXT() with an outline and an alignment. The outline is a stroke along the edge of the letters, under
 * the background. Emoji have none.
 * @param device,object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor As there.
 * @param backgroundColor,transparency,textX,textY,stage,duration As there.
 * @param outlineColor 0xAABBGGRR: unlike the other two colors it has red in the low byte, and is not scaled by
 *   `transparency`.
 * @param outlineWidth 0..255 pixels; 0: none. A box that takes the size of its text grows by as much. So that its
 *   outline isn't cut, a text stays half of this away from the edge where it begins: a smaller `textX` or `textY`
 *   doesn't move it, unless negative.
 * @param alignment An ORVA_TEXT_ALIGN_ value.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_TEXT_EX(void* device, uint32_t object, int32_t x, int32_t y, int32_t width,
                                       int32_t height, const char* text, const char* fontName, uint32_t fontStyle,
                                       uint32_t fontSize, uint32_t textColor, uint32_t backgroundColor,
                                       uint32_t outlineColor, uint32_t outlineWidth, uint32_t transparency,
                                       int32_t textX, int32_t textY, uint32_t alignment, uint32_t stage,
                                       double duration);

/** ORVA_SET_OSD_TEXT_EX() with the text and the font name in UTF-16.
 * @param device,object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor As there.
 * @param backgroundColor,outlineColor,outlineWidth,transparency,textX,textY,alignment,stage As there.
 * @param duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_TEXT_EX_W(void* device, uint32_t object, int32_t x, int32_t y, int32_t width,
                                         int32_t height, const char16_t* text, const char16_t* fontName,
                                         uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                         uint32_t backgroundColor, uint32_t outlineColor, uint32_t outlineWidth,
                                         uint32_t transparency, int32_t textX, int32_t textY, uint32_t alignment,
                                         uint32_t stage, double duration);

/** Shows an image file or an animation, which is read inside the call. The file extension, in any case, gives the
 * type: .BMP, .JPG (not .JPEG), .PNG or .TIF (any of the four under any of these names; BMP needs 24 or 32 bits), an
 * animated .GIF, or an .INI file that lists a sequence:
 *
 *     [OUTLINE]
 *     ; video frames for each image, and whether it repeats; "name.ini" may set these two for "name.gif"
 *     SPEED=5
 *     LOOP=1
 *     LENGTH=2
 *     FILENAME.0=/pictures/first.png
 *     FILENAME.1=/pictures/second.png
 *
 * A relative FILENAME starts at the program's working directory.
 *
 * A .GIF without such a file shows one image a frame, whatever its own delays say. To give it its pace back, set SPEED
 * to the delay times the frame rate: 3 for a tenth of a second in a video of 30 frames a second.
 *
 * SPEED, LOOP and LENGTH are 1 where they are missing; LENGTH is at most 65536. In 3D the frames of both eyes count. An
 * animation that does not repeat ends before its last image. All its images are held in memory, 512 MiB at most.
 * @param device From ORVA_CREATE(), or a clone view.
 * @param object 0..511. Within a stage, higher numbers lie on top.
 * @param x,y The top left corner, in pixels.
 * @param width,height The size that the image is scaled to, in pixels; below 1: its own.
 * @param fileName Null or empty hides the object. A JPEG is shown upright, however the phone was held.
 * @param transparency Scales the image's own alpha: from 0, which hides the object, to 255, which leaves it as it
 *   is.
 * @param stage An ORVA_OSD_STAGE_ value.
 * @param duration Seconds for which the object is shown, from the first frame that it meets; 0: without end.
 * @return #ORVA_STATUS_FAILED for a file that can't be read or holds something else, which hides the object.
 *   #ORVA_STATUS_NOT_SUPPORTED for another extension or depth, or an image that is too large, and
 *   #ORVA_STATUS_INVALID_ARGUMENT for such a `width` and `height`; the object then stays as it was. A sequence with
 *   images that fail returns their status but is shown with gaps in their place; if its last one fails, the object is
 *   hidden. */
ORVA_API uint32_t ORVA_SET_OSD_PICTURE(void* device, uint32_t object, int32_t x, int32_t y, int32_t width,
                                       int32_t height, const char* fileName, uint32_t transparency, uint32_t stage,
                                       double duration);

/** Shows a raw frame of yours, with a chroma key if wanted. For video in video, call it with each new frame.
 *
 * A key makes a color transparent, except in buffers of 32 bits, which bring their own alpha:
 * - #ORVA_KEY_GREEN and #ORVA_KEY_BLUE take the pixels in which that primary exceeds both others by `keyThreshold`
 *   (try 32). `cleanUpLevel` softens the edge. `removeSpill` takes a cast above `spillThreshold` out of the subject. It
 *   can't tell a cast of green from yellow: blond hair, wood and gold turn pink, and below about 50 skin does, too.
 *   Where that shows, take the soft keying below.
 * - Any other color takes the pixels near it: the higher `keyThreshold` (0..127), the nearer they must be. For a
 *   color picked from the screen, 110 is a good beginning; for any other, a value above 100 may take none. The other
 *   three values have no effect.
 * - With the setting usesSoftMatting of ORVA_SET_SYSTEM_CONFIGURATION() every color is keyed softly by hue:
 *   `keyThreshold` (0..50, try 25) widens the range of hues, `cleanUpLevel` (0..5) softens the edge, `spillThreshold`
 *   (0..98) takes more of the cast out, whatever `removeSpill` is. Hair and gold keep their colors.
 *
 * @param device From ORVA_CREATE(), or a clone view.
 * @param object 0..511. Within a stage, higher numbers lie on top.
 * @param x,y The top left corner, in pixels.
 * @param targetWidth,targetHeight The size that the buffer is scaled to, in pixels; 0: its own. A negative one
 *   mirrors.
 * @param colorSpace #ORVA_COLOR_YUY2, #ORVA_COLOR_YV12, #ORVA_COLOR_I420, #ORVA_COLOR_YV24 or one of the four of
 *   packed RGB.
 * @param buffer A whole frame with that stride; it is copied before the call returns. Null hides the object. So
 *   does a `width` or `height` of 0 where the target size is 0, too; else the call fails, and the object stays. Packed
 *   RGB lies top row first, but bottom row first where the device captures RGB or the recorder's own color space is
 *   RGB.
 * @param width,height Of the buffer, in pixels; for YUY2 the width is even. The chroma planes of YV12 and I420 have
 *   half of each, rounded down.
 * @param stride Bytes from row to row of the first plane; 0: tightly packed.
 * @param alpha From 0, which hides the object, to 255, opaque.
 * @param keyColor 0x00BBGGRR, or #ORVA_KEY_NONE. Note that 0 keys black.
 * @param keyThreshold,spillThreshold In steps of an 8-bit sample or of hue; see above.
 * @param cleanUpLevel An ORVA_CLEAN_UP_ value; see above.
 * @param removeSpill 0 or 1.
 * @param mask Null, or a byte for each pixel of the target, without padding: 0 keeps the pixel, 255 hides it.
 * @param stage An ORVA_OSD_STAGE_ value.
 * @param duration Seconds for which the object is shown, from the first frame that it meets; 0: without end.
 * @return #ORVA_STATUS_NOT_SUPPORTED for another color space; #ORVA_STATUS_INVALID_ARGUMENT when the size or the
 *   stride make no frame, or the target is too large. */
ORVA_API uint32_t ORVA_SET_OSD_BUFFER(void* device, uint32_t object, int32_t x, int32_t y, int32_t targetWidth,
                                      int32_t targetHeight, uint32_t colorSpace, const uint8_t* buffer, uint32_t width,
                                      uint32_t height, uint32_t stride, uint32_t alpha, uint32_t keyColor,
                                      int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill,
                                      int32_t spillThreshold, const uint8_t* mask, uint32_t stage, double duration);

/** ORVA_SET_OSD_BUFFER() with a crop and a border. Without a key the border is a frame outside the target rectangle;
 * with a green or blue key and a clean-up level it is an outline around the subject.
 * @param device,object,x,y,targetWidth,targetHeight,colorSpace,buffer,width,height,stride,alpha As there.
 * @param keyColor,keyThreshold,cleanUpLevel,removeSpill,spillThreshold,mask,stage,duration As there.
 * @param cropX,cropY,cropWidth,cropHeight The part of the buffer that is shown, in pixels; used when it has a width
 *   and a height. A target size of 0 is then the crop's.
 * @param borderColor 0x00BBGGRR.
 * @param borderWidth In pixels, 0 for none; with a key at most 255.
 * @return As there; #ORVA_STATUS_INVALID_ARGUMENT also for a crop that leaves the buffer. */
ORVA_API uint32_t ORVA_SET_OSD_BUFFER_EX(void* device, uint32_t object, int32_t x, int32_t y, int32_t targetWidth,
                                         int32_t targetHeight, uint32_t colorSpace, const uint8_t* buffer,
                                         uint32_t width, uint32_t height, uint32_t stride, uint32_t cropX,
                                         uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t borderColor,
                                         uint32_t borderWidth, uint32_t alpha, uint32_t keyColor, int32_t keyThreshold,
                                         uint32_t cleanUpLevel, uint32_t removeSpill, int32_t spillThreshold,
                                         const uint8_t* mask, uint32_t stage, double duration);

/** @} */

/** @name Overlays of a recorder
 * For a recorder of your buffers (recording.h). Stages 0 and 1 are recorded, stage 2 is only previewed; the
 * buffer itself is never written. Compressed input gets overlays only in its preview. Durations run on the times of
 * the fed frames, and the objects outlive a stop. A change shows with the next fed frame, not where a timer repeats
 * one. The calls need a recorder that is started, or a device, player, broadcast server or client that exists. Without
 * any, they return #ORVA_STATUS_NOT_USABLE.
 * @{ */

/** ORVA_MOVE_OSD_OBJECT() for a recorder.
 * @param recorder 0..63.
 * @param object,x,y,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_MOVE_OSD_SHARE_RECORD_OBJECT(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                    uint32_t stage, double duration);

/** ORVA_GET_OSD_TEXT_BOUNDARY() for a recorder.
 * @param recorder 0..63.
 * @param object,text,fontName,fontStyle,fontSize,width,height As there.
 * @return As there. */
ORVA_API uint32_t ORVA_GET_OSD_SHARE_RECORD_TEXT_BOUNDARY(uint32_t recorder, uint32_t object, const char* text,
                                                          const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                          uint32_t* width, uint32_t* height);

/** ORVA_GET_OSD_TEXT_BOUNDARY_W() for a recorder.
 * @param recorder 0..63.
 * @param object,text,fontName,fontStyle,fontSize,width,height As there.
 * @return As there. */
ORVA_API uint32_t ORVA_GET_OSD_SHARE_RECORD_TEXT_BOUNDARY_W(uint32_t recorder, uint32_t object, const char16_t* text,
                                                            const char16_t* fontName, uint32_t fontStyle,
                                                            uint32_t fontSize, uint32_t* width, uint32_t* height);

/** ORVA_SET_OSD_TEXT() for a recorder.
 * @param recorder 0..63.
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor,backgroundColor As there.
 * @param transparency,textX,textY,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_TEXT(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                 int32_t width, int32_t height, const char* text, const char* fontName,
                                                 uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                                 uint32_t backgroundColor, uint32_t transparency, int32_t textX,
                                                 int32_t textY, uint32_t stage, double duration);

/** ORVA_SET_OSD_TEXT_W() for a recorder.
 * @param recorder 0..63.
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor,backgroundColor As there.
 * @param transparency,textX,textY,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_TEXT_W(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                   int32_t width, int32_t height, const char16_t* text,
                                                   const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                   uint32_t textColor, uint32_t backgroundColor, uint32_t transparency,
                                                   int32_t textX, int32_t textY, uint32_t stage, double duration);

/** ORVA_SET_OSD_TEXT_EX() for a recorder.
 * @param recorder 0..63.
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor,backgroundColor As there.
 * @param outlineColor,outlineWidth,transparency,textX,textY,alignment,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_TEXT_EX(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                    int32_t width, int32_t height, const char* text,
                                                    const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                    uint32_t textColor, uint32_t backgroundColor, uint32_t outlineColor,
                                                    uint32_t outlineWidth, uint32_t transparency, int32_t textX,
                                                    int32_t textY, uint32_t alignment, uint32_t stage, double duration);

/** ORVA_SET_OSD_TEXT_EX_W() for a recorder.
 * @param recorder 0..63.
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor,backgroundColor As there.
 * @param outlineColor,outlineWidth,transparency,textX,textY,alignment,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_TEXT_EX_W(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                      int32_t width, int32_t height, const char16_t* text,
                                                      const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                      uint32_t textColor, uint32_t backgroundColor,
                                                      uint32_t outlineColor, uint32_t outlineWidth,
                                                      uint32_t transparency, int32_t textX, int32_t textY,
                                                      uint32_t alignment, uint32_t stage, double duration);

/** ORVA_SET_OSD_PICTURE() for a recorder.
 * @param recorder 0..63.
 * @param object,x,y,width,height,fileName,transparency,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_PICTURE(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                    int32_t width, int32_t height, const char* fileName,
                                                    uint32_t transparency, uint32_t stage, double duration);

/** ORVA_SET_OSD_BUFFER() for a recorder.
 * @param recorder 0..63.
 * @param object,x,y,targetWidth,targetHeight,colorSpace,buffer,width,height,stride,alpha,keyColor As there.
 * @param keyThreshold,cleanUpLevel,removeSpill,spillThreshold,mask,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_BUFFER(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                   int32_t targetWidth, int32_t targetHeight, uint32_t colorSpace,
                                                   const uint8_t* buffer, uint32_t width, uint32_t height,
                                                   uint32_t stride, uint32_t alpha, uint32_t keyColor,
                                                   int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill,
                                                   int32_t spillThreshold, const uint8_t* mask, uint32_t stage,
                                                   double duration);

/** ORVA_SET_OSD_BUFFER_EX() for a recorder.
 * @param recorder 0..63.
 * @param object,x,y,targetWidth,targetHeight,colorSpace,buffer,width,height,stride,cropX,cropY As there.
 * @param cropWidth,cropHeight,borderColor,borderWidth,alpha,keyColor,keyThreshold,cleanUpLevel As there.
 * @param removeSpill,spillThreshold,mask,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_BUFFER_EX(
    uint32_t recorder, uint32_t object, int32_t x, int32_t y, int32_t targetWidth, int32_t targetHeight,
    uint32_t colorSpace, const uint8_t* buffer, uint32_t width, uint32_t height, uint32_t stride, uint32_t cropX,
    uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t borderColor, uint32_t borderWidth, uint32_t alpha,
    uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill, int32_t spillThreshold,
    const uint8_t* mask, uint32_t stage, double duration);

/** @} */

/** @name Overlays of a player
 * Stages 0 and 1 are in the frames of callbacks and snapshots, stage 2 only in the window. Durations run on the
 * file's time. A change shows with the next frame: in a pause, after ORVA_SET_FILE_POSITION().
 *
 * In a file whose pixels aren't square, as on DVDs, letters keep their shape in the picture that the window and
 * snapshots show, and so do images of their own size. The boundary of a text, too, is in pixels of the frame, like all
 * positions and sizes.
 * @{ */

/** ORVA_MOVE_OSD_OBJECT() for a player.
 * @param file From ORVA_OPEN_FILE() or another open call.
 * @param object,x,y,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_MOVE_OSD_FILE_OBJECT(void* file, uint32_t object, int32_t x, int32_t y, uint32_t stage,
                                            double duration);

/** ORVA_GET_OSD_TEXT_BOUNDARY() for a player.
 * @param file From ORVA_OPEN_FILE() or another open call.
 * @param object,text,fontName,fontStyle,fontSize,width,height As there.
 * @return As there. */
ORVA_API uint32_t ORVA_GET_OSD_FILE_TEXT_BOUNDARY(void* file, uint32_t object, const char* text, const char* fontName,
                                                  uint32_t fontStyle, uint32_t fontSize, uint32_t* width,
                                                  uint32_t* height);

/** ORVA_GET_OSD_TEXT_BOUNDARY_W() for a player.
 * @param file From ORVA_OPEN_FILE() or another open call.
 * @param object,text,fontName,fontStyle,fontSize,width,height As there.
 * @return As there. */
ORVA_API uint32_t ORVA_GET_OSD_FILE_TEXT_BOUNDARY_W(void* file, uint32_t object, const char16_t* text,
                                                    const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                    uint32_t* width, uint32_t* height);

/** ORVA_SET_OSD_TEXT() for a player.
 * @param file From ORVA_OPEN_FILE() or another open call.
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor,backgroundColor As there.
 * @param transparency,textX,textY,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_FILE_TEXT(void* file, uint32_t object, int32_t x, int32_t y, int32_t width,
                                         int32_t height, const char* text, const char* fontName, uint32_t fontStyle,
                                         uint32_t fontSize, uint32_t textColor, uint32_t backgroundColor,
                                         uint32_t transparency, int32_t textX, int32_t textY, uint32_t stage,
                                         double duration);

/** ORVA_SET_OSD_TEXT_W() for a player.
 * @param file From ORVA_OPEN_FILE() or another open call.
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor,backgroundColor As there.
 * @param transparency,textX,textY,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_FILE_TEXT_W(void* file, uint32_t object, int32_t x, int32_t y, int32_t width,
                                           int32_t height, const char16_t* text, const char16_t* fontName,
                                           uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                           uint32_t backgroundColor, uint32_t transparency, int32_t textX,
                                           int32_t textY, uint32_t stage, double duration);

/** ORVA_SET_OSD_TEXT_EX() for a player.
 * @param file From ORVA_OPEN_FILE() or another open call.
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor,backgroundColor As there.
 * @param outlineColor,outlineWidth,transparency,textX,textY,alignment,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_FILE_TEXT_EX(void* file, uint32_t object, int32_t x, int32_t y, int32_t width,
                                            int32_t height, const char* text, const char* fontName, uint32_t fontStyle,
                                            uint32_t fontSize, uint32_t textColor, uint32_t backgroundColor,
                                            uint32_t outlineColor, uint32_t outlineWidth, uint32_t transparency,
                                            int32_t textX, int32_t textY, uint32_t alignment, uint32_t stage,
                                            double duration);

/** ORVA_SET_OSD_TEXT_EX_W() for a player.
 * @param file From ORVA_OPEN_FILE() or another open call.
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor,backgroundColor As there.
 * @param outlineColor,outlineWidth,transparency,textX,textY,alignment,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_FILE_TEXT_EX_W(void* file, uint32_t object, int32_t x, int32_t y, int32_t width,
                                              int32_t height, const char16_t* text, const char16_t* fontName,
                                              uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                              uint32_t backgroundColor, uint32_t outlineColor, uint32_t outlineWidth,
                                              uint32_t transparency, int32_t textX, int32_t textY, uint32_t alignment,
                                              uint32_t stage, double duration);

/** ORVA_SET_OSD_PICTURE() for a player.
 * @param file From ORVA_OPEN_FILE() or another open call.
 * @param object,x,y,width,height,fileName,transparency,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_FILE_PICTURE(void* file, uint32_t object, int32_t x, int32_t y, int32_t width,
                                            int32_t height, const char* fileName, uint32_t transparency, uint32_t stage,
                                            double duration);

/** ORVA_SET_OSD_BUFFER() for a player.
 * @param file From ORVA_OPEN_FILE() or another open call.
 * @param object,x,y,targetWidth,targetHeight,colorSpace,buffer,width,height,stride,alpha,keyColor As there.
 * @param keyThreshold,cleanUpLevel,removeSpill,spillThreshold,mask,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_FILE_BUFFER(void* file, uint32_t object, int32_t x, int32_t y, int32_t targetWidth,
                                           int32_t targetHeight, uint32_t colorSpace, const uint8_t* buffer,
                                           uint32_t width, uint32_t height, uint32_t stride, uint32_t alpha,
                                           uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel,
                                           uint32_t removeSpill, int32_t spillThreshold, const uint8_t* mask,
                                           uint32_t stage, double duration);

/** ORVA_SET_OSD_BUFFER_EX() for a player.
 * @param file From ORVA_OPEN_FILE() or another open call.
 * @param object,x,y,targetWidth,targetHeight,colorSpace,buffer,width,height,stride,cropX,cropY As there.
 * @param cropWidth,cropHeight,borderColor,borderWidth,alpha,keyColor,keyThreshold,cleanUpLevel As there.
 * @param removeSpill,spillThreshold,mask,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_FILE_BUFFER_EX(void* file, uint32_t object, int32_t x, int32_t y, int32_t targetWidth,
                                              int32_t targetHeight, uint32_t colorSpace, const uint8_t* buffer,
                                              uint32_t width, uint32_t height, uint32_t stride, uint32_t cropX,
                                              uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                              uint32_t borderColor, uint32_t borderWidth, uint32_t alpha,
                                              uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel,
                                              uint32_t removeSpill, int32_t spillThreshold, const uint8_t* mask,
                                              uint32_t stage, double duration);

/** @} */

/** @name Overlays of a virtual camera
 * All three stages reach the readers and the snapshots. Each call is the player's function under a second name, and
 * takes either handle.
 * @{ */

/** ORVA_MOVE_OSD_OBJECT() for a virtual camera.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param object,x,y,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_MOVE_OSD_VIRTUAL_CAMERA_OBJECT(void* camera, uint32_t object, int32_t x, int32_t y,
                                                      uint32_t stage, double duration);

/** ORVA_GET_OSD_TEXT_BOUNDARY() for a virtual camera.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param object,text,fontName,fontStyle,fontSize,width,height As there.
 * @return As there. */
ORVA_API uint32_t ORVA_GET_OSD_VIRTUAL_CAMERA_TEXT_BOUNDARY(void* camera, uint32_t object, const char* text,
                                                            const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                            uint32_t* width, uint32_t* height);

/** ORVA_GET_OSD_TEXT_BOUNDARY_W() for a virtual camera.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param object,text,fontName,fontStyle,fontSize,width,height As there.
 * @return As there. */
ORVA_API uint32_t ORVA_GET_OSD_VIRTUAL_CAMERA_TEXT_BOUNDARY_W(void* camera, uint32_t object, const char16_t* text,
                                                              const char16_t* fontName, uint32_t fontStyle,
                                                              uint32_t fontSize, uint32_t* width, uint32_t* height);

/** ORVA_SET_OSD_TEXT() for a virtual camera.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor,backgroundColor As there.
 * @param transparency,textX,textY,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_VIRTUAL_CAMERA_TEXT(void* camera, uint32_t object, int32_t x, int32_t y, int32_t width,
                                                   int32_t height, const char* text, const char* fontName,
                                                   uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                                   uint32_t backgroundColor, uint32_t transparency, int32_t textX,
                                                   int32_t textY, uint32_t stage, double duration);

/** ORVA_SET_OSD_TEXT_W() for a virtual camera.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor,backgroundColor As there.
 * @param transparency,textX,textY,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_VIRTUAL_CAMERA_TEXT_W(void* camera, uint32_t object, int32_t x, int32_t y, int32_t width,
                                                     int32_t height, const char16_t* text, const char16_t* fontName,
                                                     uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                                     uint32_t backgroundColor, uint32_t transparency, int32_t textX,
                                                     int32_t textY, uint32_t stage, double duration);

/** ORVA_SET_OSD_TEXT_EX() for a virtual camera.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor,backgroundColor As there.
 * @param outlineColor,outlineWidth,transparency,textX,textY,alignment,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_VIRTUAL_CAMERA_TEXT_EX(void* camera, uint32_t object, int32_t x, int32_t y,
                                                      int32_t width, int32_t height, const char* text,
                                                      const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                      uint32_t textColor, uint32_t backgroundColor,
                                                      uint32_t outlineColor, uint32_t outlineWidth,
                                                      uint32_t transparency, int32_t textX, int32_t textY,
                                                      uint32_t alignment, uint32_t stage, double duration);

/** ORVA_SET_OSD_TEXT_EX_W() for a virtual camera.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor,backgroundColor As there.
 * @param outlineColor,outlineWidth,transparency,textX,textY,alignment,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_VIRTUAL_CAMERA_TEXT_EX_W(void* camera, uint32_t object, int32_t x, int32_t y,
                                                        int32_t width, int32_t height, const char16_t* text,
                                                        const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                        uint32_t textColor, uint32_t backgroundColor,
                                                        uint32_t outlineColor, uint32_t outlineWidth,
                                                        uint32_t transparency, int32_t textX, int32_t textY,
                                                        uint32_t alignment, uint32_t stage, double duration);

/** ORVA_SET_OSD_PICTURE() for a virtual camera.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param object,x,y,width,height,fileName,transparency,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_VIRTUAL_CAMERA_PICTURE(void* camera, uint32_t object, int32_t x, int32_t y,
                                                      int32_t width, int32_t height, const char* fileName,
                                                      uint32_t transparency, uint32_t stage, double duration);

/** ORVA_SET_OSD_BUFFER() for a virtual camera.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param object,x,y,targetWidth,targetHeight,colorSpace,buffer,width,height,stride,alpha,keyColor As there.
 * @param keyThreshold,cleanUpLevel,removeSpill,spillThreshold,mask,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_VIRTUAL_CAMERA_BUFFER(void* camera, uint32_t object, int32_t x, int32_t y,
                                                     int32_t targetWidth, int32_t targetHeight, uint32_t colorSpace,
                                                     const uint8_t* buffer, uint32_t width, uint32_t height,
                                                     uint32_t stride, uint32_t alpha, uint32_t keyColor,
                                                     int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill,
                                                     int32_t spillThreshold, const uint8_t* mask, uint32_t stage,
                                                     double duration);

/** ORVA_SET_OSD_BUFFER_EX() for a virtual camera.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param object,x,y,targetWidth,targetHeight,colorSpace,buffer,width,height,stride,cropX,cropY As there.
 * @param cropWidth,cropHeight,borderColor,borderWidth,alpha,keyColor,keyThreshold,cleanUpLevel As there.
 * @param removeSpill,spillThreshold,mask,stage,duration As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_VIRTUAL_CAMERA_BUFFER_EX(
    void* camera, uint32_t object, int32_t x, int32_t y, int32_t targetWidth, int32_t targetHeight, uint32_t colorSpace,
    const uint8_t* buffer, uint32_t width, uint32_t height, uint32_t stride, uint32_t cropX, uint32_t cropY,
    uint32_t cropWidth, uint32_t cropHeight, uint32_t borderColor, uint32_t borderWidth, uint32_t alpha,
    uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill, int32_t spillThreshold,
    const uint8_t* mask, uint32_t stage, double duration);

/** @} */

/** @name Chroma key without a source
 * Both calls do their work before they return, and need no object of the library.
 * @{ */

/** Keys a buffer as ORVA_SET_OSD_BUFFER_EX() does and hands the result back at the target size. Nothing is written
 * when nothing is keyed: with #ORVA_KEY_NONE, a buffer of 32 bits, a null buffer or an alpha of 0.
 * @param keyer 0..63. Each keeps its tables for the next call, and calls on different ones run side by side.
 * @param colorSpace,buffer,width,height,stride,cropX,cropY,cropWidth,cropHeight,targetWidth As there.
 * @param targetHeight,alpha,keyColor,keyThreshold,cleanUpLevel,removeSpill,spillThreshold As there.
 * @param[out] alphaPlane A byte for each pixel of the target, 0 where it is transparent; may be null.
 * @param[out] yPlane,uPlane,vPlane The planes (4:4:4) without the spill, a byte for each pixel of the target; each
 *   may be null.
 * @param[out] bgra The same as bytes B, G, R, alpha; may be null.
 * @param outputStride Bytes from row to row, one value for all five results; 0: each is tightly packed.
 * @param reservedColorSpace,reservedFrame,reservedLength No effect.
 * @return As there; #ORVA_STATUS_INVALID_ARGUMENT also for an `outputStride` that is shorter than a row. */
ORVA_API uint32_t ORVA_CALCULATE_CHROMAKEY(
    uint32_t keyer, uint32_t colorSpace, const uint8_t* buffer, uint32_t width, uint32_t height, uint32_t stride,
    uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint8_t* alphaPlane, uint8_t* yPlane,
    uint8_t* uPlane, uint8_t* vPlane, uint8_t* bgra, int32_t targetWidth, int32_t targetHeight, uint32_t outputStride,
    uint32_t alpha, uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill,
    int32_t spillThreshold, uint32_t reservedColorSpace, uint8_t* reservedFrame, uint32_t reservedLength);

/** ORVA_CALCULATE_CHROMAKEY() for the whole of a YV12 buffer at its own size, on several threads. It can also blend
 * the result into a frame.
 * @param keyer 0..63; it is only checked. The threads use the keyers from 0 on.
 * @param colorSpace #ORVA_COLOR_YV12.
 * @param buffer,width,height,stride,alpha,keyColor,keyThreshold,cleanUpLevel,removeSpill As there.
 * @param spillThreshold As there.
 * @param reservedCropX,reservedCropY,reservedCropWidth,reservedCropHeight No effect.
 * @param[out] alphaPlane,bgra As there, tightly packed; either may be null.
 * @param reservedY,reservedU,reservedV,reservedWidth,reservedHeight,reservedStride No effect.
 * @param frameColorSpace Of `frame`: any ORVA_COLOR_ value. Packed RGB is taken as bytes B, G, R, bottom row first.
 * @param[in,out] frame Null, or a frame of the buffer's size that gets the keyed buffer blended in; with
 *   #ORVA_KEY_NONE all of the buffer.
 * @param frameLength Its bytes, from which its stride follows; 0: there is no frame.
 * @param threads Up to 64; 0: one for each CPU.
 * @return #ORVA_STATUS_NOT_SUPPORTED for a buffer that is not YV12 or an unknown `frameColorSpace`;
 *   #ORVA_STATUS_INVALID_ARGUMENT when a size, the stride or `frameLength` make no frame. */
ORVA_API uint32_t ORVA_CALCULATE_CHROMAKEY_MT(
    uint32_t keyer, uint32_t colorSpace, const uint8_t* buffer, uint32_t width, uint32_t height, uint32_t stride,
    uint32_t reservedCropX, uint32_t reservedCropY, uint32_t reservedCropWidth, uint32_t reservedCropHeight,
    uint8_t* alphaPlane, uint8_t* reservedY, uint8_t* reservedU, uint8_t* reservedV, uint8_t* bgra,
    int32_t reservedWidth, int32_t reservedHeight, uint32_t reservedStride, uint32_t alpha, uint32_t keyColor,
    int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill, int32_t spillThreshold, uint32_t frameColorSpace,
    uint8_t* frame, uint32_t frameLength, uint32_t threads);

/** @} */

#ifdef __cplusplus
}
#endif

#endif

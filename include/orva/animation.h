/** @file
 * Animation clips: sprites that move over a stage, drawn frame by frame for your program to record or to send. A sprite
 * shows an image file, your buffer or a capture device. Frames and sprites count from 0.
 *
 * A clip is an INI file, which docs/formats/clips.md describes; examples/picture_in_picture.ini is one. It has no
 * frame rate and no thread: create it, give the sprites their content, call ORVA_STEP_ANIMATION_CLIP() for each
 * frame, destroy it. */
#ifndef ORVA_ANIMATION_H
#define ORVA_ANIMATION_H

#include "common.h"
#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/** Blinds show a sprite in slats that grow with its alpha. */
enum {
  ORVA_BLINDS_NONE = 0,       /**< alpha fades the sprite */
  ORVA_BLINDS_HORIZONTAL = 1, /**< slats one above the other */
  ORVA_BLINDS_VERTICAL = 2    /**< slats side by side */
};

/** The edge from which each slat of blinds grows. */
enum {
  ORVA_BLINDS_FROM_TOP_OR_LEFT = 0,    /**< downwards, or to the right */
  ORVA_BLINDS_FROM_BOTTOM_OR_RIGHT = 1 /**< the other way; so does any higher value */
};

/** How a sprite's image is mirrored. */
enum {
  ORVA_SPRITE_MIRROR_NONE = 0,       /**< as it is */
  ORVA_SPRITE_MIRROR_LEFT_RIGHT = 1, /**< left and right exchanged */
  ORVA_SPRITE_MIRROR_TOP_BOTTOM = 2, /**< top and bottom exchanged */
  ORVA_SPRITE_MIRROR_BOTH = 3        /**< turned by half a circle */
};

/** @name Loading and drawing
 * @{ */

/** Loads a clip, stopped at frame 0. No result may be null.
 * @param fileName The clip's INI file.
 * @param[out] clip The new handle.
 * @param[out] frames,sprites How many it has: 1 or more frames, 1..256 sprites.
 * @param[out] colorSpace Of its stage: an ORVA_COLOR_ value.
 * @param[out] width,height Of its stage, in pixels.
 * @return #ORVA_STATUS_CLIP_REJECTED when the file or one of its images is missing or not usable; the log names the
 *   key. */
ORVA_API uint32_t ORVA_CREATE_ANIMATION_CLIP(const char* fileName, void** clip, uint32_t* frames, uint32_t* sprites,
                                             uint32_t* colorSpace, uint32_t* width, uint32_t* height);

/** Detaches a clip from its capture devices and frees it, with the pixels of its stage.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_ANIMATION_CLIP(void* clip);

/** Makes the clip begin again after its last frame. It draws nothing by itself.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_START_ANIMATION_CLIP(void* clip);

/** Makes the clip stay at its last frame once it gets there, as after the create.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP_ANIMATION_CLIP(void* clip);

/** Draws the current frame and moves on by one. No result may be null.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @param[out] frame The number of that frame.
 * @param[out] pixels The clip's stage: tightly packed, top row first, valid until the destroy and overwritten by the
 *   next frame that is drawn.
 * @param[out] length Its bytes.
 * @param renders 0 skips the frame, and leaves the stage as it is.
 * @return #ORVA_STATUS_FAILED when the frame can't be drawn. */
ORVA_API uint32_t ORVA_STEP_ANIMATION_CLIP(void* clip, uint32_t* frame, uint8_t** pixels, uint32_t* length,
                                           uint32_t renders);

/** ORVA_STEP_ANIMATION_CLIP() from another frame on.
 * @param clip,pixels,length,renders As there.
 * @param frame The one to draw, below the number of frames.
 * @return As there; #ORVA_STATUS_FAILED also when there is no such frame. */
ORVA_API uint32_t ORVA_SEEK_ANIMATION_CLIP(void* clip, uint32_t frame, uint8_t** pixels, uint32_t* length,
                                           uint32_t renders);

/** @} */

/** @name Properties of a sprite
 * Setting a transform or an alpha adds a key at that frame; between keys the values change evenly. The other
 * properties hold for all frames. No result may be null.
 * @{ */

/** Reads where a sprite is at a frame, also between keys.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @param sprite Below the number of sprites.
 * @param frame Below the number of frames.
 * @param[out] x,y,width,height Its rectangle, rounded to pixels of the stage.
 * @return #ORVA_STATUS_FAILED when the sprite or the frame is out of range. */
ORVA_API uint32_t ORVA_GET_ANIMATION_CLIP_SPRITE_TRANSFORM_PROPERTY(void* clip, uint32_t sprite, uint32_t frame,
                                                                    int32_t* x, int32_t* y, int32_t* width,
                                                                    int32_t* height);

/** Reads how opaque a sprite is at a frame, also between keys.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @param sprite Below the number of sprites.
 * @param frame Below the number of frames.
 * @param[out] alpha From 0 (invisible) to 1.
 * @return #ORVA_STATUS_FAILED when the sprite or the frame is out of range. */
ORVA_API uint32_t ORVA_GET_ANIMATION_CLIP_SPRITE_ALPHA_PROPERTY(void* clip, uint32_t sprite, uint32_t frame,
                                                                double* alpha);

/** Sets where a sprite is at a frame.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @param sprite Below the number of sprites.
 * @param frame Below the number of frames.
 * @param x,y,width,height Its rectangle in pixels from the stage's top left corner, each within 1,048,576 of 0. The
 *   size is not negative.
 * @return #ORVA_STATUS_FAILED when the sprite, the frame or a value is out of range. */
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_TRANSFORM_PROPERTY(void* clip, uint32_t sprite, uint32_t frame,
                                                                    int32_t x, int32_t y, int32_t width,
                                                                    int32_t height);

/** Sets how opaque a sprite is at a frame.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @param sprite Below the number of sprites.
 * @param frame Below the number of frames.
 * @param alpha From 0 (invisible) to 1.
 * @return #ORVA_STATUS_FAILED when the sprite, the frame or a value is out of range. */
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_ALPHA_PROPERTY(void* clip, uint32_t sprite, uint32_t frame,
                                                                double alpha);

/** Reads a sprite's place in the order of drawing.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @param sprite Below the number of sprites.
 * @param[out] zOrder Higher ones lie on top.
 * @return #ORVA_STATUS_FAILED when there is no such sprite. */
ORVA_API uint32_t ORVA_GET_ANIMATION_CLIP_SPRITE_ZORDER_PROPERTY(void* clip, uint32_t sprite, uint32_t* zOrder);

/** Sets a sprite's place in the order of drawing.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @param sprite Below the number of sprites.
 * @param zOrder Higher ones lie on top; of equal ones, the later sprite.
 * @return #ORVA_STATUS_FAILED when there is no such sprite. */
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_ZORDER_PROPERTY(void* clip, uint32_t sprite, uint32_t zOrder);

/** Reads how the image goes into the sprite's rectangle.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @param sprite Below the number of sprites.
 * @param[out] scaleStyle An ORVA_SCALE_ value.
 * @return #ORVA_STATUS_FAILED when there is no such sprite. */
ORVA_API uint32_t ORVA_GET_ANIMATION_CLIP_SPRITE_SCALE_PROPERTY(void* clip, uint32_t sprite, uint32_t* scaleStyle);

/** Sets how the image goes into the sprite's rectangle.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @param sprite Below the number of sprites.
 * @param scaleStyle An ORVA_SCALE_ value; one beyond the highest becomes the highest.
 * @return #ORVA_STATUS_FAILED when there is no such sprite. */
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_SCALE_PROPERTY(void* clip, uint32_t sprite, uint32_t scaleStyle);

/** Reads a sprite's blinds.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @param sprite Below the number of sprites.
 * @param[out] type,slices,direction As for ORVA_SET_ANIMATION_CLIP_SPRITE_BLINDS_PROPERTY().
 * @return #ORVA_STATUS_FAILED when there is no such sprite. */
ORVA_API uint32_t ORVA_GET_ANIMATION_CLIP_SPRITE_BLINDS_PROPERTY(void* clip, uint32_t sprite, uint32_t* type,
                                                                 uint32_t* slices, uint32_t* direction);

/** Sets a sprite's blinds. With blinds, alpha is the share of each slat that shows.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @param sprite Below the number of sprites.
 * @param type #ORVA_BLINDS_NONE, #ORVA_BLINDS_HORIZONTAL or #ORVA_BLINDS_VERTICAL; a higher value becomes the last.
 * @param slices 1..4096 slats; 0 only without blinds.
 * @param direction An ORVA_BLINDS_FROM_ value.
 * @return #ORVA_STATUS_FAILED when the sprite or `slices` is out of range. */
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_BLINDS_PROPERTY(void* clip, uint32_t sprite, uint32_t type,
                                                                 uint32_t slices, uint32_t direction);

/** Reads how a sprite is mirrored.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @param sprite Below the number of sprites.
 * @param[out] axis An ORVA_SPRITE_MIRROR_ value.
 * @return #ORVA_STATUS_FAILED when there is no such sprite. */
ORVA_API uint32_t ORVA_GET_ANIMATION_CLIP_SPRITE_MIRROR_PROPERTY(void* clip, uint32_t sprite, uint32_t* axis);

/** Mirrors a sprite.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @param sprite Below the number of sprites.
 * @param axis An ORVA_SPRITE_MIRROR_ value; one beyond the highest becomes the highest.
 * @return #ORVA_STATUS_FAILED when there is no such sprite. */
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_MIRROR_PROPERTY(void* clip, uint32_t sprite, uint32_t axis);

/** @} */

/** @name What a sprite shows
 * Pixels are always copied. A device that feeds a sprite goes on doing so, and clears it when it stops. To show an
 * image or a buffer instead, first end that with ORVA_SET_ANIMATION_CLIP_SPRITE_SOURCE() and a null device.
 * @{ */

/** Shows an image file, with its transparency; a JPEG upright, however the phone was held.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @param sprite Below the number of sprites.
 * @param fileName A .bmp, .jpg (not .jpeg), .png or .tif file, read inside the call.
 * @return #ORVA_STATUS_NOT_SUPPORTED for another kind, or a file that can't be read; #ORVA_STATUS_INVALID_ARGUMENT
 *   for an empty name or no such sprite. */
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_PICTURE(void* clip, uint32_t sprite, const char* fileName);

/** Shows an opaque frame of yours. A null buffer with a width and height of 0 clears the sprite.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @param sprite Below the number of sprites.
 * @param colorSpace #ORVA_COLOR_YUY2, #ORVA_COLOR_YV12, #ORVA_COLOR_YV24 or one of the four of packed RGB.
 * @param width,height In pixels, up to 32768, and 67,108,864 in all; even for YV12.
 * @param buffer The frame, top row first.
 * @param length Its bytes, from which its stride follows.
 * @param reserved No effect.
 * @return #ORVA_STATUS_NOT_USABLE when there is no such sprite; #ORVA_STATUS_NOT_SUPPORTED for another color space;
 *   #ORVA_STATUS_INVALID_ARGUMENT for another size, or one that doesn't fit `length`. */
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_BUFFER(void* clip, uint32_t sprite, uint32_t colorSpace,
                                                        uint32_t width, uint32_t height, const uint8_t* buffer,
                                                        uint32_t length, uint32_t reserved);

/** ORVA_SET_ANIMATION_CLIP_SPRITE_BUFFER() with a crop.
 * @param clip,sprite,colorSpace,width,height,buffer,length,reserved As there.
 * @param cropX,cropY,cropWidth,cropHeight The part that is shown, in pixels; a size of 0: all.
 * @return As there; #ORVA_STATUS_INVALID_ARGUMENT also for a crop that leaves the frame. */
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_BUFFER_EX(void* clip, uint32_t sprite, uint32_t colorSpace,
                                                           uint32_t width, uint32_t height, const uint8_t* buffer,
                                                           uint32_t length, uint32_t cropX, uint32_t cropY,
                                                           uint32_t cropWidth, uint32_t cropHeight, uint32_t reserved);

/** Shows the newest frame of a capture device from now on. Either the device or the clip may be destroyed first.
 * @param clip From ORVA_CREATE_ANIMATION_CLIP().
 * @param sprite Below the number of sprites.
 * @param device From ORVA_CREATE(); null ends that and clears the sprite. One that no device feeds stays as it is.
 * @param stage An ORVA_OSD_STAGE_ value (overlay.h): frames are taken after the device's overlays of this stage.
 * @param reserved No effect.
 * @return #ORVA_STATUS_NOT_USABLE when there is no such sprite; #ORVA_STATUS_INVALID_ARGUMENT for no such device or
 *   stage. */
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_SOURCE(void* clip, uint32_t sprite, void* device, uint32_t stage,
                                                        uint32_t reserved);

/** ORVA_SET_ANIMATION_CLIP_SPRITE_SOURCE() with a crop.
 * @param clip,sprite,device,stage,reserved As there.
 * @param cropX,cropY,cropWidth,cropHeight The part that is shown, in pixels; a size of 0: all. While it leaves the
 *   device's frame, the sprite shows nothing.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_SOURCE_EX(void* clip, uint32_t sprite, void* device, uint32_t cropX,
                                                           uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                                           uint32_t stage, uint32_t reserved);

/** @} */

#ifdef __cplusplus
}
#endif

#endif

/* Animation clips: sprites that move over a stage, drawn frame by frame for the host to record or to send. A sprite
 * shows an image file, the host's buffer or a capture device. Frames and sprites count from 0.
 *
 * A clip is an INI file, which docs/formats/clips.md describes; examples/picture_in_picture.ini is one. */
#ifndef ORVA_ANIMATION_H
#define ORVA_ANIMATION_H

#include "common.h"
#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

enum { ORVA_BLINDS_NONE = 0, ORVA_BLINDS_HORIZONTAL = 1, ORVA_BLINDS_VERTICAL = 2 };
enum {
  ORVA_SPRITE_MIRROR_NONE = 0,
  ORVA_SPRITE_MIRROR_LEFT_RIGHT = 1,
  ORVA_SPRITE_MIRROR_TOP_BOTTOM = 2,
  ORVA_SPRITE_MIRROR_BOTH = 3
};

/* Loads a clip. No result may be null. ORVA_STATUS_CLIP_REJECTED: the file or one of its images is missing or not
 * usable. */
ORVA_API uint32_t ORVA_CREATE_ANIMATION_CLIP(const char* fileName, void** clip, uint32_t* frames, uint32_t* sprites,
                                             uint32_t* colorSpace, uint32_t* width, uint32_t* height);
ORVA_API uint32_t ORVA_DESTROY_ANIMATION_CLIP(void* clip);
/* After its last frame a started clip begins again; a stopped one, as after the create, stays there. */
ORVA_API uint32_t ORVA_START_ANIMATION_CLIP(void* clip);
ORVA_API uint32_t ORVA_STOP_ANIMATION_CLIP(void* clip);
/* Draws the current frame, or with `renders` 0 skips it, and moves on by one. The pixels are the clip's stage: tightly
 * packed, top row first, valid until the destroy and overwritten by the next frame that is drawn. */
ORVA_API uint32_t ORVA_STEP_ANIMATION_CLIP(void* clip, uint32_t* frame, uint8_t** pixels, uint32_t* length,
                                           uint32_t renders);
/* The same from `frame` on; ORVA_STATUS_FAILED when there is no such frame. */
ORVA_API uint32_t ORVA_SEEK_ANIMATION_CLIP(void* clip, uint32_t frame, uint8_t** pixels, uint32_t* length,
                                           uint32_t renders);

/* ---- Properties. ORVA_STATUS_FAILED: the sprite, the frame or a value is out of range. Setting a transform or an
 * alpha adds a key at that frame; between keys the values change evenly. */

/* The sprite's rectangle in pixels of the stage, each within 1,048,576 of 0; the size is not negative. */
ORVA_API uint32_t ORVA_GET_ANIMATION_CLIP_SPRITE_TRANSFORM_PROPERTY(void* clip, uint32_t sprite, uint32_t frame,
                                                                    int32_t* x, int32_t* y, int32_t* width,
                                                                    int32_t* height);
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_TRANSFORM_PROPERTY(void* clip, uint32_t sprite, uint32_t frame,
                                                                    int32_t x, int32_t y, int32_t width,
                                                                    int32_t height);
/* From 0 (invisible) to 1. */
ORVA_API uint32_t ORVA_GET_ANIMATION_CLIP_SPRITE_ALPHA_PROPERTY(void* clip, uint32_t sprite, uint32_t frame,
                                                                double* alpha);
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_ALPHA_PROPERTY(void* clip, uint32_t sprite, uint32_t frame,
                                                                double alpha);
/* Higher ones lie on top; of equal ones, the later sprite. */
ORVA_API uint32_t ORVA_GET_ANIMATION_CLIP_SPRITE_ZORDER_PROPERTY(void* clip, uint32_t sprite, uint32_t* zOrder);
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_ZORDER_PROPERTY(void* clip, uint32_t sprite, uint32_t zOrder);
/* An ORVA_SCALE_ value: how the image goes into the rectangle. Here, and for the type of blinds and the mirror axis, a
 * value beyond the highest becomes the highest. */
ORVA_API uint32_t ORVA_GET_ANIMATION_CLIP_SPRITE_SCALE_PROPERTY(void* clip, uint32_t sprite, uint32_t* scaleStyle);
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_SCALE_PROPERTY(void* clip, uint32_t sprite, uint32_t scaleStyle);
/* With blinds, alpha is the share of each slat that shows. type: an ORVA_BLINDS_ value. slices: 1 to 4096 slats.
 * direction 0: they grow from the top or the left; else from the other side. */
ORVA_API uint32_t ORVA_GET_ANIMATION_CLIP_SPRITE_BLINDS_PROPERTY(void* clip, uint32_t sprite, uint32_t* type,
                                                                 uint32_t* slices, uint32_t* direction);
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_BLINDS_PROPERTY(void* clip, uint32_t sprite, uint32_t type,
                                                                 uint32_t slices, uint32_t direction);
/* An ORVA_SPRITE_MIRROR_ value. */
ORVA_API uint32_t ORVA_GET_ANIMATION_CLIP_SPRITE_MIRROR_PROPERTY(void* clip, uint32_t sprite, uint32_t* axis);
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_MIRROR_PROPERTY(void* clip, uint32_t sprite, uint32_t axis);

/* ---- What a sprite shows. Pixels are always copied, whatever `writeFlag` is. A crop has a size of 0 for none. */

/* A BMP, JPG, PNG or TIF file, with its transparency; else ORVA_STATUS_NOT_SUPPORTED.
 * ORVA_STATUS_INVALID_ARGUMENT: an empty name, or no such sprite. */
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_PICTURE(void* clip, uint32_t sprite, const char* fileName);
/* An opaque frame in YUY2, YV12, YV24 or RGB, top row first; else ORVA_STATUS_NOT_SUPPORTED. Its stride follows from
 * `length`. A null buffer of size 0 clears the sprite. ORVA_STATUS_NOT_USABLE: no such sprite. */
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_BUFFER(void* clip, uint32_t sprite, uint32_t colorSpace,
                                                        uint32_t width, uint32_t height, const uint8_t* buffer,
                                                        uint32_t length, uint32_t writeFlag);
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_BUFFER_EX(void* clip, uint32_t sprite, uint32_t colorSpace,
                                                           uint32_t width, uint32_t height, const uint8_t* buffer,
                                                           uint32_t length, uint32_t cropX, uint32_t cropY,
                                                           uint32_t cropWidth, uint32_t cropHeight, uint32_t writeFlag);
/* Every frame of a capture device, after its overlay stage 0, 1 or 2; a null device ends that and clears the sprite.
 * Either the device or the clip may be destroyed first. ORVA_STATUS_NOT_USABLE: no such sprite. */
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_SOURCE(void* clip, uint32_t sprite, void* device, uint32_t stage,
                                                        uint32_t writeFlag);
ORVA_API uint32_t ORVA_SET_ANIMATION_CLIP_SPRITE_SOURCE_EX(void* clip, uint32_t sprite, void* device, uint32_t cropX,
                                                           uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                                           uint32_t stage, uint32_t writeFlag);

#ifdef __cplusplus
}
#endif

#endif

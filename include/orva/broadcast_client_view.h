/** @file
 * How the streams of a broadcast client are shown and played: display settings, volume, diagnosis, snapshots and
 * overlays. The conventions of broadcast_client.h hold. */
#ifndef ORVA_BROADCAST_CLIENT_VIEW_H
#define ORVA_BROADCAST_CLIENT_VIEW_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/** @name Deinterlacing
 * It comes before the overlays and the decoder callback.
 * @{ */

/** Switches deinterlacing on or off, from the next frame on.
 * @param client,stream The client, and its stream from 0.
 * @param on 0, as at first, for off; else on.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range. */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_DEINTERLACE(void* client, uint32_t stream, uint32_t on);

/** Reads what ORVA_SET_VIDEO_BROADCAST_CLIENT_DEINTERLACE() has set.
 * @param client,stream The client, and its stream from 0.
 * @param[out] on As there.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range. */
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_DEINTERLACE(void* client, uint32_t stream, uint32_t* on);

/** Chooses how frames are deinterlaced.
 * @param client,stream The client, and its stream from 0.
 * @param method #ORVA_DEINTERLACE_BLEND, as at first, or another `ORVA_DEINTERLACE_...`.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range. */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_DEINTERLACE_TYPE(void* client, uint32_t stream, uint32_t method);

/** Reads what ORVA_SET_VIDEO_BROADCAST_CLIENT_DEINTERLACE_TYPE() has set.
 * @param client,stream The client, and its stream from 0.
 * @param[out] method As there.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range. */
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_DEINTERLACE_TYPE(void* client, uint32_t stream, uint32_t* method);

/** @} */

/** @name The window
 * These settings change the window only, not callbacks, snapshots or recordings. A started client gives
 * #ORVA_STATUS_FAILED for a brightness, contrast, hue or saturation above 255.
 * @{ */

/** Chooses the part of the frame that is shown.
 * @param client,stream The client, and its stream from 0.
 * @param x,y,width,height In pixels; all 0, as at first, for the whole.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range, and while the client is stopped: the value is then
 *   kept for the start. */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_REGION_DISPLAY(void* client, uint32_t stream, uint32_t x, uint32_t y,
                                                                 uint32_t width, uint32_t height);

/** Reads what ORVA_SET_VIDEO_BROADCAST_CLIENT_REGION_DISPLAY() has set.
 * @param client,stream The client, and its stream from 0.
 * @param[out] x,y,width,height As there; each may be null.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range. */
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_REGION_DISPLAY(void* client, uint32_t stream, uint32_t* x,
                                                                 uint32_t* y, uint32_t* width, uint32_t* height);

/** Mirrors the video in the window.
 * @param client,stream The client, and its stream from 0.
 * @param horizontal,vertical If not 0, left and right, or top and bottom, change places.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range, and while the client is stopped: the value is then
 *   kept for the start. */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_MIRROR(void* client, uint32_t stream, uint32_t horizontal,
                                                         uint32_t vertical);

/** Reads what ORVA_SET_VIDEO_BROADCAST_CLIENT_MIRROR() has set; at first 0.
 * @param client,stream The client, and its stream from 0.
 * @param[out] horizontal,vertical As there.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range. */
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_MIRROR(void* client, uint32_t stream, uint32_t* horizontal,
                                                         uint32_t* vertical);

/** Changes the shape of the video in the window.
 * @param client,stream The client, and its stream from 0.
 * @param ratio As `aspectRatio` of ORVA_CREATE_BROADCAST_CLIENT().
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range, and while the client is stopped: the value is then
 *   kept for the start. */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_ASPECT_RATIO(void* client, uint32_t stream, uint32_t ratio);

/** Reads the shape that was set last, also by the create or with the stream's window.
 * @param client,stream The client, and its stream from 0.
 * @param[out] ratio As `aspectRatio` of ORVA_CREATE_BROADCAST_CLIENT().
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range. */
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_ASPECT_RATIO(void* client, uint32_t stream, uint32_t* ratio);

/** Sets the brightness in the window.
 * @param client,stream The client, and its stream from 0.
 * @param value 0..255, at first #ORVA_ADJUSTMENT_NEUTRAL; #ORVA_KEEP changes nothing.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range, and while the client is stopped: the value is then
 *   kept for the start. */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_BRIGHTNESS(void* client, uint32_t stream, uint32_t value);

/** Reads the brightness in the window.
 * @param client,stream The client, and its stream from 0.
 * @param[out] value 0..255.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range, and while the client is stopped if it was never set. */
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_BRIGHTNESS(void* client, uint32_t stream, uint32_t* value);

/** Sets the contrast in the window.
 * @param client,stream The client, and its stream from 0.
 * @param value 0..255, at first #ORVA_ADJUSTMENT_NEUTRAL; #ORVA_KEEP changes nothing.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range, and while the client is stopped: the value is then
 *   kept for the start. */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_CONTRAST(void* client, uint32_t stream, uint32_t value);

/** Reads the contrast in the window.
 * @param client,stream The client, and its stream from 0.
 * @param[out] value 0..255.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range, and while the client is stopped if it was never set. */
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_CONTRAST(void* client, uint32_t stream, uint32_t* value);

/** Sets the hue in the window.
 * @param client,stream The client, and its stream from 0.
 * @param value 0..255, at first #ORVA_ADJUSTMENT_NEUTRAL; #ORVA_KEEP changes nothing.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range, and while the client is stopped: the value is then
 *   kept for the start. */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_HUE(void* client, uint32_t stream, uint32_t value);

/** Reads the hue in the window.
 * @param client,stream The client, and its stream from 0.
 * @param[out] value 0..255.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range, and while the client is stopped if it was never set. */
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_HUE(void* client, uint32_t stream, uint32_t* value);

/** Sets the saturation in the window.
 * @param client,stream The client, and its stream from 0.
 * @param value 0..255, at first #ORVA_ADJUSTMENT_NEUTRAL; #ORVA_KEEP changes nothing.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range, and while the client is stopped: the value is then
 *   kept for the start. */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_SATURATION(void* client, uint32_t stream, uint32_t value);

/** Reads the saturation in the window.
 * @param client,stream The client, and its stream from 0.
 * @param[out] value 0..255.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range, and while the client is stopped if it was never set. */
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_SATURATION(void* client, uint32_t stream, uint32_t* value);

/** Chooses how a 3D client with one window shows the eyes, for all its streams.
 * @param client From a create function.
 * @param reserved No effect.
 * @param layout #ORVA_STEREO_ALTERNATE_ROWS, as at first, or another `ORVA_STEREO_...`.
 * @param swapEyes If not 0, the eyes change places.
 * @return #ORVA_STATUS_FAILED when a started client is given an unknown layout. */
ORVA_API uint32_t ORVA_SET_VIDEO_3D_BROADCAST_CLIENT_DISPLAY_MODE(void* client, uint32_t reserved, uint32_t layout,
                                                                  uint32_t swapEyes);

/** Reads what ORVA_SET_VIDEO_3D_BROADCAST_CLIENT_DISPLAY_MODE() has set.
 * @param client From a create function.
 * @param reserved No effect.
 * @param[out] layout,swapEyes As there.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_3D_BROADCAST_CLIENT_DISPLAY_MODE(void* client, uint32_t reserved, uint32_t* layout,
                                                                  uint32_t* swapEyes);

/** @} */

/** @name Audio output
 * Audio is played for a stream that has a window or an audio decoder callback. Changes apply at once.
 * @{ */

/** Chooses the sound card of a stream.
 * @param client,stream The client, and its stream from 0.
 * @param number #ORVA_SOUND_RENDERER_DEFAULT, or the index of ORVA_SOUNDRENDERER_ENUMERATION() plus one.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range. */
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_CLIENT_SOUND_RENDERER(void* client, uint32_t stream, uint32_t number);

/** Reads what ORVA_SET_AUDIO_BROADCAST_CLIENT_SOUND_RENDERER() has set.
 * @param client,stream The client, and its stream from 0.
 * @param[out] number As there.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range. */
ORVA_API uint32_t ORVA_GET_AUDIO_BROADCAST_CLIENT_SOUND_RENDERER(void* client, uint32_t stream, uint32_t* number);

/** Sets the volume at which a stream is played.
 * @param client,stream The client, and its stream from 0.
 * @param volume 0..#ORVA_VOLUME_FULL, at first 50, or #ORVA_VOLUME_OFF; any other value is full.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range. */
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_CLIENT_VOLUME(void* client, uint32_t stream, int32_t volume);

/** Reads what ORVA_SET_AUDIO_BROADCAST_CLIENT_VOLUME() has set.
 * @param client,stream The client, and its stream from 0.
 * @param[out] volume 0..#ORVA_VOLUME_FULL, or #ORVA_VOLUME_OFF.
 * @return #ORVA_STATUS_NOT_USABLE for a stream out of range. */
ORVA_API uint32_t ORVA_GET_AUDIO_BROADCAST_CLIENT_VOLUME(void* client, uint32_t stream, int32_t* volume);

/** @} */

/** @name Diagnosis
 * It looks at what was decoded last, so the stream needs a window or a decoder callback.
 * @{ */

/** Tells whether the video stands still, by comparing the newest frame with that of the last call.
 * @param client,stream The client, and its stream from 0.
 * @param[out] isStill 1 when the differences sum up to less than the threshold, else 0. It is not written while
 *   there is no frame, and may be null.
 * @param threshold For the sum of the differences in brightness, 0..255 each, at one pixel in 25.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DIAGNOSE_VIDEO_BROADCAST_CLIENT_STREAM_STATUS(void* client, uint32_t stream, uint32_t* isStill,
                                                                     uint32_t threshold);

/** Measures the level of the newest block of audio.
 * @param client,stream The client, and its stream from 0.
 * @param[out] leftDecibels,rightDecibels Of the first and the second channel; -100 without audio or without that
 *   channel. Each may be null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DIAGNOSE_AUDIO_BROADCAST_CLIENT_STREAM_STATUS(void* client, uint32_t stream,
                                                                     double* leftDecibels, double* rightDecibels);

/** @} */

/** @name Snapshots
 * They save the next decoded frame, with the overlays up to #ORVA_OSD_STAGE_RECORDED. A request ends with
 * its connection or call, and never gets the picture of the next. Images have square pixels. In a callback of the
 * client they don't wait. A 3D client writes "name_L.EXT" and "name_R.EXT", with the extension in capitals.
 * @{ */

/** Saves the next frame as a bitmap.
 * @param client,stream The client, and its stream from 0.
 * @param fileName Its extension chooses the type: BMP or DCM.
 * @param oneAFrame If not 0, the call doesn't wait, and each frame serves one such request.
 * @param milliseconds How long it waits otherwise, with 0 not at all. After a wait in vain it gives
 *   #ORVA_STATUS_TIMED_OUT, and saves no later frame.
 * @return #ORVA_STATUS_NOT_USABLE while the client is stopped or a receiver has no call, and when the connection ends
 *   during the wait; #ORVA_STATUS_FAILED when the awaited file can't be written; #ORVA_STATUS_INVALID_ARGUMENT also for
 *   another type. */
ORVA_API uint32_t ORVA_SNAPSHOT_BROADCAST_CLIENT_BMP(void* client, uint32_t stream, const char* fileName,
                                                     uint32_t oneAFrame, uint32_t milliseconds);

/** ORVA_SNAPSHOT_BROADCAST_CLIENT_BMP() for a part of the frame, in any size.
 * @param client,stream The client, and its stream from 0.
 * @param fileName,oneAFrame,milliseconds As there.
 * @param cropX,cropY,cropWidth,cropHeight In pixels; all 0 for the whole frame.
 * @param outputWidth,outputHeight Of the image, in pixels. A 0 follows from the other one; both 0: its own size.
 * @return As there. */
ORVA_API uint32_t ORVA_SNAPSHOT_BROADCAST_CLIENT_BMP_EX(void* client, uint32_t stream, const char* fileName,
                                                        uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
                                                        uint32_t cropHeight, uint32_t outputWidth,
                                                        uint32_t outputHeight, uint32_t oneAFrame,
                                                        uint32_t milliseconds);

/** Saves the next frame as a compressed image.
 * @param client,stream The client, and its stream from 0.
 * @param fileName Its extension chooses the type: JPG, PNG, TIF, DCM or WEBP.
 * @param quality 0..100.
 * @param oneAFrame,milliseconds As for ORVA_SNAPSHOT_BROADCAST_CLIENT_BMP().
 * @return As there; #ORVA_STATUS_INVALID_ARGUMENT also for a higher quality. */
ORVA_API uint32_t ORVA_SNAPSHOT_BROADCAST_CLIENT_JPG(void* client, uint32_t stream, const char* fileName,
                                                     uint32_t quality, uint32_t oneAFrame, uint32_t milliseconds);

/** ORVA_SNAPSHOT_BROADCAST_CLIENT_JPG() for a part of the frame, in any size.
 * @param client,stream The client, and its stream from 0.
 * @param fileName,quality,oneAFrame,milliseconds As there.
 * @param cropX,cropY,cropWidth,cropHeight,outputWidth,outputHeight As for ORVA_SNAPSHOT_BROADCAST_CLIENT_BMP_EX().
 * @return As the plain form. */
ORVA_API uint32_t ORVA_SNAPSHOT_BROADCAST_CLIENT_JPG_EX(void* client, uint32_t stream, const char* fileName,
                                                        uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
                                                        uint32_t cropHeight, uint32_t outputWidth,
                                                        uint32_t outputHeight, uint32_t quality, uint32_t oneAFrame,
                                                        uint32_t milliseconds);

/** @} */

/** @name Overlays
 * Each stream has its own objects, as overlay.h describes them. The stages #ORVA_OSD_STAGE_EARLY and
 * #ORVA_OSD_STAGE_RECORDED are in the frames of the decoder callback and in snapshots, #ORVA_OSD_STAGE_DISPLAY only
 * in the window. Recordings have none. What is set once frames come keeps its shape where pixels aren't square, as it
 * does for a player.
 * @{ */

/** Moves an overlay object of a stream.
 * @param client,stream The client, and its stream from 0.
 * @param object,x,y,stage,duration As for ORVA_MOVE_OSD_OBJECT().
 * @return As there. */
ORVA_API uint32_t ORVA_MOVE_OSD_BROADCAST_CLIENT_OBJECT(void* client, uint32_t stream, uint32_t object, int32_t x,
                                                        int32_t y, uint32_t stage, double duration);

/** Measures a text in pixels, without showing it.
 * @param client,stream The client, and its stream from 0.
 * @param object,text,fontName,fontStyle,fontSize,width,height As for ORVA_GET_OSD_TEXT_BOUNDARY().
 * @return As there. */
ORVA_API uint32_t ORVA_GET_OSD_BROADCAST_CLIENT_TEXT_BOUNDARY(void* client, uint32_t stream, uint32_t object,
                                                              const char* text, const char* fontName,
                                                              uint32_t fontStyle, uint32_t fontSize, uint32_t* width,
                                                              uint32_t* height);

/** Measures a UTF-16 text in pixels, without showing it.
 * @param client,stream The client, and its stream from 0.
 * @param object,text,fontName,fontStyle,fontSize,width,height As for ORVA_GET_OSD_TEXT_BOUNDARY().
 * @return As there. */
ORVA_API uint32_t ORVA_GET_OSD_BROADCAST_CLIENT_TEXT_BOUNDARY_W(void* client, uint32_t stream, uint32_t object,
                                                                const char16_t* text, const char16_t* fontName,
                                                                uint32_t fontStyle, uint32_t fontSize, uint32_t* width,
                                                                uint32_t* height);

/** Shows a text on a stream.
 * @param client,stream The client, and its stream from 0.
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor As for ORVA_SET_OSD_TEXT().
 * @param backgroundColor,transparency,textX,textY,stage,duration Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_CLIENT_TEXT(void* client, uint32_t stream, uint32_t object, int32_t x,
                                                     int32_t y, int32_t width, int32_t height, const char* text,
                                                     const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                     uint32_t textColor, uint32_t backgroundColor,
                                                     uint32_t transparency, int32_t textX, int32_t textY,
                                                     uint32_t stage, double duration);

/** Shows a UTF-16 text on a stream.
 * @param client,stream The client, and its stream from 0.
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor As for ORVA_SET_OSD_TEXT().
 * @param backgroundColor,transparency,textX,textY,stage,duration Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_CLIENT_TEXT_W(void* client, uint32_t stream, uint32_t object, int32_t x,
                                                       int32_t y, int32_t width, int32_t height, const char16_t* text,
                                                       const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                       uint32_t textColor, uint32_t backgroundColor,
                                                       uint32_t transparency, int32_t textX, int32_t textY,
                                                       uint32_t stage, double duration);

/** Shows a text with an outline and an alignment on a stream.
 * @param client,stream The client, and its stream from 0.
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor,backgroundColor As for
 *   ORVA_SET_OSD_TEXT_EX().
 * @param outlineColor,outlineWidth,transparency,textX,textY,alignment,stage,duration Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_CLIENT_TEXT_EX(void* client, uint32_t stream, uint32_t object, int32_t x,
                                                        int32_t y, int32_t width, int32_t height, const char* text,
                                                        const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                        uint32_t textColor, uint32_t backgroundColor,
                                                        uint32_t outlineColor, uint32_t outlineWidth,
                                                        uint32_t transparency, int32_t textX, int32_t textY,
                                                        uint32_t alignment, uint32_t stage, double duration);

/** Shows a UTF-16 text with an outline and an alignment on a stream.
 * @param client,stream The client, and its stream from 0.
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor,backgroundColor As for
 *   ORVA_SET_OSD_TEXT_EX().
 * @param outlineColor,outlineWidth,transparency,textX,textY,alignment,stage,duration Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_CLIENT_TEXT_EX_W(
    void* client, uint32_t stream, uint32_t object, int32_t x, int32_t y, int32_t width, int32_t height,
    const char16_t* text, const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
    uint32_t backgroundColor, uint32_t outlineColor, uint32_t outlineWidth, uint32_t transparency, int32_t textX,
    int32_t textY, uint32_t alignment, uint32_t stage, double duration);

/** Shows an image file on a stream.
 * @param client,stream The client, and its stream from 0.
 * @param object,x,y,width,height,fileName,transparency,stage,duration As for ORVA_SET_OSD_PICTURE().
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_CLIENT_PICTURE(void* client, uint32_t stream, uint32_t object, int32_t x,
                                                        int32_t y, int32_t width, int32_t height, const char* fileName,
                                                        uint32_t transparency, uint32_t stage, double duration);

/** Shows a frame of yours on a stream.
 * @param client,stream The client, and its stream from 0.
 * @param object,x,y,targetWidth,targetHeight,colorSpace,buffer,width,height,stride,alpha,keyColor As for
 *   ORVA_SET_OSD_BUFFER().
 * @param keyThreshold,cleanUpLevel,removeSpill,spillThreshold,mask,stage,duration Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_CLIENT_BUFFER(void* client, uint32_t stream, uint32_t object, int32_t x,
                                                       int32_t y, int32_t targetWidth, int32_t targetHeight,
                                                       uint32_t colorSpace, const uint8_t* buffer, uint32_t width,
                                                       uint32_t height, uint32_t stride, uint32_t alpha,
                                                       uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel,
                                                       uint32_t removeSpill, int32_t spillThreshold,
                                                       const uint8_t* mask, uint32_t stage, double duration);

/** Shows a part of a frame of yours, with a border, on a stream.
 * @param client,stream The client, and its stream from 0.
 * @param object,x,y,targetWidth,targetHeight,colorSpace,buffer,width,height,stride,cropX,cropY As for
 *   ORVA_SET_OSD_BUFFER_EX().
 * @param cropWidth,cropHeight,borderColor,borderWidth,alpha,keyColor,keyThreshold Likewise.
 * @param cleanUpLevel,removeSpill,spillThreshold,mask,stage,duration Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_CLIENT_BUFFER_EX(
    void* client, uint32_t stream, uint32_t object, int32_t x, int32_t y, int32_t targetWidth, int32_t targetHeight,
    uint32_t colorSpace, const uint8_t* buffer, uint32_t width, uint32_t height, uint32_t stride, uint32_t cropX,
    uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t borderColor, uint32_t borderWidth, uint32_t alpha,
    uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill, int32_t spillThreshold,
    const uint8_t* mask, uint32_t stage, double duration);

/** @} */

#ifdef __cplusplus
}
#endif

#endif

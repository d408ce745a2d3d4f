/** @file
 * What goes into the sessions of a broadcast server: a capture device or your buffers, and overlays; also
 * snapshots. The conventions of broadcast_server.h hold.
 *
 * Times are seconds on any clock of yours that video and audio share; 0.0 means now. A stream begins with its
 * first raw frame or key frame: audio that is fed before it is left out. Who joins while only audio is fed gets the
 * last picture with it. What is fed while the server is stopped, or to a session without that medium, is dropped with
 * #ORVA_STATUS_SUCCESS. Buffers are only read, and only during the call; no call waits for the network.
 *
 * @anchor broadcast_feeding_statuses
 * Every call that feeds can return these statuses:
 * - #ORVA_STATUS_REFUSED: the input was accepted, but the network refused the last packet. Keep feeding.
 * - #ORVA_STATUS_WRONG_STATE: the call comes from a callback, and would have to wait for itself.
 * - #ORVA_STATUS_INVALID_ARGUMENT: also an empty buffer. */
#ifndef ORVA_BROADCAST_SERVER_INPUT_H
#define ORVA_BROADCAST_SERVER_INPUT_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/** @name A capture device as the source
 * @{ */

/** Lets a capture device feed a session whenever both run, in place of any earlier one. The session gets its audio,
 * and its frames stretched to the session's size. If at this moment the session's encoder type is
 * #ORVA_ENCODER_DEVICE, it gets the packets of the device's main stream instead of the frames.
 * @param server,session The server, and its session from 0.
 * @param device From ORVA_CREATE(); null detaches the source.
 * @param stage The frames have the device's overlays up to this stage: #ORVA_OSD_STAGE_EARLY,
 *   #ORVA_OSD_STAGE_RECORDED or #ORVA_OSD_STAGE_DISPLAY.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT, also for a handle that is no device, another stage, and frames for a
 *   session started with #ORVA_ENCODER_DEVICE. */
ORVA_API uint32_t ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE(void* server, uint32_t session, void* device,
                                                           uint32_t stage);

/** ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE() for a part of the frame. With a crop the session always gets frames. One
 * that is started with #ORVA_ENCODER_DEVICE then encodes them in software.
 * @param server,session The server, and its session from 0.
 * @param device,stage As there.
 * @param cropX,cropY,cropWidth,cropHeight In pixels of the device's frame; all 0 for the whole.
 * @param scaleMode #ORVA_SCALE_STRETCH, #ORVA_SCALE_FIT or #ORVA_SCALE_FILL.
 * @return As there, also for another scale mode. */
ORVA_API uint32_t ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE_EX(void* server, uint32_t session, void* device,
                                                              uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
                                                              uint32_t cropHeight, uint32_t scaleMode, uint32_t stage);

/** @} */

/** @name Feeding video
 * @{ */

/** Feeds a raw frame, which is converted and scaled to the session's format.
 * @param server,session The server, and its session from 0.
 * @param colorSpace Any of @ref color_spaces.
 * @param width,height In pixels, top row first. A negative height means bottom row first, a negative width mirrors
 *   the frame.
 * @param buffer,length The frame and its bytes. Rows may be padded: the stride follows from `length`.
 * @param time In seconds; 0.0 for now.
 * @return #ORVA_STATUS_INVALID_ARGUMENT also for an unknown color space or too few bytes; #ORVA_STATUS_NO_FORMAT
 *   when the session's color space and size make no frame; #ORVA_STATUS_FAILED when it can't be converted; and the
 *   @ref broadcast_feeding_statuses "statuses of feeding". */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(void* server, uint32_t session,
                                                                       uint32_t colorSpace, int32_t width,
                                                                       int32_t height, const uint8_t* buffer,
                                                                       uint32_t length, double time);

/** ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER() with a crop, a key frame on demand and side data.
 * @param server,session The server, and its session from 0.
 * @param colorSpace,width,height,buffer,length,time As there.
 * @param cropX,cropY,cropWidth,cropHeight In pixels, rounded down to whole chroma samples; a width or height of 0 is
 *   the whole frame.
 * @param scaleMode #ORVA_SCALE_STRETCH, #ORVA_SCALE_FIT or #ORVA_SCALE_FILL.
 * @param makeKeyFrame If not 0, the frame becomes a key frame.
 * @param sideData,sideDataLength Null, or bytes that travel inside the frame's packet to the metadata callback of a
 *   broadcast client. Other players ignore them. With more than 512 KiB the frame is not sent.
 * @return As there; #ORVA_STATUS_INVALID_ARGUMENT also for a crop outside the frame. */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER_EX(
    void* server, uint32_t session, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer,
    uint32_t length, uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode,
    uint32_t makeKeyFrame, const uint8_t* sideData, uint32_t sideDataLength, double time);

/** Feeds one video packet in the session's format.
 * @param server,session The server, and its session from 0.
 * @param buffer,length The packet and its bytes; H.264 and H.265 with start codes.
 * @param isKeyFrame Not 0 for a key frame.
 * @param time When the frame is shown, in seconds; without B-frames also 0.0 for now.
 * @return The @ref broadcast_feeding_statuses "statuses of feeding". */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_COMPRESSION_BUFFER(void* server, uint32_t session,
                                                                     const uint8_t* buffer, uint32_t length,
                                                                     uint32_t isKeyFrame, double time);

/** ORVA_SET_VIDEO_BROADCAST_SERVER_COMPRESSION_BUFFER() with side data.
 * @param server,session The server, and its session from 0.
 * @param buffer,length,isKeyFrame,time As in the plain form.
 * @param sideData,sideDataLength As for ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER_EX().
 * @return As the plain form. */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_COMPRESSION_BUFFER_EX(void* server, uint32_t session,
                                                                        const uint8_t* buffer, uint32_t length,
                                                                        uint32_t isKeyFrame, const uint8_t* sideData,
                                                                        uint32_t sideDataLength, double time);

/** @} */

/** @name Feeding stereo video
 * These calls are for sessions with the format #ORVA_VIDEO_H264_3D. Their viewers get H.264 whose frames hold both eyes
 * side by side. The video timer makes an ordinary stream of the left eye.
 *
 * Feed the left and the right eye, or both in one frame, and then commit the pair, all from one thread. An ordinary
 * frame counts as the left eye, and is not sent without a pair.
 * @{ */

/** Feeds the left eye of the next pair.
 * @param server,session The server, and its session from 0.
 * @param colorSpace,width,height,buffer,length As for ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER().
 * @return As there. */
ORVA_API uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_L_UNCOMPRESSION_BUFFER(void* server, uint32_t session,
                                                                            uint32_t colorSpace, int32_t width,
                                                                            int32_t height, const uint8_t* buffer,
                                                                            uint32_t length);

/** ORVA_SET_VIDEO_3D_BROADCAST_SERVER_L_UNCOMPRESSION_BUFFER() with a crop.
 * @param server,session The server, and its session from 0.
 * @param colorSpace,width,height,buffer,length,cropX,cropY,cropWidth,cropHeight,scaleMode As for
 *   ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER_EX().
 * @return As there. */
ORVA_API uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_L_UNCOMPRESSION_BUFFER_EX(
    void* server, uint32_t session, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer,
    uint32_t length, uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode);

/** Feeds the right eye of the next pair.
 * @param server,session The server, and its session from 0.
 * @param colorSpace,width,height,buffer,length As for ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER().
 * @return As there. */
ORVA_API uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_R_UNCOMPRESSION_BUFFER(void* server, uint32_t session,
                                                                            uint32_t colorSpace, int32_t width,
                                                                            int32_t height, const uint8_t* buffer,
                                                                            uint32_t length);

/** ORVA_SET_VIDEO_3D_BROADCAST_SERVER_R_UNCOMPRESSION_BUFFER() with a crop.
 * @param server,session The server, and its session from 0.
 * @param colorSpace,width,height,buffer,length,cropX,cropY,cropWidth,cropHeight,scaleMode As for
 *   ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER_EX().
 * @return As there. */
ORVA_API uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_R_UNCOMPRESSION_BUFFER_EX(
    void* server, uint32_t session, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer,
    uint32_t length, uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode);

/** Feeds both eyes of the next pair in one frame.
 * @param server,session The server, and its session from 0.
 * @param colorSpace,width,height,buffer,length As for ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER().
 * @param stereoLayout #ORVA_STEREO_SIDE_BY_SIDE, #ORVA_STEREO_TOP_AND_BOTTOM or, except for 4:2:0,
 *   #ORVA_STEREO_ALTERNATE_ROWS.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_STEREO_UNCOMPRESSION_BUFFER(void* server, uint32_t session,
                                                                                 uint32_t colorSpace, int32_t width,
                                                                                 int32_t height, const uint8_t* buffer,
                                                                                 uint32_t length,
                                                                                 uint32_t stereoLayout);

/** ORVA_SET_VIDEO_3D_BROADCAST_SERVER_STEREO_UNCOMPRESSION_BUFFER() with a crop, which lies within one eye.
 * @param server,session The server, and its session from 0.
 * @param colorSpace,width,height,buffer,length,cropX,cropY,cropWidth,cropHeight,scaleMode As for
 *   ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER_EX().
 * @param stereoLayout As in the plain form.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_STEREO_UNCOMPRESSION_BUFFER_EX(
    void* server, uint32_t session, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer,
    uint32_t length, uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode,
    uint32_t stereoLayout);

/** Commits the eyes that were fed last as a pair. Nothing happens until both have been fed.
 * @param server,session The server, and its session from 0.
 * @param displayLayout How the preview shows the pair: #ORVA_STEREO_SIDE_BY_SIDE or another `ORVA_STEREO_...`. In a
 *   4:2:0 session, alternate rows become side by side.
 * @param swapEyes If not 0, the preview exchanges the eyes.
 * @param makeKeyFrame If not 0, asks the encoder for a key frame.
 * @param time In seconds; 0.0 for now.
 * @return The @ref broadcast_feeding_statuses "statuses of feeding". */
ORVA_API uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(void* server, uint32_t session,
                                                                          uint32_t displayLayout, uint32_t swapEyes,
                                                                          uint32_t makeKeyFrame, double time);

/** @} */

/** @name Feeding audio
 * @{ */

/** Feeds PCM to the first track.
 * @param server,session The server, and its session from 0.
 * @param buffer,length Interleaved samples in the session's format, and their bytes. The next call goes on
 *   with the very byte.
 * @param time In seconds; 0.0 for now.
 * @return The @ref broadcast_feeding_statuses "statuses of feeding". */
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(void* server, uint32_t session,
                                                                       const uint8_t* buffer, uint32_t length,
                                                                       double time);

/** ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER() for PCM of another format, which is converted.
 * @param server,session The server, and its session from 0.
 * @param channels,bits,sampleRate Of the buffer: one or two channels of 8 or 16 bits, at up to 768000 Hz; or just the
 *   session's format.
 * @param buffer,length,time As there.
 * @param reserved1,reserved2 No effect.
 * @return As there; #ORVA_STATUS_NOT_SUPPORTED when the formats differ and either has more channels or bits. */
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER_EX(void* server, uint32_t session,
                                                                          uint32_t channels, uint32_t bits,
                                                                          uint32_t sampleRate, const uint8_t* buffer,
                                                                          uint32_t length, const uint8_t* reserved1,
                                                                          uint32_t reserved2, double time);

/** Adds PCM to one mixing input of a track. ORVA_SET_AUDIO_MX_BROADCAST_SERVER_UNCOMPRESSION_BUFFER() sends it.
 * @param server,session The server, and its session from 0.
 * @param track One of the session's, from 0.
 * @param input Below #ORVA_BROADCAST_TRACKS.
 * @param buffer,length Interleaved samples in the session's format, and their bytes.
 * @return #ORVA_STATUS_INVALID_ARGUMENT also for another track or input; #ORVA_STATUS_WRONG_STATE as for all
 *   feeding. */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_BROADCAST_SERVER_MIXING_UNCOMPRESSION_BUFFER(void* server, uint32_t session,
                                                                                 uint32_t track, uint32_t input,
                                                                                 const uint8_t* buffer,
                                                                                 uint32_t length);

/** ORVA_SET_AUDIO_MX_BROADCAST_SERVER_MIXING_UNCOMPRESSION_BUFFER() for PCM of another format, which is converted.
 * @param server,session The server, and its session from 0.
 * @param track,input,buffer,length As in the plain form.
 * @param channels,bits,sampleRate As for ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER_EX().
 * @return As the plain form; #ORVA_STATUS_NOT_SUPPORTED for a format that can't be converted. */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_BROADCAST_SERVER_MIXING_UNCOMPRESSION_BUFFER_EX(
    void* server, uint32_t session, uint32_t track, uint32_t input, uint32_t channels, uint32_t bits,
    uint32_t sampleRate, const uint8_t* buffer, uint32_t length);

/** Mixes the inputs of a track and sends the sum, clipped where it is too loud. The inputs are live, as with
 * `keepInSync` of ORVA_SET_AUDIO_MX_SHARE_RECORD_UNCOMPRESSION_BUFFER(), and mixed 40 ms later. For one that is late,
 * the mix waits up to 0.12 s. Call this steadily, such as after each block of one of them.
 * @param server,session The server, and its session from 0.
 * @param track Below #ORVA_BROADCAST_TRACKS; nothing happens for one that the session lacks.
 * @param time In seconds; 0.0 for now.
 * @return The @ref broadcast_feeding_statuses "statuses of feeding". */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(void* server, uint32_t session,
                                                                          uint32_t track, double time);

/** Feeds one audio packet to the first track.
 * @param server,session The server, and its session from 0.
 * @param buffer,length The packet, in the format that ORVA_GET_AUDIO_BROADCAST_SERVER_PROPERTY() reports, and its
 *   bytes.
 * @param time As for ORVA_SET_AUDIO_SHARE_RECORD_COMPRESSION_BUFFER().
 * @return The @ref broadcast_feeding_statuses "statuses of feeding". */
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_COMPRESSION_BUFFER(void* server, uint32_t session,
                                                                     const uint8_t* buffer, uint32_t length,
                                                                     double time);

/** The same as ORVA_SET_AUDIO_BROADCAST_SERVER_COMPRESSION_BUFFER(): audio has no side data.
 * @param server,session The server, and its session from 0.
 * @param buffer,length,time As there.
 * @param reserved1,reserved2 No effect.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_COMPRESSION_BUFFER_EX(void* server, uint32_t session,
                                                                        const uint8_t* buffer, uint32_t length,
                                                                        const uint8_t* reserved1, uint32_t reserved2,
                                                                        double time);

/** ORVA_SET_AUDIO_BROADCAST_SERVER_COMPRESSION_BUFFER() for any track.
 * @param server,session The server, and its session from 0.
 * @param track One of the session's, from 0.
 * @param buffer,length,time As there.
 * @return As there; #ORVA_STATUS_INVALID_ARGUMENT also for another track. */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_BROADCAST_SERVER_COMPRESSION_BUFFER(void* server, uint32_t session, uint32_t track,
                                                                        const uint8_t* buffer, uint32_t length,
                                                                        double time);

/** @} */

/** @name Censoring a delayed stream
 * While a session with a delay (ORVA_SET_SESSION_BROADCAST_SERVER_PROPERTY()) is held, what leaves its delay queue
 * is dropped, and the given packets are sent at once in its place. Make the call for every replacement packet, and
 * go on feeding the live ones. A hold outlives a stop.
 * @{ */

/** What happens to the packets that leave a delay queue. */
enum {
  ORVA_BROADCAST_RELEASE = 0, /**< They are sent again: audio at once, video from its next key frame. */
  ORVA_BROADCAST_HOLD = 1     /**< They are dropped. */
};

/** The status of a release while the video still waits for its key frame. */
#define ORVA_BROADCAST_STATUS_RELEASING 10u

/** Holds or releases the delayed video, and sends a packet in its place.
 * @param server,session The server, and its session from 0.
 * @param hold #ORVA_BROADCAST_HOLD or #ORVA_BROADCAST_RELEASE.
 * @param buffer,length,isKeyFrame The replacement, as for ORVA_SET_VIDEO_BROADCAST_SERVER_COMPRESSION_BUFFER(); a
 *   release needs one too.
 * @param time In seconds, as for the live packets. The replacement is sent with this time less the delay.
 * @return For a hold, the @ref broadcast_feeding_statuses "statuses of feeding". A release still sends its packet
 *   and returns #ORVA_BROADCAST_STATUS_RELEASING until the queue's key frame comes; afterwards it sends nothing and
 *   returns 0. */
ORVA_API uint32_t ORVA_CLEAR_VIDEO_BROADCAST_SERVER_DELAY_LIVE_BUFFER(void* server, uint32_t session, uint32_t hold,
                                                                      const uint8_t* buffer, uint32_t length,
                                                                      uint32_t isKeyFrame, double time);

/** Holds or releases the delayed audio of all tracks; a hold sends a packet on the first.
 * @param server,session The server, and its session from 0.
 * @param hold #ORVA_BROADCAST_HOLD or #ORVA_BROADCAST_RELEASE.
 * @param buffer,length The replacement, as for ORVA_SET_AUDIO_BROADCAST_SERVER_COMPRESSION_BUFFER(). A release
 *   needs one, but doesn't send it.
 * @param time As for ORVA_CLEAR_VIDEO_BROADCAST_SERVER_DELAY_LIVE_BUFFER().
 * @return The @ref broadcast_feeding_statuses "statuses of feeding". */
ORVA_API uint32_t ORVA_CLEAR_AUDIO_BROADCAST_SERVER_DELAY_LIVE_BUFFER(void* server, uint32_t session, uint32_t hold,
                                                                      const uint8_t* buffer, uint32_t length,
                                                                      double time);

/** ORVA_CLEAR_AUDIO_BROADCAST_SERVER_DELAY_LIVE_BUFFER() with the replacement on any track.
 * @param server,session The server, and its session from 0.
 * @param track One of the session's, from 0. The hold applies to all.
 * @param hold,buffer,length,time As there.
 * @return As there; #ORVA_STATUS_INVALID_ARGUMENT also for another track. */
ORVA_API uint32_t ORVA_CLEAR_AUDIO_MX_BROADCAST_SERVER_DELAY_LIVE_BUFFER(void* server, uint32_t session, uint32_t track,
                                                                         uint32_t hold, const uint8_t* buffer,
                                                                         uint32_t length, double time);

/** @} */

/** @name Snapshots
 * They save the next frame of a session that has a preview: #ORVA_BROADCAST_FLAG_DISPLAY or
 * #ORVA_BROADCAST_FLAG_DECODE. In a callback of the session they don't wait.
 * @{ */

/** Saves the next frame as a bitmap.
 * @param server,session The server, and its session from 0.
 * @param fileName Its extension chooses the type: BMP or DCM.
 * @param oneAFrame If not 0, the call doesn't wait, and each frame serves one such request.
 * @param milliseconds How long it waits otherwise, with 0 not at all. After a wait in vain it gives
 *   #ORVA_STATUS_TIMED_OUT, and saves no later frame.
 * @return #ORVA_STATUS_NOT_USABLE while the server is stopped, or when it stops during the wait;
 *   #ORVA_STATUS_FAILED when the awaited file can't be written; #ORVA_STATUS_INVALID_ARGUMENT also for another
 *   type. */
ORVA_API uint32_t ORVA_SNAPSHOT_BROADCAST_SERVER_BMP(void* server, uint32_t session, const char* fileName,
                                                     uint32_t oneAFrame, uint32_t milliseconds);

/** ORVA_SNAPSHOT_BROADCAST_SERVER_BMP() for a part of the frame, in any size.
 * @param server,session The server, and its session from 0.
 * @param fileName,oneAFrame,milliseconds As there.
 * @param cropX,cropY,cropWidth,cropHeight In pixels; all 0 for the whole frame.
 * @param outputWidth,outputHeight Of the image, in pixels. A 0 follows from the other one; both 0: its own size.
 * @return As there. */
ORVA_API uint32_t ORVA_SNAPSHOT_BROADCAST_SERVER_BMP_EX(void* server, uint32_t session, const char* fileName,
                                                        uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
                                                        uint32_t cropHeight, uint32_t outputWidth,
                                                        uint32_t outputHeight, uint32_t oneAFrame,
                                                        uint32_t milliseconds);

/** Saves the next frame as a compressed image.
 * @param server,session The server, and its session from 0.
 * @param fileName Its extension chooses the type: JPG, PNG, TIF, DCM or WEBP.
 * @param quality 0..100.
 * @param oneAFrame,milliseconds As for ORVA_SNAPSHOT_BROADCAST_SERVER_BMP().
 * @return As there; #ORVA_STATUS_INVALID_ARGUMENT also for a higher quality. */
ORVA_API uint32_t ORVA_SNAPSHOT_BROADCAST_SERVER_JPG(void* server, uint32_t session, const char* fileName,
                                                     uint32_t quality, uint32_t oneAFrame, uint32_t milliseconds);

/** ORVA_SNAPSHOT_BROADCAST_SERVER_JPG() for a part of the frame, in any size.
 * @param server,session The server, and its session from 0.
 * @param fileName,quality,oneAFrame,milliseconds As there.
 * @param cropX,cropY,cropWidth,cropHeight,outputWidth,outputHeight As for ORVA_SNAPSHOT_BROADCAST_SERVER_BMP_EX().
 * @return As the plain form. */
ORVA_API uint32_t ORVA_SNAPSHOT_BROADCAST_SERVER_JPG_EX(void* server, uint32_t session, const char* fileName,
                                                        uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
                                                        uint32_t cropHeight, uint32_t outputWidth,
                                                        uint32_t outputHeight, uint32_t quality, uint32_t oneAFrame,
                                                        uint32_t milliseconds);

/** @} */

/** @name Overlays
 * Each session has its own objects, as overlay.h describes them. Viewers see the stages #ORVA_OSD_STAGE_EARLY and
 * #ORVA_OSD_STAGE_RECORDED, the preview window also #ORVA_OSD_STAGE_DISPLAY. Snapshots see what viewers do, and those
 * of a session that is fed packets what its window does.
 * @{ */

/** Moves an overlay object of a session.
 * @param server,session The server, and its session from 0.
 * @param object,x,y,stage,duration As for ORVA_MOVE_OSD_OBJECT().
 * @return As there. */
ORVA_API uint32_t ORVA_MOVE_OSD_BROADCAST_SERVER_OBJECT(void* server, uint32_t session, uint32_t object, int32_t x,
                                                        int32_t y, uint32_t stage, double duration);

/** Measures a text in pixels, without showing it.
 * @param server,session The server, and its session from 0.
 * @param object,text,fontName,fontStyle,fontSize,width,height As for ORVA_GET_OSD_TEXT_BOUNDARY().
 * @return As there. */
ORVA_API uint32_t ORVA_GET_OSD_BROADCAST_SERVER_TEXT_BOUNDARY(void* server, uint32_t session, uint32_t object,
                                                              const char* text, const char* fontName,
                                                              uint32_t fontStyle, uint32_t fontSize, uint32_t* width,
                                                              uint32_t* height);

/** Measures a UTF-16 text in pixels, without showing it.
 * @param server,session The server, and its session from 0.
 * @param object,text,fontName,fontStyle,fontSize,width,height As for ORVA_GET_OSD_TEXT_BOUNDARY().
 * @return As there. */
ORVA_API uint32_t ORVA_GET_OSD_BROADCAST_SERVER_TEXT_BOUNDARY_W(void* server, uint32_t session, uint32_t object,
                                                                const char16_t* text, const char16_t* fontName,
                                                                uint32_t fontStyle, uint32_t fontSize, uint32_t* width,
                                                                uint32_t* height);

/** Shows a text on a session.
 * @param server,session The server, and its session from 0.
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor As for ORVA_SET_OSD_TEXT().
 * @param backgroundColor,transparency,textX,textY,stage,duration Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_SERVER_TEXT(void* server, uint32_t session, uint32_t object, int32_t x,
                                                     int32_t y, int32_t width, int32_t height, const char* text,
                                                     const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                     uint32_t textColor, uint32_t backgroundColor,
                                                     uint32_t transparency, int32_t textX, int32_t textY,
                                                     uint32_t stage, double duration);

/** Shows a UTF-16 text on a session.
 * @param server,session The server, and its session from 0.
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor As for ORVA_SET_OSD_TEXT().
 * @param backgroundColor,transparency,textX,textY,stage,duration Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_SERVER_TEXT_W(void* server, uint32_t session, uint32_t object, int32_t x,
                                                       int32_t y, int32_t width, int32_t height, const char16_t* text,
                                                       const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                       uint32_t textColor, uint32_t backgroundColor,
                                                       uint32_t transparency, int32_t textX, int32_t textY,
                                                       uint32_t stage, double duration);

/** Shows a text with an outline and an alignment on a session.
 * @param server,session The server, and its session from 0.
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor,backgroundColor As for
 *   ORVA_SET_OSD_TEXT_EX().
 * @param outlineColor,outlineWidth,transparency,textX,textY,alignment,stage,duration Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_SERVER_TEXT_EX(void* server, uint32_t session, uint32_t object, int32_t x,
                                                        int32_t y, int32_t width, int32_t height, const char* text,
                                                        const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                        uint32_t textColor, uint32_t backgroundColor,
                                                        uint32_t outlineColor, uint32_t outlineWidth,
                                                        uint32_t transparency, int32_t textX, int32_t textY,
                                                        uint32_t alignment, uint32_t stage, double duration);

/** Shows a UTF-16 text with an outline and an alignment on a session.
 * @param server,session The server, and its session from 0.
 * @param object,x,y,width,height,text,fontName,fontStyle,fontSize,textColor,backgroundColor As for
 *   ORVA_SET_OSD_TEXT_EX().
 * @param outlineColor,outlineWidth,transparency,textX,textY,alignment,stage,duration Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_SERVER_TEXT_EX_W(
    void* server, uint32_t session, uint32_t object, int32_t x, int32_t y, int32_t width, int32_t height,
    const char16_t* text, const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
    uint32_t backgroundColor, uint32_t outlineColor, uint32_t outlineWidth, uint32_t transparency, int32_t textX,
    int32_t textY, uint32_t alignment, uint32_t stage, double duration);

/** Shows an image file on a session.
 * @param server,session The server, and its session from 0.
 * @param object,x,y,width,height,fileName,transparency,stage,duration As for ORVA_SET_OSD_PICTURE().
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_SERVER_PICTURE(void* server, uint32_t session, uint32_t object, int32_t x,
                                                        int32_t y, int32_t width, int32_t height, const char* fileName,
                                                        uint32_t transparency, uint32_t stage, double duration);

/** Shows a frame of yours on a session.
 * @param server,session The server, and its session from 0.
 * @param object,x,y,targetWidth,targetHeight,colorSpace,buffer,width,height,stride,alpha,keyColor As for
 *   ORVA_SET_OSD_BUFFER().
 * @param keyThreshold,cleanUpLevel,removeSpill,spillThreshold,mask,stage,duration Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_SERVER_BUFFER(void* server, uint32_t session, uint32_t object, int32_t x,
                                                       int32_t y, int32_t targetWidth, int32_t targetHeight,
                                                       uint32_t colorSpace, const uint8_t* buffer, uint32_t width,
                                                       uint32_t height, uint32_t stride, uint32_t alpha,
                                                       uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel,
                                                       uint32_t removeSpill, int32_t spillThreshold,
                                                       const uint8_t* mask, uint32_t stage, double duration);

/** Shows a part of a frame of yours, with a border, on a session.
 * @param server,session The server, and its session from 0.
 * @param object,x,y,targetWidth,targetHeight,colorSpace,buffer,width,height,stride,cropX,cropY As for
 *   ORVA_SET_OSD_BUFFER_EX().
 * @param cropWidth,cropHeight,borderColor,borderWidth,alpha,keyColor,keyThreshold Likewise.
 * @param cleanUpLevel,removeSpill,spillThreshold,mask,stage,duration Likewise.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_SERVER_BUFFER_EX(
    void* server, uint32_t session, uint32_t object, int32_t x, int32_t y, int32_t targetWidth, int32_t targetHeight,
    uint32_t colorSpace, const uint8_t* buffer, uint32_t width, uint32_t height, uint32_t stride, uint32_t cropX,
    uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t borderColor, uint32_t borderWidth, uint32_t alpha,
    uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill, int32_t spillThreshold,
    const uint8_t* mask, uint32_t stage, double duration);

/** @} */

#ifdef __cplusplus
}
#endif

#endif

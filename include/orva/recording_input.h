/** @file
 * Feeding a recorder (recording.h) with video and audio. Raw input needs a start with #ORVA_RECORD_ENCODE.
 *
 * Times are seconds on any clock of yours that video and audio share; 0.0 means now. A file begins with its
 * first frame, and has the audio from that time on, even where it was fed before the frame: the latest five seconds of
 * it or, where it comes at least twice as fast as it plays, up to 256 MiB. A timestamp that is far ahead of the time
 * that has passed, as after the change to summer time, counts as a jump of the clock: the gap is logged and left out.
 * Far is an hour or more, over 10 s with PCM audio, whose gaps are stored as silence, and over half a second with a
 * timer. Where the times go back, because the clock was set or a source has started over, the file goes on after the
 * time that has really passed. Of a time without any input, a file with PCM audio keeps ten minutes at most.
 *
 * With 0.0 only the calls tell when something was captured. So after your program was held up, feed all that it has
 * captured meanwhile in one go. If it is held up for seconds again before that is done, the audio may stay late by as
 * much, or be left out. Times of your own prevent that.
 *
 * The calls may come from any threads. Buffers are only read, and only during the call. What is fed while the
 * recording is stopped or paused, or has no such stream, is dropped; the call succeeds, unless its arguments are wrong.
 * A later failure of the encoder or the file goes to ORVA_REGISTER_SHARE_RECORD_FAIL_CALLBACK(). A feeding call from
 * inside a callback is refused with #ORVA_STATUS_WRONG_STATE where it would have to wait for the feeding call that
 * has set the callback off. */
#ifndef ORVA_RECORDING_INPUT_H
#define ORVA_RECORDING_INPUT_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/** @name Video
 * @{ */

/** Feeds a raw frame of any color space and size; it is converted and stretched to the recording's. Unless the start
 * had #ORVA_RECORD_ON_FEEDING_THREAD, a frame that still waits for the encoder is replaced by the next: set that
 * flag to feed faster than real time, and give times of your own or set #ORVA_RECORD_VIDEO_IDEAL_TIME. An AVI file has
 * no times, so frames that follow each other faster than its frame rate are left out.
 * @param record 0..63.
 * @param colorSpace An ORVA_COLOR_ value.
 * @param width In pixels, up to 32768; negative mirrors the frame. Even for the planar color spaces that share
 *   chroma between columns.
 * @param height In pixels, up to 32768; positive: top row first, also for RGB; negative: bottom row first. Even for
 *   4:2:0.
 * @param buffer The frame, laid out as @ref color_spaces says.
 * @param length Its bytes. Rows may be padded, and in I420 and YV12 those of each plane on their own, as GStreamer does
 *   it. The strides follow from this, so it must not count spare bytes at the end, such as those up to a whole page.
 * @param time Seconds; 0.0: now.
 * @return #ORVA_STATUS_INVALID_ARGUMENT for an unknown color space, or a size that doesn't fit it or `length`.
 *   #ORVA_STATUS_NO_FORMAT when the recorder's own color space and size make no frame. #ORVA_STATUS_FAILED when the
 *   frame can't be converted. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t colorSpace, int32_t width,
                                                                   int32_t height, const uint8_t* buffer,
                                                                   uint32_t length, double time);

/** ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER() with a crop, a scale mode and a key frame on request.
 * @param record,colorSpace,width,height,buffer,length,time As there.
 * @param cropX,cropY,cropWidth,cropHeight The part that is recorded, in pixels as they lie in the buffer, rounded
 *   down to whole chroma samples. With a width or height of 0, the whole frame.
 * @param scaleMode An ORVA_SCALE_ value: how that part goes into the recording's size.
 * @param makeKeyFrame Not 0 encodes this frame as a key frame.
 * @return As there; #ORVA_STATUS_INVALID_ARGUMENT also for a crop that leaves the frame or an unknown scale mode. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX(
    uint32_t record, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer, uint32_t length,
    uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode, uint32_t makeKeyFrame,
    double time);

/** Feeds one video packet in the recording's format, which is written as it is. The file begins at a key frame.
 * @param record 0..63.
 * @param buffer,length One whole frame, not empty. H.264 and H.265 have start codes, and their parameter sets at
 *   least in the first key frame, or in a packet of their own before it.
 * @param isKeyFrame Not 0 when decoding can begin here.
 * @param time When the frame is shown, in seconds. 0.0 for now, and #ORVA_RECORD_VIDEO_IDEAL_TIME, are for streams
 *   without B-frames.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_COMPRESSION_BUFFER(uint32_t record, const uint8_t* buffer,
                                                                 uint32_t length, uint32_t isKeyFrame, double time);

/** @} */

/** @name Stereo video
 * These calls are for the format #ORVA_VIDEO_H264_3D, whose files hold both eyes side by side.
 * ORVA_OPEN_3D_FILE_EX() plays them as 3D.
 *
 * Feed the left and the right eye, or both in one frame, then commit the pair with
 * ORVA_SET_VIDEO_3D_SHARE_RECORD_UNCOMPRESSION_BUFFER(), all from one thread. An ordinary frame counts as the left eye,
 * and is not recorded without a pair. In any other format, and with #ORVA_RECORD_VIDEO_TIMER, the left eye is recorded
 * at once as an ordinary frame; the right eye and the commit do nothing.
 * @{ */

/** Feeds the left eye, as ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER() feeds a frame.
 * @param record,colorSpace,width,height,buffer,length As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_L_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t colorSpace,
                                                                        int32_t width, int32_t height,
                                                                        const uint8_t* buffer, uint32_t length);

/** Feeds the left eye, as ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX() feeds a frame.
 * @param record,colorSpace,width,height,buffer,length,cropX,cropY,cropWidth,cropHeight,scaleMode As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_L_UNCOMPRESSION_BUFFER_EX(
    uint32_t record, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer, uint32_t length,
    uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode);

/** Feeds the right eye, as ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER() feeds a frame.
 * @param record,colorSpace,width,height,buffer,length As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_R_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t colorSpace,
                                                                        int32_t width, int32_t height,
                                                                        const uint8_t* buffer, uint32_t length);

/** Feeds the right eye, as ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX() feeds a frame.
 * @param record,colorSpace,width,height,buffer,length,cropX,cropY,cropWidth,cropHeight,scaleMode As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_R_UNCOMPRESSION_BUFFER_EX(
    uint32_t record, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer, uint32_t length,
    uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode);

/** Feeds both eyes in one frame, as ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER() feeds a frame. Each is scaled
 * to the recording's size.
 * @param record,colorSpace,width,height,buffer,length As there.
 * @param stereoLayout #ORVA_STEREO_SIDE_BY_SIDE, #ORVA_STEREO_TOP_AND_BOTTOM or, except for 4:2:0,
 *   #ORVA_STEREO_ALTERNATE_ROWS. The left eye comes first.
 * @return As there; #ORVA_STATUS_INVALID_ARGUMENT also for another layout. */
ORVA_API uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_STEREO_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t colorSpace,
                                                                             int32_t width, int32_t height,
                                                                             const uint8_t* buffer, uint32_t length,
                                                                             uint32_t stereoLayout);

/** ORVA_SET_VIDEO_3D_SHARE_RECORD_STEREO_UNCOMPRESSION_BUFFER() with a crop and a scale mode.
 * @param record,colorSpace,width,height,buffer,length,stereoLayout As there.
 * @param cropX,cropY,cropWidth,cropHeight In pixels within one eye, the same for both; a width or height of 0
 *   reaches to the eye's edge.
 * @param scaleMode An ORVA_SCALE_ value.
 * @return As there; #ORVA_STATUS_INVALID_ARGUMENT also for a crop that leaves the eye or an unknown scale mode. */
ORVA_API uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_STEREO_UNCOMPRESSION_BUFFER_EX(
    uint32_t record, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer, uint32_t length,
    uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode, uint32_t stereoLayout);

/** Commits the latest left and right eye as one stereo frame. They stay for the next commit; until both have been
 * fed, it does nothing.
 * @param record 0..63.
 * @param displayLayout An ORVA_STEREO_ value: how the preview shows the pair. In 4:2:0, alternate rows become side
 *   by side.
 * @param swapEyes Not 0 exchanges the eyes in the preview.
 * @param makeKeyFrame Not 0 asks for a key frame.
 * @param time Seconds; 0.0: now.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t displayLayout,
                                                                      uint32_t swapEyes, uint32_t makeKeyFrame,
                                                                      double time);

/** @} */

/** @name Audio
 * PCM is interleaved, in blocks that may end anywhere: the next one goes on with the very byte, also over pauses and
 * stops. Unless a timer sets the pace none is lost: when the encoder is two seconds behind, the feeding call waits (but
 * not inside a callback).
 * @{ */

/** Feeds PCM to the first track.
 * @param record 0..63.
 * @param buffer,length PCM in the recording's channels, bits and sample rate, and its bytes; not empty.
 * @param time Of the first sample, in seconds; 0.0: now.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(uint32_t record, const uint8_t* buffer,
                                                                   uint32_t length, double time);

/** ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER() for PCM in another format, which is converted to the
 * recording's.
 * @param record,buffer,length,time As there.
 * @param channels,bits,sampleRate Of the buffer: one or two channels of 8 or 16 bits, at up to 768000 samples a
 *   second; or just the recording's format.
 * @return #ORVA_STATUS_NOT_SUPPORTED when the formats differ and either has more channels or bits;
 *   #ORVA_STATUS_INVALID_ARGUMENT for values that are no PCM format. */
ORVA_API uint32_t ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX(uint32_t record, uint32_t channels, uint32_t bits,
                                                                      uint32_t sampleRate, const uint8_t* buffer,
                                                                      uint32_t length, double time);

/** Adds PCM to one mixing input of a track, where it waits for ORVA_SET_AUDIO_MX_SHARE_RECORD_UNCOMPRESSION_BUFFER().
 * This is also the way to feed the tracks after the first. An input holds 256 MiB; beyond that its oldest audio is
 * dropped.
 * @param record 0..63.
 * @param track 0..15.
 * @param input 0..15.
 * @param buffer,length PCM in the recording's format, and its bytes; not empty.
 * @return #ORVA_STATUS_INVALID_ARGUMENT for a track that the running recording doesn't have. */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_MIXING_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t track,
                                                                             uint32_t input, const uint8_t* buffer,
                                                                             uint32_t length);

/** ORVA_SET_AUDIO_MX_SHARE_RECORD_MIXING_UNCOMPRESSION_BUFFER() for PCM in another format.
 * @param record,track,input,buffer,length As there.
 * @param channels,bits,sampleRate As for ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX().
 * @return The statuses of these two. */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_MIXING_UNCOMPRESSION_BUFFER_EX(uint32_t record, uint32_t track,
                                                                                uint32_t input, uint32_t channels,
                                                                                uint32_t bits, uint32_t sampleRate,
                                                                                const uint8_t* buffer, uint32_t length);

/** Mixes the inputs of a track and records the sum, clipped where it is too loud. It takes as much as the shortest
 * input that isn't empty holds; the rest stays for the next call.
 * @param record 0..63.
 * @param track 0..15; for one that the recording doesn't have, nothing is done.
 * @param time Of the first sample, in seconds; 0.0: now.
 * @param keepInSync Not 0 is for live inputs, which may begin, rest, stall and end at any time, and bring blocks of any
 *   length. Each is heard with the picture of the time at which it came, and silent where it had nothing. They are
 *   mixed 0.6 s later, or 40 ms where the recording has a preview or an audio timer. For one that is late, the mix
 *   waits up to 1.2 s, or 0.12 s, and then goes on without it. Clocks that differ are followed inaudibly. What is fed
 *   ahead, such as a film, begins when it comes, and stays whole; a block of more than a second shows this.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t track, double time,
                                                                      uint32_t keepInSync);

/** Feeds one audio packet to the first track, which is written as it is.
 * @param record 0..63.
 * @param buffer,length One frame of the recording's codec, AAC with or without its ADTS header; for PCM, any block.
 *   Not empty.
 * @param time Of the first sample that went into the encoder for it, in seconds, as the audio callbacks give it; 0.0:
 *   now. The packets of a client or a player have the time at which they are heard, which is earlier: add 1024 samples
 *   for AAC, 1105 for MP3, 481 for MP2 and 256 for AC-3.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_AUDIO_SHARE_RECORD_COMPRESSION_BUFFER(uint32_t record, const uint8_t* buffer,
                                                                 uint32_t length, double time);

/** ORVA_SET_AUDIO_SHARE_RECORD_COMPRESSION_BUFFER() for any track.
 * @param record,buffer,length,time As there.
 * @param track 0..15.
 * @return #ORVA_STATUS_INVALID_ARGUMENT for a track that the running recording doesn't have. */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_COMPRESSION_BUFFER(uint32_t record, uint32_t track,
                                                                    const uint8_t* buffer, uint32_t length,
                                                                    double time);

/** @} */

#ifdef __cplusplus
}
#endif

#endif

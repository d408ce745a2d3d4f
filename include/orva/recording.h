/* Recorders that the host feeds with its own buffers, and synchronized groups. */
#ifndef ORVA_RECORDING_H
#define ORVA_RECORDING_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/* The library has 64 recorders, addressed by their number; every function returns ORVA_STATUS_INVALID_ARGUMENT for a
 * larger one. Set the video and audio properties, start, feed frames and audio from any threads, stop. Properties,
 * callbacks and overlays outlive a stop.
 *
 * Times are seconds on any clock of the host's that video and audio share; 0.0 means now. A file begins with its
 * first frame: audio that is fed before it is left out. What is fed while the recording is stopped or paused is dropped
 * with ORVA_STATUS_SUCCESS. Buffers are only read, and only during the call. */
#define ORVA_SHARE_RECORDERS 64u
#define ORVA_SHARE_RECORD_TRACKS 16u /* audio tracks of a recording, and mixing inputs of a track */

/* Properties. Formats and encoder settings count from the next start; the video ones are refused with
 * ORVA_STATUS_FAILED while the recorder runs. mode: rate control 0..4, quality: 0..10000, bitRate: bits a second, gop:
 * frames from key frame to key frame. The pointers for window, stretch and displayMode may be null. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(uint32_t record, uint32_t encoderType, uint32_t encoderFormat,
                                                       uint32_t colorSpace, uint32_t width, uint32_t height,
                                                       double frameRate, uint32_t mode, uint32_t quality,
                                                       uint32_t bitRate, uint32_t gop, uint32_t aspectX,
                                                       uint32_t aspectY, uintptr_t window, uint32_t stretch,
                                                       uint32_t displayMode);
ORVA_API uint32_t ORVA_GET_VIDEO_SHARE_RECORD_PROPERTY(uint32_t record, uint32_t* encoderType, uint32_t* encoderFormat,
                                                       uint32_t* colorSpace, uint32_t* width, uint32_t* height,
                                                       double* frameRate, uint32_t* mode, uint32_t* quality,
                                                       uint32_t* bitRate, uint32_t* gop, uint32_t* aspectX,
                                                       uint32_t* aspectY, uintptr_t* window, uint32_t* stretch,
                                                       uint32_t* displayMode);
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY_EX(
    uint32_t record, uint32_t gpu, uint32_t encoderType, uint32_t encoderFormat, uint32_t colorSpace, uint32_t width,
    uint32_t height, double frameRate, uint32_t profile, uint32_t level, uint32_t entropy, uint32_t complexity,
    uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop, uint32_t bFrames, uint32_t interleave,
    uint32_t slices, uint32_t layers, uint32_t sceneCut, uint32_t multiThread, uint32_t rateControl1,
    uint32_t rateControl2, uint32_t qp1, uint32_t qp2, uint32_t vbv1, uint32_t vbv2, uint32_t cbr, uint32_t aspectX,
    uint32_t aspectY, uintptr_t window, uint32_t stretch, uint32_t displayMode);
ORVA_API uint32_t ORVA_GET_VIDEO_SHARE_RECORD_PROPERTY_EX(
    uint32_t record, uint32_t* gpu, uint32_t* encoderType, uint32_t* encoderFormat, uint32_t* colorSpace,
    uint32_t* width, uint32_t* height, double* frameRate, uint32_t* profile, uint32_t* level, uint32_t* entropy,
    uint32_t* complexity, uint32_t* mode, uint32_t* quality, uint32_t* bitRate, uint32_t* gop, uint32_t* bFrames,
    uint32_t* interleave, uint32_t* slices, uint32_t* layers, uint32_t* sceneCut, uint32_t* multiThread,
    uint32_t* rateControl1, uint32_t* rateControl2, uint32_t* qp1, uint32_t* qp2, uint32_t* vbv1, uint32_t* vbv2,
    uint32_t* cbr, uint32_t* aspectX, uint32_t* aspectY, uintptr_t* window, uint32_t* stretch, uint32_t* displayMode);
/* Changes the running encoder; ORVA_STATUS_FAILED while the recorder is stopped. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_DYNAMIC_PROPERTY_EX(uint32_t record, uint32_t mode, uint32_t quality,
                                                                  uint32_t bitRate, uint32_t gop);
ORVA_API uint32_t ORVA_GET_VIDEO_SHARE_RECORD_DYNAMIC_PROPERTY_EX(uint32_t record, uint32_t* mode, uint32_t* quality,
                                                                  uint32_t* bitRate, uint32_t* gop);
/* hdr other than 0: the next recording carries the color metadata that the capture device reports now. displayHdr
 * switches the display of the preview window. A stop clears both. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_HDR(uint32_t record, uint32_t hdr, uint32_t displayHdr, void* device);
ORVA_API uint32_t ORVA_GET_VIDEO_SHARE_RECORD_HDR(uint32_t record, uint32_t* hdr, uint32_t* displayHdrIsOn,
                                                  uint32_t* displayHdrIsSupported);
/* Of the frame in the preview window while it is open; otherwise nothing is set or written. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_BRIGHTNESS(uint32_t record, uint32_t value);
ORVA_API uint32_t ORVA_GET_VIDEO_SHARE_RECORD_BRIGHTNESS(uint32_t record, uint32_t* value);
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_CONTRAST(uint32_t record, uint32_t value);
ORVA_API uint32_t ORVA_GET_VIDEO_SHARE_RECORD_CONTRAST(uint32_t record, uint32_t* value);
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_HUE(uint32_t record, uint32_t value);
ORVA_API uint32_t ORVA_GET_VIDEO_SHARE_RECORD_HUE(uint32_t record, uint32_t* value);
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_SATURATION(uint32_t record, uint32_t value);
ORVA_API uint32_t ORVA_GET_VIDEO_SHARE_RECORD_SATURATION(uint32_t record, uint32_t* value);

/* Audio is always encoded in software, AAC from 16 bits. bitRate 0 is the codec's own choice. A container that can't
 * hold the format gets its usual one. The MX forms set several tracks of one format. */
ORVA_API uint32_t ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY(uint32_t record, uint32_t encoderType, uint32_t encoderFormat,
                                                       uint32_t channels, uint32_t bits, uint32_t sampleRate);
ORVA_API uint32_t ORVA_GET_AUDIO_SHARE_RECORD_PROPERTY(uint32_t record, uint32_t* encoderType, uint32_t* encoderFormat,
                                                       uint32_t* channels, uint32_t* bits, uint32_t* sampleRate);
ORVA_API uint32_t ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY_EX(uint32_t record, uint32_t encoderType, uint32_t encoderFormat,
                                                          uint32_t channels, uint32_t bits, uint32_t sampleRate,
                                                          uint32_t bitRate);
ORVA_API uint32_t ORVA_GET_AUDIO_SHARE_RECORD_PROPERTY_EX(uint32_t record, uint32_t* encoderType,
                                                          uint32_t* encoderFormat, uint32_t* channels, uint32_t* bits,
                                                          uint32_t* sampleRate, uint32_t* bitRate);
ORVA_API uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_PROPERTY_EX(uint32_t record, uint32_t tracks, uint32_t encoderType,
                                                             uint32_t encoderFormat, uint32_t channels, uint32_t bits,
                                                             uint32_t sampleRate, uint32_t bitRate);
ORVA_API uint32_t ORVA_GET_AUDIO_MX_SHARE_RECORD_PROPERTY_EX(uint32_t record, uint32_t* tracks, uint32_t* encoderType,
                                                             uint32_t* encoderFormat, uint32_t* channels,
                                                             uint32_t* bits, uint32_t* sampleRate, uint32_t* bitRate);
/* The audio output of the preview, by its number from 1; 0 is the machine's default. */
ORVA_API uint32_t ORVA_SET_AUDIO_SHARE_RECORD_SOUND_RENDERER(uint32_t record, uint32_t renderer);
ORVA_API uint32_t ORVA_GET_AUDIO_SHARE_RECORD_SOUND_RENDERER(uint32_t record, uint32_t* renderer);
/* Of the preview: 0..100, or -1 for mute. */
ORVA_API uint32_t ORVA_SET_AUDIO_SHARE_RECORD_VOLUME(uint32_t record, int32_t volume);
ORVA_API uint32_t ORVA_GET_AUDIO_SHARE_RECORD_VOLUME(uint32_t record, int32_t* volume);
ORVA_API uint32_t ORVA_SET_AUDIO_SHARE_RECORD_NOISE_REMOVAL(uint32_t record, uint32_t isOn);
ORVA_API uint32_t ORVA_GET_AUDIO_SHARE_RECORD_NOISE_REMOVAL(uint32_t record, uint32_t* isOn);

/* Starts a recording, after stopping one that runs. The file extension chooses the container; $Y $M $D $h $m $s $i in
 * it become the time of the start, %Y to %i that of the close. The offsets delay a stream in the file. A new file
 * begins at the first key frame after segmentSeconds or segmentKilobytes (0: never). key: null or empty for none; with
 * one the whole file is encrypted (not M3U8), and `openssl enc -d -aes-128-ctr -pbkdf2 -iter 100000` opens it.
 * ORVA_STATUS_INVALID_ARGUMENT for flags or formats that make no recording and for a preview window that does not
 * exist, ORVA_STATUS_END without a preview renderer, ORVA_STATUS_NO_WRITER, ORVA_STATUS_NO_ENCODER. A timestamp that is
 * more than an hour ahead of all streams, or 10 s with PCM audio, whose gaps are stored as silence, counts as a jump of
 * the clock: the gap is logged and left out. */
ORVA_API uint32_t ORVA_START_SHARE_RECORD(uint32_t record, const char* fileName, uint32_t flags, double videoOffset,
                                          double audioOffset, double segmentSeconds, uint32_t segmentKilobytes,
                                          const char* key);
/* The same without segments; *file stands for the growing file. */
ORVA_API uint32_t ORVA_START_TIMESHIFT_SHARE_RECORD(uint32_t record, const char* fileName, void** file, uint32_t flags,
                                                    double videoOffset, double audioOffset, const char* key);
/* Writes the video packets of the running recording `followed` to a second file, from its next key frame on. `file`
 * comes from the time-shift start. ORVA_STATUS_NO_FORMAT when that recording doesn't run. */
ORVA_API uint32_t ORVA_START_FAILSAFE_SHARE_RECORD(uint32_t record, const char* fileName, uint32_t followed, void* file,
                                                   double seconds, const char* key);
/* Everything that was taken goes into the file, which is then finished in the background. With noWait 0 the call waits
 * for that up to `milliseconds`, and returns ORVA_STATUS_TIMED_OUT when they don't suffice, or ORVA_STATUS_FAILED
 * when a file of the recording could not be opened or written, as on a full disk, or was deleted. */
ORVA_API uint32_t ORVA_STOP_SHARE_RECORD(uint32_t record, uint32_t noWait, uint32_t milliseconds);
/* A pause leaves no gap in the file. */
ORVA_API uint32_t ORVA_PAUSE_SHARE_RECORD(uint32_t record);
ORVA_API uint32_t ORVA_RESUME_SHARE_RECORD(uint32_t record);
/* The next key frame begins a new file. */
ORVA_API uint32_t ORVA_SEGMENT_SHARE_RECORD(uint32_t record);
ORVA_API uint32_t ORVA_GET_SHARE_RECORD_STATUS(uint32_t record, uint32_t* isStarted);

/* A raw frame of any color space and size, top row first; it is converted and scaled to the recording's. A negative
 * height means bottom row first, a negative width mirrors it. Rows may be padded: the stride follows from `length`. A
 * crop with width or height 0 is the whole frame. A feeding call from inside a callback is refused with
 * ORVA_STATUS_WRONG_STATE where it would have to wait for the feeding call that has set the callback off. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t colorSpace, int32_t width,
                                                                   int32_t height, const uint8_t* buffer,
                                                                   uint32_t length, double time);
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX(
    uint32_t record, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer, uint32_t length,
    uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode, uint32_t makeKeyFrame,
    double time);
/* One video packet in the recording's format, H.264 and H.265 with start codes. The file begins at a key frame. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_COMPRESSION_BUFFER(uint32_t record, const uint8_t* buffer,
                                                                 uint32_t length, uint32_t isKeyFrame, double time);

/* Stereo recordings (ORVA_VIDEO_H264_3D): feed the left and the right eye, or both in one frame, then commit the pair
 * with ORVA_SET_VIDEO_3D_SHARE_RECORD_UNCOMPRESSION_BUFFER, all from one thread. The crop of a frame with both eyes
 * lies within one eye. */
ORVA_API uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_L_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t colorSpace,
                                                                        int32_t width, int32_t height,
                                                                        const uint8_t* buffer, uint32_t length);
ORVA_API uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_L_UNCOMPRESSION_BUFFER_EX(
    uint32_t record, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer, uint32_t length,
    uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode);
ORVA_API uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_R_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t colorSpace,
                                                                        int32_t width, int32_t height,
                                                                        const uint8_t* buffer, uint32_t length);
ORVA_API uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_R_UNCOMPRESSION_BUFFER_EX(
    uint32_t record, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer, uint32_t length,
    uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode);
ORVA_API uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_STEREO_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t colorSpace,
                                                                             int32_t width, int32_t height,
                                                                             const uint8_t* buffer, uint32_t length,
                                                                             uint32_t stereoLayout);
ORVA_API uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_STEREO_UNCOMPRESSION_BUFFER_EX(
    uint32_t record, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer, uint32_t length,
    uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode, uint32_t stereoLayout);
/* displayLayout and swapEyes say how the preview shows the pair. */
ORVA_API uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t displayLayout,
                                                                      uint32_t swapEyes, uint32_t makeKeyFrame,
                                                                      double time);

/* Interleaved PCM for the first track. The _EX forms convert one or two channels of 8 or 16 bits to the recording's
 * format, and return ORVA_STATUS_NOT_SUPPORTED for others that differ from it. */
ORVA_API uint32_t ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(uint32_t record, const uint8_t* buffer,
                                                                   uint32_t length, double time);
ORVA_API uint32_t ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX(uint32_t record, uint32_t channels, uint32_t bits,
                                                                      uint32_t sampleRate, const uint8_t* buffer,
                                                                      uint32_t length, double time);
/* Adds PCM to one mixing input of a track. */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_MIXING_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t track,
                                                                             uint32_t input, const uint8_t* buffer,
                                                                             uint32_t length);
ORVA_API uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_MIXING_UNCOMPRESSION_BUFFER_EX(uint32_t record, uint32_t track,
                                                                                uint32_t input, uint32_t channels,
                                                                                uint32_t bits, uint32_t sampleRate,
                                                                                const uint8_t* buffer, uint32_t length);
/* Mixes and records as much as the shortest input that isn't empty holds; the rest stays for the next call. keepInSync
 * drops or repeats a few samples of inputs whose clocks drift away from that of input 0. */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t track, double time,
                                                                      uint32_t keepInSync);
/* One audio packet in the recording's format. */
ORVA_API uint32_t ORVA_SET_AUDIO_SHARE_RECORD_COMPRESSION_BUFFER(uint32_t record, const uint8_t* buffer,
                                                                 uint32_t length, double time);
ORVA_API uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_COMPRESSION_BUFFER(uint32_t record, uint32_t track,
                                                                    const uint8_t* buffer, uint32_t length,
                                                                    double time);

/* Describes the file that is being written; any text may be null. */
ORVA_API uint32_t ORVA_SET_METADATA_SHARE_RECORD_HEADER(uint32_t record, const char* title, const char* artist,
                                                        const char* genre, const char* year, const char* comment,
                                                        const char* thumbnailFile);
ORVA_API uint32_t ORVA_SET_METADATA_SHARE_RECORD_HEADER_W(uint32_t record, const char16_t* title,
                                                          const char16_t* artist, const char16_t* genre,
                                                          const char16_t* year, const char16_t* comment,
                                                          const char16_t* thumbnailFile);
/* A block of the file's track of timed data; ORVA_STATUS_FAILED when the file refuses it. */
ORVA_API uint32_t ORVA_SET_METADATA_SHARE_RECORD_DATA_BUFFER(uint32_t record, const uint8_t* buffer, uint32_t length,
                                                             double time, uint32_t type);

/* Saves the next frame of a recording with a preview (ORVA_RECORD_DISPLAY or ORVA_RECORD_DECODE); the name chooses the
 * file type, for the JPG forms also PNG, TIF and WEBP. Requests with oneAFrame are served one a frame; for others the
 * call waits up to `milliseconds`. Sizes of 0: the whole frame, its own size. ORVA_STATUS_NOT_USABLE while stopped.
 */
ORVA_API uint32_t ORVA_SNAPSHOT_SHARE_RECORD_BMP(uint32_t record, const char* fileName, uint32_t oneAFrame,
                                                 uint32_t milliseconds);
ORVA_API uint32_t ORVA_SNAPSHOT_SHARE_RECORD_BMP_EX(uint32_t record, const char* fileName, uint32_t cropX,
                                                    uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                                    uint32_t outputWidth, uint32_t outputHeight, uint32_t oneAFrame,
                                                    uint32_t milliseconds);
ORVA_API uint32_t ORVA_SNAPSHOT_SHARE_RECORD_JPG(uint32_t record, const char* fileName, uint32_t quality,
                                                 uint32_t oneAFrame, uint32_t milliseconds);
ORVA_API uint32_t ORVA_SNAPSHOT_SHARE_RECORD_JPG_EX(uint32_t record, const char* fileName, uint32_t cropX,
                                                    uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                                    uint32_t outputWidth, uint32_t outputHeight, uint32_t quality,
                                                    uint32_t oneAFrame, uint32_t milliseconds);

/* Callbacks may call any function of the library. Buffers are valid during the call. When a recording stops, every
 * callback that carries a time and a buffer is called once more with 0.0, null and 0. Null removes a callback, but
 * doesn't wait for a call that is under way: after a stop that didn't wait, keep `user` until the done callback. */
typedef void (*ORVA_SHARE_RECORD_FILE_CALLBACK)(uint32_t record, const char* fileName, void* user);
typedef void (*ORVA_SHARE_RECORD_FAIL_CALLBACK)(uint32_t record, const char* fileName, uint32_t failure, void* user);
typedef void (*ORVA_SHARE_RECORD_PICTURE_CALLBACK)(uint32_t record, const char* fileName, uint8_t* image,
                                                   uint32_t length, void* user);
typedef uint32_t (*ORVA_SHARE_RECORD_VIDEO_CALLBACK)(uint32_t record, double time, uint8_t* buffer, uint32_t length,
                                                     uint32_t isKeyFrame, void* user);
typedef uint32_t (*ORVA_SHARE_RECORD_BUFFER_CALLBACK)(uint32_t record, double time, uint8_t* buffer, uint32_t length,
                                                      void* user);
typedef uint32_t (*ORVA_SHARE_RECORD_TRACK_CALLBACK)(uint32_t record, uint32_t track, double time, uint8_t* buffer,
                                                     uint32_t length, void* user);
typedef uint32_t (*ORVA_SHARE_RECORD_TIMER_CALLBACK)(uint32_t record, double time, double arrivalTime, void* user);

/* A file, also a segment, is finished. */
ORVA_API uint32_t ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_FILE_CALLBACK callback,
                                                           void* user);
/* A frame or a block of audio was lost (ORVA_RECORD_FAIL_...). The recording stays started. After a write has failed,
 * as on a full disk, TS and M3U8 resume at a key frame once there is space. A file of any other container keeps what it
 * had and takes nothing more: writing resumes with the next segment (ORVA_SEGMENT_SHARE_RECORD begins one). A file that
 * was deleted before it was finished is reported here, on the thread of the done callback and in its place. */
ORVA_API uint32_t ORVA_REGISTER_SHARE_RECORD_FAIL_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_FAIL_CALLBACK callback,
                                                           void* user);
/* A snapshot is written; the stream callback also gets the bytes of its file. */
ORVA_API uint32_t ORVA_REGISTER_SHARE_RECORD_SNAPSHOT_DONE_CALLBACK(uint32_t record,
                                                                    ORVA_SHARE_RECORD_FILE_CALLBACK callback,
                                                                    void* user);
ORVA_API uint32_t ORVA_REGISTER_SHARE_RECORD_SNAPSHOT_STREAM_CALLBACK(uint32_t record,
                                                                      ORVA_SHARE_RECORD_PICTURE_CALLBACK callback,
                                                                      void* user);
/* Compressed data on its way to the file; a result other than 0 keeps it out. The MX callbacks get every track, the
 * plain ones the first; where both are called, the result of the plain one counts. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_VIDEO_CALLBACK callback,
                                                            void* user);
ORVA_API uint32_t ORVA_REGISTER_AUDIO_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                            void* user);
ORVA_API uint32_t ORVA_REGISTER_AUDIO_MX_SHARE_RECORD_CALLBACK(uint32_t record,
                                                               ORVA_SHARE_RECORD_TRACK_CALLBACK callback, void* user);
/* The bytes of a TS, M3U8, FLV or FMP4 recording; without ORVA_RECORD_FILE they go here alone. Register it before the
 * start. The result is ignored. */
ORVA_API uint32_t ORVA_REGISTER_MEDIA_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                            void* user);
/* What the preview gets: frames of the recording's size and color space, top row first (YV12 for I420 and for
 * compressed input), and PCM. A result other than 0 keeps them from being shown. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_DECODER_SHARE_RECORD_CALLBACK(uint32_t record,
                                                                    ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                                    void* user);
ORVA_API uint32_t ORVA_REGISTER_AUDIO_DECODER_SHARE_RECORD_CALLBACK(uint32_t record,
                                                                    ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                                    void* user);
ORVA_API uint32_t ORVA_REGISTER_AUDIO_DECODER_MX_SHARE_RECORD_CALLBACK(uint32_t record,
                                                                       ORVA_SHARE_RECORD_TRACK_CALLBACK callback,
                                                                       void* user);
/* What the preview shows, with the overlays of stage 2, and plays. The result is ignored. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_DISPLAY_SHARE_RECORD_CALLBACK(uint32_t record,
                                                                    ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                                    void* user);
ORVA_API uint32_t ORVA_REGISTER_AUDIO_DISPLAY_SHARE_RECORD_CALLBACK(uint32_t record,
                                                                    ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                                    void* user);
/* A tick of a recording's timer, a good moment to feed; with a result other than 0 the tick records nothing. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_SHARE_RECORD_MEDIA_TIMER_CALLBACK(uint32_t record,
                                                                        ORVA_SHARE_RECORD_TIMER_CALLBACK callback,
                                                                        void* user);
ORVA_API uint32_t ORVA_REGISTER_AUDIO_SHARE_RECORD_MEDIA_TIMER_CALLBACK(uint32_t record,
                                                                        ORVA_SHARE_RECORD_TIMER_CALLBACK callback,
                                                                        void* user);

/* A synchronized group starts, pauses and stops several recordings at one moment; drive it from one thread at a time.
 * Each of the `count` (2 or more) members takes three arguments: const char* fileName, uintptr_t kind, uint32_t number.
 * The kind is one of the two below or the handle of a capture device, the number that of the recorder or of the
 * device's record channel. Members with one and the same name, 16 at most, become the streams of one file. Names end in
 * .mp4 .flv .ts .asf .wmv .wma .wav .m3u8 .mov or .dcm; from the third member on, another name ends the list. */
#define ORVA_MEMBER_NONE ((uintptr_t)0)
#define ORVA_MEMBER_SHARE_RECORD ((uintptr_t)1)
ORVA_API uint32_t ORVA_CREATE_SYNCHRONIZED_RECORD(void** group, uint32_t count, ...);
ORVA_API uint32_t ORVA_DESTROY_SYNCHRONIZED_RECORD(void* group);
/* Members that can't start are left out; the call fails when none is left, or when their one file can't be made. */
ORVA_API uint32_t ORVA_START_SYNCHRONIZED_RECORD(void* group, uint32_t flags, double segmentSeconds,
                                                 uint32_t segmentKilobytes, const char* key);
/* files: one place for each member; it gets null where the member has no file of its own. */
ORVA_API uint32_t ORVA_START_SYNCHRONIZED_TIMESHIFT_RECORD(void* group, void** files, uint32_t flags,
                                                           double segmentSeconds, uint32_t segmentKilobytes,
                                                           const char* key);
/* A stop that waits returns ORVA_STATUS_FAILED when a file could not be written to its end; a time-out is not reported.
 */
ORVA_API uint32_t ORVA_STOP_SYNCHRONIZED_RECORD(void* group, uint32_t noWait, uint32_t milliseconds);
ORVA_API uint32_t ORVA_PAUSE_SYNCHRONIZED_RECORD(void* group);
ORVA_API uint32_t ORVA_RESUME_SYNCHRONIZED_RECORD(void* group);
ORVA_API uint32_t ORVA_SEGMENT_SYNCHRONIZED_RECORD(void* group);

#ifdef __cplusplus
}
#endif

#endif

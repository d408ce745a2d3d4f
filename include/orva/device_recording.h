/** @file
 * Recording from capture devices, and the settings of their encoders.
 *
 * A device records through four channels, each with its own encoder settings and its own file. Set a channel's
 * properties, wait until the device runs (see device.h), start, stop. The callbacks of a channel are in device.h.
 *
 * All channels encode each frame side by side before the next one is taken, so the slowest sets the pace of the
 * device. A recording ends by itself when the format changes or the signal is lost, unless it has
 * #ORVA_CHANNEL_KEEP. */
#ifndef ORVA_DEVICE_RECORDING_H
#define ORVA_DEVICE_RECORDING_H

#include "device.h"

#ifdef __cplusplus
extern "C" {
#endif

/** @name Recording
 * @{ */

/** The channels of a device. */
enum { ORVA_RECORD_CHANNELS = 4 /**< their numbers lie below it */ };

/** A usual recording: #ORVA_RECORD_FILE and #ORVA_RECORD_ENCODE. */
#define ORVA_CHANNEL_DEFAULT 0x3u
/** It goes on across format changes and signal loss, converted to the format that it began with: another shape gets
 * black edges. Until the signal is back nothing is recorded, and the file closes the gap: it is shorter than the time
 * that has passed. */
#define ORVA_CHANNEL_KEEP 0x100u
/** The file is created, but takes nothing before ORVA_RESUME_RECORD(). */
#define ORVA_CHANNEL_START_PAUSED 0x200u
/** For #ORVA_RECORD_AUDIO_IDEAL_TIME: it keeps the audio in sync with the count of frames, as it does together with
 * #ORVA_RECORD_VIDEO_IDEAL_TIME, but the frames keep their times. Alone it has no effect. */
#define ORVA_CHANNEL_CONSTANT_RATE 0x400u

/** Starts a recording, after ending one that runs on the channel. It begins with the next frame, and has only the
 * streams that the device has.
 * @param device From ORVA_CREATE().
 * @param channel 0..3.
 * @param fileName Its extension chooses the container, as at ORVA_START_SHARE_RECORD(); **an unknown extension
 *   gives AVI**. `$Y $M $D $h $m $s $i` in it take the time of the start, from the year to the millisecond, and the
 *   same letters behind a percent sign that of the close. Null or empty writes no file.
 * @param flags #ORVA_CHANNEL_DEFAULT, or a combination of the `ORVA_CHANNEL_` flags and these:
 * - #ORVA_RECORD_FILE; without it the data goes only to the callbacks;
 * - #ORVA_RECORD_ENCODE; without it audio stays PCM, and video can come only from a card's own encoder;
 * - #ORVA_RECORD_VIDEO_ONLY or #ORVA_RECORD_AUDIO_ONLY, not both;
 * - #ORVA_RECORD_VIDEO_IDEAL_TIME and #ORVA_RECORD_AUDIO_IDEAL_TIME; with both, the audio is kept in sync with the
 *   video.
 * @param videoOffset,audioOffset Seconds by which that stream is delayed in the file.
 * @param segmentSeconds,segmentKilobytes When a new file begins, as at ORVA_START_SHARE_RECORD(); 0 for no limit.
 * @param key Encrypts the file, as at ORVA_START_SHARE_RECORD(); null or empty for none.
 * @return #ORVA_STATUS_NO_FORMAT until the device runs; #ORVA_STATUS_NO_ENCODER when the settings give no encoder;
 *   #ORVA_STATUS_NO_WRITER when the file can't be created; #ORVA_STATUS_INVALID_ARGUMENT also when the channel's
 *   crop doesn't lie inside the frame. */
ORVA_API uint32_t ORVA_START_RECORD(void* device, uint32_t channel, const char* fileName, uint32_t flags,
                                    double videoOffset, double audioOffset, double segmentSeconds,
                                    uint32_t segmentKilobytes, const char* key);

/** ORVA_START_RECORD() with the same packets going into two files.
 * @param device From ORVA_CREATE().
 * @param fileName,secondFileName The two files. Their containers may differ if one audio format suits both. Beside a
 *   .dcm an .mp4 gets PCM, which many players can't play: export the .dcm with ORVA_EXPORT_FILE() instead.
 * @param flags As there; #ORVA_RECORD_FILE must be among them.
 * @param channel,videoOffset,audioOffset,segmentSeconds,segmentKilobytes,key As there.
 * @return As there. When one file can't be created, neither is. */
ORVA_API uint32_t ORVA_START_CLONE_RECORD(void* device, uint32_t channel, const char* fileName,
                                          const char* secondFileName, uint32_t flags, double videoOffset,
                                          double audioOffset, double segmentSeconds, uint32_t segmentKilobytes,
                                          const char* key);

/** ORVA_START_RECORD() for one file that can be played while it is written.
 * @param device From ORVA_CREATE().
 * @param[out] growingFile Gets the object for ORVA_OPEN_TIMESHIFT_FILE_EX(). The library owns it.
 * @param channel,fileName,flags,videoOffset,audioOffset,key As there.
 * @return As there. */
ORVA_API uint32_t ORVA_START_TIMESHIFT_RECORD(void* device, uint32_t channel, const char* fileName, void** growingFile,
                                              uint32_t flags, double videoOffset, double audioOffset, const char* key);

/** Copies what another channel writes, from its next key frame on, into a file that plays even when it is never
 * finished. Nothing is encoded again. The copy goes on when that channel is started again with the same formats,
 * until its own channel is stopped. But a DICOM copy gets no second recording, which may show another patient.
 * @param device From ORVA_CREATE().
 * @param channel 0..3: an idle channel for the copy.
 * @param fileName,key As for ORVA_START_RECORD(), but the name is needed. An MP4 or MOV file is fragmented.
 * @param sourceChannel Another channel, which records and is no copy itself.
 * @param[out] growingFile As for ORVA_START_TIMESHIFT_RECORD().
 * @param seconds How often the file is forced onto the disk, which is about what a crash can lose; 1 for less.
 * @return #ORVA_STATUS_NO_FORMAT when the device doesn't run, `channel` records already, or `sourceChannel` doesn't or
 *   is a copy; #ORVA_STATUS_INVALID_ARGUMENT also when both are the same; #ORVA_STATUS_NO_WRITER when the file can't be
 *   created. */
ORVA_API uint32_t ORVA_START_FAILSAFE_RECORD(void* device, uint32_t channel, const char* fileName,
                                             uint32_t sourceChannel, void** growingFile, double seconds,
                                             const char* key);

/** Ends a recording. What its encoders hold goes into the file, which is then finished in the background. Inside a
 * callback of that recording it returns at once, and the file's name is not free before the record-done callback.
 * @param device From ORVA_CREATE().
 * @param channel 0..3. On an idle one the call can still wait for its last recording.
 * @param noWait 1: wait only until the encoders are empty and the media callback, if there is one, has had the file's
 *   last bytes. A disk that hangs holds these up.
 * @param milliseconds The longest wait for them and the file otherwise; 0: as with `noWait`, 0xFFFFFFFF: no limit.
 * @return Only when it waits: #ORVA_STATUS_TIMED_OUT, after which the file is finished all the same;
 *   #ORVA_STATUS_FAILED when a file of the recording could not be written to its end. */
ORVA_API uint32_t ORVA_STOP_RECORD(void* device, uint32_t channel, uint32_t noWait, uint32_t milliseconds);

/** Pauses a recording. The pause leaves no gap in the file.
 * @param device From ORVA_CREATE().
 * @param channel 0..3. On an idle one the call succeeds and does nothing.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_PAUSE_RECORD(void* device, uint32_t channel);

/** Goes on, with a key frame, after a pause or a start with #ORVA_CHANNEL_START_PAUSED.
 * @param device From ORVA_CREATE().
 * @param channel 0..3. On an idle one the call succeeds and does nothing.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_RESUME_RECORD(void* device, uint32_t channel);

/** Has a new file begin with the next key frame, as a segment limit does.
 * @param device From ORVA_CREATE().
 * @param channel 0..3. On an idle one the call succeeds and does nothing.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SEGMENT_RECORD(void* device, uint32_t channel);

/** Describes the file that is being written, as far as its container has a place for it. Call it after the start.
 * @param device From ORVA_CREATE().
 * @param channel 0..3. On an idle one the call succeeds and does nothing.
 * @param title,artist,genre,year,comment Texts for the head of the file; each may be null.
 * @param thumbnailFile The path of a JPEG or PNG file for its cover; may be null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_METADATA_RECORD_HEADER(void* device, uint32_t channel, const char* title, const char* artist,
                                                  const char* genre, const char* year, const char* comment,
                                                  const char* thumbnailFile);

/** ORVA_SET_METADATA_RECORD_HEADER() with UTF-16 texts.
 * @param device From ORVA_CREATE().
 * @param channel,title,artist,genre,year,comment,thumbnailFile As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_METADATA_RECORD_HEADER_W(void* device, uint32_t channel, const char16_t* title,
                                                    const char16_t* artist, const char16_t* genre, const char16_t* year,
                                                    const char16_t* comment, const char16_t* thumbnailFile);

/** Writes a block of yours into the file's track of timed data. A file that refuses it is not reported.
 * @param device From ORVA_CREATE().
 * @param channel 0..3. On an idle one the call succeeds and does nothing.
 * @param buffer,length The block and its bytes, above 0.
 * @param time 0 for now. Otherwise seconds below 1e11, on the clock that `usesWallClock` of
 *   ORVA_SET_SYSTEM_CONFIGURATION() chooses for "now".
 * @param reserved No effect.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_METADATA_RECORD_DATA_BUFFER(void* device, uint32_t channel, const uint8_t* buffer,
                                                       uint32_t length, double time, uint32_t reserved);

/** @} */

/** @name Encoder settings of a channel
 * They count from its next recording; @ref encoder_settings has their meanings, ranges and defaults. #ORVA_KEEP
 * keeps a value, but not `gpu` and `encoderType`.
 *
 * On a capture card with an encoder, the channels 0 and 1 (as far as it has streams) always record that encoder's
 * H.264, whatever is set here. The channels 2 and 3 do the same until they are given another `encoderType`.
 * @{ */

/** Gives a channel's common video settings.
 * @param device,channel As for ORVA_SET_VIDEO_RECORD_PROPERTY().
 * @param[out] encoderType,format,mode,quality,bitRate,gop,aspectX,aspectY,scale As there; none may be null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_RECORD_PROPERTY(void* device, uint32_t channel, uint32_t* encoderType,
                                                 uint32_t* format, uint32_t* mode, uint32_t* quality, uint32_t* bitRate,
                                                 uint32_t* gop, uint32_t* aspectX, uint32_t* aspectY, uint32_t* scale);

/** Sets a channel's common video settings. It clears the crop, the size and the limits of the rate that the `_EX`
 * form has set.
 * @param device From ORVA_CREATE().
 * @param channel 0..3.
 * @param encoderType An `ORVA_ENCODER_` value. #ORVA_ENCODER_DEVICE is refused for a channel that is not bound to
 *   the card's encoder.
 * @param format An `ORVA_VIDEO_` value.
 * @param mode,quality,bitRate,gop,aspectX,aspectY See @ref encoder_settings.
 * @param scale An `ORVA_SIZE_` value, by default #ORVA_SIZE_FULL.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_VIDEO_RECORD_PROPERTY(void* device, uint32_t channel, uint32_t encoderType, uint32_t format,
                                                 uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop,
                                                 uint32_t aspectX, uint32_t aspectY, uint32_t scale);

/** Gives all of a channel's video settings.
 * @param device,channel As for ORVA_SET_VIDEO_RECORD_PROPERTY_EX().
 * @param[out] gpu,encoderType,format,profile,level,entropy,complexity,mode,quality,bitRate As there; none may be
 *   null.
 * @param[out] gop,bFrames,interleave,slices,layers,sceneCut,multiThread,rateControl1 Likewise.
 * @param[out] rateControl2,qp1,qp2,vbv1,vbv2,cbr,aspectX,aspectY,cropX,cropY,cropWidth Likewise.
 * @param[out] cropHeight,width,height,frameSkip,maxFrameRate Likewise.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_RECORD_PROPERTY_EX(
    void* device, uint32_t channel, uint32_t* gpu, uint32_t* encoderType, uint32_t* format, uint32_t* profile,
    uint32_t* level, uint32_t* entropy, uint32_t* complexity, uint32_t* mode, uint32_t* quality, uint32_t* bitRate,
    uint32_t* gop, uint32_t* bFrames, uint32_t* interleave, uint32_t* slices, uint32_t* layers, uint32_t* sceneCut,
    uint32_t* multiThread, uint32_t* rateControl1, uint32_t* rateControl2, uint32_t* qp1, uint32_t* qp2, uint32_t* vbv1,
    uint32_t* vbv2, uint32_t* cbr, uint32_t* aspectX, uint32_t* aspectY, uint32_t* cropX, uint32_t* cropY,
    uint32_t* cropWidth, uint32_t* cropHeight, uint32_t* width, uint32_t* height, uint32_t* frameSkip,
    uint32_t* maxFrameRate);

/** Sets all of a channel's video settings. It puts the `scale` of the plain form back to #ORVA_SIZE_FULL.
 * @param device,channel,encoderType,format As for ORVA_SET_VIDEO_RECORD_PROPERTY().
 * @param gpu,profile,level,entropy,complexity,mode,quality,bitRate,gop,bFrames See @ref encoder_settings.
 * @param interleave,slices,layers,sceneCut,multiThread,rateControl1,rateControl2,qp1,qp2 Likewise.
 * @param vbv1,vbv2,cbr,aspectX,aspectY Likewise.
 * @param cropX,cropY,cropWidth,cropHeight The part of the frame that is recorded, at its own size; a size of 0 for
 *   all. It is checked at the start.
 * @param width,height Kept and read back, but without effect on a channel: only the card's own encoder scales to a
 *   size, see ORVA_SET_VIDEO_HARDWARE_ENCODER_PROPERTY_EX().
 * @param frameSkip n: one frame in n + 1 is recorded.
 * @param maxFrameRate Frames a second at most, if `frameSkip` is 0; 0 for no limit.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_VIDEO_RECORD_PROPERTY_EX(
    void* device, uint32_t channel, uint32_t gpu, uint32_t encoderType, uint32_t format, uint32_t profile,
    uint32_t level, uint32_t entropy, uint32_t complexity, uint32_t mode, uint32_t quality, uint32_t bitRate,
    uint32_t gop, uint32_t bFrames, uint32_t interleave, uint32_t slices, uint32_t layers, uint32_t sceneCut,
    uint32_t multiThread, uint32_t rateControl1, uint32_t rateControl2, uint32_t qp1, uint32_t qp2, uint32_t vbv1,
    uint32_t vbv2, uint32_t cbr, uint32_t aspectX, uint32_t aspectY, uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
    uint32_t cropHeight, uint32_t width, uint32_t height, uint32_t frameSkip, uint32_t maxFrameRate);

/** Gives the settings of a channel that can change while it records.
 * @param device,channel As for ORVA_SET_VIDEO_RECORD_DYNAMIC_PROPERTY_EX().
 * @param[out] mode,quality,bitRate,gop As there; none may be null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_RECORD_DYNAMIC_PROPERTY_EX(void* device, uint32_t channel, uint32_t* mode,
                                                            uint32_t* quality, uint32_t* bitRate, uint32_t* gop);

/** Changes the rate control of the recording that runs, if any, and of the following ones. It doesn't reach a card's
 * own encoder.
 * @param device From ORVA_CREATE().
 * @param channel 0..3.
 * @param mode,quality,bitRate,gop See @ref encoder_settings.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_VIDEO_RECORD_DYNAMIC_PROPERTY_EX(void* device, uint32_t channel, uint32_t mode,
                                                            uint32_t quality, uint32_t bitRate, uint32_t gop);

/** Gives a channel's audio format.
 * @param device From ORVA_CREATE().
 * @param channel 0..3.
 * @param[out] encoderType Always #ORVA_ENCODER_SOFTWARE.
 * @param[out] format An `ORVA_AUDIO_` value. After a start it is the one that the container has taken.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_RECORD_PROPERTY(void* device, uint32_t channel, uint32_t* encoderType,
                                                 uint32_t* format);

/** Sets a channel's audio format. Channels, bits and sample rate are the device's.
 * @param device From ORVA_CREATE().
 * @param channel 0..3.
 * @param encoderType No effect: audio is always encoded in software.
 * @param format An `ORVA_AUDIO_` value, by default #ORVA_AUDIO_PCM. A container that can't hold it takes one that
 *   it can, which then stays set; see @ref encoder_settings_audio.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_AUDIO_RECORD_PROPERTY(void* device, uint32_t channel, uint32_t encoderType, uint32_t format);

/** ORVA_GET_AUDIO_RECORD_PROPERTY() with the bit rate.
 * @param device,channel,encoderType,format As there.
 * @param[out] bitRate As it was set.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_RECORD_PROPERTY_EX(void* device, uint32_t channel, uint32_t* encoderType,
                                                    uint32_t* format, uint32_t* bitRate);

/** ORVA_SET_AUDIO_RECORD_PROPERTY() with a bit rate.
 * @param device,channel,encoderType,format As there.
 * @param bitRate Bits per second of all channels; 0, the default, for the codec's usual one.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_AUDIO_RECORD_PROPERTY_EX(void* device, uint32_t channel, uint32_t encoderType,
                                                    uint32_t format, uint32_t bitRate);

/** @} */

/** @name A capture card's own encoder
 * Stream 0 is recorded by channel 0, stream 1 by channel 1. The settings have the ranges of @ref encoder_settings
 * and reach the card at once. It gets rate control, `gop`, aspect, profile, level, entropy, B-frames, crop, size
 * and frame rate, as far as it has them; the other values are only kept. A device without an encoder keeps them
 * all, to no effect. A stream that a card lacks is an invalid argument.
 * @{ */

/** Gives a stream's common settings.
 * @param device,stream As for ORVA_SET_VIDEO_HARDWARE_ENCODER_PROPERTY().
 * @param[out] format,mode,quality,bitRate,gop,aspectX,aspectY,scale,frameSkip,maxFrameRate As there; none may be
 *   null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_HARDWARE_ENCODER_PROPERTY(void* device, uint32_t stream, uint32_t* format,
                                                           uint32_t* mode, uint32_t* quality, uint32_t* bitRate,
                                                           uint32_t* gop, uint32_t* aspectX, uint32_t* aspectY,
                                                           uint32_t* scale, uint32_t* frameSkip,
                                                           uint32_t* maxFrameRate);

/** Sets a stream's common settings. It clears the crop and the size that the `_EX` form has set.
 * @param device From ORVA_CREATE().
 * @param stream 0 for the main stream, 1 for the second.
 * @param format An `ORVA_VIDEO_` value. It is only kept: the stream is always H.264.
 * @param mode,quality,bitRate,gop,aspectX,aspectY See @ref encoder_settings.
 * @param scale An `ORVA_SIZE_` value. The main stream begins at full size and the second at half.
 * @param frameSkip,maxFrameRate As for ORVA_SET_VIDEO_RECORD_PROPERTY_EX().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_VIDEO_HARDWARE_ENCODER_PROPERTY(void* device, uint32_t stream, uint32_t format,
                                                           uint32_t mode, uint32_t quality, uint32_t bitRate,
                                                           uint32_t gop, uint32_t aspectX, uint32_t aspectY,
                                                           uint32_t scale, uint32_t frameSkip, uint32_t maxFrameRate);

/** Gives all of a stream's settings.
 * @param device,stream As for ORVA_SET_VIDEO_HARDWARE_ENCODER_PROPERTY_EX().
 * @param[out] format,profile,level,entropy,mode,quality,bitRate,gop,bFrames,interleave,slices As there; none may be
 *   null.
 * @param[out] layers,sceneCut,multiThread,rateControl1,rateControl2,qp1,qp2,vbv1,vbv2,cbr Likewise.
 * @param[out] aspectX,aspectY,cropX,cropY,cropWidth,cropHeight,width,height,frameSkip Likewise.
 * @param[out] maxFrameRate Likewise.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_HARDWARE_ENCODER_PROPERTY_EX(
    void* device, uint32_t stream, uint32_t* format, uint32_t* profile, uint32_t* level, uint32_t* entropy,
    uint32_t* mode, uint32_t* quality, uint32_t* bitRate, uint32_t* gop, uint32_t* bFrames, uint32_t* interleave,
    uint32_t* slices, uint32_t* layers, uint32_t* sceneCut, uint32_t* multiThread, uint32_t* rateControl1,
    uint32_t* rateControl2, uint32_t* qp1, uint32_t* qp2, uint32_t* vbv1, uint32_t* vbv2, uint32_t* cbr,
    uint32_t* aspectX, uint32_t* aspectY, uint32_t* cropX, uint32_t* cropY, uint32_t* cropWidth, uint32_t* cropHeight,
    uint32_t* width, uint32_t* height, uint32_t* frameSkip, uint32_t* maxFrameRate);

/** Sets all of a stream's settings. It puts the `scale` of the plain form back to #ORVA_SIZE_FULL.
 * @param device,stream,format,frameSkip,maxFrameRate As for ORVA_SET_VIDEO_HARDWARE_ENCODER_PROPERTY().
 * @param profile,level,entropy,mode,quality,bitRate,gop,bFrames,interleave,slices,layers See @ref encoder_settings.
 * @param sceneCut,multiThread,rateControl1,rateControl2,qp1,qp2,vbv1,vbv2,cbr,aspectX Likewise.
 * @param aspectY Likewise.
 * @param cropX,cropY,cropWidth,cropHeight The part of the frame that is encoded, on cards that can crop; a size of
 *   0 for all.
 * @param width,height The size of the stream, on cards that can scale; 0 for the largest that the stream has.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_VIDEO_HARDWARE_ENCODER_PROPERTY_EX(
    void* device, uint32_t stream, uint32_t format, uint32_t profile, uint32_t level, uint32_t entropy, uint32_t mode,
    uint32_t quality, uint32_t bitRate, uint32_t gop, uint32_t bFrames, uint32_t interleave, uint32_t slices,
    uint32_t layers, uint32_t sceneCut, uint32_t multiThread, uint32_t rateControl1, uint32_t rateControl2,
    uint32_t qp1, uint32_t qp2, uint32_t vbv1, uint32_t vbv2, uint32_t cbr, uint32_t aspectX, uint32_t aspectY,
    uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t width, uint32_t height,
    uint32_t frameSkip, uint32_t maxFrameRate);

/** Single values of a card's encoder. */
enum {
  ORVA_COMPRESSION_GOP = 0,        /**< frames from key frame to key frame */
  ORVA_COMPRESSION_QUALITY = 1,    /**< 0..#ORVA_QUALITY_BEST */
  ORVA_COMPRESSION_KEY_FRAME = 2,  /**< writing 1 makes the next frame a key frame */
  ORVA_COMPRESSION_MODE = 3,       /**< an `ORVA_RATE_` value */
  ORVA_COMPRESSION_BIT_RATE = 4,   /**< bits per second */
  ORVA_COMPRESSION_SIZE = 8,       /**< `width << 12 | height` */
  ORVA_COMPRESSION_FRAME_SKIP = 9, /**< n: one frame in n + 1 */
  ORVA_COMPRESSION_B_FRAMES = 10,  /**< B-frames in a row */
  ORVA_COMPRESSION_FRAME_RATE = 13 /**< frames a second at most */
};

/** Reads one value from a card's encoder itself.
 * @param device From ORVA_CREATE().
 * @param stream 0 for the main stream, 1 for the second.
 * @param property An `ORVA_COMPRESSION_` value, or another number that the card knows.
 * @param[out] value As the card has it.
 * @return #ORVA_STATUS_FAILED without an open encoder for the stream, or when it lacks the property. */
ORVA_API uint32_t ORVA_GET_VIDEO_HARDWARE_ENCODER_VIDEOCOMPRESSION_PROPERTY(void* device, uint32_t stream,
                                                                            uint32_t property, uint32_t* value);

/** Writes one value straight to a card's encoder. The getters of the settings above don't see it.
 * @param device,stream,property As for ORVA_GET_VIDEO_HARDWARE_ENCODER_VIDEOCOMPRESSION_PROPERTY().
 * @param value Handed on unchecked.
 * @return As there, and when the card refuses the value. */
ORVA_API uint32_t ORVA_SET_VIDEO_HARDWARE_ENCODER_VIDEOCOMPRESSION_PROPERTY(void* device, uint32_t stream,
                                                                            uint32_t property, uint32_t value);

/** @} */

#ifdef __cplusplus
}
#endif

#endif

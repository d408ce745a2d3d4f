/* Recording from capture devices, and the settings of their encoders. */
#ifndef ORVA_DEVICE_RECORDING_H
#define ORVA_DEVICE_RECORDING_H

#include "device.h"

#ifdef __cplusplus
extern "C" {
#endif

/* A device records through the channels 0..3. A recording takes the flags ORVA_RECORD_FILE, _ENCODE, _VIDEO_ONLY,
 * _AUDIO_ONLY, _VIDEO_IDEAL_TIME and _AUDIO_IDEAL_TIME (with both, the audio is kept in sync with the video), and
 * these: */
#define ORVA_CHANNEL_DEFAULT (ORVA_RECORD_FILE | ORVA_RECORD_ENCODE)
#define ORVA_CHANNEL_KEEP 0x100u /* goes on across format changes and signal loss */
#define ORVA_CHANNEL_START_PAUSED 0x200u
#define ORVA_CHANNEL_CONSTANT_RATE 0x400u /* as _VIDEO_IDEAL_TIME, but the frames keep their times */

/* The file extension chooses the container. $Y $M $D $h $m $s $i in it take the start time, %Y ... %i the time of the
 * close. Offsets are seconds; segment limits of 0 mean one file; key may be null. ORVA_STATUS_NO_FORMAT until the
 * device runs. */
ORVA_API uint32_t ORVA_START_RECORD(void* device, uint32_t channel, const char* fileName, uint32_t flags,
                                    double videoOffset, double audioOffset, double segmentSeconds,
                                    uint32_t segmentKilobytes, const char* key);
/* The same packets into two files. */
ORVA_API uint32_t ORVA_START_CLONE_RECORD(void* device, uint32_t channel, const char* fileName,
                                          const char* secondFileName, uint32_t flags, double videoOffset,
                                          double audioOffset, double segmentSeconds, uint32_t segmentKilobytes,
                                          const char* key);
/* growingFile receives the object through which the file can be read while it is written. */
ORVA_API uint32_t ORVA_START_TIMESHIFT_RECORD(void* device, uint32_t channel, const char* fileName, void** growingFile,
                                              uint32_t flags, double videoOffset, double audioOffset, const char* key);
/* Copies what another channel writes into a file that plays even when it is never finished. */
ORVA_API uint32_t ORVA_START_FAILSAFE_RECORD(void* device, uint32_t channel, const char* fileName,
                                             uint32_t sourceChannel, void** growingFile, double seconds,
                                             const char* key);
/* Waits for the file only when noWait is 0 and milliseconds is not; after ORVA_STATUS_TIMED_OUT it is finished all the
 * same. ORVA_STATUS_FAILED: a file of the recording could not be written to its end. Inside a callback of that
 * recording it returns at once, and the file's name is not free before the record-done callback. */
ORVA_API uint32_t ORVA_STOP_RECORD(void* device, uint32_t channel, uint32_t noWait, uint32_t milliseconds);
ORVA_API uint32_t ORVA_PAUSE_RECORD(void* device, uint32_t channel);
ORVA_API uint32_t ORVA_RESUME_RECORD(void* device, uint32_t channel);
/* A new file begins with the next key frame. */
ORVA_API uint32_t ORVA_SEGMENT_RECORD(void* device, uint32_t channel);
/* Texts for the head of the file; each may be null. */
ORVA_API uint32_t ORVA_SET_METADATA_RECORD_HEADER(void* device, uint32_t channel, const char* title, const char* artist,
                                                  const char* genre, const char* year, const char* comment,
                                                  const char* thumbnailFile);
ORVA_API uint32_t ORVA_SET_METADATA_RECORD_HEADER_W(void* device, uint32_t channel, const char16_t* title,
                                                    const char16_t* artist, const char16_t* genre, const char16_t* year,
                                                    const char16_t* comment, const char16_t* thumbnailFile);
/* time: seconds, 0 for now. */
ORVA_API uint32_t ORVA_SET_METADATA_RECORD_DATA_BUFFER(void* device, uint32_t channel, const uint8_t* buffer,
                                                       uint32_t length, double time, uint32_t type);

/* Encoder settings of a channel, for its next recording; ORVA_KEEP keeps a value (but not gpu and encoderType).
 * encoderType: a vendor, or 1 for the card's own encoder. format: a codec, or 4 for raw frames. quality: 0..10000.
 * scale: 0 full size, 1 two thirds, 2 half, 3 quarter. frameSkip n: one frame in n + 1.
 * width and height count only for the card's own encoder. */
ORVA_API uint32_t ORVA_GET_VIDEO_RECORD_PROPERTY(void* device, uint32_t channel, uint32_t* encoderType,
                                                 uint32_t* format, uint32_t* mode, uint32_t* quality, uint32_t* bitRate,
                                                 uint32_t* gop, uint32_t* aspectX, uint32_t* aspectY, uint32_t* scale);
ORVA_API uint32_t ORVA_SET_VIDEO_RECORD_PROPERTY(void* device, uint32_t channel, uint32_t encoderType, uint32_t format,
                                                 uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop,
                                                 uint32_t aspectX, uint32_t aspectY, uint32_t scale);
ORVA_API uint32_t ORVA_GET_VIDEO_RECORD_PROPERTY_EX(
    void* device, uint32_t channel, uint32_t* gpu, uint32_t* encoderType, uint32_t* format, uint32_t* profile,
    uint32_t* level, uint32_t* entropy, uint32_t* complexity, uint32_t* mode, uint32_t* quality, uint32_t* bitRate,
    uint32_t* gop, uint32_t* bFrames, uint32_t* interleave, uint32_t* slices, uint32_t* layers, uint32_t* sceneCut,
    uint32_t* multiThread, uint32_t* rateControl1, uint32_t* rateControl2, uint32_t* qp1, uint32_t* qp2, uint32_t* vbv1,
    uint32_t* vbv2, uint32_t* cbr, uint32_t* aspectX, uint32_t* aspectY, uint32_t* cropX, uint32_t* cropY,
    uint32_t* cropWidth, uint32_t* cropHeight, uint32_t* width, uint32_t* height, uint32_t* frameSkip,
    uint32_t* maxFrameRate);
ORVA_API uint32_t ORVA_SET_VIDEO_RECORD_PROPERTY_EX(
    void* device, uint32_t channel, uint32_t gpu, uint32_t encoderType, uint32_t format, uint32_t profile,
    uint32_t level, uint32_t entropy, uint32_t complexity, uint32_t mode, uint32_t quality, uint32_t bitRate,
    uint32_t gop, uint32_t bFrames, uint32_t interleave, uint32_t slices, uint32_t layers, uint32_t sceneCut,
    uint32_t multiThread, uint32_t rateControl1, uint32_t rateControl2, uint32_t qp1, uint32_t qp2, uint32_t vbv1,
    uint32_t vbv2, uint32_t cbr, uint32_t aspectX, uint32_t aspectY, uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
    uint32_t cropHeight, uint32_t width, uint32_t height, uint32_t frameSkip, uint32_t maxFrameRate);
/* Also changes the recording that runs. */
ORVA_API uint32_t ORVA_GET_VIDEO_RECORD_DYNAMIC_PROPERTY_EX(void* device, uint32_t channel, uint32_t* mode,
                                                            uint32_t* quality, uint32_t* bitRate, uint32_t* gop);
ORVA_API uint32_t ORVA_SET_VIDEO_RECORD_DYNAMIC_PROPERTY_EX(void* device, uint32_t channel, uint32_t mode,
                                                            uint32_t quality, uint32_t bitRate, uint32_t gop);
/* format: 0 PCM, 1 AAC, 2 AAC with ADTS, 4 MP2, 5 MP3; a container that can't hold it takes one that it can. */
ORVA_API uint32_t ORVA_GET_AUDIO_RECORD_PROPERTY(void* device, uint32_t channel, uint32_t* encoderType,
                                                 uint32_t* format);
ORVA_API uint32_t ORVA_SET_AUDIO_RECORD_PROPERTY(void* device, uint32_t channel, uint32_t encoderType, uint32_t format);
ORVA_API uint32_t ORVA_GET_AUDIO_RECORD_PROPERTY_EX(void* device, uint32_t channel, uint32_t* encoderType,
                                                    uint32_t* format, uint32_t* bitRate);
ORVA_API uint32_t ORVA_SET_AUDIO_RECORD_PROPERTY_EX(void* device, uint32_t channel, uint32_t encoderType,
                                                    uint32_t format, uint32_t bitRate);

/* The card's own encoder: stream 0 is recorded by channel 0, stream 1 by channel 1. Values as for a channel. */
ORVA_API uint32_t ORVA_GET_VIDEO_HARDWARE_ENCODER_PROPERTY(void* device, uint32_t stream, uint32_t* format,
                                                           uint32_t* mode, uint32_t* quality, uint32_t* bitRate,
                                                           uint32_t* gop, uint32_t* aspectX, uint32_t* aspectY,
                                                           uint32_t* scale, uint32_t* frameSkip,
                                                           uint32_t* maxFrameRate);
ORVA_API uint32_t ORVA_SET_VIDEO_HARDWARE_ENCODER_PROPERTY(void* device, uint32_t stream, uint32_t format,
                                                           uint32_t mode, uint32_t quality, uint32_t bitRate,
                                                           uint32_t gop, uint32_t aspectX, uint32_t aspectY,
                                                           uint32_t scale, uint32_t frameSkip, uint32_t maxFrameRate);
ORVA_API uint32_t ORVA_GET_VIDEO_HARDWARE_ENCODER_PROPERTY_EX(
    void* device, uint32_t stream, uint32_t* format, uint32_t* profile, uint32_t* level, uint32_t* entropy,
    uint32_t* mode, uint32_t* quality, uint32_t* bitRate, uint32_t* gop, uint32_t* bFrames, uint32_t* interleave,
    uint32_t* slices, uint32_t* layers, uint32_t* sceneCut, uint32_t* multiThread, uint32_t* rateControl1,
    uint32_t* rateControl2, uint32_t* qp1, uint32_t* qp2, uint32_t* vbv1, uint32_t* vbv2, uint32_t* cbr,
    uint32_t* aspectX, uint32_t* aspectY, uint32_t* cropX, uint32_t* cropY, uint32_t* cropWidth, uint32_t* cropHeight,
    uint32_t* width, uint32_t* height, uint32_t* frameSkip, uint32_t* maxFrameRate);
ORVA_API uint32_t ORVA_SET_VIDEO_HARDWARE_ENCODER_PROPERTY_EX(
    void* device, uint32_t stream, uint32_t format, uint32_t profile, uint32_t level, uint32_t entropy, uint32_t mode,
    uint32_t quality, uint32_t bitRate, uint32_t gop, uint32_t bFrames, uint32_t interleave, uint32_t slices,
    uint32_t layers, uint32_t sceneCut, uint32_t multiThread, uint32_t rateControl1, uint32_t rateControl2,
    uint32_t qp1, uint32_t qp2, uint32_t vbv1, uint32_t vbv2, uint32_t cbr, uint32_t aspectX, uint32_t aspectY,
    uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t width, uint32_t height,
    uint32_t frameSkip, uint32_t maxFrameRate);
ORVA_API uint32_t ORVA_GET_VIDEO_HARDWARE_ENCODER_VIDEOCOMPRESSION_PROPERTY(void* device, uint32_t stream,
                                                                            uint32_t property, uint32_t* value);
ORVA_API uint32_t ORVA_SET_VIDEO_HARDWARE_ENCODER_VIDEOCOMPRESSION_PROPERTY(void* device, uint32_t stream,
                                                                            uint32_t property, uint32_t value);

#ifdef __cplusplus
}
#endif

#endif

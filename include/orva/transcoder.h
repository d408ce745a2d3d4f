/* The transcoder: decodes a file and encodes it anew, with another video codec, size, frame rate or bit rate. The audio
 * keeps its codec and format. Create, set what is to change, start, destroy. */
#ifndef ORVA_TRANSCODER_H
#define ORVA_TRANSCODER_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Opens a file with H.264, H.265 or AV1 video and AAC, MP2, MP3 or AC-3 audio. decoderType is an ORVA_ENCODER_...; the
 * pointers after it may be null, and receive the file's formats (ORVA_VIDEO_..., ORVA_AUDIO_...) and lengths.
 *   ORVA_STATUS_INVALID_ARGUMENT  the file is missing, encrypted or no media file, or has no video with a frame rate
 *   ORVA_STATUS_NOT_SUPPORTED     a codec has no code in media.h
 *   ORVA_STATUS_END               there is no decoder: MPEG-2, other audio or none, or the graphics card is absent */
ORVA_API uint32_t ORVA_CREATE_FILE_TRANSCODER(const char* fileName, void** transcoder, uint32_t decoderType,
                                              uint32_t* videoFormat, uint32_t* width, uint32_t* height,
                                              double* frameRate, uint32_t* audioFormat, uint32_t* channels,
                                              uint32_t* bits, uint32_t* sampleRate, double* seconds,
                                              uint32_t* videoPackets, uint32_t* audioPackets,
                                              uint32_t* metadataPackets);
/* Also stops a run. */
ORVA_API uint32_t ORVA_DESTROY_FILE_TRANSCODER(void* transcoder);

/* The output's video, from the next start on. At first it has the source's codec, size and frame rate. The encoder's
 * settings are those of recording.h, and ORVA_KEEP leaves one as it is. Width and height are even and not 0, the frame
 * rate is from 0.01 to 1000; frames are left out or repeated to reach it. ORVA_STATUS_INVALID_ARGUMENT changes nothing.
 * The plain form sets gpu to 0 and scaleMode to ORVA_SCALE_STRETCH. Any pointer of the getters may be null. */
ORVA_API uint32_t ORVA_SET_VIDEO_FILE_TRANSCODER_PROPERTY(void* transcoder, uint32_t encoderType,
                                                          uint32_t encoderFormat, uint32_t width, uint32_t height,
                                                          double frameRate, uint32_t mode, uint32_t quality,
                                                          uint32_t bitRate, uint32_t gop, uint32_t aspectX,
                                                          uint32_t aspectY);
ORVA_API uint32_t ORVA_GET_VIDEO_FILE_TRANSCODER_PROPERTY(void* transcoder, uint32_t* encoderType,
                                                          uint32_t* encoderFormat, uint32_t* width, uint32_t* height,
                                                          double* frameRate, uint32_t* mode, uint32_t* quality,
                                                          uint32_t* bitRate, uint32_t* gop, uint32_t* aspectX,
                                                          uint32_t* aspectY);
/* scaleMode: ORVA_SCALE_...; any other value fills. */
ORVA_API uint32_t ORVA_SET_VIDEO_FILE_TRANSCODER_PROPERTY_EX(
    void* transcoder, uint32_t gpu, uint32_t encoderType, uint32_t encoderFormat, uint32_t width, uint32_t height,
    double frameRate, uint32_t profile, uint32_t level, uint32_t entropy, uint32_t complexity, uint32_t mode,
    uint32_t quality, uint32_t bitRate, uint32_t gop, uint32_t bFrames, uint32_t interleave, uint32_t slices,
    uint32_t layers, uint32_t sceneCut, uint32_t multiThread, uint32_t rateControl1, uint32_t rateControl2,
    uint32_t qp1, uint32_t qp2, uint32_t vbv1, uint32_t vbv2, uint32_t cbr, uint32_t aspectX, uint32_t aspectY,
    uint32_t scaleMode);
ORVA_API uint32_t ORVA_GET_VIDEO_FILE_TRANSCODER_PROPERTY_EX(
    void* transcoder, uint32_t* gpu, uint32_t* encoderType, uint32_t* encoderFormat, uint32_t* width, uint32_t* height,
    double* frameRate, uint32_t* profile, uint32_t* level, uint32_t* entropy, uint32_t* complexity, uint32_t* mode,
    uint32_t* quality, uint32_t* bitRate, uint32_t* gop, uint32_t* bFrames, uint32_t* interleave, uint32_t* slices,
    uint32_t* layers, uint32_t* sceneCut, uint32_t* multiThread, uint32_t* rateControl1, uint32_t* rateControl2,
    uint32_t* qp1, uint32_t* qp2, uint32_t* vbv1, uint32_t* vbv2, uint32_t* cbr, uint32_t* aspectX, uint32_t* aspectY,
    uint32_t* scaleMode);

/* Called on the thread of the start: with 0, after each frame, and with 100 before and after the output is finished.
 * The result is ignored. */
typedef uint32_t (*ORVA_FILE_TRANSCODER_CALLBACK)(void* transcoder, double percent, void* user);
ORVA_API uint32_t ORVA_REGISTER_FILE_TRANSCODER_CALLBACK(void* transcoder, ORVA_FILE_TRANSCODER_CALLBACK callback,
                                                         void* user);

/* Transcodes the whole file inside the call; it may be called again. The name chooses the container, as for recordings.
 * The last frame is repeated up to the first frame time beyond the source's duration. A run that fails leaves no
 * output, and an older file of that name stays as it is. ORVA_STATUS_INVALID_ARGUMENT  the output is the source
 *   ORVA_STATUS_NOT_SUPPORTED     the container can't hold the codecs
 *   ORVA_STATUS_WRONG_STATE       a run is in progress
 *   ORVA_STATUS_FAILED            stopped; no such encoder; the output can't be written; the source needs a repair */
ORVA_API uint32_t ORVA_START_FILE_TRANSCODER(void* transcoder, const char* outputName);
/* From the callback or another thread: the run in progress gives up after its current frame. Does not wait for that. */
ORVA_API uint32_t ORVA_STOP_FILE_TRANSCODER(void* transcoder);

#ifdef __cplusplus
}
#endif

#endif

/** @file
 * The transcoder: decodes a file and encodes it anew, with another video codec, size, frame rate or bit rate. The
 * audio keeps its codec and format. Create, set what is to change, start, destroy. */
#ifndef ORVA_TRANSCODER_H
#define ORVA_TRANSCODER_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/** Opens a file with H.264, H.265 or AV1 video and AAC, MP2, MP3 or AC-3 audio. A file without audio can't be
 * transcoded. The tags, the rotation, the shape of the pixels and the colors of the source are kept. Only MP4 and MOV
 * can say that players turn the frames; for other containers they are turned themselves, and width and height with
 * them.
 *
 * H.265 and AV1 keep ten bits and HDR. In other codecs, HDR becomes ordinary video, as a player shows it. Interlaced
 * frames are deinterlaced; only at an unchanged height, and with `interleave` set to 1, they stay so in software H.264
 * and MPEG-2.
 * @param fileName The source.
 * @param[out] transcoder The new handle.
 * @param decoderType An ORVA_ENCODER_ value: the vendor of the decoder. Any other value is taken for software.
 * @param[out] videoFormat,frameRate,audioFormat,channels,bits,sampleRate,seconds As for ORVA_OPEN_FILE(); each may be
 *   null.
 * @param[out] width,height Of the frames as they are stored, even where a player turns them; each may be null.
 * @param[out] videoPackets,audioPackets,metadataPackets As for ORVA_OPEN_FILE(); each may be null.
 * @return #ORVA_STATUS_INVALID_ARGUMENT when the file is missing, encrypted or no media file, or has no video.
 *   #ORVA_STATUS_NOT_SUPPORTED when a codec has no ORVA_VIDEO_ or ORVA_AUDIO_ number. #ORVA_STATUS_END when there is no
 *   decoder: for MPEG-2, for other audio or none, or when the graphics card is absent. */
ORVA_API uint32_t ORVA_CREATE_FILE_TRANSCODER(const char* fileName, void** transcoder, uint32_t decoderType,
                                              uint32_t* videoFormat, uint32_t* width, uint32_t* height,
                                              double* frameRate, uint32_t* audioFormat, uint32_t* channels,
                                              uint32_t* bits, uint32_t* sampleRate, double* seconds,
                                              uint32_t* videoPackets, uint32_t* audioPackets,
                                              uint32_t* metadataPackets);

/** Destroys a transcoder. A run on another thread is stopped as by ORVA_STOP_FILE_TRANSCODER().
 * @param transcoder From ORVA_CREATE_FILE_TRANSCODER().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_FILE_TRANSCODER(void* transcoder);

/** Sets the output's video, from the next start on. At first it has the source's codec, size and frame rate, and the
 * encoder's settings that a recorder begins with. This form sets `gpu` to 0 and `scaleMode` to #ORVA_SCALE_STRETCH.
 * @param transcoder From ORVA_CREATE_FILE_TRANSCODER().
 * @param encoderType,encoderFormat,mode,quality,bitRate,gop,aspectX,aspectY As for
 *   ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(); #ORVA_KEEP leaves any but `encoderType` as it is.
 * @param width,height In pixels, even, 2..32768.
 * @param frameRate Frames a second, 0.01..1000; frames are left out or repeated to reach it.
 * @return #ORVA_STATUS_INVALID_ARGUMENT for another size or frame rate, and for what the setter of a recorder refuses.
 *   Neither changes anything. */
ORVA_API uint32_t ORVA_SET_VIDEO_FILE_TRANSCODER_PROPERTY(void* transcoder, uint32_t encoderType,
                                                          uint32_t encoderFormat, uint32_t width, uint32_t height,
                                                          double frameRate, uint32_t mode, uint32_t quality,
                                                          uint32_t bitRate, uint32_t gop, uint32_t aspectX,
                                                          uint32_t aspectY);

/** Reads what ORVA_SET_VIDEO_FILE_TRANSCODER_PROPERTY() sets.
 * @param transcoder From ORVA_CREATE_FILE_TRANSCODER().
 * @param[out] encoderType,encoderFormat,width,height,frameRate,mode,quality,bitRate,gop,aspectX Any may be null.
 * @param[out] aspectY Any may be null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_FILE_TRANSCODER_PROPERTY(void* transcoder, uint32_t* encoderType,
                                                          uint32_t* encoderFormat, uint32_t* width, uint32_t* height,
                                                          double* frameRate, uint32_t* mode, uint32_t* quality,
                                                          uint32_t* bitRate, uint32_t* gop, uint32_t* aspectX,
                                                          uint32_t* aspectY);

/** ORVA_SET_VIDEO_FILE_TRANSCODER_PROPERTY() with a scale mode, and with all the @ref encoder_settings "encoder
 * settings".
 * @param transcoder From ORVA_CREATE_FILE_TRANSCODER().
 * @param gpu,encoderType,encoderFormat,profile,level,entropy,complexity,mode,quality,bitRate,gop As for
 *   ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY_EX().
 * @param bFrames,interleave,slices,layers,sceneCut,multiThread,rateControl1,rateControl2,qp1,qp2 As for
 *   ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY_EX().
 * @param vbv1,vbv2,cbr,aspectX,aspectY As for ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY_EX().
 * @param width,height,frameRate As for the plain form.
 * @param scaleMode An ORVA_SCALE_ value, for a size of another shape; any other value fills.
 * @return #ORVA_STATUS_INVALID_ARGUMENT for another size or frame rate, and for what the setter of a recorder refuses.
 *   Neither changes anything. */
ORVA_API uint32_t ORVA_SET_VIDEO_FILE_TRANSCODER_PROPERTY_EX(
    void* transcoder, uint32_t gpu, uint32_t encoderType, uint32_t encoderFormat, uint32_t width, uint32_t height,
    double frameRate, uint32_t profile, uint32_t level, uint32_t entropy, uint32_t complexity, uint32_t mode,
    uint32_t quality, uint32_t bitRate, uint32_t gop, uint32_t bFrames, uint32_t interleave, uint32_t slices,
    uint32_t layers, uint32_t sceneCut, uint32_t multiThread, uint32_t rateControl1, uint32_t rateControl2,
    uint32_t qp1, uint32_t qp2, uint32_t vbv1, uint32_t vbv2, uint32_t cbr, uint32_t aspectX, uint32_t aspectY,
    uint32_t scaleMode);

/** Reads what ORVA_SET_VIDEO_FILE_TRANSCODER_PROPERTY_EX() sets.
 * @param transcoder From ORVA_CREATE_FILE_TRANSCODER().
 * @param[out] gpu,encoderType,encoderFormat,width,height,frameRate,profile,level,entropy,complexity Any may be null.
 * @param[out] mode,quality,bitRate,gop,bFrames,interleave,slices,layers,sceneCut,multiThread Any may be null.
 * @param[out] rateControl1,rateControl2,qp1,qp2,vbv1,vbv2,cbr,aspectX,aspectY,scaleMode Any may be null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_FILE_TRANSCODER_PROPERTY_EX(
    void* transcoder, uint32_t* gpu, uint32_t* encoderType, uint32_t* encoderFormat, uint32_t* width, uint32_t* height,
    double* frameRate, uint32_t* profile, uint32_t* level, uint32_t* entropy, uint32_t* complexity, uint32_t* mode,
    uint32_t* quality, uint32_t* bitRate, uint32_t* gop, uint32_t* bFrames, uint32_t* interleave, uint32_t* slices,
    uint32_t* layers, uint32_t* sceneCut, uint32_t* multiThread, uint32_t* rateControl1, uint32_t* rateControl2,
    uint32_t* qp1, uint32_t* qp2, uint32_t* vbv1, uint32_t* vbv2, uint32_t* cbr, uint32_t* aspectX, uint32_t* aspectY,
    uint32_t* scaleMode);

/** Reports progress, on the thread of the start: with 0, after each frame, and with 100 before and after the output
 * is finished.
 * @param transcoder The one that runs.
 * @param percent 0..100. The last frames may report 100, too.
 * @param user As it was registered.
 * @return Ignored; ORVA_STOP_FILE_TRANSCODER() cancels. */
typedef uint32_t (*ORVA_FILE_TRANSCODER_CALLBACK)(void* transcoder, double percent, void* user);

/** Sets the callback for the progress of a run.
 * @param transcoder From ORVA_CREATE_FILE_TRANSCODER().
 * @param callback Null removes it.
 * @param user Passed on to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_FILE_TRANSCODER_CALLBACK(void* transcoder, ORVA_FILE_TRANSCODER_CALLBACK callback,
                                                         void* user);

/** Transcodes the whole file inside the call; it may be called again. The last frame is repeated up to the first
 * frame time beyond the source's duration. A run that fails leaves no output, and an older file of that name stays
 * as it is.
 * @param transcoder From ORVA_CREATE_FILE_TRANSCODER().
 * @param outputName Chooses the container and may have time placeholders, as for ORVA_START_SHARE_RECORD(): an
 *   unknown extension gives AVI. Not .jux or .dcm.
 * @return #ORVA_STATUS_INVALID_ARGUMENT when the output is the source. #ORVA_STATUS_NOT_SUPPORTED when the container
 *   can't hold the codecs. #ORVA_STATUS_WRONG_STATE while a run is in progress. #ORVA_STATUS_FAILED when it was
 *   stopped, there is no such encoder, the output can't be written, or the source needs ORVA_REPAIR_FILE(). */
ORVA_API uint32_t ORVA_START_FILE_TRANSCODER(void* transcoder, const char* outputName);

/** Cancels the run in progress, from the callback or another thread. The run gives up after its current frame; this
 * call does not wait for that. From the last frame on it has no effect, and the file is completed. Without a run it has
 * no effect either.
 * @param transcoder From ORVA_CREATE_FILE_TRANSCODER().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP_FILE_TRANSCODER(void* transcoder);

#ifdef __cplusplus
}
#endif

#endif

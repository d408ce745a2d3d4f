/* Virtual cameras: the host's frames and audio, offered to other processes of the same user in two rings in shared
 * memory. docs/formats/virtual_camera.md tells a reader how to find and lock them; examples/virtual_camera_reader.c is
 * one, and shows how ffmpeg passes the frames on to V4L2. */
#ifndef ORVA_VIRTUAL_CAMERA_H
#define ORVA_VIRTUAL_CAMERA_H

#include "common.h"
#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

enum { ORVA_VIRTUAL_CAMERAS = 64, ORVA_VIRTUAL_CAMERA_VIDEO_SLOTS = 8, ORVA_VIRTUAL_CAMERA_AUDIO_SLOTS = 16 };

/* The 84 bytes at the start of a slot in either ring. Number and time of the slot's own stream are those of its data;
 * of the other stream, the count so far and the latest time. Times are in 100 ns from the first data after the start.
 */
typedef struct __attribute__((packed)) {
  uint32_t colorSpace, width, height, bitsPerPixel;
  double frameRate;
  uint64_t frameNumber;
  int64_t videoTime;
  uint32_t videoCapacity; /* bytes of a frame */
  uint32_t channels, bitsPerSample, sampleRate;
  uint64_t blockNumber;
  int64_t audioTime;
  uint32_t audioCapacity; /* bytes of a second */
  uint32_t length;        /* of the data in this slot */
  uint32_t holdsData;     /* 0 until the slot is first written */
} ORVA_VIRTUAL_CAMERA_SLOT;

/* Chooses among the cameras of a driver. There is none on this platform, so it has no effect. */
ORVA_API uint32_t ORVA_SET_DEFAULT_VIRTUAL_CAMERA(uint32_t index);
/* number: 0 to 63; it names the rings. */
ORVA_API uint32_t ORVA_CREATE_VIRTUAL_CAMERA(uint32_t number, void** camera);
ORVA_API uint32_t ORVA_DESTROY_VIRTUAL_CAMERA(void* camera);

/* The formats of the next start; a stream whose format is left at 0 gets no ring. Values that are refused with
 * ORVA_STATUS_INVALID_ARGUMENT are stored all the same. colorSpace: YV12, I420, NV12, YUY2, UYVY or one of the RGB
 * codes, with a size of whole chroma samples. frameRate: per second, not 0; it is only passed on to the readers. */
ORVA_API uint32_t ORVA_SET_VIDEO_VIRTUAL_CAMERA_PROPERTY(void* camera, uint32_t colorSpace, uint32_t width,
                                                         uint32_t height, double frameRate);
ORVA_API uint32_t ORVA_GET_VIDEO_VIRTUAL_CAMERA_PROPERTY(void* camera, uint32_t* colorSpace, uint32_t* width,
                                                         uint32_t* height, double* frameRate);
/* 1 to 8 channels of 8, 16, 24 or 32 bits; 1000 to 768000 samples per second. */
ORVA_API uint32_t ORVA_SET_AUDIO_VIRTUAL_CAMERA_PROPERTY(void* camera, uint32_t channels, uint32_t bits,
                                                         uint32_t sampleRate);
ORVA_API uint32_t ORVA_GET_AUDIO_VIRTUAL_CAMERA_PROPERTY(void* camera, uint32_t* channels, uint32_t* bits,
                                                         uint32_t* sampleRate);

/* Makes the rings; a running camera begins anew. ORVA_STATUS_INVALID_ARGUMENT: a format was refused.
 * ORVA_STATUS_NO_MEMORY: /dev/shm is full, or a reader still holds a smaller ring; the camera is then stopped. */
ORVA_API uint32_t ORVA_START_VIRTUAL_CAMERA(void* camera);
/* Also sets both formats to 0 and drops waiting snapshots. */
ORVA_API uint32_t ORVA_STOP_VIRTUAL_CAMERA(void* camera);

/* Feeding. ORVA_STATUS_NOT_USABLE: the camera doesn't run, or has no such stream. time: seconds on the host's clock, 0
 * for now. Buffers are only read, and only during the call. While a reader keeps a ring locked for more than 0.2 s,
 * what is fed is dropped with ORVA_STATUS_SUCCESS.
 *
 * A frame in any raw color space is brought to the camera's format and gets its overlays (overlay.h). Its stride
 * follows from `length`. A negative width mirrors it, a negative height flips it. The crop has a size of 0 for none;
 * scaleMode is an ORVA_SCALE_ value. ORVA_STATUS_INVALID_ARGUMENT: the length or the crop doesn't fit the frame.
 * RGB is taken top row first, but an RGB camera offers it bottom row first and keeps its order: feed that one so. */
ORVA_API uint32_t ORVA_SET_VIDEO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER(void* camera, uint32_t colorSpace, int32_t width,
                                                                     int32_t height, const uint8_t* buffer,
                                                                     uint32_t length, double time);
ORVA_API uint32_t ORVA_SET_VIDEO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER_EX(
    void* camera, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer, uint32_t length,
    uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode, double time);
/* Interleaved PCM in the camera's format or, for _EX, the given one; ORVA_STATUS_NOT_SUPPORTED when that can't be
 * converted. A block of more than a second takes several slots. */
ORVA_API uint32_t ORVA_SET_AUDIO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER(void* camera, const uint8_t* buffer,
                                                                     uint32_t length, double time);
ORVA_API uint32_t ORVA_SET_AUDIO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER_EX(void* camera, uint32_t channels, uint32_t bits,
                                                                        uint32_t sampleRate, const uint8_t* buffer,
                                                                        uint32_t length, double time);
/* Queues PCM at one of the mixer's inputs, 0 to 15. */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_VIRTUAL_CAMERA_MIXING_UNCOMPRESSION_BUFFER(void* camera, uint32_t input,
                                                                               const uint8_t* buffer, uint32_t length);
ORVA_API uint32_t ORVA_SET_AUDIO_MX_VIRTUAL_CAMERA_MIXING_UNCOMPRESSION_BUFFER_EX(void* camera, uint32_t input,
                                                                                  uint32_t channels, uint32_t bits,
                                                                                  uint32_t sampleRate,
                                                                                  const uint8_t* buffer,
                                                                                  uint32_t length);
/* Writes the sum of the inputs, as much as the shortest one that isn't empty holds. */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER(void* camera, double time, uint32_t reserved);

/* Saves the next frame; the extension chooses BMP or DCM, or JPG, PNG, TIF, WEBP or DCM. The call waits up to
 * `milliseconds` for it; with `noWait` it returns at once. Crop and output size are 0
 * for the whole frame at its own size. quality: 0 to 100. The callbacks come on the thread that feeds the frame.
 */
ORVA_API uint32_t ORVA_SNAPSHOT_VIRTUAL_CAMERA_BMP(void* camera, const char* fileName, uint32_t noWait,
                                                   uint32_t milliseconds);
ORVA_API uint32_t ORVA_SNAPSHOT_VIRTUAL_CAMERA_BMP_EX(void* camera, const char* fileName, uint32_t cropX,
                                                      uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                                      uint32_t outputWidth, uint32_t outputHeight, uint32_t noWait,
                                                      uint32_t milliseconds);
ORVA_API uint32_t ORVA_SNAPSHOT_VIRTUAL_CAMERA_JPG(void* camera, const char* fileName, uint32_t quality,
                                                   uint32_t noWait, uint32_t milliseconds);
ORVA_API uint32_t ORVA_SNAPSHOT_VIRTUAL_CAMERA_JPG_EX(void* camera, const char* fileName, uint32_t cropX,
                                                      uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                                      uint32_t outputWidth, uint32_t outputHeight, uint32_t quality,
                                                      uint32_t noWait, uint32_t milliseconds);
typedef void (*ORVA_VIRTUAL_CAMERA_SNAPSHOT_DONE_CALLBACK)(void* camera, const char* fileName, void* user);
/* The encoded image, valid during the call. */
typedef void (*ORVA_VIRTUAL_CAMERA_SNAPSHOT_STREAM_CALLBACK)(void* camera, const char* fileName, uint8_t* image,
                                                             uint32_t length, void* user);
ORVA_API uint32_t ORVA_REGISTER_VIRTUAL_CAMERA_SNAPSHOT_DONE_CALLBACK(
    void* camera, ORVA_VIRTUAL_CAMERA_SNAPSHOT_DONE_CALLBACK callback, void* user);
ORVA_API uint32_t ORVA_REGISTER_VIRTUAL_CAMERA_SNAPSHOT_STREAM_CALLBACK(
    void* camera, ORVA_VIRTUAL_CAMERA_SNAPSHOT_STREAM_CALLBACK callback, void* user);

#ifdef __cplusplus
}
#endif

#endif

/** @file
 * Virtual cameras: your frames and audio, offered to other programs. Create, set the formats, start, feed, stop,
 * destroy. The overlay functions are in overlay.h.
 *
 * Browsers and other programs list camera N, once it is started and fed, where an administrator has loaded the
 * v4l2loopback module with a device named "Orva N" that the user may open: `modprobe v4l2loopback exclusive_caps=1
 * card_label="Orva 0"`. No other device is touched. While a program has the camera open, its format there stays, and
 * frames of another size are fitted to it. The audio is a microphone of the same name, wherever PipeWire runs.
 *
 * In any case, processes of the same user can read two rings in shared memory: docs/formats/virtual_camera.md tells how
 * to find and lock them, and examples/virtual_camera_reader.c does it. */
#ifndef ORVA_VIRTUAL_CAMERA_H
#define ORVA_VIRTUAL_CAMERA_H

#include "common.h"
#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/** Limits. */
enum {
  ORVA_VIRTUAL_CAMERAS = 64,           /**< cameras, numbered from 0 */
  ORVA_VIRTUAL_CAMERA_VIDEO_SLOTS = 8, /**< frames in the video ring */
  ORVA_VIRTUAL_CAMERA_AUDIO_SLOTS = 16 /**< blocks in the audio ring */
};

#pragma pack(push, 1) /* which bindings can read, unlike an attribute */
/** The 84 bytes at the start of a slot in either ring. Number and time of the slot's own stream are those of its data;
 * of the other stream, the count so far and the latest time. Times are in 100 ns from the first data after the start.
 */
typedef struct {
  uint32_t colorSpace;    /**< an ORVA_COLOR_ value */
  uint32_t width;         /**< in pixels; 0 without video */
  uint32_t height;        /**< in pixels; 0 without video */
  uint32_t bitsPerPixel;  /**< of all planes together */
  double frameRate;       /**< frames a second, as your program has set it */
  uint64_t frameNumber;   /**< counts the frames since the start */
  int64_t videoTime;      /**< in 100 ns */
  uint32_t videoCapacity; /**< bytes of a frame */
  uint32_t channels;      /**< interleaved; 0 without audio */
  uint32_t bitsPerSample; /**< 8, 16, 24 or 32 */
  uint32_t sampleRate;    /**< samples a second */
  uint64_t blockNumber;   /**< counts the audio blocks since the start */
  int64_t audioTime;      /**< in 100 ns */
  uint32_t audioCapacity; /**< bytes of a second */
  uint32_t length;        /**< bytes of data in this slot */
  uint32_t holdsData;     /**< 0 until the slot is first written */
} ORVA_VIRTUAL_CAMERA_SLOT;
#pragma pack(pop)

/** @name Life cycle and formats
 * @{ */

/** Has no effect here: it chooses among the cameras of a driver, and here the device's name does.
 * @param reserved No effect.
 * @return 0. */
ORVA_API uint32_t ORVA_SET_DEFAULT_VIRTUAL_CAMERA(uint32_t reserved);

/** Creates a camera, stopped and without formats.
 * @param number 0..63; it names the rings.
 * @param[out] camera The new handle.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_CREATE_VIRTUAL_CAMERA(uint32_t number, void** camera);

/** Stops a camera and frees it, with its overlays.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_VIRTUAL_CAMERA(void* camera);

/** Sets the video format of the next start. With a size of 0, as at first, there is no video ring.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param colorSpace #ORVA_COLOR_YV12, #ORVA_COLOR_I420, #ORVA_COLOR_NV12, #ORVA_COLOR_YUY2, #ORVA_COLOR_UYVY or one
 *   of the four of packed RGB.
 * @param width,height In pixels, up to 32768, and whole chroma samples.
 * @param frameRate Frames a second, not 0; it is only passed on to the readers.
 * @return #ORVA_STATUS_INVALID_ARGUMENT for other values, also for a size of 0; they are stored all the same. */
ORVA_API uint32_t ORVA_SET_VIDEO_VIRTUAL_CAMERA_PROPERTY(void* camera, uint32_t colorSpace, uint32_t width,
                                                         uint32_t height, double frameRate);

/** Reads what ORVA_SET_VIDEO_VIRTUAL_CAMERA_PROPERTY() sets.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param[out] colorSpace,width,height,frameRate All 0 after a stop; none may be null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_VIRTUAL_CAMERA_PROPERTY(void* camera, uint32_t* colorSpace, uint32_t* width,
                                                         uint32_t* height, double* frameRate);

/** Sets the audio format of the next start. With zeros, as at first, there is no audio ring.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param channels 1..8.
 * @param bits Of a sample: 8, 16, 24 or 32.
 * @param sampleRate 1000..768000 samples a second.
 * @return #ORVA_STATUS_INVALID_ARGUMENT for other values, also for zeros; they are stored all the same. */
ORVA_API uint32_t ORVA_SET_AUDIO_VIRTUAL_CAMERA_PROPERTY(void* camera, uint32_t channels, uint32_t bits,
                                                         uint32_t sampleRate);

/** Reads what ORVA_SET_AUDIO_VIRTUAL_CAMERA_PROPERTY() sets.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param[out] channels,bits,sampleRate All 0 after a stop; none may be null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_VIRTUAL_CAMERA_PROPERTY(void* camera, uint32_t* channels, uint32_t* bits,
                                                         uint32_t* sampleRate);

/** Makes the rings, and shows the camera to other programs where it can; a running one begins anew.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @return #ORVA_STATUS_INVALID_ARGUMENT when a format was refused, unless that was for a 0: a stream without a size,
 *   channels, bits or sample rate is left out. #ORVA_STATUS_NO_MEMORY when /dev/shm is full, or a reader still holds a
 *   smaller ring; #ORVA_STATUS_NOT_USABLE while another camera with this number, in whichever process, has one of the
 *   rings. The camera is then stopped, and keeps its formats. Without a device or PipeWire there are the rings alone,
 *   and the log says why. */
ORVA_API uint32_t ORVA_START_VIRTUAL_CAMERA(void* camera);

/** Closes the rings. It also sets both formats to 0, so set them again before the next start, and drops waiting
 * snapshots.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP_VIRTUAL_CAMERA(void* camera);

/** @} */

/** @name Feeding
 * The data is in its ring when the call returns. Buffers are only read, and only during the call. While a reader
 * keeps a ring locked for more than 0.2 s, what is fed is dropped with #ORVA_STATUS_SUCCESS.
 * @{ */

/** Feeds a frame, which is converted and stretched to the camera's format and gets its overlays.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param colorSpace Any ORVA_COLOR_ value.
 * @param width,height In pixels; a negative width mirrors the frame, a negative height flips it.
 * @param buffer The frame, top row first. But an RGB camera offers RGB bottom row first and keeps the order of fed
 *   RGB: feed that one so.
 * @param length Its bytes, from which its stride follows.
 * @param time Seconds on your clock; 0.0: now.
 * @return #ORVA_STATUS_NOT_USABLE when the camera doesn't run with video; #ORVA_STATUS_INVALID_ARGUMENT for an
 *   unknown color space, or a size that doesn't fit it or `length`; #ORVA_STATUS_FAILED when the frame can't be
 *   converted. */
ORVA_API uint32_t ORVA_SET_VIDEO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER(void* camera, uint32_t colorSpace, int32_t width,
                                                                     int32_t height, const uint8_t* buffer,
                                                                     uint32_t length, double time);

/** ORVA_SET_VIDEO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER() with a crop and a scale mode.
 * @param camera,colorSpace,width,height,buffer,length,time As there.
 * @param cropX,cropY,cropWidth,cropHeight The part that is taken, in pixels as they lie in the buffer; a size of 0:
 *   all.
 * @param scaleMode An ORVA_SCALE_ value.
 * @return As there; #ORVA_STATUS_INVALID_ARGUMENT also for a crop that leaves the frame or an unknown scale mode. */
ORVA_API uint32_t ORVA_SET_VIDEO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER_EX(
    void* camera, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer, uint32_t length,
    uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode, double time);

/** Feeds a block of audio. A block of more than a second takes several slots.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param buffer,length Interleaved PCM in the camera's format, and its bytes; not empty.
 * @param time Seconds on your clock; 0.0: now.
 * @return #ORVA_STATUS_NOT_USABLE when the camera doesn't run with audio. */
ORVA_API uint32_t ORVA_SET_AUDIO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER(void* camera, const uint8_t* buffer,
                                                                     uint32_t length, double time);

/** ORVA_SET_AUDIO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER() for PCM in another format, which is converted to the
 * camera's.
 * @param camera,buffer,length,time As there.
 * @param channels,bits,sampleRate Of the buffer: one or two channels of 8 or 16 bits, at up to 768000 samples a
 *   second; or just the camera's format.
 * @return As there; #ORVA_STATUS_NOT_SUPPORTED when the formats differ and either has more channels or bits. */
ORVA_API uint32_t ORVA_SET_AUDIO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER_EX(void* camera, uint32_t channels, uint32_t bits,
                                                                        uint32_t sampleRate, const uint8_t* buffer,
                                                                        uint32_t length, double time);

/** Queues PCM at one of the mixer's inputs, for ORVA_SET_AUDIO_MX_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER().
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param input 0..15.
 * @param buffer,length Interleaved PCM in the camera's format, and its bytes; not empty.
 * @return #ORVA_STATUS_NOT_USABLE when the camera doesn't run with audio. */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_VIRTUAL_CAMERA_MIXING_UNCOMPRESSION_BUFFER(void* camera, uint32_t input,
                                                                               const uint8_t* buffer, uint32_t length);

/** ORVA_SET_AUDIO_MX_VIRTUAL_CAMERA_MIXING_UNCOMPRESSION_BUFFER() for PCM in another format.
 * @param camera,input,buffer,length As there.
 * @param channels,bits,sampleRate As for ORVA_SET_AUDIO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER_EX().
 * @return As there; #ORVA_STATUS_NOT_SUPPORTED when the PCM can't be converted. */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_VIRTUAL_CAMERA_MIXING_UNCOMPRESSION_BUFFER_EX(void* camera, uint32_t input,
                                                                                  uint32_t channels, uint32_t bits,
                                                                                  uint32_t sampleRate,
                                                                                  const uint8_t* buffer,
                                                                                  uint32_t length);

/** Writes the sum of the mixer's inputs, as much as the shortest one that isn't empty holds. The rest stays for the
 * next call.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param time Seconds on your clock; 0.0: now.
 * @param reserved No effect.
 * @return #ORVA_STATUS_NOT_USABLE when the camera doesn't run with audio. */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER(void* camera, double time, uint32_t reserved);

/** @} */

/** @name Snapshots
 * They save the next frame that is fed, with all overlays; it serves every request that waits. The callbacks come on
 * the thread that encodes them, and their names and buffers are valid during the call.
 * @{ */

/** Saves the next frame as a BMP or DICOM file.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param fileName Ends in .bmp or .dcm, in any case; a file of that name is replaced.
 * @param noWait Not 0: the call returns at once. The thread that feeds needs this.
 * @param milliseconds Otherwise the longest wait; 0: none. After a wait in vain the call gives
 *   #ORVA_STATUS_TIMED_OUT, and saves no later frame.
 * @return #ORVA_STATUS_NOT_USABLE when the camera doesn't run with video, or a stop ends the wait.
 *   #ORVA_STATUS_INVALID_ARGUMENT for a name that contains neither BMP nor DCM. #ORVA_STATUS_FAILED when the call
 *   waited and the file could not be written. */
ORVA_API uint32_t ORVA_SNAPSHOT_VIRTUAL_CAMERA_BMP(void* camera, const char* fileName, uint32_t noWait,
                                                   uint32_t milliseconds);

/** ORVA_SNAPSHOT_VIRTUAL_CAMERA_BMP() with a crop and an output size.
 * @param camera,fileName,noWait,milliseconds As there.
 * @param cropX,cropY,cropWidth,cropHeight The part of the frame, in pixels; a size of 0: the whole. One that leaves
 *   the frame gives no file.
 * @param outputWidth,outputHeight The size that it is stretched to, in pixels. A 0 follows from the other one; both 0:
 *   its own size.
 * @return As there. */
ORVA_API uint32_t ORVA_SNAPSHOT_VIRTUAL_CAMERA_BMP_EX(void* camera, const char* fileName, uint32_t cropX,
                                                      uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                                      uint32_t outputWidth, uint32_t outputHeight, uint32_t noWait,
                                                      uint32_t milliseconds);

/** ORVA_SNAPSHOT_VIRTUAL_CAMERA_BMP() for JPEG, PNG, TIFF, WebP and DICOM files.
 * @param camera,noWait,milliseconds As there.
 * @param fileName Ends in .jpg (not .jpeg), .png, .tif, .webp or .dcm, in any case.
 * @param quality 0..100; it counts for JPEG and WebP.
 * @return As there; #ORVA_STATUS_INVALID_ARGUMENT for a name that contains none of these, or a quality above 100. */
ORVA_API uint32_t ORVA_SNAPSHOT_VIRTUAL_CAMERA_JPG(void* camera, const char* fileName, uint32_t quality,
                                                   uint32_t noWait, uint32_t milliseconds);

/** ORVA_SNAPSHOT_VIRTUAL_CAMERA_JPG() with a crop and an output size.
 * @param camera,fileName,quality,noWait,milliseconds As there.
 * @param cropX,cropY,cropWidth,cropHeight,outputWidth,outputHeight As for ORVA_SNAPSHOT_VIRTUAL_CAMERA_BMP_EX().
 * @return As there. */
ORVA_API uint32_t ORVA_SNAPSHOT_VIRTUAL_CAMERA_JPG_EX(void* camera, const char* fileName, uint32_t cropX,
                                                      uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                                      uint32_t outputWidth, uint32_t outputHeight, uint32_t quality,
                                                      uint32_t noWait, uint32_t milliseconds);

/** Reports an image that was written.
 * @param camera Its source.
 * @param fileName As it was requested.
 * @param user As it was registered. */
typedef void (*ORVA_VIRTUAL_CAMERA_SNAPSHOT_DONE_CALLBACK)(void* camera, const char* fileName, void* user);

/** #ORVA_VIRTUAL_CAMERA_SNAPSHOT_DONE_CALLBACK with the image itself; it comes after that one.
 * @param camera,fileName,user As there.
 * @param image,length The bytes of its file. */
typedef void (*ORVA_VIRTUAL_CAMERA_SNAPSHOT_STREAM_CALLBACK)(void* camera, const char* fileName, uint8_t* image,
                                                             uint32_t length, void* user);

/** Reports each snapshot that was written, on the thread that has encoded it.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param callback Null removes it.
 * @param user Passed on to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_VIRTUAL_CAMERA_SNAPSHOT_DONE_CALLBACK(
    void* camera, ORVA_VIRTUAL_CAMERA_SNAPSHOT_DONE_CALLBACK callback, void* user);

/** Hands over the bytes of each snapshot that was written, on the same thread.
 * @param camera From ORVA_CREATE_VIRTUAL_CAMERA().
 * @param callback Null removes it.
 * @param user Passed on to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_VIRTUAL_CAMERA_SNAPSHOT_STREAM_CALLBACK(
    void* camera, ORVA_VIRTUAL_CAMERA_SNAPSHOT_STREAM_CALLBACK callback, void* user);

/** @} */

#ifdef __cplusplus
}
#endif

#endif

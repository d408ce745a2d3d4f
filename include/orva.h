/* Orva: media capture, recording and streaming for host programs.
 *
 * Every function returns a status: 0 for success, else one of the ORVA_STATUS codes. Results come back through
 * pointers. Handles are opaque. 8-bit texts are UTF-8, the _W functions take UTF-16. A window is the X11 window id, 0
 * none. Callbacks come on threads of the library, with the user pointer last; a stop or destroy called inside a
 * callback of the same object takes effect when the callback has returned.
 */
#ifndef ORVA_H
#define ORVA_H

#include <stdint.h>
#ifndef __cplusplus
#include <uchar.h>
#endif

#ifdef __cplusplus
extern "C" {
#endif

#if defined(ORVA_BUILDING)
#define ORVA_API __attribute__((visibility("default")))
#else
#define ORVA_API
#endif

enum {
  ORVA_STATUS_SUCCESS = 0,
  ORVA_STATUS_FAILED = 1,
  ORVA_STATUS_NO_MEMORY = 2,
  ORVA_STATUS_END = 3,
  ORVA_STATUS_NOT_USABLE = 4,
  ORVA_STATUS_INVALID_ARGUMENT = 5,
  ORVA_STATUS_NOT_SUPPORTED = 6,
  ORVA_STATUS_TIMED_OUT = 7,
  ORVA_STATUS_CLIP_REJECTED = 8,
  ORVA_STATUS_NO_FORMAT = 9,
  ORVA_STATUS_BUFFER_TOO_SMALL = 10,
  ORVA_STATUS_WRONG_STATE = 11,
  ORVA_STATUS_NO_WRITER = 12,
  ORVA_STATUS_REFUSED = 13,
  ORVA_STATUS_ALREADY_DONE = 14,
  ORVA_STATUS_ALREADY_LOCKED = 15,
  ORVA_STATUS_NO_ENCODER = 16
};

/* Colour spaces of raw frames: a FourCC, or one of the four codes for packed RGB. */
#define ORVA_FOURCC(a, b, c, d) ((uint32_t)(a) | (uint32_t)(b) << 8 | (uint32_t)(c) << 16 | (uint32_t)(d) << 24)
#define ORVA_COLOR_RGB24 0u  /* bytes R, G, B */
#define ORVA_COLOR_BGR24 1u  /* bytes B, G, R */
#define ORVA_COLOR_RGBA32 2u /* bytes R, G, B, A */
#define ORVA_COLOR_BGRA32 3u /* bytes B, G, R, A */
#define ORVA_COLOR_YUY2 ORVA_FOURCC('Y', 'U', 'Y', '2')
#define ORVA_COLOR_YV12 ORVA_FOURCC('Y', 'V', '1', '2')
#define ORVA_COLOR_I420 ORVA_FOURCC('I', '4', '2', '0')
#define ORVA_COLOR_NV12 ORVA_FOURCC('N', 'V', '1', '2')
#define ORVA_COLOR_YV24 ORVA_FOURCC('Y', 'V', '2', '4')
#define ORVA_COLOR_P010 ORVA_FOURCC('P', '0', '1', '0')

/* ---- System ----------------------------------------------------------------------------------------------------- */

typedef void (*ORVA_DEBUG_FUNCTION)(const char* line);

/* The receiver gets every log line, whatever the debug level; null removes it. */
ORVA_API uint32_t ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION(ORVA_DEBUG_FUNCTION receiver);
ORVA_API uint32_t ORVA_SET_SYSTEM_DEBUG_LEVEL(uint32_t level);
ORVA_API uint32_t ORVA_SET_SYSTEM_CONFIGURATION(int32_t mu, int32_t vp, int32_t ap, int32_t me, int32_t se, int32_t to,
                                                int32_t ju, const char* databasePath, int32_t bs, int32_t ev,
                                                int32_t st, int32_t fr, int32_t value12, const char* playlistFolder,
                                                const char* playlistName, int32_t cr, int32_t vb, int32_t vr,
                                                int32_t vm, int32_t sg, int32_t sd, int32_t ky, int32_t sn,
                                                int32_t value23, int32_t value24);

/* The last two numbers of the version 1.1.0.x.y; either pointer may be null. */
ORVA_API uint32_t ORVA_GET_VERSION(uint32_t* first, uint32_t* second);

/* Vendors: 0 software, 2 Intel, 3 AMD, 4 NVIDIA CUDA, 5 NVIDIA NVENC.
 * Codecs: 0 H.264, 1 MPEG-2, 2 H.264 3D, 3 H.264 VC, 5 H.265, 6 AV1.
 * ORVA_STATUS_SUCCESS when that vendor's encoder (decoder) takes the codec, else ORVA_STATUS_NOT_SUPPORTED. */
ORVA_API uint32_t ORVA_QUERY_ENCODER_TYPE_CAP(uint32_t card, uint32_t vendor, uint32_t codec, uint32_t value);
ORVA_API uint32_t ORVA_QUERY_DECODER_TYPE_CAP(uint32_t card, uint32_t vendor, uint32_t codec, uint32_t value);
/* How many encoders of a vendor are in use, on one card for vendors 3, 4 and 5. */
ORVA_API uint32_t ORVA_QUERY_ENCODER_STATUS(uint32_t card, uint32_t vendor, uint32_t* count);

/* Fills up to four lists with names that the library owns: video devices, audio devices, devices with an encoder of
 * their own, others. Each count is the room in and the number found out; any pointer may be null.
 * mode: 0 names only, 1 only devices that answer. */
ORVA_API uint32_t ORVA_DEVICE_ENUMERATION(const char** videoDevices, uint32_t* videoCount, const char** audioDevices,
                                          uint32_t* audioCount, const char** encoderDevices, uint32_t* encoderCount,
                                          const char** otherDevices, uint32_t* otherCount, uint32_t mode);
/* Splits entry `index` of a table of 64-bit values; either result may be null. */
ORVA_API uint32_t ORVA_GET_DEVICE_ENUMERATION_ITEM_INFO(uint32_t index, const void* table, uint32_t* high,
                                                        uint32_t* low);
ORVA_API uint32_t ORVA_SET_DEFAULT_CUSTOM_DEVICE(uint32_t first, uint32_t second);
/* ---- end of System */

/* ---- Media timer ------------------------------------------------------------------------------------------------ */

/* Both times in seconds since the start: the tick's place in the raster, and when it really came. */
typedef void (*ORVA_MEDIA_TIMER_CALLBACK)(void* timer, double time, double arrivalTime, void* user);

/* One tick every numerator / denominator seconds, on a thread of its own. Late ticks are made up, never dropped. */
ORVA_API uint32_t ORVA_CREATE_MEDIA_TIMER(int32_t numerator, int32_t denominator, void** timer);
ORVA_API uint32_t ORVA_DESTROY_MEDIA_TIMER(void* timer);
ORVA_API uint32_t ORVA_START_MEDIA_TIMER(void* timer);
ORVA_API uint32_t ORVA_STOP_MEDIA_TIMER(void* timer);
ORVA_API uint32_t ORVA_REGISTER_MEDIA_TIMER_CALLBACK(void* timer, ORVA_MEDIA_TIMER_CALLBACK callback, void* user);
/* ---- end of Media timer */

/* ---- Audio buffers: interleaved PCM, 8-bit unsigned or 16-bit signed ------------------------------------------------
 */

/* Level of one channel in decibels below full scale. */
ORVA_API uint32_t ORVA_GET_AUDIO_BUFFER_VOLUME_DB(const uint8_t* buffer, uint32_t length, uint32_t channels,
                                                  uint32_t bits, uint32_t sampleRate, uint32_t channel,
                                                  double* decibels);
/* The strongest frequency of one channel in hertz, and its amplitude (1.0 = full scale). */
ORVA_API uint32_t ORVA_GET_AUDIO_BUFFER_FAST_FOURIER_TRANSFORM_DATA(const uint8_t* buffer, uint32_t length,
                                                                    uint32_t channels, uint32_t bits,
                                                                    uint32_t sampleRate, uint32_t channel,
                                                                    double* frequency, double* amplitude);
/* volume: 50 leaves the samples as they are, 100 doubles them. */
ORVA_API uint32_t ORVA_RESCALE_AUDIO_BUFFER(uint8_t* buffer, uint32_t length, uint32_t channels, uint32_t bits,
                                            uint32_t sampleRate, uint32_t volume);
/* Converts rate, channels (1 or 2) and sample width. *size: room in, bytes out; with a null or too small destination
 * the needed size and ORVA_STATUS_BUFFER_TOO_SMALL. */
ORVA_API uint32_t ORVA_RESAMPLE_AUDIO_BUFFER(const uint8_t* source, uint32_t sourceLength, uint32_t sourceChannels,
                                             uint32_t sourceBits, uint32_t sourceRate, uint8_t* destination,
                                             uint32_t* size, uint32_t channels, uint32_t bits, uint32_t sampleRate);
/* ---- end of Audio buffers */

/* ---- Recording of the host's own buffers ------------------------------------------------------------------------ */
/* ---- end of Recording */

/* ---- Capture devices -------------------------------------------------------------------------------------------- */
/* ---- end of Capture devices */

/* ---- Overlays and chroma key ------------------------------------------------------------------------------------ */
/* ---- end of Overlays and chroma key */

/* ---- Buffer, audio and device utilities ------------------------------------------------------------------------- */
/* ---- end of Utilities */

/* ---- Disc burning ----------------------------------------------------------------------------------------------- */
/* ---- end of Disc burning */

#ifdef __cplusplus
}
#endif

#endif

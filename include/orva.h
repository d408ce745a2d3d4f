/* Orva: media capture, recording and streaming for host programs.
 *
 * Every function returns a status: 0 for success, else one of the ORVA_STATUS codes. Results come back through
 * pointers. Handles are opaque. 8-bit texts are UTF-8, the _W functions take UTF-16. A window is the X11 window id, 0
 * none. Callbacks come on threads of the library, with the user pointer last; a stop or destroy called inside a
 * callback of the same object takes effect when the callback has returned.
 *
 * Once loaded, the library stays until the process ends, whatever dlclose is told. At the exit it finishes the files of
 * recordings that are running or closing, as far as no callback of the host is in the way, and waits 30 s at most.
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

/* Color spaces of raw frames: a FourCC, or one of the four codes for packed RGB. */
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
#define ORVA_COLOR_P210 ORVA_FOURCC('P', '2', '1', '0')
#define ORVA_COLOR_Y416 ORVA_FOURCC('Y', '4', '1', '6')
#define ORVA_COLOR_UYVY ORVA_FOURCC('U', 'Y', 'V', 'Y')
#define ORVA_COLOR_Y800 ORVA_FOURCC('Y', '8', '0', '0')

/* ---- System ----------------------------------------------------------------------------------------------------- */

typedef void (*ORVA_DEBUG_FUNCTION)(const char* line);

/* The receiver gets every log line, whatever the debug level; null removes it. */
ORVA_API uint32_t ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION(ORVA_DEBUG_FUNCTION receiver);
ORVA_API uint32_t ORVA_SET_SYSTEM_DEBUG_LEVEL(uint32_t level);
ORVA_API uint32_t ORVA_SET_SYSTEM_CONFIGURATION(int32_t mu, int32_t vp, int32_t ap, int32_t me, int32_t se, int32_t to,
                                                int32_t ju, const char* databasePath, int32_t bs, int32_t ev,
                                                int32_t st, int32_t fr, int32_t value12, const char* playlistDirectory,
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
 * their own, others. Each count holds the list's capacity on entry and the number found on return; any pointer may be
 * null. mode: 0 names only, 1 only devices that respond. */
ORVA_API uint32_t ORVA_DEVICE_ENUMERATION(const char** videoDevices, uint32_t* videoCount, const char** audioDevices,
                                          uint32_t* audioCount, const char** encoderDevices, uint32_t* encoderCount,
                                          const char** otherDevices, uint32_t* otherCount, uint32_t mode);
/* Splits entry `index` of a table of 64-bit values; either result may be null. */
ORVA_API uint32_t ORVA_GET_DEVICE_ENUMERATION_ITEM_INFO(uint32_t index, const void* table, uint32_t* high,
                                                        uint32_t* low);
ORVA_API uint32_t ORVA_SET_DEFAULT_CUSTOM_DEVICE(uint32_t first, uint32_t second);

/* ---- Media timer ------------------------------------------------------------------------------------------------ */

/* Both times in seconds since the start: the tick's place in the raster, and when it really came. */
typedef void (*ORVA_MEDIA_TIMER_CALLBACK)(void* timer, double time, double arrivalTime, void* user);

/* One tick every numerator / denominator seconds, on a thread of its own. Late ticks are made up, never dropped. */
ORVA_API uint32_t ORVA_CREATE_MEDIA_TIMER(int32_t numerator, int32_t denominator, void** timer);
ORVA_API uint32_t ORVA_DESTROY_MEDIA_TIMER(void* timer);
ORVA_API uint32_t ORVA_START_MEDIA_TIMER(void* timer);
ORVA_API uint32_t ORVA_STOP_MEDIA_TIMER(void* timer);
ORVA_API uint32_t ORVA_REGISTER_MEDIA_TIMER_CALLBACK(void* timer, ORVA_MEDIA_TIMER_CALLBACK callback, void* user);

/* ---- Audio buffers: interleaved PCM, 8-bit unsigned or 16-bit signed --------------------------------------------- */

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
/* Converts rate, channels (1 or 2) and sample width. *size: capacity on entry, bytes on return; with a null or too
 * small destination the needed size and ORVA_STATUS_BUFFER_TOO_SMALL. */
ORVA_API uint32_t ORVA_RESAMPLE_AUDIO_BUFFER(const uint8_t* source, uint32_t sourceLength, uint32_t sourceChannels,
                                             uint32_t sourceBits, uint32_t sourceRate, uint8_t* destination,
                                             uint32_t* size, uint32_t channels, uint32_t bits, uint32_t sampleRate);

/* ---- Recording of the host's own buffers ------------------------------------------------------------------------ */

/* The library has 64 recorders, addressed by their number; every function returns ORVA_STATUS_INVALID_ARGUMENT for a
 * larger one. Set the video and audio properties, start, feed frames and audio from any threads, stop. Properties,
 * callbacks and overlays outlive a stop.
 *
 * Times are seconds on any clock of the host's that video and audio share; 0.0 means now. A file begins with its
 * first frame: audio that is fed before it is left out. What is fed while the recording is stopped or paused is dropped
 * with ORVA_STATUS_SUCCESS. Buffers are only read, and only during the call. */
#define ORVA_SHARE_RECORDERS 64u
#define ORVA_SHARE_RECORD_TRACKS 16u /* audio tracks of a recording, and mixing inputs of a track */
#define ORVA_KEEP 0xFFFFFFFFu        /* for an encoder setting: leave it as it is */

enum {
  ORVA_RECORD_FILE = 0x1,    /* write a file */
  ORVA_RECORD_ENCODE = 0x2,  /* encode raw input; without it the host feeds compressed data */
  ORVA_RECORD_DISPLAY = 0x4, /* preview: decoder and display callbacks, snapshots, and the window if one is set */
  ORVA_RECORD_DECODE = 0x8,  /* decode compressed input for the preview */
  ORVA_RECORD_VIDEO_ONLY = 0x10,
  ORVA_RECORD_AUDIO_ONLY = 0x20,
  ORVA_RECORD_VIDEO_IDEAL_TIME = 0x40, /* the file's video times follow from their count and the frame rate */
  ORVA_RECORD_AUDIO_IDEAL_TIME = 0x80, /* the file's audio times follow from the count of samples */
  ORVA_RECORD_VIDEO_TIMER = 0x400,     /* a timer records at the frame rate, repeating or skipping fed frames */
  ORVA_RECORD_AUDIO_TIMER = 0x800,     /* a timer records audio at its rate, silence when none was fed */
  /* Encode inside the feeding call: no frame is left out. Otherwise threads of the library encode, and a frame
   * that still waits for them is replaced by the next. */
  ORVA_RECORD_ON_FEEDING_THREAD = 0x2000
};
enum {
  ORVA_ENCODER_SOFTWARE = 0,
  ORVA_ENCODER_INTEL = 2,
  ORVA_ENCODER_AMD = 3,
  ORVA_ENCODER_NVIDIA_CUDA = 4,
  ORVA_ENCODER_NVIDIA_NVENC = 5
};
enum {
  ORVA_VIDEO_H264 = 0,
  ORVA_VIDEO_MPEG2 = 1,
  ORVA_VIDEO_H264_3D = 2,
  ORVA_VIDEO_H264_VC = 3,
  ORVA_VIDEO_RAW = 4,
  ORVA_VIDEO_H265 = 5,
  ORVA_VIDEO_AV1 = 6
};
enum {
  ORVA_AUDIO_PCM = 0,
  ORVA_AUDIO_AAC = 1,
  ORVA_AUDIO_AAC_ADTS = 2,
  ORVA_AUDIO_MP2 = 4,
  ORVA_AUDIO_MP3 = 5,
  ORVA_AUDIO_OPUS = 6,
  ORVA_AUDIO_AC3 = 7,
  ORVA_AUDIO_G711_ALAW = 10,
  ORVA_AUDIO_G711_ULAW = 11,
  ORVA_AUDIO_G722 = 12,
  ORVA_AUDIO_G726 = 14
};
enum { ORVA_SCALE_STRETCH = 0, ORVA_SCALE_FIT = 1 /* black borders */, ORVA_SCALE_FILL = 2 /* cuts the excess */ };
enum {
  ORVA_STEREO_SIDE_BY_SIDE = 0,
  ORVA_STEREO_TOP_AND_BOTTOM = 1,
  ORVA_STEREO_ALTERNATE_ROWS = 2,
  ORVA_STEREO_LEFT_ONLY = 3, /* these two for display only */
  ORVA_STEREO_RIGHT_ONLY = 4
};
enum { ORVA_RECORD_FAIL_WRITE = 12, ORVA_RECORD_FAIL_VIDEO_ENCODER = 16, ORVA_RECORD_FAIL_AUDIO_ENCODER = 17 };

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
 * ORVA_STATUS_INVALID_ARGUMENT for flags or formats that make no record, ORVA_STATUS_END without a preview renderer,
 * ORVA_STATUS_NO_WRITER, ORVA_STATUS_NO_ENCODER. */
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
 * when a file of the recording could not be written to its end, as on a full disk. */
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
/* A frame or a block of audio was lost (ORVA_RECORD_FAIL_...); the recording goes on. */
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

/* Opens the files of a synchronized recording, 2 to 16, as a set and returns the formats of the first and the length of
 * the longest; any of these pointers may be null. Each file takes four arguments: const char* fileName, uintptr_t
 * window, uint32_t stretch, uint32_t displayMode. The library has no player yet: the windows and decoderType
 * (ORVA_ENCODER_...) are not used. ORVA_STATUS_END when a file can't be read. */
ORVA_API uint32_t ORVA_OPEN_SYNCHRONIZED_FILE(void** file, uint32_t count, uint32_t decoderType, uint32_t* videoFormat,
                                              uint32_t* width, uint32_t* height, double* frameRate,
                                              uint32_t* audioFormat, uint32_t* channels, uint32_t* bits,
                                              uint32_t* sampleRate, double* seconds, ...);
/* Of one file of the set; 0 for a stream that it doesn't have. */
ORVA_API uint32_t ORVA_GET_SYNCHRONIZED_FILE_INFO(void* file, uint32_t index, uint32_t* videoFourCc, uint32_t* width,
                                                  uint32_t* height, double* frameRate, uint32_t* audioFormat,
                                                  uint32_t* channels, uint32_t* bits, uint32_t* sampleRate);
ORVA_API uint32_t ORVA_DESTROY_FILE(void* file);

/* ---- Capture devices -------------------------------------------------------------------------------------------- */

/* A device is opened by a name of ORVA_DEVICE_ENUMERATION, or as "CAMERA", "SOUNDCARD", "DESKTOP", "KVM" or "HID".
 * Unless a function is documented otherwise, the handle of a clone view stands for its device. */

/* index: 0..63. The frame keeps its proportions in the window, unless stretch is set and displayMode is 0. */
ORVA_API uint32_t ORVA_CREATE(const char* name, uint32_t index, uintptr_t window, void** device, uint32_t stretch,
                              uint32_t displayMode);
/* A second view of a device. It runs and stops on its own and has its own region, mirror, aspect ratio, sound renderer
 * and volume. It outlives its device and is destroyed on its own. */
ORVA_API uint32_t ORVA_CREATE_CLONE(void* device, uintptr_t window, void** clone, uint32_t stretch,
                                    uint32_t displayMode);
/* Finishes the files of running recordings before it returns. Inside a callback of the device it returns at once; from
 * then on only the record-done and media-record callbacks come, which report when the files are complete. */
ORVA_API uint32_t ORVA_DESTROY(void* device);
/* Run and stop are requests: the device runs as soon as it has a signal, and the first preview callback shows that it
 * does. followSignal 0 keeps it running in its format while the signal is lost; ORVA_RUN has 1. */
ORVA_API uint32_t ORVA_RUN(void* device);
ORVA_API uint32_t ORVA_RUN_EX(void* device, uint32_t followSignal);
ORVA_API uint32_t ORVA_STOP(void* device);
/* information: 260 bytes. The flags show whether the card encodes a main and a second stream. Any pointer may be null.
 */
ORVA_API uint32_t ORVA_QUERY_DEVICE_CAP(void* device, uint32_t* identity, void* information, uint32_t* hasMainStream,
                                        uint32_t* hasSecondStream);

/* Callbacks of a device; null removes one. When a stream or a recording ends, its callbacks come once with a null
 * buffer.
 */
typedef void (*ORVA_SIGNAL_CALLBACK)(void* device, uint32_t videoInput, uint32_t audioInput, void* user);
/* The rate of an interlaced format counts fields. */
typedef void (*ORVA_FORMAT_CALLBACK)(void* device, uint32_t videoInput, uint32_t audioInput, uint32_t width,
                                     uint32_t height, uint32_t interlaced, double frameRate, uint32_t channels,
                                     uint32_t bits, uint32_t sampleRate, void* user);
/* effectiveFrameRate: what the card delivers of a format that is too fast for it. */
typedef void (*ORVA_FORMAT_CALLBACK_EX)(void* device, uint32_t videoInput, uint32_t audioInput, uint32_t width,
                                        uint32_t height, uint32_t interlaced, double frameRate,
                                        double effectiveFrameRate, uint32_t channels, uint32_t bits,
                                        uint32_t sampleRate, void* user);
/* The buffer may be written. The result controls its further processing: 0, or ORVA_PREVIEW values combined. */
typedef uint32_t (*ORVA_PREVIEW_CALLBACK)(void* device, double time, uint8_t* buffer, uint32_t length, void* user);
#define ORVA_PREVIEW_END 0x1u                                            /* goes no further */
#define ORVA_PREVIEW_HIDE 0x4u                                           /* is not shown or played */
#define ORVA_PREVIEW_NO_CLONES 0x8u                                      /* does not reach the clone views */
#define ORVA_PREVIEW_SKIP_CHANNELS(mask) (0x2u | (uint32_t)(mask) << 16) /* bit n: not recorded by channel n */
#define ORVA_PREVIEW_KEY_FRAME(mask) (0x10u | (uint32_t)(mask) << 24)    /* bit n: a key frame in channel n */
/* Packets of a record channel or a stream of the card's encoder. A result other than 0 keeps the packet out
 * of the files. */
typedef uint32_t (*ORVA_CHANNEL_VIDEO_CALLBACK)(void* device, uint32_t channel, double time, uint8_t* buffer,
                                                uint32_t length, uint32_t keyFrame, void* user);
typedef uint32_t (*ORVA_CHANNEL_DATA_CALLBACK)(void* device, uint32_t channel, double time, uint8_t* buffer,
                                               uint32_t length, void* user);
typedef void (*ORVA_CHANNEL_DONE_CALLBACK)(void* device, uint32_t channel, const char* fileName, void* user);
/* A frame or audio block was lost (ORVA_RECORD_FAIL_...). The recording goes on. */
typedef void (*ORVA_CHANNEL_FAIL_CALLBACK)(void* device, uint32_t channel, const char* fileName, uint32_t error,
                                           void* user);
typedef void (*ORVA_DEVICE_SNAPSHOT_DONE_CALLBACK)(void* device, const char* fileName, void* user);
typedef void (*ORVA_DEVICE_SNAPSHOT_STREAM_CALLBACK)(void* device, const char* fileName, uint8_t* image,
                                                     uint32_t length, void* user);

/* These four are also called at once when the device is in the state that they report. */
ORVA_API uint32_t ORVA_REGISTER_NO_SIGNAL_DETECTED_CALLBACK(void* device, ORVA_SIGNAL_CALLBACK callback, void* user);
ORVA_API uint32_t ORVA_REGISTER_SIGNAL_REMOVED_CALLBACK(void* device, ORVA_SIGNAL_CALLBACK callback, void* user);
ORVA_API uint32_t ORVA_REGISTER_FORMAT_CHANGED_CALLBACK(void* device, ORVA_FORMAT_CALLBACK callback, void* user);
ORVA_API uint32_t ORVA_REGISTER_FORMAT_CHANGED_CALLBACK_EX(void* device, ORVA_FORMAT_CALLBACK_EX callback, void* user);

ORVA_API uint32_t ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(void* device, ORVA_PREVIEW_CALLBACK callback, void* user);
ORVA_API uint32_t ORVA_REGISTER_AUDIO_PREVIEW_CALLBACK(void* device, ORVA_PREVIEW_CALLBACK callback, void* user);
ORVA_API uint32_t ORVA_REGISTER_VIDEO_VERTICAL_ANCILLARY_DATA_CALLBACK(void* device, ORVA_PREVIEW_CALLBACK callback,
                                                                       void* user);
ORVA_API uint32_t ORVA_REGISTER_VIDEO_HARDWARE_ENCODER_CALLBACK(void* device, uint32_t stream,
                                                                ORVA_CHANNEL_VIDEO_CALLBACK callback, void* user);
ORVA_API uint32_t ORVA_REGISTER_SNAPSHOT_DONE_CALLBACK(void* device, ORVA_DEVICE_SNAPSHOT_DONE_CALLBACK callback,
                                                       void* user);
ORVA_API uint32_t ORVA_REGISTER_SNAPSHOT_STREAM_CALLBACK(void* device, ORVA_DEVICE_SNAPSHOT_STREAM_CALLBACK callback,
                                                         void* user);
ORVA_API uint32_t ORVA_REGISTER_RECORD_DONE_CALLBACK(void* device, uint32_t channel,
                                                     ORVA_CHANNEL_DONE_CALLBACK callback, void* user);
ORVA_API uint32_t ORVA_REGISTER_RECORD_FAIL_CALLBACK(void* device, uint32_t channel,
                                                     ORVA_CHANNEL_FAIL_CALLBACK callback, void* user);
ORVA_API uint32_t ORVA_REGISTER_VIDEO_RECORD_CALLBACK(void* device, uint32_t channel,
                                                      ORVA_CHANNEL_VIDEO_CALLBACK callback, void* user);
ORVA_API uint32_t ORVA_REGISTER_AUDIO_RECORD_CALLBACK(void* device, uint32_t channel,
                                                      ORVA_CHANNEL_DATA_CALLBACK callback, void* user);
/* The bytes of a TS, FLV, MP4 or M3U8 recording as they are written; the result is ignored. Register it before the
 * start. The bytes of a group's one file go to the first of its channels that has this callback, while that device
 * lives. */
ORVA_API uint32_t ORVA_REGISTER_MEDIA_RECORD_CALLBACK(void* device, uint32_t channel,
                                                      ORVA_CHANNEL_DATA_CALLBACK callback, void* user);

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

/* Video inputs are 0..8, audio inputs 0..3; the device takes the nearest one that it has. A configuration has a bit for
 * each input; setting one narrows the choice, 0 gives the device's own again. */
#define ORVA_VIDEO_INPUT_AUTOMATIC 7u
#define ORVA_AUDIO_INPUT_FIRST_SOUNDCARD 2u
#define ORVA_AUDIO_INPUT_SECOND_SOUNDCARD 3u
ORVA_API uint32_t ORVA_GET_VIDEO_INPUT(void* device, uint32_t* input);
ORVA_API uint32_t ORVA_SET_VIDEO_INPUT(void* device, uint32_t input);
ORVA_API uint32_t ORVA_GET_AUDIO_INPUT(void* device, uint32_t* input);
ORVA_API uint32_t ORVA_SET_AUDIO_INPUT(void* device, uint32_t input);
ORVA_API uint32_t ORVA_GET_VIDEO_INPUT_CONFIG(void* device, uint32_t* inputs);
ORVA_API uint32_t ORVA_SET_VIDEO_INPUT_CONFIG(void* device, uint32_t inputs);
ORVA_API uint32_t ORVA_GET_AUDIO_INPUT_CONFIG(void* device, uint32_t* inputs);
ORVA_API uint32_t ORVA_SET_AUDIO_INPUT_CONFIG(void* device, uint32_t inputs);
/* Television standards of analogue inputs. */
#define ORVA_STANDARD_60_HZ 0x1u
#define ORVA_STANDARD_50_HZ 0x10u
#define ORVA_STANDARD_AUTOMATIC 0x80000000u
ORVA_API uint32_t ORVA_GET_VIDEO_STANDARD(void* device, uint32_t* standard);
ORVA_API uint32_t ORVA_SET_VIDEO_STANDARD(void* device, uint32_t standard);

/* What comes in now; a width of 0 means no signal. A "SOUNDCARD" has no signal to ask: ORVA_STATUS_NOT_USABLE. */
ORVA_API uint32_t ORVA_GET_VIDEO_CURRENT_INPUT_FORMAT(void* device, uint32_t* colorSpace, uint32_t* width,
                                                      uint32_t* height, uint32_t* interlaced, double* frameRate);
ORVA_API uint32_t ORVA_GET_VIDEO_CURRENT_INPUT_FORMAT_EX(void* device, uint32_t* colorSpace, uint32_t* width,
                                                         uint32_t* height, uint32_t* interlaced, double* frameRate,
                                                         double* effectiveFrameRate);
ORVA_API uint32_t ORVA_GET_AUDIO_CURRENT_INPUT_FORMAT(void* device, uint32_t* channels, uint32_t* bits,
                                                      uint32_t* sampleRate);
/* What the host wants delivered; 0 leaves a value to the device. The signal is then detected anew. */
ORVA_API uint32_t ORVA_GET_VIDEO_DEFAULT_OUTPUT_FORMAT(void* device, uint32_t* colorSpace, uint32_t* width,
                                                       uint32_t* height, uint32_t* interlaced, double* frameRate);
ORVA_API uint32_t ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT(void* device, uint32_t colorSpace, uint32_t width,
                                                       uint32_t height, uint32_t interlaced, double frameRate);
ORVA_API uint32_t ORVA_GET_AUDIO_DEFAULT_OUTPUT_FORMAT(void* device, uint32_t* channels, uint32_t* bits,
                                                       uint32_t* sampleRate);
ORVA_API uint32_t ORVA_SET_AUDIO_DEFAULT_OUTPUT_FORMAT(void* device, uint32_t channels, uint32_t bits,
                                                       uint32_t sampleRate);
ORVA_API uint32_t ORVA_GET_VIDEO_COUNT_OF_SUPPORT_OUTPUT_FORMATS(void* device, uint32_t* count);
ORVA_API uint32_t ORVA_GET_CAMERA_COUNT_OF_SUPPORT_OUTPUT_FORMATS(void* device, uint32_t* count);
ORVA_API uint32_t ORVA_GET_VIDEO_SUPPORT_OUTPUT_FORMAT(void* device, uint32_t index, uint32_t* colorSpace,
                                                       uint32_t* width, uint32_t* height, double* frameRate,
                                                       uint32_t* interlaced);
ORVA_API uint32_t ORVA_GET_AUDIO_COUNT_OF_SUPPORT_OUTPUT_FORMATS(void* device, uint32_t* count);
ORVA_API uint32_t ORVA_GET_AUDIO_SUPPORT_OUTPUT_FORMAT(void* device, uint32_t index, uint32_t* channels, uint32_t* bits,
                                                       uint32_t* sampleRate);
/* Lines above the frame, which go to the ancillary-data callback. */
ORVA_API uint32_t ORVA_GET_VIDEO_VERTICAL_ANCILLARY_DATA_GRABBED_LINES(void* device, uint32_t* lines);
ORVA_API uint32_t ORVA_SET_VIDEO_VERTICAL_ANCILLARY_DATA_GRABBED_LINES(void* device, uint32_t lines);
ORVA_API uint32_t ORVA_GET_VIDEO_DEINTERLACE(void* device, uint32_t* on);
ORVA_API uint32_t ORVA_SET_VIDEO_DEINTERLACE(void* device, uint32_t on);
ORVA_API uint32_t ORVA_GET_VIDEO_DEINTERLACE_TYPE(void* device, uint32_t* method);
ORVA_API uint32_t ORVA_SET_VIDEO_DEINTERLACE_TYPE(void* device, uint32_t method);
/* hdr: capture with ten bits. display: also switch the display of the preview window. */
ORVA_API uint32_t ORVA_GET_VIDEO_HDR(void* device, uint32_t* hdr, uint32_t* isDisplayOn, uint32_t* isDisplayAble);
ORVA_API uint32_t ORVA_SET_VIDEO_HDR(void* device, uint32_t hdr, uint32_t display);
/* Smaller or fewer preview frames from cards that can do that; ORVA_KEEP keeps a value. The getter fills only
 * variables that are not 0. */
ORVA_API uint32_t ORVA_GET_VIDEO_PREVIEW_PROPERTY_EX(void* device, uint32_t* scale, uint32_t* frameSkip,
                                                     uint32_t* maxFrameRate);
ORVA_API uint32_t ORVA_SET_VIDEO_PREVIEW_PROPERTY_EX(void* device, uint32_t scale, uint32_t frameSkip,
                                                     uint32_t maxFrameRate);

/* How a device or a clone view shows and plays. A region of zeros is the whole frame. A ratio x << 12 | y forces x:y.
 * Sound renderers count from 1 in the order of their enumeration; 0 is the default one. */
ORVA_API uint32_t ORVA_GET_VIDEO_REGION_DISPLAY(void* device, uint32_t* x, uint32_t* y, uint32_t* width,
                                                uint32_t* height);
ORVA_API uint32_t ORVA_SET_VIDEO_REGION_DISPLAY(void* device, uint32_t x, uint32_t y, uint32_t width, uint32_t height);
ORVA_API uint32_t ORVA_GET_VIDEO_MIRROR(void* device, uint32_t* horizontal, uint32_t* vertical);
ORVA_API uint32_t ORVA_SET_VIDEO_MIRROR(void* device, uint32_t horizontal, uint32_t vertical);
ORVA_API uint32_t ORVA_GET_VIDEO_ASPECT_RATIO(void* device, uint32_t* ratio);
ORVA_API uint32_t ORVA_SET_VIDEO_ASPECT_RATIO(void* device, uint32_t ratio);
ORVA_API uint32_t ORVA_GET_AUDIO_SOUND_RENDERER(void* device, uint32_t* number);
ORVA_API uint32_t ORVA_SET_AUDIO_SOUND_RENDERER(void* device, uint32_t number);
/* 0..100, -1 off. */
ORVA_API uint32_t ORVA_GET_AUDIO_VOLUME(void* device, int32_t* volume);
ORVA_API uint32_t ORVA_SET_AUDIO_VOLUME(void* device, int32_t volume);
ORVA_API uint32_t ORVA_GET_AUDIO_NOISE_REMOVAL(void* device, uint32_t* on);
ORVA_API uint32_t ORVA_SET_AUDIO_NOISE_REMOVAL(void* device, uint32_t on);

/* Image adjustments, 0..255 with 128 neutral. The _EX forms have a second value for the display alone; ORVA_KEEP or a
 * null pointer leaves one out. */
ORVA_API uint32_t ORVA_GET_VIDEO_BRIGHTNESS(void* device, uint32_t* value);
ORVA_API uint32_t ORVA_SET_VIDEO_BRIGHTNESS(void* device, uint32_t value);
ORVA_API uint32_t ORVA_GET_VIDEO_BRIGHTNESS_EX(void* device, uint32_t* value, uint32_t* displayValue);
ORVA_API uint32_t ORVA_SET_VIDEO_BRIGHTNESS_EX(void* device, uint32_t value, uint32_t displayValue);
ORVA_API uint32_t ORVA_GET_VIDEO_CONTRAST(void* device, uint32_t* value);
ORVA_API uint32_t ORVA_SET_VIDEO_CONTRAST(void* device, uint32_t value);
ORVA_API uint32_t ORVA_GET_VIDEO_CONTRAST_EX(void* device, uint32_t* value, uint32_t* displayValue);
ORVA_API uint32_t ORVA_SET_VIDEO_CONTRAST_EX(void* device, uint32_t value, uint32_t displayValue);
ORVA_API uint32_t ORVA_GET_VIDEO_HUE(void* device, uint32_t* value);
ORVA_API uint32_t ORVA_SET_VIDEO_HUE(void* device, uint32_t value);
ORVA_API uint32_t ORVA_GET_VIDEO_HUE_EX(void* device, uint32_t* value, uint32_t* displayValue);
ORVA_API uint32_t ORVA_SET_VIDEO_HUE_EX(void* device, uint32_t value, uint32_t displayValue);
ORVA_API uint32_t ORVA_GET_VIDEO_SATURATION(void* device, uint32_t* value);
ORVA_API uint32_t ORVA_SET_VIDEO_SATURATION(void* device, uint32_t value);
ORVA_API uint32_t ORVA_GET_VIDEO_SATURATION_EX(void* device, uint32_t* value, uint32_t* displayValue);
ORVA_API uint32_t ORVA_SET_VIDEO_SATURATION_EX(void* device, uint32_t value, uint32_t displayValue);
ORVA_API uint32_t ORVA_GET_VIDEO_SHARPNESS(void* device, uint32_t* value);
ORVA_API uint32_t ORVA_SET_VIDEO_SHARPNESS(void* device, uint32_t value);
ORVA_API uint32_t ORVA_GET_VIDEO_SHARPNESS_EX(void* device, uint32_t* value, uint32_t* displayValue);
ORVA_API uint32_t ORVA_SET_VIDEO_SHARPNESS_EX(void* device, uint32_t value, uint32_t displayValue);
ORVA_API uint32_t ORVA_GET_VIDEO_PROCAMP_PROPERTY_RANGE_EX(void* device, uint32_t property, uint32_t* low,
                                                           uint32_t* high, uint32_t* standard);

/* Names of the machine's cameras and sound cards, one a call, until ORVA_STATUS_END. The library owns them. */
ORVA_API uint32_t ORVA_CAMERA_ENUMERATION(const char** name, uint32_t restart);
ORVA_API uint32_t ORVA_CAMERA_ENUMERATION_W(const char16_t** name, uint32_t restart);
ORVA_API uint32_t ORVA_SOUNDCARD_ENUMERATION(const char** name, uint32_t restart);
ORVA_API uint32_t ORVA_SOUNDCARD_ENUMERATION_W(const char16_t** name, uint32_t restart);
/* What "CAMERA", "SOUNDCARD" and the audio inputs 2 and 3 open. Null or empty keeps a name; 263 bytes at most. */
ORVA_API uint32_t ORVA_SET_DEFAULT_CAMERA(const char* name);
ORVA_API uint32_t ORVA_SET_DEFAULT_SOUNDCARD(const char* firstName, const char* secondName);
ORVA_API uint32_t ORVA_GET_CAMERA_BACKLIGHTCOMP(void* device, uint32_t* value, uint32_t* automatic);
ORVA_API uint32_t ORVA_SET_CAMERA_BACKLIGHTCOMP(void* device, uint32_t value, uint32_t automatic);
ORVA_API uint32_t ORVA_GET_CAMERA_GAIN(void* device, uint32_t* value, uint32_t* automatic);
ORVA_API uint32_t ORVA_SET_CAMERA_GAIN(void* device, uint32_t value, uint32_t automatic);
ORVA_API uint32_t ORVA_GET_CAMERA_GAMMA(void* device, uint32_t* value, uint32_t* automatic);
ORVA_API uint32_t ORVA_SET_CAMERA_GAMMA(void* device, uint32_t value, uint32_t automatic);
ORVA_API uint32_t ORVA_GET_CAMERA_WHITE_BALANCE(void* device, uint32_t* value, uint32_t* automatic);
ORVA_API uint32_t ORVA_SET_CAMERA_WHITE_BALANCE(void* device, uint32_t value, uint32_t automatic);
ORVA_API uint32_t ORVA_GET_CAMERA_EXPOSURE(void* device, uint32_t* value, uint32_t* automatic);
ORVA_API uint32_t ORVA_SET_CAMERA_EXPOSURE(void* device, uint32_t value, uint32_t automatic);
ORVA_API uint32_t ORVA_GET_CAMERA_FOCUS(void* device, uint32_t* value, uint32_t* automatic);
ORVA_API uint32_t ORVA_SET_CAMERA_FOCUS(void* device, uint32_t value, uint32_t automatic);
ORVA_API uint32_t ORVA_GET_CAMERA_POWERLINE_FREQUENCY(void* device, uint32_t* value);
ORVA_API uint32_t ORVA_SET_CAMERA_POWERLINE_FREQUENCY(void* device, uint32_t value);
ORVA_API uint32_t ORVA_GET_CAMERA_FOV(void* device, uint32_t* value);
ORVA_API uint32_t ORVA_SET_CAMERA_FOV(void* device, uint32_t value);
ORVA_API uint32_t ORVA_GET_CAMERA_ZOOM(void* device, uint32_t* value);
ORVA_API uint32_t ORVA_SET_CAMERA_ZOOM(void* device, uint32_t value);
ORVA_API uint32_t ORVA_GET_CAMERA_CONTROL_PROPERTY_RANGE_EX(void* device, uint32_t property, uint32_t* low,
                                                            uint32_t* high, uint32_t* standard);

/* Keyboard, mouse and up to 16 touch points for the machine behind a KVM or HID device. */
ORVA_API uint32_t ORVA_SET_KVM_KEYBOARD(void* device, uint32_t first, uint32_t second);
ORVA_API uint32_t ORVA_SET_KVM_MOUSE(void* device, uint32_t first, uint32_t second, uint32_t third, uint32_t fourth);
ORVA_API uint32_t ORVA_SET_KVM_TOUCH(void* device, uint32_t count, const uint32_t* x, const uint32_t* y,
                                     const uint32_t* isDown);

/* Numbered properties of the card. For 985 and 988 the data of some cards is the path of a file to upload. */
ORVA_API uint32_t ORVA_GET_DEVICE_CUSTOM_PROPERTY(void* device, uint32_t property, uint32_t* value);
ORVA_API uint32_t ORVA_SET_DEVICE_CUSTOM_PROPERTY(void* device, uint32_t property, uint32_t value);
ORVA_API uint32_t ORVA_GET_DEVICE_CUSTOM_PROPERTY_EX(void* device, uint32_t property, void* data, uint32_t size);
ORVA_API uint32_t ORVA_SET_DEVICE_CUSTOM_PROPERTY_EX(void* device, uint32_t property, const void* data, uint32_t size);
ORVA_API uint32_t ORVA_GET_DEVICE_CUSTOM_PROPERTY_PAGE(void* device, void* page, uintptr_t argument);

/* The newest frame or audio block. ORVA_STATUS_ALREADY_LOCKED: it has been handed out before. *size is the buffer's
 * capacity on entry and the byte count on return. colorSpace ORVA_COLOR_RGBA32 or ORVA_COLOR_BGRA32 converts (bottom
 * row first, as all RGB frames of a device), any other value copies the frame as it is. */
ORVA_API uint32_t ORVA_COPY_VIDEO_PREVIEW_BUFFER(void* device, double* time, uint32_t colorSpace, uint8_t* buffer,
                                                 uint32_t* size);
ORVA_API uint32_t ORVA_COPY_AUDIO_PREVIEW_BUFFER(void* device, double* time, uint8_t* buffer, uint32_t* size);
/* The buffer stays as it is until the unlock, which every lock needs. The capture goes on meanwhile. */
ORVA_API uint32_t ORVA_LOCK_VIDEO_PREVIEW_BUFFER(void* device, double* time, uint8_t** buffer, uint32_t* size);
ORVA_API uint32_t ORVA_UNLOCK_VIDEO_PREVIEW_BUFFER(void* device);
ORVA_API uint32_t ORVA_LOCK_AUDIO_PREVIEW_BUFFER(void* device, double* time, uint8_t** buffer, uint32_t* size);
ORVA_API uint32_t ORVA_UNLOCK_AUDIO_PREVIEW_BUFFER(void* device);
/* Whole pages of memory for cards that capture straight into the host's buffers. */
ORVA_API uint32_t ORVA_ALLOC_VIDEO_GPUDIRECT_PREVIEW_BUFFER(void* device, uint8_t** buffer, uint32_t size);
ORVA_API uint32_t ORVA_FREE_VIDEO_GPUDIRECT_PREVIEW_BUFFER(void* device, uint8_t* buffer, uint32_t size);
ORVA_API uint32_t ORVA_BIND_VIDEO_GPUDIRECT_PREVIEW_BUFFER(void* device, uint32_t index, uint8_t* buffer,
                                                           uint32_t size);
ORVA_API uint32_t ORVA_UNBIND_VIDEO_GPUDIRECT_PREVIEW_BUFFER(void* device, uint32_t index, uint8_t* buffer,
                                                             uint32_t size);
ORVA_API uint32_t ORVA_GET_VIDEO_GPUDIRECT_PREVIEW_QUEUE_SIZE(void* device, uint32_t* size);
ORVA_API uint32_t ORVA_SET_VIDEO_GPUDIRECT_PREVIEW_QUEUE_SIZE(void* device, uint32_t size);

/* The next frame into a file: BMP or DCM; JPG, PNG, TIF, DCM or WEBP with a quality of 0..100. oneAFrame: each request
 * takes a frame of its own and nobody waits. Otherwise the call waits up to `milliseconds` for the file. After
 * ORVA_STATUS_TIMED_OUT the request is withdrawn. */
ORVA_API uint32_t ORVA_SNAPSHOT_BMP(void* device, const char* fileName, uint32_t oneAFrame, uint32_t milliseconds);
ORVA_API uint32_t ORVA_SNAPSHOT_JPG(void* device, const char* fileName, uint32_t quality, uint32_t oneAFrame,
                                    uint32_t milliseconds);
ORVA_API uint32_t ORVA_SNAPSHOT_BMP_EX(void* device, const char* fileName, uint32_t cropX, uint32_t cropY,
                                       uint32_t cropWidth, uint32_t cropHeight, uint32_t width, uint32_t height,
                                       uint32_t oneAFrame, uint32_t milliseconds);
ORVA_API uint32_t ORVA_SNAPSHOT_JPG_EX(void* device, const char* fileName, uint32_t quality, uint32_t cropX,
                                       uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t width,
                                       uint32_t height, uint32_t oneAFrame, uint32_t milliseconds);

/* How far the frame has moved since the last call; either pointer may be null. The reaches say how many pixels far to
 * look, 0 for an eighth of the frame. */
ORVA_API uint32_t ORVA_DIAGNOSE_VIDEO_STREAM_DIFF_SHIFT(void* device, double* shiftX, double* shiftY, int32_t reachX,
                                                        int32_t reachY);
/* isStill: the differences from the frame of the last call sum up to less than the threshold. */
ORVA_API uint32_t ORVA_DIAGNOSE_VIDEO_STREAM_STATUS(void* device, uint32_t* isStill, uint32_t threshold);
ORVA_API uint32_t ORVA_DIAGNOSE_AUDIO_STREAM_STATUS(void* device, double* leftDecibels, double* rightDecibels);

/* ---- Overlays and chroma key ------------------------------------------------------------------------------------ */

/* Every video source has 512 overlay objects, drawn in the order of their numbers. Each is on a stage 0..2, which says
 * how early in a frame's path it is drawn, and is shown for `duration` seconds from the first frame it meets (0:
 * without end). Positions are in pixels from the frame's top left corner and may lie outside it. `transparency` and
 * `alpha` run from 0, which hides the object, to 255, opaque. An object has at most the pixels of a frame of 8192 x
 * 4320. */
enum { ORVA_OSD_OBJECTS = 512, ORVA_OSD_STAGES = 3 };
/* The first three can be added up; strikeout stands alone. */
enum {
  ORVA_FONT_REGULAR = 0,
  ORVA_FONT_BOLD = 1,
  ORVA_FONT_ITALIC = 2,
  ORVA_FONT_UNDERLINE = 4,
  ORVA_FONT_STRIKEOUT = 8
};
enum { ORVA_TEXT_ALIGN_LEFT = 0, ORVA_TEXT_ALIGN_CENTER = 1, ORVA_TEXT_ALIGN_RIGHT = 2 };
#define ORVA_KEY_NONE 0xFFFFFFFFu
#define ORVA_KEY_GREEN 0x00FF00u
#define ORVA_KEY_BLUE 0xFF0000u

/* Of a capture device; a clone view stands for its device. The preview callback and snapshots see stage 0, recordings
 * stages 0 and 1, windows and clone views all three. */

/* Puts the top left corner of what the object shows at (x, y). The duration counts from when it was first shown. */
ORVA_API uint32_t ORVA_MOVE_OSD_OBJECT(void* device, uint32_t object, int32_t x, int32_t y, uint32_t stage,
                                       double duration);

/* The size in pixels that a text needs. */
ORVA_API uint32_t ORVA_GET_OSD_TEXT_BOUNDARY(void* device, uint32_t object, const char* text, const char* fontName,
                                             uint32_t fontStyle, uint32_t fontSize, uint32_t* width, uint32_t* height);
ORVA_API uint32_t ORVA_GET_OSD_TEXT_BOUNDARY_W(void* device, uint32_t object, const char16_t* text,
                                               const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                               uint32_t* width, uint32_t* height);

/* Text on a box. A width or height below 1 is that of the text; (textX, textY) moves the text inside the box. An
 * unknown font gives the system's sans-serif font; fontSize is in points. textColor and backgroundColor are 0xAARRGGBB,
 * and their alphas are scaled by `transparency`. An empty text hides the object; setting an unchanged text again is
 * cheap. ORVA_STATUS_END when the box is too large. */
ORVA_API uint32_t ORVA_SET_OSD_TEXT(void* device, uint32_t object, int32_t x, int32_t y, int32_t width, int32_t height,
                                    const char* text, const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                    uint32_t textColor, uint32_t backgroundColor, uint32_t transparency, int32_t textX,
                                    int32_t textY, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_TEXT_W(void* device, uint32_t object, int32_t x, int32_t y, int32_t width,
                                      int32_t height, const char16_t* text, const char16_t* fontName,
                                      uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                      uint32_t backgroundColor, uint32_t transparency, int32_t textX, int32_t textY,
                                      uint32_t stage, double duration);

/* With an outline and an alignment. outlineColor is 0xAABBGGRR (red in the low byte) and is not scaled by
 * `transparency`. The outline is a stroke of 0..255 pixels along the edge of the letters, under the background. */
ORVA_API uint32_t ORVA_SET_OSD_TEXT_EX(void* device, uint32_t object, int32_t x, int32_t y, int32_t width,
                                       int32_t height, const char* text, const char* fontName, uint32_t fontStyle,
                                       uint32_t fontSize, uint32_t textColor, uint32_t backgroundColor,
                                       uint32_t outlineColor, uint32_t outlineWidth, uint32_t transparency,
                                       int32_t textX, int32_t textY, uint32_t alignment, uint32_t stage,
                                       double duration);
ORVA_API uint32_t ORVA_SET_OSD_TEXT_EX_W(void* device, uint32_t object, int32_t x, int32_t y, int32_t width,
                                         int32_t height, const char16_t* text, const char16_t* fontName,
                                         uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                         uint32_t backgroundColor, uint32_t outlineColor, uint32_t outlineWidth,
                                         uint32_t transparency, int32_t textX, int32_t textY, uint32_t alignment,
                                         uint32_t stage, double duration);

/* An image file, scaled to width x height (below 1: its own). The file extension gives the type: .BMP, .JPG, .PNG or
 * .TIF (a .BMP needs 24 or 32 bits a pixel), an animated .GIF, or an .INI file that lists a sequence:
 *
 *   [OUTLINE]
 *   ; video frames for each image, and whether it repeats; "name.ini" may set these two for "name.gif"
 *   SPEED=5
 *   LOOP=1
 *   LENGTH=2
 *   FILENAME.0=/pictures/first.png
 *   FILENAME.1=/pictures/second.png
 *
 * An animation that does not repeat ends before its last image. All its images are held in memory, 512 MiB at most.
 * A null or empty name hides the object, and so does a file that can't be read, with ORVA_STATUS_FAILED.
 * ORVA_STATUS_NOT_SUPPORTED for another kind or depth, or what is too large. A sequence is shown without the images
 * that fail, unless its last one does. */
ORVA_API uint32_t ORVA_SET_OSD_PICTURE(void* device, uint32_t object, int32_t x, int32_t y, int32_t width,
                                       int32_t height, const char* fileName, uint32_t transparency, uint32_t stage,
                                       double duration);

/* A raw frame of the host's: YUY2, YV12, I420, YV24 or packed RGB. It is copied before the call returns; null hides the
 * object. Packed RGB lies top row first, but bottom row first where the device captures RGB or the recorder's own
 * color space is RGB. A target size of 0 is the buffer's, a negative one mirrors. stride 0: tightly packed.
 * `mask`, if not null, has a byte for each pixel of the target: 0 keeps it, 255 hides it.
 *
 * keyColor (0x00BBGGRR) makes a color transparent, except in buffers of 32 bits, which bring their own alpha:
 * - ORVA_KEY_GREEN and ORVA_KEY_BLUE take the pixels in which that primary exceeds both others by keyThreshold (try
 *   32). cleanUpLevel 1 or 2 softens the edge. removeSpill takes a cast above spillThreshold out of the subject;
 *   before green, a threshold below about 50 turns skin pink.
 * - Any other color takes the pixels near it: the higher keyThreshold (0..127), the nearer they must be.
 * - With configuration value `ky` every color is keyed softly by hue: keyThreshold (0..50) widens the range of hues,
 *   cleanUpLevel (0..5) softens the edge, spillThreshold (0..98) takes more of the cast out. */
ORVA_API uint32_t ORVA_SET_OSD_BUFFER(void* device, uint32_t object, int32_t x, int32_t y, int32_t targetWidth,
                                      int32_t targetHeight, uint32_t colorSpace, const uint8_t* buffer, uint32_t width,
                                      uint32_t height, uint32_t stride, uint32_t alpha, uint32_t keyColor,
                                      int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill,
                                      int32_t spillThreshold, const uint8_t* mask, uint32_t stage, double duration);

/* With a crop (used when it has a width and a height) and a border in borderColor (0x00BBGGRR). Without a key the
 * border is a frame outside the target rectangle; with a green or blue key and a clean-up level it is an outline of up
 * to 255 pixels around the subject. */
ORVA_API uint32_t ORVA_SET_OSD_BUFFER_EX(void* device, uint32_t object, int32_t x, int32_t y, int32_t targetWidth,
                                         int32_t targetHeight, uint32_t colorSpace, const uint8_t* buffer,
                                         uint32_t width, uint32_t height, uint32_t stride, uint32_t cropX,
                                         uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t borderColor,
                                         uint32_t borderWidth, uint32_t alpha, uint32_t keyColor, int32_t keyThreshold,
                                         uint32_t cleanUpLevel, uint32_t removeSpill, int32_t spillThreshold,
                                         const uint8_t* mask, uint32_t stage, double duration);

/* The same for a recorder of the host's buffers. Stages 0 and 1 are recorded, stage 2 is only previewed; the host's
 * buffer is never written. ORVA_STATUS_NOT_USABLE while no recorder is started and no other object of the library
 * exists. */
ORVA_API uint32_t ORVA_MOVE_OSD_SHARE_RECORD_OBJECT(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                    uint32_t stage, double duration);
ORVA_API uint32_t ORVA_GET_OSD_SHARE_RECORD_TEXT_BOUNDARY(uint32_t recorder, uint32_t object, const char* text,
                                                          const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                          uint32_t* width, uint32_t* height);
ORVA_API uint32_t ORVA_GET_OSD_SHARE_RECORD_TEXT_BOUNDARY_W(uint32_t recorder, uint32_t object, const char16_t* text,
                                                            const char16_t* fontName, uint32_t fontStyle,
                                                            uint32_t fontSize, uint32_t* width, uint32_t* height);
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_TEXT(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                 int32_t width, int32_t height, const char* text, const char* fontName,
                                                 uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                                 uint32_t backgroundColor, uint32_t transparency, int32_t textX,
                                                 int32_t textY, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_TEXT_W(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                   int32_t width, int32_t height, const char16_t* text,
                                                   const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                   uint32_t textColor, uint32_t backgroundColor, uint32_t transparency,
                                                   int32_t textX, int32_t textY, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_TEXT_EX(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                    int32_t width, int32_t height, const char* text,
                                                    const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                    uint32_t textColor, uint32_t backgroundColor, uint32_t outlineColor,
                                                    uint32_t outlineWidth, uint32_t transparency, int32_t textX,
                                                    int32_t textY, uint32_t alignment, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_TEXT_EX_W(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                      int32_t width, int32_t height, const char16_t* text,
                                                      const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                      uint32_t textColor, uint32_t backgroundColor,
                                                      uint32_t outlineColor, uint32_t outlineWidth,
                                                      uint32_t transparency, int32_t textX, int32_t textY,
                                                      uint32_t alignment, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_PICTURE(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                    int32_t width, int32_t height, const char* fileName,
                                                    uint32_t transparency, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_BUFFER(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                                   int32_t targetWidth, int32_t targetHeight, uint32_t colorSpace,
                                                   const uint8_t* buffer, uint32_t width, uint32_t height,
                                                   uint32_t stride, uint32_t alpha, uint32_t keyColor,
                                                   int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill,
                                                   int32_t spillThreshold, const uint8_t* mask, uint32_t stage,
                                                   double duration);
ORVA_API uint32_t ORVA_SET_OSD_SHARE_RECORD_BUFFER_EX(
    uint32_t recorder, uint32_t object, int32_t x, int32_t y, int32_t targetWidth, int32_t targetHeight,
    uint32_t colorSpace, const uint8_t* buffer, uint32_t width, uint32_t height, uint32_t stride, uint32_t cropX,
    uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t borderColor, uint32_t borderWidth, uint32_t alpha,
    uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill, int32_t spillThreshold,
    const uint8_t* mask, uint32_t stage, double duration);

/* Keys a buffer as ORVA_SET_OSD_BUFFER_EX does and hands the result back at the target size: the alpha, the Y, U and V
 * planes (4:4:4) without the spill, and bytes B, G, R, alpha. Each may be null; outputStride holds for all (0: tightly
 * packed). Nothing is written when nothing is keyed. `keyer` is 0..63: each keeps its tables for the next call, and
 * calls on different ones run side by side. The last three arguments are not used. */
ORVA_API uint32_t ORVA_CALCULATE_CHROMAKEY(uint32_t keyer, uint32_t colorSpace, const uint8_t* buffer, uint32_t width,
                                           uint32_t height, uint32_t stride, uint32_t cropX, uint32_t cropY,
                                           uint32_t cropWidth, uint32_t cropHeight, uint8_t* alphaPlane,
                                           uint8_t* yPlane, uint8_t* uPlane, uint8_t* vPlane, uint8_t* bgra,
                                           int32_t targetWidth, int32_t targetHeight, uint32_t outputStride,
                                           uint32_t alpha, uint32_t keyColor, int32_t keyThreshold,
                                           uint32_t cleanUpLevel, uint32_t removeSpill, int32_t spillThreshold,
                                           uint32_t frameColorSpace, uint8_t* frame, uint32_t frameLength);
/* The same for the whole of a YV12 buffer at its own size, on up to 64 threads (0: one for each CPU), with keyers
 * from 0 on. Crop, target size, outputStride and the Y, U and V planes are not used. A `frame` of the buffer's size,
 * if not null, gets the keyed frame blended in; packed RGB is taken as bytes B, G, R, bottom row first. */
ORVA_API uint32_t ORVA_CALCULATE_CHROMAKEY_MT(
    uint32_t keyer, uint32_t colorSpace, const uint8_t* buffer, uint32_t width, uint32_t height, uint32_t stride,
    uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint8_t* alphaPlane, uint8_t* yPlane,
    uint8_t* uPlane, uint8_t* vPlane, uint8_t* bgra, int32_t targetWidth, int32_t targetHeight, uint32_t outputStride,
    uint32_t alpha, uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill,
    int32_t spillThreshold, uint32_t frameColorSpace, uint8_t* frame, uint32_t frameLength, uint32_t threads);

/* ---- Buffer, audio and device utilities ------------------------------------------------------------------------- */

/* Frames in the host's buffers. Rows count in the order in which they lie in memory. A pitch is the bytes of one row
 * of the first plane, and the other planes follow without a gap; for P010 it is 3 bytes a pixel and for P210 4, as a
 * row's share of the chroma counts too. Sizes must hold whole chroma samples, and the two frames must not overlap:
 * whatever doesn't fit is refused with ORVA_STATUS_INVALID_ARGUMENT. Reserved and unused values are not read. */
#define ORVA_FRAME_PAIR_PARAMETERS                                                                                \
  const uint8_t *source, uint32_t sourceWidth, uint32_t sourceHeight, uint32_t sourcePitch, uint8_t *destination, \
      uint32_t width, uint32_t height, uint32_t pitch

/* Conversions, by BT.601 in video range. ABGR32 is ORVA_COLOR_BGRA32 and ARGB32 is ORVA_COLOR_RGBA32; alpha is written
 * as 255. Nothing is scaled: a smaller destination gets the source's first rows and columns. `mirror` exchanges left
 * and right, `flip` writes the last row first. */
#define ORVA_CONVERSION_PARAMETERS ORVA_FRAME_PAIR_PARAMETERS, uint32_t mirror, uint32_t flip
ORVA_API uint32_t ORVA_COLORSPACE_ABGR32_TO_YUY2(ORVA_CONVERSION_PARAMETERS);
ORVA_API uint32_t ORVA_COLORSPACE_ABGR32_TO_YV12(ORVA_CONVERSION_PARAMETERS);
ORVA_API uint32_t ORVA_COLORSPACE_BGR24_TO_YUY2(ORVA_CONVERSION_PARAMETERS);
ORVA_API uint32_t ORVA_COLORSPACE_BGR24_TO_YV12(ORVA_CONVERSION_PARAMETERS);
ORVA_API uint32_t ORVA_COLORSPACE_YUY2_TO_BGR24(ORVA_CONVERSION_PARAMETERS);
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_BGR24(ORVA_CONVERSION_PARAMETERS);
ORVA_API uint32_t ORVA_COLORSPACE_YUY2_TO_RGB24(ORVA_CONVERSION_PARAMETERS);
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_RGB24(ORVA_CONVERSION_PARAMETERS);
ORVA_API uint32_t ORVA_COLORSPACE_YUY2_TO_YV12(ORVA_CONVERSION_PARAMETERS);
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_YUY2(ORVA_CONVERSION_PARAMETERS);
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_UYVY(ORVA_CONVERSION_PARAMETERS);
ORVA_API uint32_t ORVA_COLORSPACE_P010_TO_YV12(ORVA_CONVERSION_PARAMETERS);
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_P010(ORVA_CONVERSION_PARAMETERS);
ORVA_API uint32_t ORVA_COLORSPACE_YUY2_TO_ABGR32(ORVA_CONVERSION_PARAMETERS, uint32_t reserved);
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_ABGR32(ORVA_CONVERSION_PARAMETERS, uint32_t reserved);
ORVA_API uint32_t ORVA_COLORSPACE_YUY2_TO_ARGB32(ORVA_CONVERSION_PARAMETERS, uint32_t reserved);
ORVA_API uint32_t ORVA_COLORSPACE_YV12_TO_ARGB32(ORVA_CONVERSION_PARAMETERS, uint32_t reserved);
/* These two also work in place. */
ORVA_API uint32_t ORVA_COLORSPACE_BGR24_TO_RGB24(ORVA_CONVERSION_PARAMETERS);
ORVA_API uint32_t ORVA_COLORSPACE_RGB24_TO_BGR24(ORVA_CONVERSION_PARAMETERS);

/* From one of the first three ORVA_STEREO_ layouts to another, YUY2 only. Both frames have the source's size. */
ORVA_API uint32_t ORVA_CONVERT_3D_STEREO_BUFFER(uint32_t colorSpace, uint32_t sourceLayout, const uint8_t* source,
                                                uint32_t width, uint32_t height, uint32_t sourcePitch, uint32_t layout,
                                                uint8_t* destination, uint32_t unusedWidth, uint32_t unusedHeight,
                                                uint32_t pitch, uint32_t swapEyes);
/* Packed RGB, YUY2, UYVY, YV12, I420, NV12, YV24, Y800, P010, P210 or Y416. */
ORVA_API uint32_t ORVA_RESIZE_VIDEO_BUFFER(uint32_t colorSpace, ORVA_FRAME_PAIR_PARAMETERS);
/* Rotation and warp take packed RGB, YUY2, UYVY, YV12, I420, NV12 and YV24. What the frame leaves uncovered becomes
 * black, with 32 bits transparent. Rotation is clockwise about the centre; the boundary is the smallest even size that
 * holds all of the turned frame. */
ORVA_API uint32_t ORVA_GET_ROTATE_VIDEO_BUFFER_BOUNDARY(uint32_t sourceWidth, uint32_t sourceHeight, uint32_t* width,
                                                        uint32_t* height, double degrees);
ORVA_API uint32_t ORVA_ROTATE_VIDEO_BUFFER(uint32_t colorSpace, ORVA_FRAME_PAIR_PARAMETERS, double degrees,
                                           uint32_t reserved1, uint32_t reserved2, uint32_t reserved3);
/* The source's top left, top right, bottom right and bottom left corner go to these four places of the destination,
 * in perspective. Fails when three of them lie on a line. */
ORVA_API uint32_t ORVA_WARP_VIDEO_BUFFER(uint32_t colorSpace, ORVA_FRAME_PAIR_PARAMETERS, int32_t x0, int32_t y0,
                                         int32_t x1, int32_t y1, int32_t x2, int32_t y2, int32_t x3, int32_t y3,
                                         void* reserved1, void* reserved2, uint32_t reserved3);

/* A snapshot of a frame without padding; packed RGB is read as B, G, R with the bottom row first, whichever of its
 * codes is given. A crop or output size of 0 means all of the frame at its own size. The encoded image goes to the file
 * unless the name is null, and to `image` unless that is null: `imageSize` is its capacity on entry and the encoded
 * size on return, with ORVA_STATUS_BUFFER_TOO_SMALL when it didn't fit. The JPG form writes JPEG, PNG, TIFF or WebP by
 * the name, with a quality of 0..100. `done` may be null; it is called before the function returns, with a null handle.
 */
typedef void (*ORVA_BUFFER_SNAPSHOT_DONE_CALLBACK)(void* handle, const char* fileName, void* user);
ORVA_API uint32_t ORVA_SNAPSHOT_BUFFER_TO_BMP_EX(const char* fileName, uint32_t colorSpace, const uint8_t* frame,
                                                 uint32_t width, uint32_t height, uint32_t unusedPitch, uint32_t cropX,
                                                 uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                                 uint32_t outputWidth, uint32_t outputHeight, uint32_t reserved,
                                                 uint32_t unused, uint8_t* image, uint32_t* imageSize,
                                                 ORVA_BUFFER_SNAPSHOT_DONE_CALLBACK done, void* user);
ORVA_API uint32_t ORVA_SNAPSHOT_BUFFER_TO_JPG_EX(const char* fileName, uint32_t colorSpace, const uint8_t* frame,
                                                 uint32_t width, uint32_t height, uint32_t unusedPitch, uint32_t cropX,
                                                 uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                                 uint32_t outputWidth, uint32_t outputHeight, uint32_t quality,
                                                 uint32_t reserved, uint32_t unused, uint8_t* image,
                                                 uint32_t* imageSize, ORVA_BUFFER_SNAPSHOT_DONE_CALLBACK done,
                                                 void* user);
/* Reads a .BMP (of 24 or 32 bits), .JPG, .PNG or .TIF file as ORVA_COLOR_BGR24 or, with transparency, _BGRA32, bottom
 * row first. `size` is the buffer's capacity on entry and the image's size on return; a null buffer asks for them
 * (ORVA_STATUS_BUFFER_TOO_SMALL). */
ORVA_API uint32_t ORVA_LOAD_PICTURE_BUFFER(const char* fileName, uint32_t* colorSpace, uint8_t* buffer, uint32_t* size,
                                           uint32_t* width, uint32_t* height, uint32_t* pitch);

/* Compressed video with start codes. The temporal layer of the first H.264 frame, 0 in a stream without layers. */
ORVA_API uint32_t ORVA_GET_H264_BUFFER_LAYER_ID(const uint8_t* buffer, uint32_t size, uint32_t* layer);
/* Matrix and range from the H.264 or H.265 parameter sets; without them `colorKind` stays as it is. Every matrix but
 * BT.601 counts as BT.709. */
enum {
  ORVA_COLOR_KIND_BT709_FULL = 0,
  ORVA_COLOR_KIND_BT709_LIMITED = 1,
  ORVA_COLOR_KIND_BT601_FULL = 4,
  ORVA_COLOR_KIND_BT601_LIMITED = 5
};
ORVA_API uint32_t ORVA_GET_H264_BUFFER_COLOR_INFO(const uint8_t* buffer, uint32_t size, uint32_t* colorKind);

/* The audio outputs from index 0 on, until ORVA_STATUS_END. The library owns the names. */
ORVA_API uint32_t ORVA_SOUNDRENDERER_ENUMERATION(const char** name, uint32_t index);
ORVA_API uint32_t ORVA_SOUNDRENDERER_ENUMERATION_W(const char16_t** name, uint32_t index);
/* Switches the USB devices with this product name on or off, or, when it is null, those with these two ids. The process
 * needs the right to do so. Recovering a device's firmware is not possible on this system, and fails. */
ORVA_API uint32_t ORVA_SYSTEM_ENABLE_HARDWARE_DEVICE(uint32_t vendor, uint32_t product, const char* name);
ORVA_API uint32_t ORVA_SYSTEM_DISABLE_HARDWARE_DEVICE(uint32_t vendor, uint32_t product, const char* name);
ORVA_API uint32_t ORVA_SYSTEM_RECOVER_HARDWARE_DEVICE(uint32_t vendor, uint32_t product, uint32_t first,
                                                      uint32_t second);
/* Where the perspective that takes quadrilateral A to B takes a point; each corner and point is x, y. Single precision.
 * Fails when three corners lie on a line. */
ORVA_API uint32_t ORVA_MATRIX_QUAD_MAPPING(const double quadA[8], const double quadB[8], const double point[2],
                                           double mapped[2]);
/* A handle as a number, for hosts that keep handles in 64-bit integers. Not a status. */
ORVA_API int64_t ORVA_HELPER_OBJPTR(void* handle);

/* ---- Disc burning ----------------------------------------------------------------------------------------------- */

/* Records straight onto an optical disc. The work is done by the disc-recording library VUPLIB.DLL, a shared library
 * that is looked for on the system's search path and then in the directory BURNDRIVE beside the host program; without
 * it the create returns ORVA_STATUS_NOT_SUPPORTED. driveLetter: A to Z in either case. text (or null) is handed to that
 * library at every start. */
ORVA_API uint32_t ORVA_CREATE_BURNING_DRIVE(char driveLetter, const char* text, void** drive);
ORVA_API uint32_t ORVA_DESTROY_BURNING_DRIVE(void* drive); /* stops it first */
/* Between start and stop, a recording with a name such as "E:\\clip.ts" goes to the disc in that drive: TS or FLV only,
 * one recording at a time, without segments. Stop the recording before the drive. */
ORVA_API uint32_t ORVA_START_BURNING_DRIVE(void* drive);
ORVA_API uint32_t ORVA_STOP_BURNING_DRIVE(void* drive);
/* ORVA_STATUS_NOT_USABLE: the library doesn't know the drive; ORVA_STATUS_FAILED: it refused the operation. */
ORVA_API uint32_t ORVA_UNLOAD_DISC(void* drive);
ORVA_API uint32_t ORVA_LOAD_DISC(void* drive);
ORVA_API uint32_t ORVA_ERASE_DISC(void* drive);
/* The four values are the disc-recording library's own. */
ORVA_API uint32_t ORVA_GET_DISC_INFO(void* drive, int32_t* first, int32_t* second, uint32_t* value, uint64_t* count);

#ifdef __cplusplus
}
#endif

#endif

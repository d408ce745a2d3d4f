/* Capture devices: life cycle, callbacks, inputs, formats, display and snapshots. */
#ifndef ORVA_DEVICE_H
#define ORVA_DEVICE_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/* A device is opened by a name of ORVA_DEVICE_ENUMERATION, or as "CAMERA", "SOUNDCARD", "DESKTOP", "KVM" or "HID".
 * Unless a function is documented otherwise, the handle of a clone view stands for its device. */

/* index: 0..63. The frame keeps its proportions in the window, unless stretch is set and displayMode is 0.
 * window: 0 for none; ORVA_STATUS_INVALID_ARGUMENT, also for a clone view, when it does not exist. */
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
/* What follows a failure is described at ORVA_REGISTER_SHARE_RECORD_FAIL_CALLBACK. */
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
/* What the host wants delivered; 0 leaves a value to the device. The signal is then detected again. */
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

#ifdef __cplusplus
}
#endif

#endif

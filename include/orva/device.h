/** @file
 * Capture devices: life cycle, callbacks, the newest frame, snapshots and diagnostics. This header includes
 * device_settings.h (inputs, formats, display, audio) and device_controls.h (cameras, properties); recording is in
 * device_recording.h and drawing on the frames in overlay.h.
 *
 * | Name | Device |
 * |---|---|
 * | "DESKTOP" | the screen, with the pointer; no audio of its own |
 * | "CAMERA" | a V4L2 camera with its microphone, see ORVA_SET_DEFAULT_CAMERA() |
 * | "SOUNDCARD" | a microphone or another audio input, see ORVA_SET_DEFAULT_SOUNDCARD(); no video |
 * | a card's model, "KVM", "HID" | only as simulated devices, see below |
 *
 * **Capture cards.** The library has no driver for PCI and USB capture cards, nor for KVM and HID devices. A card
 * that has a V4L2 driver is opened as a "CAMERA", and reports its signal, inputs and formats like a card. Under their
 * own names they exist only as the scripted devices that the environment variable `ORVA_SIMULATED_DEVICES` names, for
 * tests. So whatever else is described as being for *capture cards* has never run on real hardware and does nothing
 * for the other three kinds.
 *
 * **Cameras.** ORVA_CREATE() refuses a camera that another program uses, or that the user may not open (see the group
 * `video` of the system). One that is taken between two runs has no signal until it is free. A camera that is unplugged
 * goes on at whatever port it comes back to, with its controls, such as the exposure, at their defaults. Its microphone
 * is that of the desktop's sound devices, which calls can use at the same time. On a machine without a sound server one
 * of them has it, and the device has no audio until it is free.
 *
 * **Desktops.** On X11 the device shows the whole screen of the display that `DISPLAY` names. The pointer is missing on
 * a display with 30 bits a pixel or without the MIT-SHM extension. On Wayland the user chooses a screen in a dialog of
 * the desktop (xdg-desktop-portal), which the first ORVA_CREATE() opens. The device has no signal until the user
 * agrees. Later starts of the same program don't ask again, unless the user has withdrawn the permission. After a
 * refusal, or when the user has ended the sharing, only another ORVA_CREATE() asks again. A change of the screen's size
 * is a change of format, unless ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT() has fixed the size.
 *
 * **Life cycle.** ORVA_CREATE(), register callbacks, choose inputs and formats, ORVA_RUN(). The device watches its
 * signal from the create on, reports each format to the format callback, and runs as soon as it has one. **It runs
 * when a preview callback comes with a buffer that is not null.** A null buffer is an end mark: the capture has
 * stopped, or has not begun. The first call is usually such a mark, and a change of format may bring two. Snapshots and
 * recordings are refused until the device runs.
 *
 * **Threads.** Each device has a monitor thread, which follows the signal, and a capture thread each for video,
 * audio and the streams of a card's encoder. Callbacks on different threads may come at the same time, and may call
 * any function.
 *
 * Unless a function is documented otherwise, the handle of a clone view stands for its device. */
#ifndef ORVA_DEVICE_H
#define ORVA_DEVICE_H

#include "device_controls.h"
#include "device_settings.h"
#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/** @name Life cycle
 * @{ */

/** Opens a device. It doesn't run yet. Once it does, its audio is played on the default output, also without a
 * window; ORVA_SET_AUDIO_VOLUME() with #ORVA_VOLUME_OFF prevents that.
 * @param name "DESKTOP", "CAMERA", "SOUNDCARD" or another name of ORVA_DEVICE_ENUMERATION().
 * @param index 0..63: which of several cameras or cards of that name. The desktop and sound cards ignore it.
 * @param window Where the frames are shown; 0 for nowhere.
 * @param[out] device The new handle.
 * @param stretch 1: the frame fills the window, if `displayMode` is #ORVA_ASPECT_DEFAULT. 0: it keeps its
 *   proportions.
 * @param displayMode #ORVA_ASPECT_DEFAULT, #ORVA_ASPECT_FRAME or an #ORVA_ASPECT_RATIO.
 * @return #ORVA_STATUS_NOT_USABLE when there is no such device or it can't be opened; #ORVA_STATUS_INVALID_ARGUMENT
 *   also for a window that does not exist. */
ORVA_API uint32_t ORVA_CREATE(const char* name, uint32_t index, uintptr_t window, void** device, uint32_t stretch,
                              uint32_t displayMode);

/** Creates a clone view: a second place where a device is shown and heard. It runs and stops on its own, beginning
 * stopped, and has its own region, mirror, aspect ratio, sound renderer and volume. It outlives its device and is
 * destroyed on its own; without the device, only the calls for those things still take its handle.
 * @param device From ORVA_CREATE().
 * @param window,stretch,displayMode As for ORVA_CREATE().
 * @param[out] clone The new handle.
 * @return #ORVA_STATUS_END for a "SOUNDCARD", "KVM" or "HID"; #ORVA_STATUS_INVALID_ARGUMENT also for a window that
 *   does not exist. */
ORVA_API uint32_t ORVA_CREATE_CLONE(void* device, uintptr_t window, void** clone, uint32_t stretch,
                                    uint32_t displayMode);

/** Closes a device or a clone view, and ends its handle. For a device it finishes the files of running recordings
 * before it returns; the preview callbacks get no end mark. Inside a callback of the device it returns at once;
 * from then on only the record-done and media-record callbacks come, which report when the files are complete.
 * @param device A device, or a clone view, whose device stays.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY(void* device);

/** Asks a device to capture, and returns at once. It runs as soon as it has a signal, stops when that is lost and
 * runs again when it is back. A preview callback with a buffer that is not null shows that it runs.
 * @param device A device, or a clone view, which alone begins to show and play.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_RUN(void* device);

/** ORVA_RUN() with a choice of what a lost signal does.
 * @param device As there.
 * @param followSignal 1: as ORVA_RUN(). 0: the device goes on in its format while the signal is lost, and so do its
 *   recordings. A clone view ignores it.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_RUN_EX(void* device, uint32_t followSignal);

/** Asks a device to stop capturing, and doesn't wait for that: frames may still come until the end mark, and snapshots
 * that are being written are still reported. Recordings stay open and go on with the next run.
 * @param device A device, or a clone view, which alone stops.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP(void* device);

/** Bytes of the `information` of ORVA_QUERY_DEVICE_CAP(). */
enum { ORVA_DEVICE_INFORMATION_BYTES = 260 /**< the buffer must hold as many */ };

/** Says what a capture card is and has. Any of the results may be null.
 * @param device From ORVA_CREATE().
 * @param[out] identity The card's hardware identity; 0 for other devices.
 * @param[out] information Gets the card's description of itself, #ORVA_DEVICE_INFORMATION_BYTES long. Other devices
 *   leave it as it is.
 * @param[out] hasMainStream,hasSecondStream 1 if the card encodes that stream itself, else 0.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_QUERY_DEVICE_CAP(void* device, uint32_t* identity, void* information, uint32_t* hasMainStream,
                                        uint32_t* hasSecondStream);

/** @} */

/** @name Callbacks for the signal
 * They come on the monitor thread. Each is also called at once, inside the call that registers it, when the device
 * is in the state that it reports.
 * @{ */

/** An input has no signal. For a camera, a sound card or the desktop that means that it is gone, that another program
 * uses the camera, or that the user has locked the desktop or shares it no longer.
 * @param device,user The device, and the pointer that was registered.
 * @param videoInput,audioInput The inputs in use, see ORVA_SET_VIDEO_INPUT() and ORVA_SET_AUDIO_INPUT(). */
typedef void (*ORVA_SIGNAL_CALLBACK)(void* device, uint32_t videoInput, uint32_t audioInput, void* user);

/** A signal was found, or its format has changed. It comes before the first frame of that format: the device doesn't
 * run yet. Recordings without #ORVA_CHANNEL_KEEP have been ended. Those of a "SOUNDCARD" that was away go on in any
 * case.
 * @param device,videoInput,audioInput,user As for #ORVA_SIGNAL_CALLBACK.
 * @param width,height Of a whole frame. A "SOUNDCARD" reports 320 x 240 at 60, and delivers no frames.
 * @param interlaced 1 if a frame holds two fields.
 * @param frameRate Frames a second; for an interlaced format it counts fields.
 * @param channels,bits,sampleRate Of the audio; 0 if the device has none, such as a camera without a microphone. */
typedef void (*ORVA_FORMAT_CALLBACK)(void* device, uint32_t videoInput, uint32_t audioInput, uint32_t width,
                                     uint32_t height, uint32_t interlaced, double frameRate, uint32_t channels,
                                     uint32_t bits, uint32_t sampleRate, void* user);

/** #ORVA_FORMAT_CALLBACK with a second rate. Where both are registered, this one comes second.
 * @param device From ORVA_CREATE().
 * @param effectiveFrameRate What the card delivers of a format that is too fast for it; otherwise `frameRate`.
 * @param videoInput,audioInput,width,height,interlaced,frameRate,channels,bits As there.
 * @param sampleRate,user Likewise. */
typedef void (*ORVA_FORMAT_CALLBACK_EX)(void* device, uint32_t videoInput, uint32_t audioInput, uint32_t width,
                                        uint32_t height, uint32_t interlaced, double frameRate,
                                        double effectiveFrameRate, uint32_t channels, uint32_t bits,
                                        uint32_t sampleRate, void* user);

/** Reports that no signal was found, once after the create and after each change of input or format. The call at its
 * registration also comes when the device has not found its signal yet.
 * @param device From ORVA_CREATE().
 * @param callback Null removes it.
 * @param user Handed to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_NO_SIGNAL_DETECTED_CALLBACK(void* device, ORVA_SIGNAL_CALLBACK callback, void* user);

/** Reports that a signal is lost. Unless ORVA_RUN_EX() said otherwise, the device has stopped and has ended its
 * recordings without #ORVA_CHANNEL_KEEP; but cards that can't detect a format go on.
 * @param device From ORVA_CREATE().
 * @param callback Null removes it.
 * @param user Handed to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_SIGNAL_REMOVED_CALLBACK(void* device, ORVA_SIGNAL_CALLBACK callback, void* user);

/** Reports the present format and each new one, also after a loss of the signal. The first may be reported twice.
 * @param device From ORVA_CREATE().
 * @param callback Null removes it.
 * @param user Handed to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_FORMAT_CHANGED_CALLBACK(void* device, ORVA_FORMAT_CALLBACK callback, void* user);

/** ORVA_REGISTER_FORMAT_CHANGED_CALLBACK() with the effective frame rate.
 * @param device From ORVA_CREATE().
 * @param callback Null removes it.
 * @param user Handed to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_FORMAT_CHANGED_CALLBACK_EX(void* device, ORVA_FORMAT_CALLBACK_EX callback, void* user);

/** @} */

/** @name Callbacks for frames and audio
 * @{ */

/** Gets a frame or a block of audio, on its capture thread, before it is recorded, shown or played. An end mark has
 * a null buffer, length 0 and time 0, and comes on the thread that stops the capture: the monitor thread, or the
 * one that calls to change an input or a format.
 * @param device,user The device, and the pointer that was registered.
 * @param time Seconds since the device began to run, or since 1601 with `usesWallClock` of
 *   ORVA_SET_SYSTEM_CONFIGURATION().
 * @param buffer,length The data, valid until the callback returns, and its bytes. It may be written: what follows
 *   gets the changed data.
 * @return What is to happen with the data: 0 for everything, or `ORVA_PREVIEW_` values combined. */
typedef uint32_t (*ORVA_PREVIEW_CALLBACK)(void* device, double time, uint8_t* buffer, uint32_t length, void* user);

/** It goes no further: it is not recorded, shown or played. */
#define ORVA_PREVIEW_END 0x1u
/** The device itself doesn't show or play it. */
#define ORVA_PREVIEW_HIDE 0x4u
/** It doesn't reach the clone views. */
#define ORVA_PREVIEW_NO_CLONES 0x8u
/** With bit n of the mask, channel n doesn't record it. */
#define ORVA_PREVIEW_SKIP_CHANNELS(mask) (0x2u | (uint32_t)(mask) << 16)
/** With bit n of the mask, channel n makes this frame a key frame. */
#define ORVA_PREVIEW_KEY_FRAME(mask) (0x10u | (uint32_t)(mask) << 24)

/** Hands over every frame, deinterlaced if that is on and with the overlays of the first stage. It has no padding
 * and the color space that ORVA_GET_VIDEO_CURRENT_INPUT_FORMAT() names; RGB lies blue first and bottom row first.
 * @param device From ORVA_CREATE().
 * @param callback Null removes it.
 * @param user Handed to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(void* device, ORVA_PREVIEW_CALLBACK callback, void* user);

/** Hands over every block of audio, as PCM in the format of the format callback and after the noise removal. End
 * marks come as for frames.
 * @param device From ORVA_CREATE().
 * @param callback Null removes it.
 * @param user Handed to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_AUDIO_PREVIEW_CALLBACK(void* device, ORVA_PREVIEW_CALLBACK callback, void* user);

/** Hands over the lines above each frame of a capture card, just before the frame; see
 * ORVA_SET_VIDEO_VERTICAL_ANCILLARY_DATA_GRABBED_LINES(). A frame without such lines gives a call with a null
 * buffer. The result steers the frame, but only if there is no video preview callback.
 * @param device From ORVA_CREATE().
 * @param callback Null removes it.
 * @param user Handed to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_VERTICAL_ANCILLARY_DATA_CALLBACK(void* device, ORVA_PREVIEW_CALLBACK callback,
                                                                       void* user);

/** @} */

/** @name Callbacks for packets and files
 * Those of a channel belong to the recordings of device_recording.h, and stay registered from one to the next. When
 * a stream or a recording ends, its callbacks for data come with a null buffer. A channel's also do so when it
 * is stopped while idle, and at every change of format.
 * @{ */

/** Gets a video packet of a record channel or of a stream of the card's encoder, on the capture thread. The last
 * packets of a recording come on the thread that finishes it. End marks come there, on the monitor thread or inside
 * a call of yours.
 * @param device,user The device, and the pointer that was registered.
 * @param channel The channel or the stream.
 * @param time When it is shown, in seconds on the clock of #ORVA_PREVIEW_CALLBACK. In a channel, pauses are taken
 *   out and the times go on across a new run.
 * @param buffer,length One frame, H.264 and H.265 with start codes, valid until the callback returns; and its
 *   bytes. Null and 0 for the end mark.
 * @param keyFrame Not 0 for a key frame.
 * @return 0; any other value keeps the packet out of the files. */
typedef uint32_t (*ORVA_CHANNEL_VIDEO_CALLBACK)(void* device, uint32_t channel, double time, uint8_t* buffer,
                                                uint32_t length, uint32_t keyFrame, void* user);

/** Gets an audio packet of a record channel, or bytes of its file.
 * @param device From ORVA_CREATE().
 * @param channel,time,user As for #ORVA_CHANNEL_VIDEO_CALLBACK.
 * @param buffer,length The data, valid until the callback returns, and its bytes. Null and 0 for the end mark.
 * @return 0; any other value keeps an audio packet out of the files. For bytes of a file it is ignored. */
typedef uint32_t (*ORVA_CHANNEL_DATA_CALLBACK)(void* device, uint32_t channel, double time, uint8_t* buffer,
                                               uint32_t length, void* user);

/** A file or a segment is complete and stored: not even a power cut costs anything of it now. It comes on a background
 * thread, possibly after ORVA_STOP_RECORD() has returned.
 * @param device,user The device, and the pointer that was registered.
 * @param channel The channel that has recorded it.
 * @param fileName The name that it had before its close filled in the `%` placeholders. */
typedef void (*ORVA_CHANNEL_DONE_CALLBACK)(void* device, uint32_t channel, const char* fileName, void* user);

/** A frame or a block of audio was lost; the recording goes on. It comes on the thread that has lost it, usually a
 * capture thread.
 * @param device,user The device, and the pointer that was registered.
 * @param channel,fileName The channel, and the file that it is writing.
 * @param error An `ORVA_RECORD_FAIL_` value. */
typedef void (*ORVA_CHANNEL_FAIL_CALLBACK)(void* device, uint32_t channel, const char* fileName, uint32_t error,
                                           void* user);

/** Hands over the H.264 packets of a capture card's own encoder while the device runs, with or without a recording.
 * @param device From ORVA_CREATE().
 * @param stream 0 for the main stream, 1 for the second.
 * @param callback Null removes it.
 * @param user Handed to the callback.
 * @return #ORVA_STATUS_NOT_SUPPORTED for a device without an encoder; #ORVA_STATUS_INVALID_ARGUMENT also for a
 *   stream that it lacks. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_HARDWARE_ENCODER_CALLBACK(void* device, uint32_t stream,
                                                                ORVA_CHANNEL_VIDEO_CALLBACK callback, void* user);

/** Reports each file that a channel has finished.
 * @param device From ORVA_CREATE().
 * @param channel 0..3. For a higher one the call succeeds and does nothing.
 * @param callback Null removes it.
 * @param user Handed to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_RECORD_DONE_CALLBACK(void* device, uint32_t channel,
                                                     ORVA_CHANNEL_DONE_CALLBACK callback, void* user);

/** Reports what a channel loses. What follows a failure is described at ORVA_REGISTER_SHARE_RECORD_FAIL_CALLBACK().
 * @param device From ORVA_CREATE().
 * @param channel 0..3. For a higher one the call succeeds and does nothing.
 * @param callback Null removes it.
 * @param user Handed to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_RECORD_FAIL_CALLBACK(void* device, uint32_t channel,
                                                     ORVA_CHANNEL_FAIL_CALLBACK callback, void* user);

/** Hands over a channel's video packets on their way to the file.
 * @param device From ORVA_CREATE().
 * @param channel 0..3.
 * @param callback Null removes it.
 * @param user Handed to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_RECORD_CALLBACK(void* device, uint32_t channel,
                                                      ORVA_CHANNEL_VIDEO_CALLBACK callback, void* user);

/** Hands over a channel's audio packets on their way to the file, on the capture thread for audio.
 * @param device From ORVA_CREATE().
 * @param channel 0..3.
 * @param callback Null removes it.
 * @param user Handed to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_AUDIO_RECORD_CALLBACK(void* device, uint32_t channel,
                                                      ORVA_CHANNEL_DATA_CALLBACK callback, void* user);

/** Hands over the bytes of a TS, FLV, MP4 or M3U8 recording as they are written, on the thread that writes them.
 * Register it before the start. MP4 is then fragmented, and without #ORVA_RECORD_FILE the bytes go here alone. The
 * bytes of a group's one file go to the first of its channels that has this callback, while that device lives.
 * @param device From ORVA_CREATE().
 * @param channel 0..3.
 * @param callback Null removes it.
 * @param user Handed to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_MEDIA_RECORD_CALLBACK(void* device, uint32_t channel,
                                                      ORVA_CHANNEL_DATA_CALLBACK callback, void* user);

/** @} */

/** @name The newest frame and audio block
 * For programs that ask for frames and don't take callbacks. The data is that of the preview callbacks, though a
 * frame that is fetched late may have the later overlays too. While the device doesn't run there is none, and the size
 * is 0. #ORVA_STATUS_ALREADY_LOCKED is no failure: the data is delivered, but a copy or a lock has had it before.
 * @{ */

/** Copies the newest frame.
 * @param device From ORVA_CREATE().
 * @param[out] time As in #ORVA_PREVIEW_CALLBACK; may be null.
 * @param colorSpace #ORVA_COLOR_RGBA32 or #ORVA_COLOR_BGRA32 converts it, bottom row first as all RGB frames of a
 *   device. Any other value copies the frame as it is.
 * @param[out] buffer Gets the frame, without padding; null asks for its size.
 * @param[in,out] size On entry the bytes that `buffer` holds; on return those of the frame.
 * @return #ORVA_STATUS_ALREADY_LOCKED; #ORVA_STATUS_BUFFER_TOO_SMALL for a null or too small buffer. */
ORVA_API uint32_t ORVA_COPY_VIDEO_PREVIEW_BUFFER(void* device, double* time, uint32_t colorSpace, uint8_t* buffer,
                                                 uint32_t* size);

/** Copies the newest block of audio. Blocks that come between two calls are missed; the audio preview callback gets
 * all.
 * @param device From ORVA_CREATE().
 * @param[out] time As in #ORVA_PREVIEW_CALLBACK; may be null.
 * @param[out] buffer Gets the block. Null with a size of 0 asks for its size.
 * @param[in,out] size On entry the bytes that `buffer` holds; on return those of the block.
 * @return #ORVA_STATUS_ALREADY_LOCKED; #ORVA_STATUS_BUFFER_TOO_SMALL when `size` was too small, and otherwise
 *   #ORVA_STATUS_INVALID_ARGUMENT for a null buffer. */
ORVA_API uint32_t ORVA_COPY_AUDIO_PREVIEW_BUFFER(void* device, double* time, uint8_t* buffer, uint32_t* size);

/** Lends out the newest frame. It stays as it is until the unlock, which every lock needs, also after
 * #ORVA_STATUS_ALREADY_LOCKED. The capture goes on meanwhile. A thread that locks again before it unlocks gets the
 * same frame.
 * @param device From ORVA_CREATE().
 * @param[out] time As in #ORVA_PREVIEW_CALLBACK.
 * @param[out] buffer,size The library's copy of the frame and its bytes; null and 0 when there is none. Valid until
 *   the unlock or the destroy.
 * @return #ORVA_STATUS_ALREADY_LOCKED. */
ORVA_API uint32_t ORVA_LOCK_VIDEO_PREVIEW_BUFFER(void* device, double* time, uint8_t** buffer, uint32_t* size);

/** Ends one lock of a frame: this thread's, or another's if it has none. Without any it does nothing.
 * @param device From ORVA_CREATE().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_UNLOCK_VIDEO_PREVIEW_BUFFER(void* device);

/** ORVA_LOCK_VIDEO_PREVIEW_BUFFER() for the newest block of audio.
 * @param device,time,buffer,size As there.
 * @return As there. */
ORVA_API uint32_t ORVA_LOCK_AUDIO_PREVIEW_BUFFER(void* device, double* time, uint8_t** buffer, uint32_t* size);

/** ORVA_UNLOCK_VIDEO_PREVIEW_BUFFER() for a block of audio.
 * @param device From ORVA_CREATE().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_UNLOCK_AUDIO_PREVIEW_BUFFER(void* device);

/** @} */

/** @name Buffers that a card captures into
 * No device here captures into your memory. A simulated card keeps these settings without using them; for a
 * camera and the desktop, all but the first two calls fail.
 * @{ */

/** Allocates whole pages of memory, filled with zeros. Your program owns them until it frees them with the next call.
 * @param device Not checked; may be null.
 * @param[out] buffer Aligned to 4096 bytes.
 * @param size Bytes, above 0.
 * @return #ORVA_STATUS_NO_MEMORY. */
ORVA_API uint32_t ORVA_ALLOC_VIDEO_GPUDIRECT_PREVIEW_BUFFER(void* device, uint8_t** buffer, uint32_t size);

/** Frees the memory of ORVA_ALLOC_VIDEO_GPUDIRECT_PREVIEW_BUFFER().
 * @param device,size Not checked.
 * @param buffer From that call, or null.
 * @return Always 0. */
ORVA_API uint32_t ORVA_FREE_VIDEO_GPUDIRECT_PREVIEW_BUFFER(void* device, uint8_t* buffer, uint32_t size);

/** Never succeeds on a real device here. It offers a buffer to a capture card for its frames.
 * @param device From ORVA_CREATE().
 * @param index The place in the card's queue, from 0.
 * @param buffer,size The memory, which must stay until it is unbound, and its bytes, above 0.
 * @return #ORVA_STATUS_FAILED when the device doesn't take it; #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD". */
ORVA_API uint32_t ORVA_BIND_VIDEO_GPUDIRECT_PREVIEW_BUFFER(void* device, uint32_t index, uint8_t* buffer,
                                                           uint32_t size);

/** Never succeeds on a real device here. It takes back what ORVA_BIND_VIDEO_GPUDIRECT_PREVIEW_BUFFER() has offered.
 * @param device,index,buffer,size As there.
 * @return As there. */
ORVA_API uint32_t ORVA_UNBIND_VIDEO_GPUDIRECT_PREVIEW_BUFFER(void* device, uint32_t index, uint8_t* buffer,
                                                             uint32_t size);

/** Never succeeds on a real device here. It gives the length of a capture card's queue.
 * @param device From ORVA_CREATE().
 * @param[out] size In buffers.
 * @return #ORVA_STATUS_FAILED when the device has no such queue. */
ORVA_API uint32_t ORVA_GET_VIDEO_GPUDIRECT_PREVIEW_QUEUE_SIZE(void* device, uint32_t* size);

/** Never succeeds on a real device here. It sets the length of a capture card's queue.
 * @param device From ORVA_CREATE().
 * @param size In buffers.
 * @return #ORVA_STATUS_FAILED when the device has no such queue. */
ORVA_API uint32_t ORVA_SET_VIDEO_GPUDIRECT_PREVIEW_QUEUE_SIZE(void* device, uint32_t size);

/** @} */

/** @name Snapshots
 * A snapshot is the next frame as the video preview callback has left it, with the overlays of the first stage
 * only. It is encoded and written on a thread of its own. One that is asked for inside that callback takes the
 * callback's own frame, and never waits.
 * @{ */

/** The file of a snapshot is written. It comes on the thread that has encoded it, before a waiting call returns; one
 * that has failed is not reported.
 * @param device,user The device, and the pointer that was registered.
 * @param fileName As it was asked for. */
typedef void (*ORVA_DEVICE_SNAPSHOT_DONE_CALLBACK)(void* device, const char* fileName, void* user);

/** Gets the bytes of a snapshot's file, on the same thread after the done callback.
 * @param device,fileName,user As for #ORVA_DEVICE_SNAPSHOT_DONE_CALLBACK.
 * @param image,length The whole file, valid until the callback returns, and its bytes. */
typedef void (*ORVA_DEVICE_SNAPSHOT_STREAM_CALLBACK)(void* device, const char* fileName, uint8_t* image,
                                                     uint32_t length, void* user);

/** Reports each snapshot that is written.
 * @param device From ORVA_CREATE().
 * @param callback Null removes it.
 * @param user Handed to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_SNAPSHOT_DONE_CALLBACK(void* device, ORVA_DEVICE_SNAPSHOT_DONE_CALLBACK callback,
                                                       void* user);

/** Hands over each snapshot that is written.
 * @param device From ORVA_CREATE().
 * @param callback Null removes it.
 * @param user Handed to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_SNAPSHOT_STREAM_CALLBACK(void* device, ORVA_DEVICE_SNAPSHOT_STREAM_CALLBACK callback,
                                                         void* user);

/** Saves the next frame without loss.
 * @param device From ORVA_CREATE().
 * @param fileName With the extension .BMP, or .DCM for a DICOM image, in either case. A file of that name is
 *   replaced.
 * @param oneAFrame 1: each request takes a frame of its own, in turn, and the call doesn't wait. 0: all that are
 *   pending take the same next frame.
 * @param milliseconds How long to wait for the file; with 0 the call returns at once and the file follows.
 * @return #ORVA_STATUS_NO_FORMAT while the device doesn't run; #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD";
 *   #ORVA_STATUS_INVALID_ARGUMENT also for a name that contains neither BMP nor DCM. Only a call that waits gets
 *   #ORVA_STATUS_FAILED when the file can't be made, #ORVA_STATUS_NOT_USABLE when the device stops or loses
 *   its signal meanwhile, and #ORVA_STATUS_TIMED_OUT. Neither saves a later frame. */
ORVA_API uint32_t ORVA_SNAPSHOT_BMP(void* device, const char* fileName, uint32_t oneAFrame, uint32_t milliseconds);

/** ORVA_SNAPSHOT_BMP() for compressed images.
 * @param fileName With the extension .JPG (not .JPEG), .PNG, .TIF, .DCM or .WEBP, in either case.
 * @param quality 0..100, for JPEG and WebP; the others are lossless.
 * @param device,oneAFrame,milliseconds As there.
 * @return As there; #ORVA_STATUS_INVALID_ARGUMENT for a name that contains none of these, or a quality above 100. */
ORVA_API uint32_t ORVA_SNAPSHOT_JPG(void* device, const char* fileName, uint32_t quality, uint32_t oneAFrame,
                                    uint32_t milliseconds);

/** ORVA_SNAPSHOT_BMP() for a part of the frame, or at another size.
 * @param cropX,cropY,cropWidth,cropHeight The part; a size of 0 for all of the frame. One that doesn't lie inside
 *   the frame makes no file.
 * @param width,height The size that it is scaled to, of 16384 x 8192 pixels at most. A 0 follows from the other one;
 *   both 0: its own size.
 * @param device,fileName,oneAFrame,milliseconds As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SNAPSHOT_BMP_EX(void* device, const char* fileName, uint32_t cropX, uint32_t cropY,
                                       uint32_t cropWidth, uint32_t cropHeight, uint32_t width, uint32_t height,
                                       uint32_t oneAFrame, uint32_t milliseconds);

/** ORVA_SNAPSHOT_JPG() for a part of the frame, or at another size.
 * @param device,fileName,quality,oneAFrame,milliseconds As there.
 * @param cropX,cropY,cropWidth,cropHeight,width,height As for ORVA_SNAPSHOT_BMP_EX().
 * @return As there. */
ORVA_API uint32_t ORVA_SNAPSHOT_JPG_EX(void* device, const char* fileName, uint32_t quality, uint32_t cropX,
                                       uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t width,
                                       uint32_t height, uint32_t oneAFrame, uint32_t milliseconds);

/** @} */

/** @name Diagnostics
 * They look at the newest frame or block, on the caller's thread. While there is none they succeed and write
 * nothing, so set the variables first.
 * @{ */

/** Measures how far the frame has moved since the last call, as when a camera is knocked.
 * @param device From ORVA_CREATE().
 * @param[out] shiftX,shiftY In pixels, to the right and downwards; 0 at the first call of a run and for a frame
 *   without detail. Either may be null.
 * @param reachX,reachY How many pixels far to look; 0 for an eighth of the frame.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DIAGNOSE_VIDEO_STREAM_DIFF_SHIFT(void* device, double* shiftX, double* shiftY, int32_t reachX,
                                                        int32_t reachY);

/** Says whether the frame has stood still since the last call. It compares one byte, the luma in YUV, of every
 * fourth pixel of every fourth row, in the first four fifths of the width and height. The first call of a run
 * compares with zeros.
 * @param device From ORVA_CREATE().
 * @param[out] isStill 1 if the differences sum up to less than the threshold, else 0.
 * @param threshold A sum of differences of 0..255 each, over one point for every 25 pixels of the frame.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DIAGNOSE_VIDEO_STREAM_STATUS(void* device, uint32_t* isStill, uint32_t threshold);

/** Measures the level of the newest block, of 8 or 16 bits, as ORVA_GET_AUDIO_BUFFER_VOLUME_DB() does.
 * @param device From ORVA_CREATE().
 * @param[out] leftDecibels,rightDecibels Of the first two channels, from -90.3 to 0. Mono writes only the left one.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DIAGNOSE_AUDIO_STREAM_STATUS(void* device, double* leftDecibels, double* rightDecibels);

/** @} */

#ifdef __cplusplus
}
#endif

#endif

/** @file
 * Capture devices: inputs, formats, display, audio and image adjustments. See device.h, also for what "capture
 * card" implies.
 *
 * A call that *restarts the capture* stops it, with end marks to the preview callbacks, and has the signal detected
 * again. The format callback follows, recordings without #ORVA_CHANNEL_KEEP end, and a device that was running runs
 * again by itself. */
#ifndef ORVA_DEVICE_SETTINGS_H
#define ORVA_DEVICE_SETTINGS_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/** @name Inputs
 * Inputs are numbered alike for all devices, and each device has some of them. A camera and the desktop have video
 * input 0 only; a card with a V4L2 driver, opened as a "CAMERA", has its inputs in the order of the driver.
 * @{ */

/** The first of the two analogue television inputs. The inputs 2..6 and 8 are a card's other connectors. */
#define ORVA_VIDEO_INPUT_FIRST_ANALOGUE 0u
/** The second analogue television input. */
#define ORVA_VIDEO_INPUT_SECOND_ANALOGUE 1u
/** Goes through the inputs until one has a signal, and again when that is lost. */
#define ORVA_VIDEO_INPUT_AUTOMATIC 7u
/** The device's own audio: what comes with the video, or a camera's microphone. */
#define ORVA_AUDIO_INPUT_FIRST_OWN 0u
/** A capture card's other audio connector. */
#define ORVA_AUDIO_INPUT_SECOND_OWN 1u
/** The first sound card of ORVA_SET_DEFAULT_SOUNDCARD(), in place of the device's own audio. */
#define ORVA_AUDIO_INPUT_FIRST_SOUNDCARD 2u
/** The second sound card of that call. */
#define ORVA_AUDIO_INPUT_SECOND_SOUNDCARD 3u
/** The bit of an input in a configuration. */
#define ORVA_INPUT_BIT(input) (1u << (input))

/** Gives the video input.
 * @param device From ORVA_CREATE().
 * @param[out] input 0..8; #ORVA_VIDEO_INPUT_AUTOMATIC while that is chosen. The signal callbacks name the input
 *   that it has found.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_INPUT(void* device, uint32_t* input);

/** Chooses the video input, which restarts the capture unless it is #ORVA_VIDEO_INPUT_AUTOMATIC.
 * @param device From ORVA_CREATE().
 * @param input 0..8. For one that it lacks, the device takes the next higher one that it has, or else its first.
 * @return #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD". */
ORVA_API uint32_t ORVA_SET_VIDEO_INPUT(void* device, uint32_t input);

/** Gives the audio input.
 * @param device From ORVA_CREATE().
 * @param[out] input An `ORVA_AUDIO_INPUT_` value.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_INPUT(void* device, uint32_t* input);

/** Chooses the audio input and restarts the capture. This is how the desktop gets audio.
 * @param device From ORVA_CREATE().
 * @param input An `ORVA_AUDIO_INPUT_` value. Of its own inputs the device takes the nearest that it has.
 * @return #ORVA_STATUS_NOT_USABLE when that input can't be opened; the device is then without audio. */
ORVA_API uint32_t ORVA_SET_AUDIO_INPUT(void* device, uint32_t input);

/** Gives the video inputs that can be chosen.
 * @param device From ORVA_CREATE().
 * @param[out] inputs An #ORVA_INPUT_BIT for each: the configuration if one is set, else those that the device has.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_INPUT_CONFIG(void* device, uint32_t* inputs);

/** Narrows the video inputs from which the next choice is made, also the automatic one.
 * @param device From ORVA_CREATE().
 * @param inputs An #ORVA_INPUT_BIT for each, some of which the device must have; 0 for the device's own again.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_VIDEO_INPUT_CONFIG(void* device, uint32_t inputs);

/** Gives the audio inputs of a device.
 * @param device From ORVA_CREATE().
 * @param[out] inputs An #ORVA_INPUT_BIT for each: the configuration if one is set, else the device's own, without
 *   the sound cards.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_INPUT_CONFIG(void* device, uint32_t* inputs);

/** Sets what ORVA_GET_AUDIO_INPUT_CONFIG() gives. It has no effect on which input can be chosen.
 * @param device From ORVA_CREATE().
 * @param inputs An #ORVA_INPUT_BIT for each; 0 for the device's own again.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_AUDIO_INPUT_CONFIG(void* device, uint32_t inputs);

/** Television of 525 lines, as NTSC. */
#define ORVA_STANDARD_60_HZ 0x1u
/** Television of 625 lines, as PAL. */
#define ORVA_STANDARD_50_HZ 0x10u
/** The card finds the standard; the default where it can. */
#define ORVA_STANDARD_AUTOMATIC 0x80000000u

/** Gives the television standard.
 * @param device From ORVA_CREATE().
 * @param[out] standard An `ORVA_STANDARD_` value: the chosen one, not the one that was found.
 * @return #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD". */
ORVA_API uint32_t ORVA_GET_VIDEO_STANDARD(void* device, uint32_t* standard);

/** Chooses the television standard for the analogue inputs of a capture card. A "CAMERA" that can't find it keeps the
 * one that it was last set to, also by another program.
 * @param device From ORVA_CREATE().
 * @param standard An `ORVA_STANDARD_` value.
 * @return #ORVA_STATUS_NOT_SUPPORTED for #ORVA_STANDARD_AUTOMATIC on a card that can't find it;
 *   #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD". */
ORVA_API uint32_t ORVA_SET_VIDEO_STANDARD(void* device, uint32_t standard);

/** @} */

/** @name Formats
 * The rate of an interlaced format counts fields, and its height both fields.
 * @{ */

/** Says what video comes in now, whether or not the device runs. For a camera and the desktop that is the output
 * format, for a card with a V4L2 driver the signal unless a format was asked for.
 * @param device From ORVA_CREATE().
 * @param[out] colorSpace The one that frames are captured in. If it is the FourCC MJPG, they are delivered as
 *   #ORVA_COLOR_YV12.
 * @param[out] width,height 0 without a signal; but an analogue television input always has those of its standard.
 * @param[out] interlaced 1 if a frame holds two fields.
 * @param[out] frameRate Frames or fields a second.
 * @return #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD". */
ORVA_API uint32_t ORVA_GET_VIDEO_CURRENT_INPUT_FORMAT(void* device, uint32_t* colorSpace, uint32_t* width,
                                                      uint32_t* height, uint32_t* interlaced, double* frameRate);

/** ORVA_GET_VIDEO_CURRENT_INPUT_FORMAT() with a second rate.
 * @param device,colorSpace,width,height,interlaced,frameRate As there.
 * @param[out] effectiveFrameRate What the card delivers of a format that is too fast for it; otherwise `frameRate`.
 * @return As there. */
ORVA_API uint32_t ORVA_GET_VIDEO_CURRENT_INPUT_FORMAT_EX(void* device, uint32_t* colorSpace, uint32_t* width,
                                                         uint32_t* height, uint32_t* interlaced, double* frameRate,
                                                         double* effectiveFrameRate);

/** Says what audio comes in now with the video.
 * @param device From ORVA_CREATE().
 * @param[out] channels,bits,sampleRate 0 for a device without audio, and while the size of the video is 0.
 * @return #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD", which has no signal to ask: its format callback has the
 *   values. */
ORVA_API uint32_t ORVA_GET_AUDIO_CURRENT_INPUT_FORMAT(void* device, uint32_t* channels, uint32_t* bits,
                                                      uint32_t* sampleRate);

/** Gives the video format that is asked for.
 * @param device From ORVA_CREATE().
 * @param[out] colorSpace,width,height,interlaced,frameRate As for ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT(). A camera
 *   and the desktop begin with their own format, capture cards with zeros.
 * @return #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD". */
ORVA_API uint32_t ORVA_GET_VIDEO_DEFAULT_OUTPUT_FORMAT(void* device, uint32_t* colorSpace, uint32_t* width,
                                                       uint32_t* height, uint32_t* interlaced, double* frameRate);

/** Asks for the format of the frames and restarts the capture; 0 leaves a value to the device. A camera and the
 * desktop convert to any size and rate, and keep their shape between black edges. Left alone, the desktop gives its
 * whole screen in YV12 at 30 frames a second, and a camera its largest fluent mode up to 1920 x 1080. Only some capture
 * cards can scale.
 * @param device From ORVA_CREATE().
 * @param colorSpace A camera and the desktop take YV12, I420, NV12, YUY2, #ORVA_COLOR_BGR24 and #ORVA_COLOR_BGRA32,
 *   and give YV12 for any other. A card likewise falls back to its usual one. No device delivers RGB with red
 *   first.
 * @param width,height Up to 16384. They count only if neither is 0. A camera and the desktop refuse an odd size where
 *   the color space needs an even one; a card then keeps its own.
 * @param interlaced 1 asks a capture card for two fields in a frame.
 * @param frameRate From 0.5 to 1000, or 0.
 * @return #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD"; #ORVA_STATUS_INVALID_ARGUMENT for a format that cannot be.
 */
ORVA_API uint32_t ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT(void* device, uint32_t colorSpace, uint32_t width,
                                                       uint32_t height, uint32_t interlaced, double frameRate);

/** Gives the audio format that is asked for.
 * @param device From ORVA_CREATE().
 * @param[out] channels,bits,sampleRate As for ORVA_SET_AUDIO_DEFAULT_OUTPUT_FORMAT().
 * @return #ORVA_STATUS_NOT_USABLE for a device without audio. */
ORVA_API uint32_t ORVA_GET_AUDIO_DEFAULT_OUTPUT_FORMAT(void* device, uint32_t* channels, uint32_t* bits,
                                                       uint32_t* sampleRate);

/** Asks for the format of the audio and restarts the capture; 0 leaves a value to the device. A sound card takes all
 * three, a camera's microphone only the rate, a capture card what its model allows. The format callback says what
 * has become of it.
 * @param device From ORVA_CREATE().
 * @param channels Up to 64, but more than 8 give 8; a sound card has 2 for 0. Six of a sound card are front left,
 *   front right, center, bass, rear left and rear right, as in files, whatever its own order is.
 * @param bits 8, 16, 24 or 32; 16 for 0.
 * @param sampleRate 1000..768000; a sound card has 48000 for 0.
 * @return #ORVA_STATUS_NOT_USABLE for a device without audio. */
ORVA_API uint32_t ORVA_SET_AUDIO_DEFAULT_OUTPUT_FORMAT(void* device, uint32_t channels, uint32_t bits,
                                                       uint32_t sampleRate);

/** Counts the video formats that a device offers; for a camera, its own modes.
 * @param device From ORVA_CREATE().
 * @param[out] count The indexes of ORVA_GET_VIDEO_SUPPORT_OUTPUT_FORMAT() lie below it.
 * @return #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD". */
ORVA_API uint32_t ORVA_GET_VIDEO_COUNT_OF_SUPPORT_OUTPUT_FORMATS(void* device, uint32_t* count);

/** The same as ORVA_GET_VIDEO_COUNT_OF_SUPPORT_OUTPUT_FORMATS().
 * @param device,count As there.
 * @return As there. */
ORVA_API uint32_t ORVA_GET_CAMERA_COUNT_OF_SUPPORT_OUTPUT_FORMATS(void* device, uint32_t* count);

/** Gives one of the video formats that a device offers.
 * @param device From ORVA_CREATE().
 * @param index From 0.
 * @param[out] colorSpace,width,height,frameRate The format. A camera's color space may be the FourCC MJPG, whose
 *   frames are delivered decoded.
 * @param[out] interlaced Always 0; may be null.
 * @return #ORVA_STATUS_FAILED after the last; #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD". */
ORVA_API uint32_t ORVA_GET_VIDEO_SUPPORT_OUTPUT_FORMAT(void* device, uint32_t index, uint32_t* colorSpace,
                                                       uint32_t* width, uint32_t* height, double* frameRate,
                                                       uint32_t* interlaced);

/** Counts the audio formats that a device offers. The list is the same for all devices.
 * @param device From ORVA_CREATE().
 * @param[out] count The indexes of ORVA_GET_AUDIO_SUPPORT_OUTPUT_FORMAT() lie below it.
 * @return #ORVA_STATUS_NOT_USABLE for a device without audio. */
ORVA_API uint32_t ORVA_GET_AUDIO_COUNT_OF_SUPPORT_OUTPUT_FORMATS(void* device, uint32_t* count);

/** Gives one of the audio formats that a device offers.
 * @param device From ORVA_CREATE().
 * @param index From 0.
 * @param[out] channels,bits,sampleRate The format.
 * @return #ORVA_STATUS_FAILED after the last; #ORVA_STATUS_NOT_USABLE for a device without audio. */
ORVA_API uint32_t ORVA_GET_AUDIO_SUPPORT_OUTPUT_FORMAT(void* device, uint32_t index, uint32_t* channels, uint32_t* bits,
                                                       uint32_t* sampleRate);

/** @} */

/** @name What capture cards do to their frames
 * For other devices these calls succeed and change no frame, except that an interlaced signal is deinterlaced, and that
 * ORVA_SET_VIDEO_HDR() replaces the color space that was asked for.
 * @{ */

/** Gives the number of ancillary lines.
 * @param device From ORVA_CREATE().
 * @param[out] lines As they were set.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_VERTICAL_ANCILLARY_DATA_GRABBED_LINES(void* device, uint32_t* lines);

/** Has lines above the frame captured for the ancillary-data callback, and restarts the capture. Only some cards
 * can, and only in YUY2.
 * @param device From ORVA_CREATE().
 * @param lines 0..1024; 0, the default, for none.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_VIDEO_VERTICAL_ANCILLARY_DATA_GRABBED_LINES(void* device, uint32_t lines);

/** Says whether interlaced frames are deinterlaced.
 * @param device From ORVA_CREATE().
 * @param[out] on 1 or 0; always 0 for a sound card and the desktop.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_DEINTERLACE(void* device, uint32_t* on);

/** Switches the deinterlacing of interlaced signals, for all who get the frames. On some cards it restarts the
 * capture.
 * @param device From ORVA_CREATE().
 * @param on 1 or 0. The default depends on the card.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_VIDEO_DEINTERLACE(void* device, uint32_t on);

/** Gives the method of deinterlacing.
 * @param device From ORVA_CREATE().
 * @param[out] method An `ORVA_DEINTERLACE_` value.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_DEINTERLACE_TYPE(void* device, uint32_t* method);

/** Chooses the method of deinterlacing. A card that does the work itself takes the nearest that it has.
 * @param device From ORVA_CREATE().
 * @param method An `ORVA_DEINTERLACE_` value, by default #ORVA_DEINTERLACE_BLEND. It is not checked.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_VIDEO_DEINTERLACE_TYPE(void* device, uint32_t method);

/** Says whether high dynamic range is asked for.
 * @param device From ORVA_CREATE().
 * @param[out] hdr As it was set.
 * @param[out] isDisplayOn,isDisplayAble Always 0: no X11 display has an HDR mode.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_HDR(void* device, uint32_t* hdr, uint32_t* isDisplayOn, uint32_t* isDisplayAble);

/** Switches the capture of high dynamic range; the display can never be switched here. A change restarts the capture
 * and replaces the color space that was asked for.
 * @param device From ORVA_CREATE().
 * @param hdr 1: capture with ten bits, in #ORVA_COLOR_P010 where the card has it and without tone mapping;
 *   recordings carry the signal's color metadata. 0: the device's usual color space.
 * @param display No effect. It asks to switch the display of the preview window too.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_VIDEO_HDR(void* device, uint32_t hdr, uint32_t display);

/** Values of `scale`, for the frames of a capture card and for record channels. */
enum {
  ORVA_SIZE_FULL = 0,       /**< the size of the source */
  ORVA_SIZE_TWO_THIRDS = 1, /**< of its width and height */
  ORVA_SIZE_HALF = 2,       /**< of its width and height */
  ORVA_SIZE_QUARTER = 3     /**< of its width and height */
};

/** Gives the values of ORVA_SET_VIDEO_PREVIEW_PROPERTY_EX(). **It fills only variables that are not 0 on entry.**
 * @param device From ORVA_CREATE().
 * @param[in,out] scale,frameSkip,maxFrameRate As there; the last two may be null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_PREVIEW_PROPERTY_EX(void* device, uint32_t* scale, uint32_t* frameSkip,
                                                     uint32_t* maxFrameRate);

/** Asks for smaller or fewer raw frames from cards that can do that; the others ignore it. A running device goes on
 * with its recordings, and no callback tells of the change. #ORVA_KEEP keeps a value.
 * @param device From ORVA_CREATE().
 * @param scale An `ORVA_SIZE_` value. These cards take two thirds for a half, and not all can do a quarter.
 * @param frameSkip n: one frame in n + 1.
 * @param maxFrameRate Frames a second at most, if `frameSkip` is 0; 0 for no limit.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_VIDEO_PREVIEW_PROPERTY_EX(void* device, uint32_t scale, uint32_t frameSkip,
                                                     uint32_t maxFrameRate);

/** @} */

/** @name Display
 * These change only what the window shows, not what callbacks, snapshots and recordings get.
 * @{ */

/** Gives the part of the frame that is shown.
 * @param device A device or a clone view; each has its own.
 * @param[out] x,y,width,height As they were set; zeros for the whole frame.
 * @return #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD". */
ORVA_API uint32_t ORVA_GET_VIDEO_REGION_DISPLAY(void* device, uint32_t* x, uint32_t* y, uint32_t* width,
                                                uint32_t* height);

/** Shows only a part of the frame, scaled to the window.
 * @param device A device or a clone view; each has its own.
 * @param x,y,width,height In pixels of the frame; zeros for all of it.
 * @return #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD". */
ORVA_API uint32_t ORVA_SET_VIDEO_REGION_DISPLAY(void* device, uint32_t x, uint32_t y, uint32_t width, uint32_t height);

/** Says whether the window shows the frame mirrored.
 * @param device A device or a clone view; each has its own.
 * @param[out] horizontal,vertical 1 or 0, as for ORVA_SET_VIDEO_MIRROR().
 * @return #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD". */
ORVA_API uint32_t ORVA_GET_VIDEO_MIRROR(void* device, uint32_t* horizontal, uint32_t* vertical);

/** Mirrors the frame in the window.
 * @param device A device or a clone view; each has its own.
 * @param horizontal 1 exchanges left and right.
 * @param vertical 1 exchanges top and bottom.
 * @return #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD". */
ORVA_API uint32_t ORVA_SET_VIDEO_MIRROR(void* device, uint32_t horizontal, uint32_t vertical);

/** Gives the shape of the frame in the window.
 * @param device A device or a clone view; each has its own.
 * @param[out] ratio As it was set; at first the `displayMode` of the create.
 * @return #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD". */
ORVA_API uint32_t ORVA_GET_VIDEO_ASPECT_RATIO(void* device, uint32_t* ratio);

/** Sets the shape of the frame in the window.
 * @param device A device or a clone view; each has its own.
 * @param ratio #ORVA_ASPECT_DEFAULT, #ORVA_ASPECT_FRAME or an #ORVA_ASPECT_RATIO.
 * @return #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD". */
ORVA_API uint32_t ORVA_SET_VIDEO_ASPECT_RATIO(void* device, uint32_t ratio);

/** @} */

/** @name Audio
 * Sound renderer and volume concern only what is played, not what is recorded.
 * @{ */

/** Gives the output on which the captured audio is played.
 * @param device A device or a clone view; each has its own.
 * @param[out] number As it was set.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_SOUND_RENDERER(void* device, uint32_t* number);

/** Chooses the output on which the captured audio is played.
 * @param device A device or a clone view; each has its own.
 * @param number #ORVA_SOUND_RENDERER_DEFAULT, or from 1 in the order of ORVA_SOUNDRENDERER_ENUMERATION(). It is not
 *   checked.
 * @return #ORVA_STATUS_NOT_USABLE for a device without audio. */
ORVA_API uint32_t ORVA_SET_AUDIO_SOUND_RENDERER(void* device, uint32_t number);

/** Gives the volume at which the captured audio is played.
 * @param device A device or a clone view; each has its own.
 * @param[out] volume 0..100, or #ORVA_VOLUME_OFF.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_VOLUME(void* device, int32_t* volume);

/** Sets the volume at which the captured audio is played.
 * @param device A device or a clone view; each has its own.
 * @param volume 0..#ORVA_VOLUME_FULL, by default 50; or #ORVA_VOLUME_OFF.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_AUDIO_VOLUME(void* device, int32_t volume);

/** Says whether noise is removed.
 * @param device From ORVA_CREATE().
 * @param[out] on As it was set.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_NOISE_REMOVAL(void* device, uint32_t* on);

/** Switches the removal of steady noise, such as hiss or a fan, from speech, for all who get the audio. What comes and
 * goes, such as key clicks and passing cars, stays. It works on one or two channels of 8 or 16 bits, and leaves other
 * formats as they are.
 * @param device From ORVA_CREATE().
 * @param on 1, or 0, the default.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_AUDIO_NOISE_REMOVAL(void* device, uint32_t on);

/** @} */

/** @name Image adjustments
 * Each goes from 0 to 255, with #ORVA_ADJUSTMENT_NEUTRAL in the middle. The device's value changes the frames
 * themselves; a camera's own range is mapped to this one, and the desktop has none. The `_EX` forms have a second
 * value, which changes only what the device's window shows and works for every device with video.
 * @{ */

/** Gives the brightness of the device.
 * @param device From ORVA_CREATE().
 * @param[out] value 0..255.
 * @return #ORVA_STATUS_FAILED when the device lacks that control; #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD". */
ORVA_API uint32_t ORVA_GET_VIDEO_BRIGHTNESS(void* device, uint32_t* value);

/** Sets the brightness of the device.
 * @param device From ORVA_CREATE().
 * @param value 0..255.
 * @return #ORVA_STATUS_FAILED when the device lacks that control; #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD". */
ORVA_API uint32_t ORVA_SET_VIDEO_BRIGHTNESS(void* device, uint32_t value);

/** Gives the brightness of the device and of its display.
 * @param device From ORVA_CREATE().
 * @param[out] value,displayValue 0..255. One of the two may be null.
 * @return As for ORVA_GET_VIDEO_BRIGHTNESS(). When one value fails, the other is written all the same. */
ORVA_API uint32_t ORVA_GET_VIDEO_BRIGHTNESS_EX(void* device, uint32_t* value, uint32_t* displayValue);

/** Sets the brightness of the device and of its display.
 * @param device From ORVA_CREATE().
 * @param value,displayValue 0..255. One of the two may be #ORVA_KEEP.
 * @return As for ORVA_SET_VIDEO_BRIGHTNESS(). When one value fails, the other is set all the same. */
ORVA_API uint32_t ORVA_SET_VIDEO_BRIGHTNESS_EX(void* device, uint32_t value, uint32_t displayValue);

/** Gives the contrast of the device.
 * @param device,value As for ORVA_GET_VIDEO_BRIGHTNESS().
 * @return As there. */
ORVA_API uint32_t ORVA_GET_VIDEO_CONTRAST(void* device, uint32_t* value);

/** Sets the contrast of the device.
 * @param device,value As for ORVA_SET_VIDEO_BRIGHTNESS().
 * @return As there. */
ORVA_API uint32_t ORVA_SET_VIDEO_CONTRAST(void* device, uint32_t value);

/** Gives the contrast of the device and of its display.
 * @param device,value,displayValue As for ORVA_GET_VIDEO_BRIGHTNESS_EX().
 * @return As there. */
ORVA_API uint32_t ORVA_GET_VIDEO_CONTRAST_EX(void* device, uint32_t* value, uint32_t* displayValue);

/** Sets the contrast of the device and of its display.
 * @param device,value,displayValue As for ORVA_SET_VIDEO_BRIGHTNESS_EX().
 * @return As there. */
ORVA_API uint32_t ORVA_SET_VIDEO_CONTRAST_EX(void* device, uint32_t value, uint32_t displayValue);

/** Gives the hue of the device.
 * @param device,value As for ORVA_GET_VIDEO_BRIGHTNESS().
 * @return As there. */
ORVA_API uint32_t ORVA_GET_VIDEO_HUE(void* device, uint32_t* value);

/** Sets the hue of the device.
 * @param device,value As for ORVA_SET_VIDEO_BRIGHTNESS().
 * @return As there. */
ORVA_API uint32_t ORVA_SET_VIDEO_HUE(void* device, uint32_t value);

/** Gives the hue of the device and of its display.
 * @param device,value,displayValue As for ORVA_GET_VIDEO_BRIGHTNESS_EX().
 * @return As there. */
ORVA_API uint32_t ORVA_GET_VIDEO_HUE_EX(void* device, uint32_t* value, uint32_t* displayValue);

/** Sets the hue of the device and of its display.
 * @param device,value,displayValue As for ORVA_SET_VIDEO_BRIGHTNESS_EX().
 * @return As there. */
ORVA_API uint32_t ORVA_SET_VIDEO_HUE_EX(void* device, uint32_t value, uint32_t displayValue);

/** Gives the saturation of the device.
 * @param device,value As for ORVA_GET_VIDEO_BRIGHTNESS().
 * @return As there. */
ORVA_API uint32_t ORVA_GET_VIDEO_SATURATION(void* device, uint32_t* value);

/** Sets the saturation of the device.
 * @param device,value As for ORVA_SET_VIDEO_BRIGHTNESS().
 * @return As there. */
ORVA_API uint32_t ORVA_SET_VIDEO_SATURATION(void* device, uint32_t value);

/** Gives the saturation of the device and of its display.
 * @param device,value,displayValue As for ORVA_GET_VIDEO_BRIGHTNESS_EX().
 * @return As there. */
ORVA_API uint32_t ORVA_GET_VIDEO_SATURATION_EX(void* device, uint32_t* value, uint32_t* displayValue);

/** Sets the saturation of the device and of its display.
 * @param device,value,displayValue As for ORVA_SET_VIDEO_BRIGHTNESS_EX().
 * @return As there. */
ORVA_API uint32_t ORVA_SET_VIDEO_SATURATION_EX(void* device, uint32_t value, uint32_t displayValue);

/** Gives the sharpness of the device.
 * @param device,value As for ORVA_GET_VIDEO_BRIGHTNESS().
 * @return As there. */
ORVA_API uint32_t ORVA_GET_VIDEO_SHARPNESS(void* device, uint32_t* value);

/** Sets the sharpness of the device.
 * @param device,value As for ORVA_SET_VIDEO_BRIGHTNESS().
 * @return As there. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARPNESS(void* device, uint32_t value);

/** Gives the sharpness of the device and of its display.
 * @param device,value,displayValue As for ORVA_GET_VIDEO_BRIGHTNESS_EX().
 * @return As there. */
ORVA_API uint32_t ORVA_GET_VIDEO_SHARPNESS_EX(void* device, uint32_t* value, uint32_t* displayValue);

/** Sets the sharpness of the device and of its display.
 * @param device,value,displayValue As for ORVA_SET_VIDEO_BRIGHTNESS_EX().
 * @return As there. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARPNESS_EX(void* device, uint32_t value, uint32_t displayValue);

/** @} */

#ifdef __cplusplus
}
#endif

#endif

/** @file
 * The properties of a recorder (recording.h): its formats, its encoders and its preview. Formats and encoder
 * settings count from the next start, which is also where most of them are checked. The page @ref encoder_settings
 * has the tables of codecs, ranges and defaults. */
#ifndef ORVA_RECORDING_PROPERTIES_H
#define ORVA_RECORDING_PROPERTIES_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/** @name Video
 * @{ */

/** Sets the video format, the main settings of the encoder and the preview window. #ORVA_KEEP leaves `encoderFormat`,
 * and any value from `mode` to `aspectY`, as it is. Of the settings that only the _EX form has, `gpu` becomes 0,
 * `multiThread` as for #ORVA_KEEP, and the others stay.
 * @param record 0..63.
 * @param encoderType An ORVA_ENCODER_ value other than #ORVA_ENCODER_DEVICE. ORVA_QUERY_ENCODER_TYPE_CAP() tells
 *   what the machine has; the encoders of graphics cards have never run on real hardware.
 * @param encoderFormat An ORVA_VIDEO_ value, at first H.264; for compressed input, the codec that is fed.
 *   #ORVA_VIDEO_H264_VC and #ORVA_VIDEO_H264_3D need #ORVA_ENCODER_INTEL.
 * @param colorSpace An ORVA_COLOR_ value, which fed frames are converted to; it is cheapest to feed this one. H.265
 *   and AV1 are encoded with 10 bits from P010, P210 and Y416.
 * @param width,height Of the recording, in pixels, up to 32768; even where the color space shares chroma between
 *   pixels. The codecs drop an odd last row or column.
 * @param frameRate Frames a second, 0 for 30; a start with #ORVA_RECORD_VIDEO_TIMER needs 0.001..1000. Fed frames keep
 *   their own times unless a flag of the start says otherwise.
 * @param mode An ORVA_RATE_ value; at first #ORVA_RATE_CONSTANT.
 * @param quality From 0 to #ORVA_QUALITY_BEST, for the modes that go by quality; at first 8000.
 * @param bitRate Bits a second, limited to 10,000..400,000,000; at first 12,582,912. With 0 the quality decides.
 * @param gop Frames from key frame to key frame, limited to 255; 0: two seconds. At first 30.
 * @param aspectX,aspectY The shape of the whole frame for players, such as 16 and 9; 0: square pixels.
 * @param window The X11 window of the preview, for a start with #ORVA_RECORD_DISPLAY; 0: none, and no audio is
 *   played.
 * @param stretch 0 keeps the aspect ratio in the window; else the video fills it.
 * @param displayMode The shape in the window: #ORVA_ASPECT_DEFAULT, which leaves it to `stretch`, #ORVA_ASPECT_FRAME
 *   or an ORVA_ASPECT_RATIO().
 * @return #ORVA_STATUS_FAILED while the recorder runs; #ORVA_STATUS_INVALID_ARGUMENT for a type, format or mode above
 *   the highest, or a format that needs another type. Neither changes anything. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(uint32_t record, uint32_t encoderType, uint32_t encoderFormat,
                                                       uint32_t colorSpace, uint32_t width, uint32_t height,
                                                       double frameRate, uint32_t mode, uint32_t quality,
                                                       uint32_t bitRate, uint32_t gop, uint32_t aspectX,
                                                       uint32_t aspectY, uintptr_t window, uint32_t stretch,
                                                       uint32_t displayMode);

/** Reads what ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY() sets.
 * @param record 0..63.
 * @param[out] encoderType,encoderFormat,colorSpace,width,height,frameRate,mode,quality,bitRate,gop As there; none
 *   may be null.
 * @param[out] aspectX,aspectY As there; none may be null.
 * @param[out] window,stretch,displayMode As there; each may be null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_SHARE_RECORD_PROPERTY(uint32_t record, uint32_t* encoderType, uint32_t* encoderFormat,
                                                       uint32_t* colorSpace, uint32_t* width, uint32_t* height,
                                                       double* frameRate, uint32_t* mode, uint32_t* quality,
                                                       uint32_t* bitRate, uint32_t* gop, uint32_t* aspectX,
                                                       uint32_t* aspectY, uintptr_t* window, uint32_t* stretch,
                                                       uint32_t* displayMode);

/** ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY() with all settings of the encoder.
 * @param record,encoderType,encoderFormat,colorSpace,width,height,frameRate,mode,quality,bitRate As there.
 * @param gop,aspectX,aspectY,window,stretch,displayMode As there.
 * @param gpu Which of the vendor's graphics cards, from 0.
 * @param profile,level,entropy For H.264: an ORVA_PROFILE_ value, an ORVA_LEVEL(), an ORVA_ENTROPY_ value. The first
 *   two are raised to what the other settings need.
 * @param complexity From #ORVA_COMPLEXITY_FASTEST to #ORVA_COMPLEXITY_BEST. The preset #ORVA_COMPLEXITY_BROADCAST is
 *   not applied for a recorder: it counts as the best.
 * @param bFrames,interleave,slices,layers,sceneCut,multiThread,qp1,qp2,vbv1,vbv2,cbr See @ref encoder_settings.
 * @param rateControl1,rateControl2 No effect; kept and read back.
 * @return As there; #ORVA_STATUS_INVALID_ARGUMENT also for a profile above 4 or a level above 62. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY_EX(
    uint32_t record, uint32_t gpu, uint32_t encoderType, uint32_t encoderFormat, uint32_t colorSpace, uint32_t width,
    uint32_t height, double frameRate, uint32_t profile, uint32_t level, uint32_t entropy, uint32_t complexity,
    uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop, uint32_t bFrames, uint32_t interleave,
    uint32_t slices, uint32_t layers, uint32_t sceneCut, uint32_t multiThread, uint32_t rateControl1,
    uint32_t rateControl2, uint32_t qp1, uint32_t qp2, uint32_t vbv1, uint32_t vbv2, uint32_t cbr, uint32_t aspectX,
    uint32_t aspectY, uintptr_t window, uint32_t stretch, uint32_t displayMode);

/** Reads what ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY_EX() sets.
 * @param record 0..63.
 * @param[out] gpu,encoderType,encoderFormat,colorSpace,width,height,frameRate,profile,level,entropy Not null.
 * @param[out] complexity,mode,quality,bitRate,gop,bFrames,interleave,slices,layers,sceneCut Not null.
 * @param[out] multiThread,rateControl1,rateControl2,qp1,qp2,vbv1,vbv2,cbr,aspectX,aspectY Not null.
 * @param[out] window,stretch,displayMode Each may be null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_SHARE_RECORD_PROPERTY_EX(
    uint32_t record, uint32_t* gpu, uint32_t* encoderType, uint32_t* encoderFormat, uint32_t* colorSpace,
    uint32_t* width, uint32_t* height, double* frameRate, uint32_t* profile, uint32_t* level, uint32_t* entropy,
    uint32_t* complexity, uint32_t* mode, uint32_t* quality, uint32_t* bitRate, uint32_t* gop, uint32_t* bFrames,
    uint32_t* interleave, uint32_t* slices, uint32_t* layers, uint32_t* sceneCut, uint32_t* multiThread,
    uint32_t* rateControl1, uint32_t* rateControl2, uint32_t* qp1, uint32_t* qp2, uint32_t* vbv1, uint32_t* vbv2,
    uint32_t* cbr, uint32_t* aspectX, uint32_t* aspectY, uintptr_t* window, uint32_t* stretch, uint32_t* displayMode);

/** Changes the running encoder. The values also stay for later recordings.
 * @param record 0..63.
 * @param mode,quality,bitRate,gop As for ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(); #ORVA_KEEP leaves one as it is.
 * @return #ORVA_STATUS_FAILED while the recorder is stopped; #ORVA_STATUS_INVALID_ARGUMENT for an unknown mode. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_DYNAMIC_PROPERTY_EX(uint32_t record, uint32_t mode, uint32_t quality,
                                                                  uint32_t bitRate, uint32_t gop);

/** Reads the four settings that can change while recording; it also works while stopped.
 * @param record 0..63.
 * @param[out] mode,quality,bitRate,gop As for ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(); none may be null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_SHARE_RECORD_DYNAMIC_PROPERTY_EX(uint32_t record, uint32_t* mode, uint32_t* quality,
                                                                  uint32_t* bitRate, uint32_t* gop);

/** Gives the next recording the HDR color metadata that a capture device reports now. A stop clears it. Switching the
 * display to HDR can never succeed here.
 * @param record 0..63.
 * @param hdr Not 0: carry the metadata. 0: don't.
 * @param displayHdr Asks for HDR on the display of the preview window. No effect: X11 has no such mode.
 * @param device From ORVA_CREATE(); needed also with `hdr` 0.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_HDR(uint32_t record, uint32_t hdr, uint32_t displayHdr, void* device);

/** Reads the HDR state. No result may be null.
 * @param record 0..63.
 * @param[out] hdr As it was set; 0 after a stop.
 * @param[out] displayHdrIsOn,displayHdrIsSupported Always 0 here.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_SHARE_RECORD_HDR(uint32_t record, uint32_t* hdr, uint32_t* displayHdrIsOn,
                                                  uint32_t* displayHdrIsSupported);

/** @} */

/** @name Picture in the preview window
 * These change only the window, not the file or the callbacks, and hold until the stop. While the window is not open
 * nothing is set or written, and a value out of range is ignored; the status is 0 all the same.
 * @{ */

/** Sets the brightness of the preview window.
 * @param record 0..63.
 * @param value 0..255; #ORVA_ADJUSTMENT_NEUTRAL, the default, changes nothing.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_BRIGHTNESS(uint32_t record, uint32_t value);

/** Reads the brightness of the preview window.
 * @param record 0..63.
 * @param[out] value 0..255.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_SHARE_RECORD_BRIGHTNESS(uint32_t record, uint32_t* value);

/** Sets the contrast of the preview window.
 * @param record 0..63.
 * @param value 0..255; #ORVA_ADJUSTMENT_NEUTRAL, the default, changes nothing.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_CONTRAST(uint32_t record, uint32_t value);

/** Reads the contrast of the preview window.
 * @param record 0..63.
 * @param[out] value 0..255.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_SHARE_RECORD_CONTRAST(uint32_t record, uint32_t* value);

/** Sets the hue of the preview window.
 * @param record 0..63.
 * @param value 0..255; #ORVA_ADJUSTMENT_NEUTRAL, the default, changes nothing.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_HUE(uint32_t record, uint32_t value);

/** Reads the hue of the preview window.
 * @param record 0..63.
 * @param[out] value 0..255.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_SHARE_RECORD_HUE(uint32_t record, uint32_t* value);

/** Sets the saturation of the preview window.
 * @param record 0..63.
 * @param value 0..255; #ORVA_ADJUSTMENT_NEUTRAL, the default, changes nothing.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_VIDEO_SHARE_RECORD_SATURATION(uint32_t record, uint32_t value);

/** Reads the saturation of the preview window.
 * @param record 0..63.
 * @param[out] value 0..255.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_SHARE_RECORD_SATURATION(uint32_t record, uint32_t* value);

/** @} */

/** @name Audio
 * @{ */

/** Sets one audio track for the next start, also while a recording runs. The bit rate stays as it is. A recorder
 * whose channels, bits or sample rate are 0, as at first, records no audio.
 * @param record 0..63.
 * @param encoderType No effect: audio is always encoded in software.
 * @param encoderFormat An ORVA_AUDIO_ value, or #ORVA_KEEP; at first PCM. For compressed input, the codec that is
 *   fed. A container that can't hold it may get its usual one: see the top of recording.h.
 * @param channels 1..64 for PCM; for the codecs see @ref encoder_settings.
 * @param bits Of a fed sample: 8 (unsigned), 16, 24 or 32 (signed, little-endian).
 * @param sampleRate Samples a second, up to 768000; one that the codec has.
 * @return #ORVA_STATUS_INVALID_ARGUMENT for a format above #ORVA_AUDIO_G726. */
ORVA_API uint32_t ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY(uint32_t record, uint32_t encoderType, uint32_t encoderFormat,
                                                       uint32_t channels, uint32_t bits, uint32_t sampleRate);

/** Reads what ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY() sets. No result may be null.
 * @param record 0..63.
 * @param[out] encoderType Always #ORVA_ENCODER_SOFTWARE.
 * @param[out] encoderFormat As it was set, whatever the container makes of it.
 * @param[out] channels,bits,sampleRate As there.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_SHARE_RECORD_PROPERTY(uint32_t record, uint32_t* encoderType, uint32_t* encoderFormat,
                                                       uint32_t* channels, uint32_t* bits, uint32_t* sampleRate);

/** ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY() with a bit rate.
 * @param record,encoderType,encoderFormat,channels,bits,sampleRate As there.
 * @param bitRate Bits a second for all channels together, or #ORVA_KEEP; 0, as at first, is the codec's own choice.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY_EX(uint32_t record, uint32_t encoderType, uint32_t encoderFormat,
                                                          uint32_t channels, uint32_t bits, uint32_t sampleRate,
                                                          uint32_t bitRate);

/** ORVA_GET_AUDIO_SHARE_RECORD_PROPERTY() with the bit rate.
 * @param record 0..63.
 * @param[out] encoderType,encoderFormat,channels,bits,sampleRate As there.
 * @param[out] bitRate Bits a second, as it was set.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_SHARE_RECORD_PROPERTY_EX(uint32_t record, uint32_t* encoderType,
                                                          uint32_t* encoderFormat, uint32_t* channels, uint32_t* bits,
                                                          uint32_t* sampleRate, uint32_t* bitRate);

/** ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY_EX() for several tracks of one format.
 * @param record,encoderType,encoderFormat,channels,bits,sampleRate,bitRate As there.
 * @param tracks 1..16. 0 gives one track, and leaves `encoderFormat` and `bitRate` as they are.
 * @return As there; #ORVA_STATUS_INVALID_ARGUMENT also for more than 16 tracks. */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_PROPERTY_EX(uint32_t record, uint32_t tracks, uint32_t encoderType,
                                                             uint32_t encoderFormat, uint32_t channels, uint32_t bits,
                                                             uint32_t sampleRate, uint32_t bitRate);

/** ORVA_GET_AUDIO_SHARE_RECORD_PROPERTY_EX() with the number of tracks.
 * @param record 0..63.
 * @param[out] tracks As it was set; at first 0.
 * @param[out] encoderType,encoderFormat,channels,bits,sampleRate,bitRate As there.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_MX_SHARE_RECORD_PROPERTY_EX(uint32_t record, uint32_t* tracks, uint32_t* encoderType,
                                                             uint32_t* encoderFormat, uint32_t* channels,
                                                             uint32_t* bits, uint32_t* sampleRate, uint32_t* bitRate);

/** Chooses the audio output of the preview, from the next start on.
 * @param record 0..63.
 * @param renderer Its index in ORVA_SOUNDRENDERER_ENUMERATION() plus one, or #ORVA_SOUND_RENDERER_DEFAULT, as at
 *   first.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_AUDIO_SHARE_RECORD_SOUND_RENDERER(uint32_t record, uint32_t renderer);

/** Reads the audio output of the preview.
 * @param record 0..63.
 * @param[out] renderer As it was set.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_SHARE_RECORD_SOUND_RENDERER(uint32_t record, uint32_t* renderer);

/** Sets the volume of the preview, at once. The file and the callbacks don't change.
 * @param record 0..63.
 * @param volume 0..100, at first 50, or #ORVA_VOLUME_OFF. Any other value counts as 100.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_AUDIO_SHARE_RECORD_VOLUME(uint32_t record, int32_t volume);

/** Reads the volume of the preview.
 * @param record 0..63.
 * @param[out] volume 0..100, or #ORVA_VOLUME_OFF.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_SHARE_RECORD_VOLUME(uint32_t record, int32_t* volume);

/** Switches noise removal for the raw audio of all tracks, at once; it is heard in the file and the preview. It takes
 * what ORVA_SET_AUDIO_NOISE_REMOVAL() does.
 * @param record 0..63.
 * @param isOn 0, as at first, for off; else on.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_AUDIO_SHARE_RECORD_NOISE_REMOVAL(uint32_t record, uint32_t isOn);

/** Reads whether noise is removed.
 * @param record 0..63.
 * @param[out] isOn As it was set.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_SHARE_RECORD_NOISE_REMOVAL(uint32_t record, uint32_t* isOn);

/** @} */

#ifdef __cplusplus
}
#endif

#endif

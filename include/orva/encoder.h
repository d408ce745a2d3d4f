/** @file
 * Codecs and the settings of encoders, for devices, recorders, sessions and the transcoder. See @ref
 * encoder_settings. */
#ifndef ORVA_ENCODER_H
#define ORVA_ENCODER_H

#include "common.h"

/** @page encoder_settings Encoder settings
 * Every area that encodes takes the same settings, under the names used here. The `_EX` setters take all of them.
 * The plain setters take the common ones and leave the rest as they are, except that of a session, which puts the
 * rest back to the defaults. They count from the next start; only the `_DYNAMIC_` setters change an encoder that
 * runs.
 *
 * A setter checks each value by itself. One that is too high is refused with #ORVA_STATUS_INVALID_ARGUMENT where
 * the tables say "refused", and otherwise counts as the highest; but `interleave` counts only as 1. Whether an
 * encoder exists for the whole shows only at the start, which then returns #ORVA_STATUS_NO_ENCODER.
 *
 * #ORVA_KEEP leaves a value as it is, except for `gpu` and `encoderType`, which are always set, and `multiThread`.
 *
 * @section encoder_settings_choice Where to begin
 * - A file: #ORVA_RATE_QUALITY with a quality of 7000 to 8000.
 * - A live stream: #ORVA_RATE_CONSTANT with the bit rate that the link has, a `gop` of one or two seconds and no
 *   B-frames. Each frame then leaves the encoder as soon as it is encoded.
 * - A half to a quarter of the size at the same quality: #ORVA_PROFILE_HIGH, #ORVA_ENTROPY_CABAC, a `gop` of 250, three
 *   B-frames, and as high a `complexity` as the machine keeps up with. The defaults are the fastest.
 *
 * @section encoder_settings_codec Encoder and codec
 * | Argument | Meaning | Range | Default |
 * |---|---|---|---|
 * | `gpu` | which of the vendor's graphics cards | from 0 | 0 |
 * | `encoderType` | an `ORVA_ENCODER_` value | 0..5, else refused | software |
 * | `format`, `encoderFormat` | an `ORVA_VIDEO_` value | 0..42, else refused | H.264 |
 *
 * | | H.264 | H.265 | AV1 | MPEG-2 | H.264 VC | raw |
 * |---|---|---|---|---|---|---|
 * | #ORVA_ENCODER_SOFTWARE | yes | yes | yes | yes | refused | yes |
 * | #ORVA_ENCODER_INTEL | yes | yes | yes | yes | yes | yes |
 * | #ORVA_ENCODER_AMD | yes | yes | yes | no | refused | yes |
 * | #ORVA_ENCODER_NVIDIA_CUDA | yes | no | no | no | refused | yes |
 * | #ORVA_ENCODER_NVIDIA_NVENC | yes | yes | yes | no | refused | yes |
 *
 * A vendor's row holds as far as its card, its driver and the installed libavcodec have the codec; see
 * ORVA_QUERY_ENCODER_TYPE_CAP(). The encoders of graphics cards have never run on real hardware.
 * With Debian 12's libavcodec no graphics card encodes AV1.
 *
 * #ORVA_VIDEO_H264_3D is for recorders and broadcast sessions that are fed stereo. It is set with #ORVA_ENCODER_INTEL
 * and refused with any other type, but needs no such card: the processor does the work. The stream is H.264 whose
 * frames hold both eyes side by side, each squeezed to half the width, and say so. Players that know the mark show 3D,
 * and all others show the two pictures. For eyes of full width make the recording twice as wide.
 *
 * Compressed video is 4:2:0, with an odd width or height rounded down. It has ten bits in H.265 and AV1 from P010,
 * P210 or Y416 frames, and otherwise eight.
 *
 * @section encoder_settings_rate Rate control
 * | Argument | Meaning | Range | Default |
 * |---|---|---|---|
 * | `mode` | an `ORVA_RATE_` value | 0..4, else refused | #ORVA_RATE_CONSTANT |
 * | `quality` | for the modes that go by quality | 0..#ORVA_QUALITY_BEST | 8000 |
 * | `bitRate` | for the modes that go by bits per second | used within 10,000..400,000,000 | 12,582,912 |
 * | `gop` | frames from key frame to key frame; 0: two seconds | 0..255 | 30 |
 * | `qp1`, `qp2` | lowest and highest quantizer; 0: the encoder's | up to 51; AV1 63, MPEG-2 31 | 0 |
 * | `vbv1` | the decoder's buffer in bits; 0: one second | two frames at least | 0 |
 * | `vbv2` | peak bit rate of the modes 2 and 4; 0: the mode's own | `bitRate` at least | 0 |
 * | `cbr` | 1: #ORVA_RATE_CONSTANT holds its rate with filler; AV1 has none | 0, 1 | 0 |
 *
 * Key frames of `gop` 0 go by the times of the frames, and so does the bit rate of software H.264, however many frames
 * come. The bit rate of other encoders holds at the frame rate that you have set.
 *
 * With a `bitRate` of 0 the modes that need one go by quality. Qualities 0 to 10000 stand for the quantizers 45 to
 * 15 in H.264 and H.265, 60 to 15 in AV1 and 20 to 1 in MPEG-2.
 *
 * The `_DYNAMIC_` setters take the first four. A new `gop` never disturbs the stream, and software H.264 mostly
 * takes a new quality or constant bit rate between two frames. For any other change the encoder starts again with a
 * key frame, and no frame is lost.
 *
 * @section encoder_settings_tools Coding tools
 * | Argument | Meaning | Range | Default |
 * |---|---|---|---|
 * | `profile` | H.264: an `ORVA_PROFILE_` value; 3 and 4 are high | 0..4, else refused | baseline |
 * | `level` | software H.264: see #ORVA_LEVEL | 0..62, else refused | 41 |
 * | `entropy` | software H.264: an `ORVA_ENTROPY_` value | 0, 1 | CAVLC |
 * | `complexity` | time spent on a frame; AV1 has four steps: 0, 1, 3 and 5 | 0..6; 7 is a preset | 0 |
 * | `bFrames` | B-frames in a row; they delay the output; none in AV1 | 0..255, 16 are used | 0 |
 * | `interleave` | 1: software H.264 and MPEG-2 code fields, top field first | 0, 1 | 0 |
 * | `slices` | slices of a frame in H.264, rows of tiles in AV1; see below | 0..255 | 0 |
 * | `sceneCut` | 1: software encoders add key frames at cuts | 0, 1 | 0 |
 * | `multiThread` | 1: the encoder uses several threads | 0, 1 | see below |
 * | `aspectX`, `aspectY` | proportions of the whole frame, as 16 and 9; 0: square pixels, or the source's own | | 0 |
 * | `layers` | temporal layers of H.264 in software, see below | 0..5, 4 are used | 0 |
 * | `rateControl1`, `rateControl2` | no effect; kept and read back | | 0 |
 *
 * With 0 `slices` the encoder chooses. A slice of H.264 has 16 lines at least and a row of tiles 64, so that small
 * frames have fewer of them. Without B-frames, software H.264 has a thread for each slice; more slices than a frame
 * has stripes of 64 lines share one. Software H.265 always has one slice, and MPEG-2 one for every 16 lines.
 *
 * With 2 to 4 `layers`, frames of software H.264 belong to temporal layers, as ORVA_GET_H264_BUFFER_LAYER_ID() tells:
 * without the highest layer the video is complete at half the frame rate, without the two highest at a quarter. Such a
 * stream has no B-frames and no fields; with either there are no layers. It comes from a simpler encoder that takes
 * only the rate, the quality, `gop`, `entropy` and the proportions, and has one thread.
 *
 * The proportions of AV1 are known in files only, as the codec doesn't say them.
 *
 * Baseline becomes main with CABAC, B-frames or fields, and the level is raised to the lowest that holds the
 * stream. Fields need a height that is a multiple of 4. #ORVA_KEEP for `multiThread`, like a setter without that
 * argument, switches it on for the software encoder and off for the others.
 *
 * @section encoder_settings_audio Audio
 * Audio is always encoded in software, whatever its `encoderType`. The format is an `ORVA_AUDIO_` value, by default
 * PCM; one above 14 is refused. A `bitRate` counts all channels and is brought to the nearest that the codec has;
 * 0, the default, takes the usual one.
 *
 * | Format | Channels | Usual bit rate | Remarks |
 * |---|---|---|---|
 * | #ORVA_AUDIO_AAC, #ORVA_AUDIO_AAC_ADTS | 1..6, 8 | 64,000 a channel | at the sample rates of AAC |
 * | #ORVA_AUDIO_MP2 | 1, 2 | 96,000 a channel | at the sample rates of MP2 |
 * | #ORVA_AUDIO_MP3 | 1, 2 | 64,000 a channel | at the sample rates of MP3 |
 * | #ORVA_AUDIO_OPUS | 1, 2 | 48,000 a channel | resampled to 48 kHz |
 * | #ORVA_AUDIO_AC3 | up to 6 | 96,000 a channel | at the sample rates of AC-3 |
 * | #ORVA_AUDIO_G711_ALAW, #ORVA_AUDIO_G711_ULAW | up to 8 | fixed | 8 bits a sample |
 * | #ORVA_AUDIO_G722 | up to 8 | always 64,000 | converted to mono at 16 kHz |
 * | #ORVA_AUDIO_G726 | up to 8 | always 32,000 | converted to mono at 8 kHz |
 *
 * A recording replaces a format that its container can't hold; docs/guides/recording.md says by which. */

/** For an encoder setting, and wherever a description names it: leaves the value as it is. */
#define ORVA_KEEP 0xFFFFFFFFu

/** Who encodes or decodes video: the values of `encoderType` and `decoderType`. */
enum {
  ORVA_ENCODER_SOFTWARE = 0,    /**< the processor */
  ORVA_ENCODER_DEVICE = 1,      /**< a capture card's own encoder, for its record channels and sessions */
  ORVA_ENCODER_INTEL = 2,       /**< Intel graphics, through VA-API */
  ORVA_ENCODER_AMD = 3,         /**< an AMD card, through VA-API */
  ORVA_ENCODER_NVIDIA_CUDA = 4, /**< as #ORVA_ENCODER_NVIDIA_NVENC, but encodes only H.264 */
  ORVA_ENCODER_NVIDIA_NVENC = 5 /**< an NVIDIA card */
};

/** Video formats. The raw ones are not compressed: a packet is a whole frame. */
enum {
  ORVA_VIDEO_H264 = 0,       /**< H.264; packets have start codes */
  ORVA_VIDEO_MPEG2 = 1,      /**< MPEG-2 */
  ORVA_VIDEO_H264_3D = 2,    /**< H.264 with two eyes side by side, with #ORVA_ENCODER_INTEL only */
  ORVA_VIDEO_H264_VC = 3,    /**< H.264 for conferences: plain H.264, with #ORVA_ENCODER_INTEL only */
  ORVA_VIDEO_RAW = 4,        /**< frames in the source's own color space; not RGB24, RGBA32 or UYVY */
  ORVA_VIDEO_H265 = 5,       /**< H.265; packets have start codes */
  ORVA_VIDEO_AV1 = 6,        /**< AV1 */
  ORVA_VIDEO_RAW_YUY2 = 20,  /**< frames converted to #ORVA_COLOR_YUY2 */
  ORVA_VIDEO_RAW_YV12 = 22,  /**< frames converted to #ORVA_COLOR_YV12 */
  ORVA_VIDEO_RAW_I420 = 23,  /**< frames converted to #ORVA_COLOR_I420 */
  ORVA_VIDEO_RAW_Y800 = 24,  /**< frames converted to #ORVA_COLOR_Y800 */
  ORVA_VIDEO_RAW_NV12 = 25,  /**< frames converted to #ORVA_COLOR_NV12 */
  ORVA_VIDEO_RAW_YV24 = 26,  /**< frames converted to #ORVA_COLOR_YV24 */
  ORVA_VIDEO_RAW_Y416 = 30,  /**< frames converted to #ORVA_COLOR_Y416 */
  ORVA_VIDEO_RAW_P210 = 31,  /**< frames converted to #ORVA_COLOR_P210 */
  ORVA_VIDEO_RAW_P010 = 32,  /**< frames converted to #ORVA_COLOR_P010 */
  ORVA_VIDEO_RAW_BGR24 = 41, /**< frames converted to #ORVA_COLOR_BGR24 */
  ORVA_VIDEO_RAW_BGRA32 = 42 /**< frames converted to #ORVA_COLOR_BGRA32 */
};

/** Audio formats. */
enum {
  ORVA_AUDIO_PCM = 0,        /**< not compressed */
  ORVA_AUDIO_AAC = 1,        /**< AAC-LC, bare frames */
  ORVA_AUDIO_AAC_ADTS = 2,   /**< AAC with an ADTS header before each frame */
  ORVA_AUDIO_MP2 = 4,        /**< MPEG audio layer II */
  ORVA_AUDIO_MP3 = 5,        /**< MPEG audio layer III */
  ORVA_AUDIO_OPUS = 6,       /**< Opus */
  ORVA_AUDIO_AC3 = 7,        /**< AC-3 */
  ORVA_AUDIO_G711_ALAW = 10, /**< G.711 A-law */
  ORVA_AUDIO_G711_ULAW = 11, /**< G.711 mu-law */
  ORVA_AUDIO_G722 = 12,      /**< G.722 */
  ORVA_AUDIO_G726 = 14       /**< G.726 with four bits a sample */
};

/** How an encoder spends its bits: the values of `mode`. */
enum {
  ORVA_RATE_QUALITY = 0,       /**< an even `quality`, whatever bits it takes */
  ORVA_RATE_CONSTANT = 1,      /**< `bitRate`, evened out over the decoder's buffer (`vbv1`) */
  ORVA_RATE_AVERAGE = 2,       /**< `bitRate` in the long run, and twice as much at peaks, evened out likewise */
  ORVA_RATE_QUANTIZER = 3,     /**< one quantizer for all frames, which follows from `quality` */
  ORVA_RATE_CAPPED_QUALITY = 4 /**< an even `quality` as far as `bitRate` allows */
};

/** The `quality` of an encoder goes from 0 upwards. */
enum { ORVA_QUALITY_BEST = 10000 /**< the highest */ };

/** Profiles of H.264. */
enum {
  ORVA_PROFILE_BASELINE = 0, /**< every decoder plays it */
  ORVA_PROFILE_MAIN = 1,     /**< allows CABAC, B-frames and fields */
  ORVA_PROFILE_HIGH = 2      /**< adds the 8x8 transform */
};

/** A level of H.264, from 1.0 to 6.2: `ORVA_LEVEL(4, 1)` is 4.1. It is raised if it doesn't hold the stream. */
#define ORVA_LEVEL(major, minor) (10u * (major) + (minor))
/** The lowest level that holds the stream. */
#define ORVA_LEVEL_LOWEST 0u

/** Entropy coding of H.264. */
enum {
  ORVA_ENTROPY_CAVLC = 0, /**< faster */
  ORVA_ENTROPY_CABAC = 1  /**< fewer bits; needs the main profile at least */
};

/** Values of `complexity`. Each step from 0 to 6 takes more time for a better picture from the same bits. */
enum {
  ORVA_COMPLEXITY_FASTEST = 0,  /**< the default */
  ORVA_COMPLEXITY_BALANCED = 3, /**< the middle */
  ORVA_COMPLEXITY_BEST = 6,     /**< the slowest */
  /** A preset that overrides other settings: complexity 3, high profile, level 4.2 at least, CABAC, constant bit rate,
   * a key frame every two seconds, and 3 B-frames (7 on a graphics card). The getters return those values.
   * Only the record channels of a device apply it; elsewhere it counts as #ORVA_COMPLEXITY_BEST. */
  ORVA_COMPLEXITY_BROADCAST = 7
};

#endif

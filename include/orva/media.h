/** @file
 * Constants for raw frames, recordings and displays, which several areas share. Those for codecs are in encoder.h,
 * which this header includes. */
#ifndef ORVA_MEDIA_H
#define ORVA_MEDIA_H

#include "common.h"
#include "encoder.h"

/** @page color_spaces Color spaces
 * A color space says how a raw frame lies in memory. It is a FourCC, or one of four small codes for packed RGB. The
 * planes of a frame follow each other without a gap.
 *
 * | Color space | Layout | Bytes a pixel | Must be even |
 * |---|---|---|---|
 * | #ORVA_COLOR_RGB24 | R, G, B | 3 | |
 * | #ORVA_COLOR_BGR24 | B, G, R | 3 | |
 * | #ORVA_COLOR_RGBA32 | R, G, B, A | 4 | |
 * | #ORVA_COLOR_BGRA32 | B, G, R, A | 4 | |
 * | #ORVA_COLOR_YUY2 | 4:2:2; Y, U, Y, V | 2 | width |
 * | #ORVA_COLOR_UYVY | 4:2:2; U, Y, V, Y | 2 | width |
 * | #ORVA_COLOR_YV12 | 4:2:0; planes Y, V, U | 1.5 | width, height |
 * | #ORVA_COLOR_I420 | 4:2:0; planes Y, U, V | 1.5 | width, height |
 * | #ORVA_COLOR_NV12 | 4:2:0; a plane of Y and one of U, V pairs | 1.5 | width, height |
 * | #ORVA_COLOR_YV24 | 4:4:4; planes Y, V, U | 3 | |
 * | #ORVA_COLOR_Y800 | Y alone | 1 | |
 * | #ORVA_COLOR_P010 | as NV12, in 16-bit words with the upper ten bits used | 3 | width, height |
 * | #ORVA_COLOR_P210 | as P010, but 4:2:2 | 4 | width |
 * | #ORVA_COLOR_Y416 | 4:4:4; 16-bit words U, Y, V, A | 8 | |
 *
 * YUV frames always lie top row first, and are in video range. From 1,280 columns or 720 rows up their colors go by
 * BT.709, as players assume for HD video, and below by BT.601. Frames that are fed are taken so. Frames in callbacks
 * are so too, whatever their file, stream or camera goes by, and what is encoded names its matrix. Only the color
 * conversions of utilities.h go by BT.601 at every size.
 *
 * The fourth byte of RGB counts as alpha in overlay buffers, and not in frames that are encoded or shown.
 *
 * @section color_spaces_rgb The order of RGB
 * With packed RGB, the order of the rows and in two places that of the bytes depends on the area:
 *
 * | Where | Bytes | First row |
 * |---|---|---|
 * | frames fed to a recorder or a session | as the code says | top; bottom with a negative height |
 * | preview callbacks of a recorder or a session | as the code says | top |
 * | packets of a raw video format, fed or in callbacks | blue first | bottom |
 * | frames that a raw NDI client delivers | as the session's code says | top |
 * | sprites and frames of an animation clip | as the code says | top |
 * | frames fed to a virtual camera | as the code says | top; but feed an RGB camera bottom row first |
 * | frames that an RGB virtual camera offers | as the code says | bottom |
 * | frames of a device | blue first: only BGR24 and BGRA32 are captured | bottom |
 * | ORVA_COPY_VIDEO_PREVIEW_BUFFER(), converting | as the code says | bottom |
 * | overlay buffers, ORVA_SET_OSD_BUFFER() | as the code says | top; bottom on a source that is RGB itself |
 * | the `frame` of ORVA_CALCULATE_CHROMAKEY_MT() | **blue first under all four codes** | bottom |
 * | ORVA_SNAPSHOT_BUFFER_TO_BMP_EX() and its JPG form | **blue first under all four codes** | bottom |
 * | ORVA_LOAD_PICTURE_BUFFER() | blue first | bottom |
 * | conversions, resizing, rotation and warp in utilities.h | as the name or code says | the order is kept |
 */

/** @name Color spaces
 * See @ref color_spaces.
 * @{ */

/** The code of four characters. */
#define ORVA_FOURCC(a, b, c, d) ((uint32_t)(a) | (uint32_t)(b) << 8 | (uint32_t)(c) << 16 | (uint32_t)(d) << 24)
#define ORVA_COLOR_RGB24 0u         /**< bytes R, G, B */
#define ORVA_COLOR_BGR24 1u         /**< bytes B, G, R */
#define ORVA_COLOR_RGBA32 2u        /**< bytes R, G, B, A */
#define ORVA_COLOR_BGRA32 3u        /**< bytes B, G, R, A */
#define ORVA_COLOR_YUY2 0x32595559u /**< packed 4:2:2, luma first */
#define ORVA_COLOR_YV12 0x32315659u /**< planar 4:2:0, V before U */
#define ORVA_COLOR_I420 0x30323449u /**< planar 4:2:0, U before V */
#define ORVA_COLOR_NV12 0x3231564Eu /**< 4:2:0 with one plane of chroma */
#define ORVA_COLOR_YV24 0x34325659u /**< planar 4:4:4, V before U */
#define ORVA_COLOR_P010 0x30313050u /**< 4:2:0 of ten bits */
#define ORVA_COLOR_P210 0x30313250u /**< 4:2:2 of ten bits */
#define ORVA_COLOR_Y416 0x36313459u /**< packed 4:4:4 of 16 bits */
#define ORVA_COLOR_UYVY 0x59565955u /**< packed 4:2:2, chroma first */
#define ORVA_COLOR_Y800 0x30303859u /**< gray */

/** @} */

/** Flags of a recording, to be combined. The usual one has #ORVA_RECORD_FILE and #ORVA_RECORD_ENCODE. */
enum {
  ORVA_RECORD_FILE = 0x1,        /**< write a file */
  ORVA_RECORD_ENCODE = 0x2,      /**< encode raw input; without it your program feeds compressed data */
  ORVA_RECORD_DISPLAY = 0x4,     /**< preview: decoder and display callbacks, snapshots, and the window if one is set */
  ORVA_RECORD_DECODE = 0x8,      /**< decode compressed input for the preview */
  ORVA_RECORD_VIDEO_ONLY = 0x10, /**< no audio track */
  ORVA_RECORD_AUDIO_ONLY = 0x20, /**< no video track */
  ORVA_RECORD_VIDEO_IDEAL_TIME = 0x40, /**< the file's video times follow from their count and the frame rate */
  ORVA_RECORD_AUDIO_IDEAL_TIME = 0x80, /**< the file's audio times follow from the count of samples */
  ORVA_RECORD_VIDEO_TIMER = 0x400,     /**< a timer records at the frame rate, repeating or skipping fed frames */
  ORVA_RECORD_AUDIO_TIMER = 0x800,     /**< a timer records audio at its rate; after the first, silence fills gaps */
  /** Encode inside the feeding call: a busy encoder leaves no frame out. Otherwise threads of the library encode, and a
   * frame that still waits for them is replaced by the next. */
  ORVA_RECORD_ON_FEEDING_THREAD = 0x2000
};

/** Why a recording has lost a frame or a block of audio. */
enum {
  ORVA_RECORD_FAIL_WRITE = 12,         /**< the file didn't take it, as on a full disk */
  ORVA_RECORD_FAIL_VIDEO_ENCODER = 16, /**< a frame could not be encoded */
  ORVA_RECORD_FAIL_AUDIO_ENCODER = 17  /**< audio could not be encoded */
};

/** How a frame is scaled to a size of other proportions. */
enum {
  ORVA_SCALE_STRETCH = 0, /**< fills it, distorted */
  ORVA_SCALE_FIT = 1,     /**< shows all of the frame, with black borders */
  ORVA_SCALE_FILL = 2     /**< fills it and cuts the excess */
};

/** How two eyes share a frame. */
enum {
  ORVA_STEREO_SIDE_BY_SIDE = 0,   /**< the left eye in the left half */
  ORVA_STEREO_TOP_AND_BOTTOM = 1, /**< the left eye in the upper half */
  ORVA_STEREO_ALTERNATE_ROWS = 2, /**< the left eye in the rows 0, 2, 4 ... */
  ORVA_STEREO_LEFT_ONLY = 3,      /**< for display only */
  ORVA_STEREO_RIGHT_ONLY = 4      /**< for display only */
};

/** Methods of deinterlacing. Each makes one frame of the same size from the two fields of a frame. */
enum {
  ORVA_DEINTERLACE_BLEND = 0,           /**< mixes both fields: calm, a little soft; the default */
  ORVA_DEINTERLACE_MOTION_ADAPTIVE = 1, /**< interpolates where there are combs, and keeps both fields elsewhere */
  ORVA_DEINTERLACE_INTERPOLATE = 2,     /**< the top field alone, with rows interpolated between its own */
  ORVA_DEINTERLACE_DOUBLE = 3           /**< the top field alone, each row twice */
};

/** @name The shape of a frame in its window
 * Values for every `displayMode` argument and for the calls that set an aspect ratio: the display mode is the
 * aspect ratio that a window starts with. What the frame leaves free of the window is black.
 * @{ */

/** The frame fills the window if `stretch` is set, and otherwise keeps its own proportions. */
#define ORVA_ASPECT_DEFAULT 0u
/** The frame keeps its own proportions, whatever `stretch` says. */
#define ORVA_ASPECT_FRAME 1u
/** The frame is shown in the proportions x:y, each 1..4095, whatever `stretch` says. */
#define ORVA_ASPECT_RATIO(x, y) ((uint32_t)(x) << 12 | (uint32_t)(y))

/** @} */

/** Brightness, contrast, hue, saturation and sharpness go from 0 to 255. */
enum { ORVA_ADJUSTMENT_NEUTRAL = 128 /**< changes nothing */ };

/** Volumes of what is played go from 0, which is silent, to 100. Every four steps below 100 take off 1.6 dB; the
 * default is 50. Any other value but #ORVA_VOLUME_OFF counts as 100. */
enum {
  ORVA_VOLUME_OFF = -1,  /**< nothing is played */
  ORVA_VOLUME_FULL = 100 /**< the samples are played as they are */
};

/** Audio outputs are numbered from 1: the index of ORVA_SOUNDRENDERER_ENUMERATION() plus one. An output that was chosen
 * so and has gone is used again once it is back. One with two speakers plays surround sound mixed for these. */
enum { ORVA_SOUND_RENDERER_DEFAULT = 0 /**< the machine's default output */ };

#endif

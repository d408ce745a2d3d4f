/* Constants for raw frames, codecs and recordings, which several areas share. */
#ifndef ORVA_MEDIA_H
#define ORVA_MEDIA_H

#include "common.h"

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

#define ORVA_KEEP 0xFFFFFFFFu /* for an encoder setting: leave it as it is */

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

#endif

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

/* ---- System ------------------------------------------------------------------------------------------------------ */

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
/* ---- end of System */

/* ---- Recording of the host's own buffers ---------------------------------------------------------------------------
 */
/* ---- end of Recording */

/* ---- Capture devices --------------------------------------------------------------------------------------------- */
/* ---- end of Capture devices */

/* ---- Overlays and chroma key ------------------------------------------------------------------------------------- */
/* ---- end of Overlays and chroma key */

/* ---- Buffer, audio and device utilities -------------------------------------------------------------------------- */
/* ---- end of Utilities */

/* ---- Disc burning ------------------------------------------------------------------------------------------------ */
/* ---- end of Disc burning */

#ifdef __cplusplus
}
#endif

#endif

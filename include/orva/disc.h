/* Recording onto optical discs. */
#ifndef ORVA_DISC_H
#define ORVA_DISC_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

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

/** @file
 * Recording straight onto optical discs, which is possible only with a disc-recording library that the host
 * supplies. That is the shared library `VUPLIB.DLL`, looked for on the system's search path and then in the
 * directory `BURNDRIVE` beside the host program. Orva doesn't bring it, and has never run with a real one or a real
 * drive.
 *
 * Create a drive and start it. Until its stop, a recording with a name such as `"E:\\clip.ts"` goes to the disc in
 * that drive: TS or FLV only, one recording at a time, without segments. Stop the recording before the drive. */
#ifndef ORVA_DISC_H
#define ORVA_DISC_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

/** Makes a handle for a drive; never succeeds without the disc-recording library. The drive itself is not touched
 * yet.
 * @param driveLetter A to Z in either case, as that library names its drives.
 * @param text Handed to that library at every start, cut to 259 bytes; may be null.
 * @param[out] drive The new handle.
 * @return #ORVA_STATUS_NOT_SUPPORTED without the library. */
ORVA_API uint32_t ORVA_CREATE_BURNING_DRIVE(char driveLetter, const char* text, void** drive);

/** Stops a drive and ends its handle, also when the disc can't be finished.
 * @param drive From ORVA_CREATE_BURNING_DRIVE().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_BURNING_DRIVE(void* drive);

/** Begins writing the disc. Does nothing on a drive that is started.
 * @param drive From ORVA_CREATE_BURNING_DRIVE().
 * @return #ORVA_STATUS_FAILED when the disc-recording library refuses. */
ORVA_API uint32_t ORVA_START_BURNING_DRIVE(void* drive);

/** Finishes the disc, after waiting for a stopped recording that is still being written. Does nothing on a drive
 * that is not started.
 * @param drive From ORVA_CREATE_BURNING_DRIVE().
 * @return #ORVA_STATUS_FAILED when the disc could not be finished; the drive is stopped all the same. */
ORVA_API uint32_t ORVA_STOP_BURNING_DRIVE(void* drive);

/** Ejects the disc.
 * @param drive From ORVA_CREATE_BURNING_DRIVE().
 * @return #ORVA_STATUS_NOT_USABLE when the disc-recording library doesn't know the drive; #ORVA_STATUS_FAILED when
 *   it refuses. */
ORVA_API uint32_t ORVA_UNLOAD_DISC(void* drive);

/** Draws the disc in.
 * @param drive From ORVA_CREATE_BURNING_DRIVE().
 * @return As for ORVA_UNLOAD_DISC(). */
ORVA_API uint32_t ORVA_LOAD_DISC(void* drive);

/** Erases a rewritable disc.
 * @param drive From ORVA_CREATE_BURNING_DRIVE().
 * @return As for ORVA_UNLOAD_DISC(). */
ORVA_API uint32_t ORVA_ERASE_DISC(void* drive);

/** Asks the disc-recording library about the disc.
 * @param drive From ORVA_CREATE_BURNING_DRIVE().
 * @param[out] first,second,value,count That library's four values, handed on unchanged; it defines their meaning.
 * @return As for ORVA_UNLOAD_DISC(). */
ORVA_API uint32_t ORVA_GET_DISC_INFO(void* drive, int32_t* first, int32_t* second, uint32_t* value, uint64_t* count);

#ifdef __cplusplus
}
#endif

#endif

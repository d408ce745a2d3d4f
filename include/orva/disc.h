/** @file
 * Recording onto optical discs: CD, DVD and Blu-ray.
 *
 * Create a drive and start it. Until its stop, a recording with a name such as `"E:\\clip.ts"` goes to the disc in
 * that drive: TS or FLV only, one recording at a time, without segments. Stop the recording before the drive.
 * Once a handle has been made for a letter, such a recording fails whenever that drive is not started.
 *
 * `D` is the device `/dev/sr0`, `E` is `/dev/sr1` and so on. The environment variable `ORVA_DISC_DRIVES` gives letters
 * to other devices, or to image files: `E=/dev/sr0,F=stdio:/srv/archive.iso`.
 *
 * The recordings wait in `/var/tmp`, or in the directory that `TMPDIR` names, and the stop of the drive writes them
 * all. That takes minutes on a real disc. Recordings that don't fit fail at once. What the disc holds already stays,
 * and a later start adds more: where a name is taken, `clip.ts` becomes `clip.1.ts`, and the log says so. If the disc
 * can't be written, the recordings stay where they are, and the log says where. So do those of a program that ended
 * before the stop of the drive: then the log of the next start says it.
 *
 * A program may bring a disc-recording library of its own, which then does all this in its own way. That is the shared
 * library `VUPLIB.DLL`, looked for on the system's search path and then in `BURNDRIVE` beside your program. */
#ifndef ORVA_DISC_H
#define ORVA_DISC_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

/** Makes a handle for a drive. The drive itself is not touched yet.
 * @param driveLetter A to Z in either case.
 * @param text Names a blank disc, in at most 32 bytes. A library of yours gets up to 259 at every start. It may be
 *   null.
 * @param[out] drive The new handle.
 * @return #ORVA_STATUS_NOT_SUPPORTED when your library lacks an entry point, or there is none and libisoburn is
 *   not installed. */
ORVA_API uint32_t ORVA_CREATE_BURNING_DRIVE(char driveLetter, const char* text, void** drive);

/** Stops a drive and ends its handle, also when the disc can't be finished.
 * @param drive From ORVA_CREATE_BURNING_DRIVE().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_BURNING_DRIVE(void* drive);

/** Makes the drive ready for recordings. Does nothing if this handle has started it. While the disc in another drive is
 * being written, the call waits for that: start the second drive before you stop the first.
 * @param drive From ORVA_CREATE_BURNING_DRIVE().
 * @return #ORVA_STATUS_FAILED when there is no disc in it that takes files, or another handle has started it. */
ORVA_API uint32_t ORVA_START_BURNING_DRIVE(void* drive);

/** Writes and finishes the disc, after waiting for a stopped recording that is still being written. Does nothing on a
 * drive that is not started.
 * @param drive From ORVA_CREATE_BURNING_DRIVE().
 * @return #ORVA_STATUS_FAILED when the disc could not be written; the drive is stopped all the same. */
ORVA_API uint32_t ORVA_STOP_BURNING_DRIVE(void* drive);

/** Ejects the disc.
 * @param drive From ORVA_CREATE_BURNING_DRIVE().
 * @return #ORVA_STATUS_NOT_USABLE when there is no such drive; #ORVA_STATUS_FAILED when it refuses. */
ORVA_API uint32_t ORVA_UNLOAD_DISC(void* drive);

/** Draws the disc in.
 * @param drive From ORVA_CREATE_BURNING_DRIVE().
 * @return As for ORVA_UNLOAD_DISC(). */
ORVA_API uint32_t ORVA_LOAD_DISC(void* drive);

/** Erases a rewritable disc.
 * @param drive From ORVA_CREATE_BURNING_DRIVE().
 * @return As for ORVA_UNLOAD_DISC(). */
ORVA_API uint32_t ORVA_ERASE_DISC(void* drive);

/** Describes the disc: that of a drive which is started as it was then, with the recordings that have come since. A
 * library of yours defines the values itself.
 * @param drive From ORVA_CREATE_BURNING_DRIVE().
 * @param[out] state 0: there is no disc, 1: it is blank, 2: it has room for more, 3: it is closed.
 * @param[out] sessions How many times recordings were written to it.
 * @param[out] usedBlocks What they take, in blocks of 2048 bytes. This and the next count recordings that wait for the
 *   stop of the drive, too.
 * @param[out] freeBytes What still fits.
 * @return As for ORVA_UNLOAD_DISC(). */
ORVA_API uint32_t ORVA_GET_DISC_INFO(void* drive, int32_t* state, int32_t* sessions, uint32_t* usedBlocks,
                                     uint64_t* freeBytes);

#ifdef __cplusplus
}
#endif

#endif

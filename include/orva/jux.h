/* Numbered recordings on one time line.
 *
 * A recording whose name ends in ".JUX" is fragmented MP4, so it survives a crash and other players open it. When the
 * database is switched on (ORVA_SET_SYSTEM_CONFIGURATION), each such file is listed there from its first packet on:
 * "12.JUX" under number 12, which an older file then gives up, any other name under the next free number. The file is
 * never renamed, so placeholders for the closing time stay in its name. docs/formats/jux.md describes the
 * database.
 *
 * Times are seconds of UTC since 1970. A recording's stop is its start plus its length, without pauses. */
#ifndef ORVA_JUX_H
#define ORVA_JUX_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Describes recording `index` (from 0, by start time) of those that reach into the time between `from` and `to`;
 * `to` 0 means no end. Index 0 also forgets the deleted files among them, and measures those that a crash left
 * unfinished. A thread that counts the index up with the same times misses no recording while others come and go.
 * Every result may be null. Formats are those of the first stream of each kind; a kind that is absent has zeros for
 * times and formats. ORVA_STATUS_END: there is no further one, or no database. */
ORVA_API uint32_t ORVA_JUX_FILE_ENUMERATION(uint32_t index, double from, double to, uint32_t* number,
                                            uint32_t* isBeingWritten, double* start, double* stop, double* videoStart,
                                            double* videoStop, double* audioStart, double* audioStop,
                                            uint32_t* videoFormat, uint32_t* width, uint32_t* height, double* frameRate,
                                            uint32_t* audioFormat, uint32_t* channels, uint32_t* bits,
                                            uint32_t* sampleRate, double* seconds, uint32_t* videoStreams,
                                            uint32_t* audioStreams, uint32_t* reservedResult, uint32_t reserved);

/* Opens a player like ORVA_OPEN_FILE (player.h), which follows the global clock below until ORVA_DESTROY_FILE. It runs
 * while the clock lies within the recording and between `start` and `stop` (0: no limit). Of a file that is still being
 * written it plays what is there now. ORVA_STATUS_INVALID_ARGUMENT: no such number, a time is not a number, or the
 * file is missing or encrypted. */
ORVA_API uint32_t ORVA_OPEN_JUX_FILE(uint32_t number, void** file, uint32_t decoderType, uintptr_t window,
                                     uint32_t stretch, uint32_t displayMode, double start, double stop);

/* ---- The global clock. It also runs through gaps between recordings; a player that falls a second behind jumps. */

/* The speed as a fraction, from 1/1000 to 1000/1; else ORVA_STATUS_FAILED. */
ORVA_API uint32_t ORVA_SET_JUX_FILE_TIMER(uint32_t numerator, uint32_t denominator);
/* From the position; without one from the earliest open recording, and ORVA_STATUS_FAILED when there is none. */
ORVA_API uint32_t ORVA_PLAY_GLOBAL_JUX_FILE(void);
ORVA_API uint32_t ORVA_PAUSE_GLOBAL_JUX_FILE(void);
/* Stops all players and forgets the position. */
ORVA_API uint32_t ORVA_STOP_GLOBAL_JUX_FILE(void);
/* 0 while there is none. */
ORVA_API uint32_t ORVA_GET_GLOBAL_JUX_FILE_POSITION(double* position);
/* The players whose recordings hold that time show its frame, also while the clock is paused. ORVA_STATUS_FAILED for
 * what is not a finite number. */
ORVA_API uint32_t ORVA_SET_GLOBAL_JUX_FILE_POSITION(double position);

#ifdef __cplusplus
}
#endif

#endif

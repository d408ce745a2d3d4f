/** @file
 * Numbered recordings on one time line: list them, open players for them, and drive all of those with one clock.
 *
 * A recording whose name ends in ".JUX" is fragmented MP4, so it survives a crash and other players open it. When
 * the database is switched on (ORVA_SET_SYSTEM_CONFIGURATION()), each such file is listed there from its first
 * packet on: "12.JUX" under number 12, which an older file then gives up, any other name under the next free number.
 * The file is never renamed, so placeholders for the closing time stay in its name. docs/formats/jux.md describes
 * the database.
 *
 * Times are seconds of UTC since 1970. A recording's stop is its start plus its length, without pauses. */
#ifndef ORVA_JUX_H
#define ORVA_JUX_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

/** Describes one of the recordings that reach into a span of time. Which camera it shows, the path in the database
 * tells (docs/formats/jux.md), or a title: set one as it records, as with ORVA_SET_METADATA_SHARE_RECORD_HEADER(), and
 * read it from the player that ORVA_OPEN_JUX_FILE() opens, with ORVA_GET_METADATA_FILE_HEADER().
 *
 * A thread that counts the index up with the same `from` misses no recording while others come and go; `to` may move
 * with the clock. Every result may be null. Formats are those of the first stream of each kind; a kind that is absent
 * has zeros for times and formats.
 * @param index From 0, by start time. Index 0 also forgets the deleted files among them, and measures those that a
 *   crash left unfinished.
 * @param from,to The span; `to` 0 means no end.
 * @param[out] number For ORVA_OPEN_JUX_FILE().
 * @param[out] isBeingWritten 1 until its file is finished, else 0.
 * @param[out] start,stop The recording's times.
 * @param[out] videoStart,videoStop,audioStart,audioStop The same two times, for each kind that it has.
 * @param[out] videoFormat,width,height,frameRate,audioFormat,channels,bits,sampleRate As for ORVA_OPEN_FILE().
 * @param[out] seconds Its length.
 * @param[out] videoStreams,audioStreams How many it has of each kind.
 * @param[out] reservedResult Always 0.
 * @param reserved No effect.
 * @return #ORVA_STATUS_END when there is no further one, or no database. */
ORVA_API uint32_t ORVA_JUX_FILE_ENUMERATION(uint32_t index, double from, double to, uint32_t* number,
                                            uint32_t* isBeingWritten, double* start, double* stop, double* videoStart,
                                            double* videoStop, double* audioStart, double* audioStop,
                                            uint32_t* videoFormat, uint32_t* width, uint32_t* height, double* frameRate,
                                            uint32_t* audioFormat, uint32_t* channels, uint32_t* bits,
                                            uint32_t* sampleRate, double* seconds, uint32_t* videoStreams,
                                            uint32_t* audioStreams, uint32_t* reservedResult, uint32_t reserved);

/** Opens a player like ORVA_OPEN_FILE(), which follows the global clock until ORVA_DESTROY_FILE(). It runs while the
 * clock lies within the recording and between `start` and `stop`. A recording that this process is still writing is
 * followed: while the clock shows the present, the player shows the latest, about a second old. Of another process's it
 * plays what is there now.
 * @param number Of the recording, from ORVA_JUX_FILE_ENUMERATION().
 * @param[out] file The new player, for the calls of player.h.
 * @param decoderType,window,stretch,displayMode As there.
 * @param start,stop Seconds of UTC; 0: no limit.
 * @return #ORVA_STATUS_INVALID_ARGUMENT when there is no such number, a time is not a number, or the file is missing
 *   or encrypted; else as there. */
ORVA_API uint32_t ORVA_OPEN_JUX_FILE(uint32_t number, void** file, uint32_t decoderType, uintptr_t window,
                                     uint32_t stretch, uint32_t displayMode, double start, double stop);

/** @name The global clock
 * The process has one. It also runs through gaps between recordings; a player that falls a second behind jumps.
 * @{ */

/** Sets the speed of the clock and of its players.
 * @param numerator,denominator The speed as a fraction, from 1/1000 to 1000/1; at first 1/1, real time.
 * @return #ORVA_STATUS_FAILED for any other speed. */
ORVA_API uint32_t ORVA_SET_JUX_FILE_TIMER(uint32_t numerator, uint32_t denominator);

/** Runs the clock from its position; without one, from the earliest open recording.
 * @return #ORVA_STATUS_FAILED when there is neither. */
ORVA_API uint32_t ORVA_PLAY_GLOBAL_JUX_FILE(void);

/** Holds the clock at its position, and pauses its players.
 * @return 0. */
ORVA_API uint32_t ORVA_PAUSE_GLOBAL_JUX_FILE(void);

/** Stops the clock and all its players, and forgets the position.
 * @return 0. */
ORVA_API uint32_t ORVA_STOP_GLOBAL_JUX_FILE(void);

/** Reads the clock.
 * @param[out] position Seconds of UTC; 0 while there is no position.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_GLOBAL_JUX_FILE_POSITION(double* position);

/** Sets the clock. The players whose recordings hold that time show its frame, also while the clock is paused.
 * @param position Seconds of UTC.
 * @return #ORVA_STATUS_FAILED for what is not a finite number. */
ORVA_API uint32_t ORVA_SET_GLOBAL_JUX_FILE_POSITION(double position);

/** @} */

#ifdef __cplusplus
}
#endif

#endif

/** @file
 * Operations on whole files: cutting and joining without re-encoding, fast start, diagnosis, repair and upload.
 *
 * Each does its work inside the call. `progress` may be null; otherwise it receives the percent done, for another
 * thread to read, and is 100 when the call returns, unless an argument was refused at once.
 *
 * An output gets its name only when it is complete: a call that fails leaves nothing behind, nor does a program that
 * exits meanwhile, and an older file of that name stays as it is. Only a program that is killed, or exits while it
 * writes an M3U8 file, leaves one with ".partial-" in its name. Exports and merges have these **common statuses**:
 * - #ORVA_STATUS_INVALID_ARGUMENT when a name is null, or a source is missing, encrypted, no media file or the
 *   output.
 * - #ORVA_STATUS_NOT_SUPPORTED when a codec has no ORVA_VIDEO_ or ORVA_AUDIO_ number, or the output's container can't
 *   hold it; see also the limits of copying under Exports.
 * - #ORVA_STATUS_FAILED when the output can't be written or is being recorded, or a source needs ORVA_REPAIR_FILE():
 *   damage has made its timestamps jump, its disk can't read a part of it, or a segment of its playlist is missing. */
#ifndef ORVA_EDITING_H
#define ORVA_EDITING_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

/** @name Exports
 * Ranges of a file that is open in a player (player.h), which may be playing meanwhile.
 *
 * The first video track and the first audio track are copied, and so are the tags and the thumbnail where the
 * container has a place for them. The output's name chooses the container and may have time placeholders, as for
 * ORVA_START_SHARE_RECORD(): an unknown extension gives AVI, and .jux and .dcm are refused. The output is never
 * encrypted.
 * MP4 and MOV also keep the source's rotation, pixel aspect, colors and HDR metadata.
 *
 * Times are seconds. A range begins with its first key frame, or where an edit list begins a new piece of the source if
 * that comes first. It leaves out the frame at `stop`. Where B-frames before `stop` need a later frame, it ends after
 * that one. Where the video ends before `stop`, its last frame stays as long as there is audio.
 * #ORVA_STATUS_INVALID_ARGUMENT is given for a range without a key frame, for an output that would be empty, and for a
 * time that is not a number. A range that doesn't stop after its start adds nothing.
 *
 * Open GOPs, as in broadcasts, are cut and joined too. Frames that are shown before a piece's first key frame are
 * left out, except those of a closed GOP after a seam. In H.264 that key frame becomes an IDR frame, and the slice
 * headers after it are renumbered. Where the next range begins with the key frame that the last one needed, it is
 * written once.
 *
 * Limits of copying, also for merges: a piece of H.264 that doesn't begin with an IDR frame can't follow other video
 * if it has intra refresh, field pictures (PAFF; MBAFF works), long-term references, tools of the rarer profiles or
 * damage in its first frames. That gives #ORVA_STATUS_NOT_SUPPORTED. As the first piece it is copied unchanged, and
 * plays as a broadcast does after tuning in. Frames that an MP4 edit list hides before the first visible one stay
 * hidden at the start of an MP4 or MOV file. Elsewhere they pass within 2 ms each, but in AVI they become visible.
 *
 * AAC that changes between stereo and surround, as in broadcasts, can only be copied into a transport stream. Elsewhere
 * that gives #ORVA_STATUS_FAILED, in ORVA_REPAIR_FILE() too.
 * @{ */

/** Copies one range into a file.
 * @param file A player, from ORVA_OPEN_FILE() or another open call.
 * @param start,stop Seconds from the start of the file.
 * @param outputName Its extension chooses the container.
 * @param reserved No effect.
 * @return The common statuses. */
ORVA_API uint32_t ORVA_EXPORT_FILE(void* file, double start, double stop, const char* outputName, uint32_t reserved);

/** Copies several ranges, in any order, end to end into one file.
 * @param file A player, from ORVA_OPEN_FILE() or another open call.
 * @param outputName Its extension chooses the container.
 * @param[out] progress Percent done, 0..100; may be null.
 * @param count Ranges, 2 or more.
 * @param ... Two arguments for each range, in seconds: `double start, double stop`. Write 5.0, not 5.
 * @return The common statuses. */
ORVA_API uint32_t ORVA_EXPORT_FILE_EX(void* file, const char* outputName, double* progress, uint32_t count, ...);

/** ORVA_EXPORT_FILE_EX() with arrays.
 * @param file,outputName,progress,count As there.
 * @param starts,stops `count` times each, in seconds.
 * @return The common statuses. */
ORVA_API uint32_t ORVA_EXPORT_FILE_EX_C(void* file, const char* outputName, double* progress, uint32_t count,
                                        const double* starts, const double* stops);

/** Copies several ranges, each into a file of its own. All are tried.
 * @param file A player, from ORVA_OPEN_FILE() or another open call.
 * @param count Ranges, 2 or more.
 * @param ... Four arguments for each range, as for ORVA_EXPORT_FILE(): `double start, double stop, const char*
 *   outputName, uint32_t reserved`.
 * @return The common status of the first range that failed. */
ORVA_API uint32_t ORVA_EXPORT_FILES_EX(void* file, uint32_t count, ...);

/** ORVA_EXPORT_FILES_EX() with arrays.
 * @param file,count As there.
 * @param starts,stops,outputNames `count` entries each; times in seconds.
 * @param reserved No effect; may be null.
 * @return As there. */
ORVA_API uint32_t ORVA_EXPORT_FILES_EX_C(void* file, uint32_t count, const double* starts, const double* stops,
                                         const char* const* outputNames, const uint32_t* reserved);

/** @} */

/** @name Merges
 * Whole files end to end, with the tags, the thumbnail and the rotation of the first.
 * Output names and the limits of copying are those of exports.
 *
 * The sources may be in different containers and from different encoders. They must agree in their codecs, video
 * size, rotation and audio format, and in the shape of their pixels and their colors, unless the output is a transport
 * stream. Those without audio are silent.
 *
 * Where a recorder has split a film at its key frames, the sound goes on without a gap.
 *
 * Parts of a transport stream that a recorder has cut by size, anywhere in a frame, are no files of their own: join
 * their bytes.
 * @{ */

/** Joins two files.
 * @param firstName,secondName The sources, in their order.
 * @param outputName Its extension chooses the container.
 * @param[out] progress Percent done, 0..100; may be null.
 * @return The common statuses; #ORVA_STATUS_INVALID_ARGUMENT also when the sources don't agree. */
ORVA_API uint32_t ORVA_MERGE_FILES(const char* firstName, const char* secondName, const char* outputName,
                                   double* progress);

/** Joins any number of files.
 * @param outputName Its extension chooses the container.
 * @param[out] progress Percent done, 0..100; may be null.
 * @param count Sources, 2 or more.
 * @param ... Their names in order, each a `const char*`.
 * @return The common statuses; #ORVA_STATUS_INVALID_ARGUMENT also when the sources don't agree. */
ORVA_API uint32_t ORVA_MERGE_FILES_EX(const char* outputName, double* progress, uint32_t count, ...);

/** ORVA_MERGE_FILES_EX() with an array.
 * @param outputName,progress,count As there.
 * @param names `count` names, in order.
 * @return As there. */
ORVA_API uint32_t ORVA_MERGE_FILES_EX_C(const char* outputName, double* progress, uint32_t count,
                                        const char* const* names);

/** Builds the file that an edit decision list describes. The list is an INI file of at most 4 MB; its numbers are
 * whole, and 0 where they are missing. Relative names count from the current directory.
 *
 *     [OUTLINE]
 *     MODE = 0                    0: a cut list, segments end to end, each cut like the range of an export
 *     SEGMENT.COUNT = 1           the sections [SEGMENT.0], [SEGMENT.1] ...
 *     OUTPUT.FILE.NAME = out.mp4
 *     [SEGMENT.0]
 *     SOURCE.FILE.NAME = a.mp4
 *     START.TIME = 10
 *     STOP.TIME = 20
 *     TIME.UNIT = 0               1: both are frame numbers, and one beyond the end empties the segment; else seconds
 *
 *     [OUTLINE]
 *     MODE = 1                    1: an insert edit, segments replace the video of a base file, whose audio runs on
 *     SEGMENT.COUNT = 1
 *     OUTPUT.FILE.NAME = out.mp4
 *     SOURCE.FILE.NAME = base.mp4
 *     [SEGMENT.0]
 *     SOURCE.FILE.NAME = b.mp4
 *     START.SRC.TIME = 5          seconds in b.mp4
 *     DURATION = 10
 *     START.DST.TIME = 20         seconds in base.mp4, up to its end; inserts are in order and don't overlap
 *
 * In an insert edit every frame keeps its place: where a piece doesn't begin with a key frame, the last frame before
 * it stands until one comes; B-frames at its end that need a frame of the next piece's time are left out.
 * @param edlName The list's file.
 * @param[out] progress Percent done, 0..100; may be null.
 * @return The common statuses; #ORVA_STATUS_INVALID_ARGUMENT also for a list that breaks these rules, or sources
 *   that don't agree. */
ORVA_API uint32_t ORVA_MERGE_FILES_BY_EDL(const char* edlName, double* progress);

/** @} */

/** @name Video on demand
 * @{ */

/** Copies an MP4 file with its index in front, so that it plays while it downloads ("fast start"). A fragmented one
 * becomes a plain one, which browsers and editors open and seek in faster. All tracks are copied, whatever they hold.
 * @param sourceName,outputName Two different files; both names end in MP4, in any case.
 * @param[out] progress Percent done, 0..100; may be null.
 * @return #ORVA_STATUS_NOT_SUPPORTED when a name doesn't end so. #ORVA_STATUS_ALREADY_DONE when the index is in
 *   front already: nothing is written, and `progress` is 0. #ORVA_STATUS_INVALID_ARGUMENT when the output is the
 *   source. #ORVA_STATUS_FAILED when the source is missing, encrypted or has no index, or the output can't be
 *   written. */
ORVA_API uint32_t ORVA_BUILD_VIDEO_ON_DEMAND_FILE(const char* sourceName, const char* outputName, double* progress);

/** Uploads a file as a private video, by the resumable upload protocol of the YouTube Data API v3. It has been tested
 * against a local server only, never against the service. A transfer that breaks or stalls for 15 s is resumed. The
 * environment variable ORVA_UPLOAD_URL names another endpoint: HTTPS, or plain HTTP on loopback.
 * @param fileName The file, which is sent as it is.
 * @param accessToken An OAuth 2.0 token that may upload; it is never logged.
 * @param title Of the video, in UTF-8; not null.
 * @param[out] progress Percent done, 0..100; may be null.
 * @return #ORVA_STATUS_FAILED when the file can't be read, when the service refuses, and after seven attempts in a
 *   row without progress. */
ORVA_API uint32_t ORVA_UPLOAD_FILE_TO_YOUTUBE(const char* fileName, const char* accessToken, const char* title,
                                              double* progress);

/** @} */

/** What ORVA_DIAGNOSE_FILE() finds. */
enum {
  ORVA_DIAGNOSIS_INTACT = 0,     /**< nothing to repair */
  ORVA_DIAGNOSIS_UNREADABLE = 1, /**< missing, encrypted or no media file */
  ORVA_DIAGNOSIS_UNFINISHED = 2, /**< its writer never got to the index */
  ORVA_DIAGNOSIS_DAMAGED = 3     /**< cut short, or with broken or missing packets or timestamps that jump */
};

/** @name Diagnosis and repair
 * @{ */

/** Finds out whether a file needs a repair. It reads and decodes the whole file, which takes as long as a fast
 * playback. A recording of a broadcast may begin between two key frames, and is intact.
 * @param fileName The file, which is not changed.
 * @param[out] diagnosis An ORVA_DIAGNOSIS_ value.
 * @return 0 whatever the diagnosis is, or #ORVA_STATUS_INVALID_ARGUMENT for a null pointer. */
ORVA_API uint32_t ORVA_DIAGNOSE_FILE(const char* fileName, uint32_t* diagnosis);

/** ORVA_DIAGNOSE_FILE() with the name in UTF-16.
 * @param fileName,diagnosis As there.
 * @return As there. */
ORVA_API uint32_t ORVA_DIAGNOSE_FILE_W(const char16_t* fileName, uint32_t* diagnosis);

/** Writes what can be saved of all tracks of a file into a new one.
 * - An MP4, MOV or DICOM recording of this library whose program was killed gets back every packet that
 *   reached the disk.
 * - Any other file is copied without its broken packets and without the jumps in its timestamps, as far as its
 * container leads to them. Without an index, as after a copy that broke off, an MP4 file of another program is refused.
 *
 * The file is decoded to find the damage, and then copied: that takes as long as a fast playback, or two for an
 * MP4 or MOV file of this library that has its index. A broken frame costs the video up to the next key frame. Only
 * where the file has no other key frame, all that is left is kept, and the picture may be damaged for a while. Decoders
 * show some damage without an error, and that stays.
 *
 * Joined files, as `cat` makes them, are saved as one if they are transport streams of the same streams and codecs,
 * bare streams such as MP3, or MKV, AVI or fragmented MP4 files (with the flag `default-base-is-moof`) of the same
 * formats and encoder settings. Others are refused, since a part would be missing. Only MPEG program streams don't tell
 * that the video has another codec from some place on: that part is then lost as damage.
 *
 * Video and audio need an ORVA_VIDEO_ or ORVA_AUDIO_ number, or the file is refused, as it is if no frame of its video
 * can be saved. Subtitles and tracks of unknown formats are left out, and the log says so.
 *
 * What is repaired from DICOM into DICOM stays in the same place of the same series, whatever DICOM.INI says now.
 *
 * @param sourceName The damaged file, which is not changed.
 * @param outputName Its extension chooses the container.
 * @return #ORVA_STATUS_INVALID_ARGUMENT for a null name and for an output that is the source; #ORVA_STATUS_FAILED
 *   for every other failure. */
ORVA_API uint32_t ORVA_REPAIR_FILE(const char* sourceName, const char* outputName);

/** ORVA_REPAIR_FILE() with both names in UTF-16.
 * @param sourceName,outputName As there.
 * @return As there. */
ORVA_API uint32_t ORVA_REPAIR_FILE_W(const char16_t* sourceName, const char16_t* outputName);

/** @} */

#ifdef __cplusplus
}
#endif

#endif

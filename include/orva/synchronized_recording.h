/** @file
 * Synchronized groups: recorders (recording.h) and record channels of capture devices (device_recording.h) that
 * start, pause and stop at one moment.
 *
 * Set the properties and callbacks of each member as usual, create the group, start it, feed its recorders, stop and
 * destroy it. Drive a group from one thread at a time. ORVA_OPEN_SYNCHRONIZED_FILE() plays the members' files
 * together.
 *
 * Frames that recorders are fed with equal times lie beside each other, however late each of them is fed. For that the
 * times must come from one clock, and each recorder must begin with a frame from after the start. A member that begins
 * with an earlier one, or whose first time is ten seconds or more away from what the others' times were at that moment,
 * one that is fed with 0.0, and a capture device lie by the moment at which their first frame comes. */
#ifndef ORVA_SYNCHRONIZED_RECORDING_H
#define ORVA_SYNCHRONIZED_RECORDING_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

#define ORVA_MEMBER_NONE 0ul         /**< The kind of a member that only keeps its place. */
#define ORVA_MEMBER_SHARE_RECORD 1ul /**< The kind of a member that is a recorder. */

/** Creates a group. When all members, 16 at most, have one and the same name, they become the streams of one file,
 * which takes the first audio track of each and the tags of the first. No done callback reports it, but a stop that
 * waits does. Otherwise each writes its own.
 * @param[out] group The new handle.
 * @param count Members, 2 or more.
 * @param ... Three arguments for each member: `const char* fileName, uintptr_t kind, uint32_t number`. The name ends
 *   in .mp4 .flv .ts .asf .wmv .wma .wav .m3u8 .mov or .dcm, in any case; from the third member on, another name
 *   ends the list. The kind is #ORVA_MEMBER_NONE, #ORVA_MEMBER_SHARE_RECORD or the handle of a capture device, the
 *   number that of the recorder or of the device's record channel.
 * @return #ORVA_STATUS_INVALID_ARGUMENT for fewer than two fitting names, a member that doesn't exist, or more than
 *   16 in one file. */
ORVA_API uint32_t ORVA_CREATE_SYNCHRONIZED_RECORD(void** group, uint32_t count, ...);

/** Destroys a group. One that writes a single file is stopped, and the call waits until that is finished (but not
 * inside a callback of a member). Members with files of their own go on recording.
 * @param group From ORVA_CREATE_SYNCHRONIZED_RECORD().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_SYNCHRONIZED_RECORD(void* group);

/** Starts all members at one moment, after stopping what they record. Members that can't start are left out.
 * @param group From ORVA_CREATE_SYNCHRONIZED_RECORD().
 * @param flags,segmentSeconds,segmentKilobytes,key As for ORVA_START_SHARE_RECORD(), for all members.
 * @return When no member is left, the status of the last one's start. #ORVA_STATUS_INVALID_ARGUMENT when the members
 *   of one file differ in their codecs, #ORVA_STATUS_NO_WRITER when that file can't be made.
 *   #ORVA_STATUS_WRONG_STATE inside a member's callback, while the group's one file is open or its stop is under way.
 */
ORVA_API uint32_t ORVA_START_SYNCHRONIZED_RECORD(void* group, uint32_t flags, double segmentSeconds,
                                                 uint32_t segmentKilobytes, const char* key);

/** ORVA_START_SYNCHRONIZED_RECORD() for files that can be played while they grow.
 * @param group,flags,segmentSeconds,segmentKilobytes,key As there.
 * @param[out] files One place for each member. It gets the object for ORVA_OPEN_TIMESHIFT_FILE_EX(), or null where
 *   the member has no file of its own; that of an #ORVA_MEMBER_NONE is not written.
 * @return As there. */
ORVA_API uint32_t ORVA_START_SYNCHRONIZED_TIMESHIFT_RECORD(void* group, void** files, uint32_t flags,
                                                           double segmentSeconds, uint32_t segmentKilobytes,
                                                           const char* key);

/** Stops all members at one moment; their files are finished in the background. Inside a member's callback it never
 * waits.
 * @param group From ORVA_CREATE_SYNCHRONIZED_RECORD().
 * @param noWait 0: wait until the files are finished.
 * @param milliseconds The longest wait; 0: only until the encoders are empty.
 * @return After a wait, #ORVA_STATUS_FAILED when a file could not be written to its end. A time-out is not reported. */
ORVA_API uint32_t ORVA_STOP_SYNCHRONIZED_RECORD(void* group, uint32_t noWait, uint32_t milliseconds);

/** Pauses all members at one moment, which leaves no gap in their files.
 * @param group From ORVA_CREATE_SYNCHRONIZED_RECORD().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_PAUSE_SYNCHRONIZED_RECORD(void* group);

/** Ends the pause of all members at one moment.
 * @param group From ORVA_CREATE_SYNCHRONIZED_RECORD().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_RESUME_SYNCHRONIZED_RECORD(void* group);

/** Makes every file of the group go on in a new one at its next key frame.
 * @param group From ORVA_CREATE_SYNCHRONIZED_RECORD().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SEGMENT_SYNCHRONIZED_RECORD(void* group);

#ifdef __cplusplus
}
#endif

#endif

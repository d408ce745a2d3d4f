/** @file
 * Recorders that your program feeds with its own video and audio: start and stop, metadata, snapshots and callbacks.
 * This header includes the rest of the area: recording_properties.h, recording_input.h and synchronized_recording.h.
 * The overlays are in overlay.h, and device_recording.h records a capture device.
 *
 * The library has 64 recorders, addressed by their number; every function returns #ORVA_STATUS_INVALID_ARGUMENT for
 * a larger one. Set the video and audio properties, start, feed frames and audio from any threads, stop. Properties,
 * callbacks and overlays outlive a stop.
 *
 * The end of the file name, in any case, chooses the container. **An unknown extension, or none, gives AVI.**
 *
 * | Extension   | Video                          | Audio                    | Notes                             |
 * | ----------- | ------------------------------ | ------------------------ | --------------------------------- |
 * | .mp4        | H.264, H.265, AV1, MPEG-2      | AAC, MP2, MP3, AC-3, PCM | timed data; AAC for PCM with AV1  |
 * | .fmp4, .jux | the same                       | the same                 | .mp4 in fragments; see also jux.h |
 * | .mov        | H.264, H.265, MPEG-2, raw YUY2 | the same                 | timed data                        |
 * | .ts, .m3u8  | H.264, H.265, MPEG-2           | AAC, MP2, MP3, AC-3      | timed data; PCM becomes AAC       |
 * | .flv        | H.264                          | AAC, MP3                 | one audio track; PCM becomes AAC  |
 * | .asf, .wmv  | H.264, AV1, MPEG-2             | AAC, MP2, MP3, PCM       |                                   |
 * | .avi        | all, and raw                   | any format becomes PCM   |                                   |
 * | .wav, .wma  | none                           | any format becomes PCM   | .wav has one track                |
 * | .mp3        | none                           | any format becomes MP3   | one track                         |
 * | .dcm        | see dicom.h                    | any format becomes PCM   | one audio track, stored as AAC    |
 *
 * A recording without video needs #ORVA_RECORD_AUDIO_ONLY, also in .wav, .wma and .mp3: else its audio waits for the
 * first frame.
 *
 * An audio format "becomes" another only where the recorder encodes it, and not for an unknown extension. Any other
 * codec that the container can't hold makes the start fail; no container holds Opus, G.711, G.722 or G.726. */
#ifndef ORVA_RECORDING_H
#define ORVA_RECORDING_H

#include "media.h"
#include "recording_input.h"
#include "recording_properties.h"
#include "synchronized_recording.h"

#ifdef __cplusplus
extern "C" {
#endif

#define ORVA_SHARE_RECORDERS 64u     /**< How many recorders there are. */
#define ORVA_SHARE_RECORD_TRACKS 16u /**< Audio tracks of a recording, and mixing inputs of a track. */

/** @name Start and stop
 * @{ */

/** Starts a recording with the properties that are set, after stopping one that runs.
 * @param record 0..63.
 * @param fileName At most 2047 bytes; may be null without #ORVA_RECORD_FILE. Its extension chooses the container
 *   (see the top of recording.h), and a file of that name is replaced. `$Y $M $D $h $m $s $i` in it become the local
 *   year, month, day, hour, minute, second and millisecond of the file's start; `%Y` to `%i` become those of its
 *   close, except in .jux files. A folder that exists as it is written is meant so. Names with such times replace
 *   nothing, but get a number if they are taken. So do segments: "a.mp4", "a.1.mp4", "a.2.mp4". Those of a replaced
 *   recording become "a.old.1.mp4" and so on, and the .ts files of a replaced M3U8 stay as they are.
 * @param flags ORVA_RECORD_ values, added up: #ORVA_RECORD_FILE and #ORVA_RECORD_ENCODE for raw input,
 *   #ORVA_RECORD_FILE alone for compressed input. #ORVA_RECORD_ON_FEEDING_THREAD switches the timers off, and a
 *   timer the ideal time of its stream.
 * @param videoOffset,audioOffset Seconds by which that stream is delayed in the file; a negative one delays the
 *   other.
 * @param segmentSeconds A new file begins at the first key frame after each multiple of this; 0: never. It counts
 *   only while `segmentKilobytes` is 0.
 * @param segmentKilobytes A new file begins at the first key frame after this many times 1024 bytes; 0: never.
 * @param key Null or empty for none. With one the whole file is encrypted; ORVA_OPEN_FILE_EX() opens it, and so does
 *   `openssl enc -d -aes-128-ctr -pbkdf2 -iter 100000`. DCM refuses a key. **M3U8 keeps nothing secret by itself**: its
 *   segments are encrypted as HLS has it, and a file beside the playlist opens them to everybody who gets it.
 * @return #ORVA_STATUS_INVALID_ARGUMENT for flags or formats that make no recording and for a preview window that
 *   does not exist. #ORVA_STATUS_END when the preview can't be shown or heard. #ORVA_STATUS_NO_ENCODER when the machine
 * has none for these properties. #ORVA_STATUS_NO_WRITER when the file has no name, can't be created, is being recorded
 *   already, also by another process, or can't have these codecs or a key. #ORVA_STATUS_FAILED when a thread or timer
 *   can't be started. A disk that doesn't answer within two seconds is trusted: the recording runs, and the stop says
 *   what has become of it. */
ORVA_API uint32_t ORVA_START_SHARE_RECORD(uint32_t record, const char* fileName, uint32_t flags, double videoOffset,
                                          double audioOffset, double segmentSeconds, uint32_t segmentKilobytes,
                                          const char* key);

/** ORVA_START_SHARE_RECORD() without segments, for a file that can be played while it grows. MP4 and MOV are then
 * written fragmented.
 * @param record,fileName,flags,videoOffset,audioOffset,key As there.
 * @param[out] file Stands for the growing file, for ORVA_OPEN_TIMESHIFT_FILE_EX(), until that is finished. It needs
 *   no release. Not written without a file, or for DCM.
 * @return As there. */
ORVA_API uint32_t ORVA_START_TIMESHIFT_SHARE_RECORD(uint32_t record, const char* fileName, void** file, uint32_t flags,
                                                    double videoOffset, double audioOffset, const char* key);

/** Writes the video packets of a running recording to a second file, from its next key frame on. That file has no
 * audio, can be read at every moment, and so survives a crash. It has no segments, but where it reaches the limit of
 * its file system or of DCM, a new file begins. It gets nothing more once the followed recording has stopped;
 * ORVA_STOP_SHARE_RECORD() finishes it.
 * @param record The recorder that writes the copy, 0..63; its own properties are not used.
 * @param fileName,key As for ORVA_START_SHARE_RECORD().
 * @param followed The recorder that is copied: another one, and not itself a fail-safe copy.
 * @param file From ORVA_START_TIMESHIFT_SHARE_RECORD() of the followed recorder; it is only checked for null.
 * @param seconds How often the file is forced onto the disk; less than 1 counts as 1.
 * @return #ORVA_STATUS_NO_FORMAT when the followed recording doesn't run or puts out no video;
 *   #ORVA_STATUS_NO_WRITER as for ORVA_START_SHARE_RECORD(). */
ORVA_API uint32_t ORVA_START_FAILSAFE_SHARE_RECORD(uint32_t record, const char* fileName, uint32_t followed, void* file,
                                                   double seconds, const char* key);

/** Stops a recording. Everything that was taken goes into the file, which is then finished in the background. A
 * stopped recorder returns 0. Inside one of the recorder's own callbacks the call never waits.
 * @param record 0..63.
 * @param noWait 0: wait until the file and the snapshots are finished and their done callbacks have returned. Else only
 *   until the encoders are empty and the media callback, if there is one, has had the file's last bytes, which a disk
 *   that hangs holds up; a long series of snapshots may then still be reported.
 * @param milliseconds With `noWait` 0, the longest wait, also for the encoders; 0: as with `noWait`.
 * @return After a wait: #ORVA_STATUS_TIMED_OUT when the time doesn't suffice or a callback doesn't return (the file is
 *   still finished), or #ORVA_STATUS_FAILED when a file of the recording could not be opened or written, as on a full
 *   disk, or was deleted. */
ORVA_API uint32_t ORVA_STOP_SHARE_RECORD(uint32_t record, uint32_t noWait, uint32_t milliseconds);

/** Pauses a recording, which leaves no gap in the file. No effect while stopped or paused.
 * @param record 0..63.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_PAUSE_SHARE_RECORD(uint32_t record);

/** Ends a pause. The file goes on with the next raw frame or, of compressed input, the next key frame. No effect
 * unless paused.
 * @param record 0..63.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_RESUME_SHARE_RECORD(uint32_t record);

/** Makes the next key frame begin a new file, except the recording's first; without video, the next audio. No effect
 * while stopped.
 * @param record 0..63.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SEGMENT_SHARE_RECORD(uint32_t record);

/** Tells whether a recorder runs.
 * @param record 0..63.
 * @param[out] isStarted 1 from its start to its stop, also in a pause; else 0. Also 0 when a synchronized group has
 *   started it.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_SHARE_RECORD_STATUS(uint32_t record, uint32_t* isStarted);

/** @} */

/** @name Metadata
 * While the recorder is stopped these calls do nothing and return 0.
 * @{ */

/** Describes the file that is being written; each segment needs a call of its own. Plain MP4 and MOV take it at any
 * time before the stop, the others only before the first frame. TS and M3U8 keep nothing but the title.
 * @param record 0..63.
 * @param title,artist,genre,year,comment UTF-8, copied; any may be null.
 * @param thumbnailFile Null, or the name of a JPEG or PNG file of at most 16 MiB, read inside the call. Only plain MP4
 *   has a place for it. One that can't be read is logged and left out.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_METADATA_SHARE_RECORD_HEADER(uint32_t record, const char* title, const char* artist,
                                                        const char* genre, const char* year, const char* comment,
                                                        const char* thumbnailFile);

/** ORVA_SET_METADATA_SHARE_RECORD_HEADER() with all texts in UTF-16.
 * @param record,title,artist,genre,year,comment,thumbnailFile As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_METADATA_SHARE_RECORD_HEADER_W(uint32_t record, const char16_t* title,
                                                          const char16_t* artist, const char16_t* genre,
                                                          const char16_t* year, const char16_t* comment,
                                                          const char16_t* thumbnailFile);

/** Adds a block to the file's track of timed data, which ORVA_GET_METADATA_FILE_DATA_BUFFER() reads. In MP4 and MOV a
 * block of four zeros at time 0 precedes a first block that comes later.
 * @param record 0..63.
 * @param buffer,length Any bytes, 1 or more; copied. A block that comes before the first frame is dropped.
 * @param time Seconds on the clock of the frames; 0.0: now.
 * @param reserved No effect.
 * @return #ORVA_STATUS_FAILED when the file refuses it, as do the containers without timed data. */
ORVA_API uint32_t ORVA_SET_METADATA_SHARE_RECORD_DATA_BUFFER(uint32_t record, const uint8_t* buffer, uint32_t length,
                                                             double time, uint32_t reserved);

/** @} */

/** @name Snapshots
 * They save the next frame of a recording with a preview (#ORVA_RECORD_DISPLAY or #ORVA_RECORD_DECODE), with the
 * overlays of stages 0 and 1. Without a preview a request is taken but never served. A stop drops those that wait.
 * @{ */

/** Saves the next frame as a BMP or DICOM file.
 * @param record 0..63.
 * @param fileName Ends in .bmp or .dcm, in any case; a file of that name is replaced.
 * @param oneAFrame Not 0: the call returns at once, and such requests are served one a frame, for a series. 0: the
 *   next frame serves all requests.
 * @param milliseconds With `oneAFrame` 0, the longest wait for the file. After that the call returns
 *   #ORVA_STATUS_TIMED_OUT, and saves no later frame. With 0, and inside one of the recorder's callbacks, it returns 0
 *   at once.
 * @return #ORVA_STATUS_INVALID_ARGUMENT for a name that contains neither BMP nor DCM. #ORVA_STATUS_NOT_USABLE while
 *   stopped, or when a stop ends the wait. #ORVA_STATUS_FAILED when the call waited and the file could not be
 *   written. */
ORVA_API uint32_t ORVA_SNAPSHOT_SHARE_RECORD_BMP(uint32_t record, const char* fileName, uint32_t oneAFrame,
                                                 uint32_t milliseconds);

/** ORVA_SNAPSHOT_SHARE_RECORD_BMP() with a crop and an output size.
 * @param record,fileName,oneAFrame,milliseconds As there.
 * @param cropX,cropY,cropWidth,cropHeight The part of the frame, in pixels; a size of 0: the whole. One that leaves
 *   the frame gives no file.
 * @param outputWidth,outputHeight The size that it is stretched to, in pixels, at most as many as 16384 x 8192.
 *   A 0 follows from the other one; both 0: its own size.
 * @return As there. */
ORVA_API uint32_t ORVA_SNAPSHOT_SHARE_RECORD_BMP_EX(uint32_t record, const char* fileName, uint32_t cropX,
                                                    uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                                    uint32_t outputWidth, uint32_t outputHeight, uint32_t oneAFrame,
                                                    uint32_t milliseconds);

/** ORVA_SNAPSHOT_SHARE_RECORD_BMP() for JPEG, PNG, TIFF, WebP and DICOM files.
 * @param record,oneAFrame,milliseconds As there.
 * @param fileName Ends in .jpg (not .jpeg), .png, .tif, .webp or .dcm, in any case.
 * @param quality 0..100; it counts for JPEG and WebP.
 * @return As there; #ORVA_STATUS_INVALID_ARGUMENT for a name that contains none of these, or a quality above 100. */
ORVA_API uint32_t ORVA_SNAPSHOT_SHARE_RECORD_JPG(uint32_t record, const char* fileName, uint32_t quality,
                                                 uint32_t oneAFrame, uint32_t milliseconds);

/** ORVA_SNAPSHOT_SHARE_RECORD_JPG() with a crop and an output size.
 * @param record,fileName,quality,oneAFrame,milliseconds As there.
 * @param cropX,cropY,cropWidth,cropHeight,outputWidth,outputHeight As for ORVA_SNAPSHOT_SHARE_RECORD_BMP_EX().
 * @return As there. */
ORVA_API uint32_t ORVA_SNAPSHOT_SHARE_RECORD_JPG_EX(uint32_t record, const char* fileName, uint32_t cropX,
                                                    uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                                    uint32_t outputWidth, uint32_t outputHeight, uint32_t quality,
                                                    uint32_t oneAFrame, uint32_t milliseconds);

/** @} */

/** @name Callbacks
 * Callbacks may call any function of the library. Names and buffers are valid during the call, and are only to be
 * read. Null removes a callback, but doesn't wait for a call that is under way: after a stop that didn't wait, keep
 * `user` until the done callback.
 *
 * Most come on the **stream's thread**: that is the feeding thread for compressed input and with
 * #ORVA_RECORD_ON_FEEDING_THREAD, and else a thread of the library, one for the video and one for the audio. A slow
 * callback holds that stream up. What is left at a stop comes on another thread of the library. On that one, when a
 * recording with #ORVA_RECORD_FILE or #ORVA_RECORD_ENCODE stops, every callback that carries a time and a buffer is
 * called once more with 0.0, null and 0.
 * @{ */

/** Reports a file that is complete and stored: not even a power cut costs anything of it now.
 * @param record The recorder's number.
 * @param fileName Of a recording: the name that the file had before its close filled in the `%` placeholders. Of a
 *   snapshot: as it was requested.
 * @param user As it was registered. */
typedef void (*ORVA_SHARE_RECORD_FILE_CALLBACK)(uint32_t record, const char* fileName, void* user);

/** Reports a loss.
 * @param record The recorder's number.
 * @param fileName The file that is being written; empty when there is none.
 * @param failure An ORVA_RECORD_FAIL_ value.
 * @param user As it was registered. */
typedef void (*ORVA_SHARE_RECORD_FAIL_CALLBACK)(uint32_t record, const char* fileName, uint32_t failure, void* user);

/** Hands over a snapshot.
 * @param record The recorder's number.
 * @param fileName As it was requested.
 * @param image,length The bytes of its file.
 * @param user As it was registered. */
typedef void (*ORVA_SHARE_RECORD_PICTURE_CALLBACK)(uint32_t record, const char* fileName, uint8_t* image,
                                                   uint32_t length, void* user);

/** Hands over a video packet.
 * @param record The recorder's number.
 * @param time Seconds: the time with which its frame was fed, less the pauses before it. With a timer that is the time
 *   of the tick, on the same clock if the audio is fed without one, and else from the first tick that was recorded.
 * @param buffer,length The packet; H.264 and H.265 have start codes.
 * @param isKeyFrame Not 0 when decoding can begin here.
 * @param user As it was registered.
 * @return 0 lets it into the file, any other value keeps it out. */
typedef uint32_t (*ORVA_SHARE_RECORD_VIDEO_CALLBACK)(uint32_t record, double time, uint8_t* buffer, uint32_t length,
                                                     uint32_t isKeyFrame, void* user);

/** Hands over a packet, a frame, PCM or the bytes of a file.
 * @param record The recorder's number.
 * @param time Seconds on the clock of the fed data, less the pauses; for the bytes of a file, from its start.
 * @param buffer,length The data and its bytes.
 * @param user As it was registered.
 * @return 0 to let the data go on; each registration says what other values do. */
typedef uint32_t (*ORVA_SHARE_RECORD_BUFFER_CALLBACK)(uint32_t record, double time, uint8_t* buffer, uint32_t length,
                                                      void* user);

/** #ORVA_SHARE_RECORD_BUFFER_CALLBACK for one of several audio tracks.
 * @param record,time,buffer,length,user As there.
 * @param track 0..15.
 * @return As there. */
typedef uint32_t (*ORVA_SHARE_RECORD_TRACK_CALLBACK)(uint32_t record, uint32_t track, double time, uint8_t* buffer,
                                                     uint32_t length, void* user);

/** Reports a tick of a recording's timer.
 * @param record The recorder's number.
 * @param time When the tick was due, in seconds since the timer's start; for video two frames less.
 * @param arrivalTime When it came, in seconds since the timer's start.
 * @param user As it was registered.
 * @return 0 to record the tick; with any other value it records nothing. */
typedef uint32_t (*ORVA_SHARE_RECORD_TIMER_CALLBACK)(uint32_t record, double time, double arrivalTime, void* user);

/** Reports each file, also a segment, when it is finished: on a thread of the library for it, one after the other, and
 * before a stop that waits returns. Bytes for the media callback alone are reported as ".TS", ".FMP4" and the like. A
 * recording that is stopped before its first frame leaves a file without any, and reports it, too; only a DCM fails,
 * and an older one of its name stays.
 * @param record 0..63.
 * @param callback Null removes it.
 * @param user Passed on to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_FILE_CALLBACK callback,
                                                           void* user);

/** Reports on the stream's thread that a file has begun to lose frames or audio: once, until it takes them again. What
 * can't be encoded is reported each time, and once that fed packets are of another codec than the recording's. It stays
 * started.
 *
 * What comes while a disk is full is lost. Once it has space again, the file goes on at a key frame; a stop that waits
 * returns #ORVA_STATUS_FAILED all the same. A file that could not be written to its end is reported here once more, on
 * the thread of the done callback: before that comes, or in its place if the file was deleted or nothing has got into
 * it. An empty one is removed.
 * @param record 0..63.
 * @param callback Null removes it.
 * @param user Passed on to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_SHARE_RECORD_FAIL_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_FAIL_CALLBACK callback,
                                                           void* user);

/** Reports each snapshot that was written, on the thread that has encoded it.
 * @param record 0..63.
 * @param callback Null removes it.
 * @param user Passed on to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_SHARE_RECORD_SNAPSHOT_DONE_CALLBACK(uint32_t record,
                                                                    ORVA_SHARE_RECORD_FILE_CALLBACK callback,
                                                                    void* user);

/** Hands over the bytes of each snapshot's file, on the same thread and after the snapshot's done callback.
 * @param record 0..63.
 * @param callback Null removes it.
 * @param user Passed on to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_SHARE_RECORD_SNAPSHOT_STREAM_CALLBACK(uint32_t record,
                                                                      ORVA_SHARE_RECORD_PICTURE_CALLBACK callback,
                                                                      void* user);

/** Hands over each video packet on its way to the file, on the stream's thread. A result other than 0 keeps it out.
 * With #ORVA_RECORD_ENCODE and no file, this makes the recorder an encoder for your program.
 * @param record 0..63.
 * @param callback Null removes it.
 * @param user Passed on to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_VIDEO_CALLBACK callback,
                                                            void* user);

/** Hands over each packet of the first audio track on its way to the file, on the stream's thread. A result other
 * than 0 keeps it out.
 * @param record 0..63.
 * @param callback Null removes it.
 * @param user Passed on to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_AUDIO_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                            void* user);

/** ORVA_REGISTER_AUDIO_SHARE_RECORD_CALLBACK() for every track. Where both are called, this one comes first and the
 * result of the other counts.
 * @param record 0..63.
 * @param callback Null removes it.
 * @param user Passed on to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_AUDIO_MX_SHARE_RECORD_CALLBACK(uint32_t record,
                                                               ORVA_SHARE_RECORD_TRACK_CALLBACK callback, void* user);

/** Hands over the bytes of a TS, M3U8, FLV or MP4 recording in order, on the thread of the library that writes the
 * file. MP4 is then fragmented. With #ORVA_RECORD_ENCODE and without #ORVA_RECORD_FILE the bytes go here alone, and
 * the name only chooses the container. Compressed input needs #ORVA_RECORD_FILE. Register it before the start. The
 * result is ignored.
 * @param record 0..63.
 * @param callback Null removes it.
 * @param user Passed on to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_MEDIA_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                            void* user);

/** Hands over each frame that the preview gets, on the stream's thread; of a stereo pair the left eye, then the right.
 * Frames have the recording's size and color space (YV12 for I420 and for compressed input), top row first, with the
 * overlays of stages 0 and 1. A result other than 0 keeps the frame from being shown. It needs #ORVA_RECORD_DISPLAY or,
 * for compressed input, #ORVA_RECORD_DECODE, as do the next four.
 * @param record 0..63.
 * @param callback Null removes it.
 * @param user Passed on to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_DECODER_SHARE_RECORD_CALLBACK(uint32_t record,
                                                                    ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                                    void* user);

/** Hands over the PCM of the first track that the preview gets, in the recording's format and on the stream's thread.
 * A result other than 0 keeps it from being played.
 * @param record 0..63.
 * @param callback Null removes it.
 * @param user Passed on to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_AUDIO_DECODER_SHARE_RECORD_CALLBACK(uint32_t record,
                                                                    ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                                    void* user);

/** ORVA_REGISTER_AUDIO_DECODER_SHARE_RECORD_CALLBACK() for every track of raw input. Where both are called, this one
 * comes first and the result of the other counts.
 * @param record 0..63.
 * @param callback Null removes it.
 * @param user Passed on to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_AUDIO_DECODER_MX_SHARE_RECORD_CALLBACK(uint32_t record,
                                                                       ORVA_SHARE_RECORD_TRACK_CALLBACK callback,
                                                                       void* user);

/** Hands over each frame as the preview shows it, with the overlays of stage 2, after the decoder callback and on its
 * thread. It needs no window. The result is ignored.
 * @param record 0..63.
 * @param callback Null removes it.
 * @param user Passed on to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_DISPLAY_SHARE_RECORD_CALLBACK(uint32_t record,
                                                                    ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                                    void* user);

/** Hands over the PCM that the preview plays, before the volume is applied, after the decoder callback and on its
 * thread. The result is ignored.
 * @param record 0..63.
 * @param callback Null removes it.
 * @param user Passed on to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_AUDIO_DISPLAY_SHARE_RECORD_CALLBACK(uint32_t record,
                                                                    ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                                    void* user);

/** Reports each tick of #ORVA_RECORD_VIDEO_TIMER from the fourth on, one a frame, on the timer's thread: a good moment
 * to feed.
 * @param record 0..63.
 * @param callback Null removes it.
 * @param user Passed on to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_SHARE_RECORD_MEDIA_TIMER_CALLBACK(uint32_t record,
                                                                        ORVA_SHARE_RECORD_TIMER_CALLBACK callback,
                                                                        void* user);

/** Reports each tick of #ORVA_RECORD_AUDIO_TIMER, one for every 4096 bytes of PCM, on the timer's thread: a good
 * moment to feed.
 * @param record 0..63.
 * @param callback Null removes it.
 * @param user Passed on to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_AUDIO_SHARE_RECORD_MEDIA_TIMER_CALLBACK(uint32_t record,
                                                                        ORVA_SHARE_RECORD_TIMER_CALLBACK callback,
                                                                        void* user);

/** @} */

#ifdef __cplusplus
}
#endif

#endif

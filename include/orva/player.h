/* The player: plays media files in a window and through callbacks, and reads their packets.
 *
 * It plays whatever libavformat opens: the first video and the first audio stream of a file. Times are seconds from the
 * start of the file, whatever its first timestamp is. No frame is skipped: when decoding or a callback is too slow,
 * playback slows down. All functions are safe from any thread and from inside the callbacks; an invalid handle or a
 * null pointer that is required gives ORVA_STATUS_INVALID_ARGUMENT. The overlay functions are in overlay.h. */
#ifndef ORVA_PLAYER_H
#define ORVA_PLAYER_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Opening and closing */

/* Opens a file, stopped at its start. decoderType: ORVA_ENCODER_..., the vendor of the decoder. The results may be
 * null, and are 0 for a stream that the file doesn't have:
 * - videoFormat (ORVA_VIDEO_..., 0 also for other codecs), frameRate, and the size of the decoded frames, which is even
 * - audioFormat (ORVA_AUDIO_..., 0 also for other codecs), and channels, bits and sampleRate of the decoded audio
 * - the duration, and the numbers of packets; a file without an index is read once to find those that are asked for
 * window: 0 for none. stretch: 0 keeps the aspect ratio. displayMode: as for ORVA_SET_VIDEO_FILE_ASPECT_RATIO.
 * ORVA_STATUS_INVALID_ARGUMENT: the file is missing, encrypted or no media file. ORVA_STATUS_END: no such decoder. A
 * playlist may name only files in or below its own directory and the configured directory for segments. */
ORVA_API uint32_t ORVA_OPEN_FILE(const char* fileName, void** file, uint32_t decoderType, uint32_t* videoFormat,
                                 uint32_t* width, uint32_t* height, double* frameRate, uint32_t* audioFormat,
                                 uint32_t* channels, uint32_t* bits, uint32_t* sampleRate, double* seconds,
                                 uint32_t* videoPackets, uint32_t* audioPackets, uint32_t* metadataPackets,
                                 uintptr_t window, uint32_t stretch, uint32_t displayMode, uint32_t reserved);
/* With the key of an encrypted recording; null or empty: none. A wrong key gives ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_OPEN_FILE_EX(const char* fileName, void** file, uint32_t decoderType, uint32_t* videoFormat,
                                    uint32_t* width, uint32_t* height, double* frameRate, uint32_t* audioFormat,
                                    uint32_t* channels, uint32_t* bits, uint32_t* sampleRate, double* seconds,
                                    uint32_t* videoPackets, uint32_t* audioPackets, uint32_t* metadataPackets,
                                    uintptr_t window, uint32_t stretch, uint32_t displayMode, const char* key,
                                    uint32_t reserved);
/* Opens a time-shift recording while it is being written, by the object that its start returned. The call waits up to
 * ten seconds for the first packets. Playback waits at the end of what has been written, and ends after the recording.
 */
ORVA_API uint32_t ORVA_OPEN_TIMESHIFT_FILE_EX(void* physicalObject, void** file, uint32_t decoderType,
                                              uint32_t* videoFormat, uint32_t* width, uint32_t* height,
                                              double* frameRate, uint32_t* audioFormat, uint32_t* channels,
                                              uint32_t* bits, uint32_t* sampleRate, double* seconds,
                                              uint32_t* videoPackets, uint32_t* audioPackets, uint32_t* metadataPackets,
                                              uintptr_t window, uint32_t stretch, uint32_t displayMode, const char* key,
                                              uint32_t reserved);
/* Opens a file as 3D if it is an .mp4, or a .ts or .m3u8 that lists a second view; *is3d tells. Video that is marked as
 * side by side or top and bottom is split into its eyes, each scaled to the full size; of any other, both eyes get the
 * same frame. Without a right window, ORVA_SET_VIDEO_3D_FILE_DISPLAY_MODE says how one window shows both. */
ORVA_API uint32_t ORVA_OPEN_3D_FILE(const char* fileName, void** file, uint32_t* is3d, uint32_t decoderType,
                                    uint32_t* videoFormat, uint32_t* width, uint32_t* height, double* frameRate,
                                    uint32_t* audioFormat, uint32_t* channels, uint32_t* bits, uint32_t* sampleRate,
                                    double* seconds, uint32_t* videoPackets, uint32_t* audioPackets,
                                    uint32_t* metadataPackets, uintptr_t window, uint32_t stretch, uint32_t displayMode,
                                    uintptr_t rightWindow, uint32_t rightStretch, uint32_t rightDisplayMode,
                                    uint32_t reserved);
/* Always as 3D, and with a key. */
ORVA_API uint32_t ORVA_OPEN_3D_FILE_EX(const char* fileName, void** file, uint32_t* is3d, uint32_t decoderType,
                                       uint32_t* videoFormat, uint32_t* width, uint32_t* height, double* frameRate,
                                       uint32_t* audioFormat, uint32_t* channels, uint32_t* bits, uint32_t* sampleRate,
                                       double* seconds, uint32_t* videoPackets, uint32_t* audioPackets,
                                       uint32_t* metadataPackets, uintptr_t window, uint32_t stretch,
                                       uint32_t displayMode, uintptr_t rightWindow, uint32_t rightStretch,
                                       uint32_t rightDisplayMode, const char* key, uint32_t reserved);
/* Opens the files of a synchronized recording, 2 to 16, as one player with one clock. Returns the formats of the first
 * and the duration of the longest. Each file takes four arguments: const char* fileName, uintptr_t window, uint32_t
 * stretch, uint32_t displayMode. Packets, snapshots and the display settings are those of the first file.
 * ORVA_STATUS_END when a file can't be read. */
ORVA_API uint32_t ORVA_OPEN_SYNCHRONIZED_FILE(void** file, uint32_t count, uint32_t decoderType, uint32_t* videoFormat,
                                              uint32_t* width, uint32_t* height, double* frameRate,
                                              uint32_t* audioFormat, uint32_t* channels, uint32_t* bits,
                                              uint32_t* sampleRate, double* seconds, ...);
/* Each decoder callback that is registered is called one last time on this thread, with time 0 and a null buffer,
 * unless the destroy is called inside a callback, or another callback has not returned after three seconds. */
ORVA_API uint32_t ORVA_DESTROY_FILE(void* file);

/* Of one file of the set; 0 for a stream that it doesn't have. Any result may be null, here and in the next two. */
ORVA_API uint32_t ORVA_GET_SYNCHRONIZED_FILE_INFO(void* file, uint32_t index, uint32_t* videoFourCc, uint32_t* width,
                                                  uint32_t* height, double* frameRate, uint32_t* audioFormat,
                                                  uint32_t* channels, uint32_t* bits, uint32_t* sampleRate);
/* isHdr: an .mp4 file, not opened as 3D, with the PQ or HLG transfer function. */
ORVA_API uint32_t ORVA_GET_FILE_INFO_EX(void* file, uint32_t* isHdr, uint32_t* is3d);
/* The duration and the numbers of packets as they are now. */
ORVA_API uint32_t ORVA_REFRESH_TIMESHIFT_FILE_INFO(void* file, double* seconds, uint32_t* videoPackets,
                                                   uint32_t* audioPackets, uint32_t* metadataPackets);

/* ---- Playback. None of these waits for a callback, so one that is under way may still arrive afterwards. */

/* From the position to the end of the file, where the position becomes the duration. */
ORVA_API uint32_t ORVA_PLAY_FILE(void* file);
/* From the frame at `start` up to, and without, the one at `stop`; then it pauses. Both are limited to the file.
 * ORVA_STATUS_INVALID_ARGUMENT unless start is below the duration and stop above 0. */
ORVA_API uint32_t ORVA_PLAY_FILE_EX(void* file, double start, double stop);
ORVA_API uint32_t ORVA_PAUSE_FILE(void* file);
/* Pauses and returns to the start. */
ORVA_API uint32_t ORVA_STOP_FILE(void* file);

enum { ORVA_POSITION_SECONDS = 0, ORVA_POSITION_FRAMES = 1 /* counted from 0 in the order they are shown */ };
/* A position is limited to the file. Setting one delivers and shows the frame that is visible there, also when the
 * player is not playing; playback goes on with the frame after it. */
ORVA_API uint32_t ORVA_GET_FILE_POSITION(void* file, double* seconds);
ORVA_API uint32_t ORVA_SET_FILE_POSITION(void* file, double seconds);
ORVA_API uint32_t ORVA_GET_FILE_POSITION_EX(void* file, double* position, uint32_t unit);
ORVA_API uint32_t ORVA_SET_FILE_POSITION_EX(void* file, double position, uint32_t unit);

enum { ORVA_LOOP_ENDLESSLY = -1 };
/* How often the file or range is played again when it has ended. The count starts anew with each play call. */
ORVA_API uint32_t ORVA_GET_FILE_PLAYBACK_PROPERTY(void* file, int32_t* loopCount);
ORVA_API uint32_t ORVA_SET_FILE_PLAYBACK_PROPERTY(void* file, int32_t loopCount);
/* 0.001 to 1000; 1 is real time. Audio is heard from 0.5 to 2, at another pitch, and always reaches its callback. */
ORVA_API uint32_t ORVA_GET_FILE_PLAYBACK_SPEED(void* file, double* speed);
ORVA_API uint32_t ORVA_SET_FILE_PLAYBACK_SPEED(void* file, double speed);

/* ---- Callbacks. A null function clears a registration. */

/* Video is tightly packed YV12, audio interleaved PCM. The buffer may be written: the result is what is shown, saved
 * and heard. Every file has one thread for its video and one for its audio. A frame comes at its time; audio a tenth of
 * a second earlier, which is the delay of the sound card. An audio callback silences its block by returning 1 or 4;
 * where both forms are registered, the _EX one decides. The result of a video callback is ignored. */
typedef uint32_t (*ORVA_FILE_DECODER_CALLBACK)(void* file, double time, uint8_t* buffer, uint32_t length, void* user);
/* stream: the index of the file in a synchronized set, else 0. */
typedef uint32_t (*ORVA_FILE_DECODER_CALLBACK_EX)(void* file, uint32_t stream, double time, uint8_t* buffer,
                                                  uint32_t length, void* user);
/* A 3D player calls these in place of the plain ones, for the left eye (0) and then the right (1). stream is the eye
 * too. */
typedef uint32_t (*ORVA_FILE_3D_DECODER_CALLBACK)(void* file, uint32_t eye, double time, uint8_t* buffer,
                                                  uint32_t length, void* user);
typedef uint32_t (*ORVA_FILE_3D_DECODER_CALLBACK_EX)(void* file, uint32_t eye, uint32_t stream, double time,
                                                     uint8_t* buffer, uint32_t length, void* user);
/* For each image that was written, on the thread that took it. `image` holds the bytes of its file. */
typedef uint32_t (*ORVA_FILE_SNAPSHOT_DONE_CALLBACK)(void* file, const char* fileName, void* user);
typedef uint32_t (*ORVA_FILE_SNAPSHOT_STREAM_CALLBACK)(void* file, const char* fileName, uint8_t* image,
                                                       uint32_t length, void* user);

ORVA_API uint32_t ORVA_REGISTER_VIDEO_DECODER_FILE_CALLBACK(void* file, ORVA_FILE_DECODER_CALLBACK callback,
                                                            void* user);
ORVA_API uint32_t ORVA_REGISTER_VIDEO_DECODER_FILE_CALLBACK_EX(void* file, ORVA_FILE_DECODER_CALLBACK_EX callback,
                                                               void* user);
ORVA_API uint32_t ORVA_REGISTER_VIDEO_DECODER_3D_FILE_CALLBACK(void* file, ORVA_FILE_3D_DECODER_CALLBACK callback,
                                                               void* user);
ORVA_API uint32_t ORVA_REGISTER_VIDEO_DECODER_3D_FILE_CALLBACK_EX(void* file, ORVA_FILE_3D_DECODER_CALLBACK_EX callback,
                                                                  void* user);
ORVA_API uint32_t ORVA_REGISTER_AUDIO_DECODER_FILE_CALLBACK(void* file, ORVA_FILE_DECODER_CALLBACK callback,
                                                            void* user);
ORVA_API uint32_t ORVA_REGISTER_AUDIO_DECODER_FILE_CALLBACK_EX(void* file, ORVA_FILE_DECODER_CALLBACK_EX callback,
                                                               void* user);
ORVA_API uint32_t ORVA_REGISTER_FILE_SNAPSHOT_DONE_CALLBACK(void* file, ORVA_FILE_SNAPSHOT_DONE_CALLBACK callback,
                                                            void* user);
ORVA_API uint32_t ORVA_REGISTER_FILE_SNAPSHOT_STREAM_CALLBACK(void* file, ORVA_FILE_SNAPSHOT_STREAM_CALLBACK callback,
                                                              void* user);

/* ---- Video and audio settings */

/* Deinterlacing changes the frames themselves. Methods: 0 blend, 1 motion adaptive, 2 interpolate, 3 double the rows.
 */
ORVA_API uint32_t ORVA_GET_VIDEO_FILE_DEINTERLACE(void* file, uint32_t* on);
ORVA_API uint32_t ORVA_SET_VIDEO_FILE_DEINTERLACE(void* file, uint32_t on);
ORVA_API uint32_t ORVA_GET_VIDEO_FILE_DEINTERLACE_TYPE(void* file, uint32_t* method);
ORVA_API uint32_t ORVA_SET_VIDEO_FILE_DEINTERLACE_TYPE(void* file, uint32_t method);
/* The rest changes only the window. The part of the frame that it shows, in pixels; a size of 0: all. */
ORVA_API uint32_t ORVA_GET_VIDEO_FILE_REGION_DISPLAY(void* file, uint32_t* x, uint32_t* y, uint32_t* width,
                                                     uint32_t* height);
ORVA_API uint32_t ORVA_SET_VIDEO_FILE_REGION_DISPLAY(void* file, uint32_t x, uint32_t y, uint32_t width,
                                                     uint32_t height);
ORVA_API uint32_t ORVA_GET_VIDEO_FILE_MIRROR(void* file, uint32_t* horizontal, uint32_t* vertical);
ORVA_API uint32_t ORVA_SET_VIDEO_FILE_MIRROR(void* file, uint32_t horizontal, uint32_t vertical);
/* x << 12 | y shows the video as x : y, any other value but 0 in its own shape; 0 leaves it to `stretch`. */
ORVA_API uint32_t ORVA_GET_VIDEO_FILE_ASPECT_RATIO(void* file, uint32_t* ratio);
ORVA_API uint32_t ORVA_SET_VIDEO_FILE_ASPECT_RATIO(void* file, uint32_t ratio);
/* 0 to 255; 128 changes nothing. ORVA_STATUS_FAILED for other values. */
ORVA_API uint32_t ORVA_GET_VIDEO_FILE_BRIGHTNESS(void* file, uint32_t* value);
ORVA_API uint32_t ORVA_SET_VIDEO_FILE_BRIGHTNESS(void* file, uint32_t value);
ORVA_API uint32_t ORVA_GET_VIDEO_FILE_CONTRAST(void* file, uint32_t* value);
ORVA_API uint32_t ORVA_SET_VIDEO_FILE_CONTRAST(void* file, uint32_t value);
ORVA_API uint32_t ORVA_GET_VIDEO_FILE_HUE(void* file, uint32_t* value);
ORVA_API uint32_t ORVA_SET_VIDEO_FILE_HUE(void* file, uint32_t value);
ORVA_API uint32_t ORVA_GET_VIDEO_FILE_SATURATION(void* file, uint32_t* value);
ORVA_API uint32_t ORVA_SET_VIDEO_FILE_SATURATION(void* file, uint32_t value);
/* layout: ORVA_STEREO_..., at first alternate rows. */
ORVA_API uint32_t ORVA_GET_VIDEO_3D_FILE_DISPLAY_MODE(void* file, uint32_t* layout, uint32_t* swapEyes);
ORVA_API uint32_t ORVA_SET_VIDEO_3D_FILE_DISPLAY_MODE(void* file, uint32_t layout, uint32_t swapEyes);

/* 0: the default device, else its place in the enumeration, from 1. A change while playing is ignored. */
ORVA_API uint32_t ORVA_GET_AUDIO_FILE_SOUND_RENDERER(void* file, uint32_t* number);
ORVA_API uint32_t ORVA_SET_AUDIO_FILE_SOUND_RENDERER(void* file, uint32_t number);
/* 0 to 100, at first 50; -1 mutes. The audio callbacks get the audio as it is in the file. */
ORVA_API uint32_t ORVA_GET_AUDIO_FILE_VOLUME(void* file, int32_t* volume);
ORVA_API uint32_t ORVA_SET_AUDIO_FILE_VOLUME(void* file, int32_t volume);

/* ---- Snapshots */

/* Saves the newest frame before the call returns; before the first frame, nothing. An asynchronous request takes the
 * newest frame only if no other such request has, and otherwise waits in a queue that each frame serves once.
 * The name must contain BMP, or for the JPG forms JPG, PNG, TIF or WEBP; quality is 0 to 100. A crop or output size of
 * 0 is the frame's own. A 3D player writes "name_L.EXT" and "name_R.EXT". ORVA_STATUS_FAILED when no file was written.
 */
ORVA_API uint32_t ORVA_SNAPSHOT_FILE_BMP(void* file, const char* fileName, uint32_t asynchronous, uint32_t reserved);
ORVA_API uint32_t ORVA_SNAPSHOT_FILE_BMP_EX(void* file, const char* fileName, uint32_t cropX, uint32_t cropY,
                                            uint32_t cropWidth, uint32_t cropHeight, uint32_t outputWidth,
                                            uint32_t outputHeight, uint32_t asynchronous, uint32_t reserved);
ORVA_API uint32_t ORVA_SNAPSHOT_FILE_JPG(void* file, const char* fileName, uint32_t quality, uint32_t asynchronous,
                                         uint32_t reserved);
ORVA_API uint32_t ORVA_SNAPSHOT_FILE_JPG_EX(void* file, const char* fileName, uint32_t cropX, uint32_t cropY,
                                            uint32_t cropWidth, uint32_t cropHeight, uint32_t outputWidth,
                                            uint32_t outputHeight, uint32_t quality, uint32_t asynchronous,
                                            uint32_t reserved);

/* ---- Packets and tags. Reading them does not disturb playback. */

/* Packets count from 0 in decode order, and are read fastest in that order. H.264 and H.265 come as Annex B with the
 * parameter sets before every key frame, AAC without ADTS. *size is the capacity of `buffer` on entry and the packet's
 * size on return; with a null buffer only size, flag and time are read. `time`, the presentation time, and `isKeyFrame`
 * may be null. ORVA_STATUS_BUFFER_TOO_SMALL; ORVA_STATUS_FAILED past the last packet; ORVA_STATUS_NOT_SUPPORTED for a
 * codec without an ORVA_VIDEO_ or ORVA_AUDIO_ number, and for raw video. */
ORVA_API uint32_t ORVA_GET_VIDEO_FILE_STREAM_BUFFER(void* file, uint32_t number, uint8_t* buffer, uint32_t* size,
                                                    uint32_t* isKeyFrame, double* time);
ORVA_API uint32_t ORVA_GET_AUDIO_FILE_STREAM_BUFFER(void* file, uint32_t number, uint8_t* buffer, uint32_t* size,
                                                    double* time);
ORVA_API uint32_t ORVA_GET_METADATA_FILE_DATA_BUFFER(void* file, uint32_t number, uint8_t* buffer, uint32_t* size,
                                                     double* time);
/* The texts are the player's, valid until it is destroyed, and empty where the file has none; any may be null. If the
 * file has a thumbnail and a name is given, it is saved under that name with ".jpg" or ".png" added. */
ORVA_API uint32_t ORVA_GET_METADATA_FILE_HEADER(void* file, const char** title, const char** artist, const char** genre,
                                                const char** year, const char** comment, const char* thumbnailName);
ORVA_API uint32_t ORVA_GET_METADATA_FILE_HEADER_W(void* file, const char16_t** title, const char16_t** artist,
                                                  const char16_t** genre, const char16_t** year,
                                                  const char16_t** comment, const char16_t* thumbnailName);

#ifdef __cplusplus
}
#endif

#endif

/* Broadcast clients: each receives one network stream, hands its packets and decoded frames to the host, shows and
 * records it, and controls the camera behind it.
 *
 *   create -> register callbacks -> start -> connected callback -> record, snapshot, ... -> stop -> destroy
 *
 * A client has ORVA_CLIENT_STREAMS streams, each with one video and one audio stream of the sender. Stream 0 gets the
 * sender's first; the others stay empty until ORVA_SET_BROADCAST_CLIENT_OUTPUT_STREAMS fills them. Settings last over
 * stops and restarts. A handle that is not a client's gives ORVA_STATUS_INVALID_ARGUMENT, as does a null pointer,
 * unless it is said to be allowed, and a stream number out of range, unless another status is named. */
#ifndef ORVA_BROADCAST_CLIENT_H
#define ORVA_BROADCAST_CLIENT_H

#include "common.h"
#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

enum {
  ORVA_CLIENT_COUNT = 512,               /* client numbers lie below it; they need not be unique */
  ORVA_CLIENTS_WITH_WINDOW_REFRESH = 64, /* from this number on, a resized window is redrawn only by the next frame */
  ORVA_CLIENT_STREAMS = 16,
  ORVA_CLIENT_NO_ID = -1,            /* in place of the id of a sender's stream */
  ORVA_CLIENT_NO_PORT = -1,          /* no Pelco-D connection */
  ORVA_CLIENT_PORT_BYTES = 67,       /* a VISCA port name with its terminator, at most */
  ORVA_CLIENT_PROPERTY_BYTES = 65536 /* a property's value with its terminator, at most */
};

/* ---- Create, start, stop
 *
 * url, with a login as "user:password@" before the host:
 *   rtsp://                        rtsps:// is refused, since its server could not be verified
 *   rtmp:// rtmps://
 *   http:// https://               a transport stream, FLV, an HLS playlist or a file; what is not live is paced
 *   udp:// rtp://                  a transport stream sent to this port, or to this multicast group
 *   tcp://                         a transport stream from a listener
 *   tcpps://address:port           listens for a sender of a transport stream, and for the next when it has gone
 *   srt://                         caller; "?mode=listener" and "streamid=" may follow
 *   ndi:// ndi-hx://               another Orva host, see ndi.h
 *   url=URL                        any of these, or a local file such as an SDP. No other form opens a local file.
 * TLS servers are verified against the system's authorities, or those in the file that SSL_CERT_FILE names.
 *
 * decoderType: ORVA_ENCODER_...; without that vendor's card the start is followed by the fail callback. window: shows
 * stream 0, 0 for none. stretch: 0 keeps the shape of the video between black borders, else it fills the window.
 * aspectRatio: x << 12 | y forces the shape x : y, 0 none. adapter: the local IP address on which udp:// and rtp://
 * receive; null or empty for all. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_CLIENT(uint32_t number, const char* url, void** client, uint32_t decoderType,
                                               uintptr_t window, uint32_t stretch, uint32_t aspectRatio);
ORVA_API uint32_t ORVA_CREATE_BROADCAST_CLIENT_EX(uint32_t number, const char* url, void** client, uint32_t decoderType,
                                                  const char* adapter, uintptr_t window, uint32_t stretch,
                                                  uint32_t aspectRatio);
/* latency: milliseconds; overhead: bandwidth for retransmissions in percent, 5..100. 0 for SRT's defaults, 120 and 25.
 */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_SRT_CLIENT(uint32_t number, const char* url, void** client, uint32_t latency,
                                                   uint32_t overhead, uint32_t decoderType, uintptr_t window,
                                                   uint32_t stretch, uint32_t aspectRatio);
/* Delivers each frame as two eyes of the full frame size: the halves of a stream that is marked as side by side or top
 * and bottom, the same frame twice for any other. With a second window each eye has its own. */
ORVA_API uint32_t ORVA_CREATE_3D_BROADCAST_CLIENT(uint32_t number, const char* url, void** client, uint32_t decoderType,
                                                  uintptr_t window, uint32_t stretch, uint32_t aspectRatio,
                                                  uintptr_t secondWindow, uint32_t secondStretch,
                                                  uint32_t secondAspectRatio);
ORVA_API uint32_t ORVA_CREATE_3D_BROADCAST_CLIENT_EX(uint32_t number, const char* url, void** client,
                                                     uint32_t decoderType, const char* adapter, uintptr_t window,
                                                     uint32_t stretch, uint32_t aspectRatio, uintptr_t secondWindow,
                                                     uint32_t secondStretch, uint32_t secondAspectRatio);
/* Stops the client and waits until its files are finished. Only their done or fail callbacks may come afterwards. */
ORVA_API uint32_t ORVA_DESTROY_BROADCAST_CLIENT(void* client);

enum {
  ORVA_RTSP_UDP = 0 /* TCP if no datagram arrives */,
  ORVA_RTSP_TCP = 1,
  ORVA_RTSP_HTTP_TUNNEL = 2,
  ORVA_RTSP_MULTICAST = 3
};

/* Returns at once, and stops the client first if it runs; the connected or the fail callback tells the outcome. RTSP,
 * RTMP, https:// and url= are tried ten times, a second apart, all others until the stop. A refused login, a wrong or
 * missing SRT passphrase and a missing stream are reported at once. A live sender that comes back with other PIDs or
 * codecs is taken up within a few seconds, with new media information and connected callbacks.
 * ORVA_STATUS_INVALID_ARGUMENT for a window that does not exist.
 *
 * transport: ORVA_RTSP_..., for RTSP only. reconnectMilliseconds: after a failure or a silence of this length, rounded
 * down to seconds, plus one second, the client restarts itself, which ends its recordings; 0 never. delay: milliseconds
 * by which decoding is held back, to even out the network's jitter; packet callbacks and recordings are not delayed. */
ORVA_API uint32_t ORVA_START_BROADCAST_CLIENT(void* client, uint32_t transport, uint32_t reconnectMilliseconds,
                                              uint32_t delay);
/* lowLatency: frames are decoded as they arrive, without waiting for the audio that belongs to them.
 * analysisMilliseconds, probeBytes: how long and how much to read, at most, for the formats of all streams before the
 * connected callback; 0 leaves it to the library. A stream that is found later joins with another connected callback.
 * passphrase: of an encrypted SRT stream, 10 to 79 characters; null or empty for none. ORVA_STATUS_REFUSED for one of
 * another length, or with another protocol. */
ORVA_API uint32_t ORVA_START_BROADCAST_CLIENT_EX(void* client, uint32_t transport, uint32_t reconnectMilliseconds,
                                                 uint32_t videoDelay, uint32_t audioDelay, uint32_t lowLatency,
                                                 uint32_t analysisMilliseconds, uint32_t probeBytes,
                                                 const char* passphrase);
/* Ends the recordings without waiting for their files. Takes less than a second, unless a callback does not return. */
ORVA_API uint32_t ORVA_STOP_BROADCAST_CLIENT(void* client);

/* ---- Callbacks
 *
 * They may call any function of the library; a start or stop takes effect when the callback has returned. Buffers are
 * valid during the call. A null callback removes one. Times are seconds: they begin at CLOCK_MONOTONIC's time of the
 * first packet, and go on evenly where the sender's wrap around or jump.
 *
 * At each stop and restart, on the thread that stops, every callback with a time and a buffer is called once more with
 * the stream ORVA_CLIENT_END_OF_STREAM, 0.0, null and 0; the 3D callback once for each eye. */
#define ORVA_CLIENT_END_OF_STREAM 0xFFFFFFFFu

/* Bits of a callback's result. */
enum { ORVA_CLIENT_DROP = 1, ORVA_CLIENT_NO_DISPLAY = 4 };

#define ORVA_CLIENT_FAIL_OTHER 0x80000000u /* no attempt succeeded, the client was stopped first, or see `status` */
#define ORVA_CLIENT_FAIL_DISCONNECTED 0x80000001u /* the connection has ended; status -10057 */
#define ORVA_CLIENT_FAIL_UNAUTHORIZED 0x80000002u /* status 401 */
#define ORVA_CLIENT_FAIL_NOT_FOUND 0x80000003u    /* status 404 */

typedef uint32_t (*ORVA_CLIENT_MEDIA_INFO_CALLBACK)(void* client, uint32_t count, uint32_t index, int32_t id,
                                                    int32_t program, uint32_t width, uint32_t height, uint32_t reserved,
                                                    double frameRate, uint32_t channels, uint32_t bitsPerSample,
                                                    uint32_t sampleRate, void* user);
typedef void (*ORVA_CLIENT_CONNECTED_CALLBACK)(void* client, uint32_t stream, uint32_t videoFormat, uint32_t width,
                                               uint32_t height, uint32_t reserved, double frameRate,
                                               uint32_t audioFormat, uint32_t channels, uint32_t bitsPerSample,
                                               uint32_t sampleRate, void* user);
typedef void (*ORVA_CLIENT_FAIL_CALLBACK)(void* client, uint32_t stream, uint32_t failure, int32_t status, void* user);
typedef uint32_t (*ORVA_CLIENT_VIDEO_CALLBACK)(void* client, uint32_t stream, double time, uint8_t* buffer,
                                               uint32_t length, uint32_t isKeyFrame, void* user);
typedef uint32_t (*ORVA_CLIENT_BUFFER_CALLBACK)(void* client, uint32_t stream, double time, uint8_t* buffer,
                                                uint32_t length, void* user);
typedef uint32_t (*ORVA_CLIENT_3D_CALLBACK)(void* client, uint32_t stream, uint32_t eye, double time, uint8_t* buffer,
                                            uint32_t length, void* user);
typedef void (*ORVA_CLIENT_FILE_CALLBACK)(void* client, uint32_t stream, const char* fileName, void* user);
typedef void (*ORVA_CLIENT_RECORD_FAIL_CALLBACK)(void* client, uint32_t stream, const char* fileName, uint32_t failure,
                                                 void* user);
typedef void (*ORVA_CLIENT_IMAGE_CALLBACK)(void* client, uint32_t stream, const char* fileName, uint8_t* image,
                                           uint32_t length, void* user);
typedef void (*ORVA_CLIENT_REPLY_CALLBACK)(void* client, uint32_t reserved, const uint8_t* reply, uint32_t length,
                                           void* user);

/* On the receiving thread, once for each video and audio stream of the sender, before the connected callback and again
 * when a stream joins. The values of the other medium are 0. Streams may be selected here. ORVA_CLIENT_DROP ends the
 * list and leaves the selection as it is. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_CLIENT_MEDIAINFO_CALLBACK(void* client,
                                                                    ORVA_CLIENT_MEDIA_INFO_CALLBACK callback,
                                                                    void* user);
/* A stream's format: before its first packet, on the connecting thread, and at each change, on the receiving thread,
 * after the last frame of the old format. A recording started here misses nothing. Before each fail callback it is
 * called with zeros. videoFormat: ORVA_VIDEO_...; codecs without a number, such as Motion JPEG, are reported as
 * ORVA_VIDEO_H264, and are decoded but not recorded. audioFormat: ORVA_AUDIO_...; codecs without a number are delivered
 * as PCM. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_CLIENT_CONNECTED_CALLBACK(void* client,
                                                                    ORVA_CLIENT_CONNECTED_CALLBACK callback,
                                                                    void* user);
/* On the connecting or the receiving thread. failure: ORVA_CLIENT_FAIL_...; status: the sender's, or 0. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_CLIENT_FAIL_CALLBACK(void* client, ORVA_CLIENT_FAIL_CALLBACK callback,
                                                               void* user);
/* Packets in decoding order with their presentation time, on the receiving thread, which they should not hold up. Video
 * begins with a key frame; H.264 and H.265 are Annex B with the parameter sets on every key frame. ORVA_CLIENT_DROP
 * keeps a packet from recording and decoding, ORVA_CLIENT_NO_DISPLAY from decoding unless a decoder callback is
 * registered. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_BROADCAST_CLIENT_CALLBACK(void* client, ORVA_CLIENT_VIDEO_CALLBACK callback,
                                                                void* user);
ORVA_API uint32_t ORVA_REGISTER_AUDIO_BROADCAST_CLIENT_CALLBACK(void* client, ORVA_CLIENT_BUFFER_CALLBACK callback,
                                                                void* user);
/* Tightly packed YV12 frames (for raw NDI see ndi.h) with the overlays of stages 0 and 1, and PCM, in the format that
 * was reported last, on a thread for each stream and medium. What is written into the buffer is shown or played; either
 * result bit prevents that. A callback that is five seconds behind (one with low latency) loses frames up to the next
 * key frame. A stream with neither a window nor a decoder callback is not decoded, except for a snapshot. A 3D client
 * calls the 3D callback in place of the plain one, with eye 0 (left) and then 1. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_DECODER_BROADCAST_CLIENT_CALLBACK(void* client,
                                                                        ORVA_CLIENT_BUFFER_CALLBACK callback,
                                                                        void* user);
ORVA_API uint32_t ORVA_REGISTER_VIDEO_DECODER_3D_BROADCAST_CLIENT_CALLBACK(void* client,
                                                                           ORVA_CLIENT_3D_CALLBACK callback,
                                                                           void* user);
ORVA_API uint32_t ORVA_REGISTER_AUDIO_DECODER_BROADCAST_CLIENT_CALLBACK(void* client,
                                                                        ORVA_CLIENT_BUFFER_CALLBACK callback,
                                                                        void* user);
/* RTSP, NDI and https:// only, on the receiving thread: the side data that an Orva server was fed with a frame, after
 * that frame's packet, and for stream 0 a camera's metadata stream. No such sender has audio metadata. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_METADATA_BROADCAST_CLIENT_CALLBACK(void* client,
                                                                         ORVA_CLIENT_BUFFER_CALLBACK callback,
                                                                         void* user);
ORVA_API uint32_t ORVA_REGISTER_AUDIO_METADATA_BROADCAST_CLIENT_CALLBACK(void* client,
                                                                         ORVA_CLIENT_BUFFER_CALLBACK callback,
                                                                         void* user);
/* A file, also a segment, is finished; on a thread of that file. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_CLIENT_RECORD_DONE_CALLBACK(void* client, ORVA_CLIENT_FILE_CALLBACK callback,
                                                                      void* user);
/* A packet could not be written (ORVA_RECORD_FAIL_...), on the receiving thread; or, in place of the done callback and
 * on its thread, a file was deleted before it was finished. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_CLIENT_RECORD_FAIL_CALLBACK(void* client,
                                                                      ORVA_CLIENT_RECORD_FAIL_CALLBACK callback,
                                                                      void* user);
/* A snapshot is written; on the decoding thread. The stream callback also gets the bytes of its file. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_CLIENT_SNAPSHOT_DONE_CALLBACK(void* client,
                                                                        ORVA_CLIENT_FILE_CALLBACK callback, void* user);
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_CLIENT_SNAPSHOT_STREAM_CALLBACK(void* client,
                                                                          ORVA_CLIENT_IMAGE_CALLBACK callback,
                                                                          void* user);
/* A camera's replies, on the thread of its serial port. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_CLIENT_VISCA_COMMAND_CALLBACK(void* client,
                                                                        ORVA_CLIENT_REPLY_CALLBACK callback,
                                                                        void* user);
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_CLIENT_PELCO_COMMAND_CALLBACK(void* client,
                                                                        ORVA_CLIENT_REPLY_CALLBACK callback,
                                                                        void* user);

/* ---- Recording
 *
 * Video is written as it is received, from the next key frame on. So is audio, unless the container cannot hold it:
 * then it becomes AAC, or PCM in AVI. When the sender changes its video codec or its audio format, a new segment
 * begins. A recording of the stream that is still running is stopped first.
 *
 * File names, offsets (seconds), segment limits (0 for none) and key (may be null) are as for ORVA_START_RECORD.
 * recordMetadata: 1 also writes what the video metadata callback gets, as metadata of `metadataType`, where the
 * container has such a track. ORVA_STATUS_WRONG_STATE before the stream's connected callback; ORVA_STATUS_FAILED when a
 * file cannot be created or cannot hold the video codec. */
ORVA_API uint32_t ORVA_START_BROADCAST_CLIENT_RECORD(void* client, uint32_t stream, const char* fileName,
                                                     double videoOffset, double audioOffset, double segmentSeconds,
                                                     uint32_t segmentKilobytes, uint32_t recordMetadata,
                                                     uint32_t metadataType, const char* key);
/* The same packets into two files. */
ORVA_API uint32_t ORVA_START_BROADCAST_CLIENT_CLONE_RECORD(void* client, uint32_t stream, const char* fileName,
                                                           const char* secondFileName, double videoOffset,
                                                           double audioOffset, double segmentSeconds,
                                                           uint32_t segmentKilobytes, uint32_t recordMetadata,
                                                           uint32_t metadataType, const char* key);
/* growingFile receives the object through which the file can be read while it is written. */
ORVA_API uint32_t ORVA_START_BROADCAST_CLIENT_TIMESHIFT_RECORD(void* client, uint32_t stream, const char* fileName,
                                                               void** growingFile, double videoOffset,
                                                               double audioOffset, uint32_t recordMetadata,
                                                               uint32_t metadataType, const char* key);
/* Waits for the files only when noWait is 0 and milliseconds is not; after ORVA_STATUS_TIMED_OUT they are finished all
 * the same. ORVA_STATUS_FAILED: a file could not be written to its end. */
ORVA_API uint32_t ORVA_STOP_BROADCAST_CLIENT_RECORD(void* client, uint32_t stream, uint32_t noWait,
                                                    uint32_t milliseconds);
/* The pause is cut out of the file, which goes on with the next key frame. */
ORVA_API uint32_t ORVA_PAUSE_BROADCAST_CLIENT_RECORD(void* client, uint32_t stream);
ORVA_API uint32_t ORVA_RESUME_BROADCAST_CLIENT_RECORD(void* client, uint32_t stream);
/* A new file begins with the next key frame. */
ORVA_API uint32_t ORVA_SEGMENT_BROADCAST_CLIENT_RECORD(void* client, uint32_t stream);

/* ---- Snapshots
 *
 * Of the next decoded frame, with the overlays of stages 0 and 1. The file extension chooses the type: BMP or DCM for
 * the BMP forms; JPG, PNG, TIF, DCM or WEBP for the JPG forms, with a quality of 0..100. A 3D client writes "name_L"
 * and "name_R". Crop and output size are pixels, all 0 for the whole frame in its own size. oneAFrame: the call never
 * waits, and each frame serves one such request. Otherwise it waits up to `milliseconds`, and succeeds also when the
 * frame is still to come. ORVA_STATUS_NOT_USABLE while the client is stopped. */
ORVA_API uint32_t ORVA_SNAPSHOT_BROADCAST_CLIENT_BMP(void* client, uint32_t stream, const char* fileName,
                                                     uint32_t oneAFrame, uint32_t milliseconds);
ORVA_API uint32_t ORVA_SNAPSHOT_BROADCAST_CLIENT_BMP_EX(void* client, uint32_t stream, const char* fileName,
                                                        uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
                                                        uint32_t cropHeight, uint32_t outputWidth,
                                                        uint32_t outputHeight, uint32_t oneAFrame,
                                                        uint32_t milliseconds);
ORVA_API uint32_t ORVA_SNAPSHOT_BROADCAST_CLIENT_JPG(void* client, uint32_t stream, const char* fileName,
                                                     uint32_t quality, uint32_t oneAFrame, uint32_t milliseconds);
ORVA_API uint32_t ORVA_SNAPSHOT_BROADCAST_CLIENT_JPG_EX(void* client, uint32_t stream, const char* fileName,
                                                        uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
                                                        uint32_t cropHeight, uint32_t outputWidth,
                                                        uint32_t outputHeight, uint32_t quality, uint32_t oneAFrame,
                                                        uint32_t milliseconds);

/* ---- Streams and their display */

/* Feeds a stream with two of the sender's, by the ids of the media-info callback; either may be ORVA_CLIENT_NO_ID.
 * Window, stretch and aspectRatio are as at the creation, and ignored for stream 0; their pointers may be null. At a
 * connect, stream 0 takes a kept selection only if the sender has several streams of a medium and both ids are set.
 * ORVA_STATUS_FAILED for an id that the sender lacks; ORVA_STATUS_NOT_USABLE while the client is stopped: the selection
 * is kept all the same. */
ORVA_API uint32_t ORVA_GET_BROADCAST_CLIENT_OUTPUT_STREAMS(void* client, uint32_t stream, int32_t* videoId,
                                                           int32_t* audioId, uintptr_t* window, uint32_t* stretch,
                                                           uint32_t* aspectRatio);
ORVA_API uint32_t ORVA_SET_BROADCAST_CLIENT_OUTPUT_STREAMS(void* client, uint32_t stream, int32_t videoId,
                                                           int32_t audioId, uintptr_t window, uint32_t stretch,
                                                           uint32_t aspectRatio);

/* From here to the volume, a stream number out of range gives ORVA_STATUS_NOT_USABLE.
 *
 * Deinterlacing comes before the overlays and the decoder callback. method: as for ORVA_SET_VIDEO_DEINTERLACE_TYPE. */
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_DEINTERLACE(void* client, uint32_t stream, uint32_t* on);
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_DEINTERLACE(void* client, uint32_t stream, uint32_t on);
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_DEINTERLACE_TYPE(void* client, uint32_t stream, uint32_t* method);
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_DEINTERLACE_TYPE(void* client, uint32_t stream, uint32_t method);
/* These change the window only. While the client is stopped, the setters keep the value and return
 * ORVA_STATUS_NOT_USABLE. The region is the part of the frame that is shown, in pixels, all 0 for the whole; its
 * pointers may be null. */
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_REGION_DISPLAY(void* client, uint32_t stream, uint32_t* x,
                                                                 uint32_t* y, uint32_t* width, uint32_t* height);
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_REGION_DISPLAY(void* client, uint32_t stream, uint32_t x, uint32_t y,
                                                                 uint32_t width, uint32_t height);
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_MIRROR(void* client, uint32_t stream, uint32_t* horizontal,
                                                         uint32_t* vertical);
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_MIRROR(void* client, uint32_t stream, uint32_t horizontal,
                                                         uint32_t vertical);
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_ASPECT_RATIO(void* client, uint32_t stream, uint32_t* ratio);
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_ASPECT_RATIO(void* client, uint32_t stream, uint32_t ratio);
/* Likewise: 0..255 with 128 neutral; ORVA_KEEP changes nothing. One that was never set can be read only while the
 * client is started. */
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_BRIGHTNESS(void* client, uint32_t stream, uint32_t* value);
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_BRIGHTNESS(void* client, uint32_t stream, uint32_t value);
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_CONTRAST(void* client, uint32_t stream, uint32_t* value);
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_CONTRAST(void* client, uint32_t stream, uint32_t value);
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_HUE(void* client, uint32_t stream, uint32_t* value);
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_HUE(void* client, uint32_t stream, uint32_t value);
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_SATURATION(void* client, uint32_t stream, uint32_t* value);
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_SATURATION(void* client, uint32_t stream, uint32_t value);
/* Audio is played for a stream that has a window or an audio decoder callback. number: 0 the default sound card, else
 * its place in the enumeration of sound renderers, from 1. volume: 0..100, at first 50; -1 mutes. */
ORVA_API uint32_t ORVA_GET_AUDIO_BROADCAST_CLIENT_SOUND_RENDERER(void* client, uint32_t stream, uint32_t* number);
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_CLIENT_SOUND_RENDERER(void* client, uint32_t stream, uint32_t number);
ORVA_API uint32_t ORVA_GET_AUDIO_BROADCAST_CLIENT_VOLUME(void* client, uint32_t stream, int32_t* volume);
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_CLIENT_VOLUME(void* client, uint32_t stream, int32_t volume);

/* How a 3D client with one window shows the eyes: ORVA_STEREO_..., at first alternate rows. A started client refuses
 * any other layout with ORVA_STATUS_FAILED. */
ORVA_API uint32_t ORVA_GET_VIDEO_3D_BROADCAST_CLIENT_DISPLAY_MODE(void* client, uint32_t reserved, uint32_t* layout,
                                                                  uint32_t* swapEyes);
ORVA_API uint32_t ORVA_SET_VIDEO_3D_BROADCAST_CLIENT_DISPLAY_MODE(void* client, uint32_t reserved, uint32_t layout,
                                                                  uint32_t swapEyes);

/* On the newest decoded frame and audio; each pointer may be null. isStill: the differences from the frame of the last
 * call sum up to less than the threshold; it is not written while there is no frame. Levels are -100 without audio. */
ORVA_API uint32_t ORVA_DIAGNOSE_VIDEO_BROADCAST_CLIENT_STREAM_STATUS(void* client, uint32_t stream, uint32_t* isStill,
                                                                     uint32_t threshold);
ORVA_API uint32_t ORVA_DIAGNOSE_AUDIO_BROADCAST_CLIENT_STREAM_STATUS(void* client, uint32_t stream,
                                                                     double* leftDecibels, double* rightDecibels);

/* ---- Overlays, as described in overlay.h. Stages 0 and 1 are in the decoder callback's frames and in snapshots, stage
 * 2 only in the window. Recordings have none. */
ORVA_API uint32_t ORVA_MOVE_OSD_BROADCAST_CLIENT_OBJECT(void* client, uint32_t stream, uint32_t object, int32_t x,
                                                        int32_t y, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_GET_OSD_BROADCAST_CLIENT_TEXT_BOUNDARY(void* client, uint32_t stream, uint32_t object,
                                                              const char* text, const char* fontName,
                                                              uint32_t fontStyle, uint32_t fontSize, uint32_t* width,
                                                              uint32_t* height);
ORVA_API uint32_t ORVA_GET_OSD_BROADCAST_CLIENT_TEXT_BOUNDARY_W(void* client, uint32_t stream, uint32_t object,
                                                                const char16_t* text, const char16_t* fontName,
                                                                uint32_t fontStyle, uint32_t fontSize, uint32_t* width,
                                                                uint32_t* height);
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_CLIENT_TEXT(void* client, uint32_t stream, uint32_t object, int32_t x,
                                                     int32_t y, int32_t width, int32_t height, const char* text,
                                                     const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                     uint32_t textColor, uint32_t backgroundColor,
                                                     uint32_t transparency, int32_t textX, int32_t textY,
                                                     uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_CLIENT_TEXT_W(void* client, uint32_t stream, uint32_t object, int32_t x,
                                                       int32_t y, int32_t width, int32_t height, const char16_t* text,
                                                       const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                       uint32_t textColor, uint32_t backgroundColor,
                                                       uint32_t transparency, int32_t textX, int32_t textY,
                                                       uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_CLIENT_TEXT_EX(void* client, uint32_t stream, uint32_t object, int32_t x,
                                                        int32_t y, int32_t width, int32_t height, const char* text,
                                                        const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                        uint32_t textColor, uint32_t backgroundColor,
                                                        uint32_t outlineColor, uint32_t outlineWidth,
                                                        uint32_t transparency, int32_t textX, int32_t textY,
                                                        uint32_t alignment, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_CLIENT_TEXT_EX_W(
    void* client, uint32_t stream, uint32_t object, int32_t x, int32_t y, int32_t width, int32_t height,
    const char16_t* text, const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
    uint32_t backgroundColor, uint32_t outlineColor, uint32_t outlineWidth, uint32_t transparency, int32_t textX,
    int32_t textY, uint32_t alignment, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_CLIENT_PICTURE(void* client, uint32_t stream, uint32_t object, int32_t x,
                                                        int32_t y, int32_t width, int32_t height, const char* fileName,
                                                        uint32_t transparency, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_CLIENT_BUFFER(void* client, uint32_t stream, uint32_t object, int32_t x,
                                                       int32_t y, int32_t targetWidth, int32_t targetHeight,
                                                       uint32_t colorSpace, const uint8_t* buffer, uint32_t width,
                                                       uint32_t height, uint32_t stride, uint32_t alpha,
                                                       uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel,
                                                       uint32_t removeSpill, int32_t spillThreshold,
                                                       const uint8_t* mask, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_CLIENT_BUFFER_EX(
    void* client, uint32_t stream, uint32_t object, int32_t x, int32_t y, int32_t targetWidth, int32_t targetHeight,
    uint32_t colorSpace, const uint8_t* buffer, uint32_t width, uint32_t height, uint32_t stride, uint32_t cropX,
    uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t borderColor, uint32_t borderWidth, uint32_t alpha,
    uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill, int32_t spillThreshold,
    const uint8_t* mask, uint32_t stage, double duration);

/* ---- Camera control
 *
 * A client has one VISCA and one Pelco-D connection, whatever the index (0..16). They are open while it is started,
 * with the settings of that moment. The getters' pointers may be null.
 *
 * VISCA: address 1..7, or 8 for all cameras; port "COM3" or a device path, null or empty for none. The getter needs
 * ORVA_CLIENT_PORT_BYTES. */
ORVA_API uint32_t ORVA_GET_BROADCAST_CLIENT_VISCA_CONNECTION(void* client, uint32_t index, uint8_t* address, char* port,
                                                             uint32_t* baudRate);
ORVA_API uint32_t ORVA_SET_BROADCAST_CLIENT_VISCA_CONNECTION(void* client, uint32_t index, uint8_t address,
                                                             const char* port, uint32_t baudRate);
/* Pelco-D: port numbers and line settings as for serial ports; at first ORVA_CLIENT_NO_PORT, 9600, 8, 0, 0, 0 and 1. */
ORVA_API uint32_t ORVA_GET_BROADCAST_CLIENT_PELCO_CONNECTION(void* client, uint32_t index, uint8_t* address,
                                                             int32_t* port, uint32_t* baudRate, uint32_t* dataBits,
                                                             uint32_t* parity, uint32_t* stopBits,
                                                             uint32_t* flowControl, uint32_t* reserved);
ORVA_API uint32_t ORVA_SET_BROADCAST_CLIENT_PELCO_CONNECTION(void* client, uint32_t index, uint8_t address,
                                                             int32_t port, uint32_t baudRate, uint32_t dataBits,
                                                             uint32_t parity, uint32_t stopBits, uint32_t flowControl,
                                                             uint32_t reserved);
/* The framing is added where the command lacks it. ORVA_STATUS_NOT_USABLE while the port is not open,
 * ORVA_STATUS_FAILED when the command is malformed or cannot be sent. */
ORVA_API uint32_t ORVA_SET_BROADCAST_CLIENT_VISCA_COMMAND(void* client, uint32_t reserved, const uint8_t* command,
                                                          uint32_t length);
ORVA_API uint32_t ORVA_SET_BROADCAST_CLIENT_PELCO_COMMAND(void* client, uint32_t reserved, const uint8_t* command,
                                                          uint32_t length);

/* The named properties of an NDI sender, or of an RTSP sender by GET_PARAMETER and SET_PARAMETER. A call waits up to
 * five seconds for the reply. The getter's buffer must hold the sender's value: ORVA_CLIENT_PROPERTY_BYTES always do.
 * ORVA_STATUS_NOT_USABLE while the client is stopped, ORVA_STATUS_WRONG_STATE until it is connected, ORVA_STATUS_FAILED
 * when the sender refuses, over RTSP for a name with a colon and for a line break, and for other protocols. */
ORVA_API uint32_t ORVA_GET_BROADCAST_CLIENT_CUSTOM_PROPERTY(void* client, const char* name, char* value);
ORVA_API uint32_t ORVA_SET_BROADCAST_CLIENT_CUSTOM_PROPERTY(void* client, const char* name, const char* value);
/* Sets the property whose name is the command's number to the three values in millionths, joined by points. An Orva
 * server passes them to its PTZ callback. */
ORVA_API uint32_t ORVA_SET_BROADCAST_CLIENT_PTZ_COMMAND(void* client, uint32_t reserved, uint32_t command, double pan,
                                                        double tilt, double zoom);

#ifdef __cplusplus
}
#endif

#endif

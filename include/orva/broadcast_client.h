/** @file
 * Broadcast clients: each receives one network stream, hands its packets and decoded frames to your program, shows and
 * records it, and controls the camera behind it.
 *
 *     create -> register callbacks -> start -> connected callback -> record, snapshot, ... -> stop -> destroy
 *
 * A client has #ORVA_CLIENT_STREAMS streams, each with one video and one audio stream of the sender. Stream 0 gets
 * the sender's first, or the default of an HLS playlist; the others stay empty until
 * ORVA_SET_BROADCAST_CLIENT_OUTPUT_STREAMS() fills them. Settings last over stops and restarts. Display, snapshots and
 * overlays are in broadcast_client_view.h.
 *
 * A handle that is not a client's gives #ORVA_STATUS_INVALID_ARGUMENT, as does a null pointer, unless it is said to
 * be allowed, and a stream number out of range, unless another status is named. */
#ifndef ORVA_BROADCAST_CLIENT_H
#define ORVA_BROADCAST_CLIENT_H

#include "broadcast_client_view.h"
#include "common.h"
#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/** Limits and special values of a client. */
enum {
  ORVA_CLIENT_COUNT = 512,                /**< Client numbers lie below it; they need not be unique. */
  ORVA_CLIENTS_WITH_WINDOW_REFRESH = 512, /**< All of them redraw a window at once when it is resized. */
  ORVA_CLIENT_STREAMS = 16,               /**< Stream numbers lie below it. */
  ORVA_CLIENT_NO_ID = -1,                 /**< In place of the id of a sender's stream or program. */
  ORVA_CLIENT_NO_PORT = -1,               /**< No Pelco-D connection. */
  ORVA_CLIENT_PORT_BYTES = 67,            /**< A VISCA port name with its terminator, at most. */
  ORVA_CLIENT_PROPERTY_BYTES = 65536      /**< A property's value with its terminator, at most. */
};

/** @name Create, start, stop
 * @{ */

/** Creates a client for a URL. Nothing is checked or contacted before the start.
 *
 * | URL | Source |
 * |---|---|
 * | `rtsp://` | RTSP. |
 * | `rtsps://` | RTSP inside TLS, with the media in the same connection. |
 * | `rtmp://`, `rtmps://` | RTMP. |
 * | `http://`, `https://` | A transport stream, FLV, live MP4, an HLS playlist or a file; what is not live is paced. |
 * | `http://`, `https://` | A radio station's `.m3u` or `.pls`, which leads to the first stream that it names. |
 * | `udp://`, `rtp://` | A transport stream sent to this port, or to this multicast group; of several the first. |
 * | `rtp://sender@group:port` | The same, and `udp://`, from one sender of a group, by address or name. |
 * | `tcp://` | A transport stream from a listener. |
 * | `tcpps://address:port` | Listens for a sender of a transport stream, and for the next when it has gone. |
 * | `srt://` | An SRT caller; `?mode=listener`, `streamid=` and `latency=` (ms) may follow. No packet filters (FEC). |
 * | `ndi://`, `ndi-hx://` | Another program with Orva, see ndi.h. |
 * | `url=URL` | Any of these but NDI, or a local file such as an SDP. No other form opens a local file. |
 *
 * TLS servers are verified against the system's authorities, or those in the file that SSL_CERT_FILE names. For
 * `rtsps://` the certificates that a program trusts for ONVIF cameras count, too: see
 * ORVA_CREATE_COMMUNICATION_ONVIF_CLIENT().
 *
 * RTSP and HTTP servers may lead to others, but a public one to no address that only this machine or its network can
 * reach; only what a DASH manifest names is loaded unchecked. Another host than the URL's is never shown the password:
 * RTSP still uses it there for a Digest login.
 * @param number Your number for the client, below #ORVA_CLIENT_COUNT.
 * @param url One of the forms above; white space around it and capitals in its scheme do no harm. A login is
 *   `user:password@` before the host, where `%2F`, `%3F` and `%25` are safest for a slash, a question mark and a
 *   percent sign.
 * @param[out] client The new handle, for ORVA_DESTROY_BROADCAST_CLIENT().
 * @param decoderType #ORVA_ENCODER_SOFTWARE, or the `ORVA_ENCODER_...` of a graphics card. Without that vendor's
 *   card the start is followed by the fail callback.
 * @param window Shows stream 0; 0 for none.
 * @param stretch 0 keeps the shape of the video between black borders; else it fills the window.
 * @param aspectRatio #ORVA_ASPECT_DEFAULT, #ORVA_ASPECT_FRAME, or #ORVA_ASPECT_RATIO to force a shape.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_CLIENT(uint32_t number, const char* url, void** client, uint32_t decoderType,
                                               uintptr_t window, uint32_t stretch, uint32_t aspectRatio);

/** ORVA_CREATE_BROADCAST_CLIENT() with an adapter.
 * @param number,url,client,decoderType,window,stretch,aspectRatio As there.
 * @param adapter The local IP address on which `udp://` and `rtp://` receive; null or empty for all. Other
 *   protocols ignore it.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_CLIENT_EX(uint32_t number, const char* url, void** client, uint32_t decoderType,
                                                  const char* adapter, uintptr_t window, uint32_t stretch,
                                                  uint32_t aspectRatio);

/** ORVA_CREATE_BROADCAST_CLIENT() with the settings of SRT. The passphrase goes to ORVA_START_BROADCAST_CLIENT_EX().
 * @param number,url,client,decoderType,window,stretch,aspectRatio As for the plain client.
 * @param latency Milliseconds in which lost packets can be sent again; 0 for SRT's default, 120, and for more where
 *   that proves too short.
 * @param overhead The bandwidth for retransmission in percent, 5..100; 0 for SRT's default, 25.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_SRT_CLIENT(uint32_t number, const char* url, void** client, uint32_t latency,
                                                   uint32_t overhead, uint32_t decoderType, uintptr_t window,
                                                   uint32_t stretch, uint32_t aspectRatio);

/** Creates a client that delivers each frame as two eyes of the full frame size. They are the halves of a stream
 * that is marked as side by side or top and bottom, and the same frame twice for any other: the second view of a
 * multiview stream is never decoded.
 * @param number,url,client,decoderType,window,stretch,aspectRatio As for ORVA_CREATE_BROADCAST_CLIENT().
 * @param secondWindow,secondStretch,secondAspectRatio Likewise. With a second window each eye has its own; with 0
 *   see ORVA_SET_VIDEO_3D_BROADCAST_CLIENT_DISPLAY_MODE().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_CREATE_3D_BROADCAST_CLIENT(uint32_t number, const char* url, void** client, uint32_t decoderType,
                                                  uintptr_t window, uint32_t stretch, uint32_t aspectRatio,
                                                  uintptr_t secondWindow, uint32_t secondStretch,
                                                  uint32_t secondAspectRatio);

/** ORVA_CREATE_3D_BROADCAST_CLIENT() with an adapter.
 * @param number,url,client,decoderType,window,stretch,aspectRatio As there.
 * @param secondWindow,secondStretch,secondAspectRatio As there.
 * @param adapter As for ORVA_CREATE_BROADCAST_CLIENT_EX().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_CREATE_3D_BROADCAST_CLIENT_EX(uint32_t number, const char* url, void** client,
                                                     uint32_t decoderType, const char* adapter, uintptr_t window,
                                                     uint32_t stretch, uint32_t aspectRatio, uintptr_t secondWindow,
                                                     uint32_t secondStretch, uint32_t secondAspectRatio);

/** Stops the client, waits until its files are finished, and frees it. Only their done or fail callbacks may come
 * afterwards.
 * @param client From a create function.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_BROADCAST_CLIENT(void* client);

/** How RTSP carries the media. */
enum {
  ORVA_RTSP_UDP = 0,         /**< RTP over UDP; TCP if no datagram arrives, or if many get lost. */
  ORVA_RTSP_TCP = 1,         /**< RTP inside the RTSP connection. */
  ORVA_RTSP_HTTP_TUNNEL = 2, /**< Both through HTTP; the URL has the tunnel's port. */
  ORVA_RTSP_MULTICAST = 3    /**< RTP to the server's multicast group. */
};

/** Begins to connect, and returns at once; the connected or the fail callback tells the outcome. A client that runs
 * is stopped first.
 *
 * RTSP, RTMP, `https://` and `url=` are tried ten times, a second apart, all others until the stop: while nobody
 * answers them, no callback comes. A web server that answers ten times without a stream is reported, and still tried. A
 * refused login, a wrong or missing SRT passphrase, a missing stream and other refusals of RTSP are reported at once;
 * of RTMP's only a refused login that the URL has. A live sender that comes back with other PIDs or codecs is taken up
 * within a few seconds, with new media information and connected callbacks. It takes some ten where a PID has another
 * codec and the PMT no new version.
 * @param client From a create function.
 * @param transport For RTSP only: #ORVA_RTSP_UDP, #ORVA_RTSP_TCP, #ORVA_RTSP_HTTP_TUNNEL or #ORVA_RTSP_MULTICAST.
 *   Any other value is UDP.
 * @param reconnectMilliseconds After a failure or a silence of this length, rounded down to seconds, plus one or two
 *   seconds, the client restarts itself, which ends its recordings; 0 for never. `tcpps://`, SIP and WebRTC ignore
 *   it: they wait for the next sender anyway. After a refused login it waits at least half a minute, and longer each
 *   time, because cameras lock accounts.
 * @param delay Milliseconds by which decoding is held back, to even out the network's jitter. Packet callbacks and
 *   recordings are not delayed.
 * @return #ORVA_STATUS_INVALID_ARGUMENT also for a window that does not exist. */
ORVA_API uint32_t ORVA_START_BROADCAST_CLIENT(void* client, uint32_t transport, uint32_t reconnectMilliseconds,
                                              uint32_t delay);

/** ORVA_START_BROADCAST_CLIENT() with the settings for latency, and a passphrase.
 * @param client,transport,reconnectMilliseconds As there.
 * @param videoDelay,audioDelay In milliseconds, as `delay` there.
 * @param lowLatency If not 0, frames are decoded as they arrive, without waiting for the audio that belongs to
 *   them.
 * @param analysisMilliseconds,probeBytes How long and how much to read, at most, for the formats of all streams
 *   before the connected callback; 0 leaves it to the library. A stream that is found later joins with another
 *   connected callback.
 * @param passphrase Of an encrypted SRT stream, 10 to 79 characters; null or empty for none.
 * @return As there; #ORVA_STATUS_REFUSED for a passphrase of another length, or with another protocol. */
ORVA_API uint32_t ORVA_START_BROADCAST_CLIENT_EX(void* client, uint32_t transport, uint32_t reconnectMilliseconds,
                                                 uint32_t videoDelay, uint32_t audioDelay, uint32_t lowLatency,
                                                 uint32_t analysisMilliseconds, uint32_t probeBytes,
                                                 const char* passphrase);

/** Disconnects, and ends the recordings without waiting for their files. It takes less than a second, unless a
 * callback does not return.
 * @param client From a create function.
 * @return 0, also for a stopped client, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP_BROADCAST_CLIENT(void* client);

/** @} */

/** @name The sender's streams
 * @{ */

/** Feeds a stream of the client with two of the sender's. At a connect, and when the sender's streams change, stream 0
 * takes a kept selection only if the sender has several streams of a medium and both ids are set.
 * @param client,stream The client, and its stream from 0.
 * @param videoId,audioId From the media-info callback; either may be #ORVA_CLIENT_NO_ID.
 * @param window,stretch,aspectRatio As for ORVA_CREATE_BROADCAST_CLIENT(); ignored for stream 0.
 * @return #ORVA_STATUS_INVALID_ARGUMENT also for a window that does not exist. #ORVA_STATUS_FAILED for an id that the
 *   sender lacks, and #ORVA_STATUS_NOT_USABLE while the client is stopped: the selection is kept all the same. */
ORVA_API uint32_t ORVA_SET_BROADCAST_CLIENT_OUTPUT_STREAMS(void* client, uint32_t stream, int32_t videoId,
                                                           int32_t audioId, uintptr_t window, uint32_t stretch,
                                                           uint32_t aspectRatio);

/** Reads what ORVA_SET_BROADCAST_CLIENT_OUTPUT_STREAMS() has set. For stream 0 it is what the client has chosen, if the
 * sender has no more than one video and one audio stream.
 * @param client,stream The client, and its stream from 0.
 * @param[out] videoId,audioId The sender's ids, or #ORVA_CLIENT_NO_ID.
 * @param[out] window,stretch,aspectRatio As there; each may be null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_BROADCAST_CLIENT_OUTPUT_STREAMS(void* client, uint32_t stream, int32_t* videoId,
                                                           int32_t* audioId, uintptr_t* window, uint32_t* stretch,
                                                           uint32_t* aspectRatio);

/** @} */

/** @name Callbacks
 * They may call any function of the library; a start or stop takes effect when the callback has returned. Buffers
 * and texts are the library's, and valid during the call. Times are seconds: they begin at CLOCK_MONOTONIC's time
 * of the first packet, and go on evenly where the sender's wrap around or jump.
 *
 * At each stop and restart, every callback with a time and a buffer is called once more, on a thread of the library,
 * with the stream #ORVA_CLIENT_END_OF_STREAM, 0.0, null and 0; the 3D callback once for each eye.
 * @{ */

#define ORVA_CLIENT_END_OF_STREAM 0xFFFFFFFFu /**< In place of the stream, in the last call of a run. */

/** Bits of a callback's result. Either keeps decoded data from being shown or played. */
enum {
  ORVA_CLIENT_DROP = 1,      /**< The packet is neither recorded nor decoded. */
  ORVA_CLIENT_NO_DISPLAY = 4 /**< The packet is not decoded. No effect with a decoder callback. */
};

/** The eyes of a 3D client. */
enum {
  ORVA_CLIENT_LEFT_EYE = 0, /**< Comes first. */
  ORVA_CLIENT_RIGHT_EYE = 1 /**< Follows with the same time. */
};

/** No attempt succeeded, the client was stopped first, or see the callback's `status`. */
#define ORVA_CLIENT_FAIL_OTHER 0x80000000u
#define ORVA_CLIENT_FAIL_DISCONNECTED 0x80000001u /**< The connection has ended; status -10057. */
#define ORVA_CLIENT_FAIL_UNAUTHORIZED 0x80000002u /**< The login or passphrase was refused; status 401. */
#define ORVA_CLIENT_FAIL_NOT_FOUND 0x80000003u    /**< The sender has no such stream; status 404. */

/** Describes one video or audio stream of the sender, on the receiving thread. Streams may be selected here.
 * If the sender has no more than one video and one audio stream, stream 0 keeps the choice only if the callback returns
 * #ORVA_CLIENT_DROP.
 * @param client Where it comes from.
 * @param count,index How many streams the sender has, and which this is, from 0.
 * @param id For ORVA_SET_BROADCAST_CLIENT_OUTPUT_STREAMS().
 * @param program The id of the program to which it belongs, or #ORVA_CLIENT_NO_ID where it goes with each.
 * @param width,height,frameRate In pixels and frames a second; 0 for audio.
 * @param reserved Always 0.
 * @param channels,sampleRate The rate is in Hz; both are 0 for video.
 * @param bitsPerSample Always 16.
 * @param user As registered.
 * @return 0 for the next; #ORVA_CLIENT_DROP ends the list and leaves the selection as it is. */
typedef uint32_t (*ORVA_CLIENT_MEDIA_INFO_CALLBACK)(void* client, uint32_t count, uint32_t index, int32_t id,
                                                    int32_t program, uint32_t width, uint32_t height, uint32_t reserved,
                                                    double frameRate, uint32_t channels, uint32_t bitsPerSample,
                                                    uint32_t sampleRate, void* user);

/** Reports a stream's format. It comes before the first packet, on the connecting thread, and at each change, on the
 * receiving thread, after the last frame of the old format. A recording started here misses nothing. Before each
 * fail callback it is called with zeros.
 * @param client,stream Where it comes from.
 * @param videoFormat #ORVA_VIDEO_H264, #ORVA_VIDEO_H265, #ORVA_VIDEO_MPEG2 or #ORVA_VIDEO_AV1. Codecs without a
 *   number, such as Motion JPEG, are reported as H.264, and are decoded but not recorded.
 * @param width,height,frameRate In pixels and frames a second; 0 without video.
 * @param reserved Always 0.
 * @param audioFormat An `ORVA_AUDIO_...`. Codecs without a number are delivered as #ORVA_AUDIO_PCM.
 * @param channels,bitsPerSample,sampleRate Of the decoded PCM, with the rate in Hz; 0 without audio.
 * @param user As registered. */
typedef void (*ORVA_CLIENT_CONNECTED_CALLBACK)(void* client, uint32_t stream, uint32_t videoFormat, uint32_t width,
                                               uint32_t height, uint32_t reserved, double frameRate,
                                               uint32_t audioFormat, uint32_t channels, uint32_t bitsPerSample,
                                               uint32_t sampleRate, void* user);

/** Reports that the client has not connected or has lost its sender, on the connecting or the receiving thread. A
 * sender counts as lost after ten seconds without media, in a call (webrtc.h, sip.h) after 30, and when the client
 * restarts itself; over SRT and NDI also after five without a sign of life. The connected callback tells when it is
 * back. Once the connection has ended, that needs the start's `reconnectMilliseconds`. RTSP, SRT and NDI end it when
 * the sender gives no sign of life, while other clients go on waiting.
 * @param client Where it comes from.
 * @param stream Always 0.
 * @param failure #ORVA_CLIENT_FAIL_DISCONNECTED, #ORVA_CLIENT_FAIL_UNAUTHORIZED, #ORVA_CLIENT_FAIL_NOT_FOUND or
 *   #ORVA_CLIENT_FAIL_OTHER.
 * @param status The sender's status, as in RTSP and HTTP, or 0; 501 for a URL that the library refuses, and 413 for an
 *   RTSP or HLS sender whose description or first frame has no end.
 * @param user As registered. */
typedef void (*ORVA_CLIENT_FAIL_CALLBACK)(void* client, uint32_t stream, uint32_t failure, int32_t status, void* user);

/** Gets a video packet, in decoding order, on the receiving thread, which it should not hold up. Video begins with a
 * key frame.
 * @param client,stream Where it comes from.
 * @param time The presentation time, in seconds.
 * @param buffer,length The packet and its bytes. H.264 and H.265 are Annex B with the parameter sets on every key
 *   frame.
 * @param isKeyFrame 1 for a key frame, else 0.
 * @param user As registered.
 * @return 0, #ORVA_CLIENT_DROP or #ORVA_CLIENT_NO_DISPLAY. */
typedef uint32_t (*ORVA_CLIENT_VIDEO_CALLBACK)(void* client, uint32_t stream, double time, uint8_t* buffer,
                                               uint32_t length, uint32_t isKeyFrame, void* user);

/** Gets an audio packet, a frame, a block of PCM or metadata; each register function names the thread.
 * @param client,stream Where it comes from.
 * @param time The presentation time, in seconds.
 * @param buffer,length The data and their bytes.
 * @param user As registered.
 * @return 0, #ORVA_CLIENT_DROP or #ORVA_CLIENT_NO_DISPLAY. For metadata it has no effect. */
typedef uint32_t (*ORVA_CLIENT_BUFFER_CALLBACK)(void* client, uint32_t stream, double time, uint8_t* buffer,
                                                uint32_t length, void* user);

/** Gets one eye of a decoded frame, on the stream's decoding thread.
 * @param client,stream Where it comes from.
 * @param eye #ORVA_CLIENT_LEFT_EYE, and then #ORVA_CLIENT_RIGHT_EYE.
 * @param time The presentation time, in seconds.
 * @param buffer,length The frame, as for the video decoder callback, and its bytes.
 * @param user As registered.
 * @return 0; #ORVA_CLIENT_DROP or #ORVA_CLIENT_NO_DISPLAY keeps it from being shown. */
typedef uint32_t (*ORVA_CLIENT_3D_CALLBACK)(void* client, uint32_t stream, uint32_t eye, double time, uint8_t* buffer,
                                            uint32_t length, void* user);

/** Reports a recording or a snapshot that is finished; each register function names the thread.
 * @param client,stream Where it comes from.
 * @param fileName Its path, but with a recording's `%` placeholders not filled in (see ORVA_START_SHARE_RECORD()).
 * @param user As registered. */
typedef void (*ORVA_CLIENT_FILE_CALLBACK)(void* client, uint32_t stream, const char* fileName, void* user);

/** Reports a fault of a recording. That a file has begun to lose packets comes on the receiving thread, once until it
 * takes them again; that a file is incomplete, on that of the done callback, before it or, if there is nothing of the
 * file, in its place.
 * @param client,stream Where it comes from.
 * @param fileName The path of the file.
 * @param failure #ORVA_RECORD_FAIL_WRITE or another `ORVA_RECORD_FAIL_...`.
 * @param user As registered. */
typedef void (*ORVA_CLIENT_RECORD_FAIL_CALLBACK)(void* client, uint32_t stream, const char* fileName, uint32_t failure,
                                                 void* user);

/** Gets a snapshot that has been written, on the thread that has encoded it.
 * @param client,stream Where it comes from.
 * @param fileName Its path.
 * @param image,length The content of that file, and its bytes.
 * @param user As registered. */
typedef void (*ORVA_CLIENT_IMAGE_CALLBACK)(void* client, uint32_t stream, const char* fileName, uint8_t* image,
                                           uint32_t length, void* user);

/** Gets a camera's reply, on the thread of its serial port.
 * @param client Where it comes from.
 * @param reserved Always 0.
 * @param reply,length What has arrived, and its bytes.
 * @param user As registered. */
typedef void (*ORVA_CLIENT_REPLY_CALLBACK)(void* client, uint32_t reserved, const uint8_t* reply, uint32_t length,
                                           void* user);

/** Registers for the list of the sender's streams. It comes before the connected callback, and again when a stream
 * joins.
 * @param client From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_CLIENT_MEDIAINFO_CALLBACK(void* client,
                                                                    ORVA_CLIENT_MEDIA_INFO_CALLBACK callback,
                                                                    void* user);

/** Registers for the format of each stream, which also tells that the client is connected.
 * @param client From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_CLIENT_CONNECTED_CALLBACK(void* client,
                                                                    ORVA_CLIENT_CONNECTED_CALLBACK callback,
                                                                    void* user);

/** Registers for failed and lost connections.
 * @param client From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_CLIENT_FAIL_CALLBACK(void* client, ORVA_CLIENT_FAIL_CALLBACK callback,
                                                               void* user);

/** Registers for the video packets as they are received.
 * @param client From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_BROADCAST_CLIENT_CALLBACK(void* client, ORVA_CLIENT_VIDEO_CALLBACK callback,
                                                                void* user);

/** Registers for the audio packets as they are received. They come on the receiving thread, which the callback
 * should not hold up.
 * @param client From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_AUDIO_BROADCAST_CLIENT_CALLBACK(void* client, ORVA_CLIENT_BUFFER_CALLBACK callback,
                                                                void* user);

/** Registers for the decoded frames, which come on a thread of each stream. They are tightly packed YV12 (for raw
 * NDI see ndi.h) in the size that was reported last, with the overlays up to #ORVA_OSD_STAGE_RECORDED. What is
 * written into the buffer is shown.
 *
 * A callback or a machine that is too slow for the stream misses frames after some seconds, so that the others stay
 * with the sound. One that is busy for a moment misses none. A stream with neither a window nor a decoder callback is
 * not decoded, except for a snapshot.
 * @param client From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_DECODER_BROADCAST_CLIENT_CALLBACK(void* client,
                                                                        ORVA_CLIENT_BUFFER_CALLBACK callback,
                                                                        void* user);

/** Registers for the eyes of a 3D client, which calls this callback in place of the plain one.
 * @param client From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_DECODER_3D_BROADCAST_CLIENT_CALLBACK(void* client,
                                                                           ORVA_CLIENT_3D_CALLBACK callback,
                                                                           void* user);

/** Registers for the decoded PCM, in the format that was reported last. It comes on an audio thread of each stream.
 * What is written into the buffer is played.
 * @param client From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_AUDIO_DECODER_BROADCAST_CLIENT_CALLBACK(void* client,
                                                                        ORVA_CLIENT_BUFFER_CALLBACK callback,
                                                                        void* user);

/** Registers for the side data that an Orva server was fed with a frame, and on stream 0 for a camera's metadata
 * stream. They come on the receiving thread, side data after their frame's packet, and only with RTSP, NDI and
 * `https://`.
 * @param client From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_METADATA_BROADCAST_CLIENT_CALLBACK(void* client,
                                                                         ORVA_CLIENT_BUFFER_CALLBACK callback,
                                                                         void* user);

/** Registers a callback that never gets data, since no sender has audio metadata. Only its end-of-stream call comes.
 * @param client From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_AUDIO_METADATA_BROADCAST_CLIENT_CALLBACK(void* client,
                                                                         ORVA_CLIENT_BUFFER_CALLBACK callback,
                                                                         void* user);

/** Registers for each file of a recording, also a segment, that is finished. It comes on a thread of that file.
 * @param client From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_CLIENT_RECORD_DONE_CALLBACK(void* client, ORVA_CLIENT_FILE_CALLBACK callback,
                                                                      void* user);

/** Registers for the faults of recordings.
 * @param client From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_CLIENT_RECORD_FAIL_CALLBACK(void* client,
                                                                      ORVA_CLIENT_RECORD_FAIL_CALLBACK callback,
                                                                      void* user);

/** Registers for the names of snapshots, which come on the thread that encodes them. One that fails calls no callback.
 * @param client From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_CLIENT_SNAPSHOT_DONE_CALLBACK(void* client,
                                                                        ORVA_CLIENT_FILE_CALLBACK callback, void* user);

/** Registers for the bytes of snapshots, which come after the done callback.
 * @param client From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_CLIENT_SNAPSHOT_STREAM_CALLBACK(void* client,
                                                                          ORVA_CLIENT_IMAGE_CALLBACK callback,
                                                                          void* user);

/** Registers for the VISCA camera's replies: one whole reply in each call, with its header and terminator.
 * @param client From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_CLIENT_VISCA_COMMAND_CALLBACK(void* client,
                                                                        ORVA_CLIENT_REPLY_CALLBACK callback,
                                                                        void* user);

/** Registers for the Pelco-D camera's replies, with the bytes as they arrive: a reply may come in pieces.
 * @param client From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_CLIENT_PELCO_COMMAND_CALLBACK(void* client,
                                                                        ORVA_CLIENT_REPLY_CALLBACK callback,
                                                                        void* user);

/** @} */

/** @name Recording
 * Video is written as it is received, from the next key frame on. Audio comes with it, and goes on alone where no
 * picture has come for five seconds, as from a peer whose camera is off. It is written as it is received, too, unless
 * the container cannot hold it, or its codec has no number, as E-AC-3 and HE-AAC: then it becomes AAC. But AVI, WAV and
 * WMA always get PCM, DICOM AAC, and MP3 files MP3.
 *
 * A new segment begins at the key frame with which the sender changes its video codec, in DICOM also the frame size. So
 * it does at the next key frame after a change of the audio codec or its sample rate; and of the channels, unless the
 * audio is AC-3, MP2 or MP3, or became AAC as above. The new audio in front of that key frame is converted for the old
 * segment if it comes in a transport stream, and is missing otherwise.
 *
 * The end of a call (webrtc.h, sip.h) ends its recordings, since the next caller may be somebody else.
 *
 * A start first stops the recording of that stream that is still running. Without a recording, the stop, pause, resume
 * and segment calls do nothing and return 0.
 * @{ */

/** Starts to record a stream.
 * @param client,stream The client, and its stream from 0.
 * @param fileName Its extension chooses the container, as for ORVA_START_RECORD().
 * @param videoOffset,audioOffset In seconds, as there.
 * @param segmentSeconds,segmentKilobytes The length and size after which a new file begins, as there; 0 for no
 *   limit.
 * @param recordMetadata 1 also writes what the video metadata callback gets, where the container has such a track.
 * @param reserved No effect.
 * @param key Encrypts the file, as for ORVA_START_RECORD(); may be null.
 * @return #ORVA_STATUS_WRONG_STATE before the stream's connected callback and while the sender is lost;
 *   #ORVA_STATUS_FAILED when a file cannot be created or cannot hold the video codec; #ORVA_STATUS_INVALID_ARGUMENT
 *   also for an empty name. */
ORVA_API uint32_t ORVA_START_BROADCAST_CLIENT_RECORD(void* client, uint32_t stream, const char* fileName,
                                                     double videoOffset, double audioOffset, double segmentSeconds,
                                                     uint32_t segmentKilobytes, uint32_t recordMetadata,
                                                     uint32_t reserved, const char* key);

/** ORVA_START_BROADCAST_CLIENT_RECORD() with the same packets in two files.
 * @param client,stream The client, and its stream from 0.
 * @param fileName,secondFileName As there; one of the two may be null or empty.
 * @param videoOffset,audioOffset,segmentSeconds,segmentKilobytes,recordMetadata,reserved,key As there.
 * @return As there. */
ORVA_API uint32_t ORVA_START_BROADCAST_CLIENT_CLONE_RECORD(void* client, uint32_t stream, const char* fileName,
                                                           const char* secondFileName, double videoOffset,
                                                           double audioOffset, double segmentSeconds,
                                                           uint32_t segmentKilobytes, uint32_t recordMetadata,
                                                           uint32_t reserved, const char* key);

/** ORVA_START_BROADCAST_CLIENT_RECORD() for a file that is played while it is written. Only
 * ORVA_SEGMENT_BROADCAST_CLIENT_RECORD() begins another file, and the sender with what begins a new segment elsewhere.
 * @param client,stream The client, and its stream from 0.
 * @param fileName,videoOffset,audioOffset,recordMetadata,reserved,key As for the plain recording.
 * @param[out] growingFile What ORVA_OPEN_TIMESHIFT_FILE_EX() takes.
 * @return As the plain recording. */
ORVA_API uint32_t ORVA_START_BROADCAST_CLIENT_TIMESHIFT_RECORD(void* client, uint32_t stream, const char* fileName,
                                                               void** growingFile, double videoOffset,
                                                               double audioOffset, uint32_t recordMetadata,
                                                               uint32_t reserved, const char* key);

/** Ends a recording.
 * @param client,stream The client, and its stream from 0.
 * @param noWait If not 0, the call returns at once.
 * @param milliseconds How long it waits for the files otherwise; with 0 not at all.
 * @return #ORVA_STATUS_TIMED_OUT when the wait ends first: the files are finished all the same. #ORVA_STATUS_FAILED
 *   when an awaited file could not be written to its end. */
ORVA_API uint32_t ORVA_STOP_BROADCAST_CLIENT_RECORD(void* client, uint32_t stream, uint32_t noWait,
                                                    uint32_t milliseconds);

/** Pauses a recording. The pause is cut out of the file.
 * @param client,stream The client, and its stream from 0.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_PAUSE_BROADCAST_CLIENT_RECORD(void* client, uint32_t stream);

/** Ends a pause: the file goes on with the next key frame.
 * @param client,stream The client, and its stream from 0.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_RESUME_BROADCAST_CLIENT_RECORD(void* client, uint32_t stream);

/** Makes a recording begin a new file with the next key frame.
 * @param client,stream The client, and its stream from 0.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SEGMENT_BROADCAST_CLIENT_RECORD(void* client, uint32_t stream);

/** @} */

/** @name Camera control over serial ports
 * A client has one VISCA and one Pelco-D connection. They are open while it is started, with the settings of that
 * moment; a port that doesn't open is logged, and the client runs without it.
 * @{ */

/** A special VISCA address. */
enum { ORVA_VISCA_ALL_CAMERAS = 8 /**< Every camera on the line. */ };

/** Sets the VISCA connection for the next start. It has 8 data bits, no parity and one stop bit. The clients of several
 * cameras on one line name the same port and rate.
 * @param client From a create function.
 * @param index 0..16; all name the same connection.
 * @param address 1..7, or #ORVA_VISCA_ALL_CAMERAS.
 * @param port "COM3" for port 3 of serial.h, or a device path; null or empty, as at first, for none.
 * @param baudRate In bit/s; at first 0.
 * @return #ORVA_STATUS_INVALID_ARGUMENT also for a port name of #ORVA_CLIENT_PORT_BYTES or more. */
ORVA_API uint32_t ORVA_SET_BROADCAST_CLIENT_VISCA_CONNECTION(void* client, uint32_t index, uint8_t address,
                                                             const char* port, uint32_t baudRate);

/** Reads what ORVA_SET_BROADCAST_CLIENT_VISCA_CONNECTION() has set.
 * @param client From a create function.
 * @param index 0..16; all name the same connection.
 * @param[out] address,baudRate As there; each may be null.
 * @param[out] port A buffer of #ORVA_CLIENT_PORT_BYTES, or null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_BROADCAST_CLIENT_VISCA_CONNECTION(void* client, uint32_t index, uint8_t* address, char* port,
                                                             uint32_t* baudRate);

/** Sets the Pelco-D connection for the next start.
 * @param client From a create function.
 * @param index 0..16; all name the same connection.
 * @param address The camera's, 0..255.
 * @param port A port number of serial.h, or as at first #ORVA_CLIENT_NO_PORT.
 * @param baudRate,dataBits,parity,stopBits,flowControl As for ORVA_CREATE_SERIAL_PELCO_PORT(); at first 9600, 8,
 *   #ORVA_PARITY_NONE, #ORVA_STOP_BITS_ONE and #ORVA_FLOW_NONE.
 * @param reserved Only kept for the getter; at first 1.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_BROADCAST_CLIENT_PELCO_CONNECTION(void* client, uint32_t index, uint8_t address,
                                                             int32_t port, uint32_t baudRate, uint32_t dataBits,
                                                             uint32_t parity, uint32_t stopBits, uint32_t flowControl,
                                                             uint32_t reserved);

/** Reads what ORVA_SET_BROADCAST_CLIENT_PELCO_CONNECTION() has set.
 * @param client From a create function.
 * @param index 0..16; all name the same connection.
 * @param[out] address,port,baudRate,dataBits,parity,stopBits,flowControl,reserved As there; each may be null.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_BROADCAST_CLIENT_PELCO_CONNECTION(void* client, uint32_t index, uint8_t* address,
                                                             int32_t* port, uint32_t* baudRate, uint32_t* dataBits,
                                                             uint32_t* parity, uint32_t* stopBits,
                                                             uint32_t* flowControl, uint32_t* reserved);

/** Sends a VISCA command.
 * @param client From a create function.
 * @param reserved No effect.
 * @param command,length The command and its bytes. The header and the terminator are added where it lacks them.
 * @return #ORVA_STATUS_NOT_USABLE while the port is not open; #ORVA_STATUS_FAILED when the command is malformed or
 *   cannot be sent. */
ORVA_API uint32_t ORVA_SET_BROADCAST_CLIENT_VISCA_COMMAND(void* client, uint32_t reserved, const uint8_t* command,
                                                          uint32_t length);

/** Sends a Pelco-D command.
 * @param client From a create function.
 * @param reserved No effect.
 * @param command,length The two command and two data bytes, which are framed, or a whole valid frame of seven
 *   bytes.
 * @return #ORVA_STATUS_NOT_USABLE while the port is not open; #ORVA_STATUS_FAILED when the command is malformed or
 *   cannot be sent. */
ORVA_API uint32_t ORVA_SET_BROADCAST_CLIENT_PELCO_COMMAND(void* client, uint32_t reserved, const uint8_t* command,
                                                          uint32_t length);

/** @} */

/** @name Properties of the sender
 * The named properties of an NDI sender, or of an RTSP sender by GET_PARAMETER and SET_PARAMETER. With other
 * protocols these calls always fail. A call waits up to five seconds for the reply.
 * @{ */

/** Reads a property of the sender.
 * @param client From a create function.
 * @param name Over RTSP without a colon or a line break; it loses blanks at its ends.
 * @param[out] value A buffer that holds the sender's value: #ORVA_CLIENT_PROPERTY_BYTES always do.
 * @return #ORVA_STATUS_NOT_USABLE while the client is stopped; #ORVA_STATUS_WRONG_STATE until it is connected;
 *   #ORVA_STATUS_FAILED when the sender refuses or doesn't answer, for a text that RTSP can't carry, and for other
 *   protocols. */
ORVA_API uint32_t ORVA_GET_BROADCAST_CLIENT_CUSTOM_PROPERTY(void* client, const char* name, char* value);

/** Sets a property of the sender.
 * @param client From a create function.
 * @param name Over RTSP without a colon or a line break; it loses blanks at its ends.
 * @param value Over RTSP without a line break.
 * @return As ORVA_GET_BROADCAST_CLIENT_CUSTOM_PROPERTY(). */
ORVA_API uint32_t ORVA_SET_BROADCAST_CLIENT_CUSTOM_PROPERTY(void* client, const char* name, const char* value);

/** Sends a PTZ command, which an Orva server passes to its #ORVA_BROADCAST_SERVER_PTZ_CALLBACK. It sets the property
 * whose name is the command's number to the three values in millionths, joined by points.
 * @param client From a create function.
 * @param reserved No effect.
 * @param command Any number on which both programs agree.
 * @param pan,tilt,zoom In units on which they agree; limited to -2147.483648..2147.483647.
 * @return As ORVA_SET_BROADCAST_CLIENT_CUSTOM_PROPERTY(); #ORVA_STATUS_INVALID_ARGUMENT also for NaN. */
ORVA_API uint32_t ORVA_SET_BROADCAST_CLIENT_PTZ_COMMAND(void* client, uint32_t reserved, uint32_t command, double pan,
                                                        double tilt, double zoom);

/** @} */

#ifdef __cplusplus
}
#endif

#endif

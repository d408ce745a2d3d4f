/* Broadcast servers: serve the host's buffers or a capture device to viewers, or publish them to a streaming server. */
#ifndef ORVA_BROADCAST_SERVER_H
#define ORVA_BROADCAST_SERVER_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/* A server speaks one protocol and has a fixed number of sessions, each one stream with its own formats and
 * encoders. Create the server, set the video and audio properties of its sessions, start it, feed the sessions from
 * any threads or attach a capture device, stop, destroy. Properties, callbacks, overlays and sources outlive a stop.
 *
 * Every function returns ORVA_STATUS_INVALID_ARGUMENT for a handle that is no server, for a session that the server
 * doesn't have, and for a null pointer unless null is described. An optional text may be null or empty. Arguments
 * called `reserved` are accepted and have no effect. */
#define ORVA_BROADCAST_SERVERS 64u    /* server numbers */
#define ORVA_BROADCAST_SESSIONS 4096u /* of one server */
#define ORVA_BROADCAST_TRACKS 16u     /* audio tracks of a session, and mixing inputs of a track */
#define ORVA_BROADCAST_LONGEST_KEY 67u
#define ORVA_BROADCAST_PROPERTY_BYTES 65536u

/* The flags of a session. */
enum {
  ORVA_BROADCAST_FLAG_NETWORK = 0x1, /* send; without it packets reach only the callbacks */
  ORVA_BROADCAST_FLAG_ENCODE = 0x2,  /* encode raw input; without it the host feeds packets */
  ORVA_BROADCAST_FLAG_DISPLAY = 0x4, /* preview: decoder callbacks, snapshots, and the window if one is set */
  ORVA_BROADCAST_FLAG_DECODE = 0x8,  /* decode fed packets for the preview */
  ORVA_BROADCAST_FLAG_VIDEO_ONLY = 0x10,
  ORVA_BROADCAST_FLAG_AUDIO_ONLY = 0x20,
  /* Input without a time gets even times from 0, as long as it arrives within two frames or blocks of them. */
  ORVA_BROADCAST_FLAG_VIDEO_USE_IDEAL_TIMESTAMP = 0x40,
  ORVA_BROADCAST_FLAG_AUDIO_USE_IDEAL_TIMESTAMP = 0x80,
  ORVA_BROADCAST_FLAG_VIDEO_TIMER = 0x400, /* a timer sends at the frame rate, repeating or skipping fed frames */
  ORVA_BROADCAST_FLAG_AUDIO_TIMER = 0x800, /* a timer sends audio at its rate, silence when none was fed */
  /* Encode inside the feeding call: no frame is left out. Otherwise threads of the library encode, and a frame that
   * still waits for them is replaced by the next. */
  ORVA_BROADCAST_FLAG_ON_FEEDING_THREAD = 0x2000
};

/* ---- Create and destroy ------------------------------------------------------------------------------------------ */

/* Every create function takes a server `number` 0..63 and writes the handle to *server. It only stores its
 * arguments; ports are opened and connections made by the start. With an `account`, a server demands that login of
 * its viewers, and a publisher presents it. `adapter` is the address or name ("eth0") of the network interface to
 * use. A server listens on IPv4 unless it is given an IPv6 address ("::" for all); a URL has one in brackets.
 *
 * RTSP at rtsp://host:port/<session name or number>, with RTP over UDP, interleaved TCP, or multicast to the
 * optional group `multicastAddress`. httpPort, if not 0, tunnels RTSP through HTTP. With lowLatency viewers start at
 * the next key frame instead of the last one. sessions and port must not be 0. Every audio format can be sent, on
 * several tracks. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_RTSP_SERVER(uint32_t number, uint32_t sessions, void** server,
                                                    const char* account, const char* password, uint32_t port,
                                                    uint32_t httpPort, uint32_t lowLatency,
                                                    const char* multicastAddress, const char* adapter);

/* The same with a transport stream as the one medium of each session. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_RTSP_RAW_UDP_SERVER(uint32_t number, uint32_t sessions, void** server,
                                                            const char* account, const char* password, uint32_t port);

/* RTMP at rtmp://host:port/<folder, else serverName, else "live">/<session name or number>. httpPort, if not 0,
 * serves the same paths as HTTP-FLV. The audio is AAC: ORVA_AUDIO_AAC_ADTS, and ORVA_AUDIO_AAC for the _EX form, as
 * for all RTMP functions below. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_RTMP_SERVER(uint32_t number, uint32_t sessions, void** server,
                                                    const char* account, const char* password, uint32_t port,
                                                    uint32_t httpPort, const char* serverName, const char* folder);
ORVA_API uint32_t ORVA_CREATE_BROADCAST_RTMP_SERVER_EX(uint32_t number, uint32_t sessions, void** server,
                                                       const char* account, const char* password, uint32_t port,
                                                       uint32_t httpPort, const char* serverName, const char* folder);

/* HLS files in `directory`, for a web server to deliver: "<baseName>.m3u8", or with several sessions
 * "<baseName>_<session name or number>.m3u8". A segment ends at the first key frame after segmentMs (at least 1000;
 * 0: 1000). The playlist keeps the last playlistSegments of them (0: 3); older ones are deleted. The audio is
 * ORVA_AUDIO_AAC_ADTS. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_HLS_SERVER(uint32_t number, uint32_t sessions, void** server,
                                                   const char* directory, const char* baseName, uint32_t segmentMs,
                                                   uint32_t reserved1, uint32_t playlistSegments, uint32_t reserved2,
                                                   const char* adapter, uint32_t reserved3, uint32_t reserved4);

/* Publishers, with one session. The start connects to `url`; a publisher that loses its server later reconnects by
 * itself. timeoutMs limits a connect or a write (0: 10000). The audio for MMS is ORVA_AUDIO_MP3. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_RTMP_WEB_PORTAL_SERVER(uint32_t number, const char* url, void** server,
                                                               const char* account, const char* password,
                                                               uint32_t timeoutMs);
ORVA_API uint32_t ORVA_CREATE_BROADCAST_RTMP_WEB_PORTAL_SERVER_EX(uint32_t number, const char* url, void** server,
                                                                  const char* account, const char* password,
                                                                  uint32_t timeoutMs, const char* adapter);
ORVA_API uint32_t ORVA_CREATE_BROADCAST_RTSP_WEB_PORTAL_SERVER(uint32_t number, const char* url, void** server,
                                                               const char* account, const char* password);
ORVA_API uint32_t ORVA_CREATE_BROADCAST_MMS_WEB_PORTAL_SERVER(uint32_t number, const char* url, void** server,
                                                              const char* account, const char* password);

/* RTMP publishers for video services, with the rtmp:// or rtmps:// ingest URL and the stream key that the service
 * shows its users. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_FACEBOOK_RTMP_WEB_PORTAL_SERVER(uint32_t number, const char* ingestUrl,
                                                                        const char* streamKey, void** server,
                                                                        uint32_t timeoutMs);
ORVA_API uint32_t ORVA_CREATE_BROADCAST_FACEBOOK_RTMP_WEB_PORTAL_SERVER_EX(uint32_t number, const char* ingestUrl,
                                                                           const char* streamKey, void** server,
                                                                           uint32_t timeoutMs);
ORVA_API uint32_t ORVA_CREATE_BROADCAST_YOUTUBE_RTMP_WEB_PORTAL_SERVER(uint32_t number, const char* ingestUrl,
                                                                       const char* streamKey, void** server,
                                                                       uint32_t timeoutMs, uint32_t reserved);
ORVA_API uint32_t ORVA_CREATE_BROADCAST_YOUTUBE_RTMP_WEB_PORTAL_SERVER_EX(uint32_t number, const char* ingestUrl,
                                                                          const char* streamKey, void** server,
                                                                          uint32_t timeoutMs, uint32_t reserved);
ORVA_API uint32_t ORVA_CREATE_BROADCAST_TWITCH_RTMP_WEB_PORTAL_SERVER(uint32_t number, const char* ingestUrl,
                                                                      const char* streamKey, void** server,
                                                                      uint32_t timeoutMs);
ORVA_API uint32_t ORVA_CREATE_BROADCAST_TWITCH_RTMP_WEB_PORTAL_SERVER_EX(uint32_t number, const char* ingestUrl,
                                                                         const char* streamKey, void** server,
                                                                         uint32_t timeoutMs);
ORVA_API uint32_t ORVA_CREATE_BROADCAST_KUAISHOU_RTMP_WEB_PORTAL_SERVER(uint32_t number, const char* ingestUrl,
                                                                        const char* streamKey, void** server,
                                                                        uint32_t timeoutMs);
ORVA_API uint32_t ORVA_CREATE_BROADCAST_KUAISHOU_RTMP_WEB_PORTAL_SERVER_EX(uint32_t number, const char* ingestUrl,
                                                                           const char* streamKey, void** server,
                                                                           uint32_t timeoutMs);

/* Both send ORVA_AUDIO_AAC. *playUrl gets the address for viewers, valid until the server is destroyed, or null
 * after a failure: the stream key after the ingest URL, or after playBaseUrl. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_YOUKU_RTMP_WEB_PORTAL_SERVER(uint32_t number, const char* ingestUrl,
                                                                     const char* streamKey, void** server,
                                                                     const char** playUrl);
ORVA_API uint32_t ORVA_CREATE_BROADCAST_YOUKU_RTMP_WEB_PORTAL_SERVER_EX(uint32_t number, const char* ingestUrl,
                                                                        const char* streamKey, const char* playBaseUrl,
                                                                        void** server, const char** playUrl);

/* MPEG transport streams, with one session. The audio is MP2, MP3 or AC3 if set so, else ORVA_AUDIO_AAC_ADTS. The
 * packet identifiers are in 32..8186, and others are replaced; the usual ones are 4096, 256 and 257, and further audio
 * tracks count up from audioPid. An account makes the start fail where the protocol has no login.
 *
 * Datagrams to udp://host:port or rtp://host:port, which may be a multicast group. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_TS_OVER_UDP_SERVER(uint32_t number, const char* url, void** server,
                                                           const char* adapter, uint32_t reserved1, const char* account,
                                                           const char* password, uint32_t reserved2, uint32_t reserved3,
                                                           uint32_t reserved4, uint32_t reserved5, uint32_t pmtPid,
                                                           uint32_t reserved6, uint32_t videoPid, uint32_t audioPid,
                                                           uint32_t reserved7, uint32_t reserved8, uint32_t reserved9);
ORVA_API uint32_t ORVA_CREATE_BROADCAST_TS_OVER_RTP_SERVER(uint32_t number, const char* url, void** server,
                                                           const char* adapter, uint32_t reserved1, const char* account,
                                                           const char* password, uint32_t reserved2, uint32_t reserved3,
                                                           uint32_t reserved4, uint32_t reserved5, uint32_t pmtPid,
                                                           uint32_t reserved6, uint32_t videoPid, uint32_t audioPid,
                                                           uint32_t reserved7, uint32_t reserved8, uint32_t reserved9);

/* Connects to tcp://host:port, and keeps trying until somebody listens there. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_TS_OVER_TCP_PASSIVE_SERVER(
    uint32_t number, const char* url, void** server, uint32_t reserved1, const char* account, const char* password,
    uint32_t reserved2, uint32_t reserved3, uint32_t reserved4, uint32_t pmtPid, uint32_t reserved5, uint32_t videoPid,
    uint32_t audioPid, uint32_t reserved6, uint32_t reserved7, uint32_t reserved8);

/* Listen on `port` of the optional bindAddress, else of all addresses. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_TS_OVER_TCP_SERVER(uint32_t number, void** server, uint32_t port,
                                                           const char* bindAddress, uint32_t reserved1,
                                                           const char* account, const char* password,
                                                           uint32_t reserved2, uint32_t reserved3, uint32_t reserved4,
                                                           uint32_t pmtPid, uint32_t reserved5, uint32_t videoPid,
                                                           uint32_t audioPid, uint32_t reserved6, uint32_t reserved7,
                                                           uint32_t reserved8);
ORVA_API uint32_t ORVA_CREATE_BROADCAST_TS_OVER_HTTP_SERVER(uint32_t number, void** server, uint32_t port,
                                                            const char* bindAddress, uint32_t reserved1,
                                                            const char* account, const char* password,
                                                            uint32_t reserved2, uint32_t reserved3, uint32_t reserved4,
                                                            uint32_t pmtPid, uint32_t reserved5, uint32_t videoPid,
                                                            uint32_t audioPid, uint32_t reserved6, uint32_t reserved7,
                                                            uint32_t reserved8);

/* SRT as a listener, and as a caller of srt://host:port. latencyMs and overheadPercent (5..100, the bandwidth for
 * retransmission) may be 0 for SRT's defaults. The optional passphrase has 10 to 79 characters; a key given to the
 * start takes its place. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_TS_OVER_SRT_SERVER(
    uint32_t number, void** server, uint32_t port, const char* bindAddress, uint32_t reserved1, const char* account,
    const char* password, uint32_t reserved2, uint32_t reserved3, uint32_t reserved4, uint32_t pmtPid,
    uint32_t reserved5, uint32_t videoPid, uint32_t audioPid, uint32_t reserved6, uint32_t reserved7,
    uint32_t reserved8, uint32_t latencyMs, uint32_t overheadPercent, const char* passphrase);
ORVA_API uint32_t ORVA_CREATE_BROADCAST_TS_OVER_SRT_WEB_PORTAL_SERVER(
    uint32_t number, const char* url, void** server, uint32_t reserved1, const char* reserved2, uint32_t reserved3,
    const char* account, const char* password, uint32_t reserved4, uint32_t reserved5, uint32_t reserved6,
    uint32_t pmtPid, uint32_t reserved7, uint32_t videoPid, uint32_t audioPid, uint32_t reserved8, uint32_t reserved9,
    uint32_t reserved10, uint32_t latencyMs, uint32_t overheadPercent);

/* Stops the server and detaches its sources. No callback begins after it has returned. */
ORVA_API uint32_t ORVA_DESTROY_BROADCAST_SERVER(void* server);

/* 1 from a create under this number until a server with this number is destroyed, else 0. */
ORVA_API uint32_t ORVA_GET_BROADCAST_SERVER_STATUS(uint32_t number, uint32_t* isInUse);

/* ---- Start and stop ---------------------------------------------------------------------------------------------- */

/* Starts all sessions whose video property has been set, after stopping a server that runs. A publisher blocks until
 * it is connected. The optional key is SRT's passphrase, and stays in force for later starts without one.
 *
 * ORVA_STATUS_REFUSED: a port is taken, a publisher's server can't be reached or refuses the login, a codec doesn't
 * fit the protocol, or the protocol can't enforce the key or the account. The sessions then run without a network
 * until the next stop or start. After all other failures nothing runs:
 *
 * ORVA_STATUS_INVALID_ARGUMENT: the key is too long, or a session's formats don't suit its flags.
 * ORVA_STATUS_NO_ENCODER. ORVA_STATUS_END: no preview renderer. ORVA_STATUS_WRONG_STATE: the URL is unusable, or the
 * call comes from a callback of the running server. */
ORVA_API uint32_t ORVA_START_BROADCAST_SERVER(void* server, const char* key);

/* Disconnects the viewers and drops what the delay queues hold. Inside a callback, or when a callback has been stuck
 * for two seconds, it returns early and the stop completes in the background. */
ORVA_API uint32_t ORVA_STOP_BROADCAST_SERVER(void* server);

/* ---- Properties -------------------------------------------------------------------------------------------------- */

/* The format of the stream, the encoder, the preview window (0: none) and the ORVA_BROADCAST_FLAG_... bits; also
 * needed for an audio-only session. The values are those of ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY and its _EX form;
 * the plain form resets the others to their defaults. mode: rate control 0..4, quality: 0..10000, bitRate: bit/s,
 * gop: frames from key frame to key frame. The setters return ORVA_STATUS_FAILED while the session runs. */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(void* server, uint32_t session, uint32_t encoderType,
                                                           uint32_t encoderFormat, uint32_t colorSpace, uint32_t width,
                                                           uint32_t height, double frameRate, uint32_t mode,
                                                           uint32_t quality, uint32_t bitRate, uint32_t gop,
                                                           uint32_t aspectX, uint32_t aspectY, uintptr_t window,
                                                           uint32_t stretch, uint32_t displayMode, uint32_t flags);
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_SERVER_PROPERTY(void* server, uint32_t session, uint32_t* encoderType,
                                                           uint32_t* encoderFormat, uint32_t* colorSpace,
                                                           uint32_t* width, uint32_t* height, double* frameRate,
                                                           uint32_t* mode, uint32_t* quality, uint32_t* bitRate,
                                                           uint32_t* gop, uint32_t* aspectX, uint32_t* aspectY,
                                                           uintptr_t* window, uint32_t* stretch, uint32_t* displayMode,
                                                           uint32_t* flags);
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY_EX(
    void* server, uint32_t session, uint32_t gpu, uint32_t encoderType, uint32_t encoderFormat, uint32_t colorSpace,
    uint32_t width, uint32_t height, double frameRate, uint32_t profile, uint32_t level, uint32_t entropy,
    uint32_t complexity, uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop, uint32_t bFrames,
    uint32_t interleave, uint32_t slices, uint32_t layers, uint32_t sceneCut, uint32_t multiThread,
    uint32_t rateControl1, uint32_t rateControl2, uint32_t qp1, uint32_t qp2, uint32_t vbv1, uint32_t vbv2,
    uint32_t cbr, uint32_t aspectX, uint32_t aspectY, uintptr_t window, uint32_t stretch, uint32_t displayMode,
    uint32_t flags);
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_SERVER_PROPERTY_EX(
    void* server, uint32_t session, uint32_t* gpu, uint32_t* encoderType, uint32_t* encoderFormat, uint32_t* colorSpace,
    uint32_t* width, uint32_t* height, double* frameRate, uint32_t* profile, uint32_t* level, uint32_t* entropy,
    uint32_t* complexity, uint32_t* mode, uint32_t* quality, uint32_t* bitRate, uint32_t* gop, uint32_t* bFrames,
    uint32_t* interleave, uint32_t* slices, uint32_t* layers, uint32_t* sceneCut, uint32_t* multiThread,
    uint32_t* rateControl1, uint32_t* rateControl2, uint32_t* qp1, uint32_t* qp2, uint32_t* vbv1, uint32_t* vbv2,
    uint32_t* cbr, uint32_t* aspectX, uint32_t* aspectY, uintptr_t* window, uint32_t* stretch, uint32_t* displayMode,
    uint32_t* flags);

/* Of the running encoder; ORVA_KEEP leaves a value. Both return ORVA_STATUS_FAILED while the session is stopped. */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_DYNAMIC_PROPERTY_EX(void* server, uint32_t session, uint32_t mode,
                                                                      uint32_t quality, uint32_t bitRate, uint32_t gop);
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_SERVER_DYNAMIC_PROPERTY_EX(void* server, uint32_t session, uint32_t* mode,
                                                                      uint32_t* quality, uint32_t* bitRate,
                                                                      uint32_t* gop);

/* For the next start. Audio is always encoded in software. A protocol that can't carry encoderFormat gets its own,
 * which the getters report. bitRate is in bit/s; 0, as in the plain form, is the codec's choice. The MX form sets
 * 0..16 tracks of one format, the others one. */
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_PROPERTY(void* server, uint32_t session, uint32_t encoderType,
                                                           uint32_t encoderFormat, uint32_t channels, uint32_t bits,
                                                           uint32_t sampleRate);
ORVA_API uint32_t ORVA_GET_AUDIO_BROADCAST_SERVER_PROPERTY(void* server, uint32_t session, uint32_t* encoderType,
                                                           uint32_t* encoderFormat, uint32_t* channels, uint32_t* bits,
                                                           uint32_t* sampleRate);
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_PROPERTY_EX(void* server, uint32_t session, uint32_t encoderType,
                                                              uint32_t encoderFormat, uint32_t channels, uint32_t bits,
                                                              uint32_t sampleRate, uint32_t bitRate);
ORVA_API uint32_t ORVA_GET_AUDIO_BROADCAST_SERVER_PROPERTY_EX(void* server, uint32_t session, uint32_t* encoderType,
                                                              uint32_t* encoderFormat, uint32_t* channels,
                                                              uint32_t* bits, uint32_t* sampleRate, uint32_t* bitRate);
ORVA_API uint32_t ORVA_SET_AUDIO_MX_BROADCAST_SERVER_PROPERTY_EX(void* server, uint32_t session, uint32_t tracks,
                                                                 uint32_t encoderType, uint32_t encoderFormat,
                                                                 uint32_t channels, uint32_t bits, uint32_t sampleRate,
                                                                 uint32_t bitRate);
ORVA_API uint32_t ORVA_GET_AUDIO_MX_BROADCAST_SERVER_PROPERTY_EX(void* server, uint32_t session, uint32_t* tracks,
                                                                 uint32_t* encoderType, uint32_t* encoderFormat,
                                                                 uint32_t* channels, uint32_t* bits,
                                                                 uint32_t* sampleRate, uint32_t* bitRate);

/* The audio output of the preview and the back channel from the next start on, by its number from 1; 0 is the
 * default. */
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_SOUND_RENDERER(void* server, uint32_t session, uint32_t renderer);
ORVA_API uint32_t ORVA_GET_AUDIO_BROADCAST_SERVER_SOUND_RENDERER(void* server, uint32_t session, uint32_t* renderer);

/* Of the preview and the back channel: 0..100, or -1 for mute. It starts at 0. */
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_VOLUME(void* server, uint32_t session, int32_t volume);
ORVA_API uint32_t ORVA_GET_AUDIO_BROADCAST_SERVER_VOLUME(void* server, uint32_t session, int32_t* volume);

/* Cleans fed PCM before it is encoded, from now on. */
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_NOISE_REMOVAL(void* server, uint32_t session, uint32_t isOn);
ORVA_API uint32_t ORVA_GET_AUDIO_BROADCAST_SERVER_NOISE_REMOVAL(void* server, uint32_t session, uint32_t* isOn);

/* isDelivering is 1 when the network took the last packet, and 0 before the first one and while a publisher has no
 * server. bitRate is the bit/s sent to all viewers in the last second; droppedPackets counts what viewers that fell
 * behind have lost since the start. All are 0 while stopped. */
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_SERVER_NETWORK_QOS_STATUS(void* server, uint32_t session,
                                                                     uint32_t* isDelivering, uint32_t* bitRate,
                                                                     uint32_t* droppedPackets);
ORVA_API uint32_t ORVA_GET_AUDIO_BROADCAST_SERVER_NETWORK_QOS_STATUS(void* server, uint32_t session,
                                                                     uint32_t* isDelivering, uint32_t* bitRate,
                                                                     uint32_t* droppedPackets);

/* The optional name (up to 2047 bytes) replaces the session's number in its address from the next start on. The
 * delays hold packets back before they are sent, from now on. The getter's *name is null for none, and valid until
 * the next set or the destroy. */
ORVA_API uint32_t ORVA_SET_SESSION_BROADCAST_SERVER_PROPERTY(void* server, uint32_t session, const char* name,
                                                             uint32_t videoDelayMs, uint32_t audioDelayMs);
ORVA_API uint32_t ORVA_GET_SESSION_BROADCAST_SERVER_PROPERTY(void* server, uint32_t session, const char** name,
                                                             uint32_t* videoDelayMs, uint32_t* audioDelayMs);

/* ---- Input ------------------------------------------------------------------------------------------------------- */

/* A capture device feeds the session whenever both run, in place of any earlier one; null detaches it. The session
 * gets the frames with the device's overlays up to `stage` (0..2), cropped (all 0: whole) and scaled by scaleMode
 * (ORVA_SCALE_...). If at this moment its encoderType is 1, the device's own encoder, and there is no crop, it gets
 * the packets of the device's main stream instead. ORVA_STATUS_WRONG_STATE inside a session's callback on a device's
 * thread. */
ORVA_API uint32_t ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE(void* server, uint32_t session, void* device,
                                                           uint32_t stage);
ORVA_API uint32_t ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE_EX(void* server, uint32_t session, void* device,
                                                              uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
                                                              uint32_t cropHeight, uint32_t scaleMode, uint32_t stage);

/* Times are seconds on any clock of the host's that video and audio share; 0.0 means now. A stream begins with its
 * first raw frame or key frame: audio that is fed before it is left out. What is fed while the server is stopped is
 * dropped with ORVA_STATUS_SUCCESS. Buffers are only read, and only during the call; no call waits for the network.
 * ORVA_STATUS_REFUSED means that the input was accepted, but the network refused the last packet: keep feeding. A
 * feeding call inside a callback returns ORVA_STATUS_WRONG_STATE where it would have to wait for itself.
 *
 * A raw frame of any color space and size, top row first; it is converted and scaled to the session's. A negative
 * height means bottom row first, a negative width mirrors it. Rows may be padded: the stride follows from `length`.
 * A crop with width or height 0 is the whole frame. The optional side data travels inside the frame's packet to the
 * metadata callback of a broadcast client; other players ignore it. */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(void* server, uint32_t session,
                                                                       uint32_t colorSpace, int32_t width,
                                                                       int32_t height, const uint8_t* buffer,
                                                                       uint32_t length, double time);
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER_EX(
    void* server, uint32_t session, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer,
    uint32_t length, uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode,
    uint32_t makeKeyFrame, const uint8_t* sideData, uint32_t sideDataLength, double time);

/* One video packet in the session's format and without B-frames; H.264 and H.265 with start codes. */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_COMPRESSION_BUFFER(void* server, uint32_t session,
                                                                     const uint8_t* buffer, uint32_t length,
                                                                     uint32_t isKeyFrame, double time);
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_COMPRESSION_BUFFER_EX(void* server, uint32_t session,
                                                                        const uint8_t* buffer, uint32_t length,
                                                                        uint32_t isKeyFrame, const uint8_t* sideData,
                                                                        uint32_t sideDataLength, double time);

/* Stereo sessions (ORVA_VIDEO_H264_3D): feed the left and the right eye, or both in one frame (ORVA_STEREO_...
 * 0..2), then commit the pair with ORVA_SET_VIDEO_3D_BROADCAST_SERVER_UNCOMPRESSION_BUFFER, all from one thread. The
 * crop of a frame with both eyes lies within one eye. displayLayout and swapEyes say how the preview shows the pair. */
ORVA_API uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_L_UNCOMPRESSION_BUFFER(void* server, uint32_t session,
                                                                            uint32_t colorSpace, int32_t width,
                                                                            int32_t height, const uint8_t* buffer,
                                                                            uint32_t length);
ORVA_API uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_L_UNCOMPRESSION_BUFFER_EX(
    void* server, uint32_t session, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer,
    uint32_t length, uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode);
ORVA_API uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_R_UNCOMPRESSION_BUFFER(void* server, uint32_t session,
                                                                            uint32_t colorSpace, int32_t width,
                                                                            int32_t height, const uint8_t* buffer,
                                                                            uint32_t length);
ORVA_API uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_R_UNCOMPRESSION_BUFFER_EX(
    void* server, uint32_t session, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer,
    uint32_t length, uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode);
ORVA_API uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_STEREO_UNCOMPRESSION_BUFFER(void* server, uint32_t session,
                                                                                 uint32_t colorSpace, int32_t width,
                                                                                 int32_t height, const uint8_t* buffer,
                                                                                 uint32_t length,
                                                                                 uint32_t stereoLayout);
ORVA_API uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_STEREO_UNCOMPRESSION_BUFFER_EX(
    void* server, uint32_t session, uint32_t colorSpace, int32_t width, int32_t height, const uint8_t* buffer,
    uint32_t length, uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t scaleMode,
    uint32_t stereoLayout);
ORVA_API uint32_t ORVA_SET_VIDEO_3D_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(void* server, uint32_t session,
                                                                          uint32_t displayLayout, uint32_t swapEyes,
                                                                          uint32_t makeKeyFrame, double time);

/* Interleaved PCM for the first track. The _EX forms convert one or two channels of 8 or 16 bits to the session's
 * format, and return ORVA_STATUS_NOT_SUPPORTED for others that differ from it. */
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(void* server, uint32_t session,
                                                                       const uint8_t* buffer, uint32_t length,
                                                                       double time);
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER_EX(void* server, uint32_t session,
                                                                          uint32_t channels, uint32_t bits,
                                                                          uint32_t sampleRate, const uint8_t* buffer,
                                                                          uint32_t length, const uint8_t* reserved1,
                                                                          uint32_t reserved2, double time);

/* Adds PCM to one mixing input (0..15) of a track. */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_BROADCAST_SERVER_MIXING_UNCOMPRESSION_BUFFER(void* server, uint32_t session,
                                                                                 uint32_t track, uint32_t input,
                                                                                 const uint8_t* buffer,
                                                                                 uint32_t length);
ORVA_API uint32_t ORVA_SET_AUDIO_MX_BROADCAST_SERVER_MIXING_UNCOMPRESSION_BUFFER_EX(
    void* server, uint32_t session, uint32_t track, uint32_t input, uint32_t channels, uint32_t bits,
    uint32_t sampleRate, const uint8_t* buffer, uint32_t length);

/* Mixes and sends as much as the shortest input that isn't empty holds; the rest stays for the next call. */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(void* server, uint32_t session,
                                                                          uint32_t track, double time);

/* One audio packet in the format that the audio property reports. */
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_COMPRESSION_BUFFER(void* server, uint32_t session,
                                                                     const uint8_t* buffer, uint32_t length,
                                                                     double time);
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_COMPRESSION_BUFFER_EX(void* server, uint32_t session,
                                                                        const uint8_t* buffer, uint32_t length,
                                                                        const uint8_t* reserved1, uint32_t reserved2,
                                                                        double time);
ORVA_API uint32_t ORVA_SET_AUDIO_MX_BROADCAST_SERVER_COMPRESSION_BUFFER(void* server, uint32_t session, uint32_t track,
                                                                        const uint8_t* buffer, uint32_t length,
                                                                        double time);

/* Censoring a delayed stream. With hold 1, what leaves the session's delay queue is dropped from now on, and the
 * given packet is sent at once in its place, at `time` less the delay; call it for every replacement packet, and go
 * on feeding the live ones. With hold 0 the queue is sent again: audio at once, video from its next key frame. Until
 * that comes the video call still sends its packet and returns ORVA_BROADCAST_STATUS_RELEASING; afterwards it sends
 * nothing and returns ORVA_STATUS_SUCCESS. A hold applies to all audio tracks, and outlives a stop. */
#define ORVA_BROADCAST_STATUS_RELEASING 10u
ORVA_API uint32_t ORVA_CLEAR_VIDEO_BROADCAST_SERVER_DELAY_LIVE_BUFFER(void* server, uint32_t session, uint32_t hold,
                                                                      const uint8_t* buffer, uint32_t length,
                                                                      uint32_t isKeyFrame, double time);
ORVA_API uint32_t ORVA_CLEAR_AUDIO_BROADCAST_SERVER_DELAY_LIVE_BUFFER(void* server, uint32_t session, uint32_t hold,
                                                                      const uint8_t* buffer, uint32_t length,
                                                                      double time);
ORVA_API uint32_t ORVA_CLEAR_AUDIO_MX_BROADCAST_SERVER_DELAY_LIVE_BUFFER(void* server, uint32_t session, uint32_t track,
                                                                         uint32_t hold, const uint8_t* buffer,
                                                                         uint32_t length, double time);

/* ---- Snapshots and overlays -------------------------------------------------------------------------------------- */

/* Saves the next frame of a session with a preview (ORVA_BROADCAST_FLAG_DISPLAY or _DECODE); the name chooses the
 * file type, for the JPG forms also PNG, TIF and WEBP. quality: 0..100. Requests with oneAFrame are served one per
 * frame; for others the call waits up to `milliseconds`. Sizes of 0: the whole frame, its own size.
 * ORVA_STATUS_NOT_USABLE while stopped. */
ORVA_API uint32_t ORVA_SNAPSHOT_BROADCAST_SERVER_BMP(void* server, uint32_t session, const char* fileName,
                                                     uint32_t oneAFrame, uint32_t milliseconds);
ORVA_API uint32_t ORVA_SNAPSHOT_BROADCAST_SERVER_BMP_EX(void* server, uint32_t session, const char* fileName,
                                                        uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
                                                        uint32_t cropHeight, uint32_t outputWidth,
                                                        uint32_t outputHeight, uint32_t oneAFrame,
                                                        uint32_t milliseconds);
ORVA_API uint32_t ORVA_SNAPSHOT_BROADCAST_SERVER_JPG(void* server, uint32_t session, const char* fileName,
                                                     uint32_t quality, uint32_t oneAFrame, uint32_t milliseconds);
ORVA_API uint32_t ORVA_SNAPSHOT_BROADCAST_SERVER_JPG_EX(void* server, uint32_t session, const char* fileName,
                                                        uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
                                                        uint32_t cropHeight, uint32_t outputWidth,
                                                        uint32_t outputHeight, uint32_t quality, uint32_t oneAFrame,
                                                        uint32_t milliseconds);

/* The overlays of a session, with the arguments that overlay.h describes. Viewers see stages 0 and 1, the preview
 * window all three. */
ORVA_API uint32_t ORVA_MOVE_OSD_BROADCAST_SERVER_OBJECT(void* server, uint32_t session, uint32_t object, int32_t x,
                                                        int32_t y, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_GET_OSD_BROADCAST_SERVER_TEXT_BOUNDARY(void* server, uint32_t session, uint32_t object,
                                                              const char* text, const char* fontName,
                                                              uint32_t fontStyle, uint32_t fontSize, uint32_t* width,
                                                              uint32_t* height);
ORVA_API uint32_t ORVA_GET_OSD_BROADCAST_SERVER_TEXT_BOUNDARY_W(void* server, uint32_t session, uint32_t object,
                                                                const char16_t* text, const char16_t* fontName,
                                                                uint32_t fontStyle, uint32_t fontSize, uint32_t* width,
                                                                uint32_t* height);
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_SERVER_TEXT(void* server, uint32_t session, uint32_t object, int32_t x,
                                                     int32_t y, int32_t width, int32_t height, const char* text,
                                                     const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                     uint32_t textColor, uint32_t backgroundColor,
                                                     uint32_t transparency, int32_t textX, int32_t textY,
                                                     uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_SERVER_TEXT_W(void* server, uint32_t session, uint32_t object, int32_t x,
                                                       int32_t y, int32_t width, int32_t height, const char16_t* text,
                                                       const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                       uint32_t textColor, uint32_t backgroundColor,
                                                       uint32_t transparency, int32_t textX, int32_t textY,
                                                       uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_SERVER_TEXT_EX(void* server, uint32_t session, uint32_t object, int32_t x,
                                                        int32_t y, int32_t width, int32_t height, const char* text,
                                                        const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                        uint32_t textColor, uint32_t backgroundColor,
                                                        uint32_t outlineColor, uint32_t outlineWidth,
                                                        uint32_t transparency, int32_t textX, int32_t textY,
                                                        uint32_t alignment, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_SERVER_TEXT_EX_W(
    void* server, uint32_t session, uint32_t object, int32_t x, int32_t y, int32_t width, int32_t height,
    const char16_t* text, const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
    uint32_t backgroundColor, uint32_t outlineColor, uint32_t outlineWidth, uint32_t transparency, int32_t textX,
    int32_t textY, uint32_t alignment, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_SERVER_PICTURE(void* server, uint32_t session, uint32_t object, int32_t x,
                                                        int32_t y, int32_t width, int32_t height, const char* fileName,
                                                        uint32_t transparency, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_SERVER_BUFFER(void* server, uint32_t session, uint32_t object, int32_t x,
                                                       int32_t y, int32_t targetWidth, int32_t targetHeight,
                                                       uint32_t colorSpace, const uint8_t* buffer, uint32_t width,
                                                       uint32_t height, uint32_t stride, uint32_t alpha,
                                                       uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel,
                                                       uint32_t removeSpill, int32_t spillThreshold,
                                                       const uint8_t* mask, uint32_t stage, double duration);
ORVA_API uint32_t ORVA_SET_OSD_BROADCAST_SERVER_BUFFER_EX(
    void* server, uint32_t session, uint32_t object, int32_t x, int32_t y, int32_t targetWidth, int32_t targetHeight,
    uint32_t colorSpace, const uint8_t* buffer, uint32_t width, uint32_t height, uint32_t stride, uint32_t cropX,
    uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t borderColor, uint32_t borderWidth, uint32_t alpha,
    uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill, int32_t spillThreshold,
    const uint8_t* mask, uint32_t stage, double duration);

/* ---- Callbacks --------------------------------------------------------------------------------------------------- */

/* Callbacks may call any function of the library; buffers and texts are valid during the call. Null removes a
 * callback, but doesn't wait for a call in progress.
 *
 * Those of a session come on the thread that carries the data: a worker or timer of the session, the feeding thread,
 * or the device's. At every stop, each one that has a time and a buffer is called once more with 0.0, null and 0. */
typedef uint32_t (*ORVA_BROADCAST_SERVER_VIDEO_CALLBACK)(void* server, uint32_t session, double time, uint8_t* buffer,
                                                         uint32_t length, uint32_t isKeyFrame, void* user);
typedef uint32_t (*ORVA_BROADCAST_SERVER_BUFFER_CALLBACK)(void* server, uint32_t session, double time, uint8_t* buffer,
                                                          uint32_t length, void* user);
typedef uint32_t (*ORVA_BROADCAST_SERVER_TRACK_CALLBACK)(void* server, uint32_t session, uint32_t track, double time,
                                                         uint8_t* buffer, uint32_t length, void* user);
typedef uint32_t (*ORVA_BROADCAST_SERVER_TIMER_CALLBACK)(void* server, uint32_t session, double time,
                                                         double arrivalTime, void* user);
typedef void (*ORVA_BROADCAST_SERVER_FILE_CALLBACK)(void* server, uint32_t session, const char* fileName, void* user);
typedef void (*ORVA_BROADCAST_SERVER_IMAGE_CALLBACK)(void* server, uint32_t session, const char* fileName,
                                                     uint8_t* image, uint32_t length, void* user);

/* Packets on their way to the network, before the delay; a result other than 0 keeps them back. The MX callbacks get
 * every track, the plain ones the first; where both are called, the result of the plain one counts. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK(void* server, uint32_t session,
                                                                ORVA_BROADCAST_SERVER_VIDEO_CALLBACK callback,
                                                                void* user);
ORVA_API uint32_t ORVA_REGISTER_AUDIO_BROADCAST_SERVER_CALLBACK(void* server, uint32_t session,
                                                                ORVA_BROADCAST_SERVER_BUFFER_CALLBACK callback,
                                                                void* user);
ORVA_API uint32_t ORVA_REGISTER_AUDIO_MX_BROADCAST_SERVER_CALLBACK(void* server, uint32_t session,
                                                                   ORVA_BROADCAST_SERVER_TRACK_CALLBACK callback,
                                                                   void* user);

/* What the preview gets: frames of the session's size and color space, top row first (YV12 for I420 and for fed
 * packets), and PCM. A result other than 0 keeps them from being shown or played. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_DECODER_BROADCAST_SERVER_CALLBACK(void* server, uint32_t session,
                                                                        ORVA_BROADCAST_SERVER_BUFFER_CALLBACK callback,
                                                                        void* user);
ORVA_API uint32_t ORVA_REGISTER_AUDIO_DECODER_BROADCAST_SERVER_CALLBACK(void* server, uint32_t session,
                                                                        ORVA_BROADCAST_SERVER_BUFFER_CALLBACK callback,
                                                                        void* user);
ORVA_API uint32_t ORVA_REGISTER_AUDIO_DECODER_MX_BROADCAST_SERVER_CALLBACK(
    void* server, uint32_t session, ORVA_BROADCAST_SERVER_TRACK_CALLBACK callback, void* user);

/* A tick of the session's timer, a good moment to feed; with a result other than 0 the tick sends nothing. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_BROADCAST_SERVER_MEDIA_TIMER_CALLBACK(
    void* server, uint32_t session, ORVA_BROADCAST_SERVER_TIMER_CALLBACK callback, void* user);
ORVA_API uint32_t ORVA_REGISTER_AUDIO_BROADCAST_SERVER_MEDIA_TIMER_CALLBACK(
    void* server, uint32_t session, ORVA_BROADCAST_SERVER_TIMER_CALLBACK callback, void* user);

/* A snapshot is written; the stream callback also gets the bytes of its file. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_SERVER_SNAPSHOT_DONE_CALLBACK(void* server, uint32_t session,
                                                                        ORVA_BROADCAST_SERVER_FILE_CALLBACK callback,
                                                                        void* user);
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_SERVER_SNAPSHOT_STREAM_CALLBACK(void* server, uint32_t session,
                                                                          ORVA_BROADCAST_SERVER_IMAGE_CALLBACK callback,
                                                                          void* user);

/* Requests of RTSP and NDI viewers, one at a time on a thread of the server that holds up no stream. RTSP's properties
 * are GET_PARAMETER and SET_PARAMETER; `reply` is zeroed, and takes a text of less than ORVA_BROADCAST_PROPERTY_BYTES.
 * The back channel is what viewers say, as PCM of 1 channel, 16 bits and 8000 Hz; `client` numbers the talkers, and
 * `time` counts from each one's first block. A session with a preview window also plays it. */
typedef void (*ORVA_BROADCAST_SERVER_GET_PROPERTY_CALLBACK)(void* server, uint32_t session, const char* name,
                                                            char* reply, void* user);
typedef void (*ORVA_BROADCAST_SERVER_SET_PROPERTY_CALLBACK)(void* server, uint32_t session, const char* name,
                                                            const char* value, void* user);
typedef void (*ORVA_BROADCAST_SERVER_PTZ_CALLBACK)(void* server, uint32_t session, uint32_t command, double pan,
                                                   double tilt, double zoom, void* user);
typedef void (*ORVA_BROADCAST_SERVER_BACKCHANNEL_CALLBACK)(void* server, uint32_t session, uint32_t client,
                                                           uint32_t audioFormat, uint32_t channels, uint32_t bits,
                                                           uint32_t sampleRate, double time, uint8_t* buffer,
                                                           uint32_t length, void* user);
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_SERVER_GET_CUSTOM_PROPERTY_CALLBACK(
    void* server, ORVA_BROADCAST_SERVER_GET_PROPERTY_CALLBACK callback, void* user);
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_SERVER_SET_CUSTOM_PROPERTY_CALLBACK(
    void* server, ORVA_BROADCAST_SERVER_SET_PROPERTY_CALLBACK callback, void* user);
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_SERVER_PTZ_COMMAND_CALLBACK(void* server,
                                                                      ORVA_BROADCAST_SERVER_PTZ_CALLBACK callback,
                                                                      void* user);
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_SERVER_BACKCHANNEL_CALLBACK(
    void* server, ORVA_BROADCAST_SERVER_BACKCHANNEL_CALLBACK callback, void* user);

#ifdef __cplusplus
}
#endif

#endif

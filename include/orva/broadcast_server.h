/** @file
 * Broadcast servers: serve your buffers or a capture device to viewers, or publish them to a streaming
 * server.
 *
 * A server speaks one protocol and has a fixed number of sessions, each one stream with its own formats and
 * encoders.
 *
 * - Create the server with a function of broadcast_server_protocols.h, ndi.h, sip.h or webrtc.h.
 * - Set the video and audio properties of its sessions, and start it.
 * - Feed the sessions from any threads, or attach a capture device (broadcast_server_input.h).
 * - Stop it and destroy it. Properties, callbacks, overlays and sources outlive a stop.
 *
 * Every function returns #ORVA_STATUS_INVALID_ARGUMENT for a handle that is no server, for a session that the
 * server doesn't have, and for a null pointer unless null is described. An optional text may be null or empty.
 * Arguments called `reserved` are accepted and have no effect. */
#ifndef ORVA_BROADCAST_SERVER_H
#define ORVA_BROADCAST_SERVER_H

#include "broadcast_server_input.h"
#include "broadcast_server_protocols.h"
#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

#define ORVA_BROADCAST_SERVERS 64u           /**< Server numbers lie below it. */
#define ORVA_BROADCAST_SESSIONS 4096u        /**< Sessions of one server, at most. */
#define ORVA_BROADCAST_TRACKS 16u            /**< Audio tracks of a session, and mixing inputs of a track. */
#define ORVA_BROADCAST_LONGEST_KEY 67u       /**< Bytes of the start's key, without the terminator. */
#define ORVA_BROADCAST_PROPERTY_BYTES 65536u /**< A property's value with its terminator, at most. */

/** The flags of a session. */
enum {
  ORVA_BROADCAST_FLAG_NETWORK = 0x1,     /**< Send; without it packets reach only the callbacks. */
  ORVA_BROADCAST_FLAG_ENCODE = 0x2,      /**< Encode raw input; without it your program feeds packets. */
  ORVA_BROADCAST_FLAG_DISPLAY = 0x4,     /**< Preview: decoder callbacks, snapshots, and the window if one is set. */
  ORVA_BROADCAST_FLAG_DECODE = 0x8,      /**< Decode fed packets for the preview. */
  ORVA_BROADCAST_FLAG_VIDEO_ONLY = 0x10, /**< No audio, whatever the audio property says. */
  ORVA_BROADCAST_FLAG_AUDIO_ONLY = 0x20, /**< No video; the frame size may be 0. */
  /** Frames without a time get even times from 0, as long as they arrive within two frames of them. */
  ORVA_BROADCAST_FLAG_VIDEO_USE_IDEAL_TIMESTAMP = 0x40,
  /** Audio blocks without a time get even times from 0, as long as they arrive within two blocks of them. */
  ORVA_BROADCAST_FLAG_AUDIO_USE_IDEAL_TIMESTAMP = 0x80,
  ORVA_BROADCAST_FLAG_VIDEO_TIMER = 0x400, /**< A timer sends at the frame rate, repeating or skipping fed frames. */
  ORVA_BROADCAST_FLAG_AUDIO_TIMER = 0x800, /**< A timer sends audio at its rate; after the first, silence fills gaps. */
  /** Encode inside the feeding call: no frame is left out. Otherwise threads of the library encode, and a frame that
   * still waits for them is replaced by the next. */
  ORVA_BROADCAST_FLAG_ON_FEEDING_THREAD = 0x2000
};

/** @name Start, stop and destroy
 * @{ */

/** Starts all sessions whose video property has been set, after stopping a server that runs. A publisher blocks
 * until it is connected; a stop on another thread interrupts that.
 * @param server From a create function.
 * @param key Optional: SRT's passphrase, 10 to #ORVA_BROADCAST_LONGEST_KEY bytes, or the password by which an HLS
 *   server encrypts its segments; a file beside the playlist opens them to everybody who gets it. It stays in force
 *   until the destroy, or a start with another one.
 * @return #ORVA_STATUS_REFUSED when a port or playlist is taken, a publisher's server can't be reached or refuses the
 *   login, a codec doesn't fit the protocol, two sessions have one name, or the protocol can't enforce the key or the
 *   account. The sessions then run without a network until the next stop or start. After all other failures nothing
 *   runs: #ORVA_STATUS_INVALID_ARGUMENT when the key is too long, a preview window doesn't exist, or a session's
 *   formats don't suit its flags; #ORVA_STATUS_NO_ENCODER when an encoder can't be created; #ORVA_STATUS_END when a
 *   preview can't be shown or heard; #ORVA_STATUS_WRONG_STATE when the URL or port is unusable, the call comes from a
 *   callback of the running server, or such a callback is stuck; #ORVA_STATUS_FAILED when a thread or timer can't be
 *   started. But with a key that is too long, or inside a callback of its own, a running server goes on. */
ORVA_API uint32_t ORVA_START_BROADCAST_SERVER(void* server, const char* key);

/** Disconnects the viewers and drops what the delay queues hold. Inside one of the server's callbacks, or when one has
 * been stuck for two seconds, it returns early and the stop completes in the background.
 * @param server From a create function.
 * @return 0, also for a stopped server, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP_BROADCAST_SERVER(void* server);

/** Stops the server, detaches its sources and frees it. No callback begins after it has returned.
 * @param server From a create function.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_BROADCAST_SERVER(void* server);

/** Tells whether a server number is in use. The create functions don't ask: several servers may have one number.
 * @param number Below #ORVA_BROADCAST_SERVERS.
 * @param[out] isInUse 1 from a create under this number until a server with this number is destroyed, else 0.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_BROADCAST_SERVER_STATUS(uint32_t number, uint32_t* isInUse);

/** @} */

/** @name Video properties
 * The encoder's arguments are explained under @ref encoder_settings; broadcast_server_protocols.h lists the codecs
 * that each protocol carries.
 * @{ */

/** Sets the format of a session's stream, its encoder, its preview window and its flags, for the next start. An
 * audio-only session needs it too. The values that only the _EX form has are reset to their defaults.
 * @param server,session The server, and its session from 0.
 * @param encoderType #ORVA_ENCODER_SOFTWARE or a graphics card's encoder; #ORVA_ENCODER_DEVICE for the packets of
 *   an attached device, see ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE().
 * @param encoderFormat #ORVA_VIDEO_H264 or another `ORVA_VIDEO_...`; also the codec of fed packets.
 * @param colorSpace Of the frames that are encoded and previewed, see @ref color_spaces. Fed frames are converted
 *   to it.
 * @param width,height Of the stream, in pixels. Fed frames are scaled to it.
 * @param frameRate Frames a second; 0.001..1000 with #ORVA_BROADCAST_FLAG_VIDEO_TIMER.
 * @param mode Rate control: #ORVA_RATE_CONSTANT or another `ORVA_RATE_...`.
 * @param quality 0..#ORVA_QUALITY_BEST.
 * @param bitRate In bit/s.
 * @param gop Frames from key frame to key frame, 0..255; 0 for two seconds.
 * @param aspectX,aspectY The proportions of the whole frame that the stream announces, as 16 and 9; 0 for square
 *   pixels.
 * @param window The preview window, 0 for none. It needs #ORVA_BROADCAST_FLAG_DISPLAY.
 * @param stretch 0 keeps the shape of the video between black borders; else it fills the window.
 * @param displayMode The shape in the window: #ORVA_ASPECT_DEFAULT, #ORVA_ASPECT_FRAME or #ORVA_ASPECT_RATIO.
 * @param flags `ORVA_BROADCAST_FLAG_...` bits; usually #ORVA_BROADCAST_FLAG_NETWORK | #ORVA_BROADCAST_FLAG_ENCODE.
 * @return #ORVA_STATUS_FAILED while the session runs; #ORVA_STATUS_INVALID_ARGUMENT also for a value that the
 *   encoder's settings refuse. */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(void* server, uint32_t session, uint32_t encoderType,
                                                           uint32_t encoderFormat, uint32_t colorSpace, uint32_t width,
                                                           uint32_t height, double frameRate, uint32_t mode,
                                                           uint32_t quality, uint32_t bitRate, uint32_t gop,
                                                           uint32_t aspectX, uint32_t aspectY, uintptr_t window,
                                                           uint32_t stretch, uint32_t displayMode, uint32_t flags);

/** Reads what ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY() or its _EX form has set.
 * @param server,session The server, and its session from 0.
 * @param[out] encoderType,encoderFormat,colorSpace,width,height,frameRate,mode,quality As there.
 * @param[out] bitRate,gop,aspectX,aspectY,window,stretch,displayMode,flags As there.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_SERVER_PROPERTY(void* server, uint32_t session, uint32_t* encoderType,
                                                           uint32_t* encoderFormat, uint32_t* colorSpace,
                                                           uint32_t* width, uint32_t* height, double* frameRate,
                                                           uint32_t* mode, uint32_t* quality, uint32_t* bitRate,
                                                           uint32_t* gop, uint32_t* aspectX, uint32_t* aspectY,
                                                           uintptr_t* window, uint32_t* stretch, uint32_t* displayMode,
                                                           uint32_t* flags);

/** ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY() with all settings of the encoder.
 * @param server,session The server, and its session from 0.
 * @param gpu,profile,level,entropy,complexity,bFrames,interleave,slices,layers,sceneCut See @ref encoder_settings.
 * @param multiThread,rateControl1,rateControl2,qp1,qp2,vbv1,vbv2,cbr Likewise.
 * @param encoderType,encoderFormat,colorSpace,width,height,frameRate,mode,quality As in the plain form.
 * @param bitRate,gop,aspectX,aspectY,window,stretch,displayMode,flags Likewise.
 * @return As the plain form. */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY_EX(
    void* server, uint32_t session, uint32_t gpu, uint32_t encoderType, uint32_t encoderFormat, uint32_t colorSpace,
    uint32_t width, uint32_t height, double frameRate, uint32_t profile, uint32_t level, uint32_t entropy,
    uint32_t complexity, uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop, uint32_t bFrames,
    uint32_t interleave, uint32_t slices, uint32_t layers, uint32_t sceneCut, uint32_t multiThread,
    uint32_t rateControl1, uint32_t rateControl2, uint32_t qp1, uint32_t qp2, uint32_t vbv1, uint32_t vbv2,
    uint32_t cbr, uint32_t aspectX, uint32_t aspectY, uintptr_t window, uint32_t stretch, uint32_t displayMode,
    uint32_t flags);

/** Reads what ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY_EX() or its plain form has set.
 * @param server,session The server, and its session from 0.
 * @param[out] gpu,encoderType,encoderFormat,colorSpace,width,height,frameRate,profile,level,entropy As there.
 * @param[out] complexity,mode,quality,bitRate,gop,bFrames,interleave,slices,layers,sceneCut As there.
 * @param[out] multiThread,rateControl1,rateControl2,qp1,qp2,vbv1,vbv2,cbr As there.
 * @param[out] aspectX,aspectY,window,stretch,displayMode,flags As there.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_SERVER_PROPERTY_EX(
    void* server, uint32_t session, uint32_t* gpu, uint32_t* encoderType, uint32_t* encoderFormat, uint32_t* colorSpace,
    uint32_t* width, uint32_t* height, double* frameRate, uint32_t* profile, uint32_t* level, uint32_t* entropy,
    uint32_t* complexity, uint32_t* mode, uint32_t* quality, uint32_t* bitRate, uint32_t* gop, uint32_t* bFrames,
    uint32_t* interleave, uint32_t* slices, uint32_t* layers, uint32_t* sceneCut, uint32_t* multiThread,
    uint32_t* rateControl1, uint32_t* rateControl2, uint32_t* qp1, uint32_t* qp2, uint32_t* vbv1, uint32_t* vbv2,
    uint32_t* cbr, uint32_t* aspectX, uint32_t* aspectY, uintptr_t* window, uint32_t* stretch, uint32_t* displayMode,
    uint32_t* flags);

/** Changes the rate of the running encoder; viewers stay connected.
 * @param server,session The server, and its session from 0.
 * @param mode,quality,bitRate,gop As for ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(); #ORVA_KEEP leaves a value.
 * @return #ORVA_STATUS_FAILED while the session is stopped; #ORVA_STATUS_INVALID_ARGUMENT also for an unknown mode. A
 *   session without an encoder only keeps the values. */
ORVA_API uint32_t ORVA_SET_VIDEO_BROADCAST_SERVER_DYNAMIC_PROPERTY_EX(void* server, uint32_t session, uint32_t mode,
                                                                      uint32_t quality, uint32_t bitRate, uint32_t gop);

/** Reads the rate of the running encoder.
 * @param server,session The server, and its session from 0.
 * @param[out] mode,quality,bitRate,gop As for ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY().
 * @return #ORVA_STATUS_FAILED while the session is stopped. */
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_SERVER_DYNAMIC_PROPERTY_EX(void* server, uint32_t session, uint32_t* mode,
                                                                      uint32_t* quality, uint32_t* bitRate,
                                                                      uint32_t* gop);

/** @} */

/** @name Audio properties
 * Formats may be set at any time, and count from the next start.
 * @{ */

/** Gives a session one audio track, at the bit rate of the codec's choice.
 * @param server,session The server, and its session from 0.
 * @param encoderType No effect: audio is always encoded in software.
 * @param encoderFormat #ORVA_AUDIO_AAC_ADTS or another `ORVA_AUDIO_...`; #ORVA_KEEP leaves it. A protocol that
 *   can't carry it gets its own, which the getters report. Without #ORVA_BROADCAST_FLAG_ENCODE nothing makes that, so
 *   the start is refused.
 * @param channels,bits,sampleRate Of the PCM that is fed: channels, bits of a sample, and Hz. For what each codec
 *   takes see @ref encoder_settings.
 * @return #ORVA_STATUS_INVALID_ARGUMENT also for a format above #ORVA_AUDIO_G726 that the protocol doesn't replace. */
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_PROPERTY(void* server, uint32_t session, uint32_t encoderType,
                                                           uint32_t encoderFormat, uint32_t channels, uint32_t bits,
                                                           uint32_t sampleRate);

/** Reads a session's audio format.
 * @param server,session The server, and its session from 0.
 * @param[out] encoderType Always #ORVA_ENCODER_SOFTWARE.
 * @param[out] encoderFormat What is sent, and what fed packets must be. WebRTC takes #ORVA_AUDIO_PCM and sends Opus.
 * @param[out] channels,bits,sampleRate As for ORVA_SET_AUDIO_BROADCAST_SERVER_PROPERTY().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_BROADCAST_SERVER_PROPERTY(void* server, uint32_t session, uint32_t* encoderType,
                                                           uint32_t* encoderFormat, uint32_t* channels, uint32_t* bits,
                                                           uint32_t* sampleRate);

/** ORVA_SET_AUDIO_BROADCAST_SERVER_PROPERTY() with a bit rate.
 * @param server,session The server, and its session from 0.
 * @param encoderType,encoderFormat,channels,bits,sampleRate As there.
 * @param bitRate In bit/s; 0 is the codec's choice, #ORVA_KEEP leaves it.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_PROPERTY_EX(void* server, uint32_t session, uint32_t encoderType,
                                                              uint32_t encoderFormat, uint32_t channels, uint32_t bits,
                                                              uint32_t sampleRate, uint32_t bitRate);

/** ORVA_GET_AUDIO_BROADCAST_SERVER_PROPERTY() with the bit rate.
 * @param server,session The server, and its session from 0.
 * @param[out] encoderType,encoderFormat,channels,bits,sampleRate As there.
 * @param[out] bitRate In bit/s; 0 is the codec's choice.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_BROADCAST_SERVER_PROPERTY_EX(void* server, uint32_t session, uint32_t* encoderType,
                                                              uint32_t* encoderFormat, uint32_t* channels,
                                                              uint32_t* bits, uint32_t* sampleRate, uint32_t* bitRate);

/** ORVA_SET_AUDIO_BROADCAST_SERVER_PROPERTY_EX() for several tracks of one format.
 * @param server,session The server, and its session from 0.
 * @param tracks 0..#ORVA_BROADCAST_TRACKS; 0 is no audio. RTMP carries one.
 * @param encoderType,encoderFormat,channels,bits,sampleRate,bitRate As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SET_AUDIO_MX_BROADCAST_SERVER_PROPERTY_EX(void* server, uint32_t session, uint32_t tracks,
                                                                 uint32_t encoderType, uint32_t encoderFormat,
                                                                 uint32_t channels, uint32_t bits, uint32_t sampleRate,
                                                                 uint32_t bitRate);

/** ORVA_GET_AUDIO_BROADCAST_SERVER_PROPERTY_EX() with the number of tracks.
 * @param server,session The server, and its session from 0.
 * @param[out] tracks 0..#ORVA_BROADCAST_TRACKS.
 * @param[out] encoderType,encoderFormat,channels,bits,sampleRate,bitRate As there.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_MX_BROADCAST_SERVER_PROPERTY_EX(void* server, uint32_t session, uint32_t* tracks,
                                                                 uint32_t* encoderType, uint32_t* encoderFormat,
                                                                 uint32_t* channels, uint32_t* bits,
                                                                 uint32_t* sampleRate, uint32_t* bitRate);

/** Chooses the audio output of the preview and the back channel, from the next start on.
 * @param server,session The server, and its session from 0.
 * @param renderer #ORVA_SOUND_RENDERER_DEFAULT, or the index of ORVA_SOUNDRENDERER_ENUMERATION() plus one.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_SOUND_RENDERER(void* server, uint32_t session, uint32_t renderer);

/** Reads what ORVA_SET_AUDIO_BROADCAST_SERVER_SOUND_RENDERER() has set.
 * @param server,session The server, and its session from 0.
 * @param[out] renderer As there.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_BROADCAST_SERVER_SOUND_RENDERER(void* server, uint32_t session, uint32_t* renderer);

/** Sets the volume of the preview and the back channel, at once. The stream doesn't change.
 * @param server,session The server, and its session from 0.
 * @param volume 0..#ORVA_VOLUME_FULL, or #ORVA_VOLUME_OFF; any other value is full. It starts at 0, which is
 *   silent.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_VOLUME(void* server, uint32_t session, int32_t volume);

/** Reads what ORVA_SET_AUDIO_BROADCAST_SERVER_VOLUME() has set.
 * @param server,session The server, and its session from 0.
 * @param[out] volume 0..#ORVA_VOLUME_FULL, or #ORVA_VOLUME_OFF.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_BROADCAST_SERVER_VOLUME(void* server, uint32_t session, int32_t* volume);

/** Cleans fed PCM before it is encoded, from now on, as ORVA_SET_AUDIO_NOISE_REMOVAL() does.
 * @param server,session The server, and its session from 0.
 * @param isOn 0, as at first, for off; else on.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_AUDIO_BROADCAST_SERVER_NOISE_REMOVAL(void* server, uint32_t session, uint32_t isOn);

/** Reads what ORVA_SET_AUDIO_BROADCAST_SERVER_NOISE_REMOVAL() has set.
 * @param server,session The server, and its session from 0.
 * @param[out] isOn As there.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_BROADCAST_SERVER_NOISE_REMOVAL(void* server, uint32_t session, uint32_t* isOn);

/** @} */

/** @name Name, delay and network status
 * @{ */

/** Names a session and delays its stream.
 * @param server,session The server, and its session from 0.
 * @param name Optional, up to 2047 bytes. It replaces the session's number in its address from the next start on.
 * @param videoDelayMs,audioDelayMs Milliseconds by which packets are held back before they are sent, from now on;
 *   at first 0. Each queue holds 1 GiB at most, and sends earlier beyond that.
 * @return #ORVA_STATUS_INVALID_ARGUMENT also for a longer name. */
ORVA_API uint32_t ORVA_SET_SESSION_BROADCAST_SERVER_PROPERTY(void* server, uint32_t session, const char* name,
                                                             uint32_t videoDelayMs, uint32_t audioDelayMs);

/** Reads what ORVA_SET_SESSION_BROADCAST_SERVER_PROPERTY() has set.
 * @param server,session The server, and its session from 0.
 * @param[out] name Null for none. The text is valid until the next set or the destroy.
 * @param[out] videoDelayMs,audioDelayMs In milliseconds.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_SESSION_BROADCAST_SERVER_PROPERTY(void* server, uint32_t session, const char** name,
                                                             uint32_t* videoDelayMs, uint32_t* audioDelayMs);

/** Tells how a session's video leaves. All three results are 0 while the server is stopped.
 * @param server,session The server, and its session from 0.
 * @param[out] isDelivering 1 when the network took the last packet; 0 before the first one and while a publisher
 *   has no server.
 * @param[out] bitRate The bit/s sent to all viewers in the last second.
 * @param[out] droppedPackets What receivers that fell behind have lost since the start.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_VIDEO_BROADCAST_SERVER_NETWORK_QOS_STATUS(void* server, uint32_t session,
                                                                     uint32_t* isDelivering, uint32_t* bitRate,
                                                                     uint32_t* droppedPackets);

/** ORVA_GET_VIDEO_BROADCAST_SERVER_NETWORK_QOS_STATUS() for the audio.
 * @param server,session The server, and its session from 0.
 * @param[out] isDelivering,bitRate,droppedPackets As there.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_GET_AUDIO_BROADCAST_SERVER_NETWORK_QOS_STATUS(void* server, uint32_t session,
                                                                     uint32_t* isDelivering, uint32_t* bitRate,
                                                                     uint32_t* droppedPackets);

/** @} */

/** @name Callbacks of a session
 * They come on the thread that carries the data: a worker or timer of the session, the feeding thread, or the
 * device's. They may call any function of the library; buffers and texts are the library's, and valid during the
 * call. Removing a callback doesn't wait for a call in progress.
 *
 * At every stop, each one that has a time and a buffer is called once more with 0.0, null and 0.
 * @{ */

/** Gets a video packet.
 * @param server,session Where it comes from.
 * @param time In seconds, on the clock by which the session is fed.
 * @param buffer,length The packet and its bytes. H.264 and H.265 have start codes.
 * @param isKeyFrame 1 for a key frame, else 0.
 * @param user As registered.
 * @return 0 lets the packet pass; any other value keeps it back. */
typedef uint32_t (*ORVA_BROADCAST_SERVER_VIDEO_CALLBACK)(void* server, uint32_t session, double time, uint8_t* buffer,
                                                         uint32_t length, uint32_t isKeyFrame, void* user);

/** Gets an audio packet of the first track, a frame, or a block of PCM.
 * @param server,session Where it comes from.
 * @param time In seconds, on the clock by which the session is fed.
 * @param buffer,length The data and their bytes.
 * @param user As registered.
 * @return 0 lets them pass; any other value keeps them from being sent, shown or played. */
typedef uint32_t (*ORVA_BROADCAST_SERVER_BUFFER_CALLBACK)(void* server, uint32_t session, double time, uint8_t* buffer,
                                                          uint32_t length, void* user);

/** Gets an audio packet or a block of PCM of any track.
 * @param server,session Where it comes from.
 * @param track From 0.
 * @param time In seconds, on the clock by which the session is fed.
 * @param buffer,length The data and their bytes.
 * @param user As registered.
 * @return As #ORVA_BROADCAST_SERVER_BUFFER_CALLBACK. Where that is called too, its result counts. */
typedef uint32_t (*ORVA_BROADCAST_SERVER_TRACK_CALLBACK)(void* server, uint32_t session, uint32_t track, double time,
                                                         uint8_t* buffer, uint32_t length, void* user);

/** Announces a tick, on the timer's thread: a good moment to feed.
 * @param server,session Where it comes from.
 * @param time When the tick was due, in seconds since the timer's start; for video two frames less.
 * @param arrivalTime When it came, in seconds since the timer's start.
 * @param user As registered.
 * @return 0; with any other value the tick sends nothing. */
typedef uint32_t (*ORVA_BROADCAST_SERVER_TIMER_CALLBACK)(void* server, uint32_t session, double time,
                                                         double arrivalTime, void* user);

/** Reports a snapshot that has been written.
 * @param server,session Where it comes from.
 * @param fileName Its path.
 * @param user As registered. */
typedef void (*ORVA_BROADCAST_SERVER_FILE_CALLBACK)(void* server, uint32_t session, const char* fileName, void* user);

/** Gets a snapshot that has been written.
 * @param server,session Where it comes from.
 * @param fileName Its path.
 * @param image,length The content of that file, and its bytes.
 * @param user As registered. */
typedef void (*ORVA_BROADCAST_SERVER_IMAGE_CALLBACK)(void* server, uint32_t session, const char* fileName,
                                                     uint8_t* image, uint32_t length, void* user);

/** Registers for the video packets on their way to the network, before the delay.
 * @param server,session The server, and its session from 0.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK(void* server, uint32_t session,
                                                                ORVA_BROADCAST_SERVER_VIDEO_CALLBACK callback,
                                                                void* user);

/** Registers for the audio packets of the first track on their way to the network, before the delay.
 * @param server,session The server, and its session from 0.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_AUDIO_BROADCAST_SERVER_CALLBACK(void* server, uint32_t session,
                                                                ORVA_BROADCAST_SERVER_BUFFER_CALLBACK callback,
                                                                void* user);

/** Registers for the audio packets of every track on their way to the network, before the delay.
 * @param server,session The server, and its session from 0.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_AUDIO_MX_BROADCAST_SERVER_CALLBACK(void* server, uint32_t session,
                                                                   ORVA_BROADCAST_SERVER_TRACK_CALLBACK callback,
                                                                   void* user);

/** Registers for the frames of the preview. They have the session's size and color space, top row first; YV12 for
 * I420 and for fed packets. It needs #ORVA_BROADCAST_FLAG_DISPLAY, or #ORVA_BROADCAST_FLAG_DECODE for fed packets.
 * @param server,session The server, and its session from 0.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_DECODER_BROADCAST_SERVER_CALLBACK(void* server, uint32_t session,
                                                                        ORVA_BROADCAST_SERVER_BUFFER_CALLBACK callback,
                                                                        void* user);

/** Registers for the PCM of the preview's first track, in the session's format.
 * @param server,session The server, and its session from 0.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_AUDIO_DECODER_BROADCAST_SERVER_CALLBACK(void* server, uint32_t session,
                                                                        ORVA_BROADCAST_SERVER_BUFFER_CALLBACK callback,
                                                                        void* user);

/** Registers for the PCM of every track of the preview, in the session's format. Of fed packets it gets only track 0.
 * @param server,session The server, and its session from 0.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_AUDIO_DECODER_MX_BROADCAST_SERVER_CALLBACK(
    void* server, uint32_t session, ORVA_BROADCAST_SERVER_TRACK_CALLBACK callback, void* user);

/** Registers for the ticks of #ORVA_BROADCAST_FLAG_VIDEO_TIMER.
 * @param server,session The server, and its session from 0.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_VIDEO_BROADCAST_SERVER_MEDIA_TIMER_CALLBACK(
    void* server, uint32_t session, ORVA_BROADCAST_SERVER_TIMER_CALLBACK callback, void* user);

/** Registers for the ticks of #ORVA_BROADCAST_FLAG_AUDIO_TIMER.
 * @param server,session The server, and its session from 0.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_AUDIO_BROADCAST_SERVER_MEDIA_TIMER_CALLBACK(
    void* server, uint32_t session, ORVA_BROADCAST_SERVER_TIMER_CALLBACK callback, void* user);

/** Registers for the names of snapshots. One that fails calls no callback.
 * @param server,session The server, and its session from 0.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_SERVER_SNAPSHOT_DONE_CALLBACK(void* server, uint32_t session,
                                                                        ORVA_BROADCAST_SERVER_FILE_CALLBACK callback,
                                                                        void* user);

/** Registers for the bytes of snapshots, which come after the done callback.
 * @param server,session The server, and its session from 0.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_SERVER_SNAPSHOT_STREAM_CALLBACK(void* server, uint32_t session,
                                                                          ORVA_BROADCAST_SERVER_IMAGE_CALLBACK callback,
                                                                          void* user);

/** @} */

/** @name Requests of viewers
 * Only RTSP and NDI viewers make them. They come one at a time, on a thread of the server that holds up no stream;
 * all else is as for the callbacks of a session.
 * @{ */

/** Answers a request for a property; in RTSP, GET_PARAMETER.
 * @param server,session The server, and the session that the viewer addresses.
 * @param name As the viewer sent it.
 * @param[out] reply #ORVA_BROADCAST_PROPERTY_BYTES bytes, all zero, for the value and its terminator.
 * @param user As registered. */
typedef void (*ORVA_BROADCAST_SERVER_GET_PROPERTY_CALLBACK)(void* server, uint32_t session, const char* name,
                                                            char* reply, void* user);

/** Gets a property that a viewer sets; in RTSP, SET_PARAMETER.
 * @param server,session The server, and the session that the viewer addresses.
 * @param name,value As the viewer sent them.
 * @param user As registered. */
typedef void (*ORVA_BROADCAST_SERVER_SET_PROPERTY_CALLBACK)(void* server, uint32_t session, const char* name,
                                                            const char* value, void* user);

/** Gets a viewer's ORVA_SET_BROADCAST_CLIENT_PTZ_COMMAND().
 * @param server,session The server, and the session that the viewer addresses.
 * @param command,pan,tilt,zoom As given there, to six decimal places. The library gives them no meaning and checks
 *   no range.
 * @param user As registered. */
typedef void (*ORVA_BROADCAST_SERVER_PTZ_CALLBACK)(void* server, uint32_t session, uint32_t command, double pan,
                                                   double tilt, double zoom, void* user);

/** Gets what an RTSP viewer says. A session with a preview window also plays it. No last call tells of a stop.
 * @param server,session The server, and the session that the viewer addresses.
 * @param client Numbers the talkers.
 * @param audioFormat,channels,bits,sampleRate Always #ORVA_AUDIO_PCM, 1, 16 and 8000 Hz.
 * @param time Seconds from this talker's first block.
 * @param buffer,length The PCM and its bytes.
 * @param user As registered. */
typedef void (*ORVA_BROADCAST_SERVER_BACKCHANNEL_CALLBACK)(void* server, uint32_t session, uint32_t client,
                                                           uint32_t audioFormat, uint32_t channels, uint32_t bits,
                                                           uint32_t sampleRate, double time, uint8_t* buffer,
                                                           uint32_t length, void* user);

/** Registers for requests to read a property. Without the callback every property is empty.
 * @param server From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_SERVER_GET_CUSTOM_PROPERTY_CALLBACK(
    void* server, ORVA_BROADCAST_SERVER_GET_PROPERTY_CALLBACK callback, void* user);

/** Registers for requests to set a property.
 * @param server From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_SERVER_SET_CUSTOM_PROPERTY_CALLBACK(
    void* server, ORVA_BROADCAST_SERVER_SET_PROPERTY_CALLBACK callback, void* user);

/** Registers for PTZ commands.
 * @param server From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_SERVER_PTZ_COMMAND_CALLBACK(void* server,
                                                                      ORVA_BROADCAST_SERVER_PTZ_CALLBACK callback,
                                                                      void* user);

/** Registers for the audio of RTSP's back channel.
 * @param server From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_BROADCAST_SERVER_BACKCHANNEL_CALLBACK(
    void* server, ORVA_BROADCAST_SERVER_BACKCHANNEL_CALLBACK callback, void* user);

/** @} */

#ifdef __cplusplus
}
#endif

#endif

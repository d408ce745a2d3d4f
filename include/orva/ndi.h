/** @file
 * NDI servers and clients, which talk only to Orva: live video between programs of a local network that find each
 * other by name.
 *
 * The NDI protocol itself is closed, so these functions use a small transport of the library's own
 * (docs/formats/ndi.md). **They neither see nor reach NDI cameras, mixers or programs of other makers.**
 *
 * There are two kinds, and a client receives only a server of its own kind:
 * - NDI: raw frames, which arrive byte for byte as they were fed; 1080p60 in YUY2 takes 2 Gbit/s.
 * - NDI HX: H.264, H.265, MPEG-2 or AV1.
 *
 * Both carry PCM of up to 8 channels, on up to 16 tracks. There is neither a login nor encryption: everybody who
 * reaches the machine can watch, and send PTZ commands and properties. Servers are found by IPv4 broadcast on UDP
 * port 24817, on this machine and on the networks of its adapters, and send over a TCP port that the system
 * chooses.
 *
 * The create functions return an ordinary server or client: see broadcast_server.h and broadcast_client.h for all
 * else. They return #ORVA_STATUS_INVALID_ARGUMENT for a number out of range, a null name and a null pointer for the
 * handle. */
#ifndef ORVA_NDI_H
#define ORVA_NDI_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

#define ORVA_NDI_NAME_BYTES 256u /**< A name or a group with its terminator, at most. */
/** Clients of one raw server at a time. A further one keeps trying. The last quarter is for addresses with few. */
#define ORVA_NDI_RECEIVERS 64u
#define ORVA_NDI_HX_LONGEST_DYNAMIC_GOP 3u /**< In frames. */
/** For ORVA_GET_BROADCAST_CLIENT_CUSTOM_PROPERTY(): the server's description. Its program is not asked. */
#define ORVA_NDI_DESCRIPTION_PROPERTY "ndi:description"

/** @name Servers
 * The PTZ and property callbacks get what clients send, with the session whose video that client receives. There is
 * no back channel. The audio format is always #ORVA_AUDIO_PCM.
 *
 * ORVA_START_BROADCAST_SERVER() returns #ORVA_STATUS_REFUSED for a key, an empty name, a name or group that is too
 * long or holds a control character, a description of #ORVA_BROADCAST_PROPERTY_BYTES or more, a video format of the
 * other kind, a frame of more than 256 MiB, and more than 8 audio channels.
 * @{ */

/** Creates a server of raw frames for Orva clients. Its one session sends frames in its own color space and size.
 *
 * With #ORVA_BROADCAST_FLAG_ENCODE the start sets its video format to #ORVA_VIDEO_RAW. Without that flag your program
 * sets this format itself, and feeds whole frames as packets; packed RGB is then blue first and bottom row first,
 * as the session's video callback always has it. A client that falls behind loses frames but no audio, and holds up
 * nobody. #ORVA_BROADCAST_FLAG_ON_FEEDING_THREAD saves a copy of each frame.
 * @param number Your number for the server, below #ORVA_BROADCAST_SERVERS.
 * @param name,group What clients ask for, from the start to the stop; the group may be null. They should be unique
 *   on the network; else a client takes the server that answers first.
 * @param[out] server The new handle, for ORVA_DESTROY_BROADCAST_SERVER().
 * @param reserved No effect.
 * @param hasPtz If not 0, the description is always an `<ndi_capabilities ntk_ptz="true">` element. PTZ commands
 *   arrive either way.
 * @param description A text for clients, XML by custom; null for an `<ndi_product>` element that names the kind of
 *   server.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_NDI_SERVER(uint32_t number, const char* name, const char* group, void** server,
                                                   uint32_t reserved, uint32_t hasPtz, const char* description);

/** Creates a server of compressed video for Orva clients. They begin at the last key frame.
 * ORVA_SET_VIDEO_BROADCAST_SERVER_DYNAMIC_PROPERTY_EX() lowers a higher GOP to #ORVA_NDI_HX_LONGEST_DYNAMIC_GOP.
 * @param number,name,group,server,hasPtz,description As for ORVA_CREATE_BROADCAST_NDI_SERVER().
 * @param hasSecondSession If not 0, session 1 offers the same source a second time, usually smaller. Only its video
 *   is sent: feed the audio to session 0, for the clients of both.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_NDI_HX_SERVER(uint32_t number, const char* name, const char* group,
                                                      void** server, uint32_t hasSecondSession, uint32_t hasPtz,
                                                      const char* description);

/** @} */

/** @name Clients
 * Once started, a client searches until it finds the server or is stopped. A server that stops is reported at once,
 * one that has been silent for five seconds then (#ORVA_CLIENT_FAIL_DISCONNECTED); with the start's
 * `reconnectMilliseconds` the client finds it again, wherever it has been restarted. With `lowLatency` a frame is
 * delivered as soon as it has arrived.
 * @{ */

/** Lists the running Orva servers of both kinds, sorted by name.
 * @param[out] name,group Texts of the library, which the next call, on any thread, overwrites. The group is empty
 *   for none.
 * @param index 0 searches anew, which takes half a second; the others return further entries of that search.
 * @return #ORVA_STATUS_FAILED past the last entry; both texts are then null. */
ORVA_API uint32_t ORVA_BROADCAST_NDI_CLIENT_ENUMERATION(const char** name, const char** group, uint32_t index);

/** Creates a client of an Orva server of raw frames, for the URL `ndi://name.group`. It ends with the point
 * where there is no group.
 *
 * The video callback and the decoder callback both get whole frames without padding, top row first, in the color
 * space of the server's session. No callback names that color space (the connected callback says #ORVA_VIDEO_H264,
 * as for every format without a number): programs agree on it, or put it into the description. A decoder callback that
 * is 128 MiB behind loses the frames that wait. Side data reaches the video metadata callback.
 *
 * Recordings are raw too: AVI holds every color space, MOV YUY2 and UYVY; the other containers give
 * #ORVA_STATUS_FAILED. The id of the video stream is 0, and the audio tracks count from 1.
 * @param number,client,window,stretch,aspectRatio As for ORVA_CREATE_BROADCAST_CLIENT().
 * @param name,group The server's; the group may be null.
 * @param reserved No effect.
 * @param decoderType No effect, since nothing is decoded.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_NDI_CLIENT(uint32_t number, const char* name, const char* group, void** client,
                                                   uint32_t reserved, uint32_t decoderType, uintptr_t window,
                                                   uint32_t stretch, uint32_t aspectRatio);

/** Creates a client of an Orva server of compressed video, for the URL `ndi-hx://name.group`, likewise. Its
 * packets, YV12 frames and recordings are like those of any other client.
 * @param number,client,decoderType,window,stretch,aspectRatio As for ORVA_CREATE_BROADCAST_CLIENT().
 * @param name,group The server's; the group may be null.
 * @param takesSecondSession If not 0, it gets the video of the server's session 1, if there is one.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_CREATE_BROADCAST_NDI_HX_CLIENT(uint32_t number, const char* name, const char* group,
                                                      void** client, uint32_t takesSecondSession, uint32_t decoderType,
                                                      uintptr_t window, uint32_t stretch, uint32_t aspectRatio);

/** @} */

#ifdef __cplusplus
}
#endif

#endif

/* WebRTC: video calls, texts and files between hosts and browsers.
 *
 * Members find each other in a chat room, which one host runs. A chatter is one member. It holds one call at a time,
 * and answers by itself when it is called. Its media pass through a sender, which is a broadcast server
 * (broadcast_server.h), and a receiver, which is a broadcast client (broadcast_client.h); either may be left out.
 *
 *   create a chatter -> register callbacks -> create and start a sender and a receiver -> ORVA_START_WEBRTC_CHAT, or be
 *   called -> connected callback -> texts, files -> ORVA_STOP_WEBRTC_CHAT -> the next call, or destroy all three
 *
 * Calls are encrypted. The room is not, and has no login: whoever reaches its port may join and call any member. Its
 * protocol is in docs/formats/webrtc_room.md; examples/call.html is a page that speaks it.
 *
 * The callbacks of a room, and those of a chatter, come one after the other on a thread of that object, which does
 * nothing else. They may call any function of the library. Their texts are valid during the call. A null callback
 * removes one. A handle of the wrong kind gives ORVA_STATUS_INVALID_ARGUMENT, as does a null pointer, unless it is said
 * to be allowed. */
#ifndef ORVA_WEBRTC_H
#define ORVA_WEBRTC_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

enum {
  ORVA_WEBRTC_NO_PEER = -1,       /* in place of a member's id; ids begin at 1, and a room uses none twice */
  ORVA_WEBRTC_NAME_BYTES = 256,   /* a name with its terminator, at most. Not empty; UTF-8 without control characters */
  ORVA_WEBRTC_TEXT_BYTES = 65536, /* a property's value, a private SDP or a text with its terminator, at most; UTF-8 */
  ORVA_WEBRTC_SESSIONS = 16,      /* that a call carries in each direction */
  ORVA_WEBRTC_NO_MEMBER_LIMIT = 0,
  ORVA_WEBRTC_FIRST_USER = 0,
  ORVA_WEBRTC_NEXT_USER = 1
};

/* `object` is the room or the chatter on which the callback was registered. */
typedef void (*ORVA_WEBRTC_LOGIN_CALLBACK)(void* object, int32_t id, const char* name, void* user);
typedef void (*ORVA_WEBRTC_MEMBER_CALLBACK)(void* object, int32_t id, void* user);

/* ---- The room */

/* port: TCP, 1..65535, on every IPv4 address. memberLimit: further logins are refused; there are never more than 1000.
 * ORVA_STATUS_END when the port can't be had. */
ORVA_API uint32_t ORVA_CREATE_WEBRTC_CHATROOM(uint32_t port, void** room, uint32_t memberLimit);
/* Its members lose their login, and with it their calls. */
ORVA_API uint32_t ORVA_DESTROY_WEBRTC_CHATROOM(void* room);

typedef void (*ORVA_WEBRTC_GET_PROPERTY_CALLBACK)(void* room, int32_t id, const char* name, char* value, void* user);
typedef void (*ORVA_WEBRTC_SET_PROPERTY_CALLBACK)(void* room, int32_t id, const char* name, const char* value,
                                                  void* user);

ORVA_API uint32_t ORVA_REGISTER_WEBRTC_CHATROOM_LOGIN_CALLBACK_EX(void* room, ORVA_WEBRTC_LOGIN_CALLBACK callback,
                                                                  void* user);
/* Also for a member that has broken the protocol, or has not been heard for 20 seconds. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_CHATROOM_LOGOUT_CALLBACK_EX(void* room, ORVA_WEBRTC_MEMBER_CALLBACK callback,
                                                                   void* user);
/* The room itself keeps no properties: these two serve the members' requests. The get callback writes the answer into
 * `value`, which has ORVA_WEBRTC_TEXT_BYTES bytes, all zero. Without the callback every property is empty. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_CHATROOM_GET_CUSTOM_PROPERTY_CALLBACK(void* room,
                                                                             ORVA_WEBRTC_GET_PROPERTY_CALLBACK callback,
                                                                             void* user);
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_CHATROOM_SET_CUSTOM_PROPERTY_CALLBACK(void* room,
                                                                             ORVA_WEBRTC_SET_PROPERTY_CALLBACK callback,
                                                                             void* user);

/* ---- The chatter
 *
 * A chatter that loses its room ends its call, reports every other member as gone, and does not log in again: from then
 * on its functions return ORVA_STATUS_WRONG_STATE. Destroy it, and create another. */

/* Logs in to the room at `address` (a host name or an IP address) and `port`, and waits for that up to `milliseconds`,
 * 0 for no limit. ownId receives the id that the room has given it.
 *
 * The last four may be null or empty; within one network none is needed, and no server is contacted unless it is given.
 *   stunServer    "host[:port]", also with "stun:" before it; the port is 3478 unless given
 *   turnServer    likewise with "turn:", or "turns:" for TLS; "?transport=tcp" may follow. It needs user and password.
 *
 * ORVA_STATUS_REFUSED: no address, no room there, a room that is full or refuses the name, or no answer in time.
 * ORVA_STATUS_END: GStreamer's WebRTC elements are not installed. */
ORVA_API uint32_t ORVA_CREATE_WEBRTC_CHATTER(const char* address, uint32_t port, const char* name, void** chatter,
                                             int32_t* ownId, uint32_t milliseconds, const char* stunServer,
                                             const char* turnUser, const char* turnPassword, const char* turnServer);
/* Ends its call and leaves the room, without callbacks. Its sender and receiver are the host's to destroy. */
ORVA_API uint32_t ORVA_DESTROY_WEBRTC_CHATTER(void* chatter);

/* The other members, one a call, in the order of their logins. next: ORVA_WEBRTC_FIRST_USER begins anew. The name stays
 * valid until this thread enumerates again. After the last: ORVA_STATUS_END, ORVA_WEBRTC_NO_PEER and an empty name. */
ORVA_API uint32_t ORVA_ENUM_WEBRTC_USER_IN_CHATROOM(void* chatter, int32_t* id, const char** name, uint32_t next);
/* Members that log in after this chatter, and any that leaves. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_CHATROOM_LOGIN_CALLBACK(void* chatter, ORVA_WEBRTC_LOGIN_CALLBACK callback,
                                                               void* user);
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_CHATROOM_LOGOUT_CALLBACK(void* chatter, ORVA_WEBRTC_MEMBER_CALLBACK callback,
                                                                void* user);

/* Both wait until the room's callback has returned: ORVA_STATUS_TIMED_OUT after five seconds. The getter's `value` must
 * have ORVA_WEBRTC_TEXT_BYTES bytes. */
ORVA_API uint32_t ORVA_GET_WEBRTC_CHATROOM_CUSTOM_PROPERTY(void* chatter, const char* name, char* value);
ORVA_API uint32_t ORVA_SET_WEBRTC_CHATROOM_CUSTOM_PROPERTY(void* chatter, const char* name, const char* value);

/* type: "private" from a chatter; a page may name another. */
typedef void (*ORVA_WEBRTC_SDP_CALLBACK)(void* chatter, int32_t id, const char* type, const char* sdp, void* user);

/* Passes a session description of the host's own, or any other text, through the room to one member. It has no effect
 * on calls. ORVA_STATUS_INVALID_ARGUMENT also when there is no such member. */
ORVA_API uint32_t ORVA_SET_WEBRTC_PRIVATE_SDP_PROPERTY(void* chatter, int32_t id, const char* sdp);
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_PRIVATE_SDP_PROPERTY_CALLBACK(void* chatter, ORVA_WEBRTC_SDP_CALLBACK callback,
                                                                     void* user);

/* ---- Calls */

typedef void (*ORVA_WEBRTC_RESULT_CALLBACK)(void* chatter, int32_t id, uint32_t status, void* user);
typedef void (*ORVA_WEBRTC_QOS_CALLBACK)(void* chatter, uint32_t bitRate, uint32_t lossPercent,
                                         uint32_t roundTripMilliseconds, void* user);

/* Calls a member and returns at once; the connected callback tells the outcome. It does nothing while there is a call
 * with that member, and two members that call each other at once get one call. */
ORVA_API uint32_t ORVA_START_WEBRTC_CHAT(void* chatter, int32_t id);
/* Ends the call, if there is one, and returns at once. Texts and files that are still on their way are lost. */
ORVA_API uint32_t ORVA_STOP_WEBRTC_CHAT(void* chatter);
/* Once for each call, made or answered. status: 0, or ORVA_STATUS_REFUSED: there is no such member, either side is in
 * another call, it was stopped first, or no connection came about within 20 seconds. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_PEER_CONNECTED_CALLBACK(void* chatter, ORVA_WEBRTC_RESULT_CALLBACK callback,
                                                               void* user);
/* A call that was connected has ended: either side has stopped it or left the room, or the peer has been silent for ten
 * seconds. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_PEER_DISCONNECTED_CALLBACK(void* chatter, ORVA_WEBRTC_MEMBER_CALLBACK callback,
                                                                  void* user);
/* Once a second while video is sent. bitRate: bit/s; a browser's estimate of what the network carries, and with another
 * chatter the rate that is being sent. The loss is counted before retransmissions. The encoder's rate does not follow
 * by itself: see ORVA_SET_VIDEO_BROADCAST_SERVER_DYNAMIC_PROPERTY_EX. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_NETWORK_QOS_STATUS_CALLBACK(void* chatter, ORVA_WEBRTC_QOS_CALLBACK callback,
                                                                   void* user);

/* ---- Media
 *
 * Sender and receiver may be started before or during a call, and serve one call after the other. */

/* A broadcast server whose sessions go to the chatter's peer, each as a video and an audio track. number: 0..63. Video
 * must be H.264, else the start is refused, and has no B-frames; audio travels as Opus. */
ORVA_API uint32_t ORVA_CREATE_WEBRTC_SENDER(void* chatter, uint32_t number, uint32_t sessions, void** server);
/* A broadcast client that receives the peer's tracks; the arguments are those of ORVA_CREATE_BROADCAST_CLIENT. Once
 * started, it waits for a call, and for the next when that has ended. Session n of the peer has the video id 2n and the
 * audio id 2n + 1 (ORVA_SET_BROADCAST_CLIENT_OUTPUT_STREAMS); a track joins when its first packets come. */
ORVA_API uint32_t ORVA_CREATE_WEBRTC_RECEIVER(void* chatter, uint32_t number, void** client, uint32_t decoderType,
                                              uintptr_t window, uint32_t stretch, uint32_t aspectRatio);

/* ---- Texts and files
 *
 * Both go to the peer of the present call, reliably and in order; while it is being set up they wait. The functions
 * return at once. Each is followed by one done callback, with status 0 or ORVA_STATUS_FAILED; without a call it has the
 * id ORVA_WEBRTC_NO_PEER. */

typedef void (*ORVA_WEBRTC_DATA_CALLBACK)(void* chatter, int32_t id, const char* text, uint32_t length, void* user);
typedef void (*ORVA_WEBRTC_FILE_CALLBACK)(void* chatter, int32_t id, const char* path, void* user);
typedef void (*ORVA_WEBRTC_FILE_STATUS_CALLBACK)(void* chatter, int32_t id, uint64_t receivedBytes, uint64_t totalBytes,
                                                 void* user);

/* The text is written to the log. Done means that the connection has taken it; it fails when 16 MB are still unsent. */
ORVA_API uint32_t ORVA_SEND_WEBRTC_DATA(void* chatter, const char* text);
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_SEND_DATA_DONE_CALLBACK(void* chatter, ORVA_WEBRTC_RESULT_CALLBACK callback,
                                                               void* user);
/* length: bytes, without the terminator that follows them; a page may send binary data. A callback that falls 64 MB
 * behind ends the call. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_RECEIVED_DATA_DONE_CALLBACK(void* chatter, ORVA_WEBRTC_DATA_CALLBACK callback,
                                                                   void* user);

/* Files go one after the other. Done means that the peer has stored the whole file. */
ORVA_API uint32_t ORVA_SEND_WEBRTC_FILE(void* chatter, const char* path);
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_SEND_FILE_DONE_CALLBACK(void* chatter, ORVA_WEBRTC_RESULT_CALLBACK callback,
                                                               void* user);
/* A file is complete. Files are stored in the directory that the environment variable ORVA_RECEIVED_FILES names when
 * the chatter is created, else in "received" beside the host program. Each has the last part of the sender's name,
 * without leading dots, and a number if that is taken: "notes (2).txt". Nothing is left of one that breaks off. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_RECEIVED_FILE_DONE_CALLBACK(void* chatter, ORVA_WEBRTC_FILE_CALLBACK callback,
                                                                   void* user);
/* At the beginning of a file, after every 256 KB, and at its end. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_RECEIVED_FILE_STATUS_CALLBACK(void* chatter,
                                                                     ORVA_WEBRTC_FILE_STATUS_CALLBACK callback,
                                                                     void* user);

#ifdef __cplusplus
}
#endif

#endif

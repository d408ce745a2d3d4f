/** @file
 * WebRTC: video calls, texts and files between programs and browsers.
 *
 * Members find each other in a chat room, which one program runs. A chatter is one member. It holds one call at a
 * time, and answers by itself when it is called. Its media pass through a sender, which is a broadcast server
 * (broadcast_server.h), and a receiver, which is a broadcast client (broadcast_client.h); either may be left out.
 *
 *     create a chatter -> register callbacks -> create and start a sender and a receiver -> call, or be called
 *       -> connected callback -> texts, files -> stop the call -> the next call, or destroy all three
 *
 * Calls are encrypted. The room is not, and has no login: whoever reaches its port may join and call any member.
 * Only web pages that are unknown to the program with the room are refused.
 * Its protocol is in docs/formats/webrtc_room.md; examples/call.html is a page that speaks it.
 *
 * The callbacks of a room, and those of a chatter, come one after the other on a thread of that object, which does
 * nothing else. They may call any function of the library. Their texts are valid during the call. A handle of the
 * wrong kind gives #ORVA_STATUS_INVALID_ARGUMENT, as does a null pointer, unless it is said to be allowed, and a
 * name or text outside its limits. */
#ifndef ORVA_WEBRTC_H
#define ORVA_WEBRTC_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

/** Limits and special values of WebRTC. */
enum {
  ORVA_WEBRTC_NO_PEER = -1, /**< In place of a member's id; ids begin at 1, and a room uses none twice. */
  /** A name with its terminator, at most. A name is not empty, and is UTF-8 without control characters. */
  ORVA_WEBRTC_NAME_BYTES = 256,
  ORVA_WEBRTC_TEXT_BYTES = 65536,  /**< A property's value, a private SDP or a text with its terminator; UTF-8. */
  ORVA_WEBRTC_SESSIONS = 16,       /**< Sessions that a call carries in each direction. */
  ORVA_WEBRTC_NO_MEMBER_LIMIT = 0, /**< A room takes as many members as it can. */
  ORVA_WEBRTC_FIRST_USER = 0,      /**< Begins an enumeration. */
  ORVA_WEBRTC_NEXT_USER = 1        /**< Goes on with it. */
};

/** Reports a member that has logged in.
 * @param object The room or the chatter on which the callback was registered.
 * @param id,name Its id, from 1, and the name that it has chosen.
 * @param user As registered. */
typedef void (*ORVA_WEBRTC_LOGIN_CALLBACK)(void* object, int32_t id, const char* name, void* user);

/** Reports a member that has left the room or the call.
 * @param object The room or the chatter on which the callback was registered.
 * @param id The member's.
 * @param user As registered. */
typedef void (*ORVA_WEBRTC_MEMBER_CALLBACK)(void* object, int32_t id, void* user);

/** @name The room
 * @{ */

/** Opens a room, which serves from now until it is destroyed.
 * @param port TCP, 1..65535, on every IPv4 address.
 * @param[out] room The new handle, for ORVA_DESTROY_WEBRTC_CHATROOM().
 * @param memberLimit Further logins are refused; or #ORVA_WEBRTC_NO_MEMBER_LIMIT. There are never more than 1000.
 * @return #ORVA_STATUS_END when the port can't be had. */
ORVA_API uint32_t ORVA_CREATE_WEBRTC_CHATROOM(uint32_t port, void** room, uint32_t memberLimit);

/** Closes a room. Its members lose their login, and with it their calls.
 * @param room From ORVA_CREATE_WEBRTC_CHATROOM().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_WEBRTC_CHATROOM(void* room);

/** Answers a member's ORVA_GET_WEBRTC_CHATROOM_CUSTOM_PROPERTY().
 * @param room,id The room, and the member that asks.
 * @param name The property's.
 * @param[out] value #ORVA_WEBRTC_TEXT_BYTES bytes, all zero, for the answer and its terminator.
 * @param user As registered. */
typedef void (*ORVA_WEBRTC_GET_PROPERTY_CALLBACK)(void* room, int32_t id, const char* name, char* value, void* user);

/** Gets a member's ORVA_SET_WEBRTC_CHATROOM_CUSTOM_PROPERTY().
 * @param room,id The room, and the member that sets it.
 * @param name,value As the member sent them.
 * @param user As registered. */
typedef void (*ORVA_WEBRTC_SET_PROPERTY_CALLBACK)(void* room, int32_t id, const char* name, const char* value,
                                                  void* user);

/** Registers on a room for its logins.
 * @param room From ORVA_CREATE_WEBRTC_CHATROOM().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_CHATROOM_LOGIN_CALLBACK_EX(void* room, ORVA_WEBRTC_LOGIN_CALLBACK callback,
                                                                  void* user);

/** Registers on a room for members that leave, have broken the protocol, or have been silent for 50 seconds.
 * @param room From ORVA_CREATE_WEBRTC_CHATROOM().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_CHATROOM_LOGOUT_CALLBACK_EX(void* room, ORVA_WEBRTC_MEMBER_CALLBACK callback,
                                                                   void* user);

/** Registers for requests to read a property. The room itself keeps none: without the callback every property is
 * empty.
 * @param room From ORVA_CREATE_WEBRTC_CHATROOM().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_CHATROOM_GET_CUSTOM_PROPERTY_CALLBACK(void* room,
                                                                             ORVA_WEBRTC_GET_PROPERTY_CALLBACK callback,
                                                                             void* user);

/** Registers for requests to set a property.
 * @param room From ORVA_CREATE_WEBRTC_CHATROOM().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_CHATROOM_SET_CUSTOM_PROPERTY_CALLBACK(void* room,
                                                                             ORVA_WEBRTC_SET_PROPERTY_CALLBACK callback,
                                                                             void* user);

/** @} */

/** @name The chatter
 * A chatter that loses its room ends its call, reports every other member as gone, and does not log in again: from
 * then on its requests return #ORVA_STATUS_WRONG_STATE. Destroy it, and create another.
 * @{ */

/** Creates a member and logs it in to a room. The last four arguments may be null or empty: within one network none
 * is needed, and no server is contacted unless it is given.
 * @param address,port The room's host name or IP address, and its TCP port.
 * @param name What other members see; shorter than #ORVA_WEBRTC_NAME_BYTES.
 * @param[out] chatter The new handle, for ORVA_DESTROY_WEBRTC_CHATTER().
 * @param[out] ownId The id that the room has given it.
 * @param milliseconds How long to wait for the login; 0 for no limit.
 * @param stunServer `host[:port]`, also with "stun:" before it; the port is 3478 unless given.
 * @param turnUser,turnPassword The login that the TURN server needs.
 * @param turnServer Like the STUN server, with "turn:"; `?transport=tcp` may follow. "turns:" is left out, with a
 *   log line: there is no TLS to a server, though the calls themselves are encrypted all the same.
 * @return #ORVA_STATUS_REFUSED for no address, a name outside the limits, no room there, a room that is full, or no
 *   answer in time; #ORVA_STATUS_END when GStreamer's WebRTC elements are not installed. */
ORVA_API uint32_t ORVA_CREATE_WEBRTC_CHATTER(const char* address, uint32_t port, const char* name, void** chatter,
                                             int32_t* ownId, uint32_t milliseconds, const char* stunServer,
                                             const char* turnUser, const char* turnPassword, const char* turnServer);

/** Ends its call, leaves the room and frees the chatter, without callbacks. Destroy its sender and its receiver
 * first.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_WEBRTC_CHATTER(void* chatter);

/** Lists the other members, one a call, in the order of their logins.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param[out] id,name The member. The name stays valid until this thread enumerates again.
 * @param next #ORVA_WEBRTC_FIRST_USER begins anew; then #ORVA_WEBRTC_NEXT_USER.
 * @return #ORVA_STATUS_END after the last, with #ORVA_WEBRTC_NO_PEER and an empty name; #ORVA_STATUS_WRONG_STATE
 *   when the room is lost. */
ORVA_API uint32_t ORVA_ENUM_WEBRTC_USER_IN_CHATROOM(void* chatter, int32_t* id, const char** name, uint32_t next);

/** Registers on a chatter for the members that log in after it.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_CHATROOM_LOGIN_CALLBACK(void* chatter, ORVA_WEBRTC_LOGIN_CALLBACK callback,
                                                               void* user);

/** Registers on a chatter for any member that leaves.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_CHATROOM_LOGOUT_CALLBACK(void* chatter, ORVA_WEBRTC_MEMBER_CALLBACK callback,
                                                                void* user);

/** Reads a property from the program that has the room, and waits until its callback has returned.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param name Shorter than #ORVA_WEBRTC_NAME_BYTES.
 * @param[out] value A buffer of #ORVA_WEBRTC_TEXT_BYTES bytes.
 * @return #ORVA_STATUS_TIMED_OUT after five seconds; #ORVA_STATUS_WRONG_STATE when the room is lost. */
ORVA_API uint32_t ORVA_GET_WEBRTC_CHATROOM_CUSTOM_PROPERTY(void* chatter, const char* name, char* value);

/** Passes a property to the program that has the room, and waits until its callback has returned.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param name Shorter than #ORVA_WEBRTC_NAME_BYTES.
 * @param value Shorter than #ORVA_WEBRTC_TEXT_BYTES.
 * @return #ORVA_STATUS_TIMED_OUT after five seconds; #ORVA_STATUS_WRONG_STATE when the room is lost. */
ORVA_API uint32_t ORVA_SET_WEBRTC_CHATROOM_CUSTOM_PROPERTY(void* chatter, const char* name, const char* value);

/** Gets a text that a member has passed through the room.
 * @param chatter,id The chatter, and the member that sent it.
 * @param type "private" from a chatter; a page may name another.
 * @param sdp The text.
 * @param user As registered. */
typedef void (*ORVA_WEBRTC_SDP_CALLBACK)(void* chatter, int32_t id, const char* type, const char* sdp, void* user);

/** Passes a session description of your own, or any other text, through the room to one member. It has no
 * effect on calls.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param id The member's.
 * @param sdp Shorter than #ORVA_WEBRTC_TEXT_BYTES.
 * @return #ORVA_STATUS_INVALID_ARGUMENT also when there is no such member; #ORVA_STATUS_WRONG_STATE when the room
 *   is lost. */
ORVA_API uint32_t ORVA_SET_WEBRTC_PRIVATE_SDP_PROPERTY(void* chatter, int32_t id, const char* sdp);

/** Registers for the texts of ORVA_SET_WEBRTC_PRIVATE_SDP_PROPERTY().
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return #ORVA_STATUS_WRONG_STATE when the room is lost. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_PRIVATE_SDP_PROPERTY_CALLBACK(void* chatter, ORVA_WEBRTC_SDP_CALLBACK callback,
                                                                     void* user);

/** @} */

/** @name Calls
 * @{ */

/** Reports the outcome of a call's set-up, or of sending a text or a file.
 * @param chatter,id The chatter, and the peer; #ORVA_WEBRTC_NO_PEER for something sent without a call.
 * @param status 0 for success; else #ORVA_STATUS_REFUSED for a call, and #ORVA_STATUS_FAILED for a text or a file.
 * @param user As registered. */
typedef void (*ORVA_WEBRTC_RESULT_CALLBACK)(void* chatter, int32_t id, uint32_t status, void* user);

/** Reports how the video reaches the peer.
 * @param chatter Where it comes from.
 * @param bitRate In bit/s: what the peer estimates the network to carry. Below the rate that you send, packets are
 *   about to get lost. Until the peer has told it, it is the rate that is being sent.
 * @param lossPercent 0..100, counted before retransmissions; 100, with a rate of 0, while nothing reaches the peer.
 * @param roundTripMilliseconds To the peer and back.
 * @param user As registered. */
typedef void (*ORVA_WEBRTC_QOS_CALLBACK)(void* chatter, uint32_t bitRate, uint32_t lossPercent,
                                         uint32_t roundTripMilliseconds, void* user);

/** Calls a member and returns at once; the connected callback tells the outcome. It does nothing while there is a
 * call with that member, and two members that call each other at once get one call.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param id From the enumeration or a login callback.
 * @return #ORVA_STATUS_WRONG_STATE when the room is lost. */
ORVA_API uint32_t ORVA_START_WEBRTC_CHAT(void* chatter, int32_t id);

/** Ends the call, if there is one, and returns at once. Texts and files that are still on their way are lost.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @return #ORVA_STATUS_WRONG_STATE when the room is lost. */
ORVA_API uint32_t ORVA_STOP_WEBRTC_CHAT(void* chatter);

/** Registers for the outcome of each call, made or answered. It is #ORVA_STATUS_REFUSED when there is no such
 * member, either side is in another call, it was stopped first, or no connection came about within 20 seconds.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_PEER_CONNECTED_CALLBACK(void* chatter, ORVA_WEBRTC_RESULT_CALLBACK callback,
                                                               void* user);

/** Registers for the end of a call that was connected. Either side has stopped it or left the room, or the peer has
 * been silent for 30 seconds; for 3 if a member of the same name calls then, who has loaded the page anew.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_PEER_DISCONNECTED_CALLBACK(void* chatter, ORVA_WEBRTC_MEMBER_CALLBACK callback,
                                                                  void* user);

/** Registers for a report once a second while video is sent. The encoder's rate does not follow by itself: see
 * ORVA_SET_VIDEO_BROADCAST_SERVER_DYNAMIC_PROPERTY_EX().
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_NETWORK_QOS_STATUS_CALLBACK(void* chatter, ORVA_WEBRTC_QOS_CALLBACK callback,
                                                                   void* user);

/** @} */

/** @name Media
 * Sender and receiver may be started before or during a call, and serve one call after the other.
 * @{ */

/** Creates a broadcast server whose sessions go to the chatter's peer, each as a video and an audio track. Video has
 * no B-frames; the first audio track travels as Opus. In a session with video no audio is sent before the first
 * picture, and a black one will do. The start returns #ORVA_STATUS_REFUSED for other video than H.264, for a key, and
 * while another sender of the chatter runs.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param number Your number for the server, below #ORVA_BROADCAST_SERVERS.
 * @param sessions How many it has; a call carries #ORVA_WEBRTC_SESSIONS at most.
 * @param[out] server The new handle: set its formats, start, feed and destroy it with the functions of
 *   broadcast_server.h.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_CREATE_WEBRTC_SENDER(void* chatter, uint32_t number, uint32_t sessions, void** server);

/** Creates a broadcast client that receives the peer's tracks. Once started, it waits for a call, and for the next
 * when that has ended. Session n of the peer has the video id 2n and the audio id 2n + 1
 * (ORVA_SET_BROADCAST_CLIENT_OUTPUT_STREAMS()); a track joins when its first packets come. A page ends a share with
 * `removeTrack`: once it has stopped a transceiver, its next share ends the call.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param number,client,decoderType,window,stretch,aspectRatio As for ORVA_CREATE_BROADCAST_CLIENT().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_CREATE_WEBRTC_RECEIVER(void* chatter, uint32_t number, void** client, uint32_t decoderType,
                                              uintptr_t window, uint32_t stretch, uint32_t aspectRatio);

/** @} */

/** @name Texts and files
 * Both go to the peer of the present call, reliably; while it is being set up they wait. Texts come in their order, and
 * so do files, but a text overtakes the file before it. The functions return at once. Each is followed by one done
 * callback, which fails without a call.
 * @{ */

/** Gets a text of the peer. A callback that falls 64 MB behind ends the call.
 * @param chatter,id The chatter, and the peer.
 * @param text,length The text and its bytes, without the terminator that follows them; a page may send binary data.
 * @param user As registered. */
typedef void (*ORVA_WEBRTC_DATA_CALLBACK)(void* chatter, int32_t id, const char* text, uint32_t length, void* user);

/** Reports a file of the peer that is complete.
 * @param chatter,id The chatter, and the peer.
 * @param path Where it is stored.
 * @param user As registered. */
typedef void (*ORVA_WEBRTC_FILE_CALLBACK)(void* chatter, int32_t id, const char* path, void* user);

/** Reports the progress of a file of the peer: at its beginning, after every 256 KB, and at its end.
 * @param chatter,id The chatter, and the peer.
 * @param receivedBytes,totalBytes So far, and of the whole file.
 * @param user As registered. */
typedef void (*ORVA_WEBRTC_FILE_STATUS_CALLBACK)(void* chatter, int32_t id, uint64_t receivedBytes, uint64_t totalBytes,
                                                 void* user);

/** Sends a text to the peer.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param text Shorter than #ORVA_WEBRTC_TEXT_BYTES. It is written to the log.
 * @return #ORVA_STATUS_WRONG_STATE when the room is lost. */
ORVA_API uint32_t ORVA_SEND_WEBRTC_DATA(void* chatter, const char* text);

/** Registers for the outcome of each text that is sent. Done means that the connection has taken it; it fails when
 * 16 MB are still unsent.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_SEND_DATA_DONE_CALLBACK(void* chatter, ORVA_WEBRTC_RESULT_CALLBACK callback,
                                                               void* user);

/** Registers for the peer's texts.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_RECEIVED_DATA_DONE_CALLBACK(void* chatter, ORVA_WEBRTC_DATA_CALLBACK callback,
                                                                   void* user);

/** Sends a file to the peer. Files go one after the other.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param path Of the file; one that can't be read fails in the done callback.
 * @return #ORVA_STATUS_WRONG_STATE when the room is lost. */
ORVA_API uint32_t ORVA_SEND_WEBRTC_FILE(void* chatter, const char* path);

/** Registers for the outcome of each file that is sent. Done means that the peer has stored the whole file.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_SEND_FILE_DONE_CALLBACK(void* chatter, ORVA_WEBRTC_RESULT_CALLBACK callback,
                                                               void* user);

/** Registers for the peer's files that are complete. Files are stored in the directory that the environment variable
 * `ORVA_RECEIVED_FILES` names when the chatter is created, else in "received" beside your program. Each has the
 * last part of the sender's name, without leading dots, and a number if that is taken: "notes (2).txt". Nothing is
 * left of one that breaks off. A file fails if it would leave less than 1 GiB free, or a tenth of a small disk.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_RECEIVED_FILE_DONE_CALLBACK(void* chatter, ORVA_WEBRTC_FILE_CALLBACK callback,
                                                                   void* user);

/** Registers for the progress of the peer's files.
 * @param chatter From ORVA_CREATE_WEBRTC_CHATTER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_WEBRTC_RECEIVED_FILE_STATUS_CALLBACK(void* chatter,
                                                                     ORVA_WEBRTC_FILE_STATUS_CALLBACK callback,
                                                                     void* user);

/** @} */

#ifdef __cplusplus
}
#endif

#endif

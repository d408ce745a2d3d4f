/** @file
 * SIP: your program is a phone with one line. It registers, calls and is called, with video and audio both ways.
 *
 * - The chatter is the phone: registration and calls.
 * - The sender is a broadcast server with one session (broadcast_server.h): what is fed to it goes to the peer.
 * - The receiver is a broadcast client (broadcast_client.h): it gets what the peer sends.
 *
 * Their life cycle:
 *
 *     create chatter -> register callbacks -> create sender, set its formats -> create receiver -> start both
 *       -> start or accept a call -> connected callback -> ... -> stop, or disconnected callback -> next call ...
 *       -> destroy receiver, sender and chatter
 *
 * Sender and receiver serve call after call, and may be started and stopped at any time. The formats of a call are
 * the sender's at the moment when it is started or accepted:
 * - Video: #ORVA_VIDEO_H264 or #ORVA_VIDEO_H265, without B-frames. Desk phones may need H.264's Baseline profile
 *   and a small frame.
 * - Audio: #ORVA_AUDIO_OPUS, #ORVA_AUDIO_AAC, #ORVA_AUDIO_G711_ULAW, #ORVA_AUDIO_G711_ALAW, #ORVA_AUDIO_G722 or
 *   #ORVA_AUDIO_G726; all others travel as L16. AAC and L16 need a peer with the same sample rate and channels. Only
 *   the first track is sent. A call without video needs #ORVA_BROADCAST_FLAG_AUDIO_ONLY in the video properties; with
 *   video, no audio is sent before the first picture, and a black one will do.
 *
 * An outgoing call offers just these; without audio of its own it asks for the peer's as G.711. An incoming call that
 * doesn't offer them is still received, but that medium is not sent, and the log tells so. Either law of G.711 will do
 * there for the other.
 *
 * Signalling is IPv4 over UDP or TCP, and media are plain RTP: nothing is encrypted, and an offer that insists on
 * SRTP is refused. Media are taken only from the address that the peer has named, so behind NAT a call needs a
 * registrar that relays them. Anyone who can reach the local port can call the account, under a name of their choice.
 * Calls for another number are taken only from the registrar: many providers know the phone by one.
 *
 * The timers of SIP follow the system's clock. Where that is still to be set by days, as on a board that has no clock
 * of its own, create the chatter only then.
 *
 * A handle that is not a chatter's gives #ORVA_STATUS_INVALID_ARGUMENT, as does a null pointer unless it is said to
 * be allowed, and a text longer than #ORVA_SIP_LONGEST_TEXT. */
#ifndef ORVA_SIP_H
#define ORVA_SIP_H

#include "common.h"
#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/** A limit of SIP's texts. */
enum { ORVA_SIP_LONGEST_TEXT = 259 /**< In bytes, without the terminator. */ };

/** How SIP messages travel. */
enum {
  ORVA_SIP_UDP = 0, /**< As datagrams. */
  ORVA_SIP_TCP = 1  /**< Over a connection. */
};

/** @name The chatter
 * @{ */

/** Creates a phone and registers it as `account@domain`. It returns when the registrar has accepted or refused that.
 * From then on the registration is renewed, and after a failure tried again, at first every second and at last
 * every 30.
 * @param registrar Its host name or IPv4 address; it is also the proxy for calls within the domain. Null or empty
 *   for the domain.
 * @param domain The SIP domain; null or empty for the registrar.
 * @param port The registrar's; 0 for 5060.
 * @param displayName What the peer's phone shows; may be empty.
 * @param account The number or name to register, such as "101". Where the registrar knows the login by another name, it
 *   follows after a colon: "101:login".
 * @param password For digest authentication. The digest goes to the registrar, and where that lets calls pass without
 *   a login, also to a called peer that asks for one.
 * @param[out] chatter The new handle, for ORVA_DESTROY_SIP_CHATTER().
 * @param localAddress The IPv4 address to use; null for that of the first adapter other than loopback. When that is
 *   lost and another way leads to the registrar, as after a change of the network, a call ends, and the phone
 *   registers from the next address.
 * @param localPort 0 for any.
 * @param timeoutMilliseconds How long to wait for the registrar; with 0, until SIP itself gives up after 32
 *   seconds.
 * @param transport #ORVA_SIP_UDP or #ORVA_SIP_TCP; any other value is TCP.
 * @return #ORVA_STATUS_REFUSED when the registrar has refused, can't be reached or has not answered in time (the
 *   log has its status), or none was named; #ORVA_STATUS_END when the local address or port can't be had, a name or
 *   port is not valid in SIP, or GStreamer's RTP elements are not installed. */
ORVA_API uint32_t ORVA_CREATE_SIP_CHATTER(const char* registrar, const char* domain, uint32_t port,
                                          const char* displayName, const char* account, const char* password,
                                          void** chatter, const char* localAddress, uint32_t localPort,
                                          uint32_t timeoutMilliseconds, uint32_t transport);

/** Ends the call without a callback, removes the registration and frees the chatter. It waits a second at most for
 * the answers. The sender and the receiver stay valid until they are destroyed.
 * @param chatter From ORVA_CREATE_SIP_CHATTER().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_SIP_CHATTER(void* chatter);

/** @} */

/** @name Media
 * @{ */

/** Creates the broadcast server whose session 0 goes to the peer. A chatter uses the sender that was created last.
 * Its start returns #ORVA_STATUS_REFUSED for other video than H.264 and H.265, for a key, and while another sender
 * of the chatter runs.
 * @param chatter From ORVA_CREATE_SIP_CHATTER().
 * @param number Your number for the server, below #ORVA_BROADCAST_SERVERS.
 * @param[out] server The new handle: set its formats, start, feed and destroy it with the functions of
 *   broadcast_server.h.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_CREATE_SIP_SENDER(void* chatter, uint32_t number, void** server);

/** Creates the broadcast client that has the peer's video and audio as stream 0, once it is started. Its connected
 * callback comes when they begin, and its fail callback (#ORVA_CLIENT_FAIL_DISCONNECTED) at the end of the call; then
 * it waits for the next. A call in which the peer sends neither has neither callback.
 * @param chatter From ORVA_CREATE_SIP_CHATTER().
 * @param number,client,decoderType,window,stretch,aspectRatio As for ORVA_CREATE_BROADCAST_CLIENT().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_CREATE_SIP_RECEIVER(void* chatter, uint32_t number, void** client, uint32_t decoderType,
                                           uintptr_t window, uint32_t stretch, uint32_t aspectRatio);

/** @} */

/** @name Calls
 * These return at once; the callbacks tell the outcome. While there is a call, also one that still rings, other
 * callers get "busy". A call that rings for two minutes ends, and so does one whose peer has sent nothing for 3
 * seconds and then doesn't answer a request within 27, or calls anew meanwhile. The peer may put a call on hold and
 * change its codecs or addresses, but not transfer it: that is refused, and most phones then hang up.
 * @{ */

/** Calls a peer.
 * @param chatter From ORVA_CREATE_SIP_CHATTER().
 * @param peer A user name in the chatter's domain ("bob"), a number as people write it ("+49 (0)30 123-456"), or a
 *   URI (`sip:bob@192.0.2.7:5070`; "sip:" may be left out before a user name). Call an account that is named
 *   "2024-01" by its URI, since the name would be dialled as 202401. A URI outside the domain is called directly, not
 *   through the registrar.
 * @return #ORVA_STATUS_NOT_USABLE when the chatter has no sender; #ORVA_STATUS_WRONG_STATE when it is not
 *   registered at the moment, or has a call; #ORVA_STATUS_INVALID_ARGUMENT also for another scheme, and a URI with
 *   a password or headers. */
ORVA_API uint32_t ORVA_START_SIP_CHAT(void* chatter, const char* peer);

/** Takes the call that the incoming-call callback has announced. Nothing happens if it is taken already.
 * @param chatter From ORVA_CREATE_SIP_CHATTER().
 * @return #ORVA_STATUS_WRONG_STATE when there is none, or the caller has given up; #ORVA_STATUS_NOT_USABLE when the
 *   chatter has no sender: the call goes on ringing. */
ORVA_API uint32_t ORVA_ACCEPT_SIP_CALL(void* chatter);

/** Hangs up, cancels an outgoing call that still rings, or declines an incoming one, which goes on ringing at other
 * phones of the account. Before it returns it calls the disconnected callback, outside the chatter's callbacks also
 * when there was no call. A PBX that wants a login for the end of a call gets none, and its side of the call may go on.
 * @param chatter From ORVA_CREATE_SIP_CHATTER().
 * @return #ORVA_STATUS_WRONG_STATE when there is no call and the chatter is not registered. */
ORVA_API uint32_t ORVA_STOP_SIP_CHAT(void* chatter);

/** @} */

/** @name Callbacks
 * They come on the chatter's thread, which answers no SIP message meanwhile, so they should not wait for a person.
 * They may call any function of the library.
 * @{ */

/** Reports the beginning or the end of a call.
 * @param chatter Where it comes from.
 * @param peer Valid during the callback: the text that was given to ORVA_START_SIP_CHAT(), or the URI of the
 *   caller, cut to #ORVA_SIP_LONGEST_TEXT.
 * @param user As registered. */
typedef void (*ORVA_SIP_PEER_CALLBACK)(void* chatter, const char* peer, void* user);

/** Reports a call that rings. Accept or stop it, here or later.
 * @param chatter Where it comes from.
 * @param audioFormat The caller's first choice among the audio formats of a call, to which the sender can be set
 *   before the call is accepted; #ORVA_AUDIO_G711_ALAW if the caller names none.
 * @param user As registered. */
typedef void (*ORVA_SIP_INCOMING_CALL_CALLBACK)(void* chatter, uint32_t audioFormat, void* user);

/** Registers for the moment when both sides have agreed, and media flow.
 * @param chatter From ORVA_CREATE_SIP_CHATTER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_SIP_PEER_CONNECTED_CALLBACK(void* chatter, ORVA_SIP_PEER_CALLBACK callback, void* user);

/** Registers for the end of each call, whether it was connected or not: hung up, busy, declined, cancelled or lost.
 * The log has the status. For ORVA_STOP_SIP_CHAT() the callback comes on the thread that called that.
 * @param chatter From ORVA_CREATE_SIP_CHATTER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_SIP_PEER_DISCONNECTED_CALLBACK(void* chatter, ORVA_SIP_PEER_CALLBACK callback,
                                                               void* user);

/** Registers for calls that ring. Without this callback, callers are told that nobody is there.
 * @param chatter From ORVA_CREATE_SIP_CHATTER().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_SIP_INCOMING_CALL_CALLBACK(void* chatter, ORVA_SIP_INCOMING_CALL_CALLBACK callback,
                                                           void* user);

/** @} */

#ifdef __cplusplus
}
#endif

#endif

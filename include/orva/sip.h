/* SIP: a host is a phone with one line. It registers, calls and is called, with video and audio both ways.
 *
 *   chatter    the phone: registration and calls
 *   sender     a broadcast server with one session (broadcast_server.h): what is fed to it goes to the peer
 *   receiver   a broadcast client (broadcast_client.h): it gets what the peer sends
 *
 *   create chatter -> register callbacks -> create sender, set its formats -> create receiver -> start both
 *     -> start or accept a call -> connected callback -> ... -> stop, or disconnected callback -> next call ...
 *     -> destroy receiver, sender and chatter
 *
 * Sender and receiver serve call after call, and may be started and stopped at any time. The formats of a call are the
 * sender's at the moment when it is started or accepted:
 *   video   ORVA_VIDEO_H264, ORVA_VIDEO_H265. Desk phones may need H.264's Baseline profile and a small frame.
 *   audio   ORVA_AUDIO_OPUS, _AAC, _G711_ULAW, _G711_ALAW, _G722, _G726; PCM travels as L16. AAC and PCM need a peer
 *           with the same sample rate and channels.
 * An outgoing call offers just these. An incoming call that doesn't offer them is still received, but that medium is
 * not sent, and the log tells so.
 *
 * Signalling is IPv4 over UDP or TCP, and media are plain RTP: nothing is encrypted, and an offer that insists on SRTP
 * is refused. Media are taken only from the address that the peer has named, so behind NAT a call needs a registrar
 * that relays them. Anyone who can reach the local port can call, under a name of their choice.
 *
 * A handle that is not a chatter's gives ORVA_STATUS_INVALID_ARGUMENT, as does a null pointer unless it is said to be
 * allowed, and a text longer than ORVA_SIP_LONGEST_TEXT. */
#ifndef ORVA_SIP_H
#define ORVA_SIP_H

#include "common.h"
#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

enum { ORVA_SIP_LONGEST_TEXT = 259 }; /* bytes, without the terminator */
enum { ORVA_SIP_UDP = 0, ORVA_SIP_TCP = 1 };

/* ---- The chatter ------------------------------------------------------------------------------------------------- */

/* Registers as account@domain, and returns when the registrar has accepted or refused that. From then on the
 * registration is renewed, and after a failure tried again, at first every second and at last every 30.
 *
 * registrar: its host name or IPv4 address; it is also the proxy for calls within the domain. domain: the SIP domain.
 * Either may be null or empty, and is then the same as the other. port: the registrar's, 0 for 5060. displayName: what
 * the peer's phone shows; may be empty. account, password: for digest authentication, which only the registrar gets.
 * localAddress: the IPv4 address to use; null for that of the first adapter other than loopback. localPort: 0 for any.
 * timeoutMilliseconds: how long to wait for the registrar; with 0, until SIP itself gives up after 32 seconds.
 * transport: ORVA_SIP_UDP; any other value is TCP.
 *
 * ORVA_STATUS_REFUSED: the registrar has refused, can't be reached or has not answered in time (the log has its
 * status), or none was named. ORVA_STATUS_END: the local
 * address or port can't be had, a name or port is not valid in SIP, or GStreamer's RTP elements are not installed. */
ORVA_API uint32_t ORVA_CREATE_SIP_CHATTER(const char* registrar, const char* domain, uint32_t port,
                                          const char* displayName, const char* account, const char* password,
                                          void** chatter, const char* localAddress, uint32_t localPort,
                                          uint32_t timeoutMilliseconds, uint32_t transport);
/* Ends the call without a callback, and removes the registration; it waits a second at most for the answers. The sender
 * and the receiver stay valid until they are destroyed. */
ORVA_API uint32_t ORVA_DESTROY_SIP_CHATTER(void* chatter);

/* ---- Media ------------------------------------------------------------------------------------------------------- */

/* number: 0 to ORVA_BROADCAST_SERVERS - 1. The handle is a broadcast server's: set the formats of session 0, start it,
 * feed it and destroy it with those functions. A chatter uses the sender that was created last. */
ORVA_API uint32_t ORVA_CREATE_SIP_SENDER(void* chatter, uint32_t number, void** server);
/* number: 0 to ORVA_CLIENT_COUNT - 1. The handle is a broadcast client's, and the other arguments are those of
 * ORVA_CREATE_BROADCAST_CLIENT. Once started, it has the peer's video and audio as stream 0: each call begins with its
 * connected callback and ends with its fail callback (ORVA_CLIENT_FAIL_DISCONNECTED), and then it waits for the next.
 */
ORVA_API uint32_t ORVA_CREATE_SIP_RECEIVER(void* chatter, uint32_t number, void** client, uint32_t decoderType,
                                           uintptr_t window, uint32_t stretch, uint32_t aspectRatio);

/* ---- Calls -------------------------------------------------------------------------------------------------------
 *
 * These return at once; the callbacks tell the outcome. While there is a call, also one that still rings, other callers
 * get "busy". A call that rings for two minutes ends, and so does one whose peer has sent nothing for 6 seconds and
 * then doesn't answer a request within 8. The peer may put a call on hold and change its codecs or addresses. */

/* peer: a user name in the chatter's domain ("bob"), or a URI ("sip:bob@192.0.2.7:5070"; "sip:" may be left out before
 * a user name). A URI outside the domain is called directly, not through the registrar.
 * ORVA_STATUS_NOT_USABLE: the chatter has no sender. ORVA_STATUS_WRONG_STATE: it is not registered at the moment, or
 * has a call. ORVA_STATUS_INVALID_ARGUMENT: another scheme, or a URI with a password or headers. */
ORVA_API uint32_t ORVA_START_SIP_CHAT(void* chatter, const char* peer);
/* Takes the call that the incoming-call callback has announced; nothing happens if it is taken already.
 * ORVA_STATUS_WRONG_STATE: there is none, or the caller has given up. ORVA_STATUS_NOT_USABLE: the chatter has no
 * sender; the call goes on ringing. */
ORVA_API uint32_t ORVA_ACCEPT_SIP_CALL(void* chatter);
/* Hangs up, cancels an outgoing call that still rings, or declines an incoming one. Before it returns it calls the
 * disconnected callback, outside the chatter's callbacks also when there was no call. ORVA_STATUS_WRONG_STATE: no call,
 * and not registered. */
ORVA_API uint32_t ORVA_STOP_SIP_CHAT(void* chatter);

/* ---- Callbacks ---------------------------------------------------------------------------------------------------
 *
 * They come on the chatter's thread, which answers no SIP message meanwhile, so they should not wait for a person. They
 * may call any function of the library. A null callback removes one. `peer` is valid during the call: the text that was
 * given to ORVA_START_SIP_CHAT, or the URI of the caller, cut to ORVA_SIP_LONGEST_TEXT. */
typedef void (*ORVA_SIP_PEER_CALLBACK)(void* chatter, const char* peer, void* user);
typedef void (*ORVA_SIP_INCOMING_CALL_CALLBACK)(void* chatter, uint32_t audioFormat, void* user);

/* Both sides have agreed, and media flow. */
ORVA_API uint32_t ORVA_REGISTER_SIP_PEER_CONNECTED_CALLBACK(void* chatter, ORVA_SIP_PEER_CALLBACK callback, void* user);
/* A call is over, whether it was connected or not: hung up, busy, declined, cancelled or lost; the log has the status.
 * For ORVA_STOP_SIP_CHAT it comes on the thread that called that. */
ORVA_API uint32_t ORVA_REGISTER_SIP_PEER_DISCONNECTED_CALLBACK(void* chatter, ORVA_SIP_PEER_CALLBACK callback,
                                                               void* user);
/* A call rings. Accept or stop it, here or later. audioFormat: the caller's first choice among the formats above, to
 * which the sender can be set before the call is accepted; ORVA_AUDIO_G711_ALAW if the caller names none. */
ORVA_API uint32_t ORVA_REGISTER_SIP_INCOMING_CALL_CALLBACK(void* chatter, ORVA_SIP_INCOMING_CALL_CALLBACK callback,
                                                           void* user);

#ifdef __cplusplus
}
#endif

#endif

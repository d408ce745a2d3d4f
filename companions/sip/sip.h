// A SIP phone with one line: it registers, places and takes calls, and passes their media to and from a CallLink.
// Each connection has one thread, on which its handlers run. Every function may be called from any thread, all but the
// destroy also from a handler, and none waits for the network. Every failure is logged here.
#pragma once

#include "engine/api/call_link.h"

#include <string>

namespace orva::sip {

struct Account {
  std::string registrar, domain; // host names or IPv4 addresses; each stands in for the other
  uint32_t port = 0;             // of the registrar; 0 is 5060
  std::string displayName, user, password;
  std::string login = {};      // for the digest; `user` may hold both, as "user:login", and else stands in for it
  std::string localAddress;    // IPv4; empty is loopback
  bool followsAdapter = false; // that was FirstAdapterAddress, and is to be so again once it is lost
  uint32_t localPort = 0;      // 0 is any
  bool usesUdp = true;         // else TCP
};

std::string FirstAdapterAddress(); // other than loopback; empty where there is none

enum class VideoCode : uint32_t { H264, H265 };
enum class AudioCode : uint32_t { Pcm, Opus, Aac, ULaw, ALaw, G722, G726, None };

// A format without a code gives Pcm, and a code without a format gives G.711 A-law.
AudioCode AudioCodeOf(uint32_t audioFormat);
uint32_t AudioFormatOf(AudioCode code);

// These codes say what one side of a call sends.
struct StreamCodes {
  bool hasVideo = false;
  VideoCode video = VideoCode::H264;
  AudioCode audio = AudioCode::None;
};

struct MediaFormat {
  StreamCodes codes;
  double frameRate = 0;
  PcmFormat pcm; // what the audio is encoded from
};

// The log numbers the events in this order.
enum class Event { Login, Logout, IncomingCall, CallRing, CallStart, CallEnd, Message };

inline constexpr int StatusOk = 200;

struct IncomingCall {
  std::string from, to; // URIs
  std::string address;  // from which the request came
  std::string callId;
  StreamCodes codes; // the caller's first choices among those that we know
};

// A status is that of a SIP response; 408 stands for silence and 503 for a host that can't be reached.
using StatusHandler = std::function<void(int status)>;
using IncomingCallHandler = std::function<void(const IncomingCall& call)>;
using RingHandler = std::function<void(int status, const std::string& address, const StreamCodes& offered)>;
using StartHandler = std::function<void(const std::string& address)>;
using MessageHandler = std::function<void(const std::string& sender, const std::string& receiver)>;

class Connection;
using ConnectionPtr = std::shared_ptr<Connection>;

// Binds the local port. Returns null for a port that is taken and for an account that can't be put into a request.
ConnectionPtr TySipCreateClientConnection(const Account& account);
// Gives the last requests a moment to be answered. No handler begins afterwards; one that is stuck is left behind.
void TySipDestroyClientConnection(Connection& connection);
std::shared_ptr<call::CallLink> LinkOf(const Connection& connection);

// The handler gets the outcome of the first registration, and of each later one that differs from the one before.
void TySipRegisterEventRegisterLoginCallback(Connection& connection, StatusHandler handler);
void TySipRegisterEventRegisterLogoutCallback(Connection& connection, StatusHandler handler);
void TySipRegisterEventIncomingCallCallback(Connection& connection, IncomingCallHandler handler);
void TySipRegisterEventCallRingCallback(Connection& connection, RingHandler handler);
void TySipRegisterEventCallStartCallback(Connection& connection, StartHandler handler);
// The handler is called once for each call that was started or announced, unless TySipStopCall or TySipStopSession ends
// it.
void TySipRegisterEventCallEndCallback(Connection& connection, StatusHandler handler);
void TySipRegisterEventMessageCallback(Connection& connection, MessageHandler handler);

// Registers, renews the registration, and tries again after every failure.
void TySipStartSession(Connection& connection);
// Ends the call and removes the registration.
void TySipStopSession(Connection& connection);

// A peer is a user name, "user@host" or a sip: URI, without password and headers.
bool IsPeerValid(std::string_view peer);
// Returns the text with "***" in place of the password that a URI may hold.
std::string PeerForLog(std::string_view peer);

// Sets the format for the next call that is started or accepted.
void TySipSetMediaFormat(Connection& connection, const MediaFormat& format);
// There is a call from TySipStartCall or the incoming-call event until TySipStopCall or the call-end event.
bool HasCall(Connection& connection);
bool TySipStartCall(Connection& connection, const std::string& peer);    // false: there is a call already
bool TySipAcceptCall(Connection& connection, const std::string& callId); // false: that call is over
// Cancels, declines or hangs up. No event of that call begins afterwards; a running handler gets two seconds to end.
bool TySipStopCall(Connection& connection); // false: there was no call

} // namespace orva::sip

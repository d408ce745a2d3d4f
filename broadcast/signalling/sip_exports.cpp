/*
 * These exports put an interface of plain handles over CAVSIPObserver. Creation checks the host's
 * arguments, builds an observer, waits for its registration and only then enters it in the handle
 * table. The later calls look the observer up by that handle and act on it or on its callbacks. A
 * sender or receiver is tied to the call through the observer's link, so the media go past the
 * observer itself.
 */
#include "broadcast/signalling/call_media.h"
#include "broadcast/signalling/sip_chatter.h"
#include "core/api/callback_family.h"

#include <cstring>

using namespace orva;
using namespace orva::broadcast;

namespace {

Locator<CAVSIPObserver> ChatterOf(void* handle) { return Locate<CAVSIPObserver>(handle); }
// Registering a callback needs just this member of the observer, so the three register functions
// share the lookup.
Locator<SipCallbacks> CallbacksOf(void* handle) { return ChatterOf(handle).Member(&CAVSIPObserver::callbacks); }

// A text that was cut off would name another account or peer, so too long ones are refused.
template <class... Texts>
bool Fit(Texts... texts) {
  // strnlen stops one character past the limit, so a text without an end is not read any further:
  // N characters pass, while N + 1 or more count as N + 1 and are refused. A null passes, because
  // some texts are optional, so a required one needs its own check.
  return (... && (!texts || strnlen(texts, ORVA_SIP_LONGEST_TEXT + 1) <= ORVA_SIP_LONGEST_TEXT));
}

} // namespace

uint32_t ORVA_CREATE_SIP_CHATTER(const char* registrar, const char* domain, uint32_t port, const char* displayName,
                                 const char* account, const char* password, void** handle, const char* localAddress,
                                 uint32_t localPort, uint32_t timeoutMilliseconds, uint32_t transport) {
  return Export([&] {
    // The registrar, the domain and the local address are missing from this check because they may
    // be null. They go through TextOrEmpty below.
    if (!AreSet(displayName, account, password, handle)) return status::InvalidArgument;
    if (!Fit(registrar, domain, displayName, account, password, localAddress))
      return Fail(status::InvalidArgument, "an address, a name or the password is too long");
    // The observer derives from enable_shared_from_this, so it needs a shared owner before it can
    // hand out pointers to itself. Any transport other than ORVA_SIP_UDP leaves usesUdp false.
    const auto chatter = std::make_shared<CAVSIPObserver>(sip::Account{.registrar = TextOrEmpty(registrar),
                                                                       .domain = TextOrEmpty(domain),
                                                                       .port = port,
                                                                       .displayName = displayName,
                                                                       .user = account,
                                                                       .password = password,
                                                                       .localAddress = TextOrEmpty(localAddress),
                                                                       .localPort = localPort,
                                                                       .usesUdp = transport == ORVA_SIP_UDP});
    // A failed observer must still be destroyed, and the host has no handle yet with which to do
    // it. *handle is then left as it was.
    if (const Status failure = chatter->Create(timeoutMilliseconds)) {
      WriteLog("CAVSIPObserver::Destroy()");
      chatter->Destroy();
      return failure;
    }
    *handle = Handles<CAVSIPObserver>().Add(chatter);
    // The password stays out of the line, and so do the local address, the local port and the
    // transport.
    return Logged(status::Success, "ORVA_CREATE_SIP_CHATTER( %08X, %s, %s, %d, %s, %s, %d )", *handle, registrar,
                  domain, port, displayName, account, timeoutMilliseconds);
  });
}

uint32_t ORVA_DESTROY_SIP_CHATTER(void* handle) {
  return LoggedExport(__func__, Withdraw<CAVSIPObserver>(handle), &CAVSIPObserver::Destroy);
}

uint32_t ORVA_START_SIP_CHAT(void* handle, const char* peer) {
  return Export(ChatterOf(handle), [&](CAVSIPObserver& chatter) {
    // The line is written before the check, so a refused peer leaves a trace too.
    WriteLog("ORVA_START_SIP_CHAT( %08X, %s )", handle, sip::PeerForLog(TextOrEmpty(peer)));
    // Fit lets a null pass, so null is tested by itself first. IsPeerValid then sees only texts of
    // a permitted length.
    if (!peer || !Fit(peer) || !sip::IsPeerValid(peer))
      return Fail(status::InvalidArgument, "the peer is null, too long, or neither a user name nor a SIP URI");
    return chatter.StartCall(peer);
  });
}

uint32_t ORVA_STOP_SIP_CHAT(void* handle) {
  return LoggedExport(__func__, ChatterOf(handle), &CAVSIPObserver::StopCall);
}

uint32_t ORVA_ACCEPT_SIP_CALL(void* handle) {
  return LoggedExport(__func__, ChatterOf(handle), &CAVSIPObserver::AcceptCall);
}

uint32_t ORVA_CREATE_SIP_SENDER(void* handle, uint32_t number, void** server) {
  return Export(ChatterOf(handle), [&](CAVSIPObserver& chatter) {
    // A SIP sender gets one session, whereas the host chooses the number for a WebRTC sender.
    constexpr uint32_t Sessions = 1;
    if (const Status failure = CreateCallSender(CallProtocol::Sip, chatter.Link(), number, Sessions, server))
      return failure;
    // This comes after the failure check, so a failed creation doesn't replace the sender that the
    // observer already knows.
    chatter.SetSender(*server);
    return Logged(status::Success, "ORVA_CREATE_SIP_SENDER( %d, %08X )", number, *server);
  });
}

uint32_t ORVA_CREATE_SIP_RECEIVER(void* handle, uint32_t number, void** client, uint32_t decoderType, uintptr_t window,
                                  uint32_t stretch, uint32_t aspectRatio) {
  return Export(ChatterOf(handle), [&](CAVSIPObserver& chatter) {
    // The receiver uses the same link as the sender, but the observer is not told of it.
    if (const Status failure = CreateCallReceiver(CallProtocol::Sip, chatter.Link(), number, decoderType,
                                                  {window, stretch, aspectRatio}, client))
      return failure;
    return Logged(status::Success, "ORVA_CREATE_SIP_RECEIVER( %d, %08X, %08X, %08X, %d, %d )", number, *client,
                  decoderType, window, stretch, aspectRatio);
  });
}

uint32_t ORVA_REGISTER_SIP_PEER_CONNECTED_CALLBACK(void* handle, ORVA_SIP_PEER_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(handle), &SipCallbacks::peerConnected, callback, user);
}

// Both peer callbacks have the same type, so the compiler won't notice if the two members are
// mixed up.
uint32_t ORVA_REGISTER_SIP_PEER_DISCONNECTED_CALLBACK(void* handle, ORVA_SIP_PEER_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(handle), &SipCallbacks::peerDisconnected, callback, user);
}

uint32_t ORVA_REGISTER_SIP_INCOMING_CALL_CALLBACK(void* handle, ORVA_SIP_INCOMING_CALL_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(handle), &SipCallbacks::incomingCall, callback, user);
}

// CAVSIPObserver is the host's side of a SIP phone. It keeps the peer's name and the sender, turns the phone's events
// into log lines and callbacks, and takes no part in the media.
//
// Every function may be called from any thread, also inside a callback. Only the phone knows whether there is a call,
// so a registration that fails or is renewed during a call changes nothing about that call.
#pragma once

#include "companions/sip/sip.h"
#include "core/api/export.h"
#include "core/api/host_callback.h"
#include "core/runtime/services.h"
#include "include/orva/sip.h"

namespace orva::broadcast {

struct SipCallbacks : HostCaller<void*> {
  using HostCaller::HostCaller;

  HostCallback<ORVA_SIP_PEER_CALLBACK> peerConnected, peerDisconnected;
  HostCallback<ORVA_SIP_INCOMING_CALL_CALLBACK> incomingCall;
};

class CAVSIPObserver : public HandleObject, public std::enable_shared_from_this<CAVSIPObserver> {
 public:
  explicit CAVSIPObserver(sip::Account account) : callbacks(Handle()), account(std::move(account)) {}

  // This returns when the phone is registered. Destroy must be called even after a failure.
  Status Create(uint32_t timeoutMs);
  void Destroy();

  Status StartCall(const std::string& newPeer);
  Status StopCall();
  Status AcceptCall();

  std::shared_ptr<call::CallLink> Link() const { return sip::LinkOf(*connection); }
  void SetSender(void* server);

  SipCallbacks callbacks;

 private:
  enum class Login { Pending, Failed, Done };

  void RegisterHandlers();
  void SetLogin(Login state);
  void OnLogin(int status);
  void OnLogout(int status);
  void OnIncomingCall(const sip::IncomingCall& call);
  void OnRing(int status, const std::string& address, const sip::StreamCodes& codes);
  void OnCallStart(const std::string& address);
  void OnCallEnd(int status);
  void OnMessage(const std::string& from, const std::string& to);

  template <class... Values>
  void LogEvent(const char* name, sip::Event event, const char* format, const Values&... values) const;
  std::optional<sip::MediaFormat> SenderFormat() const;
  std::string Peer() const;

  const LibraryServices services;
  sip::Account account;          // It doesn't change once Create has returned.
  sip::ConnectionPtr connection; // It doesn't change either.

  mutable std::mutex lock; // It guards the members below, and is taken before the phone's lock.
  std::condition_variable loginEvent;
  Login login = Login::Pending;
  void* sender = nullptr;
  std::string peer, incomingCallId;
};

} // namespace orva::broadcast

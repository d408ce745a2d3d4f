/*
 * Connects a host's chatter to the SIP stack. Create registers the account and waits until OnLogin
 * or OnLogout reports from the phone's thread. StartCall and AcceptCall first derive the media
 * format from the sender's first session, so SetSender has to come before them. The lock guards
 * the login state, the peer, the incoming call's id and the sender's handle, and is released
 * before the host is called back, because its callback may call straight into the chatter again.
 */
#include "broadcast/signalling/sip_chatter.h"

#include "broadcast/signalling/call_media.h"
#include "engine/api/color_space.h"

namespace orva::broadcast {
namespace {

using sip::Event;

} // namespace

Status CAVSIPObserver::Create(uint32_t timeoutMs) {
  // This must be noted before the next line fills in the address, since afterwards a found address
  // looks like one that the host gave.
  account.followsAdapter = account.localAddress.empty();
  if (account.followsAdapter) account.localAddress = sip::FirstAdapterAddress();
  WriteLog("[LOCAL.IP: %s]", account.localAddress);
  connection = sip::TySipCreateClientConnection(account);
  if (!connection) return Fail(status::End, "the SIP stack can't be started on that address, port and transport");
  // The handlers must be in place before the session starts, or a quick answer to the registration
  // would be lost. A shared_ptr must already own the chatter, because they use shared_from_this.
  RegisterHandlers();
  if (account.registrar.empty() && account.domain.empty())
    return Fail(status::Refused, "neither a registrar nor a domain is given");

  sip::TySipStartSession(*connection);
  std::unique_lock guard(lock);
  const auto limit = timeoutMs ? std::chrono::milliseconds(timeoutMs) : WithoutLimit;
  // The wait gives up the lock, so SetLogin can take it. The condition also covers an answer that
  // came before the wait, and wakeups without cause. A timeout of 0 waits without limit.
  const bool isAnswered = loginEvent.wait_for(guard, limit, [&] { return login != Login::Pending; });
  if (login == Login::Done) return status::Success;
  guard.unlock();
  return Fail(status::Refused, isAnswered ? "the registration has failed" : "the registrar has not answered in time");
}

// Without a connection there is nothing to end. The function passed on owns the chatter, so it can
// still run after the host's handle is gone. The session is stopped before its connection is
// destroyed.
void CAVSIPObserver::Destroy() {
  if (!connection) return;
  callbacks.Destroy([self = shared_from_this()] {
    sip::TySipStopSession(*self->connection);
    sip::TySipDestroyClientConnection(*self->connection);
  });
}

// The handlers own the chatter until the connection is destroyed, because a handler that is stuck in a callback
// outlives the destroy.
void CAVSIPObserver::RegisterHandlers() {
  const auto handler = [this](auto method) { return std::bind_front(method, shared_from_this()); };
  sip::TySipRegisterEventRegisterLoginCallback(*connection, handler(&CAVSIPObserver::OnLogin));
  sip::TySipRegisterEventRegisterLogoutCallback(*connection, handler(&CAVSIPObserver::OnLogout));
  sip::TySipRegisterEventIncomingCallCallback(*connection, handler(&CAVSIPObserver::OnIncomingCall));
  sip::TySipRegisterEventCallRingCallback(*connection, handler(&CAVSIPObserver::OnRing));
  sip::TySipRegisterEventCallStartCallback(*connection, handler(&CAVSIPObserver::OnCallStart));
  sip::TySipRegisterEventCallEndCallback(*connection, handler(&CAVSIPObserver::OnCallEnd));
  sip::TySipRegisterEventMessageCallback(*connection, handler(&CAVSIPObserver::OnMessage));
}

// ---- Calls

Status CAVSIPObserver::StartCall(const std::string& newPeer) {
  // SenderFormat takes the lock itself, so it has to be called before this method does.
  const std::optional<sip::MediaFormat> format = SenderFormat();
  if (!format) return Fail(status::NotUsable, "the chatter has no sender: create one first");
  std::unique_lock guard(lock);
  const bool isRegistered = login == Login::Done;
  if (!sip::HasCall(*connection)) {
    // The peer is stored before the call starts, because OnCallStart reads it on the phone's
    // thread. A call that already exists keeps its own peer, as this branch is skipped.
    peer = newPeer;
    sip::TySipSetMediaFormat(*connection, *format);
    if (isRegistered && sip::TySipStartCall(*connection, peer)) return status::Success;
  }
  guard.unlock();
  return Fail(status::WrongState, isRegistered ? "there is a call already" : "the chatter is not registered");
}

// A call can be stopped even after the registration is lost. If a host stops again inside
// peerDisconnected, no call is left, TySipStopCall returns false and the thread is in a callback,
// so there is no second callback and the chain ends. The peer is copied first, since a later call
// may replace it.
Status CAVSIPObserver::StopCall() {
  std::unique_lock guard(lock);
  const bool isRegistered = login == Login::Done;
  const std::string lastPeer = peer;
  guard.unlock();
  if (!isRegistered && !sip::HasCall(*connection)) return Fail(status::WrongState, "the chatter is not registered");
  // Otherwise a host that stops in its disconnected callback would be called back without end.
  if (sip::TySipStopCall(*connection) || !callbacks.IsCallingOnThisThread())
    callbacks.Call(callbacks.peerDisconnected, lastPeer.c_str());
  return status::Success;
}

Status CAVSIPObserver::AcceptCall() {
  if (!sip::HasCall(*connection)) return Fail(status::WrongState, "there is no call");
  const std::optional<sip::MediaFormat> format = SenderFormat();
  if (!format) return Fail(status::NotUsable, "the chatter has no sender: create one first");
  // OnIncomingCall writes incomingCallId on the phone's thread, so the lock is held while it is
  // used. The format is set before the call is accepted, as in StartCall.
  std::unique_lock guard(lock);
  sip::TySipSetMediaFormat(*connection, *format);
  if (sip::TySipAcceptCall(*connection, incomingCallId)) return status::Success;
  guard.unlock();
  return Fail(status::WrongState, "there is no incoming call");
}

void CAVSIPObserver::SetSender(void* server) {
  const std::lock_guard guard(lock);
  sender = server;
}

// The result is empty when there is no sender, or it has been destroyed.
std::optional<sip::MediaFormat> CAVSIPObserver::SenderFormat() const {
  // Only the handle is read under the lock. ReadFirstSession then takes the session's lock without
  // this one being held, so the two are not nested here.
  std::unique_lock guard(lock);
  void* const server = sender;
  guard.unlock();
  const std::optional<call::SessionFormat> session = ReadFirstSession(server);
  if (!session) return std::nullopt;
  sip::MediaFormat format;
  if (session->video) {
    format.codes.hasVideo = true;
    // Any video code other than H265 is offered as H264.
    format.codes.video = session->video->fourCc == color::H265 ? sip::VideoCode::H265 : sip::VideoCode::H264;
    format.frameRate = session->video->frameRate;
  }
  if (session->audio) {
    format.codes.audio = sip::AudioCodeOf(session->audio->code);
    format.pcm = session->audio->pcm;
  }
  return format;
}

std::string CAVSIPObserver::Peer() const {
  const std::lock_guard guard(lock);
  return peer;
}

// ---- Events, which come on the phone's thread. The host may act on their log lines at once, so what they tell must be
// true by then.

template <class... Values>
void CAVSIPObserver::LogEvent(const char* name, Event event, const char* format, const Values&... values) const {
  // The first four values fill the prefix, and the rest must match `format` in number and type.
  // For a call end with "status: %d", the line ends in "event: %d, status: %d )". Text from a
  // caller may only be passed as a value, since a percent sign in `format` would be read as a
  // placeholder.
  const std::string line = std::string("on_sip_event_%s_callback( [%08X.%s] event: %d, ") + format + " )";
  WriteLog(line.c_str(), name, Handle(), account.user, event, values...);
}

void CAVSIPObserver::SetLogin(Login state) {
  const std::lock_guard guard(lock);
  login = state;
  loginEvent.notify_all();
}

void CAVSIPObserver::OnLogin(int status) {
  SetLogin(status == sip::StatusOk ? Login::Done : Login::Failed);
  LogEvent("register_login", Event::Login, "status: %d, ip: %s:%d, name: %s", status, account.registrar, account.port,
           account.displayName);
}

void CAVSIPObserver::OnLogout(int status) {
  // A logout counts as a failed login, so it also ends a wait in Create, and StartCall refuses
  // from now on.
  SetLogin(Login::Failed);
  LogEvent("register_logout", Event::Logout, "status: %d, ip: %s:%d, name: %s", status, account.registrar, account.port,
           account.displayName);
}

void CAVSIPObserver::OnIncomingCall(const sip::IncomingCall& call) {
  {
    const std::lock_guard guard(lock);
    incomingCallId = call.callId;
    // The name comes from the other side and can have any length, so it is cut to
    // ORVA_SIP_LONGEST_TEXT. It is stored together with the id, so both belong to the same call.
    peer = call.from.substr(0, ORVA_SIP_LONGEST_TEXT);
  }
  LogEvent("incoming_call", Event::IncomingCall, "from: %s, to: %s, ip: %s, stream: %d.%d.%d", call.from, call.to,
           call.address, call.codes.hasVideo, call.codes.video, call.codes.audio);
  if (callbacks.incomingCall.IsSet())
    callbacks.Call(callbacks.incomingCall, sip::AudioFormatOf(call.codes.audio));
  else
    sip::TySipStopCall(*connection); // nobody hears it, and while it rings the host could place no call
}

void CAVSIPObserver::OnRing(int status, const std::string& address, const sip::StreamCodes& codes) {
  LogEvent("call_ring", Event::CallRing, "status: %d, ip: %s, stream: %d.%d.%d", status, address, codes.hasVideo,
           codes.video, codes.audio);
}

void CAVSIPObserver::OnCallStart(const std::string& address) {
  LogEvent("call_start", Event::CallStart, "ip:%s", address);
  // Peer returns a copy, so the lock is free while the host's callback runs. The copy lives until
  // the call returns, and a host that wants the text for longer must copy it.
  callbacks.Call(callbacks.peerConnected, Peer().c_str());
}

void CAVSIPObserver::OnCallEnd(int status) {
  const std::string lastPeer = Peer(); // The line is free now, so the host may already be calling the next peer.
  LogEvent("call_end", Event::CallEnd, "status: %d", status);
  callbacks.Call(callbacks.peerDisconnected, lastPeer.c_str());
}

void CAVSIPObserver::OnMessage(const std::string& from, const std::string& to) {
  LogEvent("message", Event::Message, "sender: %s, receiver: %s", from, to);
}

} // namespace orva::broadcast

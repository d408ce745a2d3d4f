/*
 * A chatter logs in to a room through its peer, hands the host's requests to that peer and returns
 * the peer's events through callbacks. Create starts the login and blocks until OnLoggedIn or
 * OnLoginFailed wakes it through SetLogin, or until the time is up. The login state, the own id
 * and the position of the enumeration share one lock. The event functions don't hold it while they
 * call the host, so a callback that calls the chatter again doesn't meet its own lock.
 */
#include "broadcast/signalling/webrtc_chatter.h"

#include "core/api/deferred_stop.h"
#include "core/api/failure.h"
#include "core/runtime/log.h"
#include "platform/leavable_thread.h"
#include "platform/program.h"

#include <filesystem>
#include <system_error>

namespace orva::broadcast {
namespace {

// An unset and an empty variable both select the folder under the program's directory. A relative
// path is resolved when the chatter is created, so a later change of the working directory doesn't
// move it.
std::string FileDirectory() {
  const char* chosen = std::getenv("ORVA_RECEIVED_FILES");
  return chosen && *chosen ? std::filesystem::absolute(chosen).string() : platform::ProgramDirectory() + "/received";
}

// Every reply but these two counts as success, so a new kind of failure needs its own line here.
Status StatusOf(webrtc::Peer::Reply reply) {
  if (reply == webrtc::Peer::Reply::TimedOut) return Fail(status::TimedOut, "the room does not answer");
  if (reply == webrtc::Peer::Reply::NoRoom) return Fail(status::WrongState, "the chatter is not logged in");
  return status::Success;
}

bool CheckName(const char* name) {
  // The null check must come first, as IsName reads the text. The limit in the message leaves out
  // the terminating zero.
  return AreSet(name) &&
         (webrtc::IsName(name) ||
          Reject("the name is not 1 to %d bytes of UTF-8 without control characters", ORVA_WEBRTC_NAME_BYTES - 1));
}

bool CheckText(const char* text) {
  return AreSet(text) &&
         (webrtc::IsValue(text) || Reject("the text is not UTF-8, or longer than %d bytes", webrtc::MaxValueBytes));
}

} // namespace

Status CAVWebRTCObserver::Create(webrtc::IceServers iceServers, uint32_t milliseconds, MemberId& id) {
  // The id is set before the first check, so the host finds NoMember after any failure.
  id = webrtc::NoMember;
  if (address.empty()) return Fail(status::Refused, "the room's address is null or empty");
  // This must precede the cast to uint16_t below, which would turn 65536 into 0.
  if (!IsInRange("port", port, 0, UINT16_MAX) || !CheckName(name.c_str())) return status::Refused;
  // The chatter owns the peer, so the peer gets only a weak pointer back. Two shared pointers
  // would keep each other alive for good.
  peer = webrtc::Peer::Make({address, uint16_t(port), name, std::move(iceServers), FileDirectory()}, link,
                            weak_from_this());
  if (!peer) return Fail(status::End, "the chatter's thread or sockets could not be created");
  peer->LogIn();
  const Status result = WaitForLogin(milliseconds, id);
  if (result == status::Success) {
    // The services are taken only after a successful login, so the stop of a failed one has just
    // the peer to close.
    services.emplace();
    return result;
  }
  // After a time-out the lookup of the room's name may still hold up the peer.
  RunStop([self = shared_from_this()] { self->peer->Close(); }, /*mustDefer=*/result == status::TimedOut);
  // The host gets Refused after a time-out as well. TimedOut only decides how the stop above is
  // run.
  return status::Refused;
}

Status CAVWebRTCObserver::WaitForLogin(uint32_t milliseconds, MemberId& id) {
  std::unique_lock guard(lock);
  // Zero milliseconds mean a wait without limit. The condition also covers a login that was
  // decided before the wait began, and wake-ups without a cause.
  loginChanged.wait_for(guard, milliseconds ? std::chrono::milliseconds(milliseconds) : WithoutLimit,
                        [this] { return login != Login::Pending; });
  // The id and the state are copied under the same lock, so they belong together, and the messages
  // below are logged without holding it.
  id = ownId;
  const Login result = login;
  guard.unlock();
  if (result == Login::Done) return status::Success;
  if (result == Login::Failed)
    return Fail(status::Refused, "the room at %s, port %u can't be reached or has refused the login", address, port);
  Reject("the room does not answer within %u ms", milliseconds);
  return status::TimedOut;
}

// Should the end of a call hang in GStreamer, it is left behind. That is given longer than other stops: on a busy
// machine it may take seconds, and an exit of the process must not overtake it.
void CAVWebRTCObserver::Destroy() {
  // The captured pointer keeps the chatter alive until its end has run, even if the handle table
  // has already let go of it.
  callbacks.Destroy([self = shared_from_this()] {
    constexpr std::chrono::seconds LongestEnd{10};
    // This holds its own pointer to the chatter, because the thread may be left behind and go on
    // after Destroy. The services are released only once the peer is closed.
    const auto end = [self] {
      self->peer->Close();
      self->services.reset();
    };
    try {
      platform::LeavableThread("orva-finish", end).Join(LongestEnd);
    } catch (const std::system_error&) { // there is no thread to be had
      // The end then runs on the current thread, without the limit of ten seconds.
      end();
    }
  });
}

Status CAVWebRTCObserver::CheckLogin() const {
  // The guard lasts only as long as the if statement, so the failure is reported without the lock.
  // A later OnLoginFailed replaces Done, and from then on this check fails.
  if (const std::lock_guard guard(lock); login == Login::Done) return status::Success;
  return Fail(status::WrongState, "the chatter is not logged in");
}

Status CAVWebRTCObserver::EnumerateUser(bool isNext, MemberId& id, const char*& userName) {
  // The host gets a pointer into this buffer. It holds the name until the same thread enumerates
  // again, with this chatter or another.
  static thread_local char buffer[ORVA_WEBRTC_NAME_BYTES];
  const std::lock_guard guard(lock);
  // The position belongs to the chatter, not to the thread, so two threads that enumerate at once
  // move each other on. With members 3 and 7 in that order, the first call gives 3, the next 7,
  // and the one after that ends.
  if (!isNext) lastEnumerated = webrtc::NoMember;
  const webrtc::Member member = peer->MemberAfter(lastEnumerated).value_or(webrtc::Member());
  // copy returns the number of bytes it copied, at most one less than the buffer holds, so the
  // zero always fits. "Anna" puts it at index 4.
  buffer[member.name.copy(buffer, sizeof buffer - 1)] = 0;
  id = member.id;
  userName = buffer;
  // The position stays at the last member, so a further call can still find one who joins after
  // the end was reached.
  if (id == webrtc::NoMember) return status::End;
  lastEnumerated = id;
  return status::Success;
}

Status CAVWebRTCObserver::GetProperty(const char* property, char* value) {
  if (!CheckName(property) || !AreSet(value)) return status::InvalidArgument;
  std::string reply;
  const Status result = StatusOf(peer->GetProperty(property, reply));
  // This also runs after a failed request, so the host's buffer is terminated either way. It must
  // have room for MaxValueBytes and the zero, and a longer reply is cut off.
  value[reply.copy(value, webrtc::MaxValueBytes)] = 0;
  return result;
}

Status CAVWebRTCObserver::SetProperty(const char* property, const char* value) {
  if (!CheckName(property) || !CheckText(value)) return status::InvalidArgument;
  return StatusOf(peer->SetProperty(property, value));
}

Status CAVWebRTCObserver::SendPrivateDescription(MemberId id, const char* description) {
  if (!CheckText(description)) return status::InvalidArgument;
  if (!peer->SendPrivateDescription(id, description))
    return Fail(status::InvalidArgument, "the room has no member %d", id);
  return status::Success;
}

Status CAVWebRTCObserver::SendData(const char* text) {
  if (!CheckText(text)) return status::InvalidArgument;
  // Success only means that the text was acceptable. OnTextSent reports for a member whether it
  // was sent.
  peer->SendText(text);
  return status::Success;
}

// ---- Events of the peer

void CAVWebRTCObserver::SetLogin(Login result, MemberId id) {
  // The state and the id change together, so the waiting Create can't see Done with an old id.
  const std::lock_guard guard(lock);
  login = result;
  ownId = id;
  loginChanged.notify_all();
}

void CAVWebRTCObserver::OnLoggedIn(MemberId id) {
  WriteLog("on_webrtc_login_to_server_success( %08X, %s, %d, name: %s )", Handle(), address, port, name);
  SetLogin(Login::Done, id);
}

void CAVWebRTCObserver::OnLoginFailed() {
  WriteLog("on_webrtc_login_to_server_failure( %08X, %s, %d, name: %s )", Handle(), address, port, name);
  SetLogin(Login::Failed, webrtc::NoMember);
}

void CAVWebRTCObserver::OnMemberJoined(const webrtc::Member& member) {
  WriteLog("on_webrtc_user_enter_chatroom( %08X, id: %d, name: %s ) >>>>> >>>>>", Handle(), member.id, member.name);
  // The name belongs to the event, so a host that needs it after the callback must copy it.
  callbacks.Call(callbacks.userEntered, member.id, member.name.c_str());
}

void CAVWebRTCObserver::OnMemberLeft(MemberId id) {
  WriteLog("on_webrtc_user_leave_chatroom( %08X, id: %d ) <<<<< <<<<<", Handle(), id);
  callbacks.Call(callbacks.userLeft, id);
}

void CAVWebRTCObserver::OnPrivateDescription(MemberId from, const std::string& type, const std::string& description) {
  // Without a callback the event isn't even logged.
  if (!callbacks.privateDescription.IsSet()) return;
  WriteLog("on_webrtc_private_spd( %08X, peer = %d, type = %s )", Handle(), from, type);
  callbacks.Call(callbacks.privateDescription, from, type.c_str(), description.c_str());
}

void CAVWebRTCObserver::OnCallSetUp(MemberId id, bool isConnected) {
  WriteLog(
      isConnected ? "on_webrtc_peer_connection_success( %08X, %d )" : "on_webrtc_peer_connection_failure( %08X, %d )",
      Handle(), id);
  callbacks.Call(callbacks.connected, id, SuccessIf(isConnected, status::Refused));
}

void CAVWebRTCObserver::OnCallEnded(MemberId id, bool isOrderly) {
  // The callback carries only the id, so just the log shows whether the end was orderly.
  WriteLog(isOrderly ? "on_webrtc_peer_disconnection_success( %08X, %d )"
                     : "on_webrtc_peer_disconnection_failure( %08X, %d )",
           Handle(), id);
  callbacks.Call(callbacks.disconnected, id);
}

void CAVWebRTCObserver::OnNetworkQuality(const webrtc::NetworkQuality& quality) {
  callbacks.Call(callbacks.quality, quality.bitRate, quality.lossPercent, quality.roundTripMilliseconds);
}

void CAVWebRTCObserver::OnTextSent(MemberId id, bool isSent) {
  WriteLog(isSent ? "on_webrtc_send_data_success( %08X, %d )" : "on_webrtc_send_data_failure( %08X, %d )", Handle(),
           id);
  callbacks.Call(callbacks.dataSent, id, SuccessIf(isSent));
}

void CAVWebRTCObserver::OnTextReceived(MemberId id, const std::string& text) {
  WriteLog("on_webrtc_receive_data_done( %08X, %d )", Handle(), id);
  // The size doesn't count the zero that c_str adds.
  callbacks.Call(callbacks.dataReceived, id, text.c_str(), uint32_t(text.size()));
}

void CAVWebRTCObserver::OnFileSent(MemberId id, bool isStored) {
  WriteLog(isStored ? "on_webrtc_send_file_success( %08X, %d )" : "on_webrtc_send_file_failure( %08X, %d )", Handle(),
           id);
  callbacks.Call(callbacks.fileSent, id, SuccessIf(isStored));
}

void CAVWebRTCObserver::OnFileProgress(MemberId id, uint64_t received, uint64_t size) {
  WriteLog("on_webrtc_receive_file_status( %08X, %d )", Handle(), id);
  // The two byte counts go only to the host and not into the log.
  callbacks.Call(callbacks.fileStatus, id, received, size);
}

void CAVWebRTCObserver::OnFileReceived(MemberId id, const std::string& path) {
  WriteLog("on_webrtc_receive_file_done( %08X, %d )", Handle(), id);
  callbacks.Call(callbacks.fileReceived, id, path.c_str());
}

} // namespace orva::broadcast

// These exports create, control and destroy WebRTC rooms and chatters.
#include "broadcast/signalling/call_media.h"
#include "broadcast/signalling/webrtc_chat_room.h"
#include "broadcast/signalling/webrtc_chatter.h"
#include "companions/net/encoding.h"
#include "core/api/callback_family.h"

using namespace orva;
using namespace orva::broadcast;

namespace {

using Room = CAVWebRTCChatRoom;
using Chatter = CAVWebRTCObserver;

// This serves rooms and chatters alike. It needs nothing but a nested type Callbacks and a member
// callbacks of that type.
template <class Object>
Locator<typename Object::Callbacks> CallbacksOf(void* handle) {
  return Locate<Object>(handle).Member(&Object::callbacks);
}

// This logs the export's line, with `format` for the values after the handle, and calls `body` if the chatter is logged
// in.
template <class Body, class... Values>
Status ChatterExport(const char* name, void* handle, Body body, const char* format = nullptr, const Values&... values) {
  const Locator<Chatter> target = Locate<Chatter>(handle);
  // The line is written before the login is checked, so refused calls show in the log too. A null
  // format means that there are no values after the handle.
  target.Log(name, format, values...);
  return Export(target, [&](Chatter& chatter) {
    // The login is checked at each call, because it can be lost long after the chatter was
    // created.
    if (const Status failure = chatter.CheckLogin()) return failure;
    // The body may return a Status, as for the properties, or nothing, as for Connect and HangUp.
    return StatusOfCall(body, chatter);
  });
}

} // namespace

// ---- The room

uint32_t ORVA_CREATE_WEBRTC_CHATROOM(uint32_t port, void** room, uint32_t memberLimit) {
  return Export([&] {
    // Only the pointer is checked here. The port is left to Create, which reports a bad one in the
    // same way as a port that can't be opened.
    if (!AreSet(room)) return status::InvalidArgument;
    // Create passes on weak_from_this, which would be empty without a shared owner, and the room
    // would then have no listener.
    const auto created = std::make_shared<Room>();
    // Nothing has to be closed after a failure, as there is no open room. *room is left as it was.
    if (const Status failure = created->Create(port, memberLimit)) return failure;
    *room = Handles<Room>().Add(created);
    return Logged(status::Success, "ORVA_CREATE_WEBRTC_CHATROOM( %08X, %d )", *room, port);
  });
}

uint32_t ORVA_DESTROY_WEBRTC_CHATROOM(void* room) {
  return LoggedExport(__func__, Withdraw<Room>(room), &Room::Destroy);
}

uint32_t ORVA_REGISTER_WEBRTC_CHATROOM_LOGIN_CALLBACK_EX(void* room, ORVA_WEBRTC_LOGIN_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf<Room>(room), &Room::Callbacks::login, callback, user);
}

uint32_t ORVA_REGISTER_WEBRTC_CHATROOM_LOGOUT_CALLBACK_EX(void* room, ORVA_WEBRTC_MEMBER_CALLBACK callback,
                                                          void* user) {
  return RegisterCallback(__func__, CallbacksOf<Room>(room), &Room::Callbacks::logout, callback, user);
}

// The callback writes its answer into a buffer of ORVA_WEBRTC_TEXT_BYTES bytes, and the
// terminating zero has to fit in too.
uint32_t ORVA_REGISTER_WEBRTC_CHATROOM_GET_CUSTOM_PROPERTY_CALLBACK(void* room,
                                                                    ORVA_WEBRTC_GET_PROPERTY_CALLBACK callback,
                                                                    void* user) {
  return RegisterCallback(__func__, CallbacksOf<Room>(room), &Room::Callbacks::getProperty, callback, user);
}

uint32_t ORVA_REGISTER_WEBRTC_CHATROOM_SET_CUSTOM_PROPERTY_CALLBACK(void* room,
                                                                    ORVA_WEBRTC_SET_PROPERTY_CALLBACK callback,
                                                                    void* user) {
  return RegisterCallback(__func__, CallbacksOf<Room>(room), &Room::Callbacks::setProperty, callback, user);
}

// ---- The chatter

uint32_t ORVA_CREATE_WEBRTC_CHATTER(const char* address, uint32_t port, const char* name, void** chatter,
                                    int32_t* ownId, uint32_t milliseconds, const char* stunServer, const char* turnUser,
                                    const char* turnPassword, const char* turnServer) {
  return Export([&] {
    // The address isn't checked here. A null one becomes empty and is refused by Create, so the
    // host gets Refused for it and not InvalidArgument.
    if (!AreSet(name, chatter, ownId)) return status::InvalidArgument;
    const webrtc::IceServers iceServers = {.stun = TextOrEmpty(stunServer),
                                           .turn = TextOrEmpty(turnServer),
                                           .turnUser = TextOrEmpty(turnUser),
                                           .turnPassword = TextOrEmpty(turnPassword)};
    // The address is trimmed before it is stored, so one made of blanks counts as empty. As in the
    // room's export, the shared owner must exist before Create asks for weak_from_this.
    const auto created = std::make_shared<Chatter>(std::string(net::Trim(TextOrEmpty(address))), port, name);
    // Create has already seen to the peer's stop when it fails, so this only writes the line.
    // *ownId is then NoMember, and *chatter is left as it was.
    if (const Status failure = created->Create(iceServers, milliseconds, *ownId))
      return Logged(failure, "CAVWebRTCObserver::Destroy()");
    *chatter = Handles<Chatter>().Add(created);
    // The address is logged as the host gave it, before trimming. It can't be null at this point,
    // because Create has refused an empty one. The STUN and TURN values are left out.
    return Logged(status::Success, "ORVA_CREATE_WEBRTC_CHATTER( %08X, %s, %d, %s, %d, %d )", *chatter, address, port,
                  name, *ownId, milliseconds);
  });
}

uint32_t ORVA_DESTROY_WEBRTC_CHATTER(void* chatter) {
  return LoggedExport(__func__, Withdraw<Chatter>(chatter), &Chatter::Destroy);
}

uint32_t ORVA_START_WEBRTC_CHAT(void* chatter, int32_t id) {
  // Connect is only started here. Whether the call came about is told later by the callback for
  // connected peers, so a success of this export says nothing about it.
  const auto start = [&](Chatter& self) { self.Peer().Connect(id); };
  return ChatterExport(__func__, chatter, start, "%d", id);
}

// No member is named here. When a call ends, OnCallEnded tells the host through the callback for
// disconnected peers.
uint32_t ORVA_STOP_WEBRTC_CHAT(void* chatter) {
  return ChatterExport(__func__, chatter, [](Chatter& self) { self.Peer().HangUp(); });
}

uint32_t ORVA_SET_WEBRTC_PRIVATE_SDP_PROPERTY(void* chatter, int32_t id, const char* sdp) {
  // A null description is refused in SendPrivateDescription. It needs no earlier check, because
  // the log line holds only the id.
  const auto send = [&](Chatter& self) { return self.SendPrivateDescription(id, sdp); };
  return ChatterExport(__func__, chatter, send, "%d", id);
}

// The buffer must hold ORVA_WEBRTC_TEXT_BYTES bytes. If the room doesn't answer in time, the
// result is TimedOut and the buffer still ends in a zero.
uint32_t ORVA_GET_WEBRTC_CHATROOM_CUSTOM_PROPERTY(void* chatter, const char* name, char* value) {
  return ChatterExport(__func__, chatter, [&](Chatter& self) { return self.GetProperty(name, value); });
}

// The name and the value are checked in SetProperty, after the login. A chatter that is not logged
// in therefore gets WrongState even for a bad name.
uint32_t ORVA_SET_WEBRTC_CHATROOM_CUSTOM_PROPERTY(void* chatter, const char* name, const char* value) {
  return ChatterExport(__func__, chatter, [&](Chatter& self) { return self.SetProperty(name, value); });
}

uint32_t ORVA_ENUM_WEBRTC_USER_IN_CHATROOM(void* chatter, int32_t* id, const char** name, uint32_t next) {
  // The lambda below dereferences both pointers, so they are checked before it can run.
  if (!AreSet(id, name)) return status::InvalidArgument;
  // Only ORVA_WEBRTC_FIRST_USER starts from the beginning, and any other value goes on from the
  // last member. The name must be copied before the same thread enumerates again.
  const auto enumerate = [&](Chatter& self) { return self.EnumerateUser(next != ORVA_WEBRTC_FIRST_USER, *id, *name); };
  return ChatterExport(__func__, chatter, enumerate, "%d", next);
}

uint32_t ORVA_SEND_WEBRTC_DATA(void* chatter, const char* text) {
  // The text goes into the log line, which is written before SendData could refuse a null. This
  // check therefore comes first, ahead of the handle and the login.
  if (!AreSet(text)) return status::InvalidArgument;
  const auto send = [&](Chatter& self) { return self.SendData(text); };
  return ChatterExport(__func__, chatter, send, "%s", text);
}

uint32_t ORVA_SEND_WEBRTC_FILE(void* chatter, const char* path) {
  if (!AreSet(path)) return status::InvalidArgument;
  // SendFile gives no result here, so success doesn't mean that the file arrived or could even be
  // read. The callback for sent files reports the outcome.
  const auto send = [&](Chatter& self) { self.Peer().SendFile(path); };
  return ChatterExport(__func__, chatter, send, "%s", path);
}

uint32_t ORVA_CREATE_WEBRTC_SENDER(void* chatter, uint32_t number, uint32_t sessions, void** server) {
  // Unlike the calls above, this doesn't ask for a login. The link exists from the chatter's
  // construction, so a sender can be made even after the login has been lost.
  return Export(Locate<Chatter>(chatter), [&](Chatter& self) {
    if (const Status failure = CreateCallSender(CallProtocol::WebRtc, self.link, number, sessions, server))
      return failure;
    return Logged(status::Success, "ORVA_CREATE_WEBRTC_SENDER( %d, %08X )", number, *server);
  });
}

uint32_t ORVA_CREATE_WEBRTC_RECEIVER(void* chatter, uint32_t number, void** client, uint32_t decoderType,
                                     uintptr_t window, uint32_t stretch, uint32_t aspectRatio) {
  // The receiver gets the same link as the sender, and it needs no login either.
  return Export(Locate<Chatter>(chatter), [&](Chatter& self) {
    if (const Status failure = CreateCallReceiver(CallProtocol::WebRtc, self.link, number, decoderType,
                                                  {window, stretch, aspectRatio}, client))
      return failure;
    return Logged(status::Success, "ORVA_CREATE_WEBRTC_RECEIVER( %d, %08X, %08X, %08X, %d, %d )", number, *client,
                  decoderType, window, stretch, aspectRatio);
  });
}

uint32_t ORVA_REGISTER_WEBRTC_PRIVATE_SDP_PROPERTY_CALLBACK(void* chatter, ORVA_WEBRTC_SDP_CALLBACK callback,
                                                            void* user) {
  // This registration runs through ChatterExport and so fails without a login, whereas the ones
  // below don't check it. Until it is made, OnPrivateDescription drops what arrives.
  const auto store = [&](Chatter& self) { self.callbacks.privateDescription.Set(callback, user); };
  return ChatterExport(__func__, chatter, store, "%08X, %08X", callback, user);
}

// This one is for a chatter and tells it who enters the room. The export of the same name with _EX
// takes a room's handle.
uint32_t ORVA_REGISTER_WEBRTC_CHATROOM_LOGIN_CALLBACK(void* chatter, ORVA_WEBRTC_LOGIN_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf<Chatter>(chatter), &Chatter::Callbacks::userEntered, callback, user);
}

// This callback and the one for disconnected peers have the same type, so a mix-up of the two
// members would still compile.
uint32_t ORVA_REGISTER_WEBRTC_CHATROOM_LOGOUT_CALLBACK(void* chatter, ORVA_WEBRTC_MEMBER_CALLBACK callback,
                                                       void* user) {
  return RegisterCallback(__func__, CallbacksOf<Chatter>(chatter), &Chatter::Callbacks::userLeft, callback, user);
}

// The callback gets Success or Refused along with the member's id, so it also reports calls that
// could not be set up.
uint32_t ORVA_REGISTER_WEBRTC_PEER_CONNECTED_CALLBACK(void* chatter, ORVA_WEBRTC_RESULT_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf<Chatter>(chatter), &Chatter::Callbacks::connected, callback, user);
}

// It is called for orderly and for broken ends alike and can't tell them apart.
uint32_t ORVA_REGISTER_WEBRTC_PEER_DISCONNECTED_CALLBACK(void* chatter, ORVA_WEBRTC_MEMBER_CALLBACK callback,
                                                         void* user) {
  return RegisterCallback(__func__, CallbacksOf<Chatter>(chatter), &Chatter::Callbacks::disconnected, callback, user);
}

uint32_t ORVA_REGISTER_WEBRTC_SEND_DATA_DONE_CALLBACK(void* chatter, ORVA_WEBRTC_RESULT_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf<Chatter>(chatter), &Chatter::Callbacks::dataSent, callback, user);
}

// Connected peers, sent data and sent files share one callback type, so the member named here is
// all that separates them.
uint32_t ORVA_REGISTER_WEBRTC_SEND_FILE_DONE_CALLBACK(void* chatter, ORVA_WEBRTC_RESULT_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf<Chatter>(chatter), &Chatter::Callbacks::fileSent, callback, user);
}

uint32_t ORVA_REGISTER_WEBRTC_RECEIVED_DATA_DONE_CALLBACK(void* chatter, ORVA_WEBRTC_DATA_CALLBACK callback,
                                                          void* user) {
  return RegisterCallback(__func__, CallbacksOf<Chatter>(chatter), &Chatter::Callbacks::dataReceived, callback, user);
}

uint32_t ORVA_REGISTER_WEBRTC_RECEIVED_FILE_DONE_CALLBACK(void* chatter, ORVA_WEBRTC_FILE_CALLBACK callback,
                                                          void* user) {
  return RegisterCallback(__func__, CallbacksOf<Chatter>(chatter), &Chatter::Callbacks::fileReceived, callback, user);
}

// The callback gets the bytes received so far and then the full size, both as 64-bit numbers, so
// files beyond 4 GiB are counted correctly.
uint32_t ORVA_REGISTER_WEBRTC_RECEIVED_FILE_STATUS_CALLBACK(void* chatter, ORVA_WEBRTC_FILE_STATUS_CALLBACK callback,
                                                            void* user) {
  return RegisterCallback(__func__, CallbacksOf<Chatter>(chatter), &Chatter::Callbacks::fileStatus, callback, user);
}

// The values arrive in the order bit rate, loss in percent and round trip in milliseconds.
// OnNetworkQuality writes no log line, so this callback is the only way to see them here.
uint32_t ORVA_REGISTER_WEBRTC_NETWORK_QOS_STATUS_CALLBACK(void* chatter, ORVA_WEBRTC_QOS_CALLBACK callback,
                                                          void* user) {
  return RegisterCallback(__func__, CallbacksOf<Chatter>(chatter), &Chatter::Callbacks::quality, callback, user);
}

/*
 * A room listens on a port, and each of its events is logged and then passed to the host's
 * callback. Create must succeed before anything else is used, since Destroy reaches through the
 * room pointer that it fills.
 */
#include "broadcast/signalling/webrtc_chat_room.h"

#include "core/api/failure.h"
#include "core/runtime/log.h"

namespace orva::broadcast {

// The host's sizes count the terminating zero and the library's limits don't, hence the 1.
static_assert(ORVA_WEBRTC_NAME_BYTES == webrtc::MaxNameBytes + 1 &&
              ORVA_WEBRTC_TEXT_BYTES == webrtc::MaxValueBytes + 1);

Status CAVWebRTCChatRoom::Create(uint32_t port, uint32_t memberLimit) {
  // The range is checked before the cast, which would turn 65537 into port 1. A bad port leaves
  // the room null and so shares the failure below.
  if (port >= 1 && port <= UINT16_MAX) room = webrtc::Room::Open(uint16_t(port), memberLimit, weak_from_this());
  if (!room) {
    WriteLog("CAVWebRTCChatRoom::Destroy()");
    return Fail(status::End, "the room can't listen on port %u", port);
  }
  WriteLog("CAVWebRTCChatRoom::Create( %d )", port);
  return status::Success;
}

void CAVWebRTCChatRoom::Destroy() {
  // The captured pointer keeps this object alive until the room is closed.
  callbacks.Destroy([self = shared_from_this()] { self->room->Close(); });
}

void CAVWebRTCChatRoom::OnMemberJoined(const webrtc::Member& member) {
  WriteLog("on_server_member_login( %08X, id: %d, name: %s ) >>>>> >>>>>", Handle(), member.id, member.name);
  callbacks.Call(callbacks.login, member.id, member.name.c_str());
}

void CAVWebRTCChatRoom::OnMemberLeft(webrtc::MemberId id) {
  WriteLog("on_server_member_logout( %08X, id: %d ) <<<<< <<<<<", Handle(), id);
  callbacks.Call(callbacks.logout, id);
}

std::string CAVWebRTCChatRoom::OnGetProperty(webrtc::MemberId id, const std::string& name) {
  WriteLog("on_server_get_custom_property( %08X, id: %d, %s )", Handle(), id, name);
  // The buffer starts as zeros, so a host that writes nothing gives an empty value. The last byte
  // is cleared afterwards in case the host filled the whole buffer.
  std::vector<char> value(ORVA_WEBRTC_TEXT_BYTES);
  callbacks.Call(callbacks.getProperty, id, name.c_str(), value.data());
  value.back() = 0;
  return value.data();
}

void CAVWebRTCChatRoom::OnSetProperty(webrtc::MemberId id, const std::string& name, const std::string& value) {
  WriteLog("on_server_set_custom_property( %08X, id: %d, %s )", Handle(), id, name);
  callbacks.Call(callbacks.setProperty, id, name.c_str(), value.c_str());
}

} // namespace orva::broadcast

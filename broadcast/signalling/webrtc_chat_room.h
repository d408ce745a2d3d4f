// CAVWebRTCChatRoom is a room that a host runs. It logs the room's events and passes them on to the host.
#pragma once

#include "companions/webrtc/webrtc.h"
#include "core/api/handle_table.h"
#include "core/api/host_callback.h"
#include "core/api/status.h"
#include "include/orva/webrtc.h"

namespace orva::broadcast {

// All functions are safe from any thread once the room is created.
class CAVWebRTCChatRoom final : public HandleObject,
                                public webrtc::RoomListener,
                                public std::enable_shared_from_this<CAVWebRTCChatRoom> {
 public:
  struct Callbacks : HostCaller<void*> {
    using HostCaller::HostCaller;
    HostCallback<ORVA_WEBRTC_LOGIN_CALLBACK> login;
    HostCallback<ORVA_WEBRTC_MEMBER_CALLBACK> logout;
    HostCallback<ORVA_WEBRTC_GET_PROPERTY_CALLBACK> getProperty;
    HostCallback<ORVA_WEBRTC_SET_PROPERTY_CALLBACK> setProperty;
  };

  Status Create(uint32_t port, uint32_t memberLimit);
  void Destroy();

  Callbacks callbacks{Handle()};

 private:
  void OnMemberJoined(const webrtc::Member& member) override;
  void OnMemberLeft(webrtc::MemberId id) override;
  std::string OnGetProperty(webrtc::MemberId id, const std::string& name) override;
  void OnSetProperty(webrtc::MemberId id, const std::string& name, const std::string& value) override;

  std::unique_ptr<webrtc::Room> room;
};

} // namespace orva::broadcast

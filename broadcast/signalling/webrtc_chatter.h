// CAVWebRTCObserver is a chatter, the host's member of a room. It logs the peer's events and passes them on to the
// host. Media don't pass through it, but through the link that it shares with its sender and its receiver.
#pragma once

#include "companions/webrtc/webrtc.h"
#include "core/api/handle_table.h"
#include "core/api/host_callback.h"
#include "core/api/status.h"
#include "core/runtime/services.h"
#include "include/orva/webrtc.h"

namespace orva::broadcast {

// All functions are safe from any thread once the chatter is created.
class CAVWebRTCObserver final : public HandleObject,
                                public webrtc::PeerListener,
                                public std::enable_shared_from_this<CAVWebRTCObserver> {
 public:
  using MemberId = webrtc::MemberId;

  struct Callbacks : HostCaller<void*> {
    using HostCaller::HostCaller;
    HostCallback<ORVA_WEBRTC_LOGIN_CALLBACK> userEntered;
    HostCallback<ORVA_WEBRTC_MEMBER_CALLBACK> userLeft, disconnected;
    HostCallback<ORVA_WEBRTC_SDP_CALLBACK> privateDescription;
    HostCallback<ORVA_WEBRTC_RESULT_CALLBACK> connected, dataSent, fileSent;
    HostCallback<ORVA_WEBRTC_DATA_CALLBACK> dataReceived;
    HostCallback<ORVA_WEBRTC_FILE_CALLBACK> fileReceived;
    HostCallback<ORVA_WEBRTC_FILE_STATUS_CALLBACK> fileStatus;
    HostCallback<ORVA_WEBRTC_QOS_CALLBACK> quality;
  };

  CAVWebRTCObserver(std::string address, uint32_t port, std::string name)
      : address(std::move(address)), port(port), name(std::move(name)) {}

  Status Create(webrtc::IceServers iceServers, uint32_t milliseconds, MemberId& ownId);
  void Destroy();

  // The functions below need the login. This logs when it has been lost.
  Status CheckLogin() const;
  webrtc::Peer& Peer() { return *peer; }
  Status EnumerateUser(bool isNext, MemberId& id, const char*& userName);
  Status GetProperty(const char* property, char* value);
  Status SetProperty(const char* property, const char* value);
  Status SendPrivateDescription(MemberId id, const char* description);
  Status SendData(const char* text);

  Callbacks callbacks{Handle()};
  const std::shared_ptr<call::CallLink> link = call::MakeCallLink();

 private:
  enum class Login { Pending, Done, Failed };

  void OnLoggedIn(MemberId ownId) override;
  void OnLoginFailed() override;
  void OnMemberJoined(const webrtc::Member& member) override;
  void OnMemberLeft(MemberId id) override;
  void OnPrivateDescription(MemberId from, const std::string& type, const std::string& description) override;
  void OnCallSetUp(MemberId id, bool isConnected) override;
  void OnCallEnded(MemberId id, bool isOrderly) override;
  void OnNetworkQuality(const webrtc::NetworkQuality& quality) override;
  void OnTextSent(MemberId id, bool isSent) override;
  void OnTextReceived(MemberId id, const std::string& text) override;
  void OnFileSent(MemberId id, bool isStored) override;
  void OnFileProgress(MemberId id, uint64_t received, uint64_t size) override;
  void OnFileReceived(MemberId id, const std::string& path) override;

  Status WaitForLogin(uint32_t milliseconds, MemberId& id);
  void SetLogin(Login result, MemberId id);

  const std::string address;
  const uint32_t port;
  const std::string name;
  std::unique_ptr<webrtc::Peer> peer;
  std::optional<LibraryServices> services; // The chatter holds them from the login to the destroy.

  mutable std::mutex lock; // It guards the members below.
  std::condition_variable loginChanged;
  Login login = Login::Pending;
  MemberId ownId = webrtc::NoMember, lastEnumerated = webrtc::NoMember;
};

} // namespace orva::broadcast

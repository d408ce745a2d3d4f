// A call or a member may come in while the host exits, when the host's data are already gone. So the callbacks are
// silenced.
#include "broadcast/signalling/sip_chatter.h"
#include "broadcast/signalling/webrtc_chat_room.h"
#include "broadcast/signalling/webrtc_chatter.h"
#include "core/runtime/background.h"

namespace orva::broadcast {
namespace {

template <class Object>
void SilenceAll() {
  for (const auto& object : Handles<Object>().All()) object->callbacks.Silence();
}

void SilenceAtUnload() try {
  SilenceAll<CAVSIPObserver>();
  SilenceAll<CAVWebRTCObserver>();
  SilenceAll<CAVWebRTCChatRoom>();
} catch (const std::exception& error) {
  WriteLog("SilenceAtUnload() FAIL!! %s", error.what());
}
const LoadStep silenceAtUnload(UnloadWaitOrder - 1, nullptr, SilenceAtUnload);

} // namespace
} // namespace orva::broadcast

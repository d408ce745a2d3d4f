// Calls and rooms end while the host exits: the libraries under them are about to free their data.
#include "broadcast/signalling/sip_chatter.h"
#include "broadcast/signalling/webrtc_chat_room.h"
#include "broadcast/signalling/webrtc_chatter.h"
#include "core/runtime/background.h"

namespace orva::broadcast {
namespace {

template <class Object>
void EndAll() {
  for (const auto& object : Handles<Object>().All())
    if (Handles<Object>().Remove(object->Handle())) RunInBackground([object] { object->Destroy(); });
}

void EndCallsAtUnload() {
  EndAll<CAVSIPObserver>();
  EndAll<CAVWebRTCObserver>();
  EndAll<CAVWebRTCChatRoom>();
}
const LoadStep endAtUnload(UnloadWaitOrder - 1, nullptr, EndCallsAtUnload);

} // namespace
} // namespace orva::broadcast

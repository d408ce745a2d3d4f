// The sender and the receiver that a host makes from a SIP or WebRTC chatter: a broadcast server and a broadcast client
// on the chatter's link. The host destroys them with the ordinary exports, before or after the chatter.
#pragma once

#include "companions/call/call_link.h"
#include "core/api/status.h"
#include "core/view/view_settings.h"

namespace orva::broadcast {

enum class CallProtocol { WebRtc, Sip };

// Both are called inside an export. They check the number and the out pointer (InvalidArgument), and hand out
// the handle. The export writes its own line on success.
Status CreateCallSender(CallProtocol protocol, std::shared_ptr<call::CallLink> link, uint32_t number, uint32_t sessions,
                        void** server);
Status CreateCallReceiver(CallProtocol protocol, std::shared_ptr<call::CallLink> link, uint32_t number,
                          uint32_t decoderType, const ViewWindow& window, void** client);

// What a sender's first session sends, or will send once it is started, going by its present settings: the formats are
// those that CallLink::OutgoingSessions gives. A track that is not configured is absent. None: there is no such sender.
std::optional<call::SessionFormat> ReadFirstSession(void* server);

} // namespace orva::broadcast

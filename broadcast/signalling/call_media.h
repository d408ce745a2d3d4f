// A host can make a sender and a receiver from a SIP or WebRTC chatter. They are a broadcast server and a broadcast
// client on the chatter's link. The host destroys them with the ordinary exports, before or after the chatter.
#pragma once

#include "core/api/status.h"
#include "core/view/view_settings.h"
#include "engine/api/call_link.h"

namespace orva::broadcast {

enum class CallProtocol { WebRtc, Sip };

// Exports call these two functions. They check the number and the out pointer, return InvalidArgument if one is wrong,
// and hand out the handle. The export writes its own log line on success.
Status CreateCallSender(CallProtocol protocol, std::shared_ptr<call::CallLink> link, uint32_t number, uint32_t sessions,
                        void** server);
Status CreateCallReceiver(CallProtocol protocol, std::shared_ptr<call::CallLink> link, uint32_t number,
                          uint32_t decoderType, const ViewWindow& window, void** client);

// The result is what a sender's first session sends, or would send if it were started with its present settings. It has
// the formats that CallLink::OutgoingSessions gives, without the tracks that are not configured. It is empty when there
// is no such sender.
std::optional<call::SessionFormat> ReadFirstSession(void* server);

} // namespace orva::broadcast

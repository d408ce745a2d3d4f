// The senders of WebRTC and SIP calls hand their sessions to the call's link, which has the transport behind it.
#pragma once

#include "engine/network/sender.h"

namespace orva::network {

std::unique_ptr<Sender> CreateWebRtcSender(const SenderContext& context);
std::unique_ptr<Sender> CreateSipSender(const SenderContext& context);

} // namespace orva::network

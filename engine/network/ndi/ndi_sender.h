// These are the NDI senders. The account is the source's name, the password its group, and the server name its
// description.
#pragma once

#include "engine/network/sender.h"

namespace orva::network {

std::unique_ptr<Sender> CreateNdiSender(const SenderContext& context);
std::unique_ptr<Sender> CreateNdiHxSender(const SenderContext& context);

} // namespace orva::network

// These send a transport stream over UDP, RTP, TCP and HTTP.
#pragma once

#include "engine/network/sender.h"

namespace orva::network {

// This sends to the URL's address, which may be a multicast group; "?ttl=<hops>" says how far that reaches.
std::unique_ptr<Sender> CreateTsOverUdp(const SenderContext& context);
std::unique_ptr<Sender> CreateTsOverRtp(const SenderContext& context);
std::unique_ptr<Sender> CreateTsOverTcp(const SenderContext& context);
std::unique_ptr<Sender> CreateTsOverPassiveTcp(const SenderContext& context);
std::unique_ptr<Sender> CreateTsOverHttp(const SenderContext& context); // under any path

} // namespace orva::network

// These functions are about what a viewer and an RTSP server agree on for each medium: the way that it takes, and the
// timestamp at the start.
#pragma once

#include "engine/network/source/rtp_input.h"

#include <span>

namespace orva::source {

// Returns the value of "name=value" in a list with semicolons.
std::string_view ParameterOf(std::string_view list, std::string_view name);
// Returns the URL that a description means by an "a=control" line.
std::string ResolveControl(const std::string& base, const std::string& control);

// Returns the Transport field to ask for, and opens the ports for it. It is empty when there are none. `number` is how
// many routes there are before this one, and `server` the server's address.
std::string OfferTransport(MediumRoute& route, RtspTransport transport, size_t number, const std::string& server);
// Takes the Transport field of the reply, which may have another transport. `group` is the one that the description
// names.
bool TakeTransport(MediumRoute& route, std::string_view agreed, const std::string& server, std::string group);
void TakeRtpInfo(std::span<MediumRoute> routes, std::string_view field); // of the reply to PLAY
// Sends something to the server's ports: a router lets in what answers something.
void OpenFirewalls(std::span<const MediumRoute> routes);

} // namespace orva::source

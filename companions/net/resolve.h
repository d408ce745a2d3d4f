#pragma once

#include <optional>
#include <string>
#include <vector>

namespace orva::net {

// Returns whether any adapter leads to this IPv4 address.
bool HasRoute(const std::string& address);

// Both block while a name is looked up.

// Returns the numeric addresses of a host, the likeliest to answer first, and none for an unknown name.
std::vector<std::string> ResolveAddresses(const std::string& host);
// Returns the address for datagrams, which nobody answers: IPv4, unless there is none or no route to it.
std::optional<std::string> ResolveReceiver(const std::string& host);

} // namespace orva::net

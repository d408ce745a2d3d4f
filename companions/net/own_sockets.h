// The TCP and UDP sockets of this process, whoever in it has opened them. To find them takes some system calls for each
// open descriptor.
#pragma once

#include <cstdint>
#include <vector>

#include <netinet/in.h>

namespace orva::net {

struct OwnSocket {
  int descriptor;            // of another owner, who may close it at any time
  int type;                  // SOCK_STREAM or SOCK_DGRAM
  sockaddr_in local, remote; // all 0: it isn't connected. An IPv6 address is cut off
};

std::vector<OwnSocket> OwnSockets();

// Call this for a port that a library has opened, or that can't be shut down. A process that the host forks, or a
// program that it starts, would otherwise keep the port for as long as it lives. Returns whether the port is open.
bool KeepPortFromForks(int type, uint16_t port);

} // namespace orva::net

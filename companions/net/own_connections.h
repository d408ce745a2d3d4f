// The TCP connections of this process over IPv4, whoever in it has opened them. It takes some system calls for each
// open descriptor.
#pragma once

#include <vector>

#include <netinet/in.h>

namespace orva::net {

struct OwnConnection {
  int descriptor; // of another owner, who may close it at any time
  sockaddr_in local, remote;
};

std::vector<OwnConnection> OwnConnections();

} // namespace orva::net

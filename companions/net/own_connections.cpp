/*
 * Walks the entries of /proc/self/fd and keeps the descriptors that are connected IPv4 stream
 * sockets, each with both of its addresses.
 */
#include "companions/net/own_connections.h"

#include "companions/net/encoding.h"

#include <filesystem>

namespace orva::net {

std::vector<OwnConnection> OwnConnections() {
  std::vector<OwnConnection> found;
  std::error_code error;
  for (std::filesystem::directory_iterator entry("/proc/self/fd", error), end; entry != end; entry.increment(error)) {
    OwnConnection each = {ParseNumber<int>(entry->path().filename().native()).value_or(-1), {}, {}};
    int type = 0;
    socklen_t localSize = sizeof each.local, remoteSize = sizeof each.remote, typeSize = sizeof type;
    // A descriptor that isn't a socket already fails at getsockname, and a listening or
    // unconnected socket at getpeername, so neither is listed.
    if (!getsockname(each.descriptor, reinterpret_cast<sockaddr*>(&each.local), &localSize) &&
        each.local.sin_family == AF_INET && !getsockopt(each.descriptor, SOL_SOCKET, SO_TYPE, &type, &typeSize) &&
        type == SOCK_STREAM && !getpeername(each.descriptor, reinterpret_cast<sockaddr*>(&each.remote), &remoteSize))
      found.push_back(each);
  }
  return found;
}

} // namespace orva::net

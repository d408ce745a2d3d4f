// Helps the files of this directory that use Asio's sockets.
#pragma once

#include "companions/net/endpoint.h"

#include <asio/io_context.hpp>
#include <asio/ip/address.hpp>

namespace orva::net {

template <class Protocol>
typename Protocol::endpoint ToAsio(const Endpoint& endpoint, asio::error_code& error) {
  return {asio::ip::make_address(endpoint.address.empty() ? "0.0.0.0" : endpoint.address, error), endpoint.port};
}

Endpoint FromAsio(const auto& endpoint) { return {endpoint.address().to_string(), endpoint.port()}; }

// Asio's own open lets the programs that the host starts inherit the socket, and with it the port.
void OpenSocket(auto& socket, const auto& protocol, asio::error_code& error) {
  const int descriptor = ::socket(protocol.family(), protocol.type() | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (descriptor < 0) return error.assign(errno, asio::error::get_system_category());
  if (socket.assign(protocol, descriptor, error)) ::close(descriptor);
}

// A process that the host has forked meanwhile has the socket, too. Closing alone would leave the port taken, and the
// peer waiting. And where something from the peer is still unread, it would see an error in place of the end.
void ShutDownAndClose(auto& socket) {
  asio::error_code ignored;
  if (socket.is_open()) ::shutdown(socket.native_handle(), SHUT_RDWR);
  socket.close(ignored);
}

inline bool SetOption(int descriptor, int level, int name, int value) {
  return setsockopt(descriptor, level, name, &value, sizeof value) == 0;
}

} // namespace orva::net

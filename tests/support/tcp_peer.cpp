#include "tests/support/tcp_peer.h"

#include <cstring>
#include <random>

#include <arpa/inet.h>
#include <poll.h>
#include <sys/un.h>
#include <unistd.h>

namespace orva::test {
namespace {

sockaddr_in Address(uint32_t host, uint16_t port) { return {AF_INET, htons(port), {htonl(host)}, {}}; }

bool CanBind(int type, uint16_t port) {
  const int probe = socket(AF_INET, type | SOCK_CLOEXEC, 0);
  const sockaddr_in address = Address(INADDR_ANY, port);
  const bool isFree = bind(probe, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
  close(probe);
  return isFree;
}

// An abstract socket name reserves the port until this process ends.
bool Reserve(uint16_t port) {
  const int token = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  sockaddr_un name{AF_UNIX, {}};
  snprintf(name.sun_path + 1, sizeof name.sun_path - 1, "orva-test-port-%u", port);
  if (bind(token, reinterpret_cast<const sockaddr*>(&name), sizeof name) == 0) return true;
  close(token);
  return false;
}

} // namespace

uint16_t FreePort() {
  for (std::random_device random;;) {
    const auto port = uint16_t(12000 + random() % 10000 * 2); // ports below the ephemeral range
    if (CanBind(SOCK_STREAM, port) && CanBind(SOCK_DGRAM, port) && CanBind(SOCK_STREAM, port + 1) &&
        CanBind(SOCK_DGRAM, port + 1) && Reserve(port))
      return port;
  }
}

TcpPeer::TcpPeer(uint16_t port, int receiveBuffer, uint8_t host)
    : descriptor(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  const timeval patience{30, 0};
  setsockopt(descriptor, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
  setsockopt(descriptor, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
  if (receiveBuffer) setsockopt(descriptor, SOL_SOCKET, SO_RCVBUF, &receiveBuffer, sizeof receiveBuffer);
  const sockaddr_in own = Address(INADDR_LOOPBACK - 1 + host, 0), address = Address(INADDR_LOOPBACK, port);
  if (host > 1) bind(descriptor, reinterpret_cast<const sockaddr*>(&own), sizeof own);
  isConnected = connect(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
}

TcpPeer::~TcpPeer() { close(descriptor); }

bool TcpPeer::Send(std::string_view bytes) {
  return send(descriptor, bytes.data(), bytes.size(), MSG_NOSIGNAL) == ssize_t(bytes.size());
}

void TcpPeer::EndSending() { shutdown(descriptor, SHUT_WR); }

bool TcpPeer::Fill() {
  char buffer[16384];
  ssize_t size;
  do size = recv(descriptor, buffer, sizeof buffer, 0);
  while (size < 0 && errno == EINTR);
  if (size > 0) input.append(buffer, size_t(size));
  return size > 0;
}

std::string TcpPeer::Read(size_t count) {
  while (input.size() < count && Fill()) continue;
  std::string bytes = input.substr(0, count);
  input.erase(0, count);
  return bytes;
}

std::string TcpPeer::ReadUntil(std::string_view mark) {
  while (input.find(mark) == input.npos)
    if (!Fill()) return Read(input.size());
  return Read(input.find(mark) + mark.size());
}

std::string TcpPeer::ReadMessage() {
  const std::string head = ReadUntil("\r\n\r\n");
  const char* length = strcasestr(head.c_str(), "\nContent-Length:");
  return length ? head + Read(strtoul(strchr(length, ':') + 1, nullptr, 10)) : head;
}

bool TcpPeer::WaitForClose(std::chrono::milliseconds limit) {
  const auto end = std::chrono::steady_clock::now() + limit;
  do {
    input.clear();
    if (pollfd wanted{descriptor, POLLIN, 0}; poll(&wanted, 1, 10) > 0 && !Fill()) return true;
  } while (std::chrono::steady_clock::now() < end);
  return false;
}

} // namespace orva::test

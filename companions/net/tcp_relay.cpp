/*
 * Listens on a loopback port and carries bytes both ways between one client at a time and a fixed
 * host. Its thread accepts a client, checks that it belongs to this process, connects to the host
 * and passes bytes until either side ends. The destructor sets a flag that the thread sees between
 * its short polls, and joins it before closing the listener that it uses.
 */
#include "companions/net/tcp_relay.h"

#include "companions/log.h"
#include "companions/net/own_sockets.h"
#include "platform/thread.h"

#include <algorithm>
#include <system_error>

#include <poll.h>
#include <unistd.h>

namespace orva::net {
namespace {

constexpr int StopCheckMs = 50;

bool IsSame(const sockaddr_in& a, const sockaddr_in& b) {
  return a.sin_addr.s_addr == b.sin_addr.s_addr && a.sin_port == b.sin_port;
}

// Other programs on the machine can reach a loopback port, too. A client from this process has
// both ends among its own sockets, each with the other's addresses swapped.
bool IsFromThisProcess(int accepted) {
  const std::vector<OwnSocket> own = OwnSockets();
  const auto here = std::ranges::find(own, accepted, &OwnSocket::descriptor);
  return here != own.end() && std::ranges::any_of(own, [&](const OwnSocket& other) {
           return IsSame(other.local, here->remote) && IsSame(other.remote, here->local);
         });
}

bool Pass(BlockingTcp& from, BlockingTcp& to) {
  std::string bytes;
  return from.ReceiveAvailable(bytes) && to.Send(bytes);
}

} // namespace

TcpRelay::TcpRelay(std::string host, uint16_t port, std::string adapter, Milliseconds timeout,
                   std::shared_ptr<LostPeer> lostPeer)
    : host(std::move(host)),
      adapter(std::move(adapter)),
      port(port),
      timeout(timeout),
      lostPeer(std::move(lostPeer)),
      listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0)) {
  sockaddr_in local{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
  auto* address = reinterpret_cast<sockaddr*>(&local);
  socklen_t size = sizeof local;
  // Accepted sockets inherit this size, so it is set before listening.
  setsockopt(listener, SOL_SOCKET, SO_RCVBUF, &BufferBytes, sizeof BufferBytes);
  if (bind(listener, address, size) || listen(listener, SOMAXCONN) || getsockname(listener, address, &size)) return;
  try {
    thread = std::thread([this] { Serve(); });
    localPort = ntohs(local.sin_port);
  } catch (const std::system_error&) { // At a limit of threads there is no relay.
  }
}

TcpRelay::~TcpRelay() {
  isStopping = true;
  if (thread.joinable()) thread.join();
  close(listener);
}

void TcpRelay::Serve() {
  platform::NameThread("orva-relay");
  while (!isStopping) {
    pollfd wanted{listener, POLLIN, 0};
    poll(&wanted, 1, StopCheckMs);
    const auto isAborted = [this] { return isStopping.load(); };
    BlockingTcp client(timeout, isAborted), server(timeout, isAborted);
    server.ShareLostPeer(lostPeer);
    // The poll may have timed out. Then accept4 returns -1 without blocking, and the loop goes
    // round again.
    client.Adopt(accept4(listener, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
    if (client.Descriptor() >= 0 && IsFromThisProcess(client.Descriptor())) Relay(client, server);
  }
}

void TcpRelay::Relay(BlockingTcp& client, BlockingTcp& server) {
  if (!server.Connect(host, port, adapter))
    return CompanionLog("[NET] can't connect to %s: %s", host.c_str(), server.ErrorText().c_str());
  while (true) {
    pollfd ends[] = {{client.Descriptor(), POLLIN, 0}, {server.Descriptor(), POLLIN, 0}};
    poll(ends, std::size(ends), StopCheckMs);
    // While the client still has bytes waiting, they are passed on even when stopping.
    if (isStopping && !ends[0].revents) return;
    if ((ends[0].revents && !Pass(client, server)) || (ends[1].revents && !Pass(server, client))) return;
  }
}

} // namespace orva::net

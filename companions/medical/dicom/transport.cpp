#include "companions/medical/dicom/transport.h"

#include <csignal>
#include <mutex>

#include <arpa/inet.h>
#include <dcmtk/dcmnet/dcmtrans.h>
#include <fcntl.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>

namespace orva::medical {
namespace {

constexpr int AbortCheckMs = 50;
constexpr size_t BytesThatRenew = 4096;

class Connection final : public DcmTCPConnection {
 public:
  Connection(int socket, Link& link) : DcmTCPConnection(socket), link(link) {
    link.socket = socket;
    link.RenewDeadline();
    fcntl(socket, F_SETFD, FD_CLOEXEC);
    Enable(TCP_NODELAY);
  }

  ssize_t read(void* buffer, size_t count) override {
    if (count > link.readBudget) link.failure = "the command is too long";
    while (WaitFor(POLLIN)) {
      const ssize_t size = recv(link.socket, buffer, count, MSG_DONTWAIT);
      if (size < 0 && (errno == EAGAIN || errno == EINTR)) continue;
      if (size <= 0) break;
      // Many peers send a message in pieces and hold the second back until the first is acknowledged: 40 ms each time.
      Enable(TCP_QUICKACK);
      link.readBudget -= size_t(size);
      Count(size_t(size));
      return size;
    }
    return 0;
  }

  ssize_t write(void* buffer, size_t count) override {
    for (size_t sent = 0; sent < count;) {
      const ssize_t size =
          send(link.socket, static_cast<char*>(buffer) + sent, count - sent, MSG_DONTWAIT | MSG_NOSIGNAL);
      if (size >= 0) {
        sent += size_t(size);
        Count(size_t(size));
      } else if ((errno != EAGAIN && errno != EINTR) || !WaitFor(POLLOUT)) {
        errno = EPIPE;
        return -1;
      }
    }
    return ssize_t(count);
  }

  // The read that follows does the waiting.
  OFBool networkDataAvailable(int seconds) override { return seconds != 0 || IsReady(POLLIN, 0); }

 private:
  void Enable(int option) {
    const int on = 1;
    setsockopt(link.socket, IPPROTO_TCP, option, &on, sizeof on);
  }

  bool IsReady(short events, int milliseconds) {
    pollfd wanted{link.socket, events, 0};
    return poll(&wanted, 1, milliseconds) > 0;
  }

  bool WaitFor(short events) {
    while (!link.failure) {
      if (link.isAborted())
        link.failure = "aborted";
      else if (IsReady(events, AbortCheckMs) && Clock::now() <= link.deadline)
        return true;
      else if (Clock::now() > link.deadline)
        link.failure = "timed out";
    }
    return false;
  }

  void Count(size_t bytes) {
    link.bytesSinceRenewal += bytes;
    if (link.bytesSinceRenewal >= BytesThatRenew) link.RenewDeadline();
  }

  Link& link;
};

} // namespace

Network::~Network() {
  if (network) ASC_dropNetwork(&network);
}

OFCondition Network::Open(uint16_t listeningPort) {
  StartToolkit();
  const int seconds = int(std::chrono::ceil<std::chrono::seconds>(PeerTimeout()).count());
  dcmConnectionTimeout.set(seconds);
  dcmDisableGethostbyaddr.set(true);

  // DCMTK sets SIGPIPE to be ignored here. How the process treats it is the host's business.
  static std::mutex signalLock; // so that no thread takes DCMTK's setting for the host's
  const std::lock_guard guard(signalLock);
  struct sigaction ofHost;
  sigaction(SIGPIPE, nullptr, &ofHost);
  const OFCondition result =
      ASC_initializeNetwork(listeningPort ? NET_ACCEPTORREQUESTOR : NET_REQUESTOR, listeningPort, seconds, &network);
  sigaction(SIGPIPE, &ofHost, nullptr);
  if (result.bad()) return result;
  if (listeningPort) {
    fcntl(ListeningSocket(), F_SETFD, FD_CLOEXEC);
    // DCMTK accepts a connection and reads its request in one call. The kernel keeps back those that say nothing.
    constexpr int SilentSeconds = 3600;
    setsockopt(ListeningSocket(), IPPROTO_TCP, TCP_DEFER_ACCEPT, &SilentSeconds, sizeof SilentSeconds);
  }
  return ASC_setTransportLayer(network, this, /*takeoverOwnership=*/0);
}

T_ASC_Network* Network::For(Link& link) {
  nextLink = &link;
  return network;
}

int Network::ListeningSocket() const { return DUL_networkSocket(network->network); }

DcmTransportConnection* Network::createConnection(DcmNativeSocketType socket, OFBool) {
  return new Connection(socket, *nextLink);
}

std::string FindIpv4Address(const std::string& host) {
  addrinfo wanted{}, *found = nullptr;
  wanted.ai_family = AF_INET;
  wanted.ai_socktype = SOCK_STREAM;
  if (getaddrinfo(host.c_str(), nullptr, &wanted, &found)) return {};
  char text[INET_ADDRSTRLEN] = {};
  inet_ntop(AF_INET, &reinterpret_cast<sockaddr_in*>(found->ai_addr)->sin_addr, text, sizeof text);
  freeaddrinfo(found);
  return text;
}

} // namespace orva::medical

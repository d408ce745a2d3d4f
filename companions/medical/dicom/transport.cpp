#include "companions/medical/dicom/transport.h"

#include "companions/net/endpoint.h"
#include "companions/net/own_sockets.h"
#include "companions/net/resolve.h"
#include "companions/net/tcp.h"

#include <csignal>
#include <mutex>

#include <dcmtk/dcmnet/dcmtrans.h>
#include <fcntl.h>
#include <netinet/tcp.h>
#include <poll.h>

namespace orva::medical {
namespace {

constexpr int AbortCheckMs = 50;
constexpr int NoSocket = -1;
constexpr size_t BytesThatRenew = 4096;

class Connection final : public DcmTCPConnection {
 public:
  Connection(int socket, Link& link) : DcmTCPConnection(socket), link(link) {
    link.socket = socket;
    link.RenewDeadline();
    fcntl(socket, F_SETFD, FD_CLOEXEC);
    SetOption(TCP_NODELAY, 1);
    // The peer's time to answer begins when all is written, which must not be seconds before it arrives.
    SetOption(TCP_NOTSENT_LOWAT, net::KernelBacklogBytes);
  }

  ssize_t read(void* buffer, size_t count) override {
    if (count > link.readBudget) link.failure = "the command is too long";
    if (!link.received.empty()) {
      count = link.received.copy(static_cast<char*>(buffer), count);
      link.received.erase(0, count);
      return ssize_t(count);
    }
    while (WaitFor(POLLIN)) {
      const ssize_t size = recv(link.socket, buffer, count, MSG_DONTWAIT);
      if (size < 0 && (errno == EAGAIN || errno == EINTR)) continue;
      if (size <= 0) break;
      // Many peers send a message in pieces and hold the second back until the first is acknowledged: 40 ms each time.
      SetOption(TCP_QUICKACK, 1);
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
  OFBool networkDataAvailable(int seconds) override {
    return seconds != 0 || !link.received.empty() || IsReady(POLLIN, 0);
  }

 private:
  void SetOption(int option, int value) { setsockopt(link.socket, IPPROTO_TCP, option, &value, sizeof value); }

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
      else if (Clock::now() > link.deadline) {
        link.failure = "timed out";
        link.hasTimedOut = true;
      }
    }
    return false;
  }

  void Count(size_t bytes) {
    link.bytesSinceRenewal += bytes;
    if (link.bytesSinceRenewal >= BytesThatRenew) link.RenewDeadline();
  }

  Link& link;
};

// DCMTK has settings for the whole process, which must not change while another thread needs them: how it treats
// SIGPIPE, and which socket it takes in place of the next caller's.
std::mutex& ToolkitSettings() {
  static std::mutex& lock = *new std::mutex;
  return lock;
}

} // namespace

Network::~Network() {
  if (!network) return;
  // A program that the host is just starting has a copy of the socket, which would go on listening.
  shutdown(DUL_networkSocket(network->network), SHUT_RDWR);
  ASC_dropNetwork(&network);
}

OFCondition Network::Open(uint16_t listeningPort) {
  StartToolkit();
  const int seconds = int(std::chrono::ceil<std::chrono::seconds>(PeerTimeout()).count());
  dcmConnectionTimeout.set(ConnectSeconds);
  dcmDisableGethostbyaddr.set(true);

  // DCMTK sets SIGPIPE to be ignored here. How the process treats it is the host's business.
  const std::lock_guard guard(ToolkitSettings());
  struct sigaction ofHost;
  sigaction(SIGPIPE, nullptr, &ofHost);
  const OFCondition result =
      ASC_initializeNetwork(listeningPort ? NET_ACCEPTORREQUESTOR : NET_REQUESTOR, listeningPort, seconds, &network);
  sigaction(SIGPIPE, &ofHost, nullptr);
  if (result.bad()) return result;
  if (listeningPort) {
    net::KeepPortFromForks(SOCK_STREAM, listeningPort);
    fcntl(ListeningSocket(), F_SETFL, O_NONBLOCK);
    // The kernel keeps back the callers that say nothing.
    constexpr int SilentSeconds = 3600;
    setsockopt(ListeningSocket(), IPPROTO_TCP, TCP_DEFER_ACCEPT, &SilentSeconds, sizeof SilentSeconds);
  }
  return ASC_setTransportLayer(network, this, /*takeoverOwnership=*/0);
}

OFCondition Network::Request(Link& link, T_ASC_Parameters* parameters, T_ASC_Association** association) {
  nextLink = &link;
  return ASC_requestAssociation(network, parameters, association);
}

OFCondition Network::Accept(Link& link, int socket, T_ASC_Association** association) {
  const std::lock_guard guard(ToolkitSettings());
  nextLink = &link;
  dcmExternalSocketHandle.set(socket);
  const OFCondition result = ASC_receiveAssociation(network, association, MaxPduBytes, nullptr, nullptr,
                                                    /*useSecureLayer=*/false, DUL_NOBLOCK, /*timeout=*/1);
  dcmExternalSocketHandle.set(NoSocket);
  if (link.socket == NoSocket) close(socket); // it was not taken over
  return result;
}

int Network::ListeningSocket() const { return DUL_networkSocket(network->network); }

DcmTransportConnection* Network::createConnection(DcmNativeSocketType socket, OFBool) {
  return new Connection(socket, *nextLink);
}

std::vector<std::string> FindIpv4Addresses(const std::string& host) {
  std::vector<std::string> addresses = net::ResolveAddresses(host);
  std::erase_if(addresses, [](const std::string& address) { return net::Endpoint{address}.IsIpv6(); });
  return addresses;
}

} // namespace orva::medical

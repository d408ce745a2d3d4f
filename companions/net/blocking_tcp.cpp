/*
 * Connects to a host and moves bytes for a thread that may block, over a socket that itself
 * doesn't: calls that find nothing to do wait in poll, in short slices between which the abort
 * check and the time-out are looked at. Connect lets attempts to several addresses run side by
 * side and keeps the first that succeeds. Failures leave their reason in `error` for ErrorText.
 * Close may hand the old connection to the shared LostPeer, which a later Connect resets once the
 * peer has answered.
 */
#include "companions/net/blocking_tcp.h"

#include "companions/net/asio_support.h"
#include "companions/net/resolve.h"
#include "companions/net/tcp.h"

#include <utility>

#include <asio/ip/tcp.hpp>
#include <linux/sockios.h>
#include <sys/ioctl.h>

namespace orva::net {
namespace {

constexpr int AbortCheckMs = 50;

// SIOCOUTQ counts the bytes that were written but not yet acknowledged by the peer. If the count
// can't be had, there are taken to be none.
bool HasUnconfirmedBytes(int socket) {
  int bytes = 0;
  return ioctl(socket, SIOCOUTQ, &bytes) == 0 && bytes > 0;
}

void CloseAll(std::vector<pollfd>& attempts) {
  for (const pollfd& attempt : attempts) close(attempt.fd);
  attempts.clear();
}

} // namespace

LostPeer::~LostPeer() {
  if (kept >= 0) close(kept);
}

// Takes over the descriptor. One is held at a time, so an earlier one is reset first.
void LostPeer::Keep(int connection) {
  Reset();
  kept = connection;
}

void LostPeer::Reset() {
  if (kept < 0) return;
  constexpr sockaddr Nobody{.sa_family = AF_UNSPEC, .sa_data = {}};
  connect(kept, &Nobody, sizeof Nobody); // resets it, also where a forked process has it, too
  close(std::exchange(kept, -1));
}

// If an address doesn't answer soon, the next one is tried beside it (RFC 8305). The kernel repeats a SYN ever less
// often, so it would notice only seconds later that the network is back.
bool BlockingTcp::Connect(const std::string& host, uint16_t port, const std::string& adapter) {
  Close();
  constexpr Milliseconds HeadStart{300}, Round{2000};
  const std::vector<std::string> addresses = ResolveAddresses(host);
  std::vector<pollfd> attempts;
  error = addresses.empty() ? EHOSTUNREACH : ETIMEDOUT;
  auto next = addresses.begin();
  const auto start = std::chrono::steady_clock::now();
  for (auto now = start, nextDue = start; descriptor < 0 && now < start + timeout;
       now = std::chrono::steady_clock::now()) {
    if (isAborted()) error = ECANCELED;
    if (isAborted() || (attempts.empty() && next == addresses.end())) break;
    // nextDue - HeadStart is when the latest attempt began. With two addresses, attempts begin at
    // 0 and 300 ms, and if neither has an answer, both are dropped at 2300 ms and the list starts
    // over with fresh SYNs.
    if (next == addresses.end() && now >= nextDue - HeadStart + Round) {
      CloseAll(attempts);
      next = addresses.begin();
    }
    if (next != addresses.end() && (attempts.empty() || now >= nextDue)) {
      if (const int attempt = BeginConnect({*next++, port}, adapter); attempt >= 0)
        attempts.push_back({attempt, POLLOUT, 0});
      nextDue = now + HeadStart;
      continue;
    }
    poll(attempts.data(), attempts.size(), AbortCheckMs);
    // An attempt with events has either connected or failed, and SO_ERROR tells which. The first
    // success becomes the descriptor and leaves the list, so CloseAll doesn't close it; a second
    // one in the same round is closed.
    std::erase_if(attempts, [&](const pollfd& attempt) {
      if (!attempt.revents) return false;
      int result = 0;
      socklen_t size = sizeof result;
      getsockopt(attempt.fd, SOL_SOCKET, SO_ERROR, &result, &size);
      if (result) error = result;
      (result || descriptor >= 0) ? void(close(attempt.fd)) : void(descriptor = attempt.fd);
      return true;
    });
  }
  CloseAll(attempts);
  // A refusal is an answer, too: the peer can be reached, so the reset will get there.
  if (lostPeer && (descriptor >= 0 || error == ECONNREFUSED)) lostPeer->Reset();
  return descriptor >= 0;
}

// Returns a descriptor, or -1 after noting the error.
int BlockingTcp::BeginConnect(const Endpoint& remote, const std::string& adapter) {
  asio::error_code invalid;
  const auto to = ToAsio<asio::ip::tcp>(remote, invalid);
  if (invalid) return Fail(EINVAL), -1;
  const auto from = ToAsio<asio::ip::tcp>({adapter, 0}, invalid);
  const int made = socket(to.protocol().family(), SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  SetOption(made, IPPROTO_TCP, TCP_NODELAY, 1);
  SetOption(made, IPPROTO_TCP, TCP_NOTSENT_LOWAT, KernelBacklogBytes);
  if (made >= 0 && (adapter.empty() || bind(made, from.data(), socklen_t(from.size())) == 0) &&
      (connect(made, to.data(), socklen_t(to.size())) == 0 || errno == EINPROGRESS))
    return made;
  // The reason is noted before close, which may change errno.
  Fail(errno);
  if (made >= 0) close(made);
  return -1;
}

// Takes over the descriptor. If it blocked, send and recv would wait in the kernel, where neither
// the abort check nor the time-out is seen.
void BlockingTcp::Adopt(int accepted) {
  Close();
  descriptor = accepted;
}

bool BlockingTcp::Send(std::string_view bytes) {
  while (!bytes.empty()) {
    // MSG_NOSIGNAL turns the SIGPIPE of a closed connection into an error. The kernel may take
    // just a part, and the rest goes in the next round, so after a failure some bytes may have
    // been sent.
    const ssize_t size = send(descriptor, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (size >= 0)
      bytes.remove_prefix(size_t(size));
    else if (errno != EAGAIN && errno != EINTR)
      return Fail(errno);
    else if (!WaitFor(POLLOUT))
      return false;
  }
  return true;
}

bool BlockingTcp::Receive(std::string& bytes) { return WaitFor(POLLIN) && ReceiveAvailable(bytes); }

bool BlockingTcp::ReceiveAvailable(std::string& bytes) {
  char buffer[16384];
  const ssize_t size = recv(descriptor, buffer, sizeof buffer, 0);
  if (size > 0) bytes.append(buffer, size_t(size));
  // Zero bytes mean that the peer has ended the connection. recv sets no errno for that, so one is
  // chosen for ErrorText.
  if (size == 0) return Fail(ECONNRESET);
  return size > 0 || errno == EAGAIN || errno == EINTR || Fail(errno);
}

bool BlockingTcp::ReceiveAll(void* bytes, size_t size) {
  for (size_t done = 0; done < size;) {
    const ssize_t received = recv(descriptor, static_cast<char*>(bytes) + done, size - done, 0);
    if (received > 0)
      done += size_t(received);
    else if (received == 0 || (errno != EAGAIN && errno != EINTR))
      return Fail(received ? errno : ECONNRESET);
    else if (!WaitFor(POLLIN))
      return false;
  }
  return true;
}

void BlockingTcp::Close() {
  if (descriptor < 0) return;
  const int ended = Release();
  // Unacknowledged bytes hint that the peer may be out of reach, where a shutdown would go
  // unnoticed. The descriptor now belongs to LostPeer.
  if (lostPeer && HasUnconfirmedBytes(ended)) return lostPeer->Keep(ended);
  shutdown(ended, SHUT_RDWR); // closing alone would leave it to a process that the host has forked
  close(ended);
}

std::string BlockingTcp::ErrorText() const { return std::generic_category().message(error); }

bool BlockingTcp::WaitFor(short events) {
  for (const auto end = std::chrono::steady_clock::now() + timeout; std::chrono::steady_clock::now() < end;) {
    if (isAborted()) return Fail(ECANCELED);
    // poll also returns for an error or a hang-up, whatever was asked for. That counts as ready,
    // and the caller's next send or recv gets the actual reason.
    if (pollfd wanted{descriptor, events, 0}; poll(&wanted, 1, AbortCheckMs) > 0) return true;
  }
  return Fail(ETIMEDOUT);
}

bool BlockingTcp::Fail(int reason) {
  error = reason;
  return false;
}

} // namespace orva::net

#include "companions/net/blocking_tcp.h"

#include "companions/net/asio_support.h"

#include <utility>

#include <asio/ip/tcp.hpp>

namespace orva::net {
namespace {

constexpr int AbortCheckMs = 50;
constexpr int KernelBacklogBytes = 128 << 10; // what waits beyond it, the caller can still drop

} // namespace

bool BlockingTcp::Connect(const std::string& host, uint16_t port, const std::string& adapter) {
  Close();
  const std::optional<std::string> address = ResolveHost(host);
  if (!address) return Fail(EHOSTUNREACH);
  asio::error_code invalid;
  const auto remote = ToAsio<asio::ip::tcp>({*address, port}, invalid);
  if (invalid) return Fail(EINVAL);
  const auto local = ToAsio<asio::ip::tcp>({adapter, 0}, invalid);
  descriptor = socket(remote.protocol().family(), SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (descriptor < 0 || (!adapter.empty() && bind(descriptor, local.data(), socklen_t(local.size()))))
    return Fail(errno);
  SetOption(descriptor, IPPROTO_TCP, TCP_NODELAY, 1);
  SetOption(descriptor, IPPROTO_TCP, TCP_NOTSENT_LOWAT, KernelBacklogBytes);
  if (connect(descriptor, remote.data(), socklen_t(remote.size())) && errno != EINPROGRESS) return Fail(errno);
  if (!WaitFor(POLLOUT)) return false;
  socklen_t size = sizeof error;
  return getsockopt(descriptor, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == 0;
}

void BlockingTcp::Adopt(int accepted) {
  Close();
  descriptor = accepted;
}

bool BlockingTcp::Send(std::string_view bytes) {
  while (!bytes.empty()) {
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
  if (descriptor >= 0) close(std::exchange(descriptor, -1));
}

std::string BlockingTcp::ErrorText() const { return std::generic_category().message(error); }

bool BlockingTcp::WaitFor(short events) {
  for (const auto end = std::chrono::steady_clock::now() + timeout; std::chrono::steady_clock::now() < end;) {
    if (isAborted()) return Fail(ECANCELED);
    if (pollfd wanted{descriptor, events, 0}; poll(&wanted, 1, AbortCheckMs) > 0) return true;
  }
  return Fail(ETIMEDOUT);
}

bool BlockingTcp::Fail(int reason) {
  error = reason;
  return false;
}

} // namespace orva::net

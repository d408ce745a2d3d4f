/*
 * Runs TCP sockets on an event loop: asio tells when a socket is ready, and plain recv, send and
 * accept4 move the bytes. Pending waits share ownership of the State, so it can outlive the
 * connection object, and their callbacks check that the socket is still open. Sending tries the
 * socket at once and queues the rest, which later writable events drain. A failure closes the
 * socket immediately but reports onClosed from a posted task. A listener takes a place for each
 * client before it adopts the descriptor.
 */
#include "companions/net/tcp.h"

#include "companions/log.h"
#include "companions/net/asio_support.h"

#include <deque>

#include <asio/ip/tcp.hpp>

namespace orva::net {
namespace {

using asio::ip::tcp;

constexpr Milliseconds FinishLimit{5000};
constexpr Milliseconds SilenceLimit{90'000}; // a peer that is silent for so long loses its connection
// The check must come more often than the pause lasts, or the kernel's limit would pass before
// PutOffSilenceLimit moves it on.
constexpr Milliseconds RetryCheck{1000}, LongestRetryPause{6000};
constexpr Milliseconds AcceptPause{100}; // the wait when the process is out of descriptors
// This many waiting connections are accepted before the loop serves the others again. One at a time, a new client would
// wait behind a flood for as many turns as that has connections.
constexpr int AcceptedAtOnce = 64;

// Reads errno, so it must directly follow the failed call.
bool WouldBlock() { return errno == EAGAIN || errno == EINTR; }

} // namespace

struct TcpConnection::State : std::enable_shared_from_this<State> {
  // `bytes` points into memory that `owner` keeps alive, and shrinks from the front as the socket
  // takes it.
  struct Piece {
    std::string_view bytes;
    std::shared_ptr<const void> owner;
  };

  explicit State(EventLoop& loop) : loop(loop), socket(loop.Context()), finishTimer(loop), retryTimer(loop) {}

  void Read() {
    socket.async_wait(tcp::socket::wait_read, [self = shared_from_this()](const asio::error_code& error) {
      // Closing the socket also completes its waits with an error, which must not count as another
      // failure.
      if (!self->socket.is_open()) return;
      if (error)
        self->Fail();
      else
        self->OnReadable();
    });
  }

  // Reads at most 16 KiB per event, so that one busy peer can't hold up the loop. What is left
  // makes the next wait fire at once.
  void OnReadable() {
    char buffer[16384];
    const ssize_t size = recv(socket.native_handle(), buffer, sizeof buffer, 0);
    // A size of 0 is the end of the peer's stream. After Finish this is the usual way to the end.
    if (size == 0 || (size < 0 && !WouldBlock())) return Fail();
    // The next wait starts before the handler runs, since the handler may destroy the connection.
    Read();
    // `current` keeps the handlers alive while onData runs, even if it replaces them. Input after
    // Finish is read but dropped.
    if (const auto current = handlers; size > 0 && !isFinishing && current->onData)
      current->onData({buffer, size_t(size)});
  }

  // Removes from `bytes` what the socket took. Returns false when the connection has failed.
  bool Write(std::string_view& bytes) {
    // Without MSG_NOSIGNAL, sending to a peer that has gone would raise SIGPIPE, which by default
    // ends the process.
    const ssize_t size = send(socket.native_handle(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (size < 0 && !WouldBlock()) {
      Fail();
      return false;
    }
    bytes.remove_prefix(size_t(std::max<ssize_t>(size, 0)));
    return true;
  }

  void WaitUntilWritable() {
    socket.async_wait(tcp::socket::wait_write, [self = shared_from_this()](const asio::error_code& error) {
      if (!self->socket.is_open()) return;
      if (error)
        self->Fail();
      else
        self->OnWritable();
    });
  }

  void OnWritable() {
    // If the socket takes 4,000 of a piece's 10,000 bytes, unsentBytes falls by 4,000 and the
    // other 6,000 stay in front for the next event.
    for (; !unsent.empty(); unsent.pop_front()) {
      std::string_view& bytes = unsent.front().bytes;
      const size_t before = bytes.size();
      // After a failure Close has emptied the queue, and `bytes` refers to nothing any more.
      if (!Write(bytes)) return;
      unsentBytes -= before - bytes.size();
      if (!bytes.empty()) return WaitUntilWritable();
    }
    if (isFinishing) return EndSending();
    if (const auto current = handlers; current && current->onDrained) current->onDrained();
  }

  // Closing with unread input would reset the connection, and the peer might lose our last bytes.
  void EndSending() { shutdown(socket.native_handle(), SHUT_WR); }

  // At the end of its limit for silence the kernel asks once more before it gives up. So the end is set a few seconds
  // ahead, and moved on before it comes.
  void PutOffSilenceLimit() {
    tcp_info info = {};
    socklen_t size = sizeof info;
    getsockopt(socket.native_handle(), IPPROTO_TCP, TCP_INFO, &info, &size);
    const auto now = std::chrono::steady_clock::now();
    // Silence counts from the last check that found no retransmission outstanding.
    if (!info.tcpi_retransmits) lastConfirmed = now;
    const auto silence = std::chrono::duration_cast<Milliseconds>(now - lastConfirmed);
    // After 20 s of silence the limit is 26 s, and a second later 27 s. From 84 s on it stays at
    // 90 s.
    LimitSilence(info.tcpi_retransmits ? std::min(silence + LongestRetryPause, SilenceLimit) : SilenceLimit);
  }

  void LimitSilence(Milliseconds limit) {
    SetOption(socket.native_handle(), IPPROTO_TCP, TCP_USER_TIMEOUT, int(limit.count()));
  }

  // Leaves the handlers alone, because Fail still needs them for onClosed. It may run again on a
  // closed connection.
  void Close() {
    ShutDownAndClose(socket);
    place.reset();
    finishTimer.Cancel();
    retryTimer.Cancel();
    unsent.clear();
    unsentBytes = 0;
  }

  void Fail() {
    Close();
    loop.Post([self = shared_from_this()] {
      // Moving the handlers out lets onClosed run only once, even after several failures. If the
      // connection is destroyed before this task runs, nothing is called.
      if (const auto current = std::move(self->handlers); current && current->onClosed) current->onClosed();
    });
  }

  EventLoop& loop;
  tcp::socket socket;
  Timer finishTimer, retryTimer;
  std::chrono::steady_clock::time_point lastConfirmed;
  Endpoint local, remote;
  Place place;
  std::shared_ptr<const Handlers> handlers; // shared, so that a handler can replace itself
  std::deque<Piece> unsent;
  size_t unsentBytes = 0;
  bool isReading = false, isFinishing = false;
};

// Owns the descriptor from the start: it is closed here if asio refuses it, and by the socket's
// destructor after that.
std::unique_ptr<TcpConnection> TcpConnection::Adopt(EventLoop& loop, int descriptor, Place place) {
  const auto state = std::make_shared<State>(loop);
  sockaddr_storage address = {};
  socklen_t size = sizeof address;
  getsockname(descriptor, reinterpret_cast<sockaddr*>(&address), &size);
  asio::error_code error;
  if (state->socket.assign(address.ss_family == AF_INET6 ? tcp::v6() : tcp::v4(), descriptor, error)) {
    close(descriptor);
    return nullptr;
  }
  state->local = FromAsio(state->socket.local_endpoint(error));
  state->remote = FromAsio(state->socket.remote_endpoint(error));
  if (error) return nullptr;
  state->place = std::move(place);
  SetOption(descriptor, IPPROTO_TCP, TCP_NODELAY, 1);
  // A peer that has vanished, or takes nothing any more, loses its connection.
  SetOption(descriptor, SOL_SOCKET, SO_KEEPALIVE, 1);
  // An idle peer that has vanished is probed after 60 s and then every 10 s, until the silence
  // limit ends the connection at about 90 s.
  SetOption(descriptor, IPPROTO_TCP, TCP_KEEPIDLE, 60);
  SetOption(descriptor, IPPROTO_TCP, TCP_KEEPINTVL, 10);
  state->LimitSilence(SilenceLimit);
  return std::make_unique<TcpConnection>(state);
}

TcpConnection::~TcpConnection() {
  state->Close();
  state->handlers.reset();
}

const Endpoint& TcpConnection::Local() const { return state->local; }
const Endpoint& TcpConnection::Remote() const { return state->remote; }
size_t TcpConnection::UnsentBytes() const { return state->unsentBytes; }

void TcpConnection::SetHandlers(Handlers handlers) {
  state->handlers = std::make_shared<const Handlers>(std::move(handlers));
  // The connection may have failed before it had handlers. Failing again lets the new ones hear of
  // it.
  if (!state->socket.is_open()) return state->Fail();
  // Only the first call starts a wait, as each read starts the next.
  if (!std::exchange(state->isReading, true)) state->Read();
}

void TcpConnection::Send(std::string_view bytes, std::shared_ptr<const void> owner) {
  if (!state->socket.is_open() || state->isFinishing || bytes.empty()) return;
  // Only an empty queue allows a direct write; otherwise these bytes would overtake those that
  // wait.
  if (state->unsent.empty()) {
    if (!state->Write(bytes) || bytes.empty()) return;
    // One wait serves the whole queue, so only the first piece starts it. Its callback comes from
    // the loop, after the piece has been queued.
    state->WaitUntilWritable();
  }
  if (!owner) {
    // Only the part that the socket didn't take is copied.
    const auto copy = std::make_shared<const std::string>(bytes);
    bytes = *copy;
    owner = copy;
  }
  state->unsent.push_back({bytes, std::move(owner)});
  state->unsentBytes += bytes.size();
}

void TcpConnection::Finish() {
  if (!state->socket.is_open() || std::exchange(state->isFinishing, true)) return;
  // The peer's end is noticed only by reading, so a connection without handlers gets empty ones.
  if (!state->handlers) SetHandlers({});
  // If something still waits, OnWritable ends the sending once the queue is empty.
  if (state->unsent.empty()) state->EndSending();
  state->finishTimer.Start(FinishLimit, [connection = state.get()] { connection->Fail(); });
}

void TcpConnection::LimitKernelBacklog(int bytes) {
  // Beyond this many unsent bytes the kernel takes no more, and the rest shows up in UnsentBytes.
  SetOption(state->socket.native_handle(), IPPROTO_TCP, TCP_NOTSENT_LOWAT, bytes);
}

void TcpConnection::KeepRetrying() {
  // Without a start time, a first check during an outage would see an enormous silence and set the
  // full limit at once.
  state->lastConfirmed = std::chrono::steady_clock::now();
  state->retryTimer.Repeat(RetryCheck, [connection = state.get()] { connection->PutOffSilenceLimit(); });
}

struct TcpListener::State : std::enable_shared_from_this<State> {
  State(EventLoop& loop, AcceptHandler onAccept, size_t maxConnections)
      : loop(loop), acceptor(loop.Context()), pause(loop), onAccept(std::move(onAccept)), places(maxConnections) {}

  void Wait() {
    acceptor.async_wait(tcp::acceptor::wait_read,
                        [self = shared_from_this()](const asio::error_code&) { self->AcceptThoseWhoWait(); });
  }

  void AcceptThoseWhoWait() {
    for (int count = 0; count < AcceptedAtOnce && acceptor.is_open(); ++count) try {
        // Accept has already arranged the next wait, so another one here would double it.
        if (!Accept()) return;
      } catch (const std::exception& error) { // as a rule, there is no memory for one more client
        CompanionLog("[NET] a client is lost: %s", error.what());
      }
    if (acceptor.is_open()) Wait();
  }

  // Returns false when nobody is left to be accepted; it then waits for the next one.
  bool Accept() {
    sockaddr_storage address = {};
    auto* const peer = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    const int descriptor = accept4(acceptor.native_handle(), peer, &size, SOCK_CLOEXEC | SOCK_NONBLOCK);
    if (descriptor < 0) {
      // After other errors, such as a lack of descriptors, the client stays in the queue and the
      // listener stays readable. Waiting at once would then spin.
      if (WouldBlock() || errno == ECONNABORTED)
        Wait();
      else
        pause.Start(AcceptPause, [this] { Wait(); });
      return false;
    }
    Place place = places.Take(NumericAddress(peer, size).value_or(""), descriptor);
    if (!place)
      close(descriptor);
    else if (auto connection = TcpConnection::Adopt(loop, descriptor, std::move(place)))
      onAccept(std::move(connection));
    return true;
  }

  EventLoop& loop;
  tcp::acceptor acceptor;
  tcp::endpoint local;
  Timer pause;
  const AcceptHandler onAccept;
  Places places;
};

std::unique_ptr<TcpListener> TcpListener::Open(EventLoop& loop, const Endpoint& local, AcceptHandler onAccept,
                                               size_t maxConnections) {
  const auto state = std::make_shared<State>(loop, std::move(onAccept), maxConnections);
  asio::error_code error;
  const tcp::endpoint endpoint = ToAsio<tcp>(local, error);
  // Each step runs only if those before it succeeded, so `error` keeps the first failure for the
  // log.
  if (!error) OpenSocket(state->acceptor, endpoint.protocol(), error);
  if (!error) state->acceptor.set_option(tcp::acceptor::reuse_address(true), error);
  if (!error) state->acceptor.bind(endpoint, error);
  if (!error) state->acceptor.listen(tcp::acceptor::max_listen_connections, error);
  // For port 0 the kernel has chosen one, which Port reports.
  if (!error) state->local = state->acceptor.local_endpoint(error);
  if (error) {
    CompanionLog("[NET] can't listen on TCP %s: %s", local.Text().c_str(), error.message().c_str());
    return nullptr;
  }
  state->Wait();
  return std::make_unique<TcpListener>(state);
}

TcpListener::~TcpListener() {
  // This also completes the pending wait, whose callback finds the acceptor closed and releases
  // the State.
  ShutDownAndClose(state->acceptor);
  state->pause.Cancel();
}

uint16_t TcpListener::Port() const { return state->local.port(); }

} // namespace orva::net

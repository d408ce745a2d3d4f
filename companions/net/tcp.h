// TCP connections live on an event loop. Nothing here blocks, and no method calls a handler before it returns.
#pragma once

#include "companions/net/endpoint.h"
#include "companions/net/event_loop.h"
#include "companions/net/places.h"

#include <string_view>

namespace orva::net {

// So much unsent data keeps a fast network busy. More would only be stale video, which its owner can no longer drop.
inline constexpr int KernelBacklogBytes = 16 << 10;

// Destroying a connection closes its socket.
class TcpConnection {
 public:
  struct Handlers {
    std::function<void(std::string_view bytes)> onData = {};
    Task onClosed = {};  // once: the peer has gone, the network failed, or Finish is done
    Task onDrained = {}; // bytes that had to wait have all been sent
  };
  struct State;

  // Takes over a connected socket that doesn't block, and holds its place on a server until it is closed. Returns null
  // when the socket has ended already.
  static std::unique_ptr<TcpConnection> Adopt(EventLoop& loop, int descriptor, Place place = nullptr);
  explicit TcpConnection(std::shared_ptr<State> state) : state(std::move(state)) {}
  ~TcpConnection();
  TcpConnection(const TcpConnection&) = delete;
  TcpConnection& operator=(const TcpConnection&) = delete;

  const Endpoint& Local() const;
  const Endpoint& Remote() const;

  // Starts reading. Handlers may be replaced at any time.
  void SetHandlers(Handlers handlers);
  // What the socket doesn't take at once waits, without limit: see UnsentBytes. It is copied, unless `owner` keeps it
  // alive.
  void Send(std::string_view bytes, std::shared_ptr<const void> owner = nullptr);
  size_t UnsentBytes() const;
  // Sends what waits, then ends the connection in a way that lets the peer read it. Takes a few seconds at most.
  void Finish();
  // Live streams need this: the kernel would otherwise hold megabytes for a peer that has stopped reading.
  void LimitKernelBacklog(int bytes = KernelBacklogBytes);
  // For connections that are to outlast outages. Unacknowledged data is sent again every few seconds, however long the
  // peer has been silent. By default the kernel retransmits ever less often, and could miss that the network was back
  // for a while.
  void KeepRetrying();

 private:
  std::shared_ptr<State> state;
};

class TcpListener {
 public:
  using AcceptHandler = std::function<void(std::unique_ptr<TcpConnection>)>;
  struct State;

  // Returns null, with a log line, when the port or the address can't be had. At the limit, see Places, new connections
  // are closed.
  static std::unique_ptr<TcpListener> Open(EventLoop& loop, const Endpoint& local, AcceptHandler onAccept,
                                           size_t maxConnections = 256);
  explicit TcpListener(std::shared_ptr<State> state) : state(std::move(state)) {}
  ~TcpListener();
  TcpListener(const TcpListener&) = delete;
  TcpListener& operator=(const TcpListener&) = delete;

  uint16_t Port() const;

 private:
  std::shared_ptr<State> state;
};

} // namespace orva::net

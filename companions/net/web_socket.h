// Speaks WebSocket (RFC 6455) in text messages with peers that can't be trusted: what is kept for a peer is bounded in
// both directions, and one that breaks the protocol or stops answering pings loses its connection.
#pragma once

#include "companions/net/http_server.h"

namespace orva::net {

class WebSocket {
 public:
  static constexpr size_t MaxMessageBytes = 512 << 10, MaxUnsentBytes = 4 << 20;

  struct Handlers {
    std::function<void(std::string_view text)> onText;
    Task onClosed;    // once
    Task onOpen = {}; // for clients, which may send nothing before
  };
  struct State;

  // Accepts a client. Returns null when the request is no WebSocket handshake: it has been answered then.
  static std::unique_ptr<WebSocket> Accept(EventLoop& loop, const HttpExchange& exchange, Handlers handlers);
  // Connects to a server, on a new connection. `host` is for the Host field.
  static std::unique_ptr<WebSocket> Open(EventLoop& loop, std::unique_ptr<TcpConnection> connection,
                                         const std::string& host, Handlers handlers);
  explicit WebSocket(std::shared_ptr<State> state) : state(std::move(state)) {}
  ~WebSocket();
  WebSocket(const WebSocket&) = delete;
  WebSocket& operator=(const WebSocket&) = delete;

  void Send(std::string_view text);
  size_t UnsentBytes() const;
  bool IsSilent() const; // the peer has not answered several pings, or had not when it lost its connection
  // Drops a peer that has broken the rules of the application. No more messages come; onClosed follows within seconds.
  void Refuse(const char* reason);

 private:
  std::shared_ptr<State> state;
};

} // namespace orva::net

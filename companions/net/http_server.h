// This HTTP/1.1 server is for peers that can't be trusted: a request that is malformed, huge, endless or trickled costs
// its connection and nothing else.
#pragma once

#include "companions/net/http_message.h"
#include "companions/net/tcp.h"

namespace orva::net {

struct HttpOptions {
  size_t maxHeadBytes = 16 << 10;
  size_t maxBodyBytes = 256 << 10;
  size_t maxConnections = 256;       // see Places; those that were taken over count, too
  Milliseconds idleLimit{30'000};    // between requests
  Milliseconds requestLimit{10'000}; // from a request's first byte to its last
  Milliseconds answerLimit{120'000}; // from there until the response has been sent
  // Requests for which this is true reach the handler right after their head, to be taken over or refused.
  std::function<bool(const HttpRequest&)> hasEndlessBody = {};
};

// An exchange is one request that waits for its response. Copies refer to the same request, and may outlive the server
// and the loop.
class HttpExchange {
 public:
  struct State;
  struct TakenConnection {
    std::unique_ptr<TcpConnection> connection; // null when it has gone
    std::string received;                      // what came after the request
  };

  explicit HttpExchange(std::shared_ptr<State> state) : state(std::move(state)) {}

  const HttpRequest& Request() const;
  // Any thread may respond, at once or later. Only the first response counts.
  void Respond(HttpResponse response) const;
  // Call this on the loop's thread, in place of a response: nothing has been sent, and the server forgets the
  // connection.
  TakenConnection TakeOver() const;

 private:
  std::shared_ptr<State> state;
};

// A server may be opened and destroyed on any thread. No handler runs once it has been destroyed.
class HttpServer {
 public:
  using Handler = std::function<void(const HttpExchange&)>; // runs on the loop's thread
  struct State;

  // Returns null, with a log line, when the port or the address can't be had.
  static std::unique_ptr<HttpServer> Open(EventLoop& loop, const Endpoint& local, Handler handler,
                                          HttpOptions options = {});
  explicit HttpServer(std::shared_ptr<State> state) : state(std::move(state)) {}
  ~HttpServer();
  HttpServer(const HttpServer&) = delete;
  HttpServer& operator=(const HttpServer&) = delete;

  uint16_t Port() const;

 private:
  std::shared_ptr<State> state;
};

} // namespace orva::net

// Serves fan-outs as endless HTTP responses, behind the sender's login.
#pragma once

#include "companions/net/http_server.h"
#include "engine/network/sender.h"
#include "engine/network/viewers.h"

namespace orva::network {

class HttpStreams {
 public:
  using Finder = std::function<FanOut*(const std::string& path)>; // null: 404

  HttpStreams(const SenderContext& context, const char* contentType, Finder find)
      : context(context), contentType(contentType), find(std::move(find)) {}

  bool Listen(const net::Endpoint& local);

 private:
  // Checks the method, the login and then the path. Only a GET goes further: its connection leaves
  // the HTTP server and is handed to `audience`.
  void OnRequest(const net::HttpExchange& exchange);

  const SenderContext context;
  const char* const contentType;
  const Finder find;
  net::Authenticator authenticator{"Orva", net::Authenticator::Scope::Server};
  TcpAudience audience;
  // It is declared last and so destroyed first, because its handler uses the members above.
  std::unique_ptr<net::HttpServer> server;
};

} // namespace orva::network

/*
 * Answers HTTP requests for streams: each passes the checks of method, login, path and room in
 * that order, and its connection then leaves the HTTP server for the audience, which sends it the
 * stream found.
 */
#include "companions/engine/network/http_streams.h"

namespace orva::network {

bool HttpStreams::Listen(const net::Endpoint& local) {
  server =
      net::HttpServer::Open(context.loop, local, [this](const net::HttpExchange& exchange) { OnRequest(exchange); },
                            {.maxHeadBytes = 8 << 10, .maxBodyBytes = 0, .maxConnections = MaxViewers});
  return server != nullptr;
}

void HttpStreams::OnRequest(const net::HttpExchange& exchange) {
  const net::HttpRequest& request = exchange.Request();
  if (request.method != "GET" && request.method != "HEAD") return exchange.Respond({405, {{"Allow", "GET, HEAD"}}});
  if (context.settings.HasLogin())
    if (const auto verdict = authenticator.Check(request, context.settings.account); !verdict.user)
      return exchange.Respond({401, verdict.challenges});
  FanOut* stream = find(request.Path());
  if (!stream) return exchange.Respond({404});
  net::Headers headers{{"Content-Type", contentType}, {"Cache-Control", "no-store"}};
  // Answered before room is made, so a HEAD request never costs a viewer's place.
  if (request.method == "HEAD") return exchange.Respond({200, headers});
  if (!audience.MakeRoom(request.remote.address)) return exchange.Respond({503});
  // The head gives no length for the body, so only the end of the connection can mark its end.
  headers.push_back({"Connection", "close"});
  auto connection = exchange.TakeOver().connection;
  connection->Send(net::FormatHead("HTTP/1.1", 200, headers));
  audience.Add(*stream, std::move(connection));
}

} // namespace orva::network

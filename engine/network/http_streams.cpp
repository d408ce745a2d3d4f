#include "engine/network/http_streams.h"

#include "companions/net/encoding.h"
#include "companions/net/url.h"

namespace orva::network {
namespace {

bool IsFromSameHost(const net::HttpRequest& request) {
  const auto page = net::ParseUrl(request.Header("Origin"));
  const auto self = net::ParseUrl("http://" + std::string(request.Header("Host")));
  return page && self && !page->host.empty() && net::EqualsIgnoringCase(page->host, self->host);
}

// Pages of any site may play the stream, as every other program may. If it has a login, they must know it themselves.
// The browser adds a login that its user has typed only for pages from the same host; otherwise any site could watch
// with it.
net::Headers PermissionsFor(const net::HttpRequest& request, bool hasLogin) {
  if (!hasLogin) return {{"Access-Control-Allow-Origin", "*"}};
  if (!IsFromSameHost(request)) return {{"Access-Control-Allow-Origin", "*"}, {"Vary", "Origin"}};
  return {{"Access-Control-Allow-Origin", std::string(request.Header("Origin"))},
          {"Access-Control-Allow-Credentials", "true"},
          {"Vary", "Origin"}};
}

constexpr const char* Methods = "GET, HEAD, OPTIONS";

// Browsers ask this, without the login, before they send a page's request with headers of its own.
void AnswerPreflight(const net::HttpExchange& exchange, net::Headers headers) {
  headers.push_back({"Allow", Methods});
  headers.push_back({"Access-Control-Allow-Methods", Methods});
  if (const auto wanted = exchange.Request().Header("Access-Control-Request-Headers"); !wanted.empty())
    headers.push_back({"Access-Control-Allow-Headers", std::string(wanted)});
  headers.push_back({"Access-Control-Max-Age", "86400"});
  exchange.Respond({204, headers});
}

} // namespace

bool HttpStreams::Listen(const net::Endpoint& local) {
  server =
      net::HttpServer::Open(context.loop, local, [this](const net::HttpExchange& exchange) { OnRequest(exchange); },
                            {.maxHeadBytes = 8 << 10, .maxBodyBytes = 0, .maxConnections = MaxViewers});
  return server != nullptr;
}

void HttpStreams::OnRequest(const net::HttpExchange& exchange) {
  const net::HttpRequest& request = exchange.Request();
  const bool hasLogin = context.settings.HasLogin();
  net::Headers headers = PermissionsFor(request, hasLogin);
  const auto refuse = [&](int status, const net::Headers& reasons = {}) {
    headers.insert(headers.end(), reasons.begin(), reasons.end());
    exchange.Respond({status, headers});
  };
  if (request.method == "OPTIONS") return AnswerPreflight(exchange, headers);
  if (request.method != "GET" && request.method != "HEAD") return refuse(405, {{"Allow", Methods}});
  if (hasLogin)
    if (const auto login = authenticator.Check(request, context.settings.account); !login.user)
      return refuse(401, login.challenges);
  FanOut* stream = find(request.Path());
  if (!stream) return refuse(404);
  headers.insert(headers.end(), {{"Content-Type", contentType}, {"Cache-Control", "no-store"}});
  if (request.method == "HEAD") return exchange.Respond({200, headers});
  headers.push_back({"Connection", "close"});
  auto connection = exchange.TakeOver().connection;
  connection->Send(net::FormatHead("HTTP/1.1", 200, headers));
  audience.Add(*stream, std::move(connection));
}

} // namespace orva::network

// Stalls, cancels, broken replies and logins are tested through the ONVIF client, in tests/control/onvif/.
#include "companions/http_client/http_client.h"
#include "companions/net/http_server.h"

#include <gtest/gtest.h>

namespace orva::http_client {
namespace {

TEST(HttpClient, CarriesMethodHeadersAndBinaryBodiesAndForgetsThemAfterwards) {
  net::EventLoop loop("test");
  const auto server = net::HttpServer::Open(loop, {"127.0.0.1", 0}, [](const net::HttpExchange& exchange) {
    const net::HttpRequest& request = exchange.Request();
    exchange.Respond({308, {{"Seen", request.method + std::string(request.Header("Token"))}}, request.body});
  });
  ASSERT_TRUE(server);
  const std::string url = "http://127.0.0.1:" + std::to_string(server->Port()), body(100'000, '\0');
  HttpClient client;
  const Response put = client.Send({.method = "PUT", .url = url, .headers = {"Token: 1"}, .body = body});
  EXPECT_EQ(put.status, 308);
  EXPECT_EQ(net::FindHeader(put.headers, "seen"), "PUT1");
  EXPECT_EQ(put.body, body);
  const Response get = client.Send({.method = "GET", .url = url});
  EXPECT_EQ(net::FindHeader(get.headers, "seen"), "GET");
  EXPECT_EQ(get.body, "");

  EXPECT_EQ(client.Send({.url = url, .headers = {"Token: 1\r\nHost: other"}}).outcome, Outcome::Failed);
  EXPECT_EQ(client.Send({.method = "GET", .url = "file:///etc/passwd"}).outcome, Outcome::Failed);
}

} // namespace
} // namespace orva::http_client

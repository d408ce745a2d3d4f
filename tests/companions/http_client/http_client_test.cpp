// Stalls, cancels, broken replies and logins are tested through the ONVIF client, in tests/control/onvif/.
#include "companions/http_client/http_client.h"
#include "companions/http_client/download.h"
#include "companions/net/http_server.h"
#include "tests/support/private_network.h"

#include <gtest/gtest.h>
#include <list>
#include <thread>

namespace orva::http_client {
namespace {

// One client sends two requests in a row, and the server echoes what it got: the method joined
// with the Token header in Seen, and the body. Anything the client kept from the PUT would show in
// the answer to the GET.
TEST(HttpClient, CarriesMethodHeadersAndBinaryBodiesAndForgetsThemAfterwards) {
  net::EventLoop loop("test");
  const auto server = net::HttpServer::Open(loop, {"127.0.0.1", 0}, [](const net::HttpExchange& exchange) {
    const net::HttpRequest& request = exchange.Request();
    // 308 is a redirect, but this reply names no Location, so the client must return it as it is.
    exchange.Respond({308, {{"Seen", request.method + std::string(request.Header("Token"))}}, request.body});
  });
  ASSERT_TRUE(server);
  // The body is 100,000 zero bytes, which code that took it for a C string would see as empty.
  const std::string url = "http://127.0.0.1:" + std::to_string(server->Port()), body(100'000, '\0');
  HttpClient client;
  const Response put = client.Send({.method = "PUT", .url = url, .headers = {"Token: 1"}, .body = body});
  EXPECT_EQ(put.status, 308);
  EXPECT_EQ(net::FindHeader(put.headers, "seen"), "PUT1");
  EXPECT_EQ(put.body, body);
  const Response get = client.Send({.method = "GET", .url = url});
  EXPECT_EQ(net::FindHeader(get.headers, "seen"), "GET");
  EXPECT_EQ(get.body, "");

  // The line break inside the header would begin a second one, here Host, so the request has to
  // fail.
  EXPECT_EQ(client.Send({.url = url, .headers = {"Token: 1\r\nHost: other"}}).outcome, Outcome::Failed);
  EXPECT_EQ(client.Send({.method = "GET", .url = "file:///etc/passwd"}).outcome, Outcome::Failed);
}

TEST(Download, ASlowLiveServerIsAskedOnce) {
  net::EventLoop loop("test");
  // Declared before the server, because its handler uses the list. At the end the threads are
  // joined after the server is gone.
  std::list<std::jthread> answers;
  const auto server = net::HttpServer::Open(loop, {"127.0.0.1", 0}, [&](const net::HttpExchange& exchange) {
    if (!answers.empty()) return exchange.Respond({403}); // It has a viewer with this login.
    // The exchange is copied, as the answer comes after the handler has returned.
    answers.emplace_back([exchange] {
      std::this_thread::sleep_for(std::chrono::seconds(3));
      exchange.Respond({.body = "stream"});
    });
  });
  ASSERT_TRUE(server);
  const std::string url = "http://127.0.0.1:" + std::to_string(server->Port());
  Download download(std::make_shared<DownloadSession>(url), [] { return false; });
  EXPECT_EQ(download.ReadAll({.url = url, .mayBeEndless = true}, 100), "stream") << download.Error();
}

// An answer is "served at ADDRESS" or leads to the URL behind the question mark.
class DownloadTest : public testing::Test {
 protected:
  // A network namespace belongs to a thread and is inherited by those started later, so it is
  // entered before the loop and the servers are made.
  void SetUp() override {
    if (!network.Enter()) GTEST_SKIP() << "no network namespace";
    loop.emplace("test");
    for (const std::string address : {"203.0.113.1", "203.0.113.2", "10.1.1.1", "127.0.0.1"}) {
      if (!address.starts_with("127.")) {
        ASSERT_EQ(test::ChildProcess("ip address add " + address + "/32 dev lo").Wait(), 0);
      }
      Serve(address, Port);
    }
  }

  void Serve(const std::string& address, uint16_t port) {
    servers.push_back(net::HttpServer::Open(*loop, {address, port}, [address](const net::HttpExchange& exchange) {
      const std::string target(exchange.Request().Query());
      if (target.empty()) return exchange.Respond({.body = "served at " + address});
      exchange.Respond({302, {{"Location", target}}});
    }));
    ASSERT_TRUE(servers.back());
  }

  static std::string Url(const std::string& host) { return "http://" + host + ":" + std::to_string(Port) + "/"; }

  static constexpr uint16_t Port = 8000;
  // The order matters: the servers are destroyed first, then their loop, then the namespace.
  test::PrivateNetwork network;
  std::optional<net::EventLoop> loop;
  std::vector<std::unique_ptr<net::HttpServer>> servers;
};

TEST_F(DownloadTest, APublicServerLeadsToNoInternalAddress) {
  const struct {
    std::string from, to;
    bool isFollowed;
  } cases[] = {{"203.0.113.1", "203.0.113.2", true}, {"203.0.113.1", "10.1.1.1", false},
               {"203.0.113.1", "127.0.0.1", false},  {"203.0.113.1", "localhost", false},
               {"203.0.113.1", "0.0.0.0", false},    {"10.1.1.1", "127.0.0.1", true},
               {"127.0.0.1", "10.1.1.1", true}};
  for (const auto& [from, to, isFollowed] : cases) {
    const auto session = std::make_shared<DownloadSession>(Url(from));
    Download download(session, [] { return false; });
    EXPECT_EQ(download.ReadAll({.url = Url(from) + "?" + Url(to)}, 100).has_value(), isFollowed) << from << " " << to;
    // A playlist may name it, too.
    EXPECT_EQ(download.ReadAll({.url = Url(to)}, 100).has_value(), isFollowed) << from << " " << to;
    // A refusal must not spoil the session for its own server.
    EXPECT_EQ(download.ReadAll({.url = Url(from)}, 100), "served at " + from);
  }
}

// It answers in the place of the servers, and keeps its connections.
TEST_F(DownloadTest, AProxyIsNotTakenForTheServersBehindIt) {
  constexpr uint16_t ProxyPort = 3128;
  // The proxy is one more of these servers, so it answers a request for another host itself. Its
  // own address is internal, so judging by the connected address would refuse public servers
  // behind it.
  Serve("10.1.1.1", ProxyPort);
  setenv("http_proxy", "http://10.1.1.1:3128", 1);
  // These two are reached directly, and the others through the proxy. The cases thus change from
  // direct to proxied and back.
  setenv("no_proxy", "127.0.0.1,203.0.113.1", 1);
  const struct {
    std::string from, to;
    bool isFollowed;
  } cases[] = {{"203.0.113.1", "203.0.113.2", true},
               {"203.0.113.2", "203.0.113.1", true},
               {"203.0.113.2", "127.0.0.1", false}, // on this machine
               {"203.0.113.2", "10.1.1.1", false}}; // behind the proxy
  for (const auto& [from, to, isFollowed] : cases) {
    Download download(std::make_shared<DownloadSession>(Url(from)), [] { return false; });
    EXPECT_EQ(download.ReadAll({.url = Url(from) + "?" + Url(to)}, 100).has_value(), isFollowed) << from << " " << to;
  }
  // The environment belongs to the whole process, so later tests would use the proxy, too. The
  // loop has only EXPECT, which does not return early.
  unsetenv("http_proxy");
  unsetenv("no_proxy");
}

} // namespace
} // namespace orva::http_client

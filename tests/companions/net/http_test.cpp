/*
 * Runs the HTTP server against peers that write raw bytes and against curl, then checks both sides
 * of HTTP login and the splitting of URLs. A server lives on an EventLoop, which is made before it
 * and ends after it; the tests read its port back to connect. Its handler gets an HttpExchange,
 * which can be answered at once, answered later from another thread, or turned into a bare
 * connection. For logins, the challenges of an Authenticator go to an Authorizer, whose
 * Authorization value then returns to Check.
 */
#include "companions/net/authentication.h"
#include "companions/net/encoding.h"
#include "companions/net/http_server.h"
#include "companions/net/url.h"
#include "tests/support/tcp_peer.h"
#include "tests/support/wait.h"

#include <future>
#include <list>

#include <gtest/gtest.h>

namespace orva::net {
namespace {

using namespace std::literals;
using test::TcpPeer;

// The blank before the body is there even if the body is empty, so the answer to a plain GET ends
// with a blank.
void Echo(const HttpExchange& exchange) {
  const HttpRequest& request = exchange.Request();
  exchange.Respond({.body = request.method + " " + request.Path() + " " + request.local.address + " " + request.body});
}

// Every call opens a new connection, so this also shows whether the server still lets anyone in.
std::string Get(uint16_t port) {
  TcpPeer peer(port);
  peer.Send("GET / HTTP/1.1\r\n\r\n");
  return peer.ReadMessage();
}

// The status is written after the body, so an empty answer gives just "200" or "401". A proxy from
// the environment is ignored. The arguments pass through a shell.
std::string Curl(const std::string& arguments) {
  FILE* pipe = popen(("curl -s --noproxy '*' -w '%{http_code}' " + arguments).c_str(), "r");
  char output[256] = {};
  const size_t size = fread(output, 1, sizeof output, pipe);
  pclose(pipe);
  return {output, size};
}

TEST(HttpServer, AnswersPipelinedRequestsInOrderHoweverTheyAreCut) {
  EventLoop loop("test");
  const auto server = HttpServer::Open(loop, {}, Echo);
  // The first request has a header without a value, an encoded blank and a query that is no part
  // of the path. The last one's chunks of 2 and 1 bytes make "def", and it asks for the connection
  // to be closed.
  const std::string requests =
      "GET /a%20b?c HTTP/1.1\r\nEmpty:\r\nHost: x\r\n\r\n"
      "POST /p HTTP/1.1\r\nContent-Length: 3\r\n\r\nabc"
      "POST /c HTTP/1.1\r\nTransfer-Encoding: chunked\r\nConnection: close\r\n\r\n2\r\nde\r\n1\r\nf\r\n0\r\n\r\n";
  // Once byte by byte, so that a cut falls at every place, and once with the three requests in one
  // piece.
  for (const size_t step : {size_t(1), requests.size()}) {
    TcpPeer peer(server->Port());
    for (size_t at = 0; at < requests.size(); at += step) peer.Send(requests.substr(at, step));
    for (const char* body : {"GET /a b 127.0.0.1 ", "POST /p 127.0.0.1 abc", "POST /c 127.0.0.1 def"})
      EXPECT_TRUE(peer.ReadMessage().ends_with("\r\n\r\n"s + body)) << body;
    EXPECT_TRUE(peer.WaitForClose());
  }
  // The port is in use, so a second server cannot open and the result is null.
  EXPECT_FALSE(HttpServer::Open(loop, {"", server->Port()}, Echo));
}

TEST(HttpServer, ABadRequestCostsOnlyItsConnection) {
  EventLoop loop("test");
  const auto server = HttpServer::Open(loop, {}, Echo, {.maxHeadBytes = 1000, .maxBodyBytes = 1000});
  // A negative length is no number for HTTP. A head of 50,000 bytes without an end exceeds the
  // 1000 allowed, a length of 1001 is one too many before any body has come, and the chunk
  // announces 0xfffff, or 1,048,575, bytes.
  const std::pair<std::string, const char*> cases[] = {
      {"\x16\x03\x01 nonsense\r\n\r\n", "400"},
      {"POST / HTTP/1.1\r\nContent-Length: -1\r\n\r\n", "400"},
      {"GET /" + std::string(50'000, 'a'), "431"},
      {"POST / HTTP/1.1\r\nContent-Length: 1001\r\n\r\n", "413"},
      {"POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\nfffff\r\n" + std::string(50'000, 'a'), "413"}};
  for (const auto& [request, status] : cases) {
    TcpPeer peer(server->Port());
    peer.Send(request);
    // "HTTP/1.1 " has 9 characters and the status 3. Closing a TCP socket with unread bytes can
    // cost the peer the reply, so the long requests also check that the status still arrives.
    EXPECT_EQ(peer.ReadMessage().substr(0, 12), "HTTP/1.1 "s + status) << request.substr(0, 60);
    EXPECT_TRUE(peer.WaitForClose());
  }
  EXPECT_TRUE(Get(server->Port()).starts_with("HTTP/1.1 200"));
}

TEST(HttpServer, SilentAndTricklingPeersAreDropped) {
  EventLoop loop("test");
  // The idle limit ends the peer that says nothing. The other one sends a byte about every 20 ms
  // and so is not idle for 200 ms; it takes the request limit to end it.
  const auto strict = HttpServer::Open(loop, {}, Echo, {.idleLimit = 200ms, .requestLimit = 200ms});
  EXPECT_TRUE(TcpPeer(strict->Port()).WaitForClose());
  TcpPeer trickler(strict->Port());
  trickler.Send("GET /");
  EXPECT_TRUE(test::WaitUntil([&] {
    trickler.Send("a");
    return trickler.WaitForClose(20ms);
  }));
}

TEST(HttpServer, ItsPlacesAreForThoseWhoAreConnected) {
  EventLoop loop("test");
  const auto server = HttpServer::Open(loop, {}, Echo, {.maxConnections = 4});
  std::list<TcpPeer> peers;
  // Reading the answer makes sure that the server has accepted this peer before the next one
  // comes. The connections stay open and keep their places.
  for (int count = 0; count < 4; ++count) {
    peers.emplace_back(server->Port()).Send("GET / HTTP/1.1\r\n\r\n");
    EXPECT_TRUE(peers.back().ReadMessage().starts_with("HTTP/1.1 200"));
  }
  EXPECT_TRUE(TcpPeer(server->Port()).WaitForClose());
  peers.pop_front();
  // The server learns of the closed connection a little later, so the place may not be free at the
  // first try.
  EXPECT_TRUE(test::WaitUntil([&] { return Get(server->Port()).starts_with("HTTP/1.1 200"); }));
}

TEST(HttpServer, AnswersLaterFromAnotherThreadEvenAfterItsEnd) {
  std::optional<EventLoop> loop("test");
  // A promise can be set only once, so the handler may run for one request only.
  std::promise<HttpExchange> arrived;
  auto server = HttpServer::Open(*loop, {}, [&](const HttpExchange& exchange) { arrived.set_value(exchange); });
  TcpPeer peer(server->Port(), 4096);
  peer.Send("GET / HTTP/1.1\r\n\r\n");
  const HttpExchange exchange = arrived.get_future().get();
  // 8 MiB are more than a socket usually takes at once, so the rest has to follow while the peer
  // reads.
  const std::string body = RandomBytes(8 << 20);
  exchange.Respond({.body = body});
  EXPECT_TRUE(peer.ReadMessage().ends_with(body));
  server.reset();
  loop.reset();
  // The exchange outlives both server and loop and has been answered before, and yet this call
  // must do no harm.
  exchange.Respond({});
  EXPECT_TRUE(peer.WaitForClose());
}

TEST(HttpServer, HandsOverAConnectionWithWhatFollowedTheHead) {
  EventLoop loop("test");
  std::unique_ptr<TcpConnection> taken;
  const auto takeOver = [&](const HttpExchange& exchange) {
    auto [connection, received] = exchange.TakeOver();
    taken = std::move(connection);
    // What came along with the head is not reported by onData, so it is sent back first, ahead of
    // later bytes.
    taken->Send(received);
    taken->SetHandlers({.onData = [&](std::string_view bytes) { taken->Send(bytes); }});
  };
  // Declaring the body endless has the handler called after the head. Otherwise the server would
  // wait for 9,999,999 bytes that do not come.
  const auto server = HttpServer::Open(loop, {}, takeOver, {.hasEndlessBody = [](auto&) { return true; }});
  TcpPeer peer(server->Port());
  peer.Send("POST / HTTP/1.0\r\nContent-Length: 9999999\r\n\r\nfirst");
  EXPECT_EQ(peer.Read(5), "first");
  peer.Send("second");
  EXPECT_EQ(peer.Read(6), "second");
  // The connection works on the loop's thread, so it is destroyed there and not in the middle of a
  // handler.
  loop.Call([&] { taken.reset(); });
}

TEST(Authentication, CurlGetsInWithTheRightLoginOnly) {
  EventLoop loop("test");
  // One authenticator serves all requests, because curl answers a digest challenge in a second
  // request, whose nonce must still be known.
  Authenticator authenticator("Orva", Authenticator::Scope::Server);
  const auto server = HttpServer::Open(loop, {}, [&](const HttpExchange& exchange) {
    const auto verdict = authenticator.Check(exchange.Request(), Account{"ann", "p:w"});
    exchange.Respond({verdict.user ? 200 : 401, verdict.challenges});
  });
  // The password contains a colon, so only the first colon may end the user's name: "p" alone is
  // wrong.
  const std::pair<const char*, const char*> cases[] = {{"--digest -u ann:p:w", "200"}, {"--basic -u ann:p:w", "200"},
                                                       {"--digest -u ann:p", "401"},   {"--basic -u ann:", "401"},
                                                       {"--digest -u bob:p:w", "401"}, {"", "401"}};
  for (const auto& [login, status] : cases)
    EXPECT_EQ(Curl(login + " http://127.0.0.1:"s + std::to_string(server->Port()) + "/a?b=c"), status) << login;
}

TEST(Authentication, ADigestCannotBeReplayedOrMoved) {
  // The quote and the comma in the name would end a quoted value or a field if they were not
  // escaped.
  const Account account{"a\"n, n", "secret"};
  Authenticator server("Orva", Authenticator::Scope::Server), other("Orva", Authenticator::Scope::Server);
  Authorizer client(account);
  ASSERT_TRUE(client.Accept(server.Challenges()));
  // The signature is made for "/a" whatever the target is, so that a request for "/b" carries one
  // that does not fit. Each call signs anew, which is why a second request for "/a" passes while a
  // repeated one does not.
  const auto signedRequest = [&](const char* target) {
    return HttpRequest{"GET", target, {{"Authorization", client.Authorization("GET", "/a")}}, "", {}, {}};
  };
  const HttpRequest first = signedRequest("/a");
  EXPECT_EQ(server.Check(first, account).user, account.user);
  EXPECT_FALSE(server.Check(first, account).user);
  EXPECT_TRUE(server.Check(signedRequest("/a"), account).user);
  EXPECT_FALSE(server.Check(signedRequest("/b"), account).user);
  // The other server did not issue this nonce. "stale=true" tells the client to sign again with a
  // new one rather than to ask for another password.
  EXPECT_TRUE(other.Check(signedRequest("/a"), account).challenges.at(0).value.ends_with("stale=true"));
}

TEST(Authentication, TakesTheDigestAmongSeveralChallenges) {
  // The realm has a comma inside its quotes, which must not split the challenge. The digest has
  // blanks around "=" and an unquoted qop.
  const std::string basic = "Basic realm=\"Camera (1, 2)\"",
                    digest = "Digest realm=\"Camera\", nonce = \"1\", qop=auth";
  const std::string strange = "Digest realm=\"Camera\", nonce=\"2\", algorithm=SHA-512-256";
  // Challenges may come in fields of their own or joined in one, in either order. The nonce "1"
  // shows that the usable digest was taken and not the one with the other algorithm.
  const std::vector<std::string> cases[] = {{digest},
                                            {basic, strange, digest},
                                            {basic + ", " + digest},
                                            {digest + "," + basic},
                                            {strange + " , " + digest + ", " + basic}};
  for (const std::vector<std::string>& fields : cases) {
    Headers challenges;
    for (const std::string& field : fields) challenges.push_back({"WWW-Authenticate", field});
    Authorizer client({"ann", "secret"});
    ASSERT_TRUE(client.Accept(challenges, /*mayShowPassword=*/false));
    const std::string login = client.Authorization("GET", "/a");
    EXPECT_TRUE(login.starts_with("Digest ") && login.find("nonce=\"1\"") != login.npos) << fields[0];
  }
}

TEST(Authentication, SignsWithTheKeyOfASession) {
  Authorizer client({"ann", "secret"});
  ASSERT_TRUE(
      client.Accept({{"WWW-Authenticate", "Digest realm=\"Camera\", nonce=\"1\", qop=\"auth\", algorithm=MD5-sess"}}));
  // In a session the key is made from the cnonce of the first request and stays. The second
  // request therefore has a cnonce of its own and the count 00000002, but is signed with the first
  // one's key.
  const std::string first = client.Authorization("DESCRIBE", "/a"), login = client.Authorization("DESCRIBE", "/a");
  const auto field = [](const std::string& text, const std::string& name) {
    const size_t start = text.find(name + "=\"") + name.size() + 2;
    return text.substr(start, text.find('"', start) - start);
  };
  const auto hash = [](const std::string& text) { return ToHex(Md5(text)); };
  const std::string key = hash(hash("ann:Camera:secret") + ":1:" + field(first, "cnonce"));
  EXPECT_EQ(field(login, "response"),
            hash(key + ":1:00000002:" + field(login, "cnonce") + ":auth:" + hash("DESCRIBE:/a")));
}

TEST(Url, IsSplitAndDecoded) {
  const auto url = ParseUrl("RTSP://a%40b:p@ss@[::1]:8554/live/0?x=1&key=a=b");
  ASSERT_TRUE(url);
  EXPECT_EQ(url->user + " " + url->password, "a@b p@ss");
  EXPECT_EQ(url->WithoutLogin(), "rtsp://[::1]:8554/live/0?x=1&key=a=b");
  EXPECT_EQ(QueryValue(url->query, "key"), "a=b");
  // Such passwords hold the very characters that end a login, and the query has an "@" as well. So
  // neither the first "/" nor the last "@" in the text can mark where the host begins.
  for (const char* password : {"p@ss", "p:ss", "p/ss", "p?s/s", "p#s%s", "p%2Fss", "p%40s%3Fs%25"}) {
    const auto camera = ParseUrl(" HTTP://admin:" + std::string(password) + "@camera:81/video?user=a@b\n");
    ASSERT_TRUE(camera) << password;
    EXPECT_EQ(camera->password, PercentDecode(password));
    EXPECT_EQ(camera->WithoutLogin(), "http://camera:81/video?user=a@b");
  }
  // The zone may be written with an encoded or a bare percent sign, and both give the same host.
  for (const char* address : {"http://[fe80::1%25eth0]/", "http://[fe80::1%eth0]/"})
    EXPECT_EQ(ParseUrl(address).value().host, "fe80::1%eth0");
  // These lack a scheme, exceed the highest port by one, leave the bracket open, and contain a
  // line break.
  for (const char* bad : {"host/path", "tcp://host:65536", "tcp://[::1", "http://host/a\r\nb"})
    EXPECT_FALSE(ParseUrl(bad)) << bad;
}

} // namespace
} // namespace orva::net

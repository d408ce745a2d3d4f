// This tests senders that connect out, against the servers that take them.
#include "companions/net/authentication.h"
#include "companions/net/http_server.h"
#include "engine/engine.h"
#include "engine/network/rtmp/amf.h"
#include "engine/network/rtmp/rtmp_messages.h"
#include "engine/network/srt/srt_library.h"
#include "engine/network/srt/srt_socket.h"
#include "tests/engine/network/rig.h"
#include "tests/support/nginx_rtmp.h"
#include "tests/support/private_network.h"
#include "tests/support/process.h"

#include <csignal>

#include <sys/stat.h>

namespace orva::test {
namespace {

using namespace std::literals;

bool WaitForPort(uint16_t port) {
  return WaitUntil([port] { return IsPortOpen(port); });
}

TEST(RtmpPublisher, ReportsALostServerAndPicksItUpAgain) {
  const LogCapture log;
  const Sender sender(Kind::RtmpPublisher, {.bFrames = 2}, "rtmp://127.0.0.1:PORT/live/streamkey");
  std::optional<NginxRtmp> server(sender.port);
  ASSERT_TRUE(LUMSDK_RUN(sender));
  const Feeder feeder(sender);
  const std::string input = sender.WithPorts("-i rtmp://127.0.0.1:PORT/live/streamkey");
  EXPECT_TRUE(ShowsProgram(Player(input).Finish(), sender.program));
  EXPECT_TRUE(WaitUntil([&] { return sender.VideoBitRate() > 0; }));

  LUMSDK_NETWORK_TAKE_KEY_FRAME_REQUEST(sender, 0);
  server.reset();
  EXPECT_TRUE(WaitUntil([&] { return !feeder.isAccepted && sender.DroppedFrames() > 10; }));
  server.emplace(sender.port);
  EXPECT_TRUE(WaitUntil([&] { return feeder.isAccepted.load(); }));
  EXPECT_TRUE(WaitUntil([&] { return LUMSDK_NETWORK_TAKE_KEY_FRAME_REQUEST(sender, 0); }, 5s));
  EXPECT_TRUE(ShowsProgram(Player(input).Finish(), sender.program));
  EXPECT_NE(log.Text().find("lost the connection"), std::string::npos);
  EXPECT_EQ(log.Text().find("streamkey"), std::string::npos) << log.Text();
}

TEST(RtmpPublisher, NamesItsStreamInFull) {
  const Sender sender(Kind::RtmpPublisher, {}, " RTMP://127.0.0.1:PORT/live/Front Door?token=a/b\n");
  const NginxRtmp server(sender.port);
  ASSERT_TRUE(LUMSDK_RUN(sender));
  const Feeder feeder(sender);
  const std::string name = "-rtmp_app live -rtmp_playpath 'Front Door' ";
  EXPECT_TRUE(ShowsProgram(Player(name + sender.WithPorts("-i rtmp://127.0.0.1:PORT")).Finish(), sender.program));
}

TEST(RtmpPublisher, LogsTheServersRefusalWithoutTheStreamKey) {
  using namespace network;
  const LogCapture log;
  const Sender sender(Kind::RtmpPublisher, {}, "rtmp://127.0.0.1:PORT/live/streamkey");
  std::string script = '\3' + std::string(2 * 1536, '\0');
  AppendRtmpMessage(
      script, RtmpType::Command, 0, 0,
      amf::Text("onStatus") + amf::Number(0) + amf::Null() +
          amf::Object({{"level", amf::Text("error")}, {"description", amf::Text("streamkey is in use")}}));
  net::EventLoop loop("server");
  std::unique_ptr<net::TcpListener> listener;
  std::unique_ptr<net::TcpConnection> connection;
  loop.Call([&] {
    listener = net::TcpListener::Open(loop, {"", sender.port},
                                      [&](auto accepted) { (connection = std::move(accepted))->Send(script); });
  });
  EXPECT_FALSE(LUMSDK_RUN(sender));
  EXPECT_NE(log.Text().find(": *** is in use"), std::string::npos) << log.Text();
  loop.Call([&] { listener.reset(), connection.reset(); });
}

TEST(RtmpPublisher, LeavesThroughItsAdapter) {
  const LogCapture log;
  const Sender sender(Kind::RtmpPublisher, {}, "rtmp://127.0.0.1:PORT/live/streamkey");
  const NginxRtmp server(sender.port, "wait_video on; allow publish 127.0.0.2; deny publish all;");
  LUMSDK_NETWORK_SET_STREAMING_ADAPTER(sender, "127.0.0.2");
  ASSERT_TRUE(LUMSDK_RUN(sender)) << log.Text();
  const Feeder feeder(sender);
  EXPECT_TRUE(
      ShowsProgram(Player(sender.WithPorts("-i rtmp://127.0.0.1:PORT/live/streamkey")).Finish(), sender.program));
}

TEST(RtmpPublisher, TalksOnlyToAServerWithAValidCertificate) {
  const TemporaryDirectory directory;
  const std::string certificate = directory.File("certificate"), key = directory.File("key");
  ASSERT_EQ(
      ChildProcess("openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=localhost -out " +
                   certificate + " -keyout " + key)
          .Wait(),
      0);
  const std::string endlessInput = directory.File("input");
  ASSERT_EQ(mkfifo(endlessInput.c_str(), 0600), 0);
  for (const bool isTrusted : {false, true}) {
    if (isTrusted)
      setenv("SSL_CERT_FILE", certificate.c_str(), 1);
    else
      unsetenv("SSL_CERT_FILE");
    const Sender sender(Kind::RtmpPublisher, {}, "rtmps://localhost:PORT/live/key");
    // It prints what it is sent, and ends after one client.
    ChildProcess server(sender.WithPorts("openssl s_server -quiet -naccept 1 -accept 127.0.0.1:PORT -cert ") +
                        certificate + " -key " + key + " 0<>" + endlessInput);
    ASSERT_TRUE(WaitForPort(sender.port));
    std::jthread starter([&] { EXPECT_FALSE(LUMSDK_RUN(sender)); });
    const auto hasHandshake = [&] { return server.Output().find("\3\0\0\0\0"sv) != std::string::npos; };
    EXPECT_TRUE(WaitUntil([&] { return hasHandshake() || server.HasEnded(); }));
    EXPECT_EQ(hasHandshake(), isTrusted);
    LUMSDK_STOP(sender);
  }
  unsetenv("SSL_CERT_FILE");
}

// On a busy machine, libsrt calls many a connection broken while it is being made.
TEST(SrtPublisher, IsConnectedOnceItsServerHasAccepted) {
  constexpr int Threads = 8, Calls = 10;
  const Sender server(Kind::SrtListener, {}, "srt://0.0.0.0:PORT");
  ASSERT_TRUE(LUMSDK_RUN(server));
  const network::SrtCall calls;
  std::atomic<int> connected = 0;
  std::vector<std::jthread> callers(Threads);
  for (std::jthread& caller : callers)
    caller = std::jthread([&] {
      for (int call = 0; call < Calls; ++call)
        connected += network::SrtSocket().Call("127.0.0.1", server.port, [] { return false; });
    });
  callers.clear();
  EXPECT_EQ(connected, Threads * Calls);
}

TEST(RtspPublisher, IsAcceptedByAListeningFfmpegAndByTheNextOne) {
  const Sender sender(Kind::RtspPublisher, {.audio = {audio::Aac, audio::Ac3}, .fillerBytes = 3000},
                      "rtsp://127.0.0.1:PORT/in");
  const Feeder feeder(sender);
  for (int round = 0; round < 2; ++round) {
    Player server(sender.WithPorts("-rtsp_flags listen -i rtsp://127.0.0.1:PORT/in"));
    ASSERT_TRUE(round > 0 || (WaitForPort(sender.port) && LUMSDK_RUN(sender)));
    EXPECT_TRUE(ShowsProgram(server.Finish(), sender.program)) << round;
  }
}

// SRT's own tools write milliseconds, and libavformat's users microseconds.
TEST(Srt, ReadsALatencyAsItIsMeant) {
  const network::SrtCall library;
  for (const auto& [query, milliseconds] : {std::pair("latency=400", 400),
                                            {"latency=9999", 9999},
                                            {"mode=caller&rcvlatency=400000", 400},
                                            {"tsbpddelay=20000", 20}}) {
    network::SrtSocket socket;
    EXPECT_TRUE(socket.SetFrom(query));
    int found = 0, size = sizeof found;
    srt_getsockflag(socket, SRTO_RCVLATENCY, &found, &size);
    EXPECT_EQ(found, milliseconds) << query;
  }
}

TEST(Srt, StartsAViewerAtTheLastKeyFrame) {
  constexpr int Frames = 150;
  const TemporaryDirectory directory;
  const Sender sender(Kind::SrtListener, {.audio = {}}, "srt://127.0.0.1:PORT");
  ASSERT_TRUE(LUMSDK_RUN(sender));
  for (int number = 0; number < Frames; ++number) FeedFake(sender, number, number == 0, 10'000);
  const std::string received = directory.File("received.ts");
  const ChildProcess viewer(sender.WithPorts("srt-live-transmit -q srt://127.0.0.1:PORT file://con > ") + received);
  EXPECT_TRUE(WaitUntil([&] { return CountPackets(received) >= Frames - 1; })) << CountPackets(received);
}

TEST(Srt, LetsOnlyAPeerWithThePassphraseIn) {
  const LogCapture log;
  const Sender caller(Kind::SrtCaller, {}, "srt://127.0.0.1:PORT", {.srtLatencyMs = 2000, .srtOverheadPercent = 50});
  const ChildProcess relay(
      caller.WithPorts("srt-live-transmit -q 'srt://:PORT?passphrase=right-passphrase' udp://127.0.0.1:WEB"));
  ASSERT_TRUE(WaitForPort(caller.port));
  for (const char* key : {"", "wrong-passphrase", "right-passphrase"}) {
    LUMSDK_NETWORK_SET_ENCRYPT_KEY(caller, key);
    ASSERT_EQ(LUMSDK_RUN(caller), key[0] == 'r') << key;
  }
  const Sender listener(Kind::SrtListener, {}, "srt://127.0.0.1:PORT",
                        {.srtLatencyMs = 2000, .srtOverheadPercent = 50, .srtPassphrase = "right-passphrase"});
  ASSERT_TRUE(LUMSDK_RUN(listener));
  const Feeder callerFeeder(caller), listenerFeeder(listener);
  const std::string input = listener.WithPorts("-i srt://127.0.0.1:PORT");
  Player relayed(caller.WithPorts("-i udp://127.0.0.1:WEB")), right(input + "?passphrase=right-passphrase"),
      wrong(input + "?passphrase=wrong-passphrase"), without(input);
  EXPECT_TRUE(ShowsProgram(relayed.Finish(), {}));
  EXPECT_TRUE(ShowsProgram(right.Finish(), {}));
  EXPECT_FALSE(wrong.Finish().isOpen);
  EXPECT_FALSE(without.Finish().isOpen);
  EXPECT_EQ(log.Text().find("-passphrase"), std::string::npos) << log.Text();
}

// This publishing point asks for a login, and keeps what is pushed.
class PushServer {
 public:
  explicit PushServer(uint16_t port)
      : server(net::HttpServer::Open(loop, {"127.0.0.1", port}, [this](const auto& exchange) { OnRequest(exchange); },
                                     {.hasEndlessBody = IsPush})) {}
  ~PushServer() {
    loop.Call([this] { push.reset(); });
  }

  // Returns the types of the pieces, and their contents joined.
  std::pair<std::string, std::string> Pushed() {
    std::string types, contents;
    loop.Call([&] {
      for (std::string_view rest = received; rest.size() >= 4 && rest[0] == '$';) {
        const std::string_view content = rest.substr(4, NumberAt(rest, 2, 1) + 256 * NumberAt(rest, 3, 1));
        types += rest[1];
        if (rest[1] != 'E') contents += content;
        rest.remove_prefix(4 + content.size());
      }
    });
    return {types, contents};
  }

 private:
  static bool IsPush(const net::HttpRequest& request) {
    return request.Header("Content-Type") == "application/x-wms-pushstart";
  }

  void OnRequest(const net::HttpExchange& exchange) {
    const net::HttpRequest& request = exchange.Request();
    if (const auto verdict = authenticator.Check(request, net::Account{"ann", "secret"}); !verdict.user)
      return exchange.Respond({401, verdict.challenges});
    if (request.Path() != "/point") return exchange.Respond({404});
    if (!IsPush(request)) return exchange.Respond({204, {{"Set-Cookie", "push-id=42"}}});
    EXPECT_EQ(request.Header("Cookie"), "push-id=42");
    auto taken = exchange.TakeOver();
    received = taken.received;
    push = std::move(taken.connection);
    push->SetHandlers({.onData = [this](std::string_view bytes) { received += bytes; }});
  }

  net::EventLoop loop{"push"};
  net::Authenticator authenticator{"point", net::Authenticator::Scope::Server};
  std::string received;
  std::unique_ptr<net::TcpConnection> push;
  std::unique_ptr<net::HttpServer> server;
};

TEST(MmsPublisher, LogsInAndPushesAsfThatPlays) {
  const Sender sender(Kind::MmsPublisher, {.audio = {audio::Mp3}}, "http://127.0.0.1:PORT/point ?ann ?secret");
  PushServer server(sender.port);
  for (const char* refused : {"/point ?ann ?wrong", "/point", "/other ?ann ?secret"})
    EXPECT_FALSE(
        LUMSDK_RUN(Sender(Kind::MmsPublisher, sender.program, sender.WithPorts("http://127.0.0.1:PORT") + refused)))
        << refused;
  ASSERT_TRUE(LUMSDK_RUN(sender));
  {
    const Feeder feeder(sender);
    ASSERT_TRUE(WaitUntil([&] { return feeder.frames > 90; }));
  }
  LUMSDK_STOP(sender);
  ASSERT_TRUE(WaitUntil([&] { return server.Pushed().first.ends_with('E'); }));
  const auto [types, asf] = server.Pushed();
  EXPECT_EQ(types, "H" + std::string(types.size() - 2, 'D') + "E");
  const TemporaryDirectory directory;
  EXPECT_TRUE(ShowsProgram(Player("-i " + directory.Write("pushed.asf", asf)).Finish(), sender.program));
}

TEST(Publisher, AServerThatHangsHoldsUpNeitherFeedingNorStop) {
  const Sender sender(Kind::RtmpPublisher, {.audio = {}}, "rtmp://127.0.0.1:PORT/live/0", {.timeoutMs = 3'600'000});
  const NginxRtmp server(sender.port);
  ASSERT_TRUE(LUMSDK_RUN(sender));
  kill(server.Id(), SIGSTOP);
  int number = 0;
  EXPECT_TRUE(WaitUntil([&] {
    FeedFake(sender, number, number % 10 == 0, 100'000);
    ++number;
    return sender.DroppedFrames() > 0;
  }));
  EXPECT_LT(number, 70) << "what waits out of reach is out of date before it arrives";
  LUMSDK_STOP(sender);

  // The server does not hold up a start that waits for it either.
  std::atomic<bool> hasReturned = false;
  const std::jthread starter([&] { hasReturned = !LUMSDK_RUN(sender); });
  EXPECT_TRUE(WaitUntil([&] {
    LUMSDK_STOP(sender);
    return hasReturned.load();
  }));
}

TEST(Publisher, AStopEndsAStartThatIsStillLookingForItsServersName) {
  PrivateNetwork network; // where nobody answers
  if (!network.Enter()) GTEST_SKIP() << "no right to make a network namespace";
  ASSERT_TRUE(ChildProcess("ip route add default dev lo").Wait() == 0 && network.DropUdp(100));
  const Sender sender(Kind::RtmpPublisher, {}, "rtmp://server.example/live/0");
  std::atomic<bool> hasReturned = false;
  const std::jthread starter([&] { hasReturned = !LUMSDK_RUN(sender); });
  ASSERT_TRUE(WaitUntil([] {
    ChildProcess questions("ss -Hun dport = 53");
    questions.Wait();
    return !questions.Output().empty();
  }));
  LUMSDK_STOP(sender);
  EXPECT_TRUE(WaitUntil([&] { return hasReturned.load(); }));
  EXPECT_GT(NamedThreadCount("orva-publish"), 0u) << "it has waited for the lookup";
}

} // namespace
} // namespace orva::test

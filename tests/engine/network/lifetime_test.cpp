// This tests starts that must be refused, and what is left after a stop.
#include "engine/engine.h"
#include "tests/engine/network/rig.h"
#include "tests/support/forked_worker.h"
#include "tests/support/private_network.h"
#include "tests/support/process.h"

#include <list>

namespace orva::test {
namespace {

struct Listener {
  Kind kind;
  std::string url, request; // the request makes a TCP client a viewer
};
const Listener listeners[] = {{Kind::Rtsp, "", "SETUP /0/trackID=0 RTSP/1.0\r\nTransport: RTP/AVP/TCP\r\n\r\n"},
                              {Kind::Rtmp, "", RtmpPlayRequest()},
                              {Kind::TsOverTcp, "tcp://0.0.0.0:PORT", ""},
                              {Kind::TsOverHttp, "http://0.0.0.0:PORT", "GET / HTTP/1.1\r\n\r\n"},
                              {Kind::SrtListener, "srt://0.0.0.0:PORT", ""}};

TEST(Start, IsRefusedWithAReasonWhenTheSenderCannotDoWhatItIsAsked) {
  const struct {
    Kind kind;
    Program program;
    std::string url;
    const char *account, *key, *reason;
  } cases[] = {{Kind::Rtmp, {color::H265}, "", "", "", "video codec"},
               {Kind::Rtsp, {color::Yv12}, "", "", "", "video codec"},
               {Kind::TsOverTcp, {color::Av01}, "tcp://0.0.0.0:PORT", "", "", "video codec"},
               {Kind::Hls, {.audio = {audio::G711ALaw}}, "", "", "", "audio codec"},
               {Kind::Rtsp, {.pcm = {2, 16, 12345}}, "", "", "", "audio format"},
               {Kind::Rtmp, {.audio = {audio::Aac, audio::Aac}}, "", "", "", "one audio track"},
               {Kind::Rtmp, {.audio = {audio::Mp3}, .pcm = {2, 16, 32000}}, "", "", "", "refuses the formats"},
               {Kind::Rtsp, {}, "", "", "a-long-secret", "can't encrypt"},
               {Kind::Rtmp, {}, "", "", "a-long-secret", "can't encrypt"},
               {Kind::SrtListener, {}, "srt://0.0.0.0:PORT", "", "secret", "10 to 79"},
               {Kind::SrtListener, {}, "srt://0.0.0.0:PORT", "ann", "", "no login"},
               {Kind::TsOverTcp, {}, "tcp://0.0.0.0:PORT", "ann", "", "no login"},
               {Kind::TsOverTcp, {}, "tcp://192.0.2.1:PORT", "", "", "can't listen"},
               {Kind::TsOverUdp, {}, "udp://127.0.0.1", "", "", "no port"},
               {Kind::RtmpPublisher, {}, "file:///tmp/secret", "", "", "not one of this protocol"},
               {Kind::RtmpPublisher, {}, "rtmp://ann:secret@127.0.0.1:PORT/live/secret?secret", "", "", "refused"},
               {Kind::RtmpPublisher, {}, "rtmp://127.0.0.1:PORT/live/0 ?an:n ?secret", "", "", "name can't hold"},
               {Kind::RtspPublisher, {}, "rtsp://127.0.0.1:PORT/secret ?ann ?secret", "", "", "refused"}};
  for (const auto& test : cases) {
    const LogCapture log;
    const Sender sender(test.kind, test.program, test.url);
    LUMSDK_NETWORK_SET_USER_ACCOUNT(sender, test.account, "secret");
    LUMSDK_NETWORK_SET_ENCRYPT_KEY(sender, test.key);
    EXPECT_FALSE(LUMSDK_RUN(sender)) << test.reason;
    EXPECT_NE(log.Text().find(test.reason), std::string::npos) << test.reason << ": " << log.Text();
    EXPECT_EQ(log.Text().find("secret"), std::string::npos) << log.Text();
    EXPECT_FALSE(IsPortOpen(sender.port) || IsPortOpen(sender.httpPort));
  }
}

TEST(Adapter, IsFollowedToItsNextAddress) {
  const struct {
    Kind kind;
    const char *url, *adapter, *input;
  } cases[] = {{Kind::Rtsp, "", "lo", "-rtsp_transport tcp -i rtsp://127.0.0.5:PORT/0"},
               {Kind::TsOverTcp, "tcp://lo:PORT", nullptr, "-i tcp://127.0.0.5:PORT"},
               {Kind::TsOverUdp, "udp://127.0.0.9:PORT", "lo", "-i udp://127.0.0.9:PORT"}};
  for (const auto& test : cases) {
    PrivateNetwork network;
    if (!network.Enter()) GTEST_SKIP() << "no right to make a network namespace";
    const LogCapture log;
    const Sender sender(test.kind, {}, test.url);
    if (test.adapter) LUMSDK_NETWORK_SET_STREAMING_ADAPTER(sender, test.adapter);
    ASSERT_TRUE(LUMSDK_RUN(sender));
    const Feeder feeder(sender);
    ASSERT_TRUE(WaitUntil([&] { return feeder.frames > 10; }));
    ASSERT_EQ(ChildProcess("sh -ec 'ip address del 127.0.0.1/8 dev lo; ip address add 127.0.0.5/8 dev lo'").Wait(), 0);
    ASSERT_TRUE(WaitUntil([&] { return log.Text().find("another address") != std::string::npos; })) << test.url;
    EXPECT_TRUE(ShowsProgram(Player(sender.WithPorts(test.input)).Finish(), sender.program)) << test.url;
  }
}

TEST(Adapter, IsTriedAgainWhileItsNextAddressIsOfNoUse) {
  PrivateNetwork network;
  if (!network.Enter()) GTEST_SKIP() << "no right to make a network namespace";
  const auto ip = [](const std::string& commands) { return ChildProcess("sh -ec '" + commands + "'").Wait(); };
  const Sender sender(Kind::TsOverTcp, {}, "tcp://lo:PORT");
  const Sender other(Kind::TsOverTcp, {}, sender.WithPorts("tcp://127.0.0.5:PORT"));
  ASSERT_TRUE(LUMSDK_RUN(sender) && LUMSDK_RUN(other));
  const Feeder feeder(sender);
  ASSERT_EQ(ip("ip address del 127.0.0.1/8 dev lo; ip address add 127.0.0.5/8 dev lo"), 0);
  EXPECT_TRUE(WaitUntil([&] { return !feeder.isAccepted; })) << "another has the port";
  ASSERT_EQ(ip("ip address del 127.0.0.5/8 dev lo; sleep 1.5"), 0); // it is looked for each second
  LUMSDK_STOP(other);
  ASSERT_EQ(ip("ip address add 127.0.0.5/8 dev lo"), 0);
  ASSERT_TRUE(WaitUntil([&] { return feeder.isAccepted.load(); }));
  EXPECT_TRUE(ShowsProgram(Player(sender.WithPorts("-i tcp://127.0.0.5:PORT")).Finish(), sender.program));
}

TEST(Start, IsRefusedOnATakenPortAndWorksOnceThatIsFree) {
  // While libsrt has another user, it keeps the port of a closed listener for some seconds.
  const Sender bystander(Kind::SrtListener, {}, "srt://0.0.0.0:PORT");
  ASSERT_TRUE(LUMSDK_RUN(bystander));
  for (const Listener& listener : listeners) {
    const Sender first(listener.kind, {}, listener.url), second(listener.kind, {}, first.WithPorts(listener.url));
    LUMSDK_NETWORK_SET_STREAMING_PORT(second, first.port, 60, 0);
    EXPECT_TRUE(LUMSDK_RUN(first));
    EXPECT_FALSE(LUMSDK_RUN(second)) << uint32_t(listener.kind);
    TcpPeer client(first.port);
    const ForkedWorker worker; // has the sockets, too
    LUMSDK_STOP(first);
    EXPECT_TRUE(!client.IsConnected() || client.WaitForClose()) << uint32_t(listener.kind);
    EXPECT_TRUE(LUMSDK_RUN(second)) << uint32_t(listener.kind);
  }
}

TEST(Login, KeepsWrongPlayersOfRtmpAndHttpOut) {
  const Sender sender(Kind::Rtmp);
  LUMSDK_NETWORK_SET_USER_ACCOUNT(sender, "ann", "secret");
  LUMSDK_NETWORK_SET_SERVER_NAME(sender, "name");
  LUMSDK_NETWORK_SET_STREAMING_FOLDER(sender, {.location = "a/b"});
  ASSERT_TRUE(LUMSDK_RUN(sender));
  const Feeder feeder(sender);
  const std::pair<const char*, const char*> cases[] = {
      {"rtmp://ann:secret@127.0.0.1:PORT/a/b/0", "Video: h264"},
      {"rtmp://ann:secret@127.0.0.1:PORT/name/0", "StreamNotFound"},
      {"rtmp://ann:wrong@127.0.0.1:PORT/a/b/0", "Incorrect username/password"},
      {"rtmp://bob:secret@127.0.0.1:PORT/a/b/0", "Incorrect username/password"},
      {"rtmp://127.0.0.1:PORT/a/b/0", "No credentials"},
      {"http://ann:wrong@127.0.0.1:WEB/a/b/0", "401"},
      {"http://ann:secret@127.0.0.1:WEB/a/b/1", "404"}};
  std::list<ChildProcess> probes;
  for (const auto& [url, expected] : cases)
    probes.emplace_back("ffprobe -hide_banner -fpsprobesize 0 " + sender.WithPorts(url));
  for (const auto& [url, expected] : cases) {
    probes.front().Wait();
    EXPECT_NE(probes.front().Output().find(expected), std::string::npos) << url << "\n" << probes.front().Output();
    probes.pop_front();
  }
}

TEST(Restart, LeavesMemoryThreadsAndDescriptorsFlat) {
  for (const Listener& listener : listeners) {
    const Sender sender(listener.kind, {}, listener.url);
    const auto cycle = [&](int rounds) {
      for (int round = 0; round < rounds; ++round) {
        ASSERT_TRUE(LUMSDK_RUN(sender));
        FeedFake(sender, 0, true, 20'000);
        TcpPeer client(sender.port);
        client.Send(listener.request);
        ASSERT_TRUE(!client.IsConnected() || client.Read(1).size() == 1);
        LUMSDK_STOP(sender);
      }
    };
    const int rounds = listener.kind == Kind::SrtListener ? 20 : 200; // libsrt takes a while to end its threads
    cycle(3);
    const size_t threads = ThreadCount(), files = OpenFileCount(), heap = HeapBytes();
    cycle(rounds);
    EXPECT_TRUE(WaitUntil([&] { return ThreadCount() <= threads; })) << uint32_t(listener.kind);
    EXPECT_EQ(OpenFileCount(), files) << uint32_t(listener.kind);
    EXPECT_LT(HeapBytes(), heap + 50'000) << uint32_t(listener.kind);
  }
}

} // namespace
} // namespace orva::test

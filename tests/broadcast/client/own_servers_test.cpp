// This tests the client against the library's servers: what only the two have in common, and the codecs that no other
// peer sends.
#include "tests/broadcast/client/host.h"
#include "tests/broadcast/client/peers.h"
#include "tests/broadcast/server/host.h"
#include "tests/support/paths.h"
#include "tests/support/private_network.h"
#include "tests/support/process.h"

namespace orva::test::client {
namespace {

uint32_t RtspWithLogin(Server& server) {
  return ORVA_CREATE_BROADCAST_RTSP_SERVER(0, 1, &server.handle, "admin", "p@ss", server.port, server.httpPort, 0, "",
                                           "");
}
uint32_t RtmpWithLogin(Server& server) {
  return ORVA_CREATE_BROADCAST_RTMP_SERVER(0, 1, &server.handle, "admin", "secret", server.port, server.httpPort, "",
                                           "");
}
uint32_t RawUdp(Server& server) {
  return ORVA_CREATE_BROADCAST_RTSP_RAW_UDP_SERVER(0, 1, &server.handle, "", "", server.port);
}
uint32_t Srt(Server& server) {
  return ORVA_CREATE_BROADCAST_TS_OVER_SRT_SERVER(0, &server.handle, server.port, "", 0, "", "", 0, 0, 0, 4096, 0, 256,
                                                  257, 0, 0, 0, 0, 0, "");
}
uint32_t TcpSender(Server& server) {
  return ORVA_CREATE_BROADCAST_TS_OVER_TCP_PASSIVE_SERVER(
      0, server.Expand("tcp://127.0.0.1:PORT").c_str(), &server.handle, 0, "", "", 0, 0, 0, 4096, 0, 256, 257, 0, 0, 0);
}

uint32_t RtspOnIpv6(Server& server) {
  return ORVA_CREATE_BROADCAST_RTSP_SERVER(0, 1, &server.handle, "admin", "p@ss", server.port, server.httpPort, 0, "",
                                           "::1");
}

constexpr char RtspUrl[] = "rtsp://admin:p%40ss@127.0.0.1:PORT/0", TunnelUrl[] = "rtsp://admin:p%40ss@127.0.0.1:WEB/0";

void UseVideoFormat(Server& server, uint32_t format) {
  ASSERT_EQ(ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(server, 0, 0, format, Yv12, Width, Height, Rate, 0, 8000, 1000000,
                                                     Gop, 0, 0, 0, 0, 0, Lossless),
            0u);
}

struct Case {
  const char* name;
  uint32_t (*create)(Server&);
  const char* url;
  uint32_t video, audio;
  uint32_t transport = ORVA_RTSP_TCP;
};
void PrintTo(const Case& tried, std::ostream* out) { *out << tried.name; }

const Case cases[] = {
    {"RtspAv1Ac3", RtspWithLogin, RtspUrl, ORVA_VIDEO_AV1, ORVA_AUDIO_AC3},
    {"RtspMpeg2G726", RtspWithLogin, RtspUrl, ORVA_VIDEO_MPEG2, ORVA_AUDIO_G726, ORVA_RTSP_UDP},
    {"RtspH265G722", RtspWithLogin, TunnelUrl, ORVA_VIDEO_H265, ORVA_AUDIO_G722, ORVA_RTSP_HTTP_TUNNEL},
    {"RtspOpus", RtspWithLogin, RtspUrl, ORVA_VIDEO_H264, ORVA_AUDIO_OPUS},
    {"RtspMp3", RtspWithLogin, RtspUrl, ORVA_VIDEO_H264, ORVA_AUDIO_MP3},
    {"RtspOnIpv6", RtspOnIpv6, "rtsp://admin:p%40ss@[::1]:PORT/0", ORVA_VIDEO_H264, ORVA_AUDIO_AAC, ORVA_RTSP_UDP},
    {"RawUdp", RawUdp, "rtsp://127.0.0.1:PORT/0", ORVA_VIDEO_H264, ORVA_AUDIO_AAC_ADTS, ORVA_RTSP_UDP},
    {"Rtmp", RtmpWithLogin, "rtmp://admin:secret@127.0.0.1:PORT/live/0", ORVA_VIDEO_H264, ORVA_AUDIO_AAC},
    {"HttpFlv", RtmpWithLogin, "http://admin:secret@127.0.0.1:WEB/live/0", ORVA_VIDEO_H264, ORVA_AUDIO_AAC},
    {"Srt", Srt, "srt://127.0.0.1:PORT", ORVA_VIDEO_H265, ORVA_AUDIO_MP2},
    {"TcpSender", TcpSender, "tcpps://127.0.0.1:PORT", ORVA_VIDEO_H264, ORVA_AUDIO_AAC_ADTS},
};

class OwnServers : public testing::TestWithParam<Case> {};

TEST_P(OwnServers, ArePlayedAndRecorded) {
  const Case& tried = GetParam();
  if (LacksIpv6For(tried.url)) GTEST_SKIP() << "no IPv6";
  Server server(tried.create, {.audio = tried.audio});
  UseVideoFormat(server, tried.video);
  ASSERT_EQ(server.Start(), 0u);
  server.FeedLive();
  Client client(server.Expand(tried.url));
  const std::string name = server.directory.File("record.mp4");
  client.RecordOnceConnected(name);
  client.Start(tried.transport);
  ASSERT_TRUE(client.WaitForFrame(0));
  ASSERT_TRUE(client.WaitForFrame(client.Seen().numbers[0] + 40));
  const Received seen = client.Seen();
  const MediaFile file = client.FinishRecording(name);

  ASSERT_EQ(seen.formats.size(), 1u);
  EXPECT_EQ(seen.formats[0].video, tried.video);
  EXPECT_EQ(seen.formats[0].audio, tried.audio);
  EXPECT_NEAR(seen.formats[0].frameRate, Rate, 1);
  EXPECT_TRUE(IsUnbroken(seen.numbers, 40));
  ASSERT_TRUE(ShowsFramesWithTheirBeeps(file));
}

INSTANTIATE_TEST_SUITE_P(Client, OwnServers, testing::ValuesIn(cases));

// Returns a recording of at least so many frames.
MediaFile RecordLive(Server& server, const char* url, int frames) {
  EXPECT_EQ(server.Start(), 0u);
  server.FeedLive();
  Client client(server.Expand(url));
  const std::string name = server.directory.File("record.mp4");
  client.RecordOnceConnected(name);
  client.Start();
  EXPECT_TRUE(client.WaitForFrame(0));
  EXPECT_TRUE(client.WaitForFrame(client.Seen().numbers.at(0) + frames));
  return client.FinishRecording(name);
}

// The video comes two seconds after its audio here.
constexpr SessionFormat LateVideo = {.bFrames = 3, .complexity = 6};

TEST(ClientOfOwnServer, ARecordingHasTheAudioThatCameBeforeItsVideo) {
  Server server(Server::Rtsp, LateVideo);
  MediaFile file = RecordLive(server, "rtsp://127.0.0.1:PORT/0", 60);
  file.video.at(0).frames.resize(50); // of the last ones, some had not come before the stop
  ASSERT_TRUE(ShowsFramesWithTheirBeeps(file));
  EXPECT_NEAR(file.audio[0].startTime, file.video[0].frames[0].time, 0.03);
}

// The latest packets have brought frames that are shown after the next ones.
TEST(ClientOfOwnServer, ARecordingThatIsStoppedHasTheAudioOfItsLastFrames) {
  Server server(RtmpWithLogin, LateVideo);
  const MediaFile file = RecordLive(server, "rtmp://admin:secret@127.0.0.1:PORT/live/0", 40);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_GT(file.audio[0].endTime, file.video[0].frames.back().time + 0.5 / Rate);
}

TEST(ClientOfOwnServer, JoinsAMulticastGroupAndFallsBackToTcpWhereDatagramsAreDropped) {
  PrivateNetwork network;
  if (!network.Enter()) GTEST_SKIP() << "no right to make a network namespace";
  Server server([](Server& made) {
    return ORVA_CREATE_BROADCAST_RTSP_SERVER(0, 1, &made.handle, "", "", made.port, 0, 0, "239.1.1.1", "");
  });
  ASSERT_EQ(server.Start(), 0u);
  server.FeedLive();
  Client client(server.Expand("rtsp://127.0.0.1:PORT/0"));
  client.Start(ORVA_RTSP_MULTICAST);
  ASSERT_TRUE(client.WaitForFrame(0));

  // What is sent to the client's ports vanishes; the rule for local addresses has to come after that one.
  ASSERT_EQ(ChildProcess("sh -ec 'ip rule add pref 9 lookup local; ip rule del pref 0; ip rule add pref 1 ipproto udp "
                         "dport 5000-65000 blackhole'")
                .Wait(),
            0);
  Client blocked(server.Expand("rtsp://127.0.0.1:PORT/0"));
  blocked.Start(ORVA_RTSP_UDP);
  EXPECT_TRUE(blocked.WaitForFrame(0));
}

// While libsrt has another user, it keeps the port of a closed listener for some seconds.
TEST(ClientOfOwnServer, AnSrtServerMovesToAnotherAddressAlsoAfterAClientHasCalled) {
  const auto isInUse = [] { return NamedThreadCount("SRT:GC") > 0; };
  const uint16_t port = FreePort();
  {
    Client caller("srt://127.0.0.1:" + std::to_string(port));
    caller.Start();
    ASSERT_TRUE(WaitUntil(isInUse));
  }
  ASSERT_TRUE(WaitUntil([&] { return !isInUse(); }));
  for (const char* address : {"", "127.0.0.1"}) {
    Server server([&](Server& made) {
      return ORVA_CREATE_BROADCAST_TS_OVER_SRT_SERVER(0, &made.handle, port, address, 0, "", "", 0, 0, 0, 4096, 0, 256,
                                                      257, 0, 0, 0, 0, 0, "");
    });
    EXPECT_EQ(server.Start(), 0u) << address;
  }
}

TEST(RtspPublisherOfHost, LogsInToGstRtspServer) {
  Peers peers;
  const std::string file = peers.File("published.mkv");
  peers.Listen(BuildPath("tests/broadcast/client/gst_rtsp_peer 127.0.0.1 ") + std::to_string(peers.port) +
               " '( rtph264depay name=depay0 ! h264parse ! queue ! matroskamux name=file streamable=true ! filesink "
               "buffer-mode=unbuffered location=" +
               file + " rtpmp4gdepay name=depay1 ! aacparse ! queue ! file. )' admin p@ss");
  for (const std::string password : {"", "wrong", "p@ss"}) {
    Server server([&](Server& made) {
      return ORVA_CREATE_BROADCAST_RTSP_WEB_PORTAL_SERVER(0, ("rtsp://" + peers.Address() + "/clip").c_str(),
                                                          &made.handle, password.empty() ? "" : "admin",
                                                          password.c_str());
    });
    ASSERT_EQ(server.Start(), password == "p@ss" ? ORVA_STATUS_SUCCESS : ORVA_STATUS_REFUSED) << password;
    if (password != "p@ss") continue;
    server.FeedLive();
    std::vector<int> numbers;
    EXPECT_TRUE(WaitUntil([&] {
      const MediaFile published = ReadMediaFile(file);
      if (published.video.empty() || published.audio.empty()) return false;
      numbers = published.video[0].Numbers();
      return numbers.size() >= Rate && published.audio[0].Seconds() > 1;
    }));
    EXPECT_TRUE(IsUnbroken(numbers, Rate));
  }
}

TEST(ClientOfOwnServer, AnRtmpLoginMayHoldAnyCharacter) {
  const struct {
    const char *user, *password;
    std::string escaped;
  } logins[] = {{"admin", "p@s:s%", "admin:p%40s%3As%25"},
                {"admin", "a/b?c#d e", "admin:a%2Fb%3Fc%23d%20e"},
                {"DOMAIN/cam", "secret", "DOMAIN%2Fcam:secret"},
                {"cam:1", "secret", "cam%3A1:secret"},
                {"Küster", "Größe", "K%C3%BCster:Gr%C3%B6%C3%9Fe"}};
  for (const auto& [user, password, escaped] : logins) {
    Server server([user = user, password = password](Server& made) {
      return ORVA_CREATE_BROADCAST_RTMP_SERVER(0, 1, &made.handle, user, password, made.port, made.httpPort, "", "");
    });
    ASSERT_EQ(server.Start(), 0u);
    server.FeedLive();
    Client client(server.Expand("rtmp://" + escaped + "@127.0.0.1:PORT/live/0"));
    client.Start();
    EXPECT_TRUE(client.WaitForFrame(10)) << escaped;
  }
}

TEST(ClientOfOwnServer, RtmpRefusalsReachTheHost) {
  Server server(RtmpWithLogin);
  ASSERT_EQ(server.Start(), 0u);
  constexpr int32_t AfterAllAttempts = 0;
  const std::pair<const char*, int32_t> refusals[] = {{"rtmp://admin:wrong@127.0.0.1:PORT/live/0", 401},
                                                      {"rtmp://admin:wro%2Fng@127.0.0.1:PORT/live/0", 401},
                                                      {"rtmp://127.0.0.1:PORT/live/0", AfterAllAttempts},
                                                      {"rtmp://admin:secret@127.0.0.1:PORT/live/7", AfterAllAttempts}};
  std::list<Client> clients;
  for (const auto& [url, status] : refusals) clients.emplace_back(server.Expand(url)).Start();
  for (size_t index = 0; const Client& client : clients) {
    const auto& [url, status] = refusals[index++];
    ASSERT_TRUE(client.WaitForFailure());
    EXPECT_EQ(client.Failures()[0].status, status) << url;
  }
}

TEST(ClientOfOwnServer, SideDataReachesTheMetadataCallbackAndTheFile) {
  Server server(Server::Rtsp, {.flags = Lossless | ORVA_BROADCAST_FLAG_VIDEO_ONLY});
  ASSERT_EQ(server.Start(), 0u);
  const auto sideDataOf = [](int number) { return std::string("\0\0\1", 3) + std::to_string(number); };
  Client client(server.Expand("rtsp://127.0.0.1:PORT/0"));
  const std::string name = server.directory.File("record.mp4");
  client.RecordOnceConnected(name);
  client.Start();
  int number = 0;
  ASSERT_TRUE(WaitUntil([&] {
    const std::vector<uint8_t> frame = NumberedFrame(Yv12, Width, Height, number);
    const std::string side = sideDataOf(number);
    ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER_EX(
        server, 0, Yv12, Width, Height, frame.data(), uint32_t(frame.size()), 0, 0, 0, 0, 0, 0,
        reinterpret_cast<const uint8_t*>(side.data()), uint32_t(side.size()), Server::TimeOf(number++));
    return client.Seen().numbers.size() >= 20;
  }));
  const MediaFile file = client.FinishRecording(name);
  const Received seen = client.Seen();
  ASSERT_GE(file.data.size(), 20u);
  for (size_t index = 0; index < 20; ++index) {
    EXPECT_EQ(seen.metadata.at(index), sideDataOf(seen.numbers[index]));
    EXPECT_EQ(file.data[index].bytes, seen.metadata[index]);
  }
}

TEST(ClientOfOwnServer, PropertiesAndPtzReachTheServersHost) {
  Shared<std::string> requests;
  Server server(RtspWithLogin);
  static const auto note = [](void* user, const std::string& request) {
    static_cast<Shared<std::string>*>(user)->Update([&](std::string& all) { all += request + ";"; });
  };
  const auto get = [](void*, uint32_t, const char* name, char* reply, void*) {
    std::fill_n(reply, ORVA_CLIENT_PROPERTY_BYTES - 1, name[0]);
  };
  const auto set = [](void*, uint32_t, const char* name, const char* value, void* user) {
    note(user, name + std::string("=") + value);
  };
  const auto ptz = [](void*, uint32_t, uint32_t command, double pan, double tilt, double zoom, void* user) {
    note(user, testing::PrintToString(std::tuple(command, pan, tilt, zoom)));
  };
  ORVA_REGISTER_BROADCAST_SERVER_GET_CUSTOM_PROPERTY_CALLBACK(server, get, nullptr);
  ORVA_REGISTER_BROADCAST_SERVER_SET_CUSTOM_PROPERTY_CALLBACK(server, set, &requests);
  ORVA_REGISTER_BROADCAST_SERVER_PTZ_COMMAND_CALLBACK(server, ptz, &requests);
  ASSERT_EQ(server.Start(), 0u);
  server.FeedLive();
  for (const auto& [url, transport] : {std::pair(RtspUrl, ORVA_RTSP_TCP), {TunnelUrl, ORVA_RTSP_HTTP_TUNNEL}}) {
    requests.Set("");
    Client client(server.Expand(url));
    client.Start(transport);
    ASSERT_TRUE(client.WaitForFrame(0));
    std::vector<char> value(ORVA_CLIENT_PROPERTY_BYTES);
    EXPECT_EQ(ORVA_GET_BROADCAST_CLIENT_CUSTOM_PROPERTY(client, " x ", value.data()), 0u);
    EXPECT_TRUE(value.data() == std::string(ORVA_CLIENT_PROPERTY_BYTES - 1, 'x'));
    EXPECT_EQ(ORVA_SET_BROADCAST_CLIENT_CUSTOM_PROPERTY(client, "title", "a: b"), 0u);
    EXPECT_EQ(ORVA_SET_BROADCAST_CLIENT_CUSTOM_PROPERTY(client, "a", "b\r\nc: d"), ORVA_STATUS_FAILED);
    EXPECT_EQ(ORVA_SET_BROADCAST_CLIENT_PTZ_COMMAND(client, 0, 3, 0.5, -0.5, 1), 0u);
    EXPECT_TRUE(WaitUntil([&] { return requests.Get() == "title=a: b;(3, 0.5, -0.5, 1);"; })) << requests.Get();
  }
}

} // namespace
} // namespace orva::test::client

// This starts what every create export makes, plays it from outside, and tests logins, keys and the requests of
// viewers.
#include "tests/broadcast/server/host.h"
#include "tests/support/library_log.h"

namespace orva::test {
namespace {

using namespace std::string_literals;

// These are the arguments of the transport-stream exports from the one before the account on.
#define TS_ARGUMENTS(account, password) 1, account, password, 0, 1, 1, 4096, 4097, 256, 257, 0, 0, 0

struct Case {
  std::string name;
  Server::Create create;
  std::string input;          // the viewer's
  bool viewerListens = false; // the viewer then starts first
  const char* key = nullptr;
};

void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

template <auto Export>
uint32_t Service(Server& s) {
  return Export(1, s.Expand("rtmp://127.0.0.1:PORT/app/").c_str(), "key", &s.handle, 5000);
}

constexpr uint32_t SrtLatencyMs = 3000; // SRT drops what a busy machine delivers later than this
constexpr char RtmpListener[] = "-listen 1 -i rtmp://127.0.0.1:PORT/app/key";

// clang-format off
const Case cases[] = {
  {"Rtsp", [](Server& s) { return ORVA_CREATE_BROADCAST_RTSP_SERVER(1, 3, &s.handle, "ann", "p ?w", s.port, 0, 0, nullptr, "127.0.0.1"); },
   "-rtsp_transport tcp -i rtsp://ann:p%20%3Fw@127.0.0.1:PORT/0"},
  {"RtspTunnel", [](Server& s) { return ORVA_CREATE_BROADCAST_RTSP_SERVER(1, 1, &s.handle, nullptr, nullptr, s.port, s.httpPort, 1, nullptr, nullptr); },
   "-rtsp_transport http -i rtsp://127.0.0.1:WEB/0"},
  {"RtspRawUdp", [](Server& s) { return ORVA_CREATE_BROADCAST_RTSP_RAW_UDP_SERVER(1, 1, &s.handle, "", "", s.port); },
   "-i rtsp://127.0.0.1:PORT/0"},
  {"Rtmp", [](Server& s) { return ORVA_CREATE_BROADCAST_RTMP_SERVER(1, 2, &s.handle, "", "", s.port, 0, "name", "folder"); },
   "-i rtmp://127.0.0.1:PORT/folder/0"},
  {"RtmpExAsHttpFlv", [](Server& s) { return ORVA_CREATE_BROADCAST_RTMP_SERVER_EX(1, 1, &s.handle, "", "", s.port, s.httpPort, "name", nullptr); },
   "-i http://127.0.0.1:WEB/name/0.flv"},
  {"TsOverUdp", [](Server& s) { return ORVA_CREATE_BROADCAST_TS_OVER_UDP_SERVER(1, s.Expand("udp://127.0.0.1:PORT").c_str(), &s.handle, nullptr, 1, "", "", 0, 0, 1, 1, 4096, 4097, 256, 257, 0, 0, 0); },
   "-i udp://127.0.0.1:PORT", true},
  {"TsOverRtp", [](Server& s) { return ORVA_CREATE_BROADCAST_TS_OVER_RTP_SERVER(1, s.Expand("rtp://127.0.0.1:PORT").c_str(), &s.handle, nullptr, 1, "", "", 0, 0, 1, 1, 4096, 4097, 256, 257, 0, 0, 0); },
   "-i rtp://127.0.0.1:PORT", true},
  {"TsOverTcpPassive", [](Server& s) { return ORVA_CREATE_BROADCAST_TS_OVER_TCP_PASSIVE_SERVER(1, s.Expand("tcp://127.0.0.1:PORT").c_str(), &s.handle, TS_ARGUMENTS("", "")); },
   "-listen 1 -i tcp://127.0.0.1:PORT", true},
  {"TsOverTcpWithItsPids", [](Server& s) { return ORVA_CREATE_BROADCAST_TS_OVER_TCP_SERVER(1, &s.handle, s.port, nullptr, 1, "", "", 0, 1, 1, 100, 0, 200, 300, 0, 0, 0); },
   "-i tcp://127.0.0.1:PORT -map i:200 -map i:300"},
  {"TsOverHttp", [](Server& s) { return ORVA_CREATE_BROADCAST_TS_OVER_HTTP_SERVER(1, &s.handle, s.port, "127.0.0.1", TS_ARGUMENTS("ann", "pw")); },
   "-i http://ann:pw@127.0.0.1:PORT"},
  {"SrtListener", [](Server& s) { return ORVA_CREATE_BROADCAST_TS_OVER_SRT_SERVER(1, &s.handle, s.port, nullptr, TS_ARGUMENTS("", ""), SrtLatencyMs, 25, "long-passphrase"); },
   "-i srt://127.0.0.1:PORT?passphrase=long-passphrase"},
  {"SrtCaller", [](Server& s) { return ORVA_CREATE_BROADCAST_TS_OVER_SRT_WEB_PORTAL_SERVER(1, s.Expand("srt://127.0.0.1:PORT").c_str(), &s.handle, 0, nullptr, TS_ARGUMENTS("", ""), SrtLatencyMs, 0); },
   "-i 'srt://127.0.0.1:PORT?mode=listener&passphrase=key-of-the-start'", true, "key-of-the-start"},
  {"RtspPublisher", [](Server& s) { return ORVA_CREATE_BROADCAST_RTSP_WEB_PORTAL_SERVER(1, s.Expand("rtsp://127.0.0.1:PORT/in").c_str(), &s.handle, "", ""); },
   "-rtsp_flags listen -i rtsp://127.0.0.1:PORT/in", true},
  {"RtmpPublisher", [](Server& s) { return ORVA_CREATE_BROADCAST_RTMP_WEB_PORTAL_SERVER(1, s.Expand("rtmp://127.0.0.1:PORT/app/key").c_str(), &s.handle, "", "", 0); },
   RtmpListener, true},
  {"RtmpPublisherEx", [](Server& s) { return ORVA_CREATE_BROADCAST_RTMP_WEB_PORTAL_SERVER_EX(1, s.Expand("rtmp://127.0.0.1:PORT/app/key").c_str(), &s.handle, "", "", 0, "lo"); },
   RtmpListener, true},
  {"NamedService", Service<ORVA_CREATE_BROADCAST_TWITCH_RTMP_WEB_PORTAL_SERVER>, RtmpListener, true},
  {"RtspOnIpv6", [](Server& s) { return ORVA_CREATE_BROADCAST_RTSP_SERVER(1, 1, &s.handle, "", "", s.port, 0, 0, nullptr, "::1"); },
   "-rtsp_transport udp -i rtsp://[::1]:PORT/0"},
  {"TsOverRtpToIpv6", [](Server& s) { return ORVA_CREATE_BROADCAST_TS_OVER_RTP_SERVER(1, s.Expand("rtp://[::1]:PORT").c_str(), &s.handle, nullptr, 1, "", "", 0, 0, 1, 1, 4096, 4097, 256, 257, 0, 0, 0); },
   "-i rtp://[::1]:PORT", true},
  {"TsOverHttpOnIpv6", [](Server& s) { return ORVA_CREATE_BROADCAST_TS_OVER_HTTP_SERVER(1, &s.handle, s.port, "::1", TS_ARGUMENTS("", "")); },
   "-i http://[::1]:PORT"},
  {"SrtListenerOnIpv6", [](Server& s) { return ORVA_CREATE_BROADCAST_TS_OVER_SRT_SERVER(1, &s.handle, s.port, "::", TS_ARGUMENTS("", ""), SrtLatencyMs, 0, ""); },
   "-i srt://[::1]:PORT"},
  {"RtspPublisherToIpv6", [](Server& s) { return ORVA_CREATE_BROADCAST_RTSP_WEB_PORTAL_SERVER(1, s.Expand("rtsp://[::1]:PORT/in").c_str(), &s.handle, "", ""); },
   "-rtsp_flags listen -i rtsp://[::1]:PORT/in", true},
  {"RtmpPublisherToIpv6", [](Server& s) { return ORVA_CREATE_BROADCAST_RTMP_WEB_PORTAL_SERVER_EX(1, s.Expand("rtmp://[::1]:PORT/app/key").c_str(), &s.handle, "", "", 0, "::1"); },
   "-listen 1 -i rtmp://[::1]:PORT/app/key", true},
};
// clang-format on

class BroadcastProtocol : public testing::TestWithParam<Case> {};

TEST_P(BroadcastProtocol, PlaysInFfmpeg) {
  const Case& c = GetParam();
  if (LacksIpv6For(c.input)) GTEST_SKIP() << "no IPv6";
  Server server(c.create);
  std::optional<Viewer> viewer;
  if (c.viewerListens) {
    viewer.emplace(server.Expand(c.input));
    ASSERT_TRUE(WaitUntil([&] { return IsPortOpen(server.port); }));
  }
  ASSERT_EQ(server.Start(c.key), 0u);
  server.FeedLive();
  if (!viewer) viewer.emplace(server.Expand(c.input));
  EXPECT_TRUE(ShowsFramesWithTheirBeeps(viewer->Finish()));
}

INSTANTIATE_TEST_SUITE_P(Every, BroadcastProtocol, testing::ValuesIn(cases),
                         [](const auto& info) { return info.param.name; });

TEST(BroadcastServer, SessionsHaveTheirOwnNamesAndFormats) {
  Server server(Server::Rtsp);
  server.Configure(1, {.audio = ORVA_AUDIO_OPUS, .width = 320, .height = 192});
  ASSERT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_PROPERTY(server, 1, "door", 0, 0), 0u);
  ASSERT_EQ(server.Start(), 0u);
  server.FeedLive(1);
  const MediaFile file = Viewer(server.Expand("-rtsp_transport tcp -i rtsp://127.0.0.1:PORT/door")).Finish();
  ASSERT_TRUE(ShowsFramesWithTheirBeeps(file));
  EXPECT_EQ(file.video[0].width, 320);

  uint32_t isDelivering, bitRate, dropped;
  for (const uint32_t session : {0u, 1u}) {
    ASSERT_EQ(ORVA_GET_AUDIO_BROADCAST_SERVER_NETWORK_QOS_STATUS(server, session, &isDelivering, &bitRate, &dropped),
              0u);
    EXPECT_EQ(isDelivering, session);
  }
}

TEST(BroadcastServer, AnMmsPublisherAsksItsUrlAndAStopEndsTheWaitingStart) {
  Server server([](Server& s) {
    return ORVA_CREATE_BROADCAST_MMS_WEB_PORTAL_SERVER(1, s.Expand("http://127.0.0.1:PORT/point").c_str(), &s.handle,
                                                       "", "");
  });
  // This peer never answers, and prints what it is sent.
  ChildProcess listener(server.Expand("gst-launch-1.0 -q tcpserversrc host=127.0.0.1 port=PORT ! fdsink async=false"));
  ASSERT_TRUE(WaitUntil([&] { return IsPortOpen(server.port); }));
  auto start = std::async(std::launch::async, [&] { return server.Start(); });
  EXPECT_TRUE(WaitUntil([&] { return listener.Output().find("POST /point") != std::string::npos; }))
      << listener.Output();
  server.Stop();
  EXPECT_EQ(start.get(), ORVA_STATUS_REFUSED);
}

TEST(BroadcastServer, APublisherReportsItsLostServerAndComesBack) {
  const LibraryLog log;
  const char* playUrl = nullptr;
  Server server([&](Server& s) {
    return ORVA_CREATE_BROADCAST_YOUKU_RTMP_WEB_PORTAL_SERVER_EX(1, s.Expand("rtmp://127.0.0.1:PORT/app").c_str(),
                                                                 "top-secret", "https://example.org/watch", &s.handle,
                                                                 &playUrl);
  });
  EXPECT_STREQ(playUrl, "https://example.org/watch/top-secret");
  EXPECT_EQ(server.Start(), ORVA_STATUS_REFUSED) << "nobody listens";
  server.FeedLive();
  const auto isDelivering = [&] {
    uint32_t value = 2, bitRate, dropped;
    ORVA_GET_VIDEO_BROADCAST_SERVER_NETWORK_QOS_STATUS(server, 0, &value, &bitRate, &dropped);
    return value == 1;
  };
  for (const bool isFirst : {true, false}) {
    Viewer viewer(server.Expand("-listen 1 -i rtmp://127.0.0.1:PORT/app/top-secret"));
    if (isFirst) {
      ASSERT_TRUE(WaitUntil([&] { return IsPortOpen(server.port); }));
      ASSERT_EQ(server.Start(), 0u);
    }
    EXPECT_TRUE(WaitUntil(isDelivering));
    EXPECT_TRUE(ShowsFramesWithTheirBeeps(viewer.Finish()));
    EXPECT_TRUE(WaitUntil([&] { return !isDelivering(); }));
  }
  EXPECT_EQ(server.FeedFrame(0, 0), ORVA_STATUS_REFUSED);
  EXPECT_TRUE(log.Has("[YOUKU.URL=rtmp://127.0.0.1"));
  EXPECT_FALSE(log.Has("top-secret"));
}

TEST(BroadcastServer, AnSrtServerWithoutCallersHasNothingToLog) {
  Server server([](Server& s) {
    return ORVA_CREATE_BROADCAST_TS_OVER_SRT_SERVER(1, &s.handle, s.port, nullptr, TS_ARGUMENTS("", ""), 0, 0, "");
  });
  ASSERT_EQ(server.Start(), 0u);
  const LibraryLog log;
  std::this_thread::sleep_for(std::chrono::milliseconds(200)); // ten looks for a caller
  EXPECT_EQ(log.Text(), "");
}

std::string Ask(TcpPeer& peer, const std::string& request, const std::string& fields = "",
                const std::string& body = "") {
  peer.Send(request + " RTSP/1.0\r\nCSeq: 1\r\n" + fields + "Content-Length: " + std::to_string(body.size()) +
            "\r\n\r\n" + body);
  return peer.ReadMessage();
}

TEST(BroadcastServer, IsNeverOpenWhenTheHostBelievesItProtected) {
  Server withoutPassword(
      [](Server& s) { return ORVA_CREATE_BROADCAST_RTSP_SERVER(1, 1, &s.handle, "ann", "", s.port, 0, 0, "", ""); });
  ASSERT_EQ(withoutPassword.Start(), 0u);
  TcpPeer peer(withoutPassword.port);
  EXPECT_TRUE(Ask(peer, "DESCRIBE rtsp://127.0.0.1/0").starts_with("RTSP/1.0 401"));

  const LibraryLog log;
  Server rtsp(Server::Rtsp);
  EXPECT_EQ(rtsp.Start("cannot-encrypt"), ORVA_STATUS_REFUSED);
  EXPECT_EQ(rtsp.Start(), ORVA_STATUS_REFUSED) << "the key stays in force";
  EXPECT_FALSE(IsPortOpen(rtsp.port));
  EXPECT_EQ(rtsp.Start(std::string(ORVA_BROADCAST_LONGEST_KEY + 1, 'k').c_str()), ORVA_STATUS_INVALID_ARGUMENT);
  Server tcp([](Server& s) {
    return ORVA_CREATE_BROADCAST_TS_OVER_TCP_SERVER(1, &s.handle, s.port, "", TS_ARGUMENTS("ann", "cannot-check"));
  });
  EXPECT_EQ(tcp.Start(), ORVA_STATUS_REFUSED);
  EXPECT_FALSE(log.Has("cannot-"));
}

TEST(BroadcastServer, RequestsOfViewersReachTheHost) {
  static Shared<Texts> requests;
  static constexpr auto note = [](uint32_t session, const auto&... values) {
    std::ostringstream text;
    text << session, ((text << " " << values), ...);
    Note(requests, text.str());
  };
  Server server(Server::Rtsp);
  server.Configure(1, {});
  ORVA_REGISTER_BROADCAST_SERVER_GET_CUSTOM_PROPERTY_CALLBACK(
      server,
      [](void*, uint32_t, const char* name, char* reply, void*) {
        if (name == "model"s) std::strcpy(reply, "X1");
      },
      nullptr);
  ORVA_REGISTER_BROADCAST_SERVER_SET_CUSTOM_PROPERTY_CALLBACK(
      server, [](void*, uint32_t session, const char* name, const char* value, void*) { note(session, name, value); },
      nullptr);
  ORVA_REGISTER_BROADCAST_SERVER_PTZ_COMMAND_CALLBACK(
      server,
      [](void*, uint32_t session, uint32_t command, double pan, double tilt, double zoom, void*) {
        note(session, command, pan, tilt, zoom);
      },
      nullptr);
  ORVA_REGISTER_BROADCAST_SERVER_BACKCHANNEL_CALLBACK(
      server,
      [](void* handle, uint32_t session, uint32_t, uint32_t, uint32_t channels, uint32_t bits, uint32_t rate, double,
         uint8_t*, uint32_t length, void*) {
        note(session, channels, bits, rate, length);
        ORVA_STOP_BROADCAST_SERVER(handle);
      },
      nullptr);
  requests.Set({});
  ASSERT_EQ(server.Start(), 0u);

  TcpPeer peer(server.port);
  EXPECT_TRUE(
      Ask(peer, "GET_PARAMETER rtsp://127.0.0.1/1", "", "model\r\nother\r\n").ends_with("model: X1\r\nother: \r\n"));
  Ask(peer, "SET_PARAMETER rtsp://127.0.0.1/1", "", "light: on\r\n7: 500000.-250000.1000000\r\n");
  const std::string require = "Require: www.onvif.org/ver20/backchannel\r\n";
  const std::string setUp =
      Ask(peer, "SETUP rtsp://127.0.0.1/1/trackID=2", require + "Transport: RTP/AVP/TCP;interleaved=6-7\r\n");
  const size_t at = setUp.find("Session: ");
  ASSERT_NE(at, setUp.npos) << setUp;
  Ask(peer, "PLAY rtsp://127.0.0.1/1", require + setUp.substr(at, setUp.find(';', at) - at) + "\r\n");
  peer.Send("$\6\0\x0F\x80\0\0\1\0\0\0\0ssrc\x00\x80\xFF"s);
  EXPECT_TRUE(peer.WaitForClose());
  EXPECT_EQ(requests.Get(), (Texts{"1 light on", "1 7 0.5 -0.25 1", "1 1 16 8000 6"}));
}

} // namespace
} // namespace orva::test

// This tests creation, properties, failures, and starts and stops from callbacks and from many threads.
#include "include/orva/overlay.h"
#include "tests/broadcast/server/host.h"

#include <malloc.h>

namespace orva::test {
namespace {

constexpr uint32_t Invalid = ORVA_STATUS_INVALID_ARGUMENT;

TEST(BroadcastControl, BadArgumentsMakeNoServerAndDeadHandlesAreRefused) {
  void* none = nullptr;
  // The addresses start as empty strings and not as null, so the checks below show that a refused
  // call clears them.
  const char *playUrl = "", *otherPlayUrl = "";
  // 2 is neither of the expected answers, so a call that writes nothing would be noticed.
  uint32_t value = 2;
  const uint8_t byte = 0;
  Server server(Server::Rtsp), dead(Server::Hls);
  ASSERT_EQ(ORVA_GET_BROADCAST_SERVER_STATUS(5, &value), 0u);
  EXPECT_EQ(value, 1u);
  ASSERT_EQ(ORVA_DESTROY_BROADCAST_SERVER(dead), 0u);
  ASSERT_EQ(ORVA_GET_BROADCAST_SERVER_STATUS(5, &value), 0u);
  EXPECT_EQ(value, 0u);
  // The results are collected before the checks, so one failure hides no other. Ports such as
  // 65536 + 1935 would pass as 1935 if they were cut to 16 bits. Other calls name a session that
  // the server lacks or pass a picture of one byte.
  const uint32_t results[] = {
      ORVA_CREATE_BROADCAST_RTSP_SERVER(64, 1, &none, "", "", 554, 0, 0, "", ""),
      ORVA_CREATE_BROADCAST_RTSP_SERVER(0, 0, &none, "", "", 554, 0, 0, "", ""),
      ORVA_CREATE_BROADCAST_RTSP_SERVER(0, 1, nullptr, "", "", 554, 0, 0, "", ""),
      ORVA_CREATE_BROADCAST_RTMP_SERVER(0, 1, &none, "", "", 0, 0, "", ""),
      ORVA_CREATE_BROADCAST_RTMP_SERVER(0, 1, &none, "", "", 65536 + 1935, 0, "", ""),
      ORVA_CREATE_BROADCAST_RTMP_SERVER(0, 1, &none, "", "", 1935, 65536 + 80, "", ""),
      ORVA_CREATE_BROADCAST_RTMP_SERVER(0, UINT32_MAX, &none, "", "", 1935, 0, "", ""),
      ORVA_CREATE_BROADCAST_HLS_SERVER(0, 1, &none, "directory", nullptr, 0, 0, 0, 0, "", 0, 0),
      ORVA_CREATE_BROADCAST_RTSP_WEB_PORTAL_SERVER(0, nullptr, &none, "", ""),
      ORVA_CREATE_BROADCAST_YOUTUBE_RTMP_WEB_PORTAL_SERVER(0, "file:///tmp", "key", &none, 0, 0),
      ORVA_CREATE_BROADCAST_FACEBOOK_RTMP_WEB_PORTAL_SERVER_EX(0, "rtmps://host/app", "", &none, 0),
      ORVA_CREATE_BROADCAST_YOUKU_RTMP_WEB_PORTAL_SERVER(0, "rtmp://host/app", "key swfUrl=x", &none, &playUrl),
      ORVA_CREATE_BROADCAST_YOUKU_RTMP_WEB_PORTAL_SERVER(0, nullptr, "key", &none, &otherPlayUrl),
      ORVA_GET_BROADCAST_SERVER_STATUS(64, &value),
      ORVA_DESTROY_BROADCAST_SERVER(dead),
      ORVA_START_BROADCAST_SERVER(dead, nullptr),
      dead.FeedFrame(0, 0),
      server.FeedFrame(0, 0, /*session=*/2),
      ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK(server, 2, nullptr, nullptr),
      ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, 0, Yv12, Width, Height, &byte, 1, 0),
      ORVA_SET_AUDIO_MX_BROADCAST_SERVER_PROPERTY_EX(server, 0, 17, 0, 0, 2, 16, 48000, 0),
      ORVA_SET_AUDIO_BROADCAST_SERVER_PROPERTY(server, 0, 0, 15, 2, 16, 48000),
      ORVA_CLEAR_AUDIO_MX_BROADCAST_SERVER_DELAY_LIVE_BUFFER(server, 0, 16, 1, &byte, 1, 0),
      ORVA_CLEAR_VIDEO_BROADCAST_SERVER_DELAY_LIVE_BUFFER(server, 0, 1, nullptr, 1, 1, 0),
      ORVA_SET_SESSION_BROADCAST_SERVER_PROPERTY(server, 0, std::string(2048, 'n').c_str(), 0, 0),
      ORVA_MOVE_OSD_BROADCAST_SERVER_OBJECT(server, 0, ORVA_OSD_OBJECTS, 0, 0, 0, 0)};
  for (size_t i = 0; i < std::size(results); ++i) EXPECT_EQ(results[i], Invalid) << "call " << i;
  EXPECT_EQ(none, nullptr);
  EXPECT_EQ(playUrl, nullptr);
  EXPECT_EQ(otherPlayUrl, nullptr);
  EXPECT_EQ(server.FeedFrame(0, 0), 0u) << "dropped while stopped";
}

TEST(BroadcastControl, PropertiesComeBackAsTheyWereKept) {
  Server server(Server::Rtsp, {.bFrames = 2, .tracks = 3});
  const auto setPlain = [&] {
    return ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(server, 0, 0, ORVA_VIDEO_H264, Yv12, 320, 240, 25, 1, 7000, 500000,
                                                    50, 4, 3, 0, 1, 2, Encoded);
  };
  ASSERT_EQ(setPlain(), 0u);
  std::array<uint32_t, 32> v;
  double rate;
  uintptr_t window;
  ASSERT_EQ(ORVA_GET_VIDEO_BROADCAST_SERVER_PROPERTY_EX(
                server, 0, &v[0], &v[1], &v[2], &v[3], &v[4], &v[5], &rate, &v[6], &v[7], &v[8], &v[9], &v[10], &v[11],
                &v[12], &v[13], &v[14], &v[15], &v[16], &v[17], &v[18], &v[19], &v[20], &v[21], &v[22], &v[23], &v[24],
                &v[25], &v[26], &v[27], &v[28], &window, &v[29], &v[30], &v[31]),
            0u);
  EXPECT_EQ(v, (std::array<uint32_t, 32>{0, 0, 0, Yv12, 320, 240, 0, 41, 0, 0, 1, 7000, 500000, 50, 0, 0,
                                         0, 0, 0, 1,    0,   0,   0, 0,  0, 0, 0, 4,    3,      1,  2, Encoded}));

  // The two setters exclude each other: the dynamic one fails while the server is stopped, the
  // plain one while it runs.
  EXPECT_EQ(ORVA_SET_VIDEO_BROADCAST_SERVER_DYNAMIC_PROPERTY_EX(server, 0, 1, 0, 1, 1), ORVA_STATUS_FAILED);
  EXPECT_FALSE(server.IsRunning());
  ASSERT_EQ(server.Start(), 0u);
  EXPECT_EQ(setPlain(), ORVA_STATUS_FAILED);
  // ORVA_KEEP leaves a value as it was, so the 1 and 7000 from setPlain come back beside the new
  // 250000 and 5.
  ASSERT_EQ(ORVA_SET_VIDEO_BROADCAST_SERVER_DYNAMIC_PROPERTY_EX(server, 0, ORVA_KEEP, ORVA_KEEP, 250000, 5), 0u);
  ASSERT_EQ(ORVA_GET_VIDEO_BROADCAST_SERVER_DYNAMIC_PROPERTY_EX(server, 0, &v[0], &v[1], &v[2], &v[3]), 0u);
  EXPECT_EQ(std::vector(v.begin(), v.begin() + 4), (std::vector<uint32_t>{1, 7000, 250000, 5}));

  const char* name;
  ASSERT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_PROPERTY(server, 1, "door", 1500, 1001), 0u);
  ASSERT_EQ(ORVA_GET_SESSION_BROADCAST_SERVER_PROPERTY(server, 1, &name, &v[0], &v[1]), 0u);
  EXPECT_EQ(std::tuple(std::string(name), v[0], v[1]), std::tuple("door", 1500u, 1001u));
  // Naming session 1 must leave session 0 without a name, which reads as null.
  ASSERT_EQ(ORVA_GET_SESSION_BROADCAST_SERVER_PROPERTY(server, 0, &name, &v[0], &v[1]), 0u);
  EXPECT_EQ(name, nullptr);
  // 150 is cut to 100, while -1 comes back unchanged.
  for (const auto& [set, kept] : {std::pair{150, 100}, {-1, -1}}) {
    int32_t volume;
    ASSERT_EQ(ORVA_SET_AUDIO_BROADCAST_SERVER_VOLUME(server, 0, set) |
                  ORVA_GET_AUDIO_BROADCAST_SERVER_VOLUME(server, 0, &volume),
              0u);
    EXPECT_EQ(volume, kept);
  }
}

TEST(BroadcastControl, EachProtocolGetsAnAudioFormatThatItCarries) {
  const Server::Create rtmp = [](Server& s) {
    return ORVA_CREATE_BROADCAST_RTMP_SERVER(0, 1, &s.handle, "", "", 1, 0, "", "");
  };
  const Server::Create service = [](Server& s) {
    return ORVA_CREATE_BROADCAST_KUAISHOU_RTMP_WEB_PORTAL_SERVER_EX(0, "rtmp://host/app", "key", &s.handle, 0);
  };
  const Server::Create mms = [](Server& s) {
    return ORVA_CREATE_BROADCAST_MMS_WEB_PORTAL_SERVER(0, "", &s.handle, "", "");
  };
  const Server::Create ts = [](Server& s) {
    return ORVA_CREATE_BROADCAST_RTSP_RAW_UDP_SERVER(0, 1, &s.handle, "", "", 1);
  };
  // A row holds the creating call, the format asked for and the one kept. Raw UDP, for instance,
  // keeps AC3 but turns PCM into AAC with ADTS headers, and the service turns AAC with ADTS into
  // plain AAC.
  const std::tuple<Server::Create, uint32_t, uint32_t> cases[] = {{Server::Rtsp, ORVA_AUDIO_G722, ORVA_AUDIO_G722},
                                                                  {Server::Hls, ORVA_AUDIO_MP3, ORVA_AUDIO_AAC_ADTS},
                                                                  {rtmp, ORVA_AUDIO_OPUS, ORVA_AUDIO_AAC_ADTS},
                                                                  {service, ORVA_AUDIO_AAC_ADTS, ORVA_AUDIO_AAC},
                                                                  {mms, ORVA_AUDIO_AAC, ORVA_AUDIO_MP3},
                                                                  {ts, ORVA_AUDIO_AC3, ORVA_AUDIO_AC3},
                                                                  {ts, ORVA_AUDIO_PCM, ORVA_AUDIO_AAC_ADTS}};
  for (const auto& [create, wanted, kept] : cases) {
    const Server server(create, {.audio = wanted});
    uint32_t format, other;
    ASSERT_EQ(ORVA_GET_AUDIO_BROADCAST_SERVER_PROPERTY(server, 0, &other, &format, &other, &other, &other), 0u);
    EXPECT_EQ(format, kept) << wanted;
  }
}

TEST(BroadcastControl, PacketsOfAnAudioCodecThatTheProtocolLacksAreRefusedAtTheStart) {
  const Server::Create rtmp = [](Server& s) {
    return ORVA_CREATE_BROADCAST_RTMP_SERVER(5, 1, &s.handle, "", "", s.port, 0, "", "");
  };
  // Over RTMP, MP3 is refused when the host feeds finished packets, accepted when an encoder
  // stands between, and of no concern when the session is video only.
  const std::tuple<Server::Create, uint32_t, uint32_t, uint32_t> cases[] = {
      {rtmp, ORVA_BROADCAST_FLAG_NETWORK, ORVA_AUDIO_MP3, ORVA_STATUS_REFUSED},
      {Server::Hls, ORVA_BROADCAST_FLAG_NETWORK, ORVA_AUDIO_OPUS, ORVA_STATUS_REFUSED},
      {rtmp, ORVA_BROADCAST_FLAG_NETWORK, ORVA_AUDIO_AAC, 0},
      {rtmp, Encoded, ORVA_AUDIO_MP3, 0}, // the encoder makes AAC
      {rtmp, ORVA_BROADCAST_FLAG_NETWORK | ORVA_BROADCAST_FLAG_VIDEO_ONLY, ORVA_AUDIO_MP3, 0}};
  for (const auto& [create, flags, audio, status] : cases) {
    Server server(create, {.flags = flags, .audio = audio});
    EXPECT_EQ(server.Start(), status) << flags << " " << audio;
    const uint8_t packet[100] = {};
    const auto feed = [&] {
      return ORVA_SET_VIDEO_BROADCAST_SERVER_COMPRESSION_BUFFER(server, 0, packet, sizeof packet, /*isKeyFrame=*/1, 1);
    };
    if (status) {
      // The result of this first feed is left open; the next must return the status of the failed
      // start.
      feed();
      EXPECT_EQ(feed(), status) << "a watchdog looks at this";
    }
  }
}

TEST(BroadcastControl, AStartThatFailsSaysWhy) {
  // The first would leave out both picture and sound, the second asks for sound with no tracks.
  // The last format is valid by itself: the loop adds a sample rate of 47000, which AAC does not
  // have.
  const std::pair<SessionFormat, uint32_t> faults[] = {
      {{.flags = Encoded | ORVA_BROADCAST_FLAG_VIDEO_ONLY | ORVA_BROADCAST_FLAG_AUDIO_ONLY}, Invalid},
      {{.flags = Encoded | ORVA_BROADCAST_FLAG_AUDIO_ONLY, .tracks = 0}, Invalid},
      {{.width = 0}, Invalid},
      {{}, ORVA_STATUS_NO_ENCODER}};
  Server server(Server::Rtsp);
  for (const auto& [format, status] : faults) {
    // Session 1 takes the faults while session 0 stays as it was made, so one bad session must
    // fail the whole start and leave the port closed.
    server.Configure(1, format);
    if (status == ORVA_STATUS_NO_ENCODER)
      ORVA_SET_AUDIO_BROADCAST_SERVER_PROPERTY(server, 1, 0, ORVA_AUDIO_AAC, 2, 16, 47000);
    EXPECT_EQ(server.Start(), status);
    EXPECT_FALSE(server.IsRunning() || IsPortOpen(server.port));
  }
  server.Configure(1, {});
  ASSERT_EQ(server.Start(), 0u);

  // rival asks for the port that server holds, so its start must fail until server stops. The
  // feeds in between must end in the same status and deliver nothing.
  Server rival(
      [&](Server& s) { return ORVA_CREATE_BROADCAST_RTMP_SERVER(5, 1, &s.handle, "", "", server.port, 0, "", ""); });
  const auto isDelivering = [&] {
    uint32_t value = 2, bitRate, dropped;
    ORVA_GET_VIDEO_BROADCAST_SERVER_NETWORK_QOS_STATUS(rival, 0, &value, &bitRate, &dropped);
    return value == 1;
  };
  EXPECT_EQ(rival.Start(), ORVA_STATUS_REFUSED);
  rival.FeedFrame(0, rival.TimeOf(0));
  EXPECT_EQ(rival.FeedFrame(1, rival.TimeOf(1)), ORVA_STATUS_REFUSED) << "a watchdog looks at this";
  EXPECT_FALSE(isDelivering());
  server.Stop();
  EXPECT_EQ(rival.Start(), 0u);
  rival.Feed(0, 2);
  EXPECT_TRUE(isDelivering());

  for (const char* url : {"ftp://127.0.0.1/app/stream", "rtmp"}) {
    Server publisher(
        [&](Server& s) { return ORVA_CREATE_BROADCAST_RTMP_WEB_PORTAL_SERVER(6, url, &s.handle, "", "", 0); });
    EXPECT_EQ(publisher.Start(), ORVA_STATUS_WRONG_STATE) << url;
  }
}

TEST(BroadcastControl, EveryStopAnnouncesTheEndOfTheStreamsInOrder) {
  Texts ends;
  Server server(Server::Rtsp);
  const auto note = [&](const char* name) {
    return [&ends, name](auto... arguments) {
      // An end of stream is a call whose arguments are all zero or null. The fold tests that for
      // whatever signature a callback has, so one lambda fits the six.
      if (!(... || arguments)) ends.push_back(name);
    };
  };
  // The callbacks are registered in the reverse of the expected order, so that order cannot stem
  // from the registration.
  server.On(ORVA_REGISTER_AUDIO_DECODER_MX_BROADCAST_SERVER_CALLBACK, note("decoded tracks"));
  server.On(ORVA_REGISTER_AUDIO_DECODER_BROADCAST_SERVER_CALLBACK, note("decoded audio"));
  server.On(ORVA_REGISTER_VIDEO_DECODER_BROADCAST_SERVER_CALLBACK, note("decoded video"));
  server.On(ORVA_REGISTER_AUDIO_MX_BROADCAST_SERVER_CALLBACK, note("tracks"));
  server.On(ORVA_REGISTER_AUDIO_BROADCAST_SERVER_CALLBACK, note("audio"));
  server.On(ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK, note("video"));
  const Texts once = {"video", "audio", "tracks", "decoded video", "decoded audio", "decoded tracks"};
  ASSERT_EQ(server.Start(), 0u);
  server.Feed(0, 3);
  EXPECT_EQ(ends, Texts());
  // Starting a running server ends its streams first, so this start brings the same six calls as a
  // stop.
  ASSERT_EQ(server.Start(), 0u);
  EXPECT_EQ(std::exchange(ends, {}), once) << "a restart";
  // The second stop finds the server stopped and must announce the ends again.
  for (int stops = 0; stops < 2; ++stops) {
    server.Stop();
    EXPECT_EQ(std::exchange(ends, {}), once);
  }
}

TEST(BroadcastControl, ACallbackMayStopOrDestroyItsServer) {
  for (const uint32_t flags : {Encoded, Lossless, Encoded | ORVA_BROADCAST_FLAG_VIDEO_TIMER})
    for (const bool destroys : {false, true}) {
      SCOPED_TRACE(testing::Message() << std::hex << flags << " " << destroys);
      std::atomic<int> packets = 0, ends = 0;
      Server server(Server::Rtsp, {.flags = flags});
      // The first packet tries a start, which is refused inside a callback, and then stops or
      // destroys the server. Later packets are ignored, whereas an end of the stream comes through
      // here and repeats the call.
      server.On(ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK, [&](double, uint8_t* data, uint32_t, uint32_t) {
        if (data && packets) return;
        if (data) {
          EXPECT_EQ(server.Start(), ORVA_STATUS_WRONG_STATE);
        }
        EXPECT_EQ((destroys ? ORVA_DESTROY_BROADCAST_SERVER : ORVA_STOP_BROADCAST_SERVER)(server), 0u);
        ++(data ? packets : ends);
      });
      ASSERT_EQ(server.Start(), 0u);
      server.FeedFrame(0, 0);
      // The stop may take full effect only after the callback returns, so the test waits for the
      // port to close.
      ASSERT_TRUE(WaitUntil([&] { return packets == 1 && !IsPortOpen(server.port); }));
      // After a destruction the handle is dead and no end was announced; after a stop the server
      // starts anew and has announced one.
      EXPECT_EQ(server.Start(), destroys ? Invalid : 0u);
      EXPECT_EQ(ends, destroys ? 0 : 1);
      // Without the callback, the teardown of a server that runs again does not call it once more.
      ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK(server, 0, nullptr, nullptr);
    }
}

TEST(BroadcastControl, TheEndOfOneMayStopAll) {
  std::array<std::optional<Server>, 3> servers;
  std::atomic<int> ends = 0;
  for (std::optional<Server>& server : servers) {
    server.emplace(Server::Rtsp);
    server->On(ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK, [&](double, uint8_t* data, uint32_t, uint32_t) {
      if (data) return;
      ++ends;
      // The loop includes the server whose end is being announced and those already ending. The
      // count of three below demands one announcement from each, however the stops nest.
      for (auto& other : servers) ORVA_STOP_BROADCAST_SERVER(*other);
    });
  }
  for (auto& server : servers) ASSERT_EQ(server->Start(), 0u);
  ORVA_STOP_BROADCAST_SERVER(*servers[0]);
  EXPECT_EQ(ends, 3);
  for (auto& server : servers) ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK(*server, 0, nullptr, nullptr);
}

// As when a recorder changes the frame rate over ONVIF.
TEST(BroadcastControl, ACallbackOfAnotherObjectMayPutANewServerInItsPlace) {
  Server first(Server::Rtsp, {.flags = Encoded}), other(Server::Rtsp);
  const auto create = [&](Server& s) {
    return ORVA_CREATE_BROADCAST_RTSP_SERVER(5, 1, &s.handle, "", "", first.port, 0, 0, "", "");
  };
  std::atomic<bool> isBusy = false;
  // The sleep keeps this callback running while the other server's callback destroys first.
  first.On(ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK, [&](double, uint8_t*, uint32_t, uint32_t) {
    isBusy = true;
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
  });
  std::optional<Server> next;
  other.On(ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK, [&](double, uint8_t* data, uint32_t, uint32_t) {
    if (!data) return;
    EXPECT_EQ(ORVA_DESTROY_BROADCAST_SERVER(first), 0u);
    // The new server wants the same port, so the destruction must have closed it before it
    // returned, although a callback of first was running.
    EXPECT_EQ(next.emplace(create).Start(), 0u);
  });
  ASSERT_EQ(first.Start() | other.Start(), 0u);
  first.FeedFrame(0, 0);
  ASSERT_TRUE(WaitUntil([&] { return isBusy.load(); }));
  other.FeedFrame(0, 0);
  // There is no wait here, so the callback of other has to run within its FeedFrame.
  EXPECT_TRUE(next);
}

TEST(BroadcastControl, AStopGivesUpOnACallbackThatNeedsTheCallersLock) {
  // The property callback is a plain function pointer and can capture nothing, so what it uses is
  // static.
  static std::mutex hostLock;
  static std::atomic<int> entered;
  static constexpr auto needLock = [] {
    ++entered;
    const std::lock_guard guard(hostLock);
  };
  for (const bool isViewersRequest : {false, true}) {
    SCOPED_TRACE(isViewersRequest);
    std::atomic<int> ends = entered = 0;
    Server server(Server::Rtsp, {.flags = Encoded});
    ORVA_REGISTER_BROADCAST_SERVER_GET_CUSTOM_PROPERTY_CALLBACK(
        server, [](void*, uint32_t, const char*, char*, void*) { needLock(); }, nullptr);
    server.On(ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK, [&](double, uint8_t* data, uint32_t, uint32_t) {
      if (!isViewersRequest) needLock();
      ends += !data;
    });
    ASSERT_EQ(server.Start(), 0u);
    TcpPeer viewer(server.port);
    {
      // The callback waits for this lock while the caller of Stop holds it, so a stop that waited
      // for the callback without limit would deadlock.
      const std::lock_guard guard(hostLock);
      // The one-byte body names the property x, which makes the server ask the host through the
      // callback.
      if (isViewersRequest)
        viewer.Send("GET_PARAMETER rtsp://127.0.0.1/0 RTSP/1.0\r\nContent-Length: 1\r\n\r\nx");
      else
        server.Feed(0, 1);
      ASSERT_TRUE(WaitUntil([&] { return entered > 0; }));
      server.Stop();
      // The stop has returned with the callback still inside, so a new start is refused. Once the
      // block releases the lock, the callback finishes, the end is announced once, and a start
      // succeeds.
      EXPECT_EQ(server.Start(), ORVA_STATUS_WRONG_STATE);
    }
    EXPECT_TRUE(WaitUntil([&] { return ends == 1; }));
    EXPECT_EQ(server.Start(), 0u);
  }
}

TEST(BroadcastControl, StartsAndStopsAmidFeedingThreads) {
  Server server(Server::Rtsp, {.flags = Encoded | ORVA_BROADCAST_FLAG_DISPLAY});
  {
    const std::jthread feeder([&](std::stop_token stop) {
      for (int number = 0; !stop.stop_requested(); ++number) {
        const uint32_t result = server.FeedFrame(number, 0) | server.FeedAudio(number, 0);
        EXPECT_TRUE(!result || result == ORVA_STATUS_REFUSED) << result; // after a start that has lost
        std::this_thread::sleep_for(std::chrono::microseconds(300));
      }
    });
    const auto control = [&] {
      for (int round = 0; round < 25; ++round) {
        server.Start(); // it may lose against the other thread
        ORVA_SET_SESSION_BROADCAST_SERVER_PROPERTY(server, 0, nullptr, round % 2 * 5, round % 3 * 5);
        std::this_thread::sleep_for(std::chrono::milliseconds(round % 5 * 3));
        // Rounds divisible by three skip the stop, so a later start may meet a running server.
        if (round % 3) server.Stop();
      }
    };
    // Both are joined before feeder, which was declared earlier, so frames keep coming until the
    // last start or stop.
    const std::jthread first(control), second(control);
  }
  EXPECT_EQ(server.Start(), 0u);
}

TEST(BroadcastControl, RestartsLeaveMemoryThreadsAndDescriptorsFlat) {
  mallopt(M_ARENA_MAX, 1); // an arena that a new thread opens would count as memory in use
  Server server(Server::Rtsp);
  const auto cycle = [&](int rounds) {
    for (const Server::Create& create : {Server::Create(Server::Rtsp), Server::Create(Server::Hls)}) {
      ASSERT_EQ(create(server), 0u);
      server.Configure(0, {.flags = Encoded | ORVA_BROADCAST_FLAG_DISPLAY});
      ORVA_SET_SESSION_BROADCAST_SERVER_PROPERTY(server, 0, "door", 50, 50);
      for (int round = 0; round < rounds; ++round) {
        ASSERT_EQ(server.Start(), 0u);
        const TcpPeer viewer(server.port);
        server.Feed(0, 4);
        if (round % 2) server.Stop();
      }
      ASSERT_EQ(ORVA_DESTROY_BROADCAST_SERVER(server), 0u);
    }
  };
  // The holder was made with a server, which goes first so that the baseline has none. cycle then
  // puts its own servers into the same object.
  ASSERT_EQ(ORVA_DESTROY_BROADCAST_SERVER(server), 0u);
  const size_t threads = ThreadCount();
  std::thread(cycle, 10).join(); // the blocks that a thread keeps for reuse go back when it ends
  ASSERT_TRUE(WaitUntil([&] { return ThreadCount() <= threads + 1; })); // a sanitizer starts one of its own
  const size_t settledThreads = ThreadCount(), files = OpenFileCount(), bytes = HeapBytes();
  std::thread(cycle, 100).join();
  EXPECT_TRUE(WaitUntil([&] { return ThreadCount() <= settledThreads && OpenFileCount() <= files; }));
  // 100 rounds for two protocols make 200 runs, so a leak of 500 bytes a run would reach the
  // limit.
  EXPECT_LT(HeapBytes(), bytes + 100'000);
}

TEST(BroadcastControlDeathTest, TheHostMayExitWhileItServes) {
  // The threadsafe style executes the binary anew for the child, which is thus no mere fork of a
  // process that has threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto serveAndExit = [] {
    static Server* server;
    // The server is not deleted, so its destructor does not run and exit meets it while it serves.
    server = new Server(
        [](Server& s) {
          // For the same reason the directory is removed at creation; nothing here would do so
          // later.
          std::filesystem::remove(s.directory.Path());
          return Server::Rtsp(s);
        },
        {.flags = Encoded | ORVA_BROADCAST_FLAG_VIDEO_TIMER});
    server->On(ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK, [](double, uint8_t* data, uint32_t, uint32_t) {
      // An end announced during exit would abort the child, and the test would then see a signal
      // instead of exit code 0.
      if (!data) std::abort(); // the host's objects may be gone
    });
    const uint32_t result = server->Start();
    server->Feed(0, 5);
    // The status of the start is the exit code, so a failed start fails the test as well.
    std::exit(int(result));
  };
  EXPECT_EXIT(serveAndExit(), testing::ExitedWithCode(0), "");
}

} // namespace
} // namespace orva::test

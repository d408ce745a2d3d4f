// This tests failures, restarts, stops, and what a remote peer must not be able to do.
#include "tests/broadcast/client/host.h"
#include "tests/broadcast/client/peers.h"
#include "tests/support/library_log.h"
#include "tests/support/no_threads.h"
#include "tests/support/paths.h"
#include "tests/support/private_network.h"
#include "tests/support/process.h"
#include "tests/support/pseudo_terminal.h"

#include <atomic>
#include <climits>
#include <csignal>
#include <filesystem>
#include <future>
#include <stdexcept>

namespace orva::test::client {
namespace {

using namespace std::chrono_literals;

const Failure Unauthorized = {ORVA_CLIENT_FAIL_UNAUTHORIZED, 401}, NotFound = {ORVA_CLIENT_FAIL_NOT_FOUND, 404};
const Failure Generic = {ORVA_CLIENT_FAIL_OTHER, 0}, Disconnected = {ORVA_CLIENT_FAIL_DISCONNECTED, -10057};

std::string VideoClip(const Peers& peers, const char* name, int frames = 500, int firstNumber = 0) {
  return NumberedClip{.options = H264 + "-an", .frames = frames, .firstNumber = firstNumber}.Write(peers.File(name));
}

std::string ServeVideo(Peers& peers, const std::string& login = "") {
  return peers.ServeRtsp(VideoClip(peers, "clip.mkv"), "h264parse ! rtph264pay", "", login);
}

Failure FirstFailureOf(const std::string& url, uint32_t transport = ORVA_RTSP_TCP) {
  Client client(url);
  client.Start(transport);
  return client.WaitForFailure() ? client.Failures()[0] : Failure{};
}

// Succeeds when the log shows a failed attempt before any frame has come.
testing::AssertionResult IsNotPlayed(const std::string& url) {
  const LibraryLog log;
  Client client(url);
  client.Start();
  if (!WaitUntil(
          [&] { return log.Text().find("NetworkSource") != std::string::npos || !client.Seen().formats.empty(); }))
    return testing::AssertionFailure() << "no attempt ended";
  return client.Seen().formats.empty() ? testing::AssertionSuccess() : testing::AssertionFailure() << url << " plays";
}

TEST(ClientConnection, ChecksItsArguments) {
  void* handle = nullptr;
  EXPECT_EQ(ORVA_CREATE_BROADCAST_CLIENT(512, "rtsp://x", &handle, 0, 0, 0, 0), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_CREATE_BROADCAST_CLIENT(0, nullptr, &handle, 0, 0, 0, 0), ORVA_STATUS_INVALID_ARGUMENT);
  ASSERT_EQ(ORVA_CREATE_BROADCAST_SRT_CLIENT(511, "srt://127.0.0.1:1", &handle, 50, 25, 0, 0, 0, 0), 0u);
  EXPECT_EQ(ORVA_START_BROADCAST_CLIENT_EX(handle, 0, 0, 0, 0, 0, 0, 0, "too short"), ORVA_STATUS_REFUSED);
  EXPECT_EQ(ORVA_STOP_BROADCAST_CLIENT(handle), 0u);
  EXPECT_EQ(ORVA_DESTROY_BROADCAST_CLIENT(handle), 0u);
  EXPECT_EQ(ORVA_DESTROY_BROADCAST_CLIENT(handle), ORVA_STATUS_INVALID_ARGUMENT);

  Client client("rtsp://127.0.0.1:1/x");
  EXPECT_EQ(ORVA_START_BROADCAST_CLIENT_EX(client, 0, 0, 0, 0, 0, 0, 0, "not for this protocol"), ORVA_STATUS_REFUSED);
  EXPECT_EQ(ORVA_SET_BROADCAST_CLIENT_CUSTOM_PROPERTY(client, "a", "b"), ORVA_STATUS_NOT_USABLE);
  EXPECT_EQ(ORVA_SNAPSHOT_BROADCAST_CLIENT_BMP(client, 0, "a.bmp", 0, 0), ORVA_STATUS_NOT_USABLE);
  client.Start();
  EXPECT_EQ(ORVA_SET_BROADCAST_CLIENT_PTZ_COMMAND(client, 0, 3, 0.5, -0.5, 1), ORVA_STATUS_WRONG_STATE);
  EXPECT_EQ(client.Record("never.mp4"), ORVA_STATUS_WRONG_STATE);
  EXPECT_EQ(client.Record("never.mp4", 16), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_SET_AUDIO_BROADCAST_CLIENT_VOLUME(client, 16, 50), ORVA_STATUS_NOT_USABLE);
}

TEST(ClientConnection, RefusalsReachTheHostAndSecretsStayOutOfTheLog) {
  const LibraryLog log;
  Peers rtsp, rtmp, web, broken;
  ServeVideo(rtsp, "admin s3cret");
  const std::string missingClip = broken.ServeRtsp(broken.File("missing.mkv"), "h264parse ! rtph264pay", "");
  EXPECT_EQ(FirstFailureOf(missingClip), (Failure{ORVA_CLIENT_FAIL_OTHER, 503}));
  EXPECT_EQ(FirstFailureOf("rtsp://admin:wr0ng@" + rtsp.Address() + "/clip"), Unauthorized);
  EXPECT_EQ(FirstFailureOf("rtsp://admin:s3cret@" + rtsp.Address() + "/other clip"), NotFound);
  EXPECT_EQ(FirstFailureOf("rtsp://admin:s3cret@" + rtsp.Address() + "/clip", ORVA_RTSP_MULTICAST),
            (Failure{ORVA_CLIENT_FAIL_OTHER, 461}));                                  // the server has none
  EXPECT_EQ(FirstFailureOf(rtmp.ServeRtmp("idle_streams off;") + "s3cret"), Generic); // it might begin soon
  // A login or a query may look like another kind of URL.
  EXPECT_EQ(FirstFailureOf("rtsp://sip:wr0ng@" + rtsp.Address() + "/clip"), Unauthorized);
  EXPECT_EQ(FirstFailureOf("rtsp://admin:s3cret@" + rtsp.Address() + "/other?source=rtmp://127.0.0.1:1/a"), NotFound);
  const std::string site = web.ServeWeb();
  EXPECT_EQ(FirstFailureOf(site + "/private.ts?token=s3cret"), Unauthorized);
  EXPECT_EQ(FirstFailureOf(site + "/missing.ts?url=s3cret"), NotFound); // a query is no "url=" prefix
  for (const std::string& url :
       {web.File("clip.ts"), "ftp://" + web.Address() + "/clip.ts", "mmst://" + web.Address() + "/clip.ts",
        "tls://" + web.Address(), "url=udp:" + web.Address()})
    EXPECT_EQ(FirstFailureOf(url), (Failure{ORVA_CLIENT_FAIL_OTHER, 501})) << url;

  Client client("rtsp://admin:s3cret@" + rtsp.Address() + "/clip");
  client.Start();
  EXPECT_TRUE(client.WaitForFrame(0));
  EXPECT_EQ(log.Text().find("s3cret"), std::string::npos) << log.Text();
  EXPECT_EQ(log.Text().find("wr0ng"), std::string::npos) << log.Text();
}

TEST(ClientConnection, AUrlIsTakenAsPeoplePasteIt) {
  Peers web;
  VideoClip(web, "locked clip.ts", 50);
  web.directory.Write("passwords", "ann:{PLAIN}s3c@r#e%t\nbob:{PLAIN}s3c/r?et\n");
  web.ServeWeb();
  const LibraryLog log;
  for (const std::string& url : {"HTTP://ann:s3c@r#e%t@" + web.Address() + "/locked clip.ts \n",
                                 "url= Http://bob:s3c/r?et@" + web.Address() + "/locked%20clip.ts"}) {
    Client client(url);
    client.Start();
    EXPECT_TRUE(client.WaitForFrame(0)) << url;
  }
  EXPECT_EQ(FirstFailureOf("http://ann:s3c/r?et@" + web.Address() + "/locked clip.ts"), Unauthorized);
  EXPECT_EQ(log.Text().find("s3c"), std::string::npos) << log.Text();
}

TEST(ClientConnection, GivesUpAfterTenAttemptsAndTheWatchdogGoesOn) {
  Peers peers;
  Client client("rtsp://" + peers.Address() + "/clip");
  client.Start(ORVA_RTSP_TCP, 1);
  ASSERT_TRUE(client.WaitForFailure());
  EXPECT_EQ(client.Failures()[0], Generic);
  ServeVideo(peers);
  EXPECT_TRUE(client.WaitForFrame(0));
}

// A camera's web server is there long before its stream.
TEST(ClientConnection, AnAnswerWithoutAStreamIsReportedAndTheAttemptsGoOn) {
  Peers web;
  web.directory.Write("live", "<html>Please log in, or wait until the camera has started.</html>");
  Client client(web.ServeWeb() + "/live");
  client.Start();
  ASSERT_TRUE(client.WaitForFailure());
  EXPECT_EQ(client.Failures(), std::vector{Generic});
  std::filesystem::copy(VideoClip(web, "clip.ts"), web.File("live"), std::filesystem::copy_options::overwrite_existing);
  EXPECT_TRUE(client.WaitForFrame(0));
}

TEST(ClientConnection, TheListOfARadioStationLeadsToItsStream) {
  Peers web;
  VideoClip(web, "clip.ts", 50);
  const std::string site = web.ServeWeb(), address = site + "/clip.ts\r\n";
  web.directory.Write("plain", address);
  web.directory.Write("m3u", "#EXTM3U\r\n#EXTINF:-1,Radio\r\n" + address);
  web.directory.Write("comment", "\xEF\xBB\xBF# Our radio\r\nHTTP" + address.substr(4));
  web.directory.Write("pls", "[playlist]\r\nNumberOfEntries=2\r\nFile1= " + address + "File2=http://127.0.0.1:1/\r\n");
  web.directory.Write("list of lists", site + "/pls\n");
  web.directory.Write("itself", site + "/itself\n");
  for (const char* list : {"plain", "m3u", "comment", "pls", "list of lists"}) {
    Client client(site + "/" + list);
    client.Start();
    EXPECT_TRUE(client.WaitForFrame(0)) << list;
  }
  EXPECT_TRUE(IsNotPlayed(site + "/itself"));
}

TEST(ClientConnection, AKilledServerIsPickedUpAgainAndTheRecordingIsFinished) {
  Peers peers;
  Client client(ServeVideo(peers));
  client.RecordOnceConnected(peers.File("record.mp4"));
  client.onFailure = [&] { EXPECT_EQ(client.Record(peers.File("empty.mp4")), ORVA_STATUS_WRONG_STATE); };
  client.Start(ORVA_RTSP_TCP, 3000);
  ASSERT_TRUE(client.WaitForFrame(10));
  peers.KillAll();
  ASSERT_TRUE(client.WaitForFailure());
  EXPECT_EQ(client.Failures()[0], Disconnected);
  peers.ServeRtsp(VideoClip(peers, "next.mkv", 250, 1000), "h264parse ! rtph264pay", "");
  ASSERT_TRUE(client.WaitForFrame(1000));
  EXPECT_GE(client.EndsOfStream(), 4);
  ASSERT_TRUE(WaitUntil([&] { return client.Seen().finishedFiles.size() == 1; }));
  EXPECT_TRUE(Plays(ReadMediaFile(peers.File("record.mp4")), 1, 0));
}

TEST(ClientConnection, AStartForWhichThereIsNoThreadFailsAndTheNextOnePlays) {
  Peers peers;
  Client client(ServeVideo(peers));
  {
    const NoThreads limit;
    EXPECT_EQ(ORVA_START_BROADCAST_CLIENT(client, ORVA_RTSP_TCP, 0, 0), ORVA_STATUS_NO_MEMORY);
  }
  client.Start();
  EXPECT_TRUE(client.WaitForFrame(0));
}

TEST(ClientConnection, ALimitOfThreadsIsAFailureLikeOthersAndTheWatchdogGoesOn) {
  Peers peers;
  const LibraryLog log;
  Client client(ServeVideo(peers));
  client.Start(ORVA_RTSP_TCP, 1000);
  ASSERT_TRUE(client.WaitForFrame(10));
  peers.KillAll();
  {
    const NoThreads limit;
    peers.ServeRtsp(VideoClip(peers, "next.mkv", 250, 1000), "h264parse ! rtph264pay", "");
    ASSERT_TRUE(WaitUntil([&] { return log.Has("NetworkConnectThread( "); }));
  }
  EXPECT_TRUE(client.WaitForFrame(1000));
}

TEST(ClientConnection, CallbacksThatThrowEndNeitherTheHostNorTheWatchdog) {
  Peers peers;
  const auto fail = [] { throw std::runtime_error("no memory"); };
  std::atomic<int> ends = 0;
  Client client(ServeVideo(peers)), lost("rtsp://" + peers.Address() + "/nothing");
  const auto callback = [](void*, uint32_t stream, double, uint8_t*, uint32_t, void* count) {
    if (stream != ORVA_CLIENT_END_OF_STREAM) return 0u;
    ++*static_cast<std::atomic<int>*>(count);
    throw std::runtime_error("no memory");
  };
  ORVA_REGISTER_AUDIO_BROADCAST_CLIENT_CALLBACK(client, callback, &ends);
  client.onFailure = lost.onFailure = fail;
  lost.Start();
  client.Start(ORVA_RTSP_TCP, 1000);
  EXPECT_TRUE(lost.WaitForFailure());
  ASSERT_TRUE(client.WaitForFrame(10));
  peers.KillAll();
  peers.ServeRtsp(VideoClip(peers, "next.mkv", 250, 1000), "h264parse ! rtph264pay", "");
  EXPECT_TRUE(client.WaitForFrame(1000));
  EXPECT_GE(ends, 1);
  EXPECT_EQ(lost.Failures(), std::vector{NotFound});
}

// Cameras lock the account after a few wrong passwords.
TEST(ClientConnection, ARefusedLoginIsNotTriedAgainSoon) {
  Peers peers;
  ServeVideo(peers, "admin s3cret");
  Client client("rtsp://admin:wr0ng@" + peers.Address() + "/clip");
  client.Start(ORVA_RTSP_TCP, 1);
  ASSERT_TRUE(client.WaitForFailure());
  std::this_thread::sleep_for(5s);
  EXPECT_EQ(client.Failures(), std::vector{Unauthorized});
}

// They never close their connections, as if somebody had pulled the cable.
TEST(ClientConnection, ASenderThatVanishesIsReportedWithAndWithoutTheWatchdog) {
  Peers rtsp, rtmp;
  const std::string address = rtmp.ServeRtmp() + "0";
  const std::string clip = VideoClip(rtmp, "clip.flv");
  rtmp.Run("ffmpeg -v error -re -stream_loop -1 -i " + clip + " -c copy -f flv " + address); // it never ends
  const std::string cameraAddress = ServeVideo(rtsp);
  std::atomic<int> reports = 0, reportsBeforeFailure = INT_MAX;
  Client camera(cameraAddress), watched(cameraAddress), stream(address);
  stream.onConnected = [&](uint32_t) {
    EXPECT_EQ(stream.Record(rtmp.File("record.mp4")), 0u);
    ++reports;
  };
  stream.onFailure = [&] {
    EXPECT_EQ(stream.Record(rtmp.File("empty.mp4")), ORVA_STATUS_WRONG_STATE);
    rtmp.SignalAll(SIGCONT);
    EXPECT_TRUE(WaitUntil([&] { return reports > 1; })); // it is back
    reportsBeforeFailure = reports.load();
  };
  camera.Start();
  watched.Start(ORVA_RTSP_TCP, 1000);
  stream.Start();
  for (const Client* client : {&camera, &watched, &stream}) ASSERT_TRUE(client->WaitForFrame(5));
  rtsp.SignalAll(SIGSTOP);
  rtmp.SignalAll(SIGSTOP);
  for (const Client* client : {&camera, &watched, &stream}) ASSERT_TRUE(client->WaitForFailure());
  EXPECT_EQ(watched.Failures()[0], Disconnected);
  EXPECT_TRUE(WaitUntil([&] { return reports > reportsBeforeFailure; })); // the failure is not the last word
  EXPECT_EQ(camera.Failures(), std::vector{Disconnected});
  EXPECT_EQ(stream.Failures(), std::vector{Disconnected});
}

TEST(ClientConnection, ARestartedSenderOfDatagramsIsPickedUpWithoutTheWatchdog) {
  const std::string inH265 = "-c:v libx265 -preset ultrafast -x265-params log-level=none:keyint=10 -f mpegts";
  const struct {
    std::string scheme, first, second; // `first` and `second` are the senders' options
  } cases[] = {{"udp", "-f mpegts", "-f mpegts -mpegts_start_pid 500 -mpegts_pmt_start_pid 100"},
               {"udp", "-f mpegts", "-c:v mpeg2video -q:v 2 -c:a mp2 -f mpegts"},
               {"udp", "-f mpegts", inH265},
               {"udp", inH265, "-f mpegts"}, // B-frames of H.264 look like slices of H.265
               {"rtp", "-f rtp_mpegts -rtp_muxer_options seq=30000", "-f rtp_mpegts -rtp_muxer_options seq=1"}};
  const TemporaryDirectory clips;
  const auto clipFrom = [&](int number) {
    return NumberedClip{.options = H264 + "-c:a aac", .frames = 750, .firstNumber = number}.Write(
        clips.File(std::to_string(number) + ".ts"));
  };
  const std::string firstClip = clipFrom(0), secondClip = clipFrom(1000);
  for (const auto& [scheme, first, second] : cases) {
    SCOPED_TRACE(second);
    Peers peers;
    const std::string url = scheme + "://" + peers.Address();
    Client client(url);
    client.RecordOnceConnected(peers.File("record.mp4"));
    client.Start();
    peers.Run(Peers::FfmpegSends(firstClip, first + " " + url + "?pkt_size=1316"));
    ASSERT_TRUE(client.WaitForFrame(20));
    peers.KillAll();
    peers.Run(Peers::FfmpegSends(secondClip, second + " " + url + "?pkt_size=1316"));
    ASSERT_TRUE(client.WaitForFrame(1000));
    const Received before = client.Seen();
    ASSERT_TRUE(client.WaitForFrame(before.numbers.back() + 10));
    EXPECT_TRUE(WaitUntil([&] { return client.Seen().samples.size() > before.samples.size(); }));
    EXPECT_TRUE(std::ranges::is_sorted(client.Seen().times));
    EXPECT_EQ(client.Failures(), std::vector<Failure>());
    client.FinishRecording(peers.File("record.mp4"));
    EXPECT_TRUE(WaitUntil([&] { // other codecs begin another file
      return std::ranges::any_of(client.Seen().finishedFiles, [](const std::string& name) {
        const MediaFile file = ReadMediaFile(name);
        return !file.video.empty() && file.video[0].Numbers().back() > 1000;
      });
    }));
  }
}

TEST(ClientConnection, AWrongSrtPassphraseIsARefusedLogin) {
  const LibraryLog log;
  Peers peers;
  const std::string url = "srt://" + peers.Address();
  peers.Listen("srt-live-transmit -q udp://127.0.0.1:" + std::to_string(peers.port + 1) + " '" + url +
               "?mode=listener&passphrase=right-s3cret'");
  for (const auto& [query, passphrase] :
       {std::pair{"", "wrong-s3cret"}, {"", ""}, {"?passphrase=wrong-s3cret", "right-s3cret"}}) {
    Client client(url + query);
    ASSERT_EQ(ORVA_START_BROADCAST_CLIENT_EX(client, 0, 0, 0, 0, 0, 0, 0, passphrase), 0u);
    ASSERT_TRUE(client.WaitForFailure()) << query << passphrase;
    EXPECT_EQ(client.Failures()[0], Unauthorized);
  }
  EXPECT_EQ(log.Text().find("s3cret"), std::string::npos) << log.Text();
}

TEST(ClientConnection, AListenerTakesOneSenderAfterTheOtherIntoOneRecording) {
  Peers peers;
  Client client("tcpps://" + peers.Address());
  client.RecordOnceConnected(peers.File("record.mp4"));
  client.Start();
  for (const size_t sender : {0, 1}) {
    const std::string clip = VideoClip(peers, "clip.ts", 20, int(sender) * 20);
    ASSERT_TRUE(WaitUntil([&] { return IsPortOpen(peers.port); }));
    peers.Run(Peers::FfmpegSends(clip, "-f mpegts tcp://" + peers.Address()));
    ASSERT_TRUE(client.WaitForFailure(sender + 1));
  }
  EXPECT_EQ(client.Seen().numbers, Counting(0, 40));
  const MediaFile file = client.FinishRecording(peers.File("record.mp4"));
  ASSERT_TRUE(Plays(file, 1, 0));
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, 40));
  EXPECT_NEAR(file.seconds, 1.6, 0.2);
}

TEST(ClientConnection, ASnapshotIsNotTakenOfTheNextSender) {
  constexpr int Orders = 10; // more than the frames that may still be on their way
  Peers peers;
  Client client("tcpps://" + peers.Address());
  std::vector<std::pair<std::string, int>> ordered; // with the sender
  const auto order = [&](int sender) {
    ordered.emplace_back(peers.File(std::to_string(ordered.size()) + ".bmp"), sender);
    EXPECT_EQ(ORVA_SNAPSHOT_BROADCAST_CLIENT_BMP(client, 0, ordered.back().first.c_str(), 1, 0), 0u);
  };
  client.Start();
  order(0); // waits for the first picture
  for (const int sender : {0, 1, 2}) {
    const std::vector<uint8_t> clip = ReadFile(VideoClip(peers, "clip.ts", 25, sender * 1000));
    ASSERT_TRUE(WaitUntil([&] { return IsPortOpen(peers.port); }));
    TcpPeer peer(peers.port);
    ASSERT_TRUE(peer.Send({reinterpret_cast<const char*>(clip.data()), clip.size()}));
    ASSERT_TRUE(client.WaitForFrame(sender * 1000 + 20));
    for (int count = 0; count < Orders; ++count) order(sender);
    if (sender == 0) continue; // its connection ends
    ORVA_STOP_BROADCAST_CLIENT(client);
    client.Start();
  }
  EXPECT_TRUE(WaitUntil([&] { return std::filesystem::exists(ordered[0].first); }));
  for (const auto& [path, sender] : ordered) {
    if (!std::filesystem::exists(path)) continue;
    EXPECT_EQ(ReadNumber(ReadMediaFile(path).video.at(0).first) / 1000, sender) << path;
  }
}

TEST(ClientConnection, AListenerGivesUpOnASenderThatIsSilent) {
  Peers peers;
  Client client("tcpps://" + peers.Address());
  client.Start();
  ASSERT_TRUE(WaitUntil([&] { return IsPortOpen(peers.port); }));
  const TcpPeer scanner(peers.port);
  ASSERT_TRUE(WaitUntil([&] { return !IsPortOpen(peers.port); }));
  for (const int firstNumber : {0, 1000}) {
    const std::string clip = VideoClip(peers, firstNumber ? "second.ts" : "first.ts", 500, firstNumber);
    ASSERT_TRUE(WaitUntil([&] { return IsPortOpen(peers.port); }));
    ChildProcess& sender = peers.Run(Peers::FfmpegSends(clip, "-f mpegts tcp://" + peers.Address()));
    ASSERT_TRUE(client.WaitForFrame(firstNumber));
    sender.Signal(SIGSTOP);
  }
}

// No time-out of the client's is shorter than ten seconds, and these peers never end a wait themselves.
TEST(ClientConnection, StopEndsEveryWait) {
  Peers frozen, stalled;
  frozen.Listen(BuildPath("tests/broadcast/client/gst_rtsp_peer 127.0.0.1 ") + std::to_string(frozen.port) + " none")
      .Signal(SIGSTOP);
  ChildProcess& sender = stalled.Listen(
      Peers::FfmpegSends(VideoClip(stalled, "clip.ts"), "-f mpegts 'tcp://" + stalled.Address() + "?listen'"));
  const auto nobody = [] { return "://127.0.0.1:" + std::to_string(FreePort()); };
  std::list<Client> clients;
  for (const std::string& url :
       {"rtsp://" + frozen.Address(), "rtmp://" + frozen.Address() + "/a/b", "http://" + frozen.Address(),
        "udp" + nobody(), "rtp" + nobody(), "srt" + nobody(), "tcpps" + nobody(), "tcp://" + stalled.Address()})
    clients.emplace_back(url).Start();
  ASSERT_TRUE(clients.back().WaitForFrame(5));
  sender.Signal(SIGSTOP);
  for (Client& client : clients) {
    EXPECT_EQ(ORVA_STOP_BROADCAST_CLIENT(client), 0u);
    EXPECT_EQ(client.EndsOfStream(), 4);
    EXPECT_EQ(client.Failures(), &client == &clients.back() ? std::vector<Failure>() : std::vector{Generic});
  }
  EXPECT_TRUE(WaitUntil([] { return NamedThreadCount("orva-net-read") == 0; }, 8s));
}

TEST(ClientConnection, CallbacksMayStopStartAndDestroyTheirClient) {
  Peers peers;
  Client client(ServeVideo(peers));
  std::atomic<int> step = 0;
  client.onConnected = [&](uint32_t) {
    if (step != 0) return;
    step = 1;
    EXPECT_EQ(ORVA_STOP_BROADCAST_CLIENT(client), 0u);
    client.Start();
  };
  client.onFrame = [&](int number, const RgbFrame&) {
    EXPECT_EQ(step, 1);
    if (number < 3) return 0;
    EXPECT_EQ(ORVA_DESTROY_BROADCAST_CLIENT(client), 0u);
    step = 2;
    return 0;
  };
  client.Start();
  ASSERT_TRUE(WaitUntil([&] { return step == 2 && NamedThreadCount("orva-net-read") == 0; }));
  EXPECT_EQ(client.Seen().formats.size(), 2u);
  EXPECT_EQ(client.EndsOfStream(), 4); // the stop has caused them; nothing is called after a destroy
}

TEST(ClientConnection, StopDoesNotWaitForeverForACallbackThatWaitsForTheHost) {
  Peers peers;
  Client client(ServeVideo(peers));
  std::promise<void> stopped;
  client.onFrame = [future = stopped.get_future().share()](int, const RgbFrame&) {
    future.wait();
    return 0;
  };
  client.Start();
  ASSERT_TRUE(client.WaitForFrame(0));
  EXPECT_EQ(ORVA_STOP_BROADCAST_CLIENT(client), 0u);
  stopped.set_value();
  ASSERT_TRUE(WaitUntil([] { return NamedThreadCount("orva-net-read") == 0; }));
  EXPECT_EQ(client.Seen().numbers.size(), 1u);
}

TEST(ClientConnection, RemoteContentCannotOpenLocalFiles) {
  Peers peers;
  const std::string secret = VideoClip(peers, "secret.ts", 25), site = peers.ServeWeb();
  const auto playlist = [&](const char* name, const std::string& segment) {
    return peers.directory.Write(name,
                                 "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n" + segment + "\n#EXT-X-ENDLIST\n");
  };
  Client local("url=" + playlist("file.m3u8", "file:" + secret));
  local.Start();
  ASSERT_TRUE(local.WaitForFrame(0));

  playlist("crypto.m3u8", "crypto+file:" + secret);
  peers.directory.Write("list.ts", "ffconcat version 1.0\nfile 'file:" + secret + "'\n");
  const std::string master =
      peers.directory.Write("master.m3u8", "#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\n" + site + "/file.m3u8\n");
  for (const std::string& url : {site + "/file.m3u8", "url=" + site + "/file.m3u8", site + "/crypto.m3u8",
                                 site + "/list.ts", "url=" + master, secret, "file:" + secret})
    EXPECT_TRUE(IsNotPlayed(url));
}

TEST(ClientConnection, AStopOpensNoNewConnectionWhereTheServerEndsTheOldOne) {
  Peers peers;
  const ChildProcess& server =
      peers.Listen("python3 -B " + SourcePath("tests/broadcast/client/parting_peer.py ") + std::to_string(peers.port));
  {
    Client client("rtsp://" + peers.Address() + "/");
    client.Start();
    ASSERT_TRUE(WaitUntil([&] { return server.Output().find("PLAY\nOPTIONS") != std::string::npos; }));
  }
  TcpPeer last(peers.port);
  last.Send("LAST * RTSP/1.0\r\n\r\n");
  EXPECT_TRUE(WaitUntil([&] { return server.Output().ends_with("LAST\n"); }));
  EXPECT_TRUE(server.Output().ends_with("OPTIONS\nTEARDOWN\nconnection\nLAST\n")) << server.Output();
}

TEST(ClientConnection, ARedirectionShowsNobodyElseThePasswordAndLeadsFromAPublicServerToNoInternalOne) {
  PrivateNetwork network;
  if (!network.Enter()) GTEST_SKIP() << "no right to make a network namespace";
  for (const std::string address : {"203.0.113.1", "203.0.113.2"})
    ASSERT_EQ(ChildProcess("ip address add " + address + "/32 dev lo").Wait(), 0);
  const struct {
    const char* target;
    bool isAsked, seesPassword;
  } cases[] = {{"203.0.113.1", true, true}, {"203.0.113.2", true, false}, {"127.0.0.1", false, false}};
  for (const auto& [target, isAsked, seesPassword] : cases) {
    Peers peers("203.0.113.1");
    const ChildProcess& server = peers.Listen("python3 -B " + SourcePath("tests/broadcast/client/moved_peer.py ") +
                                              std::to_string(peers.port) + " " + target);
    Client client("rtsp://ann:sesame@" + peers.Address() + "/");
    client.Start();
    ASSERT_TRUE(client.WaitForFailure());
    const std::string output = server.Output();
    EXPECT_EQ(output.find("asked") != output.npos, isAsked) << target << ": " << output;
    EXPECT_EQ(output.find("Basic") != output.npos, seesPassword) << target << ": " << output;
  }
}

TEST(ClientConnection, StrangersTakeNoCamerasPlaceAndItMayHaveFewerTracksOverTcp) {
  constexpr int Count = 100;
  Peers peers;
  peers.Listen("python3 -B " + SourcePath("tests/broadcast/client/hostile_camera.py ") + std::to_string(peers.port) +
               " " + VideoClip(peers, "clip.ts", Count) + " 4");
  Client crowded("rtsp://" + peers.Address() + "/strangers"), elsewhere("rtsp://" + peers.Address() + "/elsewhere"),
      poorer("rtsp://" + peers.Address() + "/fewer");
  crowded.Start(ORVA_RTSP_UDP);
  elsewhere.Start(ORVA_RTSP_UDP);
  poorer.Start(ORVA_RTSP_UDP);
  ASSERT_TRUE(WaitUntil([&] { return poorer.Seen().samples.size() > 8000; }));
  EXPECT_EQ(poorer.Seen().formats[0].audio, ORVA_AUDIO_MP2);
  for (Client* client : {&crowded, &elsewhere}) {
    ASSERT_TRUE(client->WaitForFrame(Count - 20));
    EXPECT_TRUE(IsUnbroken(client->Seen().numbers, Count - 20));
  }
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // their own memory would count
TEST(ClientConnection, ASenderThatNeverEndsIsLeftBeforeItFillsTheMemory) {
  constexpr size_t MostBytes = 1 << 30;
  Peers peers;
  peers.Listen("python3 -B " + SourcePath("tests/broadcast/client/endless_peer.py ") + std::to_string(peers.port));
  const size_t before = ResidentBytes();
  for (const auto& [scheme, path] : {std::pair{"rtsp://", "/description"},
                                     {"rtsp://", "/setup"},
                                     {"rtsp://", "/frame/H264"},
                                     {"rtsp://", "/frame/AV1"},
                                     {"rtsp://", "/frame/VP9"},
                                     {"http://", "/list.m3u8"}}) {
    SCOPED_TRACE(path);
    Client client(scheme + peers.Address() + path);
    client.Start();
    size_t most = 0;
    ASSERT_TRUE(WaitUntil(
        [&] {
          most = std::max(most, ResidentBytes());
          return !client.Failures().empty();
        },
        60s));
    EXPECT_EQ(client.Failures()[0], (Failure{ORVA_CLIENT_FAIL_OTHER, 413}));
    EXPECT_LT(most, before + MostBytes);
  }
}

TEST(ClientConnection, AListenerTakesTheNextSenderAfterOneThatNeverEnds) {
  constexpr size_t PacketBytes = 188;
  constexpr std::string_view VideoPid("\x01\x00", 2);
  Peers peers;
  const std::string clip = VideoClip(peers, "clip.ts", 25);
  const std::vector<uint8_t> bytes = ReadFile(clip);
  std::string start(bytes.begin(), bytes.end()), rest;
  size_t first = 0; // packet of the video, of which the hostile sender has no second frame
  while ((start[first + 1] & 0x1F) != VideoPid[0] || start[first + 2] != VideoPid[1]) first += PacketBytes;
  start.resize(first + PacketBytes);
  for (char counter = 1; counter <= 16; ++counter)
    rest += "G" + std::string(VideoPid) + char(0x10 | (counter & 15)) + std::string(PacketBytes - 4, '\xAA');
  for (int i = 0; i < 8; ++i) rest += rest;

  Client client("tcpps://" + peers.Address());
  client.Start();
  ASSERT_TRUE(WaitUntil([&] { return IsPortOpen(peers.port); }));
  {
    TcpPeer hostile(peers.port);
    size_t sent = 0;
    for (hostile.Send(start); sent < 2u << 30 && hostile.Send(rest); sent += rest.size()) continue;
    EXPECT_LT(sent, 2u << 30);
  }
  ASSERT_TRUE(WaitUntil([&] { return IsPortOpen(peers.port); }));
  peers.Run(Peers::FfmpegSends(clip, "-f mpegts tcp://" + peers.Address()));
  EXPECT_TRUE(client.WaitForFrame(0));
}
#endif

TEST(ClientConnection, ASenderStaysWhileTheHostTakesMemory) {
  constexpr size_t PacketBytes = 188, TakenWithEach = 16 << 20;
  const std::string empty = "G\x1F\xFF\x10" + std::string(PacketBytes - 4, '\xFF');
  Peers peers;
  const std::vector<uint8_t> bytes = ReadFile(VideoClip(peers, "clip.ts", 50));
  const std::string_view clip(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  const size_t half = clip.size() / 2 / PacketBytes * PacketBytes;
  Client client("tcpps://" + peers.Address());
  client.Start();
  ASSERT_TRUE(WaitUntil([&] { return IsPortOpen(peers.port); }));
  TcpPeer sender(peers.port);
  ASSERT_TRUE(sender.Send(clip.substr(0, half)) && client.WaitForFrame(0));
  std::vector<std::string> taken;
  for (int i = 0; i < 10; ++i) { // nothing comes of these, so libavformat reads them all in one call
    taken.emplace_back(TakenWithEach, 'x');
    ASSERT_TRUE(sender.Send(empty));
    std::this_thread::sleep_for(2ms);
  }
  ASSERT_TRUE(sender.Send(clip.substr(half)));
  EXPECT_TRUE(client.WaitForFrame(45));
  EXPECT_TRUE(client.Failures().empty());
}

TEST(ClientConnection, TlsServersAreVerified) {
  Peers trusted, misnamed, plain;
  for (const Peers* peers : {&trusted, &misnamed}) VideoClip(*peers, "clip.ts", 25);
  const std::string url = trusted.ServeWeb("localhost") + "/clip.ts",
                    otherUrl = misnamed.ServeWeb("other") + "/clip.ts";
  plain.directory.Write("list.m3u8", "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n" + url + "\n#EXT-X-ENDLIST\n");
  const std::string site = plain.ServeWeb();
  const std::string ways[] = {url, site + "/list.m3u8", site + "/redirect?" + url};
  for (const std::string& way : ways) EXPECT_TRUE(IsNotPlayed(way));
  setenv("SSL_CERT_FILE", misnamed.File("certificate.pem").c_str(), 1);
  EXPECT_TRUE(IsNotPlayed(otherUrl));
  setenv("SSL_CERT_FILE", trusted.File("certificate.pem").c_str(), 1);
  for (const std::string& way : ways) {
    Client client(way);
    client.Start();
    EXPECT_TRUE(client.WaitForFrame(0)) << way;
  }
  unsetenv("SSL_CERT_FILE");
}

TEST(ClientConnection, RtspInsideTlsNeedsAValidCertificateAndTakesTheLogin) {
  Peers plain, trusted, misnamed;
  ServeVideo(plain, "admin s3cret");
  trusted.ServeTls(plain.port, "localhost");
  misnamed.ServeTls(plain.port, "other");
  const auto urlOf = [](const Peers& peers) {
    return "rtsps://admin:s3cret@localhost:" + std::to_string(peers.port) + "/clip";
  };
  EXPECT_TRUE(IsNotPlayed(urlOf(trusted)));
  setenv("SSL_CERT_FILE", misnamed.File("certificate.pem").c_str(), 1);
  EXPECT_TRUE(IsNotPlayed(urlOf(misnamed)));
  setenv("ORVA_ONVIF_CERTIFICATES", misnamed.File("certificate.pem").c_str(), 1); // as for a camera's own
  {
    Client client(urlOf(misnamed));
    client.Start();
    EXPECT_TRUE(client.WaitForFrame(0));
  }
  EXPECT_TRUE(IsNotPlayed(urlOf(trusted)));
  unsetenv("ORVA_ONVIF_CERTIFICATES");
  setenv("SSL_CERT_FILE", trusted.File("certificate.pem").c_str(), 1);
  const LibraryLog log;
  {
    Client client(urlOf(trusted));
    client.Start(ORVA_RTSP_UDP); // the media stay inside TLS all the same
    EXPECT_TRUE(client.WaitForFrame(10));
    EXPECT_TRUE(IsUnbroken(client.Seen().numbers, 10));
  }
  EXPECT_EQ(FirstFailureOf("rtsps://localhost:" + std::to_string(trusted.port) + "/clip"), Unauthorized);
  unsetenv("SSL_CERT_FILE");
  EXPECT_EQ(log.Text().find("s3cret"), std::string::npos) << log.Text();
}

TEST(ClientConnection, CameraPortsAreOpenWhileItIsStarted) {
  using Bytes = std::vector<uint8_t>;
  const PseudoTerminal visca, pelco;
  pelco.BecomePort(5);
  Client client("udp://127.0.0.1:" + std::to_string(FreePort()));
  EXPECT_EQ(ORVA_SET_BROADCAST_CLIENT_VISCA_CONNECTION(client, 17, 2, visca.Path().c_str(), 9600),
            ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_SET_BROADCAST_CLIENT_VISCA_CONNECTION(client, 0, 2, std::string(67, 'x').c_str(), 9600),
            ORVA_STATUS_INVALID_ARGUMENT);
  ASSERT_EQ(ORVA_SET_BROADCAST_CLIENT_VISCA_CONNECTION(client, 16, 2, visca.Path().c_str(), 9600), 0u);
  ASSERT_EQ(ORVA_SET_BROADCAST_CLIENT_PELCO_CONNECTION(client, 0, 3, 5, 2400, 8, 0, 0, 0, 1), 0u);
  char port[ORVA_CLIENT_PORT_BYTES];
  EXPECT_EQ(ORVA_GET_BROADCAST_CLIENT_VISCA_CONNECTION(client, 0, nullptr, port, nullptr), 0u);
  EXPECT_EQ(port, visca.Path());
  std::promise<Bytes> replies[2];
  const auto note = [](void*, uint32_t, const uint8_t* reply, uint32_t length, void* user) {
    static_cast<std::promise<Bytes>*>(user)->set_value({reply, reply + length});
  };
  ORVA_REGISTER_BROADCAST_CLIENT_VISCA_COMMAND_CALLBACK(client, note, &replies[0]);
  ORVA_REGISTER_BROADCAST_CLIENT_PELCO_COMMAND_CALLBACK(client, note, &replies[1]);
  const uint8_t command[] = {1, 4, 7, 2};
  client.Start();
  EXPECT_EQ(ORVA_SET_BROADCAST_CLIENT_VISCA_COMMAND(client, 0, command, 4), 0u);
  EXPECT_EQ(ORVA_SET_BROADCAST_CLIENT_PELCO_COMMAND(client, 0, command, 4), 0u);
  EXPECT_EQ(visca.Receive(6), (Bytes{0x82, 1, 4, 7, 2, 0xFF}));
  EXPECT_EQ(pelco.Receive(7), (Bytes{0xFF, 3, 1, 4, 7, 2, 17}));
  visca.Send({0xA0, 0x41, 0xFF});
  pelco.Send({9});
  EXPECT_EQ(replies[0].get_future().get(), (Bytes{0xA0, 0x41, 0xFF}));
  EXPECT_EQ(replies[1].get_future().get(), Bytes{9});
  ORVA_STOP_BROADCAST_CLIENT(client);
  EXPECT_EQ(ORVA_SET_BROADCAST_CLIENT_VISCA_COMMAND(client, 0, command, 4), ORVA_STATUS_NOT_USABLE);
}

// A reply comes while the host sends, and needs the lock that it holds there.
TEST(ClientConnection, AStopDuringACameraCommandLeavesNobodyWaiting) {
  const PseudoTerminal camera;
  Client client("udp://127.0.0.1:" + std::to_string(FreePort()));
  ASSERT_EQ(ORVA_SET_BROADCAST_CLIENT_VISCA_CONNECTION(client, 0, 1, camera.Path().c_str(), 110), 0u);
  struct Host {
    std::mutex lock;
    std::atomic<bool> isReplied = false;
  } host;
  const auto note = [](void*, uint32_t, const uint8_t*, uint32_t, void* user) {
    static_cast<Host*>(user)->isReplied = true;
    const std::lock_guard guard(static_cast<Host*>(user)->lock);
  };
  ORVA_REGISTER_BROADCAST_CLIENT_VISCA_COMMAND_CALLBACK(client, note, &host);
  client.Start();
  const auto sending = std::async(std::launch::async, [&] {
    const std::lock_guard guard(host.lock);
    const uint8_t command[] = {1, 4, 7, 2};
    return ORVA_SET_BROADCAST_CLIENT_VISCA_COMMAND(client, 0, command, 4);
  });
  EXPECT_EQ(camera.Receive(6).size(), 6u); // which the line will have carried after 0.5 s
  camera.Send({0x90, 0x41, 0xFF});
  ASSERT_TRUE(WaitUntil([&] { return host.isReplied.load(); }));
  ORVA_STOP_BROADCAST_CLIENT(client);
  EXPECT_EQ(sending.wait_for(30s), std::future_status::ready);
}

TEST(ClientConnection, ManyClientsAndRestartsLeaveNothingBehind) {
  Peers peers;
  NumberedClip{.options = H264 + "-c:a aac", .frames = 250, .width = 64, .height = 32}.Write(peers.File("clip.ts"));
  const std::string url = peers.ServeWeb() + "/clip.ts";
  const auto playAll = [&](size_t count) {
    std::list<Client> clients;
    while (clients.size() < count) clients.emplace_back(url).Start();
    for (Client& client : clients) ASSERT_TRUE(client.WaitForFrame(0));
    for (Client& client : clients) client.Start();
    for (Client& client : clients) ASSERT_TRUE(WaitUntil([&] { return client.Seen().formats.size() == 2; }, 60s));
  };
  playAll(1);
  ASSERT_TRUE(WaitUntil([] { return NamedThreadCount("orva-net-read") == 0; }));
  const size_t threads = ThreadCount(), files = OpenFileCount(), heap = HeapBytes();
#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
  playAll(8); // the sanitizers make more of them too slow to keep up
#else
  playAll(64);
#endif
  EXPECT_TRUE(WaitUntil([&] { return ThreadCount() <= threads && OpenFileCount() <= files; }));
  EXPECT_LT(HeapBytes(), heap + (1 << 20));
}

// libsrt frees its data at the exit.
TEST(ClientConnectionDeathTest, TheHostMayExitInACallbackWhileOthersWaitForCallers) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto exitAmidStarts = [] {
    void *client, *waiting;
    ORVA_CREATE_BROADCAST_CLIENT(0, "ftp://127.0.0.1/refused", &client, 0, 0, 0, 0);
    ORVA_REGISTER_BROADCAST_CLIENT_FAIL_CALLBACK(
        client, [](auto...) { std::exit(0); }, nullptr);
    ORVA_START_BROADCAST_CLIENT(client, ORVA_RTSP_TCP, 0, 0);
    while (true) {
      const std::string url = "srt://127.0.0.1:" + std::to_string(FreePort()) + "?mode=listener";
      if (ORVA_CREATE_BROADCAST_CLIENT(1, url.c_str(), &waiting, 0, 0, 0, 0) == 0)
        ORVA_START_BROADCAST_CLIENT(waiting, ORVA_RTSP_TCP, 0, 0);
      std::this_thread::sleep_for(20ms);
    }
  };
  EXPECT_EXIT(exitAmidStarts(), testing::ExitedWithCode(0), "");
}

} // namespace
} // namespace orva::test::client

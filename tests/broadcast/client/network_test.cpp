// In these tests the sender is some distance away, and packets get lost. What is shown must be whole all the same.
#include "tests/broadcast/client/host.h"
#include "tests/broadcast/client/peers.h"
#include "tests/support/faulty_link.h"
#include "tests/support/library_log.h"
#include "tests/support/paths.h"

#include <filesystem>

#include <sched.h>
#include <sys/mount.h>

namespace orva::test::client {
namespace {

using namespace std::chrono_literals;

// A frame has many packets. Where one of them is missing, a decoder shows parts of other frames.
std::string NoisyClip(const Peers& peers) {
  return NumberedClip{.options = H264 + "-bf 0 -slices 4 -vf noise=alls=14:allf=t -qp 20 -c:a aac",
                      .frames = 400,
                      .width = 320,
                      .height = 240}
      .Write(peers.File("clip.mkv"));
}

// An RTSP client that meets too many losses changes to TCP. The server then begins the clip again.
testing::AssertionResult AreWholeAndInOrder(const Received& seen, int damaged) {
  if (damaged) return testing::AssertionFailure() << damaged << " damaged frames";
  for (size_t index = 1; index < seen.numbers.size(); ++index)
    if ((seen.numbers[index] && seen.numbers[index] <= seen.numbers[index - 1]) ||
        seen.times[index] <= seen.times[index - 1])
      return testing::AssertionFailure() << "frame " << seen.numbers[index] << " at " << seen.times[index] << " after "
                                         << seen.numbers[index - 1] << " at " << seen.times[index - 1];
  return testing::AssertionSuccess();
}

// These run on the sender's host, and return the URL.
std::string ServeRtsp(Peers& peers, const std::string& clip) {
  return peers.ServeRtsp(clip, "h264parse ! rtph264pay mtu=600", "rtpmp4gpay pt=97");
}
std::string ServeSrt(Peers& peers, const std::string& clip) {
  const std::string url = "srt://" + peers.Address();
  peers.Listen(Peers::FfmpegSends(clip, "-f mpegts '" + url + "?mode=listener'"));
  return url;
}
std::string SendDatagrams(Peers& peers, const std::string& clip) {
  const std::string url = "udp://" + std::string(FaultyLink::Here) + ":" + std::to_string(peers.port);
  peers.Run(Peers::FfmpegSends(clip, "-f mpegts '" + url + "?pkt_size=1316'"));
  return url;
}

struct Case {
  const char* name;
  std::string (*serve)(Peers& peers, const std::string& clip);
  LinkFaults faults;
  uint32_t transport = 0;
};
void PrintTo(const Case& tried, std::ostream* out) { *out << tried.name; }

class BadNetwork : public testing::TestWithParam<Case> {};

TEST_P(BadNetwork, ShowsOnlyWholeFramesAndGoesOnAfterAnOutage) {
  FaultyLink link;
  if (!link.Enter()) GTEST_SKIP() << "no right to make a network namespace";
  Peers peers(FaultyLink::There);
  const std::string clip = NoisyClip(peers);
  std::string url;
  link.RunThere([&] { url = GetParam().serve(peers, clip); });
  link.Set(GetParam().faults);
  std::atomic<int> damaged = 0;
  Client client(url);
  client.onFrame = [&](int number, const RgbFrame& image) {
    damaged += number < 0 || !HasBars(image, 60);
    return 0;
  };
  client.Start(GetParam().transport);
  ASSERT_TRUE(client.WaitForFrame(0));
  ASSERT_TRUE(client.WaitForFrame(client.Seen().numbers[0] + 100));
  link.Set({.isDown = true});
  std::this_thread::sleep_for(2s);
  link.Set(GetParam().faults);
  const size_t before = client.Seen().numbers.size();
  EXPECT_TRUE(WaitUntil([&] { return client.Seen().numbers.size() > before + 10; }));
  EXPECT_TRUE(AreWholeAndInOrder(client.Seen(), damaged));
  EXPECT_EQ(client.Failures(), std::vector<Failure>());
}

const Case cases[] = {{"RtspOverUdp", ServeRtsp, {.delay = 10, .loss = 0.2, .reorder = 1}, ORVA_RTSP_UDP},
                      {"RtspOverTcp", ServeRtsp, {.delay = 10, .loss = 1}, ORVA_RTSP_TCP},
                      {"Srt", ServeSrt, {.delay = 10, .loss = 2}},
                      {"Datagrams", SendDatagrams, {.delay = 10, .loss = 0.2}}};

INSTANTIATE_TEST_SUITE_P(Client, BadNetwork, testing::ValuesIn(cases));

// The server begins the clip again for the second session.
TEST(ClientNetwork, AudioAndVideoStayTogetherWhenRtspChangesToTcp) {
  constexpr int ToneFrame = 6 * NumberedClip::FrameRate; // long after the change
  FaultyLink link;
  if (!link.Enter()) GTEST_SKIP() << "no right to make a network namespace";
  Peers peers(FaultyLink::There);
  const std::string clip =
      NumberedClip{.options = H264 + "-c:a aac", .frames = 400, .toneStart = 6}.Write(peers.File("clip.mkv"));
  std::string url;
  link.RunThere([&] { url = ServeRtsp(peers, clip); });
  std::optional<Client> client;
  const auto hasStartedAnew = [&] { return !std::ranges::is_sorted(client->Seen().numbers); };
  bool hasChanged = false;
  // On a busy machine it may begin with TCP, or change only after the tone.
  for (int attempt = 0; attempt < 4 && !hasChanged; ++attempt) {
    link.Set({});
    client.emplace(url).Start(ORVA_RTSP_UDP);
    ASSERT_TRUE(client->WaitForFrame(15));
    link.Set({.delay = 10, .loss = 15});
    hasChanged = WaitUntil(hasStartedAnew, 12s) && !(client->Seen().toneTime > 0);
  }
  ASSERT_TRUE(hasChanged) << "the machine is too busy to begin with UDP";
  link.Set({});
  ASSERT_TRUE(WaitUntil([&] { return client->Seen().toneTime > 0; }));
  ASSERT_TRUE(client->WaitForFrame(ToneFrame + 10));
  const Received seen = client->Seen();
  const auto frame = std::ranges::find(seen.numbers, ToneFrame);
  ASSERT_NE(frame, seen.numbers.end());
  EXPECT_NEAR(seen.toneTime, seen.times[size_t(frame - seen.numbers.begin())], 0.06);
  EXPECT_TRUE(std::ranges::is_sorted(seen.times));
}

// Frames come in a few packets here, and the one in front of a key frame lacks its last.
TEST(ClientNetwork, AKeyFrameRightBehindALossIsShown) {
  constexpr int Gop = 25, Lost = 5 * Gop - 1;
  Peers peers;
  const std::string clip =
      NumberedClip{.options = "-c:v libx264 -bf 0 -g 25 -sc_threshold 0 -an", .frames = 8 * Gop}.Write(
          peers.File("clip.ts"));
  const std::string sdp = peers.File("clip.sdp");
  peers.Run("python3 -B " + SourcePath("tests/broadcast/client/losing_relay.py ") + std::to_string(peers.port) + " " +
            std::to_string(FreePort()) + " " + std::to_string(Lost) + " " + sdp);
  ASSERT_TRUE(WaitUntil([&] { return std::filesystem::exists(sdp); }));
  Client client("url=" + sdp);
  client.Start();
  peers.Run(Peers::FfmpegSends(clip, "-f rtp rtp://" + peers.Address()));
  ASSERT_TRUE(client.WaitForFrame(Lost + Gop + 5));
  const std::vector<int> seen = client.Seen().numbers;
  std::vector<int> expected = Counting(seen[0], seen.back() - seen[0] + 1);
  std::erase(expected, Lost);
  EXPECT_EQ(seen, expected);
}

TEST(ClientNetwork, ALossLongBeforeTheNextKeyFrameCostsNoSound) {
  constexpr int Gop = 250;
  FaultyLink link;
  if (!link.Enter()) GTEST_SKIP() << "no right to make a network namespace";
  Peers peers(FaultyLink::There);
  const std::string clip =
      NumberedClip{.options = "-c:v libx264 -bf 0 -g 250 -sc_threshold 0 -c:a aac", .frames = 2 * Gop}.Write(
          peers.File("clip.ts"));
  const std::string url = "udp://" + std::string(FaultyLink::Here) + ":" + std::to_string(peers.port);
  Client client(url);
  client.Start();
  link.RunThere([&] { peers.Run(Peers::FfmpegSends(clip, "-f mpegts '" + url + "?pkt_size=1316'")); });
  ASSERT_TRUE(client.WaitForFrame(5));
  link.Set({.isDown = true});
  std::this_thread::sleep_for(300ms);
  link.Set({});
  ASSERT_TRUE(client.WaitForFrame(Gop + 5));
  const Received seen = client.Seen();
  EXPECT_EQ(seen.formats.size(), 1u);
  EXPECT_GT(double(seen.samples.size()) / 2 / 48000, 9);
}

TEST(ClientNetwork, AGroupIsReceivedWhereverTheRoutesLeadTo) {
  FaultyLink link;
  if (!link.Enter() || ChildProcess("ip route replace default dev lo").Wait())
    GTEST_SKIP() << "no right to make a network namespace";
  Peers peers(FaultyLink::There);
  const std::string clip = NumberedClip{.options = H264 + "-an", .frames = 1000}.Write(peers.File("clip.mkv"));
  const std::string port = std::to_string(peers.port), datagrams = "udp://239.1.1.2:" + port,
                    rtp = "rtp://239.1.1.3:" + port;
  std::string camera;
  link.RunThere([&] {
    setenv("RTSP_GROUP", "239.1.1.1", 1);
    camera = peers.ServeRtsp(clip, "h264parse ! rtph264pay", "");
    unsetenv("RTSP_GROUP");
    peers.Run(Peers::FfmpegSends(clip, "-f mpegts " + datagrams + "?pkt_size=1316"));
    peers.Run(Peers::FfmpegSends(clip, "-f rtp_mpegts " + rtp));
  });
  for (const std::string& url : {camera, datagrams, rtp}) {
    Client client(url);
    client.Start(ORVA_RTSP_MULTICAST);
    EXPECT_TRUE(client.WaitForFrame(0)) << url;
  }
}

// Only this thread, and what it starts, gets to know the names.
bool HasOwnHosts(const std::string& file) {
  return unshare(CLONE_FS | CLONE_NEWNS) == 0 && mount("", "/", "", MS_REC | MS_PRIVATE, "") == 0 &&
         mount(file.c_str(), "/etc/hosts", "", MS_BIND, "") == 0;
}

TEST(ClientNetwork, AHostIsFoundAtTheAddressThatAnswers) {
  bool canTry = false, isPlayed = false, isRefused = false;
  std::thread([&] {
    FaultyLink link;
    Peers peers(FaultyLink::There);
    const std::string hosts = peers.directory.Write("hosts", "10.9.0.99 camera\n10.9.0.2 camera\n");
    if (!(canTry = link.Enter() && HasOwnHosts(hosts))) return;
    const std::string clip = NumberedClip{.options = H264 + "-an", .frames = 500}.Write(peers.File("clip.mkv"));
    const std::string port = std::to_string(peers.port);
    link.RunThere([&] {
      peers.ServeRtsp(clip, "h264parse ! rtph264pay", "");
      peers.Run("srt-live-transmit -q udp://127.0.0.1:" + std::to_string(peers.port + 1) + " 'srt://" +
                peers.Address() + "?mode=listener&passphrase=right-s3cret'");
    });
    Client client("rtsp://camera:" + port + "/clip"), stranger("srt://camera:" + port + "?passphrase=wrong-s3cret");
    client.Start();
    stranger.Start();
    isPlayed = client.WaitForFrame(0);
    isRefused = stranger.WaitForFailure() && stranger.Failures()[0].code == ORVA_CLIENT_FAIL_UNAUTHORIZED;
  }).join();
  if (!canTry) GTEST_SKIP() << "no right to make namespaces";
  EXPECT_TRUE(isPlayed);
  EXPECT_TRUE(isRefused);
}

// Both take several clients, since a server learns late that one has gone.
std::string ServeRtmp(Peers& peers, const std::string& clip) {
  const std::string url = peers.ServeRtmp("wait_video on;") + "clip";
  peers.Run(Peers::FfmpegSends(clip, "-f flv " + url));
  return url;
}
std::string ServeTcp(Peers& peers, const std::string& clip) {
  peers.Listen("gst-launch-1.0 -q filesrc location=" + clip + " ! tsparse set-timestamps=true ! tcpserversink host=" +
               peers.host + " port=" + std::to_string(peers.port) + " sync=true");
  return "tcp://" + peers.Address();
}

struct Caller {
  const char *name, *clip;
  std::string (*serve)(Peers& peers, const std::string& clip);
};
void PrintTo(const Caller& tried, std::ostream* out) { *out << tried.name; }

class LongOutage : public testing::TestWithParam<Caller> {};

// TCP retransmits ever less often, so after a long silence the client connects again. The recording goes on.
TEST_P(LongOutage, IsFollowedByANewCall) {
  FaultyLink link;
  if (!link.Enter()) GTEST_SKIP() << "no right to make a network namespace";
  Peers peers(FaultyLink::There);
  const std::string clip =
      NumberedClip{.options = H264 + "-c:a aac", .frames = 1500}.Write(peers.File(GetParam().clip));
  std::string url;
  link.RunThere([&] { url = GetParam().serve(peers, clip); });
  link.Set({.delay = 10});
  const LibraryLog log;
  Client client(url);
  client.RecordOnceConnected(peers.File("record.mp4"));
  client.Start();
  ASSERT_TRUE(client.WaitForFrame(0));
  link.Set({.isDown = true});
  ASSERT_TRUE(WaitUntil([&] { return log.Has("THE SENDER HAS GONE"); }));
  link.Set({.delay = 10});
  const int before = client.Seen().numbers.back();
  EXPECT_TRUE(WaitUntil([&] { return client.Seen().numbers.back() > before + 25; }));
  const std::vector<int> recorded = client.FinishRecording(peers.File("record.mp4")).video.at(0).Numbers();
  EXPECT_GT(recorded.back(), before) << testing::PrintToString(recorded);
  EXPECT_EQ(std::ranges::adjacent_find(recorded, std::greater_equal()), recorded.end());
}

constexpr Caller callers[] = {{"Rtmp", "clip.flv", ServeRtmp}, {"Tcp", "clip.ts", ServeTcp}};
INSTANTIATE_TEST_SUITE_P(Client, LongOutage, testing::ValuesIn(callers));

// The server ends with its only connection, so only the client may connect to it.
TEST(ClientNetwork, AnRtmpServerForOneClientIsPlayedAgainOnceItIsRestarted) {
  Peers peers;
  const std::string clip = NumberedClip{.options = H264 + "-c:a aac", .frames = 500}.Write(peers.File("clip.flv"));
  const std::string url = "rtmp://" + peers.Address() + "/live/clip";
  peers.Listen(Peers::FfmpegSends(clip, "-f flv -listen 1 " + url));
  Client client(url);
  client.Start(0, /*reconnectMilliseconds=*/1000);
  ASSERT_TRUE(client.WaitForFrame(10));
  peers.KillAll();
  ASSERT_TRUE(client.WaitForFailure());
  const size_t before = client.Seen().numbers.size();
  peers.Run(Peers::FfmpegSends(clip, "-f flv -listen 1 " + url));
  EXPECT_TRUE(WaitUntil([&] { return client.Seen().numbers.size() > before + 10; }));
}

} // namespace
} // namespace orva::test::client

// This tests finding NDI servers, and losing them.
#include "tests/broadcast/ndi/host.h"
#include "tests/support/library_log.h"
#include "tests/support/process.h"

#include <atomic>
#include <deque>
#include <malloc.h>

namespace orva::test::ndi {
namespace {

// The commands go between single quotes, so they must contain none. With -e the shell ends at the
// first failure, so a list joined by semicolons yields true only if its every command succeeded.
bool Shell(const std::string& commands) { return ChildProcess("sh -ec '" + commands + "'").Wait() == 0; }

// This is a second machine on a cable to the test's. What is started while it runs something stays on it.
class OtherHost {
 public:
  OtherHost() {
    PrivateNetwork own;
    EXPECT_TRUE(own.Enter());
    // Namespaces belong to threads, hence thread-self. The open descriptor keeps this one alive
    // while no thread is in it.
    network = open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC);
  }
  ~OtherHost() { close(network); }

  bool Plug() {
    // The ip tool is another process, so the path names the descriptor through this process's id
    // rather than through /proc/self.
    const std::string path = "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(network);
    const auto up = [](const std::string& address) {
      return Shell("ip addr add " + address + "/24 dev lan; ip link set lan up");
    };
    return Shell("ip link add lan type veth peer name lan netns " + path) && up("198.51.100.1") &&
           Run([&] { return up("198.51.100.2"); });
  }
  template <class Work>
  std::invoke_result_t<Work> Run(Work work) {
    // This is made while the thread is still on its own network and destroyed once work has its
    // result. setns moves the calling thread alone; threads and sockets that work creates are in
    // the other network from birth.
    const PrivateNetwork wayBack;
    EXPECT_EQ(setns(network, CLONE_NEWNET), 0);
    return work();
  }

 private:
  int network = -1;
};

TEST_F(Ndi, TheServersOfOneMachineAreListedAndToldApartByNameGroupAndKind) {
  EXPECT_EQ(Enumerate(), Names{});
  const std::string longest(ORVA_NDI_NAME_BYTES - 1, 'z');
  const Server::Options options[] = {{Raw, "a.b", "c"},
                                     {Hx, "a.b", "c"},
                                     {Raw, "a.b"},
                                     {Raw, "url=http://a", "sip:"},
                                     {Raw, longest.c_str(), longest.c_str()}};
  std::deque<Server> servers;
  for (const Server::Options& option : options) {
    // The size before the insertion is the server's index, so the widths run 128, 144, 160, 176,
    // 192 and tell below which server a client has reached.
    const Video video = {.width = 128 + 16 * uint32_t(servers.size())};
    ASSERT_EQ(servers.emplace_back(option, video).Start(), 0u);
    ASSERT_EQ(servers.back().Feed(video.Numbered(0)), 0u);
  }
  // Five servers make four entries, as the raw and the Hx one share the name a.b and the group c.
  EXPECT_TRUE(ComesToList({{"a.b", ""}, {"a.b", "c"}, {"url=http://a", "sip:"}, {longest, longest}}));
  for (uint32_t index = 0; index < servers.size(); ++index) {
    Client client(options[index].kind, options[index].name, options[index].group);
    ASSERT_TRUE(client.Connect());
    EXPECT_EQ(client.Seen().formats[0].width, 128 + 16 * index);
  }
  // No server has this name and group, but joined by a dot they spell a.b.c, as do those of the
  // first server, and that has to be enough to connect.
  EXPECT_TRUE(Client(Raw, "a", "b.c").Connect());
  // Index 0 is spared: the raw a.b of group c, which the Hx client below finds under its name but
  // cannot use.
  for (size_t index = 1; index < servers.size(); ++index) ORVA_STOP_BROADCAST_SERVER(servers[index]);
  EXPECT_TRUE(ComesToList({{"a.b", "c"}}));

  const LibraryLog log;
  Client ofOtherKind(Hx, "a.b", "c");
  ofOtherKind.Start();
  EXPECT_TRUE(WaitUntil([&] { return log.Count("OF THE OTHER KIND") > 0; }));
}

TEST_F(Ndi, AServerOnAnotherHostIsFoundAndMissedOnlyWhenItsCableIsPulled) {
  OtherHost other;
  ASSERT_TRUE(other.Plug());
  Server far({.name = "far"}, {}), near({.name = "near"}, {});
  ASSERT_EQ(other.Run([&] { return far.Start(); }), 0u);
  ASSERT_EQ(near.Start(), 0u);
  const Names both = {{"far", ""}, {"near", ""}};
  EXPECT_TRUE(ComesToList(both));
  EXPECT_TRUE(other.Run([&] { return ComesToList(both); }));

  Client client(Raw, "far");
  ASSERT_TRUE(client.Connect());
  std::this_thread::sleep_for(std::chrono::seconds(6)); // a client bears less silence
  ASSERT_TRUE(Pass(far, client, Video().Numbered(1)));
  EXPECT_TRUE(client.Seen().frames[0] == Video().Numbered(1));
  EXPECT_FALSE(GetProperty(client, ORVA_NDI_DESCRIPTION_PROPERTY).empty());
  EXPECT_TRUE(client.Seen().failures.empty());

  // Setting the link down closes no socket, so no end of stream reaches the client, which has to
  // conclude the loss from silence.
  ASSERT_TRUE(other.Run([] { return Shell("ip link set lan down"); }));
  ASSERT_TRUE(client.Gets(&Received::failures, 1));
  EXPECT_EQ(client.Seen().failures[0], ORVA_CLIENT_FAIL_DISCONNECTED);
  EXPECT_TRUE(ComesToList({{"near", ""}}));
}

TEST_F(Ndi, AClientWaitsForItsServerAndFindsItAgainAfterARestartInAnotherFormat) {
  Client client;
  client.Start(/*reconnectMilliseconds=*/1000);
  for (const Video& video : {Video(), Video{ORVA_COLOR_BGRA32, 64, 32}}) {
    Server server({}, video);
    ASSERT_EQ(server.Start(), 0u);
    const Bytes frame = video.Numbered(5);
    // When the client will have connected is unknown, so the frame is fed again until it arrives.
    // Frames of the first server stay in the record, hence the look at the last one.
    ASSERT_TRUE(WaitUntil([&] {
      server.Feed(frame);
      std::this_thread::sleep_for(std::chrono::milliseconds(30));
      const Received seen = client.Seen();
      return !seen.frames.empty() && seen.frames.back() == frame;
    }));
    EXPECT_EQ(client.Seen().formats.back().width, video.width);
  }
  EXPECT_EQ(client.Seen().failures.at(0), ORVA_CLIENT_FAIL_DISCONNECTED);
}

TEST_F(Ndi, AStalledClientCostsAFewFramesOfMemoryHoldsUpNobodyAndMissesNoAudio) {
  constexpr uint32_t Frames = 60;
  const Video video = {ORVA_COLOR_YUY2, 1920, 1080};
  const Bytes frame = Noise(1920 * 1080 * 2, 1), pcm = Noise(960, 2);
  Server server({}, video);
  server.SetAudio(1, 16);
  ASSERT_EQ(server.Start(), 0u);
  std::atomic<bool> isStalled = true;
  Client stalled, healthy;
  stalled.keepsBytes = healthy.keepsBytes = false;
  stalled.onPacket = [&] { EXPECT_TRUE(WaitUntil([&] { return !isStalled; }, std::chrono::seconds(100))); };
  ASSERT_TRUE(stalled.Connect() && healthy.Connect());
  const size_t bytes = HeapBytes();
  for (uint32_t number = 0; number < Frames; ++number) ASSERT_TRUE(Pass(server, healthy, frame));
  // Sixty frames of 4,147,200 bytes are about 249 MB; queued for the stalled client they would far
  // exceed the 50 MB or so allowed here.
  EXPECT_LT(HeapBytes(), bytes + 12 * frame.size());
  uint32_t isDelivering = 0, bitRate = 0, dropped = 0;
  ORVA_GET_VIDEO_BROADCAST_SERVER_NETWORK_QOS_STATUS(server, 0, &isDelivering, &bitRate, &dropped);
  EXPECT_GT(dropped, Frames / 2);

  // This frame replaces the one that waits, and must not take the audio with it.
  ASSERT_EQ(server.FeedAudio(pcm), 0u);
  ASSERT_TRUE(Pass(server, healthy, frame));
  isStalled = false;
  EXPECT_TRUE(stalled.Gets(&Received::pcm, pcm.size()));
  // The extra frame adds one to those fed and one to those dropped, after dropped was read, so the
  // difference still holds: with 55 dropped, 61 - 56 = 60 - 55 = 5.
  EXPECT_TRUE(stalled.Gets(&Received::packets, Frames - dropped));
  EXPECT_TRUE(stalled.Seen().failures.empty());
}

TEST_F(Ndi, RestartsLeaveMemoryThreadsAndDescriptorsFlat) {
  mallopt(M_ARENA_MAX, 1); // an arena that a new thread opens would count as memory in use
  const auto cycle = [](int rounds) {
    for (const Kind kind : {Raw, Hx}) {
      const Video video = {ORVA_COLOR_RGB24};
      const Bytes frame = video.Numbered(0);
      Server server({kind}, video);
      for (int round = 0; round < rounds; ++round) {
        ASSERT_EQ(server.Start(), 0u);
        ASSERT_EQ(server.Feed(frame), 0u);
        Client client(kind), searching(kind, "nobody");
        searching.Start();
        ASSERT_TRUE(client.Connect() && Pass(server, client, frame));
        ASSERT_EQ(ORVA_SET_BROADCAST_CLIENT_CUSTOM_PROPERTY(client, "a", "b"), 0u);
        // Odd rounds stop the server and even ones leave it running, so the starts meet both a
        // stopped and a running server.
        if (round % 2) ORVA_STOP_BROADCAST_SERVER(server);
      }
    }
  };
  const size_t threads = ThreadCount();
  std::thread(cycle, 5).join(); // the blocks that a thread keeps for reuse go back when it ends
  ASSERT_TRUE(WaitUntil([&] { return ThreadCount() <= threads + 1; })); // a sanitizer starts one of its own
  const size_t settledThreads = ThreadCount(), files = OpenFileCount(), bytes = HeapBytes();
  std::thread(cycle, 50).join();
  EXPECT_TRUE(WaitUntil([&] { return ThreadCount() <= settledThreads && OpenFileCount() <= files; }));
  // The 50 rounds run for both kinds, so a leak of 1,000 bytes a round would reach this limit.
  EXPECT_LT(HeapBytes(), bytes + 100'000);
}

} // namespace
} // namespace orva::test::ndi

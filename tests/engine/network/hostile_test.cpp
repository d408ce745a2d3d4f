// This tests requests that are malformed, huge, endless or trickled: they cost their connection and nothing else.
#include "engine/engine.h"
#include "engine/network/viewers.h"
#include "tests/engine/network/rig.h"
#include "tests/support/flood.h"
#include "tests/support/process.h"

#include <array>
#include <list>

#include <arpa/inet.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

namespace orva::test {
namespace {

using namespace std::literals;

std::string Repeated(std::string_view text, size_t count) {
  std::string all;
  while (count--) all += text;
  return all;
}

// Returns an RTMP chunk with a full header.
std::string RtmpChunk(char streamId, char type, std::string_view length, std::string_view body) {
  return (streamId + "\0\0\0"s).append(length).append(1, type).append(4, '\0').append(body);
}

// Speaks SRT's first words by hand.
class SrtCaller {
 public:
  explicit SrtCaller(uint16_t port) {
    const sockaddr_in listener = {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
    const timeval limit = {30, 0};
    setsockopt(descriptor, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    if (connect(descriptor, reinterpret_cast<const sockaddr*>(&listener), sizeof listener))
      throw std::runtime_error("no way to the listener");
  }
  ~SrtCaller() { close(descriptor); }
  SrtCaller(const SrtCaller&) = delete;

  void Call(uint32_t datagramBytes, uint32_t packetsInFlight, uint16_t extension) {
    constexpr uint32_t Induction = 1, Conclusion = UINT32_MAX;
    Send(Induction, 0, 1500, 8192, 0);
    uint32_t answer[16] = {};
    EXPECT_EQ(recv(descriptor, answer, sizeof answer, 0), ssize_t(sizeof answer));
    Send(Conclusion, ntohl(answer[11]), datagramBytes, packetsInFlight, extension);
  }
  bool IsAnswered(int flags) {
    std::array<uint32_t, 375> answer;
    const bool isAnswered = recv(descriptor, answer.data(), sizeof answer, flags) > 0;
    listener = answer[10];
    return isAnswered;
  }
  // Tells the listener that these packets won't come again.
  void GiveUp(uint32_t first, uint32_t last) {
    const uint32_t words[] = {htonl(0x80070000), 0, 0, listener, htonl(first), htonl(last)};
    EXPECT_EQ(send(descriptor, words, sizeof words, 0), ssize_t(sizeof words));
  }

 private:
  void Send(uint32_t request, uint32_t cookie, uint32_t datagramBytes, uint32_t packetsInFlight, uint32_t extension) {
    constexpr uint32_t Handshake = 0x80000000, Version = 4, Datagrams = 2, FirstPacket = 1000, OneWord = 1;
    uint32_t words[18] = {Handshake,
                          0,
                          0,
                          0,
                          Version,
                          Datagrams,
                          FirstPacket,
                          datagramBytes,
                          packetsInFlight,
                          request,
                          uint32_t(descriptor + 1),
                          cookie,
                          0,
                          0,
                          0,
                          0,
                          extension << 16 | OneWord};
    for (uint32_t& word : words) word = htonl(word);
    const size_t bytes = sizeof words - (extension ? 0 : 2 * sizeof *words);
    EXPECT_EQ(send(descriptor, words, bytes, 0), ssize_t(bytes));
  }

  const int descriptor = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  uint32_t listener = 0; // its socket for this caller, as it was sent
};

class Hostile : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(LUMSDK_RUN(rtsp) && LUMSDK_RUN(rtmp)); }

  void TearDown() override {
    EXPECT_TRUE(RtspPeer(rtsp.port).Play());
    TcpPeer player(rtmp.port);
    player.Send(RtmpPlayRequest());
    EXPECT_TRUE(player.ReadUntil("Play.Start").ends_with("Play.Start"));
  }

  const Sender rtsp{Kind::Rtsp}, rtmp{Kind::Rtmp};
  const std::string handshake = '\3' + std::string(2 * 1536, '\0');
};

TEST_F(Hostile, MalformedAndHugeRequestsEndTheirConnection) {
  const std::pair<uint16_t, std::string> cases[] = {
      {rtsp.port, "\x16\3\1\0\5hello\r\n\r\n"s},
      {rtsp.port, "OPTIONS\r\n\r\n"},
      {rtsp.port, "OPTIONS * RTSP/2.0\r\n\r\n"},
      {rtsp.port, "OPTIONS * RTSP/1.0\r\nno colon\r\n\r\n"},
      {rtsp.port, "OPTIONS /" + std::string(100'000, 'a')},
      {rtsp.port, "OPTIONS * RTSP/1.0\r\n" + Repeated("a: b\r\n", 10'000)},
      {rtsp.port, "SET_PARAMETER /0 RTSP/1.0\r\nContent-Length: -1\r\n\r\n"},
      {rtsp.port, "SET_PARAMETER /0 RTSP/1.0\r\nContent-Length: 4000000000\r\n\r\n"},
      {rtsp.httpPort, "POST /0 HTTP/1.0\r\nx-sessioncookie: unknown\r\nContent-Length: 32767\r\n\r\n"},
      {rtmp.port, "GET / HTTP/1.1\r\n\r\n"},
      {rtmp.port, handshake + "\xC3"},                                    // goes on with a message that never began
      {rtmp.port, handshake + RtmpChunk(3, 20, "\xFF\xFF\xFF", "")},      // a command of 16 MB
      {rtmp.port, handshake + RtmpChunk(2, 1, "\0\0\4"sv, "\0\0\0\0"sv)}, // chunks of size 0
      {rtmp.port, handshake + RtmpChunk(3, 20, "\0\0\x78"sv, Repeated("\3\0\1a"sv, 30))}, // objects in objects
      {rtmp.port, handshake + RtmpChunk(3, 20, "\0\0\5"sv, "\x0A\xFF\xFF\xFF\xFF")},      // an array of 4 billion
      {rtmp.port, RtmpPlayRequest("live", "../0")},
      {rtmp.httpPort, "GET /live/0 HTTP/1.1\r\nContent-Length: 99999999\r\n\r\n"}};
  for (const auto& [port, request] : cases) {
    TcpPeer peer(port);
    peer.Send(request);
    EXPECT_TRUE(peer.WaitForClose(8s)) << &request - &cases[0].second; // before the time limit of a request could do it
  }
}

TEST_F(Hostile, APeerThatAsksWithoutReadingIsDropped) {
  TcpPeer rtspPeer(rtsp.port, 4096), rtmpPeer(rtmp.port, 4096);
  const std::string describes = Repeated("DESCRIBE /0 RTSP/1.0\r\n\r\n", 1000);
  EXPECT_TRUE(WaitUntil([&] { return !rtspPeer.Send(describes); }, 90s));
  rtmpPeer.Send(RtmpPlayRequest());
  const std::string pings = Repeated(RtmpChunk(2, 4, "\0\0\6"sv, "\0\6ping"sv), 1000);
  EXPECT_TRUE(WaitUntil([&] { return !rtmpPeer.Send(pings); }, 90s));
}

TEST_F(Hostile, TrickledRequestsRunOutOfTime) {
  TcpPeer rtspPeer(rtsp.port), rtmpPeer(rtmp.port);
  for (TcpPeer* peer : {&rtspPeer, &rtmpPeer}) peer->Send("\3");
  EXPECT_TRUE(WaitUntil([&] {
    for (TcpPeer* peer : {&rtspPeer, &rtmpPeer}) peer->Send("a");
    return rtspPeer.WaitForClose(100ms) && rtmpPeer.WaitForClose(100ms);
  }));
}

TEST_F(Hostile, AFloodLeavesDescriptorsForFilesAndPlacesForOthers) {
  rlimit files;
  getrlimit(RLIMIT_NOFILE, &files);
  const rlimit few{256, files.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
  for (const uint16_t port : {rtsp.port, rtmp.port, rtsp.httpPort, rtmp.httpPort}) {
    const Flood flood(port, "");
    EXPECT_LT(OpenFileCount(), 256 - 256 / 8 + 1);
    EXPECT_TRUE(RtspPeer(rtsp.port).Play());
  }
  const std::string play = "GET /live/0 HTTP/1.1\r\n\r\n";
  const Flood viewers(rtmp.httpPort, play);
  TcpPeer viewer(rtmp.httpPort);
  viewer.Send(play);
  EXPECT_TRUE(viewer.ReadMessage().starts_with("HTTP/1.1 200"));
  setrlimit(RLIMIT_NOFILE, &files);
}

TEST_F(Hostile, IdleConnectionsOfOneAddressKeepNoViewerOut) {
  rlimit files;
  getrlimit(RLIMIT_NOFILE, &files);
  files.rlim_cur = files.rlim_max;
  if (files.rlim_max < 3 * network::MaxViewers || setrlimit(RLIMIT_NOFILE, &files))
    GTEST_SKIP() << "too few descriptors";
  RtspPeer early(rtsp.port);
  ASSERT_TRUE(early.Play());
  std::list<TcpPeer> idle;
  while (idle.size() < network::MaxViewers) idle.emplace_back(rtsp.port, /*receiveBuffer=*/0, /*host=*/2);
  EXPECT_TRUE(idle.back().WaitForClose());
  EXPECT_TRUE(RtspPeer(rtsp.port).Play());
  EXPECT_TRUE(FeedFake(rtsp, 0, true) && early.ReadFrame().first >= 0);
}

// libsrt would take gigabytes for the first and the last, and write behind its buffer for the second.
TEST(HostileSrt, NoHandshakeSetsTheSizeOfOurBuffers) {
  constexpr uint16_t StreamId = 5, PacketFilter = 7;
  const Sender sender(Kind::SrtListener, {}, "srt://127.0.0.1:PORT");
  ASSERT_TRUE(LUMSDK_RUN(sender));
  SrtCaller vast(sender.port), tiny(sender.port), filtering(sender.port), honest(sender.port);
  vast.Call(1500, 50'000'000, StreamId);
  tiny.Call(100, 8192, StreamId);
  filtering.Call(1500, 8192, PacketFilter);
  honest.Call(1500, 8192, StreamId);
  EXPECT_TRUE(honest.IsAnswered(0));
  for (SrtCaller* caller : {&vast, &tiny, &filtering}) EXPECT_FALSE(caller->IsAnswered(MSG_DONTWAIT));
}

// libsrt would go through 2 billion packets, and for the second range without end, and answer nobody meanwhile.
TEST(HostileSrt, APeerThatGivesUpPacketsHoldsUpNobody) {
  constexpr uint16_t StreamId = 5;
  const Sender sender(Kind::SrtListener, {}, "srt://127.0.0.1:PORT");
  ASSERT_TRUE(LUMSDK_RUN(sender));
  SrtCaller hostile(sender.port), viewer(sender.port);
  hostile.Call(1500, 8192, StreamId);
  ASSERT_TRUE(hostile.IsAnswered(0));
  for (const uint32_t first : {0, INT32_MAX}) hostile.GiveUp(first, INT32_MAX);
  viewer.Call(1500, 8192, StreamId);
  EXPECT_TRUE(viewer.IsAnswered(0));
}

} // namespace
} // namespace orva::test

/*
 * Two things are measured: what repeated starts and stops add to the process, and how long a stop
 * takes when the peer no longer answers. PrintGrowth compares heap, threads and descriptors around
 * a number of rounds, and MeasureRestarts gives it a start, a viewer, some frames and a stop for
 * each kind of server. MeasureStopsAgainstFrozenPeers suspends real peers with SIGSTOP, so that
 * their connections stay open but nothing is read. Its order matters: the nginx frozen in the
 * first test and the SRT listener frozen in the third serve as silent peers for the clients at the
 * end.
 */
#include "bench/broadcast/restart_bench.h"

#include "bench/broadcast/servers.h"
#include "include/orva/broadcast_client.h"
#include "include/orva/broadcast_server.h"
#include "tests/support/child_process.h"
#include "tests/support/nginx_rtmp.h"
#include "tests/support/process.h"
#include "tests/support/tcp_peer.h"
#include "tests/support/temporary_directory.h"
#include "tests/support/wait.h"

#include <csignal>

namespace orva::bench {
namespace {

using namespace std::literals;
using Clock = std::chrono::steady_clock;

constexpr uint32_t BitRate = 6'000'000;

// Takes servers and clients alike, as their stop functions have the same signature. A stop that
// reports an error ends the benchmark.
double MillisecondsOf(uint32_t (*stop)(void*), void* handle) {
  const Clock::time_point begun = Clock::now();
  Check(stop(handle));
  return (Clock::now() - begun) / 1.0ms;
}

std::string Url(const std::string& scheme, uint16_t port, const std::string& path = "") {
  return scheme + "://127.0.0.1:" + std::to_string(port) + path;
}

// Feeds key frames that only parsers accept.
void Feed(void* server, int frames) {
  // A sequence set, a picture set and a slice of 100,000 filler bytes. The suffix s keeps the zero
  // bytes, which would end a plain C string.
  static const std::string frame =
      "\0\0\0\1\x67\x42\xC0\x0B\xDA\x0A\x36\x40\0\0\0\1\x68\xCE\x3C\x80\0\0\0\1\x65"s + std::string(100'000, '\x88');
  // Frames go in without pacing, and the times start again at 1/30 second with each call.
  for (int number = 1; number <= frames; ++number)
    ORVA_SET_VIDEO_BROADCAST_SERVER_COMPRESSION_BUFFER(server, 0, reinterpret_cast<const uint8_t*>(frame.data()),
                                                       uint32_t(frame.size()), 1, double(number) / FrameRate);
}

// These are the arguments of the transport-stream exports from the one before the account on.
#define TS_ARGUMENTS 0, "", "", 0, 0, 0, 4096, 0, 256, 257, 0, 0, 0

uint32_t RtmpPublisher(void** server, uint16_t port) {
  return ORVA_CREATE_BROADCAST_RTMP_WEB_PORTAL_SERVER(0, Url("rtmp", port, "/live/0").c_str(), server, "", "", 0);
}

} // namespace

void PrintGrowth(const std::string& name, int rounds, const std::function<void()>& round) {
  // A stop's own thread is still ending when the stop returns.
  const auto settle = [] { std::this_thread::sleep_for(300ms); };
  // The first round pays for what is set up once and then kept, so that it doesn't look like
  // growth.
  round();
  settle();
  // The counts are signed because a value can fall, and an unsigned difference would wrap.
  const auto heap = std::ptrdiff_t(test::HeapBytes()), threads = std::ptrdiff_t(test::ThreadCount()),
             files = std::ptrdiff_t(test::OpenFileCount());
  // There is no pause between rounds, so a start may meet the remains of the stop before it.
  for (int count = 0; count < rounds; ++count) round();
  settle();
  std::printf("%-44s %+6td KB, %+td threads, %+td descriptors", name.c_str(),
              (std::ptrdiff_t(test::HeapBytes()) - heap) / 1000, std::ptrdiff_t(test::ThreadCount()) - threads,
              std::ptrdiff_t(test::OpenFileCount()) - files);
}

void MeasureRestarts() {
  const uint16_t port = test::FreePort(), nginxPort = test::FreePort();
  const test::NginxRtmp nginx(nginxPort);
  const test::TemporaryDirectory directory;
  const std::string udp = Url("udp", port), rtp = Url("rtp", port), tcp = Url("tcp", port);
  // clang-format off
  const std::pair<const char*, std::function<uint32_t(void**)>> kinds[] = {
    {"RTSP server", [&](void** made) { return ORVA_CREATE_BROADCAST_RTSP_SERVER(0, 1, made, "", "", port, port + 1, 0, "", ""); }},
    {"raw UDP RTSP server", [&](void** made) { return ORVA_CREATE_BROADCAST_RTSP_RAW_UDP_SERVER(0, 1, made, "", "", port); }},
    {"RTMP server", [&](void** made) { return ORVA_CREATE_BROADCAST_RTMP_SERVER(0, 1, made, "", "", port, port + 1, "", ""); }},
    {"HLS server", [&](void** made) { return ORVA_CREATE_BROADCAST_HLS_SERVER(0, 1, made, directory.Path().c_str(), "live", 1000, 0, 3, 0, nullptr, 1, 0); }},
    {"TS over UDP", [&](void** made) { return ORVA_CREATE_BROADCAST_TS_OVER_UDP_SERVER(0, udp.c_str(), made, "", 0, "", "", 0, 0, 0, 0, 4096, 0, 256, 257, 0, 0, 0); }},
    {"TS over RTP", [&](void** made) { return ORVA_CREATE_BROADCAST_TS_OVER_RTP_SERVER(0, rtp.c_str(), made, "", 0, "", "", 0, 0, 0, 0, 4096, 0, 256, 257, 0, 0, 0); }},
    {"TS over TCP", [&](void** made) { return ORVA_CREATE_BROADCAST_TS_OVER_TCP_SERVER(0, made, port, "", TS_ARGUMENTS); }},
    {"TS over passive TCP", [&](void** made) { return ORVA_CREATE_BROADCAST_TS_OVER_TCP_PASSIVE_SERVER(0, tcp.c_str(), made, TS_ARGUMENTS); }},
    {"TS over HTTP", [&](void** made) { return ORVA_CREATE_BROADCAST_TS_OVER_HTTP_SERVER(0, made, port, "", TS_ARGUMENTS); }},
    {"SRT listener", [&](void** made) { return ORVA_CREATE_BROADCAST_TS_OVER_SRT_SERVER(0, made, port, "", TS_ARGUMENTS, 0, 0, ""); }},
    {"RTMP publisher", [&](void** made) { return RtmpPublisher(made, nginxPort); }}};
  // clang-format on
  for (const auto& [name, create] : kinds) {
    void* server = nullptr;
    // The server is made once for all rounds, so the growth is that of starts and stops, not of
    // creation.
    Check(create(&server));
    double longest = 0;
    PrintGrowth(name + ", 200 restarts"s, 200, [&] {
      StartVideo(server, BitRate, 0);
      // The viewer lives until the round ends, so it is still there during the stop.
      const test::TcpPeer viewer(port);
      Feed(server, 2);
      // This takes in the first round too, which PrintGrowth leaves out of its growth.
      longest = std::max(longest, MillisecondsOf(ORVA_STOP_BROADCAST_SERVER, server));
    });
    std::printf(", longest stop %.0f ms\n", longest);
    Check(ORVA_DESTROY_BROADCAST_SERVER(server));
  }
}

void MeasureStopsAgainstFrozenPeers() {
  std::printf("stops while the peer is frozen (aim: below 1000 ms)\n");
  const auto print = [](const std::string& name, double milliseconds) {
    std::printf("  %-32s %4.0f ms\n", name.c_str(), milliseconds);
  };
  const auto stopWhenFull = [&](const char* name, void* server, pid_t peer) {
    // A suspended process keeps its sockets, and the kernel accepts data for it until the buffers
    // are full.
    kill(peer, SIGSTOP);
    // 200 frames are about 20 MB, meant to be more than the buffers take, so that the stop meets a
    // sender that can't go on.
    Feed(server, 200);
    // The sender gets time to run into the full connection before the stop is timed.
    std::this_thread::sleep_for(300ms);
    print(name, MillisecondsOf(ORVA_STOP_BROADCAST_SERVER, server));
    Check(ORVA_DESTROY_BROADCAST_SERVER(server));
  };
  const uint16_t port = test::FreePort(), srtPort = test::FreePort();
  const test::NginxRtmp nginx(port);
  void* server = nullptr;
  Check(RtmpPublisher(&server, port));
  StartVideo(server, BitRate, 0);
  stopWhenFull("RTMP publisher", server, nginx.Id());

  const std::string srt = Url("srt", srtPort), sink = " " + Url("udp", test::FreePort());
  {
    Check(ORVA_CREATE_BROADCAST_TS_OVER_SRT_SERVER(0, &server, srtPort, "", TS_ARGUMENTS, 0, 0, ""));
    StartVideo(server, BitRate, 0);
    const test::ChildProcess viewer("srt-live-transmit -q " + srt + sink);
    // The server has to be delivering before its peer is frozen. A frame is fed at each try, as
    // without data the bit rate would stay at zero.
    Check(!test::WaitUntil([&] {
      uint32_t isDelivering, bitRate = 0, dropped;
      Feed(server, 1);
      ORVA_GET_VIDEO_BROADCAST_SERVER_NETWORK_QOS_STATUS(server, 0, &isDelivering, &bitRate, &dropped);
      return bitRate > 0;
    }));
    // The server is destroyed in here and the viewer ends with the block, which leaves the SRT
    // port to the listener below.
    stopWhenFull("SRT listener", server, viewer.Id());
  }
  const test::ChildProcess listener("srt-live-transmit -q '" + srt + "?mode=listener'" + sink);
  Check(!test::WaitUntil([&] { return test::IsPortOpen(srtPort); }));
  Check(ORVA_CREATE_BROADCAST_TS_OVER_SRT_WEB_PORTAL_SERVER(0, srt.c_str(), &server, 0, "", TS_ARGUMENTS, 0, 0));
  StartVideo(server, BitRate, 0);
  stopWhenFull("SRT caller", server, listener.Id());

  const uint16_t silent = test::FreePort();
  // The first four go to the port of the frozen nginx: the kernel can still complete a connection,
  // but no answer comes. The SRT address has the frozen listener, and nothing here sends to the
  // silent port.
  for (const std::string& url : {Url("rtsp", port), Url("rtmp", port, "/live/0"), Url("http", port), Url("tcp", port),
                                 srt, Url("udp", silent), Url("rtp", silent), Url("tcpps", silent)}) {
    void* client = nullptr;
    Check(ORVA_CREATE_BROADCAST_CLIENT(0, url.c_str(), &client, ORVA_ENCODER_SOFTWARE, 0, 0, 0));
    // The start must succeed though the peer is silent, so it can't depend on an answer.
    Check(ORVA_START_BROADCAST_CLIENT(client, ORVA_RTSP_TCP, 0, 0));
    // The stop should come while the client is connecting or waiting, not before it has begun.
    std::this_thread::sleep_for(350ms);
    print(url.substr(0, url.find(':')) + " client", MillisecondsOf(ORVA_STOP_BROADCAST_CLIENT, client));
    Check(ORVA_DESTROY_BROADCAST_CLIENT(client));
  }
}

} // namespace orva::bench

/*
 * LiveServer encodes numbered raw frames on a thread of its own and notes when it fed each number;
 * clients in the same process play them over loopback. The delay measurement reads the number back
 * from the decoded picture and looks up its feeding time in fedAt, the state that the feeder and
 * the decoder's callback share. The other measurement counts packets, and repeats the whole life
 * of 64 clients to see what they leave behind.
 */
#include "bench/broadcast/client_bench.h"

#include "bench/broadcast/restart_bench.h"
#include "bench/broadcast/servers.h"
#include "include/orva/broadcast_client.h"
#include "include/orva/broadcast_server.h"
#include "tests/support/patterns.h"
#include "tests/support/tcp_peer.h"
#include "tests/support/wait.h"

#include <algorithm>
#include <array>
#include <atomic>

namespace orva::bench {
namespace {

using namespace std::literals;
using Clock = std::chrono::steady_clock;

// A number comes back after 32 frames, about 1.07 seconds, and its time is overwritten then. A
// delay must be shorter than that to be measured rightly.
constexpr uint32_t BitRate = 6'000'000, DifferentFrames = 32;

// This is an RTSP server in low-latency mode that encodes numbered frames.
class LiveServer {
 public:
  LiveServer() {
    for (uint32_t number = 0; number < DifferentFrames; ++number)
      frames.push_back(test::NumberedFrame(ORVA_COLOR_YV12, Width, Height, number));
    Check(ORVA_CREATE_BROADCAST_RTSP_SERVER(0, 1, &server, "", "", port, 0, /*lowLatency=*/1, "", "127.0.0.1"));
    StartVideo(server, BitRate, ORVA_BROADCAST_FLAG_ENCODE);
    feeder = std::jthread([this](std::stop_token stop) {
      for (uint32_t number = 0; !stop.stop_requested(); number = (number + 1) % DifferentFrames) {
        // The time is stored before the call, so the callback can't find the time of the previous
        // round, and encoding is part of the delay.
        const Clock::time_point now = fedAt[number] = Clock::now();
        ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, 0, ORVA_COLOR_YV12, Width, Height,
                                                             frames[number].data(), uint32_t(frames[number].size()), 0);
        std::this_thread::sleep_until(now + 1'000'000us / FrameRate);
      }
    });
  }

  ~LiveServer() {
    // Assigning an empty thread asks the feeder to stop and joins it. This must come first, as the
    // feeder uses the server.
    feeder = {};
    ORVA_DESTROY_BROADCAST_SERVER(server);
  }

  void* CreateClient(uint32_t number) const {
    void* client = nullptr;
    const std::string url = "rtsp://127.0.0.1:" + std::to_string(port) + "/0";
    Check(ORVA_CREATE_BROADCAST_CLIENT(number, url.c_str(), &client, ORVA_ENCODER_SOFTWARE, 0, 0, 0));
    return client;
  }

  std::array<std::atomic<Clock::time_point>, DifferentFrames> fedAt;

 private:
  const uint16_t port = test::FreePort();
  void* server = nullptr;
  std::vector<std::vector<uint8_t>> frames;
  std::jthread feeder;
};

void StartAtLowLatency(void* client) {
  Check(ORVA_START_BROADCAST_CLIENT_EX(client, ORVA_RTSP_TCP, 0, 0, 0, /*lowLatency=*/1, 0, 0, nullptr));
}

// Reads the number from the luma of the blocks in the frame's top row.
uint32_t NumberOf(const uint8_t* frame) {
  uint32_t number = 0;
  // Sixteen blocks of 120 pixels are sampled at their centres in row 8: x is 60 for bit 0 and 180
  // for bit 1.
  for (uint32_t bit = 0; bit < 16; ++bit)
    number |= uint32_t(frame[8 * Width + (2 * bit + 1) * Width / 32] > 128) << bit;
  // The remainder keeps the index inside fedAt even if the picture is damaged.
  return number % DifferentFrames;
}

} // namespace

void MeasureEndToEndDelay() {
  struct Meter {
    LiveServer server;
    std::vector<double> delays;
  } meter;
  void* client = meter.server.CreateClient(0);
  const auto onFrame = [](void*, uint32_t, double, uint8_t* frame, uint32_t length, void* user) {
    Meter& meter = *static_cast<Meter*>(user);
    if (length) meter.delays.push_back((Clock::now() - meter.server.fedAt[NumberOf(frame)].load()) / 1.0ms);
    return 0u;
  };
  Check(ORVA_REGISTER_VIDEO_DECODER_BROADCAST_CLIENT_CALLBACK(client, onFrame, &meter));
  StartAtLowLatency(client);
  std::this_thread::sleep_for(8s);
  // The callback appends to the delays, so the client has to go before they are sorted.
  Check(ORVA_DESTROY_BROADCAST_CLIENT(client));
  // With no frame at all, at() below throws and the benchmark ends. The aim is two frame periods,
  // 66.7 ms.
  std::ranges::sort(meter.delays);
  std::printf("raw frame fed to frame decoded, low latency: %.1f ms in the median of %zu frames (aim: below %.1f)\n",
              meter.delays.at(meter.delays.size() / 2), meter.delays.size(), 2000.0 / FrameRate);
}

void MeasureManyClients() {
  const LiveServer server;
  PrintGrowth("64 clients at once, 3 times", 3, [&] {
    std::array<void*, 64> clients;
    // The callbacks count into this array, so the clients are destroyed before the round ends.
    std::array<std::atomic<uint32_t>, clients.size()> packets{};
    for (uint32_t number = 0; number < clients.size(); ++number) {
      const auto count = [](void*, uint32_t, double, uint8_t*, uint32_t, uint32_t, void* counter) {
        ++*static_cast<std::atomic<uint32_t>*>(counter);
        return 0u;
      };
      Check(ORVA_REGISTER_VIDEO_BROADCAST_CLIENT_CALLBACK(clients[number] = server.CreateClient(number), count,
                                                          &packets[number]));
      StartAtLowLatency(clients[number]);
    }
    // WaitUntil returns true on success, hence the negation: a client without more than 30 packets
    // in two minutes ends the benchmark.
    Check(!test::WaitUntil([&] { return std::ranges::all_of(packets, [](auto& count) { return count > FrameRate; }); },
                           120s));
    for (void* client : clients) Check(ORVA_DESTROY_BROADCAST_CLIENT(client));
  });
  std::printf("\n");
}

} // namespace orva::bench

// Sends raw 1080p60 from the feeding call of an NDI server to the decoder callback of a client on loopback, and
// measures frames, delay and the CPU time of both ends. The rival is the least that any transport must do: one write
// and one read on a TCP socket.
//   ndi_bench [seconds for each case] [color space]
#include "include/orva/broadcast_client.h"
#include "include/orva/broadcast_server.h"
#include "include/orva/ndi.h"
#include "tests/support/private_network.h"
#include "tests/support/wait.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cstring>
#include <functional>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;
constexpr uint32_t Width = 1920, Height = 1080, FrameRate = 60, WarmUpFrames = 30;

struct ColorSpace {
  const char* name;
  uint32_t code, bitsPerPixel;
};
constexpr ColorSpace colorSpaces[] = {
    {"Y800", ORVA_COLOR_Y800, 8},      {"YV12", ORVA_COLOR_YV12, 12}, {"I420", ORVA_COLOR_I420, 12},
    {"NV12", ORVA_COLOR_NV12, 12},     {"YUY2", ORVA_COLOR_YUY2, 16}, {"UYVY", ORVA_COLOR_UYVY, 16},
    {"YV24", ORVA_COLOR_YV24, 24},     {"P010", ORVA_COLOR_P010, 24}, {"RGB24", ORVA_COLOR_RGB24, 24},
    {"BGR24", ORVA_COLOR_BGR24, 24},   {"P210", ORVA_COLOR_P210, 32}, {"RGBA32", ORVA_COLOR_RGBA32, 32},
    {"BGRA32", ORVA_COLOR_BGRA32, 32}, {"Y416", ORVA_COLOR_Y416, 64}};

// Each frame begins with its number.
class Run {
 public:
  // Three seconds give 30 + 3 * 60 = 210 entries. Both vectors get their full size here, so the
  // receiver can note arrivals while Feed runs without a reallocation moving them. `arrived` takes
  // its size from `fed`, which must stay declared before it.
  Run(const ColorSpace& colorSpace, uint32_t seconds)
      : frame(size_t(Width) * Height * colorSpace.bitsPerPixel / 8, 128),
        fed(WarmUpFrames + seconds * FrameRate),
        arrived(fed.size()) {}

  void Feed(const std::function<void()>& send) {
    const Clock::time_point start = Clock::now();
    for (uint32_t number = 0; number < fed.size(); ++number) {
      std::memcpy(frame.data(), &number, sizeof number);
      // Each time is worked out from the start, so one late frame does not push back the rest. The
      // factor is 64 bits wide because a 32-bit product would overflow from frame 4,295 on, after
      // some 72 seconds.
      std::this_thread::sleep_until(start + std::chrono::microseconds(1'000'000ll * number / FrameRate));
      // std::clock counts the CPU time of all threads of the process, and thus of both ends.
      if (number == WarmUpFrames) cpu = std::clock();
      // The time is taken before the call, so the delay includes what `send` itself spends on the
      // feeding thread.
      fed[number] = Clock::now();
      send();
    }
    feedingTime = Clock::now() - fed[WarmUpFrames];
    // The last frames get time to arrive, and the work on them still counts as CPU time.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    cpu = std::clock() - cpu;
  }

  void Note(const uint8_t* received) {
    uint32_t number = 0;
    std::memcpy(&number, received, sizeof number);
    // A number beyond the run makes at() throw instead of writing outside the vector. If a frame
    // comes twice, the later time stays.
    arrived.at(number) = Clock::now();
  }

  // Call this once the receiver has ended.
  void Print() const {
    std::vector<double> delays;
    // A frame that did not come keeps the default time point, which is not later than its feeding
    // time, and so drops out here.
    for (size_t number = WarmUpFrames; number < fed.size(); ++number)
      if (arrived[number] > fed[number])
        delays.push_back(std::chrono::duration<double, std::milli>(arrived[number] - fed[number]).count());
    if (delays.empty()) return void(std::printf(" | no frame arrived       "));
    std::ranges::sort(delays);
    const double count = double(delays.size());
    // From the first measured send to the last there is one interval fewer than frames, so one is
    // added: 180 frames in about 2.983 + 0.017 seconds make 60 a second. The CPU time is divided
    // by the frames that arrived, not by those fed.
    std::printf(" | %4.1f %5.1f %5.1f %5.1f", count / (feedingTime.count() + 1.0 / FrameRate),
                delays[delays.size() / 2], delays[delays.size() * 95 / 100],
                double(cpu) * 1000 / CLOCKS_PER_SEC / count);
  }
  double CpuTime() const { return double(cpu); }

  std::vector<uint8_t> frame;

 private:
  std::vector<Clock::time_point> fed, arrived;
  std::chrono::duration<double> feedingTime = {};
  std::clock_t cpu = 0;
};

void SendWithOrva(Run& run, uint32_t colorSpace, uint32_t flags) {
  constexpr uint32_t LowLatency = 1;
  void *server = nullptr, *client = nullptr;
  ORVA_CREATE_BROADCAST_NDI_SERVER(0, "bench", nullptr, &server, 0, 0, nullptr);
  ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(server, 0, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_RAW, colorSpace, Width, Height,
                                           FrameRate, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                                           ORVA_BROADCAST_FLAG_NETWORK | ORVA_BROADCAST_FLAG_ENCODE | flags);
  ORVA_START_BROADCAST_SERVER(server, nullptr);
  const auto onFrame = [](void*, uint32_t, double, uint8_t* buffer, uint32_t, void* user) {
    if (buffer) static_cast<Run*>(user)->Note(buffer);
    return 0u;
  };
  ORVA_CREATE_BROADCAST_NDI_CLIENT(0, "bench", nullptr, &client, 0, ORVA_ENCODER_SOFTWARE, 0, 0, 0);
  ORVA_REGISTER_VIDEO_DECODER_BROADCAST_CLIENT_CALLBACK(client, onFrame, &run);
  ORVA_START_BROADCAST_CLIENT_EX(client, 0, 0, 0, 0, LowLatency, 0, 0, nullptr);
  // Without a ready client nothing is fed, and Print then reports that no frame arrived.
  if (orva::test::WaitUntil([&] { return ORVA_SET_BROADCAST_CLIENT_CUSTOM_PROPERTY(client, "ready", "") == 0; }))
    run.Feed([&] {
      ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, 0, colorSpace, Width, Height, run.frame.data(),
                                                           uint32_t(run.frame.size()), 0);
    });
  ORVA_DESTROY_BROADCAST_CLIENT(client);
  ORVA_DESTROY_BROADCAST_SERVER(server);
}

void SendWithSocket(Run& run) {
  // Port 0 lets the system choose one; getsockname then writes it into this address for connect.
  sockaddr_in address = {AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
  sockaddr* const place = reinterpret_cast<sockaddr*>(&address);
  socklen_t size = sizeof address;
  const int listener = socket(AF_INET, SOCK_STREAM, 0), out = socket(AF_INET, SOCK_STREAM, 0);
  // connect returns before accept is called, because the system completes the connection in the
  // listener's queue. One thread can therefore set up both ends.
  if (bind(listener, place, size) || listen(listener, 1) || getsockname(listener, place, &size) ||
      connect(out, place, size))
    std::abort();
  const int in = accept(listener, nullptr, nullptr);
  std::thread receiver([&, frame = run.frame]() mutable {
    while (recv(in, frame.data(), frame.size(), MSG_WAITALL) == ssize_t(frame.size())) run.Note(frame.data());
  });
  run.Feed([&] { send(out, run.frame.data(), run.frame.size(), 0); });
  // This makes recv return 0, which ends the receiver's loop. Without it, join would wait forever.
  close(out);
  receiver.join();
  close(in);
  close(listener);
}

} // namespace

int main(int count, char** arguments) {
  // At least one second is needed: with zero, Feed would read fed[30] of a vector of 30.
  const uint32_t seconds = count > 1 ? uint32_t(std::max(std::atoi(arguments[1]), 1)) : 3;
  orva::test::PrivateNetwork network;
  if (!network.Enter()) {
    std::puts("It takes a network namespace to keep the broadcasts on this machine.");
    return 1;
  }
  std::puts(
      "1080p60. Each: frames a second; delay in ms, median and 95 % (goal: under 16.7); CPU ms a frame, both ends");
  std::printf("%-6s | %-22s | %-22s | %-22s | CPU ratio\n", "", "Orva", "on the feeding thread", "plain socket");
  for (const ColorSpace& colorSpace : colorSpaces) {
    if (count > 2 && std::strcmp(arguments[2], colorSpace.name) != 0) continue;
    Run threaded(colorSpace, seconds), direct(colorSpace, seconds), rival(colorSpace, seconds);
    SendWithOrva(threaded, colorSpace.code, 0);
    SendWithOrva(direct, colorSpace.code, ORVA_BROADCAST_FLAG_ON_FEEDING_THREAD);
    SendWithSocket(rival);
    std::printf("%-6s", colorSpace.name);
    for (const Run* run : {&threaded, &direct, &rival}) run->Print();
    // All three runs are set to feed the same number of frames, so their totals are compared
    // directly, however many arrived.
    std::printf(" | %.2f %.2f\n", threaded.CpuTime() / rival.CpuTime(), direct.CpuTime() / rival.CpuTime());
    std::fflush(stdout);
  }
}

// Measures what serving viewers costs, against gst-rtsp-server and nginx-rtmp, and then our server and client together.
#include "bench/broadcast/audience.h"
#include "bench/broadcast/client_bench.h"
#include "bench/broadcast/restart_bench.h"
#include "bench/broadcast/servers.h"
#include "tests/support/nginx_rtmp.h"
#include "tests/support/tcp_peer.h"

#include <sys/resource.h>
#include <unistd.h>

namespace orva::bench {
namespace {

using namespace std::literals;

constexpr auto MeasuredTime = 10s;

std::string MakeClip(const test::TemporaryDirectory& directory, const std::string& bitRate) {
  const std::string path = directory.File(bitRate + ".h264");
  // ReadFrames cuts the clip at the access unit delimiters, and Serve knows a key frame by its
  // repeated headers, so both x264 options are needed. Four seconds make 120 frames with a key
  // frame every 60, so the loop starts again at a key frame.
  test::ChildProcess ffmpeg(
      "ffmpeg -v error -f lavfi -i testsrc2=s=1920x1080:r=30 -t 4 -c:v libx264 -preset ultrafast -tune zerolatency "
      "-x264-params sliced-threads=0:aud=1:repeat-headers=1 -g 60 -b:v " +
      bitRate + " -maxrate " + bitRate + " -bufsize " + bitRate + " " + path);
  if (ffmpeg.Wait(10min)) throw std::runtime_error(ffmpeg.Output());
  return path;
}

// Starts this program again with a kind, a port and a clip, which makes main call Serve. For
// nginx, the child publishes to an nginx that is already there.
struct Server {
  Server(const std::string& kind, const std::string& clip)
      : nginx(kind == "nginx" ? std::make_optional<test::NginxRtmp>(port) : std::nullopt),
        process(std::filesystem::read_symlink("/proc/self/exe").string() + " " + (nginx ? "publish" : kind) + " " +
                std::to_string(port) + " " + clip) {
    // With nginx the open port shows that nginx listens, not that the publisher has arrived.
    if (!test::WaitUntil([this] { return test::IsPortOpen(port); }))
      throw std::runtime_error(kind + ": " + process.Output());
  }

  double CpuSeconds() const {
    clockid_t clock;
    timespec time{};
    // If the clock can't be had, the time stays zero.
    if (clock_getcpuclockid(nginx ? nginx->Id() : process.Id(), &clock) == 0) clock_gettime(clock, &time);
    return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
  }

  double ResidentMegabytes() const {
    double pages = 0;
    // The first field is the total size; the second overwrites it with the resident pages. At 4096
    // bytes a page, 25,000 pages are 102.4 MB.
    std::ifstream("/proc/" + std::to_string(process.Id()) + "/statm") >> pages >> pages;
    return pages * getpagesize() / 1e6;
  }

  // Members are initialized in this order, and each of the next two needs the ones before it.
  const uint16_t port = test::FreePort();
  const std::optional<test::NginxRtmp> nginx; // its publisher's time doesn't count
  const test::ChildProcess process;
};

struct Cost {
  double cpuPercent, delayMs;
};

Cost Measure(const std::string& kind, Protocol protocol, const std::string& clip, size_t viewers) {
  const Server server(kind, clip);
  Audience audience(protocol, server.port, viewers);
  // The viewers have connected or failed by now, so the cost of their start isn't counted.
  const double before = server.CpuSeconds();
  std::this_thread::sleep_for(MeasuredTime);
  // 2.5 seconds of CPU time in 10 seconds make 25 %. The clock is read before Finish, which may
  // wait for more frames.
  const double cpuPercent = (server.CpuSeconds() - before) / double(MeasuredTime.count()) * 100;
  const Audience::Result result = audience.Finish();
  std::printf("  %-9s %5.1f %% of a core, delay %6.2f ms, %zu gaps, %zu viewers failed\n", kind.c_str(), cpuPercent,
              result.delayMs, result.gaps, result.failures);
  return {cpuPercent, result.delayMs};
}

void Compare(const char* kind, const char* rival, Protocol protocol, const std::string& clip, const char* aim) {
  std::printf("100 viewers, 1080p30 at 6 Mbit/s\n");
  // The first measurement ends, and its server with it, before the second begins, so the rivals
  // don't compete for the machine.
  const Cost ours = Measure(kind, protocol, clip, 100), theirs = Measure(rival, protocol, clip, 100);
  std::printf("  ratio     %5.2f of the CPU, %.2f of the delay (aim: %s)\n", ours.cpuPercent / theirs.cpuPercent,
              ours.delayMs / theirs.delayMs, aim);
}

void MeasureStalledViewer(const std::string& clip) {
  const Server server("rtsp", clip);
  // The server's growth at its start must be over before the baseline is read, or the viewer would
  // be charged for it.
  std::this_thread::sleep_for(5s);
  const double before = server.ResidentMegabytes();
  const StalledViewer viewer(server.port);
  std::this_thread::sleep_for(MeasuredTime);
  std::printf("a stalled viewer costs %.1f MB (aim: at most 4)\n", server.ResidentMegabytes() - before);
}

void Run() {
  rlimit files;
  getrlimit(RLIMIT_NOFILE, &files);
  // A thousand viewers need a descriptor each, here and in the server, which can exceed a usual
  // soft limit. Child processes inherit the raised one.
  files.rlim_cur = files.rlim_max;
  setrlimit(RLIMIT_NOFILE, &files);
  const test::TemporaryDirectory directory;
  const std::string clip = MakeClip(directory, "6M"), smallClip = MakeClip(directory, "1M");
  Compare("rtsp", "gst-rtsp", Protocol::Rtsp, clip, "at most 0.5 of both");
  Compare("rtmp", "nginx", Protocol::Rtmp, clip, "at most 1.2 of the CPU");
  std::printf("1000 viewers at 1 Mbit/s\n");
  Measure("rtsp", Protocol::Rtsp, smallClip, 1000);
  Measure("rtmp", Protocol::Rtmp, smallClip, 1000);
  MeasureStalledViewer(clip);
  MeasureEndToEndDelay();
  MeasureManyClients();
  MeasureRestarts();
  MeasureStopsAgainstFrozenPeers();
}

} // namespace
} // namespace orva::bench

int main(int count, char** arguments) {
  // Lines appear as they are finished even when the output goes to a pipe or a file.
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  // Serve doesn't return, so a child never gets to the measurements below.
  if (count == 4) orva::bench::Serve(arguments[1], uint16_t(std::stoi(arguments[2])), arguments[3]);
  if (count == 2 && arguments[1] == std::string_view("restarts")) // measures only starts and stops
  {
    orva::bench::MeasureRestarts();
    orva::bench::MeasureStopsAgainstFrozenPeers();
    return 0;
  }
  orva::bench::Run();
}

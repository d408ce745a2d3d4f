// Records a moving 1080p desktop at 30 frames a second, and compares our CPU time with that of the ffmpeg program with
// the same encoder settings. The rival's start-up is measured apart and taken off. Usage: desktop_bench [seconds]
#include "bench/checks.h"
#include "include/orva/device_recording.h"
#include "tests/support/media_file.h"
#include "tests/support/temporary_directory.h"
#include "tests/support/virtual_display.h"
#include "tests/support/wait.h"

#include <sys/resource.h>

#include <atomic>
#include <cstdio>

namespace orva::bench {
namespace {

// Finds the CPU time per recorded frame of two recorders that film the same virtual display one
// after the other. The library records within this process and ffmpeg as a child, so each is read
// from its own resource counter. The divisor is the number of frames found in the file, not the
// number asked for. All recordings go to one path, so the frames of each must be counted before
// the next recording replaces them.
constexpr int Width = 1920, Height = 1080, FrameRate = 30, BitRate = 6'000'000, Gop = 60;

// RUSAGE_CHILDREN covers just children that have ended and been waited for. std::system waits, so
// the difference around it is the cost of that one command.
double CpuSeconds(int who) {
  rusage usage;
  getrusage(who, &usage);
  const auto seconds = [](timeval time) { return double(time.tv_sec) + double(time.tv_usec) / 1e6; };
  return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

double PerFrame(double seconds, const std::string& path) {
  const size_t frames = test::ReadMediaFile(path).video.at(0).Numbers().size();
  return seconds / double(frames);
}

double OursPerFrame(const std::string& path, int seconds) {
  constexpr uint32_t Channel = 0, ConstantRate = 1;
  // The callback sets this while the main thread polls it, hence the atomic.
  std::atomic<bool> isRunning = false;
  const auto onFrame = [](void*, double, uint8_t* frame, uint32_t, void* flag) -> uint32_t {
    if (frame) *static_cast<std::atomic<bool>*>(flag) = true;
    return 0;
  };
  void* desktop;
  Check(ORVA_CREATE("DESKTOP", 0, 0, &desktop, 0, 0));
  Check(ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(desktop, onFrame, &isRunning));
  Check(ORVA_RUN(desktop));
  // Check takes zero for success, as the library returns it, so the truth value is negated.
  Check(!test::WaitUntil([&] { return isRunning.load(); }));
  Check(ORVA_SET_VIDEO_RECORD_PROPERTY(desktop, Channel, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264, ConstantRate,
                                       ORVA_KEEP, BitRate, Gop, 0, 0, 0));
  // The count starts once frames arrive, so opening the desktop is left out. Stopping lies inside
  // the measured span, as finishing the file is part of the recording.
  const double before = CpuSeconds(RUSAGE_SELF);
  Check(ORVA_START_RECORD(desktop, Channel, path.c_str(), ORVA_CHANNEL_DEFAULT | ORVA_RECORD_VIDEO_ONLY, 0, 0, 0, 0,
                          nullptr));
  std::this_thread::sleep_for(std::chrono::seconds(seconds));
  Check(ORVA_STOP_RECORD(desktop, Channel, 0, 30'000));
  const double used = CpuSeconds(RUSAGE_SELF) - before;
  Check(ORVA_DESTROY(desktop));
  return PerFrame(used, path);
}

double RivalSeconds(const std::string& path, int frames) {
  const std::string rate = std::to_string(BitRate);
  const std::string command =
      "ffmpeg -v error -y -f x11grab -framerate " + std::to_string(FrameRate) +
      " -i $DISPLAY -vsync passthrough -frames:v " + std::to_string(frames) +
      " -pix_fmt yuv420p -c:v libx264 -preset ultrafast -tune zerolatency -thread_type slice -g " +
      std::to_string(Gop) + " -b:v " + rate + " -maxrate " + rate + " -bufsize " + rate + " " + path;
  const double before = CpuSeconds(RUSAGE_CHILDREN);
  Check(uint32_t(std::system(command.c_str())));
  return CpuSeconds(RUSAGE_CHILDREN) - before;
}

} // namespace
} // namespace orva::bench

int main(int count, char** arguments) {
  using namespace orva::bench;
  // Text that is not a number reads as 0 and becomes 1 second. The default of 8 asks ffmpeg for
  // 240 frames.
  const int seconds = count > 1 ? std::max(1, std::atoi(arguments[1])) : 8;
  const orva::test::VirtualDisplay display(Width, Height);
  // The shell returns at once and this process never waits for the scene itself, so the scene's
  // CPU time does not get into ffmpeg's.
  Check(uint32_t(std::system(SCENE_PROGRAM " &"))); // it ends with the display
  const orva::test::TemporaryDirectory directory;
  const std::string path = directory.File("desktop.mp4");
  const double ours = OursPerFrame(path, seconds), startUp = RivalSeconds(path, 1);
  const double rival = PerFrame(RivalSeconds(path, seconds * FrameRate) - startUp, path);
  std::printf("CPU per frame: ours %.2f ms, ffmpeg %.2f ms, ratio %.2f\n", ours * 1e3, rival * 1e3, ours / rival);
}

// Measures export, merge and transcoding against the ffmpeg program doing the same.
#include "bench/checks.h"
#include "include/orva/editing.h"
#include "include/orva/player.h"
#include "include/orva/transcoder.h"
#include "tests/support/temporary_directory.h"

#include <chrono>
#include <cstdio>
#include <functional>

#include <sys/resource.h>

namespace orva::bench {
namespace {

// Makes a clip of ten seconds, lengthens it to five minutes by copying its streams, and has the
// library and ffmpeg export, merge and transcode in turn. Compare runs one such pair for several
// rounds and prints a row with elapsed time, CPU time and their ratios. The contenders write to
// the same output path, so each run replaces the result of the one before.
constexpr int Rounds = 3;

struct Cost {
  double wall, cpu; // seconds
};

Cost Now() {
  Cost now = {std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count(), 0};
  // The library works in this process and ffmpeg in a child, so adding both counters lets one
  // function measure either. A child's time is added once it has been waited for.
  for (const auto who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
    rusage usage;
    getrusage(who, &usage);
    for (const timeval& time : {usage.ru_utime, usage.ru_stime})
      now.cpu += double(time.tv_sec) + double(time.tv_usec) / 1e6;
  }
  return now;
}

void KeepLeast(Cost& least, const std::function<void()>& work) {
  const Cost before = Now();
  work();
  const Cost after = Now();
  // The two minima are kept apart, so they may come from different rounds.
  least = {std::min(least.wall, after.wall - before.wall), std::min(least.cpu, after.cpu - before.cpu)};
}

void Compare(const char* name, const std::function<void()>& orva, const std::string& ffmpegArguments) {
  Cost ours = {1e9, 1e9}, theirs = ours;
  for (int round = 0; round < Rounds; ++round) {
    KeepLeast(ours, orva);
    KeepLeast(theirs, [&] { Ffmpeg(ffmpegArguments); });
  }
  std::printf("%-28s %8.3f %8.3f %6.2f   %8.3f %8.3f %6.2f\n", name, ours.wall, theirs.wall, ours.wall / theirs.wall,
              ours.cpu, theirs.cpu, ours.cpu / theirs.cpu);
}

// Opening and closing the file belong to the measured time, just as ffmpeg's figure includes its
// start.
void Export(const std::string& source, double start, double stop, const std::string& output) {
  void* file = nullptr;
  Check(ORVA_OPEN_FILE(source.c_str(), &file, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                       nullptr, nullptr, nullptr, nullptr, 0, 0, 0, 0));
  Check(ORVA_EXPORT_FILE(file, start, stop, output.c_str(), 0));
  Check(ORVA_DESTROY_FILE(file));
}

// The output has a constant bit rate, and the encoder its fastest preset.
void Transcode(const std::string& source, uint32_t width, uint32_t height, const std::string& output) {
  constexpr uint32_t ConstantRate = 1, Keep = ORVA_KEEP;
  void* transcoder = nullptr;
  Check(ORVA_CREATE_FILE_TRANSCODER(source.c_str(), &transcoder, 0, nullptr, nullptr, nullptr, nullptr, nullptr,
                                    nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr));
  Check(ORVA_SET_VIDEO_FILE_TRANSCODER_PROPERTY(transcoder, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264, width, height, 30,
                                                ConstantRate, Keep, 4'000'000, 30, Keep, Keep));
  // There is no separate wait for the end, so the measurement relies on this call and the next to
  // return after the output is complete.
  Check(ORVA_START_FILE_TRANSCODER(transcoder, output.c_str()));
  Check(ORVA_DESTROY_FILE_TRANSCODER(transcoder));
}

void Run() {
  const test::TemporaryDirectory directory;
  const std::string clip = directory.File("clip.mp4"), out = directory.File("out.mp4");
  // With 30 frames a second, -g 30 puts a key frame at least once a second, so a cut that copies
  // the streams finds one close by.
  Ffmpeg(
      "-f lavfi -i testsrc2=s=1280x720:r=30:d=10 -f lavfi -i sine=r=48000:d=10 -ac 2 -c:v libx264 -preset superfast -g "
      "30 -b:v 4M " +
      clip);
  std::printf("720p at 4 Mbit/s with AAC; least of %d rounds\n%-28s %8s %8s %6s   %8s %8s %6s\n", Rounds, "", "seconds",
              "ffmpeg", "ratio", "CPU", "ffmpeg", "ratio");
  for (const std::string extension : {"mp4", "ts"}) {
    const std::string video = directory.File("long." + extension);
    // The concat demuxer reads one file per line, and naming the video twice joins it to itself.
    // Its paths are absolute, which -safe 0 permits.
    const std::string list = directory.Write("list", "file " + video + "\nfile " + video + "\n");
    // The clip is played once and repeated 29 times, which makes 300 seconds. The export from 30
    // to 270 thus lies well inside.
    Ffmpeg("-stream_loop 29 -i " + clip + " -c copy " + video);
    Compare(("export 4 min of " + extension).c_str(), [&] { Export(video, 30, 270, out); },
            "-ss 30 -t 240 -i " + video + " -c copy " + out);
    Compare(("merge 2 x 5 min of " + extension).c_str(),
            [&] { Check(ORVA_MERGE_FILES(video.c_str(), video.c_str(), out.c_str(), nullptr)); },
            "-f concat -safe 0 -i " + list + " -c copy " + out);
  }
  // A maximum rate equal to the average holds ffmpeg to the constant 4 Mbit/s that Transcode asks
  // for.
  const std::string encoder =
      " -c:v libx264 -preset ultrafast -tune zerolatency -profile:v baseline -g 30 -b:v 4M -maxrate 4M -bufsize 4M "
      "-c:a aac -b:a 128k " +
      out;
  Compare(
      "transcode 10 s", [&] { Transcode(clip, 1280, 720, out); }, "-i " + clip + encoder);
  Compare(
      "transcode 10 s to 360p", [&] { Transcode(clip, 640, 360, out); },
      "-i " + clip + " -s 640x360 -sws_flags bilinear" + encoder);
}

} // namespace
} // namespace orva::bench

int main() { orva::bench::Run(); }

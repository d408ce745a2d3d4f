// Measures what the way from a raw frame to the file costs over libavcodec and libavformat driven directly.
#include "bench/checks.h"
#include "bench/recording/allocation_count.h"
#include "bench/recording/direct_recorder.h"
#include "include/orva/recording.h"
#include "tests/support/patterns.h"
#include "tests/support/temporary_directory.h"

#include <cmath>
#include <cstdio>
#include <ctime>

namespace orva::bench {
namespace {

constexpr int Rounds = 5;

// Paints a textured frame that swings to and fro, so that the encoder has motion to find and detail to code.
SourceClip MakeSourceClip(uint32_t colorSpace, bool hasSeveralThreads) {
  constexpr int DifferentFrames = 20, Seconds = 10;
  SourceClip sourceClip{colorSpace, hasSeveralThreads, {}, Seconds * FrameRate};
  for (int number = 0; number < DifferentFrames; ++number) {
    // Starts at 40 pixels, falls by 4 a picture to 0 at number 10 and rises to 36 at number 19, so
    // going back to number 0 is one more step of 4 and no jump.
    const int shift = 4 * std::abs(number - DifferentFrames / 2);
    sourceClip.frames.push_back(test::PaintFrame(colorSpace, Width, Height, [&](int x, int y) {
      x += shift;
      // The shift is at most 40, so x stays below Width + 64 and the second value below 255. The
      // other two wrap within a byte.
      return test::Color{(x ^ y) & 0xFF, x * 255 / (Width + 64), (x * y >> 9) & 0xFF};
    }));
  }
  return sourceClip;
}

// Returns the allocations between feeding calls and the encoder after the first second.
uint64_t RecordWithOrva(const SourceClip& sourceClip, const std::string& path) {
  constexpr uint32_t constantRate = 1, longestWait = 60'000;
  // The allocation count needs the encoder to be called on the feeding thread: a call from another
  // thread would not stop this thread's counting, which would run on until the feeding call
  // returns.
  constexpr uint32_t flags =
      ORVA_RECORD_FILE | ORVA_RECORD_ENCODE | ORVA_RECORD_VIDEO_ONLY | ORVA_RECORD_ON_FEEDING_THREAD;
  Check(ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY_EX(0, 0, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264, sourceClip.colorSpace,
                                                Width, Height, FrameRate, 0, 0, 0, 0, constantRate, 0, BitRate,
                                                KeyFrameDistance, 0, 0, 0, 0, 0, sourceClip.hasSeveralThreads, 0, 0, 0,
                                                0, 0, 0, 0, 0, 0, 0, 0, 0));
  Check(ORVA_START_SHARE_RECORD(0, path.c_str(), flags, 0, 0, 0, 0, nullptr));
  uint64_t allocations = 0;
  for (int number = 0; number < sourceClip.length; ++number) {
    const std::vector<uint8_t>& frame = sourceClip[number];
    // The first 60 frames go uncounted, so what is allocated once at the start stays out. For them
    // EndCountingAllocations returns 0.
    if (number >= FrameRate) BeginCountingAllocations();
    // Time stamps start at 1 second: frame 90 gets 1 + 90 / 60 = 2.5.
    Check(ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER(0, sourceClip.colorSpace, Width, Height, frame.data(),
                                                           uint32_t(frame.size()), 1 + double(number) / FrameRate));
    allocations += EndCountingAllocations();
  }
  Check(ORVA_STOP_SHARE_RECORD(0, 0, longestWait));
  return allocations;
}

template <class Work>
double CpuSeconds(Work work) {
  // std::clock adds up the processor time of all threads in the process, so work handed to another
  // thread still counts, while waiting does not.
  const std::clock_t start = std::clock();
  work();
  return double(std::clock() - start) / CLOCKS_PER_SEC;
}

// Sorts its own copy, which must not be empty. Of five rounds it returns the third smallest, so
// one or two slow rounds barely matter.
double Median(std::vector<double> values) {
  std::ranges::sort(values);
  return values[values.size() / 2];
}

void Compare(const char* name, uint32_t colorSpace, bool hasSeveralThreads = false) {
  const test::TemporaryDirectory directory;
  const std::string orvaFile = directory.File("orva.mp4"), directFile = directory.File("direct.mp4");
  const SourceClip sourceClip = MakeSourceClip(colorSpace, hasSeveralThreads);
  std::vector<double> orva, direct;
  uint64_t allocations = 0;
  for (int round = 0; round < Rounds; ++round) {
    orva.push_back(CpuSeconds([&] { allocations += RecordWithOrva(sourceClip, orvaFile); }));
    direct.push_back(CpuSeconds([&] { RecordDirectly(sourceClip, directFile); }));
  }
  // A median of 1.1 s against 1.0 s prints +10.0 %. The allocations are summed over all rounds,
  // while the file sizes are those of the last, as each round writes to the same two paths.
  std::printf("%-22s %8.3f %8.3f %+8.1f %% %12lu %10ju %10ju\n", name, Median(orva), Median(direct),
              100 * (Median(orva) / Median(direct) - 1), allocations, std::filesystem::file_size(orvaFile) / 1000,
              std::filesystem::file_size(directFile) / 1000);
}

} // namespace
} // namespace orva::bench

int main() {
  std::printf("1920x1080 to H.264 in MP4; CPU seconds of all threads, median of %d\n", orva::bench::Rounds);
  std::printf("%-22s %8s %8s %10s %12s %10s %10s\n", "", "Orva", "direct", "more", "allocations", "Orva kB",
              "direct kB");
  orva::bench::Compare("YV12", ORVA_COLOR_YV12);
  orva::bench::Compare("NV12", ORVA_COLOR_NV12);
  orva::bench::Compare("YUY2", ORVA_COLOR_YUY2);
  // Both encoders may use several threads here; their processor times add up, so running side by
  // side does not by itself lower the figure.
  orva::bench::Compare("YV12, several threads", ORVA_COLOR_YV12, true);
}

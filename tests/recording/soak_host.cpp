// This host records for a long time, as a surveillance station does: 16 recorders and a device, all cutting segments.
//
//   soak_host <minutes> [<width> <height> <seconds per segment> <seconds per report>]
//
// It reports its memory as it goes, and fails when the second half of the run needed clearly more than the first.
#include "include/orva/device_recording.h"
#include "include/orva/recording.h"
#include "tests/support/temporary_directory.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <malloc.h>
#include <random>
#include <string>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

constexpr uint32_t Recorders = 16, FrameRate = 10, SampleRate = 16000, LongWait = 60000;
// A recorder takes the entry at its number modulo four, so the 16 recorders give four to each
// container: recorder 5 writes ".ts".
constexpr const char* Extensions[] = {".mp4", ".ts", ".mov", ".flv"};
constexpr double Megabyte = 1 << 20;

// These defaults hold when only the minutes are given. The directory has an initializer of its
// own, so main can set the first three members by aggregate and fill it in afterwards.
struct Load {
  uint32_t width = 160, height = 96;
  double segmentSeconds = 2;
  std::filesystem::path directory = {};
};

// Feeders, callbacks and main count on different threads, hence the atomics.
std::atomic<uint64_t> finishedFiles = 0, failures = 0;

// A failed call is counted and the run goes on; main turns a nonzero count into a failing exit
// code at the end.
void Expect(uint32_t status) { failures += status != 0; }

// Deletes each segment as soon as it is reported done, or a long run would fill the disk. A name
// that cannot be unlinked counts as a failure, so a report without its file shows up too.
void Discard(const char* name) {
  failures += unlink(name) != 0;
  ++finishedFiles;
}

void StartRecorder(uint32_t number, const Load& load) {
  constexpr uint32_t Keep = ORVA_KEEP;
  Expect(ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(number, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264, ORVA_COLOR_YV12,
                                              load.width, load.height, FrameRate, Keep, Keep, Keep, FrameRate / 2, 0, 0,
                                              0, 0, 0));
  Expect(ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY(number, ORVA_ENCODER_SOFTWARE, ORVA_AUDIO_AAC, 1, 16, SampleRate));
  // Both callbacks capture nothing, so that they convert to plain function pointers; they reach
  // their counters as globals.
  Expect(ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK(
      number, [](uint32_t, const char* name, void*) { Discard(name); }, nullptr));
  Expect(ORVA_REGISTER_SHARE_RECORD_FAIL_CALLBACK(
      number, [](uint32_t, const char*, uint32_t, void*) { ++failures; }, nullptr));
  const std::string path = load.directory / (std::to_string(number) + Extensions[number % std::size(Extensions)]);
  Expect(ORVA_START_SHARE_RECORD(number, path.c_str(), ORVA_RECORD_FILE | ORVA_RECORD_ENCODE, 0, 0, load.segmentSeconds,
                                 0, nullptr));
}

// Feeds frames with a changing amount of noise, so that packets come in all sizes.
void Feed(const std::stop_token& stop, uint32_t number, const Load& load) {
  // A YV12 frame has 12 bits per pixel, so 160x96 makes 23040 bytes, all mid-grey at first. The
  // audio is a tenth of a second of 16-bit mono silence: 16000 / 10 * 2 = 3200 bytes.
  std::vector<uint8_t> frame(load.width * load.height * 3 / 2, 128), audio(SampleRate / FrameRate * 2);
  // Gives each recorder its own repeatable noise. This generator turns a seed of 0 into 1, so
  // without the + 1 recorders 0 and 1 would get the same.
  std::minstd_rand random(number + 1);
  const Clock::time_point start = Clock::now();
  for (uint64_t count = 0; !stop.stop_requested(); ++count) {
    const double time = double(count) / FrameRate;
    // Waits for a time counted from the start, not for an interval, so delays do not add up: frame
    // 25 is due at 2.5 s however late frame 24 was.
    std::this_thread::sleep_until(start + Seconds(time));
    // Overwrites a random length of less than a quarter of the frame, from its top. What lies
    // beyond keeps the noise of earlier rounds.
    std::generate_n(frame.begin(), random() % (frame.size() / 4), [&] { return uint8_t(random()); });
    Expect(ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER(number, ORVA_COLOR_YV12, load.width, load.height,
                                                            frame.data(), uint32_t(frame.size()), 1 + time));
    Expect(ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(number, audio.data(), uint32_t(audio.size()), 1 + time));
  }
}

void* StartDevice(const Load& load) {
  constexpr char Card[] = "GU3925 PCI";
  // setenv is not safe while other threads read the environment, so main calls this before it
  // starts the first feeder.
  setenv("ORVA_SIMULATED_DEVICES", (std::string(Card) + "=format 320x180 15").c_str(), 1);
  void* device = nullptr;
  Expect(ORVA_CREATE(Card, 0, 0, &device, 0, 0));
  Expect(ORVA_REGISTER_RECORD_DONE_CALLBACK(
      device, 0, [](void*, uint32_t, const char* name, void*) { Discard(name); }, nullptr));
  Expect(ORVA_RUN(device));
  const std::string path = load.directory / "device.mp4";
  // Only ORVA_STATUS_NO_FORMAT is retried, every 0.1 s. A null device skips the loop, as the
  // failed creation has been counted already.
  while (device && ORVA_START_RECORD(device, 0, path.c_str(), ORVA_CHANNEL_DEFAULT, 0, 0, load.segmentSeconds, 0,
                                     nullptr) == ORVA_STATUS_NO_FORMAT)
    std::this_thread::sleep_for(Seconds(0.1));
  return device;
}

// Skips word by word to the label, which must include its colon, and reads the number of kilobytes
// behind it. The result is 0 if the file or the label is not there.
double Megabytes(std::string_view label) {
  std::ifstream sums("/proc/self/smaps_rollup");
  double kilobytes = 0;
  for (std::string word; sums >> word && word != label;) continue;
  sums >> kilobytes;
  return kilobytes / 1024;
}

size_t CountArenas() {
  char* text = nullptr;
  size_t length = 0, count = 0;
  // The stream owns a growing buffer; text and length are final only after fclose, and the buffer
  // must then be freed here.
  FILE* stream = open_memstream(&text, &length);
  malloc_info(0, stream);
  std::fclose(stream);
  const std::string_view report(text, length);
  // malloc_info writes one such element per arena. Searching on from at + 1 keeps a match from
  // being found twice.
  for (size_t at = 0; (at = report.find("<heap nr", at + 1)) != report.npos;) ++count;
  std::free(text);
  return count;
}

// Returns what is resident, without what malloc keeps for later. That depends on how many threads have met in it, and
// so on how busy the machine is.
double Report(double seconds) {
  malloc_trim(0);
  const struct mallinfo2 heap = mallinfo2();
  const double resident = Megabytes("Rss:");
  // The kernel keeps one directory entry here per thread of the process.
  const auto threads = std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
  std::printf(
      "%5.1f min: resident %.1f MB, %.0f in huge pages; %zu arenas of %.1f MB, %.1f in use, %.1f free; %zu mapped "
      "blocks; "
      "%td threads; %lu files; %lu failures\n",
      seconds / 60, resident, Megabytes("AnonHugePages:"), CountArenas(), heap.arena / Megabyte,
      heap.uordblks / Megabyte, heap.fordblks / Megabyte, heap.hblks, threads, finishedFiles.load(), failures.load());
  std::fflush(stdout);
  return resident - heap.fordblks / Megabyte;
}

// Compares the medians of the second and of the last quarter: the first is the warm-up, and single readings are noisy.
bool LevelsOff(std::vector<double> resident) {
  // A last median of 103 MB passes after an early one of 100 MB; anything above that fails.
  constexpr double Tolerance = 1.03;
  // Sorts one quarter in place, which is fine as the vector is a copy and the quarters do not
  // overlap. With 10 readings, quarter 1 covers indexes 2 to 4 and quarter 3 covers 7 to 9.
  const auto median = [&](size_t quarter) {
    const auto begin = resident.begin() + resident.size() * quarter / 4;
    const auto end = resident.begin() + resident.size() * (quarter + 1) / 4;
    std::sort(begin, end);
    return begin[(end - begin) / 2];
  };
  const double early = median(1), late = median(3);
  std::printf("in use: %.1f MB in the second quarter, %.1f MB in the last\n", early, late);
  return late <= early * Tolerance;
}

} // namespace

int main(int count, char** arguments) {
  if (count != 2 && count != 6) return EXIT_FAILURE;
  const double seconds = 60 * std::atof(arguments[1]), reportSeconds = count == 6 ? std::atof(arguments[5]) : 60;
  Load load;
  if (count == 6)
    load = {uint32_t(std::atoi(arguments[2])), uint32_t(std::atoi(arguments[3])), std::atof(arguments[4])};
  const orva::test::TemporaryDirectory directory;
  load.directory = directory.Path();

  void* const device = StartDevice(load);
  std::vector<std::jthread> feeders;
  for (uint32_t number = 0; number < Recorders; ++number) {
    StartRecorder(number, load);
    // The thread gets a copy of the load, and jthread passes its own stop token as the first
    // argument.
    feeders.emplace_back(Feed, number, load);
  }
  std::vector<double> resident;
  const Clock::time_point start = Clock::now();
  for (double time = reportSeconds; time <= seconds; time += reportSeconds) {
    std::this_thread::sleep_until(start + Seconds(time));
    resident.push_back(Report(time));
  }

  // Destroying a jthread requests its stop and joins it, so nobody feeds a recorder any more when
  // the stops below begin.
  feeders.clear();
  for (uint32_t number = 0; number < Recorders; ++number) Expect(ORVA_STOP_SHARE_RECORD(number, 0, LongWait));
  Expect(ORVA_STOP_RECORD(device, 0, 0, LongWait));
  Expect(ORVA_DESTROY(device));
  // Four readings put at least one into each quarter. A shorter run, such as 3 minutes with a
  // report each minute, counts as not level.
  const bool isLevel = resident.size() >= 4 && LevelsOff(resident);
  std::printf("%s, %lu failures\n", isLevel ? "level" : "NOT LEVEL", failures.load());
  return isLevel && !failures ? EXIT_SUCCESS : EXIT_FAILURE;
}

/*
 * Collects benchmark rows, times our code in each against its rivals and prints a table.
 * Benchmarks objects put functions into one shared list while globals are built; main then sets
 * the name filter and calls those functions, which hand their rows to Compare. Compare first
 * checks our status, then lets the contenders take turns and keeps the least time of each. A
 * failing status is counted and turns the exit code into a failure, while a missed goal is merely
 * marked in its row.
 */
#include "bench/primitives/bench.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <limits>
#include <random>

namespace orva::bench {

namespace {

constexpr double secondsForARow = 0.5;
constexpr int leastTurns = 5;
constexpr double shortestTiming = 200e-6; // shorter calls are repeated, so that the clock does not count
constexpr double noise = 1.05;            // two runs of the same code differ by so much

std::string chosen;
int failures = 0;

std::vector<void (*)()>& AllRows() {
  // A static inside the function is built when first asked for, so a Benchmarks object in another
  // file can register whatever the order in which the files' globals are built.
  static std::vector<void (*)()> rows;
  return rows;
}

double ThreadSeconds() {
  timespec now;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) * 1e-9;
}

struct Contender {
  Rival rival;
  int calls = 1;
  double best = std::numeric_limits<double>::infinity();

  void TakeTurn() {
    rival.run(); // the caches hold what this contender leaves in them, not the one before
    const double start = ThreadSeconds();
    for (int call = 0; call < calls; ++call) rival.run();
    const double seconds = ThreadSeconds() - start;
    best = std::min(best, seconds / calls);
    // A call of 30 us goes from 1 to 2, 4 and then 8 a turn; 8 take 240 us, and the number stays.
    if (seconds < shortestTiming) calls *= 2;
  }
};

bool Misses(Goal goal, double ratio) {
  return goal != Goal::None && ratio > (goal == Goal::Level ? noise : goal == Goal::Export ? 1.2 : 1.3);
}

} // namespace

TestImage::TestImage(int width, int height, int pixelBytes) : width(width), height(height), step(width * pixelBytes) {
  constexpr std::size_t alignment = 64; // there is as much to spare, for the rivals that read on
  // The division may drop a part of a block: one of the two extra blocks makes up for it and the
  // other is the spare. The size stays a multiple of the alignment, as aligned_alloc asks.
  const std::size_t bytes = (static_cast<std::size_t>(step) * height / alignment + 2) * alignment;
  memory.reset(std::aligned_alloc(alignment, bytes), std::free);
  data = static_cast<uint8_t*>(memory.get());
  static std::mt19937_64 generator;
  std::generate_n(static_cast<uint64_t*>(memory.get()), bytes / sizeof(uint64_t), std::ref(generator));
}

FourPlanes::FourPlanes(int width, int height) {
  // Growing the vector moves the images, yet the pointers hold, since they lead to the images'
  // shared memory and not into the vector.
  for (uint8_t*& plane : data) plane = images.emplace_back(width, height).data;
}

std::vector<cv::Mat> FourPlanes::Mats() const {
  std::vector<cv::Mat> mats;
  for (const TestImage& image : images) mats.push_back(image.Mat());
  return mats;
}

Rival Swscale(const TestImage& src, AVPixelFormat srcFormat, const TestImage& dst, AVPixelFormat dstFormat, int flags) {
  const std::shared_ptr<SwsContext> context(sws_getContext(src.width, src.height, srcFormat, dst.width, dst.height,
                                                           dstFormat, flags, nullptr, nullptr, nullptr),
                                            sws_freeContext);
  // The context is made once, outside the timed call. The captured copies of the images share
  // their memory and keep it alive as long as the rival.
  return {"libswscale", [context, src, dst] {
            const uint8_t* const from[4] = {src.data};
            uint8_t* const to[4] = {dst.data};
            const int srcSteps[4] = {src.step}, dstSteps[4] = {dst.step};
            sws_scale(context.get(), from, srcSteps, 0, src.height, to, dstSteps);
          }};
}

void Compare(const std::string& name, Goal goal, const std::function<int()>& ours, const std::vector<Rival>& rivals) {
  if (name.find(chosen) == std::string::npos) return;
  if (const int status = ours(); status != PrimOk) {
    std::printf("%-58s failed with status %d\n", name.c_str(), status);
    ++failures;
    return;
  }
  // Ours stays first: the printing below takes index 0 for it and seeks the fastest rival from
  // index 1 on.
  std::vector<Contender> contenders{{{"ours", ours}}};
  for (const Rival& rival : rivals) contenders.push_back({rival});
  const double end = ThreadSeconds() + secondsForARow;
  for (int turn = 0; turn < leastTurns || ThreadSeconds() < end; ++turn)
    for (Contender& contender : contenders) contender.TakeTurn();

  std::printf("%-58s %9.4f", name.c_str(), contenders[0].best * 1e3);
  // Without rivals this is end(), and the row shows our time alone.
  const auto fastest = std::ranges::min_element(contenders.begin() + 1, contenders.end(), {}, &Contender::best);
  if (fastest != contenders.end()) {
    const double ratio = contenders[0].best / fastest->best;
    std::printf(" %9.4f %6.2f%s %s", fastest->best * 1e3, ratio, Misses(goal, ratio) ? "!" : " ", fastest->rival.name);
  }
  std::printf("\n");
  std::fflush(stdout);
}

Benchmarks::Benchmarks(void (*rows)()) { AllRows().push_back(rows); }

} // namespace orva::bench

int main(int argumentCount, char** arguments) {
  using namespace orva::bench;
  if (argumentCount > 1) chosen = arguments[1];
  orva::InitCpuDispatch();
  // OpenCV must work on this thread, as ThreadSeconds counts no other.
  cv::setNumThreads(0);
  std::printf("%-58s %9s %9s %6s  %s\n", "", "ours, ms", "best, ms", "ratio", "(! misses its goal)");
  for (const auto rows : AllRows()) rows();
  return failures ? EXIT_FAILURE : EXIT_SUCCESS;
}

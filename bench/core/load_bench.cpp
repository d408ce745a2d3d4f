// Measures what it costs a host to load the library, beside loading libavformat alone, which any host with codecs pays.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include <dlfcn.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

extern "C" {
#include <libavformat/version.h>
}

namespace {

// Loads a shared library in a newly forked child, and takes the child's CPU time and peak memory
// from the kernel's accounting when it is reaped. The two libraries alternate, and the run with
// the median CPU time stands for each. A new process per run is needed because a library that is
// already loaded costs next to nothing to open again.
struct Cost {
  double milliseconds, megabytes;
};

double Milliseconds(timeval time) { return time.tv_sec * 1e3 + time.tv_usec / 1e3; }

Cost LoadInNewProcess(const char* library) {
  const pid_t child = fork();
  // _exit skips the exit handlers and stdio buffers inherited from the parent.
  if (!child) _exit(dlopen(library, RTLD_LAZY) ? EXIT_SUCCESS : EXIT_FAILURE);
  int status = -1;
  rusage usage = {};
  if (wait4(child, &status, 0, &usage) != child || status != 0) {
    std::fprintf(stderr, "%s does not load\n", library);
    std::exit(EXIT_FAILURE);
  }
  // Linux gives ru_maxrss in kilobytes, so 61440 becomes 60 MB.
  return {Milliseconds(usage.ru_utime) + Milliseconds(usage.ru_stime), usage.ru_maxrss / 1024.0};
}

Cost Median(std::vector<Cost> costs) {
  std::ranges::sort(costs, {}, &Cost::milliseconds);
  return costs[costs.size() / 2];
}

} // namespace

int main() {
  constexpr int Runs = 21;
  std::vector<Cost> ourRuns, rivalRuns;
  for (int run = 0; run < Runs; ++run) {
    ourRuns.push_back(LoadInNewProcess(LIBRARY));
    rivalRuns.push_back(LoadInNewProcess("libavformat.so." AV_STRINGIFY(LIBAVFORMAT_VERSION_MAJOR)));
  }
  const Cost ours = Median(ourRuns), rival = Median(rivalRuns);
  std::printf("Orva:        %4.0f ms of CPU, %4.1f MB (goal: at most 182 ms and 61 MB)\n", ours.milliseconds,
              ours.megabytes);
  std::printf("libavformat: %4.0f ms of CPU, %4.1f MB; ratio of the CPU %.2f\n", rival.milliseconds, rival.megabytes,
              ours.milliseconds / rival.milliseconds);
}

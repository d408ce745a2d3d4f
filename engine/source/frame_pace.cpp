#include "engine/source/frame_pace.h"

#include "engine/api/frame_rate.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace orva::source {

// Returns the usual time from one frame to the next where something moves, in ticks, or 0 when that is not known.
// Frames that are late, were dropped, or come at once after a delay hardly change it.
double FramePace::Period() const {
  constexpr size_t LongestRun = 8;      // frames: over so many, jitter doesn't show
  constexpr ptrdiff_t Tenth = 10;       // So much of the video has to move, and so many of the steps may be odd.
  constexpr double ShortestPause = 1.9; // frames
  constexpr double Slower = 1.2;        // In the dark, phones make fewer frames.
  if (times.size() < 2) return 0;
  const size_t length = std::min(LongestRun, times.size() - 1);
  const auto runTo = [&](size_t last) { return times[last] - times[last - length]; };
  std::vector<int64_t> runs, steps;
  for (size_t i = length; i < times.size(); ++i) runs.push_back(runTo(i));
  const auto quickest = runs.begin() + std::ssize(runs) / Tenth;
  std::ranges::nth_element(runs, quickest);
  const double quick = double(*quickest), pause = ShortestPause * quick / double(length);

  for (size_t i = 1; i < times.size(); ++i) {
    const int64_t step = times[i] - times[i - 1];
    // A quick part may begin or end here, so the frames on one side are enough.
    const int64_t run = std::min(runTo(std::max(i, length)), runTo(std::min(i + length - 1, times.size() - 1)));
    if (double(step) < pause && double(run) <= Slower * quick) steps.push_back(step);
  }
  if (steps.empty()) return 0;
  const auto first = steps.begin() + std::ssize(steps) / Tenth, last = steps.end() - std::ssize(steps) / Tenth - 1;
  std::nth_element(steps.begin(), first, steps.end());
  std::nth_element(first, last, steps.end());
  return std::accumulate(first, last + 1, 0.0) / double(last + 1 - first);
}

// All rates of NTSC are 1.001 times slower than whole ones. So films on it have 23.976 frames a second, though the
// video may state 29.97.
double Slowness(double stated) {
  constexpr double Ntsc = 1.001, Slowest = 20, Fastest = 240, Rounding = 1e-6;
  const double whole = ExactFrameRate(stated) * Ntsc;
  return whole > Slowest && whole <= Fastest && std::abs(whole - std::round(whole)) < Rounding ? Ntsc : 1;
}

// Where nobody knows the rate, containers state their unit of time, such as 1/1000 s.
double FramePace::RateFor(double stated) const {
  constexpr double Slowest = 0.01, Fastest = 300, Usual = 30;
  constexpr double Rounding = 0.03, RoundedTime = TicksPerMillisecond / 2;
  constexpr double Jitter = 20 * TicksPerMillisecond; // of a frame; the fewer there are, the more it counts
  const double period = Period(), measured = TicksPerSecond / period, whole = std::round(measured) / Slowness(stated);
  const double error = std::abs(TicksPerSecond / stated - period);
  const double tolerance = std::max({Rounding * period, RoundedTime, Jitter / double(times.size())});
  if (period > 0 && stated >= Slowest && error <= tolerance) return stated;
  for (const double rate : {std::abs(whole / measured - 1) < Rounding ? whole : measured, stated})
    if (rate >= Slowest && rate <= Fastest) return rate;
  return Usual;
}

// Returns the longest time during which all frames come late, since at this rate they wait for their places.
int64_t FramePace::LongestDelay(double rate) const {
  constexpr int64_t Unnoticed = TicksPerSecond / 10;
  constexpr double ClockError = 0.001; // no reason for another rate, though it adds up to seconds in an hour
  const int64_t period = SecondsToTicks((1 - ClockError) / rate);
  int64_t place = INT64_MIN, lastOnTime = 0, longest = 0;
  for (const int64_t time : times) {
    place = std::max(place, time);
    if (place - time <= Unnoticed) lastOnTime = time;
    longest = std::max(longest, time - lastOnTime);
    place += period;
  }
  return longest;
}

// Frames that come at once may be late for a moment, which is better than thousands of empty places.
double FramePace::EvenRateFor(double stated) const {
  constexpr double Fastest = 120;
  constexpr int64_t Moment = 2 * TicksPerSecond;
  double rate = RateFor(stated);
  while (2 * rate <= Fastest && LongestDelay(rate) > Moment) rate *= 2;
  return rate;
}

} // namespace orva::source

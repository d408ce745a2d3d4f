// Measures from outside whether audio and video of a live stream stay together. The sender numbers its frames, and
// its tone pauses during each frame whose number is a multiple of the frame rate.
#pragma once

#include "tests/support/wait.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

namespace orva::test {

class SyncMeter {
 public:
  static constexpr int Rate = 30;
  static double AmplitudeOf(int number) { return number % Rate ? 0.5 : 0; } // of the tone during this frame

  void TakeFrame(int number, double time) {
    if (number >= 0 && number % Rate == 0) markTimes.push_back(time);
  }

  void TakeAudio(std::span<const int16_t> channel, uint32_t sampleRate, double time) {
    const size_t leastPause = sampleRate / 100;
    for (size_t at = 0; at < channel.size(); ++at) {
      quietSamples = std::abs(channel[at]) < 1000 ? quietSamples + 1 : 0;
      if (quietSamples == leastPause) pauseTimes.push_back(time + (double(at) - double(leastPause)) / sampleRate);
    }
  }

  // Returns the seconds by which each pause comes after its frame.
  std::vector<double> Lags() const {
    std::vector<double> lags;
    for (const double pause : pauseTimes) {
      const auto distance = [&](double mark) { return std::abs(pause - mark); };
      const auto nearest = std::ranges::min_element(markTimes, {}, distance);
      if (nearest != markTimes.end() && distance(*nearest) < 0.5) lags.push_back(pause - *nearest);
    }
    return lags;
  }

 private:
  std::vector<double> markTimes, pauseTimes;
  size_t quietSamples = 0; // at the end
};

// Waits for five pauses in a row that have the time of their frame. `readLags` returns those of a meter.
template <class ReadLags>
testing::AssertionResult StaysInSync(ReadLags readLags) {
  constexpr size_t Pauses = 5;
  std::vector<double> lags;
  const auto isInSync = [&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    lags = readLags();
    return lags.size() >= Pauses &&
           std::all_of(lags.end() - Pauses, lags.end(), [](double lag) { return std::abs(lag) < 0.04; });
  };
  return testing::AssertionResult(WaitUntil(isInSync, std::chrono::seconds(60))) << testing::PrintToString(lags);
}

} // namespace orva::test

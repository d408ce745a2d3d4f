#include "engine/source/frame_pace.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

namespace orva::source {
namespace {

TEST(FramePace, GoesByTheFramesThatMove) {
  // An outage of the network: what was under way comes all at once.
  const auto stalled = [](int i) { return i % 300 < 20 ? (i - i % 300 + 19) / 30.0 + i % 300 / 1000.0 : i / 30.0; };
  const struct {
    const char* what;
    std::function<double(int)> time;
    double stated, rate, evenRate;
    int frames = 3000;
  } cases[] = {
      {"whole milliseconds", [](int i) { return std::round(i * 1001 / 59.94) / 1000; }, 59.94, 59.94, 59.94},
      {"a clock that runs fast", [](int i) { return i / 30.01; }, 30, 30, 30},
      {"a time lapse", [](int i) { return i * 20.0; }, 1000, 0.05, 0.05},
      {"one frame in ten was dropped", [](int i) { return i * 10 / 9 / 30.0; }, 1000, 30, 30},
      {"a phone that goes into the dark", [](int i) { return i < 1000 ? i / 30.0 : 1000 / 30.0 + (i - 1000) / 24.0; },
       120, 30, 30},
      {"film in the steps of a screen", [](int i) { return i * 5 / 2 / 60.0; }, 60, 24, 24},
      {"film on NTSC video", [](int i) { return i * 1.001 / 24; }, 30 / 1.001, 24 / 1.001, 24 / 1.001},
      {"now and then an outage", stalled, 1000, 30, 60},
      {"a second of movement in each minute", [](int i) { return i / 60 * 60 + std::min(i % 60 / 60.0, 1.0); }, 1.02,
       60, 60},
      {"a slow scene, and a short fast one", [](int i) { return i < 2800 ? i / 25.0 : 112 + (i - 2800) / 50.0; }, 25,
       25, 50},
      {"a few frames, the first of them late", [](int i) { return i ? i / 30.0 : 0.008; }, 30, 30, 30, 5},
      {"two frames, and a unit of time", [](int i) { return i / 30.0; }, 1000, 30, 30, 2},
      {"no times", [](int) { return 0.0; }, 90000, 30, 30},
  };
  for (const auto& [what, time, stated, rate, evenRate, frames] : cases) {
    SCOPED_TRACE(what);
    FramePace pace;
    for (int i = 0; i < frames; ++i) pace.Add(SecondsToTicks(time(i)));
    EXPECT_DOUBLE_EQ(pace.RateFor(stated), rate);
    EXPECT_DOUBLE_EQ(pace.EvenRateFor(stated), evenRate);
  }
  EXPECT_EQ(FramePace().RateFor(29.97), 29.97);
  EXPECT_EQ(FramePace().RateFor(0), 30);
}

} // namespace
} // namespace orva::source

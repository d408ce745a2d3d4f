#include "engine/file/play_clock.h"

#include "engine/ticks.h"

#include <gtest/gtest.h>

#include <functional>

namespace orva::source {
namespace {

TEST(PlayClock, WaitsForTheSoundOfASlowDeviceWhateverTheHostDoesMeanwhile) {
  using Clock = std::chrono::steady_clock;
  constexpr int64_t Delay = TicksPerSecond / 2, Next = TicksPerSecond * 2 / 5;
  const struct {
    const char* what;
    std::function<void(PlayClock&)> control;
  } cases[] = {
      {"nothing", [](PlayClock&) {}},
      {"a pause", [](PlayClock& clock) { clock.Pause(), clock.Run({}); }},
      {"another speed", [](PlayClock& clock) { clock.SetRate(100), clock.SetRate(1); }},
  };
  for (const auto& [what, control] : cases) {
    SCOPED_TRACE(what);
    PlayClock clock;
    const size_t track = clock.AddTrack(/*showsStart=*/false);
    clock.Run({});
    const uint64_t pass = clock.WaitForPassAfter(0)->number;
    const Clock::time_point start = Clock::now();
    EXPECT_TRUE(clock.WaitUntilDue(track, pass, {.time = 0, .soundDelay = Delay}));
    control(clock);
    EXPECT_TRUE(clock.WaitUntilDue(track, pass, {.time = Next, .soundDelay = Delay}));
    EXPECT_GE(FractionalTicks(Clock::now() - start).count(), double(Next));
  }
}

} // namespace
} // namespace orva::source

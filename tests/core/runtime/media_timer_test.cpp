/*
 * Runs real media timers against the steady clock, and checks their raster, how they make up for
 * late ticks, and stopping, restarting or destroying them from within a tick. Ticks come while the
 * test's thread waits, so what both touch is atomic. A test creates a timer, registers the
 * callback and then starts it.
 */
#include "include/orva/timer.h"
#include "tests/support/wait.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cmath>
#include <thread>

namespace {

using namespace std::chrono_literals;

// Shared by the test and OnTick, which gets it as its user pointer. It has to outlive the last
// tick.
struct Ticks {
  std::atomic<int> count = 0;
  std::atomic<bool> inRaster = true;
  std::atomic<int> slowTick = -1;
};

void OnTick(void* timer, double time, double, void* user) {
  Ticks& ticks = *static_cast<Ticks*>(user);
  const int number = ticks.count++;
  // Tick n has to report n times 10 ms, as in 0.05 for the sixth, even if it comes late.
  if (std::abs(time - number * 0.01) > 1e-9) ticks.inRaster = false;
  if (number == ticks.slowTick) std::this_thread::sleep_for(100ms);
  if (number == 60) ORVA_STOP_MEDIA_TIMER(timer); // the timer stops from its own tick
}

TEST(MediaTimer, MakesUpLateTicksAndStopsFromItsOwn) {
  void* timer = nullptr;
  EXPECT_EQ(ORVA_CREATE_MEDIA_TIMER(0, 100, &timer), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_CREATE_MEDIA_TIMER(1, -100, &timer), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_CREATE_MEDIA_TIMER(1, 100, nullptr), ORVA_STATUS_INVALID_ARGUMENT);
  ASSERT_EQ(ORVA_CREATE_MEDIA_TIMER(1, 100, &timer), 0u);
  Ticks ticks;
  ticks.slowTick = 5;
  ORVA_REGISTER_MEDIA_TIMER_CALLBACK(timer, OnTick, &ticks);
  const auto start = std::chrono::steady_clock::now();
  ASSERT_EQ(ORVA_START_MEDIA_TIMER(timer), 0u);
  ASSERT_TRUE(orva::test::WaitUntil([&] { return ticks.count >= 61; }));
  const auto elapsed = std::chrono::steady_clock::now() - start;
  // Leaves time for about five more ticks, which would show in the count if the stop had failed.
  std::this_thread::sleep_for(50ms);
  EXPECT_EQ(ticks.count, 61); // no tick has come after the stop
  EXPECT_TRUE(ticks.inRaster);
  // The 61st tick is due 600 ms after the start, and one period is left as tolerance. Ticks that
  // are made up after the slow one must not run ahead of the raster.
  EXPECT_GE(elapsed, 590ms);
  EXPECT_EQ(ORVA_DESTROY_MEDIA_TIMER(timer), 0u);
  EXPECT_EQ(ORVA_DESTROY_MEDIA_TIMER(nullptr), ORVA_STATUS_INVALID_ARGUMENT);
}

TEST(MediaTimer, DestroyWaitsForATickThatHasStoppedOrStartedIt) {
  static std::atomic<int> phase;
  // Both functions have the same signature, so one callback can take either as its user pointer.
  for (const auto call : {ORVA_STOP_MEDIA_TIMER, ORVA_START_MEDIA_TIMER}) {
    phase = 0;
    void* timer = nullptr;
    ASSERT_EQ(ORVA_CREATE_MEDIA_TIMER(1, 100, &timer), 0u);
    const auto callAndLinger = [](void* timer, double time, double, void* call) {
      // A start from within a tick begins a new run, whose first tick has the time 0 again.
      EXPECT_EQ(time, 0);
      EXPECT_NE(phase, 1) << "two ticks at once";
      EXPECT_EQ(reinterpret_cast<decltype(&ORVA_STOP_MEDIA_TIMER)>(call)(timer), 0u);
      phase = 1;
      std::this_thread::sleep_for(50ms);
      phase = 2;
    };
    ORVA_REGISTER_MEDIA_TIMER_CALLBACK(timer, callAndLinger, reinterpret_cast<void*>(call));
    ORVA_START_MEDIA_TIMER(timer);
    ASSERT_TRUE(orva::test::WaitUntil([] { return phase > 0; }));
    ORVA_DESTROY_MEDIA_TIMER(timer);
    // The callback lingers for 50 ms in phase 1, so a destroy that didn't wait for it would return
    // before phase 2.
    EXPECT_EQ(phase, 2);
  }
}

TEST(MediaTimer, MayBeDestroyedFromItsOwnTick) {
  static std::atomic<int> ticks;
  ticks = 0;
  void* timer = nullptr;
  ASSERT_EQ(ORVA_CREATE_MEDIA_TIMER(1, 1000, &timer), 0u);
  const auto destroy = [](void* timer, double, double, void*) {
    ORVA_DESTROY_MEDIA_TIMER(timer);
    // Counted behind the destroy, so this also shows that the call returns to the tick it was made
    // from.
    ++ticks;
  };
  ORVA_REGISTER_MEDIA_TIMER_CALLBACK(timer, destroy, nullptr);
  ORVA_START_MEDIA_TIMER(timer);
  ASSERT_TRUE(orva::test::WaitUntil([] { return ticks > 0; }));
  std::this_thread::sleep_for(20ms);
  EXPECT_EQ(ticks, 1);
}

} // namespace

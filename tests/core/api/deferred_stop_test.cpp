#include "core/api/deferred_stop.h"

#include "tests/support/wait.h"

#include <gtest/gtest.h>
#include <pthread.h>

namespace orva {
namespace {

using namespace std::chrono_literals;

// The one callback of this source runs whatever the test passes.
struct Source : HostCaller<> {
  using Action = std::function<void()>;
  Source() {
    callback.Set([](const Action* action, void*) { (*action)(); }, nullptr);
  }
  void InCallback(const Action& action) const { Call(callback, &action); }

  HostCallback<void (*)(const Action*, void*)> callback;
  std::atomic<bool> isTornDown = false;
};

TEST(DeferredStop, ADestroyInsideACallbackWaitsUntilItReturnsAndNoOtherFollows) {
  const auto source = std::make_shared<Source>();
  source->InCallback([&] {
    source->Destroy([source] { source->isTornDown = true; });
    source->InCallback([] { ADD_FAILURE() << "called after the destroy"; });
    std::this_thread::sleep_for(50ms);
    EXPECT_FALSE(source->isTornDown);
  });
  EXPECT_TRUE(test::WaitUntil([&] { return source->isTornDown.load(); }));
}

TEST(DeferredStop, AStopIsAwaitedInsideTheCallbacksOfOthers) {
  const Source source, other;
  const auto hasStopped = std::make_shared<std::atomic<bool>>(false);
  const auto stop = [=] {
    std::this_thread::sleep_for(50ms);
    *hasStopped = true;
  };
  other.InCallback([&] { source.RunStop(stop); });
  EXPECT_TRUE(*hasStopped);
}

TEST(DeferredStop, ADestroyFromOutsideMayStillReportTheEndOfTheStream) {
  Source source;
  int calls = 0;
  source.Destroy([&] { source.InCallback([&] { ++calls; }); });
  source.InCallback([&] { ++calls; });
  EXPECT_EQ(calls, 1);
}

TEST(DeferredStop, WhatFailsIsReportedAndStillNoCallbackFollowsADestroy) {
  Source source;
  const auto fail = [] { throw std::runtime_error("no thread"); };
  EXPECT_THROW(source.RunStop(fail), std::runtime_error);
  EXPECT_THROW(source.Destroy(fail), std::runtime_error);
  source.InCallback([] { ADD_FAILURE() << "called after the destroy"; });
}

TEST(DeferredStop, AStopRunsInTheBackgroundAndItsResultKeepsNothingOfItAlive) {
  DeferredStops stops;
  const auto captured = std::make_shared<int>();
  const auto stop = stops.Begin([captured] { return std::this_thread::get_id(); });
  ASSERT_TRUE(stops.WaitUnlessStuck([] { return false; }));
  EXPECT_NE(stop.get(), std::this_thread::get_id());
  EXPECT_EQ(captured.use_count(), 1);
}

TEST(DeferredStop, AStopForWhichThereIsNoThreadRunsOnTheOneThatWaits) {
  pthread_attr_t usual, huge;
  pthread_getattr_default_np(&usual);
  pthread_getattr_default_np(&huge);
  pthread_attr_setstacksize(&huge, size_t(1) << 46); // more than there is
  pthread_setattr_default_np(&huge);
  DeferredStops stops;
  const auto stop = stops.Begin([] { return std::this_thread::get_id(); });
  pthread_setattr_default_np(&usual);
  EXPECT_FALSE(stops.WaitForAll(0ms));
  ASSERT_TRUE(stops.WaitUnlessStuck([] { return false; }));
  EXPECT_EQ(stop.get(), std::this_thread::get_id());
}

} // namespace
} // namespace orva

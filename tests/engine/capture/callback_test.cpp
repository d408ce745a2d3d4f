// This tests run, stop and destroy against callbacks in flight.
#include "engine/engine.h"
#include "tests/engine/capture/rig.h"
#include "tests/support/process.h"

#include <atomic>
#include <future>

namespace orva::test {
namespace {

using namespace std::chrono_literals;

// The script offers one device, a 64x32 picture at 200 frames a second. The receiver is a member,
// so it outlives each Opened in a test, and callbacks can still reach it while the device is being
// destroyed.
class CaptureCallbacks : public testing::Test {
 protected:
  const ScriptedDevices devices{"Card=format 64x32 200"};
  Receiver video;
};

TEST_F(CaptureCallbacks, ComeOnlyBetweenRunAndStopWithTimesFromZero) {
  const Opened card("Card", video.Pin());
  ASSERT_TRUE(card.Command("speed max"));
  for (int run = 0; run < 2; ++run) {
    std::this_thread::sleep_for(20ms);
    // Nothing may arrive before the first run, nor between the stop of the first round and the
    // second run.
    ASSERT_EQ(video.Count(), 0u);
    ASSERT_TRUE(LUMSDK_RUN(card));
    ASSERT_TRUE(LUMSDK_RUN(card)) << "a second run changes nothing";
    const auto frames = video.Await(50);
    // The times count frames, whatever the speed: the last of the 50 has 49 / 200 = 0.245 seconds.
    // In the second round they start from zero again.
    for (size_t i = 0; i < frames.size(); ++i) EXPECT_DOUBLE_EQ(frames[i].time, double(i) / 200);
    LUMSDK_STOP(card);
    video.Take();
  }
}

TEST_F(CaptureCallbacks, GoOnOnceThereIsMemoryAgain) {
  const Opened card("Card", video.Pin());
  // The third call throws out of the callback. Ten frames can only arrive if delivery goes on
  // after that.
  video.react = [count = 0](uint8_t*) mutable { return ++count == 3 ? throw std::bad_alloc() : 1; };
  LUMSDK_RUN(card);
  video.Await(10);
}

TEST_F(CaptureCallbacks, MayStopOrDestroyTheirOwnComponent) {
  for (const auto end : {LUMSDK_STOP, LUMSDK_DESTROY}) {
    const Opened card("Card", video.Pin());
    video.react = [&](uint8_t* frame) {
      end(card);
      // Writing to the frame after the component has been stopped or destroyed shows that its
      // memory lasts until the callback returns.
      return frame[0] = 1; // the frame is still there
    };
    ASSERT_TRUE(LUMSDK_RUN(card));
    video.Await(1);
    // At 200 frames a second, ten more would have come in this time.
    std::this_thread::sleep_for(50ms);
    EXPECT_EQ(video.Count(), 0u);
  }
}

TEST_F(CaptureCallbacks, MayStartTheirComponentAnewInAnotherFormat) {
  const Opened card("Card", video.Pin());
  video.react = [&, isFirst = true](uint8_t*) mutable {
    // Only the first call restarts the component; otherwise every frame would.
    if (!std::exchange(isFirst, false)) return 1;
    LUMSDK_STOP(card);
    return LUMSDK_SET_FORMAT(card, color::Yv12, 128, 64, 12, 100.0) && LUMSDK_RUN(card) ? 1 : 0;
  };
  LUMSDK_RUN(card);
  const auto frames = video.Await(2);
  // The frame being delivered keeps its old format, two bytes per pixel or 4096 in all. The next
  // has one and a half, which makes 12288.
  EXPECT_EQ(frames[0].bytes.size(), 64u * 32 * 2);
  EXPECT_EQ(frames[1].bytes.size(), 128u * 64 * 3 / 2);
}

TEST_F(CaptureCallbacks, ThatWaitForTheStoppersLockHoldUpNeitherStopNorDestroyAndNeverOverlap) {
  std::mutex deviceLock;
  std::atomic<int> begun = 0;
  video.react = [&](uint8_t* frame) {
    ++begun;
    const std::lock_guard guard(deviceLock);
    return frame[0] = 1;
  };
  {
    const std::lock_guard guard(deviceLock);
    // The card is declared after the guard, so it is destroyed while the lock is still held and
    // the callback still waits for it. If destroy waited for the callback, the two would block
    // each other here.
    const Opened card("Card", video.Pin());
    LUMSDK_RUN(card);
    ASSERT_TRUE(WaitUntil([&] { return begun == 1; }));
    LUMSDK_STOP(card);
    LUMSDK_RUN(card);
  }
  video.Await(1);
  std::this_thread::sleep_for(50ms);
  // The second run must not have entered the callback while the first call was still in it.
  EXPECT_EQ(begun, 1);
}

TEST_F(CaptureCallbacks, FindTheLastFrameIntactAlsoAfterANewFormat) {
  const uint8_t* last = nullptr;
  std::atomic<int> damaged = 0;
  video.react = [&](uint8_t* frame) {
    // The previous frame has to hold its mark until the next call, also when a stop and a new size
    // lie between the two. The pointer is therefore kept over all rounds.
    if (last && *last != 77) ++damaged;
    frame[0] = 77;
    last = frame;
    return 1;
  };
  const Opened card("Card", video.Pin());
  for (const uint32_t width : {64u, 256u, 128u}) {
    ASSERT_TRUE(LUMSDK_SET_FORMAT(card, color::Yuy2, width, 32, 16, 200.0));
    LUMSDK_RUN(card);
    video.Await(5);
    LUMSDK_STOP(card);
    video.Take();
  }
  EXPECT_EQ(damaged, 0);
}

TEST_F(CaptureCallbacks, EndWithDestroyWhateverOtherThreadsAreCalling) {
  std::thread([] {}).join(); // a sanitizer starts a thread of its own with the first one
  // The number of threads before the first round is the measure for the end: none may be left over
  // from the twenty cards.
  const size_t threads = ThreadCount();
  for (int round = 0; round < 20; ++round) {
    const Opened card("Card", video.Pin());
    std::atomic<bool> isOver = false;
    const auto meddle = [&](uint32_t width) {
      while (!isOver) {
        LUMSDK_RUN(card);
        LUMSDK_SET_FORMAT(card, color::Yuy2, width, 32, 16, 200.0);
        std::this_thread::sleep_for(1ms);
        LUMSDK_STOP(card);
      }
    };
    // The futures of std::async wait for their threads when they are destroyed. Being declared
    // last, they do so before isOver and the card go.
    const std::future<void> meddlers[] = {std::async(std::launch::async, meddle, 64),
                                          std::async(std::launch::async, meddle, 128)};
    video.Await(3);
    LUMSDK_DESTROY(card);
    // Frames from before destroy are dropped, so any that is counted below came after it, although
    // the two threads go on calling run.
    video.Take();
    std::this_thread::sleep_for(5ms);
    isOver = true;
    EXPECT_EQ(video.Count(), 0u);
  }
  EXPECT_TRUE(WaitUntil([&] { return ThreadCount() <= threads; }));
}

} // namespace
} // namespace orva::test

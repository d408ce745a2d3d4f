// This tests hosts whose callbacks wait for the thread that stops or feeds: it holds a lock of theirs, or runs their
// main loop.
#include "include/orva/system.h"
#include "include/orva/timer.h"
#include "tests/recording/host.h"

#include <future>

namespace orva::test {
namespace {

// The test thread holds the mutex as a host would, and callbacks that call TakeHostLock are stuck
// until it lets go. The counters tell the test how far the callbacks have come.
class Stuck : public testing::Test {
 public:
  // Releases the lock at once; all that matters is the wait for it.
  void TakeHostLock() { const std::lock_guard wait(host); }
  // Counts from the construction of the fixture, so setting up and feeding use up part of the 15
  // seconds.
  bool HasReturnedSoon() const { return std::chrono::steady_clock::now() - begin < std::chrono::seconds(15); }

  const TemporaryDirectory directory;
  const std::string path = directory.File("a.mp4");
  const std::chrono::steady_clock::time_point begin = std::chrono::steady_clock::now();
  std::mutex host;
  std::atomic<int> packets = 0, files = 0;
};

TEST_F(Stuck, AStopReturnsAndTheFileIsWholeAllTheSame) {
  constexpr int Frames = 20;
  Recorder recorder;
  recorder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [&](double, uint8_t*, uint32_t, uint32_t) {
    TakeHostLock();
    ++packets;
  });
  recorder.On(ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK, [&](const char*) {
    TakeHostLock();
    ++files;
  });
  ASSERT_EQ(recorder.Start(path, Threaded), 0u);
  for (int frame = 0; frame < Frames; ++frame) {
    recorder.Feed(frame, 1);
    // Waits for each packet, so that nothing is on its way when the lock is taken below and only
    // the last frame's packet gets stuck.
    ASSERT_TRUE(WaitUntil([&] { return packets > frame; }));
  }
  std::unique_lock guard(host);
  recorder.Feed(Frames, 1);
  // The callback cannot return while this thread holds the lock, so the stop has to give up and
  // say so.
  EXPECT_EQ(ORVA_STOP_SHARE_RECORD(recorder.number, 0, LongWait), ORVA_STATUS_TIMED_OUT);
  EXPECT_TRUE(HasReturnedSoon());
  guard.unlock();
  EXPECT_TRUE(WaitUntil([&] { return files == 1; }));
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  // There are 21 frames, 0 to 20: the one fed under the lock must be in the file too.
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, Frames + 1));
}

TEST_F(Stuck, AFileEndsWithoutACallbackThatNeverReturns) {
  Recorder recorder;
  recorder.On(ORVA_REGISTER_AUDIO_SHARE_RECORD_CALLBACK, [&](double time, uint8_t*, uint32_t) {
    // Lets the first callbacks through and blocks on the audio after frame 20, with 30 frames fed.
    if (time > recorder.TimeOf(20)) TakeHostLock();
  });
  recorder.On(ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK, [&](const char*) { ++files; });
  ASSERT_EQ(recorder.Start(path, Threaded), 0u);
  // Declared after the recorder and therefore released before it is destroyed, which lets the
  // stuck callback out.
  std::unique_lock guard(host);
  recorder.Feed(0, 30);
  EXPECT_EQ(ORVA_STOP_SHARE_RECORD(recorder.number, 0, LongWait), ORVA_STATUS_TIMED_OUT);
  // The lock is still held here, so the file has to be finished while the audio callback is stuck.
  EXPECT_TRUE(WaitUntil([&] { return files == 1; }));
  EXPECT_TRUE(Plays(ReadMediaFile(path), 1, 1));
}

TEST_F(Stuck, AGroupStopsAndAFeederGoesOn) {
  Recorder recorder;
  void* group = nullptr;
  ASSERT_EQ(ORVA_CREATE_SYNCHRONIZED_RECORD(&group, 2, path.c_str(), ORVA_MEMBER_SHARE_RECORD, recorder.number,
                                            path.c_str(), ORVA_MEMBER_NONE, 0),
            0u);
  recorder.On(ORVA_REGISTER_AUDIO_SHARE_RECORD_CALLBACK, [&](double, uint8_t*, uint32_t) {
    TakeHostLock();
    ++packets;
  });
  ASSERT_EQ(ORVA_START_SYNCHRONIZED_RECORD(group, Threaded, 0, 0, nullptr), 0u);
  recorder.Feed(0, 20);
  // Shows that audio callbacks are coming before the lock blocks them.
  ASSERT_TRUE(WaitUntil([&] { return packets > 5; }));
  std::unique_lock guard(host);
  // Four bytes per sample time make this three seconds, more than the backlog takes, yet the
  // feeding call must return.
  std::vector<uint8_t> threeSeconds(3 * SampleRate * 4); // the encoder's backlog holds two
  EXPECT_EQ(ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(recorder.number, threeSeconds.data(),
                                                             LengthOf(threeSeconds), recorder.TimeOf(20)),
            0u);
  EXPECT_EQ(ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongWait), 0u);
  EXPECT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(group), 0u);
  EXPECT_TRUE(HasReturnedSoon());
  guard.unlock();
  recorder.Stop();
  // Polls for a file that plays, as the stuck callback was released only a moment ago.
  EXPECT_TRUE(WaitUntil([&] { return Plays(ReadMediaFile(path), 1, 1); }));
  EXPECT_GT(ReadMediaFile(path).audio.at(0).Seconds(), 3);
}

// The log goes into a window, or into an interpreter whose lock the host keeps while it calls.
TEST_F(Stuck, TheLogHoldsNobodyUp) {
  // Static, because the log function captures nothing. Recursive, so that messages logged on this
  // thread pass while those from other threads block.
  static std::recursive_mutex log;
  Recorder recorder;
  void* group = nullptr;
  ASSERT_EQ(ORVA_CREATE_SYNCHRONIZED_RECORD(&group, 2, path.c_str(), ORVA_MEMBER_SHARE_RECORD, recorder.number,
                                            path.c_str(), ORVA_MEMBER_NONE, 0),
            0u);
  ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION([](const char*) { const std::lock_guard guard(log); });
  std::unique_lock guard(log);
  ASSERT_EQ(ORVA_START_SYNCHRONIZED_RECORD(group, Direct, 0, 0, nullptr), 0u);
  recorder.Feed(0, 20);
  EXPECT_EQ(ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongWait), 0u);
  EXPECT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(group), 0u);
  EXPECT_EQ(ReadMediaFile(path).video.at(0).Numbers(), Counting(0, 20));
  ASSERT_EQ(recorder.Start(path), 0u);
  recorder.Feed(0, 30);
  recorder.Stop();
  EXPECT_EQ(ReadMediaFile(path).video.at(0).Numbers(), Counting(0, 30));
  // Lets waiting threads out of the log function before it is replaced.
  guard.unlock();
  ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION(nullptr);
}

// Each packet takes as long as on a machine that is far too slow.
TEST_F(Stuck, AStopKeepsItsLimitThoughTheEncoderIsFull) {
  constexpr int Frames = 30;
  Recorder recorder(7, {.bFrames = 2, .complexity = 3});
  recorder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [&](double, uint8_t*, uint32_t length, uint32_t) {
    // At 100 ms each, 30 packets need about 3 seconds, far longer than the stop below may wait.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    // Calls with a length of 0 bring no packet and are not counted.
    packets += length != 0;
  });
  recorder.On(ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK, [&](const char*) { ++files; });
  ASSERT_EQ(recorder.Start(path), 0u);
  recorder.Feed(0, Frames);
  EXPECT_EQ(ORVA_STOP_SHARE_RECORD(recorder.number, 0, 50), ORVA_STATUS_TIMED_OUT);
  // Proves that the stop came back before everything was encoded; the file must still get all 30
  // frames.
  EXPECT_LT(packets, Frames);
  EXPECT_TRUE(WaitUntil([&] { return files == 1; }));
  EXPECT_EQ(ReadMediaFile(path).video.at(0).Numbers(), Counting(0, Frames));
}

TEST_F(Stuck, ATimerStops) {
  void* timer = nullptr;
  ASSERT_EQ(ORVA_CREATE_MEDIA_TIMER(1, 100, &timer), 0u);
  // Captures nothing and gets the fixture through the user pointer instead.
  const auto tick = [](void*, double, double, void* test) {
    ++static_cast<Stuck*>(test)->packets;
    static_cast<Stuck*>(test)->TakeHostLock();
    ++static_cast<Stuck*>(test)->files; // The thread was left behind, and must be out of here before the test ends.
  };
  ORVA_REGISTER_MEDIA_TIMER_CALLBACK(timer, tick, this);
  std::unique_lock guard(host);
  ASSERT_EQ(ORVA_START_MEDIA_TIMER(timer), 0u);
  // The first tick is now inside the callback and blocked, so stopping and destroying the timer
  // happen around it.
  ASSERT_TRUE(WaitUntil([&] { return packets == 1; }));
  EXPECT_EQ(ORVA_STOP_MEDIA_TIMER(timer), 0u);
  EXPECT_EQ(ORVA_DESTROY_MEDIA_TIMER(timer), 0u);
  EXPECT_TRUE(HasReturnedSoon());
  guard.unlock();
  EXPECT_TRUE(WaitUntil([&] { return files == 1; }));
  // Gives a timer that was still running time for another tick, which would raise the count to 2.
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  EXPECT_EQ(packets, 1);
}

} // namespace
} // namespace orva::test

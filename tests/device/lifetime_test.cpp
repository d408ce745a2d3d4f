// This tests stops and destroys at the worst moments: nothing hangs, nothing crashes, no file is lost.
#include "include/orva/overlay.h"
#include "tests/device/host.h"
#include "tests/support/virtual_display.h"

#include <future>
#include <random>

namespace orva::test {
namespace {

using namespace std::chrono_literals;
using DeviceLifetime = WithDirectory;

// ---- Inside callbacks

// Once it is armed, every callback performs the action, also those that the action itself triggers.
struct Trap {
  std::function<void()> action;
  std::atomic<bool> isArmed = false;
  std::atomic<int> sprung = 0;

  // The library's callbacks differ in their parameters, but all that are used here take the user
  // pointer last. The compiler deduces the types from the callback that is registered, so one
  // function fits them all.
  template <class Result, class... Arguments>
  static Result Spring(Arguments... arguments) {
    Trap& trap = *static_cast<Trap*>(std::get<sizeof...(Arguments) - 1>(std::tuple(arguments...)));
    if (!trap.isArmed) return Result();
    trap.action();
    // This counts only after the action has returned. A test that sees a count above zero knows
    // that the action came to its end inside a callback.
    ++trap.sprung;
    return Result();
  }
};

// The callback is laid before the card runs. Where it wouldn't come by itself while recording,
// provoke brings it about once the trap is armed.
struct Place {
  const char* name;
  void (*lay)(Card&, Trap*);
  void (*provoke)(Card&, const TemporaryDirectory&, Trap*) = nullptr;
};
const Place places[] = {
    {"VideoPreview", [](Card& card, Trap* trap) { ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(card, Trap::Spring, trap); }},
    {"AudioPreview", [](Card& card, Trap* trap) { ORVA_REGISTER_AUDIO_PREVIEW_CALLBACK(card, Trap::Spring, trap); }},
    {"VideoRecord", [](Card& card, Trap* trap) { ORVA_REGISTER_VIDEO_RECORD_CALLBACK(card, 0, Trap::Spring, trap); }},
    {"AudioRecord", [](Card& card, Trap* trap) { ORVA_REGISTER_AUDIO_RECORD_CALLBACK(card, 0, Trap::Spring, trap); }},
    {"MediaRecord", [](Card& card, Trap* trap) { ORVA_REGISTER_MEDIA_RECORD_CALLBACK(card, 0, Trap::Spring, trap); }},
    {"RecordDone", [](Card& card, Trap* trap) { ORVA_REGISTER_RECORD_DONE_CALLBACK(card, 0, Trap::Spring, trap); },
     [](Card& card, const TemporaryDirectory&, Trap*) { ORVA_SEGMENT_RECORD(card, 0); }},
    {"SnapshotDone", [](Card& card, Trap* trap) { ORVA_REGISTER_SNAPSHOT_DONE_CALLBACK(card, Trap::Spring, trap); },
     [](Card& card, const TemporaryDirectory& directory, Trap*) {
       ORVA_SNAPSHOT_BMP(card, directory.File("a.bmp").c_str(), 0, 0);
     }},
    {"SignalRemoved", [](Card& card, Trap* trap) { ORVA_REGISTER_SIGNAL_REMOVED_CALLBACK(card, Trap::Spring, trap); },
     [](Card& card, const TemporaryDirectory&, Trap*) { card.Script("signal off"); }},
    {"Registration", nullptr,
     [](Card& card, const TemporaryDirectory&, Trap* trap) {
       // Nothing is laid beforehand and no format changes, so the call that springs the trap is
       // one that the registration itself brings.
       ORVA_REGISTER_FORMAT_CHANGED_CALLBACK(card, Trap::Spring, trap);
     }},
};

struct Action {
  const char* name;
  void (*call)(Card&);
};
const Action deeds[] = {
    {"StopRecords",
     [](Card& card) {
       // Other results than 0 are fine, since an earlier callback may have stopped the recording
       // already. Only a stop that waits in vain, for instance for the very callback it was called
       // from, is an error.
       for (uint32_t channel : {1, 0})
         EXPECT_NE(ORVA_STOP_RECORD(card, channel, 0, LongestWait), ORVA_STATUS_TIMED_OUT);
     }},
    {"Stop", [](Card& card) { ORVA_STOP(card); }},
    {"SetInput", [](Card& card) { ORVA_SET_VIDEO_INPUT(card, 3); }},
    {"Destroy", [](Card& card) { card.Destroy(); }},
};

// GoogleTest finds these by the type of the parameter and prints the name in place of the raw
// bytes.
void PrintTo(const Place& place, std::ostream* out) { *out << place.name; }
void PrintTo(const Action& action, std::ostream* out) { *out << action.name; }

class InsideCallback : public WithDirectory, public testing::WithParamInterface<std::tuple<Place, Action>> {};

TEST_P(InsideCallback, TheActionTakesEffectAndTheFilesAreWhole) {
  const auto& [place, action] = GetParam();
  // The count is taken before the card exists, so that the test can tell when the card's threads
  // are gone.
  const size_t threads = ThreadsAtRest();
  // The trap is declared before the card and so is destroyed after it, because callbacks hold a
  // pointer to it.
  Trap trap;
  Card card;
  trap.action = [&, call = action.call] { call(card); };
  if (place.lay) place.lay(card, &trap);
  card.Run();
  const std::string stream = directory.File("first.ts");
  // With B-frames the encoder holds pictures back to reorder them, so the end of this recording
  // has to bring out those that are still inside.
  ASSERT_EQ(Encoding{.bFrames = 2}.Apply(card, 0), 0u);
  ASSERT_EQ(card.Record(0, stream, ORVA_CHANNEL_KEEP), 0u);
  ASSERT_EQ(card.Record(1, secondPath, ORVA_CHANNEL_KEEP), 0u);
  ASSERT_TRUE(GoesOn(card.channels[1].frames, 8) && GoesOn(card.channels[1].blocks, 3));

  trap.isArmed = true;
  if (place.provoke) place.provoke(card, directory, &trap);
  ASSERT_TRUE(WaitUntil([&] { return trap.sprung > 0; }));
  // From here on callbacks return at once, so those that Destroy causes don't perform the action
  // again. Where the action was Destroy itself, the next line is a second call.
  trap.isArmed = false;
  card.Destroy();
  ASSERT_TRUE(Becomes(card.channels[1].done, {secondPath}));
  // A thread can't join itself, so one whose callback destroyed the card may end only a little
  // later. Hence the test waits for the count to fall.
  ASSERT_TRUE(WaitUntil([&] { return ThreadCount() <= threads; }));

  const MediaFile first = ReadMediaFile(stream), second = ReadMediaFile(secondPath);
  ASSERT_TRUE(Plays(first, 1, 1) && Plays(second, 1, 1));
  // The 8 frames awaited above are those of channel 1. Channel 0 may be one behind when the action
  // strikes.
  EXPECT_GE(first.video[0].frames.size(), 7u);
  EXPECT_GE(second.video[0].frames.size(), size_t(card.channels[1].frames));
}

INSTANTIATE_TEST_SUITE_P(All, InsideCallback, testing::Combine(testing::ValuesIn(places), testing::ValuesIn(deeds)),
                         [](const auto& info) {
                           // This gives names such as StopRecordsInVideoPreview.
                           return std::get<1>(info.param).name + std::string("In") + std::get<0>(info.param).name;
                         });

TEST_F(DeviceLifetime, AStopInsideARecordCallbackLetsThatFrameIntoTheFile) {
  Card card(Counted);
  card.Run();
  const auto stopAtFifth = [](void* device, uint32_t channel, double, uint8_t* data, uint32_t, uint32_t, void* count) {
    // Calls without data don't count. The fifth frame stops its own recording from within its
    // callback, and that frame still belongs in the file: of the ten sent, the file has numbers 0
    // to 4.
    if (data && ++*static_cast<int*>(count) == 5) ORVA_STOP_RECORD(device, channel, 0, LongestWait);
    return 0u;
  };
  int count = 0;
  ORVA_REGISTER_VIDEO_RECORD_CALLBACK(card, 0, stopAtFifth, &count);
  ASSERT_EQ(card.Record(0, path, ORVA_RECORD_VIDEO_ONLY), 0u);
  card.Send(10);
  ASSERT_TRUE(Becomes(card.channels[0].done, {path}));
  card.Destroy();
  EXPECT_EQ(ReadMediaFile(path).video.at(0).Numbers(), Counting(0, 5));
}

// A host may well say: "When one file is done, end them all."
TEST_F(DeviceLifetime, DoneCallbacksMayStopEachOthersRecordings) {
  // The stop of channel 0 below runs its done callback, which stops channel 1, whose done callback
  // stops channel 0 again. That innermost stop meets a recording that is already ending and must
  // return 0 rather than wait for the callback it is nested in.
  const auto stopTheOther = [](void* device, uint32_t channel, const char*, void* stops) {
    EXPECT_EQ(ORVA_STOP_RECORD(device, 1 - channel, 0, LongestWait), 0u);
    ++*static_cast<std::atomic<int>*>(stops);
  };
  std::atomic<int> stops = 0;
  Card card(Counted);
  card.Run();
  for (const uint32_t channel : {0, 1}) {
    ORVA_REGISTER_RECORD_DONE_CALLBACK(card, channel, stopTheOther, &stops);
    ASSERT_EQ(card.Record(channel, channel ? secondPath : path, ORVA_RECORD_VIDEO_ONLY), 0u);
  }
  card.SendTo(1, 2);
  EXPECT_EQ(ORVA_STOP_RECORD(card, 0, 0, LongestWait), 0u);
  // Both callbacks have returned by the time the outer stop does, so the count needs no waiting.
  EXPECT_EQ(stops, 2);
}

// The two streams of a card's encoder come on two threads, and neither recording can end while its callback lasts.
TEST_F(DeviceLifetime, RecordCallbacksThatWaitForEachOthersEndGiveUp) {
  const auto stopTheOther = [](void* device, uint32_t channel, double, uint8_t* data, uint32_t, uint32_t, void* user) {
    std::atomic<int>& arrived = *static_cast<std::atomic<int>*>(user);
    // Only the first two calls with data go on. The first is held below until the second arrives,
    // so the second must be from the other channel. Later frames pass untouched.
    if (!data || ++arrived > 2) return 0u;
    EXPECT_TRUE(WaitUntil([&] { return arrived >= 2; }));
    // Each callback now waits for a recording that can't end before the other callback returns.
    // The result isn't checked; what matters is that the wait ends and both files are finished.
    ORVA_STOP_RECORD(device, 1 - channel, 0, LongestWait);
    return 0u;
  };
  std::atomic<int> arrived = 0;
  Card card(Small, "EJ2461 PCI");
  card.Run();
  for (const uint32_t channel : {0, 1}) {
    ORVA_REGISTER_VIDEO_RECORD_CALLBACK(card, channel, stopTheOther, &arrived);
    ASSERT_EQ(card.Record(channel, channel ? secondPath : path, ORVA_RECORD_VIDEO_ONLY), 0u);
  }
  EXPECT_TRUE(Becomes(card.channels[0].done, {path}) && Becomes(card.channels[1].done, {secondPath}));
}

// ---- From other threads

TEST_F(DeviceLifetime, ManyThreadsMayCallAnythingUntilOneDestroys) {
  for (unsigned round = 0; round < 4; ++round) {
    Card card(Small, round % 2 ? "EJ2461 PCI" : PlainCard);
    // The threads keep using this bare handle after the card is destroyed, so the library must
    // refuse it then.
    void* const device = card;
    card.Run();
    std::atomic<int> started = 0, names = 0;
    const auto start = [&](uint32_t channel) {
      const std::string name = directory.File(std::to_string(round) + "-" + std::to_string(++names) + ".mp4");
      // Only starts that succeed are counted, as each of them has to yield one finished file.
      // Every start has a file name of its own, so no recording overwrites another.
      started += card.Record(channel, name, ORVA_CHANNEL_KEEP * (channel % 2)) == 0;
    };
    // Start stands here twice, so it is 2 of 10 choices and recordings come up often enough
    // despite the stops.
    const std::function<void(uint32_t)> calls[] = {
        start,
        start,
        [&](uint32_t channel) { ORVA_STOP_RECORD(device, channel, channel % 2, LongestWait); },
        [&](uint32_t channel) { ORVA_PAUSE_RECORD(device, channel), ORVA_RESUME_RECORD(device, channel); },
        [&](uint32_t channel) {
          ORVA_SET_VIDEO_RECORD_DYNAMIC_PROPERTY_EX(device, channel, 1, 5000, 500'000 * (channel + 1), 10);
        },
        [&](uint32_t choice) {
          // The choice is 0 to 3, so the device is run three times as often as it is stopped.
          if (choice)
            ORVA_RUN(device);
          else
            ORVA_STOP(device);
        },
        [&](uint32_t choice) {
          if (choice)
            ORVA_SET_VIDEO_DEINTERLACE(device, choice % 2);
          else
            ORVA_SET_AUDIO_INPUT(device, 1);
        },
        [&](uint32_t choice) {
          ORVA_SET_OSD_TEXT(device, 0, 0, 60, 0, 0, "x", "", 0, 12, 0xFFFFFFFF, 0, 255, 0, 0, choice % 3, 0);
        },
        [&](uint32_t) {
          std::vector<uint8_t> frame(320 * 180 * 4);
          uint32_t size = uint32_t(frame.size());
          ORVA_COPY_VIDEO_PREVIEW_BUFFER(device, nullptr, ORVA_COLOR_BGRA32, frame.data(), &size);
          ORVA_COPY_AUDIO_PREVIEW_BUFFER(device, nullptr, frame.data(), &size);
        },
        [&](uint32_t) {
          void* clone = nullptr;
          // When the clone can't be created, the handle stays null and the other two calls are
          // merely refused.
          ORVA_CREATE_CLONE(device, 0, &clone, 0, 0), ORVA_RUN(clone), ORVA_DESTROY(clone);
        }};
    std::vector<std::jthread> hosts;
    // The seeds run from 1 to 12 over the four rounds, so each thread has its own sequence of
    // calls, the same in every run. Only the timing differs.
    for (unsigned host = 0; host < 3; ++host)
      hosts.emplace_back([&, random = std::minstd_rand(round * 3 + host + 1)](std::stop_token stop) mutable {
        while (!stop.stop_requested()) {
          calls[random() % std::size(calls)](random() % 4);
          std::this_thread::sleep_for(random() % 20 * 1ms);
        }
      });
    EXPECT_TRUE(GoesOn(started, 12) && GoesOn(card.frames, 10));
    // The other threads are still calling at this moment, and go on until they are joined two
    // lines below.
    card.Destroy();
    // No preview callback may come once Destroy has returned. The count is compared again at the
    // end of the round, after the files were read.
    const int framesAtDestroy = card.frames;
    hosts.clear();

    size_t done = 0, frames = 0, written = 0;
    for (Card::Channel& channel : card.channels) {
      frames += size_t(channel.frames);
      for (const std::string& name : channel.done.Get()) {
        const MediaFile file = ReadMediaFile(name);
        ++done;
        written += file.video.empty() ? 0 : file.video[0].frames.size();
      }
      EXPECT_EQ(channel.failures.Get().size(), 0u);
    }
    // Every start that succeeded ends in exactly one done callback, and the files together have as
    // many frames as the record callbacks saw.
    EXPECT_EQ(done, size_t(started));
    EXPECT_EQ(written, frames);
    EXPECT_EQ(card.frames, framesAtDestroy);
  }
}

TEST_F(DeviceLifetime, AHostMayHoldTheLockThatItsCallbackWaitsFor) {
  struct Host {
    std::mutex lock;
    std::atomic<int> arrived = 0, left = 0;
  } host;
  const auto needLock = [](void*, double, uint8_t* frame, uint32_t length, void* user) {
    Host& host = *static_cast<Host*>(user);
    ++host.arrived;
    const std::lock_guard guard(host.lock);
    // Destroy has returned by the time the lock is free, so this write proves that the frame's
    // memory outlives the device for as long as a callback uses it.
    std::fill_n(frame, length, 0); // the frame is still there
    ++host.left;
    return 0u;
  };
  const size_t threads = ThreadsAtRest();
  Card card;
  card.Run();
  ASSERT_EQ(card.Record(0, path), 0u);
  ASSERT_TRUE(GoesOn(card.channels[0].frames, 5));
  {
    const std::lock_guard guard(host.lock);
    ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(card, needLock, &host);
    ASSERT_TRUE(WaitUntil([&] { return host.arrived > 0; }));
    // The callback can't return while this thread holds the lock, so a Destroy that waited for it
    // without limit would hang here.
    card.Destroy();
    ASSERT_TRUE(Becomes(card.channels[0].done, {path}));
    EXPECT_EQ(ReadMediaFile(path).video.at(0).frames.size(), size_t(card.channels[0].frames));
  }
  // The callback gets the lock only now. Waiting for it to leave also keeps the host alive until
  // its last use.
  EXPECT_TRUE(WaitUntil([&] { return host.left == 1 && ThreadCount() <= threads; }));
  EXPECT_EQ(host.arrived, 1);
}

TEST_F(DeviceLifetime, TheLogMayNeedTheThreadThatStops) {
  // It is static because a lambda without captures, the only kind that converts to a function
  // pointer, can still use it. It is recursive because this thread already holds it when the
  // library logs from within its calls.
  static std::recursive_mutex log;
  ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION([](const char*) { const std::lock_guard guard(log); });
  {
    // Every other thread that logs now waits until this block ends, so neither the stop nor
    // Destroy may depend on such a thread.
    const std::lock_guard guard(log);
    Card card;
    card.Run();
    ASSERT_EQ(card.Record(0, path), 0u);
    ASSERT_TRUE(GoesOn(card.channels[0].frames, 5));
    const MediaFile file = card.Finish(0, path);
    EXPECT_EQ(file.video.at(0).frames.size(), size_t(card.channels[0].frames));
    ASSERT_EQ(card.Record(0, path), 0u);
    ASSERT_TRUE(GoesOn(card.channels[0].frames, 5) && GoesOn(card.channels[0].blocks, 1));
    card.Destroy();
  }
  ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION(nullptr);
  EXPECT_TRUE(Plays(ReadMediaFile(path), 1, 1));
}

TEST_F(DeviceLifetime, AStopThatRunsOutOfTimeStillFinishesTheFile) {
  std::promise<void> release;
  std::future<void> released = release.get_future();
  Card card(Counted);
  card.Run();
  // A future that is ready stays ready, so once the promise is fulfilled this no longer holds up
  // any call.
  const auto hold = [](void*, uint32_t, const char*, void* user) { static_cast<std::future<void>*>(user)->wait(); };
  ORVA_REGISTER_RECORD_DONE_CALLBACK(card, 0, hold, &released);
  ASSERT_EQ(card.Record(0, path, ORVA_RECORD_VIDEO_ONLY), 0u);
  card.SendTo(0, 3);
  // The done callback lasts until the release, so 30 ms are never enough. The stop reports that,
  // but the recording ends all the same, with its three frames.
  EXPECT_EQ(ORVA_STOP_RECORD(card, 0, 0, 30), ORVA_STATUS_TIMED_OUT);
  release.set_value();
  EXPECT_EQ(card.Finish(0, path).video.at(0).Numbers(), Counting(0, 3));
}

TEST_F(DeviceLifetime, HandlesThatAreNoneAreRefused) {
  void *device = nullptr, *clone = nullptr;
  EXPECT_EQ(ORVA_CREATE(PlainCard, 64, 0, &device, 0, 0), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_CREATE("No such card", 0, 0, &device, 0, 0), ORVA_STATUS_NOT_USABLE);
  EXPECT_EQ(device, nullptr);
  {
    Card card;
    // Both handles are kept beyond the life of the card, to see what the library makes of them
    // afterwards.
    device = card;
    ASSERT_EQ(ORVA_CREATE_CLONE(card, 0, &clone, 0, 0), 0u);
  }
  uint32_t value = 0;
  // These are null, the address of something that was never a device, and a device that is already
  // destroyed.
  for (void* handle : {static_cast<void*>(nullptr), static_cast<void*>(&value), device}) {
    EXPECT_EQ(ORVA_RUN(handle), ORVA_STATUS_INVALID_ARGUMENT);
    EXPECT_EQ(ORVA_DESTROY(handle), ORVA_STATUS_INVALID_ARGUMENT);
  }
  EXPECT_EQ(ORVA_GET_VIDEO_INPUT(clone, &value), ORVA_STATUS_INVALID_ARGUMENT) << "its device is gone";
  // The clone outlives its device as a handle of its own. It can still be stopped, and its owner
  // still has to destroy it.
  EXPECT_EQ(ORVA_STOP(clone), 0u);
  EXPECT_EQ(ORVA_DESTROY(clone), 0u);
}

// ---- Over time

#ifndef __SANITIZE_THREAD__ // it takes sixty times as long there, and shows no race that the others don't
TEST_F(DeviceLifetime, MemoryIsFlatOverTwentyThousandFrames) {
  const VirtualDisplay display(64, 32);
  const TestWindow window(0, 0, 64, 32);
  Card card("format 64x32 60,speed max,pictures 0");
  card.Run();
  void* clone = nullptr;
  ASSERT_EQ(ORVA_CREATE_CLONE(card, window.Handle(), &clone, 0, 0), 0u);
  ORVA_RUN(clone);
  ASSERT_EQ(ORVA_SET_AUDIO_DEFAULT_OUTPUT_FORMAT(card, 1, 16, 8000), 0u);
  card.Run();
  const std::string stream = directory.File("long.ts"); // a stream has no index that would grow
  ASSERT_EQ(card.Record(0, stream), 0u);
  ASSERT_EQ(card.Record(1, directory.File("other.ts"), ORVA_RECORD_VIDEO_ONLY), 0u);
  // These 8,000 frames let buffers and caches reach their size before the heap is measured. With
  // the 12,000 that follow they make the 20,000 in the file.
  for (int step = 0; step < 8; ++step) card.SendTo(1, 1000);
  // A buffer and malloc's caches may still grow. The smallest allocation would take more if each frame lost one.
  const size_t limit = HeapBytes() + 350'000;
  // With glibc on 64 bits the smallest block takes 32 bytes, so one lost per frame would add
  // 12,000 x 32 = 384,000 bytes, which is above the 350,000 allowed.
  for (int step = 0; step < 12; ++step) card.SendTo(1, 1000);
  EXPECT_TRUE(WaitUntil([&] { return HeapBytes() < limit; })) << HeapBytes() - limit; // the disk may have to catch up
  ORVA_DESTROY(clone);
  EXPECT_EQ(card.channels[0].failures.Get().size(), 0u);
  EXPECT_EQ(card.Finish(0, stream).video.at(0).Numbers(), Counting(0, 20'000));
}
#endif

TEST_F(DeviceLifetime, DevicesLeaveNoThreadsFilesOrMemoryBehind) {
  // The recording is still running when the card goes out of scope, so its destruction has to end
  // the recording as well.
  const auto cycle = [&] {
    Card card(Counted, "OY7125 PCI");
    card.Run();
    ASSERT_EQ(SetScale(card, 2, 0), 0u);
    ASSERT_EQ(card.Record(2, path), 0u);
    card.SendTo(2, 3);
  };
  const size_t threads = ThreadsAtRest();
  const auto settle = [&] { return WaitUntil([&] { return ThreadCount() <= threads; }); };
  // The first rounds pay for what is set up only once in a process, so it is part of the baseline
  // and doesn't look like a leak.
  for (int round = 0; round < 3; ++round) cycle();
  ASSERT_TRUE(settle());
  const size_t files = OpenFileCount(), heap = HeapBytes();
  for (int round = 0; round < 20; ++round) cycle();
  // Threads that are still ending hold memory and perhaps files, so the counts mean something only
  // after they are gone.
  ASSERT_TRUE(settle());
  EXPECT_EQ(OpenFileCount(), files);
  // Over 20 rounds this allows 5,000 bytes a round, while open files must match exactly.
  EXPECT_LT(HeapBytes(), heap + 100'000);
}

} // namespace
} // namespace orva::test

// These tests make calls in random order, from several threads and from inside every callback. Nothing may hang, crash
// or race, and the recorders must work as ever afterwards. --gtest_shuffle --gtest_repeat=N goes through other orders.
#include "include/orva/device.h"
#include "tests/recording/host.h"
#include "tests/support/process.h"

#include <deque>
#include <random>
#include <utility>

namespace orva::test {
namespace {

constexpr uint32_t FirstRecord = 30, Records = 3, Width = 64, Height = 16, Yv12 = ORVA_COLOR_YV12;
constexpr uint32_t ShortWait = 5;

// Returns a number from 0 to limit - 1; the limit must not be 0.
uint32_t Below(uint32_t limit) {
  static std::atomic<uint32_t> threads = 0;
  // Each thread has its own generator, so drawing needs no lock. With a test seed of 7 the first
  // thread starts from 7000 and the next from 7001. A seed repeats the draws of a thread, but not
  // how the threads interleave.
  thread_local std::mt19937 random(uint32_t(testing::UnitTest::GetInstance()->random_seed()) * 1000 + threads++);
  return random() % limit;
}

// Each entry is equally likely, so a value listed more than once is drawn more often. The list
// must not be empty.
template <class Value>
Value OneOf(std::initializer_list<Value> values) {
  return values.begin()[Below(uint32_t(values.size()))];
}

// The constructor puts every action into lots as often as its weight says. Act then draws one lot
// and one recorder, both from the threads of RunThreads and from inside the recorders' callbacks.
class Stress : public testing::Test {
 protected:
  struct Action {
    uint32_t weight;
    std::function<void(uint32_t record)> run;
  };

  Stress() {
    setenv("ORVA_SIMULATED_DEVICES", "CAMERA=format 160x120 60", 1);
    EXPECT_EQ(ORVA_CREATE("CAMERA", 0, 0, &camera, 0, 0), 0u);
    ORVA_RUN(camera);
    // Callbacks are hooked up before lots is filled, so no recorder may be started until the loop
    // below is done: Act would draw from an empty vector and divide by zero.
    for (uint32_t index = 0; index < Records; ++index)
      ActInCallbacks(recorders.emplace_back(FirstRecord + index, small));
    // The weights add up to 197, of which 161 are for feeding, so plain video frames make up 60 of
    // 197 calls, about 30 percent. Were all equally likely, recorders would hardly get any data
    // between two disturbances.
    for (const std::vector<Action>& kind : {Feeding(), Steering(), Settings(), Grouping()})
      for (const Action& action : kind) lots.insert(lots.end(), action.weight, action.run);
  }

  // Picks one of the records 30 to 32. The vector no longer changes once the constructor is done,
  // so threads read it without a lock.
  void Act() { lots[Below(uint32_t(lots.size()))](FirstRecord + Below(Records)); }

  void ActInCallbacks(Recorder& recorder) {
    // Takes any arguments, so one handler suits every callback. It captures only the fixture's
    // pointer, which stays valid after this method has returned.
    const auto sometimes = [this](auto...) {
      // An action may call back on the same thread, which could act again without end. Each
      // parameter list makes its own instance of this lambda with its own flag, so nesting is
      // limited to one level per parameter list.
      thread_local bool isActing = false;
      // Two of three calls leave here, before the exchange, and so leave the flag alone. A nested
      // call finds it set and leaves it set for the outer one to clear.
      if (Below(3) || std::exchange(isActing, true)) return;
      // Must come before isOver is read. StopEverything sets isOver and then waits for acting to
      // be 0, so either it sees this callback or the callback sees isOver. The other way round, a
      // callback could slip through and act after the stop.
      ++acting;
      if (!isOver) Act();
      ++actsInCallbacks;
      --acting;
      isActing = false;
    };
    const auto on = [&](auto... registrations) { (recorder.On(registrations, sometimes), ...); };
    on(ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK, ORVA_REGISTER_SHARE_RECORD_FAIL_CALLBACK,
       ORVA_REGISTER_SHARE_RECORD_SNAPSHOT_DONE_CALLBACK, ORVA_REGISTER_SHARE_RECORD_SNAPSHOT_STREAM_CALLBACK,
       ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, ORVA_REGISTER_AUDIO_SHARE_RECORD_CALLBACK,
       ORVA_REGISTER_AUDIO_MX_SHARE_RECORD_CALLBACK, ORVA_REGISTER_MEDIA_SHARE_RECORD_CALLBACK,
       ORVA_REGISTER_VIDEO_DECODER_SHARE_RECORD_CALLBACK, ORVA_REGISTER_AUDIO_DECODER_SHARE_RECORD_CALLBACK,
       ORVA_REGISTER_AUDIO_DECODER_MX_SHARE_RECORD_CALLBACK, ORVA_REGISTER_VIDEO_DISPLAY_SHARE_RECORD_CALLBACK,
       ORVA_REGISTER_AUDIO_DISPLAY_SHARE_RECORD_CALLBACK, ORVA_REGISTER_VIDEO_SHARE_RECORD_MEDIA_TIMER_CALLBACK,
       ORVA_REGISTER_AUDIO_SHARE_RECORD_MEDIA_TIMER_CALLBACK);
  }

  // Is 0 in 49 of 50 calls. The odd values, among them a negative one, a huge one and NaN, each
  // come up once in 250.
  static double AnyTime() { return Below(50) ? 0 : OneOf({-1.0, 0.5, 1e9, 1e300, double(NAN)}); }
  // Threads, recorders and groups share these few names, so that several of them often want the
  // same file at once.
  std::string AnyName() const { return directory.File(OneOf({"a.mp4", "b.mp4", "c.ts", "d.ts", "e.mov", "no/f.mp4"})); }
  // The four draws are independent, so combinations that make little sense come up as well, such
  // as displaying without a file or an encoder. Half of the first draws give Threaded.
  static uint32_t AnyFlags() {
    constexpr uint32_t Timers = ORVA_RECORD_VIDEO_TIMER | ORVA_RECORD_AUDIO_TIMER;
    constexpr uint32_t IdealTimes = ORVA_RECORD_VIDEO_IDEAL_TIME | ORVA_RECORD_AUDIO_IDEAL_TIME;
    return OneOf<uint32_t>({Threaded, Threaded, Threaded, ORVA_RECORD_FILE, ORVA_RECORD_ENCODE, 0}) |
           OneOf<uint32_t>({0, ORVA_RECORD_DISPLAY, ORVA_RECORD_DECODE}) |
           OneOf<uint32_t>({0, 0, 0, ORVA_RECORD_VIDEO_ONLY, ORVA_RECORD_AUDIO_ONLY}) |
           OneOf<uint32_t>({0, ORVA_RECORD_ON_FEEDING_THREAD, ORVA_RECORD_ON_FEEDING_THREAD, Timers, IdealTimes});
  }

  std::vector<Action> Feeding() const {
    // The actions keep this bare pointer. It stays valid because bytes is const and lives as long
    // as lots.
    const uint8_t* const data = bytes.data();
    const uint32_t length = LengthOf(bytes);
    return {
        {60,
         [=](uint32_t record) {
           ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER(record, Yv12, Width, Height, data, length, AnyTime());
         }},
        {10,
         [=](uint32_t record) {
           // The width runs from -40 to 39 and the height from -16 to 15, so zero and negative
           // sizes occur, while the length stays that of the one frame and seldom fits the format.
           ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX(
               record, OneOf<uint32_t>({Yv12, ORVA_COLOR_NV12, ORVA_COLOR_YUY2, ORVA_COLOR_RGB24}),
               int32_t(Below(80)) - 40, int32_t(Below(32)) - 16, data, length, Below(8), Below(4), Below(16), Below(8),
               Below(3), Below(2), 0);
         }},
        {4,
         [=](uint32_t record) {
           ORVA_SET_VIDEO_3D_SHARE_RECORD_STEREO_UNCOMPRESSION_BUFFER(record, Yv12, Width, Height, data, length,
                                                                      Below(3));
           ORVA_SET_VIDEO_3D_SHARE_RECORD_UNCOMPRESSION_BUFFER(record, Below(6), Below(2), Below(2), AnyTime());
         }},
        {4, [=](uint32_t record) { ORVA_SET_VIDEO_SHARE_RECORD_COMPRESSION_BUFFER(record, data, 99, Below(2), 0); }},
        {60,
         [=](uint32_t record) { ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(record, data, length, AnyTime()); }},
        {15,
         [=](uint32_t record) {
           // Drawn once, so that the data is mixed into the same track that the second call then
           // delivers.
           const uint32_t track = Below(2);
           // The length runs from 1 to the whole buffer, never beyond it, and may end in the
           // middle of a 16-bit sample.
           ORVA_SET_AUDIO_MX_SHARE_RECORD_MIXING_UNCOMPRESSION_BUFFER_EX(record, track, Below(3), 1 + Below(2), 16,
                                                                         22050, data, 1 + Below(length));
           ORVA_SET_AUDIO_MX_SHARE_RECORD_UNCOMPRESSION_BUFFER(record, track, AnyTime(), Below(2));
         }},
        {4, [=](uint32_t record) { ORVA_SET_AUDIO_MX_SHARE_RECORD_COMPRESSION_BUFFER(record, Below(2), data, 96, 0); }},
        {4, [=](uint32_t record) { ORVA_SET_METADATA_SHARE_RECORD_DATA_BUFFER(record, data, 9, AnyTime(), 0); }},
    };
  }

  std::vector<Action> Steering() const {
    return {
        {4,
         [this](uint32_t record) {
           // Half of the starts ask for segments of 0.02 s, which is four frames at 200 frames per
           // second.
           ORVA_START_SHARE_RECORD(record, AnyName().c_str(), AnyFlags(), 0, 0, OneOf({0.0, 0.02}), 0, nullptr);
         }},
        {1,
         [this](uint32_t record) {
           // May be the same number as record, so a recorder can be asked to stand in for itself.
           const uint32_t follower = FirstRecord + Below(Records);
           // Stays null if the first call does not set it, and the second call then gets null.
           void* file = nullptr;
           ORVA_START_TIMESHIFT_SHARE_RECORD(record, AnyName().c_str(), &file, AnyFlags(), 0, 0, nullptr);
           ORVA_START_FAILSAFE_SHARE_RECORD(follower, AnyName().c_str(), record, file, 1, nullptr);
         }},
        {2, [](uint32_t record) { ORVA_STOP_SHARE_RECORD(record, Below(2), ShortWait); }},
        {1, ORVA_PAUSE_SHARE_RECORD},
        {6, ORVA_RESUME_SHARE_RECORD},
        {3, ORVA_SEGMENT_SHARE_RECORD},
        {2, [](uint32_t record) { ORVA_SET_METADATA_SHARE_RECORD_HEADER(record, "a", "b", "c", "1", "e", nullptr); }},
        {2,
         [this](uint32_t record) {
           ORVA_SNAPSHOT_SHARE_RECORD_BMP(record, directory.File("a.bmp").c_str(), Below(2), Below(ShortWait));
         }},
    };
  }

  std::vector<Action> Settings() const {
    return {
        {2,
         [](uint32_t record) {
           const uint32_t colorSpace = OneOf<uint32_t>({Yv12, ORVA_COLOR_YUY2, ORVA_COLOR_RGB24});
           const uint32_t format = Below(8) ? ORVA_VIDEO_H264 : ORVA_VIDEO_H264_3D;
           ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(record, 0, format, colorSpace, Width, Height, 200, 0, 5000, 100000, 3,
                                                0, 0, 0, 0, 0);
           ORVA_SET_AUDIO_MX_SHARE_RECORD_PROPERTY_EX(record, 1 + Below(2), 0, ORVA_KEEP, 2, 16, SampleRate, 0);
         }},
        {2,
         [](uint32_t record) {
           ORVA_SET_VIDEO_SHARE_RECORD_DYNAMIC_PROPERTY_EX(record, Below(3), Below(9000), 200000, 1 + Below(5));
         }},
        {3,
         [](uint32_t record) {
           // Takes every result in turn and is never read; only the calls matter here.
           uint32_t value = 0;
           ORVA_SET_AUDIO_SHARE_RECORD_VOLUME(record, int32_t(Below(100)) - 1);
           ORVA_SET_AUDIO_SHARE_RECORD_NOISE_REMOVAL(record, Below(4) == 0);
           ORVA_SET_VIDEO_SHARE_RECORD_HUE(record, Below(255));
           ORVA_GET_VIDEO_SHARE_RECORD_HDR(record, &value, &value, &value);
           ORVA_GET_VIDEO_SHARE_RECORD_DYNAMIC_PROPERTY_EX(record, &value, &value, &value, &value);
           ORVA_GET_SHARE_RECORD_STATUS(record, &value);
         }},
    };
  }

  // A group is driven by one thread at a time; its members stay open to all.
  std::vector<Action> Grouping() {
    // Drops the action if the group is in use, instead of waiting. A callback may run on the very
    // thread that is driving the group, and waiting there would block it for good.
    const auto alone = [this](auto drive) {
      return [this, drive](uint32_t record) {
        if (isGroupInUse.exchange(true)) return;
        drive(record);
        isGroupInUse = false;
      };
    };
    return {
        {1, alone([this](uint32_t record) {
           // Two of three groups give both recorders the same name, and the two may even be the
           // same recorder.
           const std::string first = AnyName(), second = Below(3) ? first : AnyName();
           // The old group has to go first, as creating one overwrites its only handle.
           ORVA_DESTROY_SYNCHRONIZED_RECORD(group);
           // The camera is listed third, so it takes part only when the count is 3 and not 2.
           ORVA_CREATE_SYNCHRONIZED_RECORD(&group, 2 + Below(2), first.c_str(), ORVA_MEMBER_SHARE_RECORD, record,
                                           second.c_str(), ORVA_MEMBER_SHARE_RECORD, FirstRecord + Below(Records),
                                           first.c_str(), camera, 0);
         })},
        {3, alone([this](uint32_t) { ORVA_START_SYNCHRONIZED_RECORD(group, AnyFlags(), 0, 0, nullptr); })},
        {1, alone([this](uint32_t) { ORVA_STOP_SYNCHRONIZED_RECORD(group, Below(2), ShortWait); })},
        {3, alone([this](uint32_t) {
           OneOf({ORVA_PAUSE_SYNCHRONIZED_RECORD, ORVA_RESUME_SYNCHRONIZED_RECORD, ORVA_RESUME_SYNCHRONIZED_RECORD,
                  ORVA_SEGMENT_SYNCHRONIZED_RECORD})(group);
         })},
    };
  }

  // Returns only when all threads are done, since the vector joins them as it is destroyed.
  void RunThreads(int threadCount, std::chrono::seconds duration) {
    const auto end = std::chrono::steady_clock::now() + duration;
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < threadCount; ++thread)
      threads.emplace_back([this, end] {
        while (std::chrono::steady_clock::now() < end) {
          Act();
          std::this_thread::sleep_for(std::chrono::microseconds(Below(400))); // gives workers and timers time
        }
      });
  }

  // A callback that is still acting may start what has just been stopped.
  [[nodiscard]] bool StopEverything() {
    // From here on callbacks still arrive, but no longer act. Only when those already acting have
    // left can the stops below be final.
    isOver = true;
    if (!WaitUntil([&] { return acting == 0; })) return false;
    // The group goes before the camera and the recorders that are its members.
    ORVA_DESTROY_SYNCHRONIZED_RECORD(group);
    ORVA_DESTROY(camera);
    for (const Recorder& recorder : recorders) ORVA_STOP_SHARE_RECORD(recorder.number, 0, LongWait);
    return true;
  }

  // Initialized before the constructor's body creates the camera, so its threads and files count
  // as new ones that must be gone at the end.
  const size_t threadsBefore = ThreadCount(), filesBefore = OpenFileCount();
  const Formats small = {.width = Width, .height = Height, .frameRate = 200, .gop = 3, .audio = ORVA_AUDIO_MP2};
  const std::vector<uint8_t> bytes = NumberedFrame(Yv12, Width, Height, 1); // serves as audio and as samples too
  TemporaryDirectory directory;
  std::vector<std::function<void(uint32_t)>> lots;
  std::atomic<bool> isOver = false, isGroupInUse = false;
  std::atomic<int> acting = 0, actsInCallbacks = 0;
  void* group = nullptr;
  void* camera = nullptr; // now and then a channel of it is a member
  // A deque does not move its elements as it grows. Declared last, it is destroyed first, while
  // the members that the callbacks use still exist.
  std::deque<Recorder> recorders;
};

TEST_F(Stress, AnyCallFromAnyThreadOrCallback) {
  RunThreads(4, std::chrono::seconds(4));
  ASSERT_TRUE(StopEverything());
  // Without this the test could pass though no callback had ever come.
  EXPECT_GT(actsInCallbacks, 0);
  constexpr size_t OfASanitizer = 1;
  // Polls, because threads may need a moment to end after the stops have returned.
  EXPECT_TRUE(
      WaitUntil([&] { return ThreadCount() <= threadsBefore + OfASanitizer && OpenFileCount() <= filesBefore; }));

  for (Recorder& recorder : recorders) {
    const std::string path = directory.File("after.mp4");
    // Replaces whatever random settings the recorder was left with, so that the recording below
    // has known ones.
    recorder.Set({});
    ASSERT_EQ(recorder.Start(path), 0u);
    recorder.Feed(0, 10);
    recorder.Stop();
    const MediaFile file = ReadMediaFile(path);
    ASSERT_TRUE(Plays(file, 1, 1));
    // A frame that was lost, doubled or out of order would break the sequence 0 to 9.
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 10));
  }
}

} // namespace
} // namespace orva::test

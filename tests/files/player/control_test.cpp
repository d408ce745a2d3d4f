// This tests play, pause, stop, ranges and loops, and the calls that come from inside callbacks or from other threads.
#include "include/orva/overlay.h"
#include "tests/files/player/player.h"
#include "tests/support/process.h"

#include <future>

namespace orva::test {
namespace {

using namespace std::chrono_literals;

class PlayerControl : public testing::Test {
 protected:
  const TemporaryDirectory directory;
  // The clip has 50 frames at 25 a second, or 2 s, and most numbers in these tests come from that.
  // The directory must be declared first, as the clip is written into it.
  const std::string path = NumberedClip{H264WithBFrames}.Write(directory.File("clip.mp4"));
};

TEST_F(PlayerControl, DescribesTheFileAndStartsNothingUntilItPlays) {
  const size_t threads = ThreadCount();
  Player player(path);
  EXPECT_EQ(std::tie(player.videoFormat, player.width, player.height, player.frameRate, player.seconds),
            std::tuple(ORVA_VIDEO_H264, 128u, 96u, 25, 2));
  // Two seconds at 48000 Hz are 93.75 packets of 1024 samples. The count of 95 also has the
  // samples that an AAC encoder puts in front.
  EXPECT_EQ(std::tie(player.audioFormat, player.channels, player.bits, player.sampleRate, player.audioPackets),
            std::tuple(ORVA_AUDIO_AAC, 2u, 16u, 48000u, 95u));
  EXPECT_EQ(ORVA_PAUSE_FILE(player), 0u);
  EXPECT_EQ(ORVA_STOP_FILE(player), 0u);
  // Opening, pausing and stopping must not have started a thread.
  EXPECT_LE(ThreadCount(), threads);

  for (const double speed : {0.0, -1.0, 1e9, double(NAN)})
    EXPECT_EQ(ORVA_SET_FILE_PLAYBACK_SPEED(player, speed), ORVA_STATUS_INVALID_ARGUMENT);
  // A start at the end of the clip, as in 2.0, is refused, and so are a range of 0 to 0 and NAN on
  // either side.
  for (const auto& [start, stop] : {std::pair(2.0, 3.0), {0, 0}, {NAN, 1}, {0, NAN}})
    EXPECT_EQ(ORVA_PLAY_FILE_EX(player, start, stop), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_SET_FILE_POSITION(player, NAN), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_SET_FILE_POSITION(player, INFINITY), 0u);
  // An infinite position is accepted and limited to the length of the clip.
  EXPECT_EQ(player.Position(), 2);

  void* other = nullptr;
  const auto open = [&](uint32_t decoderType) {
    return ORVA_OPEN_FILE(path.c_str(), &other, decoderType, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                          nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 0, 0, 0);
  };
  EXPECT_EQ(open(6), ORVA_STATUS_INVALID_ARGUMENT);
  // A failed open leaves the handle null.
  EXPECT_EQ(other, nullptr);
  EXPECT_EQ(open(ORVA_ENCODER_SOFTWARE), 0u);
  EXPECT_EQ(ORVA_DESTROY_FILE(other), 0u);
  // The variable still holds the old value after the destroy. Calls with it must be refused rather
  // than reach the player that is gone.
  EXPECT_EQ(ORVA_PLAY_FILE(other), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_MOVE_OSD_FILE_OBJECT(other, 0, 0, 0, 0, 0), ORVA_STATUS_INVALID_ARGUMENT);
}

TEST_F(PlayerControl, NeverRunsAheadOfItsSpeedAndAPauseLosesNothing) {
  Player player(path, 2);
  const auto start = std::chrono::steady_clock::now();
  player.onFrame = [&](int number, auto) {
    // At double speed a frame is due 40 / 2 = 20 ms after the one before. The clock starts before
    // the play call, so this lower bound also holds on a slow machine.
    EXPECT_GE(std::chrono::steady_clock::now() - start, number * 20ms);
    if (number == 20) ORVA_PAUSE_FILE(player);
  };
  ORVA_PLAY_FILE(player);
  // Frame 20 is the 21st, and its callback has called for the pause. Its time is 20 / 25 = 0.8 s.
  ASSERT_TRUE(player.AwaitFrames(21));
  const double position = player.Position();
  EXPECT_NEAR(position, 0.8, 0.04);
  std::this_thread::sleep_for(200ms);
  EXPECT_EQ(std::tuple(player.Position(), player.frames.Count()), std::tuple(position, 21u));
  // A paused player must sleep and not poll.
  EXPECT_TRUE(WaitUntil([] { return BusyThreadCount("orva-play-video") + BusyThreadCount("orva-play-audio") == 0; }));
  ASSERT_TRUE(player.PlayToEnd());
  // The numbers go on without a gap or a repeat at the pause.
  EXPECT_EQ(player.Numbers(), Counting(0, 50));
  EXPECT_NEAR(player.AudioSeconds(), 2, 0.01);
}

TEST_F(PlayerControl, AudioWaitsForASlowVideoCallback) {
  Player player(path, 1);
  std::atomic<double> audioMeanwhile = -1;
  player.onFrame = [&](int number, auto) {
    if (number != 2) return;
    std::this_thread::sleep_for(800ms);
    audioMeanwhile = player.AudioSeconds();
  };
  ORVA_PLAY_FILE(player);
  ASSERT_TRUE(player.AwaitFrames(10));
  // Frame 2 is due at 0.08 s. Audio that ran on during the 0.8 s of sleep would be near 0.9 s
  // here. Ten frames have arrived, so the callback has replaced the -1.
  EXPECT_LT(audioMeanwhile, 0.35);
}

// Audio may be late by some frames.
TEST_F(PlayerControl, APauseIsAtTheFrameThatWasShownLast) {
  Player player(path, 1);
  const auto delay = [](void*, double, uint8_t* buffer, uint32_t, void*) {
    std::this_thread::sleep_for(buffer ? 40ms : 0ms); // a block lasts half as long
    return 0u;
  };
  ORVA_REGISTER_AUDIO_DECODER_FILE_CALLBACK(player, delay, nullptr);
  // Each round resumes where the last one paused and goes on for 7 more frames, by which time the
  // slow audio has fallen behind.
  for (const size_t count : {9, 16, 23}) {
    ORVA_PLAY_FILE(player);
    ASSERT_TRUE(player.AwaitFrames(count));
    ORVA_PAUSE_FILE(player);
    // A frame may still be on its way when the pause returns, so it gets time to arrive.
    std::this_thread::sleep_for(50ms);
    EXPECT_EQ(player.Position(ORVA_POSITION_FRAMES), player.Numbers().back());
  }
}

TEST_F(PlayerControl, StepsShowEveryFrameOfACameraForSlowMotion) {
  // The time base makes each frame last 1/2000 s, or 0.5 ms. At a speed of 0.01 that becomes 50
  // ms. Times in whole milliseconds couldn't tell two such neighbours apart.
  const std::string fast = "-an -c:v libx264 -vf settb=1/2000,setpts=N -r 2000";
  Player player(NumberedClip{fast}.Write(directory.File("fast.mp4")), 0.01);
  ORVA_PLAY_FILE(player);
  ASSERT_TRUE(player.AwaitFrames(8));
  ORVA_PAUSE_FILE(player);
  std::this_thread::sleep_for(50ms);
  const size_t played = player.frames.Count();
  for (const int step : {1, 1, -1, 1}) {
    const int last = player.Numbers().back();
    const size_t before = player.frames.Count();
    EXPECT_EQ(player.Position(ORVA_POSITION_FRAMES), last);
    ORVA_SET_FILE_POSITION_EX(player, last + step, ORVA_POSITION_FRAMES);
    ASSERT_TRUE(player.AwaitFrames(before + 1));
    EXPECT_EQ(player.Numbers().back(), last + step);
  }
  // Four steps show four frames, with no extra ones from the decoding on the way.
  EXPECT_EQ(player.frames.Count(), played + 4);
}

TEST_F(PlayerControl, ASeekAfterTheEndShowsAFrameAndAStopReturnsToTheStart) {
  Player player(path);
  ASSERT_TRUE(player.PlayToEnd());
  // The second seek follows at once, so frame 40 may or may not appear. The last one to be shown
  // must be 0.4 * 25 = 10.
  for (const double time : {1.6, 0.4}) ORVA_SET_FILE_POSITION(player, time);
  ASSERT_TRUE(WaitUntil([&] { return player.Numbers().back() == 10; }));
  // This leaves time for a late frame of the first seek, which would now be the last number.
  std::this_thread::sleep_for(100ms);
  EXPECT_EQ(player.Numbers().back(), 10);
  EXPECT_EQ(player.Position(), 0.4);
  const size_t before = player.frames.Count();
  ASSERT_TRUE(player.PlayToEnd());
  // Frame 10 is already on show, so playing goes on with the 39 frames from 11 to 49.
  EXPECT_EQ(player.Numbers(before), Counting(11, 39));
  ORVA_STOP_FILE(player);
  EXPECT_EQ(player.Position(), 0);
  ASSERT_TRUE(player.PlayToEnd());
  EXPECT_EQ(player.Numbers(before + 39), Counting(0, 50));
}

// The host seeks more often than a frame so far from its key frame can be decoded.
TEST_F(PlayerControl, ASliderShowsFramesWhileItIsDragged) {
  constexpr int Last = 249, Middle = 125;
  // With a key frame interval of 250, frame 0 is the key frame for the whole clip. To show frame
  // 249 the decoder has to go through all frames before it.
  const NumberedClip clip = {"-c:v libx264 -preset ultrafast -g 250", Last + 1, 640, 360};
  const Player player(clip.Write(directory.File("long_gop.mp4")));
  int target = Middle;
  EXPECT_TRUE(WaitUntil([&] {
    // The target changes at each poll, so a new seek comes while the last one is still decoding.
    // If each seek dropped the work of the one before, frame 249 would not be seen three times.
    target = target == Last ? Middle : Last;
    ORVA_SET_FILE_POSITION(player, double(target) / NumberedClip::FrameRate);
    return std::ranges::count(player.Numbers(), Last) >= 3;
  }));
  // When the seeks end, the last target has to win.
  EXPECT_TRUE(WaitUntil([&] { return player.Numbers().back() == target; }));
}

TEST_F(PlayerControl, ASeekToWhereOnlyAudioHasBegunShowsTheFirstFrame) {
  Player player(NumberedClip{H264WithBFrames + "-vf setpts=PTS+0.48/TB -r 25"}.Write(directory.File("late_video.mp4")));
  for (const double time : {1.0, 0.0, 0.3}) {
    const size_t before = player.frames.Count();
    ORVA_SET_FILE_POSITION(player, time);
    ASSERT_TRUE(player.AwaitFrames(before + 1));
    // The video starts at 0.48 s, so 1.0 s is frame (1.0 - 0.48) * 25 = 13. The other two times
    // lie before it and give frame 0.
    EXPECT_EQ(player.Numbers(before), std::vector{time == 1.0 ? 13 : 0});
  }
  ASSERT_TRUE(player.PlayToEnd());
  // The seeks have shown 13, 0 and 0. The count from index 2 begins with the last of these, so
  // playing must go on with frame 1 and not show 0 again.
  EXPECT_EQ(player.Numbers(2), Counting(0, 50));
}

TEST_F(PlayerControl, RangesAndLoopsDeliverEachFrameOncePerRound) {
  Player player(path);
  const std::vector<int> range = Counting(15, 10), whole = Counting(0, 50);
  // The property is the number of repeats, so 2 means three rounds. The range from 0.6 to 1 s has
  // frames 15 to 24, which makes 30 frames for each play.
  ORVA_SET_FILE_PLAYBACK_PROPERTY(player, 2);
  for (const size_t before : {0u, 30u}) { // the second play has its loops too
    ASSERT_EQ(ORVA_PLAY_FILE_EX(player, 0.6, 1), 0u);
    ASSERT_TRUE(player.AwaitFrames(before + 30) && player.AwaitPosition(1));
    EXPECT_EQ(player.Numbers(before), Joined({range, range, range}));
  }
  // Two plays of three rounds are 6 * 0.4 = 2.4 s of audio.
  EXPECT_TRUE(WaitUntil([&] { return std::abs(player.AudioSeconds() - 6 * 0.4) < 1e-3; }));

  ORVA_SET_FILE_PLAYBACK_PROPERTY(player, 0);
  ORVA_PAUSE_FILE(player);
  ORVA_SET_FILE_PLAYBACK_PROPERTY(player, 1);
  ORVA_PLAY_FILE(player); // lifts the range
  ASSERT_TRUE(player.AwaitFrames(135) && player.AwaitEnd());
  // Playing goes on from 1 s, which is frame 25, to the end of the clip. The one repeat then
  // covers the whole clip, so 60 + 25 + 50 = 135 frames have arrived.
  EXPECT_EQ(player.Numbers(60), Joined({Counting(25, 25), whole}));

  // No play call follows. Setting the loop after the end is enough to start the next round.
  ORVA_SET_FILE_PLAYBACK_PROPERTY(player, ORVA_LOOP_ENDLESSLY);
  ASSERT_TRUE(player.AwaitFrames(135 + 150));
  std::vector<int> looped = player.Numbers(135);
  // More frames may have arrived by now, so just the three full rounds are compared.
  looped.resize(150);
  EXPECT_EQ(looped, Joined({whole, whole, whole}));
}

TEST_F(PlayerControl, ARangeWithoutALengthShowsItsFirstFrame) {
  Player player(path);
  // A stop at the start or before it is no error here, and 1.2 * 25 = 30 is the frame shown.
  for (const double stop : {1.2, 1.19, 0.5}) {
    const size_t before = player.frames.Count();
    ASSERT_EQ(ORVA_PLAY_FILE_EX(player, 1.2, stop), 0u);
    ASSERT_TRUE(player.AwaitFrames(before + 1)) << stop;
    EXPECT_EQ(player.Numbers(before), Counting(30, 1));
  }
}

TEST_F(PlayerControl, TheEndNoticesFollowTheLastFrameCallback) {
  Player player(path);
  std::promise<void> entered;
  std::atomic<int> noticesDuringFrame = -1;
  player.onFrame = [&](int number, auto) {
    if (number != 3) return;
    entered.set_value();
    std::this_thread::sleep_for(200ms);
    noticesDuringFrame = player.endNotices.load();
  };
  ORVA_PLAY_FILE(player);
  entered.get_future().wait();
  // The destroy comes while frame 3 is still in its callback and has to wait for it. The value
  // would otherwise still be -1. Both notices, for video and audio, come after that.
  EXPECT_EQ(ORVA_DESTROY_FILE(player), 0u);
  EXPECT_EQ(std::tuple(noticesDuringFrame.load(), player.endNotices.load(), player.frames.Count()),
            std::tuple(0, 2, 4u));
}

TEST_F(PlayerControl, AStuckCallbackHoldsUpNoDestroyAndGetsNoEndNotice) {
  const size_t files = OpenFileCount();
  Player player(path);
  std::promise<void> entered, released;
  player.onFrame = [&, isReleased = released.get_future().share()](int, auto) {
    entered.set_value();
    isReleased.wait();
  };
  ORVA_PLAY_FILE(player);
  entered.get_future().wait();
  // The callback is freed two lines further down, so a destroy that waited for it without a limit
  // would hang the test.
  EXPECT_EQ(ORVA_DESTROY_FILE(player), 0u);
  released.set_value();
  // The file is closed once the callback has returned, although the destroy is long over.
  EXPECT_TRUE(player.AwaitFrames(1) && WaitUntil([&] { return OpenFileCount() <= files; }));
  EXPECT_EQ(player.endNotices, 0);
}

TEST_F(PlayerControl, ACallbackMaySeekAndDestroy) {
  Player warmUp(path); // the library's background thread and the sanitizers' own may stay
  const size_t files = OpenFileCount();
  Player player(path);
  ORVA_REGISTER_AUDIO_DECODER_FILE_CALLBACK_EX(player, nullptr, nullptr);
  player.onFrame = [&](int number, std::span<uint8_t> frame) {
    // The seek takes effect behind frame 4, and 1.2 s is frame 30. That gives 0 to 4 and 30 to 33,
    // or nine frames.
    if (number == 4) ORVA_SET_FILE_POSITION(player, 1.2);
    if (number != 33) return;
    // The thread that destroys the player is the one that runs this callback, so waiting for the
    // callback to end would never finish.
    EXPECT_EQ(ORVA_DESTROY_FILE(player), 0u);
    std::this_thread::sleep_for(50ms);
    std::ranges::fill(frame, 0); // the frame is still there
  };
  ORVA_PLAY_FILE(player);
  ASSERT_TRUE(player.AwaitFrames(9));
  EXPECT_TRUE(WaitUntil([&] { return OpenFileCount() <= files; }));
  EXPECT_EQ(player.Numbers(), Joined({Counting(0, 5), Counting(30, 4)}));
}

TEST_F(PlayerControl, ControlsFromSeveralThreadsEndInADestroy) {
  for (int round = 0; round < 5; ++round) {
    Player player(path);
    ORVA_SET_FILE_PLAYBACK_PROPERTY(player, ORVA_LOOP_ENDLESSLY);
    std::vector<std::jthread> threads;
    for (int seed = 0; seed < 3; ++seed) {
      threads.emplace_back([&, seed](std::stop_token stop) {
        // Each thread has its own file, so that no two write to the same one.
        const std::string snapshot = directory.File(std::to_string(seed) + ".bmp");
        for (int step = seed; !stop.stop_requested(); std::this_thread::sleep_for(1ms), ++step) {
          ORVA_SET_FILE_POSITION(player, step % 20 / 10.0);
          // Two steps of three play. Of the multiples of 3 the odd ones stop, such as 3 and 9, and
          // the even ones play a range, such as 0 and 6.
          if (step % 3)
            ORVA_PLAY_FILE(player);
          else if (step % 2)
            ORVA_STOP_FILE(player);
          else
            ORVA_PLAY_FILE_EX(player, 0.2, 0.3);
          ORVA_SET_VIDEO_FILE_DEINTERLACE(player, step % 2);
          ORVA_SNAPSHOT_FILE_BMP(player, snapshot.c_str(), step % 2, 0);
          if (step % 16 == 0) std::this_thread::sleep_for(40ms);
        }
      });
    }
    std::this_thread::sleep_for(150ms);
    // The threads are still calling when the player goes away, and go on with the old handle until
    // they are joined at the end of the round.
    EXPECT_EQ(ORVA_DESTROY_FILE(player), 0u);
    // However often the threads have stopped and restarted it, there is one notice for video and
    // one for audio.
    EXPECT_EQ(player.endNotices, 2);
  }
}

TEST_F(PlayerControl, MemoryStaysFlatOverLoops) {
  Player player(path, 1000);
  std::atomic<int> frames = 0;
  // This callback counts the frames and keeps nothing, as a growing list of them would look like a
  // leak.
  ORVA_REGISTER_VIDEO_DECODER_FILE_CALLBACK_EX(
      player,
      [](void*, uint32_t, double, uint8_t*, uint32_t, void* count) {
        return uint32_t(++*static_cast<std::atomic<int>*>(count));
      },
      &frames);
  const auto heapAfter = [&](int rounds) {
    const int wanted = frames + 50 * rounds;
    // The first round isn't a repeat, so 5 rounds need a property of 4 and give 250 frames.
    ORVA_SET_FILE_PLAYBACK_PROPERTY(player, rounds - 1);
    ORVA_PLAY_FILE_EX(player, 0, 2);
    EXPECT_TRUE(WaitUntil([&] { return frames == wanted; }) && player.AwaitEnd());
    return HeapBytes();
  };
  const size_t before = heapAfter(5);
  // The first 5 rounds fill caches and pools. The next 40 have 2000 frames, so a leak of just 154
  // bytes per frame would pass the limit of 307200 bytes.
  EXPECT_LT(heapAfter(40), before + (300 << 10));
  // The counter is declared after the player and would go first, so the player has to end here
  // while its callback can still write to it.
  ORVA_DESTROY_FILE(player);
}

} // namespace
} // namespace orva::test

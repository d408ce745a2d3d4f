// Once a recording runs, the way from the feeding call to the encoder allocates nothing.
#include "tests/recording/host.h"
#include "tests/support/allocation_count.h"

namespace orva::test {
namespace {

// Checks the memory behaviour of a recording from both sides: feeding settles into making no
// allocations, and recordings outlive allocations that fail. The tests share two globals of the
// support header, the running count `allocations` and the limit `largestAllocation`. A test that
// lowers the limit does so only after `Start` has succeeded, and sets it back to `SIZE_MAX` before
// it feeds the frames that must arrive.
TEST(Allocation, NoneOnceTheBuffersHaveGrown) {
  constexpr uint32_t Encode = ORVA_RECORD_ENCODE | ORVA_RECORD_DISPLAY,
                     Timers = ORVA_RECORD_VIDEO_TIMER | ORVA_RECORD_AUDIO_TIMER;
  const struct {
    uint32_t flags, fedColorSpace;
    int fedWidth;
  } cases[] = {{Encode | ORVA_RECORD_ON_FEEDING_THREAD, ORVA_COLOR_YV12, 128},
               {Encode | ORVA_RECORD_ON_FEEDING_THREAD, ORVA_COLOR_RGB24, 96},
               {Encode, ORVA_COLOR_YUY2, 128},
               {Encode, ORVA_COLOR_YV12, 192},
               {Encode | Timers, ORVA_COLOR_NV12, 128}};
  const auto audio = Tone(1000, 44100, 2, 0, 441);
  for (const auto& [flags, colorSpace, width] : cases) {
    std::atomic<int> encoded = 0;
    Recorder recorder(7, {.frameRate = 100});
    recorder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [&](auto...) { ++encoded; });
    const auto frame = NumberedFrame(colorSpace, width, 64, 1);
    const size_t beforeStart = allocations;
    ASSERT_EQ(recorder.Start("", flags), 0u);
    // An unchanged count is what the loop below waits for, so a counter that missed the library
    // would let it pass for nothing.
    ASSERT_GT(allocations, beforeStart) << "the count doesn't see the library";
    int framesWithout = 0; // A thread that has fallen further behind than ever before does allocate.
    // One allocation starts the series again. If the last one happens at index 40, the loop ends
    // after index 140, with 100 quiet frames behind it.
    for (int index = 0; framesWithout < 100; ++index) {
      ASSERT_LT(index, 5000) << std::hex << flags << " " << colorSpace;
      const size_t before = allocations;
      const double time = recorder.TimeOf(index);
      ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER(recorder.number, colorSpace, width, 64, frame.data(),
                                                       LengthOf(frame), time);
      ORVA_SET_AUDIO_MX_SHARE_RECORD_MIXING_UNCOMPRESSION_BUFFER_EX(recorder.number, 0, 0, 2, 16, 44100, BytesOf(audio),
                                                                    LengthOf(audio));
      ORVA_SET_AUDIO_MX_SHARE_RECORD_UNCOMPRESSION_BUFFER(recorder.number, 0, time, 1);
      // Frame 0 needs one callback, frame 1 a second one, and so on. Reading the count before that
      // could charge an allocation of another thread to the next frame.
      ASSERT_TRUE(WaitUntil([&] { return encoded > index; }));
      framesWithout = allocations == before ? framesWithout + 1 : 0;
    }
  }
}

TEST(Allocation, ARecordingThatLacksMemoryAtItsStartSaysSoAndGoesOnOnceItHasSome) {
  const TemporaryDirectory directory;
  constexpr int Gop = 10;
  Recorder recorder(7, {.gop = Gop});
  std::atomic<int> losses = 0;
  recorder.On(ORVA_REGISTER_SHARE_RECORD_FAIL_CALLBACK, [&](auto...) { ++losses; });
  ASSERT_EQ(recorder.Start(directory.File("late.mp4")), 0u);
  largestAllocation = 16 << 20;
  // Frames 0 to 9 meet the limit of 16 MiB and are lost. The next 20 begin a new group at frame
  // 10, so the file must hold exactly 10 to 29.
  recorder.Feed(0, Gop);
  EXPECT_GT(losses, 0);
  largestAllocation = SIZE_MAX;
  recorder.Feed(Gop, 2 * Gop);
  EXPECT_NE(ORVA_STOP_SHARE_RECORD(recorder.number, 0, LongWait), 0u);
  EXPECT_EQ(ReadMediaFile(directory.File("late.mp4")).video.at(0).Numbers(), Counting(Gop, 2 * Gop));
}

TEST(Allocation, ARecordingThatRunsOutOfMemoryGoesOnInAnotherFile) {
  const TemporaryDirectory directory;
  Recorder recorder(7, {.colorSpace = ORVA_COLOR_YUY2, .video = ORVA_VIDEO_RAW});
  std::atomic<int> losses = 0;
  recorder.On(ORVA_REGISTER_SHARE_RECORD_FAIL_CALLBACK, [&](auto...) { ++losses; });
  ASSERT_EQ(recorder.Start(directory.File("a.mov"), Direct | ORVA_RECORD_VIDEO_ONLY), 0u);
  int fed = 0;
  while (fed < 30) recorder.FeedFrame(fed++);
  const auto frame = NumberedFrame(ORVA_COLOR_YUY2, 128, 64, fed);
  ASSERT_TRUE(WaitUntil([&] { return std::filesystem::file_size(directory.File("a.mov")) > 28 * frame.size(); }));
  // A YUY2 frame of 128x64 takes 16384 bytes, so a limit of 16383 refuses a block for a whole
  // frame but lets smaller ones through.
  largestAllocation = frame.size() - 1;
  // One frame goes in at each poll until a loss is reported. All calls reuse the buffer made
  // above, because building a new numbered frame would itself exceed the limit.
  EXPECT_TRUE(WaitUntil([&] {
    ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER(recorder.number, ORVA_COLOR_YUY2, 128, 64, frame.data(),
                                                     LengthOf(frame), recorder.TimeOf(fed++));
    return losses > 0;
  }));
  largestAllocation = SIZE_MAX;
  for (const int end = fed + 30; fed < end;) recorder.FeedFrame(fed++);
  EXPECT_NE(ORVA_STOP_SHARE_RECORD(recorder.number, 0, LongWait), 0u);
  const std::vector<int> before = ReadMediaFile(directory.File("a.mov")).video.at(0).Numbers(),
                         after = ReadMediaFile(directory.File("a.1.mov")).video.at(0).Numbers();
  EXPECT_GE(before.size(), 29u);
  EXPECT_EQ(before, Counting(0, int(before.size())));
  EXPECT_GE(after.size(), 29u);
  // The second file must reach the very last frame fed, while its first number is left open.
  EXPECT_EQ(after.back(), fed - 1);
}

} // namespace
} // namespace orva::test

// This tests what shows only after a long time of recording, or after many recordings. Every run of the tests does a
// tenth of it; the program with the label `long` does it all.
#include "tests/recording/host.h"
#include "tests/support/process.h"

#include <malloc.h>
#include <set>
#include <unistd.h>

namespace orva::test {
namespace {

#ifdef ORVA_FULL_LENGTH
#define SUITE LongRecord
constexpr int Minutes = 10, Starts = 1000;
#else
#define SUITE Endurance
constexpr int Minutes = 1, Starts = 100;
#endif

TEST(SUITE, AudioAndVideoStayTogether) {
  // The rates and blocks have nothing in common, and the audio has to be converted.
  constexpr double FrameRate = 30000.0 / 1001;
  constexpr int VideoFrames = Minutes * 1800, ToneFrame = VideoFrames - 10;
  constexpr uint32_t FedRate = 44100, BlockFrames = 1000;
  const uint64_t toneFrame = uint64_t(ToneFrame / FrameRate * FedRate);
  for (const char* name : {"long.mp4", "long.ts"}) {
    SCOPED_TRACE(name);
    TemporaryDirectory directory;
    Recorder recorder(7, {.width = 64, .height = 16, .frameRate = FrameRate, .channels = 1});
    ASSERT_EQ(recorder.Start(directory.File(name)), 0u);
    uint64_t frame = 0;
    for (int index = 0; index < VideoFrames; ++index) {
      ASSERT_EQ(recorder.FeedFrame(index), 0u);
      for (; double(frame) / FedRate <= index / FrameRate; frame += BlockFrames) {
        std::vector<int16_t> block = Tone(1000, FedRate, 1, frame, BlockFrames);
        std::fill_n(block.begin(), frame < toneFrame ? std::min<uint64_t>(toneFrame - frame, BlockFrames) : 0, 0);
        ASSERT_EQ(ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX(recorder.number, 1, 16, FedRate, BytesOf(block),
                                                                      LengthOf(block),
                                                                      recorder.firstTime + double(frame) / FedRate),
                  0u);
      }
    }
    recorder.Stop();

    const MediaFile file = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, VideoFrames));
    EXPECT_TRUE(IsEvenlySpaced(file.video[0], FrameRate));
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], ToneFrame), 0, 0.005);
    EXPECT_NEAR(file.audio[0].endTime - file.audio[0].startTime, file.audio[0].Seconds(), 0.005);
  }
}

// Each new thread would fill another of the C library's arenas; soak_host.cpp shows the resident memory.
TEST(SUITE, SegmentsAreWrittenByTheSameFewThreads) {
  TemporaryDirectory directory;
  Collected<pid_t> threads;
  std::atomic<int> files = 0;
  Recorder recorder(7, {.width = 64, .height = 16});
  recorder.On(ORVA_REGISTER_MEDIA_SHARE_RECORD_CALLBACK, [&](double, uint8_t* bytes, uint32_t) {
    if (bytes) threads.Add(gettid());
  });
  recorder.On(ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK, [&](const char*) { ++files; });
  ASSERT_EQ(recorder.Start(directory.File("a.ts"), Direct, 0.5), 0u);
  constexpr int Segments = 20;
  for (int segment = 0; segment < Segments; ++segment) {
    recorder.Feed(15 * segment, 15);
    ASSERT_TRUE(WaitUntil([&] { return files == segment; }));
    std::this_thread::sleep_for(std::chrono::milliseconds(250)); // The thread that has reported it is free again.
  }
  recorder.Stop();
  const std::vector<pid_t> all = threads.All();
  // One finishes a file while the other begins the next. On a busy machine either may not be free again in time.
  EXPECT_LT(std::set(all.begin(), all.end()).size(), Segments / 2u);
}

TEST(SUITE, StartsRestartsAndStopsLeakNothing) {
  mallopt(M_ARENA_MAX, 1); // an arena that a new thread opens would count as memory in use
  TemporaryDirectory directory;
  const std::string path = directory.File("record.mp4");
  Recorder recorder(7, {.width = 64, .height = 16, .audio = ORVA_AUDIO_MP2});
  const auto cycle = [&](int rounds) {
    constexpr uint32_t paces[] = {Direct, Threaded | ORVA_RECORD_DECODE,
                                  Threaded | ORVA_RECORD_VIDEO_TIMER | ORVA_RECORD_AUDIO_TIMER};
    for (int round = 0; round < rounds; ++round) {
      const bool fails = round % 10 == 9;
      ASSERT_EQ(recorder.Start(fails ? directory.File("no/folder.mp4") : path, paces[round % 3]) != 0, fails);
      recorder.Feed(0, 1);
      if (round % 2) recorder.Stop();
    }
    recorder.Stop();
  };
  const size_t threads = ThreadCount(), files = OpenFileCount();
  constexpr size_t OfASanitizer = 1;
  const auto hasSettled = [&] { return ThreadCount() <= threads + OfASanitizer && OpenFileCount() <= files; };
  std::thread(cycle, 30).join(); // the blocks that a thread keeps for reuse go back when it ends
  ASSERT_TRUE(WaitUntil(hasSettled));
  constexpr size_t HeapNoise = 6000;
  const size_t heap = HeapBytes();
  std::thread(cycle, Starts).join();
  EXPECT_TRUE(WaitUntil(hasSettled));
  EXPECT_TRUE(WaitUntil([&] { return HeapBytes() < heap + HeapNoise; })) << HeapBytes() - heap;
  RecordProperty("heapGrowth", int(HeapBytes() - heap));
}

} // namespace
} // namespace orva::test

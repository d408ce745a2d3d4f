// This tests the way from fed video and audio to a file that plays: pacing, times, containers, pauses and segments.
#include "companions/bytes.h"
#include "include/orva/editing.h"
#include "tests/recording/host.h"
#include "tests/support/child_process.h"
#include "tests/support/paths.h"

#include <ctime>
#include <future>
#include <iomanip>

namespace orva::test {
namespace {

using namespace std::chrono_literals;

// Feeds numbered frames and a tone through a recorder and decodes the file to see which frames
// came through, when, and how far the tone lies from its frame. Most tests set formats, start,
// feed, stop and only then read, as the stop completes the file. Where the worker or a timer runs
// on threads of its own, callbacks hold it up or count its steps, and WaitUntil brings the test in
// line with it. Frames come at 30 a second unless a test says otherwise, and many expected numbers
// follow from a key frame at every 15th.
class Record : public testing::Test {
 protected:
  TemporaryDirectory directory;
  const std::string path = directory.File("record.mp4");
  Recorder recorder;
};

class PlainHost : public Record, public testing::WithParamInterface<const char*> {};

TEST_P(PlainHost, RecordsFullHd) {
  constexpr int Frames = 12;
  const std::string command =
      BuildPath("tests/recording/plain_host ") + GetParam() + " " + path + " " + std::to_string(Frames);
  // The host finishes its file only when it ends, and std::system waits for that, so the file can
  // be read right after. A result of 0 also means that each call in the host has succeeded.
  ASSERT_EQ(std::system(command.c_str()), 0);
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_EQ(std::pair(file.video[0].width, file.video[0].height), std::pair(1920, 1080));
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, Frames));
  EXPECT_TRUE(IsEvenlySpaced(file.video[0], 60));
  EXPECT_NEAR(file.audio[0].startTime, file.video[0].frames[0].time, 0.002);
}
INSTANTIATE_TEST_SUITE_P(ColorSpaces, PlainHost, testing::Values("YUY2", "YV12", "NV12", "RGB24", "P010"),
                         [](const auto& info) { return info.param; });

TEST_F(Record, EveryContainerHasFramesAndAudioInSync) {
  // The codecs are those expected in the file, which may differ from what was asked for: FLV is
  // given PCM and has to come out with AAC.
  const struct {
    const char *name, *videoCodec, *audioCodec;
    Formats formats;
  } cases[] = {
      {"a.mp4", "h264", "aac", {}},
      {"b.mp4", "h264", "aac", {.bFrames = 2, .audio = ORVA_AUDIO_AAC_ADTS}},
      {"c.mp4", "hevc", "mp3", {.video = ORVA_VIDEO_H265, .audio = ORVA_AUDIO_MP3}},
      {"a.fmp4", "h264", "aac", {}},
      {"a.mov", "h264", "pcm_s16le", {.audio = ORVA_AUDIO_PCM}},
      {"a.flv", "h264", "aac", {.audio = ORVA_AUDIO_PCM}},
      {"a.ts", "h264", "aac", {}},
      {"b.ts", "mpeg2video", "mp2", {.video = ORVA_VIDEO_MPEG2, .audio = ORVA_AUDIO_MP2}},
      {"a.m3u8", "h264", "aac", {}},
      {"a.asf", "h264", "aac", {}},
      {"a.avi", "rawvideo", "pcm_s16le", {.colorSpace = ORVA_COLOR_YUY2, .video = ORVA_VIDEO_RAW}},
  };
  for (const auto& [name, videoCodec, audioCodec, formats] : cases) {
    SCOPED_TRACE(name);
    recorder.Set(formats);
    ASSERT_EQ(recorder.Start(directory.File(name)), 0u);
    recorder.Feed(0, 45);
    recorder.Stop();
    const MediaFile file = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].codec, videoCodec);
    EXPECT_EQ(file.audio[0].codec, audioCodec);
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 45));
    EXPECT_TRUE(HasBars(file.video[0].last));
    EXPECT_TRUE(IsEvenlySpaced(file.video[0], 30));
    // 45 frames at 30 a second are 1.5 s. The tolerance leaves room for codecs that fill up their
    // last block.
    EXPECT_NEAR(file.audio[0].Seconds(), 1.5, 0.06);
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], recorder.toneFrame), 0, 0.02);
  }
}

TEST_F(Record, Av1FilesKnowTheShapeOfTheirFramesAlsoWhenTheyAreJoined) {
  recorder.Set({.video = ORVA_VIDEO_AV1});
  // This sets the video again with 4:3 as the shape of the picture. Without it 128x64 pixels would
  // be shown as 2:1, so the 4:3 found below must have come through the file, and for the joined
  // one through the merge, too.
  ASSERT_EQ(ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(7, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_AV1, ORVA_COLOR_YV12, 128, 64, 30,
                                                 ORVA_RATE_QUALITY, 8000, 0, 15, 4, 3, 0, 0, 0),
            0u);
  const std::string parts[] = {directory.File("a.mp4"), directory.File("b.mp4")}, joined = directory.File("c.mp4");
  for (const std::string& part : parts) {
    ASSERT_EQ(recorder.Start(part), 0u);
    recorder.Feed(0, 30);
    recorder.Stop();
  }
  double progress = 0;
  ASSERT_EQ(ORVA_MERGE_FILES(parts[0].c_str(), parts[1].c_str(), joined.c_str(), &progress), 0u);
  for (const std::string& path : {parts[0], joined}) {
    ChildProcess ffprobe("ffprobe -v error -select_streams v -show_entries stream=display_aspect_ratio -of csv=p=0 " +
                         path);
    ffprobe.Wait();
    EXPECT_EQ(ffprobe.Output(), "4:3\n") << path;
  }
}

TEST_F(Record, AudioOnlyAndVideoOnly) {
  for (const char* name : {"a.wav", "a.mp3", "a.wma", "a.mp4"}) {
    SCOPED_TRACE(name);
    // The host feeds frames as well as audio, and the flag has to keep the frames out, even in an
    // MP4 that could hold them.
    ASSERT_EQ(recorder.Start(directory.File(name), Threaded | ORVA_RECORD_AUDIO_ONLY), 0u);
    recorder.Feed(0, 300); // far more than the queue holds
    recorder.Stop();
    const MediaFile file = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(file, 0, 1));
    EXPECT_NEAR(file.audio[0].Seconds(), 10, 0.06);
  }
  ASSERT_EQ(recorder.Start(path, Direct | ORVA_RECORD_VIDEO_ONLY), 0u);
  recorder.Feed(0, 5);
  recorder.Stop();
  EXPECT_TRUE(Plays(ReadMediaFile(path), 1, 0));
}

TEST_F(Record, BusyWorkerGetsTheNewestFrameAndAllAudio) {
  std::promise<void> release;
  std::atomic<int> encoded = 0;
  // The first call blocks the worker until the promise is fulfilled. Later calls use the same
  // shared future, which stays ready, so they pass at once.
  recorder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [&, released = release.get_future().share()](auto...) {
    ++encoded;
    released.wait();
  });
  // Frame 29 is the only one of the crowd that survives, so a tone on it shows that it has kept
  // its own time and didn't get that of a frame left out.
  recorder.toneFrame = 29;
  ASSERT_EQ(recorder.Start(path, Threaded), 0u);
  recorder.Feed(0, 1);
  ASSERT_TRUE(WaitUntil([&] { return encoded == 1; }));
  recorder.Feed(1, 29); // the feeder doesn't wait for the worker
  release.set_value();
  for (int index = 30; index < 40; ++index) {
    // This waits until the previous frame is encoded, so that none is replaced any more: before
    // frame 30 is fed, the frames 0 and 29 must be through, which makes 30 - 28 = 2.
    ASSERT_TRUE(WaitUntil([&] { return encoded == index - 28; }));
    recorder.Feed(index, 1);
  }
  recorder.Stop(); // the last frame may still be waiting

  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  // Counting gives 28 to 39, and the first of them is turned into 0. That leaves 0, 29, 30 and so
  // on to 39: the frames 1 to 28 were replaced while the worker was blocked.
  std::vector<int> expected = Counting(28, 12);
  expected[0] = 0;
  EXPECT_EQ(file.video[0].Numbers(), expected);
  EXPECT_NEAR(file.audio[0].Seconds(), 40 / 30.0, 0.03);
  EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], 29), 0, 0.005);
}

TEST_F(Record, TakesTheTimesOfAnyClock) {
  // The last one is as large as a time of day in seconds. There a double has steps of about 0.24
  // microseconds, which must not add up to uneven frames.
  for (const double firstTime : {0.0, 0.5, 1.7e9}) {
    SCOPED_TRACE(firstTime);
    recorder.firstTime = firstTime;
    ASSERT_EQ(recorder.Start(path), 0u);
    recorder.FeedAudio(100, firstTime - 0.05); // it comes before the first frame, and is left out
    recorder.FeedFrame(0);
    std::this_thread::sleep_for(40ms); // 0.0 means now, but not for a host that counts from it
    recorder.FeedAudio(0);
    recorder.Feed(1, 29);
    recorder.Stop();
    const MediaFile file = ReadMediaFile(path);
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_TRUE(IsEvenlySpaced(file.video[0], 30));
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], recorder.toneFrame), 0, 0.005);
  }
}

TEST_F(Record, StampsWithTheMediaClockWhenTheHostGivesNoTime) {
  ASSERT_EQ(recorder.Start(path), 0u);
  const auto start = std::chrono::steady_clock::now();
  for (int index = 0; index < 4; ++index) {
    recorder.FeedFrame(index, 0);
    std::this_thread::sleep_for(100ms);
  }
  const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start;
  recorder.Stop();
  const std::vector<DecodedFrame> frames = ReadMediaFile(path).video.at(0).frames;
  ASSERT_EQ(frames.size(), 4u);
  // Three sleeps of at least 100 ms lie between the first and the last frame, less a little for
  // rounding. The upper limit includes the fourth sleep and all delays, so it holds on a slow
  // machine as well.
  EXPECT_GE(frames[3].time - frames[0].time, 0.299);
  EXPECT_LE(frames[3].time - frames[0].time, elapsed.count());
}

// It then brings all the sound of that time at once, but only its latest picture.
TEST_F(Record, BeginsWithTheFirstFrameAlsoWhereTheHostWasHeldUpBefore) {
  constexpr int FirstFrame = 45;
  recorder.toneFrame = 60;
  recorder.Set({.audio = ORVA_AUDIO_PCM});
  ASSERT_EQ(recorder.Start(path), 0u);
  const auto start = std::chrono::steady_clock::now();
  for (int index = FirstFrame; index < 90; ++index) {
    recorder.FeedFrame(index, 0);
    // With the first frame come the blocks 0 to 45, that is 1.5 s of old sound at one moment, and
    // later one block for each frame. None has a time, so the recorder must find out by itself
    // that the old ones belong before the first picture.
    for (int block = index == FirstFrame ? 0 : index; block <= index; ++block) recorder.FeedAudio(block, 0);
    std::this_thread::sleep_until(start + (index + 1 - FirstFrame) * 1000ms / 30);
  }
  recorder.Stop();
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_NEAR(file.audio[0].startTime, file.video[0].frames[0].time, 0.05);
  EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], recorder.toneFrame), 0, 0.1);
}

TEST_F(Record, OffsetsDelayAStream) {
  // The fourth argument would delay the video, the fifth delays the audio. With 0.2 here the tone
  // comes 0.2 s after its frame, while without an offset both would meet.
  ASSERT_EQ(ORVA_START_SHARE_RECORD(recorder.number, path.c_str(), Direct, 0, 0.2, 0, 0, ""), 0u);
  recorder.Feed(0, 30);
  recorder.Stop();
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], recorder.toneFrame), 0.2, 0.005);
}

TEST_F(Record, PauseLeavesNoGapAndNoJump) {
  const struct {
    const char* what;
    // At -9 / 30 it takes back just the nine frames fed during the pause: frame 30 then has the
    // time 30 / 30 - 9 / 30 = 21 / 30, right behind frame 20.
    double clockRunsOn; // seconds by which the host's clock runs on
    double audioShift;  // shift of the blocks after the pause against their frames
    uint32_t bFrames;
    bool isAudioFirst = false;
  } cases[] = {{"the host's clock runs on", 5, 0, 0},
               {"it stands still", -9 / 30.0, 0, 0},
               {"B-frames", 5, 0, 2},
               {"a gap in the sound", 5, 0.025, 0},
               {"an overlap in the sound", 5, -0.025, 0},
               {"the sound is fed first", 5, 0, 0, true}};
  for (const auto& [what, clockRunsOn, audioShift, bFrames, isAudioFirst] : cases) {
    SCOPED_TRACE(what);
    recorder.Set({.bFrames = bFrames});
    recorder.firstTime = 1.7e9; // the time of day, which is the least exact
    // Without a shift the tone sits on frame 30, the first after the pause, where a wrong join
    // would show at once. With a gap or an overlap it is a few frames later, so that the sound
    // around the join can't blur it.
    recorder.toneFrame = audioShift ? 35 : 30;
    ASSERT_EQ(recorder.Start(path), 0u);
    recorder.Feed(0, 21);
    ORVA_PAUSE_SHARE_RECORD(recorder.number);
    // These frames come during the pause and must not be in the file.
    recorder.Feed(21, 9);
    std::this_thread::sleep_for(50ms);
    ORVA_RESUME_SHARE_RECORD(recorder.number);
    recorder.firstTime += clockRunsOn;
    for (int index = 30; index < 50; ++index) {
      if (isAudioFirst) recorder.FeedAudio(index);
      recorder.FeedFrame(index);
      if (!isAudioFirst) recorder.FeedAudio(index, recorder.TimeOf(index) + audioShift);
    }
    recorder.Stop();

    const MediaFile file = ReadMediaFile(path);
    ASSERT_TRUE(Plays(file, 1, 1));
    std::vector<int> expected = Counting(0, 50);
    // What remains is 0 to 20 and 30 to 49.
    expected.erase(expected.begin() + 21, expected.begin() + 30);
    ASSERT_EQ(file.video[0].Numbers(), expected);
    // Position 21 in the file is frame 30. Nothing before the pause may be needed to decode it,
    // although the usual interval would put the next key frame elsewhere.
    EXPECT_TRUE(file.video[0].frames[21].isKeyFrame);
    EXPECT_TRUE(IsEvenlySpaced(file.video[0], 30));
    // A gap or an overlap that the host has made stays as it was; only the pause itself is taken
    // out.
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], recorder.toneFrame), audioShift, 0.005);
  }
}

TEST_F(Record, ASectionOfOneFrameKeepsTheAudioThatWasFedBeforeIt) {
  constexpr int Single = 20, End = 40;
  recorder.toneFrame = Single;
  ASSERT_EQ(recorder.Start(path), 0u);
  for (int index = 0; index < End; ++index) {
    // Two pauses enclose frame 20, and the clock jumps by 60 s in each. As the audio is fed first,
    // a block of the new section arrives while its frame is still unknown, and it must neither be
    // dropped nor be counted to the section before.
    if (index == Single || index == Single + 1) {
      ORVA_PAUSE_SHARE_RECORD(recorder.number);
      recorder.firstTime += 60;
      ORVA_RESUME_SHARE_RECORD(recorder.number);
    }
    recorder.FeedAudio(index);
    recorder.FeedFrame(index);
  }
  recorder.Stop();
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, End));
  EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], Single), 0, 0.005);
  EXPECT_NEAR(file.audio[0].Seconds(), End / 30.0, 0.03);
}

TEST_F(Record, AudioGoesOnWhenTheClockIsSetBackInAPauseRightBehindTheStart) {
  constexpr int End = 40;
  ASSERT_EQ(recorder.Start(path), 0u);
  recorder.FeedAudio(0);
  recorder.FeedFrame(0);
  ORVA_PAUSE_SHARE_RECORD(recorder.number);
  // Frame 1 now has a time almost 5 s before that of frame 0. A recorder that compared these times
  // directly would take all further audio for something from before the start and drop it.
  recorder.firstTime -= 5;
  ORVA_RESUME_SHARE_RECORD(recorder.number);
  recorder.Feed(1, End - 1);
  recorder.Stop();
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, End));
  EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], recorder.toneFrame), 0, 0.005);
  // 40 frames last 1.33 s, so the sound must neither end early nor jump.
  EXPECT_NEAR(file.audio[0].endTime, End / 30.0, 0.05);
}

// The host may feed it on during the pause, or all at once after that.
TEST_F(Record, AudioThatComesSecondsLateStaysWithItsFramesThroughAPause) {
  constexpr int PauseBegin = 60, PauseEnd = 90, End = 150;
  // 45 frames are 1.5 s of delay and 70 are 2.3 s, both longer than the pause of one second. Block
  // 60, the first of the pause, arrives at frame 105 or 130, long after the resume, so a block has
  // to be judged by its time and not by when it comes.
  for (const auto& [lateness, isHeld] : {std::pair(45, false), {45, true}, {70, false}}) {
    // One tone lies before the pause and one behind it.
    for (const int toneFrame : {40, 100}) {
      SCOPED_TRACE(testing::Message() << lateness << " " << isHeld << " " << toneFrame);
      recorder.toneFrame = toneFrame;
      ASSERT_EQ(recorder.Start(path), 0u);
      int heard = 0;
      for (int index = 0; index < End; ++index) {
        if (index == PauseBegin) ORVA_PAUSE_SHARE_RECORD(recorder.number);
        if (index == PauseEnd) ORVA_RESUME_SHARE_RECORD(recorder.number);
        recorder.FeedFrame(index);
        // When the audio is held back, it stands still at block 14 while the pause lasts. At frame
        // 90 the loop catches up with the blocks 15 to 45 in one go. What is left at the end is
        // fed before the stop.
        const bool isPaused = index >= PauseBegin && index < PauseEnd;
        while (!(isPaused && isHeld) && heard <= index - lateness) recorder.FeedAudio(heard++);
      }
      while (heard < End) recorder.FeedAudio(heard++);
      recorder.Stop();
      const MediaFile file = ReadMediaFile(path);
      ASSERT_TRUE(Plays(file, 1, 1));
      // 150 frames less the 30 of the pause are 120, or the 4 s expected of the audio.
      EXPECT_EQ(file.video[0].frames.size(), size_t(End - PauseEnd + PauseBegin));
      EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], toneFrame), 0, 0.005);
      EXPECT_NEAR(file.audio[0].Seconds(), 4, 0.1);
      // The length of the samples must equal the span of their times, so there is no hidden gap
      // where the pause was.
      EXPECT_NEAR(file.audio[0].endTime - file.audio[0].startTime, file.audio[0].Seconds(), 0.005);
    }
  }
}

TEST_F(Record, SegmentsLoseNothingAndOverwriteNothing) {
  // This takes the name of the third segment. That has to go on to number 3, and the 15 bytes of
  // this text must still be there at the end.
  directory.Write("record.2.mp4", "somebody else's");
  Collected<std::string> done;
  recorder.On(ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK, [&](const char* name) { done.Add(name); });
  ASSERT_EQ(recorder.Start(path, Direct, 1.0), 0u);
  recorder.Feed(0, 65);
  // The request comes after frame 64, but a file can begin only with a key frame. The next one is
  // 75, so the third file has the frames 60 to 74 and the fourth 75 to 84.
  ORVA_SEGMENT_SHARE_RECORD(recorder.number);
  recorder.Feed(65, 20);
  recorder.Stop();

  const std::tuple<const char*, int, int> segments[] = {
      {"record.mp4", 0, 30}, {"record.1.mp4", 30, 30}, {"record.3.mp4", 60, 15}, {"record.4.mp4", 75, 10}};
  ASSERT_TRUE(WaitUntil([&] { return done.Count() == std::size(segments); }));
  double audioSeconds = 0;
  for (const auto& [name, first, count] : segments) {
    SCOPED_TRACE(name);
    const MediaFile file = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(first, count));
    audioSeconds += file.audio[0].Seconds();
    EXPECT_EQ(std::ranges::count(done.All(), directory.File(name)), 1);
  }
  // The sound of all segments together must last as long as the 85 frames, so that nothing is lost
  // or doubled where one file ends and the next begins.
  EXPECT_NEAR(audioSeconds, 85 / 30.0, 0.025);
  EXPECT_EQ(ReadFile(directory.File("record.2.mp4")).size(), 15u);
}

TEST_F(Record, FilesAreReportedInOrderBeforeAStopThatWaitsReturns) {
  const std::vector<std::string> names = {path, directory.File("record.1.mp4"), directory.File("record.2.mp4"),
                                          directory.File("record.3.mp4")};
  for (const bool stopsInCallback : {false, true}) {
    SCOPED_TRACE(stopsInCallback);
    Collected<std::string> done;
    std::promise<void> fed;
    // The report is held up until all 60 frames are fed. If it ran on the feeding thread, Feed
    // would never return and the test would hang.
    recorder.On(ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK, [&, isFed = fed.get_future().share()](const char* name) {
      isFed.wait();
      // The stop waits for the reports although it is called from one of them, so it must not wait
      // for this very call.
      if (stopsInCallback && name == path) ORVA_STOP_SHARE_RECORD(recorder.number, 0, LongWait);
      if (name == path) std::this_thread::sleep_for(200ms); // the later files are finished meanwhile
      done.Add(name);
    });
    ASSERT_EQ(recorder.Start(path, Direct, 0.5), 0u);
    recorder.Feed(0, 60);
    fed.set_value();
    // A stop from the callback runs on another thread. The test waits until it has taken effect,
    // so that the next stop meets a recorder that is already stopped and still has to wait for the
    // remaining reports.
    EXPECT_TRUE(!stopsInCallback || WaitUntil([&] { return !recorder.IsStarted(); }));
    recorder.Stop();
    // The first report takes 200 ms longer than the others need, yet the four names must come in
    // the order of the files.
    EXPECT_EQ(done.All(), names);
  }
}

TEST_F(Record, AudioThatEndsEarlyIsCompleteInItsSegment) {
  ASSERT_EQ(recorder.Start(path, Direct, 2.0), 0u);
  recorder.Feed(0, 50);
  // The sound ends ten frames before the segment of 2 s does. Its 50 / 30 = 1.67 s must all be in
  // the first file, though no later block comes to push them out.
  for (int index = 50; index < 60; ++index) recorder.FeedFrame(index);
  std::this_thread::sleep_for(2100ms); // the host's clock is a real one
  for (int index = 60; index < 200; ++index) recorder.FeedFrame(index);
  recorder.Stop();
  EXPECT_GE(ReadMediaFile(path).audio.at(0).Seconds(), 50 / 30.0);
}

TEST_F(Record, ARestartUnderTheSameNameKeepsTheOldSegmentsApart) {
  // The first run leaves three files, which begin with 0, 15 and 30. The second replaces
  // record.mp4 and sets the other two aside as record.old.1 and record.old.2. The third finds that
  // mark in use, so the segment with 115 becomes record.old2.1.
  for (const int firstFrame : {0, 100, 200}) {
    ASSERT_EQ(recorder.Start(path, Direct, 0.5), 0u);
    recorder.Feed(firstFrame, firstFrame ? 30 : 45);
    recorder.Stop();
  }
  const std::pair<const char*, int> files[] = {{"record.mp4", 200},
                                               {"record.1.mp4", 215},
                                               {"record.old.1.mp4", 15},
                                               {"record.old.2.mp4", 30},
                                               {"record.old2.1.mp4", 115}};
  // The count makes sure that nothing else is left over, such as the first files that were
  // replaced.
  EXPECT_EQ(directory.Names().size(), std::size(files));
  for (const auto& [name, first] : files)
    EXPECT_EQ(ReadMediaFile(directory.File(name)).video.at(0).Numbers(), Counting(first, 15)) << name;
}

TEST_F(Record, IdealTimesIgnoreJitterAndKeepASoundCardThatRunsFastInSync) {
  constexpr int Frames = 1200, SamplesPerFrame = SampleRate / 30;
  recorder.Set({.audio = ORVA_AUDIO_PCM});
  // The surplus is a sound card that delivers too many samples for its time; without one the sound
  // must come out to the sample.
  for (const int surplus : {2, 0}) // samples for each frame, or 2,400 in all
    for (const int framesInTurn : {1, 25}) {
      SCOPED_TRACE(std::to_string(surplus) + ", " + std::to_string(framesInTurn));
      ASSERT_EQ(recorder.Start(path, Direct | ORVA_RECORD_VIDEO_IDEAL_TIME | ORVA_RECORD_AUDIO_IDEAL_TIME), 0u);
      const std::vector<int16_t> block(size_t(SamplesPerFrame + surplus) * 2);
      // The times come 0, 10 and 20 ms late in turn, which ideal times have to smooth out.
      const auto timeOf = [&](int index) { return recorder.TimeOf(index) + index % 3 * 0.01; };
      // In turns of 25 the host feeds 25 frames and then their 25 blocks, so the sound is up to 25
      // frames behind without being late.
      for (int turn = 0; turn < Frames; turn += framesInTurn) {
        for (int index = turn; index < turn + framesInTurn; ++index) recorder.FeedFrame(index, timeOf(index));
        for (int index = turn; index < turn + framesInTurn; ++index)
          ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(recorder.number, BytesOf(block), LengthOf(block),
                                                           timeOf(index));
      }
      recorder.Stop();
      const MediaFile file = ReadMediaFile(path);
      ASSERT_TRUE(Plays(file, 1, 1));
      EXPECT_TRUE(IsEvenlySpaced(file.video[0], 30));
      // Left alone, the surplus would add up to 2,400 samples at the end. At most one and a
      // quarter blocks of it may remain, and without a surplus none at all.
      const int64_t ahead = int64_t(file.audio[0].samples[0].size()) - Frames * SamplesPerFrame;
      EXPECT_LT(std::abs(ahead), surplus ? SamplesPerFrame * 5 / 4 : 1) << "the audio parts by more than a block";
    }
}

TEST_F(Record, TimersRepeatFramesAndFillAudioWithSilence) {
  using Clock = std::chrono::steady_clock;
  std::atomic<int> ticks = 0;
  double begin = 0, end = 0;               // seconds on the timer's clock
  Clock::time_point paused[2], resumed[2]; // right before and right after the calls
  recorder.Set({.frameRate = 60, .audio = ORVA_AUDIO_PCM});
  recorder.toneFrame = 0;
  recorder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_MEDIA_TIMER_CALLBACK, [&](double time, double arrivalTime) {
    const int tick = ticks++; // a host at a third of the rate, whose audio comes all at once
    // The ticks 0, 3, 6 up to 27 bring the frames 0 to 9, each with the time of its tick. From
    // then on the timer has nothing new and has to repeat frame 9.
    if (tick % 3 == 0 && tick < 30) recorder.FeedFrame(tick / 3, recorder.TimeOf(tick));
    for (int block = 0; block < 16 && tick == 0; ++block) recorder.FeedAudio(block);
    // The moments before and after the call enclose the one at which it takes effect, which can't
    // be seen from outside.
    const auto call = [&](uint32_t (*function)(uint32_t), Clock::time_point(&around)[2]) {
      around[0] = Clock::now();
      function(recorder.number);
      around[1] = Clock::now();
    };
    if (tick == 0) begin = arrivalTime - 2 / 60.0; // each comes two frames after its time
    if (tick == 40) call(ORVA_PAUSE_SHARE_RECORD, paused);
    if (tick == 50) call(ORVA_RESUME_SHARE_RECORD, resumed);
    end = time;
  });
  std::atomic<int> blocks = 0;
  recorder.On(ORVA_REGISTER_AUDIO_SHARE_RECORD_CALLBACK, [&](auto...) { ++blocks; });
  ASSERT_EQ(recorder.Start(path, Threaded | ORVA_RECORD_VIDEO_TIMER | ORVA_RECORD_AUDIO_TIMER), 0u);
  // More than 60 ticks make sure that the pause at 40 and the resume at 50 are both behind.
  ASSERT_TRUE(WaitUntil([&] { return ticks > 60 && blocks > 20; }));
  recorder.Stop();

  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  const std::vector<int> numbers = file.video[0].Numbers();
  // Ticks may come late, so the clock tells how many of them the pause has cut out.
  const auto framesWithout = [&](std::chrono::duration<double> pause) {
    return size_t(std::llround((end - begin - pause.count()) * 60)) + 1;
  };
  // The longest pause that the moments allow gives the lowest number of frames, the shortest one
  // the highest. The true number lies between them however late the ticks come.
  ASSERT_GE(numbers.size(), framesWithout(resumed[1] - paused[0]));
  ASSERT_LE(numbers.size(), framesWithout(resumed[0] - paused[1]));
  // Each frame is shown for three ticks, so the numbers run 0, 0, 0, 1, 1, 1 and so on, and stay
  // at 9 from position 27.
  for (size_t i = 0; i < numbers.size(); ++i) EXPECT_EQ(numbers[i], std::min(int(i) / 3, 9)) << i;
  EXPECT_TRUE(IsEvenlySpaced(file.video[0], 60));
  const std::span<const int16_t> audio = file.audio[0].samples[0];
  // 16 blocks of 1/60 s were fed, all of them at the first tick. Behind them the samples must be
  // exactly zero, which can be asked only because PCM loses nothing.
  constexpr size_t Fed = 16 * SampleRate / 60;
  EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], 0), 0, 0.005);
  EXPECT_NEAR(AmplitudeAt(audio.first(Fed), SampleRate, 1000), 0.5, 0.01);
  EXPECT_EQ(std::ranges::count(audio.subspan(Fed), 0), ptrdiff_t(audio.size() - Fed));
}

TEST_F(Record, ATimerTakesWhatWasFedRightBeforeTheStopAndWaitsForNoTrack) {
  // At one frame a second the three frames and their 3 s of sound are fed before the timer has
  // come to them, so it is the stop that must bring them into the file.
  recorder.Set({.frameRate = 1, .audio = ORVA_AUDIO_PCM, .tracks = 2});
  recorder.toneFrame = 0;
  ASSERT_EQ(recorder.Start(path, Threaded | ORVA_RECORD_VIDEO_TIMER | ORVA_RECORD_AUDIO_TIMER), 0u);
  recorder.Feed(0, 3); // the second track gets nothing
  recorder.Stop();
  const MediaFile file = ReadMediaFile(path);
  // The second track got no sound, so it may be missing; what counts is that the first didn't wait
  // for it.
  ASSERT_GE(file.audio.size(), 1u);
  EXPECT_EQ(file.video.at(0).Numbers(), Counting(0, 3));
  EXPECT_NEAR(AmplitudeAt(std::span(file.audio[0].samples[0]).first(3 * SampleRate), SampleRate, 1000), 0.5, 0.01);
}

TEST_F(Record, ATimerRecordsNothingWhoseTicksTheHostKeepsOut) {
  std::atomic<int> ticks = 0, packets = 0;
  recorder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_MEDIA_TIMER_CALLBACK, [](double, double) { return 1u; });
  // A result other than 0 keeps the tick from the recorder. The count starts at 1, so this
  // callback never returns 0.
  recorder.On(ORVA_REGISTER_AUDIO_SHARE_RECORD_MEDIA_TIMER_CALLBACK, [&](double, double) { return uint32_t(++ticks); });
  // Calls without data are no packets and aren't counted. The value behind the comma is what the
  // callback returns, so a packet itself would be let through.
  const auto count = [&](const uint8_t* data) { return packets += data != nullptr, 0u; };
  recorder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [&](double, uint8_t* data, auto...) { return count(data); });
  recorder.On(ORVA_REGISTER_AUDIO_SHARE_RECORD_CALLBACK, [&](double, uint8_t* data, auto...) { return count(data); });
  ASSERT_EQ(recorder.Start(path, Threaded | ORVA_RECORD_VIDEO_TIMER | ORVA_RECORD_AUDIO_TIMER), 0u);
  recorder.Feed(0, 10);
  ASSERT_TRUE(WaitUntil([&] { return ticks > 20; }));
  recorder.Stop();
  EXPECT_EQ(packets, 0);
}

TEST_F(Record, ATimerDoesNotFollowAClockThatIsSetAhead) {
  constexpr double Step = 600;
  ASSERT_EQ(recorder.Start(path, Threaded | ORVA_RECORD_VIDEO_TIMER | ORVA_RECORD_AUDIO_TIMER), 0u);
  recorder.Feed(0, 10);
  for (int index = 10; index < 20; ++index) {
    // From frame 10 on the times are ten minutes ahead. If the timer followed them, it would fill
    // 600 s with repeated frames and silence; the file must stay below 60 s.
    recorder.FeedFrame(index, recorder.TimeOf(index) + Step);
    recorder.FeedAudio(index, recorder.TimeOf(index) + Step);
  }
  recorder.Stop();
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_LT(file.video[0].frames.back().time, Step / 10);
  EXPECT_LT(file.audio[0].endTime, Step / 10);
}

TEST_F(Record, IdealTimesCountTheFramesThatABusyEncoderLeavesOut) {
  std::atomic<bool> isBusy = true;
  std::atomic<int> encoded = 0;
  recorder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [&](auto...) {
    ++encoded;
    // The worker hangs here with the first frame while 60 more are fed, so most of them are
    // replaced before it gets to them.
    EXPECT_TRUE(WaitUntil([&] { return !isBusy; }));
  });
  ASSERT_EQ(recorder.Start(path, Threaded | ORVA_RECORD_VIDEO_IDEAL_TIME), 0u);
  recorder.Feed(0, 1);
  ASSERT_TRUE(WaitUntil([&] { return encoded > 0; }));
  recorder.Feed(1, 60);
  isBusy = false;
  recorder.Stop();
  const VideoTrack video = ReadMediaFile(path).video.at(0);
  EXPECT_LT(video.frames.size(), 10u);
  // A frame keeps the place it had when it was fed: if number 60 follows directly on number 0, it
  // still has the time 2 s and not 1 / 30 s.
  for (const DecodedFrame& frame : video.frames) EXPECT_NEAR(frame.time, frame.number / 30.0, 0.001);
}

// The encoder looks ahead for more than a second, and the audio waits for its first frame.
TEST_F(Record, ATimerLeavesNoAudioBehindAtTheStop) {
  constexpr int Frames = 75;
  recorder.Set({.bFrames = 2, .complexity = 5});
  std::atomic<int> ticks = 0;
  recorder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_MEDIA_TIMER_CALLBACK, [&](double, double) {
    if (ticks < Frames) recorder.Feed(ticks, 1);
    // The count goes up after the feeding, so once the test sees 75 ticks, the last frame and its
    // block have been handed over and the stop can't overtake them.
    ++ticks;
  });
  ASSERT_EQ(recorder.Start(path, Threaded | ORVA_RECORD_VIDEO_TIMER | ORVA_RECORD_AUDIO_TIMER), 0u);
  ASSERT_TRUE(WaitUntil([&] { return ticks >= Frames; }));
  recorder.Stop();
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  // The video ends at about 2.5 s. Audio that was still waiting for the encoder's first frame when
  // the stop came would be missing here by far more than the tolerance.
  EXPECT_NEAR(file.audio[0].endTime, file.video[0].frames.back().time, 0.4);
  EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], recorder.toneFrame), 0, 0.04);
}

TEST_F(Record, CompressedInputBeginsAtAKeyFrameAndIsPreviewed) {
  Recorder source(8, {.audio = ORVA_AUDIO_AAC_ADTS});
  // Compressed data isn't converted, so the recorder needs the formats of the source.
  recorder.Set(source.formats);
  int index = 0;
  source.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK,
            [&](double time, uint8_t* data, uint32_t length, uint32_t isKey) {
              // The first three packets are withheld, and with them the key frame that the next
              // ones depend on. Recording can begin only with the next key frame, number 15, so 30
              // of the 45 frames are left.
              if (data && index++ >= 3)
                ORVA_SET_VIDEO_SHARE_RECORD_COMPRESSION_BUFFER(recorder.number, data, length, isKey, time);
            });
  source.On(ORVA_REGISTER_AUDIO_SHARE_RECORD_CALLBACK, [&](double time, uint8_t* data, uint32_t length) {
    if (data) ORVA_SET_AUDIO_SHARE_RECORD_COMPRESSION_BUFFER(recorder.number, data, length, time);
  });
  std::vector<int> previewed;
  size_t previewedAudio = 0;
  recorder.On(ORVA_REGISTER_VIDEO_DISPLAY_SHARE_RECORD_CALLBACK, [&](double, uint8_t* data, uint32_t length) {
    if (data) previewed.push_back(ReadNumber(ReadFrame(ORVA_COLOR_YV12, 128, 64, {data, length})));
  });
  recorder.On(ORVA_REGISTER_AUDIO_DISPLAY_SHARE_RECORD_CALLBACK,
              [&](double, uint8_t*, uint32_t length) { previewedAudio += length; });
  recorder.On(ORVA_REGISTER_MEDIA_SHARE_RECORD_CALLBACK, [](double, uint8_t*, uint32_t) {}); // changes no format
  for (const std::string& name : {path, directory.File("record.avi")}) {
    SCOPED_TRACE(name);
    index = 0;
    previewed.clear();
    previewedAudio = 0;
    // The recorder starts before its source and stops after it, so it is ready for the first
    // packet and also gets those that come out only when the source stops.
    ASSERT_EQ(recorder.Start(name, ORVA_RECORD_FILE | ORVA_RECORD_DECODE), 0u);
    ASSERT_EQ(source.Start("", ORVA_RECORD_ENCODE | ORVA_RECORD_ON_FEEDING_THREAD), 0u);
    source.Feed(0, 45);
    source.Stop();
    recorder.Stop();

    const MediaFile file = ReadMediaFile(name);
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(15, 30));
    EXPECT_EQ(file.audio[0].codec, "aac");
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], source.toneFrame), 0, 0.012); // AVI counts whole packets
    EXPECT_EQ(previewed, Counting(15, 30));
    // Two channels of 16 bits make 4 bytes a sample. The preview has the sound of all 45 frames,
    // also of the 15 that were left out.
    EXPECT_NEAR(double(previewedAudio) / (SampleRate * 4), 1.5, 0.06);
  }
}

TEST_F(Record, IdealTimesOfARecorderWithoutAFrameRateAreThoseOfThirtyFramesASecond) {
  recorder.Set({.frameRate = 0});
  ASSERT_EQ(recorder.Start(path, Direct | ORVA_RECORD_VIDEO_ONLY | ORVA_RECORD_VIDEO_IDEAL_TIME), 0u);
  // All frames are fed at once and without a time, so only their count can space them: the last of
  // 61 lies 60 / 30 = 2 s behind the first.
  for (int index = 0; index < 61; ++index) recorder.FeedFrame(index, 0);
  recorder.Stop();
  EXPECT_NEAR(ReadMediaFile(path).video.at(0).frames.back().time, 2, 0.01);
}

// Editors take a file for one of variable rate when a single frame lasts a unit longer than the others.
TEST_F(Record, IdealTimesAreExactAlsoWhereTheRateIsRoundedOrTheVideoBeginsBetweenTwoUnits) {
  constexpr double HalfAUnit = 12.5e-6;
  // Hosts state the rounded rate, and the file must have the exact one. Taken literally, 23.976
  // would put frame 299 about 12.5 microseconds away from where 24000 / 1001 has it, far more than
  // the 1e-9 s allowed below.
  const std::pair<double, double> rates[] = {{23.976, 24000 / 1001.0},
                                             {29.97, 30000 / 1001.0},
                                             {30, 30},
                                             {59.94, 60000 / 1001.0},
                                             {72, 72},
                                             {165, 165},
                                             {1000, 1000}};
  for (const auto& [stated, exact] : rates) {
    SCOPED_TRACE(stated);
    recorder.Set({.width = 64, .height = 48, .frameRate = stated});
    constexpr uint32_t Flags = Direct | ORVA_RECORD_VIDEO_ONLY | ORVA_RECORD_VIDEO_IDEAL_TIME;
    // The offset puts the first frame between two units of the file's clock. The distances are
    // therefore measured from that first frame and not from zero.
    ASSERT_EQ(ORVA_START_SHARE_RECORD(recorder.number, path.c_str(), Flags, HalfAUnit, 0, 0, 0, nullptr), 0u);
    for (int index = 0; index < 300; ++index) recorder.FeedFrame(index, 0);
    recorder.Stop();
    const VideoTrack video = ReadMediaFile(path).video.at(0);
    double error = 0;
    for (size_t index = 0; index < video.frames.size(); ++index)
      error = std::max(error, std::abs(video.frames[index].time - video.frames[0].time - double(index) / exact));
    EXPECT_LT(error, 1e-9);
    EXPECT_NEAR(video.frameRate, exact, 1e-6);
  }
}

// Returns what ffprobe says about the first video track.
std::string Probe(const std::string& arguments, const std::string& path) {
  ChildProcess probe("ffprobe -v error -select_streams v -of csv=p=0 " + arguments + " " + path);
  EXPECT_EQ(probe.Wait(), 0);
  return probe.Output();
}

// The frames of 4.5 s lie in several fragments, and browsers must find the first of them without reading all.
TEST_F(Record, AFragmentedFileStatesItsLengthAndWhereItsKeyFramesAre) {
  recorder.Set({.gop = 45, .bFrames = 2});
  ASSERT_EQ(recorder.Start(directory.File("a.fmp4")), 0u);
  for (const int first : {0, 150}) {
    recorder.Feed(first, 150);
    // This block comes with the last frame of each half and has no successor that would show its
    // length. It must not change the length stated for the file.
    const uint8_t block[] = {1, 2, 3}; // nobody knows how long the last one counts
    ORVA_SET_METADATA_SHARE_RECORD_DATA_BUFFER(recorder.number, block, 3, recorder.TimeOf(first + 149), 0);
  }
  recorder.Stop();
  const std::string path = directory.File("a.fmp4"), bytes(AsText(ReadFile(path)));
  const size_t length = bytes.find("mehd"), index = bytes.find("sidx");
  // Both boxes have to lie before the first fragment. If one of them is missing, find returns the
  // largest number there is, and the check fails as well.
  ASSERT_LT(std::max(length, index), bytes.find("moof"));
  // Behind the four letters come 4 bytes of version and flags, then the length in milliseconds,
  // which is 10 s for 300 frames.
  EXPECT_NEAR(ReadBigEndian<uint64_t>(std::string_view(bytes).substr(length + 8, 8)) / 1000.0, 10, 0.1);
  // ffprobe reads 90 packets from the beginning, then one packet after each of three seeks. Key
  // frames are 45 frames or 1.5 s apart, so 8.5 s leads back to 7.5 s, 5.9 s to 4.5 s and 9.99 s
  // to 9 s.
  const std::string seeks = "-read_intervals %+#90,8.5%+#1,5.9%+#1,9.99%+#1 -show_entries packet=pts_time,flags";
  std::istringstream packets(Probe(seeks, path));
  std::vector<std::string> lines;
  for (std::string line; std::getline(packets, line);) lines.push_back(line);
  ASSERT_EQ(lines.size(), 93u);
  constexpr double Expected[] = {7.5, 4.5, 9};
  for (size_t i = 0; i < 3; ++i) {
    EXPECT_NEAR(std::stod(lines[90 + i]), Expected[i], 0.1);
    EXPECT_NE(lines[90 + i].find('K'), std::string::npos) << lines[90 + i];
  }
}

TEST_F(Record, FilesStateWhenTheyWereMadeAndRawVideoItsColors) {
  for (const char* name : {"a.mp4", "a.mov", "a.fmp4"}) {
    recorder.Set({});
    ASSERT_EQ(recorder.Start(directory.File(name)), 0u);
    recorder.Feed(0, 10);
    recorder.Stop();
    std::tm made = {};
    std::istringstream(ReadMediaFile(directory.File(name)).tags["creation_time"]) >>
        std::get_time(&made, "%Y-%m-%dT%T");
    // The tag is in UTC, so timegm has to read it; mktime would shift it by the local zone.
    EXPECT_NEAR(double(timegm(&made)), double(std::time(nullptr)), 60) << name;
  }
  recorder.Set({.colorSpace = ORVA_COLOR_YUY2, .width = 1280, .height = 720, .video = ORVA_VIDEO_RAW});
  ASSERT_EQ(recorder.Start(directory.File("raw.mov"), Direct | ORVA_RECORD_VIDEO_ONLY), 0u);
  recorder.FeedFrame(0);
  recorder.Stop();
  EXPECT_EQ(Probe("-show_entries stream=color_space,color_transfer,color_primaries", directory.File("raw.mov")),
            "bt709,bt709,bt709\n");
}

TEST_F(Record, CompressedInputGoesOnAtAKeyFrameAfterAPause) {
  Recorder source(8);
  source.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK,
            [&](double time, uint8_t* data, uint32_t length, uint32_t isKey) {
              if (data) ORVA_SET_VIDEO_SHARE_RECORD_COMPRESSION_BUFFER(recorder.number, data, length, isKey, time);
            });
  for (const uint32_t pace : {0u, uint32_t(ORVA_RECORD_VIDEO_TIMER)}) {
    SCOPED_TRACE(pace);
    ASSERT_EQ(recorder.Start(path, ORVA_RECORD_FILE | ORVA_RECORD_VIDEO_ONLY | pace), 0u);
    // The source writes no file and encodes on this thread, so its packets reach the recorder
    // before Feed returns. That puts each packet clearly before, in or after the pause.
    ASSERT_EQ(source.Start("", Direct & ~ORVA_RECORD_FILE), 0u);
    source.Feed(0, 3);
    ORVA_PAUSE_SHARE_RECORD(recorder.number);
    source.Feed(3, 3);
    ORVA_RESUME_SHARE_RECORD(recorder.number);
    source.Feed(6, 11);
    source.Stop();
    recorder.Stop();
    // The frames 3 to 5 fall into the pause. Those from 6 to 14 come after it but depend on frames
    // that are missing, so the file goes on with key frame 15.
    EXPECT_EQ(ReadMediaFile(path).video.at(0).Numbers(), (std::vector{0, 1, 2, 15, 16}));
  }
}

TEST_F(Record, FailSafeRecordCopiesTheFramesOfAnother) {
  Recorder copy(9);
  const std::string copyPath = directory.File("copy.mp4");
  const auto startCopy = [&](const Recorder& who, const std::string& name, const Recorder& followed, void* file) {
    return ORVA_START_FAILSAFE_SHARE_RECORD(who.number, name.c_str(), followed.number, file, 10, nullptr);
  };
  void* file = &copy;
  // The recorder to be followed hasn't started yet, so there is no format to copy, and the pointer
  // that is passed doesn't change that.
  EXPECT_EQ(startCopy(copy, copyPath, recorder, file), ORVA_STATUS_NO_FORMAT);
  file = nullptr;
  ASSERT_EQ(ORVA_START_TIMESHIFT_SHARE_RECORD(recorder.number, path.c_str(), &file, Direct, 0, 0, nullptr), 0u);
  recorder.Feed(0, 5);
  // A start that fails must leave the followed recorder free for the next try.
  EXPECT_EQ(startCopy(copy, directory.File("no/folder.mp4"), recorder, file), ORVA_STATUS_NO_WRITER);
  ASSERT_EQ(startCopy(copy, copyPath, recorder, file), 0u);
  // A recorder can't follow its own copy, which would make a circle.
  EXPECT_EQ(startCopy(recorder, path, copy, file), ORVA_STATUS_INVALID_ARGUMENT);
  copy.Feed(500, 3); // it takes no input of its own
  recorder.Feed(5, 35);
  copy.Stop();
  recorder.Feed(40, 5);
  recorder.Stop();

  const MediaFile copied = ReadMediaFile(copyPath);
  ASSERT_TRUE(Plays(copied, 1, 0));
  // The copy is started after frame 4 and has to wait for key frame 15. It is stopped after frame
  // 39, which makes 25 frames, while the recorder itself goes on to 44.
  EXPECT_EQ(copied.video[0].Numbers(), Counting(15, 25));
  EXPECT_TRUE(IsEvenlySpaced(copied.video[0], 30));
  EXPECT_EQ(ReadMediaFile(path).video.at(0).Numbers(), Counting(0, 45));
}

TEST_F(Record, MetadataAndKeyFramesOnRequest) {
  ASSERT_EQ(recorder.Start(path), 0u);
  // The texts go in as UTF-16 and are found in the file as UTF-8, so a letter outside ASCII shows
  // whether they were converted.
  ORVA_SET_METADATA_SHARE_RECORD_HEADER_W(recorder.number, u"Überschrift", u"Somebody", nullptr, nullptr, nullptr,
                                          nullptr);
  recorder.Feed(0, 6);
  const auto frame = NumberedFrame(ORVA_COLOR_YV12, 128, 64, 6);
  // The 1 before the time asks for a key frame. Frame 6 wouldn't be one by itself, as the next is
  // due at 15.
  ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX(recorder.number, ORVA_COLOR_YV12, 128, 64, frame.data(),
                                                      LengthOf(frame), 0, 0, 0, 0, 0, 1, recorder.TimeOf(6));
  const uint8_t note[] = {'n', 'o', 't', 'e'};
  EXPECT_EQ(ORVA_SET_METADATA_SHARE_RECORD_DATA_BUFFER(recorder.number, note, sizeof note, recorder.TimeOf(6), 0), 0u);
  recorder.Feed(7, 5);
  recorder.Stop();

  MediaFile file = ReadMediaFile(path);
  EXPECT_EQ(file.tags["title"], "Überschrift");
  EXPECT_EQ(file.tags["artist"], "Somebody");
  EXPECT_TRUE(file.video.at(0).frames.at(6).isKeyFrame);
  ASSERT_FALSE(file.data.empty());
  // The bytes of the note must come last; what the container puts before them is left open.
  EXPECT_TRUE(file.data.back().bytes.ends_with("note"));
  // Frame 6 lies 6 / 30 = 0.2 s behind the start, and the note has to be there, too.
  EXPECT_NEAR(file.data.back().time, 0.2, 0.002);
}

} // namespace
} // namespace orva::test

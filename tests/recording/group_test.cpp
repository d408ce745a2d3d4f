/*
 * Exercises recordings that join two members, mostly the share recorders `first` and `second`,
 * under one group handle. A typical test creates the group, starts it, feeds numbered frames,
 * stops with a wait, then reads the media file back and compares the frame numbers and times in
 * it. The frame numbers are what ties a picture in a file to the call that fed it. Other tests
 * stop or destroy the group in unusual places, such as inside a callback or at process exit, and
 * check that the file is still complete.
 */
#include "include/orva/device.h"
#include "include/orva/player.h"
#include "tests/recording/host.h"
#include "tests/support/file_size_limit.h"

#include <utility>

namespace orva::test {
namespace {

// Stands where another member passes a device handle, hence the pointer-sized type. The argument
// after it is then the number of a share recorder.
constexpr uintptr_t Share = ORVA_MEMBER_SHARE_RECORD;

// The destructor body runs before the members are destroyed, so the group goes first, then the
// recorders, and the directory last. A test that destroys the group itself hands over the handle
// with `std::exchange` or clears `group`, unless it means to pass a dead handle.
class Group : public testing::Test {
 protected:
  ~Group() override { ORVA_DESTROY_SYNCHRONIZED_RECORD(group); }
  // Destroys the group of an earlier round first, so loops can call this again and again. The
  // exchange has already cleared `group` when the new creation runs, so a refused creation doesn't
  // bring the old handle back.
  uint32_t Create(const std::string& firstName, const std::string& secondName) {
    ORVA_DESTROY_SYNCHRONIZED_RECORD(std::exchange(group, nullptr));
    return ORVA_CREATE_SYNCHRONIZED_RECORD(&group, 2, firstName.c_str(), Share, first.number, secondName.c_str(), Share,
                                           second.number);
  }
  uint32_t Start(uint32_t flags = Direct) { return ORVA_START_SYNCHRONIZED_RECORD(group, flags, 0, 0, nullptr); }
  // Alternates between the members frame by frame. The offset of 1000 tells their streams apart by
  // number, and it also puts the times of `second` 1000 / 30, about 33.3 seconds, after those of
  // `first`.
  void Feed(int from, int count) {
    for (int index = from; index < from + count; ++index) {
      first.Feed(index, 1);
      second.Feed(index + 1000, 1);
    }
  }

  TemporaryDirectory directory;
  const std::string path = directory.File("group.mp4");
  // Different widths, 128 by default and 192 here, show which member a stream in a file came from.
  Recorder first{20}, second{21, {.colorSpace = ORVA_COLOR_YUY2, .width = 192}};
  void* group = nullptr;
};

TEST_F(Group, AStopThatWaitsReportsAFullDisk) {
  const FileSizeLimit limit(2000);
  // The waiting stop is either the first one, or follows a stop that didn't wait, or follows one
  // made inside a callback. In each case it has to report the failure, even though an earlier stop
  // has already ended the recording.
  enum EarlierStop { None, WithoutWait, InCallback };
  EarlierStop earlier = None;
  first.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [&](double time, uint8_t* data, uint32_t, uint32_t) {
    // Frame 0 passes, so the stop comes with frame 1. The test for `data` keeps out calls that
    // bring no picture.
    if (earlier == InCallback && data && time > first.TimeOf(0)) ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongWait);
  });
  // Equal names make one file with two streams, different names make two files.
  for (const std::string& secondName : {path, directory.File("other.mp4")}) {
    ASSERT_EQ(Create(path, secondName), 0u);
    for (const EarlierStop next : {None, WithoutWait, InCallback}) {
      earlier = next;
      ASSERT_EQ(Start(), 0u);
      // `second` goes first so that it has delivered its frames before the callback of `first`
      // stops the group.
      second.Feed(1000, 2);
      first.Feed(0, 2);
      if (earlier == WithoutWait) ORVA_STOP_SYNCHRONIZED_RECORD(group, 1, 0);
      EXPECT_EQ(ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongWait), ORVA_STATUS_FAILED) << secondName << earlier;
    }
  }
}

TEST_F(Group, AStopThatWaitsDoesSoForALongSeriesOfSnapshots) {
  constexpr int Count = 9;
  std::atomic<int> reported = 0;
  ASSERT_EQ(Create(path, directory.File("other.mp4")), 0u);
  ASSERT_EQ(Start(Direct | ORVA_RECORD_DISPLAY), 0u);
  // One snapshot is taken per frame, so `Count` frames must follow. Each report sleeps 300 ms;
  // nine in a row take at least 2.7 seconds, which a stop that returned early would not cover.
  second.OrderSlowSnapshots(Count, directory, reported);
  Feed(0, Count);
  EXPECT_EQ(ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongWait), 0u);
  EXPECT_EQ(reported, Count);
}

TEST_F(Group, ADestroyThatStopsItReportsItsSnapshot) {
  std::atomic<int> reported = 0;
  ASSERT_EQ(Create(path, path), 0u);
  ASSERT_EQ(Start(Direct | ORVA_RECORD_DISPLAY), 0u);
  second.OrderSlowSnapshots(1, directory, reported);
  Feed(0, 1);
  // No stop comes before this, so the destroy itself must wait for the slow report. The exchange
  // keeps the fixture from destroying the handle a second time.
  EXPECT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(std::exchange(group, nullptr)), 0u);
  EXPECT_EQ(reported, 1);
}

TEST_F(Group, MembersWithOneNameAreTheStreamsOfOneFile) {
  for (const char* name : {"group.mp4", "group.ts"}) {
    SCOPED_TRACE(name);
    // The tone frame is compared with the number as fed. Since `second` counts from 1000, the
    // default of 20 would give it a tone from its very first frame.
    second.toneFrame = 1025;
    ASSERT_EQ(Create(directory.File(name), directory.File(name)), 0u);
    ASSERT_EQ(Start(), 0u);
    // A running group doesn't count as a recording of the member's own.
    EXPECT_FALSE(first.IsStarted());
    Feed(0, 15);
    ORVA_PAUSE_SYNCHRONIZED_RECORD(group);
    // These five frames fall into the pause and must not reach the file: 15 + 15 = 30 frames
    // remain, and the last ones are 34 and 1034.
    Feed(15, 5);
    ORVA_RESUME_SYNCHRONIZED_RECORD(group);
    Feed(20, 15);
    ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongWait);

    const MediaFile file = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(file, 2, 2));
    for (const int member : {0, 1}) {
      const Recorder& recorder = member ? second : first;
      EXPECT_EQ(file.video[member].width, recorder.formats.width);
      EXPECT_EQ(file.video[member].frames.size(), 30u);
      EXPECT_EQ(file.video[member].Numbers().back(), member * 1000 + 34);
      // The tolerance is about two frames of 1/30 second. Had the pause of five frames stayed in
      // the file as a gap, the later frames would be off by 0.167 seconds and fail.
      EXPECT_TRUE(IsEvenlySpaced(file.video[member], 30, 0.07));
      EXPECT_NEAR(ToneLag(file.video[member], file.audio[member], recorder.toneFrame), 0, 0.02);
    }
  }
}

TEST_F(Group, MembersWithTheirOwnFilesShareStartAndSegments) {
  // Names that differ only in case must give two files.
  ASSERT_EQ(Create(directory.File("a.MP4"), directory.File("A.MP4")), 0u);
  void* files[2] = {};
  ASSERT_EQ(ORVA_START_SYNCHRONIZED_TIMESHIFT_RECORD(group, files, Direct, 0, 0, ""), 0u);
  EXPECT_TRUE(files[0] && files[1] && files[0] != files[1]);
  // The first frame comes 200 ms after the start, and the check for 0.19 below expects this delay
  // to be kept in the file.
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  Feed(0, 10);
  // The request comes after frame 9, but a segment begins with a key frame. With a `gop` of 15
  // that is frame 15, so the second segment holds 15 to 19, or 1015 to 1019 for the other member.
  ORVA_SEGMENT_SYNCHRONIZED_RECORD(group);
  Feed(10, 10);
  ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongWait);
  EXPECT_GE(ReadMediaFile(directory.File("a.MP4")).video.at(0).frames.at(0).time, 0.19) << "as late as it came";
  EXPECT_EQ(ReadMediaFile(directory.File("a.1.MP4")).video.at(0).Numbers(), Counting(15, 5));
  EXPECT_EQ(ReadMediaFile(directory.File("A.1.MP4")).video.at(0).Numbers(), Counting(1015, 5));
}

TEST_F(Group, MembersLieByTheTimesOfTheHostHoweverLateOrFastTheyAreFed) {
  for (const std::string& secondName : {path, directory.File("other.mp4")})
    for (const int firstOfSecond : {0, 60}) {
      ASSERT_EQ(Create(path, secondName), 0u);
      ASSERT_EQ(Start(), 0u);
      // 75 frames are 2.5 seconds of video, handed over without pauses. Neither this speed nor the
      // sleep that follows may shift the members against each other.
      first.Feed(0, 75);
      std::this_thread::sleep_for(std::chrono::milliseconds(300));
      second.Feed(firstOfSecond, 15);
      ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongWait);
      const MediaFile file = ReadMediaFile(path), other = ReadMediaFile(secondName);
      ASSERT_FALSE(file.video.empty() || other.video.empty());
      // `back` finds the stream of `second` in both cases: it is the second of two in a shared
      // file and the only one in a file of its own.
      EXPECT_NEAR(other.video.back().frames.at(0).time - file.video[0].frames.at(0).time, firstOfSecond / 30.0, 0.002);
    }
}

TEST_F(Group, TheMuxedStreamEndsAfterItsLastBytes) {
  std::string stream, atTheEnd;
  first.On(ORVA_REGISTER_MEDIA_SHARE_RECORD_CALLBACK, [&](double, uint8_t* data, uint32_t length) {
    // A call without data marks the end. Only what has arrived by then is copied, so bytes that
    // came after the mark would be missing from the file that is checked.
    if (data)
      stream.append(data, data + length);
    else
      atTheEnd.append(stream);
  });
  ASSERT_EQ(Create("live.ts", "live.ts"), 0u);
  // Without the file flag the name serves only to choose the format; the bytes come through the
  // callback.
  ASSERT_EQ(Start(Direct & ~ORVA_RECORD_FILE), 0u);
  Feed(0, 10);
  // This stop doesn't wait, yet `atTheEnd` is read right after it, so the end must have been
  // reported before it returns.
  ORVA_STOP_SYNCHRONIZED_RECORD(group, 1, 0);
  const MediaFile file = ReadMediaFile(directory.Write("live.ts", atTheEnd));
  ASSERT_TRUE(Plays(file, 2, 2));
  EXPECT_EQ(file.video[1].Numbers(), Counting(1000, 10));
}

TEST_F(Group, ADeviceChannelRecordsBesideARecorder) {
  setenv("ORVA_SIMULATED_DEVICES", "CAMERA=format 320x240 30", 1);
  void* device = nullptr;
  ASSERT_EQ(ORVA_CREATE("CAMERA", 0, 0, &device, 0, 0), 0u);
  // A local of the test, so the device is destroyed before the fixture destroys the group that
  // refers to it.
  const std::unique_ptr<void, decltype(&ORVA_DESTROY)> owner(device, ORVA_DESTROY);
  ORVA_RUN(device);
  ASSERT_EQ(ORVA_CREATE_SYNCHRONIZED_RECORD(&group, 2, path.c_str(), device, 0, path.c_str(), Share, first.number), 0u);
  const auto recordsBoth = [&] { // until the camera runs, its channel is left out
    EXPECT_EQ(Start(Direct | ORVA_RECORD_VIDEO_ONLY), 0u);
    first.Feed(0, 10);
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongWait);
    return ReadMediaFile(path).video.size() == 2;
  };
  // Each try is a whole recording over the same path, repeated until the file has both video
  // streams.
  ASSERT_TRUE(WaitUntil(recordsBoth));
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 2, 0));
  EXPECT_TRUE(HasBars(file.video[0].last));
  EXPECT_EQ(file.video[1].Numbers(), Counting(0, 10));
}

TEST_F(Group, ItsFilesOpenAsASet) {
  const std::string names[] = {directory.File("a.mp4"), directory.File("b.ts"), directory.Write("text.mp4", "no film")};
  // Codec, channels and width all differ from those of `second`, so a description of the wrong
  // file would show.
  first.Set({.video = ORVA_VIDEO_H265, .audio = ORVA_AUDIO_MP3, .channels = 1});
  ASSERT_EQ(Create(names[0], names[1]), 0u);
  ASSERT_EQ(Start(), 0u);
  Feed(0, 30);
  ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongWait);

  void* set = nullptr;
  uint32_t video = 0, width = 0, audio = 0, channels = 0;
  double rate = 0, seconds = 0;
  // The output arguments describe the first file of the set; null stands for those the test
  // doesn't need.
  const auto open = [&](const std::string& secondName) {
    return ORVA_OPEN_SYNCHRONIZED_FILE(&set, 2, 0, &video, &width, nullptr, &rate, &audio, &channels, nullptr, nullptr,
                                       &seconds, names[0].c_str(), uintptr_t(0), 0, 0, secondName.c_str(), uintptr_t(0),
                                       0, 0);
  };
  // One unreadable member makes the whole opening fail.
  EXPECT_EQ(open(names[2]), ORVA_STATUS_END);
  EXPECT_EQ(open("concat:" + names[1]), ORVA_STATUS_END) << "a name is a path and nothing else";
  ASSERT_EQ(open(names[1]), 0u);
  EXPECT_EQ(std::tie(video, width, rate, audio, channels), std::tuple(ORVA_VIDEO_H265, 128u, 30, ORVA_AUDIO_MP3, 1u));
  // 30 frames at 30 per second last one second.
  EXPECT_GE(seconds, 0.99);
  const auto describe = [&](uint32_t index) {
    return ORVA_GET_SYNCHRONIZED_FILE_INFO(set, index, &video, &width, nullptr, nullptr, &audio, nullptr, nullptr,
                                           nullptr);
  };
  EXPECT_EQ(describe(1), 0u);
  EXPECT_EQ(std::tie(video, width, audio), std::tuple(ORVA_FOURCC('H', '2', '6', '4'), 192u, ORVA_AUDIO_AAC));
  // Two files have the indexes 0 and 1, so 2 is the first one out of range.
  EXPECT_EQ(describe(2), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_DESTROY_FILE(set), 0u);
}

TEST_F(Group, WhatCannotWorkIsRefused) {
  void* none = nullptr;
  // Each of these calls has one flaw: a file type that isn't supported, a single member, a
  // recorder number out of range, and a pointer that is no device.
  EXPECT_EQ(Create("a.mp4", "b.avi"), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_CREATE_SYNCHRONIZED_RECORD(&none, 1, "a.mp4", Share, 0), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_CREATE_SYNCHRONIZED_RECORD(&none, 2, "a.mp4", Share, 0, "b.ts", Share, 64),
            ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_CREATE_SYNCHRONIZED_RECORD(&none, 2, "a.mp4", Share, 0, "b.ts", &none, 0),
            ORVA_STATUS_INVALID_ARGUMENT);
  // The refused creation must not have left a usable handle in `group`.
  EXPECT_EQ(Start(), ORVA_STATUS_INVALID_ARGUMENT);

  // The directory `no` doesn't exist, so no writer can open, neither for one shared file nor for
  // two.
  for (const char* secondName : {"no/a.mp4", "no/b.mp4"}) {
    ASSERT_EQ(Create(directory.File("no/a.mp4"), directory.File(secondName)), 0u);
    EXPECT_EQ(Start(), ORVA_STATUS_NO_WRITER);
  }
  second.Set({.video = ORVA_VIDEO_H265}); // this also shows that the failed starts have left it stopped
  ASSERT_EQ(Create(path, path), 0u);
  EXPECT_EQ(Start(), ORVA_STATUS_INVALID_ARGUMENT) << "one file can't take two codecs";
  EXPECT_EQ(directory.Names(), std::vector<std::string>());
}

TEST_F(Group, UnusedSlotsAndMembersThatFailAreLeftOut) {
  second.Set({.width = 0});
  const char* name = path.c_str();
  // Only `first` can record here: the first slot is unused, `second` has no width, and the last
  // entry has the number 99. The creation still succeeds.
  ASSERT_EQ(ORVA_CREATE_SYNCHRONIZED_RECORD(&group, 4, name, ORVA_MEMBER_NONE, 0, name, Share, second.number, name,
                                            Share, first.number, "ends.the.list", Share, 99),
            0u);
  ASSERT_EQ(Start(), 0u);
  first.Feed(0, 10);
  ORVA_DESTROY_SYNCHRONIZED_RECORD(std::exchange(group, nullptr)); // there was no stop
  // The recorder must go on accepting frames after its group is gone, and frame 10 must not show
  // up in the file.
  first.Feed(10, 1);
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, 10));
}

TEST_F(Group, ItsEndSparesARecordingThatAMemberHasBegunSince) {
  const std::string alone = directory.File("alone.mp4");
  std::function<void()> inCallback;
  second.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [&](double, uint8_t* data, uint32_t, uint32_t) {
    // The exchange empties `inCallback` before the call, so it runs once, while the returned
    // temporary keeps the closure alive until it is done.
    if (data && inCallback) std::exchange(inCallback, nullptr)();
  });
  for (const bool stopsFromCallback : {false, true}) {
    SCOPED_TRACE(stopsFromCallback);
    ASSERT_EQ(Create(path, path), 0u);
    ASSERT_EQ(Start(), 0u);
    Feed(0, 3);
    // In one round `second` begins its own recording while the group still runs, in the other just
    // after the group was told to stop.
    inCallback = [&] {
      if (stopsFromCallback) ORVA_STOP_SYNCHRONIZED_RECORD(group, 1, 0);
      EXPECT_EQ(second.Start(alone), 0u);
    };
    second.FeedFrame(1003);
    // The first of these joins the one of the callback.
    for (int stops = stopsFromCallback ? 2 : 0; stops; --stops)
      EXPECT_EQ(ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongWait), 0u);
    // `group` keeps the dead handle on purpose: the pause must refuse it, and the next `Create`
    // passes it to the destroy function once more.
    ASSERT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(group), 0u);
    EXPECT_EQ(ORVA_PAUSE_SYNCHRONIZED_RECORD(group), ORVA_STATUS_INVALID_ARGUMENT);
    EXPECT_TRUE(Plays(ReadMediaFile(path), 2, 2));
    // Neither the stops nor the destroy of the group may have ended the member's own recording.
    ASSERT_TRUE(second.IsStarted());
    second.Feed(0, 5);
    second.Stop();
    EXPECT_EQ(ReadMediaFile(alone).video.at(0).Numbers(), Counting(0, 5));
  }
}

TEST_F(Group, ItsFileIsFinishedWhenTheHostExits) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The last argument forbids overwriting. The parent sets its own path, the child inherits it and
  // keeps it, and so both use the same `name`.
  setenv("GROUP_FILE", path.c_str(), 0); // the child runs the test anew, with a directory of its own
  const std::string name = std::getenv("GROUP_FILE");
  const auto recordAndExit = [&] {
    // `std::exit` doesn't run the destructor of the fixture, so the child has to remove its own
    // directory. `name` lies in the parent's.
    std::filesystem::remove_all(std::filesystem::path(path).parent_path());
    Create(name, name);
    Start();
    Feed(0, 10);
    std::exit(0);
  };
  EXPECT_EXIT(recordAndExit(), testing::ExitedWithCode(0), "");
  // Otherwise a repeated run in this process would keep the old path.
  unsetenv("GROUP_FILE");
  const MediaFile file = ReadMediaFile(name);
  ASSERT_TRUE(Plays(file, 2, 2));
  EXPECT_EQ(file.video[1].Numbers(), Counting(1000, 10));
}

// As when a serial line says that a meeting is over.
TEST_F(Group, ACallbackOfAnotherObjectGetsTheWholeFileAndMayBeginTheNext) {
  // This recorder is not a member of the group, so a waiting stop inside its callback can
  // complete.
  Recorder other{22};
  int calls = 0;
  std::atomic<int> snapshots = 0;
  other.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [&](double, uint8_t* data, uint32_t, uint32_t) {
    if (!data) return;
    ++calls;
    EXPECT_EQ(ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongWait), 0u);
    EXPECT_TRUE(Plays(ReadMediaFile(path), 2, 2));
    // The report sleeps 300 ms, so a count of 1 shows that the stop waited for it.
    EXPECT_EQ(snapshots, 1);
    EXPECT_EQ(Start(), 0u);
  });
  ASSERT_EQ(Create(path, path), 0u);
  ASSERT_EQ(Start(Direct | ORVA_RECORD_DISPLAY), 0u);
  second.OrderSlowSnapshots(1, directory, snapshots);
  Feed(0, 5);
  ASSERT_EQ(other.Start(directory.File("other.mp4")), 0u);
  other.FeedFrame(0);
  EXPECT_EQ(calls, 1);
}

TEST_F(Group, AMembersCallbackMayStopAndDestroyIt) {
  std::atomic<bool> hasEnded = false;
  ASSERT_EQ(Create(path, path), 0u);
  // The handle is copied into the handler because `group` is cleared before the feeding starts. So
  // the registration has to follow the creation.
  second.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK,
            [&, doomed = group](double time, uint8_t* data, uint32_t, uint32_t) {
              if (!data) hasEnded = true;
              // Waits for frame 1004, the last one fed; the margin of 0.001 absorbs rounding. That
              // frame must still be in the file.
              if (time < second.TimeOf(1004) - 0.001) return;
              EXPECT_EQ(ORVA_STOP_SYNCHRONIZED_RECORD(doomed, 0, LongWait), 0u);
              EXPECT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(doomed), 0u);
            });
  ASSERT_EQ(Start(), 0u);
  group = nullptr;
  Feed(0, 5);
  // The file may be finished only after the callback has returned, so the test polls for it.
  ASSERT_TRUE(WaitUntil([&] { return hasEnded && ReadMediaFile(path).video.size() == 2; }));
  EXPECT_EQ(ReadMediaFile(path).video[1].Numbers(), Counting(1000, 5));
}

} // namespace
} // namespace orva::test

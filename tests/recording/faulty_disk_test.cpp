// This tests recordings on a disk that hangs or refuses something for a while, as network shares do. It hangs until the
// test heals it, so a thread that waits for the disk and should not would wait for ever.
#include "tests/support/faulty_disk.h"
#include "include/orva/editing.h"
#include "include/orva/system.h"
#include "tests/recording/host.h"

#include <filesystem>
#include <thread>
#include <utility>

namespace orva::test {
namespace {

// Members are destroyed in the reverse of their order, so the recorder goes first, while the lists
// that its callbacks write to still exist. A new member that a callback uses belongs above the
// recorder.
class OnFaultyDisk : public testing::Test {
 protected:
  void SetUp() override {
    if (!disk.IsMounted()) GTEST_SKIP() << "a file system can't be mounted here";
    recorder.On(ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK, [this](const char* name) { done.Add(name); });
    recorder.On(ORVA_REGISTER_SHARE_RECORD_FAIL_CALLBACK, [this](const char* name, uint32_t) { failed.Add(name); });
  }
  // Hands back the status, which tells a recording that lost something (ORVA_STATUS_FAILED) from
  // one that isn't finished within the limit (ORVA_STATUS_TIMED_OUT). A test that heals the disk
  // afterwards on the same thread has to pass a short limit.
  uint32_t Stop(uint32_t limit = LongWait) { return ORVA_STOP_SHARE_RECORD(recorder.number, 0, limit); }

  // Returns the numbers of all frames in the finished files, in the order of their names as they were reported.
  std::vector<int> Recorded() const {
    std::vector<int> numbers;
    for (const std::string& name : done.All()) {
      const MediaFile file = ReadMediaFile(name);
      EXPECT_TRUE(Plays(file, 1, 1)) << name;
      for (const VideoTrack& track : file.video)
        for (const int number : track.Numbers()) numbers.push_back(number);
    }
    return numbers;
  }

  FaultyDisk disk;
  Collected<std::string> done, failed;
  Recorder recorder;
};

// One case of the test below: a mask of the operations that hang, and how the file is recorded.
// With zero segmentSeconds there is one file, and with a key the frames aren't read back.
struct Hang {
  const char* name;
  uint32_t operations;
  double segmentSeconds = 0;
  const char* key = nullptr;
};
// GoogleTest finds this through the namespace of its argument; without it, a failed case would be
// named by the bytes of the struct.
void PrintTo(const Hang& hang, std::ostream* out) { *out << hang.name << " " << hang.operations; }

class HangingDisk : public OnFaultyDisk, public testing::WithParamInterface<Hang> {};
INSTANTIATE_TEST_SUITE_P(, HangingDisk,
                         testing::Values(Hang{"a.mp4", disk::All}, Hang{"a.mp4", disk::All, 0.5},
                                         Hang{"a.mp4", disk::Open, 0.5}, Hang{"a.mp4", disk::Close, 0.5},
                                         Hang{"%M.ts", disk::Rename, 0.5}, Hang{"$s.fmp4", disk::Look, 0.5},
                                         Hang{"a.ts", disk::Write, 0.5, "sesame"}, Hang{"a.avi", disk::All, 0.5}));

TEST_P(HangingDisk, CostsNoFrameAndHoldsNobodyUp) {
  const auto [name, operations, segmentSeconds, key] = GetParam();
  ASSERT_EQ(ORVA_START_SHARE_RECORD(recorder.number, disk.File(name).c_str(), Direct, 0, 0, segmentSeconds, 0, key),
            0u);
  recorder.Feed(0, 20);
  disk.Hang(operations);
  recorder.Feed(20, 50);
  EXPECT_EQ(Stop(50), ORVA_STATUS_TIMED_OUT);
  const TemporaryDirectory elsewhere;
  ASSERT_EQ(recorder.Start(elsewhere.File("next.mp4")), 0u);
  recorder.Feed(100, 10);
  recorder.Stop(); // another disk has nothing to do with it
  EXPECT_EQ(done.All().back(), elsewhere.File("next.mp4"));
  disk.Heal();

  // Half a second holds 15 frames, so the 70 frames make segments that begin at 0, 15, 30, 45 and
  // 60, the last with 10 frames. The one report more that is awaited is that of next.mp4.
  const size_t files = segmentSeconds > 0 ? 5 : 1;
  ASSERT_TRUE(WaitUntil([&] { return done.Count() == files + 1; })) << done.Count();
  EXPECT_EQ(failed.Count(), 0u);
  if (key) return;
  std::vector<int> numbers;
  // The folder is listed because a name such as %M.ts is a pattern and not what the file is called
  // in the end. The listing has no fixed order, hence the sort; the comparison with 0 to 69 then
  // finds doubled frames as well as lost ones.
  for (const auto& entry : std::filesystem::directory_iterator(disk.Stored("")))
    for (const VideoTrack& track : ReadMediaFile(entry.path()).video)
      for (const int number : track.Numbers()) numbers.push_back(number);
  std::ranges::sort(numbers);
  EXPECT_EQ(numbers, Counting(0, 70));
}

TEST_F(OnFaultyDisk, AStartWaitsForADiskOnlyForAMoment) {
  disk.Hang(disk::All);
  // The start succeeds although its file can't be opened yet, and the 30 frames are kept until the
  // disk is healed. Both calls must return by themselves, since the healing follows them on the
  // same thread.
  ASSERT_EQ(recorder.Start(disk.File("a.mp4")), 0u);
  recorder.Feed(0, 30);
  disk.Heal();
  recorder.Stop();
  EXPECT_EQ(Recorded(), Counting(0, 30));
}

// One after the other, they would wait for ten seconds.
TEST_F(OnFaultyDisk, AGroupWaitsForADiskNoLongerThanOneMember) {
  Recorder others[] = {Recorder(8), Recorder(9), Recorder(10), Recorder(11)};
  void* group = nullptr;
  ASSERT_EQ(ORVA_CREATE_SYNCHRONIZED_RECORD(&group, 5, disk.File("a.mp4").c_str(), ORVA_MEMBER_SHARE_RECORD,
                                            recorder.number, disk.File("b.mp4").c_str(), ORVA_MEMBER_SHARE_RECORD, 8,
                                            disk.File("c.mp4").c_str(), ORVA_MEMBER_SHARE_RECORD, 9,
                                            disk.File("d.mp4").c_str(), ORVA_MEMBER_SHARE_RECORD, 10,
                                            disk.File("e.mp4").c_str(), ORVA_MEMBER_SHARE_RECORD, 11),
            0u);
  disk.Hang(disk::Open);
  const auto start = std::chrono::steady_clock::now();
  ASSERT_EQ(ORVA_START_SYNCHRONIZED_RECORD(group, Direct, 0, 0, nullptr), 0u);
  // Five members that wait for ten seconds in turn wait for two each. Six lies between the two,
  // with room for a slow machine.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(6));
  disk.Heal();
  for (int frame = 0; frame < 30; ++frame) {
    recorder.Feed(frame, 1);
    for (Recorder& other : others) other.Feed(frame, 1);
  }
  EXPECT_EQ(ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongWait), 0u);
  EXPECT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(group), 0u);
  for (const char* name : {"a.mp4", "b.mp4", "c.mp4", "d.mp4", "e.mp4"})
    EXPECT_EQ(ReadMediaFile(disk.File(name)).video.at(0).Numbers(), Counting(0, 30)) << name;
}

TEST_F(OnFaultyDisk, AGroupLeavesOutAFileThatCantBeMadeAlsoBesideADiskThatHangs) {
  const TemporaryDirectory elsewhere;
  Recorder other(8);
  void* group = nullptr;
  ASSERT_EQ(
      ORVA_CREATE_SYNCHRONIZED_RECORD(&group, 2, disk.File("a.mp4").c_str(), ORVA_MEMBER_SHARE_RECORD, recorder.number,
                                      elsewhere.File("missing/b.mp4").c_str(), ORVA_MEMBER_SHARE_RECORD, other.number),
      0u);
  // Each try is a whole recording: start on a hanging disk, heal, feed, stop. The stop returns
  // zero once the file in the missing folder was left out in time. Otherwise the next try records
  // a.mp4 again from frame 0, so it holds 30 frames however many tries it took.
  EXPECT_TRUE(WaitUntil([&] { // a busy machine may need more than a second to find out
    disk.Hang(disk::Open);
    EXPECT_EQ(ORVA_START_SYNCHRONIZED_RECORD(group, Direct, 0, 0, nullptr), 0u);
    disk.Heal();
    recorder.Feed(0, 30);
    return ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongWait) == 0;
  })) << "it reports a file that was never begun";
  EXPECT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(group), 0u);
  EXPECT_EQ(ReadMediaFile(disk.File("a.mp4")).video.at(0).Numbers(), Counting(0, 30));
}

TEST_F(OnFaultyDisk, AStopKeepsItsLimitThoughTheHostStillAwaitsBytes) {
  // While the test holds this, the callback can't return, like a host that is slow to take its
  // bytes.
  std::mutex host;
  Collected<size_t> blocks; // 0: the stream has ended
  recorder.On(ORVA_REGISTER_MEDIA_SHARE_RECORD_CALLBACK, [&](double, uint8_t*, uint32_t length) {
    const std::lock_guard wait(host);
    blocks.Add(length);
  });
  const auto ends = [&] { return std::ranges::count(blocks.All(), 0u); };
  ASSERT_EQ(recorder.Start(disk.File("a.ts")), 0u);
  recorder.Feed(0, 20);
  disk.Hang(disk::All);
  recorder.Feed(20, 50);
  EXPECT_EQ(Stop(50), ORVA_STATUS_TIMED_OUT);
  EXPECT_EQ(ends(), 0);

  const TemporaryDirectory elsewhere;
  {
    const std::lock_guard guard(host); // A start makes no callback on the thread that calls it.
    // The folder is missing, so this start fails, but it still cuts off the stream of the
    // recording before it: the end reaches the callback once the lock is released, with the disk
    // still hanging. A start that waited for that end would block here, as the callback needs the
    // lock.
    EXPECT_NE(recorder.Start(elsewhere.File("missing/next.ts")), 0u);
  }
  EXPECT_TRUE(WaitUntil([&] { return ends() == 1; }));
  EXPECT_EQ(Stop(50), ORVA_STATUS_TIMED_OUT) << "the first file is still being finished";
  ASSERT_EQ(recorder.Start(elsewhere.File("next.ts")), 0u);
  EXPECT_EQ(ends(), 1);
  recorder.Feed(100, 10);
  recorder.Stop();
  EXPECT_EQ(ends(), 2);
  // Counted before the disk is healed. The first file then still gets its missing frames, up to 70
  // in all, but the host must get no more blocks for them.
  const size_t count = blocks.Count();
  disk.Heal();
  ASSERT_TRUE(WaitUntil([&] { return done.Count() == 2; }));
  EXPECT_EQ(ReadMediaFile(disk.File("a.ts")).video.at(0).Numbers(), Counting(0, 70));
  EXPECT_EQ(blocks.Count(), count) << "bytes of the first file have come after those of the second";
}

TEST_F(OnFaultyDisk, AGroupsStopKeepsItsLimitThoughTheHostStillAwaitsBytes) {
  const TemporaryDirectory elsewhere;
  const std::string name = disk.File("a.ts");
  Recorder second(8);
  recorder.On(ORVA_REGISTER_MEDIA_SHARE_RECORD_CALLBACK, [](double, uint8_t*, uint32_t) {});
  // With the same name twice, the two members share one file, which then has two video tracks.
  // With two names each has its own, and the second lies on a disk that works.
  for (const std::string& secondName : {name, elsewhere.File("b.ts")}) {
    SCOPED_TRACE(secondName);
    const bool haveOneFile = secondName == name;
    void* group = nullptr;
    ASSERT_EQ(ORVA_CREATE_SYNCHRONIZED_RECORD(&group, 2, name.c_str(), ORVA_MEMBER_SHARE_RECORD, recorder.number,
                                              secondName.c_str(), ORVA_MEMBER_SHARE_RECORD, second.number),
              0u);
    ASSERT_EQ(ORVA_START_SYNCHRONIZED_RECORD(group, Direct, 0, 0, nullptr), 0u);
    for (int frame = 0; frame < 30; ++frame) {
      if (frame == 20) disk.Hang(disk::All);
      recorder.Feed(frame, 1);
      second.Feed(frame, 1);
    }
    // Unlike the stop of a single recorder, the group's returns zero here while the disk still
    // hangs, so this status doesn't say that the files are complete.
    EXPECT_EQ(ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, 50), 0u);
    disk.Heal();
    EXPECT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(group), 0u);
    ASSERT_TRUE(WaitUntil([&] { return haveOneFile || done.Count() == 1; }));
    const MediaFile file = ReadMediaFile(name);
    ASSERT_EQ(file.video.size(), haveOneFile ? 2u : 1u);
    for (const VideoTrack& track : file.video) EXPECT_EQ(track.Numbers(), Counting(0, 30));
  }
}

// The recorder gets an hour of raw frames at once, and its queue takes some forty.
TEST_F(OnFaultyDisk, AHostThatFeedsAheadOfTimeWaitsForItAndItsOtherCallsDont) {
  constexpr size_t Frames = 60;
  constexpr int Width = 1280, Height = 720;
  const auto frame = NumberedFrame(ORVA_COLOR_YV12, Width, Height, 0, true);
  // One frame a minute makes 60 frames an hour. A YV12 frame of this size has 1280 * 720 * 3 / 2 =
  // 1,382,400 bytes, so forty of them in the queue take about 55 MB.
  recorder.Set({.width = Width, .height = Height, .frameRate = 1.0 / 60, .video = ORVA_VIDEO_RAW});
  ASSERT_EQ(recorder.Start(disk.File("a.avi"), Direct | ORVA_RECORD_VIDEO_ONLY), 0u);
  disk.Hang(disk::All);
  std::atomic<size_t> fed = 0;
  std::thread feeder([&] {
    for (; fed < Frames; ++fed)
      EXPECT_EQ(
          ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER(recorder.number, ORVA_COLOR_YV12, Width, Height,
                                                           frame.data(), LengthOf(frame), recorder.TimeOf(int(fed))),
          0u);
  });
  size_t before = 0;
  // The queue counts as full when some frames were taken and the number hasn't moved for half a
  // second. That number stays in before, to be compared after the other calls.
  EXPECT_TRUE(WaitUntil([&] {
    before = fed;
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    return before && fed == before;
  }));
  const uint8_t data[4] = {};
  EXPECT_EQ(ORVA_SET_METADATA_SHARE_RECORD_HEADER(recorder.number, "a", nullptr, nullptr, nullptr, nullptr, nullptr),
            0u);
  EXPECT_EQ(ORVA_SET_METADATA_SHARE_RECORD_DATA_BUFFER(recorder.number, data, sizeof data, 0, 0), ORVA_STATUS_FAILED);
  EXPECT_EQ(ORVA_SNAPSHOT_SHARE_RECORD_BMP(recorder.number, disk.File("a.bmp").c_str(), /*oneAFrame=*/1, 0), 0u);
  EXPECT_EQ(ORVA_SEGMENT_SHARE_RECORD(recorder.number), 0u);
  EXPECT_EQ(fed, before) << "a call has waited until the feeder gave up";
  // The feeder waits for room in the queue, so the disk has to be healed before the join.
  disk.Heal();
  feeder.join();
  recorder.Stop();
  EXPECT_EQ(failed.Count(), 0u);
  size_t recorded = 0;
  for (const std::string& name : done.All()) recorded += ReadMediaFile(name).video.at(0).frames.size();
  EXPECT_EQ(recorded, Frames);
}

// As long as the disk hangs here, it may also take to encode an image of that size.
TEST_F(OnFaultyDisk, AStopWaitsForAVeryLargeSnapshot) {
  ASSERT_EQ(recorder.Start("", DirectPreview), 0u);
  disk.Hang(disk::All);
  ASSERT_EQ(ORVA_SNAPSHOT_SHARE_RECORD_JPG_EX(recorder.number, disk.File("a.jpg").c_str(), 0, 0, 0, 0, 7680, 4320, 50,
                                              /*oneAFrame=*/1, 0),
            0u);
  recorder.FeedFrame(0);
  // The stop blocks this thread, so another one heals the disk. A jthread joins when it leaves the
  // scope, which is before the fixture and its disk are gone.
  std::jthread healer([this] {
    std::this_thread::sleep_for(std::chrono::seconds(3));
    disk.Heal();
  });
  EXPECT_EQ(Stop(), 0u);
  EXPECT_EQ(ReadMediaFile(disk.Stored("a.jpg")).video.at(0).first.width, 7680);
}

TEST_F(OnFaultyDisk, AThumbnailOnADiskThatHangsHoldsUpNoFrame) {
  const TemporaryDirectory elsewhere;
  const std::string thumbnail = disk.File("a.jpg");
  ASSERT_EQ(recorder.Start(elsewhere.File("a.mp4")), 0u);
  disk.Hang(disk::All);
  std::thread header([&] {
    ORVA_SET_METADATA_SHARE_RECORD_HEADER(recorder.number, "title", nullptr, nullptr, nullptr, nullptr,
                                          thumbnail.c_str());
  });
  // Makes sure that the thumbnail has run into the hanging disk; frames fed before that would
  // prove nothing.
  EXPECT_TRUE(disk.WaitForFault());
  recorder.Feed(0, 10); // it would wait for ever
  disk.Heal();
  header.join();
  recorder.Stop();
  EXPECT_EQ(Recorded(), Counting(0, 10));
}

TEST_F(OnFaultyDisk, ADatabaseOnADiskThatHangsHoldsUpNeitherObjectsNorStops) {
  // The configuration isn't tied to one recorder, so the test switches the database off again at
  // its end, lest later tests go on using this disk.
  const auto use = [](int32_t usesDatabase, const char* path) {
    ORVA_SET_SYSTEM_CONFIGURATION(1, 1, 1, 1, 1, 3000, usesDatabase, path, 0, 1, 0, 1, 1, nullptr, nullptr, 0, 1, 0, 0,
                                  0, 1000, 0, 0, 0, 0);
  };
  const TemporaryDirectory elsewhere;
  use(1, disk.File("list.db3").c_str());
  for (const char* name : {"a.mp4", "b.mp4"}) { // the database is closed behind the one, and opened for the other
    ASSERT_EQ(recorder.Start(elsewhere.File(name)), 0u);
    disk.Hang(disk::All);
    recorder.Feed(0, 10);
    recorder.Stop();
  }
  disk.Heal();
  use(0, nullptr);
  EXPECT_EQ(Recorded().size(), 20u);
}

TEST_F(OnFaultyDisk, ARefusedWriteCostsNothing) {
  for (const char* name : {"a.mp4", "a.avi", "a.ts", "a.m3u8", "a.asf", "a.fmp4"}) {
    SCOPED_TRACE(name);
    ASSERT_EQ(recorder.Start(disk.File(name)), 0u);
    recorder.Feed(0, 40);
    // The next three writes are refused, and then the disk works again without a Heal, so the
    // writer has to repeat them until they get through.
    disk.Fail(disk::Write, EIO, 3);
    recorder.Feed(40, 60);
    recorder.Stop();
    EXPECT_TRUE(disk.WaitForFault());
    const MediaFile file = ReadMediaFile(disk.File(name));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 100));
  }
  EXPECT_EQ(failed.Count(), 0u);
}

TEST_F(OnFaultyDisk, AWriteThatIsRefusedJustBeforeAPieceEndsCostsNothing) {
  constexpr int FramesOfAPiece = 60;
  ASSERT_EQ(recorder.Start(disk.File("a.m3u8"), Direct | ORVA_RECORD_VIDEO_ONLY), 0u);
  for (int frame = 0; frame < FramesOfAPiece; ++frame) recorder.FeedFrame(frame);
  uintmax_t size = 0;
  ASSERT_TRUE(WaitUntil([&] { // all is written but the last frame, which waits for the next
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    // The exchange stores the new size and returns the former one, so the wait ends when the file
    // isn't empty and hasn't grown for 200 milliseconds.
    const uintmax_t before = std::exchange(size, std::filesystem::file_size(disk.Stored("a_0.ts")));
    return size && size == before;
  }));
  // Set now, the refusal meets what frame 60 sets off: the writing of the first piece's last frame
  // and the end of that piece.
  disk.Fail(disk::Write, EIO, 3);
  for (int frame = FramesOfAPiece; frame < 80; ++frame) recorder.FeedFrame(frame);
  recorder.Stop();
  EXPECT_TRUE(disk.WaitForFault());
  EXPECT_EQ(ReadMediaFile(disk.File("a.m3u8")).video.at(0).Numbers(), Counting(0, 80));
}

TEST_F(OnFaultyDisk, AFailSafeCopyGoesOnAfterASyncThatFails) {
  const TemporaryDirectory elsewhere;
  Recorder copy(8);
  void* growing = nullptr;
  ASSERT_EQ(ORVA_START_TIMESHIFT_SHARE_RECORD(recorder.number, elsewhere.File("a.mp4").c_str(), &growing, Direct, 0, 0,
                                              nullptr),
            0u);
  // The copy is fed no frames of its own but takes them from the growing file, whose handle the
  // timeshift recording has filled in. That one therefore has to start first.
  ASSERT_EQ(ORVA_START_FAILSAFE_SHARE_RECORD(copy.number, disk.File("copy.mp4").c_str(), recorder.number, growing,
                                             /*seconds=*/1, nullptr),
            0u);
  disk.Fail(disk::Sync, EIO, 10);
  recorder.Feed(0, 100);
  recorder.Stop();
  copy.Stop();
  EXPECT_TRUE(disk.WaitForFault());
  EXPECT_EQ(ReadMediaFile(disk.File("copy.mp4")).video.at(0).Numbers(), Counting(0, 100));
}

// A wait for each packet would take an hour.
TEST_F(OnFaultyDisk, AFileWhoseShareStaysAwayIsGivenUpSoonAfterItsStop) {
  ASSERT_EQ(recorder.Start(disk.File("a.mp4")), 0u);
  recorder.Feed(0, 30);
  // Without a count the refusal lasts until a Heal, and none follows here. The stop has to end by
  // giving up, with ORVA_STATUS_FAILED and not with a timeout.
  disk.Fail(disk::Write | disk::Sync, EHOSTDOWN);
  recorder.Feed(30, 150);
  EXPECT_EQ(Stop(), ORVA_STATUS_FAILED);
}

// The host may delete the source then.
TEST_F(OnFaultyDisk, ACopyIsStoredWhenItsCallSucceeds) {
  const TemporaryDirectory directory;
  const std::string source = directory.File("source.mp4"), copy = disk.File("copy.mp4");
  ASSERT_EQ(recorder.Start(source), 0u);
  recorder.Feed(0, 50);
  recorder.Stop();
  // The writes succeed and just the sync fails, so this finds a call that reports success for data
  // that may still be lost.
  disk.Fail(disk::Sync, EIO);
  EXPECT_EQ(ORVA_REPAIR_FILE(source.c_str(), copy.c_str()), ORVA_STATUS_FAILED);
  EXPECT_EQ(ORVA_MERGE_FILES(source.c_str(), source.c_str(), copy.c_str(), nullptr), ORVA_STATUS_FAILED);
  // FUSE closes a file in the background, and keeps one that was deleted meanwhile under another name until then.
  EXPECT_TRUE(WaitUntil([&] { return std::filesystem::is_empty(disk.Stored("")); }));
  disk.Heal();
  EXPECT_EQ(ORVA_REPAIR_FILE(source.c_str(), copy.c_str()), 0u);
}

TEST_F(OnFaultyDisk, ASegmentThatIsRefusedOnceCostsNothing) {
  // Ten frames are in the first file when the refusal is set, so it meets the opening of the next
  // one: at frame 15 with segments of half a second, at frame 60 with the two seconds of a
  // playlist.
  for (const auto& [name, segmentSeconds] : {std::pair("a.mp4", 0.5), std::pair("a.m3u8", 0.0)}) {
    SCOPED_TRACE(name);
    done.Clear();
    ASSERT_EQ(recorder.Start(disk.File(name), Direct, segmentSeconds), 0u);
    recorder.Feed(0, 10);
    disk.Fail(disk::Open, EIO, 1);
    recorder.Feed(10, 80); // a playlist's segments have two seconds
    recorder.Stop();
    EXPECT_TRUE(disk.WaitForFault());
    EXPECT_EQ(failed.Count(), 0u);
    EXPECT_EQ(Recorded(), Counting(0, 90));
  }
}

// There may be thousands of them, on a network share.
TEST_F(OnFaultyDisk, TheSegmentsOfAReplacedRecordingDontHoldUpTheFirstFile) {
  const auto record = [&](int firstFrame) {
    ASSERT_EQ(recorder.Start(disk.File("a.mp4"), Direct, 0.5), 0u);
    recorder.Feed(firstFrame, 45);
  };
  record(0);
  recorder.Stop();
  disk.Hang(disk::Rename);
  record(100);
  // The renaming of the old segments hangs, yet the new a.mp4 must already be complete with frames
  // 100 to 114. Before its end is written it may have no readable track, hence the test for an
  // empty list.
  EXPECT_TRUE(WaitUntil([&] {
    const MediaFile file = ReadMediaFile(disk.Stored("a.mp4"));
    return !file.video.empty() && file.video[0].Numbers() == Counting(100, 15);
  }));
  disk.Heal();
  recorder.Stop();
  // Each run made three files of 15 frames. Frames 15 to 44 of the first run must have survived in
  // the two files with "old" in their names, beside 115 to 144 of the second.
  for (const auto& [name, firstFrame] :
       {std::pair{"a.1.mp4", 115}, {"a.2.mp4", 130}, {"a.old.1.mp4", 15}, {"a.old.2.mp4", 30}})
    EXPECT_EQ(ReadMediaFile(disk.Stored(name)).video.at(0).Numbers(), Counting(firstFrame, 15)) << name;
}

TEST_F(OnFaultyDisk, AFileGetsTheTimeOfItsCloseThoughThatIsRefusedOnce) {
  ASSERT_EQ(recorder.Start(disk.File("%Y.mp4")), 0u);
  recorder.Feed(0, 10);
  // A file recorded under a pattern gets its final name by a rename when it is closed. If that is
  // refused once and %Y.mp4 is gone nevertheless, it was tried again.
  disk.Fail(disk::Rename, EIO, 1);
  recorder.Stop();
  EXPECT_TRUE(disk.WaitForFault());
  EXPECT_FALSE(std::filesystem::exists(disk.Stored("%Y.mp4")));
}

TEST_F(OnFaultyDisk, AFileGoesOnAtAKeyFrameOnceTheDiskTakesItAgain) {
  for (const char* name : {"a.mp4", "a.avi", "a.asf", "a.flv", "a.fmp4"}) {
    SCOPED_TRACE(name);
    ASSERT_EQ(recorder.Start(disk.File(name)), 0u);
    int fed = 0;
    const size_t before = failed.Count();
    // Feeds one frame with its sound and tells whether a failure was reported meanwhile. As the
    // condition of the waits below, it keeps the recording fed while they wait.
    const auto isLost = [&] {
      const size_t before = failed.Count();
      recorder.FeedFrame(fed), recorder.FeedAudio(fed), ++fed;
      return failed.Count() > before;
    };
    ASSERT_TRUE(WaitUntil([&] { return isLost() || std::filesystem::file_size(disk.Stored(name)) > 20000; }));
    EXPECT_EQ(failed.Count(), before);
    disk.Fail(disk::Write, ENOSPC);
    ASSERT_TRUE(WaitUntil(isLost));
    disk.Heal();
    ASSERT_TRUE(WaitUntil([&] { return !isLost(); }));
    for (int i = 0; i < 60; ++i) isLost();
    EXPECT_EQ(Stop(), ORVA_STATUS_FAILED);
    const MediaFile file = ReadMediaFile(disk.File(name));
    ASSERT_TRUE(Plays(file, 1, 1));
    const std::vector<int> numbers = file.video[0].Numbers();
    // The file begins with the first frame and ends with the last one fed but has fewer than were
    // fed, so the gap lies in between. Sound and picture must still end within a tenth of a second
    // of each other, so the gap may not shift them apart.
    EXPECT_EQ(numbers.front(), 0);
    EXPECT_EQ(numbers.back(), fed - 1);
    EXPECT_LT(numbers.size(), size_t(fed));
    EXPECT_NEAR(file.audio[0].endTime, file.video[0].frames.back().time, 0.1);
  }
}

TEST_F(OnFaultyDisk, ASegmentOnAFullDiskIsFinishedOnceThatHasSpaceAgain) {
  // The first segment has frames 0 to 14. From 14 on, the disk is full for its last frame and its
  // end; from 0 on, it is full before the start, and the whole segment has to wait.
  for (const auto& [name, fullFrom] : {std::pair{"a.mp4", 14}, {"a.m3u8", 14}, {"b.mp4", 0}, {"b.m3u8", 0}}) {
    SCOPED_TRACE(name);
    if (!fullFrom) disk.Fail(disk::Write, ENOSPC);
    ASSERT_EQ(recorder.Start(disk.File(name), Direct, 0.5), 0u);
    recorder.Feed(0, fullFrom);
    disk.Fail(disk::Write, ENOSPC);
    recorder.Feed(fullFrom, 44 - fullFrom);
    EXPECT_TRUE(disk.WaitForFault());
    std::this_thread::sleep_for(std::chrono::seconds(1)); // the file that is being written has given up by now
    disk.Heal();
    Stop();
    const MediaFile file = ReadMediaFile(disk.File(name));
    ASSERT_EQ(file.video.size(), 1u);
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 15));
  }
}

// Segments of half a second are over before their disk has refused anything.
TEST_F(OnFaultyDisk, WhatADiskThatStaysFullHasNotTakenIsReportedAsLostAndNotAsDone) {
  for (const std::string extension : {"mp4", "avi", "fmp4", "ts", "m3u8"}) {
    SCOPED_TRACE(extension);
    done.Clear(), failed.Clear();
    ASSERT_EQ(recorder.Start(disk.File("a." + extension), Direct, 0.5), 0u);
    recorder.Feed(0, 20);
    ASSERT_TRUE(WaitUntil([&] { return done.Count() == 1; })); // the second segment may have taken a few frames
    disk.Fail(disk::Write, ENOSPC);
    for (int fed = 20; fed < 75; ++fed) recorder.FeedFrame(fed), recorder.FeedAudio(fed);
    EXPECT_EQ(Stop(), ORVA_STATUS_FAILED);
    disk.Heal();
    // The 75 frames make five segments. The second, a.1, had begun before the disk was full and
    // may have kept some frames, so the checks begin with a.2, which starts at frame 30.
    for (const char* number : {"2", "3", "4"}) {
      const std::string name = disk.File("a." + std::string(number) + "." + extension);
      EXPECT_TRUE(std::ranges::count(failed.All(), name)) << name;
      EXPECT_FALSE(std::ranges::count(done.All(), name)) << name;
      EXPECT_FALSE(std::filesystem::exists(name)) << name;
    }
    EXPECT_EQ(ReadMediaFile(disk.File("a." + extension)).video.at(0).Numbers(), Counting(0, 15));
  }
}

TEST_F(OnFaultyDisk, APlaylistThatFoundNoSpaceAtItsStartTakesItBeforeItsSegments) {
  disk.Fail(disk::Write, ENOSPC, /*times=*/10); // as often as it is tried
  ASSERT_EQ(recorder.Start(disk.File("a.m3u8")), 0u);
  recorder.Feed(0, 30);
  // Thirty frames last one second, less than a segment of two, so the playlist must be there
  // before the first segment is over.
  EXPECT_TRUE(WaitUntil([&] { return !ReadFile(disk.Stored("a.m3u8")).empty(); }));
  recorder.Stop();
}

TEST_F(OnFaultyDisk, AnIndexIsWrittenWhenTheDiskWorksAgainAtTheStop) {
  ASSERT_EQ(recorder.Start(disk.File("a.mp4")), 0u);
  recorder.Feed(0, 60);
  disk.Fail(disk::Write, EIO);
  int fed = 60;
  ASSERT_TRUE(WaitUntil([&] {
    recorder.FeedFrame(fed), recorder.FeedAudio(fed), ++fed;
    return failed.Count() > 0;
  }));
  disk.Heal();
  EXPECT_EQ(Stop(), ORVA_STATUS_FAILED);
  // How many frames reach the disk before it refuses isn't fixed, so half of the 60 fed until then
  // are asked for. That the file can be read at all shows that its index was written, as an MP4
  // file can't be played without one.
  EXPECT_GE(ReadMediaFile(disk.File("a.mp4")).video.at(0).frames.size(), 30u);
}

} // namespace
} // namespace orva::test

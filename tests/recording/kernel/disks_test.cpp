// This tests recordings on real file systems: what was reported as complete is on the disk, and what can be kept is.
#include "tests/recording/host.h"
#include "tests/recording/kernel/mounted_disk.h"
#include "tests/support/child_process.h"
#include "tests/support/paths.h"

#include <filesystem>
#include <fstream>
#include <thread>

namespace orva::test {
namespace {

// Starts three recorders on a small mounted disk, feeds them at the pace of a clock, takes the
// disk away and reads back what is there. Recorder i writes the file of Files[i], which Path(i)
// finds again for the reading. Start makes the folder and has to come before FeedInRealTime, and
// Stop before ExpectFrames. The suites differ in their file systems; FullDisk starts its recorders
// itself, as it needs other formats.
struct File {
  const char *name, *key;
};
constexpr File Files[] = {{"a.mp4", nullptr}, {"b.ts", nullptr}, {"c.m3u8", "sesame"}};

// Without KVM the machine encodes no more than this in real time.
constexpr int FrameRate = 10;
constexpr Formats Light = {.frameRate = FrameRate, .gop = FrameRate / 2, .channels = 1};

class Disks : public testing::TestWithParam<FileSystem> {
 protected:
  // A second start in the same test appends again, so "new" is followed by "newnew" and the files
  // of the first round stay untouched.
  void Start() {
    folder += "new"; // the disk has to store it, too
    std::filesystem::create_directory(disk.File(folder));
    for (size_t i = 0; i < std::size(Files); ++i)
      ASSERT_EQ(ORVA_START_SHARE_RECORD(recorders[i].number, Path(i).c_str(), Direct, 0, 0, 0, 0, Files[i].key), 0u);
  }
  std::string Path(size_t index) const { return disk.File(folder + "/" + Files[index].name); }
  // Deadlines are counted from the start, so one slow Feed doesn't push back all later frames:
  // frame 14 is due after 1.4 s, and a call for 15 frames returns then.
  void FeedInRealTime(int first, int count) {
    const auto start = std::chrono::steady_clock::now();
    for (int index = 0; index < count; ++index) {
      for (Recorder& recorder : recorders) recorder.Feed(first + index, 1);
      std::this_thread::sleep_until(start + std::chrono::milliseconds(index * 1000 / FrameRate));
    }
  }
  std::vector<uint32_t> Stop() {
    std::vector<uint32_t> results;
    for (const Recorder& recorder : recorders) results.push_back(ORVA_STOP_SHARE_RECORD(recorder.number, 0, LongWait));
    return results;
  }
  void ExpectFrames(int count) const {
    for (size_t i = 0; i < std::size(Files); ++i) {
      const MediaFile file = ReadMediaFile(Path(i));
      ASSERT_TRUE(Plays(file, 1, 1)) << Path(i);
      EXPECT_EQ(file.video[0].Numbers(), Counting(0, count)) << Path(i);
    }
  }

  // Its type makes std::vector(3, Done) a vector of uint32_t, like the one that Stop returns.
  static constexpr uint32_t Done = 0;
  // Members are destroyed from the last to the first, so the recorders go before the disk is
  // unmounted.
  MountedDisk disk{GetParam()};
  std::string folder;
  Recorder recorders[std::size(Files)] = {Recorder(1, Light), Recorder(2, Light), Recorder(3, Light)};
};
std::string NameOf(const testing::TestParamInfo<FileSystem>& info) { return info.param.name; }

class Stick : public Disks {};
INSTANTIATE_TEST_SUITE_P(, Stick, testing::Values(Ext4, Exfat, Fat32, Ntfs), NameOf);

TEST_P(Stick, HasAllThatWasStoppedWhenItIsPulledOut) {
  Start();
  FeedInRealTime(0, 15);
  EXPECT_EQ(Stop(), std::vector(3, Done));
  // Nothing is flushed between the stop and this, so a stop that reports success must have left
  // everything on the disk.
  disk.PullOut();
  disk.Insert();
  ExpectFrames(15);

  Start();
  FeedInRealTime(0, 25);
  std::this_thread::sleep_for(std::chrono::seconds(3)); // until the disk has the list with the first piece
  disk.PullOut();
  EXPECT_EQ(Stop(), std::vector<uint32_t>(3, ORVA_STATUS_FAILED));
  disk.Insert();
  std::ofstream(Path(2), std::ios::app) << "#EXT-X-ENDLIST\n"; // else players wait for more
  EXPECT_EQ(ReadMediaFile(Path(2)).video.at(0).Numbers(), Counting(0, 20)) << "its first piece was listed";
}

class FullDisk : public Disks {};
INSTANTIATE_TEST_SUITE_P(, FullDisk, testing::Values(Ext4, Exfat, Fat32, Ntfs, Smb, Nfs), NameOf);

TEST_P(FullDisk, LeavesSpaceForAnIndexAlsoBesideARecordingThatNeedsNone) {
  Recorder &whole = recorders[0], &growing = recorders[1];
  void* file = nullptr;
  for (Recorder* recorder : {&whole, &growing})
    recorder->Set({.colorSpace = ORVA_COLOR_YUY2, .width = 640, .height = 480, .video = ORVA_VIDEO_RAW});
  ASSERT_EQ(whole.Start(disk.File("a.mov")), 0u);
  ASSERT_EQ(ORVA_START_TIMESHIFT_SHARE_RECORD(growing.number, disk.File("b.mov").c_str(), &file, Direct, 0, 0, nullptr),
            0u);
  // A frame has 640 * 480 * 2 = 614,400 bytes, so both files together ask for about 123 MB. The
  // disk fills up on the way, so no result is checked here.
  for (int frame = 0; frame < 100; ++frame)
    for (Recorder* recorder : {&whole, &growing}) recorder->FeedFrame(frame), recorder->FeedAudio(frame);
  for (const Recorder* recorder : {&whole, &growing})
    EXPECT_EQ(ORVA_STOP_SHARE_RECORD(recorder->number, 0, LongWait), ORVA_STATUS_FAILED);
  EXPECT_GE(ReadMediaFile(disk.File("a.mov")).video.at(0).frames.size(), 10u) << "the other one may get more space";
}

class Share : public Disks {};
INSTANTIATE_TEST_SUITE_P(, Share, testing::Values(Smb, Nfs), NameOf);

TEST_P(Share, MayBeAwayForAWhileAndKeepsOtherProcessesFromTheName) {
  Start();
  FeedInRealTime(0, 10);
  ChildProcess other(BuildPath("tests/recording/plain_host YUY2 ") + Path(0) + " 3");
  EXPECT_NE(other.Wait(), 0) << other.Output();
  EXPECT_FALSE(ReadFile(Path(1)).empty()) << "nobody can read it while it grows";
  disk.LoseReach(10);
  // These frames take about 12 s, so the share is back before the stop. The other process had to
  // run earlier, as starting one now would wait for the share.
  FeedInRealTime(10, 120);
  EXPECT_EQ(Stop(), std::vector(3, Done));
  ExpectFrames(130);
}

} // namespace
} // namespace orva::test

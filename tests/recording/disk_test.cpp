// This tests recordings whose disk fills up or whose directory goes away: what is lost is reported, and what can go on
// does.
#include "tests/recording/host.h"
#include "tests/support/file_size_limit.h"

#include <filesystem>
#include <fstream>

namespace orva::test {
namespace {

class Disk : public testing::Test {
 protected:
  Disk() {
    std::filesystem::create_directory(inner);
    recorder.On(ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK, [this](const char* name) { done.Add(name); });
    recorder.On(ORVA_REGISTER_SHARE_RECORD_FAIL_CALLBACK, [this](const char* name, uint32_t) { failed.Add(name); });
  }
  // Hands the status to the test, as many of the tests here expect the stop to fail.
  uint32_t Stop() { return ORVA_STOP_SHARE_RECORD(recorder.number, 0, LongWait); }

  // Returns whether a loss was reported meanwhile. The file's thread may lag behind.
  bool FeedAndLose(int count) {
    // The end is worked out once from fed, which lives on between calls, so the numbers have no
    // gaps: calls with 10 and 10 feed frames 0 to 9 and 10 to 19.
    const size_t before = failed.Count();
    for (const int end = fed + count; fed < end; ++fed) recorder.FeedFrame(fed), recorder.FeedAudio(fed);
    return failed.Count() > before;
  }

  const TemporaryDirectory directory;
  const std::string inner = directory.File("inner");
  // The callbacks add to these lists, so they are declared before the recorder and are still there
  // while it is destroyed.
  Collected<std::string> done, failed;
  Recorder recorder;
  int fed = 0;
};

TEST_F(Disk, AStopReportsASegmentThatCouldNotBeOpened) {
  ASSERT_EQ(recorder.Start(inner + "/a.mp4", Direct, 0.5), 0u);
  EXPECT_FALSE(FeedAndLose(10));
  // A file that is open can still be written after its directory was renamed, so the first segment
  // gets its full 15 frames, half a second at 30 a second. The next one has to be opened by its
  // path and fails.
  std::filesystem::rename(inner, directory.File("moved"));
  FeedAndLose(10); // a segment begins once the audio has come to it, too
  EXPECT_TRUE(WaitUntil([&] { return failed.Count() > 0; })) << "the file's thread has not told that it can't";
  FeedAndLose(10); // tells it as well, unless the last frame has already
  EXPECT_FALSE(FeedAndLose(45)) << "each key frame tries another segment, but the host knows already";
  std::filesystem::create_directory(inner);
  EXPECT_FALSE(FeedAndLose(10));
  EXPECT_EQ(Stop(), ORVA_STATUS_FAILED);
  EXPECT_EQ(failed.All(), std::vector<std::string>(failed.Count())) << "what was lost is in no file";
  EXPECT_EQ(ReadMediaFile(directory.File("moved/a.mp4")).video.at(0).Numbers(), Counting(0, 15));
  // 10 + 10 + 10 + 45 frames were fed before the directory came back, so the new segment begins
  // with frame 75.
  EXPECT_EQ(ReadMediaFile(inner + "/a.1.mp4").video.at(0).Numbers(), Counting(75, 10));
}

TEST_F(Disk, ADeletedFileIsReportedAsLostAndNotAsDone) {
  for (const char* name : {"/a.mp4", "/a.ts", "/a.m3u8"}) {
    for (const bool goesOn : {false, true}) {
      SCOPED_TRACE(testing::Message() << name << goesOn);
      std::filesystem::remove_all(inner);
      std::filesystem::create_directory(inner);
      ASSERT_EQ(recorder.Start(inner + name), 0u);
      EXPECT_FALSE(FeedAndLose(5));
      // The list grows over all the rounds, so only what is added from here on counts for this
      // one.
      const size_t failures = failed.Count();
      std::error_code isBusy; // a playlist may be adding a segment
      ASSERT_TRUE(WaitUntil([&] {
        std::filesystem::remove_all(inner, isBusy);
        return !isBusy;
      }));
      ASSERT_TRUE(!goesOn || WaitUntil([&] { return FeedAndLose(5); }));
      // Another file now has the recording's name. The stop must not take it for its own and
      // report the recording as done.
      if (goesOn) std::filesystem::create_directory(inner), std::ofstream(inner + name) << "another";
      EXPECT_EQ(Stop(), ORVA_STATUS_FAILED);
      ASSERT_GT(failed.Count(), failures);
      EXPECT_EQ(failed.All().back(), inner + name);
      EXPECT_EQ(done.Count(), 0u);
    }
  }
}

TEST_F(Disk, AnEmptyFileIsRemovedButNotAnotherThatHasItsNameByNow) {
  const std::string path = inner + "/a.mp4";
  // The limit stays until the test ends. It is too small for the recording, but the 7 bytes of
  // "another" fit.
  const FileSizeLimit limit(100);
  ASSERT_EQ(recorder.Start(path), 0u);
  ASSERT_TRUE(WaitUntil([&] { return FeedAndLose(5); }));
  std::filesystem::rename(inner, directory.File("moved"));
  std::filesystem::create_directory(inner);
  std::ofstream(path) << "another";
  EXPECT_EQ(Stop(), ORVA_STATUS_FAILED);
  EXPECT_EQ(std::filesystem::file_size(path), 7u);
}

TEST_F(Disk, ADeletedFileFreesItsSpaceWhileTheRecordingGoesOn) {
  const std::string first = inner + "/a.mp4";
  ASSERT_EQ(recorder.Start(first, Direct, 0.5), 0u);
  recorder.Feed(0, 40);
  ASSERT_TRUE(WaitUntil([&] { return done.Count() > 0; }));
  std::filesystem::remove(first);
  std::error_code isClosed;
  // A deleted file takes up space as long as it is open. Linux then adds a mark to the path behind
  // its descriptor, so only the beginning is compared. A descriptor may be closed meanwhile, and
  // the error code turns that into an empty path instead of an exception.
  for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd"))
    EXPECT_FALSE(std::filesystem::read_symlink(file, isClosed).string().starts_with(first));
  recorder.Stop();
}

TEST_F(Disk, TheLaterFilesOfATimeShiftCanBePlayedAfterACrashToo) {
  void* growing = nullptr;
  ASSERT_EQ(
      ORVA_START_TIMESHIFT_SHARE_RECORD(recorder.number, (inner + "/a.mp4").c_str(), &growing, Direct, 0, 0, nullptr),
      0u);
  recorder.Feed(0, 10);
  ASSERT_EQ(ORVA_SEGMENT_SHARE_RECORD(recorder.number), 0u);
  recorder.Feed(10, 80);
  const auto hasFragment = [&] {
    const std::vector<uint8_t> file = ReadFile(inner + "/a.1.mp4");
    return !std::ranges::search(file, std::string_view("moof")).empty();
  };
  // A fragment (moof) can be played without an index written at the end. It is looked for before
  // the stop, as closing the file could change what is in it.
  EXPECT_TRUE(WaitUntil(hasFragment));
  recorder.Stop();
}

TEST_F(Disk, ASnapshotThatFindsNoSpaceLeavesTheOlderOne) {
  const std::string path = inner + "/a.bmp";
  std::ofstream(path) << "older";
  ASSERT_EQ(recorder.Start("", DirectPreview), 0u);
  const FileSizeLimit limit(100);
  ASSERT_EQ(ORVA_SNAPSHOT_SHARE_RECORD_BMP(recorder.number, path.c_str(), /*oneAFrame=*/1, 0), 0u);
  recorder.FeedFrame(0);
  Stop();
  // The 5 bytes are those of "older". The single entry below shows that no half-written picture
  // was left beside it.
  EXPECT_EQ(ReadFile(path).size(), 5u);
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(inner), {}), 1);
}

struct Outage {
  const char* name;
  // With 0, the disk is full before the recording starts.
  int framesBefore;
  const char* key = nullptr;
};
// GoogleTest finds this by its name and shows the case by its file instead of the raw bytes of the
// struct.
void PrintTo(const Outage& outage, std::ostream* out) { *out << outage.name; }

class FullDisk : public Disk, public testing::WithParamInterface<Outage> {};
INSTANTIATE_TEST_SUITE_P(, FullDisk,
                         testing::Values(Outage{"a.ts", 100}, Outage{"a.m3u8", 100}, Outage{"early.ts", 0},
                                         Outage{"early.m3u8", 0}, Outage{"secret.ts", 100, "sesame"},
                                         Outage{"a.m3u8", 100, "sesame"}, Outage{"early.m3u8", 0, "sesame"}));

TEST_P(FullDisk, ATransportStreamResumesAtAKeyFrame) {
  const auto [name, framesBefore, key] = GetParam();
  std::string path = inner + "/" + name;
  // A playlist is watched through one of its segments, a transport stream through the file itself.
  const std::string first = path.ends_with(".ts") ? path : inner + "/a_1.ts";
  const auto start = [&, key = key] {
    return ORVA_START_SHARE_RECORD(recorder.number, path.c_str(), Direct, 0, 0, 0, 0, key);
  };
  // One byte leaves no room for anything new, which serves for the early cases and for playlists,
  // whose next segment is a new file.
  uintmax_t space = 1;
  if (framesBefore) {
    ASSERT_EQ(start(), 0u);
    ASSERT_FALSE(FeedAndLose(framesBefore));
    ASSERT_TRUE(WaitUntil([&] { return ReadFile(first).size() > 8000; }));
    // 1001 bytes are five packets of 188 and 61 bytes of a sixth.
    if (first == path) space = std::filesystem::file_size(path) + 1001; // a write ends in the middle of a packet
  }
  {
    const FileSizeLimit limit(space);
    ASSERT_TRUE(framesBefore || start() == 0);
    ASSERT_TRUE(WaitUntil([&] { return FeedAndLose(5); }));
    constexpr size_t KeyFrames = 4; // The retry at each may seem to succeed for a moment.
    const size_t reports = failed.Count();
    FeedAndLose(50);
    EXPECT_LE(failed.Count(), reports + KeyFrames) << "the host knows already";
  }
  // The shortage ended with the block above. These 30 frames give time for the retry, so the 90
  // after them must all be in the file, which is the least that is asked for below.
  FeedAndLose(30); // the disk may be tried again only at the second key frame
  FeedAndLose(90);
  EXPECT_EQ(Stop(), ORVA_STATUS_FAILED);

  if (key && first == path) {
    const std::string decrypt = "openssl enc -d -aes-128-ctr -pbkdf2 -iter 100000 -pass pass:sesame -in " + path;
    path = inner + "/plain.ts";
    ASSERT_EQ(std::system((decrypt + " -out " + path).c_str()), 0);
  }
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  const std::vector<DecodedFrame>& frames = file.video[0].frames;
  ASSERT_GE(frames.size(), 90u);
  EXPECT_LT(frames.size(), size_t(fed));
  EXPECT_EQ(frames[0].number == 0, framesBefore > 0);
  EXPECT_EQ(frames.back().number, fed - 1);
  for (size_t i = 1; i < frames.size(); ++i) {
    // A gap may only end at a key frame, since other frames need those that were lost. The times
    // must keep the gap: a frame numbered 60 higher comes two seconds later.
    EXPECT_TRUE(frames[i].number == frames[i - 1].number + 1 || frames[i].isKeyFrame) << frames[i].number;
    EXPECT_NEAR(frames[i].time - frames[0].time, (frames[i].number - frames[0].number) / 30.0, 0.002);
  }
  EXPECT_NEAR(file.audio[0].endTime, frames.back().time, 0.1);
}

TEST_F(Disk, AnEncryptedSegmentCanBeReadThoughTheDiskHasNoSpaceForItsLastBlock) {
  const auto record = [&](const std::string& name) {
    // The ASSERT leaves only this lambda, not the test.
    ASSERT_EQ(ORVA_START_SHARE_RECORD(recorder.number, (inner + name).c_str(), Direct, 0, 0, 0, 0, "sesame"), 0u);
    recorder.Feed(0, 30);
  };
  record("/whole.m3u8");
  recorder.Stop();
  // One byte less than the same recording needs, so that just the end of the segment doesn't fit.
  // At most one of the 30 frames may be lost by that.
  const FileSizeLimit limit(std::filesystem::file_size(inner + "/whole_0.ts") - 1);
  record("/a.m3u8");
  EXPECT_EQ(Stop(), ORVA_STATUS_FAILED);
  const MediaFile file = ReadMediaFile(inner + "/a.m3u8");
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_GE(file.video[0].frames.size(), 29u);
}

TEST_F(Disk, AKeyOfAnyLengthOpensWithOpenSsl) {
  const std::string path = inner + "/a.ts", plain = inner + "/plain.ts";
  // HMAC with SHA-256 works in blocks of 64 bytes and hashes a longer key first, so 64 and 65 take
  // different ways.
  for (const size_t length : {64, 65, 100'000}) { // lengths around one block of the hash
    const std::string key(length, 'k');
    ASSERT_EQ(ORVA_START_SHARE_RECORD(recorder.number, path.c_str(), Direct, 0, 0, 0, 0, key.c_str()), 0u);
    recorder.Feed(0, 3);
    recorder.Stop();
    // The 1 replaces the key of the round before, which would otherwise stay in the environment.
    setenv("KEY", key.c_str(), 1);
    const std::string decrypt = "openssl enc -d -aes-128-ctr -pbkdf2 -iter 100000 -pass env:KEY -in " + path;
    ASSERT_EQ(std::system((decrypt + " -out " + plain).c_str()), 0);
    // Counter mode has no padding to check, so openssl succeeds with a wrong key, too. Only
    // playing the result shows that the key was right.
    EXPECT_TRUE(Plays(ReadMediaFile(plain), 1, 1)) << length;
  }
}

} // namespace
} // namespace orva::test

// This tests numbered recordings as a host sees them: written by a recorder, listed, and played on the global clock.
#include "include/orva/jux.h"
#include "include/orva/player.h"
#include "include/orva/system.h"
#include "tests/recording/host.h"
#include "tests/support/faulty_disk.h"
#include "tests/support/no_threads.h"
#include "tests/support/process.h"

#include <sys/wait.h>

#include <csignal>

namespace orva::test {
namespace {

// Recordings go into a temporary directory of each test, together with the database that lists
// them, and are then enumerated, opened by number and played. List collects the rows as entries,
// and Player collects the numbers drawn into the decoded frames, so that a lost or repeated frame
// shows. The database setting and the global clock are shared by the whole process: the fixture
// sets the first before a test and resets the second after it. Several tests also take something
// away, such as the disk, the writing process or the threads, and check which rows and files are
// left.
struct Entry {
  uint32_t number, isBeingWritten;
  double start, stop;
  uint32_t videoFormat, width, height;
  double frameRate;
  uint32_t audioFormat, channels, bits, sampleRate;
  double seconds;
  uint32_t videoStreams, audioStreams;
};

// The next index is the number of entries so far, and the first call that doesn't succeed ends the
// list. With both times at 0 nothing is filtered out.
std::vector<Entry> List(double from = 0, double to = 0) {
  std::vector<Entry> all;
  for (Entry e; ORVA_JUX_FILE_ENUMERATION(uint32_t(all.size()), from, to, &e.number, &e.isBeingWritten, &e.start,
                                          &e.stop, nullptr, nullptr, nullptr, nullptr, &e.videoFormat, &e.width,
                                          &e.height, &e.frameRate, &e.audioFormat, &e.channels, &e.bits, &e.sampleRate,
                                          &e.seconds, &e.videoStreams, &e.audioStreams, nullptr, 0) == 0;)
    all.push_back(e);
  return all;
}

std::vector<uint32_t> Numbers(const std::vector<Entry>& entries) {
  std::vector<uint32_t> numbers;
  for (const Entry& entry : entries) numbers.push_back(entry.number);
  return numbers;
}

double Position() {
  double position = -1;
  EXPECT_EQ(ORVA_GET_GLOBAL_JUX_FILE_POSITION(&position), 0u);
  return position;
}

// The callback holds the address of this object, so it must not be moved or copied while the file
// is open. The destructor closes the file before the members that the callback fills are gone.
class Player {
 public:
  explicit Player(uint32_t number, double start = 0, double stop = 0) {
    EXPECT_EQ(ORVA_OPEN_JUX_FILE(number, &file, ORVA_ENCODER_SOFTWARE, 0, 0, 0, start, stop), 0u);
    ORVA_REGISTER_VIDEO_DECODER_FILE_CALLBACK(file, OnFrame, this);
  }
  ~Player() { ORVA_DESTROY_FILE(file); }

  Collected<int> frames;
  std::atomic<double> clockAtFirstFrame = 0;

 private:
  static uint32_t OnFrame(void*, double, uint8_t* frame, uint32_t length, void* user) {
    Player& self = *static_cast<Player*>(user);
    if (!frame) return 0;
    // The clock is stored before the frame is added, so a test that has seen a frame can rely on
    // clockAtFirstFrame.
    if (!self.frames.Count()) self.clockAtFirstFrame = Position();
    self.frames.Add(ReadNumber(ReadFrame(ORVA_COLOR_YV12, 128, 64, {frame, length})));
    return 0;
  }

  void* file = nullptr;
};

class Jux : public testing::Test {
 protected:
  Jux() { Configure(/*usesDatabase=*/1); }
  ~Jux() override {
    ORVA_STOP_GLOBAL_JUX_FILE();
    // The pace of the clock would otherwise carry over into the next test of the process.
    ORVA_SET_JUX_FILE_TIMER(1, 1);
    void* none; // a start and end of the services closes the database that an enumeration has opened
    ORVA_OPEN_JUX_FILE(999, &none, 0, 0, 0, 0, 0, 0);
  }

  void Configure(int32_t usesDatabase) const { Configure(usesDatabase, directory.File("list.db3")); }
  static void Configure(int32_t usesDatabase, const std::string& path) {
    ORVA_SET_SYSTEM_CONFIGURATION(1, 1, 1, 1, 1, 3000, usesDatabase, path.c_str(), 0, 1, 0, 1, 1, nullptr, nullptr, 0,
                                  1, 0, 0, 0, 1000, 0, 1, 0, 0);
  }
  // A failed start leaves only this helper. The test itself goes on, and is marked as failed.
  void Record(const std::string& name, int frames, const Formats& formats = {}) const {
    Recorder recorder(7, formats);
    ASSERT_EQ(recorder.Start(directory.File(name)), 0u);
    recorder.Feed(0, frames);
    recorder.Stop();
  }

  TemporaryDirectory directory;
};

TEST_F(Jux, FilesAreListedWithTheirNumbersTimesAndFormats) {
  const double before = double(std::time(nullptr));
  Record("12.JUX", 45, {.video = ORVA_VIDEO_H265, .audio = ORVA_AUDIO_MP3});
  Record("it's; --.jux", 15);
  const std::vector<Entry> entries = List();
  // The second name holds no number, so its row gets the one after 12. Its quote, semicolon and
  // dashes would upset a query that was put together from plain text.
  ASSERT_EQ(Numbers(entries), (std::vector<uint32_t>{12, 13}));
  const Entry& e = entries[0];
  EXPECT_GE(e.stop, before); // what is fed at once was there before
  EXPECT_LE(e.stop, double(std::time(nullptr) + 1));
  EXPECT_NEAR(e.seconds, 1.5, 0.1);
  EXPECT_NEAR(e.stop - e.start, e.seconds, 1e-5);
  EXPECT_EQ((std::vector{e.isBeingWritten, e.videoFormat, e.width, e.height, uint32_t(e.frameRate), e.videoStreams}),
            (std::vector<uint32_t>{0, ORVA_VIDEO_H265, 128, 64, 30, 1}));
  EXPECT_EQ((std::vector{e.audioFormat, e.channels, e.bits, e.sampleRate, e.audioStreams}),
            (std::vector<uint32_t>{ORVA_AUDIO_MP3, 2, 16, SampleRate, 1}));
  EXPECT_EQ(ReadMediaFile(directory.File("12.JUX")).video.at(0).Numbers(), Counting(0, 45));
  // The range ends halfway between the two starts, so the second recording lies outside it.
  EXPECT_EQ(Numbers(List(0, (e.start + entries[1].start) / 2)), std::vector<uint32_t>{12});
  EXPECT_TRUE(List(std::max(e.stop, entries[1].stop) + 1).empty());

  Record("13.JUX", 15); // takes the number from the older file
  Record("12.JUX", 15); // replaces its own row
  // The rows are in the order of their start, not of their numbers. The older file gave up 13 and
  // moved to 14, and 12 is last because it was recorded again.
  EXPECT_EQ(Numbers(List()), (std::vector<uint32_t>{14, 13, 12}));
  std::filesystem::remove(directory.File("13.JUX"));
  // A row whose file has been deleted is no longer listed, and its number can't be opened.
  EXPECT_EQ(Numbers(List()), (std::vector<uint32_t>{14, 12}));
  void* file = nullptr;
  EXPECT_EQ(ORVA_OPEN_JUX_FILE(13, &file, 0, 0, 0, 0, 0, 0), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_OPEN_JUX_FILE(12, &file, 0, 0, 0, 0, 0, NAN), ORVA_STATUS_INVALID_ARGUMENT);
}

TEST_F(Jux, AListMissesNothingWhileARingOfNamesIsOverwritten) {
  for (const char* name : {"1.JUX", "2.JUX", "3.JUX"}) Record(name, 5);
  // Each call moves the end of the range on by a second, as a host does that asks for everything
  // up to now. Calls with rising indexes must still count as one walk through the list.
  auto numberAt = [now = 4e9](uint32_t index) mutable { // the list reaches up to the present
    uint32_t number = 0;
    ORVA_JUX_FILE_ENUMERATION(index, 0, ++now, &number, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                              nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                              nullptr, nullptr, 0);
    return number;
  };
  EXPECT_EQ(numberAt(0), 1u);
  Record("1.JUX", 5);
  // Overwriting 1.JUX turns the list from 1, 2, 3 into 2, 3, 1. Index 1 of the new list would be 3
  // and the walk would miss 2, so it has to go on after the entry that it returned last. The
  // braces guarantee that the calls run from left to right.
  EXPECT_EQ((std::vector{numberAt(1), numberAt(2), numberAt(3), numberAt(4)}), (std::vector{2u, 3u, 1u, 0u}));
  EXPECT_EQ((std::vector{numberAt(2), numberAt(1)}), (std::vector{1u, 3u})); // out of turn, it is the place in the list
}

TEST_F(Jux, RecordingsKeepTheirNumbersWhileTheirDiskIsNotMounted) {
  std::optional<FaultyDisk> disk(std::in_place);
  if (!disk->IsMounted()) GTEST_SKIP() << "nothing can be mounted here";
  {
    // The recorder has to be gone before its disk is taken away.
    Recorder recorder(7);
    ASSERT_EQ(recorder.Start(disk->File("5.JUX")), 0u);
    recorder.Feed(0, 5);
    recorder.Stop();
  }
  // This is the counterpart: its directory is still there without the file, so its row is dropped,
  // while 5.JUX is missing along with its whole disk and keeps its row.
  Record("6.JUX", 5);
  std::filesystem::remove(directory.File("6.JUX"));
  ASSERT_EQ(umount2(disk->File("").c_str(), MNT_DETACH), 0);
  EXPECT_EQ(Numbers(List()), std::vector<uint32_t>{5});
}

TEST_F(Jux, ReadingLeavesTheDatabaseUntouched) {
  Record("1.JUX", 5);
  // The bytes are compared, so even a write that changes no row would be noticed.
  const std::vector<uint8_t> before = ReadFile(directory.File("list.db3"));
  EXPECT_EQ(List().size(), 1u);
  const Player player(1);
  EXPECT_TRUE(ReadFile(directory.File("list.db3")) == before);
}

TEST_F(Jux, SegmentsAreListedEvenWhenNobodyWaitsForThem) {
  Recorder recorder;
  ASSERT_EQ(recorder.Start(directory.File("5.JUX"), Direct, 1), 0u);
  recorder.Feed(0, 90);
  ASSERT_EQ(ORVA_STOP_SHARE_RECORD(recorder.number, 1, 0), 0u);
  // The stop returns before the segments are finished, so their rows are polled. 90 frames at 30 a
  // second make three segments of one second.
  EXPECT_TRUE(WaitUntil([] {
    const std::vector<Entry> entries = List();
    return entries.size() == 3 &&
           std::ranges::all_of(entries, [](const Entry& e) { return !e.isBeingWritten && e.seconds > 0.9; });
  }));
}

TEST_F(Jux, WithoutTheDatabaseAFileIsWrittenButNotListed) {
  Configure(/*usesDatabase=*/0);
  Record("1.JUX", 15);
  EXPECT_EQ(ReadMediaFile(directory.File("1.JUX")).video.at(0).Numbers(), Counting(0, 15));
  EXPECT_TRUE(List().empty());
  EXPECT_FALSE(std::filesystem::exists(directory.File("list.db3")));
}

TEST_F(Jux, ARowIsSettledFromTheFileAfterACrash) {
  const pid_t writer = fork();
  if (writer == 0) {
    // If the test process dies before it kills the writer, the alarm ends it. The child must never
    // return from here, or it would run the rest of the tests a second time.
    alarm(100);
    Recorder recorder;
    recorder.Start(directory.File("3.JUX"));
    recorder.Feed(0, 140);
    pause();
  }
  const bool hasGrown = WaitUntil([&] {
    if (!std::filesystem::exists(directory.File("3.JUX"))) return false; // the writer makes the database
    const std::vector<Entry> entries = List();
    // 140 frames are about 4.7 seconds, so the writer is stopped with most of them noted in its
    // row.
    return !entries.empty() && entries[0].isBeingWritten && entries[0].seconds >= 4;
  });
  kill(writer, SIGKILL);
  // The wait makes sure that the writer is gone, with its files and locks, before the row is read
  // again.
  waitpid(writer, nullptr, 0);
  ASSERT_TRUE(hasGrown);
  const Entry entry = List().at(0);
  EXPECT_FALSE(entry.isBeingWritten);
  // The row must agree with what can be read from the file, not with what was fed.
  EXPECT_NEAR(entry.seconds, double(ReadMediaFile(directory.File("3.JUX")).video.at(0).Numbers().size()) / 30, 0.1);
}

TEST_F(Jux, PlayersFollowTheGlobalClock) {
  // No file is open yet, so the clock has nothing to play.
  EXPECT_EQ(ORVA_PLAY_GLOBAL_JUX_FILE(), ORVA_STATUS_FAILED);
  Record("1.JUX", 100);
  Record("2.JUX", 30);
  const std::vector<Entry> entries = List();
  ASSERT_EQ(Numbers(entries), (std::vector<uint32_t>{1, 2}));
  // At 30 frames a second, 0.41 seconds are 12.3 frames, so the second player must begin at about
  // frame 12. The check below allows for one less.
  const double late = entries[1].start + 0.41;
  Player first(1), second(2, late);

  // While it stands, a position shows the frame of that moment, in the players that have one.
  ASSERT_EQ(ORVA_SET_GLOBAL_JUX_FILE_POSITION(entries[0].start + 0.52), 0u);
  ASSERT_TRUE(WaitUntil([&] { return first.frames.Count() == 1; }));
  // 0.52 * 30 is 15.6, which falls into frame 15.
  EXPECT_NEAR(first.frames.All()[0], 15, 1);
  EXPECT_NEAR(Position(), entries[0].start + 0.52, 1e-5);

  ASSERT_EQ(ORVA_PLAY_GLOBAL_JUX_FILE(), 0u);
  ASSERT_TRUE(WaitUntil([&] { return second.frames.Count() && second.frames.All().back() == 29; }));
  ASSERT_TRUE(WaitUntil([&] { return first.frames.All().back() == 99; }));
  EXPECT_GE(second.clockAtFirstFrame, late);
  EXPECT_GE(second.frames.All().front(), 11);
  EXPECT_TRUE(std::ranges::is_sorted(first.frames.All()));

  ASSERT_EQ(ORVA_PAUSE_GLOBAL_JUX_FILE(), 0u);
  const double paused = Position();
  EXPECT_EQ(ORVA_SET_JUX_FILE_TIMER(1, 0), ORVA_STATUS_FAILED);
  // At 500 times the pace, the 100 seconds awaited below pass in about 0.2 seconds. A change of
  // pace during a pause must not move the position.
  ASSERT_EQ(ORVA_SET_JUX_FILE_TIMER(500, 1), 0u);
  EXPECT_EQ(Position(), paused);
  ASSERT_EQ(ORVA_PLAY_GLOBAL_JUX_FILE(), 0u);
  EXPECT_TRUE(WaitUntil([&] { return Position() > paused + 100; }));
  ASSERT_EQ(ORVA_STOP_GLOBAL_JUX_FILE(), 0u);
  EXPECT_EQ(Position(), 0);
}

TEST_F(Jux, APlayerFollowsARecordingThatGoesOn) {
  Recorder recorder;
  ASSERT_EQ(recorder.Start(directory.File("1.JUX")), 0u);
  recorder.Feed(0, 60);
  ASSERT_TRUE(WaitUntil([] { return !List().empty(); }));
  Player player(1);
  const auto hasShown = [&](int frame) {
    return WaitUntil([&] { return player.frames.Count() && player.frames.All().back() >= frame; });
  };
  ASSERT_EQ(ORVA_PLAY_GLOBAL_JUX_FILE(), 0u);
  // The player is opened while the file is still being written. It has to pick up the frames that
  // are fed later, without going back to earlier ones.
  ASSERT_TRUE(hasShown(25)); // and soon all that is there
  recorder.Feed(60, 60);
  ASSERT_TRUE(hasShown(80));
  recorder.Feed(120, 30);
  recorder.Stop();
  ASSERT_TRUE(hasShown(149));
  EXPECT_TRUE(std::ranges::is_sorted(player.frames.All()));
}

// Cameras begin their files at the same moment. Each commit waits for the disk several times, so they share it.
TEST_F(Jux, ManyRecordingsAreListedWithFewWritesOfTheDatabase) {
  FaultyDisk disk;
  if (!disk.IsMounted()) GTEST_SKIP() << "nothing can be mounted here";
  // Only the database lies on the faulty disk. The recordings go to the ordinary directory and
  // aren't held up by it.
  Configure(/*usesDatabase=*/1, disk.File("list.db3"));
  const auto commits = [&] { // SQLite counts them in the header of the file
    const std::vector<uint8_t> bytes = ReadFile(disk.Stored("list.db3"));
    // These are the low 16 bits of a counter of four bytes, the highest first, which is enough for
    // a small difference.
    return bytes.at(26) * 256 + bytes.at(27);
  };
  constexpr uint32_t Cameras = 10;
  std::deque<Recorder> recorders;
  for (uint32_t camera = 0; camera < Cameras; ++camera)
    ASSERT_EQ(recorders.emplace_back(camera).Start(directory.File(std::to_string(camera) + ".JUX")), 0u);
  const int before = commits();
  // The first commit gets stuck in its sync, and the rows of the other recordings pile up behind
  // it. Once the file threads are idle, the disk is healed and the waiting rows should go out
  // together, so ten recordings cost three commits at most.
  disk.Hang(disk::Sync);
  for (Recorder& recorder : recorders) recorder.Feed(0, 20);
  ASSERT_TRUE(disk.WaitForFault());
  ASSERT_TRUE(WaitUntil([] { return BusyThreadCount("orva-file") == 0; }));
  disk.Heal();
  ASSERT_TRUE(WaitUntil([&] { return List().size() == Cameras; }));
  EXPECT_LE(commits() - before, 3);
}

TEST_F(Jux, APlayerThatCannotFollowTheRunningClockIsNotOpened) {
  Record("1.JUX", 30);
  ASSERT_EQ(ORVA_SET_GLOBAL_JUX_FILE_POSITION(List().at(0).start) | ORVA_PLAY_GLOBAL_JUX_FILE(), 0u);
  const size_t openFiles = OpenFileCount();
  void* file = nullptr;
  {
    // The limit ends with this block, so it covers the opening and nothing after it.
    const NoThreads limit;
    EXPECT_EQ(ORVA_OPEN_JUX_FILE(1, &file, ORVA_ENCODER_SOFTWARE, 0, 0, 0, 0, 0), ORVA_STATUS_NO_MEMORY);
  }
  EXPECT_EQ(file, nullptr);
  // A failed opening must give back the files that it had opened by then.
  EXPECT_LE(OpenFileCount(), openFiles); // The recording may have been closing one of its own.
}

} // namespace
} // namespace orva::test

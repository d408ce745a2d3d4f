// No recording is lost to the name of another, neither in this process nor to one of another.
#include "include/orva/editing.h"
#include "include/orva/system.h"
#include "tests/recording/host.h"
#include "tests/support/child_process.h"
#include "tests/support/forked_worker.h"
#include "tests/support/paths.h"

#include <map>
#include <regex>

namespace orva::test {
namespace {

// Records short files into a temporary directory and checks which recording is found under which
// name. The runs are fed frame numbers from different starts, such as 0, 100 and 200, so the first
// number in a file tells which run has written it. Record does a whole run from start to stop, and
// Found reads the directory back as a map from names to first numbers. Tests that have to step in
// while a file grows drive the recorder themselves.
class Names : public testing::Test {
 protected:
  void Record(const std::string& name, int firstFrame) {
    ASSERT_EQ(recorder.Start(directory.File(name)), 0u);
    recorder.Feed(firstFrame, 10);
    recorder.Stop();
  }
  // Returns the first frames of the files, by their names with a 9 for each digit of a time.
  std::map<std::string, int> Found() const {
    std::map<std::string, int> found;
    for (const std::string& name : directory.Names()) {
      const MediaFile file = ReadMediaFile(directory.File(name));
      // Eight digits in a row become DAY, so end_12345678.1.mp4 is found as end_DAY.1.mp4 on
      // whatever day the test runs.
      const std::string general = std::regex_replace(name, std::regex("\\d{8}"), "DAY");
      // A file without a readable frame counts as -1, which no expected map contains.
      found[general] = file.video.empty() || file.video[0].frames.empty() ? -1 : file.video[0].frames[0].number;
    }
    return found;
  }

  const TemporaryDirectory directory;
  Recorder recorder;
};

// Both spellings of a time are tried. Runs on one day get the same name, so the second and third
// need the numbers 1 and 2 before the extension.
TEST_F(Names, WithTimesReplaceNothing) {
  for (const char* name : {"end_%Y%M%D.mp4", "start_$Y$M$D.ts"})
    for (const int firstFrame : {0, 100, 200}) Record(name, firstFrame);
  const std::map<std::string, int> all = {{"end_DAY.mp4", 0},  {"end_DAY.1.mp4", 100},  {"end_DAY.2.mp4", 200},
                                          {"start_DAY.ts", 0}, {"start_DAY.1.ts", 100}, {"start_DAY.2.ts", 200}};
  EXPECT_EQ(Found(), all);
}

// The $h and %D in the folder's name must be taken literally. The file's own name has no time in
// it, so the second run replaces the first and 100 is found.
TEST_F(Names, OfFoldersMayLookLikeTimes) {
  const std::string folder = "Ke$ha 50%Done/";
  std::filesystem::create_directory(directory.File(folder));
  for (const int firstFrame : {0, 100}) Record(folder + "a.mp4", firstFrame);
  EXPECT_EQ(ReadMediaFile(directory.File(folder + "a.mp4")).video.at(0).frames.at(0).number, 100);
}

TEST_F(Names, OfListedFilesStayAndAreReportedSo) {
  Collected<std::string> done;
  recorder.On(ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK, [&](const char* name) { done.Add(name); });
  for (const int firstFrame : {0, 100}) Record("%Y.jux", firstFrame);
  // The names are reported with %Y as it was given, and the second run gets a number instead of
  // replacing the first. The list is read right after the stop, so the reports must have come by
  // then.
  EXPECT_EQ(done.All(), (std::vector{directory.File("%Y.jux"), directory.File("%Y.1.jux")}));
}

TEST_F(Names, WithTimesAreCountedOnWhileACleanerDeletesFiles) {
  Collected<std::string> done;
  // Each file is gone as soon as it is reported, so the next number can't be found by looking at
  // what is in the directory.
  recorder.On(ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK, [&](const char* name) {
    std::filesystem::remove(name);
    done.Add(name);
  });
  ASSERT_EQ(recorder.Start(directory.File("$Y$M$D.mp4"), Direct, 0.5), 0u);
  for (size_t segment = 0; segment < 4; ++segment) {
    recorder.Feed(int(segment) * 15, 15);
    // A segment of 0.5 s has 15 frames, and the latest one is still open: after the third feed two
    // files are done. The stop finishes the fourth.
    ASSERT_TRUE(WaitUntil([&] { return done.Count() == segment; }));
  }
  recorder.Stop();
  const std::vector<std::string> names = done.All();
  ASSERT_EQ(names.size(), 4u);
  for (const int number : {1, 2, 3})
    EXPECT_TRUE(names[size_t(number)].ends_with("." + std::to_string(number) + ".mp4")) << names[size_t(number)];
}

TEST_F(Names, OfARecordingThatWasNeverFinishedStay) {
  directory.Write("%h%m.mp4", "what a crash has left");
  Record("%h%m.mp4", 0);
  EXPECT_EQ(directory.Names().size(), 2u);
  // The 21 bytes are the text written above, so the new recording has taken another name and left
  // this file alone.
  EXPECT_EQ(ReadFile(directory.File("%h%m.mp4")).size(), 21u);
}

TEST_F(Names, AreSparedByAStartThatIsRefused) {
  const auto putPiecesInto = [](const char* folder) {
    ORVA_SET_SYSTEM_CONFIGURATION(1, 1, 1, 1, 1, 3000, 0, nullptr, 0, 1, 0, 1, 1, folder, nullptr, 0, 1, 0, 0, 0, 1000,
                                  0, 0, 0, 0);
  };
  for (const char* name : {"day_$Y$M$D.m3u8", "a.m3u8"}) {
    ASSERT_EQ(recorder.Start(directory.File(name), Direct, 0.5), 0u);
    recorder.Feed(0, 30);
    recorder.Stop();
    const std::vector<std::string> before = directory.Names();
    // Nothing can be created below /dev/null, as it is no folder, so the start fails. By then it
    // must not have replaced or renamed what the run before has left under the same name.
    putPiecesInto("/dev/null/nowhere");
    EXPECT_EQ(recorder.Start(directory.File(name), Direct, 0.5), ORVA_STATUS_NO_WRITER);
    // This has to be undone before the second round, which records pieces again.
    putPiecesInto(nullptr);
    EXPECT_EQ(directory.Names(), before);
  }
}

TEST_F(Names, OfFilesThatAnotherProcessRecordsStayThoughTheyLookLikeOldSegments) {
  Record("a.mp4", 0);
  const std::string others = directory.File("a.1.mp4");
  // With a million frames to do it is still recording while the test runs. Its name is the one
  // that the second segment of a.mp4 would get, which therefore becomes a.2.mp4.
  ChildProcess host(BuildPath("tests/recording/plain_host YUY2 ") + others + " 1000000");
  ASSERT_TRUE(WaitUntil([&] { return !ReadFile(others).empty(); }));
  ASSERT_EQ(recorder.Start(directory.File("a.mp4"), Direct, 0.5), 0u);
  recorder.Feed(0, 30);
  recorder.Stop();
  EXPECT_EQ(directory.Names(), (std::vector<std::string>{"a.1.mp4", "a.2.mp4", "a.mp4"}));
}

TEST_F(Names, OfAFolderMayChangeWhileAPlaylistGrowsThere) {
  const std::string folder = directory.File("today"), renamed = directory.File("monday");
  std::filesystem::create_directory(folder);
  ASSERT_EQ(recorder.Start(folder + "/a.m3u8"), 0u);
  recorder.Feed(0, 100);
  std::filesystem::rename(folder, renamed);
  // The old path leads to an empty folder now. Anything that the recorder opened anew by that path
  // would be missing from the renamed one.
  std::filesystem::create_directory(folder);
  recorder.Feed(100, 100);
  recorder.Stop();
  EXPECT_EQ(ReadMediaFile(renamed + "/a.m3u8").video.at(0).Numbers(), Counting(0, 200));
}

TEST_F(Names, OfAnyLengthHaveRoomForSegments) {
  for (const std::string extension : {".mp4", ".m3u8"}) {
    // 255 bytes is the usual limit for a file name on Linux, so a number for a segment fits only
    // if the rest gets shorter.
    const std::string name = std::string(255 - extension.size(), 'x') + extension;
    for (const int firstFrame : {0, 100}) {
      ASSERT_EQ(recorder.Start(directory.File(name), Direct, 0.5), 0u);
      recorder.Feed(firstFrame, 45);
      recorder.Stop();
      EXPECT_EQ(ReadMediaFile(directory.File(name)).video.at(0).Numbers(), Counting(firstFrame, 15));
    }
  }
  const auto names = directory.Names();
  // For each extension the second run leaves three files of 15 frames. Of the first run its two
  // later segments are set aside, while its first file is replaced: 3 + 2 = 5.
  EXPECT_GE(names.size(), 2 * 5u) << "all but the two that were replaced, and the pieces";
  const auto isSetAside = [](const std::string& name) { return name.find(".old.") != name.npos; };
  EXPECT_EQ(std::ranges::count_if(names, isSetAside), 2 * 2)
      << "the older segments look like those of the new recording";
}

TEST_F(Names, AreTakenForOtherProcessesAndForOtherRecorders) {
  const std::string name = directory.File("a.mp4");
  ASSERT_EQ(recorder.Start(name, Direct, 0.5), 0u);
  recorder.Feed(0, 20); // it has gone on to its second file
  Recorder other(9);
  // The first file is finished by now, but its name stays taken until the whole recording stops.
  // At the end the same start succeeds.
  EXPECT_EQ(other.Start(name), ORVA_STATUS_NO_WRITER);
  ChildProcess host(BuildPath("tests/recording/plain_host YUY2 ") + name + " 3");
  EXPECT_NE(host.Wait(), 0) << host.Output();
  recorder.Feed(20, 10);
  recorder.Stop();
  EXPECT_EQ(ReadMediaFile(name).video.at(0).Numbers(), Counting(0, 15));
  EXPECT_EQ(ReadMediaFile(directory.File("a.1.mp4")).video.at(0).Numbers(), Counting(15, 15));
  EXPECT_EQ(other.Start(name), 0u);
}

TEST_F(Names, AreTakenForEditedFilesToo) {
  const std::string clip = directory.File("clip.mp4"), name = directory.File("a.mp4");
  Record("clip.mp4", 50);
  ASSERT_EQ(recorder.Start(name), 0u);
  recorder.Feed(0, 10);
  // Both calls would write to the file that is being recorded. The frames 0 to 19 at the end show
  // that it went on undisturbed.
  EXPECT_EQ(ORVA_MERGE_FILES(clip.c_str(), clip.c_str(), name.c_str(), nullptr), ORVA_STATUS_FAILED);
  EXPECT_EQ(ORVA_REPAIR_FILE(clip.c_str(), name.c_str()), ORVA_STATUS_FAILED);
  recorder.Feed(10, 10);
  recorder.Stop();
  EXPECT_EQ(ReadMediaFile(name).video.at(0).Numbers(), Counting(0, 20));
}

TEST_F(Names, AreFreeAfterTheStopThoughTheHostHasForkedMeanwhile) {
  const std::string name = directory.File("a.mp4");
  ASSERT_EQ(recorder.Start(name, Direct, 0.5), 0u);
  recorder.Feed(0, 20);
  // A forked child has copies of all open descriptors, and a lock of the flock kind lasts until
  // the last copy is closed. The worker lives to the end of the test, so the stop has to free the
  // name in spite of it.
  const ForkedWorker worker;
  recorder.Feed(20, 10);
  recorder.Stop();
  Record("a.mp4", 100);
  EXPECT_EQ(ReadMediaFile(name).video.at(0).Numbers(), Counting(100, 10));
}

} // namespace
} // namespace orva::test

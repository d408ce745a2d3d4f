// The discs are image files, which isoinfo reads back.
#include "include/orva/disc.h"
#include "tests/core/record/clip_writer.h"
#include "tests/support/child_process.h"
#include "tests/support/library_log.h"

#include <csignal>

#include <sys/stat.h>

namespace orva::test {
namespace {

// Burns recordings to image files through the same drive calls and reads them back with isoinfo.
// ORVA_DISC_DRIVES gives each letter its target, and TMPDIR the place where recordings wait
// between a drive's start and its stop. The stop burns them: on success the waiting directory is
// emptied, on failure the recordings stay there. Both variables are set before a test creates its
// drives.
class OwnDiscLibrary : public testing::Test {
 protected:
  OwnDiscLibrary() {
    // The letter x gets a device that doesn't exist, for the start that has to fail.
    setenv("ORVA_DISC_DRIVES", ("x=/absent,e=stdio:" + image).c_str(), 1);
    setenv("TMPDIR", waiting.Path().c_str(), 1);
  }
  // The directory goes with the test, so nothing later in the process may be pointed to it.
  ~OwnDiscLibrary() override { unsetenv("TMPDIR"); }

  struct Info {
    // In these tests state is 1 for a blank disc and 2 once it holds recordings.
    int32_t state = -1, sessions = -1;
    uint32_t usedBlocks = 0;
    uint64_t freeBytes = 0;
  };
  static Info Ask(void* drive) {
    Info info;
    EXPECT_EQ(ORVA_GET_DISC_INFO(drive, &info.state, &info.sessions, &info.usedBlocks, &info.freeBytes), 0u);
    return info;
  }

  std::string IsoInfo(const std::string& options) const {
    ChildProcess program("isoinfo -i " + image + " " + options);
    EXPECT_EQ(program.Wait(), 0) << options;
    return program.Output();
  }

  // Records one file from the drive's start to its stop.
  static uint32_t Record(void* drive, const Clip& clip, const char* name) {
    EXPECT_EQ(ORVA_START_BURNING_DRIVE(drive), 0u);
    ClipWriter writer;
    EXPECT_TRUE(writer.Start(clip, {.name = name}) && writer.Feed(clip) && writer.Stop()) << name;
    // Recordings are burnt here, so this result tells whether they reached the disc.
    return ORVA_STOP_BURNING_DRIVE(drive);
  }

  // The order counts: `image` is built from `directory`, and the constructor's body needs `image`
  // and `waiting`.
  const TemporaryDirectory directory, waiting;
  const std::string image = directory.File("disc.iso");
  const Clip clip{color::H264, audio::Aac};
};

TEST_F(OwnDiscLibrary, AddsTheRecordingsOfEachStartToTheDisc) {
  void* drive = nullptr;
  ASSERT_EQ(ORVA_CREATE_BURNING_DRIVE('E', "Operation 7 an der rechten Türöffnung", &drive), 0u);
  EXPECT_EQ(Ask(drive).state, 1);
  // Under this mask the host's new files are closed to other users, which mustn't carry over to
  // the disc. The mask belongs to the whole process, so it is put back after the recording.
  const mode_t maskOfHost = umask(077);
  EXPECT_EQ(Record(drive, clip, "E:\\theatre 1\\först.ts"), 0u);
  umask(maskOfHost);
  void* nextDrive = nullptr; // its text must not rename the disc
  ASSERT_EQ(ORVA_CREATE_BURNING_DRIVE('E', "Operation 8", &nextDrive), 0u);
  EXPECT_EQ(Record(nextDrive, clip, "e:\\theatre 1\\second.flv"), 0u);
  ORVA_DESTROY_BURNING_DRIVE(nextDrive);
  EXPECT_EQ(waiting.Names(), std::vector<std::string>());
  const Info info = Ask(drive);
  EXPECT_EQ(info.state, 2);
  // Each of the two stops added a session.
  EXPECT_EQ(info.sessions, 2);
  EXPECT_GT(info.usedBlocks, 10u);
  EXPECT_GT(info.freeBytes, 0u);

  // A volume id has room for 32 bytes. The text up to "Tür" takes 31 in UTF-8, and the next
  // letter, ö, needs two, so the cut falls before it instead of through it.
  EXPECT_NE(IsoInfo("-d").find("Volume id: Operation 7 an der rechten Tür\n"), std::string::npos) << "cut";
  // isoinfo is told to print Latin-1, where ö is the single byte F6.
  EXPECT_NE(IsoInfo("-J -j iso8859-1 -f").find("/theatre 1/f\xF6rst.ts"), std::string::npos) << "Windows reads Joliet";
  // A file with mode 0600 would be listed as "-rw-------", whose last six dashes and the space
  // after them are what is searched for.
  EXPECT_EQ(IsoInfo("-R -l").find("------ "), std::string::npos) << "every user may read it";
  for (const std::string name : {"/theatre 1/först.ts", "/theatre 1/second.flv"}) {
    const std::string copy = directory.File("copy" + name.substr(name.rfind('.')));
    IsoInfo("-R -x '" + name + "' > " + copy);
    const MediaFile file = ReadMediaFile(copy);
    ASSERT_TRUE(Plays(file, 1, 1)) << name;
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, clip.frames));
  }

  EXPECT_EQ(ORVA_ERASE_DISC(drive), 0u);
  EXPECT_EQ(Ask(drive).state, 1);
  EXPECT_EQ(ORVA_LOAD_DISC(drive), 0u);
  EXPECT_EQ(ORVA_UNLOAD_DISC(drive), 0u);
  ORVA_DESTROY_BURNING_DRIVE(drive);
}

TEST_F(OwnDiscLibrary, NoRecordingHidesAnotherAndAllThatWaitCount) {
  const Clip longer{color::H264, audio::Aac, 2};
  void* drive = nullptr;
  ASSERT_EQ(ORVA_CREATE_BURNING_DRIVE('E', nullptr, &drive), 0u);
  EXPECT_EQ(Record(drive, clip, "E:\\it's\\a.ts"), 0u);
  ASSERT_EQ(ORVA_START_BURNING_DRIVE(drive), 0u);
  const Info before = Ask(drive);
  // Records one file without stopping the drive, so that several wait together. Null content
  // stands for a recording that is abandoned with nothing fed.
  const auto record = [&](const char* name, const Clip* content) {
    ClipWriter writer;
    EXPECT_TRUE(writer.Start(clip, {.name = name}) && (!content || writer.Feed(*content))) << name;
    if (!content) writer.Abandon();
    writer.Stop();
  };
  // It matches the a.ts already burnt if case is ignored, so it goes into the existing directory
  // as A.1.ts.
  record("E:\\IT'S\\A.ts", &longer); // the same name for Windows
  // a.ts is on the disc and A.1.ts is waiting, so the next free number gives a.2.ts.
  record("E:\\it's\\a.ts", &clip);
  // A directory can't share the name of a waiting file either. The number goes before the
  // extension, so a.2.ts becomes a.2.1.ts.
  record("E:\\it's\\a.2.ts\\c.ts", &clip); // a.2.ts is a file
  record("E:\\empty\\b.ts", nullptr);      // fails from its start
  const Info waiting = Ask(drive);
  // What waits for the burn already counts as used, though the disc itself hasn't changed since
  // `before`.
  EXPECT_GT(waiting.usedBlocks, before.usedBlocks);
  EXPECT_GT(waiting.freeBytes, 0u);
  EXPECT_EQ(ORVA_STOP_BURNING_DRIVE(drive), 0u);
  ORVA_DESTROY_BURNING_DRIVE(drive);

  // The abandoned recording leaves neither a file nor its directory "empty".
  EXPECT_EQ(IsoInfo("-R -f"), "/it's\n/it's/a.ts\n/it's/A.1.ts\n/it's/a.2.ts\n/it's/a.2.1.ts\n/it's/a.2.1.ts/c.ts\n");
  // The frame numbers of the longer clip prove that A.1.ts holds the second recording and that it
  // replaced no other.
  for (const auto& [name, content] : {std::pair("a.ts", &clip), {"A.1.ts", &longer}, {"a.2.ts", &clip}}) {
    const std::string copy = directory.File("copy.ts");
    // The directory's name contains an apostrophe, so the path is in double quotes.
    IsoInfo(std::string("-R -x \"/it's/") + name + "\" > " + copy);
    const MediaFile file = ReadMediaFile(copy);
    ASSERT_TRUE(Plays(file, 1, 1)) << name;
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, content->frames)) << name;
  }
}

TEST_F(OwnDiscLibrary, KeepsTheRecordingsWhenTheDiscCantBeWritten) {
  const LibraryLog log;
  void* drive = nullptr;
  ASSERT_EQ(ORVA_CREATE_BURNING_DRIVE('E', nullptr, &drive), 0u);
  ASSERT_EQ(ORVA_START_BURNING_DRIVE(drive), 0u);
  ClipWriter writer;
  EXPECT_FALSE(writer.Start(clip, {.name = "E:\\..\\outside.ts"}));
  ASSERT_TRUE(writer.Start(clip, {.name = "E:\\a.ts"}) && writer.Feed(clip) && writer.Stop());
  // This takes away the image's directory while a recording waits, so the stop has nowhere to burn
  // it.
  std::filesystem::remove_all(directory.Path());
  EXPECT_EQ(Ask(drive).state, 1) << "the drive isn't asked, because the burn of another disc may hold that up";
  EXPECT_EQ(ORVA_STOP_BURNING_DRIVE(drive), ORVA_STATUS_FAILED);
  ASSERT_EQ(waiting.Names().size(), 1u);
  const std::string kept = waiting.File(waiting.Names()[0]);
  EXPECT_TRUE(log.Has("the recordings are in " + kept));
  EXPECT_TRUE(Plays(ReadMediaFile(kept + "/a.ts"), 1, 1));
  EXPECT_EQ(ORVA_START_BURNING_DRIVE(drive), ORVA_STATUS_FAILED);
  ORVA_DESTROY_BURNING_DRIVE(drive);
}

TEST_F(OwnDiscLibrary, KeepsTheRecordingsWhenTheDiscIsBlankAfterTheBurn) {
  // This replaces the fixture's value before the drive is created. Writes to /dev/null succeed but
  // nothing can be read back, so the stop has to look at the disc again to notice the loss.
  setenv("ORVA_DISC_DRIVES", "e=stdio:/dev/null", 1); // takes everything, as a drive that has gone may seem to
  void* drive = nullptr;
  ASSERT_EQ(ORVA_CREATE_BURNING_DRIVE('E', nullptr, &drive), 0u);
  EXPECT_EQ(Record(drive, clip, "E:\\a.ts"), ORVA_STATUS_FAILED);
  ORVA_DESTROY_BURNING_DRIVE(drive);
  EXPECT_EQ(waiting.Names().size(), 1u);
}

TEST_F(OwnDiscLibrary, AStartSaysWhereTheRecordingsOfAKilledHostAre) {
  const auto recordAndDie = [&] {
    void* drive = nullptr;
    ORVA_CREATE_BURNING_DRIVE('E', nullptr, &drive);
    ORVA_START_BURNING_DRIVE(drive);
    ClipWriter writer;
    // SIGKILL runs no destructors and no stop, so the finished recording stays in the waiting
    // directory.
    if (writer.Start(clip, {.name = "E:\\a.ts"}) && writer.Feed(clip) && writer.Stop()) raise(SIGKILL);
  };
  // The recording runs in a child process, which shares the fixture's directories. If one of its
  // steps fails, it returns without the signal and the assertion fails.
  ASSERT_EXIT(recordAndDie(), testing::KilledBySignal(SIGKILL), "");
  ASSERT_EQ(waiting.Names().size(), 1u);
  const std::string left = waiting.File(waiting.Names()[0]);

  const LibraryLog log;
  void *drive = nullptr, *otherDrive = nullptr;
  setenv("ORVA_DISC_DRIVES", ("e=stdio:" + image + ",f=stdio:" + directory.File("other.iso")).c_str(), 1);
  ASSERT_EQ(ORVA_CREATE_BURNING_DRIVE('E', nullptr, &drive), 0u);
  ASSERT_EQ(ORVA_CREATE_BURNING_DRIVE('F', nullptr, &otherDrive), 0u);
  ASSERT_EQ(ORVA_START_BURNING_DRIVE(drive), 0u);
  EXPECT_EQ(log.Count("not written to a disc are in " + left), 1u);
  ClipWriter writer;
  ASSERT_TRUE(writer.Start(clip, {.name = "E:\\b.ts"}) && writer.Feed(clip) && writer.Stop());
  // The first start logged one line and this one adds one for the same killed host, which makes
  // two. A third would mean that b.ts, whose drive is still alive, was taken for abandoned.
  ASSERT_EQ(ORVA_START_BURNING_DRIVE(otherDrive), 0u);
  EXPECT_EQ(log.Count("not written to a disc are in "), 2u) << "those of the first drive still wait for their disc";
  ORVA_DESTROY_BURNING_DRIVE(otherDrive);
  ORVA_DESTROY_BURNING_DRIVE(drive);
  // Being reported twice mustn't move, burn or delete what the killed host left.
  EXPECT_TRUE(Plays(ReadMediaFile(left + "/a.ts"), 1, 1));
}

TEST_F(OwnDiscLibrary, ALetterWithoutADriveIsRefused) {
  void* drive = nullptr;
  // The absent device doesn't matter until the drive is used: creation succeeds, and the start and
  // the erase fail with different results.
  ASSERT_EQ(ORVA_CREATE_BURNING_DRIVE('X', nullptr, &drive), 0u);
  EXPECT_EQ(ORVA_START_BURNING_DRIVE(drive), ORVA_STATUS_FAILED);
  EXPECT_EQ(ORVA_ERASE_DISC(drive), ORVA_STATUS_NOT_USABLE);
  ORVA_DESTROY_BURNING_DRIVE(drive);
}

} // namespace
} // namespace orva::test

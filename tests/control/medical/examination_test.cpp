// This tests whose the files are, while the host goes on to the next patients.
#include "include/orva/editing.h"
#include "include/orva/player.h"
#include "tests/control/medical/host.h"
#include "tests/recording/host.h"
#include "tests/support/shifted_clock.h"

#include <csignal>
#include <future>
#include <map>
#include <optional>
#include <sstream>

namespace orva::test {
namespace {

// Muller leaves StudyInstanceUID to the library, whereas Smith fixes it at 1.2.3.4. The PatientIDs
// 4711 and 0815 tell whose a file is. The constructor of Settings gets such lines bare, Write
// behind a heading.
const std::string Muller = "PatientName=Müller^Jürgen\nPatientID=4711\nPatientSex=M\n",
                  Smith = "PatientName=Smith^Ann\nPatientID=0815\nPatientSex=F\nStudyInstanceUID=1.2.3.4\n";

// Cuts at the first equals sign, so Hong=洪 survives as a value, and keeps the first value of a
// keyword that recurs. Callers look values up with operator[], which needs a map that isn't const
// and gives an empty string for a keyword the file lacks.
std::map<std::string, std::string> ReadAttributes(const std::string& path) {
  std::map<std::string, std::string> values;
  std::istringstream text(AttributesOf(path));
  for (std::string line; std::getline(text, line);)
    if (const size_t equals = line.find('='); equals != line.npos)
      values.emplace(line.substr(0, equals), line.substr(equals + 1));
  return values;
}

// The tests hold Settings while a file is begun, let the host move on, and then read from the
// files whose they have become. The directory is the test's own, but the shift of the clock is the
// process's, so the destructor takes it back, even after a failed ASSERT, which just leaves the
// test's body.
class Examinations : public testing::Test {
 protected:
  ~Examinations() override { ShiftWallClock(0); }

  std::string In(const std::string& name) const { return directory.File(name); }
  // A study that begins just before midnight ends on another day.
  static void SetClockBeforeMidnight(int seconds) {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    localtime_r(&now, &local);
    // What is left of the day, less the wanted seconds: at 15:00 local time 86400 - 54000 - 600 =
    // 31800, which leads to 23:50, and -600 gives 33000, which leads to 00:10 of the next day.
    ShiftWallClock(86400 - (local.tm_hour * 3600 + local.tm_min * 60 + local.tm_sec) - seconds);
  }

  const TemporaryDirectory directory;
};

// Each recorder has to keep the patient and study it was started with, for its second segment and
// its snapshot as well, although the settings and the day have changed since.
TEST_F(Examinations, TwoTheatresKeepTheirPatientsPastMidnightWhateverTheSettingsSay) {
  Recorder recorders[] = {Recorder(7), Recorder(8)};
  std::optional<Settings> held(std::in_place);
  SetClockBeforeMidnight(600);
  held->Write("[DCM_INFO]\n" + Muller);
  ASSERT_EQ(recorders[0].Start(In("a.dcm"), Direct | ORVA_RECORD_DISPLAY), 0u);
  held->Write("[DCM_INFO]\n" + Smith + "Modality=US\n");
  ASSERT_EQ(recorders[1].Start(In("b.dcm"), Direct | ORVA_RECORD_DISPLAY), 0u);
  // Names neither patient, and its UID is not one. A segment or snapshot that read the settings
  // again would show it.
  held->Write("[DCM_INFO]\nPatientName=Next\nStudyInstanceUID=forbidden\n");
  for (Recorder& recorder : recorders) recorder.Feed(0, 30);
  // Comes between the first 30 frames and the rest, so that the second segment has another
  // ContentDate, while StudyDate must stay that of the start.
  SetClockBeforeMidnight(-600);
  for (Recorder& recorder : recorders) {
    ORVA_SEGMENT_SHARE_RECORD(recorder.number);
    ASSERT_EQ(
        ORVA_SNAPSHOT_SHARE_RECORD_BMP(recorder.number, In(std::to_string(recorder.number) + ".dcm").c_str(), 0, 0),
        0u);
    recorder.Feed(30, 30);
    recorder.Stop();
  }
  held.reset(); // the other tests wait for it

  for (const auto& [files, id] : {std::pair(std::array{"a.dcm", "a.1.dcm", "7.dcm"}, "4711"),
                                  {std::array{"b.dcm", "b.1.dcm", "8.dcm"}, "0815"}}) {
    std::map<std::string, std::string> attributes[] = {ReadAttributes(In(files[0])), ReadAttributes(In(files[1])),
                                                       ReadAttributes(In(files[2]))};
    const auto values = [&](const std::string& keyword) {
      return std::array{attributes[0][keyword], attributes[1][keyword], attributes[2][keyword]};
    };
    EXPECT_THAT(values("PatientID"), testing::Each(std::string(id)));
    EXPECT_THAT(values("StudyInstanceUID"), testing::Each(values("StudyInstanceUID")[0]));
    EXPECT_THAT(values("StudyDate"), testing::Each(values("StudyDate")[0]));
    EXPECT_THAT(values("StudyTime"), testing::Each(values("StudyTime")[0]));
    EXPECT_EQ(values("SeriesInstanceUID")[0], values("SeriesInstanceUID")[1]);
    EXPECT_NE(values("ContentDate")[0], values("ContentDate")[1]);
    // The segments count on within their series, while the snapshot begins again at 1.
    EXPECT_THAT(values("InstanceNumber"), testing::ElementsAre("1", "2", "1"));
    for (const char* file : files) EXPECT_TRUE(IsValidDicom(In(file)));
  }
  EXPECT_EQ(ReadAttributes(In("b.dcm"))["StudyInstanceUID"], "1.2.3.4");
  EXPECT_EQ(ReadAttributes(In("8.dcm"))["Modality"], "US");
  EXPECT_TRUE(BelongTogether(directory.Path() + "/*.dcm"));
}

// With a given series, the files are ordered by InstanceNumber, and without one by SeriesNumber.
// The first is made at 23:50 and the second at 00:10, so a number taken from the time of day alone
// would go backwards.
TEST_F(Examinations, FilesOfAStudyThatAreMadeOneByOneHaveOneDateAndAnOrder) {
  for (const auto& [series, number] :
       {std::pair("SeriesInstanceUID=1.2.3.4.5\n", "InstanceNumber"), {"", "SeriesNumber"}}) {
    for (const auto& [name, secondsBeforeMidnight] : {std::pair("a.dcm", 600), {"b.dcm", -600}}) {
      const Settings held(Smith + series);
      SetClockBeforeMidnight(secondsBeforeMidnight); // once it is this test's turn
      ASSERT_EQ(Snap(In(name), 1), 0u);
    }
    auto first = ReadAttributes(In("a.dcm")), second = ReadAttributes(In("b.dcm"));
    EXPECT_NE(first["ContentDate"], second["ContentDate"]);
    EXPECT_LT(std::stoi(first[number]), std::stoi(second[number])) << number;
    EXPECT_TRUE(BelongTogether(directory.Path() + "/*.dcm"));
  }
}

// The settings are held for the start alone, so both members must get the patient and one common
// study UID there. InstanceNumber has to keep the two files apart in the series they share.
TEST_F(Examinations, TheMembersOfAGroupShareAStudyThatNobodyHasNamed) {
  Recorder recorders[] = {Recorder(7), Recorder(8)};
  void* group = nullptr;
  ASSERT_EQ(ORVA_CREATE_SYNCHRONIZED_RECORD(&group, 2, In("a.dcm").c_str(), ORVA_MEMBER_SHARE_RECORD, 7,
                                            In("b.dcm").c_str(), ORVA_MEMBER_SHARE_RECORD, 8),
            0u);
  {
    const Settings held(Muller);
    EXPECT_EQ(ORVA_START_SYNCHRONIZED_RECORD(group, Direct, 0, 0, nullptr), 0u);
  }
  for (Recorder& recorder : recorders) recorder.Feed(0, 30);
  EXPECT_EQ(ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongWait), 0u);
  ORVA_DESTROY_SYNCHRONIZED_RECORD(group);

  auto first = ReadAttributes(In("a.dcm")), second = ReadAttributes(In("b.dcm"));
  for (const char* keyword : {"PatientID", "StudyInstanceUID", "SeriesInstanceUID"})
    EXPECT_EQ(first[keyword], second[keyword]) << keyword;
  EXPECT_NE(first["InstanceNumber"], second["InstanceNumber"]);
  EXPECT_TRUE(BelongTogether(directory.Path() + "/*.dcm"));
}

// It is the extension that makes a DICOM file, so the folder called dcm must not count. The PNG
// can be ordered although the UID in the settings is invalid, while a.dcm fails on it.
TEST_F(Examinations, SnapshotsThatAreNoDicomFilesDoWithoutSettings) {
  std::filesystem::create_directory(In("dcm"));
  Recorder recorder(7);
  ASSERT_EQ(recorder.Start(In("a.mp4"), Direct | ORVA_RECORD_DISPLAY), 0u);
  {
    const Settings held("StudyInstanceUID=forbidden\n");
    EXPECT_EQ(ORVA_SNAPSHOT_SHARE_RECORD_JPG(7, In("dcm/a.png").c_str(), 90, 0, 0), 0u);
    EXPECT_EQ(ORVA_SNAPSHOT_SHARE_RECORD_JPG(7, In("a.dcm").c_str(), 90, 0, 0), ORVA_STATUS_FAILED);
  }
  recorder.Feed(0, 1);
  EXPECT_TRUE(WaitUntil([&] { return std::filesystem::exists(In("dcm/a.png")); }));
}

TEST_F(Examinations, ASnapshotThatAwaitsTheSettingsIsNotTakenOfTheNextPatient) {
  Recorder recorder(7);
  const Settings held(Muller);
  ASSERT_EQ(recorder.Start(In("a.mp4"), Direct | ORVA_RECORD_DISPLAY), 0u);
  held.Write(""); // The host goes on to the next one.
  std::atomic<bool> isOrdering = false;
  std::future<uint32_t> ordered = std::async(std::launch::async, [&] {
    isOrdering = true;
    return ORVA_SNAPSHOT_SHARE_RECORD_BMP(7, In("a.dcm").c_str(), 0, 0);
  });
  ASSERT_TRUE(WaitUntil([&] { return isOrdering.load(); }));
  // isOrdering is set before the call, not within it, so this gives the call time to find the
  // settings empty and wait.
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  recorder.Stop();
  // Number 7 now records the next patient. Once the settings are filled, the waiting order must
  // notice that its recording is gone and say so, rather than take its picture from this one.
  ASSERT_EQ(recorder.Start(In("b.mp4"), Direct | ORVA_RECORD_DISPLAY), 0u);
  held.Write("[DCM_INFO]\n" + Smith);
  EXPECT_EQ(ordered.get(), ORVA_STATUS_NOT_USABLE);
  recorder.Feed(0, 2);
  recorder.Stop();
  EXPECT_FALSE(std::filesystem::exists(In("a.dcm")));
}

// Until the player has a frame, a snapshot does nothing.
bool TakesPicture(void* player, const std::string& name, const std::string& written) {
  // Orders again until the call returns 0 and the expected file exists. That file may have another
  // name than the order: a.dcm, asked of a 3D player, becomes a_L.DCM and a_R.DCM.
  return WaitUntil(
      [&] { return !ORVA_SNAPSHOT_FILE_BMP(player, name.c_str(), 0, 0) && std::filesystem::exists(written); });
}

TEST_F(Examinations, BothEyesOfASnapshotAreOfOneStudy) {
  Recorder recorder(7);
  ASSERT_EQ(recorder.Start(In("a.mp4")), 0u);
  recorder.Feed(0, 30);
  recorder.Stop();
  void* player = nullptr;
  uint32_t is3d = 0;
  ASSERT_EQ(ORVA_OPEN_3D_FILE(In("a.mp4").c_str(), &player, &is3d, 0, nullptr, nullptr, nullptr, nullptr, nullptr,
                              nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 0, 0, 0, 0, 0, 0),
            0u);
  ORVA_PLAY_FILE(player);
  {
    // These settings name no study, so the two files that come of one order have to share a UID
    // that was made for both.
    const Settings held(Muller);
    EXPECT_TRUE(TakesPicture(player, In("a.dcm"), In("a_R.DCM")));
  }
  ORVA_DESTROY_FILE(player);
  auto left = ReadAttributes(In("a_L.DCM")), right = ReadAttributes(In("a_R.DCM"));
  EXPECT_EQ(left["StudyInstanceUID"], right["StudyInstanceUID"]);
  EXPECT_NE(left["InstanceNumber"], right["InstanceNumber"]);
  EXPECT_TRUE(BelongTogether(directory.Path() + "/*.DCM"));
}

TEST_F(Examinations, APictureOfAVideoBelongsToItsPatient) {
  Recorder recorder(7);
  {
    const Settings held(Muller);
    ASSERT_EQ(recorder.Start(In("video.dcm")), 0u);
  }
  recorder.Feed(0, 30);
  recorder.Stop();
  void* player = nullptr;
  ASSERT_EQ(ORVA_OPEN_FILE(In("video.dcm").c_str(), &player, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                           nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 0, 0, 0),
            0u);
  ORVA_PLAY_FILE(player);
  {
    // The video's own patient and study win over these settings. The picture still gets a series
    // of its own, apart from the video's.
    const Settings held(Smith);
    EXPECT_TRUE(TakesPicture(player, In("a.dcm"), In("a.dcm")));
  }
  ORVA_DESTROY_FILE(player);
  auto video = ReadAttributes(In("video.dcm")), picture = ReadAttributes(In("a.dcm"));
  EXPECT_EQ(picture["PatientID"], "4711");
  EXPECT_EQ(picture["StudyInstanceUID"], video["StudyInstanceUID"]);
  EXPECT_NE(picture["SeriesInstanceUID"], video["SeriesInstanceUID"]);
  EXPECT_TRUE(BelongTogether(directory.Path() + "/*.dcm"));
}

TEST_F(Examinations, SettingsThatAreBeingWrittenAreAwaited) {
  const Settings held;
  held.Write(""); // as every program does it that writes a file anew
  std::thread host([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    held.Write("[DCM_INFO]\n" + Muller);
  });
  // No ASSERT while the thread runs: leaving the test with it unjoined would end the whole program
  // through std::terminate.
  EXPECT_EQ(Snap(In("a.dcm"), 1), 0u);
  host.join();
  EXPECT_EQ(ReadAttributes(In("a.dcm"))["PatientID"], "4711");
}

TEST_F(Examinations, SettingsThatAreDeletedAndWrittenAnewAreAwaited) {
  constexpr char Mark[] = "ORVA_TEST_HAS_OWN_SETTINGS";
  const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
  if (!std::getenv(Mark)) { // in a copy of this program, because no other test may find its settings gone
    std::filesystem::copy_file(program, In("host"));
    // The variable sends the copy past this branch, and the filter runs just this test in it. The
    // DICOM.INI that it removes lies beside the copy, in the temporary directory.
    ChildProcess copy(std::string("env ") + Mark + "=1 " + In("host") + " --gtest_filter=*DeletedAndWrittenAnew*");
    EXPECT_EQ(copy.Wait(), 0) << copy.Output();
    return;
  }
  std::optional<Settings> written(Smith);
  // The settings have been read once before they vanish, so what was remembered of them must not
  // pass for the new patient's.
  ASSERT_EQ(Snap(In("before.dcm"), 1), 0u);
  written.reset();
  std::filesystem::remove(std::filesystem::path(program).replace_filename("DICOM.INI"));
  std::thread host([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    written.emplace(Muller);
  });
  EXPECT_EQ(Snap(In("a.dcm"), 1), 0u);
  host.join();
  EXPECT_EQ(ReadAttributes(In("a.dcm"))["PatientID"], "4711");
}

// Runs once without input and once with sound alone. Both rounds must report one failure and no
// success, and the file that already has the name in the first round must survive.
TEST_F(Examinations, ARecordingThatGetsNoFrameLeavesNoFile) {
  const std::string earlier = "an earlier recording";
  for (const bool hasAudio : {false, true}) {
    SCOPED_TRACE(hasAudio);
    Recorder recorder(7);
    Collected<std::string> done;
    Collected<uint32_t> failures;
    recorder.On(ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK, [&](const char* name) { done.Add(name); });
    recorder.On(ORVA_REGISTER_SHARE_RECORD_FAIL_CALLBACK, [&](const char*, uint32_t why) { failures.Add(why); });
    const std::string name = hasAudio ? "sound.dcm" : "nothing.dcm";
    if (!hasAudio) directory.Write(name, earlier);
    {
      const Settings held(Muller);
      ASSERT_EQ(recorder.Start(In(name)), 0u);
    }
    for (int number = 0; hasAudio && number < 90; ++number) ASSERT_EQ(recorder.FeedAudio(number), 0u);
    EXPECT_EQ(ORVA_STOP_SHARE_RECORD(7, 0, LongWait), ORVA_STATUS_FAILED);
    EXPECT_THAT(done.All(), testing::IsEmpty());
    EXPECT_THAT(failures.All(), testing::ElementsAre(ORVA_RECORD_FAIL_WRITE));
  }
  EXPECT_EQ(directory.Names(), std::vector<std::string>{"nothing.dcm"});
  const std::vector<uint8_t> left = ReadFile(In("nothing.dcm"));
  EXPECT_EQ(std::string(left.begin(), left.end()), earlier);
}

// Viewers go by the header, not by the times in the stream, so a pause must not slow down the rest.
TEST_F(Examinations, ARecordingStatesTheRateAtWhichItsFramesUsuallyCame) {
  Recorder recorder(7); // announces 30 frames a second
  {
    const Settings held(Muller);
    ASSERT_EQ(recorder.Start(In("a.dcm"), Direct | ORVA_RECORD_VIDEO_ONLY), 0u);
  }
  // Frames come 1/15 s apart, but for one gap that is 5 s longer, after frame 20. The usual
  // interval is 66.7 ms, whereas the mean of the 30 would be 7 s / 30 = 233 ms, and the announced
  // rate would give 33 ms.
  for (int number = 0; number <= 30; ++number)
    ASSERT_EQ(recorder.FeedFrame(number, 100 + number / 15.0 + (number > 20 ? 5 : 0)), 0u);
  recorder.Stop();
  auto attributes = ReadAttributes(In("a.dcm"));
  EXPECT_NEAR(std::stod(attributes["FrameTime"]), 1000 / 15., 1);
  EXPECT_EQ(attributes["CineRate"], "15");
  EXPECT_TRUE(IsValidDicom(In("a.dcm")));
  EXPECT_EQ(ReadNumber(FrameOf(In("a.dcm"), 30)), 30);
}

TEST_F(Examinations, AKilledHostsRecordingIsRepairedForItsPatient) {
  const std::string killed = In("killed.dcm"), video = In("repaired.mp4"), dicom = In("repaired.dcm");
  const auto record = [&] {
    Recorder recorder(7, {.bFrames = 2});
    {
      // Given back before the kill, since SIGKILL runs no destructors.
      const Settings held(Muller);
      recorder.Start(killed);
    }
    recorder.Feed(0, 150);
    // The writer may hold back the last second.
    const auto hasFourSeconds = [&] {
      return !ORVA_REPAIR_FILE(killed.c_str(), video.c_str()) && ReadMediaFile(video).seconds > 4;
    };
    if (WaitUntil(hasFourSeconds)) raise(SIGKILL);
  };
  // Runs record in a child process. Should it not reach its kill, it returns, and that fails the
  // assertion, too.
  ASSERT_EXIT(record(), testing::KilledBySignal(SIGKILL), "");

  uint32_t diagnosis = 99;
  EXPECT_EQ(ORVA_DIAGNOSE_FILE(killed.c_str(), &diagnosis), 0u);
  EXPECT_EQ(diagnosis, ORVA_DIAGNOSIS_UNFINISHED);
  {
    // The repair must take patient, study and numbers from the killed file, not from these
    // settings.
    const Settings held(Smith);
    ASSERT_EQ(ORVA_REPAIR_FILE(killed.c_str(), dicom.c_str()), 0u);
  }
  EXPECT_EQ(ORVA_DIAGNOSE_FILE(dicom.c_str(), &diagnosis), 0u);
  EXPECT_EQ(diagnosis, ORVA_DIAGNOSIS_INTACT);
  EXPECT_TRUE(IsValidDicom(dicom));
  auto before = ReadAttributes(killed), after = ReadAttributes(dicom);
  for (const char* keyword : {"PatientID", "StudyInstanceUID", "SeriesInstanceUID", "StudyTime", "InstanceNumber"})
    EXPECT_EQ(after[keyword], before[keyword]) << keyword;
  EXPECT_EQ(after["PatientID"], "4711");
  EXPECT_EQ(ReadNumber(FrameOf(dicom, 100)), 100);
}

} // namespace
} // namespace orva::test

// This tests the library as a guest in a host's process: when it is loaded, at the host's exit, and beside the host's
// own use of libav.
#include "tests/support/numbered_clip.h"
#include "tests/support/paths.h"
#include "tests/support/playing.h"
#include "tests/support/temporary_directory.h"

namespace orva::test {
namespace {

// Runs each scene in a host process of its own, because an exit inside the test program would end
// the tests as well. What is left to judge is the exit status, both output streams and the file at
// `path`.
class Process : public testing::Test {
 protected:
  // A scene that hangs is ended by timeout after 60 seconds, which gives a status other than 0.
  // The assertion leaves only this method, so a caller that must not go on after a failure wraps
  // the call in ASSERT_NO_FATAL_FAILURE.
  void Play(const std::string& scene) {
    // The host cleans nothing up on purpose.
    const std::string command = "LSAN_OPTIONS=detect_leaks=0 timeout 60 " +
                                BuildPath("tests/core/process/loading_host ") + scene + " " + path + " >" +
                                directory.File("output") + " 2>" + directory.File("errors");
    const int status = std::system(command.c_str());
    // Both texts are read before the status is checked, so that a failure can show what the host
    // wrote to its error stream.
    output = TextOf("output");
    errors = TextOf("errors");
    ASSERT_EQ(status, 0) << errors;
  }
  std::string TextOf(const char* name) const {
    const std::vector<uint8_t> bytes = ReadFile(directory.File(name));
    return {bytes.begin(), bytes.end()};
  }
  bool OutputHas(const char* text) const { return output.find(text) != std::string::npos; }

  const TemporaryDirectory directory;
  const std::string path = directory.File("a.mp4");
  std::string output, errors;
};

TEST_F(Process, LoadingStartsNoThreadAndChangesNoSignalHandler) {
  Play("PrintStateAroundLoad");
  EXPECT_EQ(output, errors); // the states before and after loading
}

// A sanitizer's shadow memory would count, it needs files of its own, and an interpreter doesn't have its library.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST_F(Process, LoadingTakesLittleMemory) {
  constexpr int LimitKilobytes = 61 * 1024;
  ASSERT_NO_FATAL_FAILURE(Play("PrintPeakKilobytesOfLoad"));
  // stoi throws on text that doesn't begin with a number, so a failed scene has to end the test
  // before this line.
  EXPECT_LT(std::stoi(output), LimitKilobytes);
}

TEST_F(Process, AMomentAtTheLimitOfFilesCostsNothingForGood) { Play("RecoverFromALimitOfFiles"); }

TEST_F(Process, AnInterpreterMayEndInAFloodOfCallbacks) {
  const std::string host = SourcePath("tests/core/process/flooded_host.py ") + BuildPath("liborva.so");
  for (int run = 0; run < 3; ++run)
    EXPECT_EQ(std::system(("timeout 60 /usr/bin/python3 -B " + host).c_str()), 0) << run;
}

// Python then ends by the signal, and runs no exit handler.
TEST_F(Process, AnInterruptedInterpreterLeavesAWholeFile) {
  const std::string host = SourcePath("tests/core/process/interrupted_host.py ") + BuildPath("liborva.so ") + path;
  // Any status but 0 will do here; that the recording was finished shows in the 60 frames below.
  EXPECT_NE(std::system(("/usr/bin/python3 -B " + host + " 2>/dev/null").c_str()), 0);
  EXPECT_EQ(ReadMediaFile(path).video.at(0).frames.size(), 60u);
}
#endif

struct Leaving {
  const char* scene;
  size_t frames; // a finished file has at least so many; 0 means that the file can't be finished
};
// GoogleTest finds this by argument-dependent lookup and shows the scene's name for a parameter
// instead of the bytes of the struct.
void PrintTo(const Leaving& leaving, std::ostream* out) { *out << leaving.scene; }

class Exit : public Process, public testing::WithParamInterface<Leaving> {};

// A scene with 0 frames is judged by its exit status alone. For the others the file must be
// readable without errors, and the count is a lower bound: LeaveDeviceRecording passes with 19
// frames or more.
TEST_P(Exit, EndsCleanlyAndFinishesWhatItCan) {
  ASSERT_NO_FATAL_FAILURE(Play(GetParam().scene));
  if (!GetParam().frames) return;
  const MediaFile file = ReadMediaFile(path);
  ASSERT_EQ(file.errors, std::vector<std::string>());
  EXPECT_GE(file.video.at(0).frames.size(), GetParam().frames);
}
INSTANTIATE_TEST_SUITE_P(Scenes, Exit,
                         testing::Values(Leaving{"CloseLibraryWhileRecording", 60}, Leaving{"LeaveQuickly", 60},
                                         Leaving{"LeaveFeederRunning", 60}, Leaving{"LeaveDeviceRecording", 19},
                                         Leaving{"LeaveDeviceClosing", 1}, Leaving{"LeaveSrtRunning", 60},
                                         Leaving{"LeaveDicomThreadsRunning", 60}, Leaving{"ExitInVideoCallback", 0},
                                         Leaving{"ExitInMediaCallback", 0}, Leaving{"ExitInDoneCallback", 60},
                                         Leaving{"ExitInSignalHandler", 60}, Leaving{"StopInSignalHandler", 60},
                                         Leaving{"CancelFeeder", 120}, Leaving{"PrintToClosedStreams", 60},
                                         Leaving{"LeaveLogReceiverBehind", 60}, Leaving{"LeaveLateDataBehind", 0},
                                         Leaving{"LeaveThreadsDrawing", 60},
                                         Leaving{"ExitWhileACallbackWaitsForIt", 20},
                                         Leaving{"LeaveDeviceInCallback", 10}, Leaving{"LeaveWithoutAThreadToSpare", 1},
                                         Leaving{"StopDeviceWithoutAThread", 19},
                                         Leaving{"StartWithoutAThreadToSpare", 0}, Leaving{"ForkWhileRecording", 120},
                                         Leaving{"ForkWhileDeviceRecords", 19}, Leaving{"ForkWhileSrtRuns", 60},
                                         Leaving{"RecordAsDaemon", 60}));

TEST_F(Process, TheExitWaitsForAFileThatIsStillBeingFinished) {
  Play("LeaveGroupClosing");
  // These options have to match what the scene encrypts with. CTR mode has no integrity check, so
  // a wrong key would still give status 0, and only reading the frames proves the result.
  const std::string decrypt = "openssl enc -d -aes-128-ctr -pbkdf2 -iter 100000 -pass pass:sesame";
  ASSERT_EQ(std::system((decrypt + " -in " + path + " -out " + directory.File("plain")).c_str()), 0);
  EXPECT_EQ(ReadMediaFile(directory.File("plain")).video.at(0).frames.size(), 60u);
}

TEST_F(Process, TheExitLeavesNoHalfOfAFilm) {
  // The scene needs a film to edit, so one is written to `path` before the host starts.
  NumberedClip{"-c:v libx264 -c:a aac"}.Write(path);
  Play("ExitWhileEditing");
  for (const std::string& name : directory.Names()) EXPECT_EQ(name.find(".partial-"), std::string::npos) << name;
}

TEST_F(Process, TheExitLeavesTheThreadKeysOfOthersAlone) { Play("UseFirstThreadKeyAfterDestructors"); }

TEST_F(Process, AHostWithALibavOfItsOwnLearnsWhyNothingWorks) {
  const std::string log = directory.File("log");
  // That host returns whether opening did not fail, so status 0 means that ORVA_OPEN_FILE gave
  // ORVA_STATUS_FAILED. Its avcodec_version() returns 1 << 16, major 1 and minor 0, which is the
  // 1.0 in the message.
  ASSERT_EQ(std::system((BuildPath("tests/core/process/own_libav_host ") + path + " >" + log).c_str()), 0);
  EXPECT_NE(TextOf("log").find("libavcodec 1.0 stands in"), std::string::npos) << TextOf("log");
}

TEST_F(Process, LibavMessagesGoToWhomTheyConcern) {
  Play("UseStandardLog");
  // An exact comparison: the host's own message still reaches the error stream, and nothing else
  // does.
  EXPECT_EQ(errors, "news of the host\n");
  EXPECT_TRUE(OutputHas("[OV] [LIBAV: mp2]")) << output;
  EXPECT_FALSE(OutputHas("of the host")) << output;
}

TEST_F(Process, TheHostKeepsItsReceiverOfLibavMessages) {
  // The receiver must survive in both orders, whether the host sets it before the library is
  // loaded or after.
  for (const char* scene : {"SetReceiverBeforeLoad", "SetReceiverAfterLoad"}) {
    Play(scene);
    EXPECT_TRUE(OutputHas("receiver: news of the host")) << scene;
    EXPECT_FALSE(OutputHas("receiver: profile")) << "the encoder's chatter in " << scene;
    EXPECT_EQ(errors, "") << scene;
  }
}

} // namespace
} // namespace orva::test

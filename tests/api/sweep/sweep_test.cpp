// Calls every export with hostile arguments, one at a time: nothing may crash, a call logs a reason exactly when it
// fails, and no secret reaches the log.
#include "tests/api/sweep/sweep.h"
#include "include/orva/audio_buffer.h"
#include "include/orva/broadcast_server_input.h"
#include "include/orva/device_recording.h"
#include "include/orva/overlay.h"
#include "include/orva/utilities.h"
#include "tests/broadcast/sip/peers.h"
#include "tests/support/library_log.h"
#include "tests/support/paths.h"
#include "tests/support/pseudo_terminal.h"

#include <csignal>
#include <cstring>
#include <set>
#include <sys/mount.h>

namespace orva::test {
namespace {

// An export in this list is left out of the sweep and excused from having a kind. It still has to
// be both declared and exported.
const std::set<std::string> NotSwept = {"ORVA_SYSTEM_ENABLE_HARDWARE_DEVICE",
                                        "ORVA_SYSTEM_DISABLE_HARDWARE_DEVICE", // both switch this machine's USB devices
                                        "ORVA_ALLOC_VIDEO_GPUDIRECT_PREVIEW_BUFFER",
                                        "ORVA_FREE_VIDEO_GPUDIRECT_PREVIEW_BUFFER", // only as a pair
                                        "ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION",    // it would silence the log
                                        "ORVA_HELPER_OBJPTR"};                      // it returns no status

// Returns whether a status other than 0 is the answer to a question.
bool IsAnswer(const Export& function, std::span<const Argument> arguments, uint32_t status) {
  // A null Memory argument makes the call a question about the size needed, so this status is its
  // answer. With memory behind every such argument, the same status is a failure that has to log a
  // reason.
  if (status == ORVA_STATUS_BUFFER_TOO_SMALL)
    for (size_t i = 0; i < arguments.size(); ++i)
      if (function.parameters[i].type == Type::Memory && !arguments[i].word) return true;
  return (status == ORVA_STATUS_END && function.Has("_ENUM")) ||
         (status == ORVA_STATUS_FAILED && function.Has("NDI_CLIENT_ENUMERATION")) ||
         (status == ORVA_STATUS_NOT_SUPPORTED && function.Has("_TYPE_CAP")) || status == ORVA_STATUS_ALREADY_LOCKED ||
         (status == ORVA_BROADCAST_STATUS_RELEASING && function.Has("CLEAR_VIDEO"));
}

// Check points this at a string of its own for the length of one call. Since it is thread_local,
// it stays null on other threads, so their lines never count as the reason for a call.
thread_local std::string* logOfCall = nullptr; // the log of the thread that sweeps
// Global so that the signal handler can read it. It keeps its value after a call returns, so a
// crash between two calls is reported with the earlier one.
std::string currentCall;

void Receive(const char* line) {
  EXPECT_FALSE(std::strstr(line, Secret)) << line;
  if (logOfCall) *logOfCall += line;
}

void NameTheCallThatCrashes() {
  static struct sigaction before[NSIG];
  struct sigaction action = {};
  action.sa_handler = [](int signal) {
    std::fprintf(stderr, "Crashed in or after %s\n", currentCall.c_str());
    sigaction(signal, &before[signal], nullptr);
  };
  for (const int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGABRT}) sigaction(signal, &action, &before[signal]);
}

// The argument is the address where the call put the new handle, and the parameter doesn't say of
// which kind that is. So the handle is offered to the destroy function of each kind that has
// handles, and the statuses are ignored.
void DestroyWhatWasCreated(const Export& function, std::span<const Argument> arguments) {
  for (size_t i = 0; i < arguments.size(); ++i) {
    if (function.parameters[i].type != Type::HandleResult || !arguments[i].word) continue;
    for (const Kind& kind : AllKinds())
      if (kind.create) kind.destroy(*reinterpret_cast<void**>(arguments[i].word));
  }
}

// Makes one call and holds it to the rule in both directions: a success must log no reason, and a
// failure must log one unless IsAnswer excuses it. Returns the status, so that a caller can demand
// a failure.
uint32_t Check(const Export& function, std::span<const Argument> arguments, const std::string& situation) {
  currentCall = function.name + ", " + situation;
  ResetMemory();
  std::string log;
  logOfCall = &log;
  const uint32_t status = function.call(arguments);
  // Cleared before the cleanup below, so that what the destroy functions log isn't added to this
  // call's log.
  logOfCall = nullptr;
  const bool hasReason = log.find("[OV] FAIL!! ") != log.npos;
  if (status == ORVA_STATUS_SUCCESS) {
    EXPECT_FALSE(hasReason) << currentCall << " succeeded, but logged\n" << log;
    DestroyWhatWasCreated(function, arguments);
  } else {
    EXPECT_TRUE(hasReason || IsAnswer(function, arguments, status))
        << currentCall << " returned " << status << " and logged only\n"
        << log;
  }
  return status;
}

// Varies one argument at a time around the ordinary call, so that a failure points to one value.
// An export with a handle and two more parameters, of 3 and 4 choices, gets 9 calls: two with bad
// handles, one ordinary, one all zero, then 2 + 3 hostile ones. isStarted may be true only for a
// kind with a start function.
void SweepExport(const Export& function, const Kind& kind, bool isStarted) {
  std::vector<std::vector<Argument>> choices;
  std::vector<Argument> ordinary, zeros(function.parameters.size());
  for (size_t i = 0; i < function.parameters.size(); ++i) {
    choices.push_back(ArgumentsFor(function, i));
    ordinary.push_back(choices[i][0]);
    // A parameter without hostile choices keeps its ordinary value even in the call that is
    // otherwise all zero.
    if (choices[i].size() == 1) zeros[i] = ordinary[i];
  }
  void* const handle = kind.create ? kind.create() : nullptr;
  if (isStarted) kind.start(handle);
  if (kind.create) {
    EXPECT_NE(Check(function, ordinary, "a handle that was never one"), 0u) << function.name;
    ordinary[0] = {};
    EXPECT_NE(Check(function, ordinary, "a null handle"), 0u) << function.name;
    // Both sets get the real handle, so that the call with zeros tests the other arguments and not
    // the handle again.
    ordinary[0].word = zeros[0].word = uintptr_t(handle);
  }
  const std::string state = isStarted ? "started, " : "";
  Check(function, ordinary, state + "ordinary arguments");
  Check(function, zeros, state + "all zero");
  for (size_t i = kind.create ? 1 : 0; i < ordinary.size(); ++i)
    for (const Argument& hostile : std::span(choices[i]).subspan(1)) {
      std::vector<Argument> arguments = ordinary;
      arguments[i] = hostile;
      Check(function, arguments, state + function.parameters[i].name + " = " + hostile.shown);
    }
  // This also runs for a kind without handles, then with null, so each kind that is swept needs a
  // destroy function.
  kind.destroy(handle);
}

// The sandbox is a temporary directory, with a simulated card and a pseudo-terminal, and without a display.
class Sandbox {
 public:
  Sandbox() {
    std::filesystem::current_path(directory.Path());
    setenv("ORVA_SIMULATED_DEVICES", "GU3925 PCI=format 320x180 30", 1);
    unsetenv("DISPLAY");
    terminal.BecomePort(1);
    WriteSourceFiles();
  }
  // Leaves the temporary directory before the member that owns it is destroyed, which happens
  // after this body.
  ~Sandbox() { std::filesystem::current_path(home); }

 private:
  const std::filesystem::path home = std::filesystem::current_path();
  const TemporaryDirectory directory;
  const PseudoTerminal terminal;
};

// The sweep has a network and shared memory of its own, so that no argument can reach another program.
class Sweep : public SipTest, public testing::WithParamInterface<std::string> {
 protected:
  void SetUp() override {
    // The mounts become private before the tmpfs is mounted; otherwise the new /dev/shm could
    // propagate to the mount namespace that this process came from.
    if (unshare(CLONE_NEWNS) != 0 || mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
        mount("tmpfs", "/dev/shm", "tmpfs", 0, nullptr) != 0)
      GTEST_SKIP() << "no right to make a mount namespace";
    if (GetParam() == "SipChatter") return SipTest::SetUp(); // it needs a registrar
    if (!network.Enter()) GTEST_SKIP() << "no right to make a network namespace";
  }
};

TEST_P(Sweep, NothingCrashesAndEveryFailureLogsWhy) {
  const Kind& kind = *std::ranges::find(AllKinds(), GetParam(), &Kind::name);
  const Sandbox sandbox;
  NameTheCallThatCrashes();
  ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION(Receive);
  for (const Export& function : AllExports()) {
    if (KindOf(function) != &kind || NotSwept.contains(function.name)) continue;
    SweepExport(function, kind, /*isStarted=*/false);
    if (kind.start) SweepExport(function, kind, /*isStarted=*/true);
  }
  ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION(nullptr);
}

std::vector<std::string> KindsToSweep() {
  std::vector<std::string> kinds;
  for (const Kind& kind : AllKinds()) kinds.push_back(kind.name);
  return kinds;
}

INSTANTIATE_TEST_SUITE_P(Exports, Sweep, testing::ValuesIn(KindsToSweep()));

TEST(Exports, AreThoseOfTheHeadersAndAllAreSwept) {
  std::set<std::string> declared, exported;
  for (const Export& function : AllExports()) {
    declared.insert(function.name);
    // The sweep would pass over an export without a kind and say nothing, so it has to fail here.
    EXPECT_TRUE(KindOf(function) || NotSwept.contains(function.name)) << function.name << " needs a kind";
  }
  FILE* const symbols =
      popen(("nm -D --defined-only --format=just-symbols '" + BuildPath("liborva.so") + "'").c_str(), "r");
  for (char name[256]; std::fscanf(symbols, "%255s", name) == 1;) exported.insert(name);
  // pclose returns the exit status of nm, so a library that can't be read fails here, not as a
  // long list of differences.
  ASSERT_EQ(pclose(symbols), 0);
  exported.erase("stun_message_length"); // it is not for hosts: see exports.map
  std::vector<std::string> inOneOnly;
  std::ranges::set_symmetric_difference(declared, exported, std::back_inserter(inOneOnly));
  EXPECT_EQ(inOneOnly, std::vector<std::string>());
}

TEST(Reasons, NameWhatIsWrong) {
  const Sandbox sandbox;
  void* device = nullptr;
  ASSERT_EQ(ORVA_CREATE("GU3925 PCI", 0, 0, &device, 0, 0), 0u);
  const std::vector<uint8_t> frame(64 * 64 * 4);
  const auto overlay = [&](const char* name) { return ORVA_SET_OSD_PICTURE(device, 0, 0, 0, 0, 0, name, 255, 0, 0); };
  const auto record = [&](uint32_t channel) {
    return ORVA_START_RECORD(device, channel, "a.mp4", ORVA_RECORD_FILE | ORVA_RECORD_ENCODE, 0, 0, 0, 0, nullptr);
  };
  const auto snapshot = [&](const char* name) {
    RunDevice(device);
    return ORVA_SNAPSHOT_JPG(device, name, 80, 0, 0);
  };
  // The cases share one device and run in this order. Recording has to be refused for want of a
  // format, so it comes before the snapshot, which runs the device.
  const struct {
    std::function<uint32_t()> call;
    uint32_t status;
    const char* reason;
  } cases[] = {{[&] { return overlay("logo.png"); }, ORVA_STATUS_FAILED,
                "the image logo.png can't be read: No such file or directory"},
               {[&] { return overlay("source.bmp"); }, ORVA_STATUS_FAILED, "source.bmp can't be read: it is damaged"},
               {[&] { return overlay("logo.svg"); }, ORVA_STATUS_NOT_SUPPORTED,
                "the extension of \"logo.svg\" is not that of a supported image type"},
               {[&] {
                  // The reason shows the color space as a hexadecimal number with the last
                  // character first: 32 31 56 4E are 2, 1, V and N.
                  return ORVA_SET_OSD_BUFFER(device, 0, 0, 0, 0, 0, ORVA_COLOR_NV12, frame.data(), 64, 64, 0, 255, 0, 0,
                                             0, 0, 0, nullptr, 0, 0);
                },
                ORVA_STATUS_NOT_SUPPORTED, "YUY2, YV12, I420 or YV24, not color space 3231564E"},
               {[&] { return record(4); }, ORVA_STATUS_INVALID_ARGUMENT, "channel is 4, not 0..3"},
               {[&] { return record(0); }, ORVA_STATUS_NO_FORMAT, "call ORVA_RUN, and wait for its first frame"},
               {[&] { return snapshot("a.xyz"); }, ORVA_STATUS_INVALID_ARGUMENT,
                "the extension of the snapshot \"a.xyz\" is not JPG, PNG"},
               {[&] { return ORVA_RESCALE_AUDIO_BUFFER(const_cast<uint8_t*>(frame.data()), 4, 2, 0, 48000, 50); },
                ORVA_STATUS_INVALID_ARGUMENT, "FAIL!! bits is 0\n"},
               {[&] { return ORVA_GET_AUDIO_VOLUME(device, nullptr); }, ORVA_STATUS_INVALID_ARGUMENT,
                "FAIL!! volume is null\n"}};
  for (const auto& [call, status, reason] : cases) {
    // A new log for each case makes the count that of one call. A reason that is logged twice
    // fails too.
    const LibraryLog log;
    EXPECT_EQ(call(), status) << reason;
    EXPECT_EQ(log.Count(reason), 1u) << reason;
  }
  ORVA_DESTROY(device);
}

} // namespace
} // namespace orva::test

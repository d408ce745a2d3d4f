// This tests handles that are destroyed, or of another kind than a function takes.
#include "include/orva.h"
#include "tests/support/temporary_directory.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <thread>

namespace orva::test {
namespace {

constexpr uint32_t Invalid = ORVA_STATUS_INVALID_ARGUMENT;

// One row for each kind of handle. `use` is a call that succeeds on a fresh handle of its kind, so
// a later refusal comes from the handle and not from the call.
struct Kind {
  const char* name;
  std::function<uint32_t(void**)> create;
  std::function<uint32_t(void*)> use, destroy;
};

class HandleChecks : public testing::Test {
 protected:
  // The environment is set before the fixture's first ORVA call, since the device row creates the
  // simulated card named here. The clip is recorded and stopped, so that OpenFile finds a finished
  // file.
  void SetUp() override {
    setenv("ORVA_SIMULATED_DEVICES", "GU3925 PCI=format 320x180 30", 1);
    void* growing = nullptr;
    ASSERT_NO_FATAL_FAILURE(Record(&growing));
    ASSERT_EQ(ORVA_STOP_SHARE_RECORD(0, 0, 60000), 0u);
  }

  void Record(void** growing) {
    // One second of silence: 48000 mono samples of 16 bits are the 96000 bytes passed below.
    const std::vector<int16_t> second(48000);
    const uint32_t flags =
        ORVA_RECORD_FILE | ORVA_RECORD_ENCODE | ORVA_RECORD_AUDIO_ONLY | ORVA_RECORD_ON_FEEDING_THREAD;
    ASSERT_EQ(ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY(0, ORVA_ENCODER_SOFTWARE, ORVA_AUDIO_AAC, 1, 16, 48000), 0u);
    ASSERT_EQ(ORVA_START_TIMESHIFT_SHARE_RECORD(0, clip.c_str(), growing, flags, 0, 0, nullptr), 0u);
    ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(0, reinterpret_cast<const uint8_t*>(second.data()), 96000, 1);
  }

  // Opens the same clip twice: the count of 2 is followed by two groups of path, window and two
  // numbers. `noWindow` is as wide as a pointer, since a literal 0 among variable arguments would
  // be passed as an int.
  uint32_t OpenFile(void** file) const {
    const uintptr_t noWindow = 0;
    return ORVA_OPEN_SYNCHRONIZED_FILE(file, 2, ORVA_ENCODER_SOFTWARE, nullptr, nullptr, nullptr, nullptr, nullptr,
                                       nullptr, nullptr, nullptr, nullptr, clip.c_str(), noWindow, 0u, 0u, clip.c_str(),
                                       noWindow, 0u, 0u);
  }

  // The order matters: `clip` is built from `directory`, and the rows of `kinds` read both through
  // `this`. Members are destroyed in reverse, so the directory goes last.
  const TemporaryDirectory directory;
  const std::string clip = directory.File("clip.mp4");
  const std::vector<Kind> kinds = {
      {"timer", [](void** timer) { return ORVA_CREATE_MEDIA_TIMER(1, 100, timer); }, ORVA_START_MEDIA_TIMER,
       ORVA_DESTROY_MEDIA_TIMER},
      {"drive", [this](void** drive) { return ORVA_CREATE_BURNING_DRIVE('e', directory.Path().c_str(), drive); },
       ORVA_STOP_BURNING_DRIVE, ORVA_DESTROY_BURNING_DRIVE},
      {"file", [this](void** file) { return OpenFile(file); },
       [](void* file) {
         return ORVA_GET_SYNCHRONIZED_FILE_INFO(file, 1, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                                nullptr);
       },
       ORVA_DESTROY_FILE},
      {"group",
       [](void** group) {
         return ORVA_CREATE_SYNCHRONIZED_RECORD(group, 2, "a.ts", ORVA_MEMBER_SHARE_RECORD, 1u, "b.ts",
                                                ORVA_MEMBER_SHARE_RECORD, 2u);
       },
       ORVA_PAUSE_SYNCHRONIZED_RECORD, ORVA_DESTROY_SYNCHRONIZED_RECORD},
      {"device", [](void** device) { return ORVA_CREATE("GU3925 PCI", 0, 0, device, 0, 0); }, ORVA_STOP, ORVA_DESTROY}};
};

// A check of the address alone would let the stale `first` through once `successor` lies at the
// same place. The last destroy shows that the refused calls have left `successor` alive.
TEST_F(HandleChecks, ADestroyedHandleIsRefusedAndDoesNotReachItsSuccessor) {
  for (const Kind& kind : kinds) {
    SCOPED_TRACE(kind.name);
    void *first = nullptr, *successor = nullptr;
    ASSERT_EQ(kind.create(&first), 0u);
    EXPECT_EQ(kind.use(first), 0u);
    EXPECT_EQ(kind.destroy(first), 0u);
    ASSERT_EQ(kind.create(&successor), 0u); // it likely gets the same memory
    EXPECT_EQ(kind.use(first), Invalid);
    EXPECT_EQ(kind.destroy(first), Invalid);
    EXPECT_EQ(kind.destroy(nullptr), Invalid);
    EXPECT_EQ(kind.destroy(successor), 0u);
  }
}

// Five kinds give 20 ordered pairs and 40 refused calls. Each handle must still be destroyed by
// its own function after the 8 foreign calls it has met.
TEST_F(HandleChecks, AHandleOfAnotherKindIsRefusedAndStaysValid) {
  for (const Kind& kind : kinds) {
    void* handle = nullptr;
    ASSERT_EQ(kind.create(&handle), 0u) << kind.name;
    for (const Kind& other : kinds) {
      if (&other == &kind) continue;
      EXPECT_EQ(other.use(handle), Invalid) << kind.name << " as " << other.name;
      EXPECT_EQ(other.destroy(handle), Invalid) << kind.name << " as " << other.name;
    }
    EXPECT_EQ(kind.destroy(handle), 0u) << kind.name;
  }
}

// The clone has a handle of its own but shares ORVA_DESTROY with its device, so the loop leaves
// the device row out.
TEST_F(HandleChecks, ACloneViewIsDestroyedOnceAndOnlyByItsOwnHandle) {
  void *device = nullptr, *clone = nullptr;
  ASSERT_EQ(ORVA_CREATE("GU3925 PCI", 0, 0, &device, 0, 0), 0u);
  ASSERT_EQ(ORVA_CREATE_CLONE(device, 0, &clone, 0, 0), 0u);
  for (const Kind& other : kinds)
    if (std::string_view(other.name) != "device") {
      EXPECT_EQ(other.destroy(clone), Invalid) << other.name;
    }
  EXPECT_EQ(ORVA_DESTROY(clone), 0u);
  EXPECT_EQ(ORVA_DESTROY(clone), Invalid);
  EXPECT_EQ(ORVA_DESTROY(device), 0u) << "the second destroy has not fallen through to the device";
}

// The pointer comes out through a void** like a handle, but no destroy function may accept it. The
// successful stop at the end shows that the recording has survived the attempts.
TEST_F(HandleChecks, AGrowingFileIsNoHandle) {
  void* growing = nullptr;
  ASSERT_NO_FATAL_FAILURE(Record(&growing));
  ASSERT_NE(growing, nullptr);
  for (const Kind& kind : kinds) EXPECT_EQ(kind.destroy(growing), Invalid) << kind.name;
  EXPECT_EQ(ORVA_STOP_SHARE_RECORD(0, 0, 60000), 0u);
}

// Python's ctypes passes a plain number in 32 bits. On the stack the rest of the argument is undefined.
TEST_F(HandleChecks, NumbersMayComeIn32Bits) {
  // Junk for the upper half of a 64-bit argument: combined with 2 it gives 0x00007FFE00000002, of
  // which the callee may use only the lower 32 bits.
  constexpr uintptr_t Undefined = uintptr_t(0x7FFE) << 32;
  void *file = nullptr, *group = nullptr, *device = nullptr;
  EXPECT_EQ(ORVA_OPEN_FILE(clip.c_str(), &file, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                           nullptr, nullptr, nullptr, nullptr, nullptr, Undefined, 0, 0, 0),
            0u);
  // Keeps the low 32 bits of the handle and extends their sign, as a C int would: 0x80001000
  // becomes 0xFFFFFFFF80001000. The library has to find the file by the low half.
  EXPECT_EQ(ORVA_DESTROY_FILE(reinterpret_cast<void*>(intptr_t(int32_t(uintptr_t(file))))), 0u);
  ASSERT_EQ(ORVA_CREATE("GU3925 PCI", 0, 0, &device, 0, 0), 0u);
  EXPECT_EQ(
      ORVA_CREATE_SYNCHRONIZED_RECORD(&group, 3, "a.ts", Undefined | ORVA_MEMBER_SHARE_RECORD, 1u, "b.ts",
                                      Undefined | ORVA_MEMBER_NONE, 0u, "c.ts", Undefined | uintptr_t(device), 0u),
      0u);
  EXPECT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(group), 0u);
  EXPECT_EQ(ORVA_DESTROY(device), 0u);
}

TEST_F(HandleChecks, OfSimultaneousDestroysExactlyOneSucceeds) {
  for (const Kind& kind : kinds) {
    void* handle = nullptr;
    ASSERT_EQ(kind.create(&handle), 0u) << kind.name;
    std::atomic<int> successes = 0;
    std::vector<std::jthread> threads;
    for (int count = 0; count < 4; ++count)
      threads.emplace_back([&] {
        // The result is ignored, since another thread may already have destroyed the handle.
        kind.use(handle);
        successes += kind.destroy(handle) == ORVA_STATUS_SUCCESS;
      });
    // Destroying a jthread joins it, so the count is final before it is read and no thread
    // outlives `handle`.
    threads.clear();
    EXPECT_EQ(successes, 1) << kind.name;
  }
}

} // namespace
} // namespace orva::test

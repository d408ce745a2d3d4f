// This tests files on a network share that loses what it was given, and tells of it with a later call.
#include "platform/output_file.h"
#include "platform/staged_file.h"
#include "tests/support/temporary_directory.h"

#include <cerrno>
#include <fcntl.h>
#include <functional>
#include <gtest/gtest.h>
#include <linux/magic.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace {

enum class Call { None, Write, BeginStep, Sync };
Call tellsLoss = Call::None; // what fails next, once
off_t lostFrom = 0;          // to the end of the file

// A failure is told once: the state is reset first, so that the same call succeeds when it is
// repeated. Calls of another kind pass and leave the failure pending.
bool Tells(int file, Call call) {
  if (call != tellsLoss) return false;
  tellsLoss = Call::None;
  const off_t end = lseek(file, 0, SEEK_END);
  EXPECT_EQ(ftruncate(file, lostFrom) | ftruncate(file, end), 0); // zeros
  errno = ENOSPC;
  return true;
}

} // namespace

// The file calls them instead of those of the C library.
extern "C" {
// The system call is made directly, since calling pwrite here would lead back into this function.
ssize_t pwrite(int file, const void* data, size_t length, off_t position) {
  return Tells(file, Call::Write) ? -1 : syscall(SYS_pwrite64, file, data, length, position);
}
int sync_file_range(int file, off_t, off_t, unsigned) { return Tells(file, Call::BeginStep) ? -1 : 0; }
// Only the type is filled in, and it is the same for whatever file is asked about.
int fstatfs(int, struct statfs* system) {
  system->f_type = NFS_SUPER_MAGIC;
  return 0;
}
int fdatasync(int file) { return Tells(file, Call::Sync) ? -1 : 0; }
}

namespace orva::platform {
namespace {

constexpr size_t StepBytes = 2 << 20;

// Holds the file under test next to a plain string of what it should contain. Tests append and cut
// through the helpers, which change both, then arrange a loss and compare the two.
class FileOnShare : public testing::Test {
 protected:
  void SetUp() override {
    // Opening the descriptor by its path gives the file a descriptor of its own, so the memory can
    // still be read through the first one after file.Close().
    ASSERT_TRUE(file.Open("/proc/self/fd/" + std::to_string(memory)));
    file.SyncWhileWriting();
  }
  void TearDown() override { close(memory); }

  // The length of the expected text is also the position of the next write. A refused write leaves
  // it as it was, so the same Append can be repeated at the same place.
  bool Append(char letter, size_t length) {
    const std::vector<uint8_t> bytes(length, uint8_t(letter));
    if (!file.Write(expected.size(), bytes)) return false;
    expected.append(length, letter);
    return true;
  }
  void CutTo(size_t length) {
    ASSERT_TRUE(file.Truncate(length));
    expected.resize(length);
  }
  void Lose(size_t from, Call call) { lostFrom = off_t(from), tellsLoss = call; }
  void ExpectAll() const {
    // One byte more than expected is asked for, so that a file that is too long differs as well.
    std::string stored(expected.size() + 1, 0);
    stored.resize(size_t(pread(memory, stored.data(), stored.size(), 0)));
    EXPECT_TRUE(stored == expected);
  }

  const int memory = memfd_create("share", MFD_CLOEXEC); // on no disk; fstatfs calls it a share
  OutputFile file;
  std::string expected;
};

// The cut leaves 1000 a and 500 b, and 1000 c follow. The failed Sync loses them from the first
// byte, so the next Sync has to bring back 2500 bytes, without the 500 b that were cut off.
TEST_F(FileOnShare, HasWhatWasLostBehindACut) {
  ASSERT_TRUE(Append('a', 1000) && Append('b', 1000));
  CutTo(1500);
  ASSERT_TRUE(Append('c', 1000));
  Lose(0, Call::Sync);
  EXPECT_FALSE(file.Sync());
  EXPECT_TRUE(file.Sync() && file.Close());
  ExpectAll();
}

// The failing write of b also loses the a that an earlier write had already delivered. Repeating b
// alone must restore both.
TEST_F(FileOnShare, HasWhatWasLostBeforeARefusedWrite) {
  ASSERT_TRUE(Append('a', 1000));
  Lose(0, Call::Write);
  EXPECT_FALSE(Append('b', 1000));
  EXPECT_TRUE(Append('b', 1000) && file.Sync() && file.Close());
  ExpectAll();
}

TEST_F(FileOnShare, HasWhatWasLostBeforeItsLastStep) {
  ASSERT_TRUE(Append('a', StepBytes));
  Lose(0, Call::BeginStep);
  // Nothing fails towards the caller here: the loss has to be noticed and made good within Append
  // and Close.
  EXPECT_TRUE(Append('b', StepBytes) && file.Close());
  ExpectAll();
}

TEST(ReplaceFile, KeepsTheOlderFileUntilTheDiskHasTheNewOne) {
  const test::TemporaryDirectory directory;
  const std::string path = directory.Write("a.bmp", "older");
  const std::vector<uint8_t> picture(1000, 'x');
  lostFrom = 0, tellsLoss = Call::Sync;
  // ReplaceFile returns the text of an error, and an empty one on success. After the failure the
  // path must still lead to the 5 bytes of the older file.
  EXPECT_NE(ReplaceFile(path, picture), "");
  EXPECT_EQ(std::filesystem::file_size(path), 5u);
  EXPECT_EQ(ReplaceFile(path, picture), "");
  EXPECT_EQ(std::filesystem::file_size(path), picture.size());
  // Neither the failed attempt nor the successful one may leave a second file in the directory.
  EXPECT_EQ(directory.Names().size(), 1u);
}

TEST(StagedFile, OutlastsTheExitOfAForkedChild) {
  const test::TemporaryDirectory directory;
  StagedFile staged;
  ASSERT_TRUE(staged.Create(directory.File("a.mp4")));
  if (const pid_t child = fork()) {
    // The child must have finished its clean-up before the commit, or the test could pass without
    // having tried anything.
    waitpid(child, nullptr, 0);
  } else {
    StagedFile::RemoveAllAtExit();
    _exit(0);
  }
  EXPECT_TRUE(staged.Commit());
}

} // namespace
} // namespace orva::platform

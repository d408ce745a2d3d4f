// This tests the upload, against a scripted server that knows the resumable upload protocol.
#include "include/orva/editing.h"
#include "tests/support/child_process.h"
#include "tests/support/library_log.h"
#include "tests/support/paths.h"
#include "tests/support/tcp_peer.h"
#include "tests/support/temporary_directory.h"
#include "tests/support/wait.h"

#include <gtest/gtest.h>
#include <random>

namespace orva::test {
namespace {

class Upload : public testing::Test {
 protected:
  Upload() {
    std::string bytes(9 << 20, 0); // takes more than one chunk
    std::ranges::generate(bytes, [random = std::minstd_rand()]() mutable { return char(random()); });
    directory.Write("video.mp4", bytes);
  }
  ~Upload() override { EXPECT_FALSE(log.Has("secret")) << log.Text(); }

  // `script` says what the server does with each request in turn; after that it behaves.
  uint32_t Run(const std::string& script, const std::string& host = "127.0.0.1") {
    const uint16_t port = FreePort();
    ChildProcess server("python3 " + SourcePath("tests/files/upload_server.py") + " " + std::to_string(port) + " " +
                        directory.Path() + " " + script);
    EXPECT_TRUE(WaitUntil([&] { return IsPortOpen(port); }));
    setenv("ORVA_UPLOAD_URL", ("http://" + host + ":" + std::to_string(port) + "/upload").c_str(), 1);
    const uint32_t status = ORVA_UPLOAD_FILE_TO_YOUTUBE(video.c_str(), "secret-token", "\"Café\"\n\\", &progress);
    requests = server.Output();
    return status;
  }

  bool HasArrived() const { return ReadFile(directory.File("received")) == ReadFile(video); }

  const LibraryLog log;
  const TemporaryDirectory directory;
  const std::string video = directory.File("video.mp4");
  double progress = 0;
  std::string requests;
};

TEST_F(Upload, ResumesAfterCutsAndServerErrors) {
  EXPECT_EQ(Run("503 ok cut 503 ok half"), 0u);
  EXPECT_EQ(requests, "start start 0 query query 1048576 5242880 ");
  EXPECT_TRUE(HasArrived());
  EXPECT_EQ(progress, 100);
}

TEST_F(Upload, ResumesAfterAStall) {
  EXPECT_EQ(Run("ok ok stall"), 0u);
  EXPECT_EQ(requests, "start 0 8388608 query 8388608 ");
  EXPECT_TRUE(HasArrived());
}

TEST_F(Upload, GivesUpWhenRefusedAndKeepsTheTokenAtHome) {
  EXPECT_EQ(Run("ok 401"), 1u);
  EXPECT_EQ(requests, "start 0 ");
  EXPECT_EQ(progress, 100);
  EXPECT_EQ(Run("elsewhere"), 1u);
  EXPECT_EQ(requests, "start ");
  EXPECT_EQ(Run("", "0.0.0.0"), 1u); // the address leads to this machine, but is no loopback address
  EXPECT_EQ(requests, "");
}

TEST_F(Upload, GivesUpOnAServerThatTakesNothing) { EXPECT_EQ(Run("ok none none none none none none none"), 1u); }

} // namespace
} // namespace orva::test

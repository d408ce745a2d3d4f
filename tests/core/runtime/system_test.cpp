/*
 * Checks the exported system functions: that configuration values reach their fields, when the
 * library services open the database, what the queries answer, and when a shared memory block is
 * zeroed. The SystemTest cases share the global configuration and `lastLine`, in which the
 * receiver keeps only the latest log line. TearDown switches the database off again, so that no
 * later test opens one.
 */
#include "include/orva/system.h"
#include "core/runtime/configuration.h"
#include "core/runtime/services.h"
#include "platform/program.h"
#include "tests/support/temporary_directory.h"

#include <gtest/gtest.h>

#include <cstring>

#include <sys/mman.h>
#include <unistd.h>

namespace orva {
namespace {

std::string lastLine;

class SystemTest : public testing::Test {
 protected:
  void SetUp() override {
    ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION([](const char* line) { lastLine = line; });
  }
  void TearDown() override {
    ConfigureDatabase(0, nullptr);
    ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION(nullptr);
  }
  // Only the switch for the database and its path vary; the other arguments are fixed.
  static void ConfigureDatabase(int32_t isWanted, const char* path) {
    ORVA_SET_SYSTEM_CONFIGURATION(1, 1, 1, 1, 1, 3000, isWanted, path, 0, 1, 0, 1, 1, nullptr, nullptr, 0, 1, 0, 0, 0,
                                  1000, 0, 1, 0, 0);
  }
};

TEST_F(SystemTest, KeepsEachConfigurationValueInItsPlace) {
  // Each number is the position of its argument, so two that are swapped show up as wrong values
  // below. The log line leaves the strings out.
  ASSERT_EQ(ORVA_SET_SYSTEM_CONFIGURATION(0, 1, 2, 3, 4, 5, 6, "db", 8, 9, 10, 11, 12, "folder", "", 15, 16, 17, 18, 19,
                                          20, 21, 22, 23, 24),
            0u);
  EXPECT_EQ(lastLine,
            "[OV] ORVA_SET_SYSTEM_CONFIGURATION( MU:0, VP:1, AP:2, ME:3, SE:4, TO:5, JU:6, BS:8, EV:9, ST:10, FR:11, "
            "CR:15, VB:16, VR:17, VM:18, SG:19, SD:20, KY:21, SN:22 )\n");
  const Configuration& c = configuration;
  EXPECT_EQ((std::vector<int>{c.followsConsole, c.capturesVideo, c.capturesAudio, c.opensMainStream,
                              c.opensSecondStream, c.noSignalPollTime, c.usesDatabase, c.prefersNewRenderer,
                              c.usesWallClock, c.waitsAfterCreate, c.signalPollTime, c.usesSoftMatting}),
            (std::vector<int>{0, 1, 2, 3, 4, 5, 6, 9, 10, 16, 20, 21}));
  EXPECT_EQ(c.DatabasePath() + "," + c.PlaylistDirectory() + "," + c.PlaylistName(), "db,folder,");
}

TEST_F(SystemTest, FirstUserOfTheServicesOpensTheDatabase) {
  const test::TemporaryDirectory directory;
  // The count has to stay at 0, or the next user wouldn't be taken for the first one.
  ReleaseLibraryServices(); // this is one too many, and changes nothing
  {
    ConfigureDatabase(1, directory.File("first.db3").c_str());
    const LibraryServices first;
    // The new path has no effect while `first` lives, as only the step from no user to one opens a
    // database.
    ConfigureDatabase(1, directory.File("second.db3").c_str());
    const LibraryServices second;
    EXPECT_EQ(directory.Names(), std::vector<std::string>{"first.db3"});
  }
  EXPECT_EQ(LibraryServicesCount(), 0u);
  // Both users are gone, so this one is a first user again and opens the path configured last. It
  // is destroyed before `directory`, which was declared earlier.
  const LibraryServices again;
  EXPECT_EQ(directory.Names(), (std::vector<std::string>{"first.db3", "second.db3"}));
}

TEST_F(SystemTest, AnswersQueries) {
  uint32_t first = 0, second = 0;
  EXPECT_EQ(ORVA_GET_VERSION(&first, nullptr), 0u);
  EXPECT_EQ(first, 203u);

  // An item holds the first result in its upper 32 bits and the second in its lower ones, so index
  // 1 gives 1 and 2.
  const uint64_t table[] = {0, uint64_t(1) << 32 | 2};
  EXPECT_EQ(ORVA_GET_DEVICE_ENUMERATION_ITEM_INFO(1, table, &first, &second), 0u);
  EXPECT_EQ(std::pair(first, second), std::pair(1u, 2u));

  EXPECT_EQ(ORVA_QUERY_ENCODER_TYPE_CAP(0, 0, 0, 0), ORVA_STATUS_SUCCESS);
  EXPECT_EQ(ORVA_QUERY_ENCODER_TYPE_CAP(0, 1, 0, 0), ORVA_STATUS_NOT_SUPPORTED);
  EXPECT_EQ(ORVA_QUERY_DECODER_TYPE_CAP(0, 4, 6, 0), ORVA_STATUS_NOT_SUPPORTED);
  EXPECT_EQ(ORVA_QUERY_ENCODER_STATUS(16, 5, &first), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_DEVICE_ENUMERATION(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 2),
            ORVA_STATUS_INVALID_ARGUMENT);
}

TEST(SharedBlock, IsZeroedOnlyByItsFirstLiveUser) {
  // The process id keeps test runs at the same time from sharing a block.
  const std::string name = "ORVA.TEST." + std::to_string(getpid());
  platform::SharedBlock first, second;
  ASSERT_TRUE(first.Open(name, 196));
  std::strcpy(static_cast<char*>(first.Data()), "kept");
  ASSERT_TRUE(second.Open(name, 196));
  // `first` is still open, so the second Open must leave the content alone.
  EXPECT_STREQ(static_cast<char*>(second.Data()), "kept");
  first.Close();
  second.Close();
  ASSERT_TRUE(first.Open(name, 196));
  // With both closed, the next user counts as the first again and finds zeroes.
  EXPECT_STREQ(static_cast<char*>(first.Data()), "");
  // Removes the name while `first` still has the block open; an Open that needs an existing block
  // then finds none.
  shm_unlink(("/" + name).c_str());
  EXPECT_FALSE(second.Open(name, 196, /*mustExist=*/true));
}

} // namespace
} // namespace orva

// The stand-in library lies in BURNDRIVE beside this program.
#include "include/orva/disc.h"
#include "tests/core/record/clip_writer.h"
#include "tests/support/wait.h"

#include <atomic>
#include <fstream>
#include <future>

#include <sys/stat.h>

namespace orva::test {
namespace {

class Disc : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(ORVA_CREATE_BURNING_DRIVE('e', disc.Path().c_str(), &drive), 0u); }
  void TearDown() override {
    writer.Stop();
    ORVA_DESTROY_BURNING_DRIVE(drive);
  }

  struct Info {
    // Reported flags are 0 or 1, so a -1 that remains shows that the call filled in nothing.
    int32_t isBegun = -1, isTrayOpen = -1;
    uint32_t isFileOpen = 0;
    uint64_t freeBytes = 0;
  };
  static uint32_t Ask(void* drive, Info& info) {
    return ORVA_GET_DISC_INFO(drive, &info.isBegun, &info.isTrayOpen, &info.isFileOpen, &info.freeBytes);
  }

  const TemporaryDirectory disc;
  void* drive = nullptr;
  ClipWriter writer;
};

TEST_F(Disc, RecordingsGoToTheDiscOnlyWhileItsDriveIsStarted) {
  const Clip clip(color::H264, audio::Aac);
  EXPECT_FALSE(writer.Start(clip, {.name = "E:\\early.ts"}));
  ASSERT_EQ(ORVA_START_BURNING_DRIVE(drive), 0u);
  EXPECT_EQ(ORVA_START_BURNING_DRIVE(drive), 0u) << "the library would refuse a second begin";
  EXPECT_FALSE(writer.Start(clip, {.name = "E:\\a.mp4"}));
  EXPECT_FALSE(writer.Start(clip, {.name = "E:\\missing/a.ts"}));
  for (const char* name : {"E:\\a.ts", "e:\\b.flv"}) {
    ASSERT_TRUE(writer.Start(clip, {.name = name, .segmentSeconds = 0.5}) && writer.Feed(clip));
    EXPECT_FALSE(ClipWriter().Start(clip, {.name = "E:\\second.ts"}));
    writer.Close(false); // the next start, and the drive's stop, have to wait for it
  }
  EXPECT_EQ(ORVA_STOP_BURNING_DRIVE(drive), 0u);
  // Half-second segments were asked for, yet each recording must stay one file under its own name.
  ASSERT_EQ(disc.Names(), (std::vector<std::string>{"a.ts", "b.flv"}));
  for (const std::string& name : disc.Names()) {
    const MediaFile file = ReadMediaFile(disc.File(name));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, clip.frames));
  }
  EXPECT_FALSE(writer.Start(clip, {.name = "E:\\late.ts"}));
}

TEST_F(Disc, AFullDiscIsAFailedWrite) {
  const Clip clip(color::H264, NoAudio, 1);
  ASSERT_EQ(ORVA_START_BURNING_DRIVE(drive), 0u);
  ASSERT_TRUE(writer.Start(clip, {.name = "E:\\a.ts"}));
  int64_t time = 0;
  EXPECT_TRUE(WaitUntil([&] { return !writer.Feed(clip, time += OneSecond); }));
}

TEST_F(Disc, ASlowWriteHoldsUpNoOtherStart) {
  const Clip clip(color::H264, NoAudio, 1);
  const std::string pause = disc.File("pause");
  ASSERT_EQ(ORVA_START_BURNING_DRIVE(drive), 0u);
  ASSERT_TRUE(writer.Start(clip, {.name = "E:\\a.ts"}));
  // The pipe is made after the start, because a write during the start would wait for an opener
  // that doesn't exist yet.
  ASSERT_EQ(mkfifo(pause.c_str(), 0600), 0);
  std::atomic<bool> isWriting = false;
  const auto feeding = std::async(std::launch::async, [&] {
    for (int64_t time = 0; !isWriting; time += OneSecond) writer.Feed(clip, time);
  });
  std::ofstream writing(pause); // opens once the disc is being written
  isWriting = true;
  const auto refused =
      std::async(std::launch::async, [&] { return !ClipWriter().Start(clip, {.name = "E:\\second.ts"}); });
  EXPECT_EQ(refused.wait_for(std::chrono::seconds(5)), std::future_status::ready);
  // Without its name the pipe can't catch later writes, which would wait forever for another
  // opener.
  std::filesystem::remove(pause);
  // This ends the held write. It can't be left to the destructor: `refused` is destroyed first and
  // waits for its thread, which may itself be held up.
  writing.close();
}

TEST_F(Disc, OperationsReturnTheLibrarysResult) {
  Info info;
  EXPECT_EQ(ORVA_UNLOAD_DISC(drive), 0u);
  EXPECT_EQ(ORVA_ERASE_DISC(drive), ORVA_STATUS_FAILED);
  EXPECT_EQ(Ask(drive, info), 0u);
  EXPECT_EQ(info.isTrayOpen, 1);
  EXPECT_GT(info.freeBytes, 0u);
  EXPECT_EQ(ORVA_LOAD_DISC(drive), 0u);
  EXPECT_EQ(ORVA_ERASE_DISC(drive), 0u);

  void* other = nullptr;
  ASSERT_EQ(ORVA_CREATE_BURNING_DRIVE('Z', nullptr, &other), 0u);
  EXPECT_EQ(ORVA_START_BURNING_DRIVE(other), ORVA_STATUS_FAILED);
  const Clip clip(color::H264, NoAudio);
  EXPECT_FALSE(writer.Start(clip, {.name = "Z:\\a.ts"})) << "it would become a file in the working directory";
  EXPECT_EQ(ORVA_LOAD_DISC(other), ORVA_STATUS_NOT_USABLE);
  EXPECT_EQ(Ask(other, info), ORVA_STATUS_NOT_USABLE);
  ORVA_DESTROY_BURNING_DRIVE(other);
  EXPECT_FALSE(writer.Start(clip, {.name = "Z:\\a.ts"}));

  ASSERT_EQ(ORVA_CREATE_BURNING_DRIVE('F', disc.Path().c_str(), &other), 0u);
  ASSERT_EQ(ORVA_START_BURNING_DRIVE(other), 0u);
  ORVA_DESTROY_BURNING_DRIVE(other);
  EXPECT_EQ(Ask(drive, info), 0u);
  EXPECT_EQ(info.isBegun, 0) << "a destroy ends what was begun";
}

TEST_F(Disc, BadArgumentsAreRefused) {
  void* other = nullptr;
  Info info;
  EXPECT_EQ(ORVA_CREATE_BURNING_DRIVE('1', "", &other), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_CREATE_BURNING_DRIVE('E', "", nullptr), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_GET_DISC_INFO(drive, &info.isBegun, &info.isTrayOpen, &info.isFileOpen, nullptr),
            ORVA_STATUS_INVALID_ARGUMENT);
  for (const auto call : {ORVA_DESTROY_BURNING_DRIVE, ORVA_START_BURNING_DRIVE, ORVA_STOP_BURNING_DRIVE,
                          ORVA_UNLOAD_DISC, ORVA_LOAD_DISC, ORVA_ERASE_DISC})
    EXPECT_EQ(call(nullptr), ORVA_STATUS_INVALID_ARGUMENT);
}

} // namespace
} // namespace orva::test

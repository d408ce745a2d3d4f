// This tests what a start that is refused, and a stop, leave in the log.
#include "tests/recording/host.h"
#include "tests/support/library_log.h"
#include "tests/support/virtual_display.h"

namespace orva::test {
namespace {

TEST(Refusal, AWindowThatDoesNotExist) {
  const VirtualDisplay display(200, 100);
  const TestWindow window(0, 0, 128, 64);
  const TemporaryDirectory directory;
  const LibraryLog log;
  Recorder recorder(7, {.window = window.Handle() + 1000});
  EXPECT_EQ(recorder.Start(directory.File("a.mp4"), Direct | ORVA_RECORD_DISPLAY), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(log.Count("CAVShareRecorder::StartRecord( Attached.Window ) FAIL!!"), 1u);
  EXPECT_TRUE(directory.Names().empty());
  EXPECT_EQ(recorder.Start(directory.File("a.mp4")), 0u) << "without a preview the window is not needed";
}

TEST(Refusal, AGroupLogsNoMembers) {
  const LibraryLog log;
  void* group = nullptr;
  constexpr uintptr_t Share = ORVA_MEMBER_SHARE_RECORD;
  EXPECT_EQ(ORVA_CREATE_SYNCHRONIZED_RECORD(&group, 2, "a.mp4", Share, 0, "b.txt", Share, 1),
            ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(log.Count("a.mp4"), 0u);
}

TEST(StopLog, ATimerIsStoppedBeforeItIsDestroyed) {
  const TemporaryDirectory directory;
  Recorder recorder;
  ASSERT_EQ(recorder.Start(directory.File("a.mp4"), Threaded | ORVA_RECORD_VIDEO_TIMER), 0u);
  const LibraryLog log;
  recorder.Stop();
  EXPECT_EQ(log.Count("CAVTimer::Stop()"), 2u);
}

} // namespace
} // namespace orva::test
